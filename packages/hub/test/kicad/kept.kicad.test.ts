// Checks, plots and 3D models are made once for one content of their files, and never kept for another. The tests
// mostly wait for KiCad, each on projects of its own, so they run side by side.

import { appendFileSync, chmodSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DesignPlots } from "@gavrovesk/hub/design/plot";
import { refill } from "@gavrovesk/hub/design/refill";
import { keepChecksIn, keepDrcReport, knownChecks, onChecked, runChecks } from "@gavrovesk/hub/kicad/checks";
import { GlbCache } from "@gavrovesk/hub/kicad/glb";
import { narrowDrc } from "@gavrovesk/hub/kicad/narrowed";
import type { Kicad } from "@gavrovesk/hub/kicad/register";
import { useKicadConfig } from "@gavrovesk/hub/kicad/settings";
import type { BoardPlot, SchematicPlot } from "@gavrovesk/protocol/kicad/reports";
import { getDocument } from "pdfjs-dist/legacy/build/pdf.mjs";
import { beforeAll, expect, it } from "vitest";
import { copyOf, scratch, tool } from "../../../../testing/kicad.js";
import { KICAD, KICADS } from "../../../../testing/register.js";

const design = { pro: "ecc83-pp.kicad_pro", pcb: "ecc83-pp.kicad_pcb", sch: "ecc83-pp.kicad_sch" };
const home = scratch("hub");
const config = join(home, "kicad-config");
// Gives KiCad a configuration folder of the tests' own, so the settings of whoever runs them have
// no say.
beforeAll(() => useKicadConfig(config));

/** A kicad-cli that first runs a line of shell, in which "$n" counts its runs from 1. */
async function kicadThat(line: string): Promise<{ kicad: Kicad; runs: () => number }> {
  const dir = scratch("cli");
  const cli = join(dir, "kicad-cli");
  // Calls for the version go straight through uncounted, so `runs` tells only of real work. The
  // others add a line to the file first and take the number of lines as `$n`. Unless the inserted
  // line exits, the real kicad-cli then runs with the same arguments.
  const script = `#!/bin/sh
if [ "$1" != --version ]; then echo run >> ${dir}/runs; n=$(wc -l < ${dir}/runs); ${line}; fi
exec kicad-cli "$@"
`;
  writeFileSync(cli, script);
  writeFileSync(join(dir, "runs"), "");
  chmodSync(cli, 0o755);
  // The script must be written and executable before it is looked up here. Each run ends in a line
  // break, so splitting gives one piece too many: two runs make three pieces.
  return { kicad: await KICADS.named(cli), runs: () => readFileSync(join(dir, "runs"), "utf8").split("\n").length - 1 };
}

// By itself: the results of other tests' checks would go into its folder, too, while it reads what lies there.
it("keeps the result of a check for its files, also on a copy and after a restart", async () => {
  const [root, copy] = [copyOf("ecc83"), copyOf("ecc83")];
  const kept = join(home, "checks");
  const { kicad, runs } = await kicadThat(":");
  keepChecksIn(kept);
  // Both copies are checked at once and must share the work. The two runs are one ERC and one DRC,
  // not four.
  const [report, same] = await Promise.all([runChecks(root, design, kicad), runChecks(copy, design, kicad)]);
  expect(same).toEqual(report);
  expect(runs()).toBe(2);

  // Marks the stored results, so that an answer taken from the files can be told from one that
  // KiCad gave.
  for (const name of readdirSync(kept)) {
    const stored = JSON.parse(readFileSync(join(kept, name), "utf8"));
    writeFileSync(join(kept, name), JSON.stringify({ ...stored, problems: ["from the file"] }));
  }
  // A new process has no results in memory. The mark appears twice in its answer, once for the ERC
  // and once for the DRC.
  const restarted = `
    import { keepChecksIn, runChecks } from "@gavrovesk/hub/kicad/checks";
    keepChecksIn(${JSON.stringify(kept)});
    const { problems } = await runChecks(${JSON.stringify(copy)}, ${JSON.stringify(design)}, ${JSON.stringify(kicad)});
    console.log(problems.join());`;
  expect(tool(process.execPath, ["--input-type=module", "-e", restarted])).toBe("from the file,from the file\n");

  // `fresh` passes over what is kept, but two such requests at the same time still share one ERC
  // and one DRC: 2 runs become 4, not 6.
  const again = () => runChecks(root, design, kicad, { fresh: true });
  await Promise.all([again(), again()]);
  expect(runs()).toBe(4);
  // A line break in the board changes its content and nothing about the schematic, so only the DRC
  // runs again and the count goes to 5.
  appendFileSync(join(root, design.pcb), "\n");
  await runChecks(root, design, kicad);
  expect(runs()).toBe(5);
  // A severity that is not known becomes a warning, and the path in the description is shortened
  // to one within the project.
  const violation = { type: "x", severity: "odd", description: `no ${join(root, "a.pretty")}` };
  // A report from elsewhere is kept as the board's DRC, so the next check answers with it and the
  // count stays at 5.
  await keepDrcReport(root, design, kicad, JSON.stringify({ violations: [violation] }));
  const { findings } = await runChecks(root, design, kicad);
  expect(findings.filter(({ source }) => source === "drc")).toEqual([
    {
      source: "drc",
      severity: "warning",
      type: "x",
      description: "no a.pretty",
      excluded: false,
      file: design.pcb,
      items: [],
    },
  ]);
  expect(runs()).toBe(5);

  // Where nothing can be written, it is known until the hub ends, and told all the same.
  keepChecksIn(join(root, design.pro));
  const told: string[] = [];
  const stop = onChecked((folder) => told.push(folder));
  await keepDrcReport(root, design, kicad, "{}");
  stop();
  expect((await knownChecks(root, design, kicad)).drc?.findings).toEqual([]);
  expect(told).toContain(root);
});

