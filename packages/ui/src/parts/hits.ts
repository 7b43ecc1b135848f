// What the library's search finds, as names, lines and the start of a candidate; and the suppliers' pages.

import type { Candidate } from "@gavrovesk/protocol/brief/document";
import { DISTRIBUTORS } from "@gavrovesk/protocol/fabs";
import { prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { quantity } from "@gavrovesk/protocol/partvalue";
import { firstFew, labelled } from "@gavrovesk/protocol/text";
import type {
  FootprintHit,
  FoundFootprint,
  LibraryProblem,
  SymbolHit,
  UsedHit,
} from "@gavrovesk/protocol/wire/library";

export type Found =
  { kind: "used"; hit: UsedHit } | { kind: "symbol"; hit: SymbolHit } | { kind: "footprint"; hit: FoundFootprint };

export type CandidateSeed = Partial<Candidate>;

export const libIdOf = ({ lib, name }: SymbolHit | FootprintHit): string => `${lib}:${name}`;

export const foundName = ({ kind, hit }: Found): string =>
  kind === "used" ? `${hit.value} (${hit.libId})` : libIdOf(hit);

/** Tells one found thing from every other. */
export const foundKey = ({ kind, hit }: Found): string =>
  JSON.stringify(kind === "used" ? [hit.libId, hit.value, hit.footprint, hit.lcsc, hit.mpn] : [kind, libIdOf(hit)]);

/** What a drop onto the chat attaches. */
export const foundNote = ({ kind, hit }: Found): string =>
  kind === "used"
    ? `previously used: ${hit.value} (${hit.libId}, ${hit.footprint}${labelled(", LCSC ", hit.lcsc)})`
    : `library ${kind} ${libIdOf(hit)}`;

export function usesText({ uses }: Pick<UsedHit, "uses">): string {
  const boards = uses.map(
    ({ folder, refs }) => `${folder} (${refs.slice(0, 4).join(", ")}${refs.length > 4 ? "…" : ""})`,
  );
  return firstFew(boards, 3, " · ");
}

/** Whether a text is a value of a resistor, a capacitor or an inductor, when that is what a part is. */
export const isAmountFor = (ref: string, text: string): boolean =>
  ["R", "C", "L"].includes(prefixOf(ref)) && quantity(text) !== null;

/** Those of the same kind as a part that have just this value: 100 is neither 100 nF nor 100 kΩ. */
export const ofAmount = (hits: readonly UsedHit[], ref: string, text: string): UsedHit[] =>
  hits.filter(
    ({ value, uses }) =>
      quantity(value) === quantity(text) &&
      uses.some(({ refs }) => refs.some((own) => prefixOf(own) === prefixOf(ref))),
  );

export function candidateSeed({ kind, hit }: Found): CandidateSeed {
  const found = { via: kind === "used" ? "past-board" : "library", url: null, date: todayIso() } as const;
  if (kind === "footprint") return { footprint: libIdOf(hit), found };
  const shared = { footprint: hit.footprint || null, datasheet: datasheetPath(hit.datasheet), found };
  if (kind === "symbol")
    return { ...shared, mpn: hit.name, symbol: libIdOf(hit), description: hit.description || null };
  return {
    ...shared,
    mpn: hit.mpn || hit.value,
    value: hit.mpn && hit.value && hit.mpn !== hit.value ? hit.value : null,
    symbol: hit.libId || null,
    lcsc: /^C\d{3,9}$/.test(hit.lcsc) ? hit.lcsc : null,
  };
}

/** The Brief takes an https link or a path. */
const datasheetPath = (text: string): string | null => httpsLink(text) ?? (/^[/~]?[\w.-]+\//.test(text) ? text : null);

export const httpsLink = (text: string | null): string | null => (text && /^https:\/\//i.test(text) ? text : null);

export const todayIso = (): string => new Date().toISOString().slice(0, 10);

/** The page of a part number that stands in a field of this name. */
export function supplierUrl(name: string, number: string): string | null {
  const fits = {
    LCSC: /^lcsc$/i.test(name) && /^C\d+$/.test(number),
    Mouser: /^mouser/i.test(name),
    DigiKey: /^digi-?key/i.test(name),
  };
  return DISTRIBUTORS.find(({ id }) => fits[id])?.url.replace("{part}", encodeURIComponent(number)) ?? null;
}

const MIGRATE = "in KiCad, select it in Preferences › Manage Symbol Libraries and press Migrate Libraries";

export function libraryProblemText(problems: readonly LibraryProblem[]): string {
  // KiCad 5 and earlier wrote these, also to rescue symbols of an old schematic.
  const isOld = ({ kind, uri }: LibraryProblem) => kind === "symbol" && uri.endsWith(".lib");
  const why = (problem: LibraryProblem) =>
    ({
      missing: `not found at ${problem.uri}`,
      unresolved: `unknown path variable in ${problem.uri}`,
      unsupported: `unsupported format${isOld(problem) ? `: ${MIGRATE}` : ""}`,
    })[problem.status];
  // Symbols and footprints are often in libraries of one name.
  const isTwice = ({ nickname }: LibraryProblem) => problems.filter((one) => one.nickname === nickname).length > 1;
  const nameOf = (problem: LibraryProblem) => `${problem.nickname}${isTwice(problem) ? ` ${problem.kind}s` : ""}`;
  return problems.map((problem) => `${nameOf(problem)} (${why(problem)})`).join("; ");
}
