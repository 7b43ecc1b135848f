// Fields that save themselves when they are left. A text that is refused, by the field or by the hub, stays there,
// marked, and what would use it does nothing but say so until it is corrected.

import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from "react";
import { TextField, type TextFieldProps, useOnChange } from "../kit.js";
import { parseNumber, unclearText } from "../lib/numbers.js";
import { type Typed, useDesk, useShown, useTyped, useWork } from "./hooks.js";

interface Scope {
  name: string;
  view: string;
  usedBy: string;
  action: string | undefined;
}

const ScopeContext = createContext<Scope>({ name: "", view: "", usedBy: "", action: undefined });

interface FieldScopeProps {
  /** Tells its fields from those of other scopes; within one, their labels differ. */
  name: string;
  /** The subject of the work that uses what they save, when it isn't that of the scope around. */
  usedBy?: string;
  /** The label of the only one of its actions that does. */
  action?: string | undefined;
  children: ReactNode;
}

export function FieldScope({ name, usedBy, action, children }: FieldScopeProps) {
  const outer = useContext(ScopeContext);
  const scope = useMemo(
    () => ({
      name: `${outer.name} ${name}`,
      view: outer.view,
      usedBy: usedBy ?? outer.usedBy,
      action: action ?? outer.action,
    }),
    [outer, name, usedBy, action],
  );
  return <ScopeContext value={scope}>{children}</ScopeContext>;
}

/**
 * The scope of a tab, a fold or a drawer. When it is closed, its fields' texts stay, and so does what they hold back. A
 * field that goes by itself, with what it is about, leaves neither.
 */
export const FieldView = ({ children, ...scope }: FieldScopeProps) => (
  <FieldScope key={scope.name} {...scope}>
    <ViewScope>{children}</ViewScope>
  </FieldScope>
);

function ViewScope({ children }: { children: ReactNode }) {
  const outer = useContext(ScopeContext);
  const { desk } = useDesk();
  const view = `fields${outer.name}`;
  useShown(view);
  // Its fields are on the desk by now: React runs their effects first.
  useEffect(() => desk.dropMissing(view), [desk, view]);
  const scope = useMemo(() => ({ ...outer, view }), [outer, view]);
  return <ScopeContext value={scope}>{children}</ScopeContext>;
}

const useScopeWork = () => useWork(useContext(ScopeContext).usedBy);

/**
 * `useTyped` for a field of the scope, by its label.
 * @param reasonOf what says so in place of using the scope's fields, for as long as a value is on the desk
 */
export function useFieldTyped<Value>(
  label: string,
  start: Value,
  reasonOf: (value: Value) => string | null,
): Typed<Value> {
  const { name, view, usedBy: work, action } = useContext(ScopeContext);
  const { desk } = useDesk();
  const subject = `field${name} ${label}`;
  const typed = useTyped(subject, start, null, (value) => ({ view, work, action, reason: reasonOf(value) }));
  // Only when all that goes together has gone is it known whether the view is among it.
  useEffect(() => () => queueMicrotask(() => desk.dropMissing(view)), [desk, view]);
  return typed;
}

/**
 * Gives up what was typed about things that have been removed.
 * @param kind how the names of their scopes begin
 * @param there those names as they are now, null while nobody knows
 */
export function useRemovals(kind: string, there: readonly string[] | null): void {
  const { desk } = useDesk();
  useOnChange(there?.join("\n"), () => {
    const isThere = (subject: string) => there!.some((name) => subject.startsWith(`field ${name} `));
    if (there) desk.dropAll((subject) => subject.startsWith(`field ${kind}`) && !isThere(subject));
  });
}

interface TypedText {
  text: string;
  /** What the field held when the typing began, and each text since that was on its way when it was typed over. */
  was: readonly string[];
  /** It is on its way: what would use it waits for that. */
  sent?: boolean;
}

type SetTypedText = Typed<TypedText | null>["set"];

/** Takes the text off the desk once it is saved. One that was refused stays. */
async function sendTyped(typed: TypedText, set: SetTypedText, send: () => Promise<boolean>): Promise<void> {
  const sent = { ...typed, sent: true };
  set(sent);
  let saved = false;
  try {
    saved = await send();
  } finally {
    set((now) => (now !== sent ? now : saved ? null : typed));
  }
}

/**
 * A text that a button adds to a list. It stays until the list is saved; until somebody adds it, it
 * holds back what uses the list.
 * @param send answers whether it went through
 */
