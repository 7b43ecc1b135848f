// The analyses of a board: heat, impedance and RF, in the Simulate stage and beside the layout.

import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { THERMAL_RAMP } from "@gavrovesk/protocol/thermal";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { look, openWorkbench } from "../../../../testing/browser.js";
import { pcbnew, scratch } from "../../../../testing/kicad.js";
import { makeRadio } from "../../../hub/test/em/radio.js";
import { useStandIn } from "../../../hub/test/em/solver.js";
import { camera, colorAt, openDesign, sharp } from "../design/page.js";
import { button, combo, enter, field, holdBack, release, tab } from "./page.js";

/**
 * The name is matched from its start only, so a button whose accessible name goes on after the
 * stage's word is still found.
 */
const stage = (page: Page, name: string) =>
  page
    .getByRole("navigation")
    .getByRole("button", { name: new RegExp(`^${name}`) })
    .click();

/** The point of the board at which the marks are brightest; null while there is no heat map. */
const hottestAt = (page: Page) =>
  page.evaluate((ramp) => {
    // A missing canvas gives no pixels at all. Then the first distance is NaN, and the test of it
    // below has to turn that into null.
    const canvas = document.querySelector<HTMLCanvasElement>("canvas.marks");
    const data = canvas?.getContext("2d")?.getImageData(0, 0, canvas.width, canvas.height).data ?? [];
    // The distance in colour between pixel i and the last colour of the ramp. The pixels lie in
    // one flat array with four bytes each, hence 4 * i + k.
    const apart = (i: number) => Math.hypot(...ramp.map((part, k) => part - data[4 * i + k]!));
    let best = 0;
    for (let i = 0; i < data.length / 4; i++) if (apart(i) < apart(best)) best = i;
    // Written as "not below 40" because NaN fails every comparison: `apart(best) >= 40` would let
    // an empty canvas through as a hit at pixel 0. A canvas whose nearest colour is 40 or more
    // away counts as having no heat.
    if (!canvas || !(apart(best) < 40)) return null;
    // The index is unrolled by rows: on a canvas 300 pixels wide, pixel 1000 is x = 100, y = 3.
    // The newest viewer's camera turns that into board coordinates.
    return __veskViewers.at(-1)!.camera.toBoard({ x: best % canvas.width, y: Math.floor(best / canvas.width) });
  }, THERMAL_RAMP.at(-1)!);

