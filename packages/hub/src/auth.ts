// Every credential of the hub derives from one home secret. What the person's browsers and devices present is never
// stored: only its keyed hash is, so reading the hub's files gives nothing that signs in.
import { createHmac, randomBytes, timingSafeEqual } from "node:crypto";
import { chmod, link as hardLink, mkdir, open, rm, writeFile } from "node:fs/promises";
import type { IncomingHttpHeaders } from "node:http";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { codeOf, readObject, readTextOrNull, replaceWith } from "./files.js";

/** The WebSocket subprotocol that the server answers with. */
export const WS_PROTOCOL = "gavrovesk";
/** What stands before the credential in the second subprotocol that the UI offers. */
export const WS_AUTH_PREFIX = "gavrovesk.auth.";

/** One signed-in browser; times in milliseconds since the epoch. */
export interface BrowserSession {
  created: number;
  /** When a request last presented it. */
  used: number;
}

const HEX_64 = /^[0-9a-f]{64}$/;
const MAX_SESSIONS = 64;
const SESSION_LIFE_MS = 90 * 24 * 60 * 60 * 1000;

/**
 * One label for each role of a token, so that a value made for one never passes as another. The desktop shell signs
 * with the same sign-in and hello labels.
 */
const PURPOSE = {
  signIn: "gavrovesk sign-in",
  thread: (threadId: string) => `gavrovesk chat ${threadId}`,
  hello: (nonce: string) => `gavrovesk hello ${nonce}`,
  device: (token: string) => `gavrovesk device ${token}`,
  session: (token: string) => `gavrovesk session ${token}`,
};

/** Makes and checks every token, and keeps the browser sessions. */
export class Auth {
  readonly #secret: string;
  readonly #sessionsFile: string | undefined;
  #sessions: Map<string, BrowserSession>;

  constructor(secret: string, sessionsFile?: string) {
    this.#secret = secret;
    this.#sessionsFile = sessionsFile;
    this.#sessions = sessionsFile === undefined ? new Map() : readSessions(sessionsFile);
  }

  /** Credentials that nobody else can know, for tests and throw-away hubs. */
  static ephemeral(): Auth {
    return new Auth(randomBytes(32).toString("hex"));
  }

  sign(purpose: string): string {
    return createHmac("sha256", this.#secret).update(purpose).digest("hex");
  }

  uiToken(): string {
    return this.sign(PURPOSE.signIn);
  }

  threadToken(threadId: string): string {
    return this.sign(PURPOSE.thread(threadId));
  }

  proof(nonce: string): string {
    return this.sign(PURPOSE.hello(nonce));
  }

  deviceKey(token: string): string {
    return this.sign(PURPOSE.device(token));
  }

  sessionKey(token: string): string {
    return this.sign(PURPOSE.session(token));
  }

  checkSignIn(token: unknown): boolean {
    return sameToken(token, this.uiToken());
  }

  checkThread(threadId: string, token: unknown): boolean {
    return sameToken(token, this.threadToken(threadId));
  }

  /** Whether this is the sign-in token or the token of an open session. */
  checkUi(token: unknown): boolean {
    if (typeof token !== "string" || token === "") return false;
    if (this.checkSignIn(token)) return true;
    const session = this.#sessions.get(this.sessionKey(token));
    if (session === undefined) return false;
    session.used = Date.now();
    return true;
  }

  async openSession(): Promise<string> {
    const token = randomBytes(32).toString("hex");
    const now = Date.now();
    this.#sessions.set(this.sessionKey(token), { created: now, used: now });
    await this.saveSessions();
    return token;
  }

  async closeSession(token: string): Promise<void> {
    if (this.#sessions.delete(this.sessionKey(token))) await this.saveSessions();
  }

  async saveSessions(): Promise<void> {
    const oldest = Date.now() - SESSION_LIFE_MS;
    const kept = [...this.#sessions]
      .filter(([, session]) => session.used >= oldest)
      .sort(([, a], [, b]) => b.used - a.used)
      .slice(0, MAX_SESSIONS);
    this.#sessions = new Map(kept);
    if (this.#sessionsFile === undefined) return;
    const text = JSON.stringify(Object.fromEntries(kept));
    await replaceWith(this.#sessionsFile, (temporary) => writeFile(temporary, text, { mode: 0o600 }));
  }

  /** Whether a request's headers carry a credential of the UI. */
  uiRequest(headers: IncomingHttpHeaders): boolean {
    return this.checkUi(bearer(headers)) || this.checkUi(wsAuth(headers));
  }
}

/** The credential of the `authorization` header. */
export function bearer(headers: IncomingHttpHeaders): string | null {
  return /^Bearer\s+(\S+)$/i.exec(headers.authorization ?? "")?.[1] ?? null;
}

/** The credential that a WebSocket offers as its second subprotocol. */
export function wsAuth(headers: IncomingHttpHeaders): string | null {
  const offered = (headers["sec-websocket-protocol"] ?? "").split(",").map((item) => item.trim());
  return offered.find((item) => item.startsWith(WS_AUTH_PREFIX))?.slice(WS_AUTH_PREFIX.length) ?? null;
}

/** The home's secret, made when there is none yet. Two programs that start at once end with the same one. */
export async function loadSecret(home: string, link: typeof hardLink = hardLink): Promise<string> {
  const file = join(home, "secret");
  const known = await readSecret(file, 21);
  if (known !== undefined) return known;

  await mkdir(home, { recursive: true, mode: 0o700 });
  const secret = randomBytes(32).toString("hex");
  const temporary = join(home, `.secret-${randomBytes(6).toString("hex")}`);
  try {
    const handle = await open(temporary, "wx", 0o600);
    try {
      await handle.writeFile(`${secret}\n`);
      await handle.sync();
    } finally {
      await handle.close();
    }
    try {
      await link(temporary, file);
      return secret;
    } catch (error) {
      // A linked file is always whole; one written in place may be met half written.
      if (codeOf(error) === "EEXIST") return await otherSecret(file, 1);
    }
    try {
      await writeFile(file, `${secret}\n`, { flag: "wx", mode: 0o600 });
      return secret;
    } catch (error) {
      if (codeOf(error) === "EEXIST") return await otherSecret(file, 21);
      throw error;
    }
  } finally {
    await rm(temporary, { force: true });
  }
}

/** Reads the secret; undefined when there is no file. An invalid text is read again, since it may still be written. */
async function readSecret(file: string, reads: number): Promise<string | undefined> {
  for (let read = 1; ; read++) {
    const text = (await readTextOrNull(file))?.trim();
    if (text === undefined) return undefined;
    if (HEX_64.test(text)) {
      await chmod(file, 0o600).catch(() => {});
      return text;
    }
    if (read >= reads) throw new Error(`${file} is not a valid secret; delete it to make a new one`);
    await wait(25);
  }
}

async function otherSecret(file: string, reads: number): Promise<string> {
  const secret = await readSecret(file, reads);
  if (secret === undefined) throw new Error(`${file} was deleted while the hub started; start it again`);
  return secret;
}

function readSessions(file: string): Map<string, BrowserSession> {
  const isSession = (entry: [string, unknown]) => HEX_64.test(entry[0]) && typeof entry[1] === "object" && entry[1];
  return new Map(Object.entries(readObject(file) ?? {}).filter(isSession) as [string, BrowserSession][]);
}

function sameToken(given: unknown, wanted: string): boolean {
  if (typeof given !== "string") return false;
  const a = Buffer.from(given);
  const b = Buffer.from(wanted);
  return a.length === b.length && timingSafeEqual(a, b);
}
