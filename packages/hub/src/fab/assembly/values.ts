// Part numbers that are not for the values of their parts: the fab would mount what the number says. The schematic's
// value counts where it has the number, too: that may have reached the board before the value did.

import { type PartFields, partNumbers } from "@gavrovesk/protocol/fabs";
import { groupBy, sortedNames, unique } from "@gavrovesk/protocol/lists";
import {
  isBoughtAlike,
  isNamed,
  isPassive,
  namesValue,
  outgrownOf,
  quantity,
  readsAlike,
  symbolsNumbers,
} from "@gavrovesk/protocol/partvalue";
import type { FabFinding } from "@gavrovesk/protocol/wire/fab";
import { giveWay } from "../../giveway.js";
import type { BoardPart } from "../board.js";
import type { GivenNumbers, NumberedPart, NumberHolder } from "../numbers.js";
import { type Fab, partNumber, sourcingLabel } from "../registry.js";
import { fewOf, firstOf, veskFinding } from "../rules.js";
import { numberRule } from "./findings.js";
import { byLine } from "./parts.js";

interface OrderedPart {
  ref: string;
  value: string;
  /** Its library and name. */
  footprint: string;
  fields: ReadonlyMap<string, string>;
  /** The number that the fab buys it by. */
  part: string;
}

/** `drawn` are the schematic's parts, `placed` the board's. */
export async function valueFindings(
  drawn: readonly NumberedPart[],
  placed: readonly BoardPart[],
  given: (holder: NumberHolder) => GivenNumbers,
  fab: Fab,
): Promise<FabFinding[]> {
  const inSchematic = new Map(drawn.map((one) => [one.ref, one]));
  const ordered = placed.flatMap(({ ref, value, fields, footprint, out }): OrderedPart[] => {
    const part = partNumber(fields, fab);
    if (out || part === "") return [];
    const own = inSchematic.get(ref);
    return [{ ref, fields, footprint, part, value: own && partNumber(own.fields, fab) === part ? own.value : value }];
  });
  const mixed = byLine(ordered, fab).filter(isMixed);
  const strays = new Set(mixed.flatMap((line) => strayParts(line).parts));
  const numbers = new Map(ordered.flatMap((one) => (strays.has(one) ? [] : [[one.ref, one.part]])));
  // There may be thousands of parts.
  await giveWay();
  const outgrown = outgrownParts(drawn, placed, numbers, given, fab);
  const before = new Map(outgrown.map(({ ref, was }) => [ref, was]));
  return [...mixed.flatMap((line) => mixedValues(line, before, fab)), ...outgrownNumbers(outgrown, fab)];
}

function isMixed(line: readonly OrderedPart[]): boolean {
  const values = unique(line.map(({ value }) => value));
  // Each with each: "100n" may be either of "100n 16V" and "100n 50V".
  const isOne = kindsOf(line).length === 1 && values.every((one) => values.every((other) => readsAlike(one, other)));
  return values.length > 1 && !isOne && !line.every(({ ref, footprint }) => isNamed(ref, footprint));
}

/** `before` has the values that the numbers of some parts were for: each of these is told of by itself. */
function mixedValues(line: readonly OrderedPart[], before: ReadonlyMap<string, string>, fab: Fab): FabFinding[] {
  const { part } = line[0]!;
  const { was, parts: strays } = strayParts(line);
  if (strays.length > 0)
    return [...groupBy(strays, ({ value }) => value)].map(([value, same]) => {
      const refs = same.map(({ ref }) => ref);
      const number = `${part}, the number for ${was}`;
      return ofAnotherValue({ number, value, refs }, "If the number is right, correct the value.", fab);
    });
  const parts = valued(line);
  const refs = sortedNames(parts.map(({ ref }) => ref));
  if (isForSeveral(parts)) {
    if (wereAlike(parts, before)) return [];
    const values = new Map(parts.map(({ ref, value }) => [ref, value]));
    const told = [...groupBy(refs, (ref) => values.get(ref))].map(([value, same]) => `${value} (${firstOf(same)})`);
    const text = `${part} is ordered for different values: ${told.join(", ")}. Correct the part number of those that it isn’t for.`;
    const short = `One ${sourcingLabel(fab)} for different values: ${fewOf(refs)}`;
    return [{ ...veskFinding(numberRule(fab), "outputs", "error", text, short), refs }];
  }
  const values = unique(line.map(({ value }) => value)).join(", ");
  const all = sortedNames(line.map(({ ref }) => ref));
  const text = `${part} is used with different values (${values}): ${firstOf(all, 6)}.`;
  return [{ ...veskFinding(numberRule(fab), "outputs", "warning", text, `${part}: mixed values`), refs: all }];
}

const valued = (line: readonly OrderedPart[]) => line.filter(({ ref }) => isPassive(ref));

const kindsOf = (parts: readonly OrderedPart[]) => unique(parts.map(({ ref }) => ref[0]!));

/** "100n 50V" and "0.1uF" are one. */
function byAmount(parts: readonly OrderedPart[]): OrderedPart[][] {
  const groups: { amount: number; same: OrderedPart[] }[] = [];
  for (const part of parts) {
    const amount = quantity(part.value);
    if (amount === null) continue;
    const group = groups.find((other) => isBoughtAlike(other.amount, amount));
    if (group) group.same.push(part);
    else groups.push({ amount, same: [part] });
  }
  return groups.map(({ same }) => same);
}

/** Whether one number can't be for all these parts. */
function isForSeveral(parts: readonly OrderedPart[]): boolean {
  const amounts = byAmount(parts);
  // One link may stand for a resistor of "0" and an inductor of "0R".
  return amounts.length > 1 || (kindsOf(parts).length > 1 && amounts[0]?.length !== parts.length);
}

