// What a part swap means for the board, worked out on texts alone: nets take the names that KiCad gives them now, the
// part's footprints are exchanged where they stand or their pads put on the right nets, and changed fields follow.

import { BoardFile, type FootprintInfo } from "@gavrovesk/kicad/board";
import { EditError } from "@gavrovesk/kicad/errors";
import { boxOf, courtyards } from "@gavrovesk/kicad/geometry";
import { editItems } from "@gavrovesk/kicad/pcbops";
import { type BoardEditResult, type BoardOp, editBoard, type PadNetRequest } from "@gavrovesk/kicad/pcbsync";
import { settleReferences } from "@gavrovesk/kicad/silkscreen";
import type { FieldChange } from "@gavrovesk/kicad/swap";
import { boxesMeet, centreOf, grow } from "@gavrovesk/protocol/box";
import type { SwapView } from "@gavrovesk/protocol/events";
import { itemName } from "@gavrovesk/protocol/kicad/libid";
import type { Netlist, NetlistNet } from "@gavrovesk/protocol/kicad/reports";
import { unique } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { round1, round3 } from "@gavrovesk/protocol/rounding";
import {
  footprintChanged,
  footprintKept,
  footprintNames,
  footprintsDiffer,
  netRenamed,
  notOnBoard,
  standsAside,
  standsTurned,
} from "@gavrovesk/protocol/swap";
import { namesOnBoard } from "../../kicad/renamed.js";
import { changesPads } from "../boardend.js";
import { hiddenNotes, movedNotes } from "../pcbedit/references.js";
import { padsOnPads, shortsAt, withLeads } from "../pcbops/items.js";
import { pinNets } from "../schedit/changes.js";
import { padNumbers } from "./view.js";

export interface BoardChangeInput {
  board: BoardFile;
  /** The swapped part's references. */
  refs: readonly string[];
  /** Without a new symbol, only fields and the footprint can change. */
  newSymbol: boolean;
  /** The footprint that the part ends with, and its library text when that was found. */
  fpTo: string | null;
  fpText: string | null;
  /** Why it wasn't. */
  fpLacking: string;
  /** What the request names: a board that was left behind follows then, too, but not where only a value changes. */
  asked: "footprint" | "symbol" | null;
  fields: readonly Pick<FieldChange, "name" | "to" | "refs">[];
  /** What each pad of a part is to be connected to. */
  pins(ref: string): ReadonlyMap<string, PadNetRequest>;
  /** The schematic's nets before the swap. */
  nets: readonly NetlistNet[];
  /** What it calls them after it, where that differs. */
  renames: ReadonlyMap<string, string>;
  values(ref: string): string | null;
  flags(ref: string): { dnp: boolean; excludeFromBom: boolean } | null;
  /** The project file's text. */
  project?: string | undefined;
}

export interface BoardChange {
  edit: BoardEditResult;
  /** Whether zones have to keep clear of other pads now. */
  refill: boolean;
  /** The board before. */
  board: BoardFile;
  notes: string[];
  /** Old names of nets to the new ones. */
  renames: ReadonlyMap<string, string>;
}

export type BoardView = NonNullable<SwapView["board"]>;

/**
 * The nets that are joined as before but that KiCad names otherwise after the swap: it names a net without a label
 * after one of its pins.
 */
export function netRenames(
  before: Netlist,
  after: Netlist,
  refs: readonly string[],
  carry: readonly { from: string; to: string }[],
): Map<string, string> {
  const now = pinNets(after);
  const renames = new Map<string, string>();
  for (const { name, nodes } of before.nets) {
    if (name.startsWith("unconnected-")) continue;
    for (const { ref, pin } of nodes) {
      const pins = refs.includes(ref) ? carry.filter(({ from }) => from === pin).map(({ to }) => to) : [pin];
      for (const each of pins) {
        const net = now.get(`${ref}.${each}`);
        if (net !== undefined && net !== name && !net.startsWith("unconnected-")) renames.set(name, net);
      }
    }
  }
  return renames;
}

