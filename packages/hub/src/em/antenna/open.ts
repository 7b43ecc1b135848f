// Whether the copper is drawn that an antenna's solve stands on. Without it, minutes of solving tell of an open pad.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { islandsByNet, type NetItem } from "@gavrovesk/kicad/connectivity";
import { canRadiate, type EmAntennaModel, isGroundTie } from "@gavrovesk/kicad/em";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { boxCorners } from "@gavrovesk/protocol/box";
import type { FailureCode } from "@gavrovesk/protocol/failure";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { unique } from "@gavrovesk/protocol/lists";

interface Open {
  /** Without a full stop. */
  text: string;
  code?: FailureCode;
}

type Solved = Pick<EmAntennaModel, "antenna" | "feed" | "match" | "band">;

/** What has to be drawn first; null where nothing is missing. */
export function openAntenna(board: BoardFile, model: Solved): Open | null {
  const { antenna } = model;
  if ("footprint" in antenna) return openFeed(board, antenna.footprint, model) ?? openGround(board, antenna.footprint);
  const { net } = antenna;
  const shorts = board.footprintsWith([net]).filter((part) => isGroundTie(part, isGround));
  const missing = () => shorts.map(({ reference }) => openGround(board, reference)).find((open) => open !== null);
  return openArm(board, net, model) ?? missing() ?? null;
}

const piecesOf = (board: BoardFile, net: string): NetItem[][] => islandsByNet(board, [net]).get(net) ?? [];
const isPad = ({ kind }: NetItem) => kind === "pad";
const isOf =
  (ref: string) =>
  ({ id }: NetItem) =>
    id.startsWith(`${ref}.`);

/** What somebody left over when drawing is no arm. */
function openArm(board: BoardFile, net: string, { feed, band }: Solved): Open | null {
  const pieces = piecesOf(board, net).map((items) => {
    const box = boxOf(items.flatMap((item) => (isPad(item) ? [] : boxCorners(item.box))));
    const size = Math.max(0, box.x2 - box.x1, box.y2 - box.y1);
    return { items, box, size, isFed: items.some(({ id }) => id === feed) };
  });
  const fed = Math.max(0, ...pieces.flatMap(({ isFed, size }) => (isFed ? size : [])));
  const apart = pieces.find(({ isFed, box, size }) => !isFed && size > 0 && (size >= fed || canRadiate(box, band)));
  if (apart) {
    const pad = apart.items.find(isPad)?.id;
    const copper = pad ? `the copper at ${pad}` : "all of its copper";
    return {
      text: `${net} is open: no track joins ${feed}, the feed, to ${copper}. Draw that first; the antenna is not fed without it`,
      ...(pad && { code: "unrouted" }),
    };
  }
  return fed > 0 ? null : { text: `${net} has no copper but pads: draw the antenna first, from ${feed}, its feed` };
}

/** An antenna that is fed at its own pad needs no track: the port stands in for that. */
function openFeed(board: BoardFile, ref: string, { match }: Solved): Open | null {
  if (!match) return null;
  const { net, port } = match;
  const isOwn = isOf(ref);
  const pieces = piecesOf(board, net);
  if (pieces.some((items) => items.some(isOwn) && items.some(({ id }) => id === port))) return null;
  const pad = pieces.flat().find(isOwn)?.id ?? ref;
  return {
    text: `${net} is open: no track joins ${port}, where the antenna's match ends, to ${pad}. Draw that first; the antenna is not fed without it`,
    code: "unrouted",
  };
}

/** An inverted F without its ground is another antenna. */
function openGround(board: BoardFile, ref: string): Open | null {
  const pads = board.footprint(ref)?.pads ?? [];
  const isOwn = isOf(ref);
  const grounds = unique(pads.flatMap(({ net }) => (net && isGround(net) ? net : [])));
  const pieces = grounds.flatMap((net) => piecesOf(board, net)).filter((items) => items.some(isOwn));
  if (pieces.length === 0 || pieces.some((items) => !items.every(isOwn))) return null;
  const pad = pieces[0]![0]!;
  return {
    text: `${pad.id} is open: no copper joins it to the rest of ${pad.net}. Draw that first; the antenna is not grounded without it`,
    code: "unrouted",
  };
}