/** Whether the number was for all these parts before some got another value. */
function wereAlike(parts: readonly OrderedPart[], before: ReadonlyMap<string, string>): boolean {
  // What a maker's number stood for is not known.
  const sure = parts.filter(({ ref }) => quantity(before.get(ref) ?? "0") !== null);
  const amounts = sure.map(({ ref, value }) => quantity(before.get(ref) ?? value));
  const [first] = amounts;
  return amounts.every((amount) => amount !== null && isBoughtAlike(amount, first!));
}

/** The parts of a line whose number names the value of its others, and that value. */
function strayParts(line: readonly OrderedPart[]): { was: string; parts: OrderedPart[] } {
  const parts = valued(line);
  const isInNumber = ({ fields, value }: OrderedPart) =>
    partNumbers(fields).some(([, number]) => namesValue(number, value));
  const amounts = byAmount(parts);
  const [right, another] = amounts.filter((same) => same.some(isInNumber));
  if (!right || another || kindsOf(parts).length > 1) return { was: "", parts: [] };
  return { was: right[0]!.value, parts: amounts.filter((same) => same !== right).flat() };
}

interface OtherValue {
  /** With the words that tell whose it is. */
  number: string;
  value: string;
  refs: readonly string[];
}

/** `advice` is for those whose number is right. */
function ofAnotherValue({ number, value, refs }: OtherValue, advice: string, fab: Fab): FabFinding {
  const label = sourcingLabel(fab);
  const named = sortedNames(refs);
  const text = `Ordered as ${number}, but drawn as ${value}: ${firstOf(named)}.`;
  const way = `Correct the ${label} in the schematic, update the board from it, then write the order files.`;
  const short = `${label} of another value: ${fewOf(named)}`;
  return { ...veskFinding("F-number", "outputs", "error", `${text} ${way} ${advice}`, short), refs: named };
}

interface Outgrown {
  ref: string;
  value: string;
  number: string;
  /** The value that the number was for. */
  was: string;
  /** The number came with the library symbol, and that has the value. */
  ofSymbol: boolean;
}

/**
 * Those whose value has changed since they got the number that `ordered` has for them, or since that came with their
 * library symbol. It is the schematic's, or where this has none what stands on the board.
 */
function outgrownParts(
  drawn: readonly NumberedPart[],
  placed: readonly NumberedPart[],
  ordered: ReadonlyMap<string, string>,
  given: (holder: NumberHolder) => GivenNumbers,
  fab: Fab,
): Outgrown[] {
  const own = drawn.filter(({ fields }) => partNumber(fields, fab) !== "");
  const numbered = new Set(own.map(({ ref }) => ref));
  const others = placed.filter(({ ref }) => !numbered.has(ref));
  const kept = [...keptNumbers(own, given("schematic"), fab), ...keptNumbers(others, given("board"), fab)];
  const known = new Set(kept.map(({ ref }) => ref));
  const brought = broughtNumbers(own, fab).filter(({ ref }) => !known.has(ref));
  return [...kept, ...brought].filter(({ ref, number }) => ordered.get(ref) === number);
}

function outgrownNumbers(outgrown: readonly Outgrown[], fab: Fab): FabFinding[] {
  const alike = groupBy(outgrown, ({ ref, ...rest }) => JSON.stringify(rest));
  return [...alike.values()].map((same) => {
    const { value, number, was, ofSymbol } = same[0]!;
    const [whose, advice] = ofSymbol
      ? [`the number that the library symbol has for ${was}`, SYMBOLS_ADVICE]
      : [`the number from when the value was ${was}`, CHANGED_ADVICE];
    return ofAnotherValue({ number: `${number}, ${whose}`, value, refs: same.map(({ ref }) => ref) }, advice, fab);
  });
}

const CHANGED_ADVICE =
  "If the number is right, and only the old value was wrong: remove the number, write the files, and enter it again.";
const SYMBOLS_ADVICE =
  "If the number is right, correct the value; if that is right too, correct the library symbol’s, and update the symbol in the schematic.";

function keptNumbers(parts: readonly NumberedPart[], given: GivenNumbers, fab: Fab) {
  const label = sourcingLabel(fab);
  return parts.flatMap(({ ref, value, fields, footprint = "" }) => {
    const [number = "", was = ""] = given.get(`${ref} ${label}`) ?? [];
    if (!was || isHolders(fields, footprint)) return [];
    const sinceThen = partNumbers(fields).filter(([name, now]) => {
      const [same, when] = given.get(`${ref} ${name}`) ?? [];
      return same === now && when === was;
    });
    return outgrownOf(sinceThen, was, { ref, value, footprint }).some(([name]) => name === label)
      ? { ref, value, number, was, ofSymbol: false }
      : [];
  });
}

/**
 * Whether a part is bought as the holder that its footprint names, which takes another fuse or battery, too. Any other
 * number may be the fuse's, alone or with a holder round it.
 */
function isHolders(fields: PartFields, footprint: string): boolean {
  const bare = (text: string) => text.toLowerCase().replace(/[^a-z0-9]/g, "");
  return /holder/i.test(footprint) && partNumbers(fields).some(([, number]) => bare(footprint).includes(bare(number)));
}

function broughtNumbers(parts: readonly NumberedPart[], fab: Fab): Outgrown[] {
  const label = sourcingLabel(fab);
  return parts.flatMap((part) => {
    const { ref, value, symbol } = part;
    const brought = symbol && symbolsNumbers(part, symbol).find(([name]) => name === label);
    return brought ? { ref, value, number: brought[1], was: symbol.value, ofSymbol: true } : [];
  });
}
