// Quitting: the question about what it would stop, and starting again as another computer's client or as its own.

import { setTimeout as wait } from "node:timers/promises";
import { app } from "electron";
import { BACKGROUND_FLAG } from "../background.js";
import { mayGoOn } from "./question.js";
import { isLink, ownCommand, state } from "./state.js";
import { lookAtHub } from "./status.js";

/** What is done by then needs no question. */
const SOON_MS = 3000;
const AGAIN_MS = 200;

let isAsked = false;

/** Quits as the person asks for it. */
export async function askToQuit(): Promise<void> {
  if (isAsked) return;
  isAsked = true;
  await lookOnceMore();
  isAsked = false;
  app.quit();
}

/** What the person began since the last look at the hub would end without a word. */
export async function lookOnceMore(): Promise<void> {
  if (!state.endsHub) return;
  const soon = Date.now() + SOON_MS;
  await lookAtHub();
  while (state.running.length === 0 && state.tasks.length > 0 && Date.now() < soon) {
    await wait(AGAIN_MS);
    await lookAtHub();
  }
}

/** Decides to quit, unless something is at work and the person would rather not. */
export function mayQuit(): boolean {
  const stopped = state.endsHub ? wouldStop() : null;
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
