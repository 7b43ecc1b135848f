// All comments of a project, newest first.

import type { ProjectState } from "@gavrovesk/protocol/state";
import { useKept } from "../desk.js";
import { AgentButton, Segmented } from "../kit.js";
import { AddCommentBox } from "./AddCommentBox.js";
import { type AskAgent, CommentItem } from "./CommentItem.js";

/**
 * Names no comments itself: the agent reads the list when it starts, so comments added after the
 * button was pressed can still be included.
 */
const ADDRESS_ALL =
  "Address the open comments on this design (comments_get lists them). Resolve each with comment_resolve and a note on what changed.";

/**
 * The chosen filter is kept on the desk, so it is still set when the person comes back to this
 * view.
 */
export function CommentsSection({ project, onAsk }: { project: ProjectState; onAsk: AskAgent }) {
  const [filter, setFilter] = useKept<"open" | "resolved" | "all">("comments filter", "open");
  // Relies on comments being stored oldest first. `toReversed` makes a copy; reversing in place
  // would alter the folded state that other views read and compare by identity.
  const all = project.comments.toReversed();
  // All three are built whichever is shown, because the filter bar shows each one's count. With
  // five comments of which two are resolved, the counts are 3 open, 2 resolved and 5 in all.
  const lists = {
    all,
    open: all.filter(({ resolved }) => !resolved),
    resolved: all.filter(({ resolved }) => resolved),
  };
  return (
    <>
      <div className="filter-bar">
        <Segmented
          label="Comments"
          value={filter}
          onChange={(value) => setFilter(value)}
          options={[
            { value: "open", label: "Open", count: lists.open.length },
            { value: "resolved", label: "Resolved", count: lists.resolved.length },
            { value: "all", label: "All", count: all.length },
          ]}
        />
        {lists.open.length > 0 && (
          <span className="end">
            <AgentButton onClick={() => onAsk(ADDRESS_ALL)} />
          </span>
        )}
      </div>
      <div className="scroll comments">
        <AddCommentBox projectId={project.id} anchor={null} placeholder="Comment" />
        {lists[filter].map((comment) => (
          <CommentItem key={comment.id} projectId={project.id} comment={comment} showAnchor onAsk={onAsk} />
        ))}
        {lists[filter].length === 0 && <p className="faint">None</p>}
      </div>
    </>
  );
}
