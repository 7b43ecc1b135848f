// Questions that hold up the whole application until they are answered.

import { BrowserWindow, dialog } from "electron";

/** The first button says no. The box stays before the window: behind it, nothing would tell why no menu answers. */
export function mayGoOn(buttons: [no: string, yes: string], text: { message: string; detail: string }): boolean {
  const box = { type: "warning", buttons, defaultId: 0, cancelId: 0, ...text } as const;
  // With a minimized window, some desktops hide its boxes, too.
  const window = BrowserWindow.getAllWindows().find((window) => window.isVisible() && !window.isMinimized());
  return (window ? dialog.showMessageBoxSync(window, box) : dialog.showMessageBoxSync(box)) === 1;
}
