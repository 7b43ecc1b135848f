// The layout rules where KiCad is the judge.

import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { changeBoard } from "@gavrovesk/hub/design/pcbedit";
import { parsePcbOps } from "@gavrovesk/hub/design/pcbops";
import { runChecks } from "@gavrovesk/hub/kicad/checks";
import { discoverDesigns } from "@gavrovesk/hub/kicad/designs";
import { copperGap, netCopper, nodeCopper } from "@gavrovesk/hub/layout/checks/copper";
import { padsByNet } from "@gavrovesk/hub/layout/checks/survey";
import { namedStep } from "@gavrovesk/hub/layout/routestep";
import { SOLVED } from "@gavrovesk/hub/layout/solve";
import { BoardFile } from "@gavrovesk/kicad/board";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { copperItems } from "@gavrovesk/kicad/route";
import { expect, test } from "vitest";
import {
  copyOf,
  demoBoards,
  emptyBoard,
  kicadCli,
  kicadMajor,
  pcbnew,
  random,
  scratch,
} from "../../../../testing/kicad.js";
import { KICAD } from "../../../../testing/register.js";
import { part } from "../../../kicad/test/copper.js";
import { check, ohms, planOf, row } from "./checked.js";

// Damages a copy of a demo project so that DRC has something to count, runs kicad-cli on it
// directly, and holds the numbers in the texts of rules 701 to 703 to that report. The last part
// makes the board unreadable, where a count of 0 would pass for a good result.
test("counts what kicad-cli reports, and nothing of a DRC that failed", async () => {
  const root = copyOf("ecc83");
  const design = (await discoverDesigns(root))[0]!;
  const pcb = join(root, design.pcb!);
  const whole = new BoardFile(design.pcb!, readFileSync(pcb, "utf8"));
  const edit = new TextEdit(whole.text);
  // The removals are made against the original text, and nothing reaches the disk before apply().
  // Without R1 the board differs from its schematic, and without the nine pieces of copper
  // connections come open.
  for (const { node } of [whole.footprint("R1")!, ...copperItems(whole).slice(0, 9)]) edit.remove(node);
  // Too thin, not too wide: of copper that overlaps, KiCad 9 counts a short more or less from one run to the next.
  writeFileSync(pcb, edit.apply().replaceAll("(width 0.8)", "(width 0.01)"));

  const json = join(scratch("drc"), "drc.json");
  const all = ["--schematic-parity", "--severity-all", "--all-track-errors"];
  kicadCli("pcb", "drc", ...all, "--format", "json", "-o", json, pcb);
  const report = JSON.parse(readFileSync(json, "utf8"));
  // --severity-all brings warnings into the report too, so violations are narrowed to errors here;
  // open connections and parity differences are counted whole.
  const errors = report.violations.filter(({ severity }: { severity: string }) => severity === "error");
  const counts = [errors, report.unconnected_items, report.schematic_parity].map(({ length }) => length);
  const review = async () => check("review", { checks: await runChecks(root, design, KICAD) }).said(701, 702, 703);
  // Takes the first number in each text, so the count has to come before other digits in the
  // message. A rule that stayed silent would shorten the list and fail the comparison.
  expect((await review()).map((text) => Number(/\d+/.exec(text)))).toEqual(counts);

  writeFileSync(pcb, whole.text.replace("(general", "(generals"));
  expect(await review()).toEqual(Array(3).fill(expect.stringMatching(/^skipped: DRC/)));
});

/** Whether nets' copper is nearer to that of others than so many nm, whatever layers they are on. */
const NEARER = `
asked = json.load(open(sys.argv[1]))
nearer = []
for file, pairs in asked:
    board = pcbnew.LoadBoard(file)
    layers = list(board.GetEnabledLayers().CuStack())
    shapes = {}
    for item in [*board.GetPads(), *board.GetTracks()]:
        layer = next((layer for layer in layers if item.IsOnLayer(layer)), None)
        if layer is not None: shapes.setdefault(item.GetNetname(), []).append(item.GetEffectiveShape(layer))
    areas = {}
    for zone in board.Zones():
        for layer in layers:
            if zone.IsOnLayer(layer): areas.setdefault(zone.GetNetname(), []).append(zone.GetFilledPolysList(layer))
    for a, b, gaps in pairs:
        meet = lambda gap: any(p.Collide(q, gap) for p in shapes[a] + areas.get(a, []) for q in shapes[b])
        nearer.append([meet(gap) for gap in gaps])
print(json.dumps(nearer))
`;

