// biome-ignore-all lint/suspicious/noTemplateCurlyInString: these are variables of KiCad
// The readers of what KiCad writes, on texts that its demo projects don't hold.

import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { schematicPlot } from "@gavrovesk/hub/design/plot";
import { readSheets, sheetCalled } from "@gavrovesk/hub/design/sheets";
import { type BoardFacts, checkBoardExpect, checkRoutes, parsePos } from "@gavrovesk/hub/kicad/boardfacts";
import { parseCsv } from "@gavrovesk/hub/kicad/bom";
import {
  allSchematics,
  discoverDesigns,
  listSchematics,
  looseFiles,
  oldBoard,
  oldSheets,
  unreadSheets,
  unusedSheets,
} from "@gavrovesk/hub/kicad/designs";
import { DrawnUnits } from "@gavrovesk/hub/kicad/drawnunits";
import { expandWindowsVars, kicadDataHome, kicadDocuments, parseRegPersonal } from "@gavrovesk/hub/kicad/folders";
import { gencadLayer, parseGencad } from "@gavrovesk/hub/kicad/gencad";
import { findFootprint } from "@gavrovesk/hub/kicad/inspect/read";
import { parseNetlist } from "@gavrovesk/hub/kicad/netlist";
import { placesOn } from "@gavrovesk/hub/kicad/places";
import { hierarchyFiles, readProject, sheetFiles } from "@gavrovesk/hub/kicad/project";
import { parseRegInstallLocations } from "@gavrovesk/hub/kicad/register/places";
import { readLibTables } from "@gavrovesk/hub/library/tables";
import { looseText, oldFilesText } from "@gavrovesk/protocol/kicad/loose";
import { filesOfNet, sheetLabels } from "@gavrovesk/protocol/kicad/sheets";
import { afterAll, describe, expect, it } from "vitest";
import { KICAD } from "../../../../testing/register.js";
import { boardOf, part } from "../../../kicad/test/copper.js";

/**
 * Collects each folder that folderOf makes, so that one hook can remove them after the last test,
 * also when a test fails.
 */
const made: string[] = [];
afterAll(() => {
  for (const dir of made) rmSync(dir, { recursive: true, force: true });
});

/** A new folder with files in it. */
function folderOf(files: Record<string, string>): string {
  const root = mkdtempSync(join(tmpdir(), "vesk-readers-"));
  made.push(root);
  for (const [name, text] of Object.entries(files)) {
    // Names may hold slashes. A name such as "c.kicad_pro/x" therefore makes a folder where a
    // reader expects a file, which several tests below rely on.
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), text);
  }
  return root;
}

