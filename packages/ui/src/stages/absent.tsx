// What a stage shows in place of a file that the design does not have yet. No tool adds one to a project that exists.

import { EmptyState, type IconKey } from "../kit.js";

interface AbsentProps {
  c?: IconKey;
  /** Opens the project in KiCad. */
  onOpen?: (() => void) | undefined;
}

export function NoBoard({ c = "layout", onOpen }: AbsentProps) {
  const hint = "Save one from KiCad’s PCB Editor, even an empty one. An agent can lay it out from there.";
  return <EmptyState c={c} text="No board" hint={hint} action={onOpen && { label: "Open in KiCad", run: onOpen }} />;
}

export function NoSchematic({ c = "schematic", onOpen }: AbsentProps) {
  const hint = "Save one from KiCad’s Schematic Editor, even an empty one. An agent can draw on from there.";
  return (
    <EmptyState c={c} text="No schematic" hint={hint} action={onOpen && { label: "Open in KiCad", run: onOpen }} />
  );
}
