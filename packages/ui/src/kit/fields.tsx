// The fields of a `.form`: the label above, the unit inside.

import { type ComponentProps, type ReactNode, useState } from "react";
import { Select, type SelectProps } from "./choices.js";
import { classes } from "./classes.js";
import { Chevron, Icon } from "./icons.js";
import { Spinner } from "./notices.js";

interface FieldProps {
  label: string;
  /** Takes the form's whole row. */
  wide?: boolean;
  /** The label is not shown, as in a table's cell. */
  bare?: boolean;
}

/** Round a control that has an accessible name of its own. */
export function Field({ label, wide, bare, children }: FieldProps & { children: ReactNode }) {
  if (bare) return children;
  return (
    <div className={classes("field", wide && "wide")}>
      <span>{label}</span>
      {children}
    </div>
  );
}

export function SelectField<Value extends string>({ wide, ...select }: SelectProps<Value> & { wide?: boolean }) {
  return (
    <Field label={select.label} wide={wide}>
      <Select {...select} />
    </Field>
  );
}

export interface TextFieldProps extends FieldProps, Omit<ComponentProps<"input">, "onChange"> {
  value: string;
  unit?: string | undefined;
  mono?: boolean;
  onChange(text: string): void;
}

/** Tells every key. */
export function TextField({ label, wide, bare, unit, mono, title, onChange, ...input }: TextFieldProps) {
  return (
    <Field label={label} wide={wide} bare={bare}>
      <label className="input" title={title}>
        <input
          aria-label={label}
          className={mono ? "mono" : undefined}
          spellCheck={false}
          autoComplete="off"
          onChange={(event) => onChange(event.target.value)}
          {...input}
        />
        {unit && <span>{unit}</span>}
      </label>
    </Field>
  );
}

interface SearchFieldProps extends Pick<ComponentProps<"input">, "placeholder" | "autoFocus"> {
  label: string;
  value: string;
  busy?: boolean;
  onChange(text: string): void;
}

/**
 * As a `ref` in place of `autoFocus`: the focus goes to what has just appeared, unless the person is typing elsewhere.
 * A form that was left open also appears when an agent turns to its part, and when the person goes from stage to stage.
 */
export function takeFocus(element: HTMLElement | null): void {
  if (!element || document.activeElement?.matches("input, textarea, nav *")) return;
  element.focus();
  // what is there already is a proposal, or an earlier search
  if (element instanceof HTMLInputElement) element.select();
}

export function SearchField({ label, busy, autoFocus, onChange, ...input }: SearchFieldProps) {
  return (
    <label className="input">
      <Icon c="find" />
      <input
        ref={autoFocus ? takeFocus : undefined}
        aria-label={label}
        placeholder={label}
        spellCheck={false}
        onChange={(event) => onChange(event.target.value)}
        {...input}
      />
      {busy && <Spinner />}
    </label>
  );
}

export function CheckField(props: {
  label: string;
  checked: boolean;
  disabled?: boolean;
  onChange(on: boolean): void;
}) {
  const { label, onChange, ...input } = props;
  return (
    <label className="check">
      <input type="checkbox" {...input} onChange={(event) => onChange(event.target.checked)} />
      {label}
    </label>
  );
}

interface CollapsedProps {
  label: string;
  title?: string | undefined;
  /** Whether it is open, and how to change that, where the answer outlives the view. */
  state?: readonly [open: boolean, setOpen: (open: boolean) => void];
  children: ReactNode;
}

/** Closed at first. */
export function Collapsed({ label, title, state, children }: CollapsedProps) {
  const own = useState(false);
  const [open, setOpen] = state ?? own;
  return (
    <div className="stack">
      <button type="button" className="fold" title={title} aria-expanded={open} onClick={() => setOpen(!open)}>
        {label}
        <Chevron />
      </button>
      {open && children}
    </div>
  );
}
