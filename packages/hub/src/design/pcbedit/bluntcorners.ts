// Blunts the sharp corners that are left of branches: once the third track at one is gone, the other two, which ran on
// from it side by side, are a corner in which etchant stays.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { islandsByNet } from "@gavrovesk/kicad/connectivity";
import { EditError } from "@gavrovesk/kicad/errors";
import { angleOf, type CopperItem } from "@gavrovesk/kicad/route";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { sharpOn } from "../../layout/checks/routing/shape.js";
import { copperByNet } from "../../layout/checks/survey.js";
import { isRouted } from "../copper/routed.js";
import type { PcbOp } from "../pcbops.js";

/** Ends closer than this, in mm, meet. */
const SAME = 1e-4;
/** By how many degrees an angle may miss the one that is meant. */
const SLACK = 0.5;

/** What blunts those between the router's tracks that some nets did not have before, where there is room for it. */
export function bluntedCorners(
  before: BoardFile,
  after: BoardFile,
  nets: readonly string[],
  draw: (board: BoardFile, ops: readonly PcbOp[]) => BoardFile,
): PcbOp[] {
  let board = after;
  return nets.flatMap((net) => {
    const had = sharpOn(before, net, false);
    const fresh = sharpOn(after, net, false).filter(({ at }) => !had.some((each) => distance(each.at, at) <= SAME));
    return fresh.flatMap(({ at, layer }) => {
      const ops = across(board, net, at, layer);
      const made = ops.length > 0 ? drawn(board, ops, draw) : null;
      if (!made || piecesOf(made, net) > piecesOf(board, net)) return [];
      if (sharpOn(made, net, false).length >= sharpOn(board, net, false).length) return [];
      board = made;
      return ops;
    });
  });
}

/** Null where something else is in the way. */
function drawn(board: BoardFile, ops: readonly PcbOp[], draw: Parameters<typeof bluntedCorners>[3]): BoardFile | null {
  try {
    return draw(board, ops);
  } catch (error) {
    if (error instanceof EditError) return null;
    throw error;
  }
}

const piecesOf = (board: BoardFile, net: string): number => islandsByNet(board, [net]).get(net)?.length ?? 0;

/**
 * Leads the shorter of two tracks that meet at 45° to the longer one from its other side, which begins there: both keep
 * to multiples of 45°. None for other angles.
 */
function across(board: BoardFile, net: string, at: Point, layer: string): PcbOp[] {
  const farEnd = ({ points }: CopperItem) => points.find((point) => distance(point, at) > SAME);
  const meeting = (copperByNet(board).get(net) ?? []).flatMap((item) => {
    const far = farEnd(item);
    const isHere = item.kind === "segment" && item.layers[0] === layer && isRouted(item);
    return isHere && far && item.points.some((point) => distance(point, at) <= SAME)
      ? [{ item, far, length: distance(at, far) }]
      : [];
  });
  const [short, long] = meeting.sort((one, other) => one.length - other.length);
  if (!short || !long || meeting.length > 2) return [];
  const turn = Math.abs(angleOf(at, short.far) - angleOf(at, long.far));
  if (Math.abs(Math.min(turn, 360 - turn) - 45) > SLACK) return [];
  const share = (short.length * Math.SQRT2) / long.length;
  if (share >= 1) return [];
  const to: Point = [at[0] + share * (long.far[0] - at[0]), at[1] + share * (long.far[1] - at[1])];
  const track = ({ item }: typeof short, points: Point[]): PcbOp => ({
    ...{ op: "track", net, width: item.width, routed: true },
    path: [{ layer, points }],
  });
  return [
    { op: "remove_copper", net, uuids: [short.item.uuid, long.item.uuid] },
    track(short, [short.far, to]),
    track(long, [to, long.far]),
  ];
}
