// A `connect` operation as the search takes it. The search may take seconds, so the pipeline runs it in a thread
// first and hands in what it found.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { EditError } from "@gavrovesk/kicad/errors";
import { type ClearanceRules, type ConnectResult, padByName } from "@gavrovesk/kicad/route";
import type { ConnectRoundSpec } from "@gavrovesk/kicad/steproute";
import { tracksAvoid } from "../../layout/returns.js";
import type { ConnectOp } from "../pcbops/types.js";
import { rulesOf } from "./run.js";
import type { CopperSettings } from "./types.js";
import { hasBranches, isThinTap, type Neck, neckOf, pinWidth, singly, unlessBranch, widthFor } from "./width.js";

/** In mm: a connection's corridor, and how wide it gets to lead the track round what tracks avoid. */
const CORRIDOR = 1.5;
const WIDEST = 5;

/** The one copper layer that a connection can be on; throws `EditError` when its pads leave a choice or none. */
export function connectLayer(board: BoardFile, { net, from, to, layer }: ConnectOp): string {
  if (layer !== undefined) return layer;
  const [first = [], ...others] = [from, to]
    .filter((end) => typeof end === "string")
    .map((pad) => padByName(board, pad).layers);
  const shared = first.filter((name) => others.every((layers) => layers.includes(name)));
  if (shared.length === 1) return shared[0]!;
  throw new EditError(`connect ${net}: its pads share ${shared.join(", ") || "no copper layer"}; give layer.`);
}

/**
 * How wide a connection's track is, and the neck that lets it be less than its class asks. Where a `track` may be a neck,
 * so may this: before the search by its straight way, and then by the `points` that this found. `refusals` is what there
 * is to say unless it is a branch that carries little.
 */
export function connectWidth(
  board: BoardFile,
  op: ConnectOp,
  settings: CopperSettings,
  points = [op.from, op.to].map((end) => (typeof end === "string" ? padByName(board, end).at : end.via)),
): { width: number; neck: Neck | null; isTap: boolean; refusals: string[] } {
  const { net, width, layer = "" } = op;
  const isTap = isThinTap(board, settings, op);
  if (width !== undefined && isTap && !hasBranches(settings, settings.geometry(net)))
    return { width, neck: null, isTap, refusals: [] };
  const [from, to] = [op.from, op.to].map((end) => (typeof end === "string" ? end : "via")) as [string, string];
  const own = singly(settings.geometry(net));
  const asked = {
    op: "track" as const,
    net,
    path: [{ layer, points }],
    from,
    to,
    ...(width !== undefined && { width }),
  };
  const neck = width === undefined ? null : neckOf(board, asked, own, pinWidth(settings, net));
  const refusals: string[] = [];
  const orElse = unlessBranch(settings, refusals);
  return { width: widthFor(net, width, own, settings, neck, undefined, orElse), neck, isTap, refusals };
}

/** The search for an operation whose layer is settled. */
export function connectJob(
  board: BoardFile,
  op: ConnectOp & { layer: string },
  settings: CopperSettings,
  antennas?: readonly string[],
): { spec: ConnectRoundSpec; rules: ClearanceRules } {
  const { net, from, to, layer, through, corridor } = op;
  const end = (at: ConnectOp["from"]) => (typeof at === "string" ? at : { via: at.via });
  const spec: ConnectRoundSpec = {
    net,
    from: end(from),
    to: end(to),
    layer,
    ...(through && { through }),
    corridor: corridor ?? CORRIDOR,
    returns: tracksAvoid(board, settings, [layer], antennas),
    // Whoever names points or a corridor has chosen the way.
    ...(!through && corridor === undefined && { widest: WIDEST }),
    width: connectWidth(board, op, settings).width,
    neck: settings.minWidth,
  };
  return { spec, rules: rulesOf(settings) };
}

/** Throws what there is to say of a search that found no way. `wide` is its track's width where that is no signal's. */
export function refuseSearch({ error, obstacles }: ConnectResult & { ok: false }, wide?: number): never {
  const sought = wide === undefined ? "" : ` Its track is ${wide} mm wide.`;
  if (obstacles.length === 0) throw new EditError(`${error}${sought} Give the path with track.`);
  throw new EditError({
    text: `${error}${sought} Nearest the guide:`,
    found: obstacles,
    help: "Add through points round them, widen the corridor, or give the path with track.",
  });
}
