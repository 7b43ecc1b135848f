// What was last found of each design, for whoever looks at it once it has changed: a page that was open then still
// shows it, and a new one must say the same. Kept in the hub's home, too.

import { mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { CheckRun, Design } from "@gavrovesk/protocol/kicad/reports";
import type { KnownRuns, LastFindings } from "@gavrovesk/protocol/wire/design";
import { readFile, replaceWith } from "../files.js";
import type { Hub } from "../hub.js";
import { drcKey, ercKey } from "../kicad/checks/keys.js";
import { knownChecks, saveChecked } from "../kicad/checks.js";
import { isTooOld } from "../kicad/register.js";
import { logFailure } from "./core.js";
import { withOldFills } from "./oldfills.js";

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

  keep<What extends keyof Found>(
    projectId: string,
    { pro }: Design,
    what: What,
    found: NonNullable<Found[What]>,
  ): void {
    const name = join(projectId, `${what}.json`);
    const text = JSON.stringify({ pro, found });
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

  /** A folder may hold several designs, and another may have come first since. */
  async read<What extends keyof Found>(projectId: string, { pro }: Design, what: What): Promise<Found[What] | null> {
    const name = join(projectId, `${what}.json`);
    try {
      const kept = this.#texts.get(name) ?? (this.#folder && (await readFile(join(this.#folder, name), "utf8")));
      const last = kept ? JSON.parse(kept) : null;
      return last?.pro === pro ? last.found : null;
    } catch {
      return null; // nothing was found yet
    }
  }

  async forget(projectId: string): Promise<void> {
    for (const name of this.#texts.keys()) if (name.startsWith(join(projectId, "/"))) this.#texts.delete(name);
    if (this.#folder !== null) await rm(join(this.#folder, projectId), { recursive: true, force: true });
  }
}

export async function keepFound<What extends keyof LastFindings>(
  hub: Hub,
  projectId: string,
  what: What,
  found: NonNullable<Found[What]>,
): Promise<void> {
  // What was found without KiCad's checks is not told once KiCad is there.
  const kicad = await hub.kicad();
  if (!kicad?.version || isTooOld(kicad)) return;
  // A folder may hold a Brief and a plan, and no design yet.
  const design = (await hub.designOrNull(projectId))?.design;
  if (design) hub.lastFound.keep(projectId, design, what, found);
}

/** KiCad's checks of a design as it is now, else the last that were made of it. Nothing is run. */
export async function knownRuns(hub: Hub, projectId: string): Promise<KnownRuns> {
  const [{ root, design }, kicad] = await Promise.all([hub.design(projectId), hub.kicad()]);
  const runs = kicad ? await knownChecks(root, design, kicad) : { erc: null, drc: null };
  const now = { ...runs, drc: await withOldFills(hub, root, design, runs.drc) };
  const known = async (check: "erc" | "drc", file: string | null, keyOf: typeof ercKey) => {
    const run = now[check];
    if (run) hub.lastFound.keep(projectId, design, check, run);
    if (run || file === null) return run;
    const last = await hub.lastFound.read(projectId, design, check);
    if (!last) return null;
    const key = kicad && (await keyOf(root, design, kicad));
    if (key === null || key !== last.key || last.problems.length > 0) {
      const isOther = last.kicad !== undefined && last.kicad !== kicad?.version;
      return { ...last, old: true as const, ...(isOther && { by: last.kicad }) };
    }
    // Nothing has changed: the newer results of other designs had pushed this one out.
    await saveChecked(key, last);
    return last;
  };
  const [erc, drc] = await Promise.all([known("erc", design.sch, ercKey), known("drc", design.pcb, drcKey)]);
  return { erc, drc };
}
