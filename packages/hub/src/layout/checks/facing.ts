// The parts in radios' lines that have a side turned away from what its lines lead to: a filter that stands back to
// front lies in the way of its own lines, which then go round it. So does a balun whose pair comes to it sideways, or
// the other way round (LW-512).

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { trackWays } from "@gavrovesk/kicad/netpath";
import type { Advice } from "@gavrovesk/protocol/advice";
import { centreOf } from "@gavrovesk/protocol/box";
import { greatest, groupBy, sortedNames, sum, unique } from "@gavrovesk/protocol/lists";
import { distance, dot, offset, type Point } from "@gavrovesk/protocol/point";
import { allOf, firstFew } from "@gavrovesk/protocol/text";
import { EDGE_SIDES, type EdgeSide, insetsOf, OUTWARDS, opposite } from "../floorplan/boxes.js";
import { isMatching, isRfPort } from "../roles/match.js";
import { isBalun, isChip, isRfFilter } from "../roles/parts.js";
import { isSupply, type NetPin, type NetTopology, partIs, pinsOfPart } from "../roles/topology.js";
import { padAfter, padBox, sideOfPad, turn } from "../slots.js";
import { type PlacementFacts, pinName, stands } from "./placed.js";
import { isFarRound } from "./routing/farfed.js";
import { copperByNet, partsOf } from "./survey.js";
import type { Verdicts } from "./verdicts.js";

/** What a line leads to is behind its pad from this cosine on: a third of a turn aside, it leaves without going round. */
const BEHIND = -0.5;
/** Nearer than this, in mm, the way round is short. */
const NEAR = 2;
/** A pad so near to the end of its part's pads, in mm, is at that end. */
const FLUSH = 0.1;

/** A line from a pin of a part to the next one that isn't just a piece of its match. */
interface Led {
  pin: NetPin;
  to: NetPin;
  at: Point;
  /** The pins from which, and to which, its tracks lead on its way. */
  ways: readonly (readonly [from: NetPin, to: NetPin])[];
}

export function facingAway(out: Verdicts, board: BoardFile, { t }: Pick<PlacementFacts, "t">) {
  for (const ref of sortedNames(t.parts.keys())) {
    const part = partsOf(board).get(ref);
    const lines = part && stands(board, ref) ? linesFrom(board, t, ref) : [];
    const away = part ? turnedAway(part, lines, 0) : [];
    if (part && away.length === 0) pairAstray(out, board, part, pairAmong(t, lines));
    if (!part || away.length === 0 || away.every((line) => isDrawn(board, line))) continue;
    const names = unique(away.map(({ pin }) => pin.net));
    const behind = unique(away.map(({ to }) => to.ref));
    const { text, call } = adviceFor(part, lines);
    out.hit(
      "LW-512",
      ref,
      `${ref} turns its back on ${allOf(behind)}: ${firstFew(names, 4, ", ")} would have to go round it. ${text}`,
      { about: "side", at: part.at, call },
    );
  }
}

/** The lines of a balun, a filter or an antenna switch past the parts of a match; of any other part none. */
function linesFrom(board: BoardFile, t: NetTopology, ref: string): Led[] {
  const isFilter = partIs(t, ref, isBalun);
  const pins = pinsOfPart(t, ref).filter(
    (pin) => (isFilter || isRfPort(t, pin)) && !t.isGround(pin.net) && !isSupply(t, pin.net),
  );
  return pins.flatMap((pin) => {
    const from = padAt(board, pin);
    return (from && greatest(endsOf(board, t, pin), ({ at }) => -distance(from, at))) ?? [];
  });
}

/** Where a pin's line leads, past what stands in it. */
function endsOf(board: BoardFile, t: NetTopology, pin: NetPin): Led[] {
  const ends: Led[] = [];
  const line = new Map<string, { from: NetPin; ways: Led["ways"] }>([[pin.net, { from: pin, ways: [] }]]);
  for (const [net, { from, ways }] of line)
    for (const to of t.on(net)) {
      const at = stands(board, to.ref) && padAt(board, to);
      if (to.ref === pin.ref || to.ref === from.ref || !at) continue;
      const led = [...ways, [from, to] as const];
      if (!partIs(t, to.ref, isMatching)) ends.push({ pin, to, at, ways: led });
      else
        for (const next of pinsOfPart(t, to.ref))
          if (!t.isGround(next.net) && !isSupply(t, next.net) && !line.has(next.net))
            line.set(next.net, { from: next, ways: led });
    }
  return ends;
}

/** How long the tracks are that lead there; null while some are missing. */
function drawnLength(board: BoardFile, { ways }: Led): number | null {
  const lengths = ways.map(([from, to]) =>
    trackWays(board, from.net, copperByNet(board).get(from.net))(pinName(from), pinName(to)),
  );
  return lengths.every((length) => length !== null) ? sum(lengths) : null;
}

/** Whether tracks lead there without a long way round. */
function isDrawn(board: BoardFile, line: Led): boolean {
  const length = drawnLength(board, line);
  return length !== null && !isFarRound(length, distance(padAt(board, line.pin)!, line.at));
}

type Pair = readonly [Led, Led];

/** What chips call the two ends of a pair: RF_P and RF_N, RFI+ and RFI-, ANT1 and ANT2. */
const PAIR_END = /[PN+-]$|(?<=^ANT)[12]$/i;

