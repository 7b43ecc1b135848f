// A design's parts and nets, as KiCad exports them, and the last netlist of each design as long as its sheets stay
// untouched: many tools ask for it in one turn of an agent, and a large schematic takes KiCad seconds.

import type { Stats } from "node:fs";
import { stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { partNumbers } from "@gavrovesk/protocol/fabs";
import type { Netlist, NetlistNet, NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { atoms, child, children, parseSexpr, type SexprList } from "@gavrovesk/protocol/kicad/sexpr";
import { groupBy } from "@gavrovesk/protocol/lists";
import { unfittedBy } from "@gavrovesk/protocol/partvalue";
import { readFile, readOrNull, stepAfter } from "../files.js";
import { giveWay } from "../giveway.js";
import { MB } from "../run.js";
import { fromPieces, offThread, piecesOf } from "../threads.js";
import { DrawnUnits } from "./drawnunits.js";
import { type Export, withExport } from "./export.js";
import { knownNetlist, netlistFiles, netlistKey } from "./keptnetlists.js";
import { type ReadSheet, sheetFiles } from "./project.js";
import { type Kicad, keyOf } from "./register.js";
import { inScratchFolder } from "./scratch.js";
import { UndrawnParts } from "./undrawn.js";

export type { Netlist, NetlistNet, NetlistPart };

interface Kept {
  /** All that decides it, and a hash of what they hold. */
  files: readonly string[];
  key: string;
  stamp: string;
  /** A save since the files were read shows in their stamp. */
  settled: boolean;
  netlist: Promise<Netlist>;
}

export class NetlistCache {
  readonly #kicad: () => Promise<Kicad>;
  readonly #onRead: (root: string, netlist: Netlist) => void;
  readonly #last = new Map<string, Kept>();

  /** `kicad` tells which one reads the schematics now; `onRead` is called with each netlist that is exported. */
  constructor(kicad: () => Promise<Kicad>, onRead: (root: string, netlist: Netlist) => void = () => {}) {
    this.#kicad = kicad;
    this.#onRead = onRead;
  }

  /**
   * The netlist of a root schematic, by that KiCad or the one in use; exported again when a sheet
   * of its hierarchy was touched.
   */
  async get(root: string, sch: string, reader?: Kicad): Promise<Netlist> {
    const kicad = reader ?? (await this.#kicad());
    const design = [root, sch, keyOf(kicad)].join("\0");
    const last = this.#last.get(design);
    if (last?.settled && (await stampOf(last.files, statsIn(root))).text === last.stamp) return last.netlist;

    const started = Date.now();
    const sheets = readingOnce(root);
    const files = await netlistFiles(root, sch, sheets.read);
    const key = await netlistKey(kicad, root, sch, files, sheets.read);
    const { text: stamp, sureFrom } = await stampOf(files, sheets.infoOf);
    const settled = sureFrom < started;
    const same = this.#last.get(design);
    if (same?.stamp === stamp && same.key === key) {
      same.settled = settled;
      return same.netlist;
    }
    const kept: Kept = { files, key, stamp, settled, netlist: exportNetlist(kicad, root, sch, key, sheets) };
    this.#last.set(design, kept);
    kept.netlist.then(
      (netlist) => this.#onRead(root, netlist),
      () => {
        if (this.#last.get(design) === kept) this.#last.delete(design);
      },
    );
    return kept.netlist;
  }
}

/** A power symbol, or its library's copy in the sheet; PWR_FLAG names no net. */
const POWER_SYMBOL = /\(property "Reference" "#(?!FLG)[^"]*"[^"]*?\(property "Value" "([^"]+)"/g;

async function exportNetlist(
  kicad: Kicad,
  root: string,
  sch: string,
  key: string,
  { read: readSheet, forget }: SheetsOnce,
): Promise<Netlist> {
  // What the sheets tell and KiCad's netlist doesn't: the file drawn at each sheet path, those of a part's units, the
  // power symbols' values, which name their nets, and parts without a drawing.
  const supplies = new Set<string>();
  const units = new DrawnUnits();
  const undrawn = new UndrawnParts();
  const note = (file: string, data: Buffer) => {
    const text = data.toString();
    for (const [, name] of text.matchAll(POWER_SYMBOL)) supplies.add(name!);
    units.note(file, text, file === sch);
    undrawn.note(file, text, file === sch);
  };
  const sheets = await sheetFiles(root, sch, note, readSheet);
  forget();
  const asked: Export = {
    kicad,
    what: "Netlist export",
    prefix: "gavrovesk-net-",
    args: ["sch", "export", "netlist", "--format", "kicadsexpr"],
    file: join(root, sch),
    options: { timeoutMs: 120_000, maxBuffer: 16 * MB },
  };
  const read = async (file: string) => {
    const netlist = await readExported(file, sheets);
    await units.placePins(netlist, (sheet) => readFile(join(root, sheet), "utf8"));
    return nameLibraries(root, netlist);
  };
  const known = knownNetlist(key);
  const netlist = known
    ? await inScratchFolder(kicad, asked.prefix, async (folder) => {
        const file = join(folder, "output");
        await writeFile(file, known);
        return read(file);
      })
    : await withExport(asked, read);
  for (const net of netlist.nets) if (supplies.has(net.name)) net.supply = true;
  const lacking = undrawn.notIn(netlist);
  return lacking.length > 0 ? { ...netlist, undrawn: lacking } : netlist;
}

/**
 * KiCad names no library for a symbol whose copy on the sheet differs from another's; the sheet tells where it is from.
 */
async function nameLibraries(root: string, netlist: Netlist): Promise<Netlist> {
  const nameless = netlist.parts.filter(({ lib, sheet }) => lib?.startsWith(":") && sheet !== null);
  for (const [sheet, parts] of groupBy(nameless, ({ sheet }) => sheet!)) {
    const text = await readFile(join(root, sheet), "utf8");
    const copies = new Map([...text.matchAll(OWN_COPY)].map(([, name, id]) => [`:${name}`, id!]));
    for (const part of parts) part.lib = copies.get(part.lib!) ?? part.lib!;
  }
  return netlist;
}

const OWN_COPY = /\(lib_name "([^"]*)"\)\s*\(lib_id "([^"]*)"\)/g;

async function readExported(file: string, sheets: ReadonlyMap<string, string>): Promise<Netlist> {
  if ((await stat(file)).size < LARGE) {
    const steps = netlistSteps(await readFile(file, "utf8"), sheets);
    for (let step = steps.next(); ; step = steps.next()) {
      if (step.done) return step.value;
      await giveWay();
    }
  }
  const pieces = await offThread(import.meta.url, netlistInPieces, [file, sheets]);
  const parts = await fromPieces<NetlistPart>((number) => pieces.parts[number]);
  // Records that come from a thread have a prototype again.
  for (const { fields } of parts) Object.setPrototypeOf(fields, null);
  return { parts, nets: await fromPieces((number) => pieces.nets[number]) };
}

/** Threads call it. */
export async function netlistInPieces(file: string, sheets: ReadonlyMap<string, string>) {
  const { parts, nets } = parseNetlist(await readFile(file, "utf8"), sheets);
  return { parts: piecesOf(parts), nets: piecesOf(nets) };
}

/** A thread takes longer to start than a netlist of this size takes to read. */
const LARGE = MB;

type InfoOf = (file: string) => Promise<Stats | null>;

const statsIn =
  (root: string): InfoOf =>
  (file) =>
    stat(join(root, file)).catch(() => null);

/** A stamp of some files, and from when on every save of one of them changes it. */
async function stampOf(files: readonly string[], infoOf: InfoOf): Promise<{ text: string; sureFrom: number }> {
  const times = await Promise.all(files.map(infoOf));
  const stamps = times.map((info, i) => `${files[i]}:${info?.mtimeMs ?? 0}:${info?.size ?? 0}`);
  const sureFrom = Math.max(...times.map((info) => (info ? info.mtimeMs + stepAfter(info.mtimeMs) : 0)));
  return { text: stamps.join("|"), sureFrom };
}

interface SheetsOnce {
  read: ReadSheet;
  /** A file as it was just before it was read, so that no save in between goes unseen. */
  infoOf: InfoOf;
  /** Large sheets take up memory. */
  forget(): void;
}

/** A project's files, each read once: to tell which they are, what they hold, and which supplies they name. */
function readingOnce(root: string): SheetsOnce {
  const infos = new Map<string, ReturnType<InfoOf>>();
  const texts = new Map<string, ReturnType<ReadSheet>>();
  const once =
    <T>(known: Map<string, Promise<T>>, ask: (file: string) => Promise<T>) =>
    (file: string) => {
      const found = known.get(file) ?? ask(file);
      known.set(file, found);
      return found;
    };
  const infoOf = once(infos, statsIn(root));
  const text = once(texts, async (file) => {
    await infoOf(file);
    return readOrNull(join(root, file));
  });
  const read: ReadSheet = async (file) => {
    // What is done with one sheet takes a while, and with all of a large design it would hold the hub's loop.
    await giveWay();
    return text(file);
  };
  return { read, infoOf, forget: () => texts.clear() };
}

/** Reads KiCad's S-expression netlist. */
export function parseNetlist(text: string, sheets: ReadonlyMap<string, string> = new Map()): Netlist {
  const steps = netlistSteps(text, sheets);
  for (let step = steps.next(); ; step = steps.next()) if (step.done) return step.value;
}

/** So many parts or nets are read at a time, which takes some milliseconds the first time. */
const STEP = 20;

function* netlistSteps(text: string, sheets: ReadonlyMap<string, string>): Generator<void, Netlist> {
  const root = parseSexpr(text);
  if (!root) throw new Error("The netlist is not readable.");
  const tool = value(child(root, "design") ?? root, "tool");
  const major = Number(/(\d+)\./.exec(tool)?.[1] ?? 0);
  yield;
  const symbols = symbolsOf(root);
  const netlist: Netlist = { parts: [], nets: [] };
  for (const [i, comp] of children(child(root, "components") ?? root, "comp").entries()) {
    if (i % STEP === 0) yield;
    netlist.parts.push(partOf(comp, sheets, symbols));
  }
  for (const [i, net] of children(child(root, "nets") ?? root, "net").entries()) {
    if (i % STEP === 0) yield;
    netlist.nets.push(netOf(net, major));
  }
  return netlist;
}

/** The one value of a list's child, such as (ref "R1"). */
const value = (list: SexprList, name: string): string => atoms(child(list, name))[0] ?? "";

const symbolIn = (list: SexprList): string => `${value(list, "lib")}:${value(list, "part")}`;

/** What the library symbols tell of their parts, by their names. */
const symbolsOf = (root: SexprList): Map<string, Pick<NetlistPart, "prefix" | "symbol">> =>
  new Map(
    children(child(root, "libparts") ?? root, "libpart").map((symbol) => {
      const all = children(child(symbol, "fields") ?? symbol, "field");
      const fields = new Map(all.map((field) => [value(field, "name"), atoms(field)[0] ?? ""]));
      const prefix = fields.get("Reference");
      const numbers = partNumbers(fields);
      const own = { value: fields.get("Value") ?? "", numbers };
      return [symbolIn(symbol), { ...(prefix && { prefix }), ...(numbers.length > 0 && { symbol: own }) }];
    }),
  );

function partOf(
  comp: SexprList,
  sheets: ReadonlyMap<string, string>,
  symbols: ReturnType<typeof symbolsOf>,
): NetlistPart {
  // without a prototype, since a field may be called "constructor"
  const fields: Record<string, string> = Object.create(null);
  const emptyFields: string[] = [];
  for (const field of children(child(comp, "fields") ?? comp, "field")) {
    const name = value(field, "name");
    const text = atoms(field)[0] ?? "";
    if (name === "" || name === "Footprint" || text === "~") continue;
    if (text === "") emptyFields.push(name);
    else fields[name] = text;
  }
  const sheetpath = child(comp, "sheetpath") ?? comp;
  const sheetName = value(sheetpath, "names");
  const part: NetlistPart = {
    ref: value(comp, "ref"),
    value: value(comp, "value"),
    footprint: value(comp, "footprint"),
    sheet: sheets.get(sheetName) ?? null,
    fields,
    ...(emptyFields.length > 0 && { emptyFields }),
  };
  const source = child(comp, "libsource");
  const lib = source ? symbolIn(source) : ":";
  if (lib !== ":") part.lib = lib;
  Object.assign(part, symbols.get(lib));
  const properties = new Map(children(comp, "property").map((each) => [value(each, "name"), value(each, "value")]));
  Object.assign(part, unfittedBy(properties.has("dnp"), part.value, fields));
  if (properties.has("exclude_from_bom")) part.excludeFromBom = true;
  const [own = "", ...units] = atoms(child(comp, "tstamps"));
  if (own !== "") {
    const sheet = sheetpath === comp ? "/" : value(sheetpath, "tstamps") || "/";
    part.path = sheet + own;
    if (units.length > 0) part.unitPaths = units.map((unit) => sheet + unit);
    if (sheetName !== "") part.sheetName = sheetName;
    const sheetFile = properties.get("Sheetfile");
    if (sheetFile) part.sheetFile = sheetFile;
  }
  return part;
}

function netOf(net: SexprList, major: number): NetlistNet {
  return {
    name: value(net, "name"),
    // KiCad ends the classes that somebody gave a net with Default, which fills what they leave open
    netClass: value(net, "class").replace(/,Default$/, "") || null,
    nodes: children(net, "node").map((node) => {
      const pin = value(node, "pin");
      let fn = value(node, "pinfunction");
      // KiCad 10 writes the pin's number after its function
      if (major >= 10 && fn.endsWith(`_${pin}`)) fn = fn.slice(0, -pin.length - 1);
      return { ref: value(node, "ref"), pin, fn: fn || null, type: value(node, "pintype") || null };
    }),
  };
}
