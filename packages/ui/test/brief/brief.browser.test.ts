/*
 * Drives the Brief stage in a browser and compares what the page shows with what brief.json holds.
 * Each test opens a bench of its own and gets the page together with `edit`, which plays somebody
 * else writing through the hub, and `onDisk`, which reads the file anew at each call. The page
 * saves some texts by itself after a pause, so such checks poll the file or wait for “Saved”.
 * Steps within a test depend on those before them: ids such as REQ-1 and the revision numbers
 * follow from the order of the edits.
 */
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Brief } from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { look, openWorkbench, type Scene } from "../../../../testing/browser.js";
import { scratch } from "../../../../testing/kicad.js";
import { enter, holdBack, release } from "../analysis/page.js";

/**
 * Exact names matter, as a name is otherwise matched as a part of longer ones, and Playwright
 * refuses to click when two elements match.
 */
const button = (scope: Page | Locator, name: string) => scope.getByRole("button", { name, exact: true });
const field = (scope: Page | Locator, name: string) => scope.getByRole("textbox", { name, exact: true });
const section = (page: Page, name: string) => page.getByRole("region", { name, exact: true });

/**
 * `scene` is spread last, so a test can replace the root, the stage or the script. The first ops
 * go through the same `edit` as later ones, which fails the test at once when the hub refuses.
 * Without ops nothing is written, and the page starts with an empty Brief.
 */
async function openBrief(ops: BriefOp[] = [], scene: Scene = {}) {
  const bench = await openWorkbench({ root: scratch(), stage: "brief", script: { turns: [[]] }, ...scene });
  const file = join(bench.root, ".gavrovesk/brief.json");
  const edit = async (...ops: BriefOp[]) =>
    expect(await bench.ask("brief.edit", { projectId: bench.projectId, ops })).toMatchObject({ ok: true });
  if (ops.length > 0) await edit(...ops);
  return { ...bench, file, edit, onDisk: (): Brief => JSON.parse(readFileSync(file, "utf8")) };
}