describe("designs", () => {
  it("are found at the shallowest level, panels last", async () => {
    // The projects in hw hide the deeper c. The ones in .git and old-backups lie at the same depth
    // as hw, yet are skipped for their folder's name. The net "Board_0-GND" marks a as a panel, so
    // it comes after b against the alphabet.
    const root = folderOf({
      "hw/a.kicad_pro": "{}",
      "hw/a.kicad_pcb": '(kicad_pcb (net 1 "Board_0-GND"))',
      "hw/b.kicad_pro": "{}",
      "hw/b.kicad_pcb": '(kicad_pcb (net 1 "GND"))',
      "hw/deep/c.kicad_pro": "{}",
      ".git/d.kicad_pro": "{}",
      "old-backups/e.kicad_pro": "{}",
    });
    expect(await discoverDesigns(root)).toEqual([
      { pro: "hw/b.kicad_pro", pcb: "hw/b.kicad_pcb", sch: null },
      { pro: "hw/a.kicad_pro", pcb: "hw/a.kicad_pcb", sch: null },
    ]);
  });

  it("follow the project's choice, but never out of its folder", async () => {
    const outside = folderOf({ "x.kicad_pro": "{}" });
    // The chosen project lies five folders down and a.kicad_pro at the top, so z comes first only
    // when the choice is followed.
    const root = folderOf({ "a.kicad_pro": "{}", "1/2/3/4/5/z.kicad_pro": "{}", ".gavrovesk/project.json": "" });
    // The link lies inside the root but leads out of it, so a check of the path's text alone would
    // accept link/x.kicad_pro.
    symlinkSync(outside, join(root, "link"));
    // Only the first choice is valid. A missing file, an absolute path to another folder and a
    // path through the link each fall back to a.kicad_pro.
    for (const [project, first] of [
      ["1/2/3/4/5/z.kicad_pro", "1/2/3/4/5/z.kicad_pro"],
      ["gone.kicad_pro", "a.kicad_pro"],
      [join(outside, "x.kicad_pro"), "a.kicad_pro"],
      ["link/x.kicad_pro", "a.kicad_pro"],
    ]) {
      writeFileSync(join(root, ".gavrovesk/project.json"), JSON.stringify({ project }));
      expect((await discoverDesigns(root))[0]!.pro).toBe(first);
    }
  });

  it("are told of boards and schematics that lack a project file or are of KiCad 5", async () => {
    // Both .sch files lack a project file of today, but only the one with KiCad's own header is
    // told of; the other begins as XML. The a.pro beside the board doesn't count as its project
    // file.
    const files = { "x/eagle.sch": "<?xml", "x/a.kicad_pcb": "", "x/a.pro": "", "x/a.sch": "EESchema Schematic File" };
    expect(await looseFiles(folderOf(files))).toEqual(["x/a.sch", "x/a.kicad_pcb"]);
    // With both files given, the text starts with the schematic of KiCad 5, and the missing
    // project file leads only when the board stands alone.
    expect(looseText(["x/a.sch", "x/a.kicad_pcb"])).toMatch(/^x\/a\.sch is of KiCad 5 or earlier/);
    expect(looseText(["x/a.kicad_pcb"])).toMatch(/^x\/a\.kicad_pcb lacks its project file \(a\.kicad_pro\)/);
  });

  it("have a board whose references are texts, up to KiCad 7, and sheets that we can't write", async () => {
    // The version in each text decides: 20221018 is an old board and 20240108 isn't. The boards
    // lack their last parenthesis, so the version has to be found without parsing the whole text.
    const root = folderOf({
      "a.kicad_pro": "{}",
      "a.kicad_sch": '(kicad_sch (version 20230121) (sheet (property "Sheetfile" "new.kicad_sch")))',
      "new.kicad_sch": "(kicad_sch (version 20231120))",
      "unused.kicad_sch": "(kicad_sch (version 20211123))",
      "7.kicad_pcb": "(kicad_pcb (version 20221018)",
      "8.kicad_pcb": "(kicad_pcb (version 20240108)",
    });
    const design = (pcb: string) => ({ pro: "a.kicad_pro", sch: null, pcb });
    expect(await oldBoard(root, design("7.kicad_pcb"))).toBe("7.kicad_pcb");
    expect(await oldBoard(root, design("8.kicad_pcb"))).toBe(null);
    const whole = { pro: "a.kicad_pro", sch: "a.kicad_sch", pcb: "7.kicad_pcb" };
    // unused.kicad_sch is of an old version too, but the texts below name a.kicad_sch alone, as
    // the design doesn't draw the other. The drawn new.kicad_sch has a version that is recent
    // enough.
    const sheets = await oldSheets(root, whole, await listSchematics(root, whole));
    expect(oldFilesText("7.kicad_pcb", sheets)).toMatch(/save it once\. Do so with the schematic .*: a\.kicad_sch\.$/);
    expect(oldFilesText(null, sheets)).toMatch(/^a\.kicad_sch is of KiCad 7 or earlier: .* save it once\.$/);
    expect(oldFilesText(null, [])).toBe("");
  });

  it("list their own schematic first, the others in natural order", async () => {
    // Compared as plain text, p10 would come before p9; natural order compares the numbers. The
    // design's own z leads although it would sort last in its folder.
    const files = ["d/z.kicad_pro", "d/z.kicad_sch", "d/p10.kicad_sch", "d/p9.kicad_sch", "d/s/a.kicad_sch"];
    const root = folderOf(Object.fromEntries(files.map((file) => [file, ""])));
    expect(await listSchematics(root, { pro: "d/z.kicad_pro", pcb: null, sch: "d/z.kicad_sch" })).toEqual([
      "d/z.kicad_sch",
      "d/p9.kicad_sch",
      "d/p10.kicad_sch",
      "d/s/a.kicad_sch",
    ]);
  });

  it("list no sheet that only another project in the folder uses", async () => {
    const drawing = (...files: string[]) =>
      `(kicad_sch ${files.map((file) => `(sheet (property "Sheetname" "s") (property "Sheetfile" "${file}"))`).join(" ")})`;
    // Two projects share the folder. v2only is drawn by a_v2 alone and drops out, while both is
    // drawn by each and stays. part stays too, though it has a project file of its own, because a
    // draws it. unused is drawn by neither and is still listed.
    const root = folderOf({
      "a.kicad_pro": "{}",
      "a.kicad_sch": drawing("both.kicad_sch", "part.kicad_sch"),
      "a_v2.kicad_pro": "{}",
      "a_v2.kicad_sch": drawing("both.kicad_sch", "v2only.kicad_sch"),
      "both.kicad_sch": drawing(),
      "part.kicad_pro": "{}",
      "part.kicad_sch": drawing(),
      "unused.kicad_sch": drawing(),
      "v2only.kicad_sch": drawing(),
    });
    const design = { pro: "a.kicad_pro", pcb: null, sch: "a.kicad_sch" };
    const listed = await listSchematics(root, design);
    expect(listed).toEqual(["a", "both", "part", "unused"].map((name) => `${name}.kicad_sch`));
    expect(await unusedSheets(root, design, listed)).toEqual(["unused.kicad_sch"]);
    expect(await unreadSheets(root, design, listed)).toEqual([]);
    // Once the project file names unused.kicad_sch as a top-level sheet it no longer counts as
    // unused, and unreadSheets reports it instead.
    const tops = ["a.kicad_sch", "unused.kicad_sch"].map((filename) => ({ filename }));
    writeFileSync(join(root, "a.kicad_pro"), JSON.stringify({ schematic: { top_level_sheets: tops } }));
    expect(await unusedSheets(root, design, listed)).toEqual([]);
    expect(await unreadSheets(root, design, listed)).toEqual(["unused.kicad_sch"]);

    // KiCad reads it all the same, with the sheets on it.
    writeFileSync(join(root, "a.kicad_pro"), "{}");
    writeFileSync(join(root, "a.kicad_sch"), `${drawing("both.kicad_sch")}\n)`);
    // a.kicad_sch now has one closing parenthesis too many and draws only both.kicad_sch. Still
    // nothing is called unused: a sheet must not be given up on the word of a text that doesn't
    // parse cleanly.
    expect(await unusedSheets(root, design, listed)).toEqual([]);
  });

  it("list the sheets that they draw from outside their folder, and find each by what it is called", async () => {
    // Takes pairs, so that one file can be drawn twice under different sheet names, as io is for
    // CH1 and CH2.
    const drawing = (...sheets: [name: string, file: string][]) =>
      `(kicad_sch ${sheets.map(([name, file]) => `(sheet (property "Sheetname" "${name}") (property "Sheetfile" "${file}"))`).join(" ")})`;
    // Sheet files are relative to the schematic that draws them. From p/hw, ../lib/psu.kicad_sch
    // stays inside the project root p, while ../../out.kicad_sch leaves it.
    const folder = folderOf({
      "p/hw/a.kicad_pro": "{}",
      "p/hw/a.kicad_sch": drawing(
        ["CH1", "io.kicad_sch"],
        ["CH2", "io.kicad_sch"],
        ["5V", "../lib/psu.kicad_sch"],
        ["3V3", "psu.kicad_sch"],
        ["Out", "../../out.kicad_sch"],
        ["Gone", "gone.kicad_sch"],
      ),
      "p/hw/io.kicad_sch": drawing(),
      "p/hw/old/io.kicad_sch": drawing(),
      "p/hw/psu.kicad_sch": drawing(),
      "p/lib/psu.kicad_sch": drawing(),
      "p/lib/unused.kicad_sch": drawing(),
      "out.kicad_sch": drawing(),
    });
    const root = join(folder, "p");
    const design = { pro: "hw/a.kicad_pro", pcb: null, sch: "hw/a.kicad_sch" };
    // hw/old/io is listed because it lies in the project's folder, though nothing draws it.
    // lib/psu lies beside that folder and is listed because it is drawn; lib/unused is not.
    const own = ["hw/a", "hw/io", "hw/old/io", "hw/psu", "lib/psu"].map((name) => `${name}.kicad_sch`);
    const sheets = await listSchematics(root, design);
    expect(sheets).toEqual(own);
    // Adds the drawn file outside the root, as a path relative to it. The missing gone.kicad_sch
    // appears in neither list.
    expect(await allSchematics(root, design)).toEqual([...own, "../out.kicad_sch"]);

    // Turns each answer into one string to compare: null and a sentence stay as they are, and a
    // file is followed by its sheet names only when more than one sheet draws it.
    const found = async (name: string) => {
      const called = await sheetCalled(root, design, sheets, name);
      if (called === null || typeof called === "string") return called;
      const { file, draws } = called;
      return draws.length > 1 ? `${file} ${draws.join(" ")}` : file;
    };
    // A bare file name, a sheet's name and a path all work. io means hw/io, although the undrawn
    // hw/old/io has the same file name, whereas psu fits two drawn files and gets a sentence
    // instead of a guess. With its extension, psu.kicad_sch is read as a path from the design's
    // folder and is clear again. old/io is no path from the root and gives null.
    const names = {
      a: "hw/a.kicad_sch",
      io: "hw/io.kicad_sch CH1 CH2",
      "old/io": null,
      "hw/old/io": "hw/old/io.kicad_sch",
      "psu.kicad_sch": "hw/psu.kicad_sch",
      "../lib/psu.kicad_sch": "lib/psu.kicad_sch",
      psu: "2 sheet files are called psu: lib/psu.kicad_sch, hw/psu.kicad_sch. Name one by its path.",
      CH2: "hw/io.kicad_sch CH1 CH2",
      "5V": "lib/psu.kicad_sch",
      Out: "The sheet Out is drawn from ../out.kicad_sch, which lies outside the project’s folder.",
      Gone: "The sheet Gone is drawn from hw/gone.kicad_sch, which is missing.",
      unused: null,
    };
    expect(
      Object.fromEntries(await Promise.all(Object.keys(names).map(async (name) => [name, await found(name)]))),
    ).toEqual(names);
    // A label is the bare name where that is unique, as with a; files that share a name get their
    // folder in front.
    expect(sheetLabels(sheets)).toEqual(["a", "hw/io", "hw/old/io", "hw/psu", "lib/psu"]);
  });
});

