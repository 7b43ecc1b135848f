// The parts in radios' lines that have a side turned away from what its lines lead to: a filter that stands back to
// front lies in the way of its own lines, which then go round it (LW-512).

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { trackWays } from "@gavrovesk/kicad/netpath";
import type { Advice } from "@gavrovesk/protocol/advice";
import { greatest, groupBy, sortedNames, sum, unique } from "@gavrovesk/protocol/lists";
import { distance, dot, offset, type Point } from "@gavrovesk/protocol/point";
import { allOf, firstFew } from "@gavrovesk/protocol/text";
import { isRfPort } from "../classify/names.js";
import { EDGE_SIDES, type EdgeSide, insetsOf, OUTWARDS, opposite } from "../floorplan/boxes.js";
import { isMatching } from "../roles/match.js";
import { isBalun } from "../roles/parts.js";
import { isSupply, type NetPin, type NetTopology, partIs, pinsOfPart } from "../roles/topology.js";
import { padAfter, padBox, padExtent, sideOfPad, turn } from "../slots.js";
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
    ({ node, net }) => (isFilter || isRfPort(node, t.parts.get(ref))) && !t.isGround(net) && !isSupply(t, net),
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

/** Whether tracks lead there without a long way round. */
function isDrawn(board: BoardFile, { pin, at, ways }: Led): boolean {
  const lengths = ways.map(([from, to]) =>
    trackWays(board, from.net, copperByNet(board).get(from.net))(pinName(from), pinName(to)),
  );
  return (
    lengths.every((length) => length !== null) &&
    !isFarRound(sum(lengths.map(Number)), distance(padAt(board, pin)!, at))
  );
}

const padAt = (board: BoardFile, { ref, pin }: NetPin): Point | undefined =>
  partsOf(board)
    .get(ref)
    ?.pads.find(({ number }) => number === pin)?.at;

const padOf = (part: FootprintInfo, { pin }: Led) => part.pads.find(({ number }) => number === pin.pin)!;

/** The sides by which a line leaves its pad: at a corner there are two. */
function waysOut(part: FootprintInfo, line: Led): EdgeSide[] {
  const pad = padOf(part, line);
  const insets = insetsOf(padExtent(pad), padBox(part));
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
  const { reference: ref, at, angle } = part;
  const by = greatest(
    [180, 90, 270].filter((each) => turnedAway(part, lines, each).length === 0),
    (each) => sum(lines.map((line) => ahead(part, line, each))),
  );
  if (by === undefined)
    return { text: `Stand it between ${allOf(unique(lines.map(({ to }) => to.ref)))}, each side towards its own.` };
  return {
    text: `Turn it by ${by}°.`,
    call: `pcb_edit with place {ref: "${ref}", at: [${at.join(", ")}], rotation: ${(angle + by) % 360}, tracks: "remove", reason}`,
  };
}
