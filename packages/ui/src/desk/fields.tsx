// Fields that save themselves when they are left. A text that is refused, by the field or by the hub, stays there, marked, and
// what would use it does nothing but say so until it is corrected.

import { createContext, type ReactNode, useContext, useEffect, useMemo, useRef, useState } from "react";
import { TextField, type TextFieldProps } from "../kit.js";
import { parseNumber } from "../lib/numbers.js";
import { useOwned, useTyped, useWork } from "./hooks.js";

/** Fields that are out of sight together, and then still count. */
interface View {
  gone: boolean;
  /** End the holds that were left behind. */
  releases: (() => void)[];
}

interface Scope {
  name: string;
  usedBy: string;
  view: View;
}

const ScopeContext = createContext<Scope>({ name: "", usedBy: "", view: { gone: false, releases: [] } });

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
 * The scope of a tab, a fold or a drawer. What its fields hold back stays so when it is closed; a field that goes by itself,
 * with what it is about, holds back nothing any more.
 */
export const FieldView = ({ children, ...scope }: FieldScopeProps) => (
  <FieldScope key={scope.name} {...scope}>
    <ViewScope>{children}</ViewScope>
  </FieldScope>
);

function ViewScope({ children }: { children: ReactNode }) {
  const outer = useContext(ScopeContext);
  const view = useOwned<View>(`fields${outer.name}`, () => ({ gone: false, releases: [] }));
  const scope = useMemo(() => ({ ...outer, view }), [outer, view]);
  // React calls this after the fields' effects when they come, and before theirs when all go.
  useEffect(() => {
    view.gone = false;
    for (const release of view.releases.splice(0)) release();
    return () => {
      view.gone = true;
    };
  }, [view]);
  return <ScopeContext value={scope}>{children}</ScopeContext>;
}

const useScopeWork = () => useWork(useContext(ScopeContext).usedBy);

/** While there is a reason, what uses the scope's fields does nothing but tell it. */
export function useHold(reason: string | null | false): void {
  const { view } = useContext(ScopeContext);
  const { queue } = useScopeWork();
  useEffect(() => {
    if (!reason) return;
    const release = queue.hold(reason);
    return () => (view.gone ? void view.releases.push(release) : release());
  }, [queue, reason, view]);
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
  const { name } = useContext(ScopeContext);
  const { value: typed, set: setTyped } = useTyped<TypedText | null>(`field${name} ${field.label}`, null);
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