it.concurrent("takes no result for that of a copy whose own libraries are others", async () => {
  const [root, same, other] = [copyOf("pic_programmer"), copyOf("pic_programmer"), copyOf("pic_programmer")];
  const stem = "pic_programmer.kicad_";
  const programmer = { pro: `${stem}pro`, pcb: `${stem}pcb`, sch: `${stem}sch` };
  // The design's own three files stay equal in all copies; only the libraries beside them are
  // gone.
  rmSync(join(other, "libs"), { recursive: true });
  const { findings } = await runChecks(root, programmer, KICAD);
  const { erc, drc } = await knownChecks(same, programmer, KICAD);
  // The copy was never checked, yet has all findings of the first. The one without its libraries
  // has none to show, not even for the half that might still hold.
  expect(erc!.findings.length + drc!.findings.length).toBe(findings.length);
  expect(await knownChecks(other, programmer, KICAD)).toEqual({ erc: null, drc: null });

  const filter = { pro: "sallen_key.kicad_pro", pcb: null, sch: "sallen_key.kicad_sch" };
  const [full, bare] = [copyOf("simulation/sallen_key"), copyOf("simulation/sallen_key")];
  // The simulation library is no part of the design's named files either, but its absence can
  // change the ERC.
  rmSync(join(bare, "ad8051.lib"));
  await runChecks(full, filter, KICAD);
  expect((await knownChecks(full, filter, KICAD)).erc).not.toBeNull();
  expect((await knownChecks(bare, filter, KICAD)).erc, "it may lack a model").toBeNull();
});

it.concurrent("finds a text variable on the drawing sheet that nothing fills in as long as it is there", async () => {
  const root = copyOf("ecc83");
  const pro = join(root, design.pro);
  const named = readFileSync(pro, "utf8").replace(
    /"page_layout_descr_file": ""/,
    '"page_layout_descr_file": "a.kicad_wks"',
  );
  writeFileSync(pro, named);
  // Each call writes the drawing sheet anew and leaves the board and the project as they are.
  // Results kept without regard to the sheet would give the first count again.
  const openWith = async (text: string) => {
    writeFileSync(join(root, "a.kicad_wks"), `(kicad_wks (version 20231118) (setup) (tbtext "${text}" (pos 30 20)))`);
    const { findings } = await runChecks(root, { ...design, sch: null }, KICAD);
    return findings.filter(({ type }) => type === "unresolved_variable").length;
  };
  // The backslash keeps the braces from being filled in by JavaScript. KiCad knows TITLE by
  // itself, while nothing defines OWNER, so one of the two stays unresolved.
  expect(await openWith(`$\{OWNER} $\{TITLE}`)).toBe(1);
  expect(await openWith(`$\{TITLE}`)).toBe(0);
});

