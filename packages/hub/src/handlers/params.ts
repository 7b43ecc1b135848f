// How the methods read what clients send.

import { isText } from "@gavrovesk/protocol/json";

/**
 * A method's parameters. What they hold is the client's word, so they have the type that fits anywhere: the operations
 * that get them check what they rely on.
 */
// biome-ignore lint/suspicious/noExplicitAny: see above
export type Params = any;

export type Handler = (params: Params, client: object) => unknown;

/** What a request changes or starts is the person's own doing. */
export const PERSON = { kind: "person" } as const;

/** Words that go into the event log, where a wrong value would stay for good and reach every client. */
export function words(value: unknown, what: string): string {
  if (!isText(value)) throw new Error(`${what} has to be text.`);
  return value;
}

export const text = (value: unknown): string => String(value);

/** Text, or undefined where there is none. */
export const maybeText = (value: unknown): string | undefined =>
  value === undefined || value === null ? undefined : String(value);
