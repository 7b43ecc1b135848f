// Where the cores of a region's converters go: each hot loop with the small parts at its pins, as one piece.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { areaOf, type Box, grow } from "@gavrovesk/protocol/box";
import { sum } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { partsOf } from "../checks.js";
import { ANALOG_PIN, fnMatches } from "../classify/names.js";
import { marginFor } from "../floorplan/boxes.js";
import { isUnhurried } from "../roles/hanging.js";
import { isCap } from "../roles/parts.js";
import { isSupply, isSwitchPin, partIs } from "../roles/topology.js";
import type { PassiveRole } from "../roles.js";
import { rule } from "../rules.js";
import { inTheWay, type OffCopper, spotFor, yielding } from "../slots.js";
import { type Bounds, type Core, coreOf, movedCore, type Small } from "./core.js";
import { freeRoom } from "./freeroom.js";
import type { HotLoop } from "./hotloop.js";
import { CORE_GAP } from "./laying.js";
import type { Progress } from "./progress.js";
import { pullsFor } from "./pulls.js";
import { entryRow } from "./supplyline.js";
import { areaOfPart, NOWHERE, type Spots, withPart } from "./trial.js";

/** By how much a converter's loop may be longer, in mm, for room for its small parts. */
const LONGER = 0.6;
/** What is left out of a converter's core, one after another, until there is room for it. */
const STAGES = ["nothing", "fed", "set", "small", "all"] as const;
/** Parts are placed on a grid of this many mm, which a region's corner need not lie on. */
const GRID_PLAY = 0.25;
/**
 * Where the converters' cores go, each with its share of the region round it, or packed at one end; none where there
 * is no room for it whole. If that leaves room for more cores, the regulators that they feed stay out, then the
 * resistors that set something, then the small parts at the other pins, then the capacitors that only smooth.
 * `withEntry` puts what the supply passes on its way in before them: it would else find room only behind.
 */
export function coresOf(
  progress: Progress,
  loops: readonly HotLoop[],
  { pack = false, withEntry = false } = {},
): Spots {
  const entry = withEntry ? entryRow(progress, loops) : NOWHERE;
  for (const [ref, spot] of entry) progress.plan(ref, spot);
  const start = progress.withPlanned();
  let most: Spots[] = [];
  for (const without of STAGES) {
    const placed = most.length < loops.length ? coresIn(progress, start, loops, pack, without) : [];
    if (placed.length > most.length) most = placed;
  }
  const cores = new Map(most.flatMap((core) => [...core]));
  if (entry.size > 0 && most.length < loops.length) {
    for (const ref of entry.keys()) progress.planned.delete(ref);
    const alone = coresOf(progress, loops, { pack });
    if (alone.size > cores.size) return alone;
  }
  return new Map([...entry, ...cores]);
}

function coresIn(
  progress: Progress,
  start: BoardFile,
  loops: readonly HotLoop[],
  pack: boolean,
  without: (typeof STAGES)[number],
): Spots[] {
  progress.done.clear();
  for (const ref of progress.planned.keys()) progress.done.add(ref);
  let board = start;
  return loops.flatMap((whole) => {
    const core = coreIn(progress, board, ...coreWithout(progress, without, whole), pack);
    for (const [ref, spot] of core ?? []) {
      progress.done.add(ref);
      if (whole !== loops.at(-1)) board = withPart(board, ref, spot);
    }
    return core ?? [];
  });
}

export function coreWithout(progress: Progress, without: (typeof STAGES)[number], whole: HotLoop): [HotLoop, Small[]] {
  const more = [...(without === "all" ? [] : whole.smoothing), ...(without === "nothing" ? whole.fed : [])];
  const smoothing = more.filter(({ ref }) => progress.waits(ref));
  const small = without === "small" || without === "all" ? [] : smallAt(progress, whole, without !== "set");
  return [{ ...whole, smoothing }, small];
}

function coreIn(
  progress: Progress,
  start: BoardFile,
  loop: HotLoop,
  small: readonly Small[],
  pack: boolean,
): Spots | undefined {
  const ic = progress.footprints.get(loop.ic);
  const others = [...loop.refs].filter((ref) => ref !== loop.ic);
  if (!ic || !others.every((ref) => progress.waits(ref))) return;
  const ignore = new Set(progress.waiting());
  if (!progress.waits(loop.ic) || progress.keepsPlace(loop.ic)) {
    ignore.delete(loop.ic);
    const beside = inTheWay(start, loop.ic, ignore, CORE_GAP);
    const core = laidOnce(progress, start, loop, small, { beside, room: progress.box });
    const spots = [...(core?.spots ?? [])].filter(([ref]) => ref !== loop.ic);
    return core && spots.every(([ref, spot]) => progress.isOnBoard(ref, spot)) ? new Map(spots) : undefined;
  }
  const board = ic.angle % 90 === 0 ? start : withPart(start, loop.ic, { at: ic.at, rotation: 0 });
  const wide = laidOnce(progress, board, loop, small, { fits: goesInto(progress.box) });
  const spots = wide && spotsOf(progress, board, loop, wide, pack);
  if (spots) return spots;
  // What stands in the region may leave room for another shape, which is worth no longer loop.
  const room = wide && freeRoom(progress.box, inTheWay(board, loop.ic, ignore, CORE_GAP));
  if (!room || areaOf(room) >= areaOf(progress.box)) return;
  const other = laidOnce(progress, board, loop, small, { fits: goesInto(room) }, room);
  return other && other.length < wide.length + LONGER ? spotsOf(progress, board, loop, other, pack) : undefined;
}