export function boardChange(input: BoardChangeInput): BoardChange | { error: string } {
  const { board, refs, newSymbol, fpTo, fpText, fpLacking, asked, project } = input;
  const ops: BoardOp[] = [];
  const notes: string[] = [];
  const { renames, nameOf } = netNamesOn(input);
  if (renames.size > 0) ops.push({ op: "rename_nets", renames });
  const changed = input.fields.some(({ name }) => name === "Footprint");
  const follow = input.fields.filter(({ name }) => name !== "Footprint");
  try {
    for (const ref of refs) {
      const footprint = board.footprint(ref);
      if (!footprint) {
        notes.push(notOnBoard(ref));
        continue;
      }
      const own = follow.filter(({ refs }) => refs?.includes(ref) ?? true);
      const fields = new Map(own.map(({ name, to }) => [name, to]));
      const pins = new Map([...input.pins(ref)].map(([pad, pin]) => [pad, { ...pin, net: nameOf(pin.net) }]));
      const netsFor = (pads: Iterable<string>) => new Map([...pads].map((pad) => [pad, pins.get(pad) ?? null]));
      // A board may have a kept footprint from another library than the schematic says. It stays, unless a new pin
      // needs a pad that only the schematic's has.
      const numbered = numberedPads(footprint);
      const lacksPad =
        newSymbol && fpText !== null && padNumbers(fpText).some((pad) => pins.has(pad) && !numbered.includes(pad));
      const isOther = fpTo !== null && itemName(fpTo) !== itemName(footprint.libId);
      const isBehind = asked === "footprint" || (asked === "symbol" && isOther);
      if (fpTo !== null && fpTo !== footprint.libId && (changed || isBehind || lacksPad)) {
        if (fpText === null) return { error: `Footprint ${fpTo} ${fpLacking}; the board cannot follow.` };
        const value = input.values(ref);
        const flags = input.flags(ref);
        const all = value === null ? fields : new Map([...fields, ["Value", value]]);
        ops.push({
          op: "swap_footprint",
          ref,
          footprint: fpTo,
          libText: fpText,
          padNets: netsFor(padNumbers(fpText)),
          ...(all.size > 0 && { fields: all }),
          ...(flags && { flags }),
        });
      } else {
        if (newSymbol) ops.push({ op: "set_pad_nets", ref, padNets: netsFor(numbered) });
        if (fields.size > 0) ops.push({ op: "set_fields", ref, fields });
        if (isOther) notes.push(footprintsDiffer(ref, footprint.libId, fpTo));
      }
    }
    const edit = editBoard(board, ops, project === undefined ? {} : { project });
    const after = withLeads(board, new BoardFile(board.file, edit.text), refs);
    const refill = changesPads(board, after, ops);
    // A larger part may lie under its own reference now.
    const exchanged = new Set(ops.flatMap((op) => (op.op === "swap_footprint" ? op.ref : [])));
    const settled = exchanged.size > 0 ? settleReferences(after, exchanged, project) : null;
    if (settled) notes.push(...movedNotes(after, settled.moved, exchanged).notes, ...hiddenNotes(settled.hidden));
    return { edit: { ...edit, text: (settled?.board ?? after).text }, refill, board, notes, renames };
  } catch (error) {
    if (!(error instanceof EditError)) throw error;
    return { error: error.message };
  }
}

/**
 * Which of the board's nets take their new names, and by what name the board has, or gets, one of the schematic's. A pad
 * alone on the schematic's name would be cut off from a net that the board still calls otherwise.
 */
function netNamesOn({ board, nets, refs, renames: changed }: BoardChangeInput) {
  const names = new Set(board.netNames());
  const known = namesOnBoard(board, nets, refs);
  const renames = new Map([...changed].filter(([old]) => names.has(old) && (known.get(old) ?? old) === old));
  // One that would take the name of another keeps its own, and so may a third.
  for (let size = -1; size !== renames.size; ) {
    size = renames.size;
    for (const [old, now] of renames) if (names.has(now) && !renames.has(now)) renames.delete(old);
  }
  const before = new Map([...changed].map(([old, now]) => [now, old]));
  const nameOf = (net: string) => {
    const old = before.get(net) ?? net;
    return renames.has(old) ? net : (known.get(old) ?? net);
  };
  return { renames, nameOf };
}

export const numberedPads = ({ pads }: FootprintInfo): string[] => [
  ...new Set(pads.flatMap(({ number, type }) => (number !== "" && type !== "np_thru_hole" ? number : []))),
];

/** Whether a pad lies where that of its number did: one with more pins has another middle, but the old place. */
const sharesPad = (old: FootprintInfo, now: FootprintInfo): boolean =>
  now.pads.some(({ number, at }) => old.pads.some((pad) => pad.number === number && distance(pad.at, at) <= SAME_PAD));

/** The angle at which all pads of an exchanged footprint lie on old ones of their nets, if they don't as it stands. */
function angleOnto(old: FootprintInfo, { at: [x, y], angle, pads }: FootprintInfo): number | null {
  const fits = (turn: number) => {
    const [sin, cos] = [Math.sin((turn * Math.PI) / 180), Math.cos((turn * Math.PI) / 180)];
    return pads.every(({ net, at }) => {
      const [dx, dy] = [at[0] - x, at[1] - y];
      const place: Point = [x + dx * cos + dy * sin, y - dx * sin + dy * cos];
      return !net || old.pads.some((pad) => pad.net === net && distance(pad.at, place) <= SAME_PAD);
    });
  };
  const turn = fits(0) ? undefined : [90, 180, 270].find(fits);
  return turn === undefined ? null : (angle + turn + 360) % 360;
}

