// Opens the hub's pages in the person's browser, signed in.

import { randomBytes } from "node:crypto";
import { readdirSync, rmSync } from "node:fs";
import { mkdir, mkdtemp, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Auth } from "../auth.js";
import { detach } from "../desktop.js";
import { alive } from "../env.js";

const KEEP_MS = 15_000;

/** The folders of `visibleFolder`, by name, with their process. */
export const PAGE_FOLDER = /^open-vesk-(\d+)-/;

/** The link that signs a browser in. Browsers don't send what stands behind the #. */
export const signInLink = (address: string, auth: Auth): string => `${address}/#token=${auth.uiToken()}`;

/**
 * Opens a link in the default browser. Every user of the computer can read command lines, so the browser is given a
 * private page that leads to the link; the page is gone when this ends.
 */
export async function openSignedIn(privateDir: string, link: string, keepMs = KEEP_MS): Promise<void> {
  await mkdir(privateDir, { recursive: true, mode: 0o700 });
  const folder = process.platform === "linux" ? await visibleFolder() : null;
  const page = join(folder ?? privateDir, `open-vesk-${randomBytes(6).toString("hex")}.html`);
  const remove = () => rmSync(folder ?? page, { recursive: true, force: true });
  const script = `location.replace(${JSON.stringify(link)})`;
  process.once("exit", remove);
  try {
    await writeFile(
      page,
      `<!doctype html><meta charset="utf-8"><title>Opening Vesk…</title><script>${script}</script>\n`,
      { mode: 0o600 },
    );
    await detach(...openerOf(page));
    await wait(keepMs);
  } finally {
    process.off("exit", remove);
    remove();
  }
}

/**
 * A private folder (`mkdtemp` makes no other) that every browser can read. Ubuntu's are snaps, which see no hidden
 * folder of the home and have a /tmp of their own.
 */
const visibleFolder = () => mkdtemp(join(homedir(), `open-vesk-${process.pid}-`));

/** Removes the folders of processes that were killed before they could. */
export function removeLeftPages(): void {
  let names: string[] = [];
  try {
    names = readdirSync(homedir());
  } catch {
    // a service's user may have no home
  }
  for (const name of names) {
    const [, pid] = PAGE_FOLDER.exec(name) ?? [];
    if (pid && !alive(Number(pid))) rmSync(join(homedir(), name), { recursive: true, force: true });
  }
}

function openerOf(page: string): [program: string, args: string[]] {
  if (process.platform === "darwin") return ["open", [page]];
  if (process.platform === "win32") return ["rundll32.exe", ["url.dll,FileProtocolHandler", page]];
  return ["xdg-open", [page]];
}
