// Circuit benches from the form to the plot, with ngspice. R1 and C1 of the demo are a
// low-pass from /in to /subsheet1/in.

import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { look, openWorkbench } from "../../../../testing/browser.js";
import { button, combo, enter, field, tab } from "./page.js";

const demo = "simulation/subsheets";
/**
 * The low-pass's output as a vector, where the net fields of the form take the bare net name.
 */
const OUT = "V(/subsheet1/in)";

// One bench lives through the whole test, so each step relies on what the steps before it left in
// the form or in the results.
test("a low-pass goes from the form to its plot, is swept and checked, and a long run is stopped", async () => {
  const { page, ask, projectId } = await openWorkbench({ demo, stage: "simulate" });
  // Put in ahead of the page's work, for the check further down that is tied to a requirement.
  const ops = [{ op: "requirement" as const, text: "The filter passes 900 Hz" }];
  expect(await ask("brief.edit", { projectId, ops })).toMatchObject({ ok: true });
  const group = (name: string) => page.getByRole("region", { name, exact: true });
  // The button goes away once the save has been accepted; a refused one leaves the form open.
  const save = async () => {
    await button(page, "Save").click();
    await button(page, "Save").waitFor({ state: "detached" });
  };
  await button(page, "New bench").waitFor();
  await look(page, "benches-empty");
  await button(page, "Install EMerge").click();
  await page.getByText(/^Install EMerge · [\d.]+ GB$/).waitFor();
  await look(page, "emerge-asks");
  // Declining must bring back the offer, and nothing is installed.
  await button(page, "Cancel").click();
  await button(page, "Install EMerge").waitFor();
  await button(page, "New bench").click();
  await button(page, "Cancel").click();
  await button(page, "Edit").click();
  await combo(page, "Analysis").selectOption("AC");
  // The new element has no nets yet, so this save is meant to be refused.
  await button(page, "Add elements").click();
  await button(page, "Save").click();
  // The schematic has a V1, of which the page may not know yet.
  const refusal = page.getByRole("alert").getByText(/^V[12]: net is empty$/);
  await refusal.waitFor();
  // Run is always in sight, and must not seem dead.
  await field(page, "Name").scrollIntoViewIfNeeded();
  // The form has just been scrolled to its name, so the click itself has to bring the refusal back
  // above the window's lower edge.
  await button(page, "Run").click();
  await expect.poll(() => refusal.evaluate((e) => e.getBoundingClientRect().bottom <= innerHeight)).toBe(true);
  await field(page, "Id").fill("VIN");
  await enter(combo(page, "Net +"), "/in");
  // Clearing has to leave the focus in the field: the keys typed next go to whatever holds it, and
  // no Enter follows them.
  await button(page, "Clear net +").click();
  // What the field shows as it is left counts as well.
  await page.keyboard.type("/in");
  await field(group("Elements"), "Value").fill("ac 1");
  // These values put the corner at 1 / (2π × 1 kΩ × 159.155 nF) = 1 kHz, whatever the schematic
  // says.
  for (const [part, value] of [
    ["R1", "1k"],
    ["C1", "159.155n"],
  ] as const) {
    await button(page, "Add overrides").click();
    await enter(combo(group("Overrides"), "Part"), part);
    await field(group("Overrides"), "Value").last().fill(value);
  }
  // A held key repeats, and the next row has moved up to the button.
  for (let n = 0; n < 3; n++) await button(page, "Add measures").click();
  const removals = group("Measures").getByRole("button", { name: "Remove measure" });
  // Three rows were added, and each pass may take away just one. Key downs without a key up
  // between them count as repeats of one press, so the second and third must do nothing.
  for (const left of [2, 1, 0]) {
    await removals.first().focus();
    for (let n = 0; n < 3; n++) await page.keyboard.down("Enter");
    await page.keyboard.up("Enter");
    expect(await removals.count()).toBe(left);
  }
  await enter(combo(group("Probes"), "Net"), "/subsheet1/in");
  for (const part of ["R1", "C1"]) await enter(combo(group("Scope"), "Part"), part);
  await field(page, "Name").scrollIntoViewIfNeeded();
  await look(page, "bench-form");
  await save();
  await button(page, "Run").click();

  // 1 kHz lies two of the five decades in.
  const area = page.locator(".plot .area");
  const { width, height } = (await area.boundingBox())!;
  await area.hover({ position: { x: 0.4 * width, y: height / 2 } });
  // At the corner the gain is 1/√2, which is −3.01 dB. The pattern has the typographic minus, and
  // its s flag lets the dots run across lines.
  await expect.poll(() => page.locator(".readout").innerText()).toMatch(/^1 kHz\s.*\s−3\.01 dB/s);

  await button(page, "Edit").click();
  await tab(page, "Text").click();
  // The corner moves against R1: 500 gives 2 kHz, 1k gives 1 kHz and 2k gives 500 Hz. With a
  // minimum of 900 the last alone fails, hence 1/3 below.
  const more = {
    sweep: { target: "R1", values: ["500", "1k", "2k"] },
    measures: [{ id: "corner", of: OUT, fn: "f3db" }],
    checks: [{ id: "wide", measure: "corner", min: "900" }],
  };
  // The function does not exist, and the refusal has to say where in the text it stands.
  await field(page, "Bench").fill(JSON.stringify({ measures: [{ id: "corner", of: OUT, fn: "lastvalue" }] }));
  await button(page, "Save").click();
  await page.locator(".bench-editor").getByText("Measures.0.fn: expected one of").waitFor();
  await look(page, "bench-refused");
  // Who is quicker than the refusal: no answer comes while the page does all this.
  await field(page, "Bench").evaluate(async (field: HTMLTextAreaElement, good) => {
    const save = [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Save")!;
    // A second bad text is saved and at once a good one. The late refusal of the first must not
    // hold up the second.
    for (const text of [field.value.replace("lastvalue", "nothing"), good]) {
      // React keeps its own note of a field's value. The prototype's setter goes past it, so the
      // input event counts as a change.
      Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, "value")!.set!.call(field, text);
      field.dispatchEvent(new Event("input", { bubbles: true }));
      // Gives way to pending microtasks alone, enough for the page to take in the text but not for
      // an answer to arrive.
      await null;
      save.click();
      await null;
    }
  }, JSON.stringify(more));
  await button(page, "Save").waitFor({ state: "detached" });
  await page.getByText("Bench changed").waitFor();
  await button(page, "Run").click();
  await button(page, "Simulate 1 fail").waitFor();
  // One curve at least for each of the three values of R1.
  await expect.poll(() => page.locator(".curve").count()).toBeGreaterThanOrEqual(3);
  await page.locator(".setup").getByText("1/3 fail").waitFor();
  await area.hover();
  await look(page, "bench-sweep");
  await button(page, "Edit").click();
  await page.getByRole("checkbox", { name: "Judge the design with R1’s own value alone" }).check();
  // The Brief's requirements are offered by their words.
  await enter(combo(group("Checks"), "Brief"), "passes");
  await button(group("Checks"), "REQ-1").waitFor();
  await look(page, "bench-sweep-form");
  // Run is pressed with the form still open, so it has to take the unsaved changes along. The 2k
  // point no longer counts against the design, and the verdict turns to a pass.
  await button(page, "Run").click();
  await page.locator(".setup").getByText("1 pass").waitFor();

  // A point that fails takes neither the others' curves nor what is in doubt.
  const measures = [{ id: "corner", of: OUT, fn: "f3db" as const, to: "1M" }];
  const sweep = { target: "R1", values: ["0", "1k"] };
  await ask("sim.edit", { projectId, ops: [{ op: "set", id: "SB-1", patch: { measures, checks: [], sweep } }] });
  await page.getByText("Bench changed").waitFor();
  await button(page, "Run").click();
  await page.getByText("corner to: “1M” is 1 mHz here; write 1Meg").waitFor();
  await page.locator(".curve").first().waitFor();
  // The doubt about the measure must not be worded as if it were all that the bench had to say.
  expect(await page.getByText("nothing else in this bench").count()).toBe(0);
  await look(page, "bench-in-doubt");

  // A billion edges
  const elements = [{ id: "VIN", kind: "V" as const, pos: "/in", neg: "GND", value: "PULSE(0 1 0 1n 1n 4n 10n)" }];
  // The pulse repeats every 10 ns, which makes 10⁹ periods in 10 s. A transient run is computed
  // from zero even though output starts at 9.9, so it lasts long enough to be stopped.
  const analysis = { kind: "tran", step: "1", start: "9.9", stop: "10" } as const;
  // The sweep, measures and checks of the earlier steps are cleared, and the long timeout leaves
  // it to Stop to end the run.
  await ask("sim.edit", {
    projectId,
    ops: [
      {
        op: "set",
        id: "SB-1",
        patch: { elements, analysis, sweep: null, measures: [], checks: [], options: { timeout: 600 } },
      },
    ],
  });
  await page.getByText("Bench changed").waitFor();
  await button(page, "Run").click();
  await button(page, "Stop").waitFor();
  await look(page, "bench-running");
  await button(page, "Stop").click();
  await button(page, "Stop").waitFor({ state: "detached" });
  await look(page, "bench-stopped");

  await tab(page, "Models").click();
  await tab(page, /^All \d+/).click();
  await look(page, "models");
  await tab(page, "Benches").click();
  await page.getByRole("main").getByRole("button", { name: "More" }).click();
  await page.getByRole("menuitem", { name: "Remove" }).click();
  await button(page, "Simulate").waitFor();
});

