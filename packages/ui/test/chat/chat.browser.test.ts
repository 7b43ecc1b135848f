/*
 * Drives the workbench in a real browser, with agents that mostly play a script, and checks what
 * the chat shows and what happens to the project's files. A test opens a workbench with its
 * script, sends a message through the composer, and waits for cards, toasts and badges, which also
 * keeps it in step with the page. Where the order of events matters, hub requests are held back
 * and released, a KiCad editor is opened on the sheet, or the hub is killed and started again.
 * Some steps go to the hub directly through `ask`, as if they came from elsewhere than the page.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect, onTestFinished, test, vi } from "vitest";
import { look, openWorkbench } from "../../../../testing/browser.js";
import { openEditor, scratch } from "../../../../testing/kicad.js";
import { installPrograms } from "../../../hub/test/agents/programs.js";
import { SENSOR } from "../../../hub/test/library/fixtures.js";
import { holdBack, release } from "../analysis/page.js";

/**
 * The name has to match whole. Without that "Layout" would also find "Layout None", and the first
 * test tells a project with a board from one without by that difference.
 */
const button = (page: Page | Locator, name: string) => page.getByRole("button", { name, exact: true });
const composer = (page: Page) => page.getByRole("textbox", { name: "Message" });
/**
 * Messages that are queued or still on their way are left out, so the list holds only what has
 * become part of the chat.
 */
const said = (page: Page) => page.locator(".said:not(.queued, .sending) > p").allTextContents();

async function say(page: Page, text: string): Promise<void> {
  await composer(page).fill(text);
  await page.locator(".send:enabled").waitFor();
  await page.keyboard.press("Enter");
}

/** Goes there with the Tab key and the arrows of a switch, and presses Enter. */
async function pressByKeyboard(target: Locator): Promise<void> {
  const { keyboard } = target.page();
  const focused = () => target.evaluate((element) => element === document.activeElement);
  // Tabs of one switch are reached by arrow keys, so once the focus is on a neighbour in the same
  // parent, the arrow is pressed instead of Tab.
  const besideIt = () =>
    target.evaluate((tab) => tab.role === "tab" && tab.parentElement!.contains(document.activeElement));
  for (let presses = 0; !(await focused()); presses++) {
    // Turns a control that can't be reached into an error that names it, instead of a loop without
    // end.
    if (presses === 100) throw new Error(`The keyboard does not reach ${target}.`);
    await keyboard.press((await besideIt()) ? "ArrowRight" : "Tab");
  }
  await target.press("Enter");
}

/** The supply's script with the first call of each of these tools only. With GAVROVESK_ROUNDS it is played whole. */
function supplyWith(tools: string[]): object | string {
  if (process.env.GAVROVESK_ROUNDS) return "supply.json";
  const file = new URL("../../../../testing/agents/supply.json", import.meta.url);
  const steps: { tool?: string }[] = JSON.parse(readFileSync(file, "utf8")).turns[0];
  // The first step is kept whatever it is. The calls follow in the order of `tools`, not in that
  // of the script.
  return { turns: [[steps[0], ...tools.map((name) => steps.find(({ tool }) => tool === name))]] };
}

