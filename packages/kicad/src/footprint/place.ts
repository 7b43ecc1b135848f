/**
 * Makes the footprint that a board holds out of a library footprint's text, as KiCad's update from the schematic would
 * write it: header, fields, instance data, settings, graphics, points, pads, zones, groups and models, in that order.
 */

import { plainOrder } from "@gavrovesk/protocol/order";
import type { NmPoint } from "@gavrovesk/protocol/point";
import {
  type BoardLayers,
  DEFAULT_LAYERS,
  expandLayers,
  kiRound,
  layerId,
  mmText,
  norm180,
  norm360,
} from "../board.js";
import { type CstList, parseCst } from "../cst.js";
import { EditError } from "../errors.js";
import { fchild, isFList, type KicadExpr, type KicadItem, kw, L, str, toForm } from "../format.js";
import {
  atomText,
  childNumber,
  childText,
  compareNumbers,
  mapItems,
  mapLists,
  pointForm,
  pointOf,
  textsOf,
  withFirst,
} from "../formvalues.js";
import { strNumCmp } from "../util.js";
import { refuseNewer, refuseOlder } from "../versions.js";
import { type FootprintPlacement, Frame, setChild } from "./frame.js";
import { compareDrawn, type PlacedDrawing, placeDrawing, placeText, placeZone, pointsOf } from "./items.js";
import { type PadNetSpec, padShapeRank, placePad } from "./pads.js";

/**
 * Only `libText`, the placement, the ids, `reference`, `value`, `padNets`, `uuidGen` and `kicad`
 * are required. The fields `Reference` and `Value` come from their own members here, which win
 * over entries of the same name in `fields`.
 */
export interface PlaceFootprintInput {
  libText: string;
  /** "Library:Name". */
  libId: string;
  placement: FootprintPlacement;
  uuid: string;
  reference: string;
  value: string;
  /** Values of further fields. */
  fields?: ReadonlyMap<string, string>;
  /** The schematic symbol's instance path, and its sheet. */
  path?: string;
  sheetname?: string;
  sheetfile?: string;
  /** The symbol's footprint filters. */
  filters?: string;
  /**
   * Keyed by pad number as the library writes it, so pads that share a number share a net. A
   * number without an entry gives a pad without net lists.
   */
  padNets: ReadonlyMap<string, PadNetSpec>;
  locked?: boolean;
  placed?: boolean;
  flags?: FootprintFlags;
  /**
   * Fields kept here win over the library's fields of the same name, with position, look and uuid
   * as the board had them. Only their value can still change.
   */
  keep?: KeptForms;
  /**
   * Called once for each item, field and group that needs a new uuid. The footprint's own comes
   * from `uuid` instead.
   */
  uuidGen: () => string;
  layers?: BoardLayers;
  /**
   * Decides the syntax of the result and whether the library's items are checked for what KiCad 9
   * cannot hold.
   */
  kicad: 9 | 10;
  /**
   * Used just for fields that are neither mandatory, nor in the library, nor kept. The others
   * bring their own look.
   */
  fieldStyle?: FieldStyle;
  /**
   * Read only when a KiCad 9 board must refuse the footprint, to word the message.
   */
  board?: BoardNaming;
}

/** Attributes to set or to clear; an absent one stays as the library has it. */
export interface FootprintFlags {
  /**
   * Three states matter: true adds the word to `attr`, false takes it out, undefined leaves the
   * library's choice. Don't default these to false.
   */
  dnp?: boolean;
  excludeFromBom?: boolean;
  boardOnly?: boolean;
}

/** What a replaced footprint hands on: lists of the board, and the board's text that they lie in. */
export interface KeptForms {
  reference?: CstList;
  value?: CstList;
  fields?: readonly CstList[];
  /**
   * Written to KiCad 10 boards only; `instanceData` leaves it out for KiCad 9.
   */
  units?: CstList;
  text: string;
}

/** The look of the fields that an edit adds, in millimetres. */
export interface FieldStyle {
  width: number;
  height: number;
  thickness: number;
  italic: boolean;
  /**
   * When false, the field is written with `unlocked yes`.
   */
  upright: boolean;
}

/** How messages name the board and the KiCad of its format. */
export interface BoardNaming {
  file: string;
  kicad: string;
}

