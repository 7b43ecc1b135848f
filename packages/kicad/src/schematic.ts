// Reads KiCad schematics: one sheet file, every sheet of a project, and the transform that carries a placed symbol's
// library drawing onto the sheet. Library coordinates have y upward, sheet coordinates y downward. Two points are the
// same point when their keys are equal; never compare raw numbers.

import { PAPER } from "@gavrovesk/protocol/kicad/paper";
import { pinNumbers } from "@gavrovesk/protocol/kicad/pins";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { round4 } from "@gavrovesk/protocol/rounding";
import { atomsOf, type CstAtom, type CstList, child, childrenOf, parseCst, readOnce } from "./cst.js";
import { childFile, sheetNames, sheetUses, withVariables } from "./hierarchy.js";
import { numberOf, once } from "./util.js";

export interface SheetPoint {
  x: number;
  y: number;
}

export interface SymbolPin {
  number: string;
  name: string;
  /** The electrical type: "input", "passive", "power_in" … */
  type: string;
  /** Where the pin connects, in sheet coordinates. */
  at: SheetPoint;
  /** Unit vector from the connection point away from the symbol's body. */
  out: SheetPoint;
  /** How far it is drawn from there, up to the body: not at all when it is hidden. */
  length: number;
}

export interface SubSheet {
  uuid: string;
  name: string;
  /** The child sheet's file as the parent writes it; `SchematicProject.drawnBy` gives its path in the project. */
  file: string;
  node: CstList;
}

/** One use of a placed symbol. KiCad keeps those of other projects too; `InstanceRef.path` tells them apart. */
export interface InstanceRef {
  project: string;
  path: string;
  reference: string;
  unit: number;
}

/** The kinds of top-level items in the order in which KiCad saves them; `sheetitems.ts` tells which it mixes. */
export const TYPE_ORDER: readonly string[] = [
  "version",
  "generator",
  "generator_version",
  "uuid",
  "paper",
  "title_block",
  "lib_symbols",
  "bus_alias",
  "rectangle",
  "circle",
  "arc",
  "bezier",
  "polyline",
  "text",
  "text_box",
  "junction",
  "no_connect",
  "bus_entry",
  "wire",
  "bus",
  "image",
  "label",
  "global_label",
  "hierarchical_label",
  "netclass_flag",
  "symbol",
  "sheet",
  "sheet_instances",
  "embedded_fonts",
];

/** One `.kicad_sch` file. It never changes: an edit makes a new one from the new text. */
export class SheetFile {
  readonly root: CstList;

  /** `file` is the path relative to the project folder, with "/" separators. */
  constructor(
    readonly file: string,
    readonly text: string,
  ) {
    this.root = parseCst(text);
    if (this.root.name !== "kicad_sch") throw new Error(`${file} is not a KiCad schematic`);
  }

  get version(): number {
    return numberOf(atomsOf(child(this.root, "version"))[0]);
  }

  get uuid(): string {
    return firstAtom(this.root, "uuid");
  }

  get libSymbols(): CstList | undefined {
    return child(this.root, "lib_symbols");
  }

  /** The embedded library symbol filed under exactly this name. */
  libSymbol(libId: string): CstList | undefined {
    return embedded(this).get(libId);
  }

  /** The embedded library symbol that a placed symbol draws. */
  placedLib(sym: CstList): CstList | undefined {
    return this.libSymbol(embeddedName(sym));
  }

  symbols(): CstList[] {
    return childrenOf(this.root, "symbol");
  }

  /**
   * The placed symbols of which the sheet has no drawing, as when an old project came without one of its libraries.
   * KiCad shows "??" for them, and leaves them out of the netlist, the bill of materials and ERC.
   */
  undrawn(): CstList[] {
    return this.symbols().filter((sym) => !this.placedLib(sym));
  }

  sheets(): SubSheet[] {
    const version = Number(firstAtom(this.root, "version") || Number.NaN);
    return childrenOf(this.root, "sheet").map((node) => {
      const fields = childrenOf(node, "property").map((property) => {
        const [key = "", value = ""] = fieldAtoms(property).map((atom) => atom.value);
        return { key, value, id: Number(firstAtom(property, "id") || Number.NaN) };
      });
      const { name, file10: file } = sheetNames(version, fields);
      return { uuid: firstAtom(node, "uuid"), name, file, node };
    });
  }

