// The whole product once, from an empty folder to order files: the stand-in agent plays
// testing/agents/journey.json, the person clicks, and KiCad and a Gerber reader judge what comes out.
// KICAD_MAJOR=10 takes the same way with KiCad 10.

import { createHash } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { look, openWorkbench } from "../../../testing/browser.js";
import { kicadCli, scratch } from "../../../testing/kicad.js";
import { readZip } from "../../hub/test/fab/readback.js";

/**
 * Holds both sides of the talk: the agent's script and, under person, the messages that the test
 * types. Resolving it against this module's URL makes it independent of the working directory.
 */
const SCRIPT = JSON.parse(readFileSync(new URL("../../../testing/agents/journey.json", import.meta.url), "utf8"));

/**
 * Without exact, Playwright matches a part of the name and ignores case.
 */
const button = (scope: Page | Locator, name: string) => scope.getByRole("button", { name, exact: true });
const region = (page: Page, name: string) => page.getByRole("region", { name, exact: true });
/**
 * A string here matches any part of the tab's name, so use a pattern where the start or the end
 * matters.
 */
const tab = (page: Page, name: string | RegExp) => page.getByRole("tab", { name });
/**
 * Matches the start of the name, so a button whose name goes on after the stage's is found too.
 * The name goes into the pattern as it is and must hold no special characters.
 */
const stage = (page: Page, name: string) =>
  page
    .getByRole("navigation")
    .getByRole("button", { name: new RegExp(`^${name}`) })
    .click();

// The steps build on each other: each helper starts from the page and the files that the one
// before it left.
test("an idea becomes order files, and the person can go back to before the layout and forward again", async () => {
  const root = join(scratch(), "supply");
  mkdirSync(root);
  const { page } = await openWorkbench({ root, stage: "brief", script: { ...SCRIPT, pace: 0 } });

  await agreeOnBrief(page);
  await haveItDrawn(page, root);
  const drawn = designFiles(root);
  await haveItLaidOut(page);
  await writeOrderFiles(page);
  expectNoFaultInKicad(root);
  await expectBoardInZip(root);
  const finished = designFiles(root);
  // Makes the comparisons after Undo and Redo mean something: had the layout changed no file, both
  // would pass without anything being restored.
  expect(finished).not.toEqual(drawn);

  // Writing the order files sends no message, so the last ended turn is still the layout's.
  const layoutTurn = page.locator(".turn-end").last();
  await button(layoutTurn, "Undo").click();
  // The button turns into Redo when the undo is done. Reading the files before that could catch
  // them half restored.
  await button(layoutTurn, "Redo").waitFor();
  expect(designFiles(root)).toEqual(drawn);
  await look(page, "journey-undone");
  await button(layoutTurn, "Redo").click();
  await button(layoutTurn, "Undo").waitFor();
  expect(designFiles(root)).toEqual(finished);
});

async function agreeOnBrief(page: Page): Promise<void> {
  await button(page.getByRole("main"), "Plan chat").first().click();
  await page.getByRole("tab", { name: "Plan", selected: true }).waitFor();
  await send(page, SCRIPT.person.idea);
  await turnPlayed(page, "and press Start.");

  // The first Agree button is a different one each time, as an item agreed on no longer offers it.
  // Waiting for the count keeps the next click from landing on the old button.
  for (let agreed = 1; agreed <= 5; agreed++) {
    await button(page, "Agree").first().click();
    await page.getByText(`${agreed} of 5 agreed`).waitFor();
  }
  await button(region(page, "Decisions"), "Accept").click();
  await page.getByText("1 of 1 accepted").waitFor();
  // The index starts at 0, so the first part waits for "1 of 2 chosen" and the second for "2 of 2
  // chosen".
  for (const [i, part] of ["SY6280AAC", "AP7361C"].entries()) {
    await page.getByRole("row", { name: part }).getByText(part).click();
    await button(page, "Choose").click();
    await page.getByText(`${i + 1} of 2 chosen`).waitFor();
  }
  await look(page, "journey-brief");
}

async function haveItDrawn(page: Page, root: string): Promise<void> {
  await button(page, "Start").click();
  await turnPlayed(page, "when to lay out the board.");
  expect(readFileSync(join(root, "supply.kicad_sym"), "utf8")).toContain('(symbol "SY6280AAC"');

  await stage(page, "Simulate");
  // Only the leading digits are fixed: 4.71 V and 4.798 V both match, so small numeric differences
  // between simulator runs do not break the test.
  await page.getByRole("row", { name: /^load_on Pass 4\.7\d+ V .* REQ-4/ }).waitFor();
  await page.getByRole("row", { name: /^load_off Pass 5\.2\d+ V .* REQ-4/ }).waitFor();
  await look(page, "journey-bench");
}

async function haveItLaidOut(page: Page): Promise<void> {
  await send(page, SCRIPT.person.layout);
  await turnPlayed(page, "The board is routed");

  await stage(page, "Simulate");
  await tab(page, /^Thermal/).click();
  // The pattern takes readings from 55.0 to 64.9 °C. Several places may show one, hence first().
  await page
    .getByRole("main")
    .getByText(/(5[5-9]|6[0-4])\.\d °C/)
    .first()
    .waitFor();
  await look(page, "journey-thermal");

  await stage(page, "Review");
  await button(page, "Run checks").first().click();
  // A text of digits alone is a finished count, so this waits until all three checks have reported
  // before the error total is read.
  for (const name of ["ERC", "DRC", "Layout rules"]) await region(page, name).getByText(/^\d+$/).waitFor();
  await tab(page, "Errors 0").waitFor();
  await look(page, "journey-review");
}

