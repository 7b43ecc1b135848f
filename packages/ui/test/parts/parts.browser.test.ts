/*
 * These tests drive the workbench in a browser page, over copies of KiCad demo projects on disk.
 * Each test opens a workbench of its own, acts through roles, labels and a few class names, and
 * then checks what the page shows, what the project files hold, or what the hub answers through
 * ask. The project directory is the state that all sides share: the page changes it, the test
 * writes into it as an outside editor would, and a scripted agent may do so too. Changes reach the
 * page and the disk with a delay, so a step waits for the sign of the one before it, and a
 * snapshot for comparison is taken before the first change.
 */
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { look, openWorkbench, type Workbench } from "../../../../testing/browser.js";
import { copyOf, filesBelow, kicadCli, openEditor, SYMBOLS, scratch } from "../../../../testing/kicad.js";
import { pdf } from "../../../hub/test/library/fixtures.js";
import { holdBack, mayLeave, release } from "../analysis/page.js";

/**
 * The name must match as a whole, since "Replace" and "Replace…" are different buttons. Where a
 * button's name also carries a count, as in "Parts 1 gap", the tests use a pattern instead.
 */
const button = (scope: Page | Locator, name: string) => scope.getByRole("button", { name, exact: true });
const field = (scope: Page | Locator, name: string) => scope.getByRole("textbox", { name, exact: true });
/**
 * Only a complementary region inside main counts, so one elsewhere on the page can't be taken for
 * the drawer.
 */
const drawer = (page: Page) => page.getByRole("main").getByRole("complementary");
/**
 * The text may stand anywhere in the row, as part of a longer word and in either case. Playwright
 * refuses to act when several rows match, so the text has to single out one.
 */
const row = (page: Page, text: string) => page.locator(".stage-main tbody tr", { hasText: text });

/** Has the stand-in play its next turn. */
async function agentTurn({ ask, projectId, harness }: Workbench, mode: "plan" | "direct"): Promise<void> {
  // The turn belongs to the thread made here, so its id is needed first. Nothing here waits for
  // what the agent does: a caller waits for the result on the page.
  const { threadId } = await ask("thread.create", { projectId, harness, mode });
  await ask("turn.send", { threadId, text: "Go on." });
}

/** A copy of a demo whose own table names one of KiCad's libraries: a test's hub indexes no others. */
function demoWith(library: string, demo = "ecc83"): string {
  const root = copyOf(demo);
  const row = `(lib (name "${library}")(type "KiCad")(uri "${SYMBOLS}/${library}.kicad_sym")(options "")(descr ""))`;
  const table = join(root, "sym-lib-table");
  // The pattern takes the table's last parenthesis with the white space behind it, and the new row
  // goes in before a fresh one. So "(table (a))" becomes "(table (a)(lib …))", and the row lies
  // inside the list.
  writeFileSync(table, readFileSync(table, "utf8").replace(/\)\s*$/, `${row})`));
  return root;
}

/** Whether a note beside a drawer has its buttons in two rows, with a text of some length. */
function splitsButtons(note: Element): boolean {
  // This runs in the page, so it can use nothing from the test's own scope. The place is fixed at
  // 384 px while the text takes 96 widths from 0 to 380 px in steps of 4. Reading a button's box
  // has the browser lay out the new width first, so each step measures its own.
  const [place, text] = [note.parentElement!, note.querySelector("span")!];
  const { width } = place.style;
  place.style.width = "384px";
  const isSplit = Array.from({ length: 96 }, (_, i) => {
    text.style.width = `${4 * i}px`;
    const [first, last] = [...note.querySelectorAll("button")].map((one) => one.getBoundingClientRect());
    // Side by side, the first button's bottom is below the second's top. Only when the second has
    // wrapped does the first end at or above where it starts.
    return first!.bottom <= last!.top;
  }).includes(true);
  // The note is still in use by the test, so both inline widths are put back to what they were.
  text.style.width = "";
  place.style.width = width;
  return isSplit;
}

/** Which pins KiCad finds joined, whatever their nets are called. */
function connections(sheet: string): string[] {
  const file = join(scratch(), "netlist.xml");
  kicadCli("sch", "export", "netlist", "--format", "kicadxml", "-o", file, sheet);
  // The piece before the first net is the file's header, which slice drops. The space in "<net "
  // keeps the enclosing "<nets>" from matching.
  const nets = readFileSync(file, "utf8").split("<net ").slice(1);
  const pinsOf = (net: string) =>
    [...net.matchAll(/<node ref="(.*?)" pin="(.*?)"/g)].map(([, ref, pin]) => `${ref}.${pin}`);
  // Sorting within each net and then across nets leaves neither order nor names to differ. Nodes
  // R2.1 and C1.2 give "C1.2 R2.1", whichever KiCad lists first.
  return nets.map((net) => pinsOf(net).sort().join(" ")).sort();
}

