// Buttons that show a glyph. One with words alone is plain markup: <button type="button" className="button">.

import { type ComponentProps, type KeyboardEvent, type MouseEvent, useState } from "react";
import { classes } from "./classes.js";
import { ICONS, Icon, type IconKey } from "./icons.js";

type ButtonProps = ComponentProps<"button"> & {
  label?: string;
  /** Given, the button is a toggle in that state. */
  on?: boolean;
};

/** `children` stand in for the glyph. */
export function IconButton(props: ButtonProps & { c?: IconKey; size?: number; sm?: boolean }) {
  const { c, label = c ? ICONS[c].label : "", on, size = 14, sm, className, children, ...rest } = props;
  return (
    <button
      type="button"
      className={classes("icon-button", sm && "sm", className)}
      aria-label={label}
      title={label}
      aria-pressed={on}
      {...rest}
    >
      {children || (c && <Icon c={c} size={size} />)}
    </button>
  );
}

/** A button of a stage bar. `children` stand in for the glyph. */
export function ToolButton({ c, label = ICONS[c].label, title, on, children, ...rest }: ButtonProps & { c: IconKey }) {
  return (
    <button type="button" className="tool" aria-label={label} title={title ?? label} aria-pressed={on} {...rest}>
      {children || <Icon c={c} size={14} />}
      <span className="words">{label}</span>
    </button>
  );
}

/** At the end of a row that shows what runs. */
export const StopButton = ({ onClick }: { onClick(): void }) => (
  <button type="button" className="button sm end" onClick={onClick}>
    <Icon c="stop" />
    Stop
  </button>
);

export interface AgentButtonProps {
  label?: string;
  title?: string;
  iconOnly?: boolean;
  sm?: boolean;
  disabled?: boolean;
  onClick(): void;
}

/** Hands something to the agent. Its click never reaches the row that it stands in. */
export function AgentButton({ label = ICONS.agent.label, title, iconOnly, sm, disabled, onClick }: AgentButtonProps) {
  const click = (event: MouseEvent) => {
    event.stopPropagation();
    onClick();
  };
  if (iconOnly) {
    return <IconButton c="agent" label={label} title={title ?? label} sm={sm} disabled={disabled} onClick={click} />;
  }
  return (
    <button
      type="button"
      className={classes("button agent", sm && "sm")}
      title={title}
      disabled={disabled}
      onClick={click}
    >
      <Icon c="agent" />
      {label}
    </button>
  );
}

interface ConfirmButtonProps {
  label: string;
  title?: string;
  /** Stands in for the words until the button is pressed. */
  icon?: IconKey;
  /** What else there is to know, shown while it asks. */
  question?: string;
  disabled?: boolean;
  onConfirm(): void;
}

/** For what takes something away: it asks once more. */
export function ConfirmButton({ label, title, icon, question, disabled, onConfirm }: ConfirmButtonProps) {
  const [asking, setAsking] = useState(false);
  const ask = () => setAsking(true);
  const stop = () => setAsking(false);
  const confirm = () => {
    stop();
    onConfirm();
  };
  if (!asking && icon) return <IconButton c={icon} sm disabled={disabled} onClick={ask} />;
  return (
    <span className="end">
      {asking && question && <span className="small muted">{question}</span>}
      <button
        type="button"
        className={classes("button sm", asking ? "danger" : "ghost")}
        title={title}
        disabled={disabled}
        onClick={asking ? confirm : ask}
      >
        {label}
      </button>
      {asking && (
        <button type="button" className="button ghost sm" onClick={stop}>
          Cancel
        </button>
      )}
    </span>
  );
}

/**
 * Properties that put a row in the tab order: Enter or Space runs `action`, the arrows go to the rows beside it. A
 * control in the row keeps its keys.
 */
export function keyActivate(action: (event: KeyboardEvent) => void) {
  return {
    tabIndex: 0,
    "data-row": "",
    onKeyDown(event: KeyboardEvent) {
      const { key, target, currentTarget } = event;
      if (target !== currentTarget) return;
      if (key === "Enter" || key === " ") {
        event.preventDefault();
        action(event);
      }
      const beside = key === "ArrowDown" ? "nextElementSibling" : key === "ArrowUp" && "previousElementSibling";
      if (!beside) return;
      let row = currentTarget[beside];
      while (row && !row.matches("[tabindex]")) row = row[beside];
      if (!row) return;
      event.preventDefault();
      (row as HTMLElement).focus();
    },
  };
}

/** The key handler of an inline editor: Enter in a one-line field saves, Escape cancels. */
export function editorKeys(save: (() => unknown) | null, cancel: () => unknown) {
  return (event: KeyboardEvent) => {
    const enter = event.key === "Enter" && !event.shiftKey && (event.target as Element).matches("input, select");
    const action = event.key === "Escape" ? cancel : enter && save;
    if (!action || event.nativeEvent.isComposing) return;
    event.preventDefault();
    event.stopPropagation();
    action();
  };
}
