// Places the sections one after another, the most constrained first. When that leaves some without room, it begins
// again with the largest, and then with less room for each. Where there are few, each is at last settled anew among the
// others.

import { boxOf } from "@gavrovesk/kicad/geometry";
import { areaOf, type Box, boxCorners, centreOf, commonBox, grow } from "@gavrovesk/protocol/box";
import { greatest, sum, unique } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { firstFew, labelled } from "@gavrovesk/protocol/text";
import { rule } from "../rules.js";
import {
  arrange,
  crampedFor,
  type Floor,
  gapTo,
  gapToPin,
  mirrored,
  type Neighbour,
  SHORT,
  type Site,
  warmthOf,
} from "./arrange.js";
import { fenceIn, wayRound } from "./barred.js";
import { type Corners, cuts, EDGE_SIDES, overlaps, rectGap, SIDES, toBox } from "./boxes.js";
import { grown } from "./grown.js";
import { type FloorInput, type Section, sectionsOf } from "./sections.js";
import { shareSide, takenOn } from "./sides.js";

/** Each list is in block order. */
export interface Floorplan {
  regions: { id: string; name: string; isPart: boolean; blocks: string[]; box: Corners; why: string }[];
  /** What stands on the board already, with the count of its parts that do. */
  placed: { id: string; blocks: string[]; parts: number }[];
  unplaced: { id: string; blocks: string[]; why: string }[];
  /** The plan's regions for blocks that don't stand yet: the proposed ones keep clear of them. */
  recorded: { id: string; blocks: string[] }[];
}

const KIND_RANK = { rf: 0, mcu: 1, chip: 1, converter: 2, "power-entry": 3, interface: 4, circuit: 5 };
/** The pull of a pinned part on its block, for each unit of its tie. */
const PIN = 20;
/**
 * How far beyond the pins of a connector its parts' region should reach to either side, in mm: each has
 * its place on its pin's side.
 */
const ASIDE = 2;

/** Between the regions of a full board, in mm; else there is room for the copper that runs between blocks. */
const LEAST_GAP = 0.5;

/** The ease on a board that is even fuller: parts stand there as close as they may. */
const PACKED = -0.25;

/** How much dearer a plan with tight regions has to be taken for; the first room that goes is missed the least. */
const TIGHTNESS = 1;
/** The least room round a key part's pads, and how far its courtyard may reach beyond them, in mm. */
const BESIDE = 4;
const BORDER = 2;

/**
 * How much of that room a region takes where the board has it, though the others left it less: twice as much, since its
 * lines, too, have to find their way out between the parts.
 */
const ENOUGH = 2;

/** So many sections or fewer are quickly tried in further orders. */
const FEW = 12;

/** So many further plans are settled anew where the best leaves something away from its pads. */
const STARTS = 4;

/** A large board is searched for long: one of so many mm² is settled anew once, a smaller one oftener. */
const ANEW = 1_000_000;

/** What is settled anew has to cost so much less, or the others' regions stay as they were found first. */
const WORTH = 0.96;

/** How far a region may be from what it lies beside, in mm. */
const NEXT_TO = 5;

type Regions = ReadonlyMap<Section, Box>;

/** How a plan is tried. */
interface Manner {
  /** The share that regions get of the room that lets parts be placed in any order, beyond what they need. */
  ease: number;
  gap: number;
  largestFirst: boolean;
  /** The sections that come before all others. */
  first: readonly Section[];
}

interface Tried {
  manner: Manner;
  settled: Settled;
  /** The room that sections without a region need, in mm². */
  left: number;
  cost: number;
}

interface Linked extends Neighbour {
  /** Whether no other section has heavier links, be it by supplies, which draw a region less. */
  isMost: boolean;
  /** The part of its weight that wants a straight way. */
  direct: number;
}

interface LinkedSite extends Site {
  neighbours: Linked[];
}

interface Settled {
  regions: Regions;
  /** Of those whose region was searched for: of which other one it is a copy, and whether it lies too near to some. */
  arranged: ReadonlyMap<Section, { copyOf: Section | undefined; isLoose: boolean }>;
  /** Why the others lie where they do, or have no region. */
  whys: ReadonlyMap<Section, string>;
}

