// What avahi-browse (Linux) and dns-sd (macOS) print.

import { SERVICE_TYPE } from "@gavrovesk/hub/devices/announce";

/** A name came to a network interface, or left it. */
export interface Presence {
  add: boolean;
  iface: string;
  name: string;
}

export interface Location {
  /** An address on Linux, a host name on macOS. */
  host: string;
  port: number;
  hostName: string;
}

/** `=;eth0;IPv4;Lab\032PC;_gavrovesk._tcp;local;lab.local;192.0.2.7;3871;"v=1"` */
export function avahiLine(line: string): (Presence & { resolved?: Location }) | null {
  const [sign, device, protocol, name, type, , hostName = "", host = "", port = ""] = line
    .replace(/\r$/, "")
    .split(";");
  if (type !== SERVICE_TYPE || name === undefined) return null;
  const presence = { add: sign !== "-", iface: `${device}/${protocol}`, name: avahiUnescape(name) };
  if (sign === "+" || sign === "-") return presence;
  return sign === "=" && /^\d+$/.test(port) ? { ...presence, resolved: { host, port: Number(port), hostName } } : null;
}

/** `\032` is one byte, in decimal; `\.` is the character itself. */
export function avahiUnescape(field: string): string {
  const pieces = [...field.matchAll(/\\(\d{3})|\\(.)|[^\\]+|\\/gsu)].map(([whole, byte, character]) =>
    byte === undefined ? Buffer.from(character ?? whole) : Buffer.of(Number(byte) % 256),
  );
  return Buffer.concat(pieces).toString("utf8");
}

/** `12:00:01.234  Add  2  14 local.  _gavrovesk._tcp.  Lab PC` */
export function browseLine(line: string): Presence | null {
  const [, verb, iface, type, name] = /^\s*\S+\s+(Add|Rmv)\s+\d+\s+(\S+)\s+\S+\s+(\S+)\s+(.+?)\r?$/.exec(line) ?? [];
  return iface && name && type === `${SERVICE_TYPE}.` ? { add: verb === "Add", iface, name } : null;
}

/** `… can be reached at Lab-PC.local.:3871 (interface 14)` */
export function resolveLine(line: string): { host: string; port: number } | null {
  const [, host, port] = /can be reached at (\S+):(\d+) \(interface -?\d+\)/.exec(line) ?? [];
  return host ? { host: plainHost(host), port: Number(port) } : null;
}

export const plainHost = (host: string): string => host.replace(/\.$/, "").toLowerCase();