// A single note is edited throughout. Its id, `power`, comes from the title typed first and stays
// when the title becomes “Power budget”.
test("the person never conflicts with themselves, and decides where they do with somebody else", async () => {
  const { page, edit, onDisk } = await openBrief([{ op: "summary", text: "A sensor." }]);
  const notes = section(page, "Notes");
  const text = field(notes, "Note");
  const banner = page.getByRole("alert").filter({ hasText: "power changed elsewhere" });
  const noteIs = (note: object) => expect.poll(() => onDisk().notes[0]).toMatchObject(note);

  await button(notes, "Add").click();
  // Typed without a click on a field, so Add must have put the focus into the title. The line
  // break is sent as Enter.
  await page.keyboard.type("Power\n");
  await text.fill("From USB.");
  await noteIs({ text: "From USB." });
  await page.getByText("Saved", { exact: true }).waitFor();
  // The title is left unsaved when the text is changed. Both must reach the file, and neither may
  // be taken for somebody else's change.
  await field(notes, "Title").fill("Power budget");
  await page.getByText("Unsaved", { exact: true }).waitFor();
  await text.fill("From USB-C.");
  await noteIs({ title: "Power budget", text: "From USB-C." });
  await page.getByText("Saved", { exact: true }).waitFor();

  // A title that is taken back while it is on its way.
  await holdBack(page, "brief.edit");
  // The save of “Supply” is held back while the title is set to “Power budget” again. The page
  // must not take the old title for saved already, or “Supply” would stay in the file.
  for (const title of ["Supply", "Power budget"]) await enter(field(notes, "Title"), title);
  await release(page);
  await page.getByText("Saved", { exact: true }).waitFor();
  await noteIs({ title: "Power budget" });

  // Nothing of it is unsaved, so it follows, and the caret with it.
  await text.press("Control+Home");
  // The caret stands at the start when the text is replaced from outside. The words typed next
  // must land in front of the new text, which shows that the caret was not moved to the end.
  await edit({ op: "note", id: "power", text: "From USB-C or a battery." });
  await expect.poll(() => text.inputValue()).toBe("From USB-C or a battery.");
  await page.keyboard.type("Power: ");
  await noteIs({ text: "Power: From USB-C or a battery." });
  await page.getByText("Saved", { exact: true }).waitFor();

  // Makes a conflict that does not depend on timing. The page's save is held, the other edit
  // reaches the hub first, and only then does the save go out, by now based on an old text. Call
  // it when the page says “Saved”, or an earlier save could be the one held.
  const clash = async (mine: string, theirs: string) => {
    await holdBack(page, "brief.edit");
    await text.fill(mine);
    await edit({ op: "note", id: "power", text: theirs });
    await release(page);
    await banner.waitFor();
  };
  await clash("Mine.", "Theirs.");
  await look(page, "brief-conflict");
  // The other side changes again while the question is open. The banner has to quote the newest
  // text, as that is what Keep mine replaces.
  await edit({ op: "note", id: "power", text: "Theirs, and more." });
  await banner.getByText("power changed elsewhere: “Theirs, and more.”", { exact: true }).waitFor();
  await button(banner, "Keep mine").click();
  await noteIs({ text: "Mine." });

  // The save made by Keep mine must be through before the next one is held.
  await page.getByText("Saved", { exact: true }).waitFor();
  await clash("Mine again.", "Theirs again.");
  await button(banner, "Use theirs").click();
  await notes.getByText("Theirs again.").waitFor();
  await page.getByText("Saved", { exact: true }).waitFor();
  await noteIs({ text: "Theirs again." });

  // A title asks only about a title.
  await button(page, "Edit title").click();
  await field(page, "Title").fill("Room sensor");
  // Title and text lie in the same `summary` of the file, yet a change to the text must neither
  // raise a question about the title nor be undone by saving it.
  await edit({ op: "summary", text: "A sensor for rooms." });
  await page.getByText("A sensor for rooms.").waitFor();
  await field(page, "Title").press("Enter");
  await page.getByRole("heading", { name: "Room sensor" }).waitFor();
  expect(onDisk().summary).toMatchObject({ title: "Room sensor", text: "A sensor for rooms." });

  // Without the page's timers, the pause that would save the text never comes.
  await button(section(page, "Summary"), "Edit").click();
  // The reload comes before the text was saved, so the page has to find the draft again by other
  // means than its memory. The reload also brings the real timers back.
  await page.evaluate("window.setTimeout = () => 0");
  await field(page, "Summary").fill("A sensor for meeting ro");
  await page.reload();
  await button(section(page, "Summary"), "Edit").click();
  expect(await field(page, "Summary").inputValue()).toBe("A sensor for meeting ro");
  await page.getByText("Unsaved").waitFor();
  // Going to another stage with the draft open has to save it.
  await page.getByRole("button", { name: /^Enclosure/ }).click();
  await expect.poll(() => onDisk().summary.text).toBe("A sensor for meeting ro");
});