/**
 * Applies when no `fieldStyle` is given. A given style replaces it whole; the two are not merged.
 */
export const DEFAULT_FIELD_STYLE: FieldStyle = { width: 1, height: 1, thickness: 0.15, italic: false, upright: false };

/** The fields that every placed footprint carries. */
export const MANDATORY: readonly string[] = ["Reference", "Value", "Datasheet", "Description"];

/** KiCad's order of a footprint's attributes. */
export const ATTRS: readonly string[] = [
  "smd",
  "through_hole",
  "board_only",
  "exclude_from_pos_files",
  "exclude_from_bom",
  "allow_missing_courtyard",
  "dnp",
  "allow_soldermask_bridges",
];

/** What comes before KiCad 10's jumper flag in a footprint. */
const SETTINGS_BEFORE = new Set([
  "version",
  "generator",
  "generator_version",
  "layer",
  "locked",
  "placed",
  "uuid",
  "at",
  "descr",
  "tags",
  "property",
  "path",
  "sheetname",
  "sheetfile",
  "solder_mask_margin",
  "solder_paste_margin",
  "solder_paste_ratio",
  "solder_paste_margin_ratio",
  "clearance",
  "zone_connect",
  "thermal_width",
  "thermal_gap",
  "attr",
  "private_layers",
  "net_tie_pad_groups",
  "component_classes",
]);

/** The library's own header and instance data, which the board's replace. */
const REPLACED = new Set([
  "version",
  "generator",
  "generator_version",
  "layer",
  "locked",
  "placed",
  "uuid",
  "at",
  "path",
  "sheetname",
  "sheetfile",
]);

/**
 * The kinds that go through `placeDrawing` and are sorted with `compareDrawn`. A kind that is
 * absent here falls through to the settings in `placeFootprint` and is written there unturned and
 * on its library layer.
 */
export const DRAWING_KINDS: ReadonlySet<string> = new Set([
  "fp_text",
  "fp_text_box",
  "fp_line",
  "fp_rect",
  "fp_circle",
  "fp_arc",
  "fp_poly",
  "fp_curve",
  "dimension",
  "image",
  "barcode",
]);

/**
 * Works in two passes. The first brings the library's items into the board's syntax and sorts them
 * into one bucket per kind, placing each and noting its new uuid. The second writes the buckets in
 * KiCad's order. Groups and fields wait for the second pass because they need the complete uuid
 * map and the complete set of library fields.
 */