test("a thermal case is set up and run, and its heat lies on the part that has the power", async () => {
  const { page, home, root, ask, projectId } = await openWorkbench({ demo: "stickhub", stage: "simulate&debug" });
  await tab(page, "Thermal 0").click();
  await button(page, "New case").click();
  // The first reference is typed in lower case on purpose: the row it makes has to be labelled U1,
  // which the next field is looked up by.
  for (const ref of ["u1", "C1"]) await enter(combo(page, "Part"), ref);
  await enter(field(page, "U1 power"), "1");
  const watts = async () => (await ask("sim.read", { projectId })).doc.thermal[0]?.power.map((row) => row.watts);
  // A part that was added without a figure counts as 0 W, so C1 is in the list before anything is
  // typed for it.
  await expect.poll(watts).toEqual([1, 0]);
  // What a field refuses is told until it is corrected, also when the field before it is saved meanwhile.
  const refusal = page.getByRole("alert").getByText("Ambient: “2000” is more than 200");
  // The save of C1's power is kept waiting while Ambient is refused. When it is released, its
  // answer arrives after the refusal and must not wipe it out.
  await holdBack(page, "sim.edit");
  await enter(field(page, "C1 power"), "0,001");
  await enter(field(page, "Ambient"), "2000");
  await refusal.waitFor();
  await release(page);
  // The total proves that the held save went through and that the decimal comma was read as a
  // point: 1 W + 0.001 W.
  await page.getByRole("cell", { name: "1.001 W" }).waitFor();
  expect(await refusal.count()).toBe(1);
  // An emptied Ambient goes back to 25, and with that the refusal has to leave the page.
  await enter(field(page, "Ambient"), "");
  await expect.poll(() => field(page, "Ambient").inputValue()).toBe("25");
  await refusal.waitFor({ state: "detached" });
  await button(page, "Run").click();
  await page.getByText(/^Max · /).waitFor();
  // The layer is taken from the result and not fixed here, since the map is looked at on the layer
  // where the maximum lies.
  const layer = (await ask("thermal.latest", { projectId }))!.result.max.layer;
  await tab(page, layer).click();

  // KiCad itself tells where U1 is, so the expected place doesn't come from the code under test.
  // False leaves the footprint's texts out of the box, which would otherwise make it larger than
  // the part. The sides are printed in millimetres, in the order in which they are unpacked below.
  const script = `box = pcbnew.LoadBoard(sys.argv[1]).FindFootprintByReference("U1").GetBoundingBox(False)
print(json.dumps([pcbnew.ToMM(side) for side in (box.GetLeft(), box.GetTop(), box.GetRight(), box.GetBottom())]))`;
  const [left, top, right, bottom] = JSON.parse(pcbnew(script, join(root, "StickHub.kicad_pcb")));
  const onThePart = async () => {
    const at = await hottestAt(page);
    return at !== null && at.x > left && at.x < right && at.y > top && at.y < bottom;
  };
  // Polled, as the map may be drawn some time after its tab is opened; until then hottestAt gives
  // null, which counts as not on the part.
  await expect.poll(onThePart).toBe(true);
  await look(page, "thermal");
  await button(page.getByRole("complementary"), "U1").first().click();
  await page.getByRole("complementary", { name: "Inspector" }).waitFor();

  await stage(page, "Layout");
  await button(page, "Layers").click();
  if (layer !== "F.Cu") await button(page, "Hide F.Cu").click();
  await button(page, "Show heat").click();
  await expect.poll(onThePart).toBe(true);
  await look(page, "layout-heat");
  // An agent changes the case, and solves it again.
  const outdated = page.getByRole("main").getByText("Out of date", { exact: true });
  expect(await outdated.count()).toBe(0);
  // A change from 1 W to 0.9 W is enough to put the shown result out of date. Only solving the
  // case again takes the notice away, not the edit by itself.
  const power = [{ ref: "U1", watts: 0.9, thetaJB: null }];
  await ask("sim.edit", { projectId, ops: [{ op: "set", id: "TH-1", patch: { power } }] });
  await outdated.waitFor();
  await ask("thermal.run", { projectId, caseId: "TH-1" });
  await outdated.waitFor({ state: "detached" });

  // All is as it was left, with the inspector in front.
  await stage(page, "Simulate");
  await tab(page, "Setup").click();
  await field(page, "U1 power").waitFor();

  // The board has no exposed pad, and its part no θJB.
  const file = join(home, ".gavrovesk/thermal", projectId, "results/TH-1.json");
  // The stored result is altered by hand to reach two notes that this board can't give. `$&` puts
  // the matched text back, so the new key is added behind U1's reference. A string pattern
  // replaces its first occurrence only. The page is reloaded afterwards to show the altered file.
  const hot = readFileSync(file, "utf8").replace('"ref":"U1"', '$&,"onSpokes":true').replace('"tj":null', '"tj":140');
  writeFileSync(file, hot);
  await page.reload();
  await tab(page, "Thermal 1").click();
  await page.getByText(/^Thermal spokes join the exposed pad of U1 to the pour/).waitFor();
  await page.getByText("Tj · U1", { exact: true }).waitFor();
  await look(page, "thermal-hot");
});

