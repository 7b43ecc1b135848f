// What a person has in hand stays: through other stages and projects, and when an agent points at something else.

import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { look, openWorkbench } from "../../../../testing/browser.js";
import { copyOf } from "../../../../testing/kicad.js";
import { holdBack, mayLeave, release } from "../analysis/page.js";
import { camera, openDesign, sharp } from "../design/page.js";

/**
 * The name is matched by its start, so a button may carry more text after it.
 */
const stage = (page: Page, name: string) =>
  page.getByRole("navigation", { name: "Stages" }).getByRole("button", { name: new RegExp(`^${name}`) });
const drawer = (page: Page, name: string) => page.getByRole("complementary", { name, exact: true });
/**
 * The composer and a side chat both have a field called Message, so the label of the surrounding
 * area tells them apart.
 */
const message = (page: Page, within: string) => page.getByLabel(within).getByRole("textbox", { name: "Message" });

// This is one long session on one page: later steps rely on the sheet, drawer, camera and
// half-written texts that earlier ones left behind.
test("views, texts and questions are as they were left, and an agent's pointer only offers to move", async () => {
  // One turn is scripted, but the test sends several messages and expects the pointer at R2 after
  // later ones too.
  const script = { turns: [[{ tool: "show", input: { targets: ["R2"] } }, { say: "There it is." }]] };
  const { page, ask } = await openDesign("layout", { demo: "pic_programmer", script });
  const sheet = page.getByRole("combobox", { name: "Sheet", exact: true });

  await stage(page, "Parts").click();
  const list = page
    .getByRole("main")
    .locator(".scroll")
    .filter({ has: page.getByRole("table") })
    .first();
  await page.getByRole("main").getByRole("button", { name: "U1", exact: true }).first().click();
  await drawer(page, "Inspector").waitFor();
  await list.evaluate((list) => list.scrollTo(0, 150));
  await stage(page, "Review").click();
  await stage(page, "Parts").click();
  // Polled, because the place may be restored a moment after the stage shows again.
  await expect.poll(() => list.evaluate((list) => list.scrollTop)).toBe(150);
  // Where that place is out of reach now, the list is left to what scrolls it next.
  await page.setViewportSize({ width: 1440, height: 500 });
  // A lower window leaves more to scroll, so the bottom reached at a height of 500 lies beyond
  // what the list can reach at 900.
  await list.evaluate((list) => list.scrollTo(0, list.scrollHeight));
  await stage(page, "Review").click();
  await page.setViewportSize({ width: 1440, height: 900 });
  await stage(page, "Parts").click();
  // Adding an element and waiting a frame gives anything that watches the list for growth a chance
  // to act. A restore still pending from the earlier visit would then pull the list away from 20.
  await list.evaluate(async (list) => {
    list.scrollTo(0, 20);
    list.append(document.createElement("i"));
    await new Promise(requestAnimationFrame);
    list.lastChild!.remove();
  });
  expect(await list.evaluate((list) => list.scrollTop)).toBe(20);
  await stage(page, "Schematic").click();
  await drawer(page, "Inspector").waitFor();
  await sheet.selectOption({ label: "pic_sockets" });
  await sharp(page);
  const zoomIn = page.getByRole("main").getByRole("button", { name: "Zoom in", exact: true });
  await zoomIn.click();
  const { zoom } = await camera(page);
  // Each click of a quick series counts there.
  await zoomIn.dblclick();
  const zoomed = await camera(page);
  // Two steps of 1.3 multiply to 1.69. If the second click were lost, the ratio would stay at 1.3.
  expect(zoomed.zoom / zoom).toBeCloseTo(1.3 ** 2);
  // History is opened on the Schematic and 3D on the Layout, and other stages are visited before
  // each is looked at again. So what is open has to be kept for each stage by itself.
  await page.getByRole("main").getByRole("button", { name: "History", exact: true }).click();
  await stage(page, "Layout").click();
  await page.getByRole("tab", { name: "3D", exact: true }).click();
  await stage(page, "Review").click();
  await stage(page, "Layout").click();
  await page.getByRole("tab", { name: "3D", exact: true, selected: true }).waitFor();
  await stage(page, "Schematic").click();
  await drawer(page, "History").waitFor();
  // The label is read from the selected option, since the value of a select need not be the text
  // it shows.
  expect(await sheet.evaluate((select: HTMLSelectElement) => select.selectedOptions[0]?.label)).toBe("pic_sockets");
  await expect.poll(() => camera(page)).toEqual(zoomed);
  const name = page.getByRole("textbox", { name: "Version name", exact: true });
  await drawer(page, "History").getByRole("button", { name: "Name current version", exact: true }).click();
  // The name is filled in but not submitted, so it exists only in the open form when the stage
  // changes.
  await name.fill("Before the pull-up");
  await stage(page, "Review").click();
  await stage(page, "Schematic").click();
  expect(await name.inputValue()).toBe("Before the pull-up");

  // A question about U1 is half written when the agent points at R2.
  await page.getByRole("tab", { name: "Inspector", exact: true }).click();
  await page.getByRole("main").getByRole("button", { name: "Explain", exact: true }).click();
  await message(page, "Chat about U1").fill("Does it need a pull");
  await message(page, "Agent").fill("Where is the pull-up?");
  // `fill` leaves the focus in the composer, so Enter sends the message from there and not from
  // the side chat.
  await page.keyboard.press("Enter");
  await page.getByText("There it is.").waitFor();
  const offer = page.getByRole("button", { name: "Show R2", exact: true });
  await offer.waitFor();
  await look(page, "desk-offer");
  expect(await message(page, "Chat about U1").inputValue()).toBe("Does it need a pull");
  // The pointer is followed only now, at the person's own click, and the inspector turns from U1
  // to R2.
  await offer.click();
  await drawer(page, "Inspector").getByRole("button", { name: "R2", exact: true }).first().waitFor();

  // A form that was left open for R2 takes no keys from the composer when the agent turns to it.
  await page.getByRole("main").getByRole("button", { name: "Replace…", exact: true }).click();
  const search = drawer(page, "Inspector").getByRole("textbox", { name: "Search", exact: true });
  await search.fill("R_");
  await stage(page, "Review").click();
  await message(page, "Agent").fill("Where is it?");
  await page.keyboard.press("Enter");
  // Keys are typed on both sides of the moment the form comes back, and they go to whatever has
  // the focus. Had the search field taken it, " what" would end up behind "R_".
  await page.keyboard.type("And");
  await search.waitFor();
  await page.keyboard.type(" what");
  expect([await message(page, "Agent").inputValue(), await search.inputValue()]).toEqual(["And what", "R_"]);

  // A pointer does not take the field from somebody who calculates.
  await stage(page, "Layout").click();
  await page.getByRole("main").getByRole("button", { name: "Impedance", exact: true }).click();
  await page.getByRole("main").getByRole("tab", { name: "Calculator", exact: true }).click();
  const width = page.getByRole("main").getByRole("textbox", { name: "W", exact: true });
  await width.focus();
  const threadId = new URLSearchParams(new URL(page.url()).hash.slice(1)).get("t")!;
  // The turn is sent with `ask` and not through the composer, because typing there would itself
  // take the focus from the field under test. The chat's id comes from the page's address.
  await ask("turn.send", { threadId, text: "And now?" });
  await offer.waitFor();
  expect(await width.evaluate((field) => field === document.activeElement)).toBe(true);

  // In a narrow window the chat covers the stage, and an agent that turns to another one does not fold it.
  await page.setViewportSize({ width: 800, height: 900 });
  await stage(page, "Review").click();
  await page.locator(".agent-strip").click();
  await message(page, "Agent").fill("And once more?");
  await page.keyboard.press("Enter");
  await message(page, "Agent").fill("And what");
  // The address shows that the agent's pointer has already moved the stage, so the check after it
  // does not pass merely because nothing has happened yet.
  await expect.poll(() => page.evaluate("location.hash")).toContain("s=schematic");
  expect(await message(page, "Agent").inputValue()).toBe("And what");
  await page.setViewportSize({ width: 1440, height: 900 });

  // A suggestion takes the composer for as long as it takes to send it.
  await page.getByRole("button", { name: "New chat", exact: true }).click();
  await message(page, "Agent").fill("And what about");
  await page.locator(".agent-pane .start button").first().click();
  // Enter must wait until the suggestion has replaced the text, or the person's own words would be
  // sent instead.
  await expect.poll(() => message(page, "Agent").inputValue()).not.toBe("And what about");
  await page.keyboard.press("Enter");
  await expect.poll(() => message(page, "Agent").inputValue()).toBe("And what about");

  // It waits, too, while another project shows.
  const { projectId } = await ask("project.add", { root: copyOf("ecc83") });
  const project = page.getByRole("combobox", { name: "Project", exact: true });
  const first = await project.inputValue();
  await project.selectOption(projectId);
  // The composer is empty in the project just added, so a text belongs to its project and does not
  // travel along with the selection.
  await expect.poll(() => message(page, "Agent").inputValue()).toBe("");
  await project.selectOption(first);
  await expect.poll(() => message(page, "Agent").inputValue()).toBe("And what about");
  await stage(page, "Parts").click();
  await page.getByRole("main").getByRole("button", { name: "U1", exact: true }).first().click();
  await expect.poll(() => message(page, "Chat about U1").inputValue()).toBe("Does it need a pull");

  // The browser asks before it goes with the page.
  const asked = page.waitForEvent("dialog");
  await page.evaluate("void setTimeout(() => location.reload())");
  const question = await asked;
  expect(question.type()).toBe("beforeunload");
  // Dismissing keeps the page, so the text must still be in its field.
  await question.dismiss();
  expect(await message(page, "Chat about U1").inputValue()).toBe("Does it need a pull");
});

