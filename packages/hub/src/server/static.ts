// Serves the files of the built UI.

import { readFile, stat } from "node:fs/promises";
import type { ServerResponse } from "node:http";
import { extname, join, normalize, resolve, sep } from "node:path";
import { answer } from "./answers.js";

export const TYPES: Readonly<Record<string, string>> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".woff2": "font/woff2",
  ".json": "application/json",
  ".wasm": "application/wasm",
  ".md": "text/plain; charset=utf-8",
};

/** A page on another port of this computer counts as the same site: in a frame there, the UI would be signed in. */
const UNFRAMED = "frame-ancestors 'none'";
/** Agents repeat text from the web, and a picture from elsewhere would send data out without a click. */
const OWN_PICTURES = "img-src 'self' data: blob:";
const POLICY = { "content-security-policy": `${UNFRAMED}; ${OWN_PICTURES}` };

/** Answers the file of that path, or the UI's own page, which knows what to show for any other path. */
export async function serveStatic(uiDir: string, path: string, response: ServerResponse): Promise<void> {
  const root = resolve(uiDir);
  let file = join(root, normalize(decodeURIComponent(path)).replace(/^(?:\.\.[/\\])+/, ""));
  if (!`${file}${sep}`.startsWith(root + sep)) return answer(response, 403);
  if ((await stat(file).catch(() => null))?.isDirectory()) file = join(file, "index.html");
  const page = join(root, "index.html");
  const body = await readFile(file).catch(() => {
    file = page;
    return readFile(page);
  });
  const type = extname(file);
  answer(response, 200, body, Object.hasOwn(TYPES, type) ? TYPES[type]! : "application/octet-stream", POLICY);
}