test("a routed pair is lit and framed, and the calculator finds the width for 50 Ω", async () => {
  const { page, ask, projectId } = await openDesign("layout", { demo: "tiny_tapeout" });
  await button(page, "Stackup").click();
  await page.getByRole("cell", { name: "In2.Cu" }).waitFor();
  await look(page, "stackup");
  await button(page, "Impedance").click();
  const [line] = (await ask("impedance.board", { projectId })).lines;
  // Read before the click, since the framing is judged only by the zoom having grown from here.
  const before = await camera(page);
  await page.getByTitle(line!.line.nets.join(" / "), { exact: true }).click();
  await page.getByText("Coupled", { exact: true }).waitFor();
  await expect.poll(async () => (await camera(page)).zoom).toBeGreaterThan(before.zoom);
  await sharp(page);
  // The colour is sampled half way along the longest section: one from (0, 0) to (10, 4) is read
  // at (5, 2). toSorted leaves the answer's own order as it is.
  const { from, to } = line!.sections.toSorted((a, b) => b.length - a.length)[0]!;
  const onTheLine = () => colorAt(page, (from[0] + to[0]) / 2, (from[1] + to[1]) / 2);
  // Kept until the end of the test, where the same spot must have another colour once the
  // Impedance tool is closed.
  const lit = await onTheLine();
  await look(page, "impedance-line");
  // The plan says what its target is: an agent may set another.
  const [p = "", n = ""] = line!.line.nets;
  const target = { mode: "diff" as const, ohms: 85, tolerance: 0.1 };
  const row = { id: "pair", kind: "diff" as const, kicad: "Pair", nets: [p, n], target, reason: "Why" };
  // The class gives the pair a target of 85 Ω, and the open panel has to follow both its arrival
  // and its removal without a click on the page.
  const ops = [{ op: "class" as const, ...row, pairs: [[p, n]] as [string, string][] }];
  expect(await ask("layout.edit", { projectId, ops })).toMatchObject({ ok: true });
  await page.getByText("target 85 Ω").waitFor();
  await ask("layout.edit", { projectId, ops: [{ op: "remove", id: "pair" }] });
  await page.getByText("target 85 Ω").waitFor({ state: "detached" });

  await button(page, "Calculate").click();
  await page.getByText("Zodd / Zeven").waitFor();
  await combo(page, "Structure").selectOption("Microstrip");
  await combo(page, "Stackup").selectOption("JLC04161H-7628");
  await tab(page, "Solve W").click();
  const found = page.getByText(/^W \d\.\d{4} mm for 50\.0 Ω$/);
  // The text reads "W 0.3512 mm for 50.0 Ω", for example, so the second word is the width. One
  // digit of closeness accepts less than 0.05 mm either way, from about 0.30 to 0.40.
  expect(Number((await found.innerText()).split(" ")[1])).toBeCloseTo(0.35, 1);
  await found.scrollIntoViewIfNeeded();
  await look(page, "impedance-calculator");

  // What was chosen outlasts a net that is lit from elsewhere, but not another one that the person picks here.
  const stackup = () => combo(page, "Stackup").evaluate((select: HTMLSelectElement) => select.selectedOptions[0]!.text);
  await tab(page, "Board").click();
  await page.getByTitle(line!.line.nets.join(" / "), { exact: true }).click();
  await stage(page, "Nets");
  // This lights another net from the Nets stage. Back in the layout, the calculator must still
  // have the template that was chosen in it.
  await page.getByRole("main").getByRole("button", { name: "project_clk", exact: true }).first().click();
  await stage(page, "Layout");
  await tab(page, "Board").click();
  await button(page, "Calculate").waitFor();
  await tab(page, "Calculator").click();
  expect(await stackup()).toContain("JLC04161H-7628");
  await tab(page, "Board").click();
  await page.getByTitle(line!.line.nets.join(" / "), { exact: true }).click();
  await tab(page, "Calculator").click();
  // Picking the line in the Board tab starts the calculator afresh from that line, so the template
  // gives way to the board's own stackup.
  await expect.poll(stackup).toBe("Board");
  await button(page, "Impedance").click();
  await expect.poll(onTheLine).not.toBe(lit);
});

