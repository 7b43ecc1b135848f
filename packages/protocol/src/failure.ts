// A request may fail in a way on which a client does something else than show the sentence. Then the reply carries one of
// these codes beside it.

export type FailureCode =
  /** The chat's agent is at work. */
  | "chat-running"
  /** The hub's computer has no dialog to choose a folder with. */
  | "no-dialog"
  /** The person stopped what was asked for. */
  | "stopped";

export class CodedError extends Error {
  constructor(
    readonly code: FailureCode,
    message: string,
  ) {
    super(message);
  }
}

export const failureCode = (error: unknown): FailureCode | undefined =>
  error instanceof CodedError ? error.code : undefined;