  /** What connects at each point: wire ends, labels, junctions, no-connect flags, pins and sheet pins. */
  connectionPoints(): ReadonlyMap<string, string[]> {
    return connections(this);
  }

  /** Every straight piece of every wire. */
  segments(): [SheetPoint, SheetPoint][] {
    return childrenOf(this.root, "wire").flatMap((wire) => pieces(wirePoints(wire)));
  }
}

const connections = once((sheet: SheetFile) => {
  const points = new Map<string, string[]>();
  const add = (at: SheetPoint, what: string) => {
    const k = key(at);
    const there = points.get(k);
    if (there) there.push(what);
    else points.set(k, [what]);
  };
  for (const wire of childrenOf(sheet.root, "wire")) for (const point of wirePoints(wire)) add(point, "wire");
  for (const kind of ["label", "global_label", "hierarchical_label", "junction", "no_connect"])
    for (const item of childrenOf(sheet.root, kind))
      add(pointAt(item), kind.endsWith("label") ? `${kind} ${head(item).first}` : kind);
  for (const sym of sheet.symbols()) {
    const lib = sheet.placedLib(sym);
    if (!lib) continue;
    const ref = properties(sym).get("Reference") ?? "?";
    for (const pin of symbolPins(sym, lib)) add(pin.at, `pin ${ref}.${pin.number}`);
  }
  for (const sub of childrenOf(sheet.root, "sheet"))
    for (const { name, at } of portsOf(sub)) add(at, `sheet pin ${name}`);
  return points;
});

const embedded = once((sheet: SheetFile) => {
  const symbols = sheet.libSymbols ? childrenOf(sheet.libSymbols, "symbol") : [];
  return new Map(symbols.map((symbol) => [atomsOf(symbol)[0], symbol] as const).reverse());
});

/** Every sheet of one project. */
export class SchematicProject {
  readonly sheets = new Map<string, SheetFile>();

  /**
   * `name` is the `.kicad_pro` file's name without its extension; `texts` maps each sheet's file to its text;
   * `variables` are the project's text variables, which the names of sheet files may hold; `busAliases` those of its
   * buses' short names that KiCad 10 keeps in the project file, with their members. Older ones keep them in the sheets.
   */
  constructor(
    readonly name: string,
    readonly rootFile: string,
    texts: ReadonlyMap<string, string>,
    readonly variables: ReadonlyMap<string, string> = new Map([["PROJECTNAME", name]]),
    readonly busAliases: ReadonlyMap<string, string[]> = new Map(),
  ) {
    for (const [file, text] of texts) this.sheets.set(file, new SheetFile(file, text));
    if (!this.sheets.has(rootFile)) throw new Error(`the root sheet ${rootFile} is missing`);
  }

  sheet(file: string): SheetFile {
    const sheet = this.sheets.get(file);
    if (!sheet) throw new Error(`no sheet ${file} in this project`);
    return sheet;
  }

  /** The project path of the file that a sheet on the sheet file `parent` draws; "" for none. */
  drawnBy(parent: string, { file }: SubSheet): string {
    return file && childFile(parent, withVariables(file, this.variables));
  }

  /**
   * One path per use of the file in the hierarchy, in the order of their page numbers, as KiCad lists and numbers them;
   * none for a file that the root doesn't reach.
   */
  instancePaths(file: string): string[] {
    const root = { file: this.rootFile, uuid: this.sheet(this.rootFile).uuid };
    const sheetsIn = (at: string) =>
      (this.sheets.get(at)?.sheets() ?? []).map((sub) => ({ ...sub, file: this.drawnBy(at, sub) }));
    const uses = sheetUses(root, sheetsIn);
    const pages = new Map<string, string>();
    for (const { uuidPath, sheet } of uses) {
      const above = uuidPath.slice(0, uuidPath.lastIndexOf("/"));
      pages.set(uuidPath, sheet ? `${pages.get(above)} ${pageOf(sheet.node, above)}` : "");
    }
    return uses
      .filter((use) => use.file === file)
      .map(({ uuidPath }) => uuidPath)
      .sort((a, b) => naturalOrder(pages.get(a)!, pages.get(b)!));
  }