export function proposeFloorplan(input: FloorInput): Floorplan {
  const { model, outline, chords, taken, edge = 1 } = input;
  if (!outline || chords.length === 0) {
    const unplaced = model.blocks.map(({ id }) => ({ id, blocks: [id], why: "No outline yet." }));
    return { regions: [], placed: [], unplaced, recorded: [] };
  }
  const usable = grow(outline, -edge);
  const sections = sectionsOf(input);
  const waiting = sections.filter(isWaiting);
  const homeless = ({ regions }: Settled) => sum(waiting.map((each) => (regions.has(each) ? 0 : each.need)));
  const { channel } = rule("LW-517").params;
  const tried: Tried[] = [];
  const inManner = (manner: Manner, kept?: Settled): Tried => {
    const settled = settle(input, { usable, chords, edge, gap: manner.gap }, sections, manner, kept);
    const cost = costOf(settled, sections, input, manner) * (1 + TIGHTNESS * (1 - manner.ease) ** 2);
    const made = { manner, settled, left: homeless(settled), cost };
    if (!kept) tried.push(made);
    return made;
  };
  const manners = [
    { ease: 1, gap: channel },
    { ease: 0.5, gap: channel },
    { ease: 0, gap: channel },
    { ease: 0, gap: LEAST_GAP },
    { ease: PACKED, gap: LEAST_GAP },
  ].flatMap((manner) => [false, true].map((largestFirst): Manner => ({ ...manner, largestFirst, first: [] })));
  for (const manner of manners) {
    if ((manner.gap < channel || manner.ease < 0) && tried.some(({ left }) => left === 0)) break;
    inManner(manner);
  }
  let best = tried.reduce(better);
  // A section may have taken the place beside another's connector, or what else another belongs to.
  const held = waiting.filter(({ pinned }) => pinned.length > 0);
  const tryFirst = (...first: Section[]) => {
    best = better(best, inManner({ ...best.manner, first: [...first, ...best.manner.first] }));
  };
  const joined = waiting.filter(({ isAiry }) => !isAiry);
  for (const section of joined.length <= FEW ? [...held, ...joined] : held) tryFirst(section);
  // One that the others have left no room may leave them theirs.
  for (const section of waiting) if (!best.settled.regions.has(section)) tryFirst(section);
  // Or what a section must keep away from has left it no room beside what it belongs to.
  for (const section of joined.filter(({ pinned, apart }) => pinned.length === 0 && apart.some((mm) => mm > 0)))
    tryFirst(...held.filter(({ index }) => section.apart[index] === 0), section);
  if (waiting.length <= FEW) {
    const most = ANEW / areaOf(usable);
    best = settledAnew(best, waiting, most, inManner);
    // A surge diode does nothing away from its terminal: plans that hold that place for it may yet have room for all.
    const holding = isAway(best) ? tried.filter((each) => !isAway(each)) : [];
    const starts = holding.toSorted((a, b) => a.left - b.left || a.cost - b.cost).slice(0, STARTS);
    const others = starts.map((start) => settledAnew(start, waiting, most, inManner));
    const [near] = others.filter((each) => each.left <= best.left && !isAway(each)).sort((a, b) => a.cost - b.cost);
    best = near ?? best;
  }
  best = { ...best, settled: roomier(best, sections, input, { usable, chords, edge, gap: channel }) };
  const { regions } = best.settled;
  const whys = whysOf(best, sections, input);
  const plan: Floorplan = { regions: [], placed: [], unplaced: [], recorded: [] };
  for (const section of sections) {
    const { id, name, isPart, blocks, yards, recorded, stands } = section;
    const [box, why] = [regions.get(section), whys.get(section)];
    if (recorded && !stands) plan.recorded.push({ id: recorded.id, blocks });
    else if (why === undefined) plan.placed.push({ id, blocks, parts: yards.size });
    else if (!box) plan.unplaced.push({ id, blocks, why });
    else {
      const own = taken?.has(id) ? `${id.slice(0, 34)}_area` : id;
      plan.regions.push({ id: own, name, isPart, blocks, box: toBox(box), why });
    }
  }
  return plan;
}

/** Whether a section has yet to get its region. */
const isWaiting = ({ stands, recorded }: Section) => !stands && !recorded;

