// Plans how a board follows its schematic, as KiCad's update from the schematic does: footprints are matched to parts,
// renamed with them, put on the parts' nets, and added below the board where they are missing. None is ever removed.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { connectivity } from "@gavrovesk/kicad/connectivity";
import { atomsOf, child, glance } from "@gavrovesk/kicad/cst";
import { libraryCopy } from "@gavrovesk/kicad/footprint";
import type { BoardOp, PadNetRequest } from "@gavrovesk/kicad/pcbsync";
import { itemName } from "@gavrovesk/protocol/kicad/libid";
import { netKind } from "@gavrovesk/protocol/kicad/nets";
import { boardFields, type Netlist, type NetlistPart, pathsOf, undrawnText } from "@gavrovesk/protocol/kicad/reports";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { partFlags } from "@gavrovesk/protocol/partvalue";
import { footprintsDiffer } from "@gavrovesk/protocol/swap";
import { firstOf } from "../../fab/rules.js";
import { waitingRow } from "./waiting.js";

export interface SyncPlan {
  /** In the order in which they are to run. */
  ops: BoardOp[];
  /** Sentences on what was done beyond the plain update, or is left to the person. */
  notes: string[];
}

/**
 * Fails while parts share a reference.
 * @param footprint gives a library footprint's text by its "Lib:Name"
 * @param isWhole whether the netlist has every sheet of the schematic
 */
export async function syncOps(
  board: BoardFile,
  netlist: Netlist,
  footprint: (id: string) => Promise<string | null>,
  isWhole = true,
): Promise<SyncPlan> {
  const footprints = board.footprints();
  const kept = boardNetlist(netlist, footprints);
  const shared = sharedReferences(kept);
  if (shared.length > 0)
    throw new Error(
      `each part needs a reference of its own in the schematic first, and ${shared.join(", ")} may be several parts. ` +
        "sch_edit annotate numbers the references that end in “?”.",
    );
  const parts = kept.parts.toSorted((a, b) => naturalOrder(a.ref, b.ref));
  const pins = pinsOf(netlist, board.syntax === 10);

  const { matched, relinks, notes } = match(parts, footprints);
  const renames = renamesOf(matched, footprints, notes);
  const taken = new Set(matched.values());
  const orphans = footprints.filter((each) => !taken.has(each));
  const followed = followedNets(new Map([...matched].filter(([part]) => !renames.dropped.has(part))), orphans, pins);
  const left = leftNets(wantedNets(matched, orphans, pins), netlist, board);
  const nets = new Map([...left, ...followed]);

  const ops: BoardOp[] = [];
  if (nets.size > 0) ops.push({ op: "rename_nets", renames: nets, join: true });
  ops.push(...relinks);
  ops.push(...renameOps(renames.keep));
  for (const [{ ref }, { reference }] of renames.keep)
    notes.push(`${reference} renamed ${ref} (the same symbol, annotated again).`);

  const isOpen = (net: string | undefined) => net !== undefined && connectivity(board, [net]).unrouted.length > 0;
  const nextPlace = waitingRow(board, footprints);
  const linked = footprints.some(({ path }) => path);
  const copied = ({ ref, footprint: id }: NetlistPart, own: FootprintInfo | undefined) => {
    if (own) notes.push(`${ref}: ${id} is in no library Vesk can read; copied from ${own.reference}.`);
    return own ? libraryCopy(board, own) : null;
  };
  const unnamed: string[] = [];
  for (const part of parts) {
    const placed = matched.get(part);
    if (renames.dropped.has(part)) continue;
    if (placed) {
      if (part.footprint === "") unnamed.push(`${part.ref} (${placed.libId})`);
      else if (itemName(placed.libId) !== itemName(part.footprint))
        notes.push(footprintsDiffer(part.ref, placed.libId, part.footprint));
      ops.push(...updates(part, placed, pins, nets, isOpen));
      continue;
    }
    if (part.footprint === "") continue;
    const { ref, footprint: id, value, path } = part;
    const twin = (!path || !linked) && orphans.find((each) => !each.path && each.libId === id && each.value === value);
    // a board may have its footprints from a library of another name
    const own =
      footprints.find(({ libId }) => libId === id) ?? footprints.find(({ libId }) => itemName(libId) === itemName(id));
    const libText = twin ? null : ((await footprint(id)) ?? copied(part, own));
    if (twin)
      notes.push(
        `${ref} is not on the board; ${twin.reference} (the same footprint and value, no part of its own) may be it annotated again. Rename it in KiCad (Update PCB from Schematic), or add ${ref} there.`,
      );
    else if (libText === null)
      notes.push(
        `${ref}: ${id} is in no library Vesk can read. Give the part another footprint (part_swap), or add the library in KiCad and update the PCB from the schematic there.`,
      );
    else ops.push(addition(part, libText, nextPlace(libText), pins));
  }
  if (unnamed.length > 0)
    notes.push(
      `Without a footprint in the schematic, these keep theirs on the board: ${firstOf(unnamed, 8)}. Give their symbols the same (sch_edit set_fields, or the Footprint field in KiCad).`,
    );
  const undrawn = netlist.undrawn ?? [];
  const untold = undrawnText(undrawn);
  if (untold)
    notes.push(`${untold} Until then the board’s nets lack what goes through ${undrawn.length === 1 ? "it" : "them"}.`);
  for (const { reference, path } of orphans) {
    if (!path || !isWhole || undrawn.some(({ ref }) => ref === reference)) continue;
    // KiCad's netlist leaves out symbols that are kept off the board.
    notes.push(
      `${reference} has no part in the schematic, or one with “Exclude from board” ticked; remove it in KiCad (Update PCB from Schematic, with “Delete footprints with no symbols” ticked), or keep it and waive LW-003 for it.`,
    );
  }
  const known = new Set(parts);
  const absent = netlist.parts.filter((part) => !known.has(part));
  if (absent.length > 0) {
    const refs = absent.map(({ ref }) => ref).sort(naturalOrder);
    notes.push(
      `Not brought to the board, for lack of a footprint: ${firstOf(refs, 8)}. Give the symbol one (part_swap, or its Footprint field in KiCad), or tick “Exclude from board” there.`,
    );
  }
  const moved = [...matched].flatMap(([{ ref, footprint: id }, { libId }]) =>
    libId !== id && itemName(libId) === itemName(id) ? ref : [],
  );
  if (moved.length > 0)
    notes.push(
      `On the board and in the schematic these have footprints of one name from different libraries: ${firstOf(moved, 8)}.`,
    );
  return { ops, notes };
}

