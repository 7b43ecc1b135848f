// What crosses between the hub and a thread, and how a caller says that something is not simply to be copied.

/** An exported function, or its name alone. */
export type Job<Args extends unknown[], Answer> =
  ((...args: Args) => Answer) | { name: string; signature?: (...args: Args) => Answer };

/** A job by its name, where the hub itself is not to load the job's module: `named<typeof draw>("draw")`. */
export const named = <F extends (...args: never[]) => unknown>(name: string): { name: string; signature?: F } => ({
  name,
});

/**
 * How an argument crosses: as calls that are answered, as notices that are not, as a signal, or as a text in pieces.
 */
export type Crossing = "ask" | "tell" | "signal" | "pieces";

export const crossings = new WeakMap<object, Crossing>();

/** An argument whose functions run in the hub, in the caller's context, when the job calls them. */
export function askHub<Calls extends Record<keyof Calls, (...args: never[]) => Promise<unknown>>>(calls: Calls): Calls {
  crossings.set(calls, "ask");
  return calls;
}

/** An argument for progress: the job calls it without waiting, also from a loop that never gives way. */
export function tellHub<Args extends unknown[]>(listener: (...args: Args) => void): (...args: Args) => void {
  crossings.set(listener, "tell");
  return listener;
}

export const handedOver = new WeakMap<object, readonly ArrayBuffer[]>();

/** For a job's answer: these buffers of it are moved to the hub instead of being copied. */
export function handOver<T extends object>(answer: T, buffers: readonly ArrayBuffer[]): T {
  handedOver.set(answer, buffers);
  return answer;
}

export interface JobMessage {
  module: string;
  name: string;
  args: unknown[];
  /** By the argument's place; null for one that is copied. */
  crossings: (Crossing | null)[];
  /** Counts a thread's jobs, so that what an earlier one still says reaches no later one. */
  job: number;
}

/** `arg` is an argument's place. */
export type ToThread =
  | ({ kind: "job" } & JobMessage)
  | { kind: "piece"; arg: number; text: string }
  | { kind: "abort"; job: number; arg: number }
  | ({ kind: "answer"; question: number } & Outcome);

export type FromThread = { job: number } & (
  | { kind: "ask"; question: number; arg: number; name: string; args: unknown[] }
  | { kind: "tell"; arg: number; args: unknown[] }
  | ({ kind: "done"; tidy?: boolean } & Outcome)
);

export interface Outcome {
  value?: unknown;
  failure?: Failure;
}

interface Failure {
  name: string;
  message: string;
  stack?: string | undefined;
  code?: string | undefined;
}

export function failureOf(error: unknown): Failure {
  if (!(error instanceof Error)) return { name: "Error", message: String(error) };
  const { name, message, stack, code } = error as NodeJS.ErrnoException;
  return { name, message: message || String(error), stack, ...(typeof code === "string" && { code }) };
}

export function errorOf({ message, ...rest }: Failure): Error {
  const Class = [TypeError, RangeError, ReferenceError, SyntaxError].find(({ name }) => name === rest.name) ?? Error;
  return Object.assign(new Class(message), rest);
}
