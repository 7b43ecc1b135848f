// Which parts stand in line before the others have their places: equal ones behind a connector's pins, and what a
// supply passes on its way in. How they then lie is row.ts's and entry.ts's.

import type { FootprintInfo } from "@gavrovesk/kicad/board";
import { centreOf } from "@gavrovesk/protocol/box";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { greatest, groupBy, sum, unique } from "@gavrovesk/protocol/lists";
import { isConnector } from "../roles/parts.js";
import { isSupply, netsOf, partIs, pinsOfPart } from "../roles/topology.js";
import { boxTaken, inTheWay } from "../slots.js";
import { entrySpots, type Fed } from "./entry.js";
import type { HotLoop } from "./hotloop.js";
import { CORE_GAP } from "./laying.js";
import type { Progress } from "./progress.js";
import { type RowLine, rowBehind } from "./row.js";
import { LARGE, NOWHERE, type Spots } from "./trial.js";

/** A track so wide, in mm, finds no way of its own between parts. */
const HEAVY = 1;
/** A chip with so many parts at its pins needs room for them round it. */
const FEW = 3;
/**
 * Where parts go that have their order at a connector: the equal ones at its pins, else those in the supply's way.
 */
export function inLine(progress: Progress): Spots {
  const row = equalRow(progress);
  return row.size > 0 ? row : entryRow(progress, []);
}

/**
 * Where equal parts go that carry heavy lines of a connector beside the region; none where
 * there is no room for them so.
 */
function equalRow(progress: Progress): Spots {
  const parts = [...progress.toPlace].flatMap((ref) => {
    const part = progress.footprints.get(ref)!;
    const box = boxTaken(progress.board, part);
    const lines = isIc(ref) || part.pads.length < 3 ? [] : heavyLines(progress, ref);
    const [to, ...more] = unique(lines.map(({ connector }) => connector));
    return box && to && more.length === 0 ? { part, box, lines, to } : [];
  });
  const rows = groupBy(parts, ({ part, to }) => `${part.libId} ${to.reference}`);
  const row = greatest([...rows.values()], ({ length }) => length) ?? [];
  const connector = row.length > 1 && boxTaken(progress.board, row[0]!.to);
  const spots = connector && rowBehind(row, connector, progress.box);
  return spots && [...spots].every(([ref, spot]) => progress.isFree(ref, spot)) ? spots : new Map();
}

/** A part's lines with wide tracks to connectors that stand. */
function heavyLines(progress: Progress, ref: string): (RowLine & { connector: FootprintInfo })[] {
  const { t } = progress.shared;
  return pinsOfPart(t, ref).flatMap(({ pin, net }) => {
    const { width, clearance } = progress.layout.classes.find(({ nets }) => nets.includes(net)) ?? {};
    if (!width || width < HEAVY || t.isGround(net) || isSupply(t, net)) return [];
    const ends = t.on(net).filter((end) => isConnector(t.parts.get(end.ref)!) && progress.stands(end.ref));
    return ends.flatMap((end) => {
      const connector = progress.footprints.get(end.ref)!;
      const to = connector.pads.find(({ number }) => number === end.pin);
      return to ? { pad: pin, to, room: width + 2 * (clearance ?? 0), connector } : [];
    });
  });
}

/**
 * Where what a supply passes on its way in goes, to a heavy load as far as that; none where there is no room for it
 * so.
 */