test("a feed and an antenna are solved, and the tuning is applied beside the board", async () => {
  const root = await makeRadio();
  const hold = join(scratch("solver"), "hold");
  writeFileSync(hold, "");
  useStandIn({ hold });
  // Collected after useStandIn, so that what it may have set under these prefixes is passed on to
  // the workbench as well.
  const env = Object.fromEntries(Object.entries(process.env).filter(([name]) => /^(GAVROVESK_EM|EMERGE)_/.test(name)));
  const { page, ask, projectId } = await openWorkbench({ root, stage: "simulate", env: env as Record<string, string> });
  const run = async () => {
    await button(page, "Run").click();
    await page.getByText("Current", { exact: true }).waitFor();
  };
  await tab(page, "RF 0").click();
  // As an agent's, which has no setup.
  const check = ask("em.run", { projectId, request: { net: "/RF", sweep: { start: 2e9, stop: 3e9 } } });
  // The expectation is attached before Stop is pressed. If the promise were left without a handler
  // until then, its rejection could be reported as unhandled.
  const stopped = expect(check).rejects.toThrow("Stopped");
  await page.getByRole("complementary").getByText("/RF", { exact: true }).waitFor();
  await look(page, "rf-check");
  await button(page, "Stop").click();
  await stopped;
  rmSync(hold);
  await button(page, "New setup").click();
  await page.getByRole("menuitem", { name: "Feed" }).click();
  await combo(page, "Net").selectOption("/RF");
  await combo(page, "Band").selectOption("2400–2483.5 MHz");
  // P2 is not chosen by the test: picking the net has to fill it with the pad at the feed's other
  // end.
  await expect.poll(() => combo(page, "P2").inputValue()).toBe("J1.1");
  await run();
  const smith = page.getByRole("img", { name: "Smith chart of /RF" });
  await smith.waitFor();
  await page.locator(".plot .area").hover();
  await page.getByText(/GHz · .* Ω · RL .* · VSWR /).waitFor();
  await tab(page, "Field").click();
  await page.locator(".heat-ramp").waitFor();
  await look(page, "rf-feed");
  // The wait for the download is begun before the click; the other way round, a quick download
  // could be missed.
  const [download] = await Promise.all([page.waitForEvent("download"), button(page, "Touchstone").click()]);
  // The option line of a Touchstone file: frequencies in Hz, S-parameters as real and imaginary
  // parts, 50 Ω reference. It may stand on any line and in either case.
  expect(readFileSync(await download.path(), "utf8")).toMatch(/^# Hz S RI R 50/im);
  await tab(page, "3D").click();
  await page.getByRole("img", { name: "EM model in 3D" }).waitFor();
  await look(page, "rf-model");
  await tab(page, "2D").click();

  // Its result holds until a field is left, which the click on Run does.
  await page.locator(".fold", { hasText: "More" }).click();
  // fill leaves the focus in the field, so the margin is still unsaved when Run is pressed. The
  // run has to wait for that save: the new result's key ends in the margin, 2.
  await field(page, "Margin").fill("2");
  await button(page, "Run").click();
  await expect.poll(async () => (await ask("em.status", { projectId })).results[0]?.key).toMatch(/,2]$/);

  // Half a change of the band is not solved as the band before it.
  const results = async () => JSON.stringify((await ask("em.status", { projectId })).results);
  const before = await results();
  await combo(page, "Band").selectOption("Custom");
  // Start is still 2400, so a Stop of 1000 makes no band. The typed text must stay in its field,
  // and nothing may be solved.
  await field(page, "Stop").fill("1000");
  await button(page, "Run").click();
  await page.getByRole("alert").getByText("The band’s Stop must be above its Start.").waitFor();
  expect([await field(page, "Stop").inputValue(), await results()]).toEqual(["1000", before]);
  // Nor does it pass for a whole band when somebody else changes the other end.
  const lower = [{ name: "ISM", start: 902e6, stop: 928e6 }];
  await ask("sim.edit", { projectId, ops: [{ op: "set", id: "RF-1", patch: { bands: lower } }] });
  await page.getByText("902–928 MHz").first().waitFor({ state: "attached" });
  await button(page, "Run").click();
  // Waits until Run can be pressed again, so that the results are compared after the press has had
  // its effect.
  await button(page, "Run").and(page.locator(":enabled")).waitFor();
  expect([await field(page, "Start").inputValue(), await results()]).toEqual(["2400", before]);
  await combo(page, "Band").selectOption("2400–2483.5 MHz");
  await page.getByRole("alert").waitFor({ state: "detached" });
  await combo(page, "Band").selectOption("Custom");
  // Going from a preset to Custom starts with the preset's own limits, not with the 1000 that was
  // refused.
  await expect.poll(() => field(page, "Stop").inputValue()).toBe("2483.5");

  const bands = [{ name: "ISM", start: 2400e6, stop: 2483.5e6 }];
  const rf = { name: "Whip", net: "/ANT", sweep: { start: 2e9, stop: 3e9 }, bands };
  await ask("sim.edit", { projectId, ops: [{ op: "add", rf: { ...rf, kind: "antenna" } }] });
  await page.locator(".setup", { hasText: "Whip" }).click();
  await combo(page, "Feed pad").selectOption("L1.2");
  // Fields that somebody types into stay when their band comes to equal a preset.
  const own = [{ name: "ISM", start: 2400e6, stop: 2500e6 }];
  await ask("sim.edit", { projectId, ops: [{ op: "set", id: "RF-2", patch: { bands: own } }] });
  await enter(field(page, "Stop"), "2483.5");
  // The field is in MHz and the document in Hz. The setup is the second one, hence index 1 for
  // RF-2.
  await expect.poll(async () => (await ask("sim.read", { projectId })).doc.rf[1]?.bands[0]?.stop).toBe(2483.5e6);
  await page.getByText("2400–2483.5 MHz").first().waitFor({ state: "attached" });
  expect(await field(page, "Stop").inputValue()).toBe("2483.5");
  await tab(page, "Tune").click();
  // Tuning builds on the antenna's own result, so its tab asks for that one until it has been run.
  await page.getByText("Antenna first").waitFor();
  await tab(page, "Antenna").click();
  await run();
  await page.getByRole("img", { name: "Pattern of /ANT" }).hover();
  await look(page, "rf-antenna");
  for (const [name, shown] of [
    ["Tune", "Edges"],
    ["Match", "Zant"],
  ] as const) {
    await tab(page, name).click();
    await run();
    await page.getByText(shown, { exact: true }).waitFor();
    await look(page, `rf-${name.toLowerCase()}`);
  }
  // Beside the longest of figures, too, a solution's name is whole.
  const cut = (names: Element[]) => names.map((name) => name.scrollWidth > name.clientWidth);
  // A name is cut when its content is wider than its box. The set must hold exactly false, so the
  // test also fails when there are no solutions to measure.
  expect(new Set(await page.locator(".solution > .cut").evaluateAll(cut))).toEqual(new Set([false]));

  await stage(page, "Layout");
  await button(page, "RF").click();
  await page.getByText("Resonance", { exact: true }).waitFor();
  await button(page, "Apply").waitFor();
  await look(page, "rf-tool");
  await button(page, "Apply").click();
  await button(page, "Run in Simulate").waitFor();
  // Applying changes the design, which makes two of the results shown stale.
  await expect.poll(() => page.getByText("Stale", { exact: true }).count()).toBe(2);

  // What is fitted then is matched anew by itself.
  await stage(page, "Simulate");
  await run();
  const latest = async () => (await ask("sim.rfLatest", { projectId, setupId: "RF-2" }))!.match!;
  const { result } = await latest();
  const fits = ({ fit }: { fit: string }) => fit === "element";
  // A solution without swaps and with at least one fitted element, so that applying it changes the
  // design. Its index is used for the option, so the list must keep the order of the result.
  const plain = result.solutions.findIndex(({ swaps, settings }) => !swaps && settings.some(fits));
  await page.getByRole("listbox", { name: "Solutions" }).getByRole("option").nth(plain).click();
  await button(page, "Apply").click();
  // Nobody presses Run here: a later time on the match shows that it was made by itself. The
  // unchanged `solve` shows that it rests on the same antenna solution as before.
  await expect.poll(async () => (await latest()).result.at).toBeGreaterThan(result.at);
  await page.getByText("Current", { exact: true }).waitFor();
  expect(await latest()).toMatchObject({ stale: false, result: { solve: result.solve } });
  await page.getByRole("option", { name: /^Fitted/, selected: true }).waitFor();

  await tab(page, "Tune").click();
  await run();
  await page.getByText(/^Tuned without [^:]*$/).waitFor();
  await look(page, "rf-tune-alone");

  // Removed, it comes back whole. While only one that never ran is left, its check stands for the antenna.
  const remove = async () => {
    await button(page.getByRole("complementary"), "More").first().click();
    await page.getByRole("menuitem", { name: "Remove" }).click();
    await page.getByText("RF-2 removed", { exact: true }).waitFor();
  };
  await remove();
  await button(page, "Undo").click();
  const solved = () => ask("sim.rfLatest", { projectId, setupId: "RF-2" });
  // The undo has to bring back the result with its setup, which the same `solve` proves.
  await expect.poll(async () => (await solved())?.match?.result.solve).toBe(result.solve);
  await page.locator(".setup", { hasText: "Whip" }).waitFor();
  // This antenna is never run. Once RF-2 is removed it is the only one left for the net, and the
  // RF tool must still find a resonance to show.
  await ask("sim.edit", {
    projectId,
    ops: [{ op: "add", rf: { name: "Later", kind: "antenna", net: "/ANT", bands } }],
  });
  await remove();
  await look(page, "rf-removed");
  await stage(page, "Layout");
  await page.getByText("Resonance", { exact: true }).waitFor();
  await look(page, "rf-tool-removed");

  // What an agent begins shows here, too.
  writeFileSync(hold, "");
  const other = ask("em.run", { projectId, request: { net: "/RF", sweep: { start: 1e9, stop: 3e9 } } });
  // Handled before the page's Stop ends the run, for the same reason as with the first one.
  const ended = expect(other).rejects.toThrow("Stopped");
  await button(page, "Stop").click();
  await ended;
});
