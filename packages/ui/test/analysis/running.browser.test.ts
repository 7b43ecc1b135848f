// Run uses what was typed last, and says when it fails; what is half typed stays.

import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { look, openWorkbench } from "../../../../testing/browser.js";
import { button, combo, enter, field, holdBack, mayLeave, release, tab } from "./page.js";

/**
 * The name is matched from its start and may go on after it, so a button whose label carries more
 * than the stage's name is still found. It goes into the expression unescaped, so pass plain words
 * without characters special to a RegExp.
 */
const stage = (page: Page, name: string) =>
  page
    .getByRole("navigation", { name: "Stages" })
    .getByRole("button", { name: new RegExp(`^${name}`) })
    .click();

// The steps build on one another: TH-1 is solved, refused and solved again, then TH-2 is added to
// fail and is removed at the end. The ids used below come from the order in which the two cases
// are added.
test("a thermal case is solved with the power that was typed last, and its failure is told on another stage", async () => {
  const { page, ask, projectId } = await openWorkbench({ demo: "stickhub", stage: "simulate" });
  const power = [{ ref: "U1", watts: 0, thetaJB: null }];
  await ask("sim.edit", { projectId, ops: [{ op: "add", thermal: { name: "Idle", power } }] });
  await tab(page, "Thermal 1").click();
  // parseFloat takes the number the line starts with and drops the unit behind it. A line that
  // starts otherwise gives NaN, which is greater than nothing, so a poll on it goes on waiting.
  const shown = async () => Number.parseFloat(await page.locator(".figure-line").innerText());
  // The case was added with 0 W, and Run stays disabled for it. Filling in 1 is what enables the
  // button, and the click below waits for that.
  await button(page, "Run").and(page.locator(":disabled")).waitFor();
  await field(page, "U1 power").fill("1");
  await button(page, "Run").click();
  await page.getByText(/^Max · /).waitFor();
  const cool = await shown();

  await field(page, "U1 power").fill("2");
  await button(page, "Run").click();
  // The figure of the 1 W run may still stand there just after the click, hence the poll and the
  // margin of 1 over it.
  await expect.poll(shown).toBeGreaterThan(cool + 1);
  await page.getByText("Changed since").waitFor({ state: "detached" });
  const hot = await shown();
  // This run takes its input from the hub and not from the page. Getting 2 W and the same maximum
  // to one decimal shows that the typed power was saved too.
  const again = await ask("thermal.run", { projectId, caseId: "TH-1" });
  expect([again.parts[0]?.watts, again.max.t.toFixed(1)]).toEqual([2, hot.toFixed(1)]);

  // A text that is no number stays, through a look elsewhere too, and nothing is solved with the value before it.
  const solvedAt = async () => (await ask("sim.list", { projectId }))[0]?.last?.at;
  // Read after the run asked for above, which counts as a solve as well. As long as this time
  // stays the same, no refused Run has solved anything.
  const before = await solvedAt();
  const refusal = page.getByRole("alert").getByText("U1 power: “3 W” is not a number");
  await field(page, "U1 power").fill("3 W");
  await button(page, "Run").click();
  await refusal.waitFor();
  await look(page, "simulate-refused");
  await stage(page, "Review");
  await stage(page, "Simulate");
  await button(page, "Run").click();
  await refusal.waitFor();
  expect([await field(page, "U1 power").inputValue(), await solvedAt()]).toEqual(["3 W", before]);
  // Picking U1 takes the power field off the page, but not the text typed in it: Run must go on
  // refusing “3 W” although no field shows it.
  await page.getByRole("complementary").getByRole("button", { name: "U1", exact: true }).first().click();
  await field(page, "U1 power").waitFor({ state: "detached" });
  await button(page, "Run").click();
  // Run has to be enabled again before the times are compared, or a solve still under way would go
  // unnoticed.
  await button(page, "Run").and(page.locator(":enabled")).waitFor();
  await refusal.waitFor();
  expect(await solvedAt()).toBe(before);
  await page.getByRole("tab", { name: "Setup", exact: true }).click();
  await field(page, "U1 power").fill("3");
  await button(page, "Run").click();
  await expect.poll(shown).toBeGreaterThan(hot + 1);
  expect(await page.getByRole("alert").count()).toBe(0);

  // The click that leaves the field also closes it.
  const solved = await solvedAt();
  // Unlike “3 W”, this text is left before Run has been clicked on it even once, so the refusal
  // has to come from what the closed field left behind.
  await field(page, "U1 power").fill("4 W");
  await page.getByRole("complementary").getByRole("button", { name: "U1", exact: true }).first().click();
  await field(page, "U1 power").waitFor({ state: "detached" });
  await button(page, "Run").click();
  await page.getByRole("alert").getByText("U1 power: “4 W” is not a number").waitFor();
  await button(page, "Run").and(page.locator(":enabled")).waitFor();
  expect(await solvedAt()).toBe(solved);
  await page.getByRole("tab", { name: "Setup", exact: true }).click();
  // Enter alone is enough to clear the refusal; Run is not clicked here.
  await enter(field(page, "U1 power"), "3");
  await page.getByRole("alert").waitFor({ state: "detached" });

  // This second case becomes TH-2. Its only power is given to XX1, and its run is expected to
  // fail.
  await ask("sim.edit", {
    projectId,
    ops: [{ op: "add", thermal: { name: "Lost", power: [{ ref: "XX1", watts: 1, thetaJB: null }] } }],
  });
  await page.locator(".setup", { hasText: "Lost" }).click();
  // The request is held until the page is on Review, so the failure is certain to arrive there.
  // Without that, a quick answer could come while Simulate is still open.
  await holdBack(page, "thermal.run");
  await button(page, "Run").click();
  await stage(page, "Review");
  await release(page);
  await page.getByRole("button", { name: "Open Simulate" }).click();
  await page
    .getByRole("alert")
    .getByText(/^TH-2: /)
    .waitFor();
  await button(page, "Dismiss").click();
  await page.getByRole("alert").waitFor({ state: "detached" });

  // Once somebody has solved a case, that it failed is no longer so.
  await page.locator(".setup", { hasText: "Idle" }).click();
  // TH-1 can be solved, so its failure has to be made: the held request goes out renamed to
  // `thermal.none`, which is refused.
  await holdBack(page, "thermal.run");
  await button(page, "Run").click();
  await release(page, "thermal.none");
  await page
    .getByRole("alert")
    .getByText(/^TH-1: /)
    .waitFor();
  // The solve is asked for outside the page, and the alert has to go without a click on Dismiss.
  await ask("thermal.run", { projectId, caseId: "TH-1" });
  await page.getByRole("alert").waitFor({ state: "detached" });
  await page.locator(".setup", { hasText: "Lost" }).click();

  // What is typed keeps the page, until what it is about is removed.
  await field(page, "XX1 power").fill("x");
  // False means that a listener cancelled the event, so the browser would ask before closing.
  expect(await mayLeave(page)).toBe(false);
  // An empty power list takes away the row of XX1, and the “x” typed there with it. The page hears
  // of it from the hub, hence the poll.
  await ask("sim.edit", { projectId, ops: [{ op: "set", id: "TH-2", patch: { power: [] } }] });
  await expect.poll(() => mayLeave(page)).toBe(true);
  // Ambient belongs to the case and not to a part, so this text holds the page until TH-2 itself
  // is removed.
  await field(page, "Ambient").fill("x");
  expect(await mayLeave(page)).toBe(false);
  await ask("sim.edit", { projectId, ops: [{ op: "remove", id: "TH-2" }] });
  await expect.poll(() => mayLeave(page)).toBe(true);
});

