// The one register of the KiCads on this machine. Nobody else keeps a KiCad or guesses where one is: it may be
// upgraded, replaced or removed at any time. So ask the register at each use, hand the answer on (it is plain data,
// also for threads), and put its `keyOf` into the key of whatever is kept of its work.

import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { CodedError } from "@gavrovesk/protocol/failure";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { NO_KICAD_CLI } from "@gavrovesk/protocol/setup";
import { type Command, run } from "../run.js";
import { around, besideEnv, type EditorName, type StockDirs } from "./register/around.js";
import { isFlatpak, placeNamed, places, stampOf } from "./register/places.js";
import { kicadConfigHome, settingsVersion } from "./settings.js";

export { type EditorName, NO_KICAD_CLI, type StockDirs };

export interface Kicad {
  /** Its kicad-cli with links resolved, or "flatpak:user" or "flatpak:system". */
  id: string;
  /** "10.0.6"; empty for one that was chosen and does not answer. */
  version: string;
  /** What an upgrade changes. */
  stamp: string;
  cli: Command;
  /** Each takes the file to open. */
  editors: Readonly<Record<EditorName, Command>>;
  /** Only one that has imported this KiCad's `pcbnew`. */
  python: Command | null;
  /** The person's own folders for this version: settings, and plug-ins with downloaded libraries. */
  settings: string;
  data: string;
  stock: StockDirs | null;
  /** A folder that it can see, for temporary files. */
  scratch: string;
}

/** What tells a KiCad from every other and from itself before an upgrade. */
export const keyOf = ({ id, version, stamp }: Kicad): string => [id, version, stamp].join("\0");

export const majorOf = ({ version }: Pick<Kicad, "version">): number => Number.parseInt(version, 10) || 0;

/**
 * KiCad 7, which Ubuntu 24.04 brings, has no checks in its kicad-cli, and boards that KiCad 8 saves can't be edited.
 */
export const isTooOld = (kicad: Pick<Kicad, "version">): boolean => kicad.version !== "" && majorOf(kicad) < 9;

/** By what the person chooses it in Setup, and sees it named. */
export const nameOf = ({ id, cli }: Kicad): string => (isFlatpak(id) ? id : cli.file);

/** Something that did not work may have been half-way through an upgrade. */
const RETRY_MS = 10_000;

interface Known {
  stamp: string;
  kicad: Promise<Kicad>;
  /** When that was asked, and what it came to. */
  asked: number;
  answer: Kicad | null;
}

/** The first of that major version, else the first of all. */
export const ofMajor = (kicads: readonly Kicad[], major: number): Kicad | null =>
  kicads.find((kicad) => majorOf(kicad) === major) ?? kicads[0] ?? null;

export class Kicads {
  readonly #chosen: () => string | null;
  #places: Promise<string[]> | null = null;
  /** By place. */
  readonly #known = new Map<string, Known>();
  readonly #listeners = new Set<() => void>();
  #told: string | undefined;

  /** `chosen` tells the person's choice, by `nameOf`. GAVROVESK_KICAD_CLI wins over it. */
  constructor(chosen: () => string | null = () => null) {
    this.#chosen = chosen;
  }

  /** Every KiCad that answers, each once, the newest first. */
  async all(): Promise<readonly Kicad[]> {
    const found = await this.#answering();
    if (found.length > 0) return found;
    this.#places = null;
    return this.#answering();
  }

  /** The KiCad to work with. One that was chosen is it also when it does not answer. */
  async current(): Promise<Kicad | null> {
    const chosen = this.#choice();
    const kicad = chosen ? await this.named(chosen) : ((await this.all())[0] ?? null);
    const now = kicad ? keyOf(kicad) : "";
    const changed = this.#told !== undefined && this.#told !== now;
    this.#told = now;
    if (changed) for (const listener of this.#listeners) listener();
    return kicad;
  }

  /** A KiCad whose Python reads boards of that major version: that version's, else the newest. */
  async forBoard(major: number): Promise<Kicad | null> {
    const able = async () => (await this.all()).filter(({ python }) => python);
    const found = ofMajor(await able(), major);
    if (found) return found;
    this.#forgetLacking(RETRY_MS);
    return ofMajor(await able(), major);
  }

  /** The KiCad that a path, a command or a `nameOf` names, also when it does not answer. */
  named(text: string): Promise<Kicad> {
    return this.#at(placeNamed(text));
  }

  /** Looks at all places again, and asks again whatever lacked something. */
  async refresh(): Promise<void> {
    this.#places = null;
    this.#forgetLacking(0);
    await this.current();
  }

  /** Calls when `current` is another KiCad than before, or the same after an upgrade. */
  onChange(listener: () => void): void {
    this.#listeners.add(listener);
  }

  #choice(): string | null {
    return process.env.GAVROVESK_KICAD_CLI || this.#chosen();
  }