test("a part is replaced with every connection, and Undo brings back the same bytes", async () => {
  const { page, ask, projectId, root, link, stranger } = await openWorkbench({
    root: demoWith("Device"),
    stage: "parts",
  });
  const sheet = join(root, "ecc83-pp.kicad_sch");
  // This reads the files anew at each call, sheets first and then boards, so it can be polled
  // until an Undo has reached the disk.
  const design = () =>
    [".kicad_sch", ".kicad_pcb"].flatMap((end) => filesBelow(root, end)).map((file) => readFileSync(file, "utf8"));
  const before = { design: design(), connections: connections(sheet) };

  // Two steps down and one up end one row below R2, and Enter opens that one, R3.
  await row(page, "R2").press("ArrowDown");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("ArrowUp");
  await page.keyboard.press("Enter");
  await drawer(page).getByAltText("R3 footprint").waitFor();
  await row(page, "R3")
    .getByRole("img", { name: /^Footprint/ })
    .waitFor();
  await look(page, "parts-inspector");
  await button(page, "Replace…").click();
  // The keyboard types into whatever has the focus. So the field must be there first, and Replace…
  // must have put the focus in it.
  await field(page, "Search").waitFor();
  await page.keyboard.type("R_US");
  await page.getByRole("button", { name: /^Device:R_US / }).click();
  await button(page, "Take pin 2 off").click();
  await page.locator("tr.dropped").waitFor();
  await look(page, "parts-replace");
  // Only the row that was touched lists its pins.
  expect(await page.locator(".swap-pins option").allTextContents()).toEqual(["+", "Choose…", "1", "2"]);
  // This gives pin 2 back to the connection that it was just taken off. The map is whole again,
  // which is why the connections can equal the earlier ones after the replacement.
  await page.getByLabel("Add a new pin to old pin 2").selectOption("2");
  await field(page, "Value").fill("47k");
  await page.getByRole("button", { name: /^Enclosure/ }).click();
  await page.getByRole("button", { name: /^Parts/ }).click();
  // The draft has to outlast both the change of stage and the closing of the form: 47k is still
  // there when Replace… opens it again.
  await field(page, "Value").press("Escape");
  await field(page, "Value").waitFor({ state: "detached" });
  await button(page, "Replace…").click();
  expect(await field(page, "Value").inputValue()).toBe("47k");
  // The plan follows the design, as an agent may change it meanwhile.
  const asItWas = readFileSync(sheet, "utf8");
  // The s flag lets the dot cross lines, and the lazy match stops at the first footprint behind
  // R3's reference. Without a g flag, only that one value changes.
  writeFileSync(sheet, asItWas.replace(/("Reference" "R3".*?"Footprint" ")[^"]*/s, "$1Own:R_new"));
  const newFootprint = page.getByRole("group", { name: "Replace R3" }).getByText(/^R_new$/);
  await newFootprint.waitFor();
  // A capacitor takes the reference, and the resistor's pin map is not for that.
  const names: Record<string, string> = { R3: "C1", C1: "R3" };
  // Both names are swapped in a single pass. Two replacements in a row would first turn R3 into C1
  // and then turn both into R3.
  writeFileSync(
    sheet,
    asItWas.replace(/"(R3|C1)"/g, (_, ref) => `"${names[ref]}"`),
  );
  const dropped = page.getByText("R3 is another part now: your pin map is dropped");
  await dropped.waitFor();
  await look(page, "parts-replace-other");
  // With R3 a resistor again, the notice goes and the drafted pin map counts once more.
  writeFileSync(sheet, asItWas);
  await dropped.waitFor({ state: "detached" });
  // In this test it takes the place of the imported function of that name. dispatchEvent returns
  // false when a listener cancels the event, so false means that the page would hold the person
  // back.
  const mayLeave = () => page.evaluate(() => dispatchEvent(new Event("beforeunload", { cancelable: true })));
  expect(await mayLeave()).toBe(false);
  await button(page, "Replace").click();
  // Nothing is lost any more that isn't sent.
  expect([await mayLeave(), await page.getByText("Replaced · R3").isVisible()]).toEqual([true, false]);

  await page.getByText("Replaced · R3").waitFor();
  await drawer(page).getByRole("definition").getByText("47k").waitFor();
  expect(readFileSync(sheet, "utf8")).toContain('(lib_id "Device:R_US")');
  expect(connections(sheet)).toEqual(before.connections);
  // What the person no longer sees can't be undone by it.
  const undo = button(page.locator(".toast"), "Undo");
  const { projectId: other } = await ask("project.add", { root: copyOf("ecc83") });
  await page.getByLabel("Project", { exact: true }).selectOption(other);
  await undo.waitFor({ state: "detached" });
  await page.getByLabel("Project", { exact: true }).selectOption(projectId);
  await undo.click();
  await expect.poll(design).toEqual(before.design);
  // Nobody who gives the old part a number gets the one that was undone.
  await button(page, "Replace…").click();
  await expect.poll(() => field(page, "Search").inputValue()).toBe("100K");
  await page.keyboard.press("Escape");

  // What was changed since can't be undone alone, but the version before it can be had.
  await button(page.locator(".toast"), "Redo").click();
  await undo.waitFor();
  expect(await page.locator(".toast").evaluate(splitsButtons)).toBe(false);
  writeFileSync(sheet, readFileSync(sheet, "utf8").replace('"Value" "47k"', '"Value" "56k"'));
  await undo.waitFor({ state: "detached" });
  expect(await page.locator(".toast").textContent()).toMatch(/^Restored · 2 files/);
  // The page is a parameter because the second person's page uses this as well. Several entries
  // may hold the text, and the topmost is taken.
  const undoOf = async (page: Page, change: string) => {
    await page.getByRole("button", { name: /^History/ }).click();
    await button(drawer(page).getByRole("listitem").filter({ hasText: change }).first(), "Undo").click();
  };
  // Undoing the redone replacement would now run over the 56k written from outside, so it is
  // refused and the version before it is offered instead.
  await undoOf(page, "Restored");
  const refusal = button(page.locator(".toast"), "Restore version");
  await refusal.waitFor();
  // It stays for the person to read, whatever somebody else undoes meanwhile.
  const somebody = await stranger();
  await somebody.goto(`${link}&s=parts&p=${projectId}`);
  const outside = drawer(page).getByRole("listitem").filter({ hasText: "Changed outside" }).first();
  // It must watch before somebody's Undo begins.
  const watch = await button(outside, "Undo").evaluateHandle((undo: HTMLButtonElement) => {
    const startsAgain = new Promise((resolve) => {
      // The observer calls this as soon as the button's text changes, and it clicks at once. The
      // timeout lets the page deal with the click before disabled is read: false means that no new
      // request began. Later changes don't matter, as a promise settles only once.
      const clickLate = () => {
        undo.click();
        setTimeout(() => resolve(undo.disabled));
      };
      new MutationObserver(clickLate).observe(undo, { characterData: true, childList: true, subtree: true });
    });
    // A bare promise would be awaited by evaluateHandle, and somebody's Undo could never be
    // clicked. Inside an object it stays pending until the evaluate below returns it.
    return { startsAgain };
  });
  await undoOf(somebody, "Changed outside");
  // Who clicks just as Undo becomes Redo meant the Undo.
  expect(await watch.evaluate(({ startsAgain }) => startsAgain)).toBe(false);
  await page.getByText("1 new").waitFor();
  // Restoring a version takes two clicks, as the note then asks again with a button named
  // "Restore". It brings back the design from before the first replacement.
  await refusal.click();
  await button(page.locator(".toast"), "Restore").click();
  await expect.poll(design).toEqual(before.design);
});

