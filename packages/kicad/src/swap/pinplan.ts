// Which pin of a new symbol takes which connection of the old one, decided from the two pin lists alone. Problems
// become errors, which refuse the swap, and notes, which a person should read.

import { inPlainLetters, isUnsurePair, pinNumbers } from "@gavrovesk/protocol/kicad/pins";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { PinMap } from "@gavrovesk/protocol/wire/parts";

export type PinSide = "left" | "right" | "top" | "bottom";

export interface LibraryPin {
  number: string;
  /** "" or "~" when the symbol gives none. */
  name: string;
  /** KiCad's electrical type, such as `power_in`. */
  type: string;
  /** The unit that draws the pin; 0 for all units. */
  unit: number;
  /** The side of the body that the pin sits on. */
  side?: PinSide | undefined;
  /** The point that it is drawn at, by its key. */
  at?: string;
  /** An old pin's net. */
  net?: string | undefined;
}

export interface CarriedPin {
  to: string;
  from: string;
  by: "given" | "number and name" | "name" | "name group" | "number";
}

export interface PinPlan {
  carry: CarriedPin[];
  /** New pins that take no connection. */
  added: LibraryPin[];
  /**
   * Old pins whose connection no new pin takes; `given` when the caller wanted it so, `joined` when a new pin that it
   * goes to has the connection from another old pin.
   */
  dropped: { pin: LibraryPin; given: boolean; joined: boolean }[];
  errors: string[];
  notes: string[];
}

/** The reading order of pin numbers: 9 before 12, B2 before B11. */
export const byNumber = naturalOrder;

/** A pin name for comparing: `~{RST}` and `~RST` are the same name, as `V_{IN}` and `VIN` are. */
export function pinName(name: string): string {
  return inPlainLetters(name)
    .replace(/~\{([^}]*)\}/g, "!$1")
    .replace(/^~(?=.)/s, "!")
    .replace(/\s/g, "")
    .toLowerCase();
}

/** Names of one thing, whichever library draws it. */
const MEANINGS: ReadonlyMap<string, string> = new Map([
  ...["vin", "vi", "in"].map((name) => [name, "in"] as const),
  ...["vout", "vo", "out"].map((name) => [name, "out"] as const),
  ...["gnd", "vss"].map((name) => [name, "gnd"] as const),
]);

const meaningOf = ({ name }: LibraryPin): string | undefined => MEANINGS.get(pinName(name));

/**
 * At one number VCC and VDD are alike, too; elsewhere a display has both, of other voltages. So are an amplifier's "IN+"
 * and "+", of which it may have several.
 */
const plainName = (pin: LibraryPin): string =>
  meaningOf(pin) ??
  pinName(pin.name)
    .replace(/^vcc$/, "vdd")
    .replace(/^(?:in([+-])|([+-])in)$/, "$1$2");

/** Many libraries give an amplifier's output no name. */
const isOutput = (pin: LibraryPin): boolean => pin.type === "output" && (blank(pin) || meaningOf(pin) === "out");

/**
 * Whether two pins' names have a function in common: one library draws HOLD where another has ~{HOLD}/IO_{3}.
 * @param barred whether it must be active at the same level, too
 */
function sharesFunction(one: LibraryPin, other: LibraryPin, barred = false): boolean {
  const [names, others] = [one, other].map(({ name }) => (barred ? pinName(name) : pinName(name).replaceAll("!", "")));
  return names === others || functionsOf(names!).some((each) => functionsOf(others!).includes(each));
}

/** "R/W" and "I/O" are one function each. */
const functionsOf = (name: string): string[] => name.split("/").filter((each) => /\w{2}/.test(each));

/** Whether each pin can also be what the other can't: SDO/SA0 beside SDA/SDI/SDO, of which a circuit uses any. */
function differsBothWays(one: LibraryPin, other: LibraryPin): boolean {
  const [ours, theirs] = [one, other].map(({ name }) => functionsOf(pinName(name).replaceAll("!", "")));
  return ours!.some((each) => !theirs!.includes(each)) && theirs!.some((each) => !ours!.includes(each));
}

/** Whether a pin's name says nothing, so that only its number can match it. */
export const blank = (pin: LibraryPin): boolean => pin.name === "" || pin.name === "~" || pin.name === pin.number;

/** Whether a pin's name only says which contact of a connector it is: "Pin_1", "P1". */
const isContact = ({ name, number, type }: LibraryPin): boolean =>
  type === "passive" && [`pin_${number}`, `p${number}`].includes(pinName(name));

