// What thousands of findings cost the page while an agent works: its processor time during a turn of short calls, with
// Review open and with a stage that shows nothing.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { launchChromium } from "../../testing/chromium.mjs";
import { middle, type Row } from "./bench.js";
import { withLink } from "./running.js";

const SYMBOLS = 10_000;
const CALLS = Array.from({ length: 30 }, () => ({ tool: "comments_get", input: {} }));
const RUNS = 3;

export async function rows(): Promise<Row[]> {
  const scratch = mkdtempSync(join(tmpdir(), "vesk-bench-"));
  const folder = join(scratch, "marks");
  mkdirSync(folder);
  writeFileSync(join(folder, "marks.kicad_pro"), "{}");
  writeFileSync(join(folder, "marks.kicad_sch"), sheetWithoutLibraries());
  const browser = await launchChromium();
  try {
    const log = [{ type: "ProjectAdded", projectId: "p", name: "marks", root: "" }] as const;
    const script = { strict: true, turns: [[...CALLS, { say: "Read." }]] };
    return await withLink({ log, folder, script }, async (link) => {
      const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
      page.setDefaultTimeout(120_000);
      await page.goto(`${link}&s=review`);
      await page.getByRole("button", { name: "Run checks", exact: true }).last().click();
      await page.locator(".finding").first().waitFor();
      const all = await page.getByRole("tab", { name: /^All/ }).textContent();
      const on = `${Number(/\d+/.exec(all ?? "")).toLocaleString("en")} findings`;
      const times = { Review: [] as number[], Enclosure: [] as number[] };
      for (let run = 0; run < RUNS; run++)
        for (const stage of ["Review", "Enclosure"] as const)
          times[stage].push(await turnCost(page, stage, `Read the comments, ${stage} ${run}.`));
      const [review, enclosure] = [middle(times.Review), middle(times.Enclosure)];
      return [
        { what: `the page's work in a turn of ${CALLS.length} calls, on Enclosure`, on, ours: enclosure },
        { what: "  more than that on Review", on, ours: review - enclosure, under: 500 },
      ];
    });
  } finally {
    await browser.close();
    rmSync(scratch, { recursive: true, force: true });
  }
}

/** Each symbol lacks a footprint library of its own, so that KiCad words each finding in another way. */
function sheetWithoutLibraries(): string {
  const id = (n: number) => `00000000-0000-4000-8000-${String(n).padStart(12, "0")}`;
  const symbols = Array.from({ length: SYMBOLS }, (_, n) => {
    const at = `(at ${20 + (n % 100) * 7.62} ${20 + Math.floor(n / 100) * 7.62} 0)`;
    const path = `(path "/${id(0)}" (reference "U${n + 1}") (unit 1))`;
    return `(symbol (lib_id "x:Mark") ${at} (unit 1) (in_bom yes) (on_board yes) (uuid "${id(n + 1)}")
      (property "Reference" "U${n + 1}" ${at}) (property "Value" "Mark" ${at}) (property "Footprint" "lib${n}:P" ${at})
      (instances (project "marks" ${path})))`;
  });
  return `(kicad_sch (version 20250114) (generator "bench") (uuid "${id(0)}") (paper "A0")
    (lib_symbols (symbol "x:Mark" (in_bom yes) (on_board yes) (property "Reference" "U" (at 0 0 0))
      (property "Value" "Mark" (at 0 0 0)) (property "Footprint" "" (at 0 0 0)))) ${symbols.join("\n")})`;
}

/** In milliseconds of processor time, which a busy machine does not lengthen much. */
async function turnCost(page: Page, stage: string, message: string): Promise<number> {
  await page
    .getByRole("navigation", { name: "Stages" })
    .getByRole("button", { name: new RegExp(`^${stage}`) })
    .click();
  const devtools = await page.context().newCDPSession(page);
  await devtools.send("Performance.enable", { timeDomain: "threadTicks" });
  const spent = async () => {
    await page.waitForTimeout(1000);
    const { metrics } = await devtools.send("Performance.getMetrics");
    return 1000 * (metrics.find(({ name }) => name === "TaskDuration")?.value ?? 0);
  };
  await page.getByRole("button", { name: "New chat", exact: true }).click();
  const before = await spent();
  await page.getByRole("textbox", { name: "Message" }).fill(message);
  await page.keyboard.press("Enter");
  // Looking through the findings, too, would be the page's work.
  await page.locator(".agent-pane").getByText("Read.", { exact: true }).waitFor();
  const cost = (await spent()) - before;
  await devtools.detach();
  return cost;
}