  /** Every reference in the files, those of other projects included: a new one must clash with none. */
  usedRefs(): Set<string> {
    const refs = new Set<string>();
    for (const sheet of this.sheets.values())
      for (const sym of sheet.symbols()) {
        for (const use of instanceRefs(sym)) refs.add(use.reference);
        refs.add(properties(sym).get("Reference") ?? "");
      }
    refs.delete("");
    return refs;
  }
}

/** The id of a sheet's own, by its file's text or the first kilobyte of it. It stays as the file is renamed. */
export const sheetId = (text: string): string | undefined =>
  /^[^(]*\(kicad_sch(?:\s*\([^()]*\))*?\s*\(uuid "?([^")\s]+)/.exec(text)?.[1];

/** A point's identity: both coordinates with four decimals. */
export function key(point: SheetPoint): string {
  return `${fixed4(point.x)},${fixed4(point.y)}`;
}

export function pointOfKey(text: string): SheetPoint {
  const [x = 0, y = 0] = text.split(",").map(Number);
  return { x, y };
}

function fixed4(value: number): string {
  let text = texts.get(value);
  if (text === undefined) {
    text = value.toFixed(4);
    if (text === "-0.0000") text = "0.0000";
    if (texts.size > 50_000) texts.clear();
    texts.set(value, text);
  }
  return text;
}

/** Nearly all items lie on a grid, so the same few numbers come again and again. */
const texts = new Map<number, string>();

/** The name under which the sheet embeds what a placed symbol draws: its `lib_name`, when it has one. */
export const embeddedName = (sym: CstList): string => head(sym).embedded;

/** What all items of a sheet are asked for after each change. */
const head = readOnce((item) => ({
  first: atomsOf(item)[0] ?? "",
  unit: numberOf(atomsOf(child(item, "unit"))[0], 1),
  uuid: firstAtom(item, "uuid"),
  embedded: atomsOf(child(item, "lib_name"))[0] ?? firstAtom(item, "lib_id"),
}));

export const uuidOf = (item: CstList): string => head(item).uuid;

/** The names and places of a sheet symbol's pins. */
const portsOf = readOnce((sheet) =>
  childrenOf(sheet, "pin").map((pin) => ({ name: atomsOf(pin)[0] ?? "", at: pointAt(pin) })),
);

/** The fields of a symbol or sheet by name. */
export const properties: (item: CstList) => ReadonlyMap<string, string> = readOnce((item) => {
  const fields = new Map<string, string>();
  for (const property of childrenOf(item, "property")) {
    const [name, value] = fieldAtoms(property).map((atom) => atom.value);
    if (name !== undefined) fields.set(name, value ?? "");
  }
  return fields;
});

/** A field's name and value. KiCad 10 writes the bare word `private` before those that netlist and board leave out. */
export function fieldAtoms(field: CstList): CstAtom[] {
  const atoms = field.items.filter((item) => item.kind === "atom");
  return isPrivate(field) ? atoms.slice(1) : atoms;
}

export const fieldName = (field: CstList): string => fieldAtoms(field)[0]?.value ?? "";

/** The fields that KiCad gives every symbol. */
export const USUAL_FIELDS: readonly string[] = ["Reference", "Value", "Footprint", "Datasheet", "Description"];

/**
 * Fields to set, by the names that a part has them under: "mpn" beside its "MPN" would be a further field, and the part
 * would still be bought by the old one.
 */
export function asCalled<Value>(symbol: CstList, fields: Readonly<Record<string, Value>>): Record<string, Value> {
  const names = [...properties(symbol).keys()];
  const called = (name: string): string => {
    const alike = names.includes(name) ? [] : names.filter((own) => own.toLowerCase() === name.toLowerCase());
    return alike.length === 1 && !Object.hasOwn(fields, alike[0]!) ? alike[0]! : name;
  };
  return Object.fromEntries(Object.entries(fields).map(([name, value]) => [called(name), value]));
}