it.each([
  [" locked", true],
  ["\n\t\t(locked yes)", true],
  ["\n\t\t(locked no)", false],
])("reads whether a part is locked from %j, as any KiCad writes it", async (words, locked) => {
  // The words go right after the footprint's name: a bare locked and the list (locked yes) both
  // lock the part, and (locked no) must not, though it holds the same word.
  const text = `(kicad_pcb\n\t(footprint "R:R"${words}\n\t\t(at 1 2)\n\t\t(property "Reference" "R1")))`;
  const found = await findFootprint(join(folderOf({ "a.kicad_pcb": text }), "a.kicad_pcb"), "R1");
  expect(found?.board).toMatchObject({ x: 1, locked });
});

describe("project files and sheets", () => {
  it("may have comments and a byte-order mark", async () => {
    const root = folderOf({
      "a.kicad_pro": '\uFEFF{ // one\n"text_variables": {/* two */ "url": "http://x", "q": "\\"//" } }',
      "b.kicad_pro": "{",
      "c.kicad_pro/x": "",
    });
    // The // in the address and the one after the escaped quote lie inside strings and have to
    // survive, so comments can't be cut by a plain search for slashes.
    expect(await readProject(root, "a.kicad_pro")).toEqual({ text_variables: { url: "http://x", q: '"//' } });
    expect(await readProject(root, "b.kicad_pro")).toBe("unreadable");
    // c.kicad_pro is a folder here. That counts as unreadable, apart from missing, which is kept
    // for a name that isn't there at all.
    expect(await readProject(root, "c.kicad_pro")).toBe("unreadable");
    expect(await readProject(root, "d.kicad_pro")).toBe("missing");
  });

  it("are read as KiCad 10 and as KiCad 9 read them", async () => {
    // Each property is passed as raw text, so that a test can choose its order, its spelling and
    // extras such as (id 2).
    const sheet = (...properties: string[]) => `(sheet ${properties.map((each) => `(property ${each})`).join(" ")})`;
    // PROJECTNAME is top and REV is b, so the sheet Power is drawn from top-b.kicad_sch. That file
    // has an old version, and its properties are taken by position, whatever they are called. In
    // the newer top.kicad_sch the name decides, in any case of letters: "SheetFile" wins over the
    // "Other" before it, and its backslash becomes a slash. Self would draw its own file without
    // end and is left out.
    const root = folderOf({
      "h/top.kicad_pro": '{ "text_variables": { "REV": "b" } }',
      "h/top.kicad_sch": `(kicad_sch (version 20250114)
        ${sheet('"Sheetname" "Power"', '"Sheetfile" "${PROJECTNAME}-${REV}.kicad_sch"')}
        ${sheet('"Sheetname" "Two"', '"Other" "nine.kicad_sch" (id 2)', '"SheetFile" "sub\\\\ten.kicad_sch"')}
        ${sheet('"Sheetname" "Self"', '"Sheetfile" "top.kicad_sch"')})`,
      "h/top-b.kicad_sch": `(kicad_sch (version 20200310) ${sheet('"any" "Old"', '"name" "../old.kicad_sch"')})`,
      "old.kicad_sch": "(kicad_sch)",
      "h/sub/ten.kicad_sch": "(kicad_sch)",
    });
    const drawn = [
      ["/", "h/top.kicad_sch"],
      ["/Power/", "h/top-b.kicad_sch"],
      ["/Power/Old/", "old.kicad_sch"],
      ["/Two/", "h/sub/ten.kicad_sch"],
    ];
    // Three readers walk the same sheets and have to agree: sheetFiles, the plot and readSheets. A
    // difference would put a part on one sheet in one view and on another sheet elsewhere.
    expect([...(await sheetFiles(root, "h/top.kicad_sch"))]).toEqual(drawn);
    const { pages } = await schematicPlot(root, "h/top.kicad_sch");
    // The pages are sorted because their order may differ from the walk; drawn is already in
    // sorted order.
    expect(pages.map(({ path, file }) => [path, file]).sort()).toEqual(drawn);
    const design = { pro: "h/top.kicad_pro", pcb: null, sch: "h/top.kicad_sch" };
    const { project } = await readSheets({ folder: root, design, sheets: drawn.map(([, file]) => file!) });
    expect(drawn.map(([, file]) => project.instancePaths(file!).length)).toEqual([1, 1, 1, 1]);

    // hierarchyFiles answers more widely than sheetFiles: it also holds the name with its
    // variables unexpanded and the file from the property "Other", so that no possible reading of
    // a sheet is lost.
    const all = await hierarchyFiles(root, ["h/top.kicad_sch"], "h/top.kicad_pro");
    expect([...all].filter((file) => !file.includes("top"))).toEqual([
      "h/${PROJECTNAME}-${REV}.kicad_sch",
      "h/sub/ten.kicad_sch",
      "h/nine.kicad_sch",
      "old.kicad_sch",
    ]);
  });
});