// Three rounds on REQ-1: another field changed elsewhere, the same field changed and mine kept,
// the same field changed and theirs taken. Each round starts from what the one before saved.
test("what a form shows is what Save and Keep mine save, whatever somebody else changed meanwhile", async () => {
  const { page, edit, onDisk } = await openBrief([{ op: "requirement", text: "Two rooms.", note: "Ours" }]);
  const requirements = section(page, "Requirements");
  const open = () => button(requirements, "Edit REQ-1").click();
  const shows = (name: string, text: string) => expect.poll(() => field(page, name).inputValue()).toBe(text);
  // The form closes once its save went through, so the file can be read a single time, without a
  // poll.
  const saved = async (requirement: object) => {
    await field(page, "Requirement").waitFor({ state: "detached" });
    expect(onDisk().requirements[0]).toMatchObject(requirement);
  };
  await open();
  await field(page, "Requirement").fill("Three rooms.");
  // Nobody typed in Note here, so the open form takes over “Theirs” and Save keeps it. Only the
  // requirement's own text differs from the hub.
  await edit({ op: "requirement", id: "REQ-1", note: "Theirs" });
  await shows("Note", "Theirs");
  await button(requirements, "Save").click();
  await saved({ text: "Three rooms.", note: "Theirs" });

  await open();
  await field(page, "Requirement").fill("Four rooms.");
  // One edit does both: the text clashes with the typed “Four rooms.”, while Verification is
  // untouched in the form and simply follows.
  await edit({ op: "requirement", id: "REQ-1", text: "Five rooms.", verify: "Count them" });
  await shows("Verification", "Count them");
  await button(requirements, "Save").click();
  await page.getByText("REQ-1 changed elsewhere: “Five rooms.”", { exact: true }).waitFor();
  // The draft can still be changed while the question is open. Keep mine has to save “Six rooms.”,
  // which the form shows, and not the “Four rooms.” that was refused.
  await field(page, "Requirement").fill("Six rooms.");
  await button(page, "Keep mine").click();
  await saved({ text: "Six rooms.", verify: "Count them", note: "Theirs" });

  await open();
  await field(page, "Requirement").fill("Seven rooms.");
  await field(page, "Note").fill("Mine");
  await edit({ op: "requirement", id: "REQ-1", text: "Eight rooms." });
  await button(requirements, "Save").click();
  // Taking theirs settles the field in conflict and leaves the form open, so a second Save is
  // needed to write the note.
  await button(page, "Use theirs").click();
  // The note nobody else has changed.
  await shows("Requirement", "Eight rooms.");
  await shows("Note", "Mine");
  await button(requirements, "Save").click();
  await saved({ text: "Eight rooms.", note: "Mine" });
});

// The two halves differ: the summary saves itself once the hub is back, while a requirement waits
// in its form for Save.
test("what is typed while the hub is away is saved when it is back, and a refusal reads like a sentence", async () => {
  const { page, killHub, startHub, onDisk } = await openBrief([{ op: "summary", text: "A sensor." }], {
    restarts: true,
  });
  await button(section(page, "Summary"), "Edit").click();
  // The hub is gone before anything is typed, so the text cannot have been saved earlier.
  await killHub();
  await field(page, "Summary").fill("A sensor for two rooms.");
  await page.getByText("Not connected to the hub.").waitFor();
  await startHub();
  await expect.poll(() => onDisk().summary.text).toBe("A sensor for two rooms.");
  await page.getByText("Saved", { exact: true }).waitFor();

  await button(section(page, "Requirements"), "Add").click();
  await killHub();
  // Long enough for the hub to refuse it, which shows only at the second Save, as the first one
  // finds no hub.
  await field(page, "Requirement").fill("x".repeat(501));
  await button(section(page, "Requirements"), "Save").click();
  await page.getByText("Not connected to the hub.").waitFor();
  await startHub();
  await page.getByText("Not connected to the hub.").waitFor({ state: "detached" });
  // A form is sent by its own button only.
  await page.getByText("Unsaved", { exact: true }).waitFor();
  await button(section(page, "Requirements"), "Save").click();
  // The message has to start with the name of the field, “Text: ”, and not with raw error data.
  expect(await page.getByRole("alert").innerText()).toMatch(/^Text: /);
});

