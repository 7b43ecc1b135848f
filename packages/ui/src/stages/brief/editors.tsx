// What the Brief's editors share: fields, the row of buttons, the keys, and the editor of long texts.

import { findItem } from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { type ReactNode, useEffect, useId, useRef, useState } from "react";
import { type Typed, useTyped } from "../../desk.js";
import {
  ConfirmButton,
  classes,
  editorKeys,
  Notice,
  Select,
  Spinner,
  takeFocus,
  useOnChange,
  useStable,
} from "../../kit.js";
import { isSame } from "../../lib/laid-over.js";
import { useBrief, useBriefSave } from "./context.js";
import { editingOf } from "./editing.js";
import { RowButton } from "./items.js";
import { Prose, type ProseOp } from "./prose.js";
import { editOf } from "./words.js";

export interface Bound<Value> {
  value: Value;
  onChange(value: NoInfer<Value>): void;
}

interface EditedItem {
  id: string;
  rev: number;
}

export interface Form extends Pick<Typed<unknown>, "changed" | "done"> {
  /** The item as it was when the first of the values was typed; undefined while none is. */
  seen: EditedItem | undefined;
  /** Gives up what was typed over what others have changed since; answers whether anything else is typed. */
  giveWay(now: EditedItem): boolean;
}

interface TypedFields<Fields> {
  typed: Partial<Fields>;
  /** The item as it was when the first of them was typed, and the fields' values then. */
  seen: EditedItem | undefined;
  from: Fields;
}

/**
 * An editor's values, `field(name)`, which are the properties that tie a control to one of them, and the form for its
 * `ItemEditor`. What is typed stays until that has saved or given it up; the other values follow `start`, since Save
 * leaves them as they are by then.
 */
export function useFields<Fields extends object>(subject: string, start: Fields, item?: EditedItem) {
  const { value, changed, set, done } = useTyped<TypedFields<Fields> | null>(`brief ${subject}`, null);
  const values: Fields = { ...start, ...value?.typed };
  const field = <Name extends keyof Fields>(name: Name): Bound<Fields[Name]> => ({
    value: values[name],
    onChange: (text) =>
      set((now) => {
        const { [name]: _, ...others } = { ...now?.typed } as Partial<Fields>;
        const typed = isSame(text, start[name]) ? others : { ...others, [name]: text };
        const { seen, from } = now ?? { seen: item, from: start };
        return Object.keys(typed).length > 0 ? { typed: typed as Partial<Fields>, seen, from } : null;
      }),
  });
  const giveWay = (now: EditedItem) => {
    if (!value?.seen) return false;
    const isLeft = (name: string) => isSame(value.from[name as keyof Fields], start[name as keyof Fields]);
    const left = Object.entries(value.typed).filter(([name]) => isLeft(name));
    if (left.length > 0) set({ typed: Object.fromEntries(left) as Partial<Fields>, seen: now, from: start });
    return left.length > 0;
  };
  const form: Form = { changed, done, seen: value?.seen, giveWay };
  return [values, field, form] as const;
}

export interface ItemEditorProps {
  form: Form;
  /** As its fields show it; none for a new item. */
  item?: EditedItem;
  /** The operation that Save sends, without the id of an existing item and its base; null while it can't be saved. */
  op: BriefOp | null;
  /** The operation that adds the item again when somebody has removed it, if that takes more than `op`. */
  again?: BriefOp | null;
  onDone(): void;
  onCancel?(): void;
  removable?: boolean;
  enterSaves?: boolean;
  /** After the buttons. */
  extra?: ReactNode;
  children: ReactNode;
}

/** A form that sends one operation with what the person has changed of the item. */
export function ItemEditor(props: ItemEditorProps) {
  const { form, item, op, again = op, removable = true, enterSaves = true, extra, children } = props;
  const { brief, api } = useBrief();
  const close = (then = props.onDone) => {
    form.done();
    then();
  };
  const id = item?.id;
  // The item is theirs by then.
  const giveWay = useStable(() => item !== undefined && findItem(brief, item.id) !== null && form.giveWay(item));
  const { busy, save } = useBriefSave((theirs) => {
    if (!theirs || !giveWay()) close();
  });
  const removed = !busy && id !== undefined && findItem(brief, id) === null;
  const sent = removed ? again : op;
  const edit = item && sent && !removed ? editOf(sent, item, form.seen) : null;
  const onSave = () => {
    if (edit && !busy) void save(edit.op, edit.was, true);
    else if (sent && !busy) void save(sent);
  };
  const shown = useStable(() => edit?.op ?? null);
  useEffect(() => (id === undefined ? undefined : api.showForm(id, shown)), [api, id, shown]);
  const own = useId();
  useEffect(() => {
    api.dirty(own, form.changed);
    return () => api.dirty(own, false);
  }, [api, own, form.changed]);
  const onCancel = () => close(props.onCancel);
  return (
    <fieldset className="editor stack" onKeyDown={editorKeys(enterSaves ? onSave : null, onCancel)}>
      {removed && <Notice tone="warn" text={`${id} was removed`} />}
      <div className="form">{children}</div>
      <EditorActions
        label={removed ? "Add again" : "Save"}
        onSave={onSave}
        onCancel={onCancel}
        disabled={!sent}
        busy={busy}
      >
        {extra}
        {item && !removed && removable && (
          <ConfirmButton label="Remove" onConfirm={() => save({ op: "remove", id: item.id, base: item.rev }, item)} />
        )}
      </EditorActions>
    </fieldset>
  );
}

