// What the schematic tests share: whole designs read from disk, and KiCad's netlist of them.
import { readFileSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { atomsOf, type CstList, child, childrenOf, parseCst, textOf } from "@gavrovesk/kicad/cst";
import { childFile } from "@gavrovesk/kicad/hierarchy";
import type { EditExpectation, LibrarySymbolText } from "@gavrovesk/kicad/ops";
import { firstAtom, SchematicProject, SheetFile } from "@gavrovesk/kicad/schematic";
import { netlistText, SYMBOLS } from "../../../testing/kicad.js";

export interface Design {
  dir: string;
  root: string;
  project: SchematicProject;
}

/** A root sheet with every sheet below it. */
export function readDesign(rootPath: string): Design {
  const dir = dirname(rootPath);
  const root = basename(rootPath);
  const texts = new Map<string, string>();
  const read = (file: string) => {
    if (texts.has(file)) return;
    const text = readFileSync(join(dir, file), "utf8");
    texts.set(file, text);
    for (const sub of new SheetFile(file, text).sheets()) read(childFile(file, sub.file));
  };
  read(root);
  return { dir, root, project: new SchematicProject(root.replace(/\.kicad_sch$/, ""), root, texts) };
}

export function writeSheets(design: Design, files: ReadonlyMap<string, string>): Design {
  for (const [file, text] of files) writeFileSync(join(design.dir, file), text);
  const texts = new Map([...design.project.sheets].map(([file, sheet]) => [file, files.get(file) ?? sheet.text]));
  return { ...design, project: new SchematicProject(design.project.name, design.root, texts) };
}

export interface Netlist {
  /** Reference to fields, "Value" and the flags `dnp` and `exclude_from_bom` among them. */
  parts: Map<string, Map<string, string>>;
  /** REF.PIN to net name. */
  pins: Map<string, string>;
  nets: Map<string, string[]>;
}

export function netlistOf(design: Design): Netlist {
  const root = parseCst(netlistText(join(design.dir, design.root)));
  const parts = new Map<string, Map<string, string>>();
  for (const comp of childrenOf(child(root, "components")!, "comp")) {
    const fields = new Map([["Value", firstAtom(comp, "value")]]);
    for (const field of childrenOf(child(comp, "fields") ?? comp, "field"))
      fields.set(firstAtom(field, "name"), atomsOf(field)[0] ?? "");
    for (const property of childrenOf(comp, "property"))
      fields.set(firstAtom(property, "name"), firstAtom(property, "value"));
    parts.set(firstAtom(comp, "ref"), fields);
  }
  const pins = new Map<string, string>();
  const nets = new Map<string, string[]>();
  for (const net of childrenOf(child(root, "nets")!, "net")) {
    const name = firstAtom(net, "name");
    const on = childrenOf(net, "node").map((node) => `${firstAtom(node, "ref")}.${firstAtom(node, "pin")}`);
    nets.set(name, on);
    for (const pin of on) pins.set(pin, name);
  }
  return { parts, pins, nets };
}

/** The promises of an edit that KiCad's netlist breaks. */
export function broken(expect: readonly EditExpectation[], netlist: Netlist): EditExpectation[] {
  return expect.filter((promise) => {
    if (promise.kind === "part") return !netlist.parts.has(promise.ref);
    if (promise.kind === "no-part") return netlist.parts.has(promise.ref);
    if (promise.kind === "carry") return false;
    const net = netlist.pins.get(`${promise.ref}.${promise.pin}`);
    if (promise.kind === "pin-unconnected")
      return net !== undefined && netlist.nets.get(net)!.length > (promise.stack?.length ?? 1);
    if (!promise.anyName && net?.slice(net.lastIndexOf("/") + 1) !== promise.net) return true;
    return promise.beside !== undefined && netlist.pins.get(promise.beside) !== net;
  });
}

const libraries = new Map<string, { text: string; symbols: Map<string, CstList> }>();

function libraryOf(nickname: string) {
  let library = libraries.get(nickname);
  if (!library) {
    const text = readFileSync(join(SYMBOLS, `${nickname}.kicad_sym`), "utf8");
    const symbols = new Map(childrenOf(parseCst(text), "symbol").map((symbol) => [atomsOf(symbol)[0]!, symbol]));
    library = { text, symbols };
    libraries.set(nickname, library);
  }
  return library;
}

export const symbolNames = (nickname: string) => [...libraryOf(nickname).symbols.keys()];

/** Installed library symbols with those they derive from, by "Lib:Name". */
export function librarySymbols(...libIds: string[]): Map<string, LibrarySymbolText> {
  return new Map(
    libIds.map((libId) => {
      const [nickname = "", name = ""] = libId.split(":");
      const { text, symbols } = libraryOf(nickname);
      const chain: string[] = [];
      for (let symbol = symbols.get(name); symbol; symbol = symbols.get(firstAtom(symbol, "extends")))
        chain.push(textOf(text, symbol));
      if (!chain[0]) throw new Error(`no symbol ${libId} in KiCad's libraries`);
      return [libId, { libId, text: chain[0], ancestors: chain.slice(1) }];
    }),
  );
}

/** An empty sheet as this KiCad writes it. */
export function emptySheet(major: number): string {
  const version = major >= 10 ? 20260306 : 20250114;
  return `(kicad_sch
	(version ${version})
	(generator "eeschema")
	(generator_version "${major}.0")
	(uuid "b1f3c2a0-7d44-4d0c-9a55-0c3f3d1e6a11")
	(paper "A0")
	(lib_symbols)
	(sheet_instances
		(path "/"
			(page "1")
		)
	)
	(embedded_fonts no)
)
`;
}
