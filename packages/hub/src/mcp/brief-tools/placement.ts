// The `sch_edit` operation that places a candidate, ready to be sent once it has a position.

import type { Candidate } from "@gavrovesk/protocol/brief/document";
import { type CandidateCheck, isPlaceable } from "@gavrovesk/protocol/brief/status";
import { LCSC_FIELDS, MAKER_FIELDS, MPN_FIELDS } from "@gavrovesk/protocol/fabs";
import { bracketed } from "@gavrovesk/protocol/text";
import type { PlacedPart } from "../../brief/checks/mpn.js";

/** The operation, or why there is none. */
export function placementLine(candidate: Candidate, check: CandidateCheck, parts: readonly PlacedPart[]): string {
  const own = ownPair(candidate, check);
  const pair = own ?? check.suggested;
  if (!pair) return noPlacement(check);
  const values = { op: "place", lib: pair.symbol, footprint: pair.footprint, value: candidate.value ?? candidate.mpn };
  const fields = {
    ...sourcingFields(candidate, parts),
    // The symbol may be a sibling's, or a generic one: its own datasheet is then not this part's.
    ...(candidate.datasheet && check.datasheet.state !== "none" && { Datasheet: candidate.datasheet }),
  };
  const operation = `{${members(values)}, "fields": {${members(fields)}}, "at": [x, y]}`;
  const copy = bracketed(pair.symbolState === "past-board" && "sch_edit uses the earlier board’s copy of the symbol");
  return `Place with sch_edit${own ? "" : ", with Vesk’s suggestion"}: ${operation}${copy}`;
}

function ownPair({ symbol, footprint }: Candidate, check: CandidateCheck) {
  const symbolState = check.symbol.state;
  const placeable = isPlaceable(check.footprint.state) && (isPlaceable(symbolState) || symbolState === "past-board");
  return symbol && footprint && placeable ? { symbol, symbolState, footprint } : null;
}

const members = (record: Readonly<Record<string, string>>): string =>
  Object.entries(record)
    .map(([key, value]) => `${JSON.stringify(key)}: ${JSON.stringify(value)}`)
    .join(", ");

function noPlacement({ symbol, footprint }: CandidateCheck): string {
  if (footprint.state === "past-board" && (isPlaceable(symbol.state) || symbol.state === "past-board"))
    return `No place operation: footprint ${footprint.id} is only on earlier boards; give an installed one${bracketed(footprint.suggest.slice(0, 2).join(", "))}.`;
  return "No place operation yet: give a symbol and footprint KiCad has or an earlier board used (library_search); make them with part_make and part_save only when none fits.";
}

/** Named as most of the design's parts name them, so that its BOM keeps one column for each. */
function sourcingFields({ mpn, manufacturer, lcsc }: Candidate, parts: readonly PlacedPart[]): Record<string, string> {
  const uses = new Map<string, number>();
  for (const [name, value] of parts.flatMap(({ fields }) => Object.entries(fields)))
    if (value !== "" && value !== "~") uses.set(name, (uses.get(name) ?? 0) + 1);
  const commonestFirst = [...uses].sort(([, a], [, b]) => b - a).map(([name]) => name);
  const nameOf = (names: RegExp, usual: string) => commonestFirst.find((name) => names.test(name)) ?? usual;
  return {
    [nameOf(MPN_FIELDS, "MPN")]: mpn,
    ...(manufacturer && { [nameOf(MAKER_FIELDS, "Manufacturer")]: manufacturer }),
    ...(lcsc && { [nameOf(LCSC_FIELDS, "LCSC")]: lcsc }),
  };
}
