// The copper operations that clear: what a net, a part or an area has, and what routing left over.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { EditError } from "@gavrovesk/kicad/errors";
import {
  arcPoints,
  type CleanupPlan,
  type CopperItem,
  cleanupSet,
  copperItems,
  fmt,
  isAlone,
  nearestOn,
  netText,
  overlaidSet,
  overlongSet,
  padsOnWay,
  partedSet,
  ripUpSet,
  withHanging,
} from "@gavrovesk/kicad/route";
import { groupBy, sortedNames, sum, unique } from "@gavrovesk/protocol/lists";
import { lineLength } from "@gavrovesk/protocol/point";
import { firstFew, plural } from "@gavrovesk/protocol/text";
import { armsOn } from "../../em/arms.js";
import { itemsUnder } from "../pcbops/items.js";
import type { CleanupOp, RemoveCopperOp } from "../pcbops/types.js";
import { shortNet } from "./names.js";
import { isLocked, isRouted } from "./routed.js";
import { apply, type CopperRun, freshUuids, promise, remove, uuidsOn } from "./run.js";
import type { CopperSettings } from "./types.js";
import { SIGNALS } from "./width.js";

/** The nets that an operation clears; null when it names none. */
const netsOf = ({ net, groupNets }: CleanupOp | RemoveCopperOp) => groupNets ?? (net === undefined ? null : [net]);

export function removeCopper(run: CopperRun, op: RemoveCopperOp): void {
  const { net, group, between, near, at, r, box, uuids } = op;
  const name = group ?? net ?? "copper";
  if (near !== undefined && !uuids && !run.board.footprint(near))
    throw new EditError(`No footprint ${near} on ${run.board.file}.`);
  const found = uuids
    ? copperItems(run.board).filter(({ uuid }) => uuids.includes(uuid))
    : ripUpSet(run.board, netsOf(op), {
        ...(between && { between }),
        ...(near !== undefined && { near }),
        ...(at && { at }),
        ...(r !== undefined && { r }),
        ...(box && { box }),
      });
  const serving = near === undefined || uuids ? found : withCrowding(run, near, netsOf(op), found);
  const all = near === undefined ? found : withoutArms(run, near, serving);
  let scope = "";
  if (between) scope = ` between ${between.join(" and ")}`;
  else if (near !== undefined) scope = ` serving ${near}`;
  else if (at) scope = ` within ${r} mm of ${fmt(at)}`;
  else if (box) scope = ` in the box ${box.join(", ")}`;
  else if (uuids) scope = " that the new tracks replace";
  const items = all.filter((item) => !isLocked(item));
  if (items.length < all.length) {
    if (items.length === 0 && !uuids)
      throw new EditError(`remove_copper ${name}${scope}: all of it is locked. The person unlocks it in KiCad.`);
    tellLocked(run, all.filter(isLocked));
  }
  const former = near === undefined ? [] : formerNets(run, near, items);
  if (near !== undefined && !uuids && netsOf(op) === null) tellOthersUnder(run, near, items);
  const asked = new Set(found);
  const crowding = unique(items.flatMap((item) => (asked.has(item) ? [] : (item.net ?? []))));
  if (remove(run, items, `remove_copper ${name}${scope}`) > 0) {
    if (crowding.length > 0)
      run.summary.push(
        `copper of ${crowding.join(", ")} went, too, as pads or holes of ${near} lie on it or too near to it: other parts may have to be joined again`,
      );
    if (former.length > 0)
      run.summary.push(
        `copper of ${former.join(", ")} went, too: it ended on pads of ${near}, which are on other nets`,
      );
    return;
  }
  checkName(run, op);
  const passed = between ? padsOnWay(run.board, between) : [];
  let hint = unknownNet(run, op);
  if (passed.length > 0) hint = `: the tracks lead over ${passed.join(", ")}; remove them from pad to pad`;
  run.summary.push(`remove_copper ${name}: no copper to remove${scope}${hint}`);
}

function tellLocked({ warnings }: CopperRun, items: readonly CopperItem[]): void {
  const nets = sortedNames(items.map(({ net }) => netText(net)));
  const [what, it] = items.length === 1 ? ["track or via", "it"] : ["tracks and vias", "them"];
  warnings.push(
    `${items.length} locked ${what} of ${firstFew(nets, 4, ", ")} stayed. The person unlocks ${it} in KiCad.`,
  );
}

/**
 * The copper that serves a part, with tracks of its own nets that its pads lie on or too near to, and what only these
 * join: they led to the pads of another footprint, and stay in the new one's way though others hang on them by now.
 */
