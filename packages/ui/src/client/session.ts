// The browser's credential, and the plain HTTP requests that carry it. A sign-in session and a paired device's
// token are kept and used alike.

import { readStored, writeStored } from "../lib/storage.js";

const SESSION_KEY = "gavrovesk.session";

/** Stands in where the browser keeps nothing. */
let inMemory: string | null = null;

export const currentSession = (): string | null => readStored(SESSION_KEY) || inMemory;

export function storeSession(session: string | null): void {
  writeStored(SESSION_KEY, session);
  inMemory = session;
}

/** `fetch` for the hub's own routes. Never give it another address: it would be sent the session. */
export function authFetch(address: string, options: RequestInit = {}): Promise<Response> {
  const session = currentSession();
  if (!session) return fetch(address, options);
  const headers = new Headers(options.headers);
  headers.set("authorization", `Bearer ${session}`);
  return fetch(address, { ...options, headers });
}

/** Saves what one of the hub's routes answers, under the name that the hub gives it. */
export async function downloadFile(address: string): Promise<void> {
  const answer = await authFetch(address);
  if (!answer.ok) throw new Error((await answer.text()) || `Download failed (${answer.status}).`);
  const name = /filename="([^"]+)"/.exec(answer.headers.get("content-disposition") ?? "")?.[1];
  saveBlob(await answer.blob(), name ?? "download");
}

export function saveBlob(blob: Blob, name: string): void {
  const link = Object.assign(document.createElement("a"), { href: URL.createObjectURL(blob), download: name });
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), 10_000);
}

/** The sign-in token of an address's fragment, and the fragment without it. */
export function splitToken(hash: string): { token: string; rest: string } | null {
  const parts = hash.replace(/^#/, "").split("&");
  const token = parts.map((part) => /^token=([0-9a-f]{64})/.exec(part)?.[1]).find(Boolean);
  if (!token) return null;
  const rest = parts.filter((part) => part && !part.startsWith("token=")).join("&");
  return { token, rest: rest && `#${rest}` };
}

// In this order: Edge also calls itself Chrome, Chrome also Safari, an iPad also a Mac, Android also Linux.
const BROWSERS = { Edge: /Edg\//, Firefox: /Firefox\//, Chrome: /Chrome\//, Safari: /Safari\// };
const SYSTEMS = {
  iPhone: /iPhone/,
  iPad: /iPad/,
  Android: /Android/,
  Mac: /Macintosh|Mac OS X/,
  Windows: /Windows/,
  Linux: /Linux|CrOS/,
};

/** The name that this browser gives itself when it pairs. */
export function browserLabel(userAgent = navigator.userAgent): string {
  const first = (names: Record<string, RegExp>) => Object.keys(names).find((name) => names[name]!.test(userAgent));
  return [first(BROWSERS) ?? "Browser", first(SYSTEMS)].filter(Boolean).join(" on ");
}
