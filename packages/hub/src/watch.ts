// Tells which of a project's files changed, whoever changed them: KiCad, the person's editor, an agent, git, or the
// hub. A file is told once it has been quiet for a moment and reads whole, since KiCad writes large boards in pieces.

import { createHash } from "node:crypto";
import { type Dirent, type FSWatcher, lstatSync, type Stats, statSync, unwatchFile, watch, watchFile } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { SPICE_FILE } from "@gavrovesk/protocol/sim";
import { isSaved } from "./files/whole.js";
import { readFile } from "./files.js";
import { MB } from "./run.js";
import { offThread } from "./threads.js";

export interface FileChange {
  /** Relative to the project's root, with "/" between folders. */
  path: string;
  /** Changes with the content; empty when the file is gone. */
  version: string;
}

export interface WatchOptions {
  /** How long a file is quiet before it is read. */
  settleMs?: number;
  /** How often the root is looked at, and the files once the system's limit of watches is reached. */
  pollMs?: number;
  watch?: typeof watch;
  system?: NodeJS.Platform;
}

const DESIGN_FILES = /\.(?:kicad_(?:pcb|sch|pro|sym|mod|dru)|step|stp)$|(?:^|\/)(?:fp|sym)-lib-table$/;
const SEXPR_FILES = /\.kicad_(?:pcb|sch|sym|mod)$/;
const IGNORED = /(?:^|\/)(?:\.|node_modules(?:\/|$)|[^/]*-backups(?:\/|$))|_autosave-|\.lck$/;
/** The project's documents, told although their folder is hidden. */
const ALWAYS = new Set(
  [
    "brief.json",
    "brief.md",
    "plan.json",
    "parts.json",
    "panel.json",
    "fab.json",
    "layout.json",
    "layout.md",
    "sim.json",
    "sim.md",
  ].map((name) => `.gavrovesk/${name}`),
);

const MAX_WAIT_MS = 2000;
const MAX_ATTEMPTS = 6;
/** A scan that holds this many files looks into no further folder. */
const POLL_LIMIT = 20_000;
const MAX_DEPTH = 8;

const told = (path: string): boolean =>
  ALWAYS.has(path) || ((DESIGN_FILES.test(path) || SPICE_FILE.test(path)) && !IGNORED.test(path));

/** Each watched folder takes one of the system's limited number of watches. */
const watchable = (folder: string): boolean => folder === ".gavrovesk" || !IGNORED.test(`${folder}/`);

const below = (folder: string, name: string): string => (folder === "" ? name : `${folder}/${name}`);

export class ProjectWatcher {
  readonly root: string;
  readonly #onChange: (change: FileChange) => void;
  readonly #settleMs: number;
  readonly #pollMs: number;
  readonly #watch: typeof watch;
  readonly #system: NodeJS.Platform;
  /** The one recursive watch of systems that have such. */
  #whole: FSWatcher | null = null;
  /** On Linux one watch for each folder; `id` tells a folder from its successor of the same name. */
  readonly #folders = new Map<string, { watcher: FSWatcher; id: string }>();
  /** No watch tells of a root that is made anew, so it is looked at from time to time. */
  #rootCheck: NodeJS.Timeout | null = null;
  #ready: Promise<void> | null = null;
  #poll: NodeJS.Timeout | null = null;
  #seen: Map<string, string> | null = null;
  readonly #timers = new Map<string, NodeJS.Timeout>();
  /** Of every file known to be there; empty until it is told. */
  readonly #versions = new Map<string, string>();
  /** What ends the look at each file outside the root. */
  readonly #followed = new Map<string, () => void>();

  constructor(root: string, onChange: (change: FileChange) => void, options: WatchOptions = {}) {
    this.root = root;
    this.#onChange = onChange;
    this.#settleMs = options.settleMs ?? 120;
    this.#pollMs = options.pollMs ?? 2000;
    this.#watch = options.watch ?? watch;
    this.#system = options.system ?? process.platform;
  }