test("measures how far nets are apart as KiCad does, pads and pours by their real shapes", () => {
  const pick = random(4);
  const some = <T>(all: readonly T[]) => all[Math.floor(pick() * all.length)]!;
  const boards = demoBoards().map((file) => new BoardFile(file, readFileSync(file, "utf8")));
  // A pad with chamfered corners is taken a little larger than it is: its round corners as square.
  const drawn = boards.filter(({ text }) => !text.includes("(chamfer "));
  const asked = drawn.map((board) => {
    const nets = [...padsByNet(board)].flatMap(([net, pads]) => (pads.length < 20 ? net : []));
    // Twenty pairs from each board that has at least two nets of fewer than 20 pads; with one net
    // there would be no second to draw.
    const pairs = Array.from({ length: nets.length > 1 ? 20 : 0 }, () => {
      const a = some(nets);
      const b = some(nets.filter((net) => net !== a));
      // The order of the two matters: the script on KiCad's side adds filled areas to the first
      // net alone, and takes pads and tracks of the second. A gap of 0.2 mm becomes the two
      // questions 194000 and 206000 nm.
      const gap = copperGap(nodeCopper(board, [a]), netCopper(board, [b]));
      // KiCad cuts the round corners of some pads by up to 0.005 mm.
      return [a, b, [gap - 0.006, gap + 0.006].map((mm) => Math.round(mm * 1e6))] as const;
    });
    // Copper that touches, or is within 0.006 mm, has no positive lower distance to ask about, so
    // such pairs are dropped here.
    return [board.file, pairs.filter(([, , [less]]) => less! > 0)] as const;
  });
  const file = join(scratch("gaps"), "asked.json");
  writeFileSync(file, JSON.stringify(asked));
  const pairs = asked.flatMap(([file, pairs]) => pairs.map((pair) => [file, ...pair]));
  const nearer: boolean[][] = JSON.parse(pcbnew(NEARER, file).trim().split("\n").at(-1)!);
  // An empty sample would satisfy the next line, so the number of measured pairs is checked first.
  expect(nearer.length).toBeGreaterThan(100);
  // The two agree when KiCad finds the nets not nearer than the lower distance, but nearer than
  // the upper. Both lists follow the order of asked, so index i means the same pair, and a failure
  // prints its file and nets.
  expect(pairs.filter((_, i) => String(nearer[i]) !== "false,true")).toEqual([]);
});

test("writes a 50 Ω line only over a whole plane, and tells its impedance", async () => {
  const root = scratch("line");
  const design = { pro: "line.kicad_pro", pcb: "line.kicad_pcb", sch: null };
  const nets = ["RF", "GND"];
  // Before KiCad 10 a pad's net is written with its number as well, which is the place in nets
  // counted from 1: RF becomes 1 and GND 2.
  const jack = (ref: string, x: number) =>
    part(ref, `${x} 10`, ["RF", "0 0"], ["GND", "0 4", 1.6, 'thru_hole circle (drill 0.8) (layers "*.Cu")']).replace(
      /\(net "(\w+)"\)/g,
      (named, net) => (kicadMajor() >= 10 ? named : `(net ${nets.indexOf(net) + 1} "${net}")`),
    );
  writeFileSync(join(root, design.pro), "{}\n");
  writeFileSync(
    join(root, design.pcb),
    emptyBoard(4, nets).replace(/\)\s*$/, `${jack("J1", 5)}\n${jack("J2", 35)}\n)\n`),
  );
  const layout = planOf({
    classes: [row("rf", "rf", ["RF"], { ...ohms(50), width: 0.35 })],
    steps: [{ ...namedStep(["RF"], ["F.Cu"], null), id: "RS-1", kind: "rf" }],
  });
  const by = { kicad: KICAD, pcbnew: KICAD, configHome: scratch("config") };
  const fixed = { root, design, layout, ...by, netlist: null, before: null };
  const edit = (...ops: object[]) =>
    changeBoard({ ...fixed, ops: parsePcbOps(ops), apply: true, footprint: async () => null });
  const points = [5, 35].map((x) => [x, 10]);
  const line = { op: "track", net: "RF", from: "J1.1", to: "J2.1", path: [{ layer: "F.Cu", points }] };
  const tracks = () => copperItems(new BoardFile(design.pcb, readFileSync(join(root, design.pcb), "utf8")));

  expect(
    await edit({ op: "outline", shape: "rect", origin: [0, 0], size: [40, 20] }, { op: "stackup", count: 4 }),
  ).toMatchObject({ ok: true });
  expect(await edit(line)).toEqual({
    ok: false,
    error: "Not done: RF has no reference plane under it on In1.Cu. Nothing was written.",
  });
  expect(await edit({ op: "zone", net: "GND", layers: ["In1.Cu"], outline: "board", name: "ground" })).toMatchObject({
    ok: true,
  });
  // The slot covers x 19 to 21 and y 7 to 13, right across the line at y = 10. Both operations go
  // in one call, so refusing the track has to discard the keepout too; otherwise the last edit
  // would still meet the void.
  const slot = { op: "keepout", id: "slot", rect: { at: [19, 7], size: [2, 6] }, layers: ["In1.Cu"] };
  expect(await edit(slot, line)).toMatchObject({
    error: expect.stringMatching(
      /^Not done: RF crosses a void in In1\.Cu's plane at [\d.]+, 10\. Nothing was written\.$/,
    ),
  });
  expect(tracks()).toEqual([]);

  // The pattern admits 48.0 to 51.9 Ω, which is tighter than the ±10% that the text names.
  expect(await edit(line)).toMatchObject({
    summary: expect.arrayContaining([
      expect.stringMatching(/^Impedance RF: (4[89]|5[01])\.\d Ω \(target 50 Ω ±10%\)\.$/),
    ]),
    step: { routing: { state: "done" } },
  });
  expect(
    [tracks().length, SOLVED.size],
    "the solves, of the track and its pads, came back from the edit's thread",
  ).toEqual([1, 2]);
});