/** Where a core's parts go when it finds room as one piece. */
function spotsOf(progress: Progress, board: BoardFile, loop: HotLoop, core: Core, pack: boolean): Spots | undefined {
  const ignore = new Set(progress.waiting());
  const share = areaOf(progress.box) / sum(progress.refs.map((ref) => areaOfPart(board, ref)));
  const own = new Set(progress.members.find(({ refs }) => refs.includes(loop.ic))!.refs);
  const channel = { gap: rule("LW-517").params.channel, own };
  const pulls = pullsFor(progress, loop.ic);
  for (const offCopper of yielding(progress.offCopper).map((off) => off && coreTest(off, core)))
    for (const part of pack ? [0] : [1, 0.5, 0]) {
      const company = grow(core.box, marginFor(core.box, 1 + part * (share - 1)));
      const options = {
        ignore,
        company,
        offCopper,
        ...(pack && { pack: [progress.box.x2, progress.box.y2] as Point }),
      };
      const spot =
        spotFor(board, loop.ic, progress.box, pulls, { ...options, channel }) ??
        spotFor(board, loop.ic, progress.box, pulls, options);
      if (spot) return movedCore(core, board.footprint(loop.ic)!, spot);
    }
  return;
}

/** The search takes a second, and the same parts come up again in later stages and plans. */
export function laidOnce(
  progress: Progress,
  board: BoardFile,
  loop: HotLoop,
  small: readonly Small[],
  bounds: Bounds,
  room?: Box,
): Core | null {
  const refs = [loop.ic, ...[...loop.smoothing, ...small].map(({ ref }) => ref)];
  const key = JSON.stringify([refs, bounds.beside, room]);
  if (!progress.laid.has(key)) progress.laid.set(key, coreOf(board, loop, small, bounds));
  return progress.laid.get(key)!;
}

/** The small parts that a converter's pins need beside them, but for those of its hot loop. */
function smallAt(progress: Progress, { ic, refs, smoothing }: HotLoop, withSetting: boolean): Small[] {
  const { t, roles, decoupling } = progress.shared;
  const serving = (role: PassiveRole["role"]) =>
    roles.flatMap((each) =>
      each.role === role && each.anchor?.ref === ic
        ? { ref: each.ref, pin: each.anchor.pin, quiet: role === "feedback" }
        : [],
    );
  const beside = decoupling.flatMap(({ pin, caps }) =>
    pin.ref === ic ? caps.map((ref) => ({ ref, pin: pin.pin, quiet: false })) : [],
  );
  const isOnRail = ({ pin }: Small) => isSupply(t, t.pinsOf.get(ic)!.get(pin)!.net);
  const steadying = [...serving("filter"), ...serving("bulk")].filter(
    (each) => partIs(t, each.ref, isCap) && isOnRail(each),
  );
  const setting = (role: "filter" | "pull"): Small[] =>
    roles.flatMap((each) =>
      withSetting && each.role === role && each.anchor?.ref === ic && !isUnhurried(t, each)
        ? { ref: each.ref, pin: each.anchor.pin, quiet: false, last: role === "pull" }
        : [],
    );
  // What leads on from such a pin, as a compensation's resistor to its capacitor, is as sensitive as what ends there.
  const compensating = serving("series").flatMap((each) =>
    fnMatches(t.pinsOf.get(ic)!.get(each.pin)!.node, ANALOG_PIN) ? { ...each, quiet: true } : [],
  );
  // Its track would else lead the switch node round the converter, past the feedback.
  const atNode = serving("series").filter((each) => isSwitchPin(t, t.pinsOf.get(ic)!.get(each.pin)!));
  return [
    ...serving("bootstrap").map((each) => ({ ...each, most: rule("LW-506").params.diode })),
    ...beside,
    ...steadying,
    // A soft start's capacitor has but one way to its pin, and the divider beside it stands as well round the corner.
    ...setting("filter").filter((each) => !isOnRail(each)),
    ...serving("feedback"),
    ...compensating,
    ...atNode,
    ...setting("pull"),
  ].filter(({ ref }) => progress.waits(ref) && !refs.has(ref) && !smoothing.some((each) => each.ref === ref));
}

/** Keeps all of a core off copper, wherever its IC goes. */
const coreTest =
  (offCopper: OffCopper, core: Core): OffCopper =>
  (board, ic) => {
    const tests = new Map([...core.spots.keys()].map((ref) => [ref, offCopper(board, partsOf(board).get(ref)!)]));
    return (at, rotation) =>
      [...movedCore(core, ic, { at, rotation })].every(([ref, spot]) => tests.get(ref)!(spot.at, spot.rotation));
  };

/** Tells whether a box goes into a region, as it lies or turned; its place is on a grid. */
export function goesInto(region: Box): (box: Box) => boolean {
  const sidesOf = ({ x1, y1, x2, y2 }: Box) => [x2 - x1, y2 - y1].sort((a, b) => a - b);
  const room = sidesOf(region);
  return (box) => sidesOf(box).every((side, i) => side + GRID_PLAY <= room[i]!);
}