// A scripted agent adds one bench for each kind of analysis and runs the first. The test then
// follows that run as the design and the bench change, and ends by saving every bench unchanged.
test("an agent's benches of every kind are saved untouched without a request, and its run has a card", async () => {
  const frequencies = { sweep: "dec", points: 5, start: "10", stop: "1k" };
  const ops = [
    { kind: "op" },
    { kind: "dc", source: "VIN", start: "0", stop: "5", step: "1" },
    { kind: "ac", ...frequencies },
    { kind: "tran", step: "1u", stop: "1m", uic: false },
    { kind: "noise", output: "/subsheet1/in", source: "VIN", ...frequencies },
  ].map((analysis) => {
    // The value has a DC and an AC part, so one source serves all five analyses.
    const elements = [{ id: "VIN", kind: "V", pos: "/in", neg: "0", value: "dc 5 ac 1", note: "the supply" }];
    return {
      op: "add",
      bench: {
        ...{ name: analysis.kind, scope: { sheets: [], parts: ["R1", "C1"] }, elements, analysis, probes: [OUT] },
        notes: "The supply is ideal.",
      },
    };
  });
  // Benches are numbered in the order they are added: SB-1 is the operating point and SB-5 the
  // noise bench.
  const steps = [
    { tool: "sim_bench_edit", input: { ops } },
    { tool: "sim_run", input: { bench: "SB-1" } },
  ];
  const { page, ask, projectId, root } = await openWorkbench({ demo, script: { turns: [steps] } });
  await page.getByRole("textbox", { name: "Message" }).fill("Simulate");
  await page.locator(".send:enabled").click();
  // A locator is looked up anew at each use, so the same one opens the card again further down.
  const open = button(page.locator(".card-line", { hasText: "SB-1 op · Ran" }), "Open");
  await open.click();
  // No direct current flows through C1, so nothing drops across R1 and the output sits at the
  // supply's 5 V as well.
  await page.getByRole("cell", { name: "5 V" }).first().waitFor();
  await page.getByText("The supply is ideal.").waitFor();
  await page.getByText("Only:").getByRole("button", { name: "C1" }).waitFor();
  await look(page, "bench-operating-point");
  const sheet = join(root, "mainsheet.kicad_sch");
  // Written straight to disk, past the page, which has to notice by itself. A string pattern
  // replaces the first match alone.
  writeFileSync(sheet, readFileSync(sheet, "utf8").replace('"Value" "100"', '"Value" "200"'));
  await page.getByText("Schematic changed").waitFor();
  await button(page, /^Review/).click();
  await page.getByText(/^The design has changed since Simulation ran at /).waitFor();
  // This run already has the new schematic. With two benches run, the notice has to name the one
  // that is out of date.
  await ask("sim.run", { projectId, benchId: "SB-2" });
  await page.getByText(/^The design has changed since SB-1 op ran at /).waitFor();
  await look(page, "review-old-bench");
  await button(page, "Open Simulate").click();
  // The last run shows, and the card still opens its own.
  await ask("sim.run", { projectId, benchId: "SB-1" });
  await page.getByText("Schematic changed").waitFor({ state: "detached" });
  const showLast = button(page, "Show last");
  // The newest run is the one in view, so there is nothing to go back to until the card opens its
  // older one.
  expect(await showLast.count()).toBe(0);
  await open.click();
  await showLast.waitFor();
  // Empty notes and a temperature with its unit are easily tidied by a form. The saves below must
  // leave both as they are.
  await ask("sim.edit", {
    projectId,
    ops: [{ op: "set", id: "SB-1", patch: { notes: "", options: { temp: "30C" } } }],
  });
  await page.getByText("Bench changed").waitFor();
  await showLast.click();
  await showLast.waitFor({ state: "detached" });

  // Noted before the saves, to be compared at the end: an equal revision means that nothing was
  // written.
  const { rev } = (await ask("sim.read", { projectId })).doc;
  // From here on the page reports each edit request as a console error, then sends it as usual.
  // The replacement is no arrow function, because `this` has to be the socket.
  await page.evaluate(() => {
    const { send } = WebSocket.prototype;
    WebSocket.prototype.send = function (data) {
      if (String(data).includes("sim.edit")) console.error(`Sent ${data}`);
      send.call(this, data);
    };
  });
  for (let n = 1; n <= ops.length; n++) {
    await page.locator(".setup", { hasText: `SB-${n}` }).click();
    await button(page, "Edit").click();
    await button(page, "Save").click();
    // The form has to close even when there was nothing to send.
    await button(page, "Save").waitFor({ state: "detached" });
  }
  // The loop ended on SB-5, so this draft belongs to it. Editing SB-2 must ask about the draft
  // first, and Keep must preserve it.
  await button(page, "Edit").click();
  await field(page, "Name").fill("Changed");
  await page.locator(".setup", { hasText: "SB-2" }).click();
  await button(page, "Edit").click();
  await page.getByText("Unsaved SB-5").waitFor();
  await button(page, "Keep").click();
  await page.locator(".setup", { hasText: "SB-5" }).click();
  // Both at once: the draft is back in the form, and neither it nor the five saves reached the
  // document.
  expect([await field(page, "Name").inputValue(), (await ask("sim.read", { projectId })).doc.rev]).toEqual([
    "Changed",
    rev,
  ]);
});
