// Part swaps on KiCad's demos, judged by KiCad. GAVROVESK_ROUNDS=99 takes every demo board but the largest.

import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, dirname, join, relative } from "node:path";
import { findFootprint, newBoardFindings, newErcFindings, swapPart } from "@gavrovesk/hub/design/swap";
import type { SwapDone, SwapInput, SwapResult } from "@gavrovesk/hub/design/types";
import { sha256 } from "@gavrovesk/hub/files";
import { discoverDesigns } from "@gavrovesk/hub/kicad/designs";
import { BoardFile } from "@gavrovesk/kicad/board";
import type { Finding } from "@gavrovesk/protocol/kicad/reports";
import type { PartSwapRequest } from "@gavrovesk/protocol/wire/parts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { copyOf, DEMOS, demoBoards, rounds, scratch } from "../../../../testing/kicad.js";
import { KICAD, KICADS } from "../../../../testing/register.js";

const configHome = scratch("config");
const tmp = scratch("tmp");
beforeAll(() => void vi.stubEnv("TMPDIR", tmp));
afterAll(() => {
  vi.unstubAllEnvs();
  expect(readdirSync(tmp).filter((name) => /^gavrovesk-(?!kicad-config)|^gvz-/.test(name))).toEqual([]);
});

/** A demo in a subfolder of a project, and a way to swap its parts. A demo's folder can hold several designs. */
async function open(demo: string, stem?: string) {
  const root = scratch("project");
  cpSync(copyOf(demo), join(root, "hardware"), { recursive: true });
  const designs = await discoverDesigns(root);
  const design = designs.find(({ pro }) => pro === `hardware/${stem}.kicad_pro`) ?? designs[0]!;
  const swap = (request: PartSwapRequest, apply: boolean, more: Partial<SwapInput> = {}) =>
    swapPart({
      root,
      design,
      kicad: KICAD,
      kicadFor: (major) => KICADS.forBoard(major),
      configHome,
      index: null,
      openInKicad: [],
      request,
      apply,
      ...more,
    });
  const read = (file: string) => readFileSync(join(root, file), "utf8");
  return { root, design, swap, read };
}

const done = (result: SwapResult): SwapDone => {
  if (!result.ok) throw new Error([result.error, ...(result.failed ?? [])].join("\n"));
  return result;
};

const small = ["ecc83/ecc83-pp.kicad_pcb", "pic_programmer/pic_programmer.kicad_pcb"].map((file) => join(DEMOS, file));
const others = demoBoards().filter((file) => !small.includes(file) && existsSync(file.replace(/pcb$/, "sch")));

it.each([...small, ...others].slice(0, rounds(1)))("gives a resistor of %s a twin of its footprint", async (file) => {
  const { root, swap } = await open(relative(DEMOS, dirname(file)), basename(file, ".kicad_pcb"));
  const board = new BoardFile(file, readFileSync(file, "utf8"));
  let ref = "";
  let name = "";
  let twin: string | null = null;
  for (const { reference, libId } of board.footprints()) {
    if (!/^R\d/.test(reference)) continue;
    ref = reference;
    name = libId.slice(libId.indexOf(":") + 1);
    twin = await findFootprint(libId, join(root, "hardware"), KICAD);
    if (twin !== null) break;
  }
  if (twin === null) return; // no resistor's footprint is in a library here
  mkdirSync(join(root, "hardware/twins.pretty"));
  writeFileSync(join(root, `hardware/twins.pretty/${name}.kicad_mod`), twin);
  const table = join(root, "hardware/fp-lib-table");
  const row = `(lib (name "Twins")(type "KiCad")(uri "\${KIPRJMOD}/twins.pretty")(options "")(descr ""))`;
  const old = existsSync(table) ? readFileSync(table, "utf8") : "(fp_lib_table\n)";
  writeFileSync(table, old.replace(/\)\s*$/, `${row})\n`));

  const result = done(await swap({ ref, footprint: `Twins:${name}` }, true));
  expect(result.changes).toEqual(result.swap.refs.map((each) => expect.stringMatching(`^${each}: .* Twins:`)));
  expect(result.swap.erc).toEqual([]);
  expect(result.swap.board).toMatchObject({ drc: [], unconnected: [] });
});

