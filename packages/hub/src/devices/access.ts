// Decides who may use this hub over the network: keeps the remote-access settings and the paired devices, pairs new
// ones with a code or by the person's Allow on this computer, and knows a paired device by its token. The token itself
// is never kept, only its keyed hash.

import { randomBytes, randomInt, randomUUID, timingSafeEqual } from "node:crypto";
import { join } from "node:path";
import type { DeviceAccess as AccessLevel } from "@gavrovesk/protocol/access";
import { pairingLink } from "@gavrovesk/protocol/devices";
import { isRecord, isText, recordOf } from "@gavrovesk/protocol/json";
import type {
  ConnectedDevice,
  DeviceKind,
  DevicesState,
  PairedDevice,
  PairingAsk,
  PairingView,
} from "@gavrovesk/protocol/wire/devices";
import { readObject, replacePrivate } from "../files.js";
import { hubName, localName, networkAddresses, plainAddress } from "./addresses.js";
import { browserFingerprint, type DeviceCertificate, loadCertificate } from "./certificate.js";

export { deviceSourceOk, hubName, localName, networkAddresses, plainAddress } from "./addresses.js";

export interface Refusal {
  ok: false;
  /** An HTTP status. */
  status: number;
  error: string;
}

export type PairResult =
  | Refusal
  | {
      ok: true;
      token: string;
      deviceId: string;
      kind: DeviceKind;
      access: AccessLevel;
      hub: string;
      addresses: string[];
      port: number;
    };

export interface DeviceAccessOptions {
  /** The hub's home; without it nothing outlives the process. */
  dir: string | null;
  /** The keyed hash under which a token's device is kept. */
  deviceKey: (token: string) => string;
  now?: () => number;
  addresses?: () => string[];
}

export const DEFAULT_DEVICE_PORT = 3871;
export const PAIRING_MS = 600_000;
export const PAIRING_TRIES = 5;
export const ALLOW_MS = 120_000;
/** After so many that came to nothing, a device must use the code. */
export const ASKS_WITHOUT_CODE = 3;
export const ASKS_MS = 3_600_000;
export const ASKS_WAITING = 3;
/** Without those that look alike. */
export const CODE_LETTERS = "23456789ABCDEFGHJKMNPQRSTVWXYZ";
export const KIND_NAMES: Readonly<Record<DeviceKind, string>> = {
  phone: "Phone",
  computer: "Computer",
  browser: "Browser",
};

const MAX_NAME = 64;
const SEEN_MS = 60_000;
const HEX_64 = /^[0-9a-f]{64}$/;

/** What pairs a phone by its camera, a computer by a pasted link, and anything by typing; null once used. */
interface Codes {
  qr: string | null;
  link: string | null;
  typed: string | null;
}

interface PairingWindow {
  codes: Codes;
  expiresAt: number;
  failures: number;
}

type Answer = "allow" | "deny" | "timeout" | "gone";

/** What a device asks with, in its own words but for the address. */
export interface PairRequest {
  code?: unknown;
  name?: unknown;
  /** What it says it is. */
  kind?: unknown;
  /** An id that it keeps for itself. */
  device?: unknown;
  address: string | null | undefined;
  /** Fires when its request is dropped. */
  gone: AbortSignal;
}

export class DeviceAccess {
  readonly #opts: DeviceAccessOptions;
  readonly #now: () => number;

  #enabled: boolean;
  #browsers: boolean;
  #port: number;
  /** By the keyed hash of their tokens. */
  readonly #devices: Map<string, PairedDevice>;
  #savedAt = Number.NEGATIVE_INFINITY;

  #listening: number | null = null;
  #problem: string | null = null;
  #apply: () => Promise<void> = async () => {};
  #tls: (DeviceCertificate & { browser: string }) | undefined;
  /** Open sockets by device id. */
  readonly #connections = new Map<string, number>();

  #window: PairingWindow | null = null;
  readonly #pending = new Map<string, { ask: PairingAsk; answer: (answer: Answer) => void }>();
  /** Asks without a code, by device and by address: those that came to nothing, and those that wait. */
  readonly #asked = new Map<string, { tries: number; at: number }>();
  readonly #asking = new Set<string>();
  #asksWaiting = 0;