const MOST_PADS = 40;
/** How far the middle of a part's pads may move, in mm, before it is told, and how far a pad that stays. */
const ASIDE = 1;
const SAME_PAD = 0.5;

/** A board change in words; `drc` are lines on what the checks find new. */
export function boardView(
  { edit, board, notes, renames }: BoardChange,
  refs: readonly string[],
  drc: readonly string[] = [],
): BoardView {
  const edited = new BoardFile(board.file, edit.text);
  const footprints: string[] = [];
  const padNets: string[] = [];
  const aside: string[] = [];
  for (const ref of refs) {
    const [old, now] = [board.footprint(ref), edited.footprint(ref)];
    if (!old || !now) continue;
    const [x, y] = now.at;
    const place = `(${x.toFixed(2)}, ${y.toFixed(2)}) ${now.angle}° ${now.side === "back" ? "bottom" : "top"}`;
    footprints.push(
      old.libId === now.libId
        ? footprintKept(ref, shape(now), place)
        : footprintChanged(ref, ...footprintNames(old.libId, now.libId), place),
    );
    const [from, to] = [middle(now), middle(old)];
    const by = round1(distance(from, to));
    const back: Point = [round3(x + to[0] - from[0]), round3(y + to[1] - from[1])];
    if (by >= ASIDE && !sharesPad(old, now))
      aside.push(standsAside(ref, by, back, now.locked, inTheWay(board, edited, now, back)));
    const angle = old.libId === now.libId ? null : angleOnto(old, now);
    if (angle !== null) aside.push(standsTurned(ref, angle, now.locked));
    const was = new Map(old.pads.map(({ number, net }) => [number, net || "—"]));
    for (const number of new Set(now.pads.map((pad) => pad.number))) {
      if (number === "") continue;
      const net = now.pads.find((pad) => pad.number === number)!.net || "—";
      const from = was.get(number) ?? "—";
      if (from !== net) padNets.push(`${ref}.${number}: ${from} → ${net}`);
    }
  }
  for (const [from, to] of renames) footprints.push(netRenamed(from, to));
  const left = padNets.length - MOST_PADS;
  const open = edit.unconnected.map(({ kind, at: [x, y], layer, net, pad }) => {
    const what = `${kind === "via" ? "Via" : "Track end"} at (${x.toFixed(2)}, ${y.toFixed(2)}) on ${layer}, ${net}`;
    if (!pad?.net) return what;
    return `${what}, now on pad ${pad.number} (${pad.net}); KiCad moves copper whose pads are all on one net onto that net when it opens the board`;
  });
  return {
    footprints,
    padNets: left > 0 ? [...padNets.slice(0, MOST_PADS), `…and ${left} more`] : padNets,
    // Tracks that met at the old pad leave one place to route to, and so does one between two replaced parts.
    unconnected: unique(open),
    drc: [...drc],
    notes: [...notes, ...aside, ...edit.warnings],
  };
}

/** The parts and nets for which an exchanged part has no room at a place. KiCad alone moves a locked one. */
function inTheWay(before: BoardFile, board: BoardFile, { reference: ref, locked }: FootprintInfo, at: Point): string[] {
  if (locked) return [];
  const moved = editItems(board, [{ op: "place", ref, at }]).board;
  const tracks = shortsAt(moved, ref).flatMap(({ net }) => (net ? `a track or via of ${net}` : []));
  const pads = padsOnPads(moved, ref).map(({ other }) => other);
  const had = yardsMet(before, ref);
  return unique([...pads, ...yardsMet(moved, ref).filter((other) => !had.includes(other)), ...tracks]);
}

/** The parts whose courtyards lie in that of a part. */
function yardsMet(board: BoardFile, ref: string): string[] {
  const yards = courtyards(board);
  const own = yards.filter((yard) => yard.ref === ref);
  return yards.flatMap((yard) =>
    yard.ref !== ref && own.some(({ side, box }) => side === yard.side && boxesMeet(grow(box, -TOUCHING), yard.box))
      ? yard.ref
      : [],
  );
}
/** Courtyards may share so much, in mm. */
const TOUCHING = 0.01;

const middle = ({ pads, at }: FootprintInfo): Point =>
  pads.length > 0 ? centreOf(boxOf(pads.map((pad) => pad.at))) : at;

/** A footprint's name without its library. */
const shape = ({ libId }: FootprintInfo): string => libId.slice(libId.lastIndexOf(":") + 1) || "—";
