/*
 * Turns a draft of staged changes into one line of status, a main button and a menu. What blocks
 * the draft comes from the draft itself; what delays it comes from the files open in KiCad and
 * from the project's other running chats, which `othersAtWork` gathers and `waitingWords` puts
 * into words. Two pieces of state change the card: one swaps the buttons for a confirmation of
 * Discard, the other opens a box for a request to the agent. Applying, discarding and requesting
 * are all disabled while the agent runs.
 */
import { mustBeRedone, readDraftBlock } from "@gavrovesk/protocol/recorded";
import { type DraftState, entryOf, type HubState } from "@gavrovesk/protocol/state";
import { plural } from "@gavrovesk/protocol/text";
import { useSnapshot } from "../../client.js";
import { useTyped } from "../../desk.js";
import { CardLine, Spinner, takeFocus, useKeyedState } from "../../kit.js";
import { stagedFiles } from "../../lib/history.js";
import { BLOCK_LABELS, GIT_STATUS_WORDS, linesOf } from "../../lib/text.js";
import { approveVerb, goesInAlone } from "../../lib/turns.js";
import type { ChatActions } from "../../shell/actions.js";
import { CardButton } from "./CardButton.js";

/** Changes that wait for the person's approval, or for KiCad to let go of their files. */
export function StagedChangesCard({
  threadId,
  draft,
  running,
  actions: { drafts },
}: {
  threadId: string;
  draft: DraftState;
  running: boolean;
  actions: ChatActions;
}) {
  const { files, beside = [], held } = draft;
  // What the person asks to have changed; null while that box is closed.
  const about = { kind: "staged changes", threadId } as const;
  const { value: request, set: setRequest, open } = useTyped<string | null>(`changes needed ${threadId}`, null, about);
  // Nothing brings them back, so Discard asks once, and again when others have been staged.
  const [discarding, setDiscarding] = useKeyedState(draft.head, false);

  // Asks for one joined text rather than a list, because equal texts compare as equal while a
  // fresh array never does.
  const others = useSnapshot(({ state }) => othersAtWork(state, threadId));
  const [waits, until] = waitingWords(drafts.inKicad, others);
  // What holds the draft is told before a mere difference from the design. With neither, there is
  // no reason and no block.
  const reason = held?.blocked ?? draft.differs;
  const block = reason ? readDraftBlock(reason) : null;
  // Where others changed the same files, nobody can apply them until that is gone. Else only the writing failed.
  const conflict = held && mustBeRedone(held) ? held.blocked : null;
  // A block of kind "conflict" that need not be redone gets no label here. The status is then
  // empty, and only the reason under the line tells of it.
  const blocked = block && (block !== "conflict" || conflict) && BLOCK_LABELS[block];
  // The first that applies wins: a running agent, then a block, then the wait of a draft that goes
  // in by itself.
  const status = running ? "Agent running" : block ? blocked : goesInAlone(draft) && waits;
  const why = goesInAlone(draft) ? until : undefined;
  // In a conflict, approving is replaced by a redo that passes on the reason for the conflict. In
  // other cases the button approves, even if an earlier writing failed.
  const way = conflict
    ? {
        verb: "Discard and redo",
        title: "Have the agent make the same changes on the design as it is now",
        run: () => drafts.discardAndRedo(conflict),
      }
    : { verb: approveVerb(draft), title: "Write the staged changes to the design files", run: drafts.approve };
  // The status continues a sentence, so "Waiting for KiCad" becomes ", waiting for KiCad". It
  // isn't empty at that point, so it has a first letter.
  const what = (
    <>
      {plural(stagedFiles(draft), "file")}, not applied
      {status && (
        <span className={running ? undefined : "warn"} title={why}>
          , {status[0]!.toLowerCase() + status.slice(1)}
        </span>
      )}
    </>
  );
  const title = linesOf(
    draft.note,
    ...files.map(({ status, path }) => `${GIT_STATUS_WORDS[status]} · ${path}`),
    ...beside,
    ...draft.summary,
  );
  // A held draft can't be sent back with a request. If the box is already open, even empty, `??`
  // leaves its text alone, since only null counts as closed. Discard merely asks here; the red
  // button does it.
  const menu = [
    ...(held ? [] : [{ label: "Request changes…", disabled: running, run: () => request ?? open("") }]),
    { label: "Discard", danger: true, disabled: running || drafts.busy, run: () => setDiscarding(true) },
  ];
  // The box closes only when the request got through, so after a failure the text is still there
  // to send again.
  const revise = async (text: string) => (await drafts.revise(text)) && setRequest(null);

  return (
    <div className="card">
      <CardLine tag="Staged changes" tone="accent" accent whole what={what} title={title} menu={menu}>
        {discarding ? (
          <>
            <CardButton
              look="danger"
              title="The staged changes are lost: there is no Undo"
              disabled={running || drafts.busy}
              onClick={drafts.discard}
            >
              {drafts.busy && <Spinner />}
              Discard
            </CardButton>
            <CardButton look="ghost" onClick={() => setDiscarding(false)}>
              Cancel
            </CardButton>
          </>
        ) : (
          <>
            <CardButton title="Compare with base on the canvas" onClick={drafts.show}>
              View
            </CardButton>
            <CardButton look="primary" title={way.title} disabled={running || drafts.busy} onClick={way.run}>
              {drafts.busy && <Spinner />}
              {way.verb}
            </CardButton>
          </>
        )}
      </CardLine>
      {reason && !running && <div className="card-body faint">{reason}</div>}
      {request !== null && (
        <div className="card-body stack">
          <textarea
            className="input"
            rows={3}
            aria-label="Changes needed"
            placeholder="Changes needed"
            ref={takeFocus}
            value={request}
            onChange={(event) => setRequest(event.target.value)}
          />
          <div className="end">
            <CardButton look="primary" disabled={running || !request.trim()} onClick={() => revise(request.trim())}>
              Send to agent
            </CardButton>
            <CardButton look="ghost" onClick={() => setRequest(null)}>
              Cancel
            </CardButton>
          </div>
        </div>
      )}
    </div>
  );
}

/** The titles of the project's other chats that run, as one text. */
function othersAtWork({ threads }: HubState, threadId: string): string {
  // Only chats of the same project with a turn under way are named, and this one is left out. Two
  // of them read “A”, “B”.
  const projectId = entryOf(threads, threadId)?.projectId;
  return Object.values(threads)
    .filter((thread) => thread.projectId === projectId && thread.runningTurn !== null && thread.id !== threadId)
    .map(({ title }) => `“${title}”`)
    .join(", ");
}

/** What keeps changes out that go in by themselves, and when they go in. */
function waitingWords(inKicad: string, others: string): [status: string, until: string] {
  // `inKicad` is a list in one text, so a comma followed by a space means more than one file.
  const them = inKicad.includes(", ") ? "them" : "it";
  // KiCad is named before other chats, and its sentence mentions both conditions. Only when
  // neither applies are the changes said to be going in.
  if (inKicad)
    return [
      "Waiting for KiCad",
      `KiCad has ${inKicad} open. These go in once it has closed ${them} and no chat is running.`,
    ];
  if (others) return ["Waiting for other chats", `These go in once no chat is running. At work: ${others}`];
  return ["Going in", "These go in once they are checked."];
}
