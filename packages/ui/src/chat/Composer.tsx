// The message box. Enter sends and Shift+Enter breaks the line; while a turn runs and nothing is typed, its button
// stops.

import { type KeyboardEvent, type ReactNode, useRef } from "react";
import { classes, Icon, useOnChange } from "../kit.js";
import type { Sending } from "./sending.js";

interface ComposerProps {
  sending: Sending;
  running: boolean;
  /** The box takes the focus whenever this is new and not empty. */
  focusKey?: unknown;
  notice?: ReactNode;
  chips?: ReactNode;
  /** The controls beside the button. */
  children?: ReactNode;
  onSend(text: string): void;
  onStop(): void;
}

/**
 * The parent owns the text, through `sending`; this box only decides what Enter and the button do
 * with it. Text that is all spaces counts as empty.
 */
export function Composer({ sending, running, focusKey, notice, chips, children, onSend, onStop }: ComposerProps) {
  const box = useRef<HTMLTextAreaElement>(null);
  // An empty key, such as the 0 that AgentPane starts with, leaves the focus where it is.
  useOnChange(focusKey, () => focusKey && box.current?.focus());

  const text = sending.text.trim();
  const ready = text !== "" && !sending.busy;
  // While a turn runs, an empty box makes the button stop it, and "hi" in the box turns it back to
  // sending. With text typed and a send still busy, the button is disabled.
  const stops = running && text === "";
  const send = () => {
    // `text` was read in this render, so emptying the box first does not lose it. A click has
    // moved the focus to the button, hence the call below that returns it.
    sending.setText("");
    onSend(text);
    box.current?.focus();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Enter accepts its suggestion and must not send half a
    // word.
    if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
    // Cancelled even when nothing can be sent, or Enter would break the line in an empty or busy
    // box.
    event.preventDefault();
    if (ready) send();
  };

  return (
    <div className="composer">
      {notice}
      {chips && <div className="wrap">{chips}</div>}
      <textarea
        ref={box}
        rows={1}
        aria-label="Message"
        placeholder={running ? "Queue a message" : "Message"}
        value={sending.text}
        onChange={(event) => sending.type(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <footer>
        {children}
        <button
          type="button"
          className={classes("send", stops && "stop")}
          aria-label={stops ? "Stop" : "Send"}
          title={stops ? "Stop" : "Send"}
          disabled={!stops && !ready}
          onClick={() => (stops ? onStop() : send())}
        >
          {stops ? <Icon c="stop" size={10} /> : <Icon c="send" size={15} />}
        </button>
      </footer>
    </div>
  );
}

/**
 * Removing the chip clears only the instructions; the typed text stays.
 */
export function InstructionsChip({ sending: { instructions, setInstructions } }: { sending: Sending }) {
  if (!instructions) return null;
  return (
    <Token name="instructions" title={instructions.text} onRemove={() => setInstructions(null)}>
      <Icon c="agent" size={12} />
      Instructions
    </Token>
  );
}

/**
 * The children replace the visible name, but the remove button is still announced by `name`.
 */
export function Token({
  name,
  title,
  onRemove,
  children,
}: {
  name: string;
  title: string;
  onRemove(): void;
  children?: ReactNode;
}) {
  return (
    <span className="token" title={title}>
      {children ?? <span className="cut">{name}</span>}
      <button type="button" aria-label={`Remove ${name}`} onClick={() => onRemove()}>
        <Icon c="close" size={11} />
      </button>
    </span>
  );
}
