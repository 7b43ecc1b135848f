// How views use the desk. A `subject` names the same thing in every view of the project, such
// as "fab tab" or "brief Q-3".

import { isRecord } from "@gavrovesk/protocol/json";
import { createContext, useContext, useEffect, useRef, useSyncExternalStore } from "react";
import { DrawerContext, useActions, useKeyedState, useStable } from "../kit.js";
import type { StageId } from "../stages/list.js";
import type { About, Desk, FieldText, Spot } from "./desk.js";
import type { Action, WorkQueue, WorkState } from "./queue.js";
import type { RequestKind, Requests } from "./requests.js";

export interface DeskContextValue {
  desk: Desk;
  stage: StageId;
  /** An action of the stage has failed, and no view shows it. */
  onUnseen(stage: StageId, error: string): void;
}

export const DeskContext = createContext<DeskContextValue | null>(null);

/** The stage's area; the agent pane is outside it. */
export const StageContext = createContext(false);

export const useDesk = (): DeskContextValue => useContext(DeskContext)!;

/** `useState` that outlives the view: which tab is open, what is picked. */
export function useKept<State>(subject: string, start: State | (() => State)) {
  return useKeptOn(useDesk().desk, subject, start);
}

/** For the shell, which holds the desks. */
export function useKeptOn<State>(desk: Desk, subject: string, start: State | (() => State)) {
  const { value, set } = useEntry(desk, subject, start, null);
  return [value, set] as const;
}

/**
 * An object that works on when the view is gone, and is there again for the next one. It tells its own changes.
 * @param make is given the way to tell a failure that stands in the view, when none shows
 */
export function useOwned<Thing>(subject: string, make: (tell: (error: string) => void) => Thing): Thing {
  const { desk, stage, onUnseen } = useDesk();
  useShown(subject);
  return desk.own(subject, () => make((error) => desk.shows(subject) || onUnseen(stage, error)));
}

export interface Typed<Value> {
  value: Value;
  /** The person has typed something that is neither sent nor given up. */
  changed: boolean;
  /** Opens a box with what it starts with, of which nothing is typed yet. */
  open(value: Value): void;
  set(next: Value | ((now: Value) => Value)): void;
  /** It was sent or given up. */
  done(): void;
}

/**
 * What the person types. Until it is `done`, every view of the subject shows it, and the agent's pointer takes nothing
 * from under their hands. `start` is read when the form opens: put the revision that it is based on into it, or a form
 * that is found again overwrites what was changed meanwhile.
 * @param about what may go while the text is there; see `useStrays`
 * @param fieldOf for what a field holds back with each value
 */
export function useTyped<Value>(
  subject: string,
  start: Value | (() => Value),
  about: About | null = null,
  fieldOf: (value: Value) => FieldText | null = () => null,
): Typed<Value> {
  const { desk } = useDesk();
  const { value, set, kept } = useEntry(desk, subject, start, (value) => ({ about, field: fieldOf(value) }));
  useShown(subject);
  const { open, done } = useActions({
    open: (value: Value) => desk.keep(subject, value, false),
    done: () => desk.drop(subject),
  });
  return { value, set, changed: kept, open, done };
}

/** @param notesOf null for what isn't typed */
function useEntry<State>(
  desk: Desk,
  subject: string,
  start: State | (() => State),
  notesOf: ((value: State) => { about: About | null; field: FieldText | null }) | null,
) {
  const [first] = useKeyedState(subject, start);
  const entry = useSyncExternalStore(desk.subscribe, () => desk.read(subject));
  const set = useStable((next: State | ((now: State) => State)) => {
    const now = desk.read(subject);
    const was = now ? (now.value as State) : first;
    const value = next instanceof Function ? next(was) : next;
    // An emptied field holds nothing.
    if (notesOf && isUnchanged(value, first)) desk.drop(subject);
    else if (!Object.is(value, was)) desk.keep(subject, value, notesOf !== null, notesOf?.(value));
  });
  return { value: entry ? (entry.value as State) : first, set, kept: entry !== undefined };
}

/** Of a form, each field counts. */
function isUnchanged(value: unknown, first: unknown): boolean {
  if (Object.is(value, first)) return true;
  if (!isRecord(value) || !isRecord(first)) return false;
  const keys = Object.keys({ ...first, ...value });
  return keys.length > 0 && keys.every((key) => Object.is(value[key], first[key]));
}

export interface Work extends WorkState {
  queue: WorkQueue;
  save(action: Action): Promise<boolean>;
  /** @param edits whose saves it waits for, when they are another subject's */
  run(label: string, action: Action, edits?: Work): Promise<boolean>;
  setError(error: string | null): void;
  /** Of a failure that the views of the subject show by themselves: tells it while there is none. */
  tell(error: string): void;
}

/** The actions of one subject. They go on, and their failure stands, when the view is gone; see `WorkQueue`. */
export function useWork(subject: string): Work {
  const { desk, stage, onUnseen } = useDesk();
  const queue = desk.queue(subject);
  const state = useSyncExternalStore(desk.subscribe, () => queue.state);
  useShown(subject);
  const onFailed = (error: string): void => void (desk.shows(subject) || onUnseen(stage, error));
  const actions = useActions({
    save: (action: Action) => queue.save(action, onFailed),
    run: (label: string, action: Action, edits?: Work) => queue.run(label, action, onFailed, edits?.queue),
    setError: (error: string | null) => queue.setError(error),
    tell: onFailed,
  });
  return { ...state, queue, ...actions };
}

export function useShown(subject: string): void {
  const { desk } = useDesk();
  const inStage = useContext(StageContext);
  const spot: Spot = useContext(DrawerContext) ? "drawer" : inStage ? "stage" : null;
  useEffect(() => desk.show(subject, spot), [desk, subject, spot]);
}

/** Asks the views for something. */
export function useRequester() {
  const { desk } = useDesk();
  return <Kind extends RequestKind>(kind: Kind, request: Requests[Kind]) => desk.ask(kind, request);
}

/**
 * The request that waits for this view, to prepare for it. What is still not carried out when
 * the view goes, goes with it.
 * @param mine false when the request is for another view
 */
export function useWaiting<Kind extends RequestKind>(kind: Kind, mine = true): Requests[Kind] | null {
  const { desk } = useDesk();
  const request = useSyncExternalStore(desk.subscribe, () => desk.request(kind));
  const seen = useRef<Requests[Kind]>(undefined);
  useEffect(() => {
    if (mine) seen.current = request;
  }, [request, mine]);
  useEffect(() => () => void (seen.current && desk.take(kind, seen.current)), [desk, kind]);
  return (mine && request) || null;
}

/**
 * Carries out the requests of one kind. `carryOut` is called for a new request and whenever `able` changes. It answers
 * false while it can't yet; a promise counts when it settles.
 * @param able null while it is too early, false when the request is for another view
 */
export function useRequest<Kind extends RequestKind>(
  kind: Kind,
  able: unknown,
  carryOut: (request: Requests[Kind], signal: AbortSignal) => unknown,
): void {
  const { desk } = useDesk();
  const request = useWaiting(kind, able !== false);
  const act = useStable(carryOut);
  useEffect(() => {
    if (!request || able === null) return;
    const leaving = new AbortController();
    const end = (outcome: unknown) => outcome === false || leaving.signal.aborted || desk.take(kind, request);
    const outcome = act(request, leaving.signal);
    if (outcome instanceof Promise) void outcome.then(end);
    else end(outcome);
    return () => leaving.abort();
  }, [desk, kind, request, able, act]);
}
