// GAVROVESK_ROUNDS=2 also shows the panel in 3D.

import { existsSync, mkdirSync, readFileSync, renameSync, rmdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { look, openWorkbench } from "../../../../testing/browser.js";
import { copyOf, drawOn, rounds } from "../../../../testing/kicad.js";
import { kikitPath } from "../../../../testing/kikit.mjs";
import { enter, holdBack, release } from "../analysis/page.js";

const WITH_KIKIT = { GAVROVESK_KIKIT_PATH: await kikitPath() };

const tab = (page: Page, name: string) => page.getByRole("tab", { name, exact: true });
const button = (page: Page, name: string) => page.getByRole("main").getByRole("button", { name, exact: true });
const field = (page: Page, name: string) => page.getByRole("textbox", { name, exact: true });
const choice = (page: Page, name: string) => page.getByRole("combobox", { name, exact: true });
const group = (page: Page, name: string) => page.getByRole("region", { name, exact: true });
const idle = (page: Page) => page.locator(".fab-busy").waitFor({ state: "detached" });

test("a profile is chosen, and a panel is set up, built, saved, ordered and outdated by its board", async () => {
  const { page, root, ask, projectId } = await openWorkbench({ demo: "stickhub", stage: "fab", env: WITH_KIKIT });
  await tab(page, "Profile").click();
  await page.getByRole("heading", { name: "Not saved" }).waitFor();
  await choice(page, "Fab").selectOption({ label: "JLCPCB" });
  // At once, though saving it takes a while.
  expect(await choice(page, "Fab").inputValue()).toBe("jlcpcb");
  await page.getByRole("heading", { name: "Saved · fab.json" }).waitFor();
  await choice(page, "Surface finish").selectOption({ label: "Lead-free HASL" });
  await expect.poll(() => choice(page, "Surface finish").inputValue()).toBe("hasl-lead-free");
  await look(page, "fab-profile");
  // The person's choices go only once they have said so again.
  await button(page, "Reset").click();
  await look(page, "fab-profile-reset");
  await button(page, "Cancel").click();
  expect(await choice(page, "Fab").inputValue()).toBe("jlcpcb");
  await button(page, "Reset").click();
  await button(page, "Reset").click();
  await expect.poll(() => choice(page, "Surface finish").inputValue()).not.toBe("hasl-lead-free");
  await choice(page, "Fab").selectOption({ label: "JLCPCB" });
  await choice(page, "Surface finish").selectOption({ label: "Lead-free HASL" });
  await expect.poll(() => choice(page, "Surface finish").inputValue()).toBe("hasl-lead-free");
  await page.locator(".stackup-line").click();
  await page.locator(".drawer .stackup").waitFor();
  await look(page, "fab-stackup");
  await button(page, "Stackup").click();

  // Five fields without a pause, the last of them left by the click on Build.
  await tab(page, "Panel").click();
  // The proposal follows the fab, which may still be on its way: what is typed as it stands there isn't saved.
  await expect.poll(() => field(page, "Columns").inputValue()).toBe("4");
  await field(page, "Rows").focus();
  await field(page, "Rows").selectText();
  await page.keyboard.type("1");
  for (const text of ["2", "2,5", "", "", "", "0.6", "1"]) {
    await page.keyboard.press("Tab");
    await page.keyboard.type(text);
  }
  await button(page, "Build panel").click();
  await group(page, "Built").waitFor();
  const { lastBuild, buildCurrent } = await ask("panel.get", { projectId });
  expect({ buildCurrent, ...lastBuild!.settings }).toMatchObject({
    buildCurrent: true,
    layout: { rows: 1, cols: 2, spacing: 2.5 },
    cuts: { drill: 0.6, pitch: 1 },
  });
  const shown = () => page.locator(".panel-viewer .view-status").waitFor({ state: "detached" });
  await shown();
  await look(page, "fab-panel");
  await tab(page, "Render").click();
  await expect
    .poll(() => page.getByAltText(/^Panel build/).evaluate((img: HTMLImageElement) => img.naturalWidth))
    .toBeGreaterThan(0);
  await look(page, "fab-render");
  if (rounds(1) > 1) {
    await tab(page, "3D").click();
    await page.locator(".viewer.solid canvas").waitFor();
    await shown();
    await look(page, "fab-3d");
  }
  await tab(page, "2D").click();

  // Two small boards are less than the fab assembles, and the folder holds somebody's file.
  mkdirSync(join(root, "panel"));
  writeFileSync(join(root, "panel/mine.kicad_sch"), "");
  await button(page, "Save").click();
  await page
    .getByRole("alert")
    .getByText(/^\d+ build errors?$/)
    .waitFor();
  expect(await page.getByText(/ · min 70×70$/).count()).toBe(1);
  await look(page, "fab-refused");
  // An agent builds another panel, of which nobody has said that yet.
  await ask("panel.set", { projectId, patch: { layout: { spacing: 3 } } });
  await ask("panel.build", { projectId });
  await page.getByRole("alert").waitFor({ state: "detached" });
  // Nobody has said yet that such a panel is to be ordered. Once it is saved all the same, its files are written.
  await tab(page, "Order files").click();
  await page.getByRole("tab", { name: "The board", selected: true }).waitFor();
  await tab(page, "Its panel").click();
  await button(page, "Write").click();
  await button(page, "Save anyway").click();
  await page.getByText("panel/ has other KiCad files: mine.kicad_sch").waitFor();
  await button(page, "Replace").click();
  await page.getByTitle("Saved panel up to date").waitFor();
  expect(existsSync(join(root, "panel/StickHub-panel.kicad_pcb"))).toBe(true);
  await group(page, "Written").getByText("panel/jlcpcb").waitFor();
  await look(page, "fab-panel-files");

  await tab(page, "Panel").click();
  await field(page, "Spacing").fill("9");
  await page.keyboard.press("Enter");
  await page.getByText("Other than the saved panel’s").waitFor();
  await look(page, "fab-tried");
  await button(page, "Set back").click();
  await page.getByTitle("Saved panel up to date").waitFor();
  expect(await field(page, "Spacing").inputValue()).toBe("3");
  await tab(page, "Order files").click();

  drawOn(join(root, "StickHub.kicad_pcb"));
  await page.getByRole("button", { name: "Fab Out of date" }).waitFor();
  await page.getByTitle("Order files for the panel: written before the board’s last change").waitFor();
  await expect.poll(() => button(page, "Write").isDisabled()).toBe(true);
  await tab(page, "Panel").click();
  await page.getByTitle("The board changed since this build: rebuild the panel").waitFor();
  expect(await button(page, "Save").isDisabled()).toBe(true);
  await shown();
  await look(page, "fab-outdated");
});

test("order files are written with what was just typed, and never after it was refused", async () => {
  const { page, root, ask, projectId } = await openWorkbench({ demo: "stickhub", stage: "fab" });
  const board = join(root, "StickHub.kicad_pcb");
  const outputs = async () => (await ask("fab.get", { projectId })).outputs;
  const todo = group(page, "Before ordering");

  await button(page, "Build panel").click();
  await page.getByText(/^Install KiKit · \d+ MB$/).waitFor();
  expect(await page.getByRole("alert").count()).toBe(0);
  await look(page, "fab-install");
  await button(page, "Cancel").click();

  // A refused value stays, and no build starts until it is corrected, wherever it is asked for.
  const spacing = await field(page, "Spacing").inputValue();
  await field(page, "Spacing").fill("99");
  await button(page, "Build panel").click();
  await page.getByRole("alert").waitFor();
  await tab(page, "Order files").click();
  await button(page, "Build panel").click();
  await page.getByRole("alert").getByText("Spacing: “99” is more than 50").waitFor();
  await idle(page);
  expect([await field(page, "Spacing").inputValue(), await button(page, "Install").count()]).toEqual(["99", 0]);
  await field(page, "Spacing").fill(spacing);
  expect(await page.getByRole("alert").count()).toBe(0);

  await tab(page, "Order files").click();
  await field(page, "Footprint").fill("Mine");
  await button(page, "Add").click();
  await page.getByTitle("Mine").waitFor();
  await ask("fab.set", { projectId, patch: { rotations: { Mine: 180, Agents: 90 } } });
  await field(page, "Footprint").fill("/QF/");
  await button(page, "Add").click();
  await expect.poll(async () => (await outputs()).rotations).toEqual({ Mine: 180, Agents: 90, "/QF/": 180 });

  // Typed over while it is on its way, a list is still as the person left it.
  await holdBack(page, "fab.set");
  for (const list of ["C1, C2", "C1, C3"]) await enter(field(page, "Leave off"), list);
  await release(page);
  await idle(page);
  await expect.poll(async () => (await outputs()).leaveOff).toEqual(["C1", "C3"]);
  await enter(field(page, "Leave off"), "");
  await expect.poll(async () => (await outputs()).leaveOff).toEqual([]);

  // One that is typed and not added would be missing in the files.
  await field(page, "Footprint").fill("R");
  await button(page, "Write").click();
  await page.getByRole("alert").getByText("Footprint: “R” is not added.").waitFor();
  expect([await field(page, "Footprint").inputValue(), existsSync(join(root, "fab"))]).toEqual(["R", false]);
  await field(page, "Footprint").fill("");
  await page.getByRole("alert").waitFor({ state: "detached" });

  // The settings can't be written, and the click is as slow as a hand's.
  await idle(page);
  await field(page, "Leave off").fill("C1");
  const settings = join(root, ".gavrovesk/fab.json");
  renameSync(settings, `${settings}.kept`);
  mkdirSync(settings);
  await button(page, "Write").click({ delay: 150 });
  await page.getByRole("alert").waitFor();
  await idle(page);
  expect([await page.getByRole("alert").count(), existsSync(join(root, "fab"))]).toEqual([1, false]);
  rmdirSync(settings);
  renameSync(`${settings}.kept`, settings);
  await page.getByTitle("Agents", { exact: true }).waitFor();

  // An agent leaves off another part while these are typed.
  await field(page, "Leave off").fill("C2  C1,,");
  await ask("fab.set", { projectId, patch: { leaveOff: ["C4"] } });
  await button(page, "Write").click({ delay: 150 });
  const written = group(page, "Written");
  await written.getByText("Leave-off: C1, C2, C4").waitFor();
  const [folder, , , files] = await written.getByRole("definition").allInnerTexts();
  const paths = files!.split(" · ").map((file) => join(root, folder!, file));
  expect(paths.filter(existsSync)).toHaveLength(4);
  expect(readFileSync(paths[2]!, "utf8").match(/^C[123]\b/gm)).toEqual(["C3"]);
  await look(page, "fab-files");

  // What the write came to is known to every page, for as long as the files are those.
  const said = await written.innerText();
  await page.reload();
  await tab(page, "Order files").click();
  await expect.poll(() => written.innerText()).toBe(said);

  drawOn(board);
  await todo.getByText("Order files stale").waitFor();
  const outOfDate = page.getByRole("button", { name: "Fab Out of date" });
  await outOfDate.waitFor();
  await button(page, "Write").click();
  // Edits wait for it, in every stage.
  await page.getByRole("button", { name: "Schematic", exact: true }).click();
  await page.getByRole("status").getByText("Writing order files…").waitFor();
  await page.getByRole("button", { name: /^Fab/ }).click();
  await todo.getByText("Order files stale").waitFor({ state: "detached" });
  await outOfDate.waitFor({ state: "detached" });

  const sheet = join(root, "StickHub.kicad_sch");
  const other = readFileSync(sheet, "utf8").replace(/(?<="Footprint" "footprints:)R_1005_C/, "R_2512");
  writeFileSync(sheet, other);
  await todo.getByText(/^Behind schematic, update the board in KiCad: \w+$/).waitFor();

  // Checks that somebody else has run change no file.
  const drc = todo.getByText(/^To run: .*DRC/);
  await drc.waitFor();
  await ask("review.checks", { projectId });
  await drc.waitFor({ state: "detached" });

  await field(page, "Folder").fill("once");
  await button(page, "Write").click();
  await written.getByText("once", { exact: true }).waitFor();
  await tab(page, "The board").click();
  expect([await field(page, "Folder").inputValue(), (await outputs()).folder.board]).toEqual([folder, folder]);
});

test("an agent's panel is saved from its card, and rebuilt from there when the board has changed", async () => {
  const script = { turns: [[{ tool: "panel_build", input: {} }, { say: "Built." }]] };
  const { page, root, ask, projectId } = await openWorkbench({ demo: "ecc83", stage: "fab", script, env: WITH_KIKIT });
  // Smaller than this fab assembles.
  await ask("fab.setProfile", { projectId, patch: { fab: "jlcpcb" } });
  await ask("panel.set", { projectId, patch: { layout: { rows: 1, cols: 1 } } });
  await page.getByRole("textbox", { name: "Message" }).fill("Build a panel");
  await page.keyboard.press("Enter");
  const card = page.locator(".card", { hasText: "Panel of 1 board" });
  await card.getByRole("button", { name: "Save to panel/" }).click();
  await card.getByRole("button", { name: "Save anyway" }).waitFor();
  await group(page, "Built").waitFor();
  await look(page, "fab-card");
  await card.getByRole("button", { name: "Save anyway" }).click();
  await card.getByText("Saved", { exact: true }).waitFor();

  drawOn(join(root, (await ask("project.designs", { projectId })).designs[0]!.pcb!));
  await page
    .getByRole("button", { name: /^Brief/ })
    .first()
    .click();
  await card.getByRole("button", { name: "Rebuild" }).click();
  const rebuilt = page.getByRole("main").getByTitle("Save this build into panel/ beside the board");
  await page
    .getByText(/^Building… \d+ s$/)
    .or(rebuilt)
    .first()
    .waitFor();
});

test("beside a chat, what was written is read to its end", async () => {
  const root = copyOf("ecc83");
  const board = join(root, "ecc83-pp.kicad_pcb");
  writeFileSync(board, readFileSync(board, "utf8").replaceAll('(property "Datasheet" ""', '(property "MPN" "X"'));
  const { page } = await openWorkbench({ root, stage: "fab", script: { turns: [] } });
  await page.setViewportSize({ width: 1300, height: 900 });
  await tab(page, "Order files").click();
  await button(page, "Write").click();
  await group(page, "Written").getByText("Placed at the middle of the pads and holes").waitFor();
  const subject = page.getByRole("main").locator(".subject");
  expect(await subject.evaluate((element) => element.scrollWidth - element.clientWidth)).toBe(0);
});