const better = (a: Tried, b: Tried): Tried => (b.left < a.left || (b.left === a.left && b.cost < a.cost) ? b : a);

/** Whether the region of what belongs at a part's pads lies away from that part. */
const isAway = ({ settled: { regions } }: Tried): boolean =>
  [...regions].some(([{ served, yards }, box]) =>
    served.some(({ ref }) => yards.has(ref) && rectGap(box, yards.get(ref)!) > NEXT_TO),
  );

/** How far what belongs together is apart, by what lies between, and how much too near what doesn't is. */
function costOf({ regions }: Settled, sections: readonly Section[], input: FloorInput, manner: Manner): number {
  const boxes = [...regions.values()];
  return sum(
    [...regions].map(([section, box]) => {
      const { neighbours, pins, feeds, fences } = siteOf(section, sections, regions, input, manner);
      const links = neighbours.map((other) => {
        const way = { a: centreOf(box), b: other.centre };
        const between = other.direct > 0 ? boxes.filter((each) => each !== box && !other.boxes.includes(each)) : [];
        const round = between.map((each) => (cuts(way, each) ? each.x2 - each.x1 + each.y2 - each.y1 : 0));
        const short = Math.max(0, other.apart - gapTo(box, other));
        const cost =
          other.weight * distance(way.a, way.b) + other.direct * sum(round) + SHORT * short + warmthOf(way.a, other);
        // Two regions both tell of it.
        return boxes.includes(other.boxes[0]!) ? cost / 2 : cost;
      });
      const cramped = feeds.map((feed) => crampedFor(box, feed));
      const round = fences.map((fence) => wayRound(box, fence));
      return sum([...links, ...pins.map((pin) => pin.pull * gapToPin(box, pin)), ...cramped, ...round]);
    }),
  );
}

/** `kept` has regions that stay as they are. */
function settle(
  input: FloorInput,
  floor: Floor,
  sections: readonly Section[],
  manner: Manner,
  kept?: Settled,
): Settled {
  const standing = sections.filter(({ stands }) => stands);
  const regions = new Map(
    kept?.regions ??
      sections.flatMap((section) =>
        section.recorded && !section.stands ? [[section, section.recorded.box] as const] : [],
      ),
  );
  const whys = new Map(kept?.whys);
  const arranged = new Map(kept?.arranged);
  for (const section of kept ? [] : sections.filter(isWaiting)) {
    const box = roundKey(section, regions, input, floor, manner);
    if (!box) continue;
    regions.set(section, box);
    whys.set(section, "round its key part, which stays where it is");
  }
  for (let left = sections.filter((each) => !each.stands && !regions.has(each)); left.length > 0; ) {
    const group = nextGroup(left, [...regions.keys(), ...standing], manner);
    left = left.filter((section) => !group.includes(section));
    const sites = group.map((section) => siteOf(section, sections, regions, input, manner));
    const strict = arrange(sites, floor, "strict");
    const boxes = strict ?? arrange(sites, floor, "loose");
    const used = [
      ...regions,
      ...standing.flatMap((each) => [...each.yards.values()].map((yard) => [each, yard] as const)),
    ];
    for (const [i, section] of group.entries()) {
      const box = boxes?.[i];
      if (!box) {
        const beside = used.flatMap(([other, box]) => (shareSide(section.sides, other.sides) ? areaOf(box) : []));
        whys.set(section, whyNot(section, group, areaOf(floor.usable) - sum(beside)));
        continue;
      }
      regions.set(section, box);
      whys.delete(section);
      arranged.set(section, { copyOf: i > 0 ? group[0] : undefined, isLoose: !strict });
    }
  }
  return { regions, arranged, whys };
}

/**
 * Takes out one or two regions at a time and settles them anew among the others, as long as that is better and `most`
 * times or so: each got its place before it was known where the next ones go.
 */