export function placeFootprint(input: PlaceFootprintInput): KicadExpr {
  const { libText, libId, placement, uuidGen } = input;
  const root = parseCst(libText);
  if (root.name !== "footprint") throw new EditError(`${libId} is not a footprint.`);
  const library = toForm(libText, root);
  const version = childNumber(library, "version");
  refuseOlder("footprint", libId, version);
  refuseNewer("footprint", libId, version);

  const k10 = input.kicad === 10;
  const layers = input.layers ?? DEFAULT_LAYERS;
  // One frame serves the whole footprint, so its items are all turned, moved and mirrored alike.
  const frame = new Frame(placement, k10, layers.copper);

  const head: KicadExpr[] = [];
  // A repeated field name keeps the place of its first occurrence but the content of its last.
  const libraryFields = new Map<string, KicadExpr>();
  const settings: KicadExpr[] = [];
  const drawings: PlacedDrawing[] = [];
  const points: PlacedPoint[] = [];
  const pads: PlacedPad[] = [];
  const zones: PlacedZone[] = [];
  const groups: KicadExpr[] = [];
  const tail: KicadExpr[] = [];

  /** The new uuid of each item that is written, by its uuid in the library. */
  const renamed = new Map<string, string>();
  // Must run for each item that a group could hold, since `placeGroups` finds members only through
  // `renamed`. An item without a uuid in the library still gets a new one, but no entry in the
  // map.
  const fresh = (item: KicadExpr): string => {
    const uuid = uuidGen();
    const old = childText(item, "uuid");
    if (old) renamed.set(old, uuid);
    return uuid;
  };

  // The first item is the library's own name, which `libId` replaces. `asRead` comes first, so
  // that the syntax step sees shapes with their fill settled.
  const items = inBoardSyntax(library.items.slice(1).flatMap(asRead), libId, k10, input.board);
  for (const item of items) {
    if (!isFList(item) || REPLACED.has(item.name)) continue;
    if (DRAWING_KINDS.has(item.name)) {
      // A hidden text is skipped before `fresh`, so it has no entry in `renamed` and drops out of
      // its group's members too.
      if (item.name === "fp_text" && childText(item, "hide") === "yes") continue;
      // The uuid must be drawn before it is known whether the drawing is written at all. If it is
      // not, its entry is taken back, or a group would list a member that does not exist.
      const drawn = placeDrawing(item, frame, fresh(item));
      if (drawn) drawings.push(drawn);
      else renamed.delete(childText(item, "uuid") ?? "");
      continue;
    }
    switch (item.name) {
      case "descr":
      case "tags":
        head.push(item);
        break;
      case "property": {
        const name = atomText(item.items[0]) ?? "";
        // The filters are written from the input by `instanceData`; copying the library's as well
        // would give the property twice.
        if (name !== "ki_fp_filters" && name !== "Footprint") libraryFields.set(name, item);
        break;
      }
      case "solder_paste_ratio":
        settings.push({ ...item, name: "solder_paste_margin_ratio" });
        break;
      case "pad": {
        // The pad number is the key. `placePad` gives no net to pads with an empty number or of
        // type `np_thru_hole`, even if one is found here.
        const net = input.padNets.get(atomText(item.items[0]) ?? "");
        pads.push(placedPad(placePad(item, frame, fresh(item), net)));
        break;
      }
      case "zone":
        zones.push(placedZone(placeZone(item, frame, fresh(item), layers)));
        break;
      case "point":
        points.push(placedPoint(placePoint(item, frame, fresh(item))));
        break;
      case "group":
        // Only collected here: a group may name items that stand after it, whose new uuids are not
        // known yet.
        groups.push(item);
        break;
      case "embedded_fonts":
        if (!tail.some(({ name }) => name === item.name)) tail.push(item);
        break;
      case "embedded_files":
      case "model":
        tail.push(item);
        break;
      case "attr": {
        const attr = input.flags ? withFlags(item, input.flags) : item;
        // Clearing flags can empty the list: `(attr dnp)` with `dnp: false` leaves no words, and
        // then no `attr` is written.
        if (attr.items.length > 0) settings.push(attr);
        break;
      }
      default:
        settings.push(item);
    }
  }
  // A library without `attr` needs one only if a flag is set to true; clearing a flag that is not
  // there changes nothing. The new list goes before the first of the three names in `after`, or at
  // the end of the settings if none is there.
  if (!settings.some((item) => item.name === "attr") && input.flags && Object.values(input.flags).includes(true)) {
    const after = ["private_layers", "net_tie_pad_groups", "duplicate_pad_numbers_are_jumpers"];
    const place = settings.findIndex((item) => after.includes(item.name));
    settings.splice(place < 0 ? settings.length : place, 0, withFlags(L("attr"), input.flags));
  }
  // Put first, so that it stands before embedded files and models.
  if (!tail.some((item) => item.name === "embedded_fonts")) tail.unshift(L("embedded_fonts", kw("no")));

  const fields = placeFields(input, libraryFields, frame);
  return L(
    "footprint",
    str(libId),
    input.locked && L("locked", kw("yes")),
    input.placed && L("placed", kw("yes")),
    L("layer", str(frame.back ? "B.Cu" : "F.Cu")),
    L("uuid", str(input.uuid)),
    footprintAt(frame),
    ...head,
    ...fields,
    ...instanceData(input),
    ...settings,
    ...drawings.sort(compareDrawn).map(({ form }) => form),
    ...points.sort(comparePoints).map(({ form }) => form),
    ...pads.sort(comparePads).map(({ form }) => form),
    ...zones.sort(compareZones).map(({ form }) => form),
    ...placeGroups(groups, renamed, fresh),
    ...tail,
  );
}

/**
 * The fill that a shape gets when it names none. Kinds that are missing here, such as lines and
 * arcs, pass through `asRead` without a fill.
 */
const CLOSED = new Map([
  ["rect", "no"],
  ["circle", "no"],
  ["poly", "yes"],
]);

/** How KiCad 8 wrote whether a shape is filled. */
const FILLS_8 = new Map([
  ["none", "no"],
  ["solid", "yes"],
]);

