// A request may fail in a way on which a client does something else than show the sentence. Then the reply carries
// one of these codes beside it.

const FAILURE_CODES = [
  /** What an Undo or a Redo would write was changed since. */
  "changed-since",
  /** The chat's agent is at work. */
  "chat-running",
  /** The page has lost the hub, or lost it before the answer came. The page itself says so. */
  "disconnected",
  /** KiCad finds fault with what an Undo or Redo would leave, which the person may want all the same. */
  "faults",
  /** The hub's computer has no dialog to choose a folder with. */
  "no-dialog",
  /** KiCad is not installed, or not found. Some say it in fewer words than others. */
  "no-kicad",
  /** The board's file does not say of which layers it is made. */
  "no-stackup",
  /** Only a part of a change can be undone or redone, which has to be asked for. */
  "partly",
  /** The folder to write in is read-only, as long as somebody leaves it so. */
  "read-only",
  /** The person stopped what was asked for. */
  "stopped",
  /** What was asked about waits for a track that isn't drawn yet. */
  "unrouted",
  /** No model holds what was asked about, whatever is installed: a measurement tells it, or another check. */
  "unsolvable",
] as const;

export type FailureCode = (typeof FAILURE_CODES)[number];

export class CodedError extends Error {
  constructor(
    readonly code: FailureCode,
    message: string,
  ) {
    super(message);
  }
}

/** By the code alone: an error that comes from a thread has lost its class. Node's own errors have other codes. */
export const failureCode = (error: unknown): FailureCode | undefined =>
  FAILURE_CODES.find((code) => error instanceof Error && "code" in error && error.code === code);
