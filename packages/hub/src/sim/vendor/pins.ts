// Which node of a maker's model each pin of a symbol takes. A pin that can't be told is an error, never a guess.

import { isUnsurePair } from "@gavrovesk/protocol/kicad/pins";
import { naturalOrder } from "@gavrovesk/protocol/order";

export interface SymbolPin {
  pin: string;
  /** Empty when it has none. */
  name: string;
  net: string;
  /** Its net has another part's pin. */
  connected: boolean;
}

export interface PinRow extends Omit<SymbolPin, "connected"> {
  to: string | null;
  /** "net": it needs no node, as a pin of the same function on its net has one. */
  by: "given" | "name" | "alias" | "Sim.Pins" | "number" | "net" | null;
}

export interface PinPlan {
  rows: PinRow[];
  /** The model's nodes that no pin takes. */
  unused: string[];
  /** As KiCad's Sim.Pins field has them: "1=K 2=A". */
  simPins: string;
  /** The part has several of what the model is one of, as a dual op amp has, and so more pins than that has nodes. */
  isOfOne: boolean;
  errors: string[];
  warnings: string[];
}

/** By a pin's number or name; null leaves the pin unconnected. */
export type GivenPins = Readonly<Record<string, string | null>>;

const TERMINAL_NAMES = new Map(
  Object.entries({
    A: ["a", "anode", "an"],
    K: ["k", "cathode", "kathode", "ka"],
    C: ["c", "collector", "col"],
    B: ["b", "base"],
    E: ["e", "emitter", "emi"],
    D: ["d", "drain"],
    G: ["g", "gate"],
    S: ["s", "source"],
  }),
);

/** Names that mean the same pin on different makers' symbols. */
const GROUPS = [
  "in vin vi input",
  "out vout vo output",
  "gnd agnd pgnd dgnd sgnd vss ground com 0 ep epad pad thermal tab",
  "vcc vdd vplus vp vs vsp vpos vccp",
  "vee vneg vn vsn vminus",
  "inp inplus nonin noninv ip plus pin pinp",
  "inn inminus inv im minus nin ninn",
  "en enable on onoff onnoff shdn nshdn shdnn ce ctrl run enuvlo ilimoronoff",
  "fb vfb adj sense vsense",
  "sw lx ph phase",
  "bst boot cb bootstrap",
  "pg pgood pwrgd pok",
].map((group) => group.split(" "));

/** "~{SHDN}" is "nshdn", "IN+" is "inp". */
export const normPin = (name: string): string =>
  name
    .replace(/~\{([^}]*)\}/g, "n$1")
    .toLowerCase()
    .replaceAll("+", "p")
    .replace(/[-−]/g, "n")
    .replace(/[^a-z0-9]/g, "");

/** `before` is the part's own Sim.Pins: a model that is added again has the nodes that it names. */
export function planModelPins(
  pins: readonly SymbolPin[],
  targets: readonly string[],
  given: GivenPins = {},
  before = "",
): PinPlan {
  const rows = pins.map(({ pin, name, net }): PinRow => ({ pin, name, net, to: null, by: null }));
  const free = () => targets.filter((target) => !rows.some(({ to }) => to === target));
  const { errors, warnings } = takeGiven(rows, targets, given);
  const match = (by: PinRow["by"], find: (name: string, pin: string) => string | undefined) => {
    for (const row of rows) {
      const to = row.by === null ? find(normPin(row.name), row.pin) : undefined;
      if (to !== undefined) Object.assign(row, { to, by });
    }
  };
  if (!isUnsurePair(pins.map(({ name }) => name))) {
    match("name", (name) => (name === "" ? undefined : byName(name, free())));
    match("alias", (name) => byAlias(name, free()));
  }
  // A number there says no more than one of the symbol's.
  const mapped = before.split(/\s+/);
  match("Sim.Pins", (_, pin) => free().find((node) => !/^\d+$/.test(node) && mapped.includes(`${pin}=${node}`)));
  if (targets.every((target) => /^\d+$/.test(target))) match("number", (_, pin) => free().find((node) => node === pin));
  if (rows.some(({ by }) => by === "number"))
    warnings.push(
      "pins matched by number alone: the model’s nodes need not be the package’s pins. Check them, and map them with pins",
    );

  for (const row of rows)
    if (row.by === null && rows.some((other) => other.to !== null && isTwin(row, other))) row.by = "net";
  for (const [i, { pin, name, net, by }] of rows.entries())
    if (by === null && pins[i]!.connected)
      errors.push(`pin ${pin} (${name || "unnamed"}) is on ${net} and no model node takes it`);
  const unused = free();
  errors.push(...unused.map((target) => `the model’s ${target} has no pin`));
  const taking = rows.filter(({ to }) => to !== null).sort((a, b) => naturalOrder(a.pin, b.pin));
  const wired = pins.filter(({ connected }, i) => connected && rows[i]!.by !== "net");
  const isOfOne = targets.length < wired.length && wired.some((pin) => wired.some((other) => isAnother(pin, other)));
  const simPins = taking.map(({ pin, to }) => `${pin}=${to}`).join(" ");
  return { rows, unused, simPins, isOfOne, errors, warnings };
}

/** Whether two pins do the same for different units. */
const isAnother = (a: SymbolPin, b: SymbolPin): boolean =>
  normPin(a.name) !== "" && normPin(a.name) === normPin(b.name) && a.net !== b.net;

/** KiCad leaves a bulk that no pin takes open, and the body diode with it. A VDMOS has none, but its own diode. */
export const withBulk = (simPins: string, type: string | null): string =>
  type === "NMOS" || type === "PMOS" ? simPins.replace(/(\S+)=S(?!\S)/, "$1=S $1=B") : simPins;

function takeGiven(rows: PinRow[], targets: readonly string[], given: GivenPins) {
  const errors: string[] = [];
  const warnings: string[] = [];
  for (const [key, wanted] of Object.entries(given)) {
    const named = ({ name }: PinRow) => normPin(name) !== "" && normPin(name) === normPin(key);
    const row = rows.find(({ pin }) => pin === key) ?? rows.find(named);
    const sameName = (target: string) => target.toLowerCase() === wanted?.toLowerCase();
    const to = wanted === null || targets.includes(wanted) ? wanted : targets.find(sameName);
    if (!row) errors.push(`pins: the symbol has no pin ${key}`);
    else if (to === undefined) errors.push(`pins: the model has no ${wanted} (it has ${targets.join(", ")})`);
    else {
      if (to !== null && rows.some((other) => other !== row && other.to === to))
        warnings.push(`${to} is given to more than one pin`);
      Object.assign(row, { to, by: "given" });
    }
  }
  return { errors, warnings };
}

/** Such as a second ground pin, or the pad below a chip. */
function isTwin(a: PinRow, b: PinRow): boolean {
  const [one, other] = [normPin(a.name), normPin(b.name)];
  const isAlike = one === other ? one !== "" : GROUPS.some((names) => names.includes(one) && names.includes(other));
  return a.net === b.net && isAlike;
}

const byName = (name: string, free: readonly string[]) =>
  free.find((target) => normPin(target) === name) ?? free.find((target) => TERMINAL_NAMES.get(target)?.includes(name));

function byAlias(name: string, free: readonly string[]): string | undefined {
  const group = GROUPS.find((names) => names.includes(name));
  const alike = free.filter((target) => group?.includes(normPin(target)));
  return alike.length === 1 ? alike[0] : undefined;
}
