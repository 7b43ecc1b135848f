// What was last found of each design, for whoever looks at it once it has changed: a page that was open then still shows it,
// and a new one must say the same. Kept in the hub's home, too.

import { mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { CheckRun } from "@gavrovesk/protocol/kicad/reports";
import type { KnownRuns, LastFindings } from "@gavrovesk/protocol/wire/design";
import { readFile, replaceWith } from "../files.js";
import type { Hub } from "../hub.js";
import { knownChecks } from "../kicad/checks.js";
import { logFailure } from "./core.js";

interface Found extends LastFindings {
  erc: CheckRun;
  drc: CheckRun;
}

export class LastFound {
  readonly #folder: string | null;
  /** By file. */
  readonly #texts = new Map<string, string>();

  /** Without a folder it is known until the hub ends. */
  constructor(folder: string | null) {
    this.#folder = folder;
  }

  keep<What extends keyof Found>(projectId: string, what: What, found: NonNullable<Found[What]>): void {
    const name = join(projectId, `${what}.json`);
    const text = JSON.stringify(found);
    if (this.#texts.get(name) === text) return;
    this.#texts.set(name, text);
    const folder = this.#folder;
    if (folder === null) return;
    const write = async () => {
      await mkdir(join(folder, projectId), { recursive: true, mode: 0o700 });
      // What came meanwhile is newer.
      await replaceWith(join(folder, name), (file) => writeFile(file, this.#texts.get(name) ?? text, { mode: 0o600 }));
    };
    write().catch(logFailure("Keeping what was last found of a design"));
  }

  async read<What extends keyof Found>(projectId: string, what: What): Promise<Found[What] | null> {
    const name = join(projectId, `${what}.json`);
    try {
      const kept = this.#texts.get(name) ?? (this.#folder && (await readFile(join(this.#folder, name), "utf8")));
      return kept ? JSON.parse(kept) : null;
    } catch {
      return null; // nothing was found yet
    }
  }

  async forget(projectId: string): Promise<void> {
    for (const name of this.#texts.keys()) if (name.startsWith(join(projectId, "/"))) this.#texts.delete(name);
    if (this.#folder !== null) await rm(join(this.#folder, projectId), { recursive: true, force: true });
  }
}

/** KiCad's checks of a design as it is now, else the last that were made of it. Nothing is run. */
export async function knownRuns(hub: Hub, projectId: string): Promise<KnownRuns> {
  const [{ root, design }, kicad] = await Promise.all([hub.design(projectId), hub.kicad()]);
  const now = kicad ? await knownChecks(root, design, kicad) : { erc: null, drc: null };
  const known = async (check: "erc" | "drc", file: string | null) => {
    const run = now[check];
    if (run) hub.lastFound.keep(projectId, check, run);
    if (run || file === null) return run;
    const last = await hub.lastFound.read(projectId, check);
    return last && { ...last, old: true as const };
  };
  const [erc, drc] = await Promise.all([known("erc", design.sch), known("drc", design.pcb)]);
  return { erc, drc };
}