/**
 * The netlist with only the parts that the board has or gets a footprint for. A symbol may name none while the board
 * has one, as where somebody chose it there: the part is the board's all the same, also to KiCad's parity check.
 */
export function boardNetlist(netlist: Netlist, footprints: readonly FootprintInfo[]): Netlist {
  const placed = new Set(footprints.flatMap(({ reference, path }) => [reference, path]));
  const isOnBoard = (part: NetlistPart) => [part.ref, ...pathsOf(part)].some((each) => placed.has(each));
  return { ...netlist, parts: netlist.parts.filter((part) => part.footprint !== "" || isOnBoard(part)) };
}

/**
 * The references of a board's netlist that are not one part's alone. KiCad's netlist takes parts of one reference for
 * one part with the pins of all, so that some pins are on several nets.
 */
export function sharedReferences({ parts, nets }: Netlist): string[] {
  const placed = new Set(parts.map(({ ref }) => ref));
  const shared = new Set([...placed].filter((ref) => ref.endsWith("?")));
  const netOf = new Map<string, string>();
  for (const { name, nodes } of nets) {
    // a pin that several units of a part draw may be wired at one of them only
    if (name.startsWith("unconnected-")) continue;
    for (const { ref, pin } of nodes) {
      const node = `${ref}.${pin}`;
      if (placed.has(ref) && (netOf.get(node) ?? name) !== name) shared.add(ref);
      netOf.set(node, name);
    }
  }
  return [...shared];
}

/** What each pin is to be connected to, by part and pin number. */
type Pins = ReadonlyMap<string, ReadonlyMap<string, PadNetRequest>>;