interface EditorActionsProps {
  label?: string;
  onSave(): void;
  onCancel(): void;
  disabled?: boolean;
  busy: boolean;
  children?: ReactNode;
}

export function EditorActions({ label = "Save", onSave, onCancel, disabled, busy, children }: EditorActionsProps) {
  return (
    <div className="wrap">
      <button type="button" className="button primary sm" disabled={disabled || busy} onClick={() => onSave()}>
        {busy && <Spinner />}
        {label}
      </button>
      <RowButton label="Cancel" onClick={onCancel} />
      {children}
    </div>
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
        ref={focus ? takeFocus : undefined}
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
  focus?: boolean;
}

export function ChoiceField<Value extends string>(props: ChoiceFieldProps<Value>) {
  const { label, of, word = String, focus, ...bound } = props;
  return (
    <div className="field">
      <span>{label}</span>
      <Select
        ref={focus ? takeFocus : undefined}
        label={label}
        title=""
        options={of.map((value) => ({ value, label: word(value) }))}
        {...bound}
      />
    </div>
  );
}

/** A title that is typed. Null while none is: Save must not send the old one over what was changed elsewhere. */
export type TypedTitle = {
  text: string;
  /** The one that it replaces: what else of the item has changed asks the person nothing. */
  was: string | null;
} | null;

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
  /** Given once somebody has removed the item: adds it again. */
  again?: ProseOp | false;
  label: string;
  placeholder?: string;
  rows: number;
  onClose(): void;
}

export function ProseEditor({ id, item, op, again, label, placeholder, rows, onClose }: ProseEditorProps) {
  const editing = editingOf(useBrief().api, id);
  const makeOp = useStable<Parameters<ProseOp>, BriefOp>((text, base) => (again || op)(text, base));
  const [prose] = useState(() => new Prose(editing, item, makeOp));
  const close = useStable(onClose);
  const area = useRef<HTMLTextAreaElement>(null);
  const place = useStable((element: HTMLTextAreaElement | null) => {
    area.current = element;
    takeFocus(element);
  });
  const showNews = useStable((text: string) => area.current && putText(area.current, text));
  useEffect(() => prose.open(close, showNews), [prose, close, showNews]);
  useOnChange(item.rev, () => prose.read(item));
  const removed = Boolean(again);
  useOnChange(removed, () => {
    prose.removed = removed;
  });
  const finish = async () => {
    if (!(await (removed ? prose.addAgain() : prose.save()))) return;
    await editing.doc.reading;
    close();
  };
  return (
    <fieldset className="editor stack" onKeyDown={editorKeys(null, () => removed || finish())}>
      {removed && <Notice tone="warn" text={`${id} was removed`} />}
      <textarea
        className="input"
        aria-label={label}
        title="Markdown"
        placeholder={placeholder}
        rows={rows}
        ref={place}
        defaultValue={prose.text}
        onChange={(event) => prose.type(event.target.value)}
      />
      <div className="row">
        <button type="button" className="button primary sm" onClick={finish}>
          {removed ? "Add again" : "Save"}
        </button>
        {removed && <RowButton label="Discard" onClick={() => editing.giveUp()} />}
      </div>
    </fieldset>
  );
}

/** Only what differs is replaced, so that the caret stays between the same words. */
function putText(area: HTMLTextAreaElement, text: string): void {
  const was = area.value;
  const shorter = Math.min(was.length, text.length);
  let start = 0;
  while (start < shorter && was[start] === text[start]) start++;
  let end = 0;
  while (end < shorter - start && was.at(-1 - end) === text.at(-1 - end)) end++;
  area.setRangeText(text.slice(start, text.length - end), start, was.length - end, "preserve");
}
