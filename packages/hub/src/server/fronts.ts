// The two doors of the hub: the local front for this computer, the device front for paired devices. Each says which
// requests may come in at all (a page of another site must not reach the hub through the person's browser) and whose
// they are.

import type { IncomingHttpHeaders, IncomingMessage } from "node:http";
import { urlHost } from "@gavrovesk/protocol/devices";
import { bearer, wsAuth } from "../auth.js";
import { localName, plainAddress } from "../devices/addresses.js";
import type { Hub } from "../hub.js";

export interface Front {
  kind: "local" | "device";
  hostOk(host: string | undefined): boolean;
  originOk(origin: string | undefined): boolean;
  /** Whose credential the request carries: the token itself on the local front, the device's id on the other. */
  who(headers: IncomingHttpHeaders, address: string): string | null;
}

export const LOCAL_HOSTS: readonly string[] = ["127.0.0.1", "localhost", "[::1]"];

const HOSTS_MS = 5000;

/** `port` answers the bound port. */
export function localFront(hub: Hub, port: () => number): Front {
  let allowed: ReadonlySet<string> | undefined;
  const origins = () =>
    new Set([
      ...LOCAL_HOSTS.map((host) => `http://${host}:${port()}`),
      ...(process.env.GAVROVESK_ALLOWED_ORIGINS ?? "")
        .split(",")
        .map((entry) => entry.trim())
        .filter(Boolean),
    ]);
  return {
    kind: "local",
    hostOk: (host) => LOCAL_HOSTS.includes(hostName(host) ?? ""),
    originOk: (origin) => origin === undefined || (allowed ??= origins()).has(origin),
    who: (headers) => {
      const token = presented(headers);
      return hub.auth.checkUi(token) ? token : null;
    },
  };
}

export function deviceFront(hub: Hub, port: () => number | null): Front {
  let hosts: ReadonlySet<string> = new Set();
  let madeAt = Number.NEGATIVE_INFINITY;
  const known = (name: string): boolean => {
    if (Date.now() - madeAt > HOSTS_MS) {
      madeAt = Date.now();
      const names = [...hub.devices().addresses(), localName(), ...LOCAL_HOSTS];
      hosts = new Set(names.map((name) => urlHost(name).toLowerCase()));
    }
    return hosts.has(name.toLowerCase());
  };
  return {
    kind: "device",
    hostOk: (host) => known(hostName(host) ?? ""),
    originOk: (origin) => {
      if (origin === undefined) return true;
      if (!URL.canParse(origin)) return false;
      const url = new URL(origin);
      return url.protocol === "https:" && Number(url.port || 443) === port() && known(url.hostname);
    },
    who: (headers, address) => hub.devices().check(presented(headers), address)?.id ?? null,
  };
}

const presented = (headers: IncomingHttpHeaders): string | null => bearer(headers) ?? wsAuth(headers);

/** The host of a Host header, without its port. */
const hostName = (host: string | undefined): string | undefined =>
  /^(\[[^\]]*\]|[^:]*)(?::\d*)?$/.exec(host ?? "")?.[1];

/** Where a request comes from. */
export const sourceOf = ({ socket }: IncomingMessage): string => plainAddress(socket.remoteAddress ?? "");