test("what no pin map mends is told without asking for one, and by the greyed button", async () => {
  const { page } = await openWorkbench({ root: demoWith("74xx", "pic_programmer"), stage: "parts" });
  await button(page, "U2").click();
  await button(page, "Replace…").click();
  await field(page, "Search").fill("74LS125");
  await page.getByRole("button", { name: /^74xx:74LS125 / }).click();
  const reason = /^74xx:74LS125 has pins 7 \(GND\), 14 \(VCC\) in unit 5, which U2 does not place\./;
  await drawer(page).getByText(reason).waitFor();
  await look(page, "parts-replace-impossible");
  // count doesn't wait. It comes after the reason has shown, as a zero read any earlier would
  // prove nothing.
  expect(await page.locator(".swap-pins").count()).toBe(0);
  expect(await button(page, "Replace").getAttribute("title")).toMatch(reason);
});

test("parts alike take a part number in one step, with one Undo", async () => {
  const { page, root } = await openWorkbench({ root: copyOf("ecc83"), stage: "parts" });
  const design = () =>
    [".kicad_sch", ".kicad_pcb"].flatMap((end) => filesBelow(root, end)).map((file) => readFileSync(file, "utf8"));
  const before = design();
  await button(page, "R2").click();
  await drawer(page).getByText("1 of 2 alike").waitFor();
  await button(page, "Replace…").click();
  await page.getByRole("button", { name: /Another value or part number/ }).click();
  // The form is sent as it opened. The outcome is told, but with nothing changed there is nothing
  // to undo.
  await button(page, "Replace").click();
  await page.getByText("Nothing changed · R2").waitFor();
  expect(await button(page.locator(".toast"), "Undo").count()).toBe(0);
  await button(page, "Replace…").click();
  await page.getByRole("button", { name: /Another value or part number/ }).click();
  await field(page, "LCSC").fill("C22775");
  // R2 is the part that is open, and this box takes R1 along.
  await page.getByLabel("All 2 alike").check();
  await look(page, "parts-replace-alike");
  await button(page, "Replace").click();
  await page.getByText("Replaced · R1, R2").waitFor();
  // What is typed next must not become a comment.
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe("Replace…");
  const sheet = readFileSync(join(root, "ecc83-pp.kicad_sch"), "utf8");
  // With the g flag, match returns every occurrence: one for R1 and one for R2. No match at all
  // gives null, which fails here too.
  expect(sheet.match(/"LCSC" "C22775"/g)).toHaveLength(2);
  await page.getByRole("button", { name: /^History/ }).click();
  await page.getByText("R1, R2 replaced with LCSC C22775").waitFor();
  // A note lies on no row of the settings.
  await button(page, "Settings").click();
  await page.getByRole("dialog", { name: "Settings" }).waitFor();
  // This looks up which element lies topmost at the note's centre. If the dialog covers that
  // point, the element found is not within the note, and the result is false.
  const isOnTop = (note: Element) => {
    const { x, y, width, height } = note.getBoundingClientRect();
    return note.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  };
  expect(await page.locator(".toast").evaluate(isOnTop)).toBe(false);
  await page.keyboard.press("Escape");
  // It has to be in place before the click. Otherwise the undo could finish before "Undoing…" is
  // ever seen.
  await holdBack(page, "history.restore");
  await button(page.locator(".toast"), "Undo").click();
  await page.getByText("Undoing…").waitFor();
  await release(page);
  await expect.poll(design).toEqual(before);
  // History offers it for good, so it doesn't follow to other stages.
  const redo = button(page.locator(".toast"), "Redo");
  await redo.waitFor();
  await page.getByRole("button", { name: /^Enclosure/ }).click();
  await redo.waitFor({ state: "detached" });
});