it("does not take a file that is there and can't be read for a missing one", async () => {
  // a folder in a file's place can't be read by root either
  const root = folderOf({
    "a.kicad_pro": "{}",
    "a.kicad_sch": '(kicad_sch (sheet (property "Sheetname" "B") (property "Sheetfile" "b.kicad_sch")))',
    "b.kicad_sch/x": "",
    "sym-lib-table/x": "",
    ".gavrovesk/project.json/x": "",
  });
  // The folders stand in for the settings file, a drawn sheet and the library table, in this
  // order. If they were taken for missing, the project's choice, the sheet or the libraries would
  // silently drop out.
  await expect(discoverDesigns(root)).rejects.toThrow("is not a plain file");
  await expect(sheetFiles(root, "a.kicad_sch")).rejects.toThrow("is not a plain file");
  await expect(readLibTables(null, root, false)).rejects.toThrow("is not a plain file");
});

it("reads KiCad's CSV", () => {
  // A doubled quote gives one quote, and a newline within quotes belongs to the cell. The blank
  // line and the row of empty cells vanish, stray quotes inside a bare cell are dropped, and a
  // lone carriage return ends a row.
  expect(parseCsv('a,"b ""x"", y"\r\n\r\n,\n"two\nlines",c"d"e\rlast')).toEqual([
    ["a", 'b "x", y'],
    ["two\nlines", "cde"],
    ["last"],
  ]);
  // KiCad's position file has y pointing up and the board has it pointing down, so -2.5 becomes
  // 2.5. The angle -180 is given as 180, and bottom as back.
  const row = parsePos('Ref,Val,Package,PosX,PosY,Rot,Side\n"R1","1k","R_0402",1.5,-2.5,-180.0,bottom\n').get("R1");
  expect(row).toEqual({ x: 1.5, y: 2.5, angle: 180, side: "back", package: "R_0402" });
});

