// What a fab will get wrong or leave out when it assembles from these files.

import type { FootprintInfo } from "@gavrovesk/kicad/board";
import { groupBy, sortedNames, unique } from "@gavrovesk/protocol/lists";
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
  const rule = numberRule(fab);
  return [
    ...withoutNumber(sortedNames(unnumbered), withMpn, fab),
    ...lines.flatMap((line) => mixed(line, rule)),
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

/** The values of connectors, switches and test points are their names, such as "Pump 1". */
const NAMED = /^(?:J|CN|CON|USB|SW|TP)\d/;

/** What a BOM line's parts are, when one value doesn't tell it. */
export function namesOf(line: readonly PlacedPart[]): string | null {
  return line.every(({ ref }) => NAMED.test(ref)) ? unique(line.map(({ value }) => value)).join(", ") : null;
}

const KINDS = new Map([
  ["R", "a resistor"],
  ["C", "a capacitor"],
  ["L", "an inductor"],
]);

function mixed(line: readonly PlacedPart[], rule: string): FabFinding[] {
  const { part } = line[0]!;
  const values = [...new Set(line.map(({ value }) => value))];
  const names = [...new Set(line.map(({ name }) => name))];
  const found: FabFinding[] = [];
  // A resistor of 0 Ω may well sit in an inductor's place, where it has the same value.
  const kinds = [...groupBy(line, ({ ref }) => /^[RCL](?=\d)/.exec(ref)?.[0] ?? "")].filter(([letter]) => letter);
  if (values.length > 1 && kinds.length > 1) {
    const uses = kinds.map(([letter, parts]) => {
      const designators = firstOf(sortedNames(parts.map(({ designator }) => designator)), 6);
      return `${KINDS.get(letter)} (${designators})`;
    });
    const text = `${part} is ordered as ${uses.join(" and as ")}. Correct the part number of those that it isn’t for.`;
    const letters = kinds.map(([letter]) => letter).join(" and ");
    return [veskFinding(rule, "outputs", "error", text, `${part}: for ${letters} alike`)];
  }
  if (values.length > 1 && namesOf(line) === null) {
    const designators = firstOf(sortedNames(line.map(({ designator }) => designator)), 6);
    const text = `${part} is used with different values (${values.join(", ")}): ${designators}.`;
    found.push(veskFinding(rule, "outputs", "warning", text, `${part}: mixed values`));
  }
  if (names.length > 1) {
    const text = `${part} is placed with different footprints (${names.join(", ")}).`;
    found.push(veskFinding(rule, "outputs", "warning", text, `${part}: mixed footprints`));
  }
  return found;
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
  const text = "Not in the BOM or the placement file, since a reference must be letters and then a number";
  return [veskFinding("F-outputs", "outputs", "warning", `${text}: ${refs.join(", ")}.`)];
}