it("tells how far a part comes to stand beside its old place, and not that one with more pins has another middle", async () => {
  const { root, design, swap, read } = await open("ecc83", "ecc83-pp");
  const notes = async (ref: string, footprint: string) =>
    done(await swap({ ref, footprint }, false)).swap.board!.notes.join("\n");
  const aside = await notes("R1", "Resistor_SMD:R_0805_2012Metric");
  expect(aside).toMatch(/^R1 now stands 3\.8 mm beside its old place, .*: move it back, to \(136.271, 111.76\)\.$/);
  expect(await notes("P1", "TerminalBlock_Altech:Altech_AK300_1x03_P5.00mm_45-Degree")).not.toContain("beside");
  const locked = read(design.pcb!).replaceAll(/\(footprint "[^"]+"/g, "$&\n\t\t(locked yes)");
  writeFileSync(join(root, design.pcb!), locked);
  expect(await notes("R1", "Resistor_SMD:R_0805_2012Metric")).toContain("it is locked, so the person unlocks it");
});

it("says why it does not replace a part that is kept off the board", async () => {
  const { root, design, swap, read } = await open("ecc83", "ecc83-pp");
  const off = (symbol: string) => symbol.replace("(on_board yes)", "(on_board no)");
  const text = read(design.sch!).replace(/\n\t\(symbol\n(?:\t\t.*\n)+?\t\t\(property "Reference" "R3"/, off);
  writeFileSync(join(root, design.sch!), text);
  const error = "R3 is kept off the board, and only parts on it can be replaced here: replace it in KiCad.";
  expect(await swap({ ref: "R3", value: "1k" }, false)).toMatchObject({ ok: false, error });
});

it("tells of the footprint that only the board names, and holds new pins to its pads", async () => {
  const { root, design, swap, read } = await open("ecc83", "ecc83-pp");
  const own = "Footprints:R_Axial_DIN0207_L6.3mm_D2.5mm_P7.62mm_Horizontal";
  const unnamed = read(design.sch!).replace(/("Reference" "R3".*?"Footprint" )"[^"]+"/s, '$1""');
  writeFileSync(join(root, design.sch!), unnamed);
  const { swap: view } = done(await swap({ ref: "R3", value: "10k" }, false));
  const warning = `R3’s symbol names no footprint; the board has ${own}, which every sync keeps.`;
  expect(view).toMatchObject({ footprint: { from: own, to: own }, warnings: [warning] });
  const other = await swap({ ref: "R3", symbol: "Device:R_Potentiometer", pins: { 1: "1", 2: "3" } }, false);
  expect(other.swap!.errors).toEqual([`Pin 3 has no pad on ${own}; its net would not reach the board.`]);
});

it("asks for no pin map while a file can't take the change, and tells beside the questions what KiCad has open", async () => {
  const { root, design, swap, read } = await open("ecc83", "ecc83-pp");
  const plan = async () => {
    const request = { ref: "P1", symbol: "Device:R", pins: { 1: "9" } };
    return (await swap(request, false, { openInKicad: [design.sch!] })).swap!;
  };
  const asked = await plan();
  expect(asked.pinErrors).toContain("The new part has no pin “9”.");
  expect(asked.warnings.at(-1)).toContain(`KiCad has ${design.sch} open`);
  for (const file of [design.pcb!, design.sch!]) {
    const text = read(file);
    writeFileSync(join(root, file), text.replace(/\(version \d+\)/, "(version 20211014)"));
    const { impossible, errors, pinErrors } = await plan();
    expect({ impossible, errors, pinErrors }).toEqual({
      impossible: true,
      errors: [expect.stringContaining(`${file} is in an older KiCad format`)],
    });
    writeFileSync(join(root, file), text);
  }
});

it("tells which net has lost its class with its name", async () => {
  const { root, design, swap, read } = await open("ecc83", "ecc83-pp");
  const project = JSON.parse(read(design.pro));
  const { classes } = project.net_settings;
  classes.push({ ...classes[0], name: "Input", priority: 0 });
  project.net_settings.netclass_patterns = [{ netclass: "Input", pattern: "Net-(P1-PM)" }];
  writeFileSync(join(root, design.pro), JSON.stringify(project));
  const request = { ref: "P1", symbol: "Connector:Screw_Terminal_01x02" };
  expect(done(await swap(request, false, { judged: true })).swap.warnings.at(-1)).toMatch(
    /^Net-\(P1-Pin_2\) is in the net class Default now, not Input: /,
  );
});

it("previews a swap, then carries it out on sheet and board", async () => {
  const { root, design, swap, read } = await open("pic_programmer");
  const [sch, pcb] = [design.sch!, design.pcb!];
  const mpn = '(property "MPN" "RES-1" (at 0 0 0) (layer "F.Fab")) (property "Reference" "R18"';
  writeFileSync(join(root, pcb), read(pcb).replace('(property "Reference" "R18"', mpn));
  const before = [read(sch), read(pcb)];
  const onBoard = expect.stringMatching(/^R18 is 4k7 now, .* on the board is still RES-1,/);
  // an unnamed net takes another name, and copper no longer meets a pad of its net
  const turned = { ref: "R18", symbol: "Device:R_US", pins: { 1: "2", 2: "1" }, value: "4k7" };
  const preview = done(await swap(turned, false, { openInKicad: [pcb, "other"] }));
  expect(preview).toMatchObject({ applied: false, files: [], summary: [], changes: [] });
  expect(preview.swap.pins.map(({ from, to, by }) => [from, to, by])).toEqual([
    ["1", ["2"], "given"],
    ["2", ["1"], "given"],
  ]);
  expect(preview.swap.board!.padNets).toEqual([
    "R18.1: Net-(Q2-C) → /VPP{slash}MCLR",
    "R18.2: /VPP{slash}MCLR → Net-(Q2-C)",
  ]);
  expect(preview.swap.board!.notes).toEqual([onBoard]);
  expect(preview.swap.warnings.slice(-3)).toEqual([
    `KiCad has ${pcb} open: save and close it before replacing; KiCad overwrites files when it saves.`,
    expect.stringMatching(/^A short: R18 pad 1 .* on a track \(Net-\(Q2-C\)\)/),
    expect.stringMatching(/^A short: R18 pad 2 /),
  ]);
  expect([read(sch), read(pcb)]).toEqual(before);

  const refusals: [PartSwapRequest, string, Partial<SwapInput>?][] = [
    [{ ref: "R999" }, "No part R999 in the KiCad netlist of this design."],
    [
      { ref: "R18", symbol: "Device:none" },
      "The symbol Device:none is in none of the project’s or the installed libraries, and no earlier board used it.",
    ],
    [
      { ref: "R18", footprint: "Nowhere:R" },
      "Footprint Nowhere:R was not found in the project's or the installed libraries; the board cannot follow.",
    ],
    [
      { ref: "D1", footprint: "TestPoint:TestPoint_Pad_1.0x1.0mm" },
      "Pin 2 (A) has no pad on TestPoint:TestPoint_Pad_1.0x1.0mm; its net would not reach the board.",
    ],
    [
      { ...turned, was: { Value: "22K", MPN: null } },
      "R18 has changed meanwhile: Value is “220”. Nothing was replaced.",
    ],
    [
      turned,
      `KiCad has ${sch}, ${pcb} open. Save and close them in KiCad first; KiCad overwrites files when it saves.`,
      { openInKicad: [sch, pcb] },
    ],
  ];
  const results = await Promise.all(refusals.map(([request, , more]) => swap(request, true, more)));
  expect(results).toMatchObject(refusals.map(([, error]) => ({ ok: false, error })));
  expect([read(sch), read(pcb)]).toEqual(before);

  const unsaved = before[1]!.replace('(paper "A4")', '(paper "A3")');
  const board = { read: async () => ({ text: unsaved, expect: sha256(before[1]!), unsaved: true }) };
  const { swap: view, ...applied } = done(await swap(turned, true, { board }));
  expect(applied.files).toEqual([sch, pcb]);
  expect(applied.changes).toEqual([expect.stringMatching(/^R18: .* → 4k7 /)]);
  const renamed = /^renamed net Net-\(Q2-C\) to (.*)$/m.exec(applied.summary.join("\n"))?.[1];
  expect(view.board!.footprints).toContain(`Net Net-(Q2-C) renamed ${renamed} (tracks follow)`);
  expect(view.board!.notes).toContainEqual(onBoard);
  expect(view.board!.unconnected).toHaveLength(3);
  expect(applied.counts!.open).toEqual([0, 3]);
  expect(view.board!.drc.filter((line) => line.startsWith("Missing connection"))).toHaveLength(3);
  expect(read(pcb)).toContain('(paper "A3")');
  expect(read(pcb)).not.toContain("Net-(Q2-C)");
});

it.each([
  { ref: "R5", refs: ["R5"] },
  { ref: "R6", alike: ["R1", "R10"], refs: ["R1", "R6", "R10"] },
])(
  "changes nothing but the value of $refs where that is all, also of a footprint that another library has",
  async (one) => {
    const { refs, ...parts } = one;
    const { design, swap, read } = await open("sonde xilinx");
    const before = read(design.pcb!).split("\n");
    const { files, changes, swap: view } = done(await swap({ ...parts, value: "47K" }, true));
    expect(files).toEqual([design.sch, design.pcb]);
    expect(view.refs).toEqual(refs);
    expect(changes).toHaveLength(refs.length);
    const after = read(design.pcb!).split("\n");
    expect(after).toHaveLength(before.length);
    const changed = after.filter((line, i) => line !== before[i]);
    expect(changed).toEqual(refs.map(() => expect.stringContaining('"Value" "47K"')));
  },
);

const footprint = "Resistor_SMD:R_0603_1608Metric";
it.each([{ footprint }, { symbol: "Device:R_US" }])("lets a board that was left behind follow %j", async (named) => {
  const { root, design, swap, read } = await open("pic_programmer");
  const drawn = /("Reference" "R18"[\s\S]*?"Footprint" )"([^"]*)"/;
  writeFileSync(join(root, design.sch!), read(design.sch!).replace(drawn, `$1"${footprint}"`));
  const kept = done(await swap({ ref: "R18" }, true));
  expect([kept.files, kept.swap.board!.notes]).toEqual([
    [],
    [expect.stringMatching(`^R18 is .* on the board and ${footprint} in the schematic; part_swap changes a footprint`)],
  ]);
  expect(done(await swap({ ref: "R18", ...named }, true)).files).toContain(design.pcb);
  expect(new BoardFile("b", read(design.pcb!)).footprint("R18")!.libId).toBe(footprint);
});

it("says so when one of KiCad's checks did not run, and tells what the other found", async () => {
  const { root, swap } = await open("ecc83");
  const cli = join(root, "unchecking-cli");
  writeFileSync(cli, `#!/bin/sh\n[ "$2" = drc ] && exit 3\nexec kicad-cli "$@"\n`, { mode: 0o755 });
  const { swap: view, counts } = done(
    await swap({ ref: "R1", value: "2k2" }, true, { kicad: await KICADS.named(cli) }),
  );
  expect(counts).toBeUndefined();
  expect(view.warnings).toContainEqual(
    expect.stringMatching(/^KiCad’s DRC did not run \(.*\), so new DRC findings are not known\.$/),
  );
  expect(view.erc).toEqual([]);
});

it("has KiCad fill the zones around the new pads, and says so where it can't", async () => {
  const wide = "Resistor_THT:R_Axial_DIN0309_L9.0mm_D3.2mm_P12.70mm_Horizontal";
  const lines = async (more?: Partial<SwapInput>) => {
    const { swap } = await open("pic_programmer");
    const { summary, swap: view } = done(await swap({ ref: "D2", footprint: wide }, true, more));
    return { summary, ...view.board! };
  };
  const [filled, old] = await Promise.all([lines(), lines({ kicadFor: async () => null })]);
  expect(filled.summary).toContainEqual(expect.stringMatching(/^zones refilled by KiCad \d+: \d zones?$/));
  expect(filled.footprints).toContainEqual(expect.stringMatching(/^All zones refilled by KiCad \d+$/));
  expect(filled.drc).not.toContainEqual(expect.stringContaining("Zone"));
  const stale = expect.stringMatching(/^Zone fills around D2 were made for the old pads/);
  // KiCad 10 fills zones without Python
  if (KICAD.version.startsWith("9")) expect(old.drc).toContainEqual(stale);
});

it("tells in a judged plan all that the replacement then tells, also what its pads touch", async () => {
  const { root, design, swap, read } = await open("pic_programmer");
  const before = read(design.pcb!);
  const wide = { ref: "D2", footprint: "Resistor_THT:R_Axial_DIN0309_L9.0mm_D3.2mm_P25.40mm_Horizontal" };
  const plan = done(await swap(wide, false, { judged: true }));
  expect(plan).toMatchObject({ applied: false, files: [] });
  expect(plan.swap.board!.drc).toContainEqual(expect.stringMatching(/short|learance/));
  expect(plan.swap.warnings[0]).toMatch(
    /^A short: D2 pad 2 \(.*\) at .* on J1 pad 2 \(.*\)\. Place D2 or J1 elsewhere\.$/,
  );
  expect(read(design.pcb!)).toBe(before);
  // So does the person's plan, which KiCad doesn't judge.
  expect(done(await swap(wide, false)).swap.warnings).toEqual(plan.swap.warnings);
  // Of several tracks and in which order KiCad names things depends on their uuids, which are new each time; so what
  // has the same words does, too.
  const kinds = (line: string): string[] =>
    Array(Number(/ \(×(\d+)\)$/.exec(line)?.[1] ?? 1)).fill(line.split(": ")[0]);
  const comparable = ({ board, ...others }: SwapDone["swap"]) => ({
    ...others,
    board: { ...board, drc: board!.drc.flatMap(kinds).sort() },
  });

  // Of a large board, KiCad judges only what lies around the part, and finds the same there.
  const save = async <T>(copy: () => Promise<T>) => {
    const copied = await copy();
    writeFileSync(join(root, design.pcb!), before);
    return copied;
  };
  const near = comparable(done(await swap(wide, false, { judged: true, largeFrom: 0, copying: save })).swap);
  const whole = comparable(plan.swap);
  expect(near.warnings).toEqual([
    ...whole.warnings,
    expect.stringMatching(/^KiCad’s DRC looked only within 10 mm of D2: /),
    `${design.pcb} changed while this was planned: the plan is of the files before. Plan it again if that concerns the part.`,
  ]);
  // The plan tells of these itself.
  expect(near.board.drc).toEqual(whole.board.drc.filter((kind) => !/unconnected end|only one layer/.test(kind)));

  expect(comparable(done(await swap(wide, true)).swap)).toEqual(whole);
});

it("replaces a part on a large board, of which KiCad judges what lies around it", async () => {
  const { design, swap, read } = await open("pic_programmer");
  const wide = "Resistor_THT:R_Axial_DIN0309_L9.0mm_D3.2mm_P12.70mm_Horizontal";
  const { files, counts } = done(await swap({ ref: "D2", footprint: wide }, true, { largeFrom: 0 }));
  expect(files).toContain(design.pcb);
  // They are of the whole board.
  expect(counts).toBeUndefined();
  const board = new BoardFile(design.pcb!, read(design.pcb!));
  expect(board.footprint("D2")!.libId).toBe(wide);
  expect(board.footprints().length).toBeGreaterThan(50);
});

it("tells new findings from known ones in other words", async () => {
  const finding = (source: Finding["source"], type: string, description: string, ...items: string[]): Finding => ({
    source,
    severity: "error",
    type,
    description,
    excluded: false,
    file: source === "erc" ? "a.kicad_sch" : null,
    items: items.map((item) => ({ description: item, uuid: `of ${item}`, x: 0, y: 0 })),
  });
  const short = (nets: string, length: number, track = "Track") =>
    finding(
      "drc",
      "shorting_items",
      `Shorting (nets ${nets})`,
      `${track} [/D[0]] on F.Cu, length ${length} mm`,
      "Via [B] on F.Cu",
    );
  const pin = (text: string) => finding("erc", "pin_to_pin", "Pins", `Symbol U1 ${text}, Line]`);
  const open = (ref: string) => finding("erc", "pin_not_connected", "Open", `Symbol ${ref} Pin 3 [X, Input, Line]`);
  const stale = finding("drc", "clearance", "Too near", "Zone [GND] on F.Cu", "Pad 1 [A] of U1 on F.Cu");
  // The same with a pad of the old footprint, and with that of the new one.
  const near = finding("drc", "clearance", "Too near", "Pad 2 [B] of U1 on F.Cu", "Pad 2 [C] of U2 on F.Cu");
  const nearAgain = { ...near, items: near.items.map((item, i) => (i === 0 ? { ...item, uuid: "new" } : item)) };
  const unfound = (symbol: string) => finding("erc", "footprint_link_issues", "No library", `Symbol ${symbol}`);
  const known = [unfound("U1 [74AHC1G08]"), unfound("#PWR043 [GND]")];
  const before = [short("A and B", 1), pin("Hidden pin 1 [GND, Power input"), near, ...known];
  const after = [
    unfound("U1 [74AHC1G02]"),
    unfound("#PWR7 [GND]"),
    short("B and A", 2, "Track (arc)"),
    short("A and B", 3),
    pin("Pin 7 [GND, Power input"),
    pin("Pin 7 [VCC, Power input"),
    open("U1"),
    open("U10"),
    stale,
    { ...stale, excluded: true },
    nearAgain,
  ];
  expect(newBoardFindings(before, after, ["U1"], true)).toEqual([
    "Zone fills around U1 were made for the old pads (1 DRC finding). Refill zones in KiCad (Edit › Fill All Zones) before running DRC or plotting.",
    "Shorting (nets A and B): Track [/D[0]] on F.Cu, length 3 mm; Via [B] on F.Cu",
  ]);
  const over = (ref: string) => finding("drc", "courtyards_overlap", "Overlap", `Footprint ${ref}`, "Footprint U1");
  const others = Array.from({ length: 199 }, (_, i) =>
    finding("drc", "courtyards_overlap", "Overlap", `Footprint C${i}`),
  );
  const other = finding("drc", "courtyards_overlap", "Overlap", "Footprint C200");
  expect(newBoardFindings(others, [...others.slice(2), over("C1"), other], ["U1"], true)).toEqual([
    "Overlap: Footprint C1; Footprint U1",
    expect.stringMatching(/list was full for courtyards_overlap .* can’t tell/),
  ]);
  expect(newBoardFindings(others, others, ["U1"], false, true)).toEqual([]);
  const via = (type: string) => finding("drc", type, type, "Via [B] on F.Cu", "Pad 1 [A] of U1 on F.Cu");
  expect(newBoardFindings([], ["clearance", "shorting_items", "clearance"].map(via), ["U1"], true)).toEqual([
    "shorting_items: Via [B] on F.Cu; Pad 1 [A] of U1 on F.Cu",
    "clearance: Via [B] on F.Cu; Pad 1 [A] of U1 on F.Cu (×2)",
  ]);
  const ofOne = ["hole_clearance", "shorting_items", "solder_mask_bridge"].map(via);
  expect(newBoardFindings([], ofOne, ["U1"], true)).toEqual([expect.stringMatching(/^shorting_items: /)]);
  const noNets = () => Promise.reject(new Error("Nothing here is of a net."));
  expect(await newErcFindings(before, after, ["U1"], noNets)).toEqual([
    "Pins: Symbol U1 Pin 7 [VCC, Power input, Line] (a.kicad_sch)",
    "Open: Symbol U10 Pin 3 [X, Input, Line] (a.kicad_sch)",
  ]);
});
