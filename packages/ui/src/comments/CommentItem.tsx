// One comment with its actions.

import type { Author, CommentAnchor } from "@gavrovesk/protocol/events";
import { type CommentRecord, entryOf } from "@gavrovesk/protocol/state";
import { lastPart } from "@gavrovesk/protocol/text";
import { useState } from "react";
import { useClient, useSnapshot } from "../client.js";
import {
  AgentButton,
  classes,
  ErrorNotice,
  Icon,
  IconButton,
  NetChip,
  RefChip,
  useDesign,
  useNow,
  useSteadyJob,
} from "../kit.js";
import { capitalize, errorText, relativeTime } from "../lib/text.js";
import { anchorNet, anchorText } from "./anchors.js";

/** Hands a text to the agent. A new chat takes the label as its title. */
export type AskAgent = (text: string, label?: string) => void;

export interface CommentItemProps {
  projectId: string;
  comment: CommentRecord;
  /**
   * Shows the anchor and, with it, the badge for an anchor that is no longer in the schematic. A
   * list whose comments all share one anchor can leave both out.
   */
  showAnchor: boolean;
  onAsk: AskAgent;
}

/**
 * The buttons only send requests; the comment itself changes when the hub's event has been folded
 * into the state and arrives as a new `comment`. What is kept here is just the last failure of
 * this item's own requests.
 */
export function CommentItem({ projectId, comment, showAnchor, onAsk }: CommentItemProps) {
  const { id: commentId, anchor, text, author, at, draft, resolved } = comment;
  const client = useClient();
  const [error, setError] = useState<string | null>(null);
  const writer = useAuthorWords(author);
  // Called for an open comment too, since hooks must run in the same order at each draw. It then
  // yields "you", which is not shown because the resolved line is left out.
  const resolver = useAuthorWords(resolved?.by);
  const job = resolved ? "Reopen" : "Resolve";
  const steady = useSteadyJob(job);
  const now = useNow(60_000);
  // Handles both outcomes, so a failed request ends as a notice under the comment and not as an
  // unhandled rejection. A later success clears the notice.
  const report = (request: Promise<unknown>) =>
    request.then(
      () => setError(null),
      (failure) => setError(errorText(failure)),
    );
  // The text carries the comment's id because the agent needs it to resolve this one and no other.
  // For part R5 and pin 1 it reads "on R5.1"; an anchor without part or net reads "on the design".
  const ask = () =>
    onAsk(
      `Comment ${commentId} on ${anchorText(anchor)}: “${text}”. Address it, then resolve it with comment_resolve.`,
      `Comment ${commentId}`,
    );

  return (
    <article className={classes("comment", resolved && "resolved")}>
      <header className="row small">
        {showAnchor && <AnchorChip anchor={anchor} />}
        <span className="cut muted" title={capitalize(writer)}>
          {capitalize(writer)}
        </span>
        {draft && (
          <span className="badge accent" title="Discarded if staged changes are discarded">
            Staged
          </span>
        )}
        <span className="faint">{relativeTime(at, now)}</span>
        <span className="row end actions">
          {!resolved && <AgentButton iconOnly sm onClick={ask} />}
          <IconButton
            sm
            label={job}
            {...steady}
            onClick={() => report(client.request("comment.resolve", { projectId, commentId, resolved: !resolved }))}
          >
            <Icon c={resolved ? "undo" : "apply"} size={14} />
          </IconButton>
          <IconButton
            sm
            c="remove"
            label="Delete"
            className="reveal"
            onClick={() => report(client.request("comment.remove", { projectId, commentId }))}
          />
        </span>
      </header>
      {showAnchor && <Missing anchor={anchor} />}
      <p>{text}</p>
      {resolved && (
        <p className="small faint" title={resolved.draft ? "In staged changes (reopens if discarded)" : undefined}>
          Resolved · {resolver} · {relativeTime(resolved.at, now)}
          {resolved.note && `: ${resolved.note}`}
        </p>
      )}
      <ErrorNotice error={error} />
    </article>
  );
}

/** A text, so that the comment doesn't draw again with every event of its author's chat. */
function useAuthorWords(author: Author | undefined): string {
  // The title is looked up in the current state, so a renamed chat shows its new name. Whatever is
  // not an agent, undefined included, becomes "you".
  return useSnapshot(({ state }) =>
    author?.kind === "agent" ? `agent · ${entryOf(state.threads, author.threadId)?.title ?? "Unknown chat"}` : "you",
  );
}

/**
 * A part wins over a net, and the file is named only when there is neither.
 */
function AnchorChip({ anchor }: { anchor: CommentAnchor }) {
  const { index } = useDesign();
  const { ref, pin, file } = anchor;
  // The net's present name: if the recorded one is gone from the index, the net now on the pin in
  // `via` takes its place. It is null only for an anchor without a net, so `net!` below holds once
  // the first return is passed.
  const net = anchorNet(anchor, index);
  if (!ref && !net) return <span className="mono faint">{file ? lastPart(file) : "Unknown location"}</span>;
  return ref ? <RefChip part={ref} pin={pin} /> : <NetChip name={net!} />;
}

/** On a line of its own: beside the anchor it pushed the buttons out of the Inspector. */
function Missing({ anchor }: { anchor: CommentAnchor }) {
  const { index } = useDesign();
  const { ref } = anchor;
  const net = anchorNet(anchor, index);
  // Nothing is claimed while the index is not there or for an anchor with neither part nor net.
  // For a part only its reference is looked up, not the pin: a comment on R5.1 gets the badge when
  // R5 is gone. `net!` is reached only without a `ref`, when the check before it has proved a net.
  if (!index || !(ref || net) || (ref ? index.parts.has(ref) : index.nets.has(net!))) return null;
  return (
    <div>
      <span className="badge warn">Not in the schematic</span>
    </div>
  );
}