test("a half-filled bench outlasts another tab and an agent's pointer, and Run saves it first", async () => {
  // One turn of the agent: it points at R2, then speaks. Waiting for its words therefore means the
  // pointing is done.
  const script = { turns: [[{ tool: "show", input: { targets: ["R2"] } }, { say: "There it is." }]] };
  const { page, ask, projectId } = await openWorkbench({ demo: "pic_programmer", stage: "simulate", script });
  const value = () => field(page.getByRole("region", { name: "Elements", exact: true }), "Value");
  await button(page, "New bench").click();
  await enter(combo(page, "Net +"), "VCC");
  // Filled without Enter, so the value is still half typed when the tab changes.
  await value().fill("dc 3");
  await tab(page, /^Thermal/).click();
  await page.getByRole("textbox", { name: "Message" }).fill("Where is R2?");
  await page.keyboard.press("Enter");
  await page.getByText("There it is.").waitFor();
  await stage(page, "Simulate");
  await tab(page, /^Circuit/).click();
  expect(await value().inputValue()).toBe("dc 3");

  // Others add a probe, and change the value too.
  const change = async (patch: object) =>
    expect(await ask("sim.edit", { projectId, ops: [{ op: "set", id: "SB-1", patch }] })).toMatchObject({ ok: true });
  await change({ probes: ["V(VCC)"], scope: { sheets: [], parts: ["R2"] } });
  await value().fill("dc 4");
  // No Enter after “dc 4”: Run has to save it first. The row shows what the page got, and the
  // second run, made from the bench the hub holds, must give 4 V as well.
  await button(page, "Run").click();
  const measured = page.getByRole("row", { name: /VCC/ }).getByRole("cell", { name: "4 V" });
  await measured.waitFor();
  const again = await ask("sim.run", { projectId, benchId: "SB-1" });
  const { series } = await ask("sim.vectors", { run: again.id });
  expect(series.find(({ name }) => name === "V(VCC)")?.values[0]).toBeCloseTo(4, 6);

  await button(page, "Edit").click();
  await value().fill("");
  await button(page, "Run").click();
  await page.getByRole("alert").getByText("V1: value is empty").waitFor();
  await button(page, "Run").and(page.locator(":enabled")).waitFor();
  // The last run is still the one asked for above, so the empty value started none.
  expect((await ask("sim.list", { projectId }))[0]?.last?.at).toBe(again.at);
  await value().fill("dc 5");
  // The bench goes while “dc 5” is unsaved. Adding it again has to bring back the typed value, not
  // the 4 V that was saved.
  await ask("sim.edit", { projectId, ops: [{ op: "remove", id: "SB-1" }] });
  await page.getByText("SB-1 was removed").waitFor();
  await button(page, "Add again").click();
  expect(await value().inputValue()).toBe("dc 5");
});