it("reads pin functions and fields of netlists", () => {
  // The two netlists of this test differ only in the version of the tool, which decides how pin
  // functions are read.
  const netlist = (tool: string) => `(export (design (tool "Eeschema ${tool}"))
    (components (comp (ref "U1") (value "X") (fields (field (name "MPN") "~") (field (name "constructor") "me"))
      (property (name "dnp")) (sheetpath (names "/A/") (tstamps "/1/")) (tstamps "2")))
    (nets (net (code "1") (name "GND") (class "GND,Default") (node (ref "U1") (pin "7") (pinfunction "EN_7") (pintype "input")))))`;
  const sheets = new Map([["/A/", "a.kicad_sch"]]);
  // The part's path joins the sheet's /1/ with its own 2, and its file comes from the map by the
  // sheet name /A/. The field with the value "~" is empty to KiCad and is left out.
  const { parts, nets } = parseNetlist(netlist("10.0.6"), sheets);
  expect(parts).toEqual([
    {
      ref: "U1",
      value: "X",
      footprint: "",
      sheet: "a.kicad_sch",
      fields: { constructor: "me" },
      dnp: true,
      path: "/1/2",
      sheetName: "/A/",
    },
  ]);
  // A field named "constructor" is kept as data, and a name that the netlist doesn't have gives
  // undefined, so the fields inherit nothing from Object.
  expect(parts[0]!.fields.toString).toBeUndefined();
  expect(nets).toEqual([{ name: "GND", netClass: "GND", nodes: [{ ref: "U1", pin: "7", fn: "EN", type: "input" }] }]);
  // For pin 7, version 10 writes EN_7 and the reader cuts off the pin's number. The same text from
  // version 9 is kept whole, since there the suffix is part of the name.
  expect(parseNetlist(netlist("9.0.2")).nets[0]!.nodes[0]!.fn).toBe("EN_7");
  expect(() => parseNetlist("(export)(export)")).toThrow("The netlist is not readable.");
});

