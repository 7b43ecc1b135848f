// How the hub reads and answers HTTP requests.

import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from "node:http";
import { type Json, recordOf } from "@gavrovesk/protocol/json";

export const TEXT = "text/plain; charset=utf-8";

/** For an answer that is another one tomorrow, and for one that its address fixes for ever. */
export const NO_STORE = { "cache-control": "no-store" };
export const IMMUTABLE = { "cache-control": "private, max-age=31536000, immutable" };

const MAX_BODY = 4_194_304;
/** Sign-in and pairing need no credential, so they take no more than they use. */
const MAX_FIELDS = 4096;

export function answer(
  response: ServerResponse,
  status: number,
  body: string | Uint8Array = "",
  type: string | null = TEXT,
  headers: OutgoingHttpHeaders = {},
): void {
  response.writeHead(status, { ...(type !== null && body.length > 0 && { "content-type": type }), ...headers });
  response.end(body);
}

export const answerJson = (response: ServerResponse, value: unknown): void =>
  answer(response, 200, JSON.stringify(value), "application/json", NO_STORE);

/** The body as text. What comes after the limit is read and dropped, so that the client gets to read the answer. */
export function readBody(request: IncomingMessage, limit = MAX_BODY): Promise<string> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = [];
    let size = 0;
    request.on("data", (chunk: Buffer) => {
      size += chunk.length;
      if (size <= limit) chunks.push(chunk);
      else {
        chunks.length = 0;
        reject(new Error("Request body too large."));
      }
    });
    request.on("end", () => resolve(Buffer.concat(chunks).toString()));
    request.on("error", reject);
  });
}

/** The fields of a small JSON body; none when it can't be read. */
export async function readFields(request: IncomingMessage): Promise<Json> {
  try {
    return recordOf(JSON.parse(await readBody(request, MAX_FIELDS)));
  } catch {
    return {};
  }
}
