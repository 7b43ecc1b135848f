// Sends the person's message to the makers. Every failure is a sentence that the UI shows as it stands;
// nothing is kept or tried again.

import { join } from "node:path";
import { filled, isText, recordOf } from "@gavrovesk/protocol/json";
import type { UsageMethods } from "@gavrovesk/protocol/wire/usage";
import type { Env } from "./env.js";
import { readObject } from "./files.js";
import { defaultsDir } from "./shipped/data.js";
import { isEndpoint, system } from "./usage.js";

/**
 * Checks a person's message, finds the endpoint in the shipped defaults and posts the message
 * there as JSON, once. `aboutFeedback` and `sendFeedback` both rely on `feedbackEndpoint`, so the
 * UI can say beforehand what would stop a message. Failures are thrown as errors whose text is
 * meant for the person.
 */
export interface FeedbackOptions {
  /** The hub's. */
  version: string;
  env?: Env;
  fetch?: typeof fetch;
}

/**
 * Counted after trimming, in UTF-16 units, so an emoji may take two or more.
 */
const MAX = 5000;
const MAX_EMAIL = 254;
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;
const SEND_MS = 15_000;

const NOWHERE = "This build has nowhere to send feedback.";

/** What goes with a message, and why none can be sent. */
export function aboutFeedback(version: string, env?: Env): UsageMethods["feedback.about"]["result"] {
  const os = system();
  const barred = feedbackEndpoint(env) === null ? NOWHERE : null;
  return { app: "Gavro Vesk", version, os: `${os.name} ${os.version}`, barred };
}

/** Where messages go, or null. */
export function feedbackEndpoint(env: Env = process.env): string | null {
  // A missing file or an unfit endpoint both end as null.
  const endpoint = readObject(join(defaultsDir(env), "feedback.json"))?.endpoint;
  return isEndpoint(endpoint) ? endpoint : null;
}

export async function sendFeedback(input: unknown, opts: FeedbackOptions): Promise<void> {
  const { version, env } = opts;
  const given = recordOf(input);
  const message = isText(given.message) ? given.message.trim() : "";
  if (message === "") throw new Error("Write a message.");
  if (message.length > MAX) throw new Error("Keep it under 5,000 characters.");
  // A blank or non-text address becomes null, and the message goes without one.
  const email = (isText(given.email) && given.email.trim()) || null;
  if (email !== null && (email.length > MAX_EMAIL || !EMAIL.test(email)))
    throw new Error("That email address doesn't look right.");
  // Looked up after the input checks, so an empty message is reported before a missing endpoint.
  const endpoint = feedbackEndpoint(env);
  if (endpoint === null) throw new Error(NOWHERE);

  const app = process.platform === "darwin" ? "mac" : process.platform === "win32" ? "windows" : "linux";
  const os = aboutFeedback(version).os.slice(0, 60);
  let answer: Response;
  try {
    answer = await (opts.fetch ?? fetch)(endpoint, {
      method: "POST",
      headers: { "content-type": "application/json", "user-agent": `Gavro Vesk ${version}` },
      body: JSON.stringify({ message, email, app, version, os }),
      signal: AbortSignal.timeout(SEND_MS),
    });
  } catch {
    // The timeout lands here too, since the abort signal rejects the fetch.
    throw new Error("Not sent: this computer couldn't reach Gavro Kestrum. Try again later.");
  }
  // The body of a success is not needed; cancelling it frees the connection.
  if (answer.ok) return answer.body?.cancel();
  // An answer that is no JSON gives no reason, and the status decides below.
  const reason = filled(recordOf(await answer.json().catch(() => null)).error);
  // The server's own sentence goes first, even for a 429.
  if (reason !== undefined) throw new Error(reason);
  throw new Error(
    answer.status === 429 ? "Too many messages for now. Try again later." : `Not sent (${answer.status}).`,
  );
}
