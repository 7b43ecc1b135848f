// The page's one connection to the hub, and its one store. Every socket begins with a hello that holds the whole log,
// so nothing is resumed after a close: the state is simply folded again.

import type { Method } from "@gavrovesk/protocol/access";
import { CodedError, failureCode } from "@gavrovesk/protocol/failure";
import { messageOf, withTimes } from "@gavrovesk/protocol/text";
import type { HubHello, HubMessage, HubReply, HubRequest, ParamsOf, ResultOf } from "@gavrovesk/protocol/wire";
import type { RunProgress } from "@gavrovesk/protocol/wire/runs";
import { shortDate } from "../lib/history.js";
import { noteClock, noteLags, timeNow } from "../lib/time.js";
import { Answers } from "./answers.js";
import { authFetch, browserLabel, currentSession, splitToken, storeSession } from "./session.js";
import { type ClientSnapshot, changesOf, firstSnapshot, replaceProjectRuns } from "./snapshot.js";

const RETRY_MS = 1000;

/** The request never left the page. */
export class NotSentError extends CodedError {
  constructor() {
    super("disconnected", "Not connected to the hub.");
  }
}

export class HubClient {
  snapshot: ClientSnapshot = firstSnapshot();
  /** What `useAsk` has been told. */
  readonly answers = new Answers();
  #ws: WebSocket | null = null;
  #nextId = 1;
  readonly #pending = new Map<number, (reply: HubReply) => void>();
  readonly #listeners = new Set<() => void>();

  /** Takes a sign-in link's token out of the address at once, so that it never stays in the history. */
  constructor() {
    const link = splitToken(location.hash);
    if (link) replaceFragment(link.rest);
    void this.#start(link?.token ?? null);
    addEventListener("hashchange", (event) => this.#openLink(event));
  }

  /** A link that is opened in a tab with the page loads nothing anew. The page stays where it is. */
  #openLink(event: HashChangeEvent): void {
    const link = splitToken(location.hash);
    if (!link) return;
    event.stopImmediatePropagation();
    const place = new URL(event.oldURL).hash;
    replaceFragment(splitToken(place)?.rest ?? place);
    // One that is refused leaves the locked screen, which asks for another.
    if (this.snapshot.locked) this.unlock(link.token).catch(() => {});
  }

