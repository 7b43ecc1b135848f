/*
 * Drives the review stage in a browser and holds what the page shows against KiCad's own
 * command-line reports and the design files on disk. The tests open a workbench on a copied or
 * demo project, then act through the page, through `ask`, or by rewriting design files behind the
 * page's back, and wait for the page to follow. Within a test the steps lean on each other: totals
 * worked out early are awaited again later, so a step that changes a count has to be undone before
 * the next use. Locators are looked up anew at each use, which is why they can be made before
 * their element exists.
 */
import { spawn } from "node:child_process";
import { readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { look, openWorkbench } from "../../../../testing/browser.js";
import { copyOf, kicadCli, scratch } from "../../../../testing/kicad.js";
import { schematicPins } from "../../src/lib/kicad-text.js";
import { holdBack, mayLeave, release } from "../analysis/page.js";
import { markedAt, near } from "../design/page.js";

const SHEET = "pic_programmer.kicad_sch";
const BOARD = "pic_programmer.kicad_pcb";

/**
 * A pattern that matches nothing leaves the text as it was and raises no error, so a change that
 * stops applying shows only in the expectations further on.
 */
const rewrite = (file: string, change: (text: string) => string) =>
  writeFileSync(file, change(readFileSync(file, "utf8")));
/**
 * The name is matched whole, counts included: waiting for "Errors 5" does not settle for "Errors
 * 51".
 */
const tab = (page: Page, name: string) => page.getByRole("tab", { name, exact: true });
/**
 * Looks inside the main region only. Buttons that may sit outside it, such as the one that leads
 * to a stage, are looked up on the page itself.
 */
const button = (page: Page, name: string) => page.getByRole("main").getByRole("button", { name, exact: true });
const group = (page: Page, name: string) => page.getByRole("region", { name, exact: true });

/** The severities in a report of KiCad's own. */
function severities(...command: string[]): string[] {
  const report = join(scratch(), "report.json");
  // Both severities are asked for by name, so findings that are excluded in the project stay out
  // of the report.
  kicadCli(...command, "--format", "json", "--severity-error", "--severity-warning", "-o", report);
  // Matching the text finds a severity however deep the report nests it, so one function serves
  // ERC and DRC. There is one entry for each finding, which makes the length the total and a
  // filter on "error" the number of errors.
  return [...readFileSync(report, "utf8").matchAll(/"severity": "(\w+)"/g)].map(([, severity]) => severity!);
}

test("the counts are KiCad's, and a check that could not run is not taken for a clean one", async () => {
  const root = copyOf("pic_programmer");
  // J1's four unused pins end at this x.
  rewrite(join(root, SHEET), (text) => text.replace(/\(no_connect\s+\(at 43\.18 [^)]+\)\s+\(uuid [^)]+\)\s+\)/g, ""));
  // The layout rules tell of DRC's errors again. A second outline is an error to them alone.
  const outline = '(gr_rect (start 10 10) (end 20 20) (stroke (width 0.1) (type solid)) (fill no) (layer "Edge.Cuts"))';
  // R1 is renamed on the board alone, so board and schematic disagree, which DRC tells only when
  // parity is asked for. The outline goes in before the last parenthesis of the file, since it has
  // to stand inside the board's own expression.
  rewrite(join(root, BOARD), (text) =>
    text.replace('"Reference" "R1"', '"Reference" "R99"').replace(/\)\s*$/, `${outline})`),
  );
  // KiCad is asked after both files are changed and before the workbench opens, so that both judge
  // the same design.
  const erc = severities("sch", "erc", join(root, SHEET));
  const drc = severities("pcb", "drc", join(root, BOARD), "--schematic-parity");

  // Notes what KiCad's program is started for.
  const [cli, started] = [join(scratch(), "kicad-cli"), join(scratch(), "started")];
  // Each start adds its arguments as one line, such as "sch erc …". The exec then hands over to
  // the real program, whose output and exit code reach the caller unchanged.
  writeFileSync(cli, `#!/bin/sh\necho "$*" >> ${started}\nexec kicad-cli "$@"\n`, { mode: 0o755 });
  const env = { GAVROVESK_KICAD_CLI: cli };
  const { page, ask, projectId, killHub, startHub } = await openWorkbench({
    root,
    stage: "review&debug",
    restarts: true,
    env,
  });
  // A click on a name that two elements share throws, so last() picks one however many there are.
  await button(page, "Run checks").last().click();
  // The badges below are read once, without waiting for the right number, so the first finding of
  // both checks has to be there before.
  for (const id of ["ERC", "DRC"]) await group(page, id).getByRole("button").first().waitFor();
  expect(await group(page, "ERC").locator(".badge").innerText()).toBe(`${erc.length}`);
  expect(await group(page, "DRC").locator(".badge").innerText()).toBe(`${drc.length}`);

  // Our own layout rules count too, and come in their own time.
  const rules = group(page, "Layout rules");
  const hits = Number(await rules.locator(".badge").innerText());
  // That no fab could buy the parts is one error more.
  expect(await group(page, "Bill of materials").locator(".badge").innerText()).toBe("1");
  // With 10 findings of ERC, 20 of DRC, 5 of the layout rules and the one of the bill of
  // materials, the tab has to read "All 36".
  await tab(page, `All ${erc.length + drc.length + hits + 1}`).waitFor();
  // The rows counted below are those in the list, so it has to be narrowed to errors first, or
  // warnings would go into the sum.
  await page.getByRole("tab", { name: /^Errors/ }).click();
  // What DRC has found too is listed again, and not counted.
  const own = rules.locator(".waivable").filter({ hasNotText: "counted in DRC" });
  expect(await rules.getByText("counted in DRC").count()).toBeGreaterThan(0);
  // Three errors of KiCad's, two rows of our own and the one of the bill of materials make "Review
  // 6 errors".
  const errors = [...erc, ...drc].filter((each) => each === "error").length + (await own.count()) + 1;
  await page.getByRole("button", { name: `Review ${errors} errors` }).waitFor();
  // Findings that read the same are one row, which unfolds to its places.
  const loose = group(page, "ERC").getByRole("button", { name: /^J1 pin/ });
  expect(await loose.count()).toBe(0);
  await page.getByRole("button", { name: "Pin not connected 4 places" }).click();
  // One row for each of the four marks that were taken off J1 above.
  expect(await loose.count()).toBe(4);

  await own.getByRole("button", { name: "Waive…" }).first().click();
  await page.getByLabel("Reason").fill("Soldered by hand");
  await page.keyboard.press("Enter");
  await page.getByLabel(/^Show \d+ excluded/).check();
  // One error less is counted now, so the button with the old number goes.
  await page.getByRole("button", { name: `Review ${errors} errors` }).waitFor({ state: "detached" });
  await look(page, "review-checks");
  await button(page, "Remove waiver").first().click();
  // Taking the waiver back has to restore the full number, as everything below counts on `errors`
  // again.
  await tab(page, `Errors ${errors}`).waitFor();

  // A reason that is being typed waits for its finding, but nobody misses it while that is waived by somebody else.
  await rules.getByRole("button", { name: "Waive…" }).first().click();
  await page.getByLabel("Reason").fill("Soldered");
  expect(await mayLeave(page)).toBe(false);
  // nth counts from zero, so this is the second such text. It is split at its spaces: "a b" gives
  // the rule "a" and the target "b", the two values by which the waiver is made.
  const [rule = "", target = ""] = (await rules.locator(".waivable .cut").nth(1).innerText()).split(" ");
  // Made past the page, as somebody else would. The id is kept because the waiver is removed by
  // it.
  const { id } = await ask("layout.waive", { projectId, rule, target, reason: "By hand" });
  await expect.poll(() => mayLeave(page)).toBe(true);
  await ask("layout.edit", { projectId, ops: [{ op: "remove", id }] });
  // The finding is back, and with it the words typed before it was waived.
  await expect.poll(() => page.getByLabel("Reason").inputValue()).toBe("Soldered");
  await page.keyboard.press("Escape");

  // Each row leads to its pin on the sheet, and the results are still there afterwards.
  const pins = schematicPins(readFileSync(join(root, SHEET), "utf8")).filter(({ ref }) => ref === "J1");
  for (const row of await loose.all()) {
    // "J1 pin 4 …" gives "4". It stays a string, as that is what the pins read from the file are
    // compared with.
    const [, number] = /^J1 pin (\d+)/.exec((await row.textContent())!)!;
    const { x, y } = pins.find(({ pin }) => pin === number)!;
    await row.click();
    // Polled, since the sheet has to open and move first. The three bytes are the red, green and
    // blue of the mark that is looked for.
    await expect.poll(() => markedAt(page, [0xe5, 0x53, 0x4b])).toEqual(near(x, y, 0.2));
    // The next row can be clicked only back in the review. The rows are found by their position
    // each time, so the loop also relies on the group still being unfolded.
    await page.getByRole("button", { name: /^Review/ }).click();
    await tab(page, `Errors ${errors}`).waitFor();
  }

  // A new page of a new hub knows the same, and KiCad checks nothing for it.
  await killHub();
  // Done while no hub runs, so that what is noted from here on is the new hub's doing. It throws
  // when there is no such file, so it also shows that the first hub used the script.
  rmSync(started);
  await startHub();
  await page.reload();
  await page.getByRole("button", { name: `Review ${errors} errors` }).waitFor();
  await rules.getByText(`${hits}`, { exact: true }).waitFor();
  expect(await group(page, "ERC").locator(".badge").innerText()).toBe(`${erc.length}`);
  expect(await group(page, "DRC").locator(".badge").innerText()).toBe(`${drc.length}`);
  // The m flag tests the start of each line. Other uses of the program are allowed.
  expect(readFileSync(started, "utf8")).not.toMatch(/^(sch erc|pcb drc) /m);

  const outdated = page.getByText("The design has changed since DRC ran");
  expect(await outdated.count()).toBe(0);
  // KiCad refuses a file whose format version is later than it knows. The second replacement gives
  // the message below its number: "99.0" becomes "KiCad 99+".
  rewrite(join(root, BOARD), (text) =>
    text
      .replace(/\(version \d+\)/, "(version 20991231)")
      .replace(/\(generator_version "[^"]+"\)/, '(generator_version "99.0")'),
  );
  await outdated.waitFor();
  await look(page, "review-outdated");
  // A new page says the same, also where another stage is open and nothing is asked anew.
  const stale = page.getByRole("button", { name: `Review ${errors} errors, stale` });
  await stale.waitFor();
  await page.getByRole("button", { name: /^Enclosure/ }).click();
  await page.reload();
  await stale.waitFor();
  await stale.click();
  await outdated.waitFor();
  await button(page, "Run checks").click();
  await page.getByRole("alert").getByText("DRC failed · needs KiCad 99+").waitFor();
  // A word instead of a number, so that a failed check cannot be read as one with no findings.
  expect(await group(page, "DRC").locator(".badge").innerText()).toBe("Failed");

  // Somebody who looks at another stage is told, too.
  await holdBack(page, "review.checks");
  await button(page, "Run checks").click();
  await page.getByRole("button", { name: /^Enclosure/ }).click();
  await release(page);
  await page.getByRole("alert").getByText("DRC failed · needs KiCad 99+").waitFor();
  await page.getByRole("button", { name: "Open Review" }).click();
  await tab(page, "Bill of materials").waitFor();
});