test("texts about a part that has gone, or whose side chat has moved, go on in the composer", async () => {
  // The first turn answers and ends. The second hangs, which keeps the Stop button there to be
  // pressed further down.
  const script = { turns: [[{ say: "It pulls up." }], [{ hang: "polite" }]] };
  const { page, root } = await openWorkbench({ demo: "pic_programmer", stage: "parts", script });
  const main = page.getByRole("main");
  // A locator is resolved anew at each use, so this one keeps working when the page replaces the
  // field or shows another chat.
  const composer = message(page, "Agent");
  const inspect = (part: string) => main.getByRole("button", { name: part, exact: true }).first().click();
  const comment = main.getByRole("textbox", { name: "Comment", exact: true });

  await inspect("R2");
  await main.getByRole("button", { name: "Explain", exact: true }).click();
  // Nobody has typed the question that waits there.
  await expect.poll(() => message(page, "Chat about R2").inputValue()).toBe("Explain R2");
  expect(await mayLeave(page)).toBe(true);
  // A question that did not go waits behind what was typed since, with its instructions.
  const instructions = main.getByText("Instructions", { exact: true });
  // The request is held so that "And" can be typed while the question is still on its way. Only
  // then is it refused.
  await holdBack(page, "thread.create");
  await page.keyboard.press("Enter");
  await page.keyboard.type("And");
  await release(page, "thread.refuse");
  await page.getByRole("alert").waitFor();
  // The typed text has the field to itself, without the instructions that belong to the question.
  // Emptying the field brings both back.
  expect([await message(page, "Chat about R2").inputValue(), await instructions.count()]).toEqual(["And", 0]);
  await message(page, "Chat about R2").fill("");
  await instructions.waitFor();
  expect(await message(page, "Chat about R2").inputValue()).toBe("Explain R2");
  await page.keyboard.press("Enter");
  await page.getByText("It pulls up.").waitFor();
  await message(page, "Chat about R2").fill("To which voltage?");
  await main.getByRole("button", { name: "Open in Chats", exact: true }).click();
  await expect.poll(() => composer.inputValue()).toBe("To which voltage?");
  // It was meant for that chat, so no other gets it.
  const newChat = page.getByRole("button", { name: "New chat", exact: true });
  await newChat.click();
  const open = page.getByRole("button", { name: "Open chat", exact: true });
  await open.waitFor();
  expect(await composer.inputValue()).toBe("");
  await open.click();
  await expect.poll(() => composer.inputValue()).toBe("To which voltage?");

  // A Resume that fails leaves what is attached.
  await composer.press("Enter");
  await page.getByRole("button", { name: "Stop", exact: true }).click();
  const resume = page.getByRole("button", { name: "Resume", exact: true });
  await resume.waitFor();
  // With the chat open, Explain fills the composer itself. Clearing the text afterwards leaves
  // only the attached instructions, which is what the failing Resume must not lose.
  await main.getByRole("button", { name: "Explain", exact: true }).click();
  await expect.poll(() => composer.inputValue()).toBe("Explain R2");
  await composer.fill("");
  await holdBack(page, "turn.send");
  await resume.click();
  await release(page, "turn.refuse");
  await resume.waitFor();
  // The click doubles as the check: it would time out if the instructions had gone with the failed
  // request.
  await page.getByRole("button", { name: "Remove instructions", exact: true }).click();
  expect(await composer.inputValue()).toBe("");

  // A message that fails comes back in its own chat, also in one that was made for it.
  const sendInVain = async (text: string, meanwhile?: () => Promise<void>) => {
    await composer.fill(text);
    await holdBack(page, "turn.send");
    await composer.press("Enter");
    await page.waitForFunction("'release' in window");
    await meanwhile?.();
    await release(page, "turn.refuse");
  };
  // The person moves to a new chat before the refusal arrives. The text must not turn up there,
  // and it is found again in its own chat near the end of this test.
  await sendInVain("And which ground?", () => newChat.click());
  await open.waitFor();
  expect(await composer.inputValue()).toBe("");
  // This goes out from the new chat, so a chat is made for it before the turn is refused. The text
  // has to come back in that one.
  await sendInVain("What is U1?");
  await expect.poll(() => composer.inputValue()).toBe("What is U1?");
  await composer.fill("");

  await comment.fill("Too hot");
  for (const file of ["kicad_pcb", "kicad_sch"].map((type) => join(root, `pic_programmer.${type}`)))
    writeFileSync(file, readFileSync(file, "utf8").replaceAll('"R2"', '"R0"'));
  await drawer(page, "Inspector").getByText("Not found", { exact: true }).waitFor();
  // It is looked for again at each change.
  await holdBack(page, "part.inspect");
  // An added line end changes the file without touching any part, which is enough to have R2
  // looked for again.
  writeFileSync(join(root, "pic_programmer.kicad_sch"), "\n", { flag: "a" });
  await page.waitForFunction("'release' in window");
  // Typed while the lookup is held, so its answer arrives after the field has changed and must not
  // bring back the older text.
  await comment.fill("Too hot here");
  await release(page);
  await stage(page, "Review").click();
  await stage(page, "Parts").click();
  expect(await comment.inputValue()).toBe("Too hot here");
  await inspect("R0");
  // The comment was about R2, so it is not carried over to R0. It goes to the composer with the
  // old name in front, and the comment field is left empty.
  await expect.poll(() => composer.inputValue()).toBe("R2: Too hot here");
  expect(await comment.inputValue()).toBe("");
  await composer.fill("");
  // The composer is empty here, but "And which ground?" still waits in the other chat, and that
  // alone must hold the page. Once it is cleared at the end, the page may go.
  expect(await mayLeave(page)).toBe(false);
  // The chat that is opened while a message makes another one stays, without that message, and takes others.
  await newChat.click();
  await composer.fill("What is U2?");
  await holdBack(page, "thread.create");
  await composer.press("Enter");
  await page.waitForFunction("'release' in window");
  await open.click();
  await expect.poll(() => composer.inputValue()).toBe("And which ground?");
  // The send button has to be usable in this chat although the request that makes the other one is
  // still held.
  await page.locator(".send:enabled").waitFor();
  const address = page.url();
  expect(await page.getByText("What is U2?").count()).toBe(0);
  await release(page);
  await page.getByRole("button", { name: "Chats", exact: true }).click();
  await page.getByText("What is U2?").waitFor();
  // The new chat turns up in the list, but the page stays at the address it had, so a late answer
  // does not carry the person off.
  expect(page.url()).toBe(address);
  await page.getByRole("button", { name: "Chats", exact: true }).click();
  await composer.fill("");
  expect(await mayLeave(page)).toBe(true);
});

