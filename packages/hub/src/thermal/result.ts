// A solve as it is kept and shown, and whether it still holds.

import { randomBytes } from "node:crypto";
import type { Box } from "@gavrovesk/protocol/box";
import type { BoardOverlay, OverlayMark } from "@gavrovesk/protocol/overlay";
import { celsius, hottestFirst } from "@gavrovesk/protocol/thermal";
import type { ThermalPart, ThermalResult } from "@gavrovesk/protocol/wire/thermal";
import { sharedRange } from "../heatmap.js";
import { isAsIn, schematicDiffers, setupSha } from "../sim/sources.js";
import type { SavedBoard } from "./board.js";
import type { ThermalCase, ThermalSetups } from "./host.js";
import type { CasePower } from "./power.js";
import type { BoardSolve } from "./thermal-worker.js";

/**
 * Goes through a string and back, so 41.238 becomes 41.24 and 41.5 has no trailing zero.
 */
const round = (value: number, decimals = 2) => Number(value.toFixed(decimals));

/** Fails for a typed part whose heat reached no cell: it would read the ambient, as if it were cool. */
export function resultOf(setup: ThermalCase, board: SavedBoard, power: CasePower, solve: BoardSolve): ThermalResult {
  const { layers, max, stats } = solve;
  // One range for all layers, so that a colour means the same temperature on each.
  const range = sharedRange(layers);
  // The solve's parts stand in the order of `power.parts`. A part with 0 W there had no pad on a
  // cell that takes heat.
  const outside = power.parts.filter((_, i) => solve.parts[i]!.watts === 0);
  const refs = outside.map(({ ref }) => ref);
  const isAll = outside.length === power.parts.length;
  // A bench's part outside the outline is tolerated while another part is heated: it is dropped
  // from `parts` and named in `left`. If none is heated, the solve fails whoever named them.
  if (isAll || outside.some(({ from }) => from === "case"))
    throw new Error(`Outside the board’s outline: ${refs.join(", ")}. Heat enters only at pads on the board.`);
  // The parts are filtered only after the map, because `i` must still point to the same entry in
  // `power.parts`. The service replaces `at` with the time by the log's clock before it keeps the
  // result.
  return {
    id: randomBytes(6).toString("hex"),
    caseId: setup.id,
    caseRev: setup.rev,
    caseSha: setupSha(setup),
    boardSha: board.sha,
    drawnSha: board.drawnSha,
    taken: solve.taken,
    at: Date.now(),
    stack: board.stackup,
    ambient: setup.ambient,
    air: setup.air,
    max: { t: round(max.t), x: round(max.x, 3), y: round(max.y, 3), layer: layers[max.layer]!.name },
    layers: layers.map(({ name, min, max }) => ({
      name,
      min: round(min.t),
      max: round(max.t),
      hot: [round(max.x, 3), round(max.y, 3)],
    })),
    parts: solve.parts
      .map(
        (part, i): ThermalPart => ({
          ref: part.ref,
          watts: round(part.watts, 4),
          mean: round(part.mean),
          max: round(part.max),
          edge: round(part.edge),
          tj: part.tj === null ? null : round(part.tj),
          thetaJB: power.parts[i]!.thetaJB ?? null,
          from: power.parts[i]!.from,
          layer: layers[part.layer]!.name,
          at: [round(part.at[0], 3), round(part.at[1], 3)],
          ...(part.onSpokes.length > 0 && { onSpokes: part.onSpokes }),
          ...(part.isUnfitted && { isUnfitted: true }),
        }),
      )
      .filter(({ ref }) => !refs.includes(ref)),
    ...(solve.sensors.length > 0 && { sensors: solve.sensors.map((sensor) => ({ ...sensor, t: round(sensor.t) })) }),
    stats: {
      ms: round(stats.ms, 0),
      cells: stats.cells,
      unknowns: stats.unknowns,
      iterations: stats.iterations,
      cell: stats.cell,
      balance: stats.balance.error,
    },
    left: refs.length > 0 ? [...solve.left, `Outside the board’s outline: ${refs.join(", ")}`] : solve.left,
    grid: solve.grid,
    range: { min: round(range.min), max: round(range.max) },
    bench: setup.bench,
    benchRev: power.benchRev,
    benchSha: power.benchSha,
    schematicSha: power.schematicSha,
    reads: power.reads,
    models: power.models,
  };
}

/** The hashes are those of the files now; one that is not known makes nothing stale. */
export function thermalStale(
  setup: ThermalCase,
  result: ThermalResult,
  benches: ThermalSetups["benches"],
  now: Record<"board" | "schematic" | "models", string | null>,
): boolean {
  // Null, undefined and empty hashes count as not known, on either side.
  const differ = (sha: string | null, then: string | null | undefined) => Boolean(sha && then && sha !== then);
  // A change to the case or to the board matters for every result, with a bench or without.
  if (!isAsIn(setup, result.caseRev, result.caseSha) || differ(now.board, result.boardSha)) return true;
  // With typed power alone, neither the schematic nor the models had a part in the result.
  if (result.bench === null) return false;
  const bench = benches.find(({ id }) => id === result.bench);
  // A bench that was deleted makes the result stale, as its power can no longer be confirmed.
  if (!bench || !isAsIn(bench, result.benchRev, result.benchSha)) return true;
  if (schematicDiffers(now.schematic, result.schematicSha)) return true;
  // A result that kept no models' hash is not stale on their account.
  return differ(now.models, result.models?.sha);
}

/** As much of a result as a chat's card holds. */
export const capped = (result: ThermalResult): ThermalResult => ({
  ...result,
  parts: hottestFirst(result.parts).slice(0, 40),
  left: result.left.slice(0, 20),
});

/** A layer's heat map with its parts and its hottest spot; the top layer's when the result has no such layer. */
export function thermalOverlay(
  projectId: string,
  result: ThermalResult | null,
  layer: string | null,
  focus: Box,
): BoardOverlay {
  // Before the first solve there is still a frame to show, with nothing marked in it.
  if (!result) return { marks: [], focus };
  const { name, hot } = result.layers.find((each) => each.name === layer) ?? result.layers[0]!;
  const { x0, y0, cell, nx, ny } = result.grid;
  // The grid's origin is its corner, so the image spans whole cells: from x0 = 10, 200 cells of
  // 0.25 end at x2 = 60.
  const box = { x1: x0, y1: y0, x2: x0 + nx * cell, y2: y0 + ny * cell };
  // Only parts on the shown layer get a label, with their highest temperature and not their mean.
  const labels = result.parts
    .filter((part) => part.layer === name)
    .map(({ ref, at, max }): OverlayMark => ({ kind: "label", at, text: `${ref} ${celsius(max)}`, tone: "info" }));
  // The image carries the range of all layers, not its own. The circle is never smaller than a
  // radius of 0.5: a cell of 0.2 gives 0.5, one of 0.8 gives 0.8.
  return {
    marks: [
      { kind: "image", box, url: rasterUrl(projectId, result.id, name), range: { ...result.range, unit: "°C" } },
      ...labels,
      { kind: "circle", at: hot, r: Math.max(cell, 0.5), tone: "bad" },
    ],
    focus,
  };
}

function rasterUrl(...values: [projectId: string, runId: string, layer: string]): string {
  // Encoded one by one, so that an `&` or a space in a layer's name cannot break up the query. The
  // order of the arguments decides which parameter each becomes.
  const [project, run, layer] = values.map(encodeURIComponent);
  return `/api/thermal/raster?project=${project}&run=${run}&layer=${layer}`;
}