// The run by mouse plays all three tools and takes the pictures. The run by keyboard only makes
// the project, so the checks of the board and the review are skipped there.
test.each([
  ["mouse", (target: Locator) => target.click(), ["project_create", "sch_edit", "pcb_edit"]],
  ["keyboard", pressByKeyboard, ["project_create"]],
])("an agent designs a supply in an empty folder, and Undo takes it away (%s)", async (hand, press, tools) => {
  const { page, home } = await openWorkbench({ script: supplyWith(tools) });
  const shot = (name: string) => hand === "mouse" && look(page, name);
  const root = join(home, "supply");
  mkdirSync(root);
  await shot("welcome");

  await press(button(page.getByRole("main"), "Open folder…"));
  await button(page, "supply").waitFor();
  await shot("open-folder");
  // A path that leads nowhere can be corrected.
  await page.getByRole("textbox", { name: "Folder" }).fill("~/suply");
  await press(button(page, "Open"));
  await page.getByText(`Not a folder: ${join(home, "suply")}`).waitFor();
  await press(button(page, "supply"));
  await button(page, "Up").waitFor();
  await press(button(page, "Open"));
  await button(page, "Layout None").waitFor();
  await shot("new-project");

  await press(button(page, "New Plan chat"));
  await page.getByRole("tab", { name: "Plan", selected: true }).waitFor();
  // The new chat has to put the focus into the composer by itself, since the text is typed without
  // clicking there.
  await composer(page).and(page.locator(":focus")).waitFor();
  await page.keyboard.type("Design a 3.3 V supply on a small board.");
  await press(page.getByRole("tab", { name: "Agent" }));
  await press(button(page, "Send"));

  await button(page, "Undo").waitFor();
  // The button was "Layout None" before the turn; the bare name means that there is a board by
  // now.
  await button(page, "Layout").waitFor();
  await page.getByText("I make the project and draw the supply.").waitFor();
  await press(page.locator(".tools > button").last());
  await page.locator(".tools .call").first().waitFor();
  if (tools.includes("pcb_edit")) {
    await page.locator(".card-line", { hasText: /^Design\d+ steps/ }).waitFor();
    await page
      .locator(".card-line", { hasText: /^Board step.*, Unconnected 0 → \d/ })
      .first()
      .waitFor();
  }
  await shot("turn");
  if (tools.includes("sch_edit")) {
    // The chat began without a schematic to compare with.
    const main = page.getByRole("main");
    await press(page.getByRole("button", { name: /^Review/ }));
    await press(main.getByRole("tab", { name: "Bill of materials" }));
    await press(button(main, "Generate").last());
    await main
      .getByText(/^Added · 10u/)
      .first()
      .waitFor();
  }

  await press(button(page, "Undo"));
  await page.getByText(/^Undone · \d+ files/).waitFor();
  await button(page, "Layout None").waitFor();
  await button(page.locator(".turn-end"), "Redo").waitFor();
  // Only schematics and boards are looked for, so other files may stay in the folder.
  expect(readdirSync(root).filter((name) => /\.kicad_(sch|pcb)$/.test(name))).toEqual([]);
  await shot("undone");
});

test("a turn's cards lead to the sheet that it changed, and its steps are named by their calls", async () => {
  const place = { op: "place", lib: "Device:R", at: [25.4, 25.4] };
  const rails = { title: "Rails", kind: "high-current", nets: ["GND"], layers: ["F.Cu"], reason: "The widest first" };
  // The three calls reach different places: the layout plan, one sheet of several, and a part's
  // value. The cards and the two kinds of Undo are told apart by them.
  const turn = [
    { tool: "layout_edit", input: { ops: [{ op: "step", ...rails }] } },
    { tool: "sch_edit", input: { sheet: "pic_sockets.kicad_sch", ops: [place] } },
    { tool: "part_swap", input: { ref: "C6", value: "470nF", apply: true } },
  ];
  const { page } = await openWorkbench({ demo: "pic_programmer", stage: "enclosure", script: { turns: [turn] } });
  await page.getByRole("tab", { name: "Agent" }).click();
  await say(page, "Change C6");
  await button(page, "Undo").waitFor();
  await page.locator(".agent-pane").getByText("100nF → 470nF").waitFor();
  await button(page.locator(".agent-pane"), "Compare").click();
  await page.getByText("1 changed", { exact: true }).waitFor();
  await page.getByRole("button", { name: /^Schematic/ }).click();
  // The stage opens on the sheet that the turn edited, though nobody chose it.
  expect(await page.getByRole("combobox", { name: "Sheet" }).inputValue()).toBe("pic_sockets.kicad_sch");
  await button(page, "History").click();
  await button(page, "2").click();
  await page.getByText(/^2 · /).waitFor();
  // A step that ended up without a name of its call would be listed under this general text.
  expect(await page.getByText("End of reply").count()).toBe(0);

  // An older version that is left open doesn't pass for what a card shows.
  await page.getByText("1 · Placing a part").click();
  await button(page, "Step 1 · Placing a part").waitFor();
  await button(page.locator(".card", { hasText: "Design" }), "View").click();
  await page.getByText("Your files", { exact: true }).waitFor();
  // The card compares with the state from before its turn, and not with the older version that was
  // open a moment ago.
  expect(await page.getByRole("combobox", { name: "Compare with" }).inputValue()).toMatch(/^before:turn-/);
  await button(page.locator(".card", { hasText: "1 step" }), "View").click();
  await page.locator(".plan").getByText("RS-1 Rails").waitFor();

  // The layout plan has an Undo of its own.
  await button(page.locator(".turn-end"), "Undo").click();
  await page.locator(".turn-end").getByText("Design reverted", { exact: true }).waitFor();
  await page.locator(".card", { hasText: "C6" }).getByText("Reverted", { exact: true }).waitFor();
  await look(page, "turn-design-reverted");
  // The turn's Undo has reverted the files, but the step in the plan is still there.
  await page.locator(".plan").getByText("RS-1 Rails").waitFor();

  // Where the chat covers the stage, it gives way to what a card shows, also on the stage that is open.
  await page.setViewportSize({ width: 800, height: 900 });
  await button(page, "Chats").click();
  // Takes the pointer off the list, so that what is under it doesn't depend on where the last
  // click was.
  await page.mouse.move(0, 0);
  await page.getByTitle("Agent · 2 steps").waitFor();
  await page.locator(".agent-pane").getByText("Change C6").first().click();
  await button(page.locator(".card", { hasText: "1 step" }), "View").click();
  // The stage is already the right one here, so nothing but the closing of the pane shows that
  // View did something.
  await page.locator(".agent-pane").waitFor({ state: "detached" });
});

