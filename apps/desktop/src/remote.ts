// Pairing with another computer's hub, and finding it again at a later start. Its certificate is self-signed and
// trusted by its pin alone: whoever gives these functions their `fetch` sees to that.

import { hostname } from "node:os";
import { fingerprintOf } from "@gavrovesk/hub/devices/certificate";
import { run } from "@gavrovesk/hub/run";
import type { PairResult } from "@gavrovesk/protocol/desktop";
import { urlHost } from "@gavrovesk/protocol/devices";
import { filled, isText, type Json, listOf, recordOf } from "@gavrovesk/protocol/json";
import { messageOf } from "@gavrovesk/protocol/text";

/** Where a computer may be, and how it is known. */
export interface Pinned {
  addresses: string[];
  pin: string;
}

export interface PairingLink extends Pinned {
  hub: string;
  port: number;
  code: string;
}

/** What `remote.json` holds. */
export interface RemoteRecord extends Pinned {
  hub: string;
  port: number;
  deviceId: string;
  /** The device token, encrypted by the system's key store, in base64. */
  sealed: string;
}

export type Fetch = (url: string, init: RequestInit) => Promise<Response>;

type Refusal = Extract<PairResult, { ok: false }>;

const MAX_NAME = 64;
const MAX_ADDRESSES = 8;
/** The other computer waits two minutes for its person. */
const PAIR_MS = 130_000;
const CONNECT_MS = 5000;

export const refusal = (error: string): Refusal => ({ ok: false, error });

/** Reads a pairing link; null for any other text. */
export function pairingLink(text: string): PairingLink | null {
  const url = URL.canParse(text.trim()) ? new URL(text.trim()) : null;
  if (url?.protocol !== "gavrovesk:" || url.host + url.pathname !== "pair") return null;
  const field = (name: string) => url.searchParams.get(name) ?? "";
  const addresses = field("h")
    .split(",")
    .flatMap((address) => address.trim() || []);
  const [port, code, pin] = [Number(field("p")), field("c"), field("f")];
  if (field("v") !== "1" || !addresses[0] || !isPort(port) || !/^[\w-]{16,}$/.test(code) || !isPin(pin)) return null;
  return { hub: nameOf(field("n")) || addresses[0], addresses, port, code, pin };
}

export function readRemote(saved: Json | null | undefined): RemoteRecord | null {
  const { hub, addresses, port, pin, deviceId, sealed } = saved ?? {};
  const hosts = listOf(addresses);
  if (!isText(hub) || !isPort(port) || !isPin(pin) || !isText(deviceId) || !isText(sealed)) return null;
  if (hosts.length === 0 || !hosts.every((host) => isText(host) && host !== "")) return null;
  return { hub, addresses: hosts as string[], port, pin, deviceId, sealed };
}

/**
 * Asks the computer, at one address after the other, to let this one in.
 * @param found the computer was picked from those on the network, not named by a link
 */
export async function askToPair(
  link: PairingLink,
  found: boolean,
  fetch: Fetch,
  seal: (token: string) => string,
): Promise<{ ok: true; record: RemoteRecord } | Refusal> {
  const name = (await computerName()).slice(0, MAX_NAME);
  const body = JSON.stringify({ ...(link.code && { code: link.code }), name, kind: "computer" });
  let refusedCertificate = false;
  for (const address of link.addresses) {
    let response: Response;
    try {
      response = await fetch(`https://${urlHost(address)}:${link.port}/api/pair`, {
        method: "POST",
        headers: { "content-type": "application/json" },
        body,
        signal: AbortSignal.timeout(PAIR_MS),
      });
    } catch (error) {
      refusedCertificate ||= certFailure(error);
      continue;
    }
    if (!response.ok) {
      const said = (await response.text()).trim() || `Pairing failed (${response.status}).`;
      return { ...refusal(said), ...(response.status === 428 && { needsCode: true }) };
    }
    const answer = recordOf(await response.json());
    if (!isText(answer.token) || !/^[0-9a-f]{64}$/.test(answer.token))
      return refusal("The other computer answered with no sign-in.");
    return { ok: true, record: recordFor(link, answer, seal(answer.token)) };
  }
  if (!refusedCertificate) return refusal(`Can't reach ${link.hub}.`);
  const fault = found ? "changed since it was picked" : "isn't the one the link names";
  return refusal(`${link.hub}'s certificate ${fault}. Nothing was sent.`);
}

function recordFor(link: PairingLink, answer: Json, sealed: string): RemoteRecord {
  const further = listOf(answer.addresses)
    .filter(isText)
    .filter((address) => /^[\w.:-]{1,253}$/.test(address));
  return {
    hub: nameOf(filled(answer.hub) ?? "") || link.hub,
    addresses: [...new Set([...link.addresses, ...further])].slice(0, MAX_ADDRESSES),
    port: isPort(answer.port) ? answer.port : link.port,
    pin: link.pin,
    deviceId: isText(answer.deviceId) ? answer.deviceId : "",
    sealed,
  };
}

/** The origin at which the computer takes the token, or why there is none. */
export async function reach(
  { addresses, port }: RemoteRecord,
  token: string,
  fetch: Fetch,
): Promise<{ url: string } | "refused" | "unreachable"> {
  for (const address of addresses) {
    const url = `https://${urlHost(address)}:${port}`;
    const response = await fetch(`${url}/api/status`, {
      headers: { authorization: `Bearer ${token}` },
      signal: AbortSignal.timeout(CONNECT_MS),
    }).catch(() => null); // it is not at this address
    if (response?.status === 401) return "refused";
    if (response?.ok) return { url };
  }
  return "unreachable";
}

/** Whether a host's certificate is the expected computer's; null when the host is none of its addresses. */
export function hasPin({ addresses, pin }: Pinned, host: string, certificatePem: string): boolean | null {
  if (!addresses.some((address) => bare(address).toLowerCase() === bare(host).toLowerCase())) return null;
  try {
    return fingerprintOf(certificatePem) === pin;
  } catch {
    return false; // it can't be read
  }
}

/** A typed code as it is sent: "" for none, null for one that can't be right. */
export function typedCode(typed: unknown): string | null {
  const code = isText(typed) ? typed.replace(/[\s-]/g, "").toUpperCase() : "";
  return /^([A-Z0-9]{8})?$/.test(code) ? code : null;
}

/** What macOS calls this computer; "" elsewhere. */
export async function scutil(what: "ComputerName" | "LocalHostName", system = process.platform): Promise<string> {
  if (system !== "darwin") return "";
  const { error, stdout } = await run("scutil", ["--get", what], { timeoutMs: 2000 });
  return error ? "" : stdout.trim();
}

const computerName = async () => (await scutil("ComputerName")) || hostname().replace(/\.local$/, "");
const certFailure = (error: unknown) => /CERT/i.test(messageOf(error));
const bare = (host: string) => host.replace(/^\[(.*)\]$/, "$1");
const nameOf = (text: string) => text.trim().slice(0, MAX_NAME);
const isPin = (value: unknown): value is string => isText(value) && /^[\w-]{43}$/.test(value);
const isPort = (value: unknown): value is number =>
  typeof value === "number" && Number.isInteger(value) && value >= 1 && value <= 65535;