test("a change waits while KiCad has the sheet open and is applied anyway; the bill of materials shows it", async () => {
  const ops = [{ op: "set_fields", target: "R1", fields: { Value: "4K7" } }];
  // One turn with one tool call, so the agent does the same in every run.
  const script = { turns: [[{ tool: "sch_edit", input: { ops } }]] };
  // A lock counts only while a process of an editor's name runs.
  const editor = join(scratch(), "eeschema");
  symlinkSync("/bin/cat", editor);
  // Started through the link, cat runs under the editor's name, and without arguments it waits for
  // input. It lives until its stdin is ended, which happens after the test whether that passes or
  // fails.
  const { stdin } = spawn(editor);
  onTestFinished(() => void stdin.end());
  const { page, root } = await openWorkbench({ demo: "ecc83", stage: "enclosure", script });
  const sheets = readdirSync(root).filter((name) => name.endsWith(".kicad_sch"));
  // Read as bytes in the fixed order of `sheets`, so that save puts each content back under its
  // own name.
  const read = () => sheets.map((name) => readFileSync(join(root, name)));
  const save = (texts: readonly Buffer[]) => {
    for (const [i, name] of sheets.entries()) writeFileSync(join(root, name), texts[i]!);
  };
  const before = read();
  // The name is the one KiCad gives its locks: a tilde, the sheet's name and ".lck".
  for (const name of sheets) writeFileSync(join(root, `~${name}.lck`), "{}");
  await tab(page, "Agent").click();
  await page.getByRole("textbox", { name: "Message" }).fill("Change R1.");
  await page.keyboard.press("Enter");
  await page.getByText("2 files, not applied, waiting for KiCad").waitFor();
  // Asking plainly is not enough while the locks are there; it only brings up the alert with the
  // second button.
  await page.getByRole("button", { name: "Apply", exact: true }).click();
  const anyway = page.getByRole("alert").getByRole("button", { name: "Apply anyway" });
  await anyway.waitFor();
  await look(page, "held");
  // It would apply them from any chat.
  await page.getByRole("button", { name: "New chat" }).click();
  await page.getByText("Chat “Change R1.” · Open in KiCad: ecc83-pp.kicad_sch", { exact: true }).waitFor();
  await page.getByRole("button", { name: "Chats" }).click();
  await page.getByText("Change R1.", { exact: true }).click();
  await page.getByText("Open in KiCad: ecc83-pp.kicad_sch", { exact: true }).waitFor();
  await anyway.click();
  const applied = page.getByText("Applied · 2 files");
  await applied.waitFor();
  const after = read();
  // Only the sheets go back. The other of the two files of this change is none of them and stays
  // as applied, hence "1 of 2".
  save(before);
  await page.getByText("Applied: 1 of 2 files").waitFor();
  await applied.waitFor({ state: "detached" });
  // The bill of materials below needs R1 at 4K7 again.
  save(after);

  await page.getByRole("button", { name: /^Review/ }).click();
  await tab(page, "Bill of materials").click();
  // Holding this back keeps the comparison unfinished long enough to be seen. The row with the new
  // value must come without waiting for it.
  await holdBack(page, "commit");
  await button(page, "Generate").last().click();
  await page.getByRole("row", { name: /^1 R1 4K7 / }).waitFor();
  await page.getByText("Comparing…").waitFor();
  await release(page);
  await page.getByText("value 1.5K → 4K7").waitFor();
  expect(await page.getByText("Comparing…").count()).toBe(0);
  await look(page, "review-bom");
  // Of another chat, which began with it, it is no change.
  await page.getByRole("button", { name: "New chat" }).click();
  await page.getByText("value 1.5K → 4K7").waitFor({ state: "detached" });
});

