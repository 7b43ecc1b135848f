// The 3D models of boards that kicad-cli exports. An export takes seconds to minutes, so a model is made once for one
// content of its board and kept in a folder, the most recently used ones only.

import { createHash } from "node:crypto";
import { mkdir, rm, stat, utimes } from "node:fs/promises";
import { join } from "node:path";
import { renameRetry } from "../files.js";
import { MB } from "../run.js";
import { kicadOnCopy } from "./export.js";
import { hashFile, keepNewest } from "./keep.js";
import { cliFailure } from "./settings.js";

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

export class GlbCache {
  readonly dir: string;
  readonly cli: string;
  readonly #inflight = new Map<string, Promise<string | null>>();

  constructor(dir: string, cli: string) {
    this.dir = dir;
    this.cli = cli;
  }

  /** The model file of a board (absolute) as it is now; fails with a sentence. */
  async get(board: string, variant: GlbVariant = "full"): Promise<string> {
    for (let tries = 0; tries < 3; tries++) {
      const key = await keyOf(board, variant);
      const file = join(this.dir, `${key}.glb`);
      if (await stat(file).catch(() => null)) {
        const now = new Date();
        await utimes(file, now, now);
        return file;
      }
      let job = this.#inflight.get(key);
      if (!job) {
        job = this.export(board, file, variant).finally(() => this.#inflight.delete(key));
        this.#inflight.set(key, job);
      }
      if ((await job) !== null) return file;
    }
    throw new Error("3D export failed: the board kept changing while KiCad read it");
  }

  /** Makes a model file. Null when the board changed meanwhile: the model may then show either state of it. */
  async export(board: string, file: string, variant: GlbVariant): Promise<string | null> {
    const before = await keyOf(board, variant);
    await mkdir(this.dir, { recursive: true });
    const temporary = `${file}.${process.pid}.tmp.glb`;
    try {
      const args = ["pcb", "export", "glb", ...ARGS[variant], "-o", temporary];
      const options = { timeoutMs: 600_000, maxBuffer: 16 * MB };
      const { error, stderr } = await kicadOnCopy(this.cli, args, board, options);
      // KiCad also ends with an error when it lacks a part's model
      if (!(await stat(temporary).catch(() => null)))
        throw new Error(await cliFailure("3D export", stderr || (error?.message ?? ""), board, this.cli));
      if ((await keyOf(board, variant)) !== before) return null;
      await renameRetry(temporary, file);
    } finally {
      await rm(temporary, { force: true });
    }
    await this.prune();
    return file;
  }

  /** Removes all but the most recently used models. */
  prune(): Promise<void> {
    return keepNewest(this.dir, KEEP, ".glb");
  }
}

/** The options are part of the key, so that other ones make new files. */
async function keyOf(board: string, variant: GlbVariant): Promise<string> {
  const hash = createHash("sha1");
  await hashFile(hash, board);
  return `${hash.update(ARGS[variant].join(" ")).digest("hex")}-${variant}`;
}
