// Quitting: the question about running agents, and starting again as another computer's client or as its own.

import { app, dialog } from "electron";
import { BACKGROUND_FLAG } from "../background.js";
import { isLink, ownCommand, state } from "./state.js";

/** Decides to quit, unless agents are at work and the person would rather not. */
export function mayQuit(): boolean {
  const { quitting, running } = state;
  state.quitting =
    quitting ||
    running.length === 0 ||
    dialog.showMessageBoxSync({
      type: "warning",
      buttons: ["Cancel", "Quit"],
      defaultId: 0,
      cancelId: 0,
      message: running.length === 1 ? "An agent is running" : `${running.length} agents are running`,
      detail: `Quitting stops ${running.map(({ title }) => `“${title}”`).join(", ")}. Changes made so far are kept and can be undone.`,
    }) === 1;
  return state.quitting;
}

export function quitUnasked(): void {
  state.quitting = state.leaving = true;
  app.quit();
}

/** With a window, however this run began, and without following its link a second time. */
export function relaunch(): void {
  const args = process.argv.slice(1).filter((arg) => arg !== BACKGROUND_FLAG && !isLink(arg));
  app.relaunch({ execPath: ownCommand()[0], args });
  quitUnasked();
}