/** Whether KiCad knows a field, which is no one's own then. */
export const isKicadField = (name: string): boolean => USUAL_FIELDS.includes(name) || name.startsWith("ki_");

export function isPrivate({ items: [first] }: CstList): boolean {
  return first?.kind === "atom" && !first.quoted && first.value === "private";
}

/** The transform from library points to sheet points: turned first, mirrored second. */
export function orientation(at: SheetPoint, angle: number, mirror?: string): (point: SheetPoint) => SheetPoint {
  const radians = (angle * Math.PI) / 180;
  const c = round9(Math.cos(radians));
  const s = round9(Math.sin(radians));
  return (point) => {
    const dx = point.x * c - point.y * s;
    const dy = -point.x * s - point.y * c;
    return {
      x: round4(mirror === "y" ? at.x - dx : at.x + dx),
      y: round4(mirror === "x" ? at.y - dy : at.y + dy),
    };
  };
}

function round9(value: number): number {
  return Math.round(value * 1e9) / 1e9;
}

/** The `orientation` of a placed symbol. */
export function placement(sym: CstList): (point: SheetPoint) => SheetPoint {
  return orientation(pointAt(sym), angleAt(sym), atomsOf(child(sym, "mirror"))[0]);
}

/** The graphics and pins of one unit and body style, those common to all units or styles included. */
export function unitItems(lib: CstList, unit: number, style = 1): CstList[] {
  return childrenOf(lib, "symbol")
    .filter((drawing) => {
      const [ofUnit, ofStyle] = unitAndStyle(drawing) ?? [0, 0];
      return (ofUnit === 0 || ofUnit === unit) && (ofStyle === 0 || ofStyle === style);
    })
    .flatMap((drawing) => drawing.items.filter((item) => item.kind === "list"));
}

/** The unit and body style that a unit drawing's name ends in (R_0_1); 0 is common to all. */
export function unitAndStyle(drawing: CstList): [unit: number, style: number] | undefined {
  const end = /_(\d+)_(\d+)$/.exec(atomsOf(drawing)[0] ?? "");
  return end ? [Number(end[1]), Number(end[2])] : undefined;
}

/** The pins that a placed symbol shows, where it shows them. */
export function symbolPins(sym: CstList, lib: CstList, unit: number = head(sym).unit): readonly SymbolPin[] {
  const known = pinsKept(sym);
  const drawing = pinsKept(lib);
  if (known.drawing !== drawing || known.unit !== unit)
    Object.assign(known, { drawing, unit, pins: readPins(sym, lib, unit) });
  return known.pins;
}

/**
 * The pins that a symbol showed when last asked, and of which drawing; a library symbol's own
 * entry stands for its drawing.
 */
const pinsKept = readOnce((): { drawing?: object; unit?: number; pins: SymbolPin[] } => ({ pins: [] }));

/** KiCad 8 and earlier have a mere word for it. */
function isHiddenPin(pin: CstList): boolean {
  const hide = child(pin, "hide");
  return hide ? atomsOf(hide)[0] !== "no" : atomsOf(pin).includes("hide");
}

function readPins(sym: CstList, lib: CstList, unit: number): SymbolPin[] {
  const place = placement(sym);
  return unitItems(lib, unit, bodyStyle(sym, lib))
    .filter((item) => item.name === "pin")
    .map((pin) => {
      const point = pointAt(pin);
      const angle = (angleAt(pin) * Math.PI) / 180;
      const at = place(point);
      const toward = place({ x: point.x + Math.cos(angle), y: point.y + Math.sin(angle) });
      const dx = toward.x - at.x;
      const dy = toward.y - at.y;
      const length = Math.hypot(dx, dy) || 1;
      return {
        number: firstAtom(pin, "number"),
        name: firstAtom(pin, "name"),
        type: atomsOf(pin)[0] ?? "",
        at,
        out: { x: round4(-dx / length), y: round4(-dy / length) },
        length: isHiddenPin(pin) ? 0 : numberOf(firstAtom(pin, "length")),
      };
    });
}

