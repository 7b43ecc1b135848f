// Keeps the list of the computers on the network while they come and go. One is there as long as any interface sees it.

import { isIPv4 } from "node:net";
import { hostname } from "node:os";
import { createInterface } from "node:readline";
import { SERVICE_TYPE, tied } from "@gavrovesk/hub/devices/announce";
import type { FoundComputer } from "@gavrovesk/protocol/desktop";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { scutil } from "../remote.js";
import { avahiLine, browseLine, type Location, type Presence, plainHost, resolveLine } from "./lines.js";

export type Computer = FoundComputer & { host: string };

interface Announced {
  interfaces: Set<string>;
  location?: Location;
  /** Ends the command that looks for its location (macOS). */
  stopResolving?: () => void;
}

const RESOLVE_MS = 5000;
const NOT_INSTALLED = 127;

/**
 * Tells the whole list after every change, or null where the computer can't look, until the
 * answered function is called.
 */
export function browse(system: NodeJS.Platform, listener: (computers: Computer[] | null) => void): () => void {
  if (system !== "linux" && system !== "darwin") {
    const later = setImmediate(() => listener(null));
    return () => clearImmediate(later);
  }
  const announced = new Map<string, Announced>();
  let own = "";
  let stopped = false;

  const tell = () => {
    if (stopped) return;
    const computers = [...announced].flatMap(([name, { location }]) =>
      location ? [{ name, host: location.host, port: location.port, self: plainHost(location.hostName) === own }] : [],
    );
    listener(computers.sort((a, b) => naturalOrder(a.name, b.name)));
  };

  const note = ({ add, iface, name }: Presence): Announced => {
    const entry = announced.get(name) ?? { interfaces: new Set() };
    if (add) announced.set(name, entry);
    entry.interfaces[add ? "add" : "delete"](iface);
    if (entry.interfaces.size === 0 && announced.delete(name)) {
      entry.stopResolving?.();
      tell();
    }
    return entry;
  };

  const fromAvahi = (line: string) => {
    const seen = avahiLine(line);
    if (!seen) return;
    const entry = note(seen);
    if (!seen.resolved || (entry.location && !isIPv4(seen.resolved.host))) return;
    entry.location = seen.resolved;
    tell();
  };

  const fromDnsSd = (line: string) => {
    const seen = browseLine(line);
    if (!seen) return;
    const entry = note(seen);
    if (!seen.add || entry.stopResolving) return;
    const stop = follow("dns-sd", ["-L", seen.name, SERVICE_TYPE, "local"], (answer) => {
      const found = resolveLine(answer);
      if (!found) return;
      entry.location = { ...found, hostName: found.host };
      entry.stopResolving?.();
      tell();
    });
    const limit = setTimeout(stop, RESOLVE_MS);
    entry.stopResolving = () => {
      clearTimeout(limit);
      stop();
    };
  };

  const missing = () => listener(null);
  const stopBrowsing =
    system === "linux"
      ? follow("avahi-browse", ["-rpk", SERVICE_TYPE], fromAvahi, missing)
      : follow("dns-sd", ["-B", SERVICE_TYPE, "local"], fromDnsSd, missing);
  void ownName(system).then((name) => {
    own = name;
    tell();
  });

  return () => {
    stopped = true;
    stopBrowsing();
    for (const entry of announced.values()) entry.stopResolving?.();
  };
}

/** Hands on each line that a tool prints, until the answered function ends it. */
function follow(program: string, args: string[], onLine: (line: string) => void, onMissing?: () => void): () => void {
  const child = tied({ program, args });
  let stopped = false;
  child.on("error", () => onMissing?.());
  if (child.pid === undefined) return () => {}; // it has no streams then
  child.stdin.on("error", () => {}); // it ended first
  createInterface({ input: child.stdout }).on("line", (line) => stopped || onLine(line));
  child.on("close", (status) => status === NOT_INSTALLED && !stopped && onMissing?.());
  return () => {
    stopped = true;
    child.stdin.end();
  };
}

/** This computer's name in mDNS. */
const ownName = async (system: NodeJS.Platform) =>
  `${(await scutil("LocalHostName", system)) || hostname().split(".")[0]}.local`.toLowerCase();
