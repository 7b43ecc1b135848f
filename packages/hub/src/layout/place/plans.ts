// Tries out several plans for a region and takes the one that leaves the fewest parts outside.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { boardOutline } from "@gavrovesk/kicad/geometry";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { areaOf, type Box, commonBox, grow } from "@gavrovesk/protocol/box";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { sum } from "@gavrovesk/protocol/lists";
import { round2 } from "@gavrovesk/protocol/rounding";
import { capitalize, firstFew } from "@gavrovesk/protocol/text";
import { isCrystal } from "../classify/names.js";
import { fromBox } from "../floorplan.js";
import type { LayoutRegion } from "../model.js";
import { farFrom, holds } from "../slots.js";
import { type Isolation, isolationOf } from "./barrier.js";
import { coresOf } from "./converters.js";
import { headerLength } from "./headers.js";
import { homelessNotes, outsideNotes, regionInWords } from "./notes.js";
import { placeAll } from "./order.js";
import type { Placed, Progress } from "./progress.js";
import { leadOf, pullsFor } from "./pulls.js";
import { headersWaiting, leadsOn, type Turns } from "./serving.js";
import { gain, isBetter, type Measured } from "./standing.js";
import { inLine } from "./supplyline.js";
import {
  areaOfPart,
  boxOfPart,
  type Clear,
  isTight,
  LARGE,
  type Packing,
  packBulky,
  type Spots,
  type Trial,
  tryOut,
  withPart,
} from "./trial.js";
import { wayWithChip } from "./waychip.js";

/** What the plans for a region have in common. */
export interface Search extends Clear {
  board: BoardFile;
  region: LayoutRegion;
  /** The parts that stay where they are. */
  staying: ReadonlySet<string>;
  measured: Measured;
  /** Starts a plan with nothing placed. */
  begin(isolation: Isolation | null): Progress;
  triesAll: boolean;
}

export function bestPlan(search: Search): Placed {
  const { board, region, staying, measured, begin, triesAll, avoid, offCopper } = search;
  const { refs: moving, block: refs, facts: known, hotLoops } = measured;
  let isolation: Isolation | null = null;
  const start = () => begin(isolation);
  const first = start();
  const packing: Packing = { lead: leadOf(first), pulls: (ref) => pullsFor(first, ref) };
  const plan = (cores: Spots, turns: Turns = {}) => ({
    ...fitted(
      board,
      region,
      { avoid, offCopper, roomFor: isolation?.roomFor, ...packing, triesAll },
      new Map([...cores, ...(isolation?.spots ?? [])]),
      (settled) => placeAll(start(), settled, turns),
    ),
    cores,
    turns,
  });
  type Plan = ReturnType<typeof plan>;
  const boardOf = ({ ops, board: tried }: Placed) => tried ?? tryOut(board, ops, box, { avoid, offCopper }).board;
  /**
   * Where there was no row for what the supply passes on its way in, its parts and their chip may have one together:
   * the chip else leaves the last of them no room but behind it.
   */
  const withWayIn = (made: Plan): Plan => {
    const { way } = first;
    const isLoose = made.ops.some(({ ref, op }) => op !== "place" && way.inTurn([ref]).length > 0);
    if (!isLoose || board.text.length >= LARGE) return made;
    const one = boardOf(made);
    const behind = (on: BoardFile) => way.behindChip(on, moving).length;
    for (const spots of wayWithChip(start(), hotLoops)) {
      const other = plan(spots);
      if (other.spilt > made.spilt) continue;
      const on = boardOf(other);
      if (behind(on) <= behind(one) && gain(on, one, measured) === null) return other;
    }
    return made;
  };
  /**
   * Pulls and lamps else take the room before a header's pins, which leaves it some on the chip's far side. Where it
   * costs the others anything, it comes last.
   */
  const withHeaders = (made: Plan): Plan => {
    const headers = headersWaiting(first);
    if (headers.length === 0 || board.text.length >= LARGE) return made;
    const other = plan(made.cores, { ...made.turns, headersFirst: true });
    if (other.spilt > made.spilt) return made;
    const [on, one] = [boardOf(other), boardOf(made)];
    const length = (there: BoardFile) => sum(headers.map((each) => headerLength(known.t, there, ...each)));
    return length(on) < length(one) && isBetter(on, one, measured) ? other : made;
  };
  /** A capacitor of one supply may take the place before another's pin, whichever comes first. */
  const withOwnLast = (made: Plan): Plan => {
    const supplied = known.decoupling.filter(({ pin }) => moving.includes(pin.ref));
    if (!supplied.some(({ net }) => leadsOn(known.t, net)) || board.text.length >= LARGE) return made;
    const other = plan(made.cores, { ownLast: true });
    const far = (on: BoardFile) =>
      sum(supplied.flatMap(({ pin, caps }) => caps.map((cap) => farFrom(on, cap, `${pin.ref}.${pin.pin}`))));
    return other.spilt <= made.spilt && far(boardOf(other)) < far(boardOf(made)) ? other : made;
  };
  const cores = hotLoops.length > 0 ? coresOf(start(), hotLoops, { withEntry: true }) : inLine(start());
  const box = fromBox(region.box);
  if (board.text.length < LARGE)
    isolation = isolationOf(
      { board, t: known.t, refs, staying, region: box, offCopper, pulls: packing.pulls },
      () => tryOut(board, placeAll(start(), cores).ops, box, { avoid, offCopper }).board,
    );
  let best = plan(cores);
  if (cores.size > 0 && best.spilt > 0 && board.text.length < LARGE) {
    const tryWith = (spots: Spots) => {
      const other = plan(spots);
      if (other.spilt < best.spilt) best = other;
    };
    // A row's parts then go one by one, as do those that a supply passes on its way in.
    const alone = coresOf(start(), hotLoops);
    if (alone.size < cores.size) tryWith(alone);
    if (best.spilt > 0 && hotLoops.length > 0) tryWith(coresOf(start(), hotLoops, { pack: true }));
    // A core that is torn apart is as bad as one outside.
    const torn = hotLoops.length > 0 && best.spilt > 0 && plan(new Map());
    if (torn && torn.spilt + sum([...cores.keys()].map((ref) => areaOfPart(board, ref))) < best.spilt) best = torn;
  }
  const made = withHeaders(withOwnLast(withWayIn(best)));
  const astray = [...(isolation?.spots ?? [])].flatMap(([ref, spot]) =>
    holds(grow(box, 0.001), boxOfPart(withPart(board, ref, spot), ref)!) ? [] : ref,
  );
  return { ...made, notes: [...made.notes, ...outsideNotes(astray, regionInWords(region))] };
}

