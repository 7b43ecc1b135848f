// What the page may ask through the bridge. Only a frame of the hub's origin is answered, and in another computer's
// client nothing that concerns this computer's own hub. A refusal is an answer, never a failure.

import { dirname } from "node:path";
import type { PairResult, PeekResult } from "@gavrovesk/protocol/desktop";
import { isText } from "@gavrovesk/protocol/json";
import { BrowserWindow, dialog, type IpcMainEvent, type IpcMainInvokeEvent, ipcMain, type WebContents } from "electron";
import type { Bridge, Channel, Request } from "../channels.cjs";
import { browse, type Computer, peek } from "../discover.js";
import { pairingLink, refusal, typedCode } from "../remote.js";
import { pair } from "./client.js";
import { appIcons, setAppIcon } from "./icon.js";
import { generalState, setDesktopSetting } from "./settings.js";
import { sameOrigin, state } from "./state.js";

type Asker = IpcMainEvent | IpcMainInvokeEvent;
/**
 * What the bridge's promise resolves to, so that a refusal can be written as a plain value of the
 * same type.
 */
type Answer<Name extends Request> = Awaited<ReturnType<Bridge[Name]>>;

interface Rule<Name extends Request> {
  may(asker: Asker): boolean;
  refused: Answer<Name>;
  /**
   * The arguments are unknown because they come from the page, and the bridge's types check
   * nothing at run time: each answer has to test or convert what it uses.
   */
  answer(page: WebContents, ...args: unknown[]): Answer<Name> | Promise<Answer<Name>>;
}

/** The frame is null once it has navigated away. */
const hubPage = ({ senderFrame }: Asker) => sameOrigin(senderFrame?.url, state.hubUrl);
/**
 * Reads state.remote at every request, so the same page is refused as soon as the application
 * becomes a client.
 */
const ownHubPage = (asker: Asker) => hubPage(asker) && !state.remote;

const NOT_HERE = refusal("Not available here.");

/**
 * The mapped type demands a rule for every request name; a request added to the bridge without one
 * doesn't compile.
 */
const RULES: { [Name in Request]: Rule<Name> } = {
  appIcons: { may: hubPage, refused: null, answer: appIcons },
  setAppIcon: { may: hubPage, refused: false, answer: (_, id) => setAppIcon(id) },
  desktopSettings: { may: hubPage, refused: null, answer: generalState },
  setDesktopSetting: { may: hubPage, refused: null, answer: (_, key, value) => setDesktopSetting(key, value) },
  pickFolder: {
    may: ownHubPage,
    refused: null,
    // The dialog opens in the folder that contains the given path: for /home/me/board it begins in
    // /home/me. Anything but text leaves the start to the system.
    answer: (page, beside) => pickFolder(page, isText(beside) ? dirname(beside) : undefined),
  },
  connectComputer: { may: ownHubPage, refused: NOT_HERE, answer: (_, link) => connectComputer(link) },
  peekComputer: { may: ownHubPage, refused: NOT_HERE, answer: (_, name) => peekComputer(String(name)) },
  connectByCode: { may: ownHubPage, refused: NOT_HERE, answer: (_, name, code) => connectByCode(name, code) },
};

/**
 * The latest result of a search, shared by all pages. It keeps the hosts, which the page isn't
 * sent, so peekComputer has to look them up here by name.
 */
let found: Computer[] = [];
/** The computers whose certificate the person has looked at: a pairing by code demands that very key. */
const picked = new Map<string, { addresses: string[]; port: number; pin: string }>();
/** What stops each page's search. */
const finding = new WeakMap<WebContents, () => void>();

/**
 * To be called once: ipcMain.handle throws when a channel already has a handler.
 */
export function answerRequests(): void {
  for (const [name, { may, refused, answer }] of Object.entries(RULES))
    ipcMain.handle(`vesk:${name}`, (asker, ...args) => (may(asker) ? answer(asker.sender, ...args) : refused));
  // A one-way message, so a refusal here is silence; results go back over "vesk:computers".
  ipcMain.on("vesk:findComputers" satisfies Channel, (asker, on) => {
    if (!ownHubPage(asker)) return;
    // The running search ends whatever the message says. Asking twice therefore leaves one search,
    // and any value but true just stops it.
    finding.get(asker.sender)?.();
    if (on === true) findComputers(asker.sender);
  });
}

async function pickFolder(page: WebContents, begin?: string): Promise<string | null> {
  const window = BrowserWindow.fromWebContents(page);
  const options: Electron.OpenDialogOptions = {
    title: "Choose project folder",
    ...(begin && { defaultPath: begin }),
    properties: ["openDirectory", "createDirectory"],
  };
  const { canceled, filePaths } = await (window
    ? dialog.showOpenDialog(window, options)
    : dialog.showOpenDialog(options));
  return canceled ? null : (filePaths[0] ?? null);
}

async function connectComputer(text: unknown): Promise<PairResult> {
  const link = isText(text) ? pairingLink(text) : null;
  if (!link) return refusal("Not a pairing link. Copy it from Pair under Settings › Remote on the other computer.");
  return pair(link, false);
}

/**
 * Works only after peekComputer succeeded for the same name, which put the address and pin in
 * picked. The entry stays, so a mistyped code can be typed again without another look.
 */
async function connectByCode(name: unknown, typed: unknown): Promise<PairResult> {
  const computer = isText(name) && picked.get(name);
  if (!computer) return refusal("Pick the computer again.");
  const code = typedCode(typed);
  if (code === null) return refusal("The code is the 8 characters under Pair on the other computer.");
  return pair({ ...computer, hub: name, code }, true);
}

async function peekComputer(name: string): Promise<PeekResult> {
  const computer = found.find((other) => other.name === name);
  if (!computer) return refusal(`${name} is no longer on this network.`);
  try {
    const { pin, certificate } = await peek(computer.host, computer.port);
    // Remembered only once the certificate has been fetched, and replaced by a later look, so the
    // pin belongs to the certificate last returned for this name.
    picked.set(name, { addresses: [computer.host], port: computer.port, pin });
    return { ok: true, certificate };
  } catch {
    return refusal(`Can't reach ${name}.`);
  }
}

/**
 * Searches until the page says stop, asks anew or is destroyed.
 */
function findComputers(page: WebContents): void {
  const stopBrowsing = browse(process.platform, (computers) => {
    // Null reaches the page as null, but counts as an empty list here, so a peek is then refused.
    found = computers ?? [];
    const shown = computers?.map(({ name, port, self }) => ({ name, port, self })) ?? null;
    // A result may still arrive when the page is gone, and sending to a destroyed one throws.
    if (!page.isDestroyed()) page.send("vesk:computers" satisfies Channel, shown);
  });
  // Takes its own listener off as well; otherwise each new search would leave one more on the
  // page.
  const stop = () => {
    stopBrowsing();
    finding.delete(page);
    page.off("destroyed", stop);
  };
  finding.set(page, stop);
  page.on("destroyed", stop);
}