  /** Waits without a time limit: until the reply comes or the socket closes. */
  request<M extends Method>(method: M, params: ParamsOf<M>): Promise<ResultOf<M>> {
    return new Promise((resolve, reject) => {
      if (this.#ws?.readyState !== WebSocket.OPEN) throw new NotSentError();
      const id = this.#nextId++;
      this.#pending.set(id, (reply) => {
        if (reply.ok) return resolve(reply.result as ResultOf<M>);
        const error = withTimes(reply.error, shortDate);
        reject(reply.code ? new CodedError(reply.code, error) : new Error(error));
      });
      this.#ws.send(JSON.stringify({ id, method, params } satisfies HubRequest));
    });
  }

  /**
   * Asks for a change of the design. When the answer is lost with the connection, what became of the change is
   * asked for once that is back.
   */
  async change<Answer>(
    ask: () => Promise<Answer>,
    askAfter: () => Promise<Answer>,
    onLost: (error: string) => void = () => {},
  ): Promise<Answer> {
    for (let next = ask; ; next = askAfter) {
      try {
        return await next();
      } catch (error) {
        if (failureCode(error) !== "disconnected") throw error;
        onLost(messageOf(error));
        await this.#reconnected();
      }
    }
  }

  #reconnected(): Promise<void> {
    const { hellos } = this.snapshot;
    return new Promise((resolve) => {
      const stop = this.subscribe(() => {
        if (this.snapshot.hellos === hellos) return;
        stop();
        resolve();
      });
    });
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  /** Also for answers that carry what a push would: `set({ providers })`. */
  set(changes: Partial<ClientSnapshot>): void {
    this.snapshot = { ...this.snapshot, ...changes };
    noteLags(this.snapshot.state.lags);
    for (const listener of [...this.#listeners]) listener();
  }

  setRuns(projectId: string, runs: readonly RunProgress[]): void {
    this.set({ runs: replaceProjectRuns(this.snapshot.runs, projectId, runs) });
  }

  /** Signs in with the token in a pasted link. */
  async unlock(text: string): Promise<void> {
    const token = /[0-9a-f]{64}/.exec(text)?.[0];
    if (!token) throw new Error("Invalid sign-in link. Paste the link printed by the hub.");
    const answer = await post("/api/session", { token });
    if (!answer.ok) throw new Error(await answer.text());
    this.#signedIn((await answer.json()).session);
  }

  /** Waits until the person at the hub's computer has answered. */
  async pair(code: string): Promise<void> {
    const answer = await post("/api/pair", { code: code.trim(), name: browserLabel(), kind: "browser" });
    if (!answer.ok) throw new Error((await answer.text()) || `Pairing failed (${answer.status}).`);
    this.#signedIn((await answer.json()).token);
  }

  async signOut(): Promise<void> {
    // With the hub out of reach, this browser still forgets the session.
    await authFetch("/api/session", { method: "DELETE" }).catch(() => {});
    storeSession(null);
    this.set({ locked: true });
    this.#close();
  }

  async #start(token: string | null): Promise<void> {
    if (token && !(currentSession() && (await checkSession()) === "ok")) {
      // A link that is refused ends at the locked screen, which asks for another.
      await this.unlock(token).catch(() => {});
    }
    await this.#connectWhenSignedIn();
  }

  #signedIn(session: string): void {
    storeSession(session);
    if (!this.snapshot.locked) return;
    this.set({ locked: false });
    this.#open();
  }

  async #connectWhenSignedIn(): Promise<void> {
    const session = await checkSession();
    if (this.#ws || this.snapshot.locked) return;
    const down = session === "down";
    if (down !== this.snapshot.down) this.set({ down });
    if (session === "ok") this.#open();
    else if (session === "locked") this.set({ locked: true });
    else this.#retry();
  }

  #retry(): void {
    setTimeout(() => this.#connectWhenSignedIn(), RETRY_MS);
  }

  /** Never a second socket: both would push every event, and each would be folded twice. */
  #open(): void {
    if (this.#ws) return;
    const session = currentSession();
    const address = `${location.protocol === "https:" ? "wss" : "ws"}://${location.host}/ws`;
    const ws = new WebSocket(address, session ? ["gavrovesk", `gavrovesk.auth.${session}`] : ["gavrovesk"]);
    this.#ws = ws;
    ws.onmessage = ({ data }) => this.#receive(JSON.parse(data));
    // The close code is not read: the session check that follows finds out whether the hub ended the session.
    ws.onclose = () => this.#close();
  }

  #close(): void {
    const ws = this.#ws;
    if (!ws) return;
    this.#ws = ws.onmessage = ws.onclose = null;
    ws.close();
    for (const [id, settle] of this.#pending)
      settle({ kind: "reply", id, ok: false, error: "Disconnected from the hub.", code: "disconnected" });
    this.#pending.clear();
    this.set({ connected: false });
    if (!this.snapshot.locked) this.#retry();
  }

  #receive(message: HubHello | HubMessage | HubReply): void {
    if (message.kind === "reply") {
      this.#pending.get(message.id)?.(message);
      this.#pending.delete(message.id);
    } else this.set(changesOf(this.snapshot, message, timeNow()));
  }
}

const replaceFragment = (hash: string): void =>
  history.replaceState(null, "", location.pathname + location.search + hash);

async function checkSession(): Promise<"ok" | "locked" | "down"> {
  try {
    const [sent, asked] = [currentSession(), Date.now()];
    let answer = await authFetch("/api/session");
    if (answer.status === 401 && sent) {
      // Stale, unless a new one was stored meanwhile. The desktop window adds its own
      // credential to a request without one.
      if (currentSession() === sent) storeSession(null);
      answer = await authFetch("/api/session");
    }
    noteClock(answer.headers.get("date"), asked);
    if (answer.ok) return "ok";
    return answer.status === 401 ? "locked" : "down";
  } catch {
    return "down";
  }
}

async function post(path: string, body: object): Promise<Response> {
  const headers = { "content-type": "application/json" };
  return fetch(path, { method: "POST", headers, body: JSON.stringify(body) }).catch(() => {
    throw new Error("The hub doesn’t answer. Start it again, or check the network.");
  });
}
