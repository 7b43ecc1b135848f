// The application as another computer's client: pairing with it, and connecting to it at every later start.

import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { readObject, replacePrivate } from "@gavrovesk/hub/files";
import type { PairResult } from "@gavrovesk/protocol/desktop";
import { dialog, net, safeStorage, session } from "electron";
import { askToPair, type PairingLink, type RemoteRecord, reach, readRemote, refusal } from "../remote.js";
import { lookOnceMore, relaunch } from "./quit.js";
import { pinCertificates } from "./session.js";
import { state, userFile } from "./state.js";
import { mayLeavePage } from "./window.js";

/** The page gets its answer before the application goes. */
const RELAUNCH_MS = 300;

const file = () => userFile("remote.json");
const forget = () => rmSync(file(), { force: true });

/** Connects to the remembered computer, and lets the person decide when that fails. "own": there is none any more. */
export async function clientStart(): Promise<"connected" | "own" | "quit"> {
  for (let record: RemoteRecord | null; (record = readRemote(readObject(file()))); ) {
    const outcome = await connectRemote(record);
    if (outcome === "connected") return outcome;
    state.remote = null;
    const choice = await askWhatNow(record.hub, outcome);
    if (choice === "Quit") return "quit";
    if (choice === "Use this computer") forget();
  }
  return "own";
}

async function connectRemote(record: RemoteRecord): Promise<"connected" | "refused" | "unreachable"> {
  let token: string;
  try {
    token = safeStorage.decryptString(Buffer.from(record.sealed, "base64"));
  } catch {
    return "refused"; // the key store has another key now
  }
  state.remote = record;
  const reached = await reach(record, token, net.fetch);
  if (typeof reached === "string") return reached;
  state.hubUrl = reached.url;
  state.token = token;
  return "connected";
}

async function askWhatNow(hub: string, outcome: "refused" | "unreachable") {
  const refused = outcome === "refused";
  const buttons = [...(refused ? [] : (["Try again"] as const)), "Use this computer", "Quit"] as const;
  const { response } = await dialog.showMessageBox({
    type: "warning",
    message: refused ? `${hub} no longer allows this computer` : `Can't reach ${hub}`,
    detail: refused
      ? "Pair again from Settings › Remote on that computer."
      : "It may be off, asleep or on another network, or its Settings › Remote no longer allow connections.",
    buttons: [...buttons],
    defaultId: 0,
    cancelId: buttons.length - 1,
  });
  return buttons[response];
}

/** Pairs with a computer; the application then starts again as its client. */
export async function pair(link: PairingLink, found: boolean): Promise<PairResult> {
  await lookOnceMore();
  const before = atWork();
  if (before) return refusal(before);
  if (!safeStorage.isEncryptionAvailable()) return refusal("This computer has no key store to keep the sign-in in.");
  if (!(await mayLeavePage())) return refusal("Send what you typed first, or give it up.");
  // A session of its own, in memory: an earlier one remembers what it thought of this certificate under another pin.
  const network = session.fromPartition(randomUUID());
  pinCertificates(network, () => link);
  const paired = await askToPair(
    link,
    found,
    (url, init) => network.fetch(url, init),
    (token) => safeStorage.encryptString(token).toString("base64"),
  );
  if (!paired.ok) return paired;
  const { hub } = paired.record;
  replacePrivate(file(), JSON.stringify(paired.record, null, 2));
  // The person there may have taken two minutes to allow it.
  await lookOnceMore();
  const since = state.endsHub && atWork();
  if (since) return refusal(`Paired with ${hub}, but not connected yet. ${since} Then start Gavro Vesk anew.`);
  setTimeout(relaunch, RELAUNCH_MS);
  return { ok: true, hub };
}

/** What keeps the application from leaving this computer's hub, and what to do. */
function atWork(): string | null {
  const { running, tasks } = state;
  if (running.length > 0) return "An agent is running on this computer. Stop it first.";
  return tasks.length > 0 ? `Vesk is at work on this computer: ${tasks.join(", ")}. Wait for it first.` : null;
}

export async function disconnect(): Promise<void> {
  if (!(await mayLeavePage())) return;
  forget();
  relaunch();
}