/** Whether a part has two ends that are alike, as a switch or a jumper: many libraries call them A and B. */
const hasTwinEnds = (pins: LibraryPin[]): boolean =>
  pins.every(({ type }) => type === "passive") &&
  pins
    .map(({ name }) => pinName(name))
    .sort()
    .join() === "a,b";

/** One pin for each number, in order: pins stacked under one number are a single connection. */
export function uniqueByNumber(pins: LibraryPin[]): LibraryPin[] {
  const first = new Map<string, LibraryPin>();
  for (const pin of pins) if (!first.has(pin.number)) first.set(pin.number, pin);
  return [...first.values()].sort((a, b) => byNumber(a.number, b.number));
}

const SOFT = new Set(["passive", "unspecified", "bidirectional", "tri_state", "free"]);
const DIRECTION = new Map([
  ["input", "in"],
  ["power_in", "in"],
  ["output", "out"],
  ["power_out", "out"],
  ["open_collector", "out"],
  ["open_emitter", "out"],
]);

/** Whether one electrical type must not silently take the place of the other. */
export function clash(a: string, b: string): boolean {
  if (a === b || SOFT.has(a) || SOFT.has(b)) return false;
  return (DIRECTION.get(a) ?? a) !== (DIRECTION.get(b) ?? b);
}

/** What is carried as the netlist and the board know it: pins of several numbers are taken apart. */
export function carriedPads({ carry }: PinPlan): { to: string; from: string }[] {
  return carry.flatMap(({ to, from }) => pinNumbers(to).map((pad) => ({ to: pad, from: pinNumbers(from)[0]! })));
}

const numbers = (pins: LibraryPin[]) => pins.map((pin) => pin.number).join(", ");

function sameSymbol(olds: LibraryPin[], news: LibraryPin[]): boolean {
  if (olds.length !== news.length) return false;
  const byNo = new Map(news.map((pin) => [pin.number, pin]));
  return olds.every((pin) => {
    const twin = byNo.get(pin.number);
    return twin && twin.name === pin.name && twin.type === pin.type && twin.side === pin.side;
  });
}

const areNamedAlike = (olds: LibraryPin[], news: LibraryPin[]): boolean =>
  olds.every(({ number, name }) => news.some((pin) => pin.number === number && pinName(pin.name) === pinName(name)));

/**
 * Plans the pins of a swap. `sameNet` tells whether two old pins, by number, share a net; asked of a pin and itself,
 * whether it is connected at all.
 */
