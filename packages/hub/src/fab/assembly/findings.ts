// What a fab will get wrong or leave out when it assembles from these files.

import type { FootprintInfo } from "@gavrovesk/kicad/board";
import { groupBy, sortedNames, unique } from "@gavrovesk/protocol/lists";
import { doubtsFitted } from "@gavrovesk/protocol/partvalue";
import { plural } from "@gavrovesk/protocol/text";
import type { FabFinding } from "@gavrovesk/protocol/wire/fab";
import { type BoardPart, type BoughtPart, isPartRef, MISNAMED } from "../board.js";
import { type Fab, numberAdvice, partNumber, sourcingLabel } from "../registry.js";
import { type RotationCorrection, unreadCorrection } from "../rotations.js";
import { fewOf, firstOf, veskFinding } from "../rules.js";

export interface PlacedPart {
  footprint: FootprintInfo;
  ref: string;
  /** On a panel the reference with its copy's number. */
  designator: string;
  value: string;
  fields: ReadonlyMap<string, string>;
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
  /** Those without the fab's number. */
  unnumbered: readonly BoughtPart[];
}

/** Of what is wrong with the numbers that the fab buys by. */
export const numberRule = (fab: Fab) => `F-${sourcingLabel(fab).toLowerCase()}`;

export function assemblyFindings({ placed, lines, unnumbered }: SortedParts, fab: Fab): FabFinding[] {
  return [
    ...unbuyable(unnumbered, fab),
    ...doubled(placed),
    ...lines.flatMap((line) => mixedFootprints(line, fab)),
    ...unread(placed, fab),
    ...unturned(placed, fab),
    ...sides(placed, fab),
    ...doubted(placed),
  ];
}

/**
 * Of parts that the order leaves off for another reason than their number, though somebody may want them mounted. It
 * holds before the files are written, too. `parts` are the board's but for those on the leave-off list.
 */
export function leftOffFindings(parts: readonly BoardPart[], fab: Fab): FabFinding[] {
  const misnamed = parts.filter(({ out }) => out === MISNAMED);
  const named = misnamed.flatMap(({ ref }) => ref || []);
  const unlisted = parts.filter(
    ({ ref, fields, out }) => out === "excluded from the BOM" && isPartRef(ref) && partNumber(fields, fab) !== "",
  );
  // Boards of KiCad 7 or earlier have no reference that can be read, which is told of the whole board.
  const areRead = parts.some(({ ref }) => ref !== "");
  return [
    ...passedOver(sortedNames(new Set(named))),
    ...unnamed(areRead ? misnamed.length - named.length : 0),
    ...excluded(sortedNames(new Set(unlisted.map(({ ref }) => ref)))),
  ];
}

/** Of parts without the fab's number. */
export function unbuyable(parts: readonly BoughtPart[], fab: Fab): FabFinding[] {
  if (parts.length === 0) return [];
  const fieldsOf = new Map(parts.map(({ ref, fields }) => [ref, fields]));
  const refs = sortedNames([...fieldsOf.keys()]);
  const label = sourcingLabel(fab);
  const what = fab.sourcing.by === "distributor" ? `${label} part number` : label;
  const text = `Not assembled, no ${what}: ${firstOf(refs)}. ${numberAdvice(fab, [...fieldsOf.values()])}`;
  return [{ ...veskFinding(numberRule(fab), "outputs", "error", text, `No ${label}: ${fewOf(refs)}`), refs }];
}

/** A fab refuses files with two parts of one name, or mounts one of them. */
function doubled(placed: readonly PlacedPart[]): FabFinding[] {
  const alike = [...groupBy(placed, ({ designator }) => designator).values()].filter(({ length }) => length > 1);
  if (alike.length === 0) return [];
  const refs = sortedNames(new Set(alike.map(([one]) => one!.ref)));
  const text = `Several parts on the board have the same reference: ${firstOf(refs)}.`;
  const way = "Remove those that are left over, or annotate the schematic and update the board from it";
  return [
    veskFinding(
      "F-outputs",
      "outputs",
      "error",
      `${text} ${way}; then write the files again.`,
      `Same reference: ${fewOf(refs)}`,
    ),
  ];
}