function withCrowding(
  { board, rules }: CopperRun,
  ref: string,
  nets: readonly string[] | null,
  serving: CopperItem[],
): CopperItem[] {
  const own = new Set(board.footprint(ref)?.pads.map(({ net }) => net));
  const others = copperItems(board).filter(({ net }) => net !== null && own.has(net) && (!nets || nets.includes(net)));
  const left = others.filter((item) => !serving.includes(item));
  const crowding = itemsUnder(board, ref, new Set(left.map(({ uuid }) => uuid)), rules);
  if (crowding.length === 0) return serving;
  const gone = withHanging(board, [...serving, ...left.filter(({ uuid }) => crowding.includes(uuid))], false);
  return copperItems(board).filter((item) => gone.includes(item));
}

/** Tells of other nets' copper under a part's pads or too near to them. It serves others, so it stays until asked for. */
function tellOthersUnder({ board, rules, warnings }: CopperRun, ref: string, gone: readonly CopperItem[]): void {
  const { pads, at } = board.footprint(ref)!;
  const own = new Set(pads.map(({ net }) => net));
  const others = copperItems(board).filter((item) => item.net !== null && !own.has(item.net) && !gone.includes(item));
  const under = new Set(itemsUnder(board, ref, new Set(others.map(({ uuid }) => uuid)), rules));
  for (const [net, [first]] of groupBy(
    others.filter(({ uuid }) => under.has(uuid)),
    ({ net }) => net,
  )) {
    const spot = fmt(nearestOn(arcPoints(first!.points), [[at, at]]) ?? first!.points[0]!);
    warnings.push(
      `Copper of ${net} lies on pads or holes of ${ref} or too near to them, at ${spot}. It serves others: remove_copper {net: "${net}", at: [${spot}], r: 0.1} takes it off, and route_step leads it round.`,
    );
  }
}

/** Of the copper that serves a part, all but the antennas' arms, of which it tells. */
function withoutArms(run: CopperRun, ref: string, items: readonly CopperItem[]): CopperItem[] {
  const arms = armsOn(run.board, run.options.antennas);
  for (const net of unique(items.flatMap(({ uuid }) => arms.get(uuid) ?? [])))
    run.warnings.push(
      `The antenna’s arm on ${net} stays where it is, though it ends on ${ref}. Where ${ref} moves away from it, draw the arm anew: remove_copper {net: "${net}"} takes the old one off.`,
    );
  return items.filter(({ uuid }) => !arms.has(uuid));
}

/** The nets of some copper that a part is not on, or no longer. */
function formerNets({ board }: CopperRun, ref: string, items: readonly CopperItem[]): string[] {
  const own = new Set(board.footprint(ref)?.pads.map(({ net }) => net));
  return unique(items.flatMap(({ net }) => (net === null || own.has(net) ? [] : net)));
}

/** A net that the board lacks, as one that a sync has renamed, must not read as if it were clear either. */
const unknownNet = ({ board }: CopperRun, { net, groupNets }: CleanupOp | RemoveCopperOp): string =>
  net === undefined || groupNets || board.netNames().includes(net) ? "" : `: ${board.file} has no net ${net}`;

/** A net that was only named too briefly must not read as if it were clear. */
function checkName({ board }: CopperRun, { net, groupNets }: CleanupOp | RemoveCopperOp): void {
  const short = net === undefined || groupNets ? null : shortNet(board, [net]);
  if (short !== null) throw new EditError(short);
}

/** Less of it lies in the tracks and pads that it joins, in mm. */
const DOUBLED = 1;

/**
 * Tells whether copper may go where another way joins the same. Only a signal's may: elsewhere a second way may be there
 * for the current, or for the impedance.
 */
const spareIn =
  ({ geometry }: Pick<CopperSettings, "geometry">) =>
  (item: CopperItem): boolean => {
    const { kind, row, width, controlled } = geometry(item.net);
    const isThin = item.kind === "via" || item.width <= width + 1e-6;
    return SIGNALS.has(kind) && !controlled && !row?.current && isThin && isRouted(item);
  };

/**
 * Those of some nets on which only the router drew, and where its tracks join the same pads
 * twice: one ran along another.
 */
export function doubledOn(board: BoardFile, nets: readonly string[], settings: CopperSettings): string[] {
  const isSpare = spareIn(settings);
  const byNet = groupBy(copperItems(board), ({ net }) => net);
  return nets.filter((net) => {
    if (!byNet.get(net)?.every(isSpare)) return false;
    const { remove } = cleanupSet(board, [net], new Set(), isSpare);
    return sum(remove.map(({ points }) => lineLength(points))) >= DOUBLED;
  });
}

export type OfRouted = NonNullable<CleanupOp["routed"]>;

const OF_ROUTED: Record<OfRouted, { set: typeof overlaidSet; where: string }> = {
  overlaid: { set: overlaidSet, where: "under wider tracks" },
  overlong: { set: overlongSet, where: "past where other copper leaves" },
  parted: { set: partedSet, where: "where it joins other tracks" },
};

