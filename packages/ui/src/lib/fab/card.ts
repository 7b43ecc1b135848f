// The texts of a chat's card for a panel or for order files.

import { rounded } from "@gavrovesk/protocol/rounding";
import type { FabBuild, ThreadItemOf } from "@gavrovesk/protocol/state";
import { joined, labelled, lastPart, plural } from "@gavrovesk/protocol/text";

/**
 * One shape serves both uses of the card: `build` is set for a panel, and without it the item is
 * about order files alone.
 */
type FabItem = Pick<ThreadItemOf<"fab">, "build" | "saved" | "outputs">;

export function outputsTitle({ build, outputs }: FabItem): string {
  // A single output with target "board" is enough for the title "Board files".
  if (!build) return outputs.some(({ target }) => target === "board") ? "Board files" : "Order files";
  if (!build.ok) return "Panel build failed";
  return joined(
    [build.boards === null ? "Panel" : `Panel of ${plural(build.boards, "board")}`, panelSizeText(build)],
    " · ",
  );
}

export const panelSizeText = ({ width, height }: FabBuild): string | null =>
  width === null || height === null ? null : `${rounded(width, 2)} × ${rounded(height, 2)} mm`;

export function checkTotalsText({ errors, warnings, infos }: Pick<FabBuild, "errors" | "warnings" | "infos">): string {
  // An unknown count gives false, not "0 warnings". Unknown errors take this path too, so "No
  // errors" needs a real zero.
  const counted = (count: number | null, noun: string) => count !== null && plural(count, noun);
  return joined(
    [errors === 0 ? "No errors" : counted(errors, "error"), counted(warnings, "warning"), counted(infos, "note")],
    " · ",
  );
}

export const checksLines = ({ build, outputs }: FabItem): string[] => [
  labelled("Panel checks: ", build && checkTotalsText(build)),
  ...outputs.map((output) => labelled("Order-file checks: ", checkTotalsText(output))),
];

export function outputsLines({ saved, outputs }: FabItem): string[] {
  // The pattern matches an optional last slash, so "out" and "out/" both give "out/".
  const lines = outputs.map(
    ({ folder, files, preview }) =>
      `${preview ? "Preview" : folder.replace(/\/?$/, "/")}: ${[...files, "gerber/"].join(", ")}`,
  );
  // The first saved path gives the folder for the whole line, so the saved files are taken to lie
  // together. With none saved, the outputs stand alone.
  const first = saved?.[0];
  return first ? [`${first.replace(/[^/]*$/, "")}: ${saved.map(lastPart).join(", ")}`, ...lines] : lines;
}