/**
 * A library item as KiCad reads it. Some libraries come from scripts, which leave out or add what KiCad never would.
 */
function asRead(item: KicadItem): KicadItem | KicadItem[] {
  // For example, an `fp_poly` without `fill` gets `(fill yes)`, an `fp_rect` with `(fill none)`
  // gets `(fill no)`, and `(fill yes)` or a hatch stays as it is, because `FILLS_8` does not know
  // the word.
  if (!isFList(item)) return item;
  if (item.name === "descr" || item.name === "tags") return textsOf(item)[0] === "" ? [] : item;
  if (item.name === "pad") {
    // Some pads have a number made of two quote characters. It becomes the empty number, so the
    // pad is treated as unnumbered and gets no net. The shapes in a custom pad's `primitives` get
    // their usual fill in the same way as drawings.
    const numbered = atomText(item.items[0]) === '""' ? withFirst(item, "") : item;
    return mapLists(numbered, (child) => (child.name === "primitives" ? mapLists(child, asRead) : child));
  }
  // Strips the prefix, so `fp_poly` and a pad's `gr_poly` both look up `poly`.
  const usual = CLOSED.get(item.name.replace(/^[fg][pr]_/, ""));
  const own = childText(item, "fill");
  const fill = own === undefined ? usual : FILLS_8.get(own);
  if (!usual || !fill) return item;
  // Copied first because `setChild` changes the list that it is given.
  const filled = { ...item, items: [...item.items] };
  setChild(filled, L("fill", kw(fill)), ["layer", "layers", "uuid"]);
  return filled;
}

/** A footprint's own `at`: an angle of zero is not written. */
export function footprintAt(frame: Frame): KicadExpr {
  const angle = norm180(frame.angle);
  return pointForm("at", frame.at, angle === 0 ? undefined : angle);
}

/** The mandatory fields, the library's, the kept ones, and those that only the values name. */
function placeFields(input: PlaceFootprintInput, library: Map<string, KicadExpr>, frame: Frame): KicadExpr[] {
  // For each name, a kept field wins over the library's, and that over a default one. With `Tol`
  // in the library and values for `Tol` and `MPN`, the result is the four mandatory fields, then
  // `Tol` with its new value, then `MPN` made by `addedField`.
  const { keep, placement, uuidGen } = input;
  const kept = new Map<string, KicadExpr>();
  for (const list of keep ? [keep.reference, keep.value, ...(keep.fields ?? [])] : []) {
    if (!list) continue;
    const field = toForm(keep!.text, list);
    kept.set(atomText(field.items[0]) ?? "", field);
  }
  // A copy, since names are deleted from it below. `Reference` and `Value` are set last so that
  // they override entries in `fields`.
  const values = new Map(input.fields);
  values.set("Reference", input.reference).set("Value", input.value);

  const fields: KicadExpr[] = [];
  // The set keeps first occurrences, which puts the mandatory fields in front and names each field
  // once.
  for (const name of new Set([...MANDATORY, ...library.keys(), ...kept.keys()])) {
    let field = kept.get(name);
    if (!field) {
      const own = library.get(name) ?? (MANDATORY.includes(name) ? defaultField(name, frame.k10) : undefined);
      if (!own) continue;
      // Library and default fields are in the library's frame and must be placed. Kept ones lie in
      // the board's frame already, and placing them would turn them twice.
      field = placeText(own, frame, uuidGen());
    }
    const value = values.get(name);
    // Item 0 is the name and item 1 the value. Without a given value the text stays, so a
    // library's datasheet survives.
    fields.push(value === undefined ? field : { ...field, items: field.items.with(1, str(value)) });
    // What remains after the loop are the names that no source had a field for.
    values.delete(name);
  }
  for (const [name, value] of values) fields.push(addedField(name, value, placement, uuidGen(), input.fieldStyle));
  return fields;
}

/**
 * Empty strings count as absent: no list is written for them.
 */
function instanceData({ filters, path, sheetname, sheetfile, keep, kicad }: PlaceFootprintInput): KicadExpr[] {
  const data: KicadExpr[] = [];
  if (filters) data.push(L("property", kw("ki_fp_filters"), str(filters)));
  if (path) data.push(L("path", str(path)));
  if (sheetname) data.push(L("sheetname", str(sheetname)));
  if (sheetfile) data.push(L("sheetfile", str(sheetfile)));
  if (kicad === 10 && keep?.units) data.push(toForm(keep.text, keep.units));
  return data;
}

