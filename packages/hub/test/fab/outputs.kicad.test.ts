// Order files of KiCad's demos, read back independently and compared with what KiCad says of the board.
// GAVROVESK_ROUNDS=4 takes both boards to both fabs.

import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fabOf } from "@gavrovesk/hub/fab/registry";
import { veskFinding } from "@gavrovesk/hub/fab/rules";
import { hashFile } from "@gavrovesk/hub/files";
import { handlers } from "@gavrovesk/hub/handlers";
import { parseCsv } from "@gavrovesk/hub/kicad/bom";
import { defaultSettings } from "@gavrovesk/hub/panel/settings";
import { readSource } from "@gavrovesk/hub/panel/source";
import { BoardFile } from "@gavrovesk/kicad/board";
import { childrenOf, listsNamed, parseCst } from "@gavrovesk/kicad/cst";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { zones } from "@gavrovesk/kicad/zones";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { DesignMethods } from "@gavrovesk/protocol/wire/design";
import type { OrderFilesResult, OrderNotesResult } from "@gavrovesk/protocol/wire/fab";
import type { PanelStatus } from "@gavrovesk/protocol/wire/panel";
import { afterEach, expect, test, vi } from "vitest";
import { DEMOS, filesBelow, kicadCli, kicadMajor, pcbnew, rounds, scratch } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { type Stage, stage } from "../hub/stage.js";
import { chat, chatOf } from "../mcp/chat.js";
import { areaOf, readZip } from "./readback.js";

/**
 * The demo with the part TA-101, whose reference alone gets it left off the order files. Two tests
 * count on that, so another demo can't simply take its place.
 */
const COLDFIRE = "kit-dev-coldfire-xilinx_5213";
/**
 * The hub doesn't watch these designs. The tests rewrite files under it and expect the next
 * request to see the change by itself.
 */
const demo = (name: string) => ({ design: join(DEMOS, name), kicads: KICADS, watch: false });

// Some tests point GAVROVESK_KICAD_CLI at a script that breaks or changes a plot. Without this,
// the tests after them would plot through that script too.
afterEach(() => vi.unstubAllEnvs());

/**
 * Calls the hub's handler directly by its method name, with the stage's project filled in. The
 * params are spread last, so one named projectId would win over the stage's. A method that isn't
 * registered fails as a call of undefined.
 */
const ask = ({ hub, projectId }: Stage, method: string, params: object = {}) =>
  handlers(hub).get(method)!({ projectId, ...params }, {});
/**
 * The board is what gets written unless the request names another target, since its fields are
 * spread after the default. A refused order shows as a rejected promise.
 */
const write = (made: Stage, request: object = {}) =>
  ask(made, "fab.outputs", { request: { target: "board", ...request } }) as Promise<OrderFilesResult>;
const notesOf = (made: Stage, target: string) => ask(made, "fab.notes", { target }) as Promise<OrderNotesResult>;
const NOT_RUN = "To run: ERC, DRC, Layout rules +1";
/** Of the order alone: nothing has checked these designs. */
const todos = async (made: Stage, target: string) =>
  (await notesOf(made, target)).missing.flatMap(({ short }) => (short === NOT_RUN ? [] : [short]));
/**
 * The path comes from the hub, relative to the design's root. The design has to have a board, or
 * join is given undefined.
 */
const boardOf = async ({ hub, projectId, root }: Stage) => join(root, (await hub.design(projectId)).design.pcb!);
/**
 * Pairs of path and hash, so that comparing two of these lists catches a file that was added,
 * removed or changed.
 */
const contents = (root: string) => Promise.all(filesBelow(root, "").map(async (file) => [file, await hashFile(file)]));

/** In mm with y upwards. A hole is plated or not, its centre, and its two sizes, the smaller first. */
const FACTS = `
board = pcbnew.LoadBoard(sys.argv[1])
mm = pcbnew.ToMM
at = lambda p: [mm(p.x), -mm(p.y)]
holes = [[True, *at(v.GetPosition()), mm(v.GetDrillValue()), mm(v.GetDrillValue())] for v in board.GetTracks() if v.GetClass() == "PCB_VIA"]
centred = []
mounted = []
for part in board.GetFootprints():
    box = None
    for pad in part.Pads():
        size = pad.GetDrillSize()
        if size.x > 0: holes.append([pad.GetAttribute() != pcbnew.PAD_ATTRIB_NPTH, *at(pad.GetPosition()), *sorted([mm(size.x), mm(size.y)])])
        own = pad.GetBoundingBox()
        if box is None: box = pcbnew.BOX2I(own.GetPosition(), own.GetSize())
        else: box.Merge(own)
    if box is None: continue
    if (box.GetCenter() - part.GetPosition()).EuclideanNorm() < 10: centred.append(part.GetReference())
    if part.GetAttributes() & pcbnew.FP_SMD: mounted.append(part.GetReference())
ends = [at(p) for d in board.GetDrawings() if d.GetLayer() == pcbnew.Edge_Cuts for p in (d.GetStart(), d.GetEnd())]
filled = sum(z.GetFilledPolysList(l).Area() for z in board.Zones() if not z.GetIsRuleArea() for l in z.GetLayerSet().CuStack()) / 1e12
print(json.dumps(dict(copper=board.GetCopperLayerCount(), holes=holes, centred=centred, mounted=mounted, ends=ends, filled=filled)))
`;

