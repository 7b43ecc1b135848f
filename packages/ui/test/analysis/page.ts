import type { Locator, Page } from "playwright-core";

type Within = Page | Locator;

export const button = (within: Within, name: string | RegExp) => within.getByRole("button", { name, exact: true });
export const field = (within: Within, name: string) => within.getByRole("textbox", { name, exact: true });
export const combo = (within: Within, name: string) => within.getByRole("combobox", { name, exact: true });
export const tab = (within: Within, name: string | RegExp) => within.getByRole("tab", { name, exact: true });

export async function enter(box: Locator, text: string): Promise<void> {
  await box.fill(text);
  await box.press("Enter");
}

/** Whether the page can be closed without a question. */
export const mayLeave = (page: Page) =>
  page.evaluate(() => dispatchEvent(new Event("beforeunload", { cancelable: true })));

/**
 * Holds the page's next request of this method back until `release()`. Wait first until those before it have arrived.
 */
export function holdBack(page: Page, method: string) {
  return page.evaluate((method) => {
    Reflect.deleteProperty(window, "release");
    const { send } = WebSocket.prototype;
    WebSocket.prototype.send = function (data) {
      if (!String(data).includes(`"${method}"`)) return send.call(this, data);
      WebSocket.prototype.send = send;
      Object.assign(window, { release: (as = method) => send.call(this, String(data).replace(method, as)) });
    };
  }, method);
}

/** @param as another method, which the hub may refuse */
export const release = async (page: Page, as = "") => {
  await page.waitForFunction("'release' in window");
  await page.evaluate(`release(${as && JSON.stringify(as)})`);
};
