/*
 * Takes a message and an optional email address, sends both with one request and closes itself
 * shortly after a success. The two texts are held by the hooks of desk.js under their own keys,
 * while whether it was sent is the dialog's own state. That state picks the view: thanks, a notice
 * that feedback is barred, or the form. A failed request leaves the form and its text in place
 * beside the error.
 */
import { type KeyboardEvent, useState } from "react";
import { useAsk, useClient } from "../../client.js";
import { useKept, useTyped } from "../../desk.js";
import { Dialog, ErrorNotice, Notice, useAttempt, useOnChange } from "../../kit.js";

/**
 * Long enough to read the thanks before the dialog closes.
 */
const THANKS_MS = 1600;

/** Sends a message to the makers, through the hub. */
export function FeedbackDialog({ onClose }: { onClose(): void }) {
  const client = useClient();
  // Undefined until the hub answers; the form works without it. Its barred notice replaces the
  // form only while the message is empty, so text already written stays within reach.
  const about = useAsk("feedback.about", {}).answer;
  const { value: message, set: setMessage, done } = useTyped("feedback", "");
  const [email, setEmail] = useKept("feedback email", "");
  const [sent, setSent] = useState(false);
  const { busy, error, run } = useAttempt();
  const ready = !busy && message.trim() !== "";

  // The timer starts once sent turns true. Its cleanup keeps onClose from being called later if
  // the person has closed the dialog first.
  useOnChange(sent, () => {
    if (!sent) return;
    const timer = setTimeout(onClose, THANKS_MS);
    return () => clearTimeout(timer);
  });

  const send = async () => {
    // The shortcut can come here without the button, hence the check of ready. A falsy result of
    // run means failure: the text is then neither marked as sent nor given up. A blank email goes
    // out as null.
    if (!ready || !(await run(() => client.request("feedback.send", { message, email: email.trim() || null })))) return;
    setSent(true);
    done();
  };
  // Enter alone stays a line break in the message.
  const sendByKey = ({ key, metaKey, ctrlKey }: KeyboardEvent) => key === "Enter" && (metaKey || ctrlKey) && send();

  return (
    <Dialog title="Feedback" busy={busy} onClose={onClose}>
      {sent ? (
        <div className="stack" role="status">
          <Notice tone="ok" c="ok" text="Sent. Thank you." />
        </div>
      ) : about?.barred && message === "" ? (
        <div className="stack">
          <Notice text={about.barred} />
        </div>
      ) : (
        <>
          <div className="stack">
            <textarea
              className="input"
              rows={6}
              maxLength={5000}
              aria-label="Message"
              placeholder="What's working, what isn't?"
              data-autofocus
              disabled={busy}
              value={message}
              onChange={(event) => setMessage(event.target.value)}
              onKeyDown={sendByKey}
            />
            <input
              className="input"
              inputMode="email"
              autoComplete="email"
              aria-label="Email"
              placeholder="Email for a reply (optional)"
              disabled={busy}
              value={email}
              onChange={(event) => setEmail(event.target.value)}
            />
            <ErrorNotice error={error} />
          </div>
          <footer>
            {about && <span className="small faint">{`Sent with ${about.app} ${about.version} and ${about.os}.`}</span>}
            <button type="button" className="button primary end" disabled={!ready} onClick={send}>
              {busy ? "Sending…" : "Send"}
            </button>
          </footer>
        </>
      )}
    </Dialog>
  );
}