/** Those of some nets of which such a cleanup would take something. `isRouted` tells what the router drew. */
export const untidyOn = (
  board: BoardFile,
  nets: readonly string[],
  what: OfRouted,
  isRouted: (item: CopperItem) => boolean,
): string[] =>
  nets.filter((net) => {
    const { remove, extend } = OF_ROUTED[what].set(board, [net], isRouted);
    return remove.length + extend.length > 0;
  });

/** Tells what the router drew on a board, but for antennas' arms: these end in the open. */
export function routedOn(board: BoardFile, antennas: readonly string[] | undefined): (item: CopperItem) => boolean {
  const arms = armsOn(board, antennas);
  return (item) => isRouted(item) && !arms.has(item.uuid);
}

export function cleanup(run: CopperRun, op: CleanupOp): void {
  const name = op.group ?? op.net;
  if (op.routed) {
    const { set, where } = OF_ROUTED[op.routed];
    const { extend, remove: gone } = set(run.board, netsOf(op) ?? [], routedOn(run.board, run.options.antennas));
    remove(run, merge(run, extend, gone), `cleanup ${name} ${where}`);
    drawAnew(run, extend);
    return;
  }
  const isSpare = spareIn(run.settings);
  const plan = cleanupSet(run.board, netsOf(op) ?? [], armsOn(run.board, run.options.antennas), isSpare);
  const removed = remove(run, merge(run, plan.extend, plan.remove), `cleanup ${name}`);
  drawAnew(run, plan.extend);
  const cut = plan.extend.filter(({ loose }) => loose).length;
  const parted = plan.extend.filter(({ rest }) => rest).length;
  const merged = plan.extend.length - cut - parted;
  if (merged > 0) run.summary.push(`cleanup ${name}: ${plural(merged, "pair")} of collinear segments merged`);
  if (cut > 0) run.summary.push(`cleanup ${name}: ${plural(cut, "track")} cut back to where other copper leaves`);
  if (parted > 0) run.summary.push(`cleanup ${name}: ${plural(parted, "track")} parted where another joins its middle`);
  if (removed + plan.extend.length === 0) {
    checkName(run, op);
    run.summary.push(`cleanup ${name}: nothing to clean${unknownNet(run, op)}`);
  }
  run.warnings.push(...plan.notes);
}

/** Stretches segments over their neighbours, and answers what is to be removed as the changed board names it. */
function merge(run: CopperRun, stretched: CleanupPlan["extend"], toRemove: readonly CopperItem[]): CopperItem[] {
  if (stretched.length === 0) return [...toRemove];
  // Items without a uuid are named by their offset in the text, which stays as long as only later ones change.
  const fromTheEnd = [...stretched].sort((a, b) => b.item.node.start - a.item.node.start);
  const before = new Map(copperItems(run.board).map((item, i) => [item, i]));
  apply(
    run,
    fromTheEnd.map(({ item: { uuid }, start, end }) => ({ op: "segment", uuid, start, end })),
  );
  for (const each of stretched) {
    const net = each.item.net ?? "";
    promise(run, net, ...segmentsOf(each).map((segment) => ({ kind: "segment" as const, net, ...segment })));
  }
  const now = copperItems(run.board);
  return toRemove.map((item) => now[before.get(item)!]!);
}

type Stretched = CleanupPlan["extend"][number];

/** What a segment that has other ends now is drawn as. */
const segmentsOf = ({ item: { layers, width }, start, end, rest = [] }: Stretched) =>
  [end, ...rest].map((to, i, points) => ({ layer: layers[0]!, from: points[i - 1] ?? start, to, width }));

/**
 * Draws what is left of parted segments. The router's segments are drawn anew as a whole: their uuids would no longer
 * tell that they are its own.
 */
function drawAnew(run: CopperRun, stretched: readonly Stretched[]): void {
  // One in a group would leave that.
  const routed = stretched.filter(
    ({ item, over = item }) => isRouted(item) && isRouted(over) && isAlone(run.board, item),
  );
  const tracksOf = (each: Stretched, segments = segmentsOf(each)) =>
    segments.map((segment) => ({ op: "track" as const, net: each.item.net!, segments: [segment] }));
  const rests = stretched.flatMap((each) => (routed.includes(each) ? [] : tracksOf(each, segmentsOf(each).slice(1))));
  if (rests.length > 0) apply(run, rests);
  if (routed.length === 0) return;
  const uuids = freshUuids(uuidsOn(run.board), { segments: routed.flatMap(segmentsOf), vias: [] });
  const tracks = routed.flatMap((each) => tracksOf(each));
  apply(run, [{ op: "remove", uuids: routed.map(({ item }) => item.uuid) }, ...tracks], uuids);
}