  /** Ends once no later change is missed. */
  async start(): Promise<void> {
    if (this.#rootCheck) return;
    let watched = this.#watchRoot(false);
    const check = setInterval(async () => {
      const now = await stat(this.root).then(idOf, () => null);
      if (this.#rootCheck === check && now !== watched) watched = this.#watchRoot(true);
    }, this.#pollMs).unref();
    this.#rootCheck = check;
    await this.#ready;
  }

  /** Tells from now on also of these files outside the root, such as models that several projects share. */
  follow(files: readonly string[]): void {
    for (const file of files) {
      const path = relative(this.root, file).split(sep).join("/");
      if (!path.startsWith("../") || this.#followed.has(path)) continue;
      const changed = () => this.#schedule(path, 0);
      watchFile(file, { interval: this.#pollMs, persistent: false }, changed);
      this.#followed.set(path, () => unwatchFile(file, changed));
      this.#versions.set(path, ""); // so that its end is told too
    }
  }

  /** Answers which folder it is; null while there is none. In a root that has come later, all files are news. */
  #watchRoot(later: boolean): string | null {
    this.#unwatchAll();
    for (const path of this.#versions.keys()) this.#note(path);
    let id: string;
    try {
      id = idOf(statSync(this.root));
    } catch {
      return null; // gone, or out of reach
    }
    if (this.#system === "linux") this.#ready = this.#watchFolder("", later);
    else this.#watchWhole(later);
    return id;
  }

  #watchWhole(later: boolean): void {
    try {
      this.#whole = this.#watch(this.root, { recursive: true }, (event, name) => {
        if (!name) return;
        const path = name.split(sep).join("/");
        this.#note(path);
        if (event === "rename") this.#noteBelow(path);
      });
    } catch {
      return;
    }
    this.#whole.on("error", (error) => {
      console.error(`Watching ${this.root} stopped: ${error.message}`);
      this.#unwatchAll();
    });
    const whole = this.#whole;
    void scan(this.root).then((files) => {
      if (this.#whole === whole) for (const path of files.keys()) this.#found(path, later);
    });
  }

  #unwatchAll(): void {
    this.#whole?.close();
    this.#whole = null;
    this.#unwatch("");
  }

  stop(): void {
    if (this.#rootCheck) clearInterval(this.#rootCheck);
    this.#rootCheck = null;
    this.#unwatchAll();
    if (this.#poll) clearInterval(this.#poll);
    this.#poll = null;
    this.#seen = null;
    for (const end of this.#followed.values()) end();
    this.#followed.clear();
    for (const timer of this.#timers.values()) clearTimeout(timer);
    this.#timers.clear();
  }

  // Folder by folder

  /** Watches a folder and those below it, one after the other. In a folder that has come later, the files are news. */
  async #watchFolder(folder: string, later: boolean): Promise<void> {
    if (this.#poll) return;
    const path = join(this.root, folder);
    let id: string;
    let entries: Dirent[];
    try {
      id = idOf(lstatSync(path));
      if (this.#folders.get(folder)?.id !== id) this.#watchOne(folder, path, id);
      else if (!later) return;
      // Read after the watch began, so that nothing is missed in between.
      entries = await readdir(path, { withFileTypes: true });
    } catch (error) {
      if (atLimit(error)) await this.#fallBack();
      return; // a folder that is gone again, or that this user may not read
    }
    for (const entry of entries) {
      if (this.#folders.get(folder)?.id !== id) return; // its watch has ended meanwhile
      const inner = below(folder, entry.name);
      if (!entry.isDirectory()) this.#found(inner, later);
      else if (watchable(inner)) await this.#watchFolder(inner, later);
    }
  }

  #watchOne(folder: string, path: string, id: string): void {
    this.#unwatch(folder);
    const watcher = this.#watch(path, (event, name) => this.#entryChanged(folder, event, name));
    this.#folders.set(folder, { watcher, id });
    watcher.on("error", (error) => {
      watcher.close();
      if (this.#folders.get(folder)?.watcher === watcher) this.#folders.delete(folder);
      if (atLimit(error)) void this.#fallBack();
    });
  }

  #entryChanged(folder: string, event: string, name: string | null): void {
    if (!name) return;
    const path = below(folder, name);
    this.#note(path);
    if (event !== "rename" || !watchable(path)) return;
    this.#noteBelow(path);
    try {
      if (lstatSync(join(this.root, path)).isDirectory()) void this.#watchFolder(path, true);
    } catch {
      this.#unwatch(path); // gone, or out of reach
    }
  }

  /** Ends the watches of a folder and of all below it. */
  #unwatch(folder: string): void {
    for (const [path, { watcher }] of this.#folders)
      if (folder === "" || path === folder || path.startsWith(`${folder}/`)) {
        watcher.close();
        this.#folders.delete(path);
      }
  }

  // Polling

  async #fallBack(): Promise<void> {
    if (this.#poll) return;
    this.#unwatch("");
    console.error(
      `Watching ${this.root}: the system's file watch limit is reached (raise fs.inotify.max_user_watches). ` +
        "Design files are checked every few seconds instead.",
    );
    let scanning = false;
    const look = async () => {
      if (scanning) return;
      scanning = true;
      try {
        await this.#compare(poll);
      } finally {
        scanning = false;
      }
    };
    const poll = setInterval(look, this.#pollMs).unref();
    this.#poll = poll;
    await look();
  }

  async #compare(poll: NodeJS.Timeout): Promise<void> {
    const now = await scan(this.root);
    if (this.#poll !== poll) return;
    const before = this.#seen;
    this.#seen = now;
    if (!before) for (const path of now.keys()) this.#found(path, false);
    if (!before) return;
    for (const [path, signature] of now) if (before.get(path) !== signature) this.#schedule(path, 0);
    for (const path of before.keys()) if (!now.has(path)) this.#schedule(path, 0);
  }

  // One file

  /** Of one that is no news, only its end is told. */
  #found(path: string, isNews: boolean): void {
    if (isNews) this.#note(path);
    else if (told(path) && !this.#versions.has(path)) this.#versions.set(path, "");
  }

  /** Of the files that go with their folder, nobody tells. */
  #noteBelow(folder: string): void {
    for (const path of this.#versions.keys()) if (path.startsWith(`${folder}/`)) this.#note(path);
  }

  #note(path: string): void {
    if (told(path)) this.#schedule(path, 0);
  }

  #schedule(path: string, attempt: number): void {
    clearTimeout(this.#timers.get(path));
    const wait = attempt === 0 ? this.#settleMs : Math.min(this.#settleMs * 2 ** attempt, MAX_WAIT_MS);
    const timer = setTimeout(async () => {
      const version = await versionOf(join(this.root, path), SEXPR_FILES.test(path)).catch(() => null);
      // A later change has its own timer, and a stopped watcher none.
      if (this.#timers.get(path) !== timer) return;
      this.#timers.delete(path);
      this.#settled(path, version, attempt);
    }, wait);
    this.#timers.set(path, timer);
  }

  #settled(path: string, version: string | null, attempt: number): void {
    if (version === "") {
      if (attempt < MAX_ATTEMPTS) this.#schedule(path, attempt + 1);
    } else if (version === null) {
      if (this.#versions.delete(path)) this.#onChange({ path, version: "" });
    } else if (this.#versions.get(path) !== version) {
      this.#versions.set(path, version);
      this.#onChange({ path, version });
    }
  }
}

/** A new folder often gets the inode of one that was just deleted. */
const idOf = ({ dev, ino, birthtimeMs }: Stats): string => `${dev}:${ino}:${birthtimeMs}`;

const atLimit = (error: unknown): boolean => (error as NodeJS.ErrnoException).code === "ENOSPC";

/** The time and size of every file that is told. */
async function scan(root: string): Promise<Map<string, string>> {
  const files = new Map<string, string>();
  const walk = async (folder: string, depth: number): Promise<void> => {
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
    const folders: string[] = [];
    for (const entry of entries) {
      const path = below(folder, entry.name);
      if (entry.isDirectory()) {
        if (watchable(path)) folders.push(path);
      } else if (told(path)) {
        const found = await stat(join(root, path)).catch(() => null);
        if (found) files.set(path, `${found.mtimeMs}:${found.size}`);
      }
    }
    for (const inner of folders) if (depth < MAX_DEPTH && files.size < POLL_LIMIT) await walk(inner, depth + 1);
  };
  await walk("", 0);
  return files;
}

/** The version of a file's content; empty while a KiCad file is being written. Fails when it can't be read. */
async function versionOf(file: string, sexpr: boolean): Promise<string> {
  const { size } = await stat(file);
  return size > MB ? offThread(import.meta.url, readVersion, [file, sexpr]) : readVersion(file, sexpr);
}

export async function readVersion(file: string, sexpr: boolean): Promise<string> {
  const bytes = await readFile(file);
  if (sexpr && !isSaved(bytes)) return "";
  return createHash("sha1").update(bytes).digest("hex").slice(0, 16);
}
