// Finds differential pairs: by the nets' names within a sheet, then by the USB pins of one part.

import { isConnectorRef } from "@gavrovesk/protocol/kicad/refs";
import type { NetlistNet } from "@gavrovesk/protocol/kicad/reports";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { ownName, pinFn } from "./names.js";

export type NetPair = [p: string, n: string];

const NEGATIVE_PIN: ReadonlyMap<string, string> = new Map([
  ["D+", "D-"],
  ["DP", "DM"],
  ["USB_DP", "USB_DM"],
  ["USB_D+", "USB_D-"],
]);

/**
 * What fast transceivers, their jacks and transformers call the two ends of a line: TXP, RXIP, TXRXP_A, TD+, MX1+,
 * TPOUT+, MDI[0]+, USBDP2, TMDS_D0+, CK+.
 */
const FAST_PIN =
  /^(\w*[TR]X[CIO]?\d?|[TR]D\d?|TR\d|MX\d|MDI(?:\[\d\]|\d)?|TP(?:IN|OUT)|USBD|TMDS_\w+|CK)([P+])((?:_?[A-D]|\d)?)$/;
/** HDMI's and a double USB socket's. A thermometer has its diodes at pins that are called so. */
const SOCKET_PIN = /^(D\d)(\+)$/;

/** What the other pin of a pair may be called. */
function negativePins(ref: string, fn: string): string[] {
  const usb = NEGATIVE_PIN.get(fn);
  if (usb) return [usb];
  const [, stem, sign, port = ""] = FAST_PIN.exec(fn) ?? (isConnectorRef(ref) ? SOCKET_PIN.exec(fn) : null) ?? [];
  if (!stem) return [];
  return (sign === "+" ? ["-"] : ["N", "M"]).map((end) => stem + end + port);
}

/** CAN's lines end in H and L; those of RS-485 in A and B, and where it sends on lines of its own, in Y and Z. */
const BUS_ENDS: ReadonlyMap<string, string> = new Map(["HL", "hl", "AB", "ab", "YZ", "yz"].map(([p, n]) => [p!, n!]));

export function findPairs(nets: readonly NetlistNet[], excluded: ReadonlySet<string>): NetPair[] {
  const sorted = nets.toSorted((a, b) => naturalOrder(a.name, b.name));
  const free = new Set(sorted.map(({ name }) => name).filter((name) => !excluded.has(name)));
  const pairs: NetPair[] = [];
  const take = (p: string, n: string | undefined) => {
    if (n === undefined || p === n || !free.has(p) || !free.has(n)) return;
    free.delete(p);
    free.delete(n);
    pairs.push([p, n]);
  };

  for (const { name } of sorted) {
    const ending = partnerEnding(ownName(name));
    if (ending) take(name, name.slice(0, -1) + ending);
  }

  const pins = new Map<string, { ref: string; fn: string; net: string }>();
  for (const { name, nodes } of sorted) {
    for (const node of nodes) {
      const fn = pinFn(node).toUpperCase();
      if (fn !== "") pins.set(`${node.ref} ${fn}`, { ref: node.ref, fn, net: name });
    }
  }
  for (const { ref, fn, net } of pins.values()) {
    for (const negative of negativePins(ref, fn)) take(net, pins.get(`${ref} ${negative}`)?.net);
  }
  return pairs;
}

/** The last character of the negative net's name, where this is a positive net's name. */
function partnerEnding(name: string): string | null {
  if (name.endsWith("+")) return "-";
  if (name.endsWith("_p")) return "n";
  if (name.endsWith("_P")) return "N";
  if (name.endsWith("DP")) return "M";
  if (/(?:^|_)[TR]XP$/.test(name)) return "N";
  const end = /(?:CAN|NMEA|485).*(H)$|(?:485|422).*([AY])$/i.exec(name)?.slice(1).find(Boolean);
  return end ? BUS_ENDS.get(end)! : null;
}
