// What was given for a need or a part that is another now is told on the page, and can be given anew there.

import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { look, openWorkbench } from "../../../../testing/browser.js";
import { button, tab } from "./page.js";

test("limits and watts that outlive what they were given for are told until the person keeps them", async () => {
  const { page, ask, projectId, root } = await openWorkbench({ demo: "stickhub", stage: "simulate" });
  // Without an id a requirement is added; with one, the text of that requirement is changed.
  const need = (text: string, id?: string) =>
    ask("brief.edit", { projectId, ops: [{ op: "requirement", ...(id && { id }), text }] });
  await need("The load draws 1 mA at most");
  const sheet = join(root, "StickHub.kicad_sch");
  const { parts, nets } = await ask("design.netlist", { projectId });
  // R1 lies between two nets. The source is put across them, so the bench needs no knowledge of
  // how the demo names them.
  const [pos, neg] = nets.filter(({ nodes }) => nodes.some(({ ref }) => ref === "R1")).map(({ name }) => name);
  // With only 1 mV across it, R1 draws less than the limit of 1 mA if it has more than 1 Ω, so the
  // check passes.
  const bench = {
    name: "Load",
    ground: neg!,
    scope: { sheets: [], parts: ["R1"] },
    elements: [{ id: "V1", kind: "V", pos: pos!, neg: neg!, value: "dc 1m" }],
    analysis: { kind: "op" },
    measures: [{ id: "drawn", of: "I(R1)", fn: "final" }],
    checks: [{ id: "light", measure: "drawn", max: "1m", requirement: "REQ-1" }],
  } as const;
  const thermal = { name: "Busy", power: [{ ref: "U1", watts: 0.5, thetaJB: null }] };
  const ops = [
    { op: "add", bench: structuredClone(bench) as never },
    { op: "add", thermal },
  ] as const;
  expect(await ask("sim.edit", { projectId, ops })).toMatchObject({ ok: true });
  await ask("sim.run", { projectId, benchId: "SB-1" });
  await ask("thermal.run", { projectId, caseId: "TH-1" });
  await page.locator(".setup").getByText("1 pass").waitFor();

  // The need is now a hundred times stricter while the check's limit stays at 1 mA. The pass says
  // nothing about the new need, so the page quotes the old one.
  await need("The load draws 10 µA at most", "REQ-1");
  await page.getByText(/^Check light was set when REQ-1 said “The load draws 1 mA at most”\./).waitFor();
  await look(page, "given-need");
  await button(page, "Still holds").click();
  await button(page, "Still holds").waitFor({ state: "detached" });
  // Exact this time: once the limit is kept, nothing may stand beside the verdict.
  await page.locator(".setup").getByText("1 pass", { exact: true }).waitFor();

  const { value } = parts.find(({ ref }) => ref === "U1")!;
  // The sheet is written directly, as an editor outside the workbench would do it. Every value
  // equal to U1's is replaced in the file.
  writeFileSync(sheet, readFileSync(sheet, "utf8").replaceAll(`"Value" "${value}"`, '"Value" "LM317"'));
  await tab(page, "Thermal 1").click();
  await page.getByText(`U1 was ${value} when its power was typed, and is LM317 now.`).waitFor();
  await look(page, "given-part");
  await button(page, "Still holds").click();
  await button(page, "Still holds").waitFor({ state: "detached" });
});