/** Groups with their new uuid and those members that are written. A group may hold one that is listed after it. */
function placeGroups(
  groups: KicadExpr[],
  renamed: ReadonlyMap<string, string>,
  fresh: (item: KicadExpr) => string,
): KicadExpr[] {
  // All groups get their uuids before any members are looked up. `fresh` fills the same map that
  // `renamed` reads, so a group can find one that comes later.
  const uuids = groups.map(fresh);
  return groups.map((group, i) =>
    mapItems(group, (item) => {
      if (!isFList(item)) return item;
      if (item.name === "uuid") return L("uuid", str(uuids[i]!));
      if (item.name !== "members") return item;
      // Members without a new uuid are left out. The rest are sorted by their new uuids, so the
      // library's order is not kept.
      const members = textsOf(item).flatMap((old) => renamed.get(old) ?? []);
      return L("members", ...members.sort(plainOrder).map(str));
    }),
  );
}

/** Lists of KiCad 10's footprints that keep KiCad 9 from reading a board at all, by what they stand for. */
const BEYOND_9 = new Map([
  ["barcode", "barcodes"],
  ["radius", "rounded rectangles"],
  ["backdrill", "backdrilled pads"],
  ["tertiary_drill", "backdrilled pads"],
  ["front_post_machining", "countersunk pads"],
  ["back_post_machining", "countersunk pads"],
  ["die_delay", "pad delays"],
]);
const HATCHES = new Set(["hatch", "reverse_hatch", "cross_hatch"]);

/** KiCad 10's footprint editor writes on every pad that its tenting is the board's, which boards take for granted. */
const isBoardTenting = (list: KicadItem): boolean =>
  isFList(list) &&
  list.name === "tenting" &&
  list.items.length > 0 &&
  list.items.every((face) => isFList(face) && textsOf(face)[0] === "none");

/**
 * Looks at the item and the lists directly inside it, no deeper. Tenting counts only in KiCad 10's
 * form, with a list for each face; KiCad 9's plain words pass.
 */
function beyond9(item: KicadExpr): string[] {
  return [item, ...item.items.filter(isFList)].flatMap((list) => {
    if (list.name === "tenting" && list.items.some(isFList)) return "pad tenting";
    if (list.name === "fill" && HATCHES.has(textsOf(list)[0] ?? "")) return "hatched shapes";
    return BEYOND_9.get(list.name) ?? [];
  });
}

/** The library's items in the board's syntax; refuses what a KiCad 9 board cannot hold. */
export function inBoardSyntax(
  library: readonly KicadItem[],
  libId: string,
  k10: boolean,
  board: BoardNaming = { file: "the board", kicad: "KiCad 9" },
): KicadItem[] {
  // Has to happen before `beyond9` looks at the pads, or every pad that merely repeats the board's
  // tenting would make a KiCad 9 board refuse the footprint.
  const items = library.map((item) =>
    isFList(item) ? { ...item, items: item.items.filter((list) => !isBoardTenting(list)) } : item,
  );
  if (k10) {
    const changed = items.map((item) =>
      isFList(item) && item.name === "fp_text_box" && !fchild(item, "knockout")
        ? { ...item, items: [...item.items, L("knockout", kw("no"))] }
        : item,
    );
    const flag = "duplicate_pad_numbers_are_jumpers";
    if (!changed.some((item) => isFList(item) && item.name === flag)) {
      // The flag goes before the first list that is not known to precede it: with `descr`, `attr`,
      // `fp_line` and `pad` it lands between `attr` and `fp_line`. If all lists precede it, it
      // goes to the end.
      const place = changed.findIndex((item) => isFList(item) && !SETTINGS_BEFORE.has(item.name));
      changed.splice(place < 0 ? changed.length : place, 0, L(flag, kw("no")));
    }
    return changed;
  }

  // Reasons are collected over the whole footprint, so that the message names each of them once
  // instead of stopping at the first.
  const beyond = new Set<string>();
  const changed = items.flatMap((item): KicadItem[] => {
    if (!isFList(item)) return [item];
    for (const thing of beyond9(item)) beyond.add(thing);
    switch (item.name) {
      case "duplicate_pad_numbers_are_jumpers":
        // Only a set flag is a reason to refuse. An unset one says nothing that KiCad 9 would
        // miss, so the list is just dropped.
        if (textsOf(item)[0] === "yes") beyond.add("jumper pads");
        return [];
      case "jumper_pad_groups":
        beyond.add("jumper pad groups");
        return [];
      case "point":
        // Reference points are left out of a KiCad 9 board without a refusal.
        return [];
      case "property":
      case "fp_text":
        return [withThickness(item)];
      case "fp_text_box":
        if (childText(item, "knockout") === "yes") beyond.add("knocked-out text boxes");
        return [mapItems(item, (child) => (isFList(child) && child.name === "knockout" ? [] : child))];
      default:
        return [item];
    }
  });
  if (beyond.size > 0) {
    throw new EditError(
      `${libId} uses ${[...beyond].join(" and ")}, which ${board.file} cannot hold: it is in ${board.kicad}’s format. ` +
        "Choose another footprint, or save the board in KiCad 10 first (KiCad 9 can’t open it after that).",
    );
  }
  return changed;
}