test("work that a Plan chat proposes assumes nothing that has been answered since", async () => {
  const question = { op: "question", text: "Which lamp?", for: "person" };
  const assumptions = ["The lamp is 12 V"];
  const turn = [
    { tool: "brief_edit", input: { ops: [question] } },
    { tool: "next_steps", input: { summary: "Draws the driver.", assumptions } },
  ];
  const { page, ask, projectId } = await openWorkbench({ demo: "ecc83", stage: "brief", script: { turns: [turn] } });
  await say(page, "Plan a lamp");
  const card = page.locator(".card", { hasText: "Draws the driver." });
  await card.getByText("The lamp is 12 V").waitFor();
  const answer = { op: "question", id: "Q-1", status: "answered", answer: "24 V" } as const;
  // The answer goes straight to the hub while the card is open, so the card has to follow without
  // a reload. Q-1 is the question that the first call of the turn asked.
  expect(await ask("brief.edit", { projectId, ops: [answer] })).toMatchObject({ ok: true });
  await card.getByText("The lamp is 12 V").waitFor({ state: "detached" });
  await button(card, "Start").click();
  // "Planned before" has to come right after the summary, so an assumption that was still passed
  // on between them would fail the match.
  await page.getByTitle(/^The person pressed Start on this work\.\nDraws the driver\.\nPlanned before/).waitFor();
});

