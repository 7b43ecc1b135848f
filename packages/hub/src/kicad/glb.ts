// The 3D models of boards that kicad-cli exports. An export takes seconds to minutes, so a model is made once for one
// content of its board and of its parts' models, and kept in a folder, the most recently used ones only.

import { createHash } from "node:crypto";
import { mkdir, rm, stat, utimes } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { addFile, openFile, renameRetry, scratchRm } from "../files.js";
import { placesOf } from "../library/models.js";
import { kicadVariables } from "../library/tables/read.js";
import { MB } from "../run.js";
import { kicadOnCopy } from "./export.js";
import { keepNewest } from "./keep.js";
import { projectVars, readProject } from "./project.js";
import { type Kicad, keyOf } from "./register.js";
import { cliFailure } from "./settings.js";
import { namedBy } from "./trimmed.js";

/** "shell" is the bare board, quick to show first; "full" has the parts and the copper. */
export type GlbVariant = "shell" | "full";

const ARGS: Readonly<Record<GlbVariant, readonly string[]>> = {
  shell: ["--no-components", "--include-silkscreen", "--include-soldermask"],
  full: [
    "--subst-models",
    "--include-pads",
    "--include-tracks",
    "--include-zones",
    "--include-silkscreen",
    "--include-soldermask",
  ],
};

const KEEP = 24;

/** An export under way. */
interface Export {
  /** Null when it was stopped, or the board changed meanwhile. */
  file: Promise<string | null>;
  /** Somebody waits for it. */
  wanted: boolean;
}

export class GlbCache {
  readonly dir: string;
  readonly #kicad: () => Promise<Kicad>;
  readonly #inflight = new Map<string, Export>();
  /** By board: the last making of its models ahead of time. */
  readonly #ahead = new Map<string, { stop: AbortController; done: Promise<void> }>();

  /** `kicad` tells which one exports the models now. */
  constructor(dir: string, kicad: () => Promise<Kicad>) {
    this.dir = dir;
    this.#kicad = kicad;
  }

  /** The model file of a board (absolute) as it is now; fails with a sentence. */
  async get(board: string, variant: GlbVariant = "full"): Promise<string> {
    for (let tries = 0; tries < 3; tries++) {
      const file = await this.#model(board, variant);
      if (file !== null) return file;
    }
    throw new Error("3D export failed: the board kept changing while KiCad read it");
  }

  /**
   * Makes both models of a board before anybody asks: one after the other, after those begun earlier, at low priority.
   */
  ahead(board: string): Promise<void> {
    this.stopAhead(board);
    const earlier = this.#ahead.get(board)?.done.catch(() => {});
    const stop = new AbortController();
    const make = async () => {
      await earlier;
      for (const variant of ["shell", "full"] as const)
        if (!stop.signal.aborted) await this.#model(board, variant, stop.signal);
    };
    const done = make();
    this.#ahead.set(board, { stop, done });
    return done;
  }

  /** Ends what is made ahead of time, of a board that has changed or of all, unless somebody waits for it. */
  stopAhead(board?: string): void {
    for (const [file, { stop }] of this.#ahead) if (board === undefined || file === board) stop.abort();
  }

  /** `unwanted` is given for a model that is made ahead of time. */
  async #model(board: string, variant: GlbVariant, unwanted?: AbortSignal): Promise<string | null> {
    const kicad = await this.#kicad();
    const key = await modelKey(kicad, board, variant);
    const file = join(this.dir, `${key}.glb`);
    if (await isWhole(file)) {
      const now = new Date();
      await utimes(file, now, now);
      return file;
    }
    const running = this.#inflight.get(key);
    if (running) {
      running.wanted ||= unwanted === undefined;
      return running.file;
    }
    if (unwanted?.aborted) return null;
    const stop = new AbortController();
    const job: Export = {
      file: this.#export(kicad, board, file, variant, unwanted && stop.signal).finally(() =>
        this.#inflight.delete(key),
      ),
      wanted: unwanted === undefined,
    };
    unwanted?.addEventListener("abort", () => job.wanted || stop.abort());
    this.#inflight.set(key, job);
    return job.file;
  }

  /**
   * Makes a model file; with `ahead` at low priority, until that signal. Null when it was stopped, or when the board
   * changed meanwhile: the model may then show either state of it.
   */
  async #export(
    kicad: Kicad,
    board: string,
    file: string,
    variant: GlbVariant,
    ahead?: AbortSignal,
  ): Promise<string | null> {
    const before = await modelKey(kicad, board, variant);
    // KiCad first writes "$tempfile$.glb" beside the output, whatever that is called (9.0.2 and 10.0.6): in one folder,
    // two exports would spoil each other's model, or swap them.
    const folder = `${file}.${process.pid}.tmp`;
    await mkdir(folder, { recursive: true });
    const temporary = join(folder, "board.glb");
    try {
      const args = ["pcb", "export", "glb", ...ARGS[variant], "-o", temporary];
      const options = { timeoutMs: 600_000, maxBuffer: 16 * MB, signal: ahead, lowPriority: ahead !== undefined };
      const { error, stderr } = await kicadOnCopy(kicad, args, board, options);
      if (ahead?.aborted) return null;
      // KiCad also ends with an error when it lacks a part's model, and one that is killed leaves a part of the file.
      if (!(await isWhole(temporary)))
        throw new Error(await cliFailure("3D export", stderr || (error?.message ?? ""), board, kicad));
      if ((await modelKey(kicad, board, variant)) !== before) return null;
      await renameRetry(temporary, file);
    } finally {
      await rm(folder, scratchRm());
    }
    await this.prune();
    return file;
  }

  /** Removes all but the most recently used models. */
  prune(): Promise<void> {
    return keepNewest(this.dir, KEEP, ".glb");
  }
}

/** Whether a file is there and as long as its header says. */
async function isWhole(file: string): Promise<boolean> {
  const opened = await openFile(file).catch(() => null);
  if (!opened) return false;
  const { handle, found } = opened;
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(12), 0, 12, 0);
    return bytesRead === 12 && buffer.readUInt32LE(8) === found.size;
  } finally {
    await handle.close();
  }
}

/** Other options make new files, and so do other models of the board's parts: some may have been missing. */
async function modelKey(kicad: Kicad, board: string, variant: GlbVariant): Promise<string> {
  const hash = createHash("sha1");
  await addFile(hash, board);
  // its texts may name them
  const [folder, pro] = [dirname(board), basename(board).replace(/\.kicad_pcb$/, ".kicad_pro")];
  hash.update(JSON.stringify([...projectVars(await readProject(folder, pro), pro)]));
  if (variant === "full") {
    const [{ models }, variables] = await Promise.all([namedBy([board]), kicadVariables(kicad, folder)]);
    const files = [...models].flatMap((model) => placesOf(model, variables));
    const found = await Promise.all(files.map((file) => stat(file).catch(() => null)));
    hash.update(found.map((file) => `${file?.size} ${file?.mtimeMs}\n`).join(""));
  }
  return `${hash.update([...ARGS[variant], keyOf(kicad)].join(" ")).digest("hex")}-${variant}`;
}