/** A text as KiCad 9 writes it: KiCad 8 and 10 leave out the usual thickness of its strokes. */
function withThickness(text: KicadExpr): KicadExpr {
  // Goes down through `effects` to `font`. A text without either list stays as it is, and a
  // thickness that is already there is kept.
  return mapLists(text, (effects) => {
    if (effects.name !== "effects") return effects;
    return mapLists(effects, (font) => {
      if (font.name !== "font" || fchild(font, "thickness")) return font;
      const full = { ...font, items: [...font.items] };
      // The names are those that must follow the thickness, so it is put in front of them.
      setChild(full, L("thickness", kw("0.15")), ["bold", "italic", "color"]);
      return full;
    });
  });
}

/** An `attr` list with its flags set, in KiCad's order. */
export function withFlags(attr: KicadExpr, flags: FootprintFlags): KicadExpr {
  // Being a set, it also removes repeated words. For example, `(attr dnp smd)` with `dnp: false`
  // and `excludeFromBom: true` becomes `(attr smd exclude_from_bom)`.
  const words = new Set(textsOf(attr));
  for (const [word, on] of [
    ["dnp", flags.dnp],
    ["exclude_from_bom", flags.excludeFromBom],
    ["board_only", flags.boardOnly],
  ] as const) {
    if (on === true) words.add(word);
    else if (on === false) words.delete(word);
  }
  const known = ATTRS.filter((word) => words.has(word));
  // Words that `ATTRS` does not know are kept, after the known ones and in their own order.
  const others = [...words].filter((word) => !ATTRS.includes(word));
  return L("attr", ...known, ...others);
}

/** A field as the update from the schematic adds it: hidden, on the fab layer, at the footprint's origin. */
export function addedField(
  name: string,
  value: string,
  placement: FootprintPlacement,
  uuid: string,
  style: FieldStyle = DEFAULT_FIELD_STYLE,
): KicadExpr {
  // The field is written in the board's terms directly, without a `Frame`, so the back layer, the
  // mirrored text and the angle must be chosen here.
  const back = placement.side === "back";
  // Rounds to whole nanometres before writing: 0.15 mm becomes 150000.
  const mm = (length: number) => kw(mmText(kiRound(length * 1e6)));
  const font = L(
    "font",
    L("size", mm(style.height), mm(style.width)),
    L("thickness", mm(style.thickness)),
    style.italic && L("italic", kw("yes")),
  );
  return L(
    "property",
    str(name),
    str(value),
    pointForm("at", [0, 0], norm360(placement.angle)),
    !style.upright && L("unlocked", kw("yes")),
    L("layer", str(back ? "B.Fab" : "F.Fab")),
    L("hide", kw("yes")),
    L("uuid", str(uuid)),
    L("effects", font, back && L("justify", kw("mirror"))),
  );
}

/** A mandatory field that the library lacks, as KiCad creates it in the library's frame. */
export function defaultField(name: string, k10: boolean): KicadExpr {
  // Has no uuid and always lies on the front, because `placeFields` passes it through `placeText`
  // like a library field. It writes the thickness for KiCad 9 itself, as `withThickness` has only
  // seen the library's own items.
  return L(
    "property",
    str(name),
    str(""),
    pointForm("at", [0, 0], 0),
    L("layer", str("F.Fab")),
    L("hide", kw("yes")),
    L("effects", L("font", L("size", kw("1.27"), kw("1.27")), !k10 && L("thickness", kw("0.15")))),
  );
}

