// Puts copper on a board and takes it off, in memory: zones, tracks, pairs, searched connections, vias and removals.
// Nothing here waits or writes, so it can run in a thread.

import type { BoardFile } from "@gavrovesk/kicad/board";
import type { ConnectResult } from "@gavrovesk/kicad/route";
import { cleanup, removeCopper } from "./copper/clear.js";
import { connect, extend, pair, stitch, track, via } from "./copper/draw.js";
import { type CopperRun, rulesOf } from "./copper/run.js";
import { settleCopper } from "./copper/settle.js";
import type { CopperPlan, CopperSettings } from "./copper/types.js";
import { zone, zoneDelete, zoneEdit } from "./copper/zones.js";
import type { CopperOp } from "./pcbops/types.js";

export { connectJob, connectLayer } from "./copper/connect.js";
export { fullName, inBoardNames, shortNet } from "./copper/names.js";
export { type CopperStep, refuseHits, rulesOf } from "./copper/run.js";
export { settleCopper } from "./copper/settle.js";
export type { CopperExpectation, CopperPlan, CopperSettings, NetGeometry } from "./copper/types.js";
export { type Neck, neckOf, thinFaults, widthFor } from "./copper/width.js";
export { zoneNet } from "./copper/zones.js";

export interface CopperOptions {
  uuid?: () => string;
  /** The text of the project file. */
  project?: string;
  /** What the searches of `connect` operations found, by the operation. One that is missing is searched here. */
  searched?: ReadonlyMap<CopperOp, ConnectResult>;
  /** The nets on which RF setups have an antenna. */
  antennas?: readonly string[];
}

/**
 * Carries out copper operations, in order. Throws `EditError` at the first that can't be done safely. Whoever runs it
 * once for each operation gives all their expectations to `settleCopper` in the end.
 */
export function copperOps(
  start: BoardFile,
  ops: readonly CopperOp[],
  settings: CopperSettings,
  { searched, ...options }: CopperOptions = {},
): CopperPlan {
  const run: CopperRun = {
    board: start,
    settings,
    rules: rulesOf(settings),
    options,
    steps: [],
    summary: [],
    warnings: [],
    nets: new Set(),
    segments: 0,
    vias: 0,
    stitched: 0,
    zones: 0,
    layers: new Set(),
    length: new Map(),
    removed: { segments: 0, vias: 0 },
    thin: [],
  };
  for (const op of ops) {
    run.steps.push({ expect: [], nets: new Set() });
    const draw = DRAWS[op.op] as Draw<CopperOp>;
    draw(run, op, searched?.get(op));
  }
  const { settings: _settings, rules: _rules, options: _options, steps, ...plan } = run;
  return { ...plan, text: run.board.text, expect: settleCopper(steps, run.board) };
}

type Draw<Op> = (run: CopperRun, op: Op, searched: ConnectResult | undefined) => void;

const DRAWS: { [Name in CopperOp["op"]]: Draw<Extract<CopperOp, { op: Name }>> } = {
  zone,
  zone_edit: zoneEdit,
  zone_delete: zoneDelete,
  track,
  pair,
  connect,
  via,
  stitch,
  remove_copper: removeCopper,
  extend,
  cleanup,
};