/** A change that KiCad saves. */
const thicken = (board: string) =>
  writeFileSync(board, readFileSync(board, "utf8").replace(/\(thickness [\d.]+/, "$&1"));

/** Gives each part a number as the update from the schematic does. */
const NUMBERED = `
board = pcbnew.LoadBoard(sys.argv[1])
for part in board.GetFootprints():
    part.SetField("LCSC", "C123")
    fields = part.GetFields()
    next(fields[i] for i in range(len(fields)) if fields[i].GetName() == "LCSC").SetVisible(False)
board.Save(sys.argv[1])
print(1)
`;

/**
 * Gives smallest x, largest x, smallest y, largest y: the points [0, 0] and [10, 5] make [0, 10,
 * 0, 5]. The order matters, as two results are compared place by place.
 */
const boxOf = (points: number[][]) =>
  [0, 1].flatMap((axis) => [Math.min, Math.max].map((end) => end(...points.map((p) => p[axis]!))));

// The first two cases already have each board and each fab once, so a limit of two still touches
// them all; the last two add the other pairings.
test.each(
  [
    ["stickhub", "jlcpcb"],
    [COLDFIRE, "generic"],
    ["stickhub", "generic"],
    [COLDFIRE, "jlcpcb"],
  ].slice(0, rounds(2)),
)("%s for %s holds every layer, hole, copper area and part", async (name, fab) => {
  const made = await stage(demo(name));
  const board = await boardOf(made);
  // Measured while the zones still have their saved fills, which are removed below. Taken later,
  // the filled area would be zero and there would be nothing to compare the plots with.
  const facts = JSON.parse(pcbnew(FACTS, board));
  const edit = new TextEdit(readFileSync(board, "utf8"));
  const tree = parseCst(edit.text);
  // Without saved fills, the copper areas can reach the plots only if the zones are filled again
  // for them. The area check further down would fail otherwise.
  for (const fill of listsNamed(tree, "filled_polygon")) edit.remove(fill);
  // Each part gets a number under both names, so that neither fab leaves one off for want of it,
  // and the placement file has enough rows to compare. The edits refer to places in the parsed
  // text and are applied together at the end.
  for (const footprint of listsNamed(tree, "footprint")) {
    const numbers = ["LCSC", "MPN"].map((field) => `(property "${field}" "C1" (at 0 0) (layer "F.Fab") (hide yes))`);
    // Goes in after the footprint's last property, so each footprint needs at least one.
    edit.insertAt(childrenOf(footprint, "property").at(-1)!.end, numbers.join(""));
  }
  // Zones have their settings in there, and drawings nothing.
  writeFileSync(board, edit.apply().replace(/\(fill yes(?=\s+\()/g, "(fill"));

  await ask(made, "fab.setProfile", { patch: { fab } });
  const { folder, files, findings } = await write(made);
  // The files come as zip, bill of materials and placements; the middle one isn't read here.
  const [zip, , cpl] = files.map(({ path }) => join(made.root, folder, path));
  const drawn = await readZip(zip!);
  // The inner layers are numbered from 1, without the two outer ones: a board with four copper
  // layers has g1 and g2.
  const inner = Array.from({ length: facts.copper - 2 }, (_, i) => `g${i + 1}`);
  // "drl" stands twice because plated and unplated holes are in files of their own. Both lists are
  // sorted before they are compared, so the order within the zip doesn't matter, but a file too
  // many or too few does.
  const endings = ["gtl", "gbl", ...inner, "gtp", "gbp", "gto", "gbo", "gts", "gbs", "gm1", "drl", "drl"];
  expect(drawn.map((file) => file.name.split(".").at(-1)).sort()).toEqual(endings.sort());
  const named = (ending: string) => drawn.find((file) => file.name.endsWith(ending))!;

  // Only the extent of the outline is compared, not its strokes, since the plot may split or order
  // them otherwise than the board. Three digits allow a difference of less than 0.0005 mm.
  const outline = named(".gm1").strokes.flatMap(({ from, to }) => [from, to]);
  expect(boxOf(outline)).toEqual(boxOf(facts.ends).map((mm) => expect.closeTo(mm, 3)));

  // Brings the holes read from the drill files into the form that FACTS prints: plated or not,
  // centre, smaller size, larger size. A round hole has its diameter twice.
  const holes = [true, false].flatMap((plated) => {
    const { flashes, strokes } = named(plated ? "-PTH.drl" : "-NPTH.drl");
    // A slot is a tool that travels, so its centre is halfway and its length is the travel plus
    // the tool's width. A 1 mm tool that moves 2 mm cuts a slot of 1 by 3 mm.
    const slots = strokes.map(({ from: [x, y], to: [u, v], size }) => [
      (x + u) / 2,
      (y + v) / 2,
      size,
      size + Math.hypot(u - x, v - y),
    ]);
    return [...flashes.map(({ at, size }) => [...at, size, size]), ...slots].map((hole) => [Number(plated), ...hole]);
  });
  // All five values have to be within 0.002 of each other. KiCad's plated flag is a boolean here
  // and the other a number, which the subtraction evens out: 1 - true is 0.
  const drilled = (hole: number[]) => holes.some((one) => one.every((value, i) => Math.abs(value - hole[i]!) < 0.002));
  // The holes that KiCad knows and the files lack are listed, so a failure shows which they are.
  // The count on the next line then catches files with more holes than the board.
  expect(facts.holes.filter((hole: number[]) => !drilled(hole))).toEqual([]);
  expect(holes).toHaveLength(facts.holes.length);

  // Compared as a ratio, so that the tolerance grows with the board: one digit lets the plotted
  // area be less than 5 % off KiCad's. Regions are the filled outlines in the plots; tracks and
  // pads drawn as strokes or flashes don't count.
  const copper = ["gtl", "gbl", ...inner].flatMap((ending) => named(`.${ending}`).regions);
  expect(copper.reduce((sum, corners) => sum + areaOf(corners), 0) / facts.filled).toBeCloseTo(1, 1);

  const positions = join(scratch("pos"), "pos.csv");
  // KiCad's own placement file is the measure for ours. It is exported from the changed board, the
  // same one that the order was written from, and without the parts marked as not to be placed.
  kicadCli("pcb", "export", "pos", "--format", "csv", "--units", "mm", "--exclude-dnp", "-o", positions, board);
  // Columns are taken by position, skipping value and package. The heading row becomes an entry
  // too, which no part asks for.
  const theirs = new Map(
    parseCsv(readFileSync(positions, "utf8")).map(([ref, , , x, y, turn, side]) => [ref, { x, y, turn, side }]),
  );
  const [head, ...rows] = parseCsv(readFileSync(cpl!, "utf8"));
  // Without this, a placement file that is empty or nearly so would pass the loop below with
  // little or nothing checked.
  expect(rows.length).toBeGreaterThan(50);
  for (const row of rows) {
    // Looks the columns up by their headings, so their order in the file is free, but their names
    // are not.
    const [ref, x, y, side, turn] = ["Designator", "Mid X", "Mid Y", "Layer", "Rotation"].map(
      (column) => row[head!.indexOf(column)]!,
    );
    // KiCad writes the side in small letters. A part that KiCad doesn't list has no side here and
    // fails on this line, with its reference in the message.
    expect(side!.toLowerCase(), ref).toBe(theirs.get(ref)?.side);
    // Angles are held to KiCad's for the generic fab alone, as parts may be turned for another
    // fab: a later test has a plugin's table do so for jlcpcb.
    if (fab === "generic") expect(Number(turn), ref).toBe(Number(theirs.get(ref)!.turn));
    // Where a footprint's origin is off the middle of its pads, the file may rightly give another
    // point than KiCad. So positions are compared for parts whose pads are centred within 10 nm of
    // the origin, and for the generic fab also for those marked as surface-mounted.
    if (!(fab === "generic" ? [...facts.centred, ...facts.mounted] : facts.centred).includes(ref)) continue;
    // The distance allowed is 0.0002 mm, which leaves room for the rounding of decimals in the two
    // files and no more.
    expect(
      Math.hypot(Number(x) - Number(theirs.get(ref)!.x), Number(y) - Number(theirs.get(ref)!.y)),
      ref,
    ).toBeLessThan(0.0002);
  }
  if (name === COLDFIRE) expect(findings.map(({ text }) => text).join()).toContain("placement file: TA-101.");
});

test("the bill of materials has the parts that order files leave off, with why, and so do the notes before and after", async () => {
  const made = await stage(demo(COLDFIRE));
  // Puts a part that was left off by choice beside those left off for their reference or a missing
  // number, so that the lists compared below have several kinds of reason.
  await ask(made, "fab.set", { patch: { leaveOff: ["C101"] } });
  const misnamed = "Left off, as fabs may misread the reference: TA-101";
  expect(await todos(made, "board")).toContain(misnamed);
  const { rows } = (await ask(made, "review.bom")) as DesignMethods["review.bom"]["result"];
  // The default applies only to rows without a reason of their own: then "no MPN" if sourced is
  // exactly false, else false, which drops the row. A row with both keeps its own reason.
  const listed = rows.flatMap(({ ref, sourced, leftOff = sourced === false && "no MPN" }) =>
    leftOff ? { ref, why: leftOff } : [],
  );
  const { leftOff } = await write(made);
  // The same parts with the same reasons, in the same order. The bill of materials may list them
  // otherwise, so it is sorted by reference first, where C2 comes before C10.
  expect(listed.sort((a, b) => naturalOrder(a.ref, b.ref))).toEqual(leftOff);
  expect(leftOff).toContainEqual({ ref: "TA-101", why: "a reference unlike a part’s" });
  // The written order now has a finding on this part and the design still has the cause, yet the
  // notes may tell of it once, not twice.
  expect((await todos(made, "board")).filter((short) => short === misnamed)).toHaveLength(1);
  // From here the order files are those of an earlier board. What was wrong with the parts has to
  // stay in the notes beside the staleness.
  thicken(await boardOf(made));
  expect(await todos(made, "board")).toEqual(expect.arrayContaining(["Order files stale", misnamed]));
});

test("old plots go, a broken fab.json is told, and a KiCad that dies half-way or fills the disk changes nothing", async () => {
  const made = await stage(demo("ecc83"));
  const board = await boardOf(made);
  const text = readFileSync(board, "utf8");
  // Two inner layers are added after F.Cu, which "$&" puts back, so that the first order has plots
  // of them. Once the board's text is put back as it was, those plots belong to no layer of the
  // order.
  writeFileSync(board, text.replace(/\(0 "F.Cu".*\)/, '$&(4 "In1.Cu" signal)(6 "In2.Cu" signal)'));
  await write(made);
  writeFileSync(board, text);
  // An order in another folder comes in between, and the files in fab/ have to be known as Vesk's
  // own all the same.
  await write(made, { folder: "elsewhere" });
  // The second inner layer's was changed since, and the panel's are somebody else's.
  const [old, changed, panels, cpl] = [
    "gerber/*-In1_Cu.g1",
    "gerber/*-In2_Cu.g2",
    "gerber/*-panel-F_Cu.gtl",
    "*-cpl.csv",
  ].map((name) => join(made.root, "fab", name.replace("*", "ecc83-pp"))) as [string, string, string, string];
  // Makes sure that both inner plots are there. If the replacement above matched nothing, the
  // checks for their removal would prove nothing.
  expect([old, changed].map(existsSync)).toEqual([true, true]);
  // KiCad's "None" would be bare copper to a fab.
  const job = JSON.parse(readFileSync(join(made.root, "fab/gerber/ecc83-pp-job.gbrjob"), "utf8"));
  // The stackup has to be in the job file, with whatever content, while a finish of "None" must
  // not be.
  expect(job).toMatchObject({ GeneralSpecs: expect.not.objectContaining({ Finish: "None" }), MaterialStackup: {} });
  mkdirSync(join(made.root, ".gavrovesk"), { recursive: true });
  // One broken text serves for four cases: a plot changed since it was written, a plot that Vesk
  // didn't write, a changed placement file, and settings that aren't valid JSON. It also makes
  // these files easy to recognise in the trash.
  for (const file of [changed, panels, cpl, join(made.root, ".gavrovesk/fab.json")]) writeFileSync(file, "{");
  // Nobody's plots are replaced, nor mixed with others, before the person has said so of that folder.
  const refused = "fab/ holds order files not known to be Vesk’s: gerber/ecc83-pp-panel-F_Cu.gtl.";
  // Consent holds for the folder that it names. None at all and one for "elsewhere" are both
  // refused for fab/.
  for (const replace of [undefined, "elsewhere"]) await expect(write(made, { replace })).rejects.toThrow(refused);
  // An agent meets the same refusal through its tool, with advice on what it can do added.
  const { call } = await chatOf(made, made.hub.createThread(made.projectId, { mode: "direct" }));
  expect(await call("fab_outputs", { target: "board" })).toContain(`${refused} Name another folder;`);
  // Each field sets off something in the findings below: R99 isn't on the board, C1 is a reference
  // where a footprint's name is wanted, and "/^C_/" does match footprints, so it isn't complained
  // of.
  const { findings, replaced } = await write(made, {
    leaveOff: ["R99"],
    rotations: { "/^C_/": 90, C1: 90 },
    replace: "fab",
  });
  // The three fates of leftover plots: the one still as Vesk wrote it is removed, the one changed
  // since stays where it is, and the foreign one goes to the trash because its folder was named.
  expect([old, changed, panels].map(existsSync)).toEqual([false, true, false]);
  // The content shows that the foreign plot was moved there as it was.
  const [plot] = replaced!.files;
  expect(readFileSync(join(made.root, replaced!.trash, plot!), "utf8")).toBe("{");
  // The list is compared whole and in order, so a new finding or another ranking has to be entered
  // here. The first is the error and the other five are warnings, as the event below counts them.
  expect(findings.map(({ text }) => text)).toEqual([
    ".gavrovesk/fab.json can’t be read: its leave-offs and rotation corrections were not used.",
    expect.stringMatching(/^Not assembled, no MPN: C1, /),
    expect.stringMatching(/^Rotations were given for what no footprint on the board is called: C1\. /),
    "R99 is on the leave-off list but not on the board.",
    `Changed since Vesk wrote them, and now written anew without those changes: fab/ecc83-pp-cpl.csv. The changed ones are in ${replaced!.trash}.`,
    "fab/gerber/ also holds plots that are not of this order: ecc83-pp-In2_Cu.g2. Send the zip, which has only its own.",
  ]);
  // The last letter is enough to pick out the .csv files. One is there, with the changed text, so
  // the placement file was kept before a new one took its place.
  const trashed = filesBelow(join(made.root, ".gavrovesk/trash"), "").filter((file) => file.endsWith("v"));
  expect(trashed.map((file) => readFileSync(file, "utf8"))).toEqual(["{"]);
  // Two orders were written before, and the refused ones in between left no event: after skipping
  // two, exactly one remains.
  expect(made.events("FabOutputsWritten").slice(2)).toMatchObject([
    { folder: "fab", threadId: null, errors: 1, warnings: 5 },
  ]);

  const before = await contents(join(made.root, "fab"));
  // It is killed, or the disk is full, of which KiCad says nothing.
  for (const [what, limit, said] of [
    ["gerbers", "ulimit -f 40", /^Gerber export failed: \S/],
    ["gerbers", 'trap "" XFSZ; ulimit -f 40', /^Gerber export failed: \S/],
    ["drill", 'trap "" XFSZ; ulimit -f 1', /^Drill export failed: .*disk may be full/],
  ] as const) {
    // This script runs in place of kicad-cli and passes everything on to it. The third argument is
    // the kind of export, as in "pcb export drill", so the limit hits that step alone and the
    // others work as usual.
    const limited = join(scratch("cli"), "kicad-cli");
    const script = `#!/bin/sh\n[ "$3" = ${what} ] && { ${limit}; }\nexec /usr/bin/kicad-cli "$@"\n`;
    writeFileSync(limited, script, { mode: 0o755 });
    // Set anew on each turn, as each has a directory and a script of its own.
    vi.stubEnv("GAVROVESK_KICAD_CLI", limited);
    // Going over the file size limit raises XFSZ, which kills KiCad. Where the signal is ignored,
    // its writes fail instead, as on a full disk. The limit and the ignored signal both outlast
    // the script's exec.
    await expect(write(made)).rejects.toThrow(said);
    // Checked after each failure, so that one which left half an order behind isn't covered up by
    // the next. It means that new files reach the folder only after all exports have worked.
    expect(await contents(join(made.root, "fab"))).toEqual(before);
  }
  // The failed runs have to clear away their working directories in the cache as well.
  expect(readdirSync(join(made.home, "cache")).filter((name) => name.startsWith("fab-run-"))).toEqual([]);
});

test("parts without the number that their fab buys by are an error of the design, but not of bare boards", async () => {
  const made = await stage(demo("ecc83"));
  const listed = async () => (await made.hub.fab()).wrongNumbers(made.projectId);
  // The short form names three parts and counts the others, so "+8" makes eleven in all.
  expect(await listed()).toMatchObject([{ severity: "error", short: "No MPN: C1, C2, P1 +8" }]);
  await ask(made, "fab.setProfile", { patch: { fab: "jlcpcb" } });
  const refs = expect.arrayContaining(["C1", "U1"]);
  // Another fab buys by another number, so the same parts lack that one instead. The list in refs
  // isn't cut short: U1 is in it though the short text doesn't name it.
  expect(await listed()).toMatchObject([{ severity: "error", short: "No LCSC: C1, C2, P1 +8", refs }]);
  await ask(made, "fab.setProfile", { patch: { fab: "generic", assembly: { type: "none" } } });
  // Null rather than an empty list when nothing is assembled, which callers have to allow for.
  expect(await listed()).toBeNull();
  // The missing numbers are still told with the order, but as information, since nobody buys parts
  // for bare boards.
  expect(await write(made)).toMatchObject({
    bare: true,
    findings: [{ severity: "info", short: expect.stringMatching(/^No MPN/) }],
  });
});

test("the order files of a board that no fab can make, is not fully routed, or behind its schematic, say so", async () => {
  const made = await stage(demo("ecc83"));
  const board = await boardOf(made);
  // Only the last three letters change, from .kicad_pcb to .kicad_sch.
  const sheet = board.replace(/pcb$/, "sch");
  // R2 gets its number in the schematic alone, and R1 below on the board alone. These are the two
  // ways in which one can be behind the other, and each has its own finding.
  const numbered = '(property "MPN" "X" (at 0 0 0)) (property "Reference" "R2"';
  writeFileSync(sheet, readFileSync(sheet, "utf8").replace('(property "Reference" "R2"', numbered));
  const onBoard = '(property "MPN" "Y" (at 0 0 0) (layer "F.Fab")) (property "Reference" "R1"';
  // With its lines on a drawing layer, the board still has the same shapes but no outline.
  const text = readFileSync(board, "utf8").replaceAll('(layer "Edge.Cuts")', '(layer "Dwgs.User")');
  const edit = new TextEdit(text.replace('(property "Reference" "R1"', onBoard));
  const tree = parseCst(edit.text);
  // The plots have its zone filled again, which connects GND.
  const lists = ["segment", "filled_polygon", "stackup"].flatMap((name) => listsNamed(tree, name));
  // Without tracks the connections are open, and without the stackup there is nothing to report as
  // the board's layers. All are removed from one parsed tree before the text is put together
  // again.
  for (const list of lists) edit.remove(list);
  writeFileSync(board, edit.apply());
  const { findings } = await write(made);
  // KiCad makes one up, which may have other copper than is ordered.
  const job = readFileSync(board.replace(/([^/]+)\.kicad_pcb$/, "fab/gerber/$1-job.gbrjob"), "utf8");
  expect(job).not.toContain("MaterialStackup");
  const panels = await made.hub.panels();
  const panel = join(scratch("build"), "built.kicad_pcb");
  // The built panel is the same unrouted board with GND under a name such as a panel's copies
  // have. The zone has to be filled again and joined up under that name too, which is why the
  // pattern below rules out GND.
  writeFileSync(panel, edit.apply().replaceAll('"GND"', '"Board_0-GND"'));
  // No panel is really built. The file and the status are put in its place, with just the fields
  // that an order needs, hence the cast.
  vi.spyOn(panels, "file").mockResolvedValue(panel);
  const lastBuild = { id: "B", ok: true, sourceSha: "", findings: [] };
  vi.spyOn(panels, "status").mockResolvedValue({ lastBuild, buildCurrent: true } as unknown as PanelStatus);
  const ofPanel = (await write(made, { target: "panel" })).findings;
  expect(ofPanel.map(({ text }) => text)).toContainEqual(
    expect.stringMatching(/^The panel has \d+ unrouted connections by Vesk’s reading \((?!.*GND)/),
  );
  // Other findings may stand beside these. The pattern for unrouted connections refuses any
  // mention of GND, which the refilled zone connects.
  expect(findings.map(({ text }) => text)).toEqual(
    expect.arrayContaining([
      expect.stringMatching(/^The board has no outline on Edge\.Cuts: /),
      expect.stringMatching(/^The board has \d+ unrouted connections by Vesk’s reading \((?!.*GND)/),
      expect.stringMatching(/^The schematic has the MPN of R2, but the board doesn’t yet/),
      expect.stringMatching(/^The schematic has no part number for R1 \(ordered as Y\)\./),
    ]),
  );
  // The design's own list of wrong numbers has to tell of R1 as well, not the order alone.
  const listed = await (await made.hub.fab()).wrongNumbers(made.projectId);
  expect(listed).toContainEqual(expect.objectContaining({ short: "Number only on the board: R1", refs: ["R1"] }));
  // Each part that can't be bought is named once, with what helps it.
  const { findings: ofProfile } = await (await made.hub.fab()).profile(made.projectId);
  const { missing } = await notesOf(made, "board");
  // Four places tell of missing numbers: the order, the design's list, the profile and the notes.
  // In each, R2 has to be in one of the two errors and not in the other, since its number exists
  // and just has to reach the board. Sorting puts false before true.
  for (const told of [findings, listed!, ofProfile, missing]) {
    const lacking = told.filter(({ short }) => /^(?:No MPN|MPN not on the board yet)/.test(short ?? ""));
    expect(lacking.map(({ severity, text }) => [severity, /\bR2\b/.test(text)]).sort()).toEqual([
      ["error", false],
      ["error", true],
    ]);
  }
  // A board of 5 by 5 mm in the corner leaves the parts where they were, which puts R1 outside of
  // it.
  const small = '(gr_rect (start 0 0) (end 5 5) (stroke (width 0.1) (type solid)) (layer "Edge.Cuts"))';
  const via = '(via (at 2 2) (size 0.4) (drill 0.00001) (layers "F.Cu" "B.Cu") (net 0))';
  const labelled = (layer: string, face: string) =>
    `(gr_text "A" (at 2 2) (layer "${layer}") (effects (font (face "${face}") (size 1 1))))`;
  // The hole is 3.2 mm wide and its footprint sits at x = 5, on the edge, so it reaches from 3.4
  // to 6.6 mm and is cut in half.
  const hole = '(pad "" np_thru_hole circle (at 0 0) (size 3.2 3.2) (drill 3.2) (layers "*.Cu" "*.Mask"))';
  const mount = `(footprint "MountingHole:M3" (layer "F.Cu") (at 5 2) (property "Reference" "H9" (at 0 0)) ${hole})`;
  // Two texts with different missing fonts, of which the finding below names the one on the
  // silkscreen alone: its short text is compared whole.
  const texts = labelled("F.SilkS", "No Such Font") + labelled("F.Fab", "Nor This");
  // Replaces the file's last bracket with the new items and a bracket after them, so that they end
  // up inside the board.
  writeFileSync(board, readFileSync(board, "utf8").replace(/\)\s*$/, `${small}${via}${mount}${texts})`));
  expect((await write(made)).findings).toEqual(
    expect.arrayContaining([
      expect.objectContaining({ short: "Off the board: R1" }),
      expect.objectContaining({ short: "Cut by the board’s edge: H9" }),
      expect.objectContaining({
        text: expect.stringMatching(/^1 hole is only 0\.00001 mm wide \(1 via\): no fab drills under 0\.05 mm/),
      }),
      expect.objectContaining({ short: "Font missing: No Such Font" }),
    ]),
  );
});

test("pads without the teardrops that they ask for are named where KiCad 9 plots the board", async () => {
  const made = await stage(demo("complex_hierarchy"));
  const board = await boardOf(made);
  const edit = new TextEdit(readFileSync(board, "utf8"));
  // KiCad keeps teardrops as zones. Removing those of one net leaves its pads asking for teardrops
  // that the file doesn't have.
  for (const { teardrop, net, node } of zones(new BoardFile("", edit.text)))
    if (teardrop && net === "Net-(D301-K)") edit.remove(node);
  writeFileSync(board, edit.apply());
  await write(made);
  // A note that doesn't match gives an empty list and drops out; one that matches gives its text.
  const told = (await notesOf(made, "board")).missing.flatMap(({ short }) => short?.match(/^No teardrops.*/) ?? []);
  // From KiCad 10 the same board has to give no such note at all.
  expect(told).toEqual(kicadMajor() < 10 ? ["No teardrops: D301.1, D302.2"] : []);
});

test("what the schematic has otherwise than the board is named before ordering, also of files that are written", async () => {
  const made = await stage(demo("ecc83"));
  const board = await boardOf(made);
  const sheet = board.replace(/pcb$/, "sch");
  // Finds where the part's own block begins by searching backwards from its reference, then hands
  // over everything from there to the end of the file. So the change must touch the first match
  // alone: a global pattern would reach into the parts that follow. Later changes work on the
  // result of earlier ones.
  const change = (file: string, ...changes: [ref: string, to: (part: string) => string][]) => {
    let text = readFileSync(file, "utf8");
    for (const [ref, to] of changes) {
      const at = text.lastIndexOf(file === board ? "(footprint " : "(symbol\n", text.indexOf(`"Reference" "${ref}"`));
      text = text.slice(0, at) + to(text.slice(at));
    }
    writeFileSync(file, text);
  };
  // Puts the number before the reference, which "$&" writes back.
  const numbered = (part: string) =>
    part.replace('(property "Reference"', '(property "MPN" "X" (at 0 0 0) (layer "F.Fab")) $&');
  // Properties in a schematic have no layer, so the one just inserted is taken out again.
  const inSheet = (part: string) => numbered(part).replace(' (layer "F.Fab")', "");
  const refs = ["R1", "R2", "R3", "R4", "C1"];
  change(board, ...refs.map((ref) => [ref, numbered] as [string, typeof numbered]));
  change(sheet, ...refs.map((ref) => [ref, inSheet] as [string, typeof inSheet]));
  // Picks the notes on differences from the schematic by how they begin. They stay in the order in
  // which the notes have them.
  const behind = async () =>
    (await notesOf(made, "board")).missing.flatMap(({ text }) => (/^(In|The|On) .*schematic/.test(text) ? text : []));
  await write(made);
  // Both files agree at first, apart from what this test changes next, so the notes below come
  // from those changes.
  expect(await behind()).toEqual([]);
  // One part for each kind of difference: R1 in value, R2 in being fitted, R3 in footprint. The
  // pattern below expects them by kind, with R2 first, not by reference.
  change(
    sheet,
    ["R1", (part) => part.replace(/"Value" "[^"]*"/, '"Value" "2.2K"')],
    ["R2", (part) => part.replace("(dnp no)", "(dnp yes)")],
    ["R3", (part) => part.replace(/"Footprint" "[^"]*"/, '"Footprint" "Resistor_SMD:R_0805_2012Metric"')],
  );
  // A rename on one side shows twice: R4 is then missing from the board, and R40 from the
  // schematic.
  change(board, ["R4", (part) => part.replace('"Reference" "R4"', '"Reference" "R40"')]);
  const named = [
    expect.stringMatching(/^In the schematic, not on the board .*: R4\./),
    expect.stringMatching(
      /^The schematic has other parts than the board: R2 \(fitted → “do not place”\), R1 \(1\.5K → 2\.2K\), R3 \(R_Axial\S+ → R_0805_2012Metric\)\. /,
    ),
    expect.stringMatching(/^On the board, not in the schematic: R40\./),
  ];
  // Told before anything is written again, although the order files from before the changes are
  // still there.
  expect(await behind()).toEqual(named);
  const { findings } = await write(made);
  // Each buys what the schematic doesn't say, or lacks what it does.
  const errors = findings.filter(({ rule, severity }) => rule === "F-footprints" && severity === "error");
  expect(errors.map(({ text }) => text)).toEqual(named);
  // After the order, the notes have its findings and their own reading of the design, and still
  // name each difference once.
  expect(await behind()).toEqual(named);
  await ask(made, "fab.setProfile", { patch: { assembly: { type: "none" } } });
  // With nothing assembled, values and fitting no longer matter. The footprint does, as it decides
  // the copper, so R3 now comes first in the list.
  expect((await behind())[1]).toMatch(/than the board: R3 \(/);
});

test("a number that stayed behind as its part's value changed is an error of the order", async () => {
  const made = await stage(demo("ecc83"));
  const board = await boardOf(made);
  const sheet = board.replace(/pcb$/, "sch");
  // Puts a number before R3's reference. The layer is for the board's file, whose properties need
  // one. Further down the same text is turned into that of other parts by replacing the names in
  // it.
  const number = (layer = "") => `(property "MPN" "RES-100K" (at 0 0 0) ${layer}) (property "Reference" "R3"`;
  for (const [file, layer] of [[sheet], [board, '(layer "F.Fab")']] as const)
    writeFileSync(file, readFileSync(file, "utf8").replace('(property "Reference" "R3"', number(layer)));
  // Each call writes an order anew, so it also changes what counts as written for the checks after
  // it.
  const outgrown = async () => (await write(made)).findings.filter(({ rule }) => rule === "F-number");
  // An order while number and value still agree, so that the number is known to go with 100K
  // before the value changes.
  expect(await outgrown()).toEqual([]);
  const before = readFileSync(sheet, "utf8");
  const after = before.replace('"Value" "100K"', '"Value" "47K"');
  writeFileSync(sheet, after);
  expect(await outgrown()).toMatchObject([{ severity: "error", short: "MPN of another value: R3" }]);
  // The files are the board's: it is told of them for as long as the schematic has it so.
  const now = async () => {
    // Three places have to agree: the notes, the findings of the written order, and the design's
    // list, which is null when it has nothing to tell. Nothing is written here, so the result is
    // about the files as they stand.
    const { missing, written, outdated } = await notesOf(made, "board");
    const isTold = ({ short }: { short?: string }) => short === "MPN of another value: R3";
    const listed = (await (await made.hub.fab()).wrongNumbers(made.projectId)) ?? [];
    const told = [missing, written!.findings, listed].map((findings) => findings.some(isTold));
    return { isStale: outdated !== null, told };
  };
  // Only the schematic has changed, so the plots still match the board and aren't stale, yet the
  // number is told as wrong in all three places.
  expect(await now()).toEqual({ isStale: false, told: [true, true, true] });
  writeFileSync(sheet, before);
  // With the value back, the finding goes from the written order too, without another order.
  expect(await now()).toEqual({ isStale: false, told: [false, false, false] });
  writeFileSync(sheet, after);
  const asPlotted = readFileSync(board, "utf8");
  thicken(board);
  // Stale files don't hide the wrong number: both are told.
  expect(await now()).toEqual({ isStale: true, told: [true, true, true] });
  writeFileSync(board, asPlotted);
  // Only the value had been wrong.
  const setNumber = (from: string, to: string) =>
    writeFileSync(sheet, readFileSync(sheet, "utf8").replace(`"MPN" "${from}"`, `"MPN" "${to}"`));
  // The number is cleared, an order is written at 47K, and the number is entered again. It now
  // counts as chosen for 47K, so the same pair that was an error before is accepted.
  setNumber("RES-100K", "");
  await write(made);
  setNumber("", "RES-100K");
  expect(await outgrown()).toEqual([]);
  // One that stands on the board alone.
  const text = readFileSync(board, "utf8");
  // R1 gets a number on the board alone, with the value that it has at this point.
  const onBoard = number('(layer "F.Fab")').replace("RES-100K", "RES-1K5").replace("R3", "R1");
  writeFileSync(board, text.replace('(property "Reference" "R1"', onBoard));
  // Again an order with number and value in agreement, so that the step to 2.2K has something to
  // be told from.
  expect(await outgrown()).toEqual([]);
  writeFileSync(board, readFileSync(board, "utf8").replaceAll('"Value" "1.5K"', '"Value" "2.2K"'));
  expect(await outgrown()).toMatchObject([
    {
      text: expect.stringMatching(
        /^Ordered as RES-1K5, the number from when the value was 1\.5K, but drawn as 2\.2K: R1\./,
      ),
    },
  ]);
  // One that came with the library symbol, of a part that had another value when it was first read.
  for (const [file, layer] of [[sheet], [board, '(layer "F.Fab")']] as const) {
    // R2 has RES-7 and is drawn as 1.5K, while the library symbol has that number with 22K. The
    // mismatch is there from the first reading, so it can't be found by watching the value change,
    // only by comparing with the symbol.
    const own = number(layer).replace("RES-100K", "RES-7").replace("R3", "R2");
    const symbols = '(property "MPN" "RES-7" (at 0 0 0)) (property "Value" "22K"';
    // The value "R" is the library symbol's. A file without such a property passes through
    // unchanged.
    const old = readFileSync(file, "utf8").replace('(property "Value" "R"', symbols);
    writeFileSync(file, old.replace('(property "Reference" "R2"', own));
  }
  const ofSymbol = /^Ordered as RES-7, the number that the library symbol has for 22K, but drawn as 1\.5K: R2\./;
  expect((await outgrown()).map(({ text }) => text)).toContainEqual(expect.stringMatching(ofSymbol));
});

test.each([
  ["sch_edit", { ops: [{ op: "set_fields", target: "R3", fields: { Value: "47K" } }] }],
  ["part_swap", { ref: "R3", value: "47K", apply: true }],
])("the number is known for the old one's also where %s is the first to read the design", async (tool, change) => {
  const made = await stage(demo("ecc83"));
  const board = await boardOf(made);
  // The number is written into the files with no order after it. The tool called below therefore
  // has to note which value it belonged to before changing that value itself.
  for (const [file, layer] of [[board.replace(/pcb$/, "sch")], [board, '(layer "F.Fab")']] as const) {
    const number = `(property "MPN" "RES-100K" (at 0 0 0) ${layer ?? ""}) (property "Reference" "R3"`;
    writeFileSync(file, readFileSync(file, "utf8").replace('(property "Reference" "R3"', number));
  }
  const { call } = await chatOf(made, made.hub.createThread(made.projectId, { mode: "direct" }));
  // Failed tools answer with a cross at the start. The answer is checked so that a tool that
  // changed nothing is found here and not in the order.
  expect(await call(tool, change)).not.toMatch(/^✗/);
  expect((await write(made)).findings).toContainEqual(
    expect.objectContaining({ rule: "F-number", short: "MPN of another value: R3" }),
  );
});

test("a panel is plotted as saved, else as built, and never when it is out of date", async () => {
  // KiCad is said to be running, which the warning about an open file further down needs beside
  // the lock file.
  const made = await stage({ ...demo("ecc83"), kicadRunning: async () => true });
  const built = join(scratch("build"), "built.kicad_pcb");
  const text = readFileSync(await boardOf(made), "utf8").replaceAll('"GND"', '"Board_0-GND"');
  // The saved and the built panel have the same content here. Which of them was plotted shows in
  // the file names, the folder and the build's id.
  for (const file of [built, join(made.root, "saved.kicad_pcb")]) writeFileSync(file, text);
  const panels = await made.hub.panels();
  vi.spyOn(panels, "file").mockResolvedValue(built);
  const sourceSha = (await panels.board(made.projectId)).src.sha;
  // Two errors of the saved build that are treated differently once the panel was edited: the
  // pieces can be counted again on the edited file, the missing copies are not looked for again.
  const apart = veskFinding("F-pieces", "built", "error", "The panel’s outline makes 2 pieces.", "Panel in 2 pieces");
  const lost = veskFinding("F-copies", "built", "error", "Parts missing from copies: R1.");
  // Sets the panel's status and then writes the order. The given status replaces whole fields: {
  // saved: null } removes the saved panel, and nothing is merged inside it.
  const plot = (status: object, request: object = {}) => {
    const saved = { buildId: "B1", sourceSha, files: ["saved.kicad_pcb"], errors: [apart, lost] };
    vi.spyOn(panels, "status").mockResolvedValue({
      saved,
      lastBuild: { id: "B2", ok: true, sourceSha, findings: [] },
      ...status,
    } as unknown as PanelStatus);
    return write(made, { target: "panel", ...request });
  };
  // Somebody's edits are left out of the files only when that is asked for.
  const edited = { stale: true, edited: true, buildCurrent: true };
  // The edited panel is behind the board and the build lacks the edits. Either choice loses
  // something, so without one the order is refused.
  await expect(plot(edited)).rejects.toThrow("saved.kicad_pcb was edited since Vesk saved it");
  const firstOf = async (panel: string) => (await plot(edited, { panel })).findings[0]!.short;
  expect([await firstOf("saved"), await firstOf("build")]).toEqual([
    "Panel older than the board",
    "Panel edits not in the files",
  ]);
  // Stale without a current build leaves nothing that matches the board.
  await expect(plot({ stale: true })).rejects.toThrow("The saved panel is out of date with the board");
  await expect(plot({ saved: null })).rejects.toThrow("No panel yet: build the panel first.");
  // Its errors go with the saved panel, whose build may be gone: those that are not looked for again stay errors.
  const lock = join(made.root, "~saved.kicad_pcb.lck");
  // KiCad marks an open file by a lock file of this name beside it. It is removed right after the
  // order, so that the later ones don't carry the warning.
  writeFileSync(lock, "");
  const ofSaved = await plot({ buildCurrent: true, edited: true });
  rmSync(lock);
  expect(ofSaved.files[0]!.path).toBe("saved-gerbers.zip");
  // The error on pieces becomes a warning, as the outline was measured again and the order would
  // tell if it were still in pieces. The one on missing parts stays an error.
  expect(ofSaved.findings.slice(0, 4).map(({ severity, text }) => `${severity}: ${text}`)).toEqual([
    expect.stringMatching(/^warning: KiCad has saved\.kicad_pcb open: /),
    "warning: Before the panel was edited: The panel’s outline makes 2 pieces.",
    "error: Before the panel was edited: Parts missing from copies: R1.",
    expect.stringMatching(/ as it is now, and KiCad’s DRC has checked it again\.$/),
  ]);
  // What is not saved unasked is not ordered unasked.
  const wrong = { id: "B2", ok: true, sourceSha, findings: [apart] };
  await expect(plot({ stale: true, buildCurrent: true, lastBuild: wrong })).rejects.toThrow(
    `The build has an error: ${apart.text} Save anyway to keep it.`,
  );
  // An agent is told that the decision is the person's, instead of how to save the panel.
  const { call } = await chatOf(made, made.hub.createThread(made.projectId, { mode: "direct" }));
  expect(await call("fab_outputs", { target: "panel" })).toContain(
    "The build has an error: The panel’s outline makes 2 pieces. Only the person can save it anyway.",
  );
  // The saved panel is stale but not edited, and the build is current, so the build is plotted
  // without asking.
  const { folder, findings } = await plot({ stale: true, buildCurrent: true });
  expect([folder, findings[0]!.text, findings.at(-1)!.text]).toEqual([
    "panel/fab",
    "From panel build B2 (not saved into panel/).",
    "Placements for the one board, designators <ref>_<board> (1 at the top left).",
  ]);
  // Four orders went through, the two chosen by name and the two after them. Those that were
  // refused left no event.
  expect(made.events("FabOutputsWritten").map(({ buildId }) => buildId)).toEqual(["B1", "B2", "B1", "B2"]);

  // Files of the saved panel, made after a newer build, are stale once that one is saved in its place.
  await plot({ buildCurrent: true });
  const settings = defaultSettings(null, fabOf());
  // Sets a status and returns the notes without writing anything, so each call judges the files of
  // the last plot. The saved panel has 6 boards and the newer build 12, which tells the two apart
  // in the text.
  const read = async (buildId: string, more: object = {}) => {
    const saved = { buildId, sourceSha, files: ["saved.kicad_pcb"], made: { settings, summary: { boards: 6 } } };
    const lastBuild = { id: "B2", ok: true, sourceSha, settings, summary: { boards: 12 }, findings: [] };
    const status = { saved, lastBuild, buildCurrent: true, boardSha: sourceSha, settings, ...more };
    vi.spyOn(panels, "status").mockResolvedValue(status as unknown as PanelStatus);
    return todos(made, "panel");
  };
  // The files were made from B1. With B2 saved in its place they are old, though the board hasn't
  // changed.
  expect(await read("B2")).toContain("Order files stale");
  expect(await read("B1")).toContain("Last build not saved");
  // The status is still that of the last read, so 6 is the saved panel's count and not the build's
  // 12.
  expect(((await ask(made, "fab.notes", { target: "panel" })) as OrderNotesResult).text).toContain("· 6 boards");
  // KiCad writes the project file of a board that is only looked at.
  writeFileSync(join(made.root, "saved.kicad_pro"), "{}");
  expect(await read("B1")).not.toContain("Order files stale");
  // A real rule in the project file changes how zones are filled, unlike the empty file before it.
  // Removing the file makes the order current again.
  const wider = { net_settings: { classes: [{ name: "Default", clearance: 0.5 }] } };
  writeFileSync(join(made.root, "saved.kicad_pro"), JSON.stringify(wider));
  expect(await read("B1")).toContain("Order files stale");
  rmSync(join(made.root, "saved.kicad_pro"));
  expect(await read("B1")).not.toContain("Order files stale");
  thicken(join(made.root, "saved.kicad_pcb"));
  expect(await read("B1")).toContain("Order files stale");

  // Files of an edited panel that the board has left behind count only if they were asked for since.
  await plot({ buildCurrent: true, edited: true, boardSha: sourceSha });
  // The board's own order is written too, so that both targets are behind after the next change.
  await write(made);
  thicken(await boardOf(made));
  const behind = { stale: true, edited: true, buildCurrent: false };
  // Taken after the change, so it differs from the sourceSha that the panel was built from.
  const boardSha = (await panels.board(made.projectId)).src.sha;
  expect(await read("B1", { ...behind, boardSha })).toContain("Order files stale");
  expect(await ask(made, "fab.outdated")).toMatchObject([{ target: "board" }, { target: "panel" }]);
  await plot({ ...behind, boardSha }, { panel: "saved" });
  // The same status as a moment ago, but the person has since asked for the saved panel by name.
  // That makes its files current, though the panel is still behind the board.
  expect(await read("B1", { ...behind, boardSha })).not.toContain("Order files stale");

  // A saved panel is judged by the rules of the fab that makes it.
  await ask(made, "fab.setProfile", { patch: { fab: "jlcpcb" } });
  // The panel was made with default settings, changed to one row and one column. The order has to
  // judge it by the fab that is chosen now, which makes P-40 an error.
  const alone = { settings: { ...settings, layout: { ...settings.layout, rows: 1, cols: 1 } }, summary: null };
  const forOther = { buildId: "B1", sourceSha, files: ["saved.kicad_pcb"], errors: [], made: alone };
  expect((await plot({ saved: forOther, settings })).findings).toContainEqual(
    expect.objectContaining({ severity: "error", rule: "P-40" }),
  );
});

test("an edited panel is measured and checked again, as it is now", async () => {
  const made = await stage(demo("ecc83"));
  const [board, saved] = [await boardOf(made), join(made.root, "panel/saved.kicad_pcb")];
  const number = '(property "MPN" "ours" (at 0 0) (layer "F.Fab") (hide yes))';
  // A plain string replaces the first match only, so a single part has the number. The panel made
  // from this text has another one for that part.
  const numbered = readFileSync(board, "utf8").replace("(attr through_hole)", `${number} $&`);
  writeFileSync(board, numbered);
  const edit = new TextEdit(numbered.replaceAll('"GND"', '"Board_0-GND"').replace('"ours"', '"theirs"'));
  // Removing one track opens one connection, the one that the second error below names.
  const [track] = listsNamed(parseCst(edit.text), "segment");
  edit.remove(track!);
  // A square beside the copied board's outline makes the second piece.
  const frame = (x: number) => `(gr_rect (start ${x} 0) (end ${x + 10} 10) (layer "Edge.Cuts"))`;
  mkdirSync(join(made.root, "panel"));
  writeFileSync(saved, edit.apply().replace(/\)\s*$/, `${frame(0)})`));
  const panels = await made.hub.panels();
  const status = await panels.status(made.projectId);
  const files = ["panel/saved.kicad_pcb"];
  // Starts from the real status, so the hashes fit the board, and says only that a panel was saved
  // from it and edited since.
  vi.spyOn(panels, "status").mockResolvedValue({
    ...status,
    saved: { at: 0, buildId: "B1", sourceSha: status.boardSha!, files },
    stale: false,
    edited: true,
  });
  const { findings } = await write(made, { target: "panel" });
  expect(findings.flatMap(({ severity, short }) => (severity === "error" ? short : [])).slice(0, 2)).toEqual([
    "Panel in 2 pieces",
    "Open in the panel: Net-(P3-P1)",
  ]);
  expect(findings.map(({ text }) => text)).toContainEqual(
    expect.stringMatching(/^The panel has other part numbers than the board: \w+\. These files have the board’s\.$/),
  );
  const { text } = (await ask(made, "fab.notes", { target: "panel" })) as OrderNotesResult;
  // The s flag lets ".*" run across lines, so only the order of these three is fixed. The build's
  // id, the count and the size all have to describe the edited file.
  expect(text).toMatch(
    /panel \(build B1, edited since\)\n.* 1 board\n.* 173\.36 × 136\.53 mm \(the panel, measured\)\n/s,
  );
});

test("order files stand for the fab and the board that they were written for", async () => {
  const made = await stage(demo("ecc83"));
  const notes = () => notesOf(made, "board");
  // Finish and quantity stay the same on each call, so that the fab is the one thing that changes
  // between orders.
  const choose = (fab: string) => ask(made, "fab.setProfile", { patch: { fab, finish: "enig", quantity: 5 } });
  await choose("generic");
  const answer = await write(made, { folder: "order" });
  const first = await notes();
  expect(first.lines.at(-1)!.value).toBe("order/ecc83-pp-gerbers.zip, order/ecc83-pp-bom.csv, order/ecc83-pp-cpl.csv");
  // The notes give back the whole answer of the order, not a summary, so it can be looked up
  // later.
  expect(first.written).toEqual(answer);
  expect(first.missing.map(({ short }) => short)).toEqual(["No parts to assemble", NOT_RUN, "No MPN: C1, C2, P1 +8"]);

  // What was found of them holds for the others when somebody changes or removes one.
  const bom = join(made.root, "order/ecc83-pp-bom.csv");
  // Kept as bytes, so that writing it back gives the very same file and the order counts as
  // untouched again.
  const asWritten = readFileSync(bom);
  writeFileSync(bom, "");
  expect((await notes()).missing.map(({ text }) => text)).toEqual([
    "To run on the design as it is now: ERC, DRC, Layout rules and Impedance (Review).",
    expect.stringMatching(/^Order files: made elsewhere, copied or changed by hand, .*: order\/ecc83-pp-bom\.csv\./),
    expect.stringMatching(/^Before the order files were changed: Not assembled, no MPN: C1, /),
  ]);
  rmSync(bom);
  // A missing file is told as incomplete, a changed one above as changed by hand. In both cases
  // the findings on the parts stay.
  expect(await todos(made, "board")).toEqual([
    "No parts to assemble",
    "Order files incomplete",
    "No MPN: C1, C2, P1 +8",
  ]);
  writeFileSync(bom, asWritten);

  await choose("jlcpcb");
  expect((await notes()).missing.map(({ text }) => text)).toContain(
    "Order files: written for Generic; write them again.",
  );
  // Nor do files for another fab take their place, once it is no longer chosen.
  await write(made, { folder: "other" });
  expect((await notes()).written).toMatchObject({ folder: "other" });
  const turned = "Order files: written before the last change of what is left off or turned; write them again.";
  // A plugin that is installed later turns parts by its table.
  const home = scratch("plugins");
  const plugin = join(home, "9.0/3rdparty/plugins/fabrication-toolkit");
  mkdirSync(plugin, { recursive: true });
  // One rule in the plugin's table. No order is written in between, so the note that follows comes
  // from the table's appearance alone.
  writeFileSync(join(plugin, "transformations.csv"), "^SOT,-90\n");
  // Only the data directory of each KiCad is replaced, which is where the plugin is looked for.
  const kicads = (await KICADS.all()).map((kicad) => ({ ...kicad, data: join(home, "9.0") }));
  const withPlugin = vi.spyOn(KICADS, "all").mockResolvedValue(kicads);
  expect((await notes()).missing.map(({ text }) => text)).toContain(turned);
  withPlugin.mockRestore();
  expect((await notes()).missing.map(({ text }) => text)).not.toContain(turned);
  await choose("generic");
  // With the first fab chosen again, its files count again, with the same notes as at the start,
  // although another order was written later.
  expect(await notes()).toEqual(first);
  rmSync(join(made.root, "other"), { recursive: true });
  await ask(made, "fab.set", { patch: { leaveOff: ["C1"] } });
  expect((await notes()).missing.map(({ text }) => text)).toContain(turned);
  // Which the board lacks.
  await ask(made, "fab.set", { patch: { leaveOff: ["J99"] } });
  // J99 isn't on the board, so leaving it off changes nothing in the files and they stay current.
  expect((await notes()).missing).toEqual(first.missing);
  await ask(made, "fab.set", { patch: { leaveOff: [] } });

  // Parts without a number are an error only where something is assembled.
  const assemble = (type: string) => ask(made, "fab.setProfile", { patch: { assembly: { type } } });
  await assemble("none");
  expect(await todos(made, "board")).toContain("Order files stale");
  // Written into the folder that still has a bill of materials and placements from before. A bare
  // order has the zip alone.
  await write(made, { folder: "order" });
  expect(await todos(made, "board")).toEqual([]);
  expect((await notes()).lines.at(-1)!.value).toBe("order/ecc83-pp-gerbers.zip");
  await assemble("standard");
  expect((await notes()).missing.map(({ text }) => text)).toContain(
    "Order files: written for bare boards; write them again.",
  );

  // The bare order wrote no such file, so this one counts as somebody else's. The notes say
  // beforehand that it would have to go to the trash, instead of leaving that to the refusal.
  writeFileSync(bom, "");
  expect(await notes()).toMatchObject({
    written: null,
    missing: [
      { short: NOT_RUN },
      { text: expect.stringMatching(/^Order files: written for bare .* into the trash first: order\/.*-bom\.csv\.$/) },
      { short: "No MPN: C1, C2, P1 +8" },
    ],
  });
  rmSync(bom);
  expect(await todos(made, "board")).toEqual(["Order files stale", "No MPN: C1, C2, P1 +8"]);
  rmSync(join(made.root, "order"), { recursive: true });
  // The three stages of the same order: files for another purpose are stale, and once their folder
  // is gone there are none.
  expect(await todos(made, "board")).toEqual(["Order files not written", "No MPN: C1, C2, P1 +8"]);

  // What this order leaves off on purpose is missing from neither.
  await write(made, { leaveOff: ["C1", "C2"] });
  // C1 and C2 are left off by request, so nine of the eleven parts remain: three by name and six
  // counted.
  expect((await todos(made, "board")).filter((short) => short?.startsWith("No MPN"))).toEqual([
    "No MPN: P1, P2, P3 +6",
  ]);
});

test("order files in another folder are known for what they are, those of an earlier board until they are gone", async () => {
  const made = await stage(demo("ecc83"));
  await write(made, { folder: "one" });
  expect(await (await made.hub.fab()).wrongNumbers(made.projectId)).toMatchObject([{ short: "No MPN: C1, C2, P1 +8" }]);
  const first = await notesOf(made, "board");
  await write(made, { folder: "none" });
  rmSync(join(made.root, "none"), { recursive: true });
  // The later order no longer exists, so the notes go back to the earlier one, exactly as before.
  expect(await notesOf(made, "board")).toEqual(first);
  const board = await boardOf(made);
  // Unlike a change of the profile, this changes the board itself, so the files in one/ are of an
  // earlier board.
  writeFileSync(board, readFileSync(board, "utf8").replace("(thickness 1.6)", "(thickness 1.2)"));
  await write(made, { folder: "two" });
  const older = "Older order files: one/ecc83-pp-gerbers.zip";
  expect(await todos(made, "board")).toContain(older);
  // With the current files out of the way, the old ones are all that is left, and the note changes
  // from older files beside good ones to stale files.
  renameSync(join(made.root, "two"), join(made.root, "away"));
  expect(await todos(made, "board")).toContain("Order files stale");
  renameSync(join(made.root, "away"), join(made.root, "two"));
  rmSync(join(made.root, "one"), { recursive: true });
  expect(await todos(made, "board")).not.toContain(older);
});

test("files are stale when their board was saved while KiCad plotted it", async () => {
  const made = await stage(demo("ecc83"));
  await write(made);
  // Shows that a plain order is current, so the staleness at the end comes from the change during
  // the plot.
  expect(await todos(made, "board")).not.toContain("Order files stale");
  const saving = join(scratch("cli"), "kicad-cli");
  // Changes the board just before KiCad's drill export: a thickness of 1.6 becomes 11.6. The board
  // is read for the order before that, so the files must not pass as those of the board that is
  // now on disk.
  const script = `#!/bin/sh\n[ "$3" = drill ] && sed -i "s/(thickness 1/&1/" "${await boardOf(made)}"\nexec /usr/bin/kicad-cli "$@"\n`;
  writeFileSync(saving, script, { mode: 0o755 });
  vi.stubEnv("GAVROVESK_KICAD_CLI", saving);
  await write(made);
  expect(await todos(made, "board")).toContain("Order files stale");
});

test("a board that KiCad only looked at, or gave part numbers, is as it was, and one with another clearance is not", async () => {
  const made = await stage(demo("ecc83"));
  const board = await boardOf(made);
  const pro = board.replace(/pcb$/, "pro");
  const hashes = async () => (await readSource(board)).src;
  const project = JSON.parse(readFileSync(pro, "utf8"));
  const [usual] = project.net_settings.classes;
  // Makes the project file look older than what KiCad writes: classes without a priority, not
  // sorted by name, and little in the design settings. KiCad fills these in when it saves.
  const { priority, ...older } = usual;
  project.board.design_settings = { meta: { version: 2 } };
  project.net_settings = { classes: [older, { ...older, name: "B" }, { ...older, name: "A" }], meta: { version: 3 } };
  writeFileSync(pro, JSON.stringify(project));
  const before = await hashes();
  pcbnew("pcbnew.LoadBoard(sys.argv[1]); pcbnew.GetSettingsManager().SaveProject(); print(1)", board);
  const seen = await hashes();
  // The exact hash has changed, so KiCad did rewrite something, and the hash that orders are
  // judged by has not. If both stayed the same, nothing would have been tested.
  expect([seen.sha, seen.exact !== before.exact]).toEqual([before.sha, true]);

  // Saved once by KiCad before the hash is taken, so that the next comparison sees the added
  // numbers and not KiCad's way of formatting.
  pcbnew("b = pcbnew.LoadBoard(sys.argv[1]); b.Save(sys.argv[1]); print(1)", board);
  const { sha } = await hashes();
  pcbnew(NUMBERED, board);
  // Makes sure that the numbers reached the file, as an equal hash would also come from a change
  // that was never made.
  expect(readFileSync(board, "utf8")).toContain('"C123"');
  expect((await hashes()).sha).toBe(sha);
  // The plot dialog's choices are no order's.
  writeFileSync(board, readFileSync(board, "utf8").replace(/\(outputdirectory "/, "$&plots/"));
  expect((await hashes()).sha).toBe(sha);
  // Where a text shows them, other numbers are other silkscreen.
  const numbered = readFileSync(board, "utf8");
  // Puts KiCad's variable for the LCSC field into a part's value. "$&" is the text found, and the
  // "$" after it stays as it is, since "{" follows.
  const shown = numbered.replace('(property "Value" "', "$&$" + "{LCSC}");
  writeFileSync(board, shown);
  const first = await hashes();
  writeFileSync(board, shown.replaceAll("C123", "C124"));
  // The number differs as before, but now it is printed on the board, so the order has to count as
  // another.
  expect((await hashes()).sha).not.toBe(first.sha);
  writeFileSync(board, numbered);

  const text = readFileSync(pro, "utf8");
  writeFileSync(pro, text.replace(/"clearance": 0\.4/, '"clearance": 0.5'));
  expect((await hashes()).sha).not.toBe(sha);
});

test("an agent's order files are a preview unless its chat may write", async () => {
  const made = await stage(demo("ecc83"));
  // Each call opens a new thread, as the mode belongs to the thread.
  const chatIn = (mode: "review" | "plan" | "direct") => chatOf(made, made.hub.createThread(made.projectId, { mode }));
  const before = await contents(made.root);
  for (const mode of ["review", "plan"] as const) {
    const said = await (await chatIn(mode)).call("fab_outputs", {});
    expect(said).toMatch(
      /^# Order files for the board \(a preview in Vesk’s cache.*Not ready to order: .*- Order files: a preview in/s,
    );
  }
  expect(await (await chatIn("plan")).call("fab_profile_set", { quantity: 5 })).toMatch(/^✗ /);
  // Writing a preview may add to the history in .gavrovesk and to nothing else in the design. The
  // earlier list isn't filtered, so there must be no history yet when it is taken.
  expect((await contents(made.root)).filter(([file]) => !file!.includes("/.gavrovesk/history"))).toEqual(before);

  const { call } = await chatIn("direct");
  expect(await call("fab_outputs", { target: "board", leave_off: ["C1"], remember: true })).toContain(
    "| on the leave-off list | C1 |",
  );
  // Because of "remember", the list of that one call is now part of the design's settings.
  expect(await ask(made, "fab.get")).toMatchObject({ outputs: { leaveOff: ["C1"] } });
  // Another call's list takes its place; its corrections stand beside those of earlier ones.
  await ask(made, "fab.set", { patch: { rotations: { A: 90, B: 90 } } });
  const again = { target: "board", leave_off: ["C2"], rotations: { B: 180 }, remember: true };
  await call("fab_profile_set", { layers: 4 });
  const said = await call("fab_outputs", again);
  // C1 was on the remembered list and isn't on this one, so it would be ordered again; the answer
  // says so.
  expect(said).toContain("not on this call’s, which holds: C1.");
  expect(said).toContain("Not ready to order: 1 error among the findings below, 1 error under “Before ordering”.");
  // The list of parts is replaced and the rotations are merged: A keeps its 90, and B goes from 90
  // to 180.
  expect(await ask(made, "fab.get")).toMatchObject({ outputs: { leaveOff: ["C2"], rotations: { A: 90, B: 180 } } });
  expect(await call("fab_profile_get")).toMatch(
    /\| Fab \| Generic \| default: None named on the board \|.*\| Order files \| fab\//s,
  );
});

test("pcb_edit writes the fab's stackups, which KiCad loads and the hub knows again", async () => {
  const { call, stage: made } = await chat({ design: scratch("empty"), kicads: KICADS });
  await call("project_create", { name: "amp", layers: 2 });
  // Saves a stackup through the tool and reads it back in two ways: KiCad has to load the file and
  // count the copper layers, and the hub has to find the preset again from what is in the board.
  const written = async (op: object) => {
    expect(await call("pcb_edit", { ops: [{ op: "stackup", ...op }] })).toMatch(/^Saved /);
    const layers = pcbnew("print(pcbnew.LoadBoard(sys.argv[1]).GetCopperLayerCount())", await boardOf(made));
    return [Number(layers), ((await ask(made, "design.stackup")) as { preset: string | null }).preset];
  };
  // No fab is chosen yet, so there is a plain stackup and no preset to recognise.
  expect(await written({ count: 2 })).toEqual([2, null]);
  expect(await ask(made, "design.stackup")).toMatchObject({ stackup: { thickness: 1.6 } });
  expect(await written({ count: 4 })).toEqual([4, null]);
  // It has no outline yet, and its layers count all the same.
  expect(await call("fab_profile_set", { fab: "jlcpcb" })).toContain("| Copper layers | 4 |");
  expect(await written({ count: 6 })).toEqual([6, "JLC06161H-3313"]);
  // A template may be given in small letters; the hub answers with the name as the fab's list has
  // it.
  expect(await written({ count: 4, template: "jlc04161h-1080a" })).toEqual([4, "JLC04161H-1080A"]);
  expect(await written({ count: 2 })).toEqual([2, "JLC0216"]);
});