export function useAddition(label: string, send: (text: string) => Promise<boolean>) {
  const reasonOf = (typed: TypedText | null) =>
    !typed || typed.sent || !typed.text.trim() ? null : `${label}: “${typed.text.trim()}” is not added.`;
  const { value: typed, set } = useFieldTyped<TypedText | null>(label, null, reasonOf);
  const text = typed?.text.trim();
  return {
    value: typed?.text ?? "",
    set: (text: string) => set(text ? { text, was: [] } : null),
    add: async () => {
      if (typed && text && !typed.sent) await sendTyped(typed, set, () => send(text));
    },
  };
}

type CommitTextFieldProps = Omit<TextFieldProps, "onChange"> & {
  /** What is wrong with a text that is not even to be sent. */
  check?(text: string): string | null;
  /**
   * Answers false when the text was refused.
   * @param was what the person has changed it from: the field's value, and texts on their way, which may yet be refused
   */
  onChange(text: string, was: readonly string[]): unknown;
};

/**
 * Tells its trimmed text when it is left or at Enter. What was typed stays until it is saved, whatever arrives
 * meanwhile; then the field shows `value` again.
 */
export function CommitTextField({ value, check, onChange, ...field }: CommitTextFieldProps) {
  const faultOf = (typed: TypedText) => check?.(typed.text.trim());
  const reasonOf = (typed: TypedText | null) =>
    !typed || typed.sent ? null : `${field.label}: ${faultOf(typed) ?? `“${typed.text}” is not saved.`}`;
  const { value: typed, set: setTyped } = useFieldTyped<TypedText | null>(field.label, null, reasonOf);
  const { save } = useScopeWork();
  const [typing, setTyping] = useState(false);

  const commit = async () => {
    setTyping(false);
    if (!typed || typed.sent) return;
    const { was } = typed;
    const overtakes = was.length > 1;
    const text = typed.text.trim();
    const refuse = () => {
      throw new Error(reasonOf(typed)!);
    };
    if (faultOf(typed)) await save(refuse);
    else
      await sendTyped(
        typed,
        setTyped,
        async () => (!overtakes && text === value) || (await onChange(text, was)) !== false,
      );
  };
  const type = (text: string) => {
    setTyping(true);
    setTyped((now) => ({ text, was: now ? (now.sent ? [...now.was, now.text] : now.was) : [value] }));
  };
  return (
    <TextField
      {...field}
      value={typed?.text ?? value}
      aria-invalid={typed && !typed.sent && !typing ? true : field["aria-invalid"]}
      onChange={type}
      // Passing through a text that the field has refused is nothing new.
      onBlur={() => (!typing && typed && faultOf(typed)) || commit()}
      onKeyDown={({ key, nativeEvent }) => key === "Enter" && !nativeEvent.isComposing && commit()}
    />
  );
}

export type NumberFieldProps = Omit<TextFieldProps, "value" | "onChange" | "min" | "max"> & {
  value: number | null;
  min?: number;
  max?: number;
  whole?: boolean;
} & (
    | { optional?: false; onChange(value: number): unknown }
    | { optional: true; onChange(value: number | null): unknown }
  );

/**
 * A `CommitTextField` that refuses what is no number within its bounds. An `optional` one may be emptied; any other
 * then goes back to its value.
 */
export function NumberField(props: NumberFieldProps) {
  const { value, min = -Infinity, max = Infinity, whole, optional, onChange, ...field } = props;
  const check = (text: string) => {
    const fault = text !== "" && faultOf(text, min, max, whole);
    return fault ? `“${text}” is ${fault}` : null;
  };
  const commit = (text: string) => {
    if (text !== "") return onChange(parseNumber(text)!);
    return optional ? onChange(null) : true;
  };
  return (
    <CommitTextField
      {...field}
      inputMode={min < 0 ? "text" : "decimal"}
      value={String(value ?? "")}
      check={check}
      onChange={commit}
    />
  );
}

function faultOf(text: string, min: number, max: number, whole = false): string | null {
  const unclear = unclearText(text, whole);
  if (unclear) return unclear;
  const number = parseNumber(text);
  if (number === null) return "not a number";
  if (whole && !Number.isInteger(number)) return "not a whole number";
  if (number < min) return `less than ${min}`;
  return number > max ? `more than ${max}` : null;
}
