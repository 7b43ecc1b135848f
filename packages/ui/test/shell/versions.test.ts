/*
 * Checks that a change to one file alters the versions of the screens that show it and leaves the
 * other screens' versions as they were. A table names the files of each screen; the test takes the
 * versions with no file known as a baseline, takes them again with one file marked as changed, and
 * compares the two screen by screen. Two last checks cover a board that the design info does not
 * name and a file of another project.
 */
import { fold } from "@gavrovesk/protocol/fold";
import { emptyState, type ProjectState } from "@gavrovesk/protocol/state";
import { expect, test } from "vitest";
import { designsVersion, designVersions } from "../../src/shell/versions.js";

const SHEETS = ["amp.kicad_sch", "output.kicad_sch"];
const BOARD = ["amp.kicad_pcb"];
const SETTINGS = ["amp.kicad_pro", "amp.kicad_dru"];
const LIBRARIES = ["fp-lib-table", "sym-lib-table", "own.kicad_sym", "own.pretty/SOT-23.kicad_mod"];
const BRIEF = [".gavrovesk/brief.json"];
const PANEL = [".gavrovesk/panel.json"];
const FAB = [".gavrovesk/fab.json"];

/** Of which files each screen shows something. */
const SHOWN: Record<keyof ReturnType<typeof designVersions>, string[]> = {
  sheets: SHEETS,
  netlist: [...SHEETS, "amp.kicad_pro"],
  parts: [...SHEETS, ...LIBRARIES, ...FAB],
  part: [...SHEETS, ...BOARD],
  design: [...SHEETS, ...BOARD, ...SETTINGS, ...LIBRARIES],
  nets: [...SHEETS, ".gavrovesk/plan.json"],
  board: BOARD,
  briefData: BRIEF,
  brief: [...BRIEF, ".gavrovesk/brief.md", ".gavrovesk/parts.json", ...SHEETS],
  sim: [...BRIEF, ".gavrovesk/sim.json", "spice/opamp.lib"],
  fab: [...BOARD, ...SETTINGS, ...PANEL, ...FAB],
  layout: [".gavrovesk/layout.json", ...SHEETS, ...BOARD, ...SETTINGS, ...FAB],
};

test("a changed file reaches every screen that shows it, and no other", () => {
  const added = { type: "ProjectAdded", projectId: "p", name: "Amp", root: "/amp", seq: 1, at: 1 } as const;
  const project: ProjectState = fold(emptyState(), added).projects.p!;
  const design = { pro: "amp.kicad_pro", sch: SHEETS[0]!, pcb: BOARD[0]! };
  const info = { designs: [design], schematics: SHEETS, sheets: 2 } as never;
  const keys = (files: Record<string, string>) => ({
    designs: designsVersion({ files, hellos: 1 }, project),
    ...designVersions({ files, hellos: 1 }, project, info),
  });
  const before = Object.entries(keys({}));
  const reached = (file: string) => {
    // Files are keyed by project id, a colon and the path, so "p:" ties the file to the project
    // folded above.
    const after = new Map(Object.entries(keys({ [`p:${file}`]: "changed" })));
    return before.flatMap(([screen, version]) => (after.get(screen) === version ? [] : screen));
  };

  const files = new Set(Object.values(SHOWN).flat());
  for (const file of files) {
    const screens = Object.entries(SHOWN).flatMap(([screen, shown]) => (shown.includes(file) ? screen : []));
    // The comparison minds order, so SHOWN must list its screens in the order in which
    // designVersions returns them. For amp.kicad_pro the result is designs, netlist, design, fab,
    // layout; amp.kicad_dru does not bring in designs.
    expect(reached(file), file).toEqual(/\.kicad_(?:pro|sch|pcb)$/.test(file) ? ["designs", ...screens] : screens);
  }
  expect(reached("new.kicad_pcb")).toEqual(["designs"]);
  expect(Object.entries(keys({ "other:amp.kicad_sch": "changed" }))).toEqual(before);
});