function mixedFootprints(line: readonly PlacedPart[], fab: Fab): FabFinding[] {
  const names = unique(line.map(({ name }) => name));
  if (names.length < 2) return [];
  const { part } = line[0]!;
  const text = `${part} is placed with different footprints (${names.join(", ")}).`;
  return [veskFinding(numberRule(fab), "outputs", "warning", text, `${part}: mixed footprints`)];
}

/** Nobody would look for the fault of a part that is mounted turned in the field that turns it. */
function unread(placed: readonly PlacedPart[], { outputs }: Fab): FabFinding[] {
  const lines = placed.flatMap(({ ref, fields }) => {
    const field = unreadCorrection(fields, outputs.rotations.fields);
    return field === null ? [] : { ref, text: `${ref} (${field}: “${fields.get(field)}”)` };
  });
  if (lines.length === 0) return [];
  const refs = sortedNames(new Set(lines.map(({ ref }) => ref)));
  const told = firstOf(sortedNames(new Set(lines.map(({ text }) => text))));
  const text = `Not turned as their fields ask, which hold no number of degrees: ${told}.`;
  return [veskFinding("F-rotation", "outputs", "warning", text, `Rotation unreadable: ${fewOf(refs)}`)];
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

/** A field that is about a variant says nothing of the order, but nobody else can tell. */
function doubted(placed: readonly PlacedPart[]): FabFinding[] {
  const fieldsOf = new Map(placed.map(({ ref, fields }) => [ref, doubtsFitted(fields)]));
  const refs = sortedNames([...fieldsOf].flatMap(([ref, fields]) => (fields.length > 0 ? ref : [])));
  if (refs.length === 0) return [];
  const told = firstOf(refs.map((ref) => `${ref} (${fieldsOf.get(ref)!.join(", ")})`));
  const text = `Assembled, though a field says “DNP” of each: ${told}. Put those that are not to be mounted on the leave-off list.`;
  return [veskFinding("F-outputs", "outputs", "warning", text, `Assembled, but “DNP” in a field: ${fewOf(refs)}`)];
}

function excluded(refs: string[]): FabFinding[] {
  if (refs.length === 0) return [];
  const what = `Not assembled, as they are excluded from the BOM, though KiCad’s placement file has them: ${firstOf(refs)}`;
  const advice = "To have them mounted, include them in the BOM in the schematic and update the board from it";
  const text = `${what}. ${advice}; else put them on the leave-off list.`;
  return [{ ...veskFinding("F-outputs", "outputs", "warning", text, `Excluded from the BOM: ${fewOf(refs)}`), refs }];
}

/** Names them all: nothing else tells of these parts. */
function passedOver(refs: string[]): FabFinding[] {
  if (refs.length === 0) return [];
  const all = refs.join(", ");
  const form = "a letter, then letters, digits or underscores up to a number, then at most one letter (R1, I2C1, Q1A)";
  const advice = "To have them mounted, rename them in the schematic and update the board from it";
  const why = "Fabs may read others wrongly, such as a hyphen as a range";
  const text = `Left off the BOM and the placement file: ${all}. A reference there must be ${form}. ${why}. ${advice}.`;
  const short = `Left off, as fabs may misread the reference: ${all}`;
  return [{ ...veskFinding("F-outputs", "outputs", "warning", text, short), refs }];
}

/** How parts are named that have nothing to be named by. */
export const withoutReference = (count: number): string => `${plural(count, "part")} without a reference`;

function unnamed(count: number): FabFinding[] {
  if (count === 0) return [];
  const what = withoutReference(count);
  const text = `Left off the BOM and the placement file: ${what}. Update the board from the schematic, which has the references.`;
  return [{ ...veskFinding("F-outputs", "outputs", "warning", text, `Left off: ${what}`), refs: [] }];
}
