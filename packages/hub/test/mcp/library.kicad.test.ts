import { mkdirSync, readdirSync, readFileSync, renameSync } from "node:fs";
import { join } from "node:path";
import type { LandPattern } from "@gavrovesk/kicad/part";
import { expect, test } from "vitest";
import { copyOf, kicadCli, pcbnew, scratch } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { DATASHEET, pdf, put, SENSOR } from "../library/fixtures.js";
import { chat, chatOf, rowsOf } from "./chat.js";

const idIn = (answer: string) => /^(?:Part|Datasheet) (\w+)/.exec(answer)![1]!;

test.each([
  ["", "direct"],
  ["hw", "review"],
] as const)(
  "a part is made, saved, placed and connected at once, with the design in /%s (%s)",
  async (folder, mode) => {
    const first = await chat({ design: scratch("empty"), kicads: KICADS });
    const { hub, root, projectId } = first.stage;
    await first.call("project_create");
    if (folder) {
      mkdirSync(join(root, folder));
      for (const name of readdirSync(root))
        if (name.startsWith("amp.")) renameSync(join(root, name), join(root, folder, name));
    }
    const { call, threadId } = await chatOf(first.stage, hub.createThread(projectId, { mode }));

    const wrong = await call("part_make", { ...SENSOR, footprint: "Resistor_SMD:R_0603_1608Metric" });
    expect(wrong).toMatch(/\(from library, 2 pads\)\nChecks:\n- error: .*Fix the errors and call part_make again\.$/s);
    expect(await call("part_make", { ...SENSOR, footprint: "Resistor_SMD:R_9" })).toContain("R_9 was not found in the");
    const made = await call("part_make", SENSOR);
    const part = idIn(made);
    expect(made).toContain(
      "4 pads, pitch 1 mm, body 2 × 2 mm, surface mount\nChecks:\n- info: Pitch 1 mm\nCall part_save",
    );
    const svg = expect.stringContaining("<svg");
    expect(await hub.partPreview(part)).toEqual({ symbolSvg: svg, footprintSvg: svg });
    const saved = await call("part_save", { part });
    expect(saved.replace(/v[0-9a-f]{7}(?=:)/, "VERSION")).toContain(
      `Saved amp:TS100 (footprint amp:DFN-4_2x2mm_P1mm) ${mode === "review" ? "into your draft" : "as VERSION"}: ${join(folder, "amp.kicad_sym")}, `,
    );
    expect(await call("library_get", { kind: "symbol", id: "amp:TS100" })).toContain("4 pins\n\n| Pin |");

    const nets = [
      { name: "SENSE", pins: ["U1.OUT", "R1.1"] },
      { name: "ENABLE", pins: ["U1.EN", "R1.2"] },
    ];
    const parts = [{ ref: "U1", lib: "amp:TS100", fields: { MPN: "TS100AIDR" } }];
    expect(await call("connections_set", { nets, parts })).toBe(
      "Saved the planned connections: 2 nets, 0 already done.",
    );
    expect(await call("connections_get")).toMatch(
      /^0 of 2 planned nets done\. 0 of 1 .*MPN TS100AIDR.*\| SENSE \| todo \| U1\.OUT \(missing-part\)/s,
    );
    const ops = [
      { op: "place", lib: "amp:TS100", at: [101.6, 76.2] },
      // not a datasheet
      { op: "place", lib: "Device:R", at: [152.4, 76.2], fields: { Datasheet: "Undefined" } },
      ...nets.map(({ name, pins }) => ({ op: "connect", net: name, pins })),
    ];
    expect(await call("sch_edit", { ops })).toContain("New parts: U1, R1");
    expect(rowsOf(await call("connections_get"))).toEqual([
      ["SENSE", "done", "U1.OUT ✓, R1.1 ✓"],
      ["ENABLE", "done", "U1.EN ✓, R1.2 ✓"],
    ]);
    expect(rowsOf(await call("parts_health", { all: true }))).toEqual([
      ["R1", "R", "in library", "none set in the schematic", "none", "no", "no"],
      ["U1", "TS100", "in library", "ok", "none", "yes", "yes"],
    ]);
    expect(await call("parts_health")).toMatch(/^2 parts; 1 with a gap\./);
    expect(await call("parts_health", { all: true, limit: 1 })).toMatch(
      /^2 parts; 2 listed\. The first 1 are below \(raise limit\)\. Gaps of all parts: footprint: none set in the schematic \(1\), no datasheet \(1\), no source \(1\)\.\n(?!.*U1)/s,
    );
    expect((await hub.library()).index.progress.symbols).toBe(0);

    if (mode === "review") expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true });
    const checks = await call("checks_run", { limit: 200 });
    expect(checks).toContain("pin_not_connected");
    expect(checks).not.toMatch(/(lib_symbol_\w+|footprint_link_issues) \|.*(TS100|'amp')/);
    const [library, upgraded] = [join(root, folder, "amp.kicad_sym"), join(scratch("upgraded"), "amp.kicad_sym")];
    kicadCli("sym", "upgrade", "--force", "-o", upgraded, library);
    const body = (file: string) => readFileSync(file, "utf8").replace(/^\t\(generator.*\n/gm, "");
    expect(body(upgraded)).toBe(body(library));
    const land = SENSOR.footprint as LandPattern;
    const script = `
footprint, mm = pcbnew.FootprintLoad(sys.argv[1], sys.argv[2]), pcbnew.ToMM
print(json.dumps([dict(number=p.GetNumber(), at=[mm(p.GetX()), mm(p.GetY())], size=[mm(p.GetSizeX()), mm(p.GetSizeY())]) for p in footprint.Pads()]))`;
    expect(JSON.parse(pcbnew(script, join(root, folder, "amp.pretty"), land.name))).toEqual(land.pads);
    await (await hub.library()).refresh();
    expect(await call("library_search", { query: "TS100" })).toMatch(
      /^## In this design.*## Installed symbols.*amp:TS100/s,
    );
  },
);