test("a bill of materials is out of date for as long as the schematic is another", async () => {
  const root = copyOf("ecc83");
  const sheet = join(root, "ecc83-pp.kicad_sch");
  // `$&` puts the matched text back, so the part number is added in front of each datasheet
  // property and nothing is lost.
  rewrite(sheet, (text) => text.replaceAll('(property "Datasheet"', '(property "MPN" "X1" (at 0 0 0)) $&'));
  const ops = [{ op: "set_fields", target: "R1", fields: { Value: "4K7" } }];
  const script = { turns: [[{ tool: "sch_edit", input: { ops } }]] };
  const { page, ask, projectId } = await openWorkbench({ root, stage: "review", script });
  await tab(page, "Bill of materials").click();
  await button(page, "Generate").last().click();
  await page.getByRole("row", { name: /^1 R3 100K / }).waitFor();
  const changed = page.getByText("The schematic has changed since this list was made.");
  expect(await changed.count()).toBe(0);
  const before = readFileSync(sheet, "utf8");
  // With a string as the pattern only the first match is replaced, so a single part goes from 100K
  // to 47K.
  writeFileSync(sheet, before.replace('"Value" "100K"', '"Value" "47K"'));
  await changed.waitFor();
  // The same content again has to take the notice away: what counts is how the sheet differs, not
  // that it was written.
  writeFileSync(sheet, before);
  await changed.waitFor({ state: "detached" });

  // A chat that begins with a later value has not changed it back.
  writeFileSync(sheet, before.replace('"Value" "100K"', '"Value" "47K"'));
  await changed.waitFor();
  await tab(page, "Agent").click();
  await page.getByRole("textbox", { name: "Message" }).fill("Change R1.");
  await page.keyboard.press("Enter");
  await expect.poll(() => readFileSync(sheet, "utf8")).toContain('"Value" "4K7"');
  await page.getByRole("button", { name: "Stop" }).waitFor({ state: "detached" });
  // Either the wait or its result would do as a sign of a comparison, and neither may show before
  // Refresh is clicked.
  const compared = page.getByText("Comparing…").or(page.getByRole("heading", { name: "Changes", exact: true }));
  expect(await compared.count()).toBe(0);
  await button(page, "Refresh").click();
  await page.getByText("value 1.5K → 4K7").waitFor();
  expect(await page.locator(".bom-changes .row").count()).toBe(1);

  // Which number a part needs to be bought, the fab says, and it is chosen on another stage.
  const lacking = page.getByText(/^\d+ parts? not sourced$/);
  expect(await lacking.count()).toBe(0);
  await page.getByRole("button", { name: /^Fab/ }).click();
  await ask("fab.setProfile", { projectId, patch: { fab: "jlcpcb", assembly: { type: "standard" } } });
  await page.getByRole("button", { name: /^Review/ }).click();
  await lacking.waitFor();
  await ask("fab.set", { projectId, patch: { leaveOff: ["R3"] } });
  await page.getByText("1 part left off · Leave-off").waitFor();
});

