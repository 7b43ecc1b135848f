// The request that replaces a part, and the hub's answer in few words.

import type { SwapView } from "@gavrovesk/protocol/events";
import { distributorOf, fieldsIn, isMpnField, isSourcingField, partNumbers } from "@gavrovesk/protocol/fabs";
import { prefixOf } from "@gavrovesk/protocol/kicad/refs";
import type { NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { greatest, groupBy } from "@gavrovesk/protocol/lists";
import type { PartInspection } from "@gavrovesk/protocol/wire/library";
import type { PartSwapRequest } from "@gavrovesk/protocol/wire/parts";
import { isAmountFor } from "./hits.js";

/** The new part. One from an earlier board brings more than its symbol. */
export interface SwapPick {
  label: string;
  symbol: string;
  footprint?: string;
  value?: string;
  mpn?: string;
  lcsc?: string;
  datasheet?: string;
}

/** The part's own symbol with another value, if one was typed to find the new part: "680R". */
export const ownPick = (
  { ref, value }: Pick<PartInspection, "ref" | "value">,
  symbol: string,
  text: string,
): SwapPick => ({
  label: symbol,
  symbol,
  ...(text !== value && isAmountFor(ref, text) && { value: text.trim() }),
});

/** What the person changed of the hub's plan. */
export interface SwapChanges {
  value?: string;
  /** By old pin; none drops its connection. */
  pins: ReadonlyMap<string, readonly string[]>;
  /** The part whose pins these are; see `oldPart`. */
  pinsOf?: string;
  fields: ReadonlyMap<string, string>;
  /** Whether the parts alike change with it. */
  all?: boolean;
}

/** The old part as a pin map knows it: its symbol, and how its pins are called. */
export function oldPart({ from, pins }: Pick<SwapView, "from" | "pins">): string {
  const names = pins.flatMap(({ from, fromName }) => (from === null ? [] : `${from} ${fromName}`));
  return [from, ...names.sort()].join("\n");
}

/** Without the pins if they are another part's, which had the reference before. `old` is null until it is known. */
export const changesFor = (changes: SwapChanges, old: string | null): SwapChanges =>
  changes.pins.size === 0 || old === null || changes.pinsOf === old ? changes : { ...changes, pins: new Map() };

type Part = Pick<PartInspection, "ref" | "fields">;

const isLcscField = (name: string) => distributorOf(name)?.id === "LCSC";

/**
 * The part with the number fields that it lacks, empty and named as most of the design's parts have them: another name
 * would be missing in the column of a bill of materials.
 */
export function withNumberFields<P extends Part>(part: P, parts: readonly NetlistPart[]): P {
  const lacking = [isMpnField, isLcscField].flatMap((isNumber) => {
    if (part.fields.some(({ name }) => isNumber(name))) return [];
    const names = parts.flatMap(({ fields }) =>
      fieldsIn(fields).flatMap(([name, text]) => (text && isNumber(name) ? name : [])),
    );
    const [name] =
      greatest(
        groupBy(names, (each) => each),
        ([, { length }]) => length,
      ) ?? [];
    return name === undefined ? [] : { name, value: "" };
  });
  return lacking.length > 0 ? { ...part, fields: [...part.fields, ...lacking] } : part;
}

/** What the part is bought by, also the usual numbers that it lacks: without one no fab assembles it. */
export function sourcingFields({ fields }: Part): Part["fields"] {
  const own = fields.filter(({ name }) => isSourcingField(name));
  const lacks = (isNumber: (name: string) => boolean) => !own.some(({ name }) => isNumber(name));
  return [
    ...own,
    ...(lacks(isMpnField) ? [{ name: "MPN", value: "" }] : []),
    ...(lacks(isLcscField) ? [{ name: "LCSC", value: "" }] : []),
  ];
}

/** What the new part has for a sourcing field. */
export const sourcingValue = (name: string, { mpn, lcsc }: SwapPick): string | undefined =>
  (isMpnField(name) ? mpn : isLcscField(name) && lcsc) || undefined;

/** This part and those that are bought as it is; none if it isn't bought. */
export function partsAlike(parts: readonly NetlistPart[], ref: string): string[] {
  const bought = parts.filter(({ excludeFromBom }) => !excludeFromBom);
  const lineOf = ({ ref, prefix, value, footprint, dnp, fields }: NetlistPart) => {
    const numbers = partNumbers(fields);
    // Without a number, a thermistor of 10k reads as a resistor does. It may be called R9: its symbol knows better.
    const kind = numbers.length === 0 && [prefixOf(ref), prefix];
    return JSON.stringify([value, footprint, dnp, numbers, kind]);
  };
  const part = bought.find((each) => each.ref === ref);
  const line = part && lineOf(part);
  return bought.filter((other) => other.value === part?.value && lineOf(other) === line).map(({ ref }) => ref);
}

/** The parts that can change with this one: the others of its line, where it keeps its symbol and its footprint. */
export const othersAlike = (
  { ref, libId, footprint }: PartInspection,
  pick: SwapPick,
  alike: readonly string[],
): readonly string[] =>
  pick.symbol === libId && (pick.footprint || footprint) === footprint ? alike.filter((other) => other !== ref) : [];

export function swapRequest(
  part: Part,
  pick: SwapPick,
  changes: SwapChanges,
  others: readonly string[] = [],
): PartSwapRequest {
  const names = new Set([...sourcingFields(part).map(({ name }) => name), ...changes.fields.keys()]);
  const fields = [...names].flatMap((name) => {
    const value = changes.fields.get(name) ?? sourcingValue(name, pick);
    return value === undefined ? [] : [[name, value || (isSourcingField(name) ? null : "")]];
  });
  if (pick.datasheet && pick.datasheet !== "~") fields.push(["Datasheet", pick.datasheet]);
  const pins = [...changes.pins].map(([pin, targets]) => [pin, targets.length > 0 ? targets : null]);
  return {
    ref: part.ref,
    symbol: pick.symbol,
    footprint: pick.footprint || undefined,
    value: changes.value ?? (pick.value || undefined),
    pins: pins.length > 0 ? Object.fromEntries(pins) : undefined,
    fields: fields.length > 0 ? Object.fromEntries(fields) : undefined,
    alike: changes.all && others.length > 0 ? others : undefined,
  };
}

/**
 * The fields to fill in because the sheet would go on showing the old value. One that was filled in stays in the form.
 */
export function shownFields(plan: SwapView | null, changes: SwapChanges): Part["fields"] {
  const still = new Map(plan?.stillShown?.map(({ name, text }) => [name, text]));
  const typed = [...changes.fields].filter(([name]) => !isSourcingField(name));
  return [...new Map([...still, ...typed])].map(([name, value]) => ({ name, value }));
}

/** What the plan changes besides what the form has. */
export const otherFields = ({ fields }: Pick<SwapView, "fields">, changes: SwapChanges): SwapView["fields"] =>
  fields.filter(
    ({ name }) => name !== "Value" && name !== "Footprint" && !isSourcingField(name) && !changes.fields.has(name),
  );

const TOLD_APART = ["Value", "Footprint", "Datasheet", "Description"];

/** The part as its replacement left it, until the hub has read it again; its drawings are still the old ones. */
export function replacedPart(info: PartInspection, { to, fields, footprint }: SwapView): PartInspection {
  const changed = new Map(fields.map(({ name, to }) => [name, to === "~" ? null : to]));
  const now = (name: string, was: string | null) => (changed.has(name) ? changed.get(name) || null : was);
  const all = new Map([...info.fields.map(({ name, value }) => [name, value] as const), ...changed]);
  return {
    ...info,
    libId: to,
    value: now("Value", info.value) ?? "",
    footprint: footprint.to ?? info.footprint,
    datasheet: now("Datasheet", info.datasheet),
    description: now("Description", info.description),
    fields: [...all].flatMap(([name, value]) => (value && !TOLD_APART.includes(name) ? { name, value } : [])),
  };
}

export function newPinLabel(newPins: SwapView["newPins"], number: string): string {
  const name = newPins.find((pin) => pin.number === number)?.name;
  return name && name !== "~" && name !== number ? `${number} ${name}` : number;
}
