// Looks for ways for the tracks of pairs that can't run side by side. They are told, not drawn: whether a pair may do
// without its impedance is for whoever asked for it to settle.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { type ClearanceRules, clearanceBetween } from "@gavrovesk/kicad/route";
import {
  isOver,
  linkName,
  pairConnections,
  planes,
  type RoutedConnection,
  type RouteStepSpec,
} from "@gavrovesk/kicad/steproute";
import { unique } from "@gavrovesk/protocol/lists";
import { round3 } from "@gavrovesk/protocol/rounding";
import { messageOf, plural } from "@gavrovesk/protocol/text";
import { routedOps, undrawnText } from "../../layout/routestep.js";
import type { CopperSettings } from "../copper/types.js";
import type { PcbOp, TrackOp } from "../pcbops.js";
import type { WholeStep } from "./whole.js";

/** Such ways are worth no more time than this. */
const SINGLY_MS = 20_000;
/** In mm. */
const SAME = 1e-9;

interface Tools {
  route(board: BoardFile, spec: RouteStepSpec): Promise<WholeStep>;
  /** The board with these operations. Fails where one is refused. */
  draw(board: BoardFile, ops: readonly PcbOp[]): BoardFile;
}

/**
 * How the pairs that a step left open can be drawn singly, and what closes the ways of others: a line for each. `more`
 * is what the step's edit draws besides.
 */
export async function singlyNotes(
  { board, failed }: Pick<WholeStep, "board" | "failed">,
  more: readonly PcbOp[],
  { pairs = [], yielding: _, drops: __, stood: ___, until = Number.POSITIVE_INFINITY, ...plain }: RouteStepSpec,
  rules: ClearanceRules,
  settings: Pick<CopperSettings, "geometry">,
  { route, draw }: Tools,
  signal: AbortSignal,
): Promise<string[]> {
  const left = pairs.filter(
    ({ nets, gap }) =>
      nets.every((net) => failed.some((each) => each.net === net)) &&
      // Where the gap is too small, a larger one helps, as the failure says.
      gap >= clearanceBetween(...nets, rules) - SAME,
  );
  if (left.length === 0 || isOver({ until })) return [];
  const open = pairConnections(board, { ...plain, pairs: left }, planes(board, plain.nets));
  if (open.length === 0) return [];
  try {
    const nets = unique(open.flatMap((pair) => pair.nets));
    const start = draw(board, more);
    // Drawn by hand, each is as wide as beside its partner.
    const geometry = new Map(
      [...plain.geometry].map(([net, { paired, ...size }]) => [net, { ...size, width: paired ?? size.width }] as const),
    );
    const found = await route(start, { ...plain, nets, geometry, until: Math.min(until, Date.now() + SINGLY_MS) });
    // What else these nets lack is told already.
    const links = open.flatMap(({ nets, a, b }) => nets.map((net, i) => linkName({ net, from: a[i]!, to: b[i]! })));
    const told = failed.map(linkName).filter((name) => !links.includes(name));
    const stuck = found.failed.filter((each) => !told.includes(linkName(each)));
    const closed = unique(stuck.flatMap(({ net }) => open.find((pair) => pair.nets.includes(net))?.nets ?? []));
    const isWhole = ({ net }: RoutedConnection) => !closed.includes(net);
    const notes = stuck
      .filter(({ late }) => !late)
      .map((each) => {
        // What only these ways would have drawn is not on the board.
        const obstacles = each.obstacles.filter((label) => !label.startsWith("step "));
        return `Not by itself either: ${undrawnText({ ...each, obstacles })}. Move one of its parts, or what is in its way.`;
      });
    const ways = found.routed.filter(isWhole);
    if (ways.length === 0) return notes;
    const ops = routedOps({ routed: found.drawn.filter(isWhole) }, "").map(byHand);
    draw(start, ops);
    const ohms = unique(ways.flatMap(({ net }) => settings.geometry(net).row?.target?.ohms ?? []));
    const price = ohms.length > 0 ? `, and so without their ${ohms.join(" and ")} Ω` : "";
    return [
      `Where a pair can’t run side by side, its tracks have ways one by one, uncoupled${price}: ${ways.map(wayText).join("; ")}. If they may run so, draw them: pcb_edit {ops: ${JSON.stringify(ops)}}.`,
      ...notes,
    ];
  } catch (error) {
    // What the step has drawn stands without them.
    if (signal.aborted) throw error;
    console.error("Looking for ways for the single tracks of pairs failed:", error);
    const names = open.map(({ nets }) => nets.join("/"));
    return [
      `Whether the tracks of ${unique(names).join(", ")} have ways one by one is not known: the search for them failed (${whyFailed(error)}).`,
    ];
  }
}

/** What a failed search says, without the word that it would refuse the call with. */
export const whyFailed = (error: unknown): string =>
  messageOf(error)
    .replace(/^Not done: /, "")
    .replace(/\.$/, "");

const wayText = ({ net, from, to, length, vias }: RoutedConnection) =>
  `${net} ${from} → ${to || "its plane"} ${round3(length)} mm, ${plural(vias, "via")}`;

/** A track without what only the router may say of it. */
function byHand(op: PcbOp): TrackOp {
  const { net, path, from, to, width } = op as TrackOp;
  const legs = path.map((leg) => ("via" in leg ? leg : { layer: leg.layer, points: leg.points }));
  return { op: "track", net, path: legs, ...(from && { from }), ...(to && { to }), ...(width && { width }) };
}
