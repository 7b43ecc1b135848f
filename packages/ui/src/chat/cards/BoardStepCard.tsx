import { movedPart } from "@gavrovesk/protocol/recorded";
import type { ThreadItemOf } from "@gavrovesk/protocol/state";
import { plural } from "@gavrovesk/protocol/text";
import { CardLine } from "../../kit.js";
import { MINUS } from "../../lib/numbers.js";
import { capitalize, linesOf, reloadNote } from "../../lib/text.js";
import type { ChatActions } from "../../shell/actions.js";
import { CardButton } from "./CardButton.js";

/** One step of board edits, with what it did to the DRC. */
export function BoardStepCard({ item, actions: { layout } }: { item: ThreadItemOf<"pcb-step">; actions: ChatActions }) {
  const { step, drc, ops } = item;
  const change = [drc?.added.length && `+${drc.added.length}`, drc?.fixed && MINUS + drc.fixed]
    .filter(Boolean)
    .join(" ");
  const moved = ops.map(movedPart).find(Boolean);
  const title = linesOf(
    step && [...step.layers, plural(step.segments, "segment"), plural(step.vias, "via"), ...step.impedance].join(", "),
    step && `Unconnected: ${step.unconnected.join(" → ")}`,
    ops.map(({ target }) => target).join(", "),
    item.readback && "KiCad read back",
  );
  const what = (
    <>
      {step && `${capitalize(step.state)}, `}
      {item.inDraft ? "Staged" : "Saved"}
      {change && <span title={drc?.added.slice(0, 5).join("\n") || undefined}>, DRC {change}</span>}
      <ReloadNote message={item.kicad} />
    </>
  );
  const menu = moved ? [{ label: `Show ${moved}`, run: () => layout.show(moved) }] : [];
  return (
    <div className="card">
      <CardLine
        tag={step ? `${step.id} ${step.title}` : "Board step"}
        tone="info"
        what={what}
        title={title}
        menu={menu}
      >
        <CardButton onClick={layout.view}>View</CardButton>
      </CardLine>
    </div>
  );
}

/** Continues a line, when KiCad's board editor did not take the change well. */
export function ReloadNote({ message }: { message: string | null | undefined }) {
  const note = reloadNote(message);
  if (!note) return null;
  return (
    <span className="warn" title={message ?? undefined}>
      , {note}
    </span>
  );
}