/** The body style a placed symbol is drawn in (2 is De Morgan's); 1 when its library symbol has no such drawing. */
function bodyStyle(sym: CstList, lib: CstList): number {
  const style = numberOf(atomsOf(child(sym, "body_style") ?? child(sym, "convert"))[0], 1);
  return childrenOf(lib, "symbol").some((drawing) => unitAndStyle(drawing)?.[1] === style) ? style : 1;
}

/** Every use of a placed symbol, those in other projects included. */
export const instanceRefs: (sym: CstList) => readonly InstanceRef[] = readOnce((sym) =>
  childrenOf(child(sym, "instances") ?? sym, "project").flatMap((project) =>
    childrenOf(project, "path").map((path) => ({
      project: atomsOf(project)[0] ?? "",
      path: atomsOf(path)[0] ?? "",
      reference: firstAtom(path, "reference"),
      unit: numberOf(atomsOf(child(path, "unit"))[0], 1),
    })),
  ),
);

/** The page number of a sheet on a sheet that is used at a path. */
const pageOf = (sheet: CstList, path: string): string =>
  childrenOf(child(sheet, "instances") ?? sheet, "project")
    .flatMap((project) => childrenOf(project, "path"))
    .flatMap((use) => (atomsOf(use)[0] === path ? firstAtom(use, "page") : []))
    .at(-1) ?? "";

/**
 * The references a placed symbol has in this project, given its sheet's instance paths, and in the order of these.
 * KiCad goes by the path alone: a renamed project keeps its old name above it, and a sheet copied from another project
 * keeps that one's references. The Reference field counts only for a symbol without an entry for this project.
 */
export function ownRefs(sym: CstList, paths: readonly string[]): string[] {
  const uses = instanceRefs(sym);
  const refs = paths.flatMap((path) => uses.flatMap((use) => (use.path === path ? use.reference : [])));
  return refs.length > 0 ? refs : [properties(sym).get("Reference") ?? ""];
}

/** The reference of a placed symbol in one use of its sheet. */
export function refAt(sym: CstList, path: string | undefined): string {
  return instanceRefs(sym).find((use) => use.path === path)?.reference ?? properties(sym).get("Reference") ?? "?";
}

/** The net of a drawn pin, which the netlist knows by each of its numbers. `pinNets` has the nets by REF.PIN. */
export function netOfPin(pinNets: ReadonlyMap<string, string>, ref: string, number: string): string | undefined {
  return pinNets.get(`${ref}.${pinNumbers(number)[0]}`);
}

/** An item's `at` point; missing coordinates are 0. */
export const pointAt: (item: CstList) => SheetPoint = readOnce((item) => {
  const [x, y] = atomsOf(child(item, "at"));
  return { x: numberOf(x), y: numberOf(y) };
});

/** The size of a sheet's paper, in mm. */
export function paperOf(root: CstList): readonly [width: number, height: number] {
  const [name = "A4", ...more] = atomsOf(child(root, "paper"));
  const own = [numberOf(more[0]), numberOf(more[1])] as const;
  const [width, height] = name === "User" ? own : (PAPER.get(name) ?? PAPER.get("A4")!);
  return more.includes("portrait") ? [height, width] : [width, height];
}

/** What the title block of KiCad's own drawing sheet takes of the paper's lower right corner, in mm. */
export const TITLE_BLOCK = { width: 120, height: 45 };

/** An item's turn, in degrees. */
export const angleAt = (item: CstList): number => numberOf(atomsOf(child(item, "at"))[2]);

/** A wire's points, which stand in its `pts` list or directly in the wire. */
export const wirePoints: (wire: CstList) => readonly SheetPoint[] = readOnce((wire) =>
  childrenOf(child(wire, "pts") ?? wire, "xy").map((xy) => {
    const [x, y] = atomsOf(xy);
    return { x: numberOf(x), y: numberOf(y) };
  }),
);

/** The straight pieces of a line through these points. */
export function pieces(points: readonly SheetPoint[]): [SheetPoint, SheetPoint][] {
  return points.slice(1).map((to, i) => [points[i]!, to]);
}

/** The first atom of an item's list of that name, "" when missing. */
export function firstAtom(item: CstList, name: string): string {
  return atomsOf(child(item, name))[0] ?? "";
}