test("all lines that a filter shows are selected, and let go, without those that it hides", async () => {
  const { page } = await openWorkbench({ demo: "pic_programmer", stage: "parts" });
  const all = page.getByLabel("Select all shown");
  // C6 is picked by hand first and is not among the library gaps. The filter's one line makes 2
  // selected, and letting go of all shown takes only that line away, leaving 1. Had unchecking
  // cleared everything, C6 would be lost as well.
  await row(page, "C6").getByRole("checkbox").check();
  await page.getByRole("tab", { name: "Library gaps 1" }).click();
  await all.check();
  await page.getByText("2 selected").waitFor();
  await all.uncheck();
  await page.getByText("1 selected").waitFor();
  await page.getByRole("tab", { name: /^All/ }).click();
  expect(await row(page, "C6").getByRole("checkbox").isChecked()).toBe(true);
});

test("a replacement's plan tells that KiCad has the sheet open for as long as it has", async () => {
  const { page, root } = await openWorkbench({ root: copyOf("ecc83"), stage: "parts" });
  const editor = await openEditor("eeschema", join(root, "ecc83-pp.kicad_sch"));
  await button(page, "R2").click();
  await button(page, "Replace…").click();
  await page.getByRole("button", { name: /Another value or part number/ }).click();
  const held = drawer(page).getByText("Open in KiCad: ecc83-pp.kicad_sch");
  await held.waitFor();
  // A killed editor can't clear up behind itself, so its lock file is removed by hand. rmSync
  // throws if that file isn't there, so this also shows that KiCad had made one.
  editor.kill("SIGKILL");
  rmSync(join(root, "~ecc83-pp.kicad_sch.lck"));
  await held.waitFor({ state: "detached" });
});

test("one project's change can be undone while another's still waits", async () => {
  const { page, ask, projectId } = await openWorkbench({ root: copyOf("ecc83"), stage: "parts" });
  const { projectId: other } = await ask("project.add", { root: copyOf("ecc83") });
  const open = page.getByLabel("Project", { exact: true });
  const toast = page.locator(".toast");
  // It works on whichever project is open, so the same steps serve both.
  const replace = async () => {
    await button(page, "R2").click();
    await button(page, "Replace…").click();
    await page.getByRole("button", { name: /Another value or part number/ }).click();
    await field(page, "LCSC").fill("C22775");
    await button(page, "Replace").click();
    await page.getByText("Replaced · R2").waitFor();
  };
  await replace();
  await holdBack(page, "history.restore");
  await button(toast, "Undo").click();
  await page.getByText("Undoing…").waitFor();
  await open.selectOption(other);
  await replace();
  await button(toast, "Undo").click();
  // This Redo has to come while the first project's undo is still held, so neither waits for the
  // other.
  await button(toast, "Redo").waitFor();
  await open.selectOption(projectId);
  // Back in the first project, its own note shows the undo as still under way. It turns to Redo
  // only after the release.
  await page.getByText("Undoing…").waitFor();
  await release(page);
  await button(toast, "Redo").waitFor();
});

