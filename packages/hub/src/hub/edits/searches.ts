// The searches behind the questions about a board. They run in a board's thread.

import { createHash } from "node:crypto";
import type { BoardFile } from "@gavrovesk/kicad/board";
import { connectivity } from "@gavrovesk/kicad/connectivity";
import { boardOutline } from "@gavrovesk/kicad/geometry";
import { boxOfShape, padsByName } from "@gavrovesk/kicad/route";
import { routeStep, toStray } from "@gavrovesk/kicad/steproute";
import { once } from "@gavrovesk/kicad/util";
import { pours } from "@gavrovesk/kicad/zones";
import { isRouted } from "../../design/copper/routed.js";
import { copperOps, rulesOf } from "../../design/copper.js";
import { copperSettings, type KicadClasses } from "../../design/pcbedit/settings.js";
import type { CopperOp } from "../../design/pcbops.js";
import { copperGoing } from "../../em/arms.js";
import { barriersOnBoard } from "../../layout/barriers.js";
import type { BoardPlan } from "../../layout/boardplan.js";
import type { BoardSide } from "../../layout/model.js";
import { NAMED, namedStep, routedOps, signalLayers, stepSpec } from "../../layout/routestep.js";
import { type FitSpot, fitsFor } from "../../layout/slots.js";
import type { Routable } from "../types.js";

/** For the thread to find the functions by. */
export const SEARCHES = import.meta.url;

/** The states that one search may visit when only asked whether it gets through. */
export const ROUTABLE_STATES = 100_000;

/** What decides how copper may be drawn. */
export interface CopperRules {
  layout: BoardPlan;
  /** The project file's text. */
  project: string | null;
  classes: KicadClasses | null;
  /** The nets of the RF setups' antennas. */
  antennas: readonly string[];
}

export interface Trial {
  layers: string[];
  /** How many nets have open connections. */
  nets: number;
  /** Tells the board and all that its routing depends on. */
  key: string;
}

const textHash = once((board: BoardFile) => createHash("sha256").update(board.text).digest("hex"));

function trial(board: BoardFile, { layout, project, classes, antennas }: CopperRules, net: string | null) {
  const layers = signalLayers(board, layout);
  const { unrouted, floating } = connectivity(board, net === null ? undefined : [net]);
  const nets = [...new Set([...unrouted, ...floating].map((link) => link.net))];
  const settings = copperSettings(layout, project, classes, board);
  const { spec, rules } = stepSpec(namedStep(nets, layers, null), layout, settings, board, antennas);
  const clearances = [null, ...board.netNames()].map((name) => [
    rules.clearance(name),
    name === null ? undefined : rules.coupled?.(name),
  ]);
  const input = JSON.stringify({ spec, rules, clearances }, (_, value) => (value instanceof Map ? [...value] : value));
  const key = createHash("sha256").update(textHash(board)).update(input).digest("hex");
  return { layers, nets: nets.length, key, spec, rules, settings };
}

/** What the router would have to draw. */
export function trialOf(board: BoardFile, copper: CopperRules, net: string | null): Trial {
  const { layers, nets, key } = trial(board, copper, net);
  return { layers, nets, key };
}

/** Has the router try the open connections of a net, or of all. `key` is that of the trial it was started for. */
export function tryRouting(board: BoardFile, copper: CopperRules, net: string | null, key: string): Routable {
  const { layers, spec, rules, settings, ...now } = trial(board, copper, net);
  if (now.key !== key) throw new Error(`${board.file} changed meanwhile. Ask again.`);
  const stray = routedOps({ routed: toStray(board, spec, rules, isRouted) }, NAMED);
  const start = copperOps(board, stray as CopperOp[], settings).board;
  const { routed, failed } = routeStep(start, { ...spec, budget: ROUTABLE_STATES }, rules);
  return { layers, total: routed.length + failed.length, drawn: routed.length, failed };
}

/** Places where a part would fit, nearest to what it connects to first, or to a pin. */
export function fitSpots(
  board: BoardFile,
  { layout, project, classes, antennas }: CopperRules,
  ref: string,
  side: BoardSide | null,
  near: string | null,
): FitSpot[] {
  const part = board.footprint(ref);
  const pins = near === null ? null : padsByName(board, near);
  return fitsFor(board, ref, {
    ...(side && { side }),
    ...(pins && { near: pins.map(({ shape }) => boxOfShape(shape)), nearNet: pins[0]?.net ?? undefined }),
    rules: rulesOf(copperSettings(layout, project, classes)),
    skip: copperGoing(board, new Set([ref]), antennas),
    antennas,
    ...(part && { feeds: barriersOnBoard(layout.classes, part) }),
    planeNets: planeNets(board),
  });
}

/** Nets whose zones fill at least half of the board on some layer. */
function planeNets(board: BoardFile): ReadonlySet<string> {
  const { box } = boardOutline(board);
  if (!box) return new Set();
  const half = ((box.x2 - box.x1) * (box.y2 - box.y1)) / 2;
  const planes = pours(board).filter(({ area }) => [...area.values()].some((filled) => filled >= half));
  return new Set(planes.map(({ net }) => net));
}