async function writeOrderFiles(page: Page): Promise<void> {
  await stage(page, "Fab");
  await tab(page, "Profile").click();
  for (const [name, value] of Object.entries({ Fab: "jlcpcb", "Surface finish": "hasl-lead-free", Service: "none" })) {
    const choice = page.getByRole("combobox", { name, exact: true });
    await choice.selectOption(value);
    // Waits until the control holds the value, so the next choice is not made while the page is
    // still taking in this one.
    await expect.poll(() => choice.inputValue()).toBe(value);
  }
  await page.getByRole("textbox", { name: "Quantity" }).fill("5");
  await tab(page, "Order files").click();
  await button(page, "Write").click();
  await region(page, "Written").waitFor();
  await page.getByRole("row", { name: /JLCPCB$/ }).waitFor();
  await look(page, "journey-order");
}

async function send(page: Page, text: string): Promise<void> {
  await page.getByRole("textbox", { name: "Message" }).fill(text);
  await button(page, "Send").click();
}

/** Waits for a turn's last words. The script is strict: a tool that fails ends the turn before them. */
async function turnPlayed(page: Page, lastWords: string): Promise<void> {
  // waitFor accepts a single match only, so the last words must be a phrase that occurs once among
  // the messages.
  const chat = region(page, "Messages");
  const failure = chat.locator(".card", { has: page.getByText("Failed", { exact: true }) });
  // A turn is many waits long; the test's own limit ends one that hangs.
  await chat.getByText(lastWords).or(failure).waitFor({ timeout: 0 });
  // Comparing the texts instead of a count puts the failed card's own words into the test's error.
  expect(await failure.allInnerTexts()).toEqual([]);
  // The last words can be on the page while the turn still runs. Once Stop is gone the turn has
  // ended and the next step may act.
  await button(page, "Stop").waitFor({ state: "detached" });
}

function expectNoFaultInKicad(root: string): void {
  const out = join(scratch(), "report.json");
  // Both reports go to the same file, so each has to be read before the next command overwrites
  // it.
  const report = (file: string, ...command: string[]) => {
    kicadCli(...command, "--format", "json", "--severity-all", "-o", out, join(root, file));
    return JSON.parse(readFileSync(out, "utf8"));
  };
  const erc = report("supply.kicad_sch", "sch", "erc");
  // Without --schematic-parity KiCad does not compare the board with the schematic, and the parity
  // list checked below would say nothing.
  const drc = report("supply.kicad_pcb", "pcb", "drc", "--schematic-parity");
  // Not the warnings: a KiCad that nobody has set up warns of every library that it does not know.
  const findings: { severity: string }[] = [...erc.sheets[0].violations, ...drc.violations];
  expect(findings.filter(({ severity }) => severity === "error")).toEqual([]);
  // These two lists must be empty whatever the severity, unlike the findings above, where warnings
  // pass.
  expect([...drc.unconnected_items, ...drc.schematic_parity]).toEqual([]);
}

async function expectBoardInZip(root: string): Promise<void> {
  const layers = await readZip(join(root, "jlcpcb/supply-gerbers.zip"));
  // A layer missing from the zip gives undefined, and the test then stops at the first property
  // read from it.
  const layer = (name: RegExp) => layers.find((each) => name.test(each.name))!;
  const edge = layer(/Edge_Cuts/).strokes.flatMap(({ from, to }) => [from, to]);
  // The outline's extent along one axis, in mm: the largest less the smallest coordinate among the
  // ends of its strokes. The board's place on the sheet therefore does not matter, only its size
  // of 50 × 24.
  const span = (axis: 0 | 1) => Math.max(...edge.map((at) => at[axis])) - Math.min(...edge.map((at) => at[axis]));
  expect([span(0), span(1)]).toEqual([50, 24]);
  // The rails and the signals on the front, nothing but the ground on the back.
  expect(new Set(layer(/F_Cu/).strokes.map(({ size }) => size))).toEqual(new Set([0.8, 0.2]));
  expect(layer(/B_Cu/)).toMatchObject({ strokes: [], regions: [expect.anything()] });
  // Each of the 15 parts' pads, and the four screws.
  expect(layer(/F_Mask/).flashes).toHaveLength(45 + 4);
  // Holes may be spread over several drill files, so they are gathered before the four screw holes
  // of 2.2 mm are counted.
  const holes = layers.filter(({ name }) => name.endsWith(".drl")).flatMap(({ flashes }) => flashes);
  expect(holes.filter(({ size }) => size === 2.2)).toHaveLength(4);
}

/** The digest of each of KiCad's files. */
function designFiles(root: string): Record<string, string> {
  // Looks at the top folder only, so the order files in jlcpcb/ do not count as a change of the
  // design.
  const files = readdirSync(root).filter((file) => /\.kicad_(pro|sch|pcb|sym)$|lib-table$/.test(file));
  const digest = (file: string) =>
    createHash("sha256")
      .update(readFileSync(join(root, file)))
      .digest("hex");
  // Keyed by file name, so a file that was added or is gone makes two results differ just as
  // changed content does.
  return Object.fromEntries(files.map((file) => [file, digest(file)]));
}
