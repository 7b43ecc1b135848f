import { stepsOfTurn } from "@gavrovesk/protocol/documents";
import { veskToolName } from "@gavrovesk/protocol/progress";
import { movedPart } from "@gavrovesk/protocol/recorded";
import type { ThreadItemOf, ThreadState } from "@gavrovesk/protocol/state";
import { plural } from "@gavrovesk/protocol/text";
import { CardLine } from "../../kit.js";
import { MINUS } from "../../lib/numbers.js";
import { capitalize, linesOf, reloadNote } from "../../lib/text.js";
import type { ChatActions } from "../../shell/actions.js";
import { CardButton } from "./CardButton.js";

type BoardEdit = ThreadItemOf<"pcb-step">;

interface BoardStepCardProps {
  item: BoardEdit;
  thread: ThreadState;
  actions: ChatActions;
}

/** One step of board edits, with what it did to the DRC. */
export function BoardStepCard({ item, thread, actions: { layout, drafts } }: BoardStepCardProps) {
  const { step, drc, ops, turnId, inDraft } = item;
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
      {inDraft ? "Staged" : "Saved"}
      {change && <span title={drc?.added.slice(0, 5).join("\n") || undefined}>, DRC {change}</span>}
      <ReloadNote message={item.kicad} />
    </>
  );
  const view = () => {
    if (inDraft && thread.draft) drafts.show();
    else if (inDraft || turnId === null) layout.view();
    else layout.viewWork(turnId, versionOf(item, turnId, thread));
  };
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
        <CardButton title="Compare with the board before this step" onClick={view}>
          View
        </CardButton>
      </CardLine>
    </div>
  );
}

/**
 * The commit of the version that a board edit made. Nothing but their order tells which of a reply's versions that is;
 * absent where one of them was not recorded.
 */
function versionOf(edit: BoardEdit, turnId: string, thread: ThreadState): string | undefined {
  const calls = new Set(
    thread.items.flatMap((item) =>
      item.kind === "tool" && veskToolName(item.name, item.input) === "pcb_edit" ? item.id : [],
    ),
  );
  const edits = thread.items.filter((item) => item.kind === "pcb-step" && item.turnId === turnId && !item.inDraft);
  const versions = stepsOfTurn(thread, turnId).filter(({ toolId }) => toolId !== null && calls.has(toolId));
  return edits.length === versions.length ? versions[edits.indexOf(edit)]?.commit : undefined;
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