test("what KiCad found while another view asked shows by itself", async () => {
  const { page } = await openWorkbench({ demo: "ecc83", stage: "review" });
  // The impedance of the board's lines needs a DRC.
  await group(page, "DRC").getByRole("button").first().waitFor();
});

test("a page that stays open for days tells the day of what was done", async () => {
  const { page, ask, projectId } = await openWorkbench({ demo: "ecc83", stage: "review&debug" });
  await ask("history.checkpoint", { projectId, name: "First", commit: null });
  // Installed before the reload, so that the page's scripts run on this clock from their start.
  await page.clock.install();
  await page.reload();
  await button(page, "Run checks").last().click();
  const run = group(page, "ERC").locator("header .faint");
  await run.waitFor();
  await button(page, "History").click();
  const saved = page.getByRole("listitem").filter({ hasText: "First" }).locator(".time");
  const times = async () => [await run.innerText(), await saved.innerText()];
  const before = await times();
  // Three days of 86,400,000 ms each. This sets the date but fires no timers.
  await page.clock.setSystemTime(Date.now() + 3 * 86_400_000);
  // Lets 61 seconds pass, so that a timer that ticks once a minute fires at least once.
  await page.clock.runFor(61_000);
  await expect.poll(async () => (await times()).map((time, i) => time !== before[i])).toEqual([true, true]);
});