it("places each pin on the sheet of its unit, as this design draws it", async () => {
  // One drawn symbol of U1. The root in its path tells which design the reference and unit belong
  // to, as a sheet file may be shared between designs.
  const unit = (root: string, number: number) =>
    `(symbol (lib_id "L:FPGA") (instances (project "" (path "/${root}/x" (reference "U1") (unit ${number})))))`;
  const pins = [1, 2].map((number) => `(symbol "FPGA_${number}_1" (pin input line (number "A${number}")))`).join(" ");
  // L:R has a pin A2 as well, which must not be mistaken for the one of L:FPGA.
  const a = `(kicad_sch (uuid "a") (lib_symbols (symbol "L:FPGA" ${pins}) (symbol "L:R" (number "A2"))) ${unit("top", 1)})`;
  const units = new DrawnUnits();
  units.note("top.kicad_sch", '(kicad_sch (uuid "top"))', true);
  units.note("a.kicad_sch", a, false);
  // b draws unit 2 for this design and unit 1 for another one. If the second were counted, A1
  // would be placed on b too.
  units.note("b.kicad_sch", unit("top", 2) + unit("another", 1), false);
  const parts = [{ ref: "U1", value: "", footprint: "", sheet: "a.kicad_sch", lib: "L:FPGA", fields: {} }];
  const nets = ["A1", "A2"].map((pin) => ({
    ...{ name: pin, netClass: null },
    nodes: [{ ref: "U1", pin, fn: null, type: null }],
  }));
  // What is returned isn't used: the lines below read the result from the same parts and nets that
  // were passed in.
  await units.placePins({ parts, nets }, async () => a);
  const drawn = new Map(parts.map((part) => [part.ref, part]));
  // A1 belongs to unit 1, drawn on a, and A2 to unit 2, drawn on b, although the part itself names
  // only a.kicad_sch.
  expect(nets.map((net) => filesOfNet(net, drawn))).toEqual([["a.kicad_sch"], ["b.kicad_sch"]]);
});

