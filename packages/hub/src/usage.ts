// Counts how often the main features are used and, when a day is over, sends its counts as one anonymous report.
// Nothing here may fail a request: what can't be written or sent is tried again later, without a word.

import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { release } from "node:os";
import { join } from "node:path";
import { filled, isRecord, isText, listOf, recordOf } from "@gavrovesk/protocol/json";
import { type KnownNames, usageCounter } from "@gavrovesk/protocol/usage";
import type { SentReport, UsageReport, UsageState } from "@gavrovesk/protocol/wire/usage";
import type { Env } from "./env.js";
import { readObject, replacePrivate } from "./files.js";
import { consentLost, readChoices, setUsageConsent, type UsageConsent } from "./setup/choices.js";
import { defaultsDir } from "./shipped/data.js";

/** Where reports go. */
export interface UsageService {
  endpoint: string;
  key: string | null;
}

export interface UsageOptions {
  /** The hub's home; without it nothing outlives the process. */
  dir: string | null;
  version: string;
  kicad: () => number | null;
  known: () => KnownNames;
  env?: Env;
  service?: UsageService | null;
  now?: () => number;
  fetch?: typeof fetch;
}

const NOTICE = 1;
const SAVE_MS = 60_000;
const RETRY_MS = 3_600_000;
const KEEP_MS = 7 * 24 * 3_600_000;
const SEND_MS = 10_000;

export class Usage {
  readonly blocked: boolean;
  readonly #opts: UsageOptions;
  readonly #env: Env;
  readonly #now: () => number;
  readonly #service: UsageService | null;
  readonly #listeners = new Set<(state: UsageState) => void>();
  readonly #timer: NodeJS.Timeout;
  readonly #closed = new AbortController();
  /** The answer where there is no home to keep it in, or where it could not be written. */
  #answer: UsageConsent | undefined;

  #day: string;
  #counts: Map<string, number>;
  /** Finished days not sent yet, oldest first. */
  #queue: UsageReport[];
  #last: SentReport | null;
  #savedAt = Number.NEGATIVE_INFINITY;
  #sending = false;
  #nextTry = Number.NEGATIVE_INFINITY;

  constructor(opts: UsageOptions) {
    this.#opts = opts;
    this.#env = opts.env ?? process.env;
    this.#now = opts.now ?? Date.now;
    this.#service = opts.service === undefined ? usageService(this.#env) : opts.service;
    const forbidden = [this.#env.DO_NOT_TRACK, this.#env.GAVROVESK_NO_USAGE].some((value) =>
      /^(1|true)$/i.test(value ?? ""),
    );
    // What nobody takes must not read as shared.
    this.blocked = forbidden || this.#service === null;

    const saved = (opts.dir === null ? null : readObject(join(opts.dir, "usage.json"))) ?? {};
    this.#day = isText(saved.day) ? saved.day : dayOf(this.#now());
    const counts = Object.entries(recordOf(saved.counts)) as [string, number][];
    this.#counts = new Map(counts.filter(([, count]) => Number.isSafeInteger(count) && count > 0));
    this.#queue = listOf(saved.queue).filter((report) => isRecord(report) && isText(report.day)) as UsageReport[];
    this.#last = isRecord(saved.last) ? (saved.last as unknown as SentReport) : null;

    this.#timer = setInterval(() => void this.#tick(), RETRY_MS).unref();
    void this.#tick();
  }

  choice(): UsageState["choice"] {
    const { dir } = this.#opts;
    const answer = this.#answer ?? (dir === null ? undefined : readChoices(dir).usage);
    return answer === undefined ? null : answer.share ? "share" : "none";
  }

  sharing(): boolean {
    if (this.blocked) return false;
    const choice = this.choice();
    if (choice !== null) return choice === "share";
    // An answer that can't be read may have been a no.
    return this.#opts.dir === null || !consentLost(this.#opts.dir);
  }

  /** Records the person's answer. A no also drops all that was counted, and holds even when it can't be written. */
  set(share: boolean): UsageState {
    const { dir } = this.#opts;
    const forget = !share || !this.sharing();
    if (dir === null || !share) this.#answer = { share, at: new Date(this.#now()).toISOString(), notice: NOTICE };
    if (forget) {
      this.#counts.clear();
      this.#queue = [];
      this.#last = null;
    }
    try {
      if (dir !== null) {
        setUsageConsent(dir, share, NOTICE);
        this.#answer = undefined;
      }
    } finally {
      this.#save();
      this.#notify();
    }
    return this.state();
  }