test("half-filled forms of the Brief stay when an agent points elsewhere and others change the items", async () => {
  const script = { turns: [[{ tool: "show", input: { targets: ["R2"] } }, { say: "There it is." }]] };
  const { page, ask, projectId } = await openWorkbench({ demo: "pic_programmer", stage: "brief", script });
  // Edits go by `ask` and not through the page, so to the open forms they are changes made by
  // somebody else. Each one must be accepted, or the test stops there.
  const edit = async (...ops: BriefOp[]) =>
    expect(await ask("brief.edit", { projectId, ops })).toMatchObject({ ok: true });
  // The questions are added without ids. The steps below address them as Q-1 and Q-2, in the order
  // given here.
  await edit(
    { op: "function", id: "ldo", name: "Regulator" },
    { op: "candidate", function: "ldo", mpn: "LM317", found: { via: "person" } },
    { op: "question", text: "A battery?", for: "person" },
    { op: "question", text: "A display?", for: "person" },
    { op: "note", id: "power", title: "Power", text: "" },
  );
  const questions = page.getByRole("region", { name: "Questions", exact: true });
  const notes = page.getByRole("region", { name: "Notes", exact: true });
  const field = (name: string) => page.getByRole("main").getByRole("textbox", { name, exact: true });
  const button = (scope: Page | Locator, name: string) => scope.getByRole("button", { name, exact: true });
  const openCandidate = () => page.getByRole("cell", { name: /LM317/ }).first().click();

  for (const answer of ["Two AA cells", "An e-paper one"]) {
    // The button is looked up anew in each round: once the first question shows its form, the
    // first Answer button left is that of the second. Typing without a click relies on the form
    // taking the focus.
    await button(questions, "Answer").first().click();
    await page.keyboard.type(answer);
  }
  await openCandidate();
  await button(page.getByRole("main"), "Edit").last().click();
  await field("Rationale").fill("We have a reel of it.");

  await message(page, "Agent").fill("Where is the pull-up?");
  await page.keyboard.press("Enter");
  await button(page, "Show R2").waitFor();
  // Both answers are still unsaved when one question is answered and the other removed. Neither
  // may cost the person what was typed.
  await edit({ op: "question", id: "Q-1", status: "answered", answer: "No" }, { op: "remove", id: "Q-2" });
  await questions.getByText("Q-2 was removed").waitFor();
  await look(page, "desk-forms");
  expect(await field("Rationale").inputValue()).toBe("We have a reel of it.");
  expect(await Promise.all((await field("Answer").all()).map((one) => one.inputValue()))).toEqual([
    "Two AA cells",
    "An e-paper one",
  ]);
  // The removed question comes back under a new id, Q-3, and does not reuse Q-2.
  await button(questions, "Add again").click();
  await questions.getByText("Q-3").first().waitFor({ state: "attached" });

  await button(page, "Show R2").click();
  await button(drawer(page, "Inspector"), "R2").first().waitFor();
  await stage(page, "Enclosure").click();
  await stage(page, "Brief").click();
  await openCandidate();
  expect(await field("Rationale").inputValue()).toBe("We have a reel of it.");
  // Reading a single field also shows that just one Answer form is left, as Playwright refuses a
  // locator that matches two.
  expect(await field("Answer").inputValue()).toBe("Two AA cells");
  // It was opened before the other answer came, so it does not overwrite that one in silence.
  await button(questions, "Save").click();
  await page.getByText("Q-1 changed elsewhere").waitFor();
  // The conflict itself has to outlast a change of stage: Keep mine is pressed only after coming
  // back, and then the person's answer replaces the other.
  await stage(page, "Enclosure").click();
  await stage(page, "Brief").click();
  await button(page, "Keep mine").click();
  await questions.getByText("Two AA cells").waitFor({ state: "attached" });

  // A note that somebody removes while it is written.
  await button(notes, "Edit").click();
  await field("Note").fill("From USB.");
  await edit({ op: "remove", id: "power" });
  await notes.getByText("power was removed").waitFor();
  // The text is changed once more after the removal, so what is added again must be the latest
  // wording and not the one from when the note went.
  await field("Note").fill("From USB-C.");
  await button(notes, "Add again").click();
  await notes.getByText("From USB-C.").waitFor();

  // In a small window the inspector would lie over the whole Brief.
  await page.setViewportSize({ width: 1280, height: 900 });
  await button(page.getByRole("main"), "Close").click();
  await button(questions, "Add").click();
  await field("Question").fill("A fuse?");
  await message(page, "Agent").fill("Where is it now?");
  await page.keyboard.press("Enter");
  await button(page, "Show R2").waitFor();
  // Playwright clicks only what can receive the click, so this fails if the inspector lies over
  // the field.
  await field("Question").click();
});

