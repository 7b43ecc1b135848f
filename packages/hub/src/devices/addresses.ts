// How other machines reach this one, and which of them may try.

import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { hostname, networkInterfaces } from "node:os";

/** Virtual machines, containers and the system's own links: never how a phone reaches this machine. */
const INTERNAL = /^(bridge|vmnet|vboxnet|docker|veth|br-|virbr|awdl|llw|anpi|ap\d)/i;

/** On Linux only Avahi's daemon answers to this machine's mDNS name; macOS and Windows do it themselves. */
const answersToName = () => process.platform !== "linux" || existsSync("/run/avahi-daemon/pid");

/** This machine's addresses, those of VPNs behind the others, and last its mDNS name, where others find it by that. */
export function networkAddresses(interfaces = networkInterfaces(), named = answersToName()): string[] {
  const local: string[] = [];
  const shared: string[] = [];
  for (const [name, addresses = []] of Object.entries(interfaces)) {
    if (INTERNAL.test(name)) continue;
    for (const { family, internal, address } of addresses) {
      if (family !== "IPv4" || internal || address.startsWith("169.254.")) continue;
      const [first, second] = address.split(".").map(Number) as [number, number];
      (first === 100 && second >= 64 && second <= 127 ? shared : local).push(address);
    }
  }
  return [...new Set([...local, ...shared, ...(named ? [localName()] : [])])];
}

/** This machine's mDNS name. */
export function localName(): string {
  const name = hostname().toLowerCase();
  return name.endsWith(".local") ? name : `${firstLabel()}.local`;
}

let known: string | undefined;

/** The computer's name as people know it. */
export function hubName(): string {
  known ??= (process.platform === "darwin" && computerName()) || firstLabel() || hostname();
  return known;
}

function computerName(): string {
  try {
    return execFileSync("scutil", ["--get", "ComputerName"], {
      encoding: "utf8",
      timeout: 2000,
      stdio: ["ignore", "pipe", "ignore"],
    }).trim();
  } catch {
    return "";
  }
}

const firstLabel = () => hostname().split(".")[0]!;

/** An IPv4 address as people read it, also when it came in over an IPv6 socket. */
export const plainAddress = (address: string): string => address.replace(/^::ffff:(?=\d+\.\d+\.\d+\.\d+$)/i, "");

/**
 * Whether a connection from this address may reach the device front. A global IPv6 address may belong to any host on
 * the internet; an IPv4 connection from there comes in only where the person forwarded a port.
 */
export function deviceSourceOk(address: string | null | undefined): boolean {
  if (!address) return false;
  const plain = plainAddress(address);
  if (!plain.includes(":") || plain === "::1") return true;
  const group = Number.parseInt(plain.split(":")[0]!, 16);
  const linkLocal = (group & 0xffc0) === 0xfe80;
  const uniqueLocal = (group & 0xfe00) === 0xfc00;
  return linkLocal || uniqueLocal;
}