// What KiCad orders a footprint's pads, zones and reference points by.

export interface PlacedPad {
  number: string;
  /**
   * Position, then size, then the rank of the shape, compared in this order.
   */
  geometry: number[];
  layers: number[];
  uuid: string;
  form: KicadExpr;
}

export function placedPad(form: KicadExpr): PlacedPad {
  // Taken from the placed pad, so position and layers are those on the board and not the
  // library's. Build the key only after `placePad`.
  const geometry = [...pointOf(fchild(form, "at")), ...pointOf(fchild(form, "size")), padShapeRank(form)];
  return {
    number: atomText(form.items[0]) ?? "",
    geometry,
    layers: layerIds(expandLayers(textsOf(fchild(form, "layers")))),
    uuid: childText(form, "uuid") ?? "",
    form,
  };
}

/**
 * The number decides first, and the uuid only between pads that agree in all else. Such twins can
 * change order when they get new uuids.
 */
export const comparePads = (a: PlacedPad, b: PlacedPad): number =>
  strNumCmp(a.number, b.number) ||
  compareNumbers(a.geometry, b.geometry) ||
  compareLayers(a.layers, b.layers) ||
  plainOrder(a.uuid, b.uuid);

export interface PlacedZone {
  priority: number;
  layers: number[];
  outline: NmPoint[];
  uuid: string;
  form: KicadExpr;
}

/**
 * Accepts a single `layer` as well as `layers`, and takes the outline from the first `polygon`.
 */
export function placedZone(form: KicadExpr): PlacedZone {
  const polygon = fchild(form, "polygon");
  return {
    priority: childNumber(form, "priority"),
    layers: layerIds(textsOf(fchild(form, "layers") ?? fchild(form, "layer"))),
    outline: pointsOf(polygon && fchild(polygon, "pts")),
    uuid: childText(form, "uuid") ?? "",
    form,
  };
}

/**
 * Lower priorities come first. Outlines are compared by their number of corners before their
 * coordinates.
 */
export const compareZones = (a: PlacedZone, b: PlacedZone): number =>
  a.priority - b.priority ||
  compareLayers(a.layers, b.layers) ||
  a.outline.length - b.outline.length ||
  compareNumbers(a.outline.flat(), b.outline.flat()) ||
  plainOrder(a.uuid, b.uuid);

export interface PlacedPoint {
  at: NmPoint;
  layer: number;
  uuid: string;
  form: KicadExpr;
}

/**
 * A point without a layer counts as on `F.Fab`, the same fallback that `placePoint` uses.
 */
export const placedPoint = (form: KicadExpr): PlacedPoint => ({
  at: pointOf(fchild(form, "at")),
  layer: layerId(childText(form, "layer") ?? "F.Fab"),
  uuid: childText(form, "uuid") ?? "",
  form,
});

export const comparePoints = (a: PlacedPoint, b: PlacedPoint): number =>
  compareNumbers(a.at, b.at) || a.layer - b.layer || plainOrder(a.uuid, b.uuid);

/**
 * Sorted by id, so the order in which a pad or zone lists its layers does not affect its place.
 */
const layerIds = (names: string[]): number[] => names.map(layerId).sort((a, b) => a - b);
/**
 * The length decides when one list begins with the other: `[0, 2]` comes before `[0, 2, 5]`.
 */
const compareLayers = (a: number[], b: number[]): number => compareNumbers(a, b) || a.length - b.length;

/** Places one of KiCad 10's reference points. */
function placePoint(point: KicadExpr, frame: Frame, uuid: string): KicadExpr {
  // The old uuid is removed and the new one added at the end, so a point that had none gets one
  // too.
  const placed = mapItems(point, (item) => {
    if (!isFList(item)) return item;
    if (item.name === "at") return pointForm("at", frame.board(...pointOf(item)));
    if (item.name === "layer") return withFirst(item, frame.layer(textsOf(item)[0] ?? "F.Fab"));
    return item.name === "uuid" ? [] : item;
  });
  placed.items.push(L("uuid", str(uuid)));
  return placed;
}