export function pinsOf({ nets }: Netlist, k10: boolean): Pins {
  const pins = new Map<string, Map<string, PadNetRequest>>();
  for (const { name: net, nodes } of nets)
    for (const { ref, pin, fn, type } of nodes) {
      let own = pins.get(ref);
      if (!own) pins.set(ref, (own = new Map()));
      // KiCad 10 writes the pin's number after its function
      const pinfunction = fn && (k10 ? `${fn}_${pin}` : fn);
      // where a pin is listed twice, KiCad takes the first
      if (!own.has(pin)) own.set(pin, { net, ...(pinfunction && { pinfunction }), ...(type && { pintype: type }) });
    }
  return pins;
}

const isMarked = (pin: PadNetRequest | undefined) => pin?.pintype?.includes("no_connect") === true;

/**
 * The net for a pad that is on `now`. KiCad numbers the nets of several pads of a pin that is marked as not connected.
 */
export function netFor(pin: PadNetRequest | undefined, now: string | undefined): string | undefined {
  const numbered = pin && now?.startsWith(`${pin.net}_`) && /^\d+$/.test(now.slice(pin.net.length + 1));
  return numbered && isMarked(pin) ? now : pin?.net;
}

// Which footprint is which part

type Matched = ReadonlyMap<NetlistPart, FootprintInfo>;

export function match(parts: readonly NetlistPart[], footprints: readonly FootprintInfo[]) {
  const byPath = new Map<string, FootprintInfo>();
  const byReference = new Map<string, FootprintInfo>();
  for (const each of footprints) {
    if (each.path && !byPath.has(each.path)) byPath.set(each.path, each);
    if (!byReference.has(each.reference)) byReference.set(each.reference, each);
  }
  const live = new Set(parts.flatMap(pathsOf));

  const matched = new Map<NetlistPart, FootprintInfo>();
  const taken = new Set<FootprintInfo>();
  const relinks: BoardOp[] = [];
  const notes: string[] = [];
  for (const part of parts) {
    const { ref, path, sheetName, sheetFile } = part;
    let found = pathsOf(part)
      .map((each) => byPath.get(each))
      .find((each) => each && !taken.has(each));
    if (!found) {
      found = byReference.get(ref);
      if (!found || taken.has(found)) continue;
      if (found.path && path && found.path !== path) {
        if (live.has(found.path)) continue;
        relinks.push({ op: "relink", ref, path, sheetname: sheetName ?? null, sheetfile: sheetFile ?? null });
        notes.push(
          `${ref} re-linked to its schematic symbol, which replaced the one the board’s footprint was made from.`,
        );
      }
    }
    matched.set(part, found);
    taken.add(found);
  }
  return { matched, relinks, notes };
}

/** The footprints that take their parts' new references, and the parts whose reference another footprint keeps. */
export function renamesOf(matched: Matched, footprints: readonly FootprintInfo[], notes: string[]) {
  const keep = new Map([...matched].filter(([{ ref }, { reference }]) => ref !== reference));
  const dropped = new Set<NetlistPart>();
  // One that stays may hold the reference that another was to take, so that this one stays, too.
  for (let before = -1; before !== dropped.size; ) {
    before = dropped.size;
    const leaving = new Set(keep.values());
    const held = new Set(footprints.flatMap((each) => (leaving.has(each) ? [] : each.reference)));
    for (const [part, { reference }] of keep) {
      if (!held.has(part.ref)) continue;
      keep.delete(part);
      dropped.add(part);
      notes.push(
        `${reference} is ${part.ref} in the schematic, but ${part.ref} is another footprint on the board; rename them in KiCad (Update PCB from Schematic).`,
      );
    }
  }
  return { keep, dropped };
}

/** In two goes, as parts may take each other's references. */
export const renameOps = (keep: Matched): BoardOp[] => [
  ...[...keep.values()].map(({ reference }): BoardOp => ({ op: "rename", ref: reference, to: `${reference}~sync` })),
  ...[...keep].map(([{ ref }, { reference }]): BoardOp => ({ op: "rename", ref: `${reference}~sync`, to: ref })),
];

// What follows

/** The nets whose pads all go to one other net, with the copper that is on them: old names to new ones. */
export function followedNets(matched: Matched, orphans: readonly FootprintInfo[], pins: Pins): Map<string, string> {
  const follows = new Map<string, string>();
  for (const [net, nets] of wantedNets(matched, orphans, pins)) {
    const [only] = nets;
    if (nets.size === 1 && only !== undefined && only !== net) follows.set(net, only);
  }
  return follows;
}