test("an agent's change on a sub-sheet shows in the table and the open inspector", async () => {
  const root = copyOf("pic_programmer");
  const sub = join(root, "pic_sockets.kicad_sch");
  // The last property is left open on purpose: it replaces only the start of an existing one,
  // whose remaining text closes it. The number field goes in before it as a complete property.
  const fields = '(property "USD_per_1000" "0.02" (at 0 0 0)) (property "Datasheet" "javascript:alert(1)"';
  writeFileSync(sub, readFileSync(sub, "utf8").replace(/\(property "Datasheet" "[^"]*"/g, fields));
  const ops = [{ op: "set_fields", target: "C6", fields: { Value: "470nF" } }];
  // A script is a list of turns, and each turn is a list of tool calls. This one waits until
  // agentTurn is called, so C6 keeps its old value until then.
  const script = { turns: [[{ tool: "sch_edit", input: { sheet: "pic_sockets.kicad_sch", ops } }]] };
  const bench = await openWorkbench({ root, stage: "parts", script });
  const { page } = bench;
  await row(page, "C6").getByRole("img").first().waitFor();
  await look(page, "parts");
  // What goes with the next message is what was looked at last.
  const context = () => page.locator(".token").allTextContents();
  await button(page, "C7").click();
  await expect.poll(context).toEqual([expect.stringMatching(/^C7 /)]);
  await row(page, "C6").getByRole("cell").nth(3).click();
  await expect.poll(context).toEqual([expect.stringMatching(/^C6 /)]);
  await page.getByLabel("Select J1", { exact: true }).check();
  await expect.poll(context).toEqual([expect.stringMatching(/^J1 /)]);
  await page.getByLabel("Select J1", { exact: true }).uncheck();
  await drawer(page).getByText("pic_sockets", { exact: true }).waitFor();
  await drawer(page).getByText("javascript:alert(1)").waitFor();
  // A javascript: value is shown as plain text and makes no link. The links are counted only once
  // that text is there.
  expect(await drawer(page).getByRole("link").count()).toBe(0);
  // A field's name breaks behind an underscore, not within its number.
  const linesOfNumber = (term: Element) => {
    let end: Node = term;
    // A range counts characters only within a text node, so this goes down to the last one. If the
    // name is split behind its underscores, that node may be just "1000", and the range runs from
    // 0 to 4.
    while (end.lastChild) end = end.lastChild;
    const range = document.createRange();
    range.setStart(end, end.textContent!.length - 4);
    range.setEnd(end, end.textContent!.length);
    // The browser gives a rectangle for each line that the text covers, so 1 means that the four
    // digits stay together.
    return range.getClientRects().length;
  };
  expect(await drawer(page).getByRole("term").filter({ hasText: "USD_per_1000" }).evaluate(linesOfNumber)).toBe(1);

  // The row has no room for seven chips, of which the keyboard reaches each.
  await button(page, "R1").focus();
  // Six presses, for n from 1 to 6, lead from R1 to R7.
  for (let n = 1; n < 7; n++) await page.keyboard.press("Tab");
  const isInSight = (chip: Element) => {
    const { x, y, width, height } = chip.getBoundingClientRect();
    // Having the focus isn't enough: a chip that is cut off or covered has another element at its
    // centre.
    return chip === document.activeElement && chip === document.elementFromPoint(x + width / 2, y + height / 2);
  };
  expect(await button(page, "R7").evaluate(isInSight)).toBe(true);

  await agentTurn(bench, "direct");
  await row(page, "470nF").getByText("C6").waitFor();
  await drawer(page).getByRole("definition").getByText("470nF").waitFor();
  await page.getByLabel("Select C6").check();
  await page.getByText("1 selected").waitFor();
  await button(page.getByRole("main"), "Find MPNs").waitFor();
  // The agent is told a line as it is by now, whatever stage shows.
  await expect.poll(context).toEqual([expect.stringMatching(/^C6 \(470nF, /)]);
  await page.getByRole("button", { name: /^Schematic/ }).click();
  writeFileSync(sub, readFileSync(sub, "utf8").replaceAll('"470nF"', '"330nF"'));
  await expect.poll(context).toEqual([expect.stringMatching(/^C6 \(330nF, /)]);
  await page.getByRole("button", { name: /^Parts/ }).click();

  await button(drawer(page), "GND").click();
  await page.getByRole("tab", { name: "Netlist" }).waitFor();
  await drawer(page)
    .getByText(/^\d+ pins · Power$/)
    .waitFor();
  // Beside a chat in Agent mode, the new one is in it, too.
  await button(page, "Chats").click();
  // The chat goes by the text that agentTurn sent, "Go on.". It was started in direct mode, which
  // the badge below calls Agent.
  await page.getByRole("button", { name: /^Go on/ }).click();
  await button(drawer(page), "Explain").click();
  const sideChat = page.getByRole("region", { name: "Chat about GND" });
  await sideChat.getByText("Explain GND").waitFor();
  await sideChat.locator(".badge", { hasText: "Agent" }).waitFor();
  await look(page, "nets-inspector");
  await button(drawer(page), "Close").first().click();
  // Scrolling to the last row may bring in more rows, so this is polled until no placeholder for
  // them is left. Only then does the number of rows equal the one on the "All" tab.
  const rowsLeft = async () => {
    await page.locator(".netlist tbody tr").last().scrollIntoViewIfNeeded();
    return page.locator(".more-rows").count();
  };
  await expect.poll(rowsLeft).toBe(0);
  await page.getByRole("tab", { name: `All ${await page.locator(".netlist tbody tr").count()}` }).waitFor();
  await look(page, "nets");

  // The second click of a double-click may find another row there: the drawer has the filters take another line.
  const net = (at: number) => page.locator(".netlist tbody tr").nth(at).getByRole("cell");
  await net(2).nth(1).click();
  // The net's name is read from the row that was clicked, so the test depends on no particular
  // order of nets.
  const inspected = button(drawer(page), await net(2).first().innerText());
  await inspected.waitFor();
  await net(3).nth(1).hover();
  // A click count of 2 sends the second half of a double-click alone, on the next row. It must not
  // change what is inspected, which the last line of this test checks.
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  // Nets are found by their pins too, in either case: c6.2 leaves only GND.
  await field(page, "Filter nets").fill("c6.2");
  await expect.poll(() => page.locator(".netlist td:first-child").allInnerTexts()).toEqual(["GND"]);
  await field(page, "Filter nets").fill("nothing");
  await page.getByText("No matching nets.").waitFor();
  await look(page, "nets-none");
  expect(await inspected.count()).toBe(1);
});

test("a planned net is saved as that net, whatever an agent did to the plan meanwhile", async () => {
  const { page, ask, projectId } = await openWorkbench({ demo: "ecc83", stage: "nets" });
  const [first, second, third, fourth] = [
    { name: "IN", pins: ["P1.2", "R3.1"] },
    { name: "GND", pins: ["R3.2", "R2.2"] },
    { name: "BIAS", pins: ["R2.1", "R9.1", "R1.7"], note: "For the new stage" },
    { name: "LED", pins: [] },
  ];
  const parts = [{ ref: "R9", lib: "Device:R", value: "1k", fields: { LCSC: "C21190" } }, { ref: "R1" }];
  // Each call hands over the whole list of nets, so a net left out is gone from the plan. The
  // planned parts stay the same.
  const setNets = (...nets: (typeof first | typeof third)[]) => ask("plan.set", { projectId, plan: { nets, parts } });
  const nets = async () => (await ask("plan.get", { projectId })).plan.nets;
  await page.getByRole("tab", { name: "Planned" }).click();
  await button(page, "Add").waitFor();
  await look(page, "nets-planned-empty");
  await setNets(first, second, third, fourth);
  await page.getByText("1 of 4 done").waitFor();
  await look(page, "nets-planned");

  await button(row(page, "BIAS"), "Edit").click();
  // "R2.1" alone differs from the plan, so the page may not be left. Filling in the planned pins
  // again, "R2.1, R9.1, R1.7", leaves nothing unsaved, and it may.
  for (const pins of ["R2.1", third.pins.join(", ")]) {
    await field(page, "Pins").fill(pins);
    expect(await mayLeave(page)).toBe(pins !== "R2.1");
  }
  // Semicolons and commas both separate pins, and U1.3 given twice counts once.
  await field(page, "Pins").fill("R2.1; U1.3,U1.3");
  // The form of another net takes its place from neither.
  await button(row(page, "LED"), "Edit").click();
  await field(page, "Pins").last().fill("R1.1");
  // Without IN, BIAS moves from index 2 to 1 while its form is open. A save that went by position
  // would land on another net.
  await setNets(second, { ...third, pins: ["R9.1", "R1.7", "C1.1"], note: "Moved" }, fourth);
  await page.getByText("1 of 3 done").waitFor();
  await button(page, "Save").first().click();
  // Both sides' changes are merged against the pins the form opened with: R2.1, R9.1, R1.7. The
  // person took off R9.1 and R1.7 and added U1.3, while the agent took off R2.1 and added C1.1.
  // That leaves U1.3 and C1.1. The person didn't touch the note, so the agent's stays.
  await expect.poll(nets).toEqual([second, { ...third, pins: ["U1.3", "C1.1"], note: "Moved" }, fourth]);

  await button(row(page, "BIAS"), "Edit").waitFor();
  await setNets(second);
  // The form of BIAS has closed by now, so only the one of LED still has a Save.
  await button(page, "Save").click();
  await page.getByRole("alert").getByText("LED is no longer in the plan.").waitFor();
  // A refused save keeps what was typed and doesn't put the net back into the plan.
  expect([await field(page, "Pins").inputValue(), await nets()]).toEqual(["R1.1", [second]]);
  await look(page, "nets-planned-gone");
});

test("an agent proposes, and the person agrees, reads, rejects, finds and chooses", async () => {
  const root = demoWith("Regulator_Linear");
  const sheet = pdf("AMS1117", [[72, 760, "AMS1117-3.3 regulator"]], [[72, 760, "Electrical characteristics"]]);
  // The candidate names this file relative to the project, so it has to be there before the
  // agent's turn.
  writeFileSync(join(root, "ams1117.pdf"), sheet);
  const candidate = (mpn: string, amps: number, more: object) => ({
    mpn,
    specs: [{ param: "Iout", max: amps, unit: "A", page: 2 }],
    found: { via: "memory" },
    ...more,
  });
  const ops = [
    { op: "summary", title: "Valve preamp", text: "A small preamplifier with a **3.3 V** rail for its control." },
    {
      op: "requirement",
      text: "3.3 V holds within 3 % at 800 mA",
      category: "power",
      priority: "must",
      links: ["GND"],
    },
    { op: "requirement", text: "Fits within 34 × 58 mm", category: "mechanical", verify: "Calipers" },
    {
      op: "function",
      id: "ldo",
      name: "3.3 V regulator",
      needs: [{ param: "Iout", op: ">=", min: 0.8, unit: "A" }],
      requirements: ["REQ-1"],
    },
    { op: "question", text: "Does it need a status light?", options: ["One LED", "None"] },
  ];
  // The function needs at least 0.8 A. The first and third candidates give 1 A, and the second
  // only 0.25 A, which is why it is rejected as too weak below.
  const candidates = [
    candidate("AMS1117-3.3", 1, {
      manufacturer: "AMS",
      package: "SOT-223",
      symbol: "Regulator_Linear:AMS1117-3.3",
      footprint: "Package_TO_SOT_SMD:SOT-223-3_TabPin2",
      datasheet: "./ams1117.pdf",
      lcsc: "C6186",
      recommended: true,
    }),
    candidate("MCP1700-3302", 0.25, { manufacturer: "Microchip", package: "SOT-23" }),
    candidate("XC6220B331", 1, {}),
  ];
  // The order counts: the first call makes the function "ldo", which the candidates of the last
  // one belong to.
  const turn = [
    { tool: "brief_edit", input: { ops } },
    {
      tool: "brief_diagram",
      input: { id: "power", title: "Power tree", kind: "power", mermaid: "flowchart LR\n usb[USB] --> ldo[Regulator]" },
    },
    { tool: "brief_candidates", input: { function: "ldo", candidates } },
  ];
  const bench = await openWorkbench({ root, stage: "brief", script: { turns: [turn] } });
  const { page } = bench;
  await agentTurn(bench, "plan");
  await row(page, "AMS1117-3.3").getByText("Verified").waitFor();
  await button(row(page, "REQ-1"), "Agree").click();
  await page.getByText("1 of 2 agreed").waitFor();
  await look(page, "brief-full");

  await page.getByText("AMS1117-3.3").click();
  await drawer(page).getByText("Datasheet p. 1").waitFor();
  await drawer(page).locator("img.symbol").waitFor();
  await look(page, "brief-candidate");
  await button(page, "Open datasheet").click();
  await page.getByAltText("Page 1").waitFor();
  await page.keyboard.press("ArrowRight");
  await page.getByAltText("Page 2").waitFor();
  await page.getByText("p. 2 of 2").waitFor();
  await look(page, "brief-datasheet");
  await page.keyboard.press("Escape");

  await page.getByText("MCP1700-3302").click();
  await button(page, "Reject…").click();
  // The line break at the end presses Enter, which sends the reason. Typing relies on Reject…
  // having put the focus in its field.
  await page.keyboard.type("Too weak\n");
  await row(page, "MCP1700-3302").getByText("Rejected").waitFor();

  await button(page, "Find part").click();
  await field(page, "Search").fill("1117");
  await button(drawer(page), "More").click();
  await page.getByRole("button", { name: /^Regulator_Linear:LD1117S33TR_SOT223 / }).click();
  await drawer(page).locator("img.symbol").waitFor();
  await look(page, "brief-finder");
  await button(drawer(page), "Add").click();
  await button(page, "Add spec").click();
  await look(page, "brief-add-candidate");
  await button(page, "Save").click();
  // The agent's three candidates come first, so the one that the person adds is the fourth.
  await row(page, "CAND-4").getByText("CAND-4").click();
  await button(page, "Choose").click();
  await page.getByText("1 of 1 chosen").waitFor();
  // Fields that aren't named here may hold anything, but the arrays must match in length and
  // order. The recommended candidate stays a mere candidate, as it is the person who chooses.
  expect(JSON.parse(readFileSync(join(root, ".gavrovesk/brief.json"), "utf8"))).toMatchObject({
    requirements: [{ status: "agreed" }, { status: "proposed" }],
    candidates: [
      { status: "candidate" },
      { status: "rejected", rationale: "Too weak" },
      { status: "candidate" },
      { status: "chosen", symbol: "Regulator_Linear:LD1117S33TR_SOT223", found: { via: "library" } },
    ],
  });

  await page.getByRole("button", { name: /^Parts/ }).click();
  await page.getByRole("tab", { name: "Planned 1" }).click();
  await button(page, "Place").click();
  // Place writes the request into the message field, where the person can still change it.
  await expect.poll(() => field(page, "Message").inputValue()).toMatch(/^Place CAND-4 \(LD1117S33TR_SOT223, ldo\)/);
  await look(page, "parts-planned");
});

test("a schematic that KiCad can't read is said so, not shown as an empty design", async () => {
  const root = copyOf("ecc83");
  writeFileSync(join(root, "ecc83-pp.kicad_sch"), "(kicad_sch (version 20250114) (nonsense))");
  const { page } = await openWorkbench({ root, stage: "parts" });
  await page
    .getByRole("alert")
    .getByText(/BOM export/)
    .waitFor();
  await look(page, "parts-failed");
  await page.getByRole("button", { name: /^Nets/ }).click();
  await page.getByRole("tab", { name: "Netlist" }).waitFor();
  await page.getByRole("alert").waitFor();
  // Counted only after the alert shows, as a table might otherwise still be on its way.
  expect(await page.getByRole("table").count()).toBe(0);
  await look(page, "nets-failed");
});

test("the rail goes on counting library gaps while other stages and projects are open, and after a reload", async () => {
  const root = copyOf("ecc83");
  const sheet = join(root, "ecc83-pp.kicad_sch");
  writeFileSync(sheet, readFileSync(sheet, "utf8").replace(/("Reference" "R3".*?"Footprint" ")[^"]*/s, "$1Gone:R_old"));
  const { page, ask, projectId } = await openWorkbench({ root, stage: "parts" });
  // The exact name keeps this apart from "Parts 1 gap, stale", so waiting for it also means that
  // the count is up to date.
  const gap = page.getByRole("button", { name: "Parts 1 gap", exact: true });
  await gap.waitFor();
  await page.getByRole("button", { name: /^Enclosure/ }).click();
  // An empty directory has no design, so no gap is counted for it.
  const { projectId: other } = await ask("project.add", { root: scratch() });
  const open = page.getByLabel("Project", { exact: true });
  await open.selectOption(other);
  await gap.waitFor({ state: "detached" });
  await open.selectOption(projectId);
  await gap.waitFor();
  const before = readFileSync(sheet, "utf8");
  // The pieces join to "$147K". As the pattern has just one group, JavaScript reads that as group
  // 1 followed by 47K.
  writeFileSync(sheet, before.replace(/("Reference" "R3".*?"Value" ")[^"]*/s, "$1" + "47K"));
  await page.getByRole("button", { name: "Parts 1 gap, stale", exact: true }).waitFor();
  // With the earlier text back, the count holds again without the Parts stage being opened.
  writeFileSync(sheet, before);
  await gap.waitFor();
  // A new page knows it, too, without the Parts stage.
  await page.reload();
  await gap.waitFor();
  // Parts goes on showing what it last knew, which is no new count.
  await page.getByRole("button", { name: /^Parts/ }).click();
  await page.getByRole("tab", { name: "Library gaps 1" }).waitFor();
  // A sheet that can't be read gives no new count, so the last one stays and is marked as stale.
  writeFileSync(sheet, "(kicad_sch (version 20250114) (nonsense))");
  await page.getByRole("button", { name: "Parts 1 gap, stale", exact: true }).waitFor();
});