function settledAnew(
  start: Tried,
  waiting: readonly Section[],
  most: number,
  inManner: (manner: Manner, kept: Settled) => Tried,
) {
  const movable = waiting.filter(({ copies }) => copies === null);
  const pairs = movable.flatMap((one) => movable.map((other) => (one === other ? [one] : [one, other])));
  let best = start;
  let made = 0;
  for (let before: Tried | undefined; before !== best; ) {
    before = best;
    for (const first of pairs) {
      if (made >= most) break;
      const { regions, arranged, whys } = best.settled;
      if (!first.every((section) => arranged.has(section) || !regions.has(section))) continue;
      const others = new Map([...regions].filter(([section]) => !first.includes(section)));
      made++;
      best = better(best, inManner({ ...best.manner, first }, { regions: others, arranged, whys }));
    }
  }
  return best.left < start.left || best.cost < WORTH * start.cost ? best : start;
}

/** The regions with as much of the room beside them as lets their parts be placed in any order. */
function roomier({ settled, manner }: Tried, sections: readonly Section[], input: FloorInput, floor: Floor): Settled {
  const regions = new Map(settled.regions);
  for (const section of settled.arranged.keys()) {
    const box = regions.get(section);
    if (!box || section.copies !== null || section.isAiry) continue;
    const others = [...regions].flatMap(([other, box]) =>
      other === section
        ? []
        : { box, apart: Math.max(shareSide(section.sides, other.sides) ? floor.gap : 0, section.apart[other.index]!) },
    );
    const alone = siteOf(section, sections, new Map(), input, manner);
    const enough = section.need + ENOUGH * (section.comfort - section.need);
    regions.set(section, grown(box, enough, { obstacles: alone.obstacles, others }, floor));
  }
  return { ...settled, regions };
}

/** What a section connects to most may have got its place after it. */
function whysOf({ settled, manner }: Tried, sections: readonly Section[], input: FloorInput): Map<Section, string> {
  const { regions, arranged, whys } = settled;
  const reasons = [...arranged].flatMap(([section, { copyOf, isLoose }]) => {
    const box = regions.get(section);
    if (!box) return [];
    const site = siteOf(section, sections, regions, input, manner);
    return [[section, reasonFor(section, site, box, copyOf) + (isLoose ? tooNear(site, box) : "")] as const];
  });
  return new Map([...whys, ...reasons]);
}

/**
 * Where an IC stays, as a module does with its antenna at the edge, the others belong at its pads, on all sides; a part
 * that is too large for that, on one.
 */
function roundKey(
  { pinned, yards, sides, need, comfort, least }: Section,
  regions: Regions,
  { parts, keepouts }: FloorInput,
  { usable, gap }: Floor,
  { ease }: Manner,
): Box | null {
  const pads = pinned.map((ref) => parts.get(ref)?.pads).find(Boolean);
  if (!pads) return null;
  const others = [...parts].flatMap(([ref, part]) => (part.onBoard && !yards.has(ref) ? takenOn(part, sides) : []));
  others.push(...regionsOn(regions, sides, gap));
  const inner = commonBox(grow(pads, BESIDE), usable);
  const wanted = roomWith(ease, { need, comfort });
  const free = (box: Box) =>
    areaOf(box) - sum([pads, ...keepouts].flatMap((area) => (overlaps(area, box) ? areaOf(commonBox(area, box)) : [])));
  const chip = grow(pads, BORDER);
  const far = grow(chip, least[1]);
  const isEnough = (box: Box) => free(box) >= wanted && widthBeside(box, chip) >= least[1];
  const rooms = [undefined, ...EDGE_SIDES].flatMap((side) => {
    let largest: Box | undefined;
    for (let margin = BESIDE; !largest || !isEnough(largest); margin++) {
      const round = grow(pads, margin);
      const reach = side
        ? boxOf([...boxCorners(round), ...boxCorners({ ...round, [SIDES[side]]: far[SIDES[side]] })])
        : round;
      const room = greatest(roomsRound(inner, commonBox(reach, usable), others), areaOf);
      if (!room || (largest && areaOf(room) <= areaOf(largest))) break;
      largest = room;
    }
    return largest ?? [];
  });
  return greatest(rooms.filter(isEnough), (box) => -areaOf(box)) ?? greatest(rooms, areaOf) ?? null;
}

