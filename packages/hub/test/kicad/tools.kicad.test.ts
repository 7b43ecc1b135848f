// What the hub makes of KiCad's own tools, held against KiCad itself on its demo projects. GAVROVESK_ROUNDS=99 takes
// all of them, the 70 MB board included.

import { createHash } from "node:crypto";
import { cpSync, mkdirSync, readdirSync, readFileSync, readlinkSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  type BoardExpectation,
  boardFacts,
  checkBoardExpect,
  checkRoutes,
  type RouteExpectation,
} from "@gavrovesk/hub/kicad/boardfacts";
import { exportBom } from "@gavrovesk/hub/kicad/bom";
import { type Finding, knownChecks, runChecks } from "@gavrovesk/hub/kicad/checks";
import { discoverDesigns } from "@gavrovesk/hub/kicad/designs";
import { GlbCache } from "@gavrovesk/hub/kicad/glb";
import { NetlistCache } from "@gavrovesk/hub/kicad/netlist";
import { type Kicad, Kicads } from "@gavrovesk/hub/kicad/register";
import { kicadConfigHome, useKicadConfig } from "@gavrovesk/hub/kicad/settings";
import { BoardFile } from "@gavrovesk/kicad/board";
import { atomsOf, type CstList, child, childrenOf } from "@gavrovesk/kicad/cst";
import { itemsOf } from "@gavrovesk/protocol/kicad/compare";
import { partIn } from "@gavrovesk/protocol/kicad/reports";
import { atoms, children, child as sexprChild } from "@gavrovesk/protocol/kicad/sexpr";
import { sortedNames } from "@gavrovesk/protocol/lists";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { DEMOS, kicadCli, kicadMajor, pcbnew, rounds, scratch } from "../../../../testing/kicad.js";

/** Uses one sheet twice. */
const REPEATED = "complex_hierarchy";
const FOUR_LAYERS = "kit-dev-coldfire-xilinx_5213";
const usual = [REPEATED, FOUR_LAYERS];
/**
 * Kept out of a full run too, as `others` skips them.
 */
const withoutBoard = ["python_scripts_examples", "simulation"];
const others = readdirSync(DEMOS).filter((demo) => !usual.includes(demo) && !withoutBoard.includes(demo));
/**
 * The usual demos come first, so a cut to two leaves exactly these.
 */
const demos = [...usual, ...others].slice(0, rounds(usual.length));
/**
 * Fifteen minutes, in milliseconds.
 */
const TIME = 900_000;

// A home, KiCad settings and a temporary folder of the test's own, so that whatever changes or stays behind is seen.
const home = scratch("home");
const tmp = scratch("tmp");
const hub = scratch("hub");
const env = { ...process.env };
/**
 * Where KiCad on Linux looks by default below `HOME`, provided that no variable sends it
 * elsewhere.
 */
const settings = join(home, ".config/kicad", `${kicadMajor()}.0`);

let kicad: Kicad;

beforeAll(async () => {
  // Any of these would lead KiCad past the `HOME` set below, to folders that the tests do not
  // watch.
  for (const name of ["XDG_CONFIG_HOME", "XDG_DATA_HOME", "KICAD_CONFIG_HOME"]) delete process.env[name];
  Object.assign(process.env, { HOME: home, TMPDIR: tmp });
  mkdirSync(settings, { recursive: true });
  for (const table of ["sym-lib-table", "fp-lib-table"]) {
    // Lines without `(lib ` are kept, so the table's opening and closing survive. Of the
    // libraries, `Resistor_SMD` stays, for example, while `Connector_Coaxial` goes. The quotes
    // around a name are optional in the pattern.
    const lines = readFileSync(`/usr/share/kicad/template/${table}`, "utf8").split("\n");
    // KiCad 10 loads every library that it knows for each check
    const few = lines.filter(
      (line) => !line.includes("(lib ") || /\(name "?(?:Device|power|Resistor_\w+)"?\)/.test(line),
    );
    writeFileSync(join(settings, table), few.join("\n"));
  }
  // The hub's copy lies outside `home`, so writing it does not show up as a change of the person's
  // settings.
  useKicadConfig(join(hub, "kicad-config"));
  kicad = (await new Kicads().current())!;
});
afterAll(() => {
  process.env = env;
});

