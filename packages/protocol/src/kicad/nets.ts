// Net names as KiCad writes them ("/usb/D{slash}N", "Net-(U1-FB)") and as people and agents do ("D/N").

import { escapeRegExp, onceByText } from "../text.js";
import { isConnectorRef, isIc, prefixOf } from "./refs.js";
import type { NetlistNet } from "./reports.js";

const NET_ESCAPES: Readonly<Record<string, string>> = {
  slash: "/",
  backslash: "\\",
  colon: ":",
  lt: "<",
  gt: ">",
  dblquote: '"',
  space: " ",
  tab: "\t",
  return: "\n",
  brace: "{",
  comma: ",",
};

/** KiCad's own words in braces as the characters they stand for. */
export const unescapeNet = (name: string): string =>
  name.replace(/\{([a-z]+)\}/g, (whole, word) => (Object.hasOwn(NET_ESCAPES, word) ? NET_ESCAPES[word]! : whole));

/**
 * A text that names nets, as people and agents write them: KiCad 9 and 10 escape nothing but the slash in a
 * net's name. The condition of a custom rule stays as it is, as it holds for no net that it names
 * otherwise, and so do the names `kept`.
 */
export function withPlainNets(text: string, kept: readonly string[] = []): string {
  const names = kept.map((name) => `${escapeRegExp(name.replace(/^\//, ""))}(?![\\w{])|`);
  const found = new RegExp(`\\(condition "[^"]*|${names.join("")}\\{slash\\}`, "g");
  return text.replace(found, (found) => (found === "{slash}" ? "/" : found));
}

/** The nets that would read as another one without KiCad's words: the label A/B beside the sheet A's net B. */
export function lookalikeNets(nets: readonly { name: string }[]): string[] {
  const names = new Set(nets.map(({ name }) => name));
  return [...names].filter((name) => unescapeNet(name) !== name && names.has(unescapeNet(name)));
}

/** A name without its sheet path. A name that KiCad made up of a pin is never cut: its pin may hold a slash. */
export function lastSegment(name: string): string {
  if (name.startsWith("Net-(") || name.startsWith("unconnected-(")) return name;
  return name.split("/").findLast((part) => part !== "") ?? name;
}

const OTHER_HALF: Readonly<Record<string, string>> = { "+": "-", "-": "+", P: "N", N: "P" };

/**
 * What the other net of a pair is called that KiCad knows as one: D+ and D-, TX_P1 and TX_N1. Null
 * where no pair has such a name.
 */
export function otherHalf(net: string): string | null {
  const [, base, half, rest] = /^(.*)([+\-PN])([\d_]*)$/s.exec(net) ?? [];
  return half === undefined ? null : `${base}${OTHER_HALF[half]}${rest}`;
}

/** The grounds that are never taken for isolated ones, those of KiCad's own power symbols among them. */
export const PLAIN_GROUND = /^(?:[ADPSC]?GND\d*|GND(?:A|D|PWR|REF))$/i;
/** ISOGND, HGND, GNDS: those of an isolated side, mostly. */
const GROUND = new RegExp(
  `${PLAIN_GROUND.source}|^VSS|^0V$|^GND_|_GND$|^(?:ISO|[A-Z])GND\\d*$|^GND(?:ISO|[A-Z])\\d*$`,
  "i",
);

/** Whether a net is a ground by its name, which may be a sheet's own: /Power/GND. */
export const isGround = onceByText((net): boolean => GROUND.test(lastSegment(net)));

/** How a supply's name may begin with its voltage: 3V3, +3.3V, P3V3, M12V. */
export const VOLTS_FIRST = "[+\\-PMN]?\\d+(?:[.,]\\d+)?V";

