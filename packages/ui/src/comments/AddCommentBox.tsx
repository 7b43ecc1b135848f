// The fields with which the person adds a comment.

import type { ThreadAnchor } from "@gavrovesk/protocol/state";
import { type SyntheticEvent, useRef } from "react";
import { useClient } from "../client.js";
import { useTyped, useWork } from "../desk.js";
import { ErrorNotice, IconButton, useDesign } from "../kit.js";
import { anchorText, typedAnchor } from "./anchors.js";

/**
 * With an `anchor` the box asks only for the text; with null it shows a second field for the name
 * of a part, pin or net.
 */
export interface AddCommentBoxProps {
  projectId: string;
  /** Null: the person types what the comment is on. */
  anchor: ThreadAnchor | null;
  placeholder?: string;
}

/**
 * Both texts are held on the desk and not in the component, so they survive the box being closed.
 * The name in the second field is looked up only on submit.
 */
export function AddCommentBox({ projectId, anchor: fixed, placeholder = "Add a comment" }: AddCommentBoxProps) {
  const client = useClient();
  const { index } = useDesign();
  // One key for the typed text and for the work that sends it. An anchor of part R5 and pin 1
  // gives `comment R5.1`, so boxes for different anchors keep separate texts, errors and busy
  // states.
  const subject = `comment ${fixed ? anchorText(fixed) : ""}`;
  // `Desk.unseen` lists only texts that are about something, so this lets a half-written comment
  // be found once no view shows it. Without a fixed anchor it is null.
  const about = fixed && ({ kind: "item", anchor: fixed } as const);
  const { value: on, set: setOn } = useTyped(`${subject} on`, "");
  const { value: text, set: setText } = useTyped(subject, "", about);
  const { busy, error, save } = useWork(subject);
  // This also governs Enter, because a browser does not submit a form from the keyboard while its
  // submit button is disabled.
  const ready = !busy && text.trim() !== "" && (fixed !== null || on.trim() !== "");

  const field = useRef<HTMLInputElement>(null);
  const submit = (event: SyntheticEvent) => {
    event.preventDefault();
    // The button can't be pressed again before there is another text.
    field.current?.focus();
    void save(async () => {
      // A typed `r5` that matches nothing is tried again as `R5`. The result is null when neither
      // is found or the design index is not there yet; a name that fits several nets throws its
      // own error.
      const anchor = fixed ?? typedAnchor(index, on);
      if (!anchor) throw new Error("Not found");
      await client.request("comment.add", { projectId, anchor, text });
      // Cleared only after the request has succeeded, so a failed one leaves both texts in place
      // for another try.
      setOn("");
      setText("");
    });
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
          ref={field}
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
