/*
 * Shows a small form that turns a chat's diagram into an item of the Brief. The title belongs to
 * the caller, while the kind lives here and starts as a guess from the first words of the text.
 * Button and Enter both go through one submit, which ends in `onDone` or leaves the box open with
 * an error.
 */
import { DIAGRAM_KINDS, type DiagramKind } from "@gavrovesk/protocol/brief";
import { type KeyboardEvent, useState } from "react";
import { ErrorNotice, Select, takeFocus, useAttempt, useDesign } from "../../kit.js";
import { freeSlug } from "../../lib/slug.js";
import { capitalize } from "../../lib/text.js";
import type { DiagramSaver } from "../diagram-saver.js";

/** Asks for a title and a kind, and saves a chat's diagram into the Brief. */
export function SaveDiagramBox(props: {
  text: string;
  title: string;
  setTitle(title: string): void;
  save: DiagramSaver;
  onDone(): void;
}) {
  const { text, title, setTitle, save, onDone } = props;
  const { brief } = useDesign();
  // Guessed on the first render only, so a later change of the text does not overwrite what the
  // person has picked.
  const [kind, setKind] = useState(() => guessKind(text));
  const { busy, error, run } = useAttempt();
  const ready = !busy && title.trim() !== "";

  const submit = () =>
    run(async () => {
      const answer = await save({ id: diagramId(title, brief), title: title.trim(), kind, mermaid: text });
      // A refusal comes back as a value. Throwing it skips `onDone`, so the title and kind stay
      // for another try.
      if (!answer.ok) throw new Error(answer.error);
      onDone();
    });
  const onKeyDown = (event: KeyboardEvent) => {
    // The disabled button does not stop this key, so `ready` is checked here too.
    if (event.key === "Enter" && ready) void submit();
    if (event.key !== "Escape") return;
    // Keeps Escape from also reaching key handlers further up.
    event.stopPropagation();
    onDone();
  };
  return (
    <div className="card-body stack">
      <div className="wrap">
        <input
          className="input"
          aria-label="Title"
          placeholder="Title"
          ref={takeFocus}
          value={title}
          onChange={(event) => setTitle(event.target.value)}
          onKeyDown={onKeyDown}
        />
        <Select
          label="Kind"
          value={kind}
          options={DIAGRAM_KINDS.map((value) => ({ value, label: capitalize(value) }))}
          onChange={setKind}
        />
        <button type="button" className="button primary" disabled={!ready} onClick={submit}>
          Save to Brief
        </button>
        <button type="button" className="button ghost" onClick={onDone}>
          Cancel
        </button>
      </div>
      <ErrorNotice error={error} />
    </div>
  );
}

/** The snake_case id that a title suggests, numbered on while it is taken. */
export function diagramId(title: string, taken?: { has(id: string): boolean } | null): string {
  // A title that gives no slug falls back to "diagram", which is kept clear of taken ids as well.
  return freeSlug(title, "d_", taken) || freeSlug("diagram", "d_", taken);
}

/** The Brief draws its power tree from the top down, and its block diagram from left to right. */
function guessKind(text: string): DiagramKind {
  // "flowchart TD" gives "power"; "flowchart LR" matches none of the patterns and ends as "block".
  if (/^\s*flowchart\s+TD/i.test(text)) return "power";
  if (/^\s*sequenceDiagram/.test(text)) return "sequence";
  return /^\s*stateDiagram/.test(text) ? "state" : "block";
}