export function entryRow(progress: Progress, loops: readonly HotLoop[]): Spots {
  const { t } = progress.shared;
  const entry = wayIn(progress, loops);
  if (!entry) return NOWHERE;
  const { refs, source, last } = entry;
  const boxed = (part: FootprintInfo) => ({ part, box: boxTaken(progress.board, part)! });
  const isSwitch = (ref: string) => !partIs(t, ref, isConnector) && isAlone(progress, ref);
  const switches = progress.loads.flatMap(({ from, ref }) => (from === last && isSwitch(ref) ? ref : []));
  for (const more of switches.length > 0 ? [unique(switches), []] : [[]]) {
    const way = [...refs, ...more];
    const spots = entrySpots({
      source: boxed(source),
      parts: way.map((ref) => boxed(progress.footprints.get(ref)!)),
      fed: fedBy(progress, entry, more),
      room: progress.box,
      blockers: inTheWay(progress.board, refs[0]!, progress.toPlace, CORE_GAP),
      isGround: t.isGround,
    });
    if (spots.size > 0 && [...spots].every(([ref, spot]) => progress.isFree(ref, spot))) return spots;
  }
  return NOWHERE;
}

/** Whether a part waits for its place with so few others at its pins that it needs no room round it. */
function isAlone(progress: Progress, ref: string): boolean {
  const { roles, decoupling } = progress.shared;
  const serving = [
    ...roles.flatMap((each) => (each.anchor?.ref === ref ? each.ref : [])),
    ...decoupling.flatMap(({ pin, caps }) => (pin.ref === ref ? caps : [])),
  ];
  const waiting = unique(serving).filter((each) => progress.waits(each));
  return progress.waits(ref) && !progress.keepsPlace(ref) && waiting.length < FEW;
}

/**
 * Where a supply goes on to behind the last part on its way in: to heavy loads, some of them past `switches` in the
 * same row, and with the rest to the next part in its way.
 */
function fedBy(progress: Progress, { last, fed }: { last: string; fed: string }, switches: readonly string[]): Fed[] {
  const { t } = progress.shared;
  const loads = progress.loads.flatMap(({ from, ref, rail, line, share }): Fed | [] => {
    if (from !== last) return [];
    const isHere = switches.includes(ref);
    const net = isHere ? line : rail;
    const end = t.on(net).find((pin) => (isHere ? pin.ref !== ref : pin.ref === ref) && progress.canAnchor(pin));
    const at = end ? progress.pointOf(end) : isHere ? null : progress.otherRegionOf(ref);
    return at ? { ref: isHere ? ref : last, net, at, share } : [];
  });
  const taken = sum(loads.map(({ share }) => share));
  const all = Math.max(1, taken);
  const out = pinsOfPart(t, fed).find(({ net }) => !t.isGround(net) && netsOf(t, last).includes(net))!;
  const next = progress.canAnchor(out)
    ? progress.pointOf(out)
    : (progress.otherRegionOf(fed) ?? centreOf(progress.box));
  return [
    ...loads.map((load) => ({ ...load, share: load.share / all })),
    ...(next ? [{ ref: last, net: out.net, at: next, share: 1 - taken / all }] : []),
  ];
}

/**
 * The parts that a supply passes between one that stands and the first chip or converter. None before a chip of the
 * region that stays: its own parts come first then, and these find their places on the way to it. In a region without
 * that chip, one alone finds its place by its pin.
 */
export function wayIn(progress: Progress, loops: readonly HotLoop[] = []) {
  const chain = progress.way.chain;
  const end = chain.findIndex((ref) => isIc(ref) || loops.some(({ refs }) => refs.has(ref)));
  const chip = chain[end];
  const isHere = chip !== undefined && progress.refs.includes(chip);
  if (isHere && (!progress.toPlace.has(chip) || progress.keepsPlace(chip) || progress.board.text.length >= LARGE))
    return;
  const way = end < 0 ? chain : chain.slice(0, end);
  const refs = progress.way
    .inTurn([...progress.toPlace])
    .filter((ref) => way.includes(progress.way.isClamp(ref) ? progress.way.feederOf(ref)! : ref));
  const source = progress.footprints.get(chain[chain.indexOf(refs[0]!) - 1] ?? "");
  if (refs.length < (isHere ? 1 : 2) || !source || !progress.stands(source.reference)) return;
  const last = refs.findLast((ref) => chain.includes(ref))!;
  return { refs, source, last, fed: chain[chain.indexOf(last) + 1] ?? last };
}
