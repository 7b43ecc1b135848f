/*
 * Follows the sign-in link through its whole life in a real browser: opened, opened again in a
 * running tab, given up by signing out, and pasted into the form. After the link is used, both the
 * address and the tab's history are searched for its token.
 */
import { expect, test } from "vitest";
import { look, openWorkbench, route } from "../../../../testing/browser.js";

test("the link's token leaves the address and the history, a second tab works, and signing out locks both", async () => {
  const { page, base, link } = await openWorkbench({ demo: "pic_programmer", stage: "enclosure" });
  // A page can't read the addresses in its own history, so they are asked for over the devtools
  // protocol.
  const devtools = await page.context().newCDPSession(page);

  // The same in a tab that has the page open, which then stays where it is.
  const openLink = () => page.evaluate((link) => void (location.href = `${link}&s=fab`), link);
  const noToken = async () => {
    await expect.poll(() => page.evaluate("location.href")).toBe(`${base}/#s=enclosure`);
    const { entries } = await devtools.send("Page.getNavigationHistory");
    expect(entries.map(({ url }) => url).join()).not.toContain("token");
  };
  await noToken();
  await openLink();
  await noToken();

  const second = await page.context().newPage();
  await second.goto(`${base}/#s=enclosure`);
  await second.getByRole("button", { name: "Schematic 2 sheets" }).waitFor();
  await look(second, "workspace");

  await page.getByRole("button", { name: "Sign out" }).click();
  // Signing out in one tab has to lock the other too, without a reload.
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
  // The field still holds the text refused last, so Enter alone sends it again. This time the
  // message must blame the hub and not the link.
  await route(page, "**/api/session", (request) => request.abort());
  await page.keyboard.press("Enter");
  await page.getByRole("alert").getByText("The hub doesn’t answer.").waitFor();
  await page.unroute("**/api/session");
  await look(page, "sign-in");

  const enclosure = page.locator('[aria-current="page"]', { hasText: "Enclosure" });
  await page.getByLabel("Sign-in link").fill(link);
  await page.keyboard.press("Enter");
  await enclosure.waitFor();
  await page.getByRole("button", { name: "Sign out" }).click();
  await page.getByLabel("Sign-in link").waitFor();
  // Signed out, the same link has to sign in again and still leave no token behind.
  await openLink();
  await enclosure.waitFor();
  await noToken();
});