  /** The chosen one comes before others of its version. */
  async #answering(): Promise<Kicad[]> {
    this.#places ??= places();
    const chosen = this.#choice();
    const all = new Set([...(chosen ? [placeNamed(chosen)] : []), ...(await this.#places)]);
    const found = new Map<string, Kicad>();
    for (const kicad of await Promise.all([...all].map((place) => this.#at(place))))
      if (kicad.version !== "" && !found.has(kicad.id)) found.set(kicad.id, kicad);
    return [...found.values()].sort(newestFirst);
  }

  async #at(place: string): Promise<Kicad> {
    const stamp = await stampOf(place);
    const known = this.#known.get(place);
    const silent = known?.answer?.version === "" && stamp !== "" && performance.now() > known.asked + RETRY_MS;
    if (known?.stamp === stamp && !silent) return known.kicad;
    const entry: Known = { stamp, kicad: ask(place, stamp), asked: performance.now(), answer: null };
    this.#known.set(place, entry);
    entry.answer = await entry.kicad;
    return entry.answer;
  }

  /** Has those asked again that did not answer, or had no Python, longer ago than that. */
  #forgetLacking(ms: number): void {
    for (const [place, { answer, asked }] of this.#known)
      if (answer && (answer.version === "" || answer.python === null) && performance.now() >= asked + ms)
        this.#known.delete(place);
  }
}

export type Register = Pick<Kicads, "all" | "current" | "forBoard" | "named" | "refresh" | "onChange">;

export const noKicad = (message = NO_KICAD_CLI) => new CodedError("no-kicad", message);

/** For a hub that does without KiCad. */
export const NO_KICADS: Register = {
  all: async () => [],
  current: async () => null,
  forBoard: async () => null,
  named: async () => {
    throw noKicad();
  },
  refresh: async () => {},
  onChange: () => {},
};

const newestFirst = (a: Kicad, b: Kicad) => naturalOrder(b.version, a.version);

/** Asks a KiCad what only it can tell. It writes its settings even then, so they get a folder of ours. */
async function ask(place: string, stamp: string): Promise<Kicad> {
  const { pythons, settingsHome, dataHome, ...known } = around(place);
  // most places of the search hold nothing
  const [version, python] = stamp === "" ? ["", null] : await answers(known.cli, pythons);
  const folder = version === "" ? "" : settingsVersion(version);
  return { ...known, version, stamp, python, settings: join(settingsHome, folder), data: join(dataHome, folder) };
}

const IMPORT = "import pcbnew; print(pcbnew.Version())";

async function answers(cli: Command, pythons: readonly Command[]): Promise<[version: string, python: Command | null]> {
  const KICAD_CONFIG_HOME = kicadConfigHome();
  await mkdir(KICAD_CONFIG_HOME, { recursive: true }).catch(() => {});
  const versionIn = async (command: Command, ...args: string[]) => {
    const env = { ...besideEnv(command), KICAD_CONFIG_HOME };
    const answer = await run(command, args, { timeoutMs: 20_000, env });
    return answer.error ? "" : (/\d+\.\d+(\.\d+)?/.exec(answer.stdout)?.[0] ?? "");
  };
  const [version, ...imported] = await Promise.all([
    versionIn(cli, "--version"),
    ...pythons.map((python) => versionIn(python, "-I", "-B", "-c", IMPORT)),
  ]);
  // another KiCad's may answer, too
  const own = imported.findIndex((theirs) => theirs !== "" && majorOf({ version: theirs }) === majorOf({ version }));
  return [version, pythons[own] ?? null];
}