test("a change that waits for KiCad says what is in its way, and where, for as long as that is so", async () => {
  const ops = [{ op: "set_fields", target: "R4", fields: { Value: "48K" } }];
  const script = { turns: [[{ tool: "sch_edit", input: { ops } }]] };
  const { page, root } = await openWorkbench({ demo: "ecc83", stage: "brief", script });
  const sheet = join(root, "ecc83-pp.kicad_sch");
  // With the sheet open in an editor the agent's edit isn't written but staged, which the whole
  // test rests on.
  const editor = await openEditor("eeschema", sheet);
  await page.getByRole("tab", { name: "Agent" }).click();
  await say(page, "Change R4");
  const card = page.locator(".card", { hasText: "Staged changes" });
  await card.getByText("waiting for KiCad").waitFor();

  // Each later state of the sheet is made from this text and not from the one before, so the
  // changes don't add up, and writing it back undoes them.
  const before = readFileSync(sheet, "utf8");
  const base = page.getByLabel("Compare with");
  const shown = () => base.locator("option:checked").textContent();
  await button(card, "View").click();
  await page.getByText("value 47K → 48K").waitFor();
  expect(await shown()).toBe("Staged start");

  // They show on what was saved since, which nobody has asked them to take back.
  await holdBack(page, "draft.preview");
  // Only the title changes, which the staged edit leaves alone. With the new preview held back,
  // the page still shows the old one and has to say what that lacks.
  writeFileSync(sheet, before.replace('(title "', '(title "New '));
  const lacking = "Without what was saved since; applying keeps what these changes leave alone";
  await page.getByText(lacking, { exact: true }).waitFor();
  await page.getByTitle(`${lacking}\nShow your files`).waitFor();
  await release(page);
  // Once the new preview is in, the comparison is with the files as they are now and no longer
  // with "Staged start".
  await expect.poll(shown).toBe("Your files");
  await page.getByText(lacking, { exact: true }).waitFor({ state: "detached" });
  await page.getByText("value 47K → 48K").waitFor();
  await look(page, "held-saved");

  // Finds the first value that follows the reference R4. The `s` flag lets the match run across
  // lines, and group 1 keeps everything up to the value.
  const value = /("Reference" "R4".*?"Value" ")[^"]*/s;
  // The pattern has a single group, so `$150K` is read as group 1 followed by 50K: the value
  // becomes 50K and the text before it stays.
  writeFileSync(sheet, before.replace(value, "$150K"));
  // The value that the edit was staged on was 47K and is 50K now, so the first Apply only reports
  // the change and leaves the decision to the person.
  await button(card, "Apply").click();
  await card.getByText("changed meanwhile").waitFor();
  await button(page.locator(".toast"), "View changes").waitFor();
  await look(page, "held-changed");
  await button(card, "View").click();
  // The board still has the old value.
  await page.getByText("value 50K → 48K").waitFor();

  // Nobody can apply it now.
  writeFileSync(sheet, before.replaceAll('"R4"', '"R9"'));
  await card.getByText(/ changed after staging \(R4\), and their parts are annotated anew: R4 is R9 now/).waitFor();
  await button(card, "Discard and redo").waitFor();
  await page.getByText(/^Without what was saved since\. Design files /).waitFor();
  await look(page, "held-conflict");

  // The person was asked about it, and is the one who applies it.
  writeFileSync(sheet, before);
  const apply = button(card, "Apply");
  await apply.waitFor();
  // The toast from before has to be gone, or the wait below could be met by an old one.
  await page.locator(".toast").waitFor({ state: "detached" });
  await apply.click();
  const stillOpen = page.locator(".toast", { hasText: "Open in KiCad" });
  await stillOpen.waitFor();
  // A killed editor can't remove its lock file, so the test does that below; until then the sheet
  // would still count as open.
  editor.kill("SIGKILL");
  // As an editor does that is closed: what a killed one leaves counts while any other test has an editor open.
  rmSync(join(root, "~ecc83-pp.kicad_sch.lck"));
  await stillOpen.waitFor({ state: "detached" });
  await apply.click();
  await page.getByText(/^Applied: /).waitFor();
  // The match ends with the value, so this reads what R4 has in the file and not just what the
  // page says.
  expect(value.exec(readFileSync(sheet, "utf8"))?.[0]).toMatch(/48K$/);

  // The sheet alone is copied back from before it, and the board keeps the value.
  writeFileSync(sheet, before);
  await page.getByText(/^Some of it taken back by the save of /).waitFor();
});

test("a new part's pictures that failed to come are asked for again", async () => {
  const turn = [{ tool: "part_make", input: SENSOR }];
  const { page } = await openWorkbench({ demo: "ecc83", stage: "brief", script: { turns: [turn] } });
  await page.getByRole("tab", { name: "Agent" }).click();
  await say(page, "Make the sensor");
  const card = page.locator(".card", { hasText: "New part" });
  const preview = button(card, "Preview");
  await preview.waitFor();
  await holdBack(page, "part.preview");
  await preview.click();
  // Released under another name the held requests fail, and both pictures say so in place of an
  // image.
  await release(page, "part.gone");
  await expect.poll(() => card.locator("figure p").allTextContents()).toEqual(["No preview", "No preview"]);
  // The first click closes the preview and the second opens it again, which has to ask anew
  // instead of keeping the failure.
  await preview.click();
  await preview.click();
  await card.getByAltText(/^Symbol of /).waitFor();
  await card.getByAltText(/^Footprint of /).waitFor();
});

test("while one chat's changes go in, another's don't look as if they did", async () => {
  const ops = [{ op: "set_fields", target: "R4", fields: { Value: "48K" } }];
  // Both chats stage the same edit, so their cards look alike and only the state of the Apply
  // button can tell them apart.
  const turns = [1, 2].map(() => [{ tool: "sch_edit", input: { ops } }]);
  const { page, root } = await openWorkbench({ demo: "ecc83", stage: "brief", script: { turns } });
  await openEditor("eeschema", join(root, "ecc83-pp.kicad_sch"));
  const apply = button(page.locator(".card", { hasText: "Staged changes" }), "Apply");
  for (const text of ["First", "Second"]) {
    await button(page, "New chat").click();
    await page.getByRole("tab", { name: "Agent" }).click();
    await say(page, text);
    // The next chat is begun only when this one's changes are staged and can be applied.
    await apply.and(page.locator(":enabled")).waitFor();
  }
  // Keeps the second chat's approval on its way, which leaves time to look at the first chat
  // meanwhile.
  await holdBack(page, "draft.approve");
  await apply.click();
  await apply.and(page.locator(":disabled")).waitFor();
  await button(page, "Chats").click();
  await page.locator(".agent-pane").getByText("First").first().click();
  await apply.and(page.locator(":enabled")).waitFor();
  await release(page);
  // The answer arrives while the first chat is open, so the toast has to name the chat that it
  // belongs to.
  await page.getByText(/^Chat “Second” · Open in KiCad/).waitFor();
});