  readonly #changeListeners = new Set<(state: DevicesState) => void>();
  readonly #revokeListeners = new Set<(deviceId: string) => void>();

  constructor(opts: DeviceAccessOptions) {
    this.#opts = opts;
    this.#now = opts.now ?? Date.now;
    const saved = (opts.dir === null ? null : readObject(join(opts.dir, "devices.json"))) ?? {};
    this.#enabled = saved.enabled === true;
    this.#browsers = saved.browsers === true;
    this.#port = isPort(saved.port) ? saved.port : DEFAULT_DEVICE_PORT;
    this.#devices = new Map();
    for (const [key, device] of Object.entries(recordOf(saved.devices)))
      if (HEX_64.test(key) && isRecord(device) && isText(device.id))
        this.#devices.set(key, restrained(device as unknown as PairedDevice));
  }

  // The settings, and the server's side of them

  get enabled(): boolean {
    return this.#enabled;
  }

  get port(): number {
    return this.#port;
  }

  get name(): string {
    return hubName();
  }

  addresses(): string[] {
    return (this.#opts.addresses ?? networkAddresses)();
  }

  /** The device front's key and certificate, loaded or made at the first call. */
  tls(): DeviceCertificate {
    if (this.#tls === undefined) {
      const { dir } = this.#opts;
      const own = localName();
      const names = [own, "localhost", "127.0.0.1", ...this.addresses().filter((address) => address !== own)];
      const folder = dir === null ? null : join(dir, "device-tls");
      const made = loadCertificate(folder, `Gavro Vesk hub ${hubName()}`, names, this.#now());
      this.#tls = { ...made, browser: browserFingerprint(made.cert) };
    }
    const { key, cert, fingerprint } = this.#tls;
    return { key, cert, fingerprint };
  }

  /** What a browser's sign-in page shows, so that the person can compare. */
  about(): { name: string; certificate: string } {
    this.tls();
    return { name: hubName(), certificate: this.#tls!.browser };
  }

  /** Takes the server's operation that opens or closes the device front as the settings say. */
  useListener(apply: () => Promise<void>): void {
    this.#apply = apply;
  }

  /** The server tells where the device front listens now, or why not. */
  setListening(port: number | null, problem: string | null = null): void {
    this.#listening = port;
    this.#problem = problem;
    if (port === null) this.#window = null;
    this.#notify();
  }

  async setEnabled(enabled: boolean, port?: number): Promise<void> {
    if (port !== undefined && !isPort(port)) throw new Error("The port must be a number from 0 to 65535.");
    this.#enabled = enabled;
    this.#port = port ?? this.#port;
    if (!enabled) this.#window = null;
    try {
      this.#save();
    } finally {
      // Also when it can't be saved: a front that was turned off must close.
      this.#notify();
      await this.#apply();
    }
  }

  /** Turning browsers off ends the pairing of each. */
  setBrowsers(enabled: boolean): void {
    if (enabled === this.#browsers) return;
    this.#browsers = enabled;
    const ended = enabled ? [] : [...this.#devices].filter(([, { kind }]) => kind === "browser");
    if (!enabled) for (const { ask, answer } of [...this.#pending.values()]) if (ask.kind === "browser") answer("deny");
    this.#end(ended);
  }

  revoke(deviceId: string): void {
    const ended = [...this.#devices].filter(([, { id }]) => id === deviceId);
    if (ended.length === 0) throw new Error("No such device.");
    this.#end(ended);
  }

  /** Saves the settings without these devices; their sockets close even when that fails. */
  #end(ended: readonly [key: string, device: PairedDevice][]): void {
    for (const [key] of ended) this.#devices.delete(key);
    try {
      this.#save();
    } finally {
      for (const [, { id }] of ended) for (const listener of this.#revokeListeners) listener(id);
      this.#notify();
    }
  }

  // What the UI is told

  state(): DevicesState {
    const addresses = this.addresses();
    return {
      enabled: this.#enabled,
      browsers: this.#browsers,
      port: this.#port,
      listening: this.#listening,
      problem: this.#problem,
      addresses,
      fingerprint: this.#tls?.fingerprint ?? null,
      certificate: this.#tls?.browser ?? null,
      devices: [...this.#devices.values()].map((device) => this.#view(device)).sort((a, b) => b.pairedAt - a.pairedAt),
      pairing: this.#pairing(addresses),
      pending: [...this.#pending.values()].map(({ ask }) => ask).sort((a, b) => a.at - b.at),
    };
  }

  onChange(listener: (state: DevicesState) => void): () => void {
    this.#changeListeners.add(listener);
    return () => void this.#changeListeners.delete(listener);
  }

  /** The listener gets the id of each device whose pairing ends. */
  onRevoke(listener: (deviceId: string) => void): () => void {
    this.#revokeListeners.add(listener);
    return () => void this.#revokeListeners.delete(listener);
  }

  #notify(): void {
    const state = this.state();
    for (const listener of this.#changeListeners) listener(state);
  }

  // Paired devices

  /** The device that a token belongs to, noted as seen; null for any other token. */
  check(token: unknown, address?: string | null): ConnectedDevice | null {
    if (!isText(token) || !HEX_64.test(token)) return null;
    const device = this.#devices.get(this.#opts.deviceKey(token));
    if (device === undefined) return null;
    device.lastSeen = this.#now();
    if (address) device.address = plainAddress(address);
    if (this.#now() - this.#savedAt >= SEEN_MS)
      try {
        this.#save();
      } catch {
        // A full disk is no reason to lock devices out.
      }
    return this.#view(device);
  }

  kindOf(deviceId: string): DeviceKind {
    return this.#find(deviceId)?.kind ?? "phone";
  }

  accessOf(deviceId: string): AccessLevel {
    return this.#find(deviceId)?.access ?? "device";
  }

  /** One of the device's sockets opened (1) or closed (-1). */
  connection(deviceId: string, delta: number): void {
    const count = (this.#connections.get(deviceId) ?? 0) + delta;
    if (count > 0) this.#connections.set(deviceId, count);
    else this.#connections.delete(deviceId);
    this.#notify();
  }

  #find(deviceId: string): PairedDevice | undefined {
    return [...this.#devices.values()].find(({ id }) => id === deviceId);
  }

  #view(device: PairedDevice): ConnectedDevice {
    return { ...device, connected: this.#connections.has(device.id) };
  }

  // Pairing

  openPairing(): PairingView {
    if (!this.#enabled || this.#listening === null) throw new Error("Allow remote connections first.");
    this.#window = {
      codes: {
        qr: randomBytes(16).toString("base64url"),
        link: randomBytes(16).toString("base64url"),
        typed: Array.from({ length: 8 }, () => CODE_LETTERS[randomInt(CODE_LETTERS.length)]).join(""),
      },
      expiresAt: this.#now() + PAIRING_MS,
      failures: 0,
    };
    this.#notify();
    return this.#pairing(this.addresses())!;
  }

  cancelPairing(): void {
    if (this.#openWindow() === null) return;
    this.#window = null;
    this.#notify();
  }

  /** The person's answer to a device that waits. */
  decide(id: string, allow: boolean): void {
    const waiting = this.#pending.get(id);
    if (waiting === undefined) throw new Error("Nothing is waiting to pair.");
    waiting.answer(allow ? "allow" : "deny");
  }

  /** Answers a device that wants to pair. */
  async pair(request: PairRequest): Promise<PairResult> {
    const { code, name, kind, address } = request;
    if (code === undefined || code === null || code === "") return this.pairAsked(request);
    const hub = hubName();
    const window = this.#openWindow();
    if (window === null) return refuse(403, `Pairing is not open on ${hub}.`);

    const which = matching(window.codes, code);
    const pairs = which && kindFor(which, kind);
    if (!which || !pairs) {
      window.failures++;
      if (window.failures < PAIRING_TRIES) return refuse(401, "The pairing code is not valid.");
      this.#window = null;
      this.#notify();
      return refuse(429, `Too many wrong codes. Pair again on ${hub}.`);
    }
    if (pairs === "browser" && !this.#browsers) return refuse(403, `Browsers are not allowed on ${hub}.`);

    // Spent before the wait begins, so that nothing pairs twice with one code.
    window.codes[which] = null;
    if (Object.values(window.codes).every((left) => left === null)) this.#window = null;
    this.#notify();
    if (which === "qr") return this.#issue(cleanName(name, pairs), pairs, address);
    return this.#pairAllowed(request, pairs, { advice: " Pair again." });
  }

  /** Answers a device that found this computer on the network and has no code. */
  async pairAsked(request: PairRequest): Promise<PairResult> {
    const { kind, device, address } = request;
    const hub = hubName();
    if (!this.#enabled) return refuse(403, `Remote connections are off on ${hub}.`);
    const pairs = kind ?? "phone";
    if (!isKind(pairs)) return refuse(400, "Not a device kind.");
    if (pairs === "browser" && !this.#browsers) return refuse(403, `Browsers are not allowed on ${hub}.`);

    const keys: string[] = [];
    if (isText(device) && /^[\w-]{8,64}$/.test(device)) keys.push(`device ${device}`);
    if (address) keys.push(`address ${plainAddress(address)}`);
    if (keys.length === 0) return refuse(400, "Not a device.");
    if (keys.some((key) => this.#triesOf(key) >= ASKS_WITHOUT_CODE))
      return refuse(428, `Enter the code from Settings › Remote › Pair on ${hub}.`);
    if (keys.some((key) => this.#asking.has(key))) return refuse(409, `Already waiting for Allow on ${hub}.`);
    if (this.#asksWaiting >= ASKS_WAITING)
      return refuse(429, `Too many requests. Enter the code from Settings › Remote › Pair on ${hub}.`);

    for (const key of keys) this.#asking.add(key);
    this.#asksWaiting++;
    try {
      const answered = (allowed: boolean) => {
        for (const key of keys)
          if (allowed) this.#asked.delete(key);
          else this.#asked.set(key, { tries: this.#triesOf(key) + 1, at: this.#now() });
      };
      return await this.#pairAllowed(request, pairs, { answered });
    } finally {
      for (const key of keys) this.#asking.delete(key);
      this.#asksWaiting--;
    }
  }

  /** Asks without a code that came to nothing, the last of them less than an hour ago. */
  #triesOf(key: string): number {
    const asked = this.#asked.get(key);
    return asked !== undefined && this.#now() - asked.at < ASKS_MS ? asked.tries : 0;
  }

  /** Pairs a device once the person allows it. */
  async #pairAllowed(
    request: PairRequest,
    kind: DeviceKind,
    { advice = "", answered }: { advice?: string; answered?: (allowed: boolean) => void },
  ): Promise<PairResult> {
    const { address, gone } = request;
    const hub = hubName();
    const name = cleanName(request.name, kind);
    const answer = await this.#ask(name, kind, address, gone);
    answered?.(answer === "allow");
    if (answer === "deny") return refuse(403, `Not allowed on ${hub}.`);
    if (answer === "timeout") return refuse(408, `No answer on ${hub}.${advice}`);
    if (answer === "gone") return refuse(408, "The request was dropped.");
    if (kind === "browser" && !this.#browsers) return refuse(403, `Browsers are not allowed on ${hub}.`);
    return this.#issue(name, kind, address);
  }

  #ask(name: string, kind: DeviceKind, address: string | null | undefined, gone: AbortSignal): Promise<Answer> {
    const ask: PairingAsk = {
      id: randomUUID(),
      name,
      kind,
      address: address ? plainAddress(address) : null,
      at: this.#now(),
    };
    return new Promise((resolve) => {
      const answer = (given: Answer) => {
        if (!this.#pending.delete(ask.id)) return;
        clearTimeout(timer);
        gone.removeEventListener("abort", dropped);
        resolve(given);
        this.#notify();
      };
      const dropped = () => answer("gone");
      const timer = setTimeout(() => answer("timeout"), ALLOW_MS).unref();
      gone.addEventListener("abort", dropped);
      this.#pending.set(ask.id, { ask, answer });
      this.#notify();
      if (gone.aborted) dropped();
    });
  }

  /** Pairs a device. Its token is in the answer and nowhere else. */
  #issue(name: string, kind: DeviceKind, address: string | null | undefined): PairResult {
    const token = randomBytes(32).toString("hex");
    const key = this.#opts.deviceKey(token);
    const now = this.#now();
    const device: PairedDevice = {
      id: randomUUID(),
      name,
      kind,
      access: kind === "phone" ? "device" : "everything",
      pairedAt: now,
      lastSeen: now,
      address: address ? plainAddress(address) : null,
    };
    this.#devices.set(key, device);
    try {
      this.#save();
    } catch (error) {
      this.#devices.delete(key);
      throw error;
    }
    this.#notify();
    return {
      ok: true,
      token,
      deviceId: device.id,
      kind,
      access: device.access,
      hub: hubName(),
      addresses: this.addresses(),
      port: this.#listening ?? this.#port,
    };
  }

  /** The pairing window, closed when its time is over, or the clock was set back by more than that. */
  #openWindow(): PairingWindow | null {
    const left = this.#window === null ? 0 : this.#window.expiresAt - this.#now();
    if (left <= 0 || left > 2 * PAIRING_MS) this.#window = null;
    return this.#window;
  }

  #pairing(addresses: readonly string[]): PairingView | null {
    const window = this.#openWindow();
    const port = this.#listening;
    if (window === null || port === null) return null;
    const { qr, link, typed } = window.codes;
    const linkOf = (code: string | null) =>
      code === null ? null : pairingLink(hubName(), addresses, port, code, this.tls().fingerprint);
    return {
      link: linkOf(qr),
      computerLink: linkOf(link),
      code: typed === null ? null : `${typed.slice(0, 4)}-${typed.slice(4)}`,
      expiresAt: window.expiresAt,
    };
  }

  #save(): void {
    if (this.#opts.dir === null) return;
    this.#savedAt = this.#now();
    const saved = {
      enabled: this.#enabled,
      browsers: this.#browsers,
      port: this.#port,
      devices: Object.fromEntries(this.#devices),
    };
    replacePrivate(join(this.#opts.dir, "devices.json"), JSON.stringify(saved));
  }
}

/** A saved device with no more access than its kind may hold. */
function restrained(device: PairedDevice): PairedDevice {
  const kind = device.kind === "computer" || device.kind === "browser" ? device.kind : "phone";
  return { ...device, kind, access: kind !== "phone" && device.access === "everything" ? "everything" : "device" };
}

/** Which of the codes was presented. People type theirs in any case, with or without the hyphen. */
function matching(codes: Codes, presented: unknown): keyof Codes | null {
  if (!isText(presented)) return null;
  if (sameCode(codes.qr, presented)) return "qr";
  if (sameCode(codes.link, presented)) return "link";
  return sameCode(codes.typed, presented.replace(/[^a-z0-9]/gi, "").toUpperCase()) ? "typed" : null;
}

function sameCode(code: string | null, presented: string): boolean {
  if (code === null) return false;
  const a = Buffer.from(code);
  const b = Buffer.from(presented);
  return a.length === b.length && timingSafeEqual(a, b);
}

/** What a code pairs, given what the device says it is; null when the two don't go together. */
function kindFor(code: keyof Codes, named: unknown): DeviceKind | null {
  const own = code === "qr" ? "phone" : code === "link" ? "computer" : null;
  const kind = named ?? own ?? "browser";
  return isKind(kind) && (own === null || kind === own) ? kind : null;
}

function cleanName(name: unknown, kind: DeviceKind): string {
  const clean = isText(name)
    ? name
        .trim()
        .replace(/[\0-\x1f]/g, "")
        .slice(0, MAX_NAME)
    : "";
  return clean.trim() === "" ? KIND_NAMES[kind] : clean;
}

const refuse = (status: number, error: string): Refusal => ({ ok: false, status, error });
const isKind = (value: unknown): value is DeviceKind => isText(value) && Object.hasOwn(KIND_NAMES, value);
const isPort = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 0 && Number(value) <= 65535;
