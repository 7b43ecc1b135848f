// Why a turn of an Agent Client Protocol program failed, in words for the person.

import { filled, type Json, recordOf } from "@gavrovesk/protocol/json";
import { signInError } from "./driver.js";
import { RpcError } from "./jsonrpc.js";

/** The protocol's code for "authentication required", and HTTP's, which Gemini CLI passes on. */
const SIGNED_OUT = [-32000, 401];

export function failureWords(label: string, error: Error): string {
  if (!(error instanceof RpcError)) return error.message;
  const words = apiMessage(error.message) ?? error.message.replace(/^Internal error: /, "");
  return isSignedOut(error) ? signInError(label, words) : words;
}

export const isSignedOut = (error: Error): boolean => error instanceof RpcError && SIGNED_OUT.includes(error.code);

/** The message in an error that is the whole JSON answer of a model's server. */
export function apiMessage(text: string): string | undefined {
  try {
    return filled(recordOf(recordOf(JSON.parse(text)).error).message);
  } catch {
    return undefined; // plain words
  }
}

/** Codex 2.13 says so, then tells the error as a reply and ends the turn as if all were well. */
export const tellsOfFailure = ({ _meta }: Json): boolean =>
  recordOf(recordOf(recordOf(_meta).codex).threadStatus).type === "systemError";

/** Copilot 1.0 sends its own notes and errors as pieces of the model's reply, each in one piece. */
export const noteIn = (program: string | undefined, piece: string): string | undefined =>
  program === "Copilot" ? /^(Info|Error): \S+ \S+ \S/.exec(piece)?.[1] : undefined;