/** The boxes that hold one, lie in another and reach as far as some others let them. */
function roomsRound(inner: Box, outer: Box, others: readonly Box[]): Box[] {
  const near = others.filter((other) => overlaps(other, outer));
  if (near.some((other) => overlaps(other, inner))) return [];
  const lefts = [outer.x1, ...near.flatMap(({ x2 }) => (x2 > outer.x1 && x2 <= inner.x1 ? x2 : []))];
  const rights = [outer.x2, ...near.flatMap(({ x1 }) => (x1 < outer.x2 && x1 >= inner.x2 ? x1 : []))];
  return lefts.flatMap((x1) =>
    rights.flatMap((x2) => {
      const within = near.filter((other) => other.x1 < x2 && other.x2 > x1);
      const [above, below] = [within.filter(({ y2 }) => y2 <= inner.y1), within.filter(({ y1 }) => y1 >= inner.y2)];
      if (above.length + below.length < within.length) return [];
      const y1 = Math.max(outer.y1, ...above.map((other) => other.y2));
      return { x1, x2, y1, y2: Math.min(outer.y2, ...below.map((other) => other.y1)) };
    }),
  );
}

/** How wide the widest side of a box is that another one in it leaves free. */
const widthBeside = (box: Box, { x1, y1, x2, y2 }: Box): number =>
  Math.max(x1 - box.x1, box.x2 - x2, y1 - box.y1, box.y2 - y2);

/**
 * The section to place next, with its copies. What measures the air comes last: where it is
 * cool, the others' places tell.
 */
function nextGroup(
  left: readonly Section[],
  settled: readonly Section[],
  { largestFirst, first: chosen }: Manner,
): Section[] {
  const urgency = ({ pinned, copies, apart }: Section) =>
    [pinned.length > 0, copies !== null, apart.some((mm) => mm > 0), true].indexOf(true);
  const pull = ({ weight }: Section) => sum(settled.map(({ index }) => weight[index]!));
  const sorted = left.toSorted(
    (a, b) =>
      Number(a.isAiry) - Number(b.isAiry) ||
      (largestFirst ? b.need - a.need : 0) ||
      urgency(a) - urgency(b) ||
      pull(b) - pull(a) ||
      KIND_RANK[a.kind] - KIND_RANK[b.kind] ||
      b.need - a.need,
  );
  const first = chosen.find((section) => left.includes(section)) ?? sorted[0]!;
  return first.copies === null ? [first] : left.filter(({ copies }) => copies === first.copies);
}

function siteOf(
  section: Section,
  sections: readonly Section[],
  regions: Regions,
  input: FloorInput,
  { ease, gap }: Manner,
): LinkedSite {
  // A region that lies over its own connector has no room left beside it.
  const isOwn = (ref: string) => section.yards.has(ref) && !section.pinned.includes(ref) && !input.edgeParts?.has(ref);
  const others = [...input.parts].filter(([ref, { onBoard }]) => onBoard && !isOwn(ref));
  const { live } = input;
  const isLive = live && section.refs.some((ref) => live.parts.has(ref) && !section.yards.has(ref));
  const standing = [...(input.feeds ?? [])].filter(([, { to }]) => input.parts.get(to)?.onBoard);
  const feeds = standing.flatMap(([chip, feed]) => (section.refs.includes(chip) ? feed : []));
  const fences = [...regions].flatMap(([other, region]) =>
    standing.flatMap(([chip, feed]) =>
      other !== section && other.refs.includes(chip) ? fenceIn(region, feed, section.refs) : [],
    ),
  );
  return {
    need: roomWith(ease, section),
    least: ease > 0 ? section.roomy : section.least,
    obstacles: [
      ...regionsOn(regions, section.sides, gap),
      ...input.keepouts,
      ...(live && !isLive ? live.areas : []),
      ...others.flatMap(([, part]) => takenOn(part, section.sides)),
    ],
    neighbours: sections.flatMap((other) => {
      const region = regions.get(other);
      if (!region && !other.stands) return [];
      const boxes = region ? [region] : [...other.yards.values()];
      const [weight, direct, apart] = [
        section.weight[other.index]!,
        section.direct[other.index]!,
        section.apart[other.index]!,
      ];
      const heat = section.heat[other.index]!;
      const centre = meanOf(boxes.map(centreOf));
      const warmAt = heat > 0 ? mirrored(centre, input.outline!) : undefined;
      const isMost = section.linked[other.index]! >= Math.max(...section.linked) - 1e-9;
      return { name: other.name, centre, boxes, weight, direct, isMost, apart, heat, warmAt };
    }),
    pins: unique([...section.pinned, section.key ?? []].flat()).map((ref) => {
      const pads = section.served.flatMap((pad) => (pad.ref === ref ? [pad.at] : []));
      // An antenna may be much longer than its feed is wide.
      const feed = feeds.find(({ to }) => to === ref);
      const within = pads.length > 0 ? grow(boxOf(pads), ASIDE) : section.yards.get(ref)!;
      return {
        ref,
        ends: endsOf(feed ? boxOf([feed.at]) : within),
        pull: PIN * Math.max(input.model.ties.get(ref) ?? 0, 1),
      };
    }),
    feeds,
    fences,
  };
}

