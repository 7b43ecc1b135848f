/*
 * Checks the short words and states shown for building a board panel and its order files. Refusals
 * are made by the protocol's own builders and read back with readRefusal, so the writer and the
 * reader of that text are held to each other. The other tests pass in partial status objects, cast
 * to the full types, and compare the words or the state that comes out.
 */
import { leaveOffWord } from "@gavrovesk/protocol/orderfiles";
import { buildErrorsRefusal, foreignFilesRefusal, otherOrderRefusal, readRefusal } from "@gavrovesk/protocol/panel";
import type { KikitStatus, PanelBuild, PanelStatus } from "@gavrovesk/protocol/wire/panel";
import { expect, test, vi } from "vitest";
import { checksLines, outputsLines, outputsTitle } from "../../src/lib/fab/card.js";
import { installKikitAndBuild, kikitTrouble, panelFreshness, savedTrouble } from "../../src/lib/fab/panel.js";

// The same build error made with false as its last argument reads back with no short words and no
// overrule. File names must not mislead the reader: "rev. 2.kicad_pcb" has a point and a space
// inside it, and "Save anyway.kicad_pcb" sounds like an offer but is only a name in a plain
// sentence.
test.each([
  [buildErrorsRefusal(["Too small."], true), "1 build error", "force"],
  [buildErrorsRefusal(["A.", "B."], true), "2 build errors", "force"],
  [buildErrorsRefusal(["A."], false), undefined, undefined],
  [
    foreignFilesRefusal("hw/panel", ["rev. 2.kicad_pcb"], new Set(), true),
    "hw/panel/ has other KiCad files: rev. 2.kicad_pcb",
    "overwrite",
  ],
  [
    foreignFilesRefusal("panel", ["a.kicad_pcb"], new Set(["a.kicad_pcb"]), true),
    "panel/ has other KiCad files: a.kicad_pcb (changed since it was saved)",
    "overwrite",
  ],
  [otherOrderRefusal("hw/fab", "a-PTH.drl", true), "hw/fab/ has other order files: a-PTH.drl", "replace", "hw/fab"],
  ["KiCad has Save anyway.kicad_pcb open: close the panel in KiCad first.", undefined, undefined],
])("what the refusal %j offers", (text, short, overrule, folder?: string) => {
  // toEqual takes a key that holds undefined as equal to a missing key, so rows without a folder
  // pass either way.
  expect(readRefusal(text)).toEqual({ text, short, overrule, folder });
});

test("nothing is built after an install that did not bring KiKit", async () => {
  const [build, installed] = [vi.fn(), vi.fn()];
  // The install resolves instead of rejecting, so only the returned state tells of the failure. As
  // error is null, the message expected below has to come from installKikitAndBuild itself.
  const install = async () => ({ state: "error", error: null }) as KikitStatus;
  await expect(installKikitAndBuild({ build, install }, installed)).rejects.toThrow("KiKit was not installed.");
  expect([build.mock.calls, installed.mock.calls]).toEqual([[], []]);
});

test.each([
  ["missing", null, null, null],
  ["no-kicad", null, "9", "No KiCad (9+)"],
  ["no-kicad", null, null, "KiKit can’t run"],
  ["error", "1.7.2", "1.8.0", "KiKit 1.7.2 too old (1.8.0+)"],
  ["error", null, null, "KiKit can’t run"],
])("KiKit in the state %s, version %s, which needs %s", (state, version, needs, words) => {
  expect(kikitTrouble({ state, version, needs } as KikitStatus)).toBe(words);
});

// The second row differs in both board and fab, and the board is what gets named. A null board sha
// does not count as a changed board.
test.each([
  [true, "a", "x", "current"],
  [false, "b", "y", "board-changed"],
  [false, "a", "x", "settings-changed"],
  [false, null, "x", "settings-changed"],
  [false, "a", "y", "fab-changed"],
])(
  "a build of the board a for fab x: current %s, the board now %s, the fab now %s",
  (buildCurrent, boardSha, fab, freshness) => {
    const lastBuild = { id: "1", sourceSha: "a", fab: "x" } as PanelBuild;
    expect(panelFreshness(lastBuild, { lastBuild, buildCurrent, boardSha } as PanelStatus, fab)).toBe(freshness);
  },
);

test.each([
  ["1", "x", null],
  ["1", "y", "Saved panel checked for another fab: rebuild and save"],
  // What fab an older build was checked for is not known here.
  ["2", "y", null],
])("build %s, saved, with the fab %s chosen now", (buildId, fab, trouble) => {
  const lastBuild = { id: "1", sourceSha: "a", fab: "x" };
  // Only build 1 is described by lastBuild, so a saved build 2 gives no ground for a warning, even
  // with fab y chosen.
  const status = { lastBuild, saved: { buildId }, buildCurrent: fab === "x", boardSha: "a" };
  expect(savedTrouble(status as PanelStatus, fab)).toBe(trouble);
  const standing = { byFab: true };
  expect(savedTrouble({ ...status, standing } as PanelStatus, fab)).toBe(trouble);
});

test("the hub's reasons are shortened for a person", () => {
  // "constructor" is a key that every plain object inherits, so a careless table lookup would
  // return a function instead of the text itself.
  const reasons = ["excluded from the BOM", "no LCSC number", "no MPN", "constructor"];
  expect(reasons.map(leaveOffWord)).toEqual(["No BOM", "No LCSC", "No MPN", "constructor"]);
});

test("a chat's card says what is known of a build and its files", () => {
  const totals = { errors: 0, warnings: 1, infos: null };
  const build = { id: "1", ok: true, boards: 4, width: 142.004, height: 72.5, preview: false, ...totals };
  // The errors after the spread replace the 0 from totals, which is why the two checks lines
  // differ. The null infos are left out of both.
  const output = { target: "panel", folder: "fab", files: ["a.zip"], preview: false, ...totals, errors: 2 } as const;
  const item = { build, saved: ["panel/a.kicad_pcb", "panel/a.kicad_pro"], outputs: [output] };
  expect([outputsTitle(item), ...checksLines(item), ...outputsLines(item)]).toEqual([
    "Panel of 4 boards · 142 × 72.5 mm",
    "Panel checks: No errors · 1 warning",
    "Order-file checks: 2 errors · 1 warning",
    "panel/: a.kicad_pcb, a.kicad_pro",
    "fab/: a.zip, gerber/",
  ]);
  expect(outputsTitle({ ...item, build: { ...build, ok: false } })).toBe("Panel build failed");
});
