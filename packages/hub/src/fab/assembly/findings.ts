// What a fab will get wrong or leave out when it assembles from these files.

import type { FootprintInfo } from "@gavrovesk/kicad/board";
import { partNumbers } from "@gavrovesk/protocol/fabs";
import { groupBy, sortedNames, unique } from "@gavrovesk/protocol/lists";
import { isBoughtAlike, isNamed, isPassive, namesValue, quantity, readsAlike } from "@gavrovesk/protocol/partvalue";
import { joined, plural } from "@gavrovesk/protocol/text";
import type { FabFinding } from "@gavrovesk/protocol/wire/fab";
import { type Fab, fabs, sourcingLabel } from "../registry.js";
import type { RotationCorrection } from "../rotations.js";
import { fewOf, firstOf, veskFinding } from "../rules.js";

export interface PlacedPart {
  footprint: FootprintInfo;
  ref: string;
  /** On a panel the reference with its copy's number. */
  designator: string;
  value: string;
  /** The footprint's, without its library. */
  name: string;
  /** The number that the fab buys it by. */
  part: string;
  correction: RotationCorrection | null;
}

export interface SortedParts {
  placed: readonly PlacedPart[];
  /** The same, by the BOM's lines. */
  lines: readonly (readonly PlacedPart[])[];
  /** The references of those without the fab's number, and of fitted ones whose reference is none of a part. */
  unnumbered: readonly string[];
  misnamed: readonly string[];
  /** How many of those without the fab's number have an MPN. */
  withMpn: number;
}

const numberRule = (fab: Fab) => `F-${sourcingLabel(fab).toLowerCase()}`;

export function assemblyFindings(
  { placed, lines, unnumbered, withMpn, misnamed }: SortedParts,
  fab: Fab,
): FabFinding[] {
  return [
    ...withoutNumber(sortedNames(unnumbered), withMpn, fab),
    ...lines.flatMap((line) => mixed(line, fab)),
    ...unturned(placed, fab),
    ...sides(placed, fab),
    ...passedOver(sortedNames(misnamed)),
  ];
}

function withoutNumber(refs: string[], withMpn: number, fab: Fab): FabFinding[] {
  if (refs.length === 0) return [];
  const label = sourcingLabel(fab);
  const what = fab.sourcing.by === "distributor" ? `${label} part number` : label;
  const article = /^(?:LCSC$|MPN$|[aeiou])/i.test(label) ? "an" : "a";
  const advice = `Add ${article} ${label} field to each, or put them on the leave-off list.`;
  const text = joined(
    [`Not assembled, no ${what}: ${firstOf(refs)}. ${advice}`, WAY, withMpn > 0 && byMpn(withMpn, fab)],
    " ",
  );
  return [veskFinding(numberRule(fab), "outputs", "error", text, `No ${label}: ${fewOf(refs)}`)];
}

const WAY = "A part’s “Replace…” › “Another value or part number” sets the field on the board, too.";

/** The ways out for parts that name their maker's number, but not the distributor's. */
function byMpn(count: number, { sourcing }: Fab): string {
  if (sourcing.by === "mpn") return "";
  const others = fabs().flatMap((fab) => (fab.sourcing.by === "mpn" ? fab.name : []));
  const have = plural(count, "of them has an MPN", "of them have an MPN");
  return `${have}: ${sourcing.distributor}’s catalogue finds the number by it, and fabs that buy by MPN (${others.join(", ")} in the profile) need none.`;
}

function mixed(line: readonly PlacedPart[], fab: Fab): FabFinding[] {
  const { part } = line[0]!;
  const values = unique(line.map(({ value }) => value));
  // Each with each: "100n" may be either of "100n 16V" and "100n 50V".
  const isOne = kindsOf(line).length === 1 && values.every((one) => values.every((other) => readsAlike(one, other)));
  const names = unique(line.map(({ name }) => name));
  const found: FabFinding[] = [];
  if (values.length > 1 && !isOne && !line.every(({ ref }) => isNamed(ref))) {
    const errors = shared(line, fab);
    const designators = firstOf(sortedNames(line.map(({ designator }) => designator)), 6);
    const text = `${part} is used with different values (${values.join(", ")}): ${designators}.`;
    const told = veskFinding(numberRule(fab), "outputs", "warning", text, `${part}: mixed values`);
    found.push(...(errors.length > 0 ? errors : [told]));
  }
  if (names.length > 1) {
    const text = `${part} is placed with different footprints (${names.join(", ")}).`;
    found.push(veskFinding(numberRule(fab), "outputs", "warning", text, `${part}: mixed footprints`));
  }
  return found;
}

const valued = (line: readonly PlacedPart[]) => line.filter(({ ref }) => isPassive(ref));

const kindsOf = (parts: readonly PlacedPart[]) => unique(parts.map(({ ref }) => ref[0]!));

/** "100n 50V" and "0.1uF" are one. */
function byAmount(parts: readonly PlacedPart[]): PlacedPart[][] {
  const groups: { amount: number; same: PlacedPart[] }[] = [];
  for (const part of parts) {
    const amount = quantity(part.value);
    if (amount === null) continue;
    const group = groups.find((other) => isBoughtAlike(other.amount, amount));
    if (group) group.same.push(part);
    else groups.push({ amount, same: [part] });
  }
  return groups.map(({ same }) => same);
}