const roomWith = (ease: number, { need, comfort }: Pick<Section, "need" | "comfort">): number =>
  need + ease * (ease < 0 ? need : comfort - need);

const regionsOn = (regions: Regions, sides: Section["sides"], gap: number): Box[] =>
  [...regions].flatMap(([other, region]) => (shareSide(other.sides, sides) ? grow(region, gap) : []));

function endsOf(yard: Box): [Box, Box] {
  const [x, y] = centreOf(yard);
  const isLying = yard.x2 - yard.x1 > yard.y2 - yard.y1;
  return isLying ? [boxOf([[yard.x1, y]]), boxOf([[yard.x2, y]])] : [boxOf([[x, yard.y1]]), boxOf([[x, yard.y2]])];
}

const meanOf = (points: Point[]): Point => [
  sum(points.map(([x]) => x)) / points.length,
  sum(points.map(([, y]) => y)) / points.length,
];

function reasonFor(
  { yards, pinned, isAiry, guessed }: Section,
  { neighbours, pins }: LinkedSite,
  box: Box,
  copyOf: Section | undefined,
): string {
  const beside = (word: string, gap: number, what: string) =>
    gap > NEXT_TO ? `where the board has room, ${Math.round(gap)} mm from ${what}` : `${word} ${what}`;
  const linked = neighbours.filter(({ weight }) => weight > 0);
  const heaviest = greatest(linked, ({ weight }) => weight);
  const pin = greatest(pins, ({ pull }) => pull);
  if (pin && pin.pull >= (heaviest?.weight ?? 0)) {
    const more = pins.length > 1 ? ` (with ${pins.length - 1} more of its parts there)` : "";
    const held = pinned.includes(pin.ref) ? "fixed or at its edge" : "which is on the board";
    return beside("beside", rectGap(box, yards.get(pin.ref)!), `${pin.ref}, ${held}${more}`);
  }
  if (copyOf) return `a copy of ${copyOf.name}: the same size, in line with it`;
  const warmest = isAiry && greatest(neighbours, (other) => warmthOf(centreOf(box), other));
  if (warmest && warmest.heat! > 0) {
    const gap = Math.round(gapTo(box, warmest));
    const unknown = labelled("; a guess, as no thermal case lists the watts of ", firstFew(guessed, 3, ", "));
    return `it measures the air, so away from what gets warm: ${gap} mm from ${warmest.name}; a slot between them keeps off more${unknown}`;
  }
  return heaviest
    ? beside("next to", gapTo(box, heaviest), `${heaviest.name}, which it connects to${heaviest.isMost ? " most" : ""}`)
    : "where the board has room";
}

function tooNear({ neighbours }: Site, box: Box): string {
  const names = neighbours.filter((other) => gapTo(box, other) < other.apart).map(({ name }) => name);
  return names.length > 0 ? `; closer to ${names.join(", ")} than LW-402 or LW-405 asks, for want of room` : "";
}

/** `free` is in mm². */
function whyNot(section: Section, group: readonly Section[], free: number): string {
  const need = sum(group.map((each) => each.need));
  if (need > free) {
    const who = group.length > 1 ? `its ${group.length} copies need` : "it needs";
    return `No room: ${who} ${Math.round(need)} mm² and ${Math.round(Math.max(free, 0))} mm² of the board is free.`;
  }
  const copies = group.length > 1 ? ", with its copies in a row or a column" : "";
  return `No spot of ${Math.round(section.need)} mm² clear of the parts and regions already there${copies}.`;
}