/** Runs KiCad by hand, away from the folders that are watched. */
function byHand<T>(use: () => T): T {
  // The hub's settings are used here too, so that a run by hand sees the same library tables as
  // the hub's own. `use` has to be synchronous: `finally` restores the variables as soon as it
  // returns, which for a promise would be before its work is done.
  Object.assign(process.env, { HOME: hub, TMPDIR: hub, KICAD_CONFIG_HOME: kicadConfigHome() });
  try {
    return use();
  } finally {
    delete process.env.KICAD_CONFIG_HOME;
    Object.assign(process.env, { HOME: home, TMPDIR: tmp });
  }
}

/** Everything in a folder, with its content, as one text. */
function contents(folder: string): string {
  // Folders are listed by path alone, so that even an empty one left behind is noticed. A link is
  // told by its target and not followed. The lines are sorted because the order of reading says
  // nothing.
  const lines = readdirSync(folder, { recursive: true, withFileTypes: true }).map((entry) => {
    const path = join(entry.parentPath, entry.name);
    if (entry.isSymbolicLink()) return `${path} -> ${readlinkSync(path)}`;
    return entry.isFile() ? `${path} ${createHash("sha256").update(readFileSync(path)).digest("hex")}` : path;
  });
  return lines.sort().join("\n");
}

