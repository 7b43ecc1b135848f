// The two failure kinds of this package. Any other failure thrown here is an internal fault.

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
 * for the person or the agent.
 */
export class EditError extends Error {
  override readonly name = "EditError";
}