/** The lines by which a balun's two equal pins lead to the pair of a chip. */
function pairAmong(t: NetTopology, lines: readonly Led[]): Pair | undefined {
  const stemOf = ({ to }: Led) => `${to.ref} ${to.fn.replace(PAIR_END, "")}`;
  const ends = lines.filter(({ pin, to }) => {
    const isBalanced = partIs(t, pin.ref, (part) => isBalun(part) && !isRfFilter(part));
    return isBalanced && partIs(t, to.ref, isChip) && PAIR_END.test(to.fn);
  });
  const [one, other] = [...groupBy(ends, stemOf).values()].find(({ length }) => length === 2) ?? [];
  return one && other && one.to.pin !== other.to.pin ? [one, other] : undefined;
}

/** A balun stands sideways where one pin of its pair is so much of their distance farther from the chip. */
const SIDEWAYS = 0.9;

/** Tells of a pair one of whose lines has to go round the balun, until both are drawn about as long. */
function pairAstray(out: Verdicts, board: BoardFile, part: FootprintInfo, pair: Pair | undefined) {
  const chip = pair && partsOf(board).get(pair[0].to.ref);
  if (!chip) return;
  const { reference: ref, at, angle } = part;
  const drawn = pair.map((line) => drawnLength(board, line));
  if (drawn.every((length) => length !== null) && Math.abs(drawn[0]! - drawn[1]!) <= NEAR) return;
  const [pins, ends] = [pair.map((line) => padAt(board, line.pin)!), pair.map((line) => line.at)];
  const nets = allOf(pair.map(({ pin }) => pin.net));
  const tell = (text: string, about: string, call?: string) => out.hit("LW-512", ref, text, { about, at, call });
  // Two parts that face each other see the same pair the other way round, however they are turned.
  if (turnBetween(part, pins) * turnBetween(chip, ends) > 0)
    return tell(
      `${nets} cross between ${chip.reference} and ${ref}, wherever ${ref} stands: one has to go round it. A balun’s two balanced pins are alike: exchange ${allOf(pair.map(({ pin }) => pinName(pin)))} in the schematic, and place ${ref} again.`,
      "pair",
    );
  const before = centreOf(boxOf(ends));
  const waysAt = (by: number) =>
    pair.map(({ pin }) => distance(padAfter(part, at, angle + by, pin.pin)!, before)) as [number, number];
  const isSideways = (by: number) => {
    const [one, other] = waysAt(by);
    return Math.abs(one - other) > SIDEWAYS * distance(pins[0]!, pins[1]!);
  };
  if (!isSideways(0)) return;
  const by = greatest(
    [90, 180, 270].filter((each) => !isSideways(each)),
    (each) => -sum(waysAt(each)),
  );
  const [one, other] = waysAt(0);
  const { net } = pair[one > other ? 0 : 1].pin;
  if (by !== undefined)
    tell(
      `${ref} stands sideways to ${chip.reference}: ${net} would have to go round it. Turn it by ${by}°.`,
      "pair",
      turning(part, by),
    );
}

/** Which way a part's middle sees one pad after the other: above 0 clockwise, as y points down. */
function turnBetween(part: FootprintInfo, [one, other]: readonly Point[]): number {
  const middle = centreOf(padBox(part));
  const [[x, y], [u, v]] = [offset(middle, one!), offset(middle, other!)];
  return x * v - y * u;
}

const padAt = (board: BoardFile, { ref, pin }: NetPin): Point | undefined =>
  partsOf(board)
    .get(ref)
    ?.pads.find(({ number }) => number === pin)?.at;

const padOf = (part: FootprintInfo, { pin }: Led) => part.pads.find(({ number }) => number === pin.pin)!;

/** The sides by which a line leaves its pad: at a corner there are two. */
function waysOut(part: FootprintInfo, line: Led): EdgeSide[] {
  const pad = padOf(part, line);
  const insets = insetsOf(pad.box, padBox(part));
  const atCorner = EDGE_SIDES.filter((side) => insets[side] < FLUSH && insets[opposite(side)] >= FLUSH);
  return [sideOfPad(part, pad), ...atCorner];
}

/** How far a line leads ahead of its pad on a part turned by an angle, as the cosine: -1 where it leads back. */
function ahead(part: FootprintInfo, line: Led, angle: number): number {
  const way = offset(padAfter(part, part.at, part.angle + angle, line.pin.pin)!, line.at);
  const length = Math.hypot(...way);
  const outwards = waysOut(part, line).map((side) => dot(way, turn(OUTWARDS[side], angle)) / length);
  return length > NEAR ? Math.max(...outwards) : 0;
}

/** Of a part turned by an angle, the lines of the sides that are turned away from all that they lead to. */
function turnedAway(part: FootprintInfo, lines: readonly Led[], angle: number): Led[] {
  const sides = groupBy(lines, (line) => sideOfPad(part, padOf(part, line)));
  return [...sides.values()].flatMap((own) => (own.every((line) => ahead(part, line, angle) < BEHIND) ? own : []));
}

function adviceFor(part: FootprintInfo, lines: readonly Led[]): Advice {
  const by = greatest(
    [180, 90, 270].filter((each) => turnedAway(part, lines, each).length === 0),
    (each) => sum(lines.map((line) => ahead(part, line, each))),
  );
  if (by === undefined)
    return { text: `Stand it between ${allOf(unique(lines.map(({ to }) => to.ref)))}, each side towards its own.` };
  return {
    text: `Turn it by ${by}°.`,
    call: turning(part, by),
  };
}

const turning = ({ reference: ref, at, angle }: FootprintInfo, by: number): string =>
  `pcb_edit with place {ref: "${ref}", at: [${at.join(", ")}], rotation: ${(angle + by) % 360}, tracks: "remove", reason}`;
