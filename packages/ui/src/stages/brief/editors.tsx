// What the Brief's editors share: fields, the row of buttons, the keys, and the editor of long texts.

import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { type ReactNode, useEffect, useState } from "react";
import { classes, editorKeys, IconButton, Select, Spinner, useStable } from "../../kit.js";
import { useBrief, useBriefSave } from "./context.js";
import { editingOf } from "./editing.js";
import { RowButton } from "./items.js";
import { Prose, type ProseOp } from "./prose.js";

export interface Bound<Value> {
  value: Value;
  onChange(value: NoInfer<Value>): void;
}

/** An editor's values, and `field(name)`: the properties that tie a control to one of them. */
export function useFields<Fields extends object>(start: Fields) {
  const [values, setValues] = useState(start);
  const field = <Name extends keyof Fields>(name: Name): Bound<Fields[Name]> => ({
    value: values[name],
    onChange: (value) => setValues((values) => ({ ...values, [name]: value })),
  });
  return [values, field] as const;
}

export interface ItemEditorProps {
  /** None for a new item. */
  item?: { id: string; rev: number };
  /** The operation that Save sends, without the id of an existing item and its base; null while it can't be saved. */
  op: BriefOp | null;
  onDone(): void;
  onCancel?(): void;
  removable?: boolean;
  enterSaves?: boolean;
  /** After the buttons. */
  extra?: ReactNode;
  children: ReactNode;
}

/** A form that sends one operation, based on the item as it was when the form opened. */
export function ItemEditor(props: ItemEditorProps) {
  const { item, op, onDone, onCancel = onDone, removable = true, enterSaves = true, extra, children } = props;
  const [opened] = useState(item && { id: item.id, base: item.rev });
  const { busy, save } = useBriefSave(onDone);
  const onSave = () => op && !busy && save({ ...op, ...opened });
  return (
    <fieldset className="editor stack" onKeyDown={editorKeys(enterSaves ? onSave : null, onCancel)}>
      <div className="form">{children}</div>
      <EditorActions onSave={onSave} onCancel={onCancel} disabled={!op} busy={busy}>
        {extra}
        {opened && removable && <ConfirmRemove onRemove={() => save({ op: "remove", ...opened })} />}
      </EditorActions>
    </fieldset>
  );
}

interface EditorActionsProps {
  onSave(): void;
  onCancel(): void;
  disabled?: boolean;
  busy: boolean;
  children?: ReactNode;
}

export function EditorActions({ onSave, onCancel, disabled, busy, children }: EditorActionsProps) {
  return (
    <div className="wrap">
      <button type="button" className="button primary sm" disabled={disabled || busy} onClick={() => onSave()}>
        {busy && <Spinner />}
        Save
      </button>
      <RowButton label="Cancel" onClick={onCancel} />
      {children}
    </div>
  );
}

/** Asks once more. `icon` shows a bin in place of the first word. */
export function ConfirmRemove({ icon, onRemove }: { icon?: boolean; onRemove(): void }) {
  const [asking, setAsking] = useState(false);
  const ask = () => setAsking(true);
  if (!asking && icon) return <IconButton c="remove" sm onClick={ask} />;
  return (
    <span className="end">
      <button
        type="button"
        className={classes("button sm", asking ? "danger" : "ghost")}
        onClick={asking ? onRemove : ask}
      >
        Remove
      </button>
      {asking && <RowButton label="Cancel" onClick={() => setAsking(false)} />}
    </span>
  );
}

interface BriefFieldProps extends Bound<string> {
  label: string;
  wide?: boolean;
  mono?: boolean;
  focus?: boolean;
  /** Given, the field takes several lines. */
  rows?: number;
  placeholder?: string;
  disabled?: boolean;
  /** The id of a `datalist`. */
  list?: string;
  error?: string | false;
}

export function BriefField({ label, wide, mono, focus, rows, error, onChange, ...rest }: BriefFieldProps) {
  const Control = rows ? "textarea" : "input";
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: `Control` is one
    <label className={classes("field", (wide || rows !== undefined) && "wide")}>
      <span>{label}</span>
      <Control
        className={classes("input", mono && "mono")}
        aria-label={label}
        aria-invalid={error ? true : undefined}
        autoFocus={focus}
        rows={rows}
        onChange={(event) => onChange(event.target.value)}
        {...rest}
      />
      {error && <span className="small error">{error}</span>}
    </label>
  );
}

interface ChoiceFieldProps<Value extends string> extends Bound<Value> {
  label: string;
  of: readonly NoInfer<Value>[];
  word?(value: NoInfer<Value>): string;
}

export function ChoiceField<Value extends string>({ label, of, word = String, ...bound }: ChoiceFieldProps<Value>) {
  return (
    <div className="field">
      <span>{label}</span>
      <Select label={label} title="" options={of.map((value) => ({ value, label: word(value) }))} {...bound} />
    </div>
  );
}

/** For the title's editor of an item that may have its text open too. */
export function useItemEditing(id: string, rev: number, onEnd: () => void) {
  const editing = editingOf(useBrief().api, id);
  const [opened] = useState(rev);
  const end = useStable(onEnd);
  useEffect(() => editing.join(opened, end), [editing, opened, end]);
  return editing;
}

export interface ProseEditorProps {
  id: string;
  item: { text: string; rev: number };
  op: ProseOp;
  label: string;
  placeholder?: string;
  rows: number;
  onClose(): void;
}

export function ProseEditor({ id, item, op, label, placeholder, rows, onClose }: ProseEditorProps) {
  const { api } = useBrief();
  const [prose] = useState(() => new Prose(editingOf(api, id), item, op));
  const close = useStable(onClose);
  useEffect(() => prose.open(close), [prose, close]);
  const finish = async () => {
    if (!(await prose.save())) return;
    await api.reading;
    close();
  };
  return (
    <fieldset className="editor stack" onKeyDown={editorKeys(null, finish)}>
      <textarea
        className="input"
        aria-label={label}
        title="Markdown"
        placeholder={placeholder}
        rows={rows}
        // biome-ignore lint/a11y/noAutofocus: the person has just opened it
        autoFocus
        defaultValue={prose.text}
        onChange={(event) => prose.type(event.target.value)}
      />
      <div className="row">
        <button type="button" className="button primary sm" onClick={finish}>
          Save
        </button>
      </div>
    </fieldset>
  );
}