const RAIL_NAME = new RegExp(
  `^(?:[ADP]?GND|V(?:CC|DD|SS|EE|BUS|IN|BAT|REF)|${VOLTS_FIRST}|\\+)|(?:^|_)(?:DC|HV)_?(?:IN|BUS)$|VBUS`,
  "i",
);
const POWER_NAME = new RegExp(`${RAIL_NAME.source}|PWR|POWER|BATT`, "i");
/** What measures, tells or switches a supply is named after it, and is none. */
const NOT_POWER_NAME = new RegExp(
  [
    "_(?:SENSE|FB|EN|OK|GOOD|FLT|FAULT|STAT(?:US)?|KEY|RST|RESET|SEL)$",
    "(?:PWR|POWER|BATT?|VBUS)_?(?:ON|OK|GOOD|KEY|BTN|LOW|DN|DOWN|CTRL|CTL|HOLD|MON)$",
    "(?:^|_)(?:PG|MON|MEAS|SNS|DET|BTN|BUT(?:TON)?)(?:_|$)",
    "(?:I2C|SPI|CAN|LIN|UART|RS485|DATA|ADDR)_BUS$",
  ].join("|"),
  "i",
);
/** The "n" of nLED_PWR, the mark before !AMP_PWR and the bar over ~{PWR_BAD}: no supply is active low. */
const ACTIVE_LOW = /(?:^|_)n[A-Z]|^!|~\{/;

export const POWER_CLASS = /^(?:PWR|POWER|SUPPLY)(?:$|[^a-z])/i;

/** Whether a net's own name says that it is no supply, whatever else it holds: 3V3_EN, nLED_PWR. */
export const namesNoSupply = (own: string): boolean => NOT_POWER_NAME.test(own) || ACTIVE_LOW.test(own);

/** What may hang at the middle of a divider besides the chip that reads it. */
const AT_TAP: ReadonlySet<string> = new Set(["R", "C", "TP"]);

/** Whether one chip reads what resistors divide there: VBAT_S is named after a supply, too. */
export function isTap(nodes: KindFacts["nodes"]): boolean {
  // What a chip puts out feeds the resistors.
  if (nodes.some(({ type }) => type === "output")) return false;
  const refs = nodes.map(({ ref = "" }) => ref);
  const others = refs.filter((ref) => !AT_TAP.has(prefixOf(ref)));
  return others.length === 1 && isIc(others[0]!) && refs.filter((ref) => prefixOf(ref) === "R").length > 1;
}

const SIGNAL_PIN = /^(?:input|output|bidirectional|tri_state|open_)/;
/** What a transistor is switched by, also as KiCad 10 writes it: G_1. */
const CONTROL_PIN = /^(?:G|GATE|B|BASE)\d*(?:_\d+)?$/i;

/** What sets a transistor's gate, or keeps it safe. */
const AT_GATE: ReadonlySet<string> = new Set(["R", "C", "D", "TP"]);

/**
 * Whether a net that is called after power is a signal, as the LED_PWR that switches a lamp: nothing on it gives or takes
 * a supply's current. One that is called after a rail is so only where it does no more than switch a transistor, as the
 * VIN_G of one that keeps a supply out that is connected backwards.
 */
export function isPowerInName(own: string, nodes: KindFacts["nodes"]): boolean {
  const isControl = ({ ref = "", fn }: (typeof nodes)[number]) => prefixOf(ref) === "Q" && CONTROL_PIN.test(fn ?? "");
  if (nodes.some(isControl) && nodes.every((node) => isControl(node) || AT_GATE.has(prefixOf(node.ref ?? ""))))
    return true;
  const isSignal = (node: (typeof nodes)[number]) => {
    const { ref = "", type } = node;
    const prefix = prefixOf(ref);
    if (isIc(ref)) return SIGNAL_PIN.test(type ?? "");
    return isControl(node) || prefix === "LED" || (prefix === "D" && /LED/i.test(own));
  };
  // What a chip switches a transistor by may be measured at a header.
  const isSwitching = nodes.some(isControl) && nodes.some(({ ref = "" }) => isIc(ref));
  const isBeside = ({ ref = "" }: (typeof nodes)[number]) =>
    ["R", "TP"].includes(prefixOf(ref)) || (isSwitching && isConnectorRef(ref));
  return !RAIL_NAME.test(own) && nodes.some(isSignal) && nodes.every((node) => isSignal(node) || isBeside(node));
}

export type NetKind = "unconnected" | "power" | "unnamed" | "signal";

/** As far as the kind of a net depends on them. A node's `type` is its pin's electrical type. */
interface KindFacts extends Partial<Pick<NetlistNet, "netClass" | "supply">> {
  name: string;
  nodes: readonly { ref?: string; fn?: string | null; type?: string | null | undefined }[];
}

export function netKind({ name, nodes, netClass, supply }: KindFacts): NetKind {
  if (name.startsWith("unconnected-")) return "unconnected";
  const own = lastSegment(name);
  const powered = nodes.some(({ type }) => type === "power_in" || type === "power_out");
  const isNamed = POWER_NAME.test(own) && !namesNoSupply(own) && !isTap(nodes) && !isPowerInName(own, nodes);
  const called = POWER_CLASS.test(netClass ?? "") || isNamed;
  if (powered || supply || called) return "power";
  return name.startsWith("Net-(") ? "unnamed" : "signal";
}

/** Often a missing wire. On a pin with a no-connect flag it is meant: KiCad writes "passive+no_connect". */
export const isSinglePinNet = (net: KindFacts): boolean =>
  net.nodes.length === 1 && netKind(net) !== "unconnected" && !net.nodes[0]!.type?.endsWith("+no_connect");

/**
 * A net's class. DRC and routing go by the one that the board has, which may be another than the schematic's: `onBoard`
 * is null for a net that no board has, and undefined where the board's class isn't known.
 */
export function classWords(drawn: string | null, onBoard: string | null | undefined): string {
  const own = drawn || "Default";
  if (onBoard === null || onBoard === own) return own;
  const ofSchematic = `${own} in the schematic`;
  return onBoard === undefined ? ofSchematic : `${onBoard} on the board, ${ofSchematic}`;
}

/** Every way in which somebody may write a net, with the full names of the nets that it can mean. */
export function netAliases(nets: readonly { name: string }[]): Map<string, string[]> {
  const written = new Map<string, Set<string>>();
  for (const { name } of nets)
    for (const alias of [name, name.replace(/^\//, ""), lastSegment(name)]) add(written, alias, [name]);
  const unescaped = new Map<string, Set<string>>();
  for (const [alias, names] of written) {
    const plain = unescapeNet(alias);
    if (!written.has(plain)) add(unescaped, plain, names);
  }
  return new Map([...written, ...unescaped].map(([alias, names]) => [alias, [...names]]));
}

/**
 * Finds every net that somebody can mean by a name. A full name always means that net: GND does, also when a sheet
 * has a /Power/GND of its own.
 */
export function netsNamed(nets: readonly { name: string }[]): (written: string) => string[] {
  const aliases = netAliases(nets);
  return (written) => {
    const name = written.trim();
    const found = aliases.get(name) ?? aliases.get(unescapeNet(name)) ?? [];
    return found.includes(name) ? [name] : found;
  };
}

export const severalNets = (written: string, found: readonly { name: string }[]): string =>
  `“${written}” names ${found.length} nets: ${found.map(({ name }) => name).join(", ")}. Use the full name.`;

/** How a design writes the net that somebody means. A name that can mean several nets, or none, stays as it is. */
export function netSpelling(names: Iterable<string>): (written: string) => string {
  const known = new Set(names);
  let named: ReturnType<typeof netsNamed> | undefined;
  return (written) => {
    if (known.has(written)) return written;
    named ??= netsNamed([...known].map((name) => ({ name })));
    const [name = written, ...others] = named(written);
    return others.length === 0 ? name : written;
  };
}

function add(aliases: Map<string, Set<string>>, alias: string, names: Iterable<string>): void {
  const known = aliases.get(alias);
  if (!known) aliases.set(alias, new Set(names));
  else for (const name of names) known.add(name);
}