test("a corrected part is placed as corrected, and parts placed before are named", async () => {
  const { call } = await chat({ design: scratch("empty"), kicads: KICADS });
  await call("project_create");
  const save = async (spec: object) =>
    call("part_save", { part: idIn(await call("part_make", spec)), overwrite: true });
  const place = { op: "place", lib: "amp:TS100", at: [101.6, 76.2] };
  expect(await save(SENSOR)).not.toContain("Warning");
  await call("sch_edit", { ops: [place] });
  const pins = SENSOR.pins.with(0, { number: "1", name: "V IN", type: "power_in" });
  expect(await save({ ...SENSOR, pins })).toContain("\nWarning: the old version stays in U1,");
  const again = [
    { op: "delete", target: "U1" },
    { ...place, ref: "U2" },
    { op: "connect", net: "A", pins: ["U2.V IN"] },
  ];
  expect(await call("sch_edit", { ops: again })).not.toMatch(/^✗/);
  const planned = { name: "A", pins: ["U2.V IN"] };
  expect(await call("connections_set", { nets: [planned] })).toContain("1 already done");
  expect(await call("connections_set", { nets: [planned, { name: "B", pins: ["U2.1"] }] })).toContain(
    "\nU2.V IN = U2.1 is planned on A and B: a pin has one net.",
  );
});