// This body runs while the tests are being collected, before `beforeAll`. `kicad` is still unset
// then, so only the tests themselves may use it.
describe.each(demos)("%s", (demo) => {
  // the design lies below the project's root
  const root = scratch("project");
  cpSync(join(DEMOS, demo), join(root, "hardware", demo), { recursive: true });
  // Taken once for all tests of a demo, and `clean` compares with it each time. A test that wants
  // to change files must therefore work on a copy, or the ones after it fail.
  const before = contents(root);
  const design = discoverDesigns(root).then(([first]) => first!);
  const file = (path: string) => readFileSync(join(root, path), "utf8");

  /** A test for which one of the usual demos is enough; a long run makes it on every demo. */
  const enoughOn = (one: string) => it.skipIf(demos.length === usual.length && demo !== one);

  /** Uses a tool and sees to it that it leaves nothing behind. */
  async function clean<T>(use: () => Promise<T>): Promise<T> {
    // Read anew for each use, unlike `before`, so only what this one use changes is counted.
    const personal = contents(settings);
    const result = await use();
    expect(contents(root)).toBe(before);
    expect(contents(settings)).toBe(personal);
    // KiCad keeps a folder there for all of its programs
    expect(readdirSync(tmp).filter((name) => name !== "org.kicad.kicad")).toEqual([]);
    return result;
  }

  it("has the findings that KiCad reports, each where its items are drawn", { timeout: TIME }, async () => {
    const { sch, pcb, ...rest } = await design;
    const { findings, problems } = await clean(() => runChecks(root, { sch, pcb, ...rest }, kicad));
    expect(problems).toEqual([]);

    // KiCad may write beside the project that it opens, and `root` must stay as it was.
    const copy = join(hub, demo);
    cpSync(root, copy, { recursive: true });
    // The first two arguments are the subcommand and have to come before the options, the rest
    // after them: `report("sch", "erc", path)` runs `sch erc --format json … path`. Each call
    // overwrites the same report, which is why it is parsed at once.
    const report = (...args: string[]) => {
      const output = join(hub, "report.json");
      const options = ["--format", "json", "--severity-all", "--units", "mm", "-o", output];
      byHand(() => kicadCli(...args.slice(0, 2), ...options, ...args.slice(2)));
      return JSON.parse(readFileSync(output, "utf8"));
    };
    const reported: { type: string; severity: string; description: string; items: { uuid: string }[] }[] = [];
    if (sch) for (const sheet of report("sch", "erc", join(copy, sch)).sheets) reported.push(...sheet.violations);
    if (pcb) {
      // Parity compares the board with its schematic, so it is asked for only where there is one.
      const drc = report("pcb", "drc", "--all-track-errors", ...(sch ? ["--schematic-parity"] : []), join(copy, pcb));
      reported.push(...drc.violations, ...drc.unconnected_items, ...drc.schematic_parity);
    }
    // Descriptions are left out, as the hub words some of them itself. The order of the findings
    // does not matter, but their number does: a violation reported twice must be found twice.
    // Within a finding the order of the items counts.
    const told = (all: typeof reported | Finding[]) =>
      all.map((each) => [each.type, each.severity, ...each.items.map(({ uuid }) => uuid)].join(" ")).sort();
    expect(told(findings)).toEqual(told(reported));

    // Boxes by sheet, so that a sheet with many findings is parsed once.
    const sheets = new Map<string, ReturnType<typeof boxesOn>>();
    const astray = findings.flatMap(({ source, file: sheet, items }) => {
      if (source !== "erc" || sheet === null) return [];
      let boxes = sheets.get(sheet);
      if (!boxes) sheets.set(sheet, (boxes = boxesOn(file(sheet))));
      return items.filter(({ uuid, x, y }) => {
        // An item that has no box on the sheet is passed over; only one whose place lies outside
        // its own box is astray.
        const box = boxes.get(uuid!);
        return box && !(x! >= box.x1 && x! <= box.x2 && y! >= box.y1 && y! <= box.y2);
      });
    });
    expect(astray).toEqual([]);
  });

  enoughOn(FOUR_LAYERS)("keeps every promise that its own board makes", { timeout: TIME }, async () => {
    const { pcb } = await design;
    const facts = await clean(() => boardFacts(kicad, root, pcb!));
    // The expectations come from the hub's own reading of the file and the facts from KiCad, so an
    // empty list of complaints means that both read the board alike.
    const board = new BoardFile(pcb!, file(pcb!));
    expect(checkBoardExpect(partsOf(board), facts)).toEqual([]);
    expect(checkRoutes(copperOf(board), facts)).toEqual([]);
    // Facts without a footprint or an outline would point to an export that gave nothing, so both
    // are asked for by themselves.
    expect(facts.footprints.size).toBeGreaterThan(0);
    expect(facts.outline).not.toBeNull();
  });

  enoughOn(REPEATED)("has one BOM row per part, and each pin on the net of its pad", { timeout: TIME }, async () => {
    const { sch, pcb } = await design;
    if (!sch) return;
    const cache = new NetlistCache(async () => kicad);
    const netlist = await clean(() => cache.get(root, sch));
    // `toBe` compares identity: the second call must hand out the very object of the first and not
    // an equal one read again.
    expect(await cache.get(root, sch)).toBe(netlist);
    const bom = await clean(() => exportBom(kicad, root, sch));
    const bought = netlist.parts.filter(({ excludeFromBom }) => !excludeFromBom).map(({ ref }) => ref);
    const rows = new Set(bom.map(({ ref }) => ref));
    // As many different references as rows means that no part has two rows. The next line makes
    // sure that no part to be bought lacks one.
    expect(rows.size).toBe(bom.length);
    expect(bought.filter((ref) => !rows.has(ref))).toEqual([]);

    // Prints pairs such as `["R1.2", "GND"]`, one for each pad. It imports nothing itself, so
    // `sys`, `json` and `pcbnew` have to come from the helper that runs it.
    const script = `
board = pcbnew.LoadBoard(sys.argv[1])
print(json.dumps([[f.GetReference() + "." + p.GetNumber(), p.GetNetname()] for f in board.GetFootprints() for p in f.Pads()]))
`;
    // A set for each pad number, as a footprint may have several pads with the same number.
    const pads = new Map<string, Set<string>>();
    // KiCad numbers the nets of open pads anew at each update of the board
    for (const [pad, net] of JSON.parse(byHand(() => pcbnew(script, join(root, pcb!)))) as [string, string][])
      if (!net.startsWith("unconnected-")) pads.set(pad, (pads.get(pad) ?? new Set()).add(net));
    // a pad without a number takes no net from the schematic
    const wrong = netlist.nets.flatMap(({ name, nodes }) =>
      nodes.filter(({ ref, pin }) => pin !== "" && !(pads.get(`${ref}.${pin}`)?.has(name) ?? true)),
    );
    // A pin is wrong only where the board has nets for its pad and the schematic's is not among
    // them. A pad missing from the map, because its part is not on the board or the pad is open,
    // counts as right.
    expect(wrong).toEqual([]);
  });

  enoughOn(REPEATED)("gives a 3D model, made once", { timeout: TIME }, async () => {
    const { pcb } = await design;
    const models = new GlbCache(join(hub, "glb"), async () => kicad);
    const board = join(root, pcb!);
    // The second call starts before the first has made anything, so it must join that work and not
    // export the board again.
    const [one, two] = await clean(() => Promise.all([models.get(board, "shell"), models.get(board, "shell")]));
    expect(two).toBe(one);
    // A binary glTF file begins with these four bytes.
    expect(readFileSync(one).subarray(0, 4).toString()).toBe("glTF");
  });
});

