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
