// The Brief's candidates against KiCad's own libraries, and on their way into a schematic.

import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { checkCandidate } from "@gavrovesk/hub/brief/checks";
import { PERSON_CONTEXT } from "@gavrovesk/hub/docstore";
import { parseNetlist } from "@gavrovesk/hub/kicad/netlist";
import { LibraryIndex } from "@gavrovesk/hub/library/index";
import { readLibTables } from "@gavrovesk/hub/library/tables";
import { atoms, children, parseSexpr } from "@gavrovesk/protocol/kicad/sexpr";
import { expect, onTestFinished, test } from "vitest";
import {
  FOOTPRINTS,
  kicadMajor,
  netlistText,
  pcbnew,
  random,
  rounds,
  SYMBOLS,
  scratch,
} from "../../../../testing/kicad.js";
import { KICAD, KICADS } from "../../../../testing/register.js";
import { chat, chatOf, rowsOf } from "../mcp/chat.js";
import { briefOf, part } from "./briefs.js";

const inEmptyFolder = () => chat({ design: scratch("empty"), kicads: KICADS, library: false }, "plan");

test("a part goes from a Plan chat's Brief into KiCad's netlist", async () => {
  const { stage, threadId, call } = await inEmptyFolder();
  const { hub, projectId } = stage;
  const service = await hub.brief();
  const by = { kind: "agent", threadId } as const;
  const needs = [{ param: "Iout", op: ">=", min: 500, unit: "mA" }];
  await call("brief_edit", {
    ops: [
      { op: "summary", title: "Supply" },
      { op: "function", id: "ldo", name: "Regulator", needs },
    ],
  });
  await call("brief_diagram", { id: "blocks", title: "Blocks", kind: "block", mermaid: "flowchart LR\n usb --> ldo" });
  const found = { via: "library" };
  const sot223 = "Package_TO_SOT_SMD:SOT-223-3_TabPin2";
  const candidates = [
    {
      mpn: "AMS1117-3.3",
      manufacturer: "AMS",
      symbol: "Regulator_Linear:AMS1117-3.3",
      footprint: sot223,
      specs: [{ param: "Iout", max: 1, unit: "A" }],
      found,
    },
    { mpn: "AP2112K-3.3", symbol: "Regulator_Linear:AP2112K-3.3", footprint: sot223, found },
  ];
  const answer = await call("brief_candidates", { function: "ldo", candidates });
  expect(answer).toMatch(/^ldo: added CAND-1, CAND-2\. 2 candidates at rev 3\./);
  expect(rowsOf(answer).map((row) => [row[1], row[4], row[8], row[9]])).toEqual([
    ["Regulator_Linear:AMS1117-3.3 (installed, 3 pins)", "match", "Iout ≥ 500 mA: rated up to 1 A ✓", "linked"],
    ["Regulator_Linear:AP2112K-3.3 (installed, 5 pins)", "mismatch", "Iout ? (not stated)", "linked"],
  ]);
  const datasheet = "https://parts.example/ams1117.pdf";
  await service.edit(
    projectId,
    [
      { op: "candidate", id: "CAND-1", recommended: true, datasheet },
      { op: "requirement", text: "3.3 V" },
    ],
    { by, threadId, turnId: "plan" },
  );
  expect(await call("next_steps", { summary: "Draw it" })).toContain(
    "Open: 1 requirement proposed; ldo: CAND-1 to accept.",
  );
  await service.accept(threadId, "plan");

  const agent = await chatOf(stage, hub.createThread(projectId));
  expect(await agent.call("project_create", { name: "supply" })).toContain("titled “Supply”");
  const [, line] = /^Place with sch_edit: (.*)$/m.exec(await agent.call("brief_get", { id: "CAND-1" }))!;
  expect(await agent.call("sch_edit", { ops: [JSON.parse(line!.replace("[x, y]", "[101.6, 76.2]"))] })).not.toMatch(
    /^✗/,
  );
  const { parts } = parseNetlist(netlistText(join(stage.root, "supply.kicad_sch")));
  const fields = { MPN: "AMS1117-3.3", Manufacturer: "AMS", Datasheet: datasheet };
  expect(parts).toMatchObject([{ ref: "U1", footprint: sot223, fields }]);
  expect(await agent.call("brief_get", { id: "ldo" })).toMatch(/^## ldo · Regulator ×1 · placed \(Placed: U1\)/);
  await service.edit(projectId, [{ op: "candidate", id: "CAND-1", symbol: null, footprint: null }], PERSON_CONTEXT);
  expect((await service.read(projectId)).status.candidates["CAND-1"], "as it is drawn").toMatchObject({
    symbol: { state: "installed" },
    footprint: { state: "installed", id: sot223 },
  });

  await service.edit(
    projectId,
    [
      { op: "function", id: "ldo", refs: ["U1"] },
      { op: "candidate", id: "CAND-2", status: "chosen" },
    ],
    PERSON_CONTEXT,
  );
  expect((await service.read(projectId)).status.functions.ldo).toMatchObject({
    state: "differs",
    detail: "U1 has AMS1117-3.3; chosen: AP2112K-3.3",
  });
});

test("the design's own tables hide installed libraries, and a placeable pair is suggested", async () => {
  const design = scratch("design");
  mkdirSync(join(design, "board"));
  writeFileSync(join(design, "board/amp.kicad_pro"), "{}");
  writeFileSync(
    join(design, "board/own.kicad_sym"),
    '(kicad_symbol_lib (symbol "R" (symbol "R_1_1" (pin passive line (number "[1-3]")))))',
  );
  const own = `(lib (name "Device") (type "KiCad") (uri "\${KIPRJMOD}/own.kicad_sym"))`;
  writeFileSync(join(design, "board/sym-lib-table"), `(sym_lib_table ${own})`);
  const { hub, projectId } = (await chat({ design, kicads: KICADS, library: false })).stage;
  const symbols = [
    { lib: "Elsewhere", name: "STM32F103" },
    { lib: "MCU_ST_STM32F1", name: "STM32F103C8Tx" },
    { lib: "MCU_ST_STM32F1", name: "STM32F103CBTx" },
  ];
  const none = () => [];
  const index = {
    symbolsStartingWith: () => symbols,
    usedSymbolFor: () => null,
    searchSymbols: none,
    searchFootprints: none,
    usedByPart: none,
    usedFootprints: none,
  };
  const env = { ...(await hub.checkEnv(projectId))!.env, index };
  const { candidates } = briefOf(
    { op: "function", id: "ldo", name: "x" },
    part("R1", { symbol: "Device:R" }),
    part("C1", { symbol: "Device:C" }),
    part("STM32F103C8T6", { package: "LQFP-48 P0.5" }),
    part("STM32F103C8T7", { package: "LQFP-64" }),
  );
  expect(await Promise.all(candidates.map((candidate) => checkCandidate(candidate, env)))).toMatchObject([
    { symbol: { state: "project", pins: 3 } },
    { symbol: { state: "missing" } },
    {
      symbol: { suggest: ["MCU_ST_STM32F1:STM32F103C8Tx"] },
      suggested: { symbolState: "installed", pins: 48, footprint: "Package_QFP:LQFP-48_7x7mm_P0.5mm", pads: 48 },
    },
    { suggested: null },
  ]);
});

test("a suggestion is the very part in the very package, or there is none", async () => {
  const { stage } = await chat({ design: scratch("design"), kicads: KICADS, library: false });
  const index = new LibraryIndex(join(scratch("index"), "library.sqlite"));
  onTestFinished(() => index.close());
  const wanted = /^(?:Regulator_Linear|Package_SO|Package_TO_SOT_SMD|Resistor_SMD)$/;
  await index.refresh((await readLibTables(KICAD)).filter(({ nickname }) => wanted.test(nickname)));
  const env = { ...(await stage.hub.checkEnv(stage.projectId))!.env, index };
  const check = (mpn: string, more: Parameters<typeof part>[1]) =>
    checkCandidate(briefOf({ op: "function", id: "ldo", name: "x" }, part(mpn, more)).candidates[0]!, env);

  for (const [mpn, name, symbol, expected] of [
    ["AMS1117-3.3", "SOT-223", null, "Regulator_Linear:AMS1117-3.3 Package_TO_SOT_SMD:SOT-223-3_TabPin2"],
    ["AP2112K-3.3TRG1", "SOT-23-5L", null, "Regulator_Linear:AP2112K-3.3 Package_TO_SOT_SMD:SOT-23-5"],
    [
      "LM358DR",
      "SOIC-8 3.9x4.9mm",
      "Amplifier_Operational:LM358",
      "Amplifier_Operational:LM358 Package_SO:SOIC-8_3.9x4.9mm_P1.27mm",
    ],
    ["RC0603", "0603", "Device:R", "Device:R Resistor_SMD:R_0603_1608Metric"],
    ["74HC595D", "SOIC-16", "74xx:74HC595", null],
    // Its first three pads are the source: the symbol's gate would be one of them.
    ["BSC014N04LS", "TDSON-8-1", "Transistor_FET:Q_NMOS_GDS", null],
  ] as const) {
    const { suggested } = await check(mpn, { package: name, symbol });
    expect([mpn, suggested && `${suggested.symbol} ${suggested.footprint}`]).toEqual([mpn, expected]);
  }
  for (const [name, footprint, text] of [
    ["SOT-223", "Package_TO_SOT_SMD:SOT-223-3_TabPin2", "SOT-223 fits 3 pads"],
    ["SOT-223", "Package_TO_SOT_SMD:SOT-23", "Package SOT-223, footprint has 3 pads"],
    ["SOT-323", "Package_TO_SOT_SMD:SOT-23", "Package SOT-323, footprint is a SOT-23"],
    // Three of a power transistor's leads are its source.
    ["PG-TDSON-8", "Package_TO_SOT_SMD:TDSON-8-1", "PG-TDSON-8 fits 5 pads"],
    ["PowerPAK SO-8", "Package_SO:PowerPAK_SO-8_Single", "PowerPAK SO-8 fits 5 pads"],
    ["SON-8", "Package_SON:VSONP-8-1EP_5x6_P1.27mm", "SON-8 fits 3 pads, P1.27 mm"],
    ["PowerPAK SO-8", "Package_TO_SOT_SMD:SOT-23", "Package PowerPAK SO-8, footprint has 3 pads"],
  ] as const)
    expect((await check("X1", { package: name, footprint })).packageFit.text).toBe(text);
  const first = (query: string) => index.searchFootprints(query, 1)[0]?.name;
  expect(["R 0603", "SOT 23", "TO 252 2"].map(first)).toEqual(["R_0603_1608Metric", "SOT-23", "TO-252-2"]);
});

const PADS = `
found = {}
for id in sys.argv[2:]:
    library, name = id.split(":")
    footprint = pcbnew.FootprintLoad(f"{sys.argv[1]}/{library}.pretty", name)
    found[id] = [str(pad.GetNumber()) for pad in footprint.Pads() if pad.GetNumber() and pad.GetAttribute() != pcbnew.PAD_ATTRIB_NPTH]
print(json.dumps(found))
`;

/** Symbols of KiCad's libraries, each with the footprint that it names and that is there. */
function sample(count: number): [symbol: string, footprint: string][] {
  const next = random(3);
  const one = <T>(list: readonly T[]) => list[Math.floor(next() * list.length)];
  const libraries = readdirSync(SYMBOLS).filter((name) => name.endsWith(".kicad_sym"));
  const pairs = new Map<string, string>();
  while (pairs.size < count) {
    const file = one(libraries)!;
    const text = readFileSync(join(SYMBOLS, file), "utf8");
    const [, name, library, footprint] =
      one([...text.matchAll(/^\t\(symbol "([^"]+)"(?:\n\t\t.*)*?\n\t\t\(property "Footprint" "([^":]+):([^"]+)"/gm)]) ??
      [];
    const there =
      name &&
      readdirSync(FOOTPRINTS).includes(`${library}.pretty`) &&
      readdirSync(join(FOOTPRINTS, `${library}.pretty`)).includes(`${footprint}.kicad_mod`);
    if (there) pairs.set(`${basename(file, ".kicad_sym")}:${name}`, `${library}:${footprint}`);
  }
  return [...pairs];
}

test("pins are compared with pads as KiCad has them", async () => {
  const { stage } = await inEmptyFolder();
  const { hub, projectId } = stage;
  const pairs = sample(rounds(5));
  if (kicadMajor() >= 10)
    pairs.push(["Driver_Motor:DRV8434PWP", "Package_SO:HTSSOP-28-1EP_4.4x9.7mm_P0.65mm_EP2.85x5.4mm"]);
  const service = await hub.brief();
  const ops = pairs.map(([symbol, footprint], i) => part(`P${i}`, { symbol, footprint }));
  await service.edit(projectId, [{ op: "function", id: "ldo", name: "x" }, ...ops.slice(0, 50)], PERSON_CONTEXT);
  if (ops.length > 50) await service.edit(projectId, ops.slice(50), PERSON_CONTEXT);
  const ours = Object.values((await service.read(projectId)).status.candidates).map(({ pinsPads }) => pinsPads.state);

  const agent = await chatOf(stage, hub.createThread(projectId));
  await agent.call("project_create", { name: "all" });
  for (let first = 0; first < pairs.length; first += 25) {
    const place = pairs.slice(first, first + 25).map(([lib], i) => ({
      op: "place",
      lib,
      ref: `U${first + i + 1}`,
      at: [254 * (1 + i), 254 * (1 + first / 12.5)],
    }));
    expect(await agent.call("sch_edit", { ops: place })).not.toMatch(/^✗/);
  }
  // The pins of all units, placed or not.
  const netlist = parseSexpr(netlistText(join(stage.root, "all.kicad_sch")))!;
  const fieldOf = (list: typeof netlist, name: string) => atoms(children(list, name)[0])[0];
  const libparts = children(children(netlist, "libparts")[0]!, "libpart");
  const pads: Record<string, string[]> = JSON.parse(
    pcbnew(PADS, FOOTPRINTS, ...pairs.map(([, footprint]) => footprint)),
  );
  const kicads = pairs.map(([symbol, footprint]) => {
    const libpart = libparts.find((each) => `${fieldOf(each, "lib")}:${fieldOf(each, "part")}` === symbol)!;
    const pins = children(libpart, "pins")
      .flatMap((list) => children(list, "pin"))
      .flatMap((pin) => fieldOf(pin, "num") || []);
    if (pins.length === 0 || pads[footprint]!.length === 0) return "unknown";
    if (pins.some((pin) => !pads[footprint]!.includes(pin))) return "mismatch";
    return pads[footprint]!.some((pad) => !pins.includes(pad)) ? "extra-pads" : "match";
  });
  expect(ours.map((verdict, i) => `${pairs[i]![0]} ${verdict}`)).toEqual(
    kicads.map((verdict, i) => `${pairs[i]![0]} ${verdict}`),
  );
});
