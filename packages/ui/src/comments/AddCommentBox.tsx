// The fields with which the person adds a comment.

import type { CommentAnchor } from "@gavrovesk/protocol/events";
import { type SyntheticEvent, useState } from "react";
import { useClient } from "../client.js";
import { ErrorNotice, IconButton, useDesign } from "../kit.js";
import { errorText } from "../lib/text.js";
import { typedAnchor } from "./anchors.js";

export interface AddCommentBoxProps {
  projectId: string;
  /** Null: the person types what the comment is on. */
  anchor: CommentAnchor | null;
  placeholder?: string;
}

export function AddCommentBox({ projectId, anchor: fixed, placeholder = "Add a comment" }: AddCommentBoxProps) {
  const client = useClient();
  const { index } = useDesign();
  const [on, setOn] = useState("");
  const [text, setText] = useState("");
  const [sending, setSending] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const ready = !sending && text.trim() !== "" && (fixed !== null || on.trim() !== "");

  const submit = async (event: SyntheticEvent) => {
    event.preventDefault();
    const anchor = fixed ?? typedAnchor(index, on);
    if (!anchor) return setError("Not found");
    setSending(true);
    try {
      await client.request("comment.add", { projectId, anchor, text });
      setOn("");
      setText("");
      setError(null);
    } catch (failure) {
      setError(errorText(failure));
    }
    setSending(false);
  };

  return (
    <form className="add-comment" onSubmit={submit}>
      <div className="row">
        {!fixed && (
          <input
            className="input on"
            aria-label="On"
            placeholder="On"
            title="A part, pin or net"
            spellCheck={false}
            value={on}
            onChange={(event) => setOn(event.target.value)}
          />
        )}
        <input
          className="input"
          aria-label="Comment"
          placeholder={placeholder}
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
        <IconButton type="submit" c="comment" label="Add comment" disabled={!ready} />
      </div>
      <ErrorNotice error={error} />
    </form>
  );
}