test("the review of staged net classes has their impedance targets, which no version of the design holds", async () => {
  const target = { mode: "single", ohms: 60, tolerance: 0.1 };
  const row = { id: "grid", kind: "signal", kicad: "Grid", nets: ["Net-(P3-P1)"], width: 0.9, target, reason: "why" };
  // The class with its target is written into the layout plan first, and `netclasses` then takes
  // it to the board. The edit of R4 adds a change to the schematic that is open in the editor.
  const turn = [
    { tool: "sch_edit", input: { ops: [{ op: "set_fields", target: "R4", fields: { Value: "48K" } }] } },
    { tool: "layout_edit", input: { ops: [{ op: "class", ...row }] } },
    { tool: "pcb_edit", input: { ops: [{ op: "netclasses" }] } },
  ];
  const { page, root } = await openWorkbench({ demo: "ecc83", stage: "brief", script: { turns: [turn] } });
  await openEditor("eeschema", join(root, "ecc83-pp.kicad_sch"));
  await page.getByRole("tab", { name: "Agent" }).click();
  await say(page, "Control the grid's line");
  const card = page.locator(".card", { hasText: "Staged changes" });
  await card.getByText("waiting for KiCad").waitFor();
  await button(card, "View").click();
  // The dash stands for no target before. The 60 Ω come from the plan's row, since a comparison of
  // the design files alone would not have them.
  await page.getByText("Impedance targets: grid — → 60 Ω", { exact: true }).waitFor();
  await page.getByText("Grid added, Net-(P3-P1) — → Grid", { exact: true }).waitFor();
  await look(page, "staged-targets");
});

/** The repeat guard and the notice of a stalled turn go by the page's clock, and must not by the machine's speed. */
function stoppedClock(): void {
  // Only `Date.now` is stopped; timers in the page go on as usual.
  const now = Date.now();
  Date.now = () => now;
}

/**
 * One of the two tasks is completed, hence "Tasks 1/2" below. The last step never ends by itself,
 * so the turn runs until it is stopped.
 */
const HANGS = [
  { say: "I am at work." },
  {
    todos: [
      ["Read", "completed"],
      ["Route", "in_progress"],
    ],
  },
  { hang: "polite" },
];

test("a message queues behind a turn that hangs; Stop holds it, and Resume goes on", async () => {
  const { page } = await openWorkbench({
    root: scratch(),
    script: { turns: [HANGS, [{ say: "Done now." }]] },
    initScript: stoppedClock,
  });
  await say(page, "First");
  await page.getByRole("button", { name: /^Tasks 1\/2/ }).click();
  // The same text again, with no time gone by on the page's clock, is caught as a duplicate and
  // not queued.
  await say(page, "First");
  await page.getByText(/^Duplicate/).waitFor();
  await say(page, "Second");
  await page.getByText("Queued").waitFor();
  await look(page, "running");

  await button(page, "Stop").click();
  await page.getByText("Held").waitFor();
  await look(page, "stopped");
  await button(page, "Resume").click();
  await page.getByText("Done now.").waitFor();
  // Resume is sent as a message of its own, and "Second" is not among those that were said.
  expect(await said(page)).toEqual(["First", "Resume"]);
  await page.mouse.move(0, 0);
  // The message tells the agent which task was open when it was stopped, taken from the list in
  // the first turn.
  expect(await page.getByTitle(/^Resume the work/).getAttribute("title")).toContain("In progress: Route.");

  await button(page, "Chats").click();
  await button(page, "Rename").click();
  await page.getByLabel("Chat name").fill("Routing");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: /^Routing Done/ }).waitFor();
  await look(page, "chats");
});

