/*
 * Draws one step of board edits as a single line with a tooltip, a View button and sometimes a
 * menu. The item tells what the step did and whether it sits in a draft, while the thread and
 * project tell whether it has been undone since. Those together choose one word for where the edit
 * stands. `ReloadNote` ends the line with a warning if there is one, and is exported for use
 * elsewhere. View and the menu's entry both rest on the same `work`, so they agree on which board
 * to show.
 */
import { movedPart } from "@gavrovesk/protocol/recorded";
import type { ProjectState, ThreadItemOf, ThreadState } from "@gavrovesk/protocol/state";
import { plural } from "@gavrovesk/protocol/text";
import { boardEditWork, stepOf } from "../../history/work.js";
import { CardLine } from "../../kit.js";
import { MINUS } from "../../lib/numbers.js";
import { capitalize, linesOf, reloadNote } from "../../lib/text.js";
import { onClock } from "../../lib/time.js";
import { editUndone, revertedWord } from "../../lib/turns.js";
import type { ChatActions } from "../../shell/actions.js";
import { CardButton } from "./CardButton.js";

interface BoardStepCardProps {
  item: ThreadItemOf<"pcb-step">;
  thread: ThreadState;
  project: ProjectState;
  actions: ChatActions;
}

/** What became of a staged edit. */
const STAGED_WORDS = { waiting: "Staged", approved: "Applied", discarded: "Discarded" } as const;

/** One step of board edits, with what it did to the DRC and to the connections, of which `drc` doesn't tell. */
export function BoardStepCard({ item, thread, project, actions: { layout } }: BoardStepCardProps) {
  const { step, drc, open, ops, inDraft, closed } = item;
  // Two errors added and three fixed read "+2" and then the minus sign with 3. Zeros and a missing
  // `drc` drop out, and an empty text hides the DRC part. A text that isn't empty proves that
  // `drc` exists, on which `drc!` below relies.
  const change = [drc?.added.length && `+${drc.added.length}`, drc?.fixed && MINUS + drc.fixed]
    .filter(Boolean)
    .join(" ");
  // Only the first part that the edits moved is offered in the menu. If none moved, the menu stays
  // empty.
  const moved = ops.map(movedPart).find(Boolean);
  const title = linesOf(
    step && [...step.layers, plural(step.segments, "segment"), plural(step.vias, "via"), ...step.impedance].join(", "),
    step && `Unconnected: ${step.unconnected.join(" → ")}`,
    ops.map(({ target }) => target).join(", "),
    item.readback && "KiCad read back",
  );
  // A step in a draft that nobody has closed yet counts as waiting and reads "Staged". Outside a
  // draft the edit is simply "Saved".
  const standing = inDraft ? STAGED_WORDS[closed ?? "waiting"] : "Saved";
  // An edit that is still staged or was discarded is not in the design, so it can't have been
  // undone there. It keeps its own word.
  const isThere = !inDraft || closed === "approved";
  const undone = isThere && editUndone(project, thread, item, stepOf(item, item.turnId, thread));
  const what = (
    <>
      {step && `${capitalize(step.state)}, `}
      {undone ? revertedWord({}) : standing}
      {/* The reply's card below counts errors alone. */}
      {change && <span title={linesOf(...drc!.added.slice(0, 5), "Errors and warnings")}>, DRC {change}</span>}
      {open && open[0] !== open[1] && `, Unconnected ${open.join(" → ")}`}
      <ReloadNote step={item} openedAt={layout.openedAt} />
    </>
  );
  const work = boardEditWork(thread, item);
  const menu = moved ? [{ label: `Show ${moved}`, run: () => layout.show(moved, work.shows === "staged") }] : [];
  return (
    <div className="card">
      <CardLine
        tag={step ? `${step.id} ${step.title}` : "Board step"}
        tone="info"
        what={what}
        title={title}
        menu={menu}
      >
        <CardButton title={work.title} onClick={() => layout.viewWork(work)}>
          View
        </CardButton>
      </CardLine>
    </div>
  );
}

/** Continues a line, when KiCad's board editor did not take the change well. */
export function ReloadNote({ step, openedAt }: { step: ThreadItemOf<"pcb-step">; openedAt: number }) {
  // The flag is true when the step came before the layout was opened, with both times on the same
  // clock.
  const note = reloadNote(step.kicad, onClock(step.at) < openedAt);
  if (!note) return null;
  return (
    <span className="warn" title={step.kicad ?? undefined}>
      , {note}
    </span>
  );
}
