// The lines of the Parts stage: like parts together, how healthy their libraries are, and what is only planned.

import type { Candidate } from "@gavrovesk/protocol/brief/document";
import type { CandidateCheck } from "@gavrovesk/protocol/brief/status";
import { entryOf } from "@gavrovesk/protocol/state";
import type { BriefReading } from "@gavrovesk/protocol/wire/brief";
import type { SourcedBomRow } from "@gavrovesk/protocol/wire/design";
import { lacksKicadModels, type PartHealth } from "@gavrovesk/protocol/wire/library";
import { byPart, kindOf, valuesOf } from "../../lib/bom.js";
import { type Mark, mark, NO_KICAD_MODELS } from "../../parts/marks.js";

/**
 * One line of like parts. `bomGroups` makes it, `worstHealth` reads its `refs`, and the tables
 * join the two into what a row draws.
 */
export type BomGroup = Omit<SourcedBomRow, "ref" | "manufacturer" | "symbol"> & { key: string; refs: string[] };

export type Health = Omit<PartHealth, "ref" | "sourced">;

/** In the order of their first references. */
export const bomGroups = (rows: readonly SourcedBomRow[]): BomGroup[] =>
  byPart(rows, ({ suppliers }) => suppliers).map((parts) => {
    // Counts on `byPart` giving no empty group; the assertions below would otherwise fail on
    // `first`.
    const [first] = parts;
    const { value, footprint, mpn, dnp, suppliers } = first!;
    // Made of what the parts share, not of their position or references, so a selected line keeps
    // its key when the list is filtered or another like part joins it.
    const key = JSON.stringify([value, footprint, mpn, dnp, suppliers, kindOf(first!)]);
    // The fab buys those of like parts that aren't left off.
    const sourced = parts.map((part) => part.sourced).reduce((of, next) => (of === false || next === null ? of : next));
    // `sourced` is false as soon as one part is, and null parts don't weigh: null, true, false,
    // true gives false; null, true gives true; only nulls stay null.
    return { key, refs: parts.map(({ ref }) => ref), value: valuesOf(parts), footprint, mpn, dnp, suppliers, sourced };
  });

const UNREAD = mark(false, true, "Library of a format that Vesk can’t read");

// Each from best to worst.
const SYMBOL = {
  library: mark(true, false, "Symbol in an installed library"),
  unread: UNREAD,
  embedded: mark(false, false, "Symbol embedded in schematic; library not installed"),
};
const FOOTPRINT = {
  ok: mark(true, false, "Footprint in an installed library"),
  unread: UNREAD,
  none: mark(false, true, "No footprint set in the schematic"),
  "not-found": mark(false, false, "Footprint not found in its library"),
  "missing-lib": mark(false, false, "Footprint library not found"),
};
const MODEL = {
  ok: mark(true, false, "3D model file present"),
  none: mark(false, true, "Footprint has no 3D model"),
  unknown: mark(false, true, "3D model status unknown"),
  missing: mark(false, false, "3D model file missing"),
};

export const HEALTH_COLUMNS = {
  Sym: SYMBOL.library.title,
  Fp: FOOTPRINT.ok.title,
  "3D": MODEL.ok.title,
  Doc: "Datasheet set",
};

/**
 * References without an entry in `byRef` are passed over, so a line is judged by the parts that
 * are known. Null means that none is.
 */
export function worstHealth({ refs }: Pick<BomGroup, "refs">, byRef: ReadonlyMap<string, Health>): Health | null {
  const known = refs.flatMap((ref) => byRef.get(ref) ?? []);
  if (known.length === 0) return null;
  // Relies on the order of the keys in the scales above: with footprints "ok", "not-found" and
  // "none", the last key that some part has is "not-found". Reordering a scale changes what counts
  // as worst.
  const worst = <Fact extends "symbol" | "footprint" | "model">(fact: Fact, scale: Record<Health[Fact], Mark>) =>
    Object.keys(scale).findLast((state) => known.some((health) => health[fact] === state)) as Health[Fact];
  // Each fact is judged by itself, so the result can mix the symbol of one part with the model of
  // another.
  return {
    symbol: worst("symbol", SYMBOL),
    footprint: worst("footprint", FOOTPRINT),
    model: worst("model", MODEL),
    datasheet: known.every(({ datasheet }) => datasheet),
  };
}

/**
 * The order must match the keys of `HEALTH_COLUMNS`, since heads and cells meet by position.
 */
export const healthMarks = ({ symbol, footprint, model, datasheet }: Health): Mark[] => [
  SYMBOL[symbol],
  FOOTPRINT[footprint],
  lacksKicadModels({ footprint, model }) ? NO_KICAD_MODELS : MODEL[model],
  mark(datasheet, true, datasheet ? "Datasheet set" : "No datasheet"),
];

/**
 * Unknown health is no gap.
 */
export const hasLibraryGap = (health: Health | null): boolean =>
  health !== null && healthMarks(health).some(({ tone }) => tone === "bad");

export interface Planned {
  candidate: Candidate;
  check: CandidateCheck | undefined;
  /** What stands in its place, where a part of its function is another. */
  instead: string | null;
}

/** What the Brief has chosen and the schematic does not hold yet, or not everywhere. */
export function plannedParts(read: BriefReading | null): Planned[] {
  if (!read) return [];
  const { brief, status } = read;
  return brief.functions.flatMap(({ id }) => {
    const candidate = brief.candidates.find((each) => each.function === id && each.status === "chosen");
    // A function without a status entry has no state here and still counts as planned if a
    // candidate is chosen.
    const { state, detail } = entryOf(status.functions, id) ?? {};
    if (!candidate || state === "placed") return [];
    // Counts on "differs" coming with a detail.
    const instead = state === "differs" ? detail! : null;
    return { candidate, check: entryOf(status.candidates, candidate.id), instead };
  });
}