test("a new chat runs in what the composer showed, and a message whose turn failed is no duplicate", async () => {
  // Stubbing PATH with its own value makes vitest remember it, so whatever is done to it
  // afterwards is undone when the test ends.
  vi.stubEnv("PATH", process.env.PATH);
  onTestFinished(() => void vi.unstubAllEnvs());
  installPrograms();
  const { page, ask } = await openWorkbench({ demo: "ecc83", stage: "nets" });
  const shown = page.getByRole("combobox", { name: "Model" }).locator("option:checked");
  const options = () => page.getByRole("combobox", { name: "Model" }).locator("option").allTextContents();
  // The models come in after the page has opened, so the list is polled before anything is chosen
  // from it.
  await expect.poll(options).toContain("Sonnet 5.6 (1M)");
  expect(await options()).toContain("Codex");

  // By then the one that the person has hidden is offered no more, but its provider's models still are.
  for (const [pick, hidden, runsIn] of [
    ["Opus 5.6", false, "Claude Code"],
    ["Codex", false, "Codex"],
    [null, true, "OpenCode"],
  ] as const) {
    await button(page, "New chat").click();
    // The agent is hidden after the new chat was opened, so the composer that is already on show
    // has to drop its models.
    if (hidden) await ask("settings.write", { settings: { agents: { claude: { hidden } } } });
    if (hidden) await expect.poll(options).not.toContain("Opus 5.6");
    if (pick) await page.getByRole("combobox", { name: "Model" }).selectOption({ label: pick });
    // Without a pick the new chat keeps the last choice, which is Codex from the round before.
    expect(await shown.textContent()).toBe(pick ?? "Codex");
    // This is the same model under another provider's name. It stays on offer when the agent is
    // hidden and runs in OpenCode.
    if (hidden) await page.getByRole("combobox", { name: "Model" }).selectOption({ label: "Claude Opus 5.6" });
    await say(page, `In ${runsIn}`);
    await page.locator(".meta .badge", { hasText: runsIn }).waitFor();
  }
  await page.getByText("Failed").first().waitFor();
  await say(page, "In OpenCode");
  // The same text stands there twice: the repeat guard lets it through because the first one's
  // turn has failed.
  await expect.poll(() => said(page)).toEqual(["In OpenCode", "In OpenCode"]);

  await button(page, "New chat").click();
  await page.getByRole("combobox", { name: "Model" }).selectOption({ label: "Big Pickle" });
  // A side chat about a net has no choice of its own here and has to start with the model that the
  // composer shows.
  await page.locator(".netlist tbody tr").first().click();
  await button(page, "Explain").click();
  await page
    .getByRole("region", { name: /^Chat about/ })
    .locator(".badge", { hasText: "Big Pickle" })
    .waitFor();
});

test("without an agent the empty chat column is folded, and a side chat tells where to get one", async () => {
  const { page } = await openWorkbench({ demo: "ecc83", stage: "nets" });
  await page.locator(".agent-strip").waitFor();
  await page.locator(".netlist tbody tr").first().click();
  await button(page, "Explain").click();
  const chat = page.getByRole("region", { name: /^Chat about/ });
  await chat.getByText("No agent").waitFor();
  // Neither the folded column nor the side chat offers a field to write in, as nobody could
  // answer.
  expect(await composer(page).count()).toBe(0);
  await look(page, "no-agent");
  await button(chat, "Choose…").click();
  await page.getByRole("dialog").locator('[aria-current="page"]', { hasText: "Setup" }).waitFor();
});

test("a chat whose agent is removed stays open, with what was typed and the agent's name", async () => {
  const { page, ask, harness, killHub, startHub } = await openWorkbench({
    root: scratch(),
    script: { turns: [[{ say: "Hello." }]] },
    restarts: true,
  });
  const { agents } = await ask("agents.list", {});
  await composer(page).fill("First");
  for (const { id } of agents) await ask("agents.remove", { id });
  await page.locator(".agent-pane").getByText("No agent").waitFor();
  const { label, command, args } = agents.find(({ id }) => id === harness)!;
  await ask("agents.add", { custom: { label, command, args } });
  // The text has not been typed again: it outlasted the removal of the agent and is sent as it
  // was.
  await page.locator(".send:enabled").click();
  await page.getByText("Hello.").waitFor();
  await composer(page).fill("Second");
  await ask("agents.remove", { id: harness });
  // The wait begins first: after a while the page says more.
  await Promise.all([page.getByText("Connecting…").waitFor(), killHub()]);
  await page.getByText(/^The hub has ended/).waitFor();
  await startHub();
  await page.locator(".meta .badge", { hasText: "Stand-in" }).waitFor();
  // The draft has to survive both the removal of its agent and the restart of the hub.
  expect(await composer(page).inputValue()).toBe("Second");
  await say(page, "Second");
  await page.getByText(/^Stand-in was removed. Add it again in Settings › Agents, \d/).waitFor();
  await page.getByRole("alert").getByText("Stand-in was removed.").waitFor();
  // The message counts as said although no agent could take it, and the composer is emptied, so
  // the text isn't there twice.
  expect([await said(page), await composer(page).inputValue()]).toEqual([["First", "Second"], ""]);
  await look(page, "agent-removed");
  await button(page, "New chat").click();
  // The old chat still shows its agent's name, but a new one has none to offer.
  await page.locator(".agent-pane").getByText("No agent").waitFor();
});

