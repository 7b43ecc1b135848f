// The operations on footprints: exchanged, added and removed, and their references, links, fields and flags.

import { partNumbers } from "@gavrovesk/protocol/fabs";
import { itemName } from "@gavrovesk/protocol/kicad/libid";
import { plural } from "@gavrovesk/protocol/text";
import type { FootprintInfo } from "../board.js";
import { atomsOf, type CstList, child, childrenOf, firstOf, glance } from "../cst.js";
import { TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import {
  addedField,
  type FootprintFlags,
  type FootprintPlacement,
  MANDATORY,
  type PadNetSpec,
  type PlaceFootprintInput,
  placeFootprint,
  withFlags,
} from "../footprint.js";
import { fchild, fchildren, type KicadExpr, L, quote, str, toForm } from "../format.js";
import { atomText, pointOf } from "../formvalues.js";
import { boxOf, rectGap } from "../geometry.js";
import { drawAgain, fitOutline, pieceOf } from "../pcbops/edgepiece.js";
import { footprintKey } from "../pcbops/order.js";
import { add, boardNow, commit, takeOff } from "../pcbops/run.js";
import { isOn, kicadOf } from "../versions.js";
import { keepApart } from "./netops.js";
import { padNumbers, stillUnconnected, touchingEnds, zoneOnPads } from "./nets.js";
import { find, resolve, type Sync, trackEnds } from "./run.js";
import type {
  AddFootprintOp,
  PadNetRequest,
  RelinkOp,
  RemoveFootprintOp,
  RenameFootprintOp,
  SetFootprintFieldsOp,
  SetFootprintFlagsOp,
  SwapFootprintOp,
} from "./types.js";

const LIBRARY_ID = /^[^:]+:[^:]+$/;
/** How much farther off its part's pads a value may lie with another footprint, in nm. */
const ADRIFT = 1e6;
const FILTERS = "ki_fp_filters";

const nameOf = (property: CstList): string => atomsOf(property)[0] ?? "";
const placementOf = ({ at, angle, side }: FootprintInfo): FootprintPlacement => ({ at, angle, side });
const fieldsOf = (footprint: CstList): CstList[] =>
  childrenOf(footprint, "property").filter((property) => nameOf(property) !== FILTERS);

/** What placing a library footprint needs of the run. */
const ofBoard = (sync: Sync) => ({
  uuidGen: sync.uuid,
  layers: sync.board.layers,
  kicad: sync.board.syntax,
  fieldStyle: sync.style,
  board: { file: sync.board.file, kicad: kicadOf("board", sync.board.version) },
});

function checkFields(ref: string, fields: ReadonlyMap<string, unknown>): void {
  for (const name of fields.keys()) {
    if (name === "Reference")
      throw new EditError(`Change ${ref}'s reference by annotating the schematic, not as a field.`);
    if (name === "Footprint") throw new EditError(`Change ${ref}'s footprint with swap_footprint, not as a field.`);
    if (name === FILTERS || name.trim() === "") throw new EditError(`“${name}” can’t be a field name.`);
  }
}

function expectAt(sync: Sync, { reference, libId, at, angle, side }: FootprintInfo): void {
  sync.expect.push({ kind: "footprint", ref: reference, footprint: libId, at, angle, side });
}

/**
 * Some libraries have a part's number in their footprints, for whatever value that is. `known` are the
 * fields that the part had or gets.
 */
function noteNumbers(
  sync: Sync,
  { reference, libId, properties }: FootprintInfo,
  known: ReadonlyMap<string, unknown>,
): void {
  const own = new Map(partNumbers(new Map([...properties].filter(([name]) => known.has(name)))));
  const numbers = partNumbers(properties).filter(([name, number]) => own.get(name) !== number);
  if (numbers.length === 0) return;
  const told = `${numbers.map((number) => number.join(" ")).join(", ")} came with the library footprint ${libId}`;
  const refs = sync.brought.get(told) ?? [];
  sync.brought.set(told, [...refs, reference]);
}

export function swapFootprint(sync: Sync, op: SwapFootprintOp): void {
  const { ref, footprint: libId, fields = new Map<string, string | null>(), flags = {} } = op;
  if (!LIBRARY_ID.test(libId)) {
    throw new EditError(
      `“${libId}” is not a footprint; write it as Library:Name, e.g. Resistor_SMD:R_0805_2012Metric.`,
    );
  }
  checkFields(ref, fields);
  const before = find(boardNow(sync), ref);
  const contacts = touchingEnds(sync.board, before, trackEnds(sync));
  const numbers = padNumbers(op.libText, libId).filter((number) => number !== "");
  const nets = new Map<string, PadNetSpec>();
  for (const [number, request] of wantedNets(sync, op, before, numbers)) nets.set(number, resolve(sync, request));

  // New nets may have moved it in the text.
  const old = find(sync.board, ref);
  const node = glance(old.node);
  const own = fieldsOf(node);
  const values = new Map([...fields].filter((field): field is [string, string] => field[1] !== null));
  if (!values.has("Value") && old.value === itemName(old.libId)) values.set("Value", itemName(libId));
  const input: PlaceFootprintInput = {
    ...ofBoard(sync),
    libText: op.libText,
    libId,
    placement: placementOf(old),
    uuid: old.uuid,
    reference: ref,
    value: values.get("Value") ?? old.value,
    fields: values,
    path: old.path,
    sheetname: firstOf(node, "sheetname"),
    sheetfile: firstOf(node, "sheetfile"),
    filters: old.properties.get(FILTERS),
    padNets: nets,
    locked: old.locked,
    placed: firstOf(node, "placed") === "yes",
    flags: {
      dnp: flags.dnp ?? atomsOf(child(node, "attr")).includes("dnp"),
      excludeFromBom: flags.excludeFromBom,
    },
    keep: {
      reference: own.find((field) => nameOf(field) === "Reference"),
      value: own.find((field) => nameOf(field) === "Value"),
      fields: own.filter((field) => {
        const name = nameOf(field);
        const goes = fields.get(name) === null && !MANDATORY.includes(name);
        return name !== "Reference" && name !== "Value" && !goes;
      }),
      units: child(node, "units"),
      text: sync.board.text,
    },
  };
  const edit = new TextEdit(sync.board.text);
  edit.replaceList(old.node, placeInstead(input, toForm(sync.board.text, old.node)));
  const piece = pieceOf(sync.board, old);
  commit(sync, edit);
  keepApart(sync, ref);
  const now = find(sync.board, ref);
  fitOutline(sync, piece, now);
  noteNumbers(sync, now, new Map([...old.properties, ...fields]));

  sync.lost.push(...stillUnconnected(sync.board, find(sync.board, ref), contacts).map((copper) => ({ ref, copper })));
  expectAt(sync, { ...old, libId });
  for (const pad of numbers) sync.expect.push({ kind: "pad-net", ref, pad, net: nets.get(pad)?.net.name ?? null });
  sync.summary.push(`replaced ${ref}'s footprint ${old.libId} with ${libId}`);
}

/**
 * The new footprint with the value where it was. One that stood by a larger part would be taken for that of a part
 * beside this one: it goes where the library has it.
 */
function placeInstead(input: PlaceFootprintInput, old: KicadExpr): KicadExpr {
  const now = placeFootprint(input);
  const value = fchildren(old, "property").find((field) => atomText(field.items[0]) === "Value");
  const isAdrift = value && !isOn(fchild(value, "hide")) && offPads(now, value) > offPads(old, value) + ADRIFT;
  return isAdrift ? placeFootprint({ ...input, keep: { ...input.keep!, value: undefined } }) : now;
}

/** How far one of a footprint's texts is from the box round its pads, in nm. */
function offPads(footprint: KicadExpr, text: KicadExpr): number {
  const pads = boxOf(fchildren(footprint, "pad").map((pad) => pointOf(fchild(pad, "at"))));
  return rectGap(pads, boxOf([pointOf(fchild(text, "at"))]));
}

/** What each pad of the new footprint goes on; warns of connections that find no pad. */
function wantedNets(
  sync: Sync,
  { ref, footprint, padNets }: SwapFootprintOp,
  { pads }: FootprintInfo,
  numbers: readonly string[],
): Map<string, PadNetRequest> {
  const old = new Map<string, FootprintInfo["pads"][number]>();
  for (const pad of pads) if (!old.has(pad.number)) old.set(pad.number, pad);
  for (const [number, request] of padNets) {
    if (request && !numbers.includes(number))
      sync.warnings.push(`${footprint} has no pad ${number}; ${ref}.${number} was not put on ${request.net}.`);
  }
  for (const [number, { net }] of old) {
    if (number !== "" && net !== undefined && !numbers.includes(number))
      sync.warnings.push(`${footprint} has no pad ${number}; ${ref}.${number} was on ${net}.`);
  }

  const wanted = new Map<string, PadNetRequest>();
  for (const number of numbers) {
    const request = padNets.get(number);
    const pad = old.get(number);
    if (request) wanted.set(number, request);
    else if (request === undefined && pad?.net !== undefined)
      wanted.set(number, { net: pad.net, pinfunction: pad.pinfunction, pintype: pad.pintype });
  }
  return wanted;
}

export function addFootprint(sync: Sync, op: AddFootprintOp): void {
  const { ref, footprint: libId, at, angle, side } = op;
  if (!LIBRARY_ID.test(libId)) throw new EditError(`“${libId}” is not a footprint; write it as Library:Name.`);
  if (sync.adding.has(ref) || sync.board.footprintsNamed(ref).length > 0)
    throw new EditError(`${ref} is already on ${sync.board.file}.`);
  const nets = new Map([...op.padNets].map(([number, request]) => [number, resolve(sync, request)]));
  const fields = new Map(op.fields);
  for (const name of ["Reference", "Value", "Footprint"]) fields.delete(name);
  const uuid = sync.uuid();
  const form = placeFootprint({
    ...ofBoard(sync),
    libText: op.libText,
    libId,
    placement: { at, angle, side },
    uuid,
    reference: ref,
    value: op.value,
    fields,
    path: op.path ?? undefined,
    sheetname: op.sheetname,
    sheetfile: op.sheetfile,
    padNets: nets,
    ...(op.flags && { flags: op.flags }),
  });
  sync.adding.add(ref);
  add(sync, "footprint", footprintKey(side, uuid), form, () => {
    sync.adding.delete(ref);
    keepApart(sync, ref);
    const added = find(sync.board, ref);
    expectAt(sync, added);
    noteNumbers(sync, added, fields);
    for (const { number, type } of added.pads) {
      if (number === "" || type === "np_thru_hole") continue;
      sync.expect.push({ kind: "pad-net", ref, pad: number, net: nets.get(number)?.net.name ?? null });
    }
  });
  sync.summary.push(`added ${ref} (${libId}) at ${at[0]}, ${at[1]}`);
}

export function removeFootprint(sync: Sync, { ref }: RemoveFootprintOp): void {
  const board = boardNow(sync);
  const footprint = find(board, ref);
  if (footprint.locked) throw new EditError(`${ref} is locked; the person removes it in KiCad, or unlocks it first.`);
  const { length } = touchingEnds(board, footprint, trackEnds(sync));
  if (length > 0)
    throw new EditError(`${ref} has copper on its pads (${plural(length, "end")}); remove it in KiCad, or keep it.`);
  const zone = zoneOnPads(board, footprint);
  if (zone !== undefined)
    throw new EditError(`${ref}'s pads are in zone ${zone}'s fill; remove it in KiCad, or keep it.`);
  const edit = new TextEdit(board.text);
  takeOff(edit, board, [footprint.node]);
  commit(sync, edit);
  const piece = pieceOf(board, footprint);
  if (piece) drawAgain(sync, piece);
  sync.summary.push(`removed ${ref} (${footprint.libId}), which has no part in the schematic`);
}

const REFERENCE = /^[A-Za-z_#][A-Za-z0-9_+\-#~]*$/;
const STOPOVER = "~sync";

export function rename(sync: Sync, { ref, to }: RenameFootprintOp): void {
  const board = boardNow(sync);
  const { node } = find(board, ref);
  if (!REFERENCE.test(to)) throw new EditError(`${to} is not a reference.`);
  if (board.footprintsNamed(to).length > 0) throw new EditError(`${to} is already on ${board.file}.`);
  const field =
    childrenOf(node, "property").find((property) => nameOf(property) === "Reference") ??
    childrenOf(node, "fp_text").find((text) => nameOf(text) === "reference");
  const value = field?.items.filter((item) => item.kind === "atom")[1];
  if (!value) throw new EditError(`${ref} has no reference field.`);
  const edit = new TextEdit(board.text);
  edit.replace(value, quote(to));
  commit(sync, edit);
  if (!to.endsWith(STOPOVER))
    sync.summary.push(`renamed ${ref.endsWith(STOPOVER) ? ref.slice(0, -STOPOVER.length) : ref} ${to}`);
}

export function setFields(sync: Sync, { ref, fields }: SetFootprintFieldsOp): void {
  checkFields(ref, fields);
  const board = boardNow(sync);
  const footprint = find(board, ref);
  const own = fieldsOf(footprint.node);
  const last = own.at(-1);
  const edit = new TextEdit(board.text);
  // What the board has so already is not told as done.
  const [set, removed]: [string[], string[]] = [[], []];
  for (const [name, value] of fields) {
    const field = own.find((field) => nameOf(field) === name);
    if (value === null) {
      if (!field || MANDATORY.includes(name)) continue;
      edit.remove(field);
      removed.push(name);
      continue;
    }
    if (field && atomsOf(field)[1] === value) continue;
    const old = field?.items.filter((item) => item.kind === "atom")[1];
    if (old) edit.replace(old, quote(value));
    else if (last) edit.insertAfter(last, addedField(name, value, placementOf(footprint), sync.uuid(), sync.style));
    set.push(name);
  }
  commit(sync, edit);
  if (set.length > 0) sync.summary.push(`set ${set.join(", ")} on ${ref}`);
  if (removed.length > 0) sync.summary.push(`removed ${removed.join(", ")} on ${ref}`);
}

export function relink(sync: Sync, { ref, ...links }: RelinkOp): void {
  const board = boardNow(sync);
  const { node } = find(board, ref);
  const edit = new TextEdit(board.text);
  for (const name of ["path", "sheetname", "sheetfile"] as const) {
    const link = links[name];
    if (link === undefined || link === null) continue;
    const old = child(node, name);
    if (!old) throw new EditError(`${ref} has no ${name} to re-link.`);
    edit.replaceList(old, L(name, str(link)));
  }
  commit(sync, edit);
  sync.summary.push(`re-linked ${ref} to its schematic symbol`);
}

/** What KiCad writes in a footprint before its attributes. */
const BEFORE_ATTR = new Set(["sheetfile", "sheetname", "path", "property", "tags", "descr"]);

export function setFlags(sync: Sync, { ref, dnp, excludeFromBom }: SetFootprintFlagsOp): void {
  const board = boardNow(sync);
  const { node } = find(board, ref);
  const flags: FootprintFlags = { dnp, excludeFromBom };
  const old = child(node, "attr");
  const attr = withFlags(old ? toForm(board.text, old) : L("attr"), flags);
  const edit = new TextEdit(board.text);
  if (old && attr.items.length > 0) edit.replaceList(old, attr);
  else if (old) edit.remove(old);
  else if (attr.items.length > 0) {
    const before = node.items.findLast((item) => item.kind === "list" && BEFORE_ATTR.has(item.name));
    if (!before) throw new EditError(`${ref} has nowhere to hold its flags.`);
    edit.insertAfter(before, attr);
  }
  commit(sync, edit);
  const had = atomsOf(old);
  const said = [
    dnp !== undefined && dnp !== had.includes("dnp") && (dnp ? "do not populate" : "populate"),
    excludeFromBom !== undefined &&
      excludeFromBom !== had.includes("exclude_from_bom") &&
      `${excludeFromBom ? "" : "not "}excluded from BOM`,
  ].filter(Boolean);
  if (said.length > 0) sync.summary.push(`set ${said.join(", ")} on ${ref}`);
}
