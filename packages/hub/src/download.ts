// Fetching what the hub is going to run or install.

import { createHash } from "node:crypto";
import { open } from "node:fs/promises";

export const USER_AGENT = { "user-agent": "Gavro Vesk" };

const REDIRECTS = new Set([301, 302, 303, 307, 308]);
const MOST_HOPS = 20;

/**
 * Fetches an address whose redirects all stay on HTTPS, and fails unless it answers with a success. They are followed
 * by hand: a look at the last address alone would miss a plain hop in the middle, whose holder chooses where it leads.
 */
export async function fetchHttps(url: string, signal?: AbortSignal): Promise<Response> {
  if (!url.startsWith("https://")) throw new Error(`${url} is not HTTPS.`);
  for (let at = url, hops = 0; hops <= MOST_HOPS; hops++) {
    const response = await reach(at, { redirect: "manual", signal: signal ?? null });
    if (response.ok) return response;
    await response.body?.cancel();
    const location = REDIRECTS.has(response.status) ? response.headers.get("location") : null;
    if (location === null) throw new Error(`${url}: HTTP ${response.status}`);
    at = new URL(location, at).href;
    if (!at.startsWith("https://")) throw new Error(`${url} was redirected off HTTPS.`);
  }
  throw new Error(`${url} was redirected too often.`);
}

/** `fetch`, failing with a sentence that says what could not be reached: its own says only "fetch failed". */
export async function reach(url: string, init: RequestInit = {}): Promise<Response> {
  try {
    return await fetch(url, { ...init, headers: USER_AGENT });
  } catch (error) {
    const { cause } = error as Error;
    if (init.signal?.aborted || !(cause instanceof Error)) throw error;
    throw new Error(unreachable(url, cause.message || (cause as NodeJS.ErrnoException).code!));
  }
}

/** For the person, who mostly is offline then. */
export const unreachable = (url: string, why: string): string =>
  `${new URL(url).host} could not be reached (${why}). Check the internet connection, then install again.`;

export interface Saved {
  sha256: string;
  bytes: number;
}

/** Writes a body to a private file. It stops once the body is longer than expected, which could else fill the disk. */
export async function saveBody(
  body: AsyncIterable<Uint8Array>,
  file: string,
  expectedBytes = Infinity,
  onBytes?: (bytes: number) => void,
): Promise<Saved> {
  const hash = createHash("sha256");
  let bytes = 0;
  const handle = await open(file, "w", 0o600);
  try {
    for await (const piece of body) {
      await handle.appendFile(piece);
      hash.update(piece);
      bytes += piece.length;
      onBytes?.(bytes);
      if (bytes > expectedBytes) break;
    }
  } finally {
    await handle.close();
  }
  return { sha256: hash.digest("hex"), bytes };
}

/** What came in place of the expected file, for the sentence that refuses it. */
export const whatCame = ({ sha256, bytes }: Saved): string => `got ${sha256.slice(0, 12)}…, ${bytes} bytes`;
