// Small hooks that any view may want.

import { clamp } from "@gavrovesk/protocol/order";
import { useCallback, useEffect, useInsertionEffect, useRef, useState } from "react";
import { readStored, writeStored } from "../lib/storage.js";
import { timeNow } from "../lib/time.js";

/** A function that keeps its identity and always runs the latest `action`. Not for use while drawing. */
export function useStable<Args extends unknown[], Result>(
  action: (...args: Args) => Result,
): (...args: Args) => Result {
  const latest = useRef(action);
  useInsertionEffect(() => {
    latest.current = action;
  });
  return useCallback((...args) => latest.current(...args), []);
}

/** `useStable` for a record of functions. The record keeps its identity too, so its keys must never change. */
export function useActions<Actions extends Record<keyof Actions, (...args: never[]) => unknown>>(
  actions: Actions,
): Actions {
  const run = useStable((name: keyof Actions, args: never[]) => actions[name](...args));
  const [stable] = useState(() =>
    Object.fromEntries(
      Object.keys(actions).map((name) => [name, (...args: never[]) => run(name as keyof Actions, args)]),
    ),
  );
  return stable as Actions;
}

/** Runs `effect` after the first drawing and whenever `key` changes, with the values of that moment. */
export function useOnChange(key: unknown, effect: () => unknown): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key alone decides
  useEffect(() => {
    const cleanUp = effect();
    return typeof cleanUp === "function" ? () => void cleanUp() : undefined;
  }, [key]);
}

/** State that is back at its start value as soon as `key` changes, before anything is drawn with the old one. */
export function useKeyedState<State>(key: unknown, start: State | (() => State)) {
  const [state, setState] = useState(start);
  const [seen, setSeen] = useState(key);
  if (Object.is(key, seen)) return [state, setState] as const;
  const fresh = start instanceof Function ? start() : start;
  setSeen(key);
  setState(fresh);
  return [fresh, setState] as const;
}

/** A size in pixels that the browser remembers. Storing null goes back to the standard. */
export function useStoredSize(id: string, standard: number, min: number, max: number) {
  const key = `gavrovesk.size.${id}`;
  const [size, setSize] = useState(() => {
    const stored = Number(readStored(key) || Number.NaN);
    return stored >= min && stored <= max ? stored : null;
  });
  const store = useStable((wanted: number | null) => {
    const next = wanted === null ? null : Math.round(clamp(wanted, min, max));
    setSize(next);
    writeStored(key, next === null ? null : String(next));
  });
  return [size ?? standard, store] as const;
}

/** A switch that the browser remembers, on until it is turned off. */
export function useStoredSwitch(key: string) {
  const [on, setOn] = useState(() => readStored(key) !== "off");
  const store = useStable((next: boolean) => {
    setOn(next);
    writeStored(key, next ? "on" : "off");
  });
  return [on, store] as const;
}

/** The time now on the hub's clock, renewed every so often. */
export function useNow(everyMs: number): number {
  const [now, setNow] = useState(timeNow);
  useEffect(() => {
    const timer = setInterval(() => setNow(timeNow()), everyMs);
    return () => clearInterval(timer);
  }, [everyMs]);
  return now;
}

/** Draws a view anew with each hour that begins: after midnight, a time of day would pass for today's. */
export function useHours(): void {
  const [, setHour] = useState(hourNow);
  useEffect(() => {
    const timer = setInterval(() => setHour(hourNow()), 60_000);
    return () => clearInterval(timer);
  }, []);
}

const hourNow = () => new Date(timeNow()).setMinutes(0, 0, 0);

/** The value as it was when it last rested for so long. The first one counts at once. */
export function useSettled<Value>(value: Value, ms: number): Value {
  const [settled, setSettled] = useState(value);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(value), ms);
    return () => clearTimeout(timer);
  }, [value, ms]);
  return settled;
}

/**
 * For a button whose job others may turn round, such as Undo and Redo: these properties hold it for a moment after
 * that. A click then was meant for what it said before. Not `disabled`, by which a keyboard would lose its place.
 */
export function useSteadyJob(job: string | undefined, busy = false) {
  const held = useSettled(job, STEADY_MS) !== job || busy;
  return { "aria-disabled": held || undefined, "data-disabled": held || undefined };
}

/** So long a person may take from seeing a button to pressing it. */
const STEADY_MS = 600;

/** `ended` holds for a moment after what `begin` told of, which may be too quick to be seen at work. */
export function useEnded(busy: boolean, forMs = 1500) {
  const [phase, setPhase] = useState<"begun" | "ended" | null>(null);
  useOnChange(`${phase} ${busy}`, () => {
    if (phase === "begun" && !busy) setPhase("ended");
    const timer = phase === "ended" ? setTimeout(() => setPhase(null), forMs) : undefined;
    return () => clearTimeout(timer);
  });
  return { ended: phase === "ended", begin: () => setPhase("begun") };
}

/** `copied` holds for a moment after each copy. `write` fails when the browser refuses; `copy` then does nothing. */
export function useCopied(forMs = 1500) {
  const [copies, setCopies] = useState(0);
  useOnChange(copies, () => {
    const timer = setTimeout(() => setCopies(0), forMs);
    return () => clearTimeout(timer);
  });
  const write = async (text: string) => {
    await navigator.clipboard.writeText(text);
    setCopies((count) => count + 1);
  };
  return { copied: copies > 0, write, copy: (text: string) => void write(text).catch(() => {}) };
}
