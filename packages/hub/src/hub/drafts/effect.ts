// What a change does to the connections: KiCad's netlists of two recorded versions, compared.

import { existsSync } from "node:fs";
import { join } from "node:path";
import type { Design, Netlist } from "@gavrovesk/protocol/kicad/reports";
import { netlistIn } from "../../design/netlists.js";
import { type FileWrite, writeFiles } from "../../design/write.js";
import { exists } from "../../files.js";
import type { Hub } from "../../hub.js";
import { type Kicad, keyOf } from "../../kicad/register.js";
import { inScratchFolder } from "../../kicad/scratch.js";
import { lately } from "../lately.js";
import { nameThen, renameAsNow } from "../namethen.js";
import * as pipelines from "../pipelines.js";
import { usedTwice } from "../references.js";
import { needKicad } from "../services.js";
import type { NetlistEffect } from "../types.js";

/** Gives a recorded version, or what some writes make of it, as a project folder that KiCad may write to. */
export async function inVersion<T>(
  hub: Hub,
  projectId: string,
  commit: string,
  writes: readonly FileWrite[],
  use: (root: string) => Promise<T>,
): Promise<T> {
  return inScratchFolder(await needKicad(hub), "gavrovesk-check-", async (dir) => {
    const root = await hub.history(projectId).materialize(commit, dir);
    await renameAsNow(hub, projectId, commit, root);
    const pathIn = async (path: string) =>
      (await exists(join(root, path))) ? path : nameThen(hub, projectId, commit, path);
    // the hashes are those of the project's own files
    await writeFiles(
      root,
      await Promise.all(writes.map(async ({ expect, ...write }) => ({ ...write, path: await pathIn(write.path) }))),
    );
    return use(root);
  });
}

/** A schematic as KiCad reads it. */
export interface Drawn extends Netlist {
  /** The references that more than one part has. */
  twice: readonly string[];
}

const NOTHING: Drawn = { parts: [], nets: [], twice: [] };

/** The schematic in a folder of `inVersion`; an empty one when it is not there. */
export async function drawnIn(kicad: Kicad, root: string, design: Design): Promise<Drawn> {
  const { sch } = design;
  if (sch === null || !existsSync(join(root, sch))) return NOTHING;
  return { ...(await netlistIn(kicad, root, design, sch)), twice: await usedTwice(root, design) };
}

/** The schematic of a recorded version, null as the empty design. */
export function drawnAt(
  hub: Hub,
  projectId: string,
  kicad: Kicad,
  design: Design,
  version: string | null,
): Promise<Drawn> {
  if (version === null) return Promise.resolve(NOTHING);
  return lately(["drawn", projectId, version, design, keyOf(kicad)], () =>
    inVersion(hub, projectId, version, [], (root) => drawnIn(kicad, root, design)),
  );
}

/** What going from one version to the other does in KiCad's netlist; null when KiCad can't tell. */
export async function changeOf(
  hub: Hub,
  projectId: string,
  from: string | null,
  to: string,
): Promise<NetlistEffect | null> {
  const kicad = await hub.kicad();
  const design = kicad && (await hub.designOrNull(projectId))?.design;
  if (!kicad || !design?.sch) return null;
  const [before, after] = await Promise.all(
    [from, to].map((version) => drawnAt(hub, projectId, kicad, design, version)),
  );
  return {
    lines: new Set([...pipelines.connectionChanges(before!, after!), ...pipelines.partChanges(before!, after!)]),
    duplicates: newlyTwice(before!, after!),
  };
}

/** The references that became those of a further part. "R?" still waits for its number. */
export const newlyTwice = (before: Drawn, after: Drawn): string[] =>
  after.twice.filter((ref) => !before.twice.includes(ref) && !ref.endsWith("?"));