test("comments are added on what was typed, resolved, reopened and deleted", async () => {
  const { page, ask, projectId } = await openWorkbench({ demo: "ecc83", stage: "review" });
  await ask("comment.add", { projectId, anchor: { net: "/OLD" }, text: "Keep it short." });
  await ask("comment.add", { projectId, anchor: { ref: "R1" }, text: "Too weak?" });
  await tab(page, "Comments 2").click();
  await page.getByRole("article").filter({ hasText: "/OLD" }).getByText("Not in the schematic").waitFor();
  await look(page, "review-comment-gone");
  // The newest comment stands first, so the last button belongs to the one on /OLD.
  await button(page, "Delete").last().click();
  await tab(page, "Comments 1").waitFor();
  // The chip knows the part's value once the netlist has come, in which names are looked up.
  await page.mouse.move(0, 0);
  await page.getByTitle("R1 · 1.5K").waitFor();
  const add = async (on: string, text: string) => {
    await page.getByLabel("On", { exact: true }).fill(on);
    await page.getByLabel("Comment", { exact: true }).fill(text);
    await page.keyboard.press("Enter");
  };
  // The field empties once the comment is taken. Text filled in earlier could be wiped along with
  // it.
  const cleared = () => expect.poll(() => page.getByLabel("Comment", { exact: true }).inputValue()).toBe("");
  const comments = page.getByRole("article");
  await add("U1 pin 3", "Tie it low.");
  await cleared();
  await add("GND", "One ground?");
  await cleared();
  await tab(page, "Comments 3").waitFor();
  // Newest first, and "U1 pin 3" has become the pin U1.3.
  expect(await comments.locator(".chip").allInnerTexts()).toEqual(["GND", "U1.3", "R1"]);
  await add("Q9", "Who?");
  await page.getByRole("alert").getByText("Not found").waitFor();

  await button(page, "Resolve").first().click();
  await tab(page, "Resolved 1").waitFor();
  await tab(page, "All 3").click();
  await comments.getByText("Resolved · you · ").waitFor();
  await look(page, "review-comments");
  await button(page, "Reopen").click();
  await tab(page, "Open 3").waitFor();

  // The second click of a double-click comes when the next comment has taken the place of the first.
  await button(page, "Delete").first().click();
  await tab(page, "All 2").waitFor();
  // Only the second half of a double-click, sent to where the pointer still is from the click on
  // Delete. Moving the mouse in between would spoil it.
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  await add("GND", "Two grounds?");
  // Two comments and the new one make three. Had the stray click deleted another, the tab would
  // end at two.
  await tab(page, "All 3").waitFor();
});
