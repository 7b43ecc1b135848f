import { expect, test } from "vitest";
import { look, openWorkbench } from "../../../../testing/browser.js";

test("the link's token leaves the address and the history, a second tab works, and signing out locks both", async () => {
  const { page, base, link } = await openWorkbench({ demo: "pic_programmer", stage: "enclosure" });
  expect(await page.evaluate("location.href")).toBe(`${base}/#s=enclosure`);
  const devtools = await page.context().newCDPSession(page);
  const { entries } = await devtools.send("Page.getNavigationHistory");
  expect(entries.map(({ url }) => url).join()).not.toContain("token");

  const second = await page.context().newPage();
  await second.goto(`${base}/#s=enclosure`);
  await second.getByRole("button", { name: "Schematic 2 sheets" }).waitFor();
  await look(second, "workspace");

  await page.getByRole("button", { name: "Sign out" }).click();
  for (const tab of [page, second]) await tab.getByRole("heading", { name: "Sign-in required" }).waitFor();

  const refusals = {
    nonsense: "Invalid sign-in link. Paste the link printed by the hub.",
    ["0".repeat(64)]: "Sign-in link is not valid for this hub.",
  };
  for (const [text, refusal] of Object.entries(refusals)) {
    await page.getByLabel("Sign-in link").fill(text);
    await page.keyboard.press("Enter");
    await page.getByRole("alert").getByText(refusal).waitFor();
  }
  await look(page, "sign-in");

  await page.getByLabel("Sign-in link").fill(link);
  await page.keyboard.press("Enter");
  await page.locator('[aria-current="page"]', { hasText: "Enclosure" }).waitFor();
});
