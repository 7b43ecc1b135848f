// KiCad's zone fills, taken over into our own text. GAVROVESK_ROUNDS=4 takes the largest demo board, too.

import { readFileSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { fillZones, refill, spliceFills, zonesOf } from "@gavrovesk/hub/design/refill";
import { majorOf } from "@gavrovesk/hub/kicad/register";
import { nearestPour } from "@gavrovesk/hub/layout/checks/rim";
import { boardMajor } from "@gavrovesk/hub/layout/walk";
import type { Command } from "@gavrovesk/hub/run";
import { BoardFile } from "@gavrovesk/kicad/board";
import { child, childrenOf, parseCst } from "@gavrovesk/kicad/cst";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { zones } from "@gavrovesk/kicad/zones";
import { expect, test } from "vitest";
import { DEMOS, filesBelow, rounds, scratch } from "../../../../testing/kicad.js";
import { KICAD } from "../../../../testing/register.js";

/** A board's text without what KiCad fills in. */
function bare(text: string): string {
  const edit = new TextEdit(text);
  for (const { zone } of zonesOf(text, parseCst(text))) {
    for (const polygon of childrenOf(zone, "filled_polygon")) edit.remove(polygon);
    const fill = child(zone, "fill");
    // The whole clause is levelled, so a change to the settings inside it does not count as a
    // difference.
    if (fill) edit.replace(fill, "(fill)");
  }
  return edit.apply();
}

/** Each zone's filled area by layer, in a fixed order. */
const areas = (text: string) =>
  zones(new BoardFile("b.kicad_pcb", text))
    .map(({ net, name, layers, area, outline }) =>
      JSON.stringify([net, name, layers, outline[0]?.[0], [...area].map(([layer, mm2]) => [layer, mm2.toFixed(3)])]),
    )
    .sort();

const boards = filesBelow(DEMOS, ".kicad_pcb").filter((file) => /StickHub|tinytapeout|video|vme-wren/.test(file));

test.each(boards.slice(0, rounds(2)))("fills the zones of %s as KiCad does", async (file) => {
  const text = readFileSync(file, "utf8");
  const major = boardMajor(new BoardFile(file, text));
  const request = {
    root: dirname(file),
    pcb: basename(file),
    text,
    major,
    kicad: KICAD,
    pcbnew: KICAD,
    configHome: scratch("config"),
  };
  let saved = "";
  // Wraps the usual fill to take a copy of what KiCad saved in the job's folder, against which the
  // spliced text is then measured.
  const filled = await refill(request, async (job) => {
    const error = await fillZones(job);
    saved = readFileSync(join(job.folder, job.pcb), "utf8");
    return error;
  });
  if ("error" in filled) throw new Error(filled.error);
  expect(filled.zones).toBeGreaterThan(0);
  // Areas are rounded to three decimals and the zones sorted, so their order in the two texts
  // doesn't matter.
  expect(areas(filled.text)).toEqual(areas(saved));
  // The texts are compared before expect sees them, so a failure does not print two whole boards.
  expect(bare(filled.text) === bare(text), "every other byte as before").toBe(true);
  // Taking over the same fills a second time must change nothing.
  expect(spliceFills(filled.text, saved).text === filled.text).toBe(true);
});

// The numbers are the project's rule, the width of the edge line, the gap before and the gap
// wanted, in mm. A rule of 0, or of half the line's width (0.05 for 0.1), leaves the old gap of
// 0.3. Another rule wins, whether it is nearer (0.127) or farther (0.5). The last two rows add a
// custom rule with a minimum of 0.15, which counts for edge_clearance but not for track_width.
test.each([
  ["as it was", 0, 0.1, 0.3, 0.3],
  ["as it was with half the edge line as the rule", 0.05, 0.1, 0.3, 0.3],
  ["as it was where that was half the edge line", 0.1524, 0.3048, 0.1524, 0.1524],
  ["as the project has it", 0.5, 0.1, 0.3, 0.5],
  ["as the project has it, however near", 0.127, 0.1, 0.3, 0.127],
  ["as the project has it, though it was nearer", 0.19, 0.1, 0.127, 0.19],
  ["at the edge", 0, 0.1, 0, 0],
  ["as it was, whatever else its own rules tell", 0, 0.1, 0.3, 0.3, "track_width"],
  ["as its own rules tell", 0, 0.1, 0.3, 0.15, "edge_clearance"],
])("keeps the copper from the board's edge %s", async (_, rule, line, was, is, own = "") => {
  // The corners of a square set in by gap: with 0.3 and 20 they run from 0.3 to 19.7.
  const square = (gap: number, size: number) =>
    `(pts (xy ${gap} ${gap}) (xy ${size - gap} ${gap}) (xy ${size - gap} ${size - gap}) (xy ${gap} ${size - gap}))`;
  const fill = `(filled_polygon (layer "F.Cu") ${square(was, 20)})`;
  // planeWithin and edgeGap are constants from further down. They can be used here because the
  // test bodies run after the whole file has been loaded.
  const text = planeWithin("gr_rect (start 0 0) (end 20 20)", fill, line);
  // KiCad adds half a micrometre.
  expect(Math.abs(edgeGap(await filledBy(rule, text, own)) - is)).toBeLessThan(0.001);
});

// The first fill has a rule of 0.3 and the later ones have 0, so those must go by the gap that
// they find. A small error at each pass would add up, and the repeated fills would show it.
test("keeps the copper from a round edge as it was, however often it is filled", async () => {
  let text = await filledBy(0.3, planeWithin("gr_circle (center 10 10) (end 20 10)"));
  const first = edgeGap(text);
  for (let i = 0; i < 3; i++) text = await filledBy(0, text);
  expect(edgeGap(text)).toBeCloseTo(first, 3);
});

/** A board with this outline and a plane all over it. */
const planeWithin = (outline: string, fills = "", line = 0.1) =>
  `(kicad_pcb (version 20241229) (generator "pcbnew") (general (thickness 1.6))
    (layers (0 "F.Cu" signal) (2 "B.Cu" signal) (25 "Edge.Cuts" user)) (net 0 "") (net 1 "GND")
    (${outline} (stroke (width ${line}) (type solid)) (fill no) (layer "Edge.Cuts"))
    (zone (net 1) (net_name "GND") (layer "F.Cu") (uuid "1d3c0f8e-0000-4000-8000-000000000001")
      (fill yes (island_removal_mode 1)) (polygon (pts (xy 0 0) (xy 20 0) (xy 20 20) (xy 0 20))) ${fills}))`;

const edgeGap = (text: string) => nearestPour(new BoardFile("a.kicad_pcb", text), 2)!.gap;

/** The board as KiCad fills it where the project keeps copper so far from its edge, and has a rule of its own. */
async function filledBy(rule: number, text: string, own = ""): Promise<string> {
  // The project and rule files bear the board's name, a, because KiCad looks for them by it. With
  // an empty own, no rule file is written.
  const root = scratch("edge");
  if (own) writeFileSync(join(root, "a.kicad_dru"), `(version 1)\n(rule "own" (constraint ${own} (min 0.15mm)))\n`);
  const rules = { min_copper_edge_clearance: rule };
  writeFileSync(join(root, "a.kicad_pro"), JSON.stringify({ board: { design_settings: { rules } } }));
  const request = {
    root,
    pcb: "a.kicad_pcb",
    text,
    major: majorOf(KICAD),
    kicad: KICAD,
    pcbnew: KICAD,
    configHome: scratch("config"),
  };
  const filled = await refill(request);
  if ("error" in filled) throw new Error(filled.error);
  return filled.text;
}

test("fills a board once there is room that KiCad saved on a full disk", async () => {
  const file = join(DEMOS, "ecc83/ecc83-pp.kicad_pcb");
  const text = readFileSync(file, "utf8");
  const major = boardMajor(new BoardFile(file, text));
  const request = { root: dirname(file), pcb: basename(file), text, major, configHome: scratch("config") };
  // The shell ignores XFSZ and the program it turns into inherits that, so a write past the limit
  // fails with an error instead of killing KiCad. The "sh" after the script becomes $0, which
  // leaves the program and its arguments as "$@".
  const onFullDisk = ({ file, args }: Command): Command => ({
    file: "/bin/sh",
    args: ["-c", 'trap "" XFSZ; ulimit -f 200; exec "$@"', "sh", file, ...args],
  });
  const full = { ...KICAD, cli: onFullDisk(KICAD.cli), python: onFullDisk(KICAD.python!) };
  expect(await refill({ ...request, kicad: full, pcbnew: full })).toEqual({ error: expect.stringContaining("disk") });
  // The request is the same as before, so nothing that the failed run left behind may stand in the
  // way.
  expect(await refill({ ...request, kicad: KICAD, pcbnew: KICAD })).toHaveProperty("zones");
});

test("has KiCad fill a board again when it crashed, and only then", async () => {
  const folder = scratch("crash");
  const runs = join(folder, "runs");
  const endingBy = (how: string) => {
    // Each start adds a line to runs. The first one ends in the given way; a second one would find
    // two lines and succeed. So null shows that the fill was run again, and "no board" that it was
    // not.
    const python = { file: "/bin/sh", args: ["-c", `echo run >> ${runs}; [ $(wc -l < ${runs}) -gt 1 ] || ${how}`] };
    const job = {
      folder,
      pcb: "a.kicad_pcb",
      major: 9,
      kicad: KICAD,
      pcbnew: { ...KICAD, python },
      configHome: folder,
    };
    // Emptied for each case, as the count has to start at 0.
    writeFileSync(runs, "");
    return fillZones(job);
  };
  expect(await endingBy("kill -SEGV $$")).toBeNull();
  expect(await endingBy("{ echo no board >&2; exit 1; }")).toBe("no board");
});

test.each([
  ["exit 0", null],
  ["kill -KILL $$", "stopped"],
])("takes a board for filled only if KiCad 10 came to save it after its report: %s", async (end, fault) => {
  const folder = scratch("stopped");
  writeFileSync(join(folder, "a.kicad_pcb"), "(kicad_pcb)");
  // The report is written in both cases, so it is the way the program ends that tells them apart.
  // The fault is the text from stderr.
  const cli = { file: "/bin/sh", args: ["-c", `echo {} > report; echo stopped >&2; ${end}`] };
  const job = {
    folder,
    pcb: "a.kicad_pcb",
    major: 10,
    pcbnew: null,
    configHome: folder,
    report: join(folder, "report"),
  };
  expect(await fillZones({ ...job, kicad: { ...KICAD, cli } })).toBe(fault);
});

// pcbnew's Python fills the board of version 9 and the command line that of 10, so the job's
// folder must lie where that one can reach it.
test.each([
  [9, "python"],
  [10, "cli"],
] as const)("fills a board of KiCad %i where the KiCad that does it can see it", async (major, by) => {
  const folders = { cli: scratch("cli"), python: scratch("python") };
  // Gives each of the two a scratch folder of its own. Inside the callback, scratch is that folder
  // and hides the function of the same name.
  const [kicad, pcbnew] = [folders.cli, folders.python].map((scratch) => ({ ...KICAD, scratch }));
  const request = {
    root: "/nowhere",
    pcb: "a.kicad_pcb",
    text: "(kicad_pcb)",
    major,
    kicad: kicad!,
    pcbnew: pcbnew!,
    configHome: "",
  };
  // The callback fills nothing and returns the parent of the job's folder as its error, which
  // refill hands back. The result thus tells which scratch folder was used, and the root need not
  // exist.
  expect(await refill(request, async ({ folder }) => dirname(folder))).toEqual({ error: folders[by] });
});
