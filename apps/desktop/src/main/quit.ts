// Quitting: the question about what it would stop, and starting again as another computer's client or as its own.

import { app } from "electron";
import { BACKGROUND_FLAG } from "../background.js";
import { mayGoOn } from "./question.js";
import { isLink, ownCommand, state } from "./state.js";

/** Decides to quit, unless something is at work and the person would rather not. */
export function mayQuit(): boolean {
  const stopped = wouldStop();
  state.quitting ||= stopped === null || mayGoOn(["Cancel", "Quit"], stopped);
  return state.quitting;
}

function wouldStop(): { message: string; detail: string } | null {
  const { running, tasks } = state;
  const what = tasks.join(", ");
  if (running.length > 0)
    return {
      message: running.length === 1 ? "An agent is running" : `${running.length} agents are running`,
      detail:
        `Quitting stops ${running.map(({ title }) => `“${title}”`).join(", ")}. Changes made so far are kept and can be undone.` +
        (what && ` It also stops this, unfinished: ${what}.`),
    };
  return what ? { message: what, detail: "Quitting stops this, unfinished." } : null;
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
