// The comments on one part or net, as a group of its inspector.

import type { ProjectState } from "@gavrovesk/protocol/state";
import { useState } from "react";
import { useDesign } from "../kit.js";
import { AddCommentBox } from "./AddCommentBox.js";
import { anchorNet, anchorText } from "./anchors.js";
import { type AskAgent, CommentItem } from "./CommentItem.js";

export interface InspectorCommentsProps {
  project: ProjectState;
  /**
   * A whole part or a net, never a single pin; new comments from this group are attached to
   * exactly this.
   */
  on: { ref: string } | { net: string };
  onAsk: AskAgent;
}

export function InspectorComments({ project, on, onAsk }: InspectorCommentsProps) {
  const { index } = useDesign();
  const [showResolved, setShowResolved] = useState(false);
  // A part is matched by its reference alone, so U1 also collects comments on U1.3; those show
  // their anchor below to tell them apart. A net is compared by its present name, so a comment
  // made before KiCad renamed the net can still be found through its pin.
  const all = project.comments.filter(({ anchor }) =>
    "ref" in on ? anchor.ref === on.ref : anchorNet(anchor, index) === on.net,
  );
  // Whatever is in `all` but not here is resolved. With five and three, the link offers "Show 2
  // resolved"; with equal lengths there is no link.
  const open = all.filter(({ resolved }) => !resolved);
  return (
    <div className="group">
      <div className="row">
        <h3>Comments{open.length > 0 && ` · ${open.length} open`}</h3>
        {open.length < all.length && (
          <button type="button" className="link small end" onClick={() => setShowResolved(!showResolved)}>
            {showResolved ? "Hide resolved" : `Show ${all.length - open.length} resolved`}
          </button>
        )}
      </div>
      {(showResolved ? all : open).map((comment) => (
        <CommentItem
          key={comment.id}
          projectId={project.id}
          comment={comment}
          showAnchor={"ref" in on && Boolean(comment.anchor.pin)}
          onAsk={onAsk}
        />
      ))}
      {/* Keyed, so that words typed for one part are never sent for the next. */}
      <AddCommentBox key={anchorText(on)} projectId={project.id} anchor={on} />
    </div>
  );
}
