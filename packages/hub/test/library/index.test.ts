import { closeSync, mkdirSync, openSync, rmSync, statSync, utimesSync, writeFileSync, writeSync } from "node:fs";
import { join } from "node:path";
import { LibraryIndex } from "@gavrovesk/hub/library/index";
import { modelExists, modelState } from "@gavrovesk/hub/library/models";
import { symbolTextPins } from "@gavrovesk/hub/library/scan";
import { LibraryService } from "@gavrovesk/hub/library/service";
import { librarySymbol, symbolIn, whyNoFootprint } from "@gavrovesk/hub/library/tables";
import { projectFolders } from "@gavrovesk/hub/library/used";
import Database from "better-sqlite3";
import { expect, it, onTestFinished, vi } from "vitest";
import { scratch } from "../../../../testing/kicad.js";
import { fields, libTable, put, symbol } from "./fixtures.js";

function service(roots: string[], usedExclude: string[] = [], home = scratch("home")) {
  const inspector = () => Promise.reject(new Error("Nothing is drawn here."));
  const made = new LibraryService({
    home,
    kicad: async () => null,
    projects: () => roots,
    inspector,
    scope: "projects",
    usedExclude,
  });
  onTestFinished(() => made.close());
  return made;
}

const library = (...symbols: string[]) => `(kicad_symbol_lib (symbol_lib "x")\n${symbols.join("\n")})`;
const REGULATOR = symbol("LM317", 'Régulateur (1.5 A, \\"TO-220\\"', [10, 2], [2, 1]).replace(
  /(?=\(symbol "U_1)/,
  '(property "Footprint" "P:TO-220") ',
);
const DERIVED = '(symbol "LM317L" (extends "LM317"))';

/** A design in hw/ with a library of each kind. */
function project(): string {
  const root = scratch("project");
  put(join(root, "hw"), {
    "a.kicad_pro": "{}",
    "sym-lib-table": libTable("sym", { Own: "own.kicad_sym", Gone: "gone.kicad_sym", Idle: "idle.kicad_sym" }),
    "fp-lib-table": libTable("fp", { Own: "own.pretty" }),
    "own.kicad_sym": library(symbol("XLM317", "lm317 lm317 to"), REGULATOR, DERIVED, symbol("R_1"), symbol("R")),
    "own.pretty/file.kicad_mod": `(module QFN_4x4mm_P0.5mm (descr "Flat") (pad 1 smd) (pad 1 smd) (pad 2 thru_hole) (pad "" smd) (pad 3 np_thru_hole) (pad 4 smd (layers F.Paste)) (model "\${KIPRJMOD}/m.wrl"))`,
    "own.pretty/broken.kicad_mod": "(footprint",
    "m.step": "",
  });
  return root;
}

it("offers a project what its own KiCad has, and each part once, though another has a library of the same name", async () => {
  const [first, second] = [project(), project()];
  put(join(second, "hw"), { "fp-lib-table": libTable("fp", { Own: "own.pretty", Other: "other.pretty" }) });
  put(join(second, "hw/other.pretty"), { "o.kicad_mod": '(module QFN_other (descr "Flat") (pad 1 smd))' });
  const made = service([first, second]);
  await made.refresh();
  const found = async (own: string | null) => {
    const { symbols, footprints } = await made.search("LM317", null, 12, own);
    const qfns = (await made.search("QFN", null, 12, own)).footprints;
    return [[...symbols, ...footprints], qfns].map((hits) => hits.map(({ lib, name }) => `${lib}:${name}`));
  };
  const symbols = ["Own:LM317", "Own:LM317L", "Own:XLM317"];
  expect(await found(first)).toEqual([symbols, ["Own:QFN_4x4mm_P0.5mm"]]);
  for (const own of [second, null])
    expect(await found(own)).toEqual([symbols, ["Other:QFN_other", "Own:QFN_4x4mm_P0.5mm"]]);
});

it("finds what was typed first, and takes no word for a pattern", async () => {
  const made = service([project()]);
  expect(await made.search("lm317", null)).toMatchObject({ symbols: [], progress: { state: "indexing" } });
  await made.refresh();
  const { index } = made;
  expect(index.progress).toEqual({ state: "idle", done: 3, total: 3, symbols: 5, footprints: 1, error: null });
  for (const [query, names] of Object.entries({
    lm317: ["LM317", "LM317L", "XLM317"],
    "lm317 ég": ["LM317", "LM317L"],
    '"TO-220"': ["LM317", "LM317L"],
    "XLM-317": ["XLM317"],
    r: ["R", "R_1"],
    _: ["R_1"],
    "%": [],
    "lm3* OR NEAR(": [],
    "lm\u000031": [],
    "  ": [],
  }))
    expect([query, index.searchSymbols(query).map(({ name }) => name)]).toEqual([query, names]);
  expect(index.searchSymbols("LM317")[0]).toMatchObject({ pins: 3, units: 2, datasheet: "", power: false });
  expect(index.searchSymbols("LM317L")[0], "what it derives from has it").toMatchObject({ footprint: "P:TO-220" });
  expect(index.searchFootprints("qfn 0.5")).toMatchObject([
    { name: "QFN_4x4mm_P0.5mm", pads: 2, smd: true, tht: true, pitch: 0.5 },
  ]);
  expect(index.symbolsStartingWith("r_")).toEqual([{ lib: "Own", name: "R_1" }]);
});

it("offers first what has as many pads as a number says, and reads a maker's comma as a point", async () => {
  const root = project();
  const block = (name: string, pads: number) =>
    `(module ${name} (descr "Terminal block") ${Array.from({ length: pads }, (_, i) => `(pad ${i + 1} thru_hole)`).join(" ")})`;
  put(join(root, "hw/own.pretty"), {
    "a.kicad_mod": block("Block_12", 12),
    "b.kicad_mod": block("Block_02", 2),
    "c.kicad_mod": '(module MKDS-1,5-3 (descr "Phoenix") (pad 1 thru_hole) (pad 2 thru_hole) (pad 3 thru_hole))',
  });
  const made = service([root]);
  await made.refresh();
  const found = (query: string) => made.index.searchFootprints(query).map(({ pads }) => pads);
  expect([found("terminal 2"), found("terminal 12")]).toEqual([[2, 12], [12]]);
  expect([found("phoenix MKDS-1.5"), found("mkds 1.5")]).toEqual([[3], [3]]);
});

it("offers for a conversion first what is said to do it, and last what the voltage would destroy", async () => {
  const root = project();
  const said = {
    UP1: "3.3V Step-Up Converter, 12 V to go",
    FIVE: "Step-Down Converter, fixed 5V output, 3-40V input",
    ADJ: "Buck Converter, adjustable output",
    LOW: "Step-Down Converter, fixed 3.3V output, 2.5V–5.5Vin",
    HLK: "AC/DC converter module 3V3",
    ISO: "Isolated DC/DC converter, 9-36V input voltage, 3.3V output",
    AP: "2A, 1.1MHz Buck DC/DC Converter, fixed 3.3V output voltage",
  };
  const own = Object.entries(said).map(([name, description]) => symbol(name, description));
  put(join(root, "hw"), { "own.kicad_sym": library(...own) });
  const made = service([root]);
  await made.refresh();
  const found = (query: string) => made.index.searchSymbols(query).map(({ name }) => name);
  expect(found("12 V to 3.3 V converter").slice(0, 3)).toEqual(["AP", "ISO", "ADJ"]);
  expect(found("3 V to 3.3 V converter")[0]).toBe("UP1");
});

it("follows the files, and never answers for a name from a row that is out of date", async () => {
  const [root, other] = [project(), scratch("other")];
  const [folder, made] = [join(root, "hw"), service([root, other])];
  const { index } = made;
  await made.refresh();
  expect(await index.cutSymbol(join(folder, "own.kicad_sym"), "LM317L")).toEqual({
    text: DERIVED,
    ancestors: [REGULATOR],
  });
  expect(await librarySymbol("Own:LM317", index, other, null)).toBeNull();

  put(folder, { "own.kicad_sym": library(symbol("New"), DERIVED, REGULATOR) });
  expect(await index.symbol("Own", "LM317")).toEqual({ text: REGULATOR, ancestors: [] });
  expect(await librarySymbol("Own:New", index, folder, null)).not.toBeNull();
  await made.refresh();
  expect(index.hasSymbol("Own", "New")).toBe(false);
  await made.refresh(true);
  expect(index.progress).toMatchObject({ total: 1, symbols: 3 });
  expect(index.searchSymbols("XLM317")).toEqual([]);

  put(folder, { "sym-lib-table": libTable("sym", { Renamed: "own.kicad_sym" }) });
  rmSync(join(folder, "own.pretty"), { recursive: true });
  await made.refresh(true);
  expect([index.hasSymbol("Own", "New"), index.hasSymbol("Renamed", "New")]).toEqual([false, true]);
  await made.refresh(true);
  expect(index.progress).toMatchObject({ total: 0, symbols: 3, footprints: 0 });
});

it("keeps its rows between runs, drops those of another schema, and may be closed while it works", async () => {
  const home = scratch("home");
  const made = service([project()], [], home);
  await made.refresh();
  const file = join(home, "library.sqlite");
  const reopened = () => {
    const index = new LibraryIndex(file);
    const refresh = index.refresh(new Promise(setImmediate).then(() => []));
    index.close();
    return refresh.then(() => index.progress);
  };
  expect(await reopened()).toMatchObject({ state: "idle", symbols: 5 });
  new Database(file).exec("UPDATE meta SET value = '3'").close();
  expect(await reopened()).toMatchObject({ symbols: 0 });
});

it("makes a damaged index anew, and holds up nothing meanwhile", async () => {
  const home = scratch("home");
  const file = join(home, "library.sqlite");
  writeFileSync(file, "no database at all".repeat(500));
  const root = project();
  const made = service([root], [], home);
  await made.refresh();
  expect(made.index.progress).toMatchObject({ symbols: 5, error: null });

  // A page in its middle is lost while the hub has it open.
  const said = vi.spyOn(console, "error").mockImplementation(() => {});
  made.index.close();
  const after = service([root], [], home);
  const { size } = statSync(file);
  const bytes = openSync(file, "r+");
  writeSync(bytes, Buffer.alloc(size - 4096, 7), 0, size - 4096, 4096);
  closeSync(bytes);
  const own = join(root, "hw/own.kicad_sym");
  expect(await symbolIn(own, "R", after.index)).toMatchObject({ text: expect.stringContaining('"R"') });
  expect((await after.search("LM317", null)).symbols).toEqual([]);
  expect(said).toHaveBeenCalledWith(expect.stringContaining("is damaged, so it is made anew"));
  await after.refresh();
  expect((await after.search("LM317", null)).symbols).not.toEqual([]);
});

it("tells a lost 3D model from KiCad's own, which are not installed", async () => {
  const variables = new Map([
    ["KICAD10_3DMODEL_DIR", join(scratch("kicad"), "none")],
    ["KIPRJMOD", "/hw"],
  ]);
  const own = `\${KICAD10_3DMODEL_DIR}/R.3dshapes/R_0402.step`;
  expect(await modelState([own], variables)).toBe("unknown");
  expect(await modelState([own, `\${KIPRJMOD}/case.step`], variables)).toBe("missing");
  const old = `\${KISYS3DMOD}/R.3dshapes/R_0402.step`;
  variables.set("KISYS3DMOD", variables.get("KICAD10_3DMODEL_DIR")!);
  expect(await modelState([old], variables), "an older footprint's").toBe("unknown");
  variables.set("KICAD10_3DMODEL_DIR", scratch("models"));
  expect(await modelState([own], variables)).toBe("missing");
});

it("judges parts and libraries without an index", async () => {
  const folder = join(project(), "hw");
  const made = service([]);
  const part = (lib: string, footprint: string, own = {}) => ({
    ref: "U1",
    value: "",
    sheet: null,
    lib,
    footprint,
    fields: own,
  });
  const parts = [
    part("Own:LM317L", "Own:file", { DATASHEET: "x.pdf", LCSC: "C1" }),
    part("Own:None", "Own:none", { Datasheet: "~", MPN: "X" }),
    part("Gone:R", "Nowhere:R"),
    part("R", ""),
  ];
  const health = await made.health({ parts, nets: [] }, folder, (_ref, has) => has("LCSC") || has("MPN"));
  expect(health.map((each) => Object.values(each).join(" "))).toEqual([
    "U1 library ok ok true true",
    "U1 embedded not-found unknown false true",
    "U1 embedded missing-lib unknown false false",
    "U1 embedded none none false false",
  ]);
  expect((await made.health({ parts, nets: [] }, folder))[0]!.sourced).toBe(false);
  // The board's own footprint may hold the model that its library lost.
  const footprint = `(footprint "Own:none" (layer "F.Cu") (at 0 0) (property "Reference" "U1") (path "/u")`;
  put(folder, { "a.kicad_pcb": `(kicad_pcb (version 20241229) ${footprint} (model "kicad-embed://own.step")))` });
  const board = { root: folder, file: "a.kicad_pcb" };
  expect(await made.health({ parts, nets: [] }, folder, () => null, board)).toMatchObject(
    parts.map(() => ({ model: "ok" })),
  );
  expect(await made.problems(folder, { parts, nets: [] })).toMatchObject([
    { nickname: "Gone", status: "missing", scope: "project", used: true },
    { nickname: "Idle", used: false },
  ]);
  // KiCad reads libraries of its older formats; Vesk doesn't.
  put(folder, {
    ...{ "own.lib": "", "own.mod": "" },
    "sym-lib-table": libTable("sym", { Own: "own.lib" }).replace("Kicad", "Legacy"),
    "fp-lib-table": libTable("fp", { Own: "own.mod" }).replace("Kicad", "Legacy"),
  });
  expect((await made.health({ parts, nets: [] }, folder))[0]).toMatchObject({ symbol: "unread", footprint: "unread" });
  const why = ["Own:R", "Gone:R"].map((id) => whyNoFootprint(id, folder, null));
  expect(await Promise.all(why)).toEqual([expect.stringMatching(/format/), expect.stringMatching(/not found/)]);
});

it("finds a model where KiCad looks", async () => {
  const variables = new Map([["KIPRJMOD", join(project(), "hw")]]);
  const found = ["m.wrl", "kicad-embed://n.step", "n.step", `\${NONE}/m.step`].map((model) =>
    modelExists([model], variables),
  );
  expect(await Promise.all(found)).toEqual([true, true, false, false]);
});

it("learns the parts of earlier boards", async () => {
  const base = scratch("boards");
  const [first, later] = ["Amp", "Lamp"].map((name) => join(base, name)) as [string, string];
  mkdirSync(first);
  // File systems tell when a folder was made in steps of some milliseconds.
  const isLater = () => {
    rmSync(later, { recursive: true, force: true });
    mkdirSync(later);
    return statSync(later).birthtimeMs > statSync(first).birthtimeMs;
  };
  await expect.poll(isLater).toBe(true);
  const placed = (id: string, own: Record<string, string>, ...refs: string[]) =>
    `(symbol (lib_id "${id}") ${fields(own)} (instances (project "p" ${refs.map((ref) => `(path "/" (reference "${ref}"))`).join("")})))`;
  const buck = placed("Old:TPS1", { Value: "TPS 1", MPN: "", "Mfr. PN": "TPS1DR", "JLCPCB Part #": "C77" }, "U1");
  const sheet = (...parts: string[]) =>
    `(kicad_sch (lib_symbols ${symbol("Old:TPS1", "Step-down converter", [1, 2])}) ${parts.join("")})`;
  const revision = (added: string) =>
    sheet(
      ...["R1", "R2", "R3", "R4"].map((ref, i) => placed("Device:R", { Value: `${50 + 2 * i}k` }, ref)),
      placed("Device:R", { Value: "59k" }, added),
    );
  const board = (at: string, pad: string, net: string) =>
    `(kicad_pcb (version 20241229) (footprint "Old:F" (layer "F.Cu") (uuid "${net}") (at ${at}) ${fields({ Reference: net })} (pad "1" smd rect (at ${pad}) (size 1 2) (layers "F.Cu") (net 1 "${net}") (uuid "${net}"))))`;
  put(base, {
    "Amp/a.kicad_pro": "{}",
    "Amp/a.kicad_sch": sheet(
      buck,
      placed("Device:R", { Value: "1k" }, "R10", "R101"),
      placed("Device:R", { Value: "1k" }, "R2"),
      placed("power:GND", {}, "#PWR1"),
    ),
    "Amp/a.kicad_pcb": board("1 2", "1 0", "A"),
    "Amp/broken.kicad_sch": "(kicad_sch",
    "Amp/a-backups/old.kicad_sch": sheet(placed("Old:Backup", {}, "U9")),
    "Lamp/hw/b.kicad_sch": sheet(buck),
    "Lamp/hw/b.kicad_pcb": board("30 40 90", "1 0 90", "B"),
    "Test1/c.kicad_sch": sheet(buck),
    ...Object.fromEntries(["Amp", "Lamp"].map((name, i) => [`${name}/rev.kicad_sch`, revision(`R${i + 8}`)])),
  });
  for (const [i, file] of ["Amp/a", "Lamp/hw/b"].entries())
    for (const ending of ["sch", "pcb"]) utimesSync(join(base, `${file}.kicad_${ending}`), i + 1, i + 1);
  const roots = ["Amp", "Lamp", "Test1"].map((name) => join(base, name));
  expect(projectFolders([roots[1]!, `${roots[1]}/hw/..`], base)).toEqual([roots[1], roots[0]]);
  const made = service(roots, [" test? ", ""]);
  const { index } = made;
  await made.refresh();

  const uses = [
    { folder: "Lamp", refs: ["U1"], at: 2000 },
    { folder: "Amp", refs: ["U1"], at: 1000 },
  ];
  expect((await made.search("c77", null)).used).toMatchObject([{ libId: "Old:TPS1", mpn: "TPS1DR", uses }]);
  expect((await made.search("c77", null, 12, roots[0]!)).used).toMatchObject([{ uses: [{ folder: "Lamp" }] }]);
  expect((await made.search("BUCK", null)).used).toMatchObject([{ matchedBy: "function", uses }]);
  expect((await made.search("12V to 5V converter", null)).used).toMatchObject([{ uses }]);
  expect((await made.search("5V to 12V converter", null)).used).toEqual([]);
  expect((await made.search("1k", null)).used).toMatchObject([{ uses: [{ refs: ["R2", "R10", "R101"] }] }]);
  for (const query of ["GND", "Backup", " "]) expect((await made.search(query, null)).used).toEqual([]);
  expect(index.usedByPart(["t ps1", ""], null).map(({ folder }) => folder)).toEqual(["Amp", "Lamp"]);
  expect([index.usedByPart([""], "c77").length, index.usedByPart(["%"], null).length]).toEqual([2, 0]);
  // A copy, as a new revision is, tells of no earlier board, but to that one the design that it is of is one.
  expect(index.searchUsed("52k", 20, roots[0])).toEqual([]);
  expect(index.searchUsed("52k", 20, roots[1])).toMatchObject([{ uses: [{ folder: "Amp" }] }]);
  expect(index.searchUsed("52k", 20, roots[2])).toMatchObject([{ uses: [{}, {}] }]);
  // A board that is left out still serves as a library.
  expect(index.searchUsedSymbols("old tps")).toEqual([{ libId: "Old:TPS1", folder: "Test1", pins: 2 }]);
  expect(index.searchUsedSymbols("old tps", 1, roots[2])).toMatchObject([{ folder: "Lamp" }]);
  expect(index.usedSymbolFor("Old:TPS1")?.folder).toBe("Test1");
  expect(index.usedFootprints("Old:F")).toMatchObject([{ folders: ["Lamp", "Amp"] }]);

  roots.shift();
  await made.refresh();
  expect([index.searchUsed("1k"), index.progress.error]).toEqual([[], null]);
});

it("tells where a symbol's pins connect, as a sheet counts", () => {
  const pin = (number: number, at: string) =>
    `(pin passive line (at ${at}) (length 1) (name "~") (number "${number}"))`;
  const text = `(symbol "R" (symbol "R_1_1" ${pin(2, "0 -3.81 90")} ${pin(1, "0 3.81 270")}))`;
  expect(symbolTextPins(text).map(({ number, at }) => [number, at])).toEqual([
    ["1", [0, -3.81]],
    ["2", [0, 3.81]],
  ]);
});