function onBoardOnly(board: BoardFile, region: Box): string {
  const { x1, y1, x2, y2 } = commonBox(region, boardOutline(board).box ?? region);
  if (areaOf({ x1, y1, x2, y2 }) > areaOf(region) - 0.01) return "";
  return ` Only ${round2(x2 - x1)} × ${round2(y2 - y1)} mm of it are on the board.`;
}

/**
 * The designer's order as long as it fits the region; else the large parts first, if that leaves less outside. A roomy
 * region is tried out only with `triesAll`. `spilt` is the area of the parts that found no room, in mm².
 */
function fitted(
  board: BoardFile,
  region: LayoutRegion,
  { lead, pulls, triesAll, ...clear }: Clear & Packing & { triesAll: boolean },
  cores: Spots,
  after: (settled: Spots) => Placed,
): Placed & { spilt: number } {
  const [name, box] = [regionInWords(region), fromBox(region.box)];
  const plain = after(cores);
  const refs = plain.ops.map(({ ref }) => ref);
  const there = board
    .footprints()
    .flatMap(({ reference: ref, at }) => (boxHolds(box, at) && !refs.includes(ref) ? ref : []));
  if (!triesAll && !plain.lacksRoom && !isTight(board, [...refs, ...there], box)) return { ...plain, spilt: 0 };
  const tried = ({ ops, notes }: Placed) => ({ ...tryOut(board, ops, box, clear), notes });
  const lost = ({ outside, homeless }: Trial) => [...outside, ...homeless];
  const spilt = (trial: Trial) => sum(lost(trial).map((ref) => areaOfPart(board, ref)));

  let best = tried(plain);
  const isFree = (ref: string) => !cores.has(ref);
  // A crystal's place is at its chip, however large it is.
  const mayGo = (ref: string) => isFree(ref) && !isCrystal(ref);
  const begun = lost(best).length > 0 && [...cores].reduce((made, [ref, spot]) => withPart(made, ref, spot), board);
  // The key part stays free to take the middle as long as it can: its small parts need room on all its sides.
  for (const first of [lost(best), refs]) {
    const packed =
      begun &&
      lost(best).length > 0 &&
      packBulky(begun, first.filter(mayGo), refs.filter(isFree), box, { lead, pulls, ...clear });
    if (!packed || packed.size === 0) continue;
    const other = tried(after(new Map([...cores, ...packed])));
    other.notes.push(
      `${capitalize(name)} is tight: ${[...packed.keys()].join(", ")} went in first, packed from one end.`,
    );
    // What serves a chip would be left without it.
    const left = lost(best);
    const losesChip = lost(other).some((ref) => isIc(ref) && !left.includes(ref));
    if (!losesChip && spilt(other) < spilt(best)) best = other;
  }
  const { ops, notes, outside, homeless } = best;
  notes.push(...homelessNotes(homeless));
  const beside = there.length > 0 ? ` beside ${firstFew(there, 8, ", ")}` : "";
  notes.push(...outsideNotes(outside, `${name}${beside}`).map((note) => note + onBoardOnly(board, box)));
  return { ops, notes, board: best.board, spilt: spilt(best) };
}
