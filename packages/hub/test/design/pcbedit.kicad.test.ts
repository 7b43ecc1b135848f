// Board edits on KiCad's demos, judged by KiCad.

import { appendFileSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { routedUuids } from "@gavrovesk/hub/design/copper/routed";
import { changeBoard, drawRouteStep } from "@gavrovesk/hub/design/pcbedit";
import type { DrawnStep } from "@gavrovesk/hub/design/pcbedit/routing";
import { parsePcbOps } from "@gavrovesk/hub/design/pcbops";
import { editSchematic } from "@gavrovesk/hub/design/schedit";
import { findFootprint } from "@gavrovesk/hub/design/swap";
import type { PcbEditDone, PcbEditInput, PcbEditResult } from "@gavrovesk/hub/design/types";
import { sha256 } from "@gavrovesk/hub/files";
import { runChecks } from "@gavrovesk/hub/kicad/checks";
import { discoverDesigns } from "@gavrovesk/hub/kicad/designs";
import { NetlistCache } from "@gavrovesk/hub/kicad/netlist";
import { boardClasses } from "@gavrovesk/hub/kicad/pcbnew";
import { type ClassRow, emptyLayout, type LayoutRecord } from "@gavrovesk/hub/layout/model";
import { classMismatches } from "@gavrovesk/hub/layout/netclasses";
import { namedStep } from "@gavrovesk/hub/layout/routestep";
import { BoardFile } from "@gavrovesk/kicad/board";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { editItems } from "@gavrovesk/kicad/pcbops";
import { editBoard } from "@gavrovesk/kicad/pcbsync";
import { copperItems } from "@gavrovesk/kicad/route";
import { lackingTeardrops } from "@gavrovesk/kicad/teardrops";
import { zones } from "@gavrovesk/kicad/zones";
import type { Point } from "@gavrovesk/protocol/point";
import { round4 } from "@gavrovesk/protocol/rounding";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { copyOf, kicadCli, kicadMajor, openEditor, saveUntil, scratch } from "../../../../testing/kicad.js";
import { KICAD } from "../../../../testing/register.js";
import { boardOf, filled, part, track, via } from "../../../kicad/test/copper.js";

/**
 * TMPDIR points here for the whole run, so temporary folders made by the code under test can be
 * counted at the end. The last hook fails if one stays behind; only names beginning with
 * gavrovesk-kicad-config are let through.
 */
const tmp = scratch("tmp");
beforeAll(() => void vi.stubEnv("TMPDIR", tmp));
afterAll(() => {
  vi.unstubAllEnvs();
  expect(readdirSync(tmp).filter((name) => /^gavrovesk-(?!kicad-config)|^gvz-/.test(name))).toEqual([]);
});

/**
 * All tests share this KiCad configuration folder and the netlist cache, while open gives each
 * test its own copy of a demo.
 */
const configHome = scratch("config");
const netlists = new NetlistCache(async () => KICAD);

/**
 * Copies a demo and returns helpers bound to that copy. Both read and board go to the disk on each
 * call, so a value taken before an edit keeps the old state and a new call shows the new one. In
 * input, the spread of more comes last: a test can replace any default, such as the netlist, the
 * footprint lookup, or ops that are parsed already.
 */
async function open(demo: string) {
  const root = copyOf(demo);
  const design = (await discoverDesigns(root))[0]!;
  const input = async (ops: object[], more: Partial<PcbEditInput> = {}): Promise<PcbEditInput> => ({
    root,
    design,
    kicad: KICAD,
    pcbnew: KICAD,
    layout: emptyLayout(),
    ops: parsePcbOps(ops),
    apply: true,
    netlist: design.sch === null ? null : await netlists.get(root, design.sch),
    configHome,
    footprint: (id) => findFootprint(id, dirname(join(root, design.pro)), KICAD),
    ...more,
  });
  const edit = async (...asked: Parameters<typeof input>): Promise<PcbEditResult> => changeBoard(await input(...asked));
  const read = (file: string) => readFileSync(join(root, file), "utf8");
  const board = () => new BoardFile(design.pcb!, read(design.pcb!));
  return { root, design, input, edit, read, board };
}

/** Fails with the refusal, so that a test shows what KiCad found. */
const done = (result: PcbEditResult): PcbEditDone => {
  if (!result.ok) throw new Error(result.error);
  return result;
};

test("keeps the classes of nets when the person saves the schematic", async () => {
  const { root, design, edit, read } = await open("pic_programmer");
  // Rows carry only the columns that this test needs, hence the cast to ClassRow below.
  const row = (id: string, kicad: string, nets: string[], width: number) => ({ id, kicad, nets, pairs: [], width });
  const classes = [
    row("supply", "Supply", ["VCC", "VPP"], 0.6),
    row("data", "Data", ["/DATA-RB7", "/pic_sockets/VPP-MCLR"], 0.3),
  ] as unknown as ClassRow[];
  const layout = { ...emptyLayout(), classes };
  const result = done(await edit([{ op: "netclasses" }], { layout }));
  // KiCad 10 fills this board's zones otherwise than its file has them.
  expect(result.files.filter((file) => file !== design.pcb)).toEqual([design.pro]);
  expect(result.summary).toContainEqual(
    expect.stringMatching(/^KiCad read back: \d nets in the classes the table gives/),
  );
  // The same table a second time must write nothing; otherwise each call would touch the project
  // file again.
  expect(done(await edit([{ op: "netclasses" }], { layout }))).toMatchObject({
    files: [],
    summary: ["netclasses: the project already holds the table."],
  });

  const editor = await openEditor("eeschema", join(root, design.sch!));
  // Both texts are taken before the save, so isSaved can tell that each file has really changed.
  // The closing brace at the end of the project file guards against reading it half written.
  const [sheet, project] = [read(design.sch!), read(design.pro)];
  // The project file is written last, and must be whole before the editor is ended.
  const isSaved = () => read(design.sch!) !== sheet && read(design.pro) !== project && /\}\s*$/.test(read(design.pro));
  saveUntil(editor, isSaved);
  // The classes are read through KiCad after the editor has rewritten the project, so they show
  // what survived the save rather than what the edit wrote.
  const kept = await boardClasses(KICAD, root, design.pcb!, configHome);
  expect(classMismatches(layout, kept!)).toEqual([]);
  expect(kept!.get("VCC")?.[0]).toBe("Supply");
});

