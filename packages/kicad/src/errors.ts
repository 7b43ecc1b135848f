// The two failure kinds of this package. Any other failure thrown here is an internal fault.

import type { Reason } from "@gavrovesk/protocol/wire/design";

/** A text that is not well-formed. The message names the byte at which reading failed. */
export class KicadSyntaxError extends Error {
  override readonly name = "KicadSyntaxError";

  constructor(
    what: string,
    readonly offset: number,
  ) {
    super(`${what} at byte ${offset}`);
  }
}

/**
 * An edit refused because it cannot be made safely; whoever throws it has changed nothing. Its message is a sentence
 * for the person or the agent, or what `textOf` makes of a reason's parts.
 */
export class EditError extends Error {
  override readonly name = "EditError";
  readonly reason: Reason;

  constructor(reason: string | Reason, options?: ErrorOptions) {
    const parts = typeof reason === "string" ? { text: reason } : reason;
    super(textOf(parts), options);
    this.reason = parts;
  }
}

/** A sentence, and what helps after a semicolon; or a list, with each of them on lines of their own. */
export function textOf({ text, found = [], help }: Reason): string {
  if (found.length === 0) return help === undefined ? text : `${text}; ${help}`;
  return [text, ...found.map((line) => `- ${line}`), ...(help === undefined ? [] : [help])].join("\n");
}
