// The log of everything that happened to projects and chats, in one SQLite file that only ever grows. The hub's
// state is this log folded. One store writes to a file at a time: it counts the events itself, and a second writer's
// next append fails on the number.

import { rm, writeFile } from "node:fs/promises";
import type { EventBody, EventType, HubEvent } from "@gavrovesk/protocol/events";
import { endedReply } from "@gavrovesk/protocol/fold";
import Database from "better-sqlite3";

type Row = [seq: number, at: number, body: string];

/** More bytes than the events of one change take. */
const ROOM = 1 << 20;

/** By how much the log may be ahead of a clock that was set right just now, in ms. */
const CAUGHT_UP = 5000;

export class EventStore {
  readonly #db: Database.Database;
  readonly #insert: Database.Statement<[seq: number, at: number, type: string, body: string]>;
  readonly #keepReply: Database.Statement<[threadId: string, text: string]>;
  readonly #dropReply: Database.Statement<[threadId: string]>;
  readonly #joined: Database.Statement<[after: number, upTo: number], Buffer | null>;
  #lastSeq: number;
  /** The latest time that was given out. */
  #latest: number;
  #behind = 0;

  /** Opens the file, or makes it. */
  constructor(path: string) {
    this.#db = new Database(path);
    this.#db.pragma("journal_mode = WAL");
    this.#db.pragma("synchronous = NORMAL");
    this.#db.exec(
      "CREATE TABLE IF NOT EXISTS events (seq INTEGER PRIMARY KEY, at INTEGER NOT NULL, type TEXT NOT NULL, body TEXT NOT NULL)",
    );
    this.#insert = this.#db.prepare("INSERT INTO events (seq, at, type, body) VALUES (?, ?, ?, ?)");
    this.#db.exec("CREATE TABLE IF NOT EXISTS replies (threadId TEXT PRIMARY KEY, text TEXT NOT NULL)");
    this.#keepReply = this.#db.prepare("INSERT OR REPLACE INTO replies (threadId, text) VALUES (?, ?)");
    this.#dropReply = this.#db.prepare("DELETE FROM replies WHERE threadId = ?");
    this.#joined = this.#db
      .prepare<[number, number], Buffer | null>(
        `SELECT CAST(group_concat(substr(body, 1, length(body) - 1) || ',"seq":' || seq || ',"at":' || at || '}', ','
          ORDER BY seq) AS BLOB) FROM events WHERE seq > ? AND seq <= ?`,
      )
      .pluck();
    this.#lastSeq = this.#db.prepare<[], number>("SELECT coalesce(max(seq), 0) FROM events").pluck().get() ?? 0;
    this.#latest = this.#db.prepare<[], number>("SELECT coalesce(max(at), 0) FROM events").pluck().get() ?? 0;
  }

  /**
   * The time for the log and for what is compared with it. It goes on where the computer's clock is set back, with
   * another second, since git knows no less.
   */
  now(): number {
    const clock = Date.now();
    const due = this.#latest - clock;
    // Once it is right again, all but the last seconds are made up for.
    const isRight = due < CAUGHT_UP && this.#behind > 2 * CAUGHT_UP;
    if (due <= 0) this.#behind = 0;
    else if (due > this.#behind || isRight) this.#behind = Math.floor(due / 1000 + 2) * 1000;
    this.#latest = clock + this.#behind;
    return this.#latest;
  }

  /** By how much the computer's clock is behind that. */
  get behind(): number {
    this.now();
    return this.#behind;
  }

  /** Fails where the disk has no room for what is about to happen. It is tried, since a quota can't be asked for. */
  async requireRoom(): Promise<void> {
    const file = `${this.#db.name}-room`;
    try {
      await writeFile(file, Buffer.alloc(ROOM));
    } finally {
      await rm(file, { force: true });
    }
  }

  get lastSeq(): number {
    return this.#lastSeq;
  }

  /** Answers the event just as it will be read back. */
  append<Type extends EventType>(body: EventBody<Type>, at = this.now()): HubEvent<Type> {
    const seq = this.#lastSeq + 1;
    const behind = at === this.#latest && this.#behind;
    const text = JSON.stringify(behind ? { ...body, behind } : body);
    const ended = endedReply(body as EventBody);
    if (ended === null) this.#insert.run(seq, at, body.type, text);
    // In one step, or a hub that is killed in between has the reply twice.
    else
      this.#db.transaction(() => {
        this.#insert.run(seq, at, body.type, text);
        this.#dropReply.run(ended);
      })();
    this.#lastSeq = seq;
    return toEvent([seq, at, text]) as HubEvent<Type>;
  }

  /**
   * Keeps what has come of a chat's reply, in the place of what was kept of it before, until an event ends the reply.
   */
  keepReply(threadId: string, text: string): void {
    this.#keepReply.run(threadId, text);
  }

  keptReply(threadId: string): string | null {
    const find = this.#db.prepare<[string], string>("SELECT text FROM replies WHERE threadId = ?").pluck();
    return find.get(threadId) ?? null;
  }

  /** The whole log. */
  all(): HubEvent[] {
    const rows = this.#db.prepare<[], Row>("SELECT seq, at, body FROM events ORDER BY seq").raw().iterate();
    return Array.from(rows, toEvent);
  }

  /**
   * The events after a number, up to another, as the items of a JSON list in UTF-8. Their stored texts are joined,
   * which takes a tenth of the time of reading them and writing them again.
   */
  json(after: number, upTo: number): Buffer {
    return this.#joined.get(after, upTo) ?? Buffer.alloc(0);
  }

  /** The newest events of one type, oldest first. */
  latest<Type extends EventType>(type: Type, limit: number): HubEvent<Type>[] {
    const rows = this.#db
      .prepare<[string, number], Row>("SELECT seq, at, body FROM events WHERE type = ? ORDER BY seq DESC LIMIT ?")
      .raw()
      .all(type, limit);
    return rows.reverse().map(toEvent) as HubEvent<Type>[];
  }

  close(): void {
    this.#db.close();
  }
}

function toEvent([seq, at, body]: Row): HubEvent {
  const event = JSON.parse(body) as HubEvent;
  event.seq = seq;
  event.at = at;
  return event;
}