describe("a board as KiCad reads it", () => {
  it("has its outline's arcs and circles in its box", () => {
    const outline = (...lines: string[]) =>
      parseGencad(`$HEADER\nUNITS MM\n$ENDHEADER\n$BOARD\n${lines.join("\n")}\n$ENDBOARD\n`, 2).outline;
    // The arc runs counterclockwise from (1, 0) over (0, 1) to (-1, 0). Its ends alone would give
    // a box without height. GenCAD's y points up, so the top at 1 becomes -1.
    expect(outline("ARC 1 0 -1 0 0 0")).toEqual({ x1: -1, y1: -1, x2: 1, y2: 0 });
    // An arc that ends where it starts is a full circle, not a point.
    expect(outline("ARC 0 1 0 1 0 0")).toEqual({ x1: -1, y1: -1, x2: 1, y2: 1 });
    // The circle reaches 5 + 1 = 6 on both axes, with y turned to -6, and the line brings the
    // corner at 0, 0.
    expect(outline("CIRCLE 5 5 1", "LINE 0 0 1 1")).toEqual({ x1: 0, y1: -6, x2: 6, y2: 0 });
    expect(outline()).toBeNull();
  });

  it("has KiCad's layer names", () => {
    // The numbers after INNER go down by two per layer and depend on the count of copper layers.
    // The expected names fit (count - 3 - n) / 2: INNER7 of 12 gives 1, and INNER-1 gives 5 of 12
    // layers but 1 of 4. LAYER16 fits 16 / 2 - 1 = 7. An unknown name passes unchanged.
    const twelve = ["TOP", "INNER7", "INNER1", "INNER-1", "INNER-3", "LAYER16", "LAYER22", "BOTTOM", "X"];
    expect(twelve.map((name) => gencadLayer(name, 12)).join()).toBe(
      "F.Cu,In1.Cu,In4.Cu,In5.Cu,In6.Cu,In7.Cu,In10.Cu,B.Cu,X",
    );
    expect(["INNER-1", "INNER-3"].map((name) => gencadLayer(name, 4)).join()).toBe("In1.Cu,In2.Cu");
  });

  it("breaks promises in sentences", () => {
    const facts: BoardFacts = {
      footprints: new Map([
        ["R1", { x: 10, y: 20, angle: -90, side: "front", footprint: "L:R_0402_1" }],
        ["H1", { x: 300, y: 20, angle: 0, side: "front", coarse: true }],
      ]),
      padNets: new Map([["R1.1", "GND"]]),
      sharedPads: new Map(),
      outline: null,
      routes: new Map([
        [
          "GND",
          {
            segments: [{ layer: "F.Cu", a: [1, 2], b: [300, 4], width: 0.2 }],
            vias: [{ at: [5, 6], size: 0.6, drill: 0.3 }],
          },
        ],
      ]),
    };
    // Lays one change over an expectation that holds, so each sentence below comes from the values
    // changed there.
    const part = (change: object) =>
      checkBoardExpect(
        [{ kind: "footprint", ref: "R1", footprint: "L:R_0402", at: [10, 20], angle: 270, side: "front", ...change }],
        facts,
      );
    // Holds although the texts differ: 270° is the same turn as -90°, and the footprint's extra _1
    // is accepted as a suffix of R_0402.
    expect(part({})).toEqual([]);
    // The limit for a part lies between 0.0004 and 0.0006 mm, so rounding in the export passes
    // while a real move is told.
    expect(part({ at: [10.0004, 20] })).toEqual([]);
    expect(part({ at: [10.0006, 20] })).toEqual(["R1 is at (10, 20), not (10.0006, 20)"]);
    expect(part({ angle: 90, side: "back", footprint: "L:R_0603" })).toEqual([
      "R1 is at -90°, not 90°",
      "R1 is on the front, not the back",
      "R1 is L:R_0402_1, not L:R_0603",
    ]);
    expect(part({ ref: "R2" })).toEqual(["R2 is not on the board as KiCad reads it"]);
    // GenCAD has no number between 299.9994 and 300.0020
    expect(part({ ref: "H1", at: [300.0017, 20], angle: 0 })).toEqual([]);
    // The coarse H1 has a wider limit: 0.0017 passes and 0.0019 fails, where R1 already fails at
    // 0.0006.
    expect(part({ ref: "H1", at: [300.0019, 20], angle: 0 })).toHaveLength(1);
    const pad = (pad: string, net: string | null) =>
      checkBoardExpect([{ kind: "pad-net", ref: "R1", pad, net }], facts);
    // R1.2 isn't in padNets, which means that it has no net; expecting null for it therefore
    // holds.
    expect([...pad("1", "GND"), ...pad("2", null)]).toEqual([]);
    expect([...pad("1", null), ...pad("2", "VCC")]).toEqual([
      "R1.1 is on GND, not no net",
      "R1.2 is on no net, not VCC",
    ]);

    const net = "GND";
    // Its ends are in the opposite order to those in facts: a segment has no direction, so it has
    // to match all the same.
    const segment = { kind: "segment", net, layer: "F.Cu", from: [300, 4], to: [1, 2], width: 0.2 } as const;
    const via = { kind: "via", net, at: [5, 6], size: 0.6, drill: 0.3 } as const;
    const gone = { kind: "gone", net, what: "segment", from: [1, 2], to: [300, 4] } as const;
    // A removed segment may remain as often as left says, here once for a twin in the same place.
    // Nothing is left on B.Cu, so the last item holds without it.
    expect(checkRoutes([segment, via, { ...gone, left: 1 }, { ...gone, layer: "B.Cu" }], facts)).toEqual([]);
    // Each item changes one thing about an expectation that held. When the place fits and only the
    // width or drill differs, the sentence gives both sizes; a via found on another net is told
    // with that net.
    expect(
      checkRoutes(
        [
          { ...segment, layer: "B.Cu" },
          { ...segment, width: 0.25 },
          { ...via, at: [5, 7] },
          { ...via, net: "VBUS" },
          { ...via, drill: 0.4 },
          { ...gone, layer: "F.Cu" },
          { ...gone, what: "via", from: [5, 6] },
        ],
        facts,
      ),
    ).toEqual([
      "no GND segment 300, 4 → 1, 2 on B.Cu as KiCad reads the board",
      "the GND segment at 300, 4 is 0.2 mm wide, not 0.25",
      "no GND via at 5, 7 as KiCad reads the board",
      expect.stringMatching(/^no VBUS via at 5, 6 as KiCad reads the board: KiCad gives it to GND, /),
      "the GND via at 5, 6 is 0.6/0.3 mm, not 0.6/0.4",
      "the removed GND segment at 1, 2 on F.Cu is still on the board as KiCad reads it",
      "the removed GND via at 5, 6 is still on the board as KiCad reads it",
    ]);
  });
});

