// What a staged board edit does otherwise to parts when it is made again: an update from the schematic takes in all
// that has come there since, and a place that was looked for may be taken by now. Nobody has reviewed that.

import { BoardFile, type FootprintInfo } from "@gavrovesk/kicad/board";
import { boardOutline } from "@gavrovesk/kicad/geometry";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { boardPads, compareTexts, EDITED, type ItemChange } from "@gavrovesk/protocol/kicad/compare";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { withoutRedrawn } from "@gavrovesk/protocol/kicad/redrawn";
import { groupBy, unique } from "@gavrovesk/protocol/lists";
import { round3 } from "@gavrovesk/protocol/rounding";
import { firstFew, joined } from "@gavrovesk/protocol/text";
import type { Hub } from "../../hub.js";
import { NO_NET, renaming } from "../../kicad/renamed.js";
import { readAlike } from "../restore/format.js";
import { inThread } from "../thread.js";

/**
 * Lines for the parts that the change from `now` to `made` takes in, and that from `base` to `head` did not, and for
 * those that it puts elsewhere.
 * @param isHeld whether nobody had to review the change; see `partsBeyond`
 */
export async function takenIn(
  hub: Hub,
  projectId: string,
  pcb: string,
  versions: readonly [base: string | null, head: string, now: string, made: string],
  isHeld: boolean,
): Promise<string[]> {
  const texts = await readAlike(hub, projectId, versions, pcb);
  if (!texts.every((text) => text !== null)) return [];
  const four = texts as [string, string, string, string];
  const [parts, moved] = await Promise.all([
    inThread(import.meta.url, partsBeyond, [...four, isHeld]),
    inThread(import.meta.url, partsElsewhere, four),
  ]);
  return [
    ...(parts.length > 0 ? [`also on the board: ${firstFew(parts, 4, ", ")}`] : []),
    ...(moved.length > 0 ? [`placed elsewhere: ${firstFew(moved, 4, ", ")}`] : []),
  ];
}

/**
 * The parts that both changes place on the board, each at another place. Those that others have moved as well are told
 * as such, and a new part that lies beside the board has yet to be placed. Threads call it.
 */
export function partsElsewhere(base: string, head: string, now: string, made: string): string[] {
  const boards = [base, head, now, made].map((text) => new BoardFile("", text));
  const { box } = boardOutline(boards[1]!);
  const [was, staged, is, result] = boards.map(
    (board) => new Map(board.footprints().map((footprint) => [footprint.reference, footprint])),
  );
  return [...staged!].flatMap(([ref, { at, ...then }]) => {
    const other = result!.get(ref);
    const told = placeOf({ at, ...then });
    const [before, since] = [was!.get(ref), is!.get(ref)].map((part) => part && placeOf(part));
    const isMine = ref !== "" && before !== told && before === since && (!box || boxHolds(box, at));
    return other && isMine && placeOf(other) !== told ? `${ref} at ${placeOf(other)} instead of ${told}` : [];
  });
}

const placeOf = ({ at, angle, side }: Pick<FootprintInfo, "at" | "angle" | "side">): string =>
  `${at.map(round3).join(" ")}${angle === 0 ? "" : ` (${round3(angle)}°)`}${side === "back" ? " on the back" : ""}`;

/**
 * The parts that only the second of two changes is about, and what it does to them. Where nobody had to review the
 * first, an update from the schematic may bring whatever was drawn or set there since, as it does at any time: told is
 * then only what may not suit the tracks, pads that come onto other nets, and parts that go. Threads call it.
 */
export function partsBeyond(base: string, head: string, now: string, made: string, isHeld: boolean): string[] {
  const known = new Set(partChanges(base, head).flatMap(refsOf));
  const beyond = partChanges(now, made).filter((change) => !refsOf(change).some((ref) => known.has(ref)));
  if (beyond.length === 0) return [];
  const pads = padChanges(now, made);
  return beyond.flatMap((change) => {
    if (change.type === "added") return isHeld ? [] : `${change.after.label} added`;
    if (change.type === "removed") return `${change.before.label} removed`;
    const { before, detail } = change;
    if (isHeld && !pads.has(before.ref ?? "")) return [];
    const rest = detail.split(", ").filter((one) => one !== EDITED && !one.startsWith("pad "));
    const what = joined([...(pads.get(before.ref ?? "") ?? []), ...rest], ", ");
    return what ? `${before.label} ${what}` : [];
  });
}

const partChanges = (from: string, to: string): ItemChange[] =>
  withoutRedrawn(compareTexts("pcb", from, to) ?? []).filter(
    (change) => (change.type === "removed" ? change.before : change.after).kind === "footprint",
  );

const refsOf = (change: ItemChange): string[] =>
  [change.type === "added" ? [] : change.before, change.type === "removed" ? [] : change.after]
    .flat()
    .flatMap(({ ref }) => ref ?? []);

/**
 * By part, its pads that came onto another net. One that only got another name, as KiCad gives
 * after a new part's, is none.
 */
function padChanges(from: string, to: string): Map<string, string[]> {
  const [was, is] = [from, to].map(netsOfPads);
  const moves = unique([...was!.keys(), ...is!.keys()]).map((pad) => ({
    pad,
    old: was!.get(pad) ?? NO_NET,
    now: is!.get(pad) ?? NO_NET,
  }));
  const isRenamed = renaming(moves);
  const moved = moves.filter((move) => move.old !== move.now && !isRenamed(move));
  const byPart = groupBy(moved, ({ pad }) => pad.split("\n")[0]!);
  return new Map(
    [...byPart].map(([ref, all]) => [ref, all.map(({ pad, old, now }) => `pad ${pad.split("\n")[1]} ${old} → ${now}`)]),
  );
}

/** By reference and number. */
const netsOfPads = (board: string): Map<string, string> =>
  new Map(
    boardPads(board).flatMap(({ ref, pad, net }) =>
      net.startsWith("unconnected-") ? [] : [[`${ref}\n${pad}`, unescapeNet(net)]],
    ),
  );