test("a pin map, a past revision and the mode of a chat that was asked for outlast a look elsewhere", async () => {
  const { page, ask, projectId } = await openWorkbench({
    demo: "pic_programmer",
    stage: "brief",
    script: { turns: [] },
  });
  const main = page.getByRole("main");
  const ops: BriefOp[] = [
    { op: "function", id: "pull_up", name: "Pull-up", refs: ["R2"] },
    { op: "candidate", function: "pull_up", mpn: "RC0805", symbol: "Device:R_US", found: { via: "person" } },
  ];
  expect(await ask("brief.edit", { projectId, ops })).toMatchObject({ ok: true });
  await main
    .getByRole("cell", { name: /RC0805/ })
    .first()
    .click();
  await main.getByRole("button", { name: "Check pin map", exact: true }).click();
  // This column heading stands for the whole pin map: while it shows, the map is open.
  const map = main.getByRole("columnheader", { name: "Old pin", exact: true });
  await map.waitFor();
  await stage(page, "Enclosure").click();
  await stage(page, "Brief").click();
  await map.waitFor();

  await main.getByRole("button", { name: "History", exact: true }).click();
  await drawer(page, "History").getByRole("button", { name: /Brief/ }).first().click();
  const past = main.getByText(/^Rev 1 · /);
  await past.waitFor();
  await stage(page, "Enclosure").click();
  await stage(page, "Brief").click();
  await past.waitFor();

  // The locator asks for a selected tab, so "detached" below means that Plan is no longer the
  // chosen one, not that the tab has left the page.
  const plan = page.getByRole("tab", { name: /^Plan/, selected: true });
  await page.getByRole("tab", { name: "Agent", exact: true }).click();
  await plan.waitFor({ state: "detached" });
  await main.getByRole("button", { name: "Plan chat", exact: true }).click();
  await plan.waitFor();
  const project = page.getByRole("combobox", { name: "Project", exact: true });
  // The added project must not take over the Plan mode, and the first one must still have it when
  // it is selected again.
  await project.selectOption((await ask("project.add", { root: copyOf("ecc83") })).projectId);
  await plan.waitFor({ state: "detached" });
  await project.selectOption(projectId);
  await plan.waitFor();
});