it("tells the state of each library, the project's own before a global one", async () => {
  const lib = (name: string, uri: string, more = "") => `(lib (name "${name}")(type "KiCad")(uri "${uri}")${more})`;
  // The symbol table has a row for each state, and more-table is a table within it that names own
  // a second time. The row for own must keep its first place but take the later path.
  const folder = folderOf({
    "sym-lib-table": `(sym_lib_table ${lib("own", "${KIPRJMOD}/own.kicad_sym")} ${lib("lost", "$(NOWHERE)/x")}
      ${lib("off", "${NOWHERE}/x", "(disabled)")} (lib (name "old")(type "Legacy")(uri "\${KIPRJMOD}/old.lib"))
      (lib (name "older")(type "Legacy")(uri "/gone.lib")) (lib (name "far")(type "Web")(uri "https://x/y"))
      (lib (name "more")(type "Table")(uri "\${KIPRJMOD}/more-table")) (lib (name "none")(type "Table")(uri "/none")))`,
    "more-table": `(sym_lib_table ${lib("inner", "/gone.kicad_sym")} ${lib("own", "${KIPRJMOD}/second.kicad_sym")})`,
    "fp-lib-table": `(fp_lib_table ${lib("own", "${KIPRJMOD}/own.kicad_sym")})`,
    "own.kicad_sym": "",
    "old.lib": "",
    "second.kicad_sym": "",
  });
  // An unknown variable leaves no path, and disabled is told before unresolved. Rows of a nested
  // table appear in place of the table itself, unless its file is missing. own.kicad_sym exists,
  // yet is missing as a footprint library, since KiCad keeps those as folders.
  const tables = await readLibTables(KICAD, folder, false);
  expect(tables.map(({ kind, nickname, status, path }) => [kind, nickname, status, path])).toEqual([
    ["symbol", "own", "ok", join(folder, "second.kicad_sym")],
    ["symbol", "lost", "unresolved", null],
    ["symbol", "off", "disabled", null],
    ["symbol", "old", "unsupported", join(folder, "old.lib")],
    ["symbol", "older", "missing", "/gone.lib"],
    ["symbol", "far", "unsupported", "https:/x/y"],
    ["symbol", "inner", "missing", "/gone.kicad_sym"],
    ["symbol", "none", "missing", "/none"],
    ["footprint", "own", "missing", join(folder, "own.kicad_sym")],
  ]);
  // The filter rejects the row more, but inner lies in its table, so nested tables have to be
  // followed before the nickname is tested.
  const wanted = await readLibTables(KICAD, folder, false, ({ nickname }) => nickname === "inner");
  expect(wanted).toEqual(tables.filter(({ nickname }) => nickname === "inner"));
});

it("finds the person's documents and KiCad's installs as each system tells them", () => {
  // The system's answers are passed in as plain values, so the paths of Linux and of Windows can
  // be tested on either.
  const docs = { env: {}, home: "/home/a", windowsDocuments: () => "D:/Docs" };
  const dirs = '# x\nXDG_DOCUMENTS_DIR="$HOME/Papers"\n';
  const linux = { ...docs, platform: "linux", readText: () => dirs } as const;
  // The $HOME in the user's folder settings is replaced by home. Without such settings, as in the
  // next check, Documents in the home folder is used.
  expect(kicadDocuments(linux)).toBe("/home/a/Papers/KiCad");
  expect(kicadDocuments({ ...linux, readText: () => null })).toBe("/home/a/Documents/KiCad");
  expect(kicadDataHome(linux)).toBe("/home/a/.local/share/kicad");
  expect(kicadDataHome({ ...linux, platform: "win32" })).toBe("D:/Docs/KiCad");
  // The variable of KiCad's own wins over what the platform would give.
  expect(kicadDataHome({ ...linux, env: { KICAD_DOCUMENTS_HOME: "/k" } })).toBe("/k");

  const personal = "\r\nHKEY_CURRENT_USER\\X\r\n    Personal    REG_EXPAND_SZ    %UserProfile%\\My Docs  \r\n";
  // Names of Windows variables ignore case, so %UserProfile% finds USERPROFILE. The spaces at the
  // end of the registry's line are not part of the path.
  expect(expandWindowsVars(parseRegPersonal(personal)!, { USERPROFILE: "C:\\U" })).toBe("C:\\U\\My Docs");
  const uninstall = `HKEY_LOCAL_MACHINE\\A\\KiCad 9.0\r\n    InstallLocation    REG_SZ    C:\\KiCad\\9.0 \r\n
HKEY_LOCAL_MACHINE\\A\\Other\r\n    InstallLocation    REG_SZ    C:\\Other\r\n`;
  // The key Other has an InstallLocation as well, so the key's name decides which of them belong
  // to KiCad.
  expect(parseRegInstallLocations(uninstall)).toEqual(["C:\\KiCad\\9.0"]);
});

it("tells of a part beside the board that it lies outside the outline", async () => {
  const edge = '(gr_rect (start 0 0) (end 50 40) (layer "Edge.Cuts") (stroke (width 0.1) (type default)))';
  // The board ends at y 40: U1 at 10, 10 lies on it and U2 at 10, 45 lies 5 mm below. Without an
  // outline there is no outside, so neither part is told of.
  const text = (outline: string) => boardOf(outline, part("U1", "10 10"), part("U2", "10 45")).text;
  const outside = async (outline: string) => {
    const places = await placesOn(folderOf({ "amp.kicad_pcb": text(outline) }), "amp.kicad_pcb");
    return ["U1", "U2"].map((ref) => places.get(ref)!.outside);
  };
  expect([await outside(edge), await outside("")]).toEqual([
    [false, true],
    [false, false],
  ]);
});
