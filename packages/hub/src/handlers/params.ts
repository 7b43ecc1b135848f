// How the methods read what clients send.

import { isText } from "@gavrovesk/protocol/json";

/** A method's parameters as they arrive: the names are the wire's, the values are still the client's word. */
export type Sent<Declared> = { readonly [Name in keyof Declared]?: unknown };

/** The handlers of a topic's methods, such as `HandlersOf<SimMethods>`. `client` tells one client from another. */
export type HandlersOf<Topic> = {
  readonly [M in keyof Topic]: Topic[M] extends { params: infer Declared; result: infer Result }
    ? (params: Sent<Declared>, client: object) => Result | Promise<Result>
    : never;
};

/** Hands a value on as it was sent, to an operation that checks what it relies on. */
export const asSent = <Expected>(value: unknown): Expected => value as Expected;

/** What a request changes or starts is the person's own doing. */
export const PERSON = { kind: "person" } as const;

/** Words that go into the event log, where a wrong value would stay for good and reach every client. */
export function words(value: unknown, what: string): string {
  if (!isText(value)) throw new Error(`${what} has to be text.`);
  return value;
}

/** A name or an id: whatever else was sent names nothing, and a refusal can quote it. */
export const text = (value: unknown): string => (typeof value === "object" ? JSON.stringify(value) : String(value));

/** Text, or undefined where there is none. */
export const maybeText = (value: unknown): string | undefined =>
  value === undefined || value === null ? undefined : text(value);

/** The commit of a document's revision. */
export function revision(commit: unknown): string {
  if (!isText(commit) || !/^(?:[0-9a-f]{40}|[0-9a-f]{64})$/.test(commit)) throw new Error("Not a Brief revision.");
  return commit;
}