/** What the schematic has the pads of each of the board's nets on: nothing for those of footprints without a part. */
function wantedNets(
  matched: Matched,
  orphans: readonly FootprintInfo[],
  pins: Pins,
): Map<string, Set<string | undefined>> {
  const wanted = new Map<string, Set<string | undefined>>();
  const want = ({ pads }: FootprintInfo, netOf: (pad: string, now: string) => string | undefined) => {
    for (const { number, net } of pads) {
      if (number === "" || net === undefined) continue;
      let nets = wanted.get(net);
      if (!nets) wanted.set(net, (nets = new Set()));
      nets.add(netOf(number, net));
    }
  };
  for (const [{ ref }, placed] of matched) want(placed, (pad, now) => netFor(pins.get(ref)?.get(pad), now));
  for (const orphan of orphans) want(orphan, () => undefined);
  return wanted;
}

/**
 * Names of their own for what is left of nets, copper and footprints without a part, where the schematic calls another
 * net by the old one: KiCad names a net without a label after one of its pins. Else the router would join the two.
 */
function leftNets(
  wanted: ReadonlyMap<string, ReadonlySet<string | undefined>>,
  { nets }: Netlist,
  board: BoardFile,
): Map<string, string> {
  const drawn = new Set(nets.flatMap((net) => (netKind(net) === "unnamed" ? net.name : [])));
  const taken = new Set(board.netNames());
  const left = new Map<string, string>();
  for (const [net, goals] of wanted) {
    if (!drawn.has(net) || goals.has(net)) continue;
    let name = `${net}_old`;
    for (let n = 2; taken.has(name); n++) name = `${net}_old${n}`;
    left.set(net, name);
  }
  return left;
}

/**
 * What brings a part on the board in step with the schematic.
 * @param nets the names that nets of the board get, by those that they have
 * @param isOpen whether copper is missing on a net
 */
export function updates(
  part: NetlistPart,
  placed: FootprintInfo,
  pins: Pins,
  nets: ReadonlyMap<string, string> = new Map(),
  isOpen: (net: string | undefined) => boolean = () => false,
): BoardOp[] {
  const { ref, value } = part;
  const ops: BoardOp[] = [];
  const padNets = new Map<string, PadNetRequest | null>();
  const seen = new Set<string | undefined>();
  for (const { number, net } of placed.pads) {
    const request = pins.get(ref)?.get(number);
    const now = net === undefined ? undefined : (nets.get(net) ?? net);
    // several pads of a marked pin on one net, without copper between them: each is to have a net of its own
    const isJoined = isMarked(request) && seen.has(net) && isOpen(net);
    seen.add(net);
    if (number !== "" && (isJoined || now !== netFor(request, now))) padNets.set(number, request ?? null);
  }
  if (padNets.size > 0) ops.push({ op: "set_pad_nets", ref, padNets });
  const fields = new Map([...boardFields(part)].filter(([name, text]) => placed.properties.get(name) !== text));
  if (placed.value !== value) fields.set("Value", value);
  if (fields.size > 0) ops.push({ op: "set_fields", ref, fields });

  const attributes = atomsOf(child(glance(placed.node), "attr"));
  const { dnp, excludeFromBom } = partFlags(part);
  const flags = {
    ...(attributes.includes("dnp") !== dnp && { dnp }),
    ...(attributes.includes("exclude_from_bom") !== excludeFromBom && { excludeFromBom }),
  };
  if (Object.keys(flags).length > 0) ops.push({ op: "set_flags", ref, ...flags });
  return ops;
}

const addition = (part: NetlistPart, libText: string, at: [number, number], pins: Pins): BoardOp => {
  const { ref, footprint, value, path, sheetName, sheetFile } = part;
  return {
    op: "add_footprint",
    ref,
    footprint,
    libText,
    at,
    angle: 0,
    side: "front",
    value,
    fields: boardFields(part),
    path: path ?? null,
    ...(sheetName !== undefined && { sheetname: sheetName }),
    ...(sheetFile !== undefined && { sheetfile: sheetFile }),
    padNets: pins.get(ref) ?? new Map(),
    flags: partFlags(part),
  };
};