export function planPins(
  oldPins: LibraryPin[],
  newPins: LibraryPin[],
  given: PinMap = {},
  sameNet: (a: string, b: string) => boolean = () => true,
): PinPlan {
  const olds = uniqueByNumber(oldPins);
  const news = uniqueByNumber(newPins);
  // "K" may stand at an anode there, and the pins of such pairs are numbered alike.
  const isUnsure =
    [olds, news].some((pins) => isUnsurePair(pins.map(({ name }) => name))) && !areNamedAlike(olds, news);
  const isBlank = (pin: LibraryPin) => isUnsure || blank(pin);
  const errors: string[] = [];
  const notes: string[] = [];
  const carries: { to: LibraryPin; from: LibraryPin; by: CarriedPin["by"] }[] = [];
  const taken = new Set<LibraryPin>();
  const settled = new Set<LibraryPin>();
  const unwanted = new Set<LibraryPin>();

  const carry = (from: LibraryPin, to: LibraryPin, by: CarriedPin["by"]) => {
    carries.push({ to, from, by });
    taken.add(to);
    settled.add(from);
  };
  const free = () => olds.filter((pin) => !settled.has(pin));
  const named = (pins: LibraryPin[], name: string) => pins.filter((pin) => pinName(pin.name) === name);
  const onOneNet = (pins: LibraryPin[]) => pins.every((pin) => sameNet(pins[0]!.number, pin.number));

  const find = (pins: LibraryPin[], spec: string, side: "old" | "new"): LibraryPin | undefined => {
    const exact = pins.find((pin) => pin.number === spec || pinNumbers(pin.number).includes(spec));
    if (exact) return exact;
    const matches = named(pins, pinName(spec));
    if (matches.length === 1) return matches[0];
    errors.push(
      matches.length
        ? `“${spec}” names ${matches.length} ${side} pins (${numbers(matches)}); give the pin number.`
        : `The ${side} part has no pin “${spec}”.`,
    );
    return undefined;
  };

  // What the caller wants. A plain object lists whole-number keys first, whatever order they were written in.
  for (const [key, value] of Object.entries(given)) {
    const from = find(olds, key, "old");
    if (!from) continue;
    settled.add(from);
    if (value === null) {
      unwanted.add(from);
      continue;
    }
    for (const spec of [value].flat()) {
      const to = find(news, spec, "new");
      if (!to) continue;
      // Several old pins may be one connection, as a connector's two mounting pins are.
      const earlier = carries.find((carried) => carried.to === to)?.from;
      if (earlier && (earlier === from || onOneNet([earlier, from]))) continue;
      if (taken.has(to))
        errors.push(`New pin ${to.number} is given two old pins on different nets; map each new pin once.`);
      else carry(from, to, "given");
    }
  }

  for (const from of free()) {
    if (isBlank(from)) continue;
    const name = pinName(from.name);
    const to = news.find((pin) => !taken.has(pin) && pin.number === from.number && pinName(pin.name) === name);
    if (to) carry(from, to, "number and name");
  }

  for (const from of free()) {
    if (isBlank(from)) continue;
    const name = pinName(from.name);
    const matches = named(news, name);
    if (matches.length !== 1 || named(olds, name).length !== 1 || taken.has(matches[0]!)) continue;
    carry(from, matches[0]!, "name");
  }

  for (const from of free()) {
    if (isUnsure || (blank(from) && !isOutput(from))) continue;
    const isAlike = (pin: LibraryPin) =>
      blank(from) === blank(pin) ? !blank(from) && plainName(pin) === plainName(from) : isOutput(from) && isOutput(pin);
    const isTwin = (pin: LibraryPin) => pin.number === from.number && isAlike(pin);
    const to = news.find((pin) => !taken.has(pin) && isTwin(pin));
    if (to) carry(from, to, "number and name");
  }

  // One library draws SHDN where another has ~{SHDN}; but a RESET may also be active at the other level.
  for (const from of free()) {
    if (isBlank(from) || named(news, pinName(from.name)).length) continue;
    const to = news.find((pin) => !taken.has(pin) && pin.number === from.number && sharesFunction(pin, from));
    if (!to || isBlank(to) || named(olds, pinName(to.name)).length) continue;
    carry(from, to, "number and name");
    if (!sharesFunction(from, to, true))
      notes.push(`Pin ${from.number} (${from.name} → ${to.name}): only one name has a bar; check the active level.`);
    if (differsBothWays(from, to))
      notes.push(
        `Pin ${from.number} (${from.name} → ${to.name}): only some functions are the same; check which is used.`,
      );
  }

  // Several old pins of one name, such as GND, are one connection when they are on one net.
  const unnamed = new Set(
    free()
      .filter(isBlank)
      .map((pin) => pinName(pin.name)),
  );
  const groups = new Map<string, LibraryPin[]>();
  for (const pin of free()) {
    if (isBlank(pin)) continue;
    const name = pinName(pin.name);
    const group = groups.get(name);
    if (group) group.push(pin);
    else groups.set(name, [pin]);
  }
  for (const [name, group] of groups) {
    const targets = named(news, name).filter((pin) => !taken.has(pin) && pin.type !== "no_connect");
    if (!targets.length || unnamed.has(name)) continue;
    if (!onOneNet(group)) {
      notes.push(`Old pins ${numbers(group)} (${group[0]!.name}) are on different nets; map them explicitly.`);
      continue;
    }
    for (const to of targets) carry(group[0]!, to, "name group");
    for (const pin of group) settled.add(pin);
  }

  const alike: string[] = [];
  for (const meaning of new Set(MEANINGS.values())) {
    const isMeant = (pin: LibraryPin) => !isBlank(pin) && pin.type !== "no_connect" && meaningOf(pin) === meaning;
    const [from] = free().filter(isMeant);
    const targets = news.filter((pin) => isMeant(pin) && !taken.has(pin));
    // A part with two such connections, or one beside them that has found its pin, may mean another.
    const isSure = olds.filter(isMeant).every((pin) => !settled.has(pin)) && onOneNet(olds.filter(isMeant));
    const isOne = new Set(targets.map(({ name }) => pinName(name))).size === 1;
    if (!from || !isSure || !isOne || targets.some((to) => clash(from.type, to.type))) continue;
    for (const to of targets) carry(from, to, targets.length > 1 ? "name group" : "name");
    for (const pin of free().filter(isMeant)) settled.add(pin);
    alike.push(...targets.map((to) => `${from.number} (${from.name}) → ${to.number} (${to.name})`));
  }
  if (alike.length > 0) notes.push(`Matched by names that mean the same: ${alike.join(", ")}.`);

  // New pins that are named like old ones join them: a second GND pin, an exposed pad. Contacts only have a number.
  for (const to of news) {
    if (taken.has(to) || isBlank(to) || isContact(to) || to.type === "no_connect") continue;
    const namesakes = named(olds, pinName(to.name)).filter((pin) => !isBlank(pin));
    if (!namesakes.some((pin) => sameNet(pin.number, pin.number))) continue;
    if (namesakes.some((pin) => unwanted.has(pin))) continue;
    if (onOneNet(namesakes)) carry(namesakes[0]!, to, "name group");
    else {
      const like = `is named like old pins on different nets (${numbers(namesakes)})`;
      notes.push(`New pin ${to.number} (${to.name}) ${like}; map it explicitly.`);
    }
  }

  // A connector's contacts are known by their numbers, whatever a library calls one of them.
  const isNumbered = (pins: LibraryPin[]) => pins.every((pin) => blank(pin) && pin.type === "passive");
  if (
    [olds, news].some((pins) => pins.some(isContact)) &&
    [olds, news].every((pins) => pins.some(isContact) || isNumbered(pins))
  ) {
    const renamed: string[] = [];
    for (const from of free()) {
      const to = news.find((pin) => !taken.has(pin) && pin.number === from.number);
      if (!to || ![from, to].every(({ type }) => type === "passive")) continue;
      carry(from, to, "number");
      if (![from, to].every((pin) => isContact(pin) || blank(pin)))
        renamed.push(`${from.number} (${from.name} → ${to.name})`);
    }
    if (renamed.length > 0) notes.push(`Matched by number, not by name: ${renamed.join(", ")}.`);
  }

  const ends = new Set(olds.length === news.length ? [olds, news].filter(hasTwinEnds).flat() : []);
  const saysNothing = (pin: LibraryPin) => isBlank(pin) || ends.has(pin);
  // a resistor may lie in one library and stand in another
  const isTwoLeaded = [olds, news].every(
    (pins) => pins.length === 2 && pins.every((pin) => saysNothing(pin) && pin.type === "passive"),
  );
  const byNumberAlone: LibraryPin[] = [];
  for (const from of free()) {
    if (!saysNothing(from)) continue;
    const to = news.find((pin) => !taken.has(pin) && pin.number === from.number && saysNothing(pin));
    if (!to) continue;
    if (!isTwoLeaded && from.side && to.side && from.side !== to.side) {
      const sides = `is on the ${from.side} of the old symbol and the ${to.side} of the new`;
      notes.push(`Pin ${from.number} ${sides}; the numbers may not mean the same contact. Map it explicitly.`);
      continue;
    }
    carry(from, to, "number");
    byNumberAlone.push(from);
  }
  // Two pins are a resistor or a capacitor, where it does not matter.
  if (byNumberAlone.length && olds.length > 2 && !sameSymbol(olds, news)) {
    const pins = numbers(byNumberAlone);
    notes.push(`Matched by number alone (the names say nothing): ${pins}. Check them against both datasheets.`);
  }

  for (const { from, to } of carries) {
    if (from.unit && to.unit && from.unit !== to.unit) {
      notes.push(`Pin ${from.number} is in unit ${from.unit}; new pin ${to.number} is in unit ${to.unit}.`);
    }
    if (clash(from.type, to.type)) {
      const tell = (pin: LibraryPin) => `${pin.number} (${pin.name || pin.number}, ${pin.type})`;
      notes.push(`Pin ${tell(from)} → ${tell(to)}: electrical types differ.`);
    }
  }

  const carried = new Set(carries.map(({ from }) => from));
  return {
    carry: carries
      .map(({ to, from, by }) => ({ to: to.number, from: from.number, by }))
      .sort((a, b) => byNumber(a.to, b.to)),
    added: news.filter((pin) => !taken.has(pin)),
    dropped: olds
      .filter((pin) => !carried.has(pin))
      .map((pin) => ({ pin, given: unwanted.has(pin), joined: settled.has(pin) && !unwanted.has(pin) })),
    errors,
    notes,
  };
}