test("an earlier board's parts are found, placed and checked for the Brief, as is a datasheet", async () => {
  const { call, stage } = await chat({ design: scratch("empty"), kicads: KICADS });
  const earlier = copyOf("ecc83");
  put(earlier, { "sym-lib-table": "(sym_lib_table)", "fp-lib-table": "(fp_lib_table)" });
  await stage.hub.addProject(earlier);

  expect(await call("library_search", { query: "zzzz" })).toMatch(/^(Nothing matches “zzzz”\.|\(The library index is)/);
  await (await stage.hub.library()).refresh();
  const found = await call("library_search", { query: "ECC83-pp:ECC83" });
  expect(found).toMatch(/^## Used on earlier boards.* \(U1\) \|.*## Symbols only on earlier boards/s);
  const [symbol, , footprint] = rowsOf(found)[0]!;
  expect(await call("library_get", { kind: "symbol", id: symbol })).toMatch(
    /Not installed; pins from the copy on .*9 pins/s,
  );
  expect(await call("library_get", { kind: "footprint", id: footprint })).toMatch(
    /Not installed; pads.*Pads: 9 · through-hole/s,
  );
  expect(await call("library_get", { kind: "symbol", id: "74xx:74HC00" })).toMatch(
    /^# 74xx:74HC00 \(derived from .*14 pins.*\n\| 4 \|[^\n]*\| input \| 2 \|/s,
  );
  expect(await call("library_get", { kind: "symbol", id: "Diode:BAV99" })).toContain("whose pin 1 is an anode");
  const antennas = ["Texas_SWRA117D_2.4GHz_Left", "Texas_SWRA416_868MHz_915MHz"];
  const told = await Promise.all(antennas.map((name) => call("library_get", { id: `RF_Antenna:${name}` })));
  expect(told.map((text) => [/drawn in copper/.test(text), /names no net tie/.test(text)])).toEqual([
    [true, false],
    [true, true],
  ]);
  expect(await call("library_get", { kind: "footprint", id: "R" })).toBe("✗ Give the id as Library:Name.");
  expect(await call("library_get", { kind: "footprint", id: "A:B" })).toMatch(/^✗ No footprint A:B in the installed/);

  put(stage.root, { "docs/ts100.pdf": DATASHEET, "docs/scanned.pdf": pdf("", [], []) });
  await call("brief_edit", { ops: [{ op: "function", id: "amp", name: "Amplifier" }] });
  const from = { found: { via: "library" } };
  const candidates = [
    { mpn: "ECC83", symbol, footprint, ...from },
    { mpn: "TS100AIDR", ...from },
  ];
  expect(await call("brief_candidates", { function: "amp", candidates })).toContain("added CAND-1, CAND-2");
  const kept = await call("datasheet_get", { source: "docs/ts100.pdf", mpn: "ts100 aidr" });
  const id = idIn(kept);
  expect(kept).toMatch(/: TS100 sensor, 3 pages\.\nPDF: .*\nMatches CAND-2 \(TS100AIDR\)\.\n\| Section/);
  expect((await (await stage.hub.brief()).read(stage.projectId)).status.candidates).toMatchObject({
    "CAND-1": {
      evidence: "verified",
      symbol: { state: "past-board" },
      pinsPads: { state: "match" },
      used: [{ refs: ["U1"] }],
    },
    "CAND-2": { evidence: "verified", datasheet: { state: "cached", id, mpnPage: 3, match: "exact" } },
  });
  expect(await call("datasheet_find", { id, query: "enable low" })).toMatch(/^Page 1 \(2 hits\):\n/);
  expect(await call("datasheet_page", { id, page: 2 })).toMatch(/^\(this page has no text/);
  expect(await call("datasheet_page", { id, page: 4 })).toBe(`✗ Datasheet ${id} has 3 pages.`);
  expect(await call("datasheet_find", { id, query: "none" })).toBe(
    `No page of ${id} mentions all of: none.\n\nPages without text, which may be pictures: 2.`,
  );
  const scanned = await call("datasheet_get", { source: "docs/scanned.pdf" });
  expect(scanned).toMatch(/, 2 pages\.\nPDF: .*\nNo text could be read from it, as from a scanned one/);
  expect(await call("datasheet_find", { id: idIn(scanned), query: "none" })).toMatch(/^✗ No text could be read/);
  const unknown = "✗ No datasheet has the id TS100: datasheet_get gives it, also by part or mpn.";
  expect(await call("datasheet_find", { id: "TS100", query: "enable" })).toBe(unknown);
  expect(await call("datasheet_page", { id: "TS100", page: 1 })).toBe(unknown);

  await call("project_create");
  expect(await call("sch_edit", { ops: [{ op: "place", lib: symbol, at: [101.6, 76.2] }] })).toContain("New parts: U1");
  const dotted = [
    { op: "place", lib: "MCU_Nordic:nRF52832-QFxx", at: [203.2, 101.6], as: "mcu" },
    { op: "connect", net: "LED", pins: ["mcu.P0.13", "U2.P0.14"] },
    { op: "set_fields", target: "mcu", fields: { Datasheet: `\${KIPRJMOD}/docs/ts100.pdf` } },
  ];
  expect(await call("sch_edit", { ops: dotted })).not.toMatch(/^✗/);
  expect(await call("connections_set", { nets: [{ name: "LED", pins: ["U2.P0.13", "U2.P0.14"] }] })).toContain(
    "1 already",
  );
  expect(idIn(await call("datasheet_get", { part: "U2" }))).toBe(id);
  expect(await call("part_swap", { ref: "U1", symbol: "A:B", apply: false })).toContain(
    "\nFind one with library_search.",
  );
});
