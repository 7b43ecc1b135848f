// A plot of eight long curves in Chromium: the time from frame to frame while the cursor
// moves, and while a zoom is drawn.
import { join } from "node:path";
import type { Page } from "playwright-core";
import { launchChromium } from "../../testing/chromium.mjs";
import { DEMOS, middle, type Row } from "./bench.js";
import { withLink } from "./running.js";

const BENCH = {
  scope: { sheets: [], parts: ["R1", "C1"] },
  elements: [{ id: "VIN", kind: "V", pos: "/in", neg: "0", value: "SIN(0 1 20k)" }],
  analysis: { kind: "tran", step: "1u", stop: "4m" },
  probes: ["V(/subsheet1/in)"],
  sweep: { target: "R1", values: ["10", "20", "30", "40", "50", "60", "70", "80"] },
};

export async function rows(): Promise<Row[]> {
  const browser = await launchChromium();
  const measure = async (link: string) => {
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
    await page.goto(`${link}&s=simulate`);
    const press = (name: string) => page.getByRole("button", { name, exact: true }).click({ timeout: 120_000 });
    await press("New bench");
    await page.getByRole("tab", { name: "Text" }).click();
    await page.getByRole("textbox", { name: "Bench" }).fill(JSON.stringify(BENCH));
    await press("Save");
    await page.locator(".bench-parts").waitFor();
    await press("Run");
    await page.locator(".curve").nth(7).waitFor({ timeout: 120_000 });
    const on = "8 curves of 4,000 points";
    return [
      { what: "a frame while the cursor moves", on, ours: await frameTime(page, false), under: 1000 / 30 },
      { what: "a frame while zooming in and out", on, ours: await frameTime(page, true), under: 1000 / 30 },
    ];
  };
  const log = [{ type: "ProjectAdded", projectId: "p", name: "plots", root: "" }] as const;
  return withLink({ log, folder: join(DEMOS, "simulation/subsheets") }, measure).finally(() => browser.close());
}

/** The median time from the event that changes the plot to the frame that shows it. */
async function frameTime(page: Page, zoom: boolean): Promise<number> {
  const { x, y, width } = (await page.locator(".plot .area").boundingBox())!;
  await page.evaluate(`{
    window.times = [];
    for (const type of ${JSON.stringify(zoom ? ["pointerup", "dblclick"] : ["pointermove"])})
      window["on" + type] = ({ timeStamp }) => requestAnimationFrame(() => setTimeout(() => times.push(performance.now() - timeStamp)));
    ${zoom ? "onpointermove = null" : ""}
  }`);
  for (let i = 0; i < 40; i++) {
    await page.mouse.move(x + (width * i) / 100 + 1, y + 50);
    if (!zoom) continue;
    await page.mouse.down();
    await page.mouse.move(x + 0.9 * width, y + 50);
    await page.mouse.up();
    await page.locator(".plot .area").dispatchEvent("dblclick");
  }
  return middle(await page.evaluate<number[]>("times"));
}
