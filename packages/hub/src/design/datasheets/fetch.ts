// Gets the bytes of a datasheet from a link or a file. The source is an agent's or a stranger's word, so
// nothing is read beyond the limit.

import { stat } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { nullIfMissing, readFile } from "../../files.js";
import { giveWay } from "../../giveway.js";
import { DatasheetRefused } from "../../library/refused.js";
import { MB } from "../../run.js";

const LIMIT_MB = 80;
const MAX_BYTES = LIMIT_MB * MB;
const TOO_LARGE = `File is over the ${LIMIT_MB} MB datasheet limit.`;
const DOWNLOAD_MS = 60_000;

export async function fetchPdf(source: string): Promise<Buffer> {
  const web = /^https?:\/\//i.test(source);
  const data = await (web ? download(source) : readLocal(source));
  if (data.toString("latin1", 0, 5) === "%PDF-") return data;
  if (web) throw new DatasheetRefused(`${source} is not a PDF (the link may point to a web page instead of the file).`);
  throw new Error(`${source} is not a PDF.`);
}

async function download(link: string): Promise<Buffer> {
  const { ok, status, headers, body } = await fetch(link, { signal: AbortSignal.timeout(DOWNLOAD_MS) }).catch(
    (error) => {
      // Node says "fetch failed" and keeps the reason, such as an unknown host, in the cause.
      throw new Error(`Download failed from ${link}: ${error.cause?.message || error.cause?.code || error.message}.`);
    },
  );
  const declared = Number(headers.get("content-length"));
  if (!ok || declared > MAX_BYTES) await body?.cancel();
  if (!ok)
    throw new DatasheetRefused(
      `Download failed (HTTP ${status}) from ${new URL(link).host}: some makers’ sites serve their PDFs only to a browser.`,
    );
  if (declared > MAX_BYTES)
    throw new Error(`${link} is ${Math.round(declared / 1e6)} MB, over the ${LIMIT_MB} MB datasheet limit.`);
  return body ? upToLimit(body) : Buffer.alloc(0);
}

async function readLocal(source: string): Promise<Buffer> {
  const file = /^file:/i.test(source) ? fileURLToPath(source) : source;
  const found = await stat(file).catch(nullIfMissing);
  if (!found) throw new Error(`There is no file ${source}.`);
  // A pipe or a device may never end.
  if (!found.isFile()) throw new Error(`${source} is not a PDF.`);
  if (found.size > MAX_BYTES) throw new Error(TOO_LARGE);
  return readFile(file);
}

async function upToLimit(stream: AsyncIterable<Uint8Array>): Promise<Buffer> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of stream) {
    size += piece.length;
    if (size > MAX_BYTES) throw new Error(TOO_LARGE);
    pieces.push(piece);
  }
  return joined(pieces, size);
}

/** As `Buffer.concat`, which would hold the hub for a tenth of a second. */
async function joined(pieces: readonly Uint8Array[], size: number): Promise<Buffer> {
  const whole = Buffer.alloc(size);
  let at = 0;
  for (const piece of pieces) {
    whole.set(piece, at);
    at += piece.length;
    await giveWay();
  }
  return whole;
}