/** Errors where parts that one number can't be for share it. */
function shared(line: readonly PlacedPart[], fab: Fab): FabFinding[] {
  const { part } = line[0]!;
  const { was, parts: strays } = strayParts(line);
  if (strays.length > 0)
    return [...groupBy(strays, ({ value }) => value)].map(([value, same]) => {
      const refs = same.map(({ ref }) => ref);
      const number = `${part}, the number for ${was}`;
      return ofAnotherValue({ number, value, refs }, "If the number is right, correct the value.", fab);
    });
  const number = sharedNumber(line);
  if (!number) return [];
  const short = `One ${sourcingLabel(fab)} for different values: ${fewOf(sortedNames(valued(line).map(({ ref }) => ref)))}`;
  return [veskFinding(numberRule(fab), "outputs", "error", number.text, short)];
}

/** A number that can't be for all parts that are ordered by it. */
export interface SharedNumber {
  /** The sentence that tells of it. */
  text: string;
  parts: { ref: string; value: string }[];
}

export function sharedNumber(line: readonly PlacedPart[]): SharedNumber | null {
  const parts = valued(line);
  const amounts = byAmount(parts);
  // One link may stand for a resistor of "0" and an inductor of "0R".
  if (amounts.length < 2 && (kindsOf(parts).length < 2 || amounts[0]?.length === parts.length)) return null;
  const refs = sortedNames(parts.map(({ ref }) => ref));
  const values = new Map(parts.map(({ ref, value }) => [ref, value]));
  const told = [...groupBy(refs, (ref) => values.get(ref))].map(([value, same]) => `${value} (${firstOf(same)})`);
  return {
    text: `${line[0]!.part} is ordered for different values: ${told.join(", ")}. Correct the part number of those that it isn’t for.`,
    parts: parts.map(({ ref, value }) => ({ ref, value })),
  };
}

/** The parts of a line whose number names the value of its others, and that value. */
export function strayParts(line: readonly PlacedPart[]): { was: string; parts: PlacedPart[] } {
  const parts = valued(line);
  const isNamed = ({ footprint, value }: PlacedPart) =>
    partNumbers(footprint.properties).some(([, number]) => namesValue(number, value));
  const amounts = byAmount(parts);
  const [right, another] = amounts.filter((same) => same.some(isNamed));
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
export function ofAnotherValue({ number, value, refs }: OtherValue, advice: string, fab: Fab): FabFinding {
  const label = sourcingLabel(fab);
  const named = sortedNames(refs);
  const text = `Ordered as ${number}, but drawn as ${value}: ${firstOf(named)}.`;
  const way = `Correct the ${label} in the schematic, update the board from it, and write these files again.`;
  const short = `${label} of another value: ${fewOf(named)}`;
  return veskFinding("F-number", "outputs", "error", `${text} ${way} ${advice}`, short);
}

function unturned(placed: readonly PlacedPart[], { call, outputs }: Fab): FabFinding[] {
  if (outputs.rotations.turned === null) return [];
  const turned = new RegExp(outputs.rotations.turned, "i");
  const corrected = new Set(placed.filter(({ correction }) => correction).map(({ name }) => name));
  const names = sortedNames(placed.map(({ name }) => name)).filter((name) => turned.test(name) && !corrected.has(name));
  if (names.length === 0) return [];
  const advice = `Check pin 1 in ${call}'s placement preview, and give a correction (rotations) where it is off.`;
  const text = `No rotation correction for ${firstOf(names)}: packages ${call} often turns. ${advice}`;
  return [veskFinding("F-rotation", "outputs", "warning", text, `No rotation: ${fewOf(names)}`)];
}

function sides(placed: readonly PlacedPart[], { call, outputs, services }: Fab): FabFinding[] {
  const below = placed.filter(({ footprint }) => footprint.side === "back");
  if (below.length === 0) return [];
  const check = (what: string) => (outputs.rotations.preview ? ` Check ${what} in ${call}'s placement preview.` : "");
  if (below.length === placed.length) {
    const text = `Every assembled part is on the bottom: order bottom-side assembly.${check("rotations")}`;
    return [veskFinding("F-sides", "outputs", "info", text)];
  }
  const refs = sortedNames(below.map(({ ref }) => ref));
  const oneSided = services.assembly.filter((tier) => !tier.sides.includes("both")).map(({ label }) => label);
  const limit = oneSided.length > 0 ? `; ${oneSided.join(" and ")} places one side only` : "";
  const both = `Parts on both sides (${refs.length} on the bottom: ${firstOf(refs, 8)}): double-sided assembly${limit}.`;
  return [
    veskFinding(
      "F-sides",
      "outputs",
      "warning",
      both + check("bottom rotations"),
      `Both sides · ${refs.length} bottom`,
    ),
  ];
}

/** Names them all: nothing else tells of these parts. */
function passedOver(refs: string[]): FabFinding[] {
  if (refs.length === 0) return [];
  const all = refs.join(", ");
  const form = "letters, with underscores or without, then a number, then at most one letter (R1, SW_A3, Q1A)";
  const advice = "To have them mounted, rename them in the schematic and update the board from it";
  const text = `Not in the BOM or the placement file: ${all}. A reference there must be ${form}. ${advice}.`;
  return [veskFinding("F-outputs", "outputs", "warning", text, `Left off for the reference: ${all}`)];
}