test("Plan, chosen behind a queued message, outlasts a look at another project, and is only for its own chat", async () => {
  const gate = join(scratch(), "go");
  // The agent's first turn waits in a loop until the path exists, so the test decides when it
  // ends.
  const waits = [{ say: "Waiting." }, { run: `while [ ! -e ${gate} ]; do sleep 0.2; done` }];
  const { page, ask, projectId, harness } = await openWorkbench({
    root: scratch(),
    script: { turns: [waits, [{ say: "Second turn." }]] },
  });
  await ask("thread.create", { projectId, harness, title: "Other", mode: "direct" });
  const openChat = async (name: RegExp) => {
    await button(page, "Chats").click();
    await page.getByRole("button", { name }).click();
  };
  await page.getByRole("tab", { name: "Agent" }).click();
  await say(page, "First");
  await page.getByText("Waiting.").waitFor();
  await say(page, "Second");
  await page.getByText("Queued").waitFor();
  // The mode is changed while the first turn is still running and the second message is queued, so
  // it can't take effect at once and has to be remembered.
  await page.getByRole("tab", { name: "Plan" }).click();
  const { projectId: elsewhere } = await ask("project.add", { root: scratch() });
  const project = page.getByRole("combobox", { name: "Project", exact: true });
  await project.selectOption(elsewhere);
  await page.getByText("Waiting.").waitFor({ state: "detached" });
  await project.selectOption(projectId);
  await page.getByText("Waiting.").waitFor();
  // Another chat is open when the turn ends, so the choice must be applied to the chat it was made
  // in and not to the one on show.
  await openChat(/^Other/);

  // A directory will do, since the loop only asks whether the path exists.
  mkdirSync(gate);
  await button(page, "Chats").click();
  await page.locator('.item[title^="Plan"]', { hasText: /First.*Done/ }).waitFor();
  // This chat was made in the direct mode, which the page calls Agent, and it must not have taken
  // over the Plan of its neighbour.
  expect(await page.locator(".chat-list .item", { hasText: "Other" }).getAttribute("title")).toBe("Agent");
  await page.getByRole("button", { name: /^First/ }).click();
  await page.getByText("Second turn.").waitFor();
});

test("the page comes back by itself after the hub was killed in a turn, with every message once", async () => {
  // The reply has text before and after a call, so a part that was lost or shown twice after a
  // reload would be noticed.
  const turn = [{ say: "I am at work." }, { run: "true" }, { say: "It needs 10 µF" }, { hang: "polite" }];
  const { page, killHub, startHub } = await openWorkbench({
    root: scratch(),
    script: { turns: [turn] },
    restarts: true,
  });
  await say(page, "First");
  await page.getByText("It needs 10 µF").waitFor();
  // A page that comes in the middle of a reply has it from its beginning.
  await page.reload();
  await page.getByText("It needs 10 µF").waitFor();
  await killHub();
  await page.locator(".dock").getByText("Not connected", { exact: true }).waitFor();
  await say(page, "Second");
  await page.getByRole("alert").getByText("Not connected to the hub.").waitFor();
  // The message could not be sent, so its text stays in the composer.
  expect(await composer(page).inputValue()).toBe("Second");
  await page.getByRole("button", { name: /^Parts/ }).click();
  // Changing the stage takes the alert away, so the old failure doesn't follow the person around.
  await page.getByRole("alert").waitFor({ state: "detached" });
  await page.getByRole("button", { name: /^Brief/ }).click();
  await say(page, "Second");

  const note = page.getByText("Connected again. Your last action was not completed.");
  // The wait for the note begins before the hub does, as the note could be missed otherwise.
  await Promise.all([note.waitFor(), startHub()]);
  await page.getByText("Interrupted").waitFor();
  await button(page, "Chats").click();
  await page.getByText(/^Interrupted · /).waitFor();
  await button(page, "Chats").click();
  await page.getByText("Empty Brief").waitFor();
  // "Second" was tried twice without a hub, and neither try has left a message in the chat.
  expect(await said(page)).toEqual(["First"]);
  expect(await page.getByText("I am at work.").count()).toBe(1);
  // It never arrived, so it is no duplicate.
  await say(page, "Second");
  await expect.poll(() => said(page)).toEqual(["First", "Second"]);
});