test("brings a board back in step with its schematic", async () => {
  const { root, design, edit, read, board } = await open("stickhub");
  const parity = async () =>
    (await runChecks(root, design, KICAD)).findings.filter(({ source }) => source === "parity").length;
  // The demo may have parity findings of its own, so the test compares counts and does not ask for
  // zero.
  const before = await parity();
  const { text } = board();
  const lost = board().footprint("C20")!;
  // R3 and R4 trade names by way of R3~sync, because renaming R4 to R3 directly would leave two
  // parts called R3 for a moment. The three nets get names that the schematic does not know.
  const swapped = editBoard(board(), [
    { op: "rename", ref: "R3", to: "R3~sync" },
    { op: "rename", ref: "R4", to: "R3" },
    { op: "rename", ref: "R3~sync", to: "R4" },
    { op: "set_fields", ref: "R5", fields: new Map([["Datasheet", "another"]]) },
    { op: "rename_net", from: "+3.3V", to: "+3V" },
    { op: "rename_net", from: "GND", to: "G" },
    { op: "rename_net", from: "+1V8", to: "CORE" },
  ]);
  // C20 is cut from the text after the renames, so its node has to come from a parse of that same
  // text; positions from the first board would no longer fit.
  const without = new TextEdit(swapped.text);
  without.remove(new BoardFile("b", swapped.text).footprint("C20")!.node);
  writeFileSync(join(root, design.pcb!), without.apply());
  const sheet = read(design.sch!);
  // Searches backwards from C20's reference for the nearest dnp flag before it, so that the flag
  // of this symbol is changed and not that of a later one. The board then lacks a part that the
  // schematic marks as not to be populated.
  const flag = sheet.lastIndexOf("(dnp no)", sheet.indexOf('"Reference" "C20"'));
  writeFileSync(join(root, design.sch!), `${sheet.slice(0, flag)}(dnp yes)${sheet.slice(flag + "(dnp no)".length)}`);
  expect(await parity()).toBeGreaterThan(before);

  // The rows name two nets as the board has them now, +3V and CORE, but GND as the schematic does.
  // After the sync +3V and CORE are gone, so each row puts another case to the class check.
  const rows = [
    { id: "supply", kicad: "Supply", nets: ["+3V"], width: 1.5 },
    { id: "gnd", kicad: "Ground", nets: ["GND"], width: 1 },
    { id: "core", kicad: "Core", nets: ["CORE"], width: 0.4 },
  ];
  const project = JSON.parse(read(design.pro));
  const { classes: own } = project.net_settings;
  own.push({ ...own[0], name: "Core", priority: 0, track_width: 0.4 });
  // The pattern +1V* does not match CORE but does match +1V8, the name the sync brings back. That
  // net therefore keeps the class Core and its 0.4 mm, and gets no warning.
  project.net_settings.netclass_patterns = [{ netclass: "Core", pattern: "+1V*" }];
  writeFileSync(join(root, design.pro), JSON.stringify(project));
  const classes = rows.map((row) => ({ ...row, pairs: [] })) as unknown as ClassRow[];
  const layout = { ...emptyLayout(), classes };
  const classless = ({ warnings }: PcbEditDone) => warnings.filter((text) => text.includes("in no class"));
  // A dry run, so the board stays out of step for the real sync that follows. With netclasses in
  // the same call the table's classes count as written, and no net is reported as classless.
  expect(classless(done(await edit([{ op: "sync" }, { op: "netclasses" }], { layout, apply: false })))).toEqual([]);
  const result = done(await edit([{ op: "sync" }], { layout }));
  // Without netclasses the project has no class for GND, and the warning says which call mends
  // that. +3.3V is warned of separately below, as it lost the class its old name +3V has in the
  // table.
  expect(classless(result)).toEqual(["KiCad has GND in no class: write the class table (netclasses)."]);
  expect(result.warnings.filter((text) => text.includes("doesn’t have the class"))).toEqual([
    expect.stringMatching(/^\+3\.3V doesn’t have the class .* as \+3V \(tracks 1\.5 mm/),
  ]);
  expect(result.summary).toContainEqual(expect.stringMatching(/^KiCad read back: 1 footprint and /));
  expect(await parity()).toBe(before);
  // Positions are compared with the text from before the trade: each reference must be back on the
  // footprint that bore it, not merely present on the board.
  const places = (of: BoardFile) => ["R3", "R4"].map((ref) => of.footprint(ref)!.at);
  expect(places(board())).toEqual(places(new BoardFile("b", text)));
  expect(board().footprint("C20")!.libId).toBe(lost.libId);
  // A second sync finds nothing to do and lists no file.
  expect(done(await edit([{ op: "sync" }])).files).toEqual([]);
});

test("gives parts their new references though KiCad then sees that one has another footprint in the schematic", async () => {
  const { root, design, edit, read, board } = await open("stickhub");
  // The path ties a footprint to its symbol. It is noted before the trade, to tell at the end
  // which footprint bears which reference.
  const paths = ["R3", "R4"].map((ref) => board().footprint(ref)!.path);
  const trade = [
    { op: "rename", ref: "R3", to: "R3~sync" },
    { op: "rename", ref: "R4", to: "R3" },
    { op: "rename", ref: "R3~sync", to: "R4" },
  ] as const;
  writeFileSync(join(root, design.pcb!), editBoard(board(), trade).text);
  const sheet = read(design.sch!);
  // The index of the first character after the opening quote of R3's footprint field. The slice
  // below resumes at the next quote, so only the name between the two quotes is replaced.
  const at = sheet.indexOf('"Footprint" "', sheet.indexOf('"Reference" "R3"')) + '"Footprint" "'.length;
  const other = "Resistor_SMD:R_1206_3216Metric";
  writeFileSync(join(root, design.sch!), `${sheet.slice(0, at)}${other}${sheet.slice(sheet.indexOf('"', at))}`);

  // The sync does not swap the footprint by itself: it warns with both names and points to
  // part_swap, while the references are still put right.
  const { warnings } = done(await edit([{ op: "sync" }], { report: true }));
  expect(warnings.join("\n")).toContain(
    `R3 is footprints:R_1005_C on the board and ${other} in the schematic; part_swap`,
  );
  expect(["R3", "R4"].map((ref) => board().footprint(ref)!.path)).toEqual(paths);
});

test("adds one more of its own parts to a board without libraries, and keeps a plane clear of a pad that left it", async () => {
  const { root, design, edit, board } = await open("pic_programmer");
  const all = board().footprints();
  // The part to lose must lie at angle 0 on the front, so that a copy taken from a turned twin on
  // the back shows whether rotation and side were undone.
  const lost = all.find(({ reference, angle, side }) => /^R\d/.test(reference) && angle === 0 && side === "front")!;
  const twins = all.filter(({ libId }) => libId === lost.libId).map(({ reference }) => reference);
  // what is left of its kind lies turned, on the back
  const aside = twins.map((ref, i) => ({
    op: "place",
    ref,
    at: [-50 - 20 * i, 0],
    rotation: 90,
    side: "back",
    tracks: "remove",
  }));
  // With memory the changed board comes back as text in the result. The lost part is then cut from
  // that text, and the outcome is written as the starting board.
  const turned = new BoardFile("b", done(await edit(aside, { memory: true, report: true })).board!);
  const without = new TextEdit(turned.text);
  without.remove(turned.footprint(lost.reference)!.node);
  writeFileSync(join(root, design.pcb!), without.apply());
  const off = { root, design, kicad: KICAD, sheet: null, index: null, openInKicad: [] };
  // Pin C2.2 loses its net in the schematic only, so the coming sync has to take that pad off its
  // net on the board.
  expect(await editSchematic({ ...off, ops: [{ op: "disconnect", pin: "C2.2" }] })).toMatchObject({ ok: true });

  // The lookup finds no footprint at all, which forces the sync to copy one from a part on the
  // board.
  const { warnings, summary } = done(await edit([{ op: "sync" }], { footprint: async () => null, report: true }));
  expect(warnings).toContainEqual(
    expect.stringMatching(`^${lost.reference}: .* no library Vesk can read; copied from R`),
  );
  // Pad positions are taken relative to the footprint's own origin and rounded, so where the copy
  // was put does not matter, but a wrong turn or side would show.
  const pads = ({ at: [x, y], pads: own }: typeof lost) =>
    own.map(({ number, at, size, layers }) => [number, round4(at[0] - x), round4(at[1] - y), size, layers]);
  const added = board().footprint(lost.reference)!;
  expect([added.side, pads(added)]).toEqual(["front", pads(lost)]);
  expect(summary).toContainEqual(expect.stringMatching(/^Zones refilled by KiCad/));
  // The plane that C2.2 left must not turn up in the summary by name, though the zones were filled
  // anew.
  expect(summary.join("\n")).not.toContain("Zone [GND]");
});

test("brings a part whose symbol has a pin more than its footprint has pads", async () => {
  const { design, root, edit, board } = await open("pic_programmer");
  const without = new TextEdit(board().text);
  without.remove(board().footprint("R5")!.node);
  writeFileSync(join(root, design.pcb!), without.apply());
  // Renames the library footprint's pad 2 to 3, so the symbol's pin 2 has no pad to go to. The
  // sync must still bring the part, with the pads as the library has them.
  const footprint = async (id: string) => {
    const text = await findFootprint(id, dirname(join(root, design.pro)), KICAD);
    return text?.replace('(pad "2"', '(pad "3"') ?? null;
  };
  done(await edit([{ op: "sync" }], { footprint }));
  expect(
    board()
      .footprint("R5")!
      .pads.map(({ number }) => number),
  ).toEqual(["1", "3"]);
});

test("says which parts stand on the other side of the board from the pins that they serve", async () => {
  const { root, design, edit } = await open("ecc83");
  const outline = '(gr_rect (start 0 0) (end 60 40) (layer "Edge.Cuts"))';
  const parts = [part("U1", "20 20", ["A", "0 0"]), part("C1", "50 30", ["A", "0 0"], ["G", "2 0"])];
  // A small made-up board takes the place of the demo's: U1 and C1 share net A, and both start on
  // the front.
  writeFileSync(join(root, design.pcb!), boardOf(outline, ...parts).text);
  const near = { op: "place_near", ref: "C1", anchor: "U1.1" };
  const warned = async (...ops: object[]) => done(await edit(ops, { memory: true })).warnings;
  // The flip comes first in the same call, so place_near judges C1 on the back. The call after
  // this one leaves the flip out, and the warning must vanish.
  expect(await warned({ op: "flip", ref: "C1" }, near)).toEqual([
    expect.stringContaining("a via away: C1 (U1.1). flip"),
  ]);
  expect(await warned(near)).toEqual([]);
});

test("draws removed nets again without a new fault", async () => {
  const { input, edit } = await open("stickhub");
  const links = [
    ["/LED1", "R7.2", "U1.3"],
    ["/LED5", "R11.2", "U1.48"],
    ["Net-(U2-CAP)", "U2.7", "C28.1"],
  ];
  const remove = (nets: string[]) => nets.map((net) => ({ op: "remove_copper", net }));
  // Removal and drawing go in one call. The board is judged as it stands after both, so the gap in
  // between is never counted as an open connection.
  const connected = await edit([
    ...remove(links.map(([net]) => net!)),
    ...links.map(([net, from, to]) => ({ op: "connect", net, from, to })),
  ]);
  expect(done(connected).step).toMatchObject({ readback: true, drc: { added: [] } });
  expect(done(connected).step.counts!.open).toEqual([0, 0]);

  const nets = ["/LED4", "Net-(J1-Pin_1)", "Net-(U1-REXT)"];
  const call = { op: "route_step" as const, nets };
  // drawRouteStep only works out operations here. They are applied further down by a separate
  // edit, which needs the same removals in front of them because the nets are still drawn on disk.
  const routed = await drawRouteStep(await input(remove(nets)), call);
  // Net-(J1-Pin_1) stood at 0.6 mm while its class says 0.15 mm. The width that was there wins,
  // and a note says so.
  const wide = /^Drawn as wide as what stood there: .*Net-\(J1-Pin_1\) 0\.6 mm \(its class: 0\.15 mm\)/;
  expect(routed).toMatchObject({
    ok: true,
    notes: [expect.stringMatching(/3 of 3 connections drawn/), expect.stringMatching(wide)],
  });
  const ops = [...parsePcbOps(remove(nets)), ...(routed as DrawnStep).ops];
  // The operations are parsed already, so they go in through the second argument and replace the
  // empty list.
  const drawn = done(await edit([], { ops }));
  expect(drawn.step.counts!.open).toEqual([0, 0]);

  const draw = async (more: Partial<PcbEditInput> = {}) => drawRouteStep(await input([], more), call);
  // Now that the nets are drawn on disk, the same call has nothing left to do. That is an answer
  // with no operations, not a refusal.
  expect(await draw()).toMatchObject({
    ops: [],
    notes: [expect.stringMatching(/^route_step \S+ has nothing to draw: every connection of its nets/)],
  });
  expect(await draw({ signal: AbortSignal.abort() })).toEqual({ ok: false, error: "Not done: the run was stopped." });

  // A step of kind planes is not for the router, even when its net lacks tracks. The refusal names
  // the zones to draw first.
  const steps = [{ ...namedStep(["/LED4"], ["F.Cu"], null), id: "RS-1", kind: "planes" as const }];
  const planes = await input(remove(nets), { layout: { ...emptyLayout(), steps } });
  expect(await drawRouteStep(planes, { op: "route_step", step: "RS-1" })).toMatchObject({
    error: expect.stringMatching(/^Not done: RS-1 is a step of planes, .* Draw the zones of \/LED4 on F\.Cu first/),
  });
});

test("finds around an edit of a large board what it finds on the whole, and fills that alike", async () => {
  const { root, design, edit, input, read } = await open("pic_programmer");
  const start = read(design.pcb!);
  const move = [{ op: "move", ref: "R3", by: [0, 0.5], tracks: "leave" }];
  const runs = [];
  // Undefined keeps the usual limit for what counts as a large board; 0 makes this board large, so
  // the narrower check runs on it. The file is put back before each run, so both make the same
  // edit.
  for (const largeFrom of [undefined, 0]) {
    writeFileSync(join(root, design.pcb!), start);
    const { step, facts, warnings } = done(await edit(move, { report: true, ...(largeFrom === 0 && { largeFrom }) }));
    runs.push({ step, facts: facts!, warnings, text: read(design.pcb!) });
  }
  const [whole, near] = runs as [(typeof runs)[0], (typeof runs)[0]];
  // Without a new fault the comparison after it would pass on two empty lists.
  expect(whole.step.drc!.added.length).toBeGreaterThan(0);
  // Sorted, because only the set of faults has to agree, not the order in which they were found.
  expect([...near.step.drc!.added].sort()).toEqual([...whole.step.drc!.added].sort());
  expect(near.text).toBe(whole.text);
  expect(near.warnings).toEqual([...whole.warnings, expect.stringMatching(/^KiCad’s DRC looked only within 10 mm of/)]);
  // The check near the edit has no counts for the whole board, so it leaves them out, and its
  // first fact states how far it looked.
  expect([near.step.counts, near.facts[0]]).toEqual([
    undefined,
    expect.stringMatching(/^DRC errors .*, distances only within 10 mm of/),
  ]);
  // Open connections are compared in full: the 10 mm limit is said of distances only.
  const opens = ({ facts }: typeof near) => facts.filter((line) => line.startsWith("Opens"));
  expect(opens(near)).toEqual(opens(whole));

  // Until it is written, its zones keep their fills.
  const nets = ["VPP"];
  const ops = [...parsePcbOps(nets.map((net) => ({ op: "remove_copper", net })))];
  const drawn = await drawRouteStep(await input([], { ops, largeFrom: 0 }), { op: "route_step", nets });
  expect(drawn).toMatchObject({ ok: true, notes: expect.arrayContaining([expect.stringContaining("as they were")]) });
});

test("takes off what a part has left of the router's own track by moving away, but nothing that somebody drew", async () => {
  const { root, design, input } = await open("stickhub");
  const outline = '(gr_rect (start 0 0) (end 60 40) (layer "Edge.Cuts"))';
  const ends = [part("U1", "20 20", ["A", "0 0"]), part("C1", "50 18", ["A", "0 0"]), track("A", "20 20", "50 20")];
  // The shape handed to routedUuids. The ids follow from the geometry, and that is how the
  // router's own copper can be told from a person's.
  const segment = (...points: Point[]) => ({ kind: "segment" as const, layer: "F.Cu", points, width: 0.2, drill: 0 });
  const at: Point[] = [[52, 22]];
  // C1's pad is at 50 18, while this stub runs from 50 20 to 52 22 and ends in a via: what is left
  // where the part no longer stands.
  const [old, end] = [track("A", "50 20", "52 22"), via("A", "52 22")];
  const [oldId] = routedUuids(segment([50, 20], [52, 22]));
  const [endId] = routedUuids({ kind: "via", layer: "", points: at, width: 0.6, drill: 0.3 });
  const [aloneId] = routedUuids(segment([30, 30], [32, 30]));
  // The same stub and via, but with the ids the router would give them in place of those from the
  // test helpers.
  const [ours, oursEnd] = [old.replace("50 20>52 22", oldId!), end.replace("via 52 22", endId!)];
  const alone = track("A", "30 30", "32 30").replace("30 30>32 30", aloneId!);
  // Writes the board with the given leftovers, asks for a route step of net A and returns the ids
  // it would remove. The board is written anew each time, so the cases do not affect one another.
  const removed = async (...left: string[]) => {
    writeFileSync(join(root, design.pcb!), boardOf(outline, ...ends, ...left).text);
    const drawn = await drawRouteStep(await input([]), { op: "route_step", nets: ["A"] });
    return (drawn as DrawnStep).ops.flatMap((op) => (op.op === "remove_copper" ? op.uuids! : [])).sort();
  };
  // The router's stub, its via and the loose piece at 30 30 all go. The next case has the same
  // stub and via with other ids, and there nothing may be removed.
  expect(await removed(ours, oursEnd, alone)).toEqual([oldId, endId, aloneId].sort());
  expect(await removed(old, end)).toEqual([]);

  // Where no way is found, all stays, and the answer says so.
  writeFileSync(join(root, design.pcb!), boardOf(outline, ends[0]!, ends[1]!, track("B", "40 0", "40 40"), alone).text);
  // The track of B crosses the board from edge to edge at x 40, between U1 at x 20 and C1 at x 50.
  // With F.Cu as the only layer there is no way round, so the router's piece must stay as well.
  expect(await drawRouteStep(await input([]), { op: "route_step", nets: ["A"], layers: ["F.Cu"] })).toMatchObject({
    ops: [],
    notes: [expect.stringMatching(/drew nothing.* Copper of A reaches no pad/)],
  });
});

// The board is in KiCad 10's format.
test.runIf(kicadMajor() >= 10)(
  "stands a clamp's via to the plane where the step has nothing else to draw, once",
  async () => {
    const { root, design, input } = await open("stickhub");
    const outline = '(gr_rect (start 0 0) (end 60 40) (layer "Edge.Cuts"))';
    // The footprint's name is changed to that of a diode package; GND is on the pad at 20 20 and
    // LOAD on the one at 23 20.
    const clamp = part("D1", "20 20", ["GND", "0 0"], ["LOAD", "3 0"]).replace("L:P", "L:D_SMAJ");
    // GND is poured on both layers up to 1 mm from the edge, so the pad is connected already and
    // the step has no track to draw.
    const pours = ["F.Cu", "B.Cu"].map((layer) => filled("GND", layer, layer, 1, 1, 59, 39));
    const classes = [{ id: "load", kind: "power", kicad: "Default", nets: ["LOAD"], pairs: [], current: 0.5 }];
    const layout = { ...emptyLayout(), classes: classes as unknown as ClassRow[] };
    const drawn = async (...beside: string[]) => {
      writeFileSync(join(root, design.pcb!), boardOf(outline, clamp, ...pours, via("GND", "40 30"), ...beside).text);
      const step = await drawRouteStep(await input([], { layout }), { op: "route_step", nets: ["GND"] });
      if (!step.ok) throw new Error(step.error);
      return step.ops.map(({ op }) => op);
    };
    // The first board gets one via. On the second a GND via stands 1 mm from the pad with a track
    // to it, and another must not be added.
    expect(await drawn()).toEqual(["via"]);
    expect(await drawn(via("GND", "20 21"), track("GND", "20 20", "20 21"))).toEqual([]);
  },
);

test("gives tracks that are drawn again their teardrops, or tells who does", async () => {
  const { root, design, edit, board } = await open("complex_hierarchy");
  const isNewer = kicadMajor() >= 10;
  if (isNewer) kicadCli("pcb", "upgrade", join(root, design.pcb!));
  // The lack is measured from a clean start; otherwise the two missing teardrops below could have
  // been there before.
  expect(lackingTeardrops(board())).toEqual([]);
  const net = "Net-(D301-K)";
  const drops = () => zones(board()).filter((zone) => zone.teardrop && zone.net === net).length;
  // The track is drawn again over the same points without a width, so the edit has to take it from
  // the copper it removes, and the summary says that it did.
  const [track] = copperItems(board()).filter((item) => item.net === net);
  const again = { op: "track", net, layer: "B.Cu", points: track!.points };
  const { summary, warnings } = done(await edit([{ op: "remove_copper", net }, again], { report: true }));
  expect(summary[0]).toMatch(/ removed, with 2 teardrops$/);
  expect(summary).toContainEqual(expect.stringContaining(`${net} is as wide as what stood there, ${track!.width} mm`));
  // From KiCad 10 on the two teardrops are made anew and there is no warning. Before that none
  // are, and the warning names the two pads that wait for theirs.
  expect([drops(), warnings]).toEqual(
    isNewer
      ? [2, []]
      : [
          0,
          [
            expect.stringMatching(
              /^2 pads or vias lack their teardrops now \(D301\.1, D302\.2\)\. They get new ones once/,
            ),
          ],
        ],
  );
  expect(lackingTeardrops(board())).toHaveLength(isNewer ? 0 : 2);
  expect(summary.includes("KiCad made 2 new teardrops")).toBe(isNewer);
});

test("tells how KiCad fills a new zone, and keeps the person from losing a plane to it", async () => {
  const { edit, board } = await open("ecc83");
  const layout = {
    ...emptyLayout(),
    layers: { roles: [{ layer: "B.Cu", role: "ground", net: "GND" }], vias: [] },
  } as unknown as LayoutRecord;
  // The zone covers 14 by 12 mm, up to 168 mm² of the layer that the layout gives to GND. Its
  // higher priority lets it take that area from the plane.
  const zone = {
    ...{ op: "zone", name: "ISLAND", net: "Net-(P2-P1)", layers: ["B.Cu"], priority: 1 },
    outline: { rect: { at: [130, 118], size: [14, 12] } },
  };
  // Without report the loss of plane refuses the call, and the message gives the area before and
  // after.
  expect(await edit([zone], { layout })).toEqual({
    ok: false,
    error: expect.stringMatching(
      /^Not done: zone ISLAND takes \d+ mm² of GND's plane on B\.Cu \(\d+ → \d+ mm²\)\. Nothing was written\.$/,
    ),
  });
  const wider = { op: "zone_edit", zone: "ISLAND", set: { clearance: 0.5 } };
  // With report the zone is written and the loss comes back as a fact. The second operation finds
  // the zone by the name that the first has just given it.
  const drawn = done(await edit([zone, wider], { layout, report: true }));
  expect(drawn.summary).toContainEqual(
    expect.stringMatching(/^KiCad read back: zone ISLAND \(Net-\(P2-P1\)\) filled on B\.Cu \(\d+ mm²\)\.$/),
  );
  expect(drawn.facts).toContainEqual(expect.stringMatching(/^Planes .*GND B\.Cu \d+→\d+/));
  expect(zones(board()).map(({ name }) => name)).toContain("ISLAND");
});

test("writes a person's change only when KiCad finds no new fault in it", async () => {
  const { root, design, edit, read } = await open("ecc83");
  const pcb = design.pcb!;
  const text = read(pcb);
  // Moving R3 by 3.175 mm brings its courtyard over that of C2, while the 0.01 mm move below
  // causes no fault. The later refusals can therefore only come from what happens to the files.
  const onto = [{ op: "move", ref: "R3", by: [3.175, 0], tracks: "leave" }];
  expect(await edit(onto)).toMatchObject({
    ok: false,
    error:
      "Not done: DRC finds 1 new fault on the changed board. Nothing was written.\n- courtyards_overlap: Courtyards overlap (Footprint C2, Footprint R3)",
  });
  const off = [{ op: "move", ref: "R3", by: [0, 0.01], tracks: "leave" }];
  // heldNow answers which files are open in KiCad at the time of writing. Here it returns all it
  // was asked about.
  expect(await edit(off, { heldNow: async (files) => [...files] })).toEqual({
    ok: false,
    error: `Not done: KiCad opened ${pcb} while this step ran. Nothing was written; repeat the call.`,
  });
  expect(await edit(off, { boardSha: sha256("another board") })).toEqual({
    ok: false,
    error: "Not done: the board changed while this step was worked out. Nothing was written; repeat the call.",
  });
  // Reports no open file but changes the board as a side effect, as a save during the check would.
  // The edit has to notice this from the content.
  const saved = async () => {
    appendFileSync(join(root, pcb), "\n");
    return [];
  };
  expect(await edit(off, { heldNow: saved })).toEqual({
    ok: false,
    error:
      "Not done: the files changed while the step was checked. Nothing was written; read the board again and repeat the call.",
  });
  // The only difference is the line break that the test itself appended, so none of the refused
  // calls wrote.
  expect(read(pcb)).toBe(`${text}\n`);

  // The same overlap that was refused above is written under report, with the new faults listed as
  // facts.
  const agents = done(await edit(onto, { report: true }));
  expect(agents).toMatchObject({ applied: true, files: [pcb], did: "moved R3 by 3.175, 0 mm" });
  expect(agents.facts).toEqual(
    expect.arrayContaining([
      expect.stringMatching(/^DRC errors \d+→\d+ \(\+2 −0\)$/),
      expect.stringMatching(/^\+courtyards_overlap Footprint C2, Footprint R3 @/),
    ]),
  );
});

test("counts no faults of old fills, where the person has moved a part in KiCad without filling the zones anew", async () => {
  const { root, design, edit, read, board } = await open("ecc83");
  // Another value in the schematic gives the sync something to change.
  writeFileSync(join(root, design.sch!), read(design.sch!).replace('"Value" "10uF"', '"Value" "22uF"'));
  writeFileSync(join(root, design.pcb!), editItems(board(), [{ op: "move", ref: "C1", by: [0, 1] }]).text);
  const { findings } = await runChecks(root, design, KICAD);
  // Shows that the moved part really lies too near the old fill when the board is checked as it
  // stands. Without this the 0→0 below would prove little.
  expect(findings.filter(({ severity }) => severity === "error").map(({ type }) => type)).toContain("clearance");
  expect(done(await edit([{ op: "sync" }], { report: true })).facts).toContain("DRC errors 0→0");
});

test("fills a board as it was before an edit only while nobody knows how old its fills are", async () => {
  const { root, design, edit, board } = await open("ecc83");
  // The assertion fails for a zone with any name but none, so the checks have something to find on
  // this board whatever is edited.
  const rule = `(version 1) (rule found (condition "A.Type == 'Zone'") (constraint assertion "A.Name == 'none'"))`;
  writeFileSync(join(root, design.pro.replace("kicad_pro", "kicad_dru")), rule);
  const [first, second, third] = board()
    .netNames()
    .filter((net) => net.startsWith("Net-("));
  // Counts how often one edit announces a refill through tell. Each call removes another net, so
  // there is a real change each time.
  const fills = async (net: string) => {
    const tell = vi.fn();
    done(await edit([{ op: "remove_copper", net }], { report: true, tell }));
    return tell.mock.calls.filter(([what]) => what.startsWith("refilling")).length;
  };
  // The first edit fills twice: the board as it was and the board as changed. The second starts
  // from the board that the first wrote, whose fills are known to be fresh, and fills once.
  expect([await fills(first!), await fills(second!)]).toEqual([2, 1]);
  // The person has saved it since.
  writeFileSync(join(root, design.pcb!), editItems(board(), [{ op: "move", ref: "C1", by: [0, 1] }]).text);
  // The file was changed from outside, so its fills are of unknown age again and the count returns
  // to two.
  expect(await fills(third!)).toBe(2);
});

test("works on KiCad's copy of the board while that holds unsaved work", async () => {
  const { design, edit, read, board } = await open("ecc83");
  const disk = read(design.pcb!);
  const held = editItems(board(), [{ op: "lock", refs: ["P1"] }]).text;
  // The copy differs from the disk by the lock on P1. Its expect is the hash of the file on disk,
  // not of the copy's own text.
  const copy = { read: async () => ({ text: held, expect: sha256(disk), unsaved: true }) };
  const result = done(await edit([{ op: "lock", refs: ["P2"] }], { board: copy, report: true }));
  expect(result.summary[0]).toMatch(/^From the copy of the board open in KiCad: /);
  // P1 was locked only in KiCad's copy, P2 by this edit and P3 by neither. The written board must
  // hold both locks, so the unsaved work is not lost.
  expect(["P1", "P2", "P3"].map((ref) => board().footprint(ref)!.locked)).toEqual([true, true, false]);
  await expect(
    edit([{ op: "sync" }], { board: { read: () => Promise.reject(new Error("KiCad is busy.")) } }),
  ).rejects.toThrow("KiCad is busy.");
});

test("tries an edit in memory, and refuses a call whole", async () => {
  const { root, edit, board, design } = await open("ecc83");
  const { text } = board();
  // Even a dry run lists the board in files, as the file it would change; applied tells the two
  // apart.
  const dry = done(await edit([{ op: "remove_copper", net: "Net-(P2-P1)" }], { apply: false }));
  expect(dry).toMatchObject({ applied: false, files: [design.pcb] });
  expect(dry.summary[0]).toBe("Dry run (nothing written): read by Vesk, not by KiCad.");
  expect(dry.summary).toContainEqual(expect.stringMatching(/^Zones refilled by KiCad \d+ for the checks: 1 zone\.$/));
  // In the first case the lock on P1 would be valid by itself, but the unknown XX after it refuses
  // the whole call. The text comparison at the end shows that no half of it was written.
  const cases: [object[], string][] = [
    [
      [
        { op: "lock", refs: ["P1"] },
        { op: "move", ref: "XX", by: [1, 1] },
      ],
      `Not done: No footprint XX on ${design.pcb}.`,
    ],
    [[{ op: "netclasses" }], "Not done: the class table is empty. Record its rows with layout_edit class first."],
    [[{ op: "zone_delete", zone: "NONE" }], `Not done: No copper zone NONE on ${design.pcb}.`],
    [[{ op: "cleanup", group: "RS-1" }], "Not done: no group or routing step RS-1."],
  ];
  for (const [ops, error] of cases) expect(await edit(ops)).toMatchObject({ ok: false, error });
  expect(await edit([{ op: "sync" }], { netlist: null })).toMatchObject({
    error: "Not done: sync needs the schematic’s netlist (kicad-cli).",
  });
  // Looks for a track on B.Cu and a through-hole part with no pad on that track's net, so that
  // laying one on the other is sure to join two nets.
  const onto = copperItems(board()).find(({ kind, net, layers }) => kind === "segment" && net && layers[0] === "B.Cu")!;
  const part = board()
    .footprints()
    .find(({ pads }) => pads[0]?.type === "thru_hole" && pads.every(({ net }) => net !== onto.net))!;
  // The shift from the part's first pad to the start of the track, axis by axis: a pad at 10, 5
  // and a track from 12, 9 give 2, 4.
  const by = onto.points[0]!.map((to, i) => to - part.pads[0]!.at[i]!);
  const placed = { op: "move", ref: part.reference, by, tracks: "remove" };
  expect(await edit([placed])).toMatchObject({
    ok: false,
    error: expect.stringContaining(", a short. Place it elsewhere"),
  });
  // Where the track passes, not where it ends.
  const [x, y] = [0, 1].map((i) => (onto.points[0]![i]! + onto.points.at(-1)![i]!) / 2);
  expect(await edit([{ op: "mounting_hole", at: [x, y], size: "M2" }])).toMatchObject({
    error: expect.stringMatching(
      new RegExp(`^Not done: that drills a mounting hole at ${x}, ${y} through .*track on B\\.Cu at ${x}, ${y} `),
    ),
  });
  const link = { op: "connect", net: "Net-(U1A-G)", from: "R1.1", to: "U1.2", layer: "B.Cu" };
  // The signal is aborted before the call starts, so the edit has to stop although its connection
  // might be possible.
  expect(await edit([link], { signal: AbortSignal.abort() })).toMatchObject({
    ok: false,
    error: "Not done: the run was stopped.",
  });
  // Holds for all calls above: the dry run and the refusals left the board as it was, and no file
  // with a leading dot remains beside it.
  expect(board().text).toBe(text);
  expect(readdirSync(root).some((name) => name.startsWith("."))).toBe(false);
});
