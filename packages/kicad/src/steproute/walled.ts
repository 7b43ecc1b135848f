// Finds pins out of which no track leads past the parts beside them, before anything is drawn: each by itself, or once
// the pins next to it have their tracks.

import { type Box, boxesMeet, grow } from "@gavrovesk/protocol/box";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { type BoardFile, shapeDistance } from "../board.js";
import { boardOutline } from "../geometry.js";
import { type ClearanceRules, obstacles, type Placed } from "../route/obstacles.js";
import { type BoardPad, padsOf } from "../route/pads.js";
import { dropsBy, escapesOf, LOOK, wayOf } from "./escapes.js";
import { connections, refOf } from "./open.js";
import { copperOf, Routes, standingFor } from "./routes.js";
import { drawMissing, type Work } from "./single.js";
import type { RouteStepSpec, StepConnection } from "./types.js";

export interface WalledPin {
  /** As REF.PIN. */
  pin: string;
  net: string;
  /** The part without which it has a way, or several that shut it in together. */
  by: string[];
  /** Whether it has one until the pins next to it have their tracks. */
  isLast?: true;
  /** The tracks that there are without that part: a place off them leaves all their pins a way. */
  ways: readonly Placed[];
}

/** The pads of a part with fewer have ways out on several sides. */
const LEAST_PINS = 4;
/** How far beside a pin's straight way out a pad can bar it for a wide track, in mm. */
const BESIDE = 0.5;
/** How far off a part can wall a pin in, in mm. */
const NEAR = 3;
/** Up to this length, in mm, a chip's tracks need the room before its pins; those of others may leave it by a via. */
const SHORT = 6;
/** The most states of a search for one of them. */
const BUDGET = 50_000;

interface Among {
  board: BoardFile;
  spec: RouteStepSpec;
  rules: ClearanceRules;
  outline: Box;
  /** What is to be drawn. */
  links: readonly StepConnection[];
  /** The parts that may wall a pin in: one that is among them itself, any others may. */
  parts: readonly string[];
}

/** Those pins that some parts wall in; `specOf` tells how the tracks of some nets are drawn. */
export function walledPins(
  board: BoardFile,
  parts: readonly string[],
  specOf: (nets: string[]) => { spec: RouteStepSpec; rules: ClearanceRules },
): WalledPin[] {
  const outline = boardOutline(board).box;
  const placed = padsOf(board).filter(({ ref }) => parts.includes(ref));
  const all = escapesOf(board, ({ length }) => length >= LEAST_PINS);
  const waysOut = all.filter(({ net, layer, box }) =>
    placed.some((pad) => pad.net !== net && pad.layers.includes(layer) && boxesMeet(pad.box, grow(box, BESIDE))),
  );
  if (!outline || waysOut.length === 0) return [];
  const { spec, rules } = specOf(unique(all.map(({ net }) => net)));
  // What a pour joins has none.
  const links = connections(board, spec, new Map());
  const among = { board, spec, rules, outline, links, parts };
  const pins = unique(dropsBy(board, waysOut, spec, outline).map(({ a }) => a.name));
  const singly = pins.flatMap((pin) => walledAlone(among, pin));
  const open = links.filter(({ a, b }) => !singly.some(({ pin }) => pin === a.name || pin === b?.name));
  return [...singly, ...unique(pins.map(refOf)).flatMap((chip) => walledTogether({ ...among, links: open }, chip))];
}

function walledAlone(among: Among, pin: string): WalledPin[] {
  const { board, spec, rules, outline, links } = among;
  const own = links.flatMap(({ a, b, ...link }) =>
    b && [a.name, b.name].includes(pin) ? { ...link, ...(a.name === pin ? { a, b } : { a: b, b: a }) } : [],
  );
  const ways = (gone: readonly string[] = []) => {
    const around = obstacles(board, new Set(gone));
    for (const link of own) {
      const found = wayOf(board, around, link, spec, rules, outline);
      const { net, width } = link;
      if (found.ok) return copperOf({ ...found, net, ...(width !== undefined && { width }) }, spec);
      // A search that has looked long enough has left the pin.
      if (found.states >= LOOK) return [];
    }
    return null;
  };
  const [link] = own;
  return !link || ways() ? [] : walledBy(among, { pin, net: link.net }, link.a.at, ways);
}

/** The pins of a chip that find no way any more once its others have theirs, in whatever order. */
function walledTogether(among: Among, chip: string): WalledPin[] {
  const { board, rules, outline, links } = among;
  const connections = links.filter(({ net, a, b, length }) => {
    const isOut = b && (refOf(a.name) === chip) !== (refOf(b.name) === chip);
    return isOut && length <= SHORT && !isGround(net);
  });
  const spec = { ...among.spec, budget: BUDGET, areas: [], returns: [] };
  const drawn = (gone: readonly string[]) => {
    const fixedBut = (uuids: readonly string[]) => standingFor(board, spec, new Set([...gone, ...uuids]));
    const routes = new Routes(fixedBut([]), [], spec);
    const counts = { firstMissing: 0, states: 0, ripped: 0 };
    const work: Work = { board, spec, rules, outline, planes: new Map(), connections, routes, fixedBut, ...counts };
    const left = connections.flatMap((link, i) => {
      const failed = drawMissing(work, i);
      return failed ? { ...link, ...(failed.closedBy && { isLast: true as const }) } : [];
    });
    return { left, ways: routes.inOrder().flatMap(([, route]) => routes.copperOf(route)) };
  };
  const { left } = drawn([]);
  const ways = (gone: readonly string[]) => {
    const without = drawn(gone);
    return without.left.length < left.length ? without.ways : null;
  };
  return left.flatMap(({ net, a, b, isLast }) => {
    const { name: pin, at } = refOf(a.name) === chip ? a : b!;
    return walledBy(among, { pin, net, ...(isLast && { isLast }) }, at, ways);
  });
}

/**
 * Names the nearest part without which a pin has a way: one that hangs on its chip, and has to be
 * there, only if no other does; and the nearest ones together where it takes several.
 */
function walledBy(
  { board, parts: placed }: Among,
  walled: Pick<WalledPin, "pin" | "net" | "isLast">,
  at: Point,
  waysWithout: (parts: readonly string[]) => readonly Placed[] | null,
): WalledPin[] {
  const chip = refOf(walled.pin);
  const netsOf = (part: string) =>
    padsOf(board).flatMap(({ ref, net }) => (ref === part && net !== null && !isGround(net) ? net : []));
  const own = netsOf(chip);
  const hangs = (part: string) => netsOf(part).some((net) => own.includes(net));
  const off = ({ shape }: BoardPad) => shapeDistance(shape, at);
  const mayWall = (ref: string) => ref !== chip && (placed.includes(ref) || placed.includes(chip));
  const near = padsOf(board).filter((pad) => mayWall(pad.ref) && off(pad) <= NEAR);
  const parts = unique(near.sort((one, other) => off(one) - off(other)).map(({ ref }) => ref));
  const told = (by: string[]) => {
    const ways = waysWithout(by);
    return ways ? [{ ...walled, by, ways }] : [];
  };
  for (const by of [...parts.filter((part) => !hangs(part)), ...parts.filter(hangs)]) {
    const [found] = told([by]);
    if (found) return [found];
  }
  if (parts.length < 2 || !waysWithout(parts)) return [];
  // Those farther off count only where the nearer ones don't do.
  const needed = parts.toReversed().reduce((left, part) => {
    const others = left.filter((other) => other !== part);
    return others.length > 0 && waysWithout(others) ? others : left;
  }, parts);
  return told(needed);
}