test("a hostile reply runs nothing and fetches nothing, and an honest one gets its chips and diagram", async () => {
  // Each block tries a way of its own: raw HTML, a link that is a script, a picture from
  // elsewhere, and a diagram with both a picture and a script. They are mixed with plain
  // references, a table and a rule, which have to work all the same.
  const reply = [
    "R1 feeds `U2.3` from VCC, says [the maker](https://example.com/a). `constructor` is only a word.",
    '<script>window.ran = 1</script><img src="http://example.com/raw.png" onerror="window.ran = 1">',
    "[press](javascript:window.ran=1) ![picture](http://example.com/text.png)",
    "| Part | Job |\n|---|---|\n| U2 | Buffer |",
    '```mermaid\nflowchart LR\n R1[Resistor] -->|signal| B[Buffer] --> C@{ img: "http://example.com/node.png" }\n click B "javascript:window.ran=1"\n```',
    "---",
    "The small print.",
  ].join("\n\n");
  const { page, base, root } = await openWorkbench({
    demo: "pic_programmer",
    stage: "enclosure",
    script: { turns: [[{ say: reply }]] },
  });
  const fetched: string[] = [];
  // Notes only addresses outside the workbench. It listens on the whole context, so a page that a
  // link opened would count too.
  page.context().on("request", (request) => request.url().startsWith(base) || fetched.push(request.url()));
  await say(page, "Explain");
  // While the reply streams it has a diagram of its own, which goes with it.
  await button(page, "Details").waitFor();
  await page.getByRole("link").and(page.getByTitle("R1 · 10K")).waitFor();
  // What follows the rule in the reply is folded away, and Details brings it out.
  await button(page, "Details").click();
  await page.getByText("The small print.").waitFor();
  // The script link and the diagram's node are really clicked, because a script in them would not
  // run before that.
  await page.getByText("press").click();
  await page.locator(".drawing").getByText("Buffer").click();

  // The word `constructor` is a property that plain JavaScript objects inherit, so a careless
  // lookup by name would take it for a part. The chip for U2 comes from the table.
  expect(await page.locator(".reply .chip").allTextContents()).toEqual(["R1", "U2.3", "VCC", "U2"]);
  // The script link has no anchor at all, and the picture has become a link that is fetched only
  // if the person follows it.
  expect(await page.locator(".reply a").evaluateAll((links) => links.map((link) => link.getAttribute("href")))).toEqual(
    ["https://example.com/a", "http://example.com/text.png"],
  );
  expect([await page.evaluate("window.ran"), fetched]).toEqual([undefined, []]);

  // A chip gets into the composer in two ways, by a click with Shift and by dragging it onto the
  // chat.
  await button(page, "R1").click({ modifiers: ["Shift"] });
  await button(page, "VCC").dragTo(page.locator(".agent-pane > header"));
  await expect.poll(() => page.locator(".token").allTextContents()).toEqual(["R1 (10K)", "net VCC"]);
  await look(page, "reply");

  // After a new annotation both still mean the same part.
  const sheet = join(root, "pic_programmer.kicad_sch");
  // Swaps R1 and R8 in one pass: 9 − 1 is 8 and 9 − 8 is 1. Two replacements in a row would turn
  // both into the same. The closing quote keeps references such as R10 out, and both the property
  // and the instance's reference are changed.
  const swapped = (text: string) =>
    text.replace(/((?:"Reference"|\(reference) )"R([18])"/g, (_, head, n) => `${head}"R${9 - n}"`);
  writeFileSync(sheet, swapped(readFileSync(sheet, "utf8")));
  // The chip keeps the text of the reply, R1, but leads to the part that is R8 now.
  await button(page, "R1").and(page.getByTitle("R8 · 10K")).waitFor();
  // The token is renamed instead, since it stands for the part in a message that has yet to be
  // sent.
  await expect.poll(() => page.locator(".token").allTextContents()).toEqual(["R8 (10K)", "net VCC"]);
});