test("the person writes a Brief from nothing", async () => {
  const { page, onDisk } = await openBrief();
  // Waits until the button is gone, so the next step meets no open editor. It relies on one form
  // being open at a time, as two buttons named Save would make the click fail.
  const save = async () => {
    await button(page, "Save").click();
    await button(page, "Save").waitFor({ state: "detached" });
  };
  await page.getByRole("heading", { name: "Empty Brief" }).waitFor();
  await look(page, "brief-empty");
  await button(page, "Add requirement").click();
  // Escape closes the empty form, and the same button must then open it anew.
  await page.keyboard.press("Escape");
  await button(page, "Add requirement").click();
  await page.keyboard.type("Runs from USB");
  // Opening the further fields by keyboard has to move the focus on to the first of them, the
  // category.
  await button(page, "More fields").press("Enter");
  await page.locator("select[aria-label=Category]:focus").waitFor();
  await page.getByLabel("Priority").selectOption("Must");
  // Off to Enclosure and back with the form unsaved: the priority chosen must still be there.
  // “Must” is the label, “must” the value behind it.
  for (const name of [/^Enclosure/, /^Brief/]) await page.getByRole("button", { name }).click();
  expect(await page.getByLabel("Priority").inputValue()).toBe("must");
  await look(page, "brief-first");
  await save();
  // The focus goes back to what opened an editor, though that is drawn anew, and to what is beside a button that goes.
  const focused = (name: string) => button(page, name).and(page.locator(":focus")).waitFor();
  // Leaving by Escape and saving by Enter both have to return the focus.
  for (const key of ["Escape", "Enter"]) {
    await button(page, "Edit REQ-1").press("Enter");
    await field(page, "Requirement").press(key);
    await focused("Edit REQ-1");
  }
  await button(page, "Edit title").press("Enter");
  await page.keyboard.press("Escape");
  await focused("Edit title");

  await button(page, "Add function").click();
  // This first field gives the function its id, `buck`, which the power tree uses below.
  await page.keyboard.type("buck");
  await field(page, "Name").fill("3.3 V buck");
  // The same requirement twice, parted by a semicolon: the file must hold it once, as `["REQ-1"]`.
  await field(page, "Requirements").fill("REQ-1; REQ-1");
  await button(page, "Add need").click();
  await field(page, "Param").fill("Iout");
  await page.getByLabel("Check").selectOption("≥");
  // “1.5A” is no plain number, so Save stays disabled. “1,5” with a decimal comma is taken and
  // stored as 1.5; Max is left empty and becomes null.
  await field(page, "Min").fill("1.5A");
  expect(await button(page, "Save").isDisabled()).toBe(true);
  await look(page, "brief-function-editor");
  await field(page, "Min").fill("1,5");
  await save();

  await button(section(page, "Architecture"), "Add").click();
  // Writes the diagram's source from the functions entered so far, here an input feeding the buck.
  await button(page, "Power tree").click();
  const source = await field(page, "Mermaid source").inputValue();
  await page.locator(".drawing").getByText("3.3 V buck").waitFor();
  // The source has three lines, so the broken arrow is the fourth, and the message must point
  // there. Putting the source back makes it possible to save again.
  await field(page, "Mermaid source").fill(`${source}\n  buck --> [`);
  await page.getByText(/^Line 4:\d+ · /).waitFor();
  expect(await button(page, "Save").isDisabled()).toBe(true);
  await look(page, "brief-diagram-editor");
  await field(page, "Mermaid source").fill(source);
  await save();

  await button(section(page, "Questions"), "Add").click();
  await page.keyboard.type("A battery?");
  await field(page, "Options").fill("Yes\nNo");
  await save();
  await button(section(page, "Decisions"), "Add").click();
  await page.keyboard.type("USB only");
  await field(page, "Decision").fill("No battery, as Q-1 says.");
  await field(page, "Why").fill("Cheaper\nSmaller");
  // Links are parted by a comma and name items by id; the button for Q-1 that is clicked further
  // down comes from here.
  await field(page, "Links").fill("Q-1, REQ-1");
  await save();
  await button(page, "Why").click();
  await look(page, "brief-decisions");
  await button(page, "Accept").click();
  // “No” is one of the two options given to Q-1, so this click answers the question.
  await button(page, "No").click();
  await button(page, "Answers to chat").click();
  // The answers are put into the message box as a draft.
  await expect.poll(() => field(page, "Message").inputValue()).toBe("Answers:\nQ-1: No");
  await button(section(page, "Decisions"), "Q-1").first().click();
  await page.locator("#brief-item-Q-1").waitFor();
  await look(page, "brief-answered");

  // Extra properties are ignored, but arrays must have the same length: one item of each kind, so
  // the cancelled form has left no second requirement.
  expect(onDisk()).toMatchObject({
    requirements: [{ text: "Runs from USB", priority: "must", status: "proposed" }],
    functions: [{ id: "buck", requirements: ["REQ-1"], needs: [{ param: "Iout", op: ">=", min: 1.5, max: null }] }],
    diagrams: [{ id: "power", mermaid: 'flowchart TD\n  vin["Input"]\n  vin -->|"VIN"| buck["3.3 V buck"]' }],
    decisions: [{ status: "accepted", rationale: "Cheaper\nSmaller" }],
    questions: [{ status: "answered", answer: "No" }],
  });
});