  /** Counts one use of a feature; a name that may not be counted is passed over. */
  count(name: string): void {
    if (!usageCounter(name, this.#opts.known()) || !this.sharing()) return;
    this.#roll();
    this.#counts.set(name, (this.#counts.get(name) ?? 0) + 1);
    if (this.#now() - this.#savedAt >= SAVE_MS) this.#save();
  }

  state(): UsageState {
    this.#roll();
    const sharing = this.sharing();
    return {
      choice: this.choice(),
      blocked: this.blocked,
      today: sharing ? this.report(this.#day, this.#counts) : null,
      last: sharing ? this.#last : null,
    };
  }

  onChange(listener: (state: UsageState) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  report(day: string, counts: ReadonlyMap<string, number>): UsageReport {
    const { name, version } = system();
    const { locale } = Intl.DateTimeFormat().resolvedOptions();
    return {
      v: 1,
      id: randomUUID(),
      day,
      vesk: this.#opts.version,
      os: name,
      osVersion: version,
      arch: process.arch,
      locale: locale.length > 10 ? locale.split("-")[0]! : locale,
      kicad: this.#opts.kicad(),
      counts: Object.fromEntries(counts),
    };
  }

  close(): void {
    clearInterval(this.#timer);
    this.#save();
    this.#closed.abort();
  }

  #notify(): void {
    const state = this.state();
    for (const listener of this.#listeners) listener(state);
  }

  /** Ends the kept day when it is over, and forgets reports that nobody took for a week. */
  #roll(): void {
    const today = dayOf(this.#now());
    const over = this.#day !== today;
    if (over) {
      if (this.#counts.size > 0 && this.sharing()) this.#queue.push(this.report(this.#day, this.#counts));
      this.#day = today;
      this.#counts = new Map();
    }
    const oldest = dayOf(this.#now() - KEEP_MS);
    const kept = this.#queue.filter(({ day }) => day >= oldest);
    const dropped = kept.length < this.#queue.length;
    this.#queue = kept;
    if (over || dropped) this.#save();
  }

  async #tick(): Promise<void> {
    this.#roll();
    const started = this.#now();
    const service = this.#service;
    if (!service?.key || this.#sending || started < this.#nextTry) return;
    this.#sending = true;
    try {
      while (this.#queue[0] !== undefined && this.sharing()) {
        const report = this.#queue[0];
        if (!(await this.#send(service.endpoint, service.key, report))) {
          this.#nextTry = started + RETRY_MS;
          return;
        }
        // Meanwhile the person may have turned it off, which emptied the queue.
        if (!this.#queue.includes(report)) continue;
        this.#queue = this.#queue.filter((other) => other !== report);
        this.#last = { report, sentAt: this.#now() };
        this.#save();
        this.#notify();
      }
    } finally {
      this.#sending = false;
    }
  }

  /** Sends a report as an event of the Aptabase ingestion format; answers whether it was taken. */
  async #send(endpoint: string, key: string, report: UsageReport): Promise<boolean> {
    const { version } = this.#opts;
    const event = {
      timestamp: new Date(this.#now()).toISOString(),
      sessionId: report.id,
      eventName: "daily",
      systemProps: {
        // set by the packaged application, so the service keeps other builds apart
        isDebug: !this.#env.GAVROVESK_DEFAULTS,
        osName: report.os,
        osVersion: report.osVersion,
        locale: report.locale,
        appVersion: report.vesk,
        sdkVersion: `gavrovesk-hub@${version}`.slice(0, 40),
      },
      props: {
        day: report.day,
        arch: report.arch,
        ...(report.kicad !== null && { kicad: report.kicad }),
        ...report.counts,
      },
    };
    try {
      const answer = await (this.#opts.fetch ?? fetch)(endpoint, {
        method: "POST",
        headers: { "content-type": "application/json", "app-key": key, "user-agent": `Gavro Vesk ${version}` },
        body: JSON.stringify(event),
        signal: AbortSignal.any([this.#closed.signal, AbortSignal.timeout(SEND_MS)]),
      });
      await answer.body?.cancel();
      return answer.ok && !this.#closed.signal.aborted;
    } catch {
      return false;
    }
  }

  #save(): void {
    if (this.#opts.dir === null) return;
    this.#savedAt = this.#now();
    const saved = {
      day: this.#day,
      counts: Object.fromEntries(this.#counts),
      queue: this.#queue,
      last: this.#last,
    };
    try {
      replacePrivate(join(this.#opts.dir, "usage.json"), JSON.stringify(saved));
    } catch {
      // A full disk or a read-only home: the counts stay in memory and go with the next write.
    }
  }
}

/** The service that the defaults folder names, or null. */
export function usageService(env: Env = process.env): UsageService | null {
  const { endpoint, key } = readObject(join(defaultsDir(env), "usage.json")) ?? {};
  return isEndpoint(endpoint) ? { endpoint, key: filled(key) ?? null } : null;
}

/** Whether something may be sent there: encrypted, or to this computer for tests. */
export const isEndpoint = (value: unknown): value is string =>
  isText(value) && /^(https:\/\/|http:\/\/127\.0\.0\.1[:/])/.test(value);

/** The operating system as people know it. */
export function system(): { name: string; version: string } {
  if (process.platform === "darwin") return { name: "macOS", version: macVersion() ?? release() };
  if (process.platform === "win32") return { name: "Windows", version: release() };
  return { name: process.platform === "linux" ? "Linux" : process.platform, version: release().slice(0, 40) };
}

function macVersion(): string | undefined {
  try {
    const facts = readFileSync("/System/Library/CoreServices/SystemVersion.plist", "utf8");
    return /<key>ProductVersion<\/key>\s*<string>([\d.]+)<\/string>/.exec(facts)?.[1];
  } catch {
    return undefined;
  }
}

const dayOf = (ms: number) => new Date(ms).toISOString().slice(0, 10);
