// One project's thermal results in the hub's home: results/TH-n.json, and runs/<run>/<layer>.png for each case's latest
// run. The maps are written before the result that names them, so a failure leaves the earlier result whole.

import { mkdir, readdir, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { ThermalResult } from "@gavrovesk/protocol/wire/thermal";
import { nullIfMissing, readOrNull, readTextOrNull, replaceWith, scratchRm } from "../files.js";
import { mapPng, sharedRange } from "../heatmap.js";
import type { BoardSolve } from "./thermal-worker.js";

const RUN_ID = /^[0-9a-f]{12}$/;
const LAYER = /^(?:F|B|In\d{1,2})\.Cu$/;

export function projectDir(dataDir: string, projectId: string): string {
  if (!/^[\w-]+$/.test(projectId)) throw new Error("Invalid project.");
  return join(dataDir, "thermal", projectId);
}

function resultFile(dir: string, caseId: string): string {
  if (!/^TH-\d+$/.test(caseId)) throw new Error(`No thermal case ${caseId}.`);
  return join(dir, "results", `${caseId}.json`);
}

/** Fails when the file is no JSON. */
export async function stored(dir: string, caseId: string): Promise<ThermalResult | null> {
  const text = await readTextOrNull(resultFile(dir, caseId));
  return text === null ? null : JSON.parse(text);
}

/** A damaged result counts as none. */
const storedIfSound = (dir: string, caseId: string) => stored(dir, caseId).catch(() => null);

/** By case. */
export async function allStored(dir: string): Promise<Map<string, ThermalResult>> {
  const results = new Map<string, ThermalResult>();
  for (const name of (await readdir(join(dir, "results")).catch(nullIfMissing)) ?? []) {
    const caseId = /^(TH-\d+)\.json$/.exec(name)?.[1];
    const result = caseId && (await storedIfSound(dir, caseId));
    if (caseId && result) results.set(caseId, result);
  }
  return results;
}

/** Takes the place of the case's earlier result and its maps. */
export async function keep(dir: string, result: ThermalResult, { layers, grid }: BoardSolve): Promise<void> {
  const file = resultFile(dir, result.caseId);
  const before = await storedIfSound(dir, result.caseId);
  const maps = join(dir, "runs", result.id);
  try {
    await mkdir(maps, { recursive: true });
    for (const { name, t } of layers)
      await writeFile(join(maps, `${name}.png`), mapPng(t, grid.nx, grid.ny, sharedRange(layers)));
    await mkdir(dirname(file), { recursive: true });
    await replaceWith(file, (temporary) => writeFile(temporary, JSON.stringify(result)));
  } catch (error) {
    await removeMaps(dir, result);
    throw error;
  }
  await removeMaps(dir, before);
}

export async function remove(dir: string, caseId: string): Promise<void> {
  const result = await storedIfSound(dir, caseId);
  await rm(resultFile(dir, caseId), { force: true });
  await removeMaps(dir, result);
}

async function removeMaps(dir: string, result: ThermalResult | null): Promise<void> {
  // Maps that can't be removed only take room.
  if (result && RUN_ID.test(result.id)) await rm(join(dir, "runs", result.id), scratchRm()).catch(() => {});
}

export async function raster(dir: string, runId: string, layer: string): Promise<Uint8Array | null> {
  return RUN_ID.test(runId) && LAYER.test(layer) ? readOrNull(join(dir, "runs", runId, `${layer}.png`)) : null;
}
