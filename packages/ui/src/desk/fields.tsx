// Fields that save themselves when they are left. A text that is refused, by the field or by the hub, stays there, marked, and
// what would use it does nothing but say so until it is corrected.

import { createContext, type ReactNode, useContext, useEffect, useMemo, useRef, useState } from "react";
import { TextField, type TextFieldProps, useOnChange } from "../kit.js";
import { parseNumber } from "../lib/numbers.js";
import { type Typed, useDesk, useOwned, useTyped, useWork } from "./hooks.js";

/** Fields that are out of sight together, and then still count. */
interface View {
  gone: boolean;
  /** Ends what its fields left behind. */
  left: (() => void)[];
}

interface Scope {
  name: string;
  usedBy: string;
  view: View | null;
}

const ScopeContext = createContext<Scope>({ name: "", usedBy: "", view: null });

interface FieldScopeProps {
  /** Tells its fields from those of other scopes; within one, their labels differ. */
  name: string;
  /** The subject of the work that uses what they save, when it isn't that of the scope around. */
  usedBy?: string;
  children: ReactNode;
}

export function FieldScope({ name, usedBy, children }: FieldScopeProps) {
  const outer = useContext(ScopeContext);
  const scope = useMemo(
    () => ({ ...outer, name: `${outer.name} ${name}`, usedBy: usedBy ?? outer.usedBy }),
    [outer, name, usedBy],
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
  const view = useOwned<View>(`fields${outer.name}`, () => ({ gone: false, left: [] }));
  const scope = useMemo(() => ({ ...outer, view }), [outer, view]);
  // React calls this after the fields' effects when they come, and before theirs when all go.
  useEffect(() => {
    view.gone = false;
    for (const end of view.left.splice(0)) end();
    return () => {
      view.gone = true;
    };
  }, [view]);
  return <ScopeContext value={scope}>{children}</ScopeContext>;
}

const useScopeWork = () => useWork(useContext(ScopeContext).usedBy);

/**
 * While there is a reason, what uses the scope's fields does nothing but tell it.
 * @param action the label of the only one that uses them
 */
export function useHold(reason: string | null | false, action?: string): void {
  const { view } = useContext(ScopeContext);
  const { queue } = useScopeWork();
  useEffect(() => {
    if (!reason) return;
    const release = queue.hold(reason, action);
    return () => (view?.gone ? void view.left.push(release) : release());
  }, [queue, reason, action, view]);
}

/** `useTyped` for a field of the scope, by its label. */
export function useFieldTyped<Value>(label: string, start: Value): Typed<Value> {
  const { name, view } = useContext(ScopeContext);
  const { desk } = useDesk();
  const subject = `field${name} ${label}`;
  const typed = useTyped(subject, start);
  useEffect(() => {
    const giveUp = () => desk.shows(subject) || desk.drop(subject);
    return () => void (view && (view.gone ? view.left.push(giveUp) : giveUp()));
  }, [desk, subject, view]);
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

/**
 * A text that a button adds to a list. It stays until the list is saved; until somebody adds it, it holds back what uses
 * the list.
 * @param send answers whether it went through
 * @param action as `useHold` takes it
 */
export function useAddition(label: string, send: (text: string) => Promise<boolean>, action?: string) {
  const { value, set } = useFieldTyped(label, "");
  const [sent, setSent] = useState<string | null>(null);
  const text = value.trim();
  useHold(text && value !== sent && `${label}: “${text}” is not added.`, action);
  const add = async () => {
    if (!text) return;
    setSent(value);
    if (await send(text)) set((now) => (now === value ? "" : now));
    setSent(null);
  };
  return { value, set, add };
}

interface TypedText {
  text: string;
  /** What the field held when the typing began. */
  was: string;
  /** Why it was refused. */
  refused?: string;
}

type CommitTextFieldProps = Omit<TextFieldProps, "onChange"> & {
  /** What is wrong with a text that is not even to be sent. */
  check?(text: string): string | null;
  /** Answers false when the text was refused. */
  onChange(text: string, was: string): unknown;
};

/**
 * Tells its trimmed text when it is left or at Enter, and what the field held when the typing began. What was typed stays
 * until it is saved, whatever arrives meanwhile; then the field shows `value` again.
 */
export function CommitTextField({ value, check, onChange, ...field }: CommitTextFieldProps) {
  const { value: typed, set: setTyped } = useFieldTyped<TypedText | null>(field.label, null);
  const { save } = useScopeWork();
  const sent = useRef<TypedText>(null);
  // A text that is found again was never left, so it was never sent.
  const [found] = useState(typed);
  const unsaved = `${field.label}: “${typed?.text}” is not saved.`;
  const held = typed && (typed.refused ?? (typed === found && unsaved));
  useHold(held);

  const commit = async () => {
    if (!typed || sent.current === typed) return;
    const overtakes = sent.current !== null;
    sent.current = typed;
    const text = typed.text.trim();
    const fault = check?.(text);
    const refuse = () => {
      throw new Error(`${field.label}: ${fault}`);
    };
    let saved: unknown = false;
    try {
      if (fault) await save(refuse);
      else saved = (!overtakes && text === value) || (await onChange(text, typed.was)) !== false;
    } finally {
      if (sent.current === typed) sent.current = null;
      const refused = fault ? `${field.label}: ${fault}` : unsaved;
      setTyped((now) => (now !== typed ? now : saved ? null : { ...typed, refused }));
    }
  };
  return (
    <TextField
      {...field}
      value={typed?.text ?? value}
      aria-invalid={held ? true : field["aria-invalid"]}
      onChange={(text) => setTyped({ text, was: typed && sent.current !== typed ? typed.was : value })}
      // Passing through a text that the field has refused is nothing new.
      onBlur={() => (typed?.refused && check?.(typed.text.trim())) || commit()}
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
 * A `CommitTextField` that refuses what is no number within its bounds. An `optional` one may be emptied; any other then goes
 * back to its value.
 */
export function NumberField(props: NumberFieldProps) {
  const { value, min = -Infinity, max = Infinity, whole, optional, onChange, ...field } = props;
  const check = (text: string) => {
    const fault = text !== "" && faultOf(parseNumber(text), min, max, whole);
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

function faultOf(number: number | null, min: number, max: number, whole = false): string | null {
  if (number === null) return "not a number";
  if (whole && !Number.isInteger(number)) return "not a whole number";
  if (number < min) return `less than ${min}`;
  return number > max ? `more than ${max}` : null;
}
