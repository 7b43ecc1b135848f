// The operations on parts: place, move, set_fields and set_flags.

import { atomsOf, type CstList, child, childrenOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import { L } from "../format.js";
import {
  angleAt,
  asCalled,
  embeddedName,
  fieldName,
  firstAtom,
  instanceRefs,
  ownRefs,
  pointAt,
  properties,
  USUAL_FIELDS,
  unitAndStyle,
  uuidOf,
} from "../schematic.js";
import { hiddenField, insertLibSymbol, moveItem, sheetSyntax, writeField } from "../sheetitems.js";
import { isPower } from "../swap/sheetindex.js";
import { isNumbered, numberOf } from "../util.js";
import { type ValueText, valueTexts } from "../valuetexts.js";
import {
  type Call,
  commit,
  everyName,
  findSymbol,
  referenceField,
  sheetNow,
  shownName,
  spot,
  type Units,
  unitsEverywhere,
  unitsOf,
} from "./call.js";
import { embeddable, placedSymbol, savedTurn } from "./embed.js";
import { fieldValue, firstNumber, nextRef, refLike } from "./numbering.js";
import { noteMove } from "./trace.js";
import type { MoveOp, PlaceOp, SetFieldsOp, SetFlagsOp } from "./types.js";

const NO_REFERENCE_FIELD = "Change references by annotating, not as a field.";

export function place(call: Call, op: PlaceOp): void {
  const lib = embeddedCopy(call, op.lib);
  const unit = op.unit ?? 1;
  const units = childrenOf(lib, "symbol").map((drawing) => unitAndStyle(drawing)?.[0] ?? 0);
  if (unit > Math.max(1, ...units)) throw new EditError(`${op.lib} has no unit ${unit}.`);
  const fields = new Map(Object.entries(op.fields ?? {}));
  if (fields.has("Reference")) throw new EditError(NO_REFERENCE_FIELD);

  if (op.ref && /[\s/,"()]|^\d+$/.test(op.ref))
    throw new EditError(
      `“${op.ref}” can’t be a reference: give one such as C12, for the sheet’s first use if it has several.`,
    );

  const uuid = call.uuid();
  const prefix = (properties(lib).get("Reference") ?? "U").replace(/[\d?]+$/, "");
  const wanted = op.ref && isNumbered(op.ref) ? op.ref : undefined;
  const base = op.ref?.replace(wanted ? /\d+$/ : /\?+$/, "") || prefix;
  const sibling = wanted && op.unit !== undefined ? unitsLacking(call, wanted, op.lib, unit) : undefined;
  if (wanted && call.used.has(wanted) && !sibling && isDrawn(call, wanted))
    throw new EditError(`${wanted} is already used in this project.`);
  if (wanted) call.used.add(wanted);

  let first: string | undefined;
  const refs = call.paths.map((path, i) => {
    const existing = sibling?.onSheet && instanceRefs(sibling.sym).find((use) => use.path === path)?.reference;
    if (existing && (existing === wanted || unitsLacking(call, existing, op.lib, unit))) return existing;
    if (first && !existing) return refLike(call.before, first, call.paths[0]!, path, call.used);
    const next = i === 0 && wanted && !existing ? wanted : nextRef(base, call.used, firstNumber(call.before, path));
    if (i === 0) first = next;
    return next;
  });

  const form = placedSymbol(lib, {
    libId: op.lib,
    at: { x: op.at[0], y: op.at[1] },
    rotation: op.rotation ?? 0,
    mirror: op.mirror,
    unit,
    uuid,
    value: op.value,
    footprint: op.footprint,
    fields: sibling ? new Map([...properties(sibling.sym), ...fields]) : fields,
    settings: sibling && settings(sibling.sym),
    project: call.project.name,
    instances: call.paths.map((path, i) => ({ path, reference: refs[i]! })),
    pinUuid: call.uuid,
    syntax: call.syntax,
  });
  call.waiting.push({ uuid, form: () => form });
  call.unsettled.add(uuid);
  if (op.as !== undefined) call.handles.set(op.as, uuid);
  call.placed.push({ handle: op.as, refs, uuid });
  call.summary.push(`placed ${op.lib} as ${refs.join(" / ")} at ${spot(op.at)}`);
}

/**
 * The sheet's own copy of a library symbol, embedded now when it has none. A copy that outlived its last part gives
 * way, as it would have at KiCad's next save: the part may have been deleted so that its symbol could be corrected.
 */
function embeddedCopy(call: Call, libId: string): CstList {
  const known = call.embedded.get(libId) ?? embeddedNow(call, libId);
  call.embedded.set(libId, known);
  return known;
}

function embeddedNow(call: Call, libId: string): CstList {
  const there = call.sheet.libSymbol(libId);
  const symbol = call.context.library.get(libId);
  if (there && (!symbol || call.sheet.symbols().some((placed) => embeddedName(placed) === libId))) return there;
  if (!symbol) throw new EditError(`The symbol ${libId} was not found in the installed libraries.`);
  if (there) {
    const removal = new TextEdit(call.sheet.text);
    removal.remove(there);
    commit(call, removal);
  }
  const edit = new TextEdit(call.sheet.text);
  insertLibSymbol(call.sheet, edit, embeddable(symbol));
  commit(call, edit);
  return call.sheet.libSymbol(libId)!;
}

interface Sibling {
  sym: CstList;
  onSheet: boolean;
}

/**
 * The unit of a placed part whose fields a further unit takes, when that unit may join it: every symbol that carries
 * the reference draws the same library symbol, and none draws this unit. A symbol on the call's own sheet is preferred,
 * since it knows the part's reference in each use of the sheet.
 */
function unitsLacking(call: Call, ref: string, libId: string, unit: number): Sibling | undefined {
  const found: (Sibling & { unit: number })[] = [];
  for (const file of call.project.sheets.keys()) {
    const onSheet = file === call.sheet.file;
    const sheet = sheetNow(call, file);
    const carriers = sheet.symbols().filter((sym) => firstAtom(sym, "lib_id") !== "" && mentions(sym, ref));
    if (carriers.length === 0) continue;
    const paths = onSheet ? call.paths : call.project.instancePaths(file);
    if (paths.length === 0) continue;
    for (const sym of carriers) {
      if (!ownRefs(sym, paths).includes(ref)) continue;
      const use = instanceRefs(sym).find((entry) => entry.reference === ref && paths.includes(entry.path));
      found.push({ sym, onSheet, unit: use?.unit ?? numberOf(atomsOf(child(sym, "unit"))[0], 1) });
    }
  }
  if (found.some((other) => firstAtom(other.sym, "lib_id") !== libId || other.unit === unit)) return undefined;
  return found.sort((a, b) => Number(b.onSheet) - Number(a.onSheet) || a.unit - b.unit)[0];
}

/** Whether a symbol has the reference still: the call may have deleted the part. */
const isDrawn = (call: Call, ref: string) =>
  [...call.project.sheets.keys()].some((file) =>
    sheetNow(call, file)
      .symbols()
      .some((sym) => mentions(sym, ref)),
  );

function mentions(sym: CstList, ref: string): boolean {
  return referenceField(sym) === ref || instanceRefs(sym).some((use) => use.reference === ref);
}

/** What KiCad keeps alike in all units of a part, beside the fields. */
function settings(sym: CstList): Map<string, string> {
  const names = ["exclude_from_sim", "in_bom", "on_board", "in_pos_files", "dnp"];
  return new Map(
    names.flatMap((name) =>
      atomsOf(child(sym, name))
        .slice(0, 1)
        .map((value) => [name, value] as const),
    ),
  );
}

export function move(call: Call, op: MoveOp): void {
  const sym = unitToMove(call, op);
  const edit = new TextEdit(call.sheet.text);
  const mirror = child(sym, "mirror");
  const before = angleAt(sym);
  const turn = savedTurn(op.rotation ?? before, atomsOf(mirror)[0]);
  if (op.rotation !== undefined && op.rotation !== before) call.unsettled.add(uuidOf(sym));
  moveItem(edit, sym, op.at[0], op.at[1], turn.rotation);
  if (mirror && turn.mirror !== atomsOf(mirror)[0]) edit.replaceList(mirror, L("mirror", turn.mirror));
  noteMove(call, sym);
  commit(call, edit);
  const which = op.unit === undefined ? "" : `unit ${op.unit} of `;
  call.summary.push(`moved ${which}${shownName(call, op.target)} to ${spot(op.at)}`);
}

const unitIn = (sym: CstList): number => numberOf(firstAtom(sym, "unit"), 1);

/** Each unit stands for itself: none is taken for the part. */
function unitToMove(call: Call, { target, unit }: MoveOp): CstList {
  const units = unitsOf(call, target);
  if (units.length < 2 && unit === undefined) return findSymbol(call, target);
  const found = units.find((sym) => unitIn(sym) === unit);
  if (found) return found;
  const places = units.map((sym) => {
    const { x, y } = pointAt(sym);
    return `${unitIn(sym)} at ${spot([x, y])}`;
  });
  if (places.length === 0) return findSymbol(call, target);
  const told = `${target} has ${places.length > 1 ? "units" : "unit"} ${places.join(", ")} on ${call.sheet.file}`;
  throw new EditError(`${told}: say which one moves (unit).`);
}

/**
 * Changes every unit of a part, since KiCad's netlist takes fields and flags from the lowest one, wherever that is
 * drawn. Answers the end of the summary line.
 */
function changeUnits(call: Call, target: string, change: (edit: TextEdit, sym: CstList, on: Units) => void): string {
  const units = unitsEverywhere(call, findSymbol(call, target));
  for (const on of units) {
    const edit = new TextEdit(on.sheet.text);
    for (const sym of on.symbols) change(edit, sym, on);
    commit(call, edit, on.sheet.file);
  }
  return `on ${everyName(call, target, units)}`;
}

export function setFields(call: Call, { target, fields: given }: SetFieldsOp): void {
  const asked = asCalled(findSymbol(call, target), given);
  const texts = new Map<string, ValueText>();
  const [set, removed] = [new Set<string>(), new Set<string>()];
  const where = changeUnits(call, target, (edit, sym, { sheet }) => {
    if ("Value" in asked && isPower(sheet, sym)) noteMove(call, sym, sheet.file);
    const fields = new Map(childrenOf(sym, "property").map((field) => [fieldName(field), field]));
    const last = childrenOf(sym, "property").at(-1);
    const repeating = asked.Value ? valueTexts(sym, asked.Value) : [];
    const following = repeating.filter(({ name }) => !Object.hasOwn(asked, name));
    for (const text of following) texts.set(text.name, text);
    const followed = following.flatMap(({ name, to }) => (to === null ? [] : [[name, to] as const]));
    for (const [name, value] of [...Object.entries(asked), ...followed]) {
      if (name === "Reference") throw new EditError(NO_REFERENCE_FIELD);
      const field = fields.get(name);
      if (value === null) {
        // what every symbol has can be changed, not removed
        if (!field || USUAL_FIELDS.includes(name)) continue;
        edit.remove(field);
        removed.add(name);
      } else if (field) {
        if (fieldValue(sym, name)?.value === value) continue;
        set.add(name);
        writeField(edit, field, value, sheetSyntax(sheet));
      } else if (last) {
        edit.insertAfter(last, hiddenField(name, value, pointAt(sym), sheetSyntax(sheet)));
        set.add(name);
      }
    }
  });
  const names = Object.keys(asked);
  const kept = names.filter((name) => asked[name] === null && USUAL_FIELDS.includes(name));
  const absent = names.filter((name) => asked[name] === null && !removed.has(name) && !kept.includes(name));
  const same = names.filter((name) => asked[name] !== null && !set.has(name));
  const own = names.filter((name) => set.has(name));
  if (own.length > 0) call.summary.push(`set ${own.join(", ")} ${where}`);
  if (removed.size > 0) call.summary.push(`removed ${[...removed].join(", ")} ${where}`);
  if (same.length > 0) call.summary.push(`${same.join(", ")} ${same.length > 1 ? "were" : "was"} so already ${where}`);
  if (absent.length > 0) call.summary.push(`no ${absent.join(", ")} to remove ${where}`);
  if (kept.length > 0)
    call.summary.push(`left ${kept.join(", ")} as before ${where}, which no part is without: "" empties a field`);
  for (const { name, from, to } of texts.values())
    call.summary.push(
      to === null
        ? `the sheet still shows ${from} (${name}) beside ${target}: set that field, too`
        : `${name} of ${target} repeated the value, and follows it: ${from} → ${to}`,
    );
}

export function setFlags(call: Call, op: SetFlagsOp): void {
  const wanted = (["dnp", "in_bom", "on_board"] as const).flatMap((name) =>
    op[name] === undefined ? [] : [{ name, word: op[name] ? "yes" : "no" }],
  );
  const set = new Set<string>();
  const where = changeUnits(call, op.target, (edit, sym, { paths }) => {
    for (const { name, word } of wanted) {
      const list = child(sym, name);
      if (!list) throw new EditError(`${op.target} has no ${name} setting to change.`);
      const atom = list.items.find((item) => item.kind === "atom");
      if (!atom || atom.value === word) continue;
      edit.replace(atom, word);
      set.add(name);
    }
    if (op.on_board === false) for (const ref of ownRefs(sym, paths)) call.nets.move(ref);
  });
  if (wanted.length === 0) throw new EditError("set_flags needs dnp, in_bom or on_board.");
  for (const isNew of [true, false]) {
    const told = wanted.filter(({ name }) => set.has(name) === isNew).map(({ name, word }) => `${name} ${word}`);
    if (told.length > 0) call.summary.push(`${isNew ? "set" : "already"} ${told.join(", ")} ${where}`);
  }
}