test("a past revision and a broken file are read-only, and both can be restored", async () => {
  const { page, edit, file, onDisk, root } = await openBrief([{ op: "summary", text: "First." }]);
  writeFileSync(join(root, "a.kicad_pro"), "{}");
  // Answers at once without waiting, so a change that is still on its way has to be polled for.
  const editable = () => button(page, "Edit title").isVisible();
  await edit({ op: "summary", text: "Second." });
  await page.getByText("Second.").waitFor();

  await button(page, "History").click();
  // A named version is one of the design, which this list leaves out at first.
  await button(page, "Name current version").click();
  await field(page, "Version name").fill("First look");
  await look(page, "brief-naming");
  await page.keyboard.press("Enter");
  await page.getByText("“First look”").waitFor();
  // The newest entry stands on top, so the last one about the summary is revision 1. Its place is
  // measured before the click, since showing an old revision must not shift the list under the
  // pointer.
  const first = page
    .getByRole("complementary", { name: "History" })
    .getByRole("button", { name: /summary/i })
    .last();
  const place = await first.boundingBox();
  await first.click();
  const time = /\d+:\d+/.exec(await first.innerText())![0];
  const revision = page.locator(".notice", { hasText: new RegExp(`^Rev 1 · .* ${time}.* · Person`) });
  await page.getByText("First.").waitFor();
  expect(await first.boundingBox()).toEqual(place);
  expect(await editable()).toBe(false);
  await look(page, "brief-revision");
  // Lower than the Brief is long.
  await page.setViewportSize({ width: 600, height: 600 });
  await look(page, "brief-revision-narrow");
  // In the small window the top of the history must still be in view.
  expect((await page.getByRole("complementary", { name: "History" }).boundingBox())!.y).toBeLessThan(600);
  await button(revision, "Restore").click();
  await page.setViewportSize({ width: 1440, height: 900 });
  await expect.poll(editable).toBe(true);
  expect(onDisk().summary.text).toBe("First.");
  const toast = (text: RegExp) => page.locator(".toast", { hasText: text });
  // A toast names the revision whose content came back. Restoring revision 1 makes revision 3 with
  // “First.”, Undo makes 4 with the “Second.” of revision 2, and Redo makes 5 with the “First.” of
  // revision 3.
  await button(toast(/^Restored · Brief rev 1 · /), "Undo").click();
  await button(toast(/^Undone · Brief rev 2 · /), "Redo").click();
  await toast(/^Restored · Brief rev 3 · /).waitFor();
  expect(onDisk().summary.text).toBe("First.");
  const restore = button(page.getByRole("complementary", { name: "History" }), "Restore").first();
  // The first click only brings up the warning, and the file must be unchanged after it. The
  // second click restores revision 4, so “Second.” is back.
  await restore.click();
  await page.getByText("The whole Brief goes back").waitFor();
  expect(onDisk().summary.text).toBe("First.");
  await restore.click();
  await expect.poll(() => onDisk().summary.text).toBe("Second.");
  await button(toast(/^Restored · Brief rev 4 · /), "Undo").click();
  await expect.poll(() => onDisk().summary.text).toBe("First.");

  // A lone brace is not valid JSON. The file is changed behind the hub's back, and the page must
  // notice without a reload.
  writeFileSync(file, "{");
  await page.getByText("brief.json invalid").waitFor();
  expect(await editable()).toBe(false);
  await look(page, "brief-invalid");
  await button(page, "Restore last valid").click();
  await expect.poll(editable).toBe(true);

  // A deleted file is a case of its own with its own notice, and Restore has to write it again
  // with the last content.
  rmSync(file);
  await button(page.locator(".notice", { hasText: "brief.json missing" }), "Restore").click();
  await page.getByText("brief.json missing").waitFor({ state: "detached" });
  expect(onDisk().summary.text).toBe("First.");

  // Reading the clipboard from the page needs this permission first. The copy may finish after the
  // click, hence the poll.
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await button(page, "Export").click();
  await page.getByRole("menuitem", { name: "Copy as Markdown" }).click();
  await expect.poll(() => page.evaluate("navigator.clipboard.readText()")).toContain("First.");
});
