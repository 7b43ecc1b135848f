// Small pieces that several panes are made of.

import type { ComponentProps, KeyboardEvent, ReactNode } from "react";
import { useTyped } from "../desk.js";
import { classes, Icon, IconButton, Spinner, type Tone, useCopied } from "../kit.js";

export function Section({ label, note, children }: { label: string; note?: ReactNode; children: ReactNode }) {
  return (
    <section aria-label={label}>
      <h3 className="row label">
        {label} {note}
      </h3>
      {children}
    </section>
  );
}

export const None = () => <p className="faint">None</p>;

/** A button in a row or a box. */
export function SmallButton({ className, ...button }: ComponentProps<"button">) {
  return <button type="button" className={classes("button sm", className)} {...button} />;
}

/** Without a tone it is hollow. */
export function Dot({ tone, label }: { tone?: Tone | "faint" | false; label: string }) {
  return <span className={classes("dot", tone || "hollow")} role="img" aria-label={label} />;
}

export interface CheckProps {
  label: string;
  hint?: string;
  checked: boolean;
  disabled: boolean;
  onChange(checked: boolean): void;
}

export function Check({ label, hint, onChange, ...input }: CheckProps) {
  return (
    <div>
      <label className="check">
        <input type="checkbox" {...input} onChange={(event) => onChange(event.target.checked)} />
        {label}
      </label>
      {hint && <p className="hint small faint">{hint}</p>}
    </div>
  );
}

type TextInputProps = Omit<ComponentProps<"input">, "onChange"> & { label: string; onChange(value: string): void };

/** Its label is its placeholder too, unless it has another. */
export function TextInput({ label, onChange, ...input }: TextInputProps) {
  return (
    <input
      className="input"
      aria-label={label}
      placeholder={label}
      spellCheck={false}
      autoCapitalize="off"
      {...input}
      onChange={(event) => onChange(event.target.value)}
    />
  );
}

/** What is typed into a form's text fields. It is there again when the pane or the dialog is, until it was sent. */
export function useTypedFields<Texts extends Readonly<Record<string, string>>>(subject: string, empty: Texts) {
  const { value: typed, set, done } = useTyped(subject, empty);
  const field = (key: keyof Texts) => ({
    value: typed[key],
    onChange: (text: string) => set((now) => ({ ...now, [key]: text })),
  });
  return { typed, field, done };
}

/** Fields in one line; Enter presses its submit button. */
export function Fields({ onSubmit, ...form }: Omit<ComponentProps<"form">, "onSubmit"> & { onSubmit(): void }) {
  return (
    <form
      className="row fields"
      {...form}
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit();
      }}
    />
  );
}

/** Escape closes the innermost thing, and not the dialog with it. */
export const onEscape = (close: () => void) => ({
  onKeyDown(event: KeyboardEvent) {
    if (event.key !== "Escape") return;
    event.stopPropagation();
    close();
  },
});

export function CheckAgain({ busy, onClick }: { busy: boolean; onClick(): void }) {
  return (
    <IconButton c="refresh" label="Check again" disabled={busy} onClick={() => onClick()}>
      {busy && <Spinner />}
    </IconButton>
  );
}

interface ListToolsProps {
  /** What the list holds. */
  about: string;
  checking: boolean;
  onCheck(): void;
  adding: boolean;
  onAdd(open: boolean): void;
}

/** The line above a list that can be checked again and added to. */
export function ListTools(props: ListToolsProps) {
  return (
    <div className="row">
      <p className="muted">{props.about}</p>
      <span className="end">
        <CheckAgain busy={props.checking} onClick={props.onCheck} />
        <button
          type="button"
          className="button"
          aria-expanded={props.adding}
          onClick={() => props.onAdd(!props.adding)}
        >
          <Icon c="add" />
          Add
        </button>
      </span>
    </div>
  );
}

export function AddBox({ title, onClose, children }: { title: string; onClose(): void; children: ReactNode }) {
  return (
    <section className="card" aria-label={title} {...onEscape(onClose)}>
      <header className="setup-row">
        <h3>{title}</h3>
        <span className="end">
          <IconButton c="close" sm onClick={onClose} />
        </span>
      </header>
      {children}
    </section>
  );
}

/** What opens below a row. */
export function RowBox({ onClose, children }: { onClose(): void; children: ReactNode }) {
  return (
    <div className="row-box" {...onEscape(onClose)}>
      <div className="stack">{children}</div>
      <IconButton c="close" sm onClick={onClose} />
    </div>
  );
}

export function RemoveQuestion({ label, onRemove, onClose }: { label: string; onRemove(): void; onClose(): void }) {
  return (
    <div className="row-box" {...onEscape(onClose)}>
      <p className="cut">Remove {label}?</p>
      <SmallButton className="danger" onClick={onRemove}>
        Remove
      </SmallButton>
      <SmallButton className="ghost" autoFocus onClick={onClose}>
        Cancel
      </SmallButton>
    </div>
  );
}

/** A command for the person to run. */
export function CommandCopy({ text }: { text: string }) {
  const { copied, copy } = useCopied();
  return (
    <span className="row command">
      <code className="cut" title={text}>
        {text}
      </code>
      <IconButton c="copy" label="Copy" sm onClick={() => copy(text)}>
        {copied && <Icon c="ok" className="ok" />}
      </IconButton>
    </span>
  );
}