it.concurrent("answers a check during which a file was saved, but does not keep it", async () => {
  const root = copyOf("ecc83");
  // The board grows by a line during each run, so the result belongs to no content for certain. It
  // is still answered, but the second check must run anew.
  const { kicad, runs } = await kicadThat(`echo >> ${join(root, design.pcb)}`);
  const board = { ...design, sch: null };
  expect((await runChecks(root, board, kicad)).problems).toEqual([]);
  await runChecks(root, board, kicad);
  expect(runs()).toBe(2);
  // A program that can't start is told as a problem with the check. It is not thrown, and the
  // empty findings don't stand alone.
  expect(await runChecks(root, board, await KICADS.named(join(home, "no-cli")))).toEqual({
    findings: [],
    problems: [
      {
        check: "drc",
        text: `DRC failed: ${join(home, "no-cli")} does not start. Choose a working KiCad in Settings › Setup.`,
      },
    ],
  });
});

it.concurrent("tells a loose wire's length, which KiCad's report has a hundred times too small", async () => {
  const root = copyOf("ecc83");
  const sheet = join(root, design.sch);
  // The wire runs from y = 20.32 to 22.86 with x unchanged, so it is vertical and 2.54 mm long.
  // Both of its ends are loose, which makes the ERC mention it.
  const wire = `(wire (pts (xy 20.32 20.32) (xy 20.32 22.86)) (uuid "11111111-1111-4111-8111-111111111111"))`;
  // `$&` puts the matched text back, so the new wire stands before the first one and replaces
  // nothing.
  writeFileSync(sheet, readFileSync(sheet, "utf8").replace(/^\t\(wire/m, `${wire}\n$&`));
  const { findings } = await runChecks(root, { ...design, pcb: null }, KICAD);
  const told = findings.flatMap(({ items }) => items.map(({ description }) => description));
  expect(told).toContain("Vertical Wire, length 2.54 mm");
});

it.concurrent("finds a sheet whose file is missing, which KiCad's command line leaves out without a word", async () => {
  const root = copyOf("complex_hierarchy");
  const schematic = { pro: "complex_hierarchy.kicad_pro", pcb: null, sch: "complex_hierarchy.kicad_sch" };
  const missing = async () =>
    (await runChecks(root, schematic, KICAD)).findings.filter(({ type }) => type === "missing_sheet");
  // The whole design has no such finding, so the one after the file is removed comes from that
  // removal.
  expect(await missing()).toEqual([]);
  rmSync(join(root, "ampli_ht.kicad_sch"));
  expect(await missing()).toMatchObject([{ source: "erc", severity: "error" }]);
});

it.concurrent("starts a plot and a model again when the board was saved meanwhile", async () => {
  const root = copyOf("ecc83");
  const pcb = join(root, design.pcb);
  // Only the first run changes the board. Its plot fits neither state for certain, so a second run
  // follows, which finds the board at rest.
  const once = await kicadThat(`[ $n -gt 1 ] || echo >> ${pcb}`);
  const plots = new DesignPlots(join(home, "plots"));
  const { file, key } = await plots.pdf(once.kicad, root, design, "board", "cu-B.Cu");
  expect(once.runs()).toBe(2);
  expect(readFileSync(file).subarray(0, 5).toString()).toBe("%PDF-");
  expect(key).toBe((await plots.info(KICAD, root, design, "board"))!.key);
  // The plot from the first run must leave no file behind.
  expect(readdirSync(join(home, "plots"))).toEqual([expect.stringMatching(/-cu-B\.Cu\.pdf$/)]);

  // Limits the size of files that may be written. With the signal ignored, a write over the limit
  // fails instead of ending the program, much as on a full disk.
  const full = await kicadThat('trap "" XFSZ; ulimit -f 8');
  await expect(plots.pdf(full.kicad, root, design, "board", "top")).rejects.toThrow("could not plot");
  expect(readdirSync(join(home, "plots"))).toHaveLength(1);

  // The same wrapper has run twice already, so it no longer touches the board, and the model takes
  // just the third run.
  const models = new GlbCache(join(home, "solid"), async () => once.kicad);
  await models.get(pcb);
  expect(await models.get(pcb)).toBe(await models.get(pcb));
  expect(once.runs()).toBe(3);
  // The model is made from these shapes too, so without them the kept one no longer fits, though
  // the board file is unchanged.
  rmSync(join(root, "3d_shapes"), { recursive: true });
  await models.get(pcb);
  expect(once.runs()).toBe(4);

  // The export runs to its end, then loses its last byte, and the exit status is the one a shell
  // gives for a killed program. Such a file must not be kept, nor the temporary folder around it.
  const killed = await kicadThat(`kicad-cli "$@"; truncate -s -1 ${join(home, "half")}/*.tmp/*.glb; exit 137`);
  const half = new GlbCache(join(home, "half"), async () => killed.kicad);
  await expect(half.get(pcb, "shell")).rejects.toThrow("3D export failed");
  expect(readdirSync(half.dir)).toEqual([]);

  // KiCad would write them both through one file, beside what it is told to write.
  const dirs = join(home, "output-folders");
  // Drops all but the last two arguments, notes the folder of the first of these, and fails. Two
  // exports at once must show two folders.
  const noted = await kicadThat(`shift $(($# - 2)); dirname "$1" >> ${dirs}; exit 1`);
  const apart = new GlbCache(join(home, "apart"), async () => noted.kicad);
  await Promise.allSettled([apart.get(pcb, "shell"), apart.get(pcb, "full")]);
  expect(new Set(readFileSync(dirs, "utf8").trim().split("\n")).size).toBe(2);

  // The board changes during every run, so no result ever fits. After three runs it gives up with
  // an error and keeps nothing.
  const always = await kicadThat(`echo >> ${pcb}`);
  await expect(new GlbCache(join(home, "glb"), async () => always.kicad).get(pcb, "shell")).rejects.toThrow(
    "kept changing",
  );
  expect(always.runs()).toBe(3);
  expect(readdirSync(join(home, "glb"))).toEqual([]);
  await expect(plots.pdf(await KICADS.named("false"), root, design, "schematic")).rejects.toThrow(
    "KiCad could not plot the schematic: exit 1",
  );
  // Without a schematic there is nothing to ask KiCad for, and the message says so.
  await expect(plots.pdf(KICAD, root, { ...design, sch: null }, "schematic")).rejects.toThrow(
    "This design has no schematic.",
  );
});

it("makes models ahead of time at low priority, and ends that for a changed board unless somebody waits", async () => {
  const board = join(copyOf("ecc83"), design.pcb);
  const dir = scratch("ahead");
  // each run tells its priority, and waits for its turn
  const { kicad, runs } = await kicadThat(`until [ -e ${dir}/go ]; do nice > ${dir}/nice; sleep 0.05; done`);
  const models = new GlbCache(join(dir, "glb"), async () => kicad);
  const first = models.ahead(board);
  // The file may not exist yet or be empty; the poll then simply tries again. A higher number
  // means a lower priority.
  await expect.poll(() => Number(readFileSync(join(dir, "nice"), "utf8"))).toBeGreaterThanOrEqual(10);
  // Nobody waits for this model, so its export is ended. The promise still resolves, and no file
  // is left.
  models.stopAhead(board);
  await first;
  expect(readdirSync(models.dir)).toEqual([]);

  // This time somebody asks first. Work ahead of time joins the same run, and stopping it must not
  // take the model away from the one who waits.
  const wanted = models.get(board, "shell");
  await expect.poll(runs).toBe(2);
  const second = models.ahead(board);
  models.stopAhead(board);
  writeFileSync(join(dir, "go"), "");
  await Promise.all([wanted, second]);
  // Two runs in all, the one that was stopped and the shared one, and a single model.
  expect([runs(), readdirSync(models.dir).length]).toEqual([2, 1]);
});

it.concurrent("tells what lies on each page and view", async () => {
  const plots = new DesignPlots(join(home, "plots"));
  const root = copyOf("complex_hierarchy");
  const stem = "complex_hierarchy.kicad_";
  const hierarchy = { pro: `${stem}pro`, pcb: `${stem}pcb`, sch: `${stem}sch` };
  const { pages } = (await plots.info(KICAD, root, hierarchy, "schematic")) as SchematicPlot;
  const expected = [
    { number: "1", path: "/", file: `${stem}sch` },
    { number: "2", path: "/ampli_ht_vertical/", file: "ampli_ht.kicad_sch" },
    { number: "3", path: "/ampli_ht_horizontal/", file: "ampli_ht.kicad_sch" },
  ];
  // The plot's pages are compared without their numbers, which the line after this checks through
  // `sheetPages`.
  expect(pages).toMatchObject(expected.map(({ number, ...page }) => page));
  expect(await plots.sheetPages(root, hierarchy)).toMatchObject(expected);
  // one sheet file, used twice: other references at the same places
  const [, one, two] = pages.map(({ symbols }) => symbols);
  // The boxes must be equal in number, order and place, while no reference may occur in both uses
  // of the sheet.
  expect(one!.map(({ box }) => box)).toEqual(two!.map(({ box }) => box));
  expect(one!.filter(({ ref }) => two!.some((other) => other.ref === ref))).toEqual([]);

  const board = (await plots.info(KICAD, root, hierarchy, "board")) as BoardPlot;
  expect(board.views.map(({ id }) => id)).toEqual(["top", "bottom", "cu-F.Cu", "cu-B.Cu", "assembly"]);
  const refs = new Set(board.footprints.map(({ ref }) => ref));
  // Each symbol drawn on a page must have a footprint of the same reference on the board, or the
  // two views could not be linked.
  expect(pages.flatMap(({ symbols }) => symbols).filter(({ ref }) => !refs.has(ref))).toEqual([]);
  expect(board.tracks.length).toBeGreaterThan(0);
  expect(board.pads.every(({ ref }) => refs.has(ref))).toBe(true);
});

it.concurrent("draws a design anew when a text variable or the schematic's drawing sheet has changed", async () => {
  const root = copyOf("ecc83");
  const plots = new DesignPlots(join(home, "drawn"));
  const models = new GlbCache(join(home, "models"), async () => KICAD);
  const pro = join(root, design.pro);
  const project = JSON.parse(readFileSync(pro, "utf8"));
  project.schematic.page_layout_descr_file = "a.kicad_wks";
  // Writes the project with a value for OWNER and the drawing sheet with its text, then gives the
  // files of the schematic, the board and the model for that state.
  const drawnWith = async (owner: string, frame: string) => {
    writeFileSync(pro, JSON.stringify({ ...project, text_variables: { OWNER: owner } }));
    writeFileSync(join(root, "a.kicad_wks"), `(kicad_wks (version 20231118) (setup) (tbtext "${frame}" (pos 30 20)))`);
    const { file: sheet } = await plots.pdf(KICAD, root, design, "schematic");
    const { file: board } = await plots.pdf(KICAD, root, design, "board", "top");
    return [sheet, board, await models.get(join(root, design.pcb), "shell")];
  };
  const [sheet, board, model] = await drawnWith("A", "one");
  // The sheet is set for the schematic only, so its text changes that plot alone; the board's plot
  // and the model are the same files as before.
  expect(await drawnWith("A", "two")).toEqual([expect.not.stringContaining(sheet!), board, model]);
  const other = await drawnWith("B", "one");
  // A text variable may appear in any of the three, so none of the earlier files may be used
  // again.
  expect(other.filter((file) => [sheet, board, model].includes(file))).toEqual([]);
  // Going back to the first state finds its files again, as they are kept by content and not by
  // time.
  expect(await drawnWith("A", "one")).toEqual([sheet, board, model]);
});

it.concurrent("has a schematic's pages in the order in which this KiCad plots them", async () => {
  // The number becomes the first digit, so it must be a single one for the id to keep its form.
  const uuid = (n: number) => `${n}1111111-1111-4111-8111-111111111111`;
  // `above` is the path of ids down to the parent sheet, under which KiCad stores the page number
  // of each use. With no `file` the sheet leads nowhere but still has a page.
  const sheet = (n: number, above: string, name: string, page: string, file = "") => {
    const names = `(property "Sheetname" "${name}" (at 0 0 0)) (property "Sheetfile" "${file}" (at 0 0 0))`;
    const instances = `(instances (project "a" (path "${above}" (page "${page}"))))`;
    return `(sheet (at ${20 * n} 50) (size 10 10) (uuid "${uuid(n)}") ${names} ${instances})`;
  };
  const root = scratch("pages");
  const write = (name: string, id: number, ...items: string[]) => {
    const head = `(version 20250114) (generator "eeschema") (uuid "${uuid(id)}") (paper "A4") (lib_symbols)`;
    writeFileSync(join(root, name), `(kicad_sch ${head} ${items.join("\n")})`);
  };
  const top = `/${uuid(1)}`;
  const below = `${top}/${uuid(2)}`;
  // repeated and odd numbers, sheets without a file, and numbers on the second level that are below those on the first
  write(
    "a.kicad_sch",
    1,
    sheet(2, top, "Two", "3", "b.kicad_sch"),
    ...["2", "3", "B10", "b", "B9"].map((page, i) => sheet(3 + i, top, `T${i}`, page)),
    `(sheet_instances (path "/" (page "7")))`,
  );
  // These pages, 4, 1 and 2, are mixed with the numbers of the top level, so sorting all pages by
  // number and keeping each sheet's children together give different orders.
  write("b.kicad_sch", 9, sheet(3, below, "Late", "4"), sheet(4, below, "Early", "1"), sheet(5, below, "Same", "2"));

  const own = { pro: "a.kicad_pro", pcb: null, sch: "a.kicad_sch" };
  const plots = new DesignPlots(join(home, "plots"));
  const { file } = await plots.pdf(KICAD, root, own, "schematic");
  // The order expected is read from KiCad's own PDF, not written down here, so the test holds for
  // the version in use.
  const pdf = await getDocument({ data: new Uint8Array(readFileSync(file)), verbosity: 0 }).promise;
  const plotted: (string | undefined)[] = [];
  for (let page = 1; page <= pdf.numPages; page++) {
    const { items } = await (await pdf.getPage(page)).getTextContent();
    const text = items.map((item) => ("str" in item ? item.str : "")).join(" ");
    // The title block of each page names its sheet path, which tells the pages apart even where
    // numbers repeat.
    plotted.push(/Sheet: *(\S+)/.exec(text)?.[1]);
  }
  const { pages } = (await plots.info(KICAD, root, own, "schematic")) as SchematicPlot;
  expect(pages.map(({ path }) => path)).toEqual(plotted);
  // The root, six sheets on it and three in the second file make ten. Reading the PDF must not
  // have missed one.
  expect(plotted).toHaveLength(10);
});

it.concurrent("fills the zones of a board once, whatever its tracks are called, and anew where anything else differs", async () => {
  const root = copyOf("ecc83");
  const [runs, project] = [join(root, "runs"), join(root, design.pro)];
  writeFileSync(runs, "");
  // The word after the script becomes `$0`, so `"$@"` holds only the arguments that the hub adds.
  // Each start of Python leaves one line in the file.
  const python = { file: "/bin/sh", args: ["-c", `echo run >> ${runs}; exec python3 "$@"`, "python3"] };
  const fill = async (text: string) => {
    const pcbnew = { ...KICAD, python };
    const request = { root, pcb: design.pcb, text, major: 9, kicad: KICAD, pcbnew, configHome: config };
    const filled = await refill(request);
    if ("error" in filled) throw new Error(filled.error);
    return [filled.text, readFileSync(runs, "utf8").split("\n").length - 1] as const;
  };
  const text = readFileSync(join(root, design.pcb), "utf8");
  const [filled] = await fill(text);
  // A board that is filled already comes back unchanged without a second run, so stored fills
  // don't count as a difference.
  expect(await fill(filled)).toEqual([filled, 1]);
  // Replaces the first eight digits of one track's id by zeros. There is a single group, so `$1`
  // followed by zeros can't be read as a higher group.
  const renamed = (board: string) => board.replace(/(\(segment[^"]*"[^"]*"[^"]*")[0-9a-f]{8}/, "$100000000");
  expect(renamed(text)).not.toBe(text);
  // The kept fills go into the text that was asked about, so the answer has the new id and the
  // count stays at 1.
  expect(await fill(renamed(text))).toEqual([renamed(filled), 1]);

  // Puts a 1 before the track's x, so that 140 would become 1140. A moved track can change the
  // copper around it, so this needs a second run.
  const moved = text.replace(/(\(segment\s+\(start )/, "$11");
  expect((await fill(moved))[1]).toBe(2);
  // `$10.9` is the group followed by 0.9. Every clearance in the project becomes 0.9, and though
  // the board's text is the first one again, its zones must be filled anew and come out different.
  writeFileSync(project, readFileSync(project, "utf8").replace(/("clearance": )[\d.]+/g, "$10.9"));
  const [wider, runsThen] = await fill(text);
  expect([wider === filled, runsThen]).toEqual([false, 3]);
});

it.concurrent("checks a board for some types of findings only, and finds the same of them", async () => {
  const root = copyOf("interf_u");
  const board = { pro: "interf_u.kicad_pro", pcb: "interf_u.kicad_pcb", sch: null };
  const all = (await runChecks(root, board, KICAD)).findings;
  // The full check above is already kept for this board, so the next one can differ only if
  // narrowing counts as a change.
  await narrowDrc(join(root, board.pcb), ["starved_thermal"]);
  const { findings: told, problems } = await runChecks(root, board, KICAD);
  // Findings whose type begins with `ignored_` are set aside, so that those left can be compared
  // with the full check's.
  const findings = told.filter(({ type }) => !type.startsWith("ignored_"));
  expect([findings.length, problems]).toEqual([2, []]);
  // The full check's findings of this type must be the same ones, not merely as many: narrowing
  // leaves out other types and alters nothing in this one.
  expect(findings).toEqual(all.filter(({ type }) => type === "starved_thermal"));
});