it("knows the library of a symbol whose copy on the sheet has a name of its own", async () => {
  const { parts } = await new NetlistCache(async () => kicad).get(
    join(DEMOS, "sonde xilinx"),
    "sonde xilinx.kicad_sch",
  );
  // The pattern is left open after the underscore, so the rest of the copy's name may be anything.
  expect(parts.find(({ ref }) => ref === "U1")!.lib).toMatch(/^sonde_xilinx:74LS125_/);
});

it("names the parts that KiCad leaves out, as their sheet lacks the symbol", async () => {
  const root = scratch("undrawn");
  cpSync(join(DEMOS, REPEATED), root, { recursive: true });
  const sheet = join(root, "ampli_ht.kicad_sch");
  // KiCad saves no pins of such a part, and 9.0 crashes where a file has them.
  const withoutSymbol = (part: string) =>
    part.replace("complex_hierarchy:", "Gone:").replace(/\(pin "\d+"\s*\(uuid "[^"]*"\)\s*\)/g, "");
  // The match runs from the `lib_id` to the first closing bracket that stands behind a single tab,
  // which ends the symbol. Without the `g` flag only the first potentiometer of the sheet is
  // changed.
  const text = readFileSync(sheet, "utf8").replace(/\(lib_id "complex_hierarchy:POT"[\s\S]*?\n\t\)/, withoutSymbol);
  writeFileSync(sheet, text);
  const { parts, undrawn } = await new NetlistCache(async () => kicad).get(root, `${REPEATED}.kicad_sch`);
  // The sheet is used twice.
  expect(undrawn).toHaveLength(2);
  // A part that is left out must be told in `undrawn` alone: its reference may not turn up among
  // the parts as well.
  expect(undrawn!.every(({ ref, lib }) => lib === "Gone:POT" && !parts.some((part) => part.ref === ref))).toBe(true);
});

it("tells supplies by their power symbols", async () => {
  const cache = new NetlistCache(async () => kicad);
  const { nets } = await cache.get(join(DEMOS, "complex_hierarchy"), "complex_hierarchy.kicad_sch");
  const supplies = nets.flatMap(({ name, supply }) => (supply ? name : []));
  // Plain `sort` goes by character code, which puts "+" before "-" and both before the letters.
  expect(supplies.sort()).toEqual(["+12V", "-VAA", "GND", "HT", "VCC"]);
});

it("reads and checks a changed sheet anew, whatever its file is called and when it was saved", {
  timeout: TIME,
}, async () => {
  const root = scratch("changed");
  cpSync(join(DEMOS, REPEATED), root, { recursive: true });
  // Without a board only the schematic is checked.
  const design = { ...(await discoverDesigns(root))[0]!, pcb: null };
  const sch = design.sch!;
  // KiCad 9 takes the name as it is written
  const name = `$\{PROJECTNAME}_amp.kicad_sch`;
  // The same sheet under two names: the one with the variable as it is written, and the one that
  // it stands for once the project's name, `complex_hierarchy`, is put in.
  const files = [name, `${REPEATED}_amp.kicad_sch`].map((file) => join(root, file));
  for (const file of files) cpSync(join(root, "ampli_ht.kicad_sch"), file);
  const top = readFileSync(join(root, sch), "utf8");
  // `${` has no special meaning in a replacement string, so the name goes into the sheet
  // literally.
  writeFileSync(join(root, sch), top.replaceAll('"ampli_ht.kicad_sch"', `"${name}"`));

  // Before version 10 KiCad opens the file with the literal name, from then on the one with the
  // variable resolved. The change has to go into the file that is really read.
  const sheet = files[kicadMajor() < 10 ? 0 : 1]!;
  // a coarse clock gives two saves the same time
  const saved = new Date(Date.now() + 60_000);
  const cache = new NetlistCache(async () => kicad);
  const valuesAfter = async (text: string) => {
    writeFileSync(sheet, text);
    utimesSync(sheet, saved, saved);
    // Nothing may be known yet of the text just written. In the second round this shows that the
    // result of the first is not taken for it, though path and time are the same.
    expect((await knownChecks(root, design, kicad)).erc).toBeNull();
    await runChecks(root, design, kicad);
    return (await cache.get(root, sch)).parts.map(({ value }) => value);
  };
  const drawn = readFileSync(sheet, "utf8");
  expect(await valuesAfter(drawn)).not.toContain("9K99");
  // "220K" and "9K99" are equally long, so the size of the file stays the same too and only its
  // content tells the two saves apart.
  expect(await valuesAfter(drawn.replaceAll('"Value" "220K"', '"Value" "9K99"'))).toContain("9K99");
});

/** The box of each item of a sheet by its uuid; a pin has its symbol's. */
function boxesOn(text: string) {
  // Gives an empty text where a form has no uuid.
  const uuid = (form: Parameters<typeof atoms>[0]) => atoms(form && sexprChild(form, "uuid"))[0] ?? "";
  return new Map(
    itemsOf("sch", text)!.flatMap(({ box, key, form }) =>
      [key, ...children(form, "pin").map(uuid)].map((id) => [id, box] as const),
    ),
  );
}

/**
 * The first value of a named child, or an empty text where the child is missing.
 */
const word = (list: CstList, name: string) => atomsOf(child(list, name))[0] ?? "";
/**
 * Only the first two numbers count; an `at` may carry an angle as a third.
 */
const point = (list: CstList, name: string) => atomsOf(child(list, name)).slice(0, 2).map(Number) as [number, number];

/**
 * One expectation for each footprint and one for each of its pads. A pad without a net is expected
 * to have `null`, so copper that joins it to something by mistake is noticed too.
 */
function partsOf(board: BoardFile): BoardExpectation[] {
  return board
    .footprints()
    .flatMap(({ reference: ref, libId: footprint, at, angle, side, pads }) => [
      { kind: "footprint" as const, ref, footprint, at: [at[0], at[1]] as const, angle, side },
      ...pads.map(({ number: pad, net }) => ({ kind: "pad-net" as const, ref, pad, net: net ?? null })),
    ]);
}

function copperOf(board: BoardFile): RouteExpectation[] {
  const nets = new Map(board.nets().map(({ code, name }) => [String(code), name]));
  // A file may give a net by its number or by its name. `(net 5)` is looked up in the board's
  // list; `(net "GND")` is not found there by number and is taken as the name itself.
  const net = (list: CstList) => nets.get(word(list, "net")) ?? word(list, "net");
  return [
    ...childrenOf(board.root, "segment").map((segment) => ({
      kind: "segment" as const,
      net: net(segment),
      layer: board.layer(word(segment, "layer")),
      from: point(segment, "start"),
      to: point(segment, "end"),
      width: Number(word(segment, "width")),
    })),
    ...childrenOf(board.root, "via").map((via) => ({
      kind: "via" as const,
      net: net(via),
      at: point(via, "at"),
      size: Number(word(via, "size")),
      drill: Number(word(via, "drill")),
    })),
  ];
}

it("says whose value is whose where the board's differs from the schematic's", { timeout: TIME }, async () => {
  const root = scratch("values");
  cpSync(join(DEMOS, "pic_programmer"), root, { recursive: true });
  const board = join(root, "pic_programmer.kicad_pcb");
  const text = readFileSync(board, "utf8");
  // The search for the value starts at R1's reference, so the first "10K" behind it is R1's own.
  // Other parts with the same value keep theirs.
  const from = text.indexOf('"Reference" "R1"');
  writeFileSync(board, text.slice(0, from) + text.slice(from).replace('"Value" "10K"', '"Value" "68"'));
  const { findings } = await runChecks(root, (await discoverDesigns(root))[0]!, kicad);
  const told = findings.map(({ description }) => description).filter((said) => said.startsWith("Value"));
  expect(told).toEqual(["Value of R1: 68 on the board, 10K on the schematic"]);
});

it("says which rules the project has KiCad ignore that tell whether a board is connected", {
  timeout: TIME,
}, async () => {
  const root = scratch("ignored");
  cpSync(join(DEMOS, "ecc83"), root, { recursive: true });
  const [design] = await discoverDesigns(root);
  // A function, as the checks have to run again once the project file has changed.
  const errors = async () =>
    (await runChecks(root, design!, kicad)).findings.flatMap(({ type, description }) =>
      type.startsWith("ignored_") ? description : [],
    );
  expect(await errors()).toEqual([]);
  const pro = join(root, design!.pro);
  const project = readFileSync(pro, "utf8");
  // Both rules are set to be ignored, but only the first tells whether a board is connected, so
  // `silk_overlap` must not be mentioned.
  writeFileSync(pro, project.replace(/"(unconnected_items|silk_overlap)": "\w+"/g, '"$1": "ignore"'));
  expect(await errors()).toEqual([
    "Not looked for: “Missing connection between items” is set to Ignore in Board Setup › Violation Severity.",
  ]);
});

it("says which pads are near the board's edge because their part is made for it", { timeout: TIME }, async () => {
  const root = scratch("edge");
  // Makes a stock footprint into one placed on the board: "Resistor_SMD:R_0603_1608Metric" is read
  // from `Resistor_SMD.pretty/R_0603_1608Metric.kicad_mod` and given its full name, a position and
  // a reference. The uuids go, or the four sockets would share theirs.
  const placed = (name: string, ref: string, at: string) =>
    readFileSync(`/usr/share/kicad/footprints/${name.replace(":", ".pretty/")}.kicad_mod`, "utf8")
      .replace(/^\(footprint "[^"]*"/, `(footprint "${name}" (at ${at})`)
      .replace('"REF**"', `"${ref}"`)
      .replace(/\(uuid "[^"]*"\)/g, "");
  const socket = (ref: string, at: string) => placed("Connector_Coaxial:SMA_Amphenol_132289_EdgeMount", ref, at);
  // The board is 150 by 60 mm. J1 sits right at x = 147.46, J2 is 0.3 mm further out and J3 0.2 mm
  // further in. J5 has its pads on the edge x = 0, the last at y = 54 + 2 × 2.54 = 59.08, near the
  // bottom edge as well. R2 starts at x = -10.16, so its second pad lands on the edge while the
  // first is off the board.
  const items = [
    '(gr_rect (start 0 0) (end 150 60) (stroke (width 0.1) (type solid)) (fill no) (layer "Edge.Cuts"))',
    socket("J1", "147.46 10"),
    // Cut by the edge, 0.2 mm inside it, and with one pad near to another edge.
    ...[socket("J2", "147.76 22"), socket("J3", "147.26 34"), socket("J4", "147.46 54.8")],
    placed("Resistor_SMD:R_0603_1608Metric", "R1", "149 45"),
    // Castellated, the last pad at a corner; and those that only stand too far out.
    placed("Connector_PinHeader_2.54mm:PinHeader_1x03_P2.54mm_Vertical", "J5", "0 54"),
    placed("Connector_PinHeader_2.54mm:PinHeader_1x02_P2.54mm_Vertical", "J6", "0.4 10"),
    placed("Resistor_THT:R_Axial_DIN0207_L6.3mm_D2.5mm_P10.16mm_Horizontal", "R2", "-10.16 30"),
  ];
  const layers =
    '(layers (0 "F.Cu" signal) (2 "B.Cu" signal) (25 "Edge.Cuts" user) (31 "F.CrtYd" user) (35 "F.Fab" user))';
  const text = `(kicad_pcb (version 20241229) (generator "pcbnew") ${layers} ${items.join("\n")})`;
  writeFileSync(join(root, "edge.kicad_pcb"), text);
  // An empty project brings no rules of its own, which leaves KiCad's defaults in force.
  writeFileSync(join(root, "edge.kicad_pro"), "{}");
  const { findings } = await runChecks(root, (await discoverDesigns(root))[0]!, kicad);
  const near = findings.filter(({ type }) => type === "copper_edge_clearance");
  // The second item of such a finding is the copper, and `partIn` reads its part from it.
  // `edgePart` is unset where the pad is not at the edge by design, and the text then says
  // "undefined". J4 and J5 appear both ways, as it is decided for each pad and edge and not for
  // the whole part.
  const said = near.map(({ edgePart, items }) => `${partIn(items[1]!)} ${edgePart}`);
  expect(sortedNames(said)).toEqual([
    "J1 J1",
    "J2 undefined",
    "J3 J3",
    "J4 J4",
    "J4 undefined",
    "J5 J5",
    "J5 undefined",
    "J6 undefined",
    "R1 undefined",
    "R2 undefined",
  ]);
  // The sentence names the part and still keeps the measured distance that KiCad gives in
  // brackets.
  expect(near.find(({ edgePart }) => edgePart === "J1")!.description).toMatch(
    /^Board edge clearance violation by a pad of J1, at the edge by design \(.*actual/,
  );
});
