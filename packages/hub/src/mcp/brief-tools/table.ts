// A function's candidates side by side, with what the checks found of each.

import { type Candidate, candidateStatus } from "@gavrovesk/protocol/brief/document";
import {
  availabilityText,
  type BriefStatus,
  type CandidateCheck,
  type SuggestedPair,
  type UsedBoard,
} from "@gavrovesk/protocol/brief/status";
import { entryOf } from "@gavrovesk/protocol/state";
import { bracketed, labelled, plural } from "@gavrovesk/protocol/text";
import { needCell } from "../../brief/units.js";
import { table } from "../design.js";
import { host } from "./format.js";

/**
 * Words what is known of each candidate as a Markdown table and as short lines of text. The checks
 * come from the status, looked up by candidate id; rowOf then fills one row from the candidate and
 * its check, leaving most cells to a helper. A candidate without a check still gets its row, from
 * its own fields, fixed words and dashes. The headings below are matched to rowOf's cells by
 * position alone, so a column has to be added, moved or removed in both places.
 */
const COLUMNS = [
  "Candidate",
  "Symbol",
  "Footprint",
  "3D",
  "Pins/pads",
  "Earlier boards",
  "LCSC",
  "Datasheet",
  "Needs",
  "Evidence",
];

export const candidateTable = (candidates: readonly Candidate[], status: BriefStatus): string =>
  table(
    COLUMNS,
    candidates.map((candidate) => rowOf(candidate, entryOf(status.candidates, candidate.id))),
  );

/**
 * The place in this list is the sort rank, so errors come first. A level that is missing here
 * would get −1 from indexOf and sort before the errors.
 */
const LEVELS = ["error", "warning", "info"] as const;

/** For each candidate its check's notes, the worst first. */
export const candidateNotes = (candidates: readonly Candidate[], status: BriefStatus): string[] =>
  candidates.flatMap(({ id }) =>
    (entryOf(status.candidates, id)?.notes ?? [])
      .toSorted((a, b) => LEVELS.indexOf(a.level) - LEVELS.indexOf(b.level))
      .map(({ level, text }) => `- ${id}: ${level === "info" ? "" : `${level}: `}${text}`),
  );

/**
 * Gives an empty string when the status names no KiCad version.
 */
export const checkedAgainst = ({ kicad }: BriefStatus): string =>
  kicad ? `Checked against KiCad ${kicad} libraries.` : "";

function rowOf(candidate: Candidate, check: CandidateCheck | undefined): string[] {
  const status = candidateStatus(candidate);
  // No check at all and a check that ended in "unknown" look the same in the table: a dash.
  const known = (state: string | undefined) => (state === undefined || state === "unknown" ? "—" : state);
  const suggested = suggestedParts(candidate, check?.suggested ?? null);
  return [
    `${candidate.id} ${candidate.mpn}${bracketed(status !== "candidate" && status)}`,
    check ? libraryCell(check.symbol, check.symbol.pins, "pins", suggested.symbol) : (candidate.symbol ?? "not set"),
    check
      ? libraryCell(check.footprint, check.footprint.pads, "pads", suggested.footprint)
      : (candidate.footprint ?? "not set"),
    known(check?.footprint.model),
    known(check?.pinsPads.state),
    check ? boardsCell(check) : "—",
    lcscCell(candidate.lcsc, check),
    datasheetCell(candidate, check),
    check?.needs.map(needCell).join(" · ") || "—",
    check ? evidenceWord(check) : "—",
  ];
}

/**
 * Serves the symbol and the footprint alike; the caller passes the count and its unit, since one
 * has pins and the other pads. A suggestion is added even where nothing is set yet.
 */
function libraryCell(
  { state, id }: CandidateCheck["symbol" | "footprint"],
  count: number | null,
  unit: string,
  suggested: string,
): string {
  // Only a null count is left out: a count of 0 is still written.
  const found = `${id ?? "—"} (${availabilityText(state)}${count === null ? "" : `, ${count} ${unit}`})`;
  return `${state === "unset" ? "not set" : found}${labelled("; suggested ", suggested)}`;
}

/** Each half of the suggested pair in words; empty where it is the candidate's own. */
export function suggestedParts(
  candidate: Candidate,
  pair: SuggestedPair | null,
): { symbol: string; footprint: string } {
  if (!pair) return { symbol: "", footprint: "" };
  // The halves are compared one by one, so a pair that differs only in its footprint gives text
  // for the footprint and an empty symbol. The pair carries a state for the symbol only.
  const { symbol, symbolState, pins, footprint, pads } = pair;
  return {
    symbol: symbol === candidate.symbol ? "" : `${symbol} (${availabilityText(symbolState)}, ${plural(pins, "pin")})`,
    footprint: footprint === candidate.footprint ? "" : `${footprint} (installed, ${plural(pads, "pad")})`,
  };
}

const WAYS = { mpn: "MPN", value: "Value", lcsc: "LCSC" } as const;

/** The fields by which earlier boards name the part. */
export const waysOf = (used: readonly UsedBoard[]): string[] => [...new Set(used.map(({ by }) => WAYS[by]))];

/**
 * Takes the first ones in the order in which the check lists them.
 */
export const similarParts = ({ similar }: CandidateCheck, most: number): string[] =>
  similar.slice(0, most).map(({ mpn, folder }) => `${mpn} on ${folder}`);

function boardsCell(check: CandidateCheck): string {
  const { used } = check;
  // Similar parts are named only when no earlier board uses this one, and at most two of them.
  if (used.length === 0) return `—${bracketed(labelled("similar: ", similarParts(check, 2).join("; ")))}`;
  // References are merged over the boards, while the count is of entries: U1 on one board and U1
  // and C3 on another give "U1, C3" on 2 boards. Without any reference the cell says "used".
  const refs = [...new Set(used.flatMap((board) => board.refs))].join(", ") || "used";
  const base = used.some(({ match }) => match === "base") ? "; base part" : "";
  return `${refs} on ${plural(used.length, "board")} (${waysOf(used).join(", ")}${base})`;
}

function lcscCell(number: string | null, check: CandidateCheck | undefined): string {
  if (!number) return "none given";
  if (check?.lcsc.state !== "ok") return number;
  const { seen } = check.lcsc;
  // Only an explicit false counts as a different part; an entry that leaves it open falls through
  // to the last line. One different part outweighs any number of matches, so this test comes
  // first.
  const other = seen.find(({ same }) => same === false);
  if (other) return `${number} is ${other.part || "another part"} on ${other.folder}`;
  if (seen.some(({ same }) => same)) return `${number}: same part on earlier boards`;
  return seen.length > 0 ? `${number}: on earlier boards, part not named there` : `${number} (not on earlier boards)`;
}

export const isWebLink = (link: string): boolean => /^https?:/i.test(link);

/**
 * The order decides: a kept file wins over the link, and a link whose file is missing is reported
 * before the link itself would be shown.
 */
function datasheetCell({ datasheet: link, found }: Candidate, check: CandidateCheck | undefined): string {
  if (check?.datasheet.state === "cached") return `kept, ${mpnWords(check)}`;
  if (link && check?.datasheet.state === "none") return "file not found";
  if (link) return `linked (${isWebLink(link) ? host(link) : "file"})`;
  return check?.evidence === "linked" && !found.url ? "named by its symbol" : "none";
}

/**
 * The page is compared with null, and the match kind matters only once a page is known. Without a
 * page, the words tell a text that lacks the number from a datasheet that has no text to search.
 */
export function mpnWords({ datasheet: { mpnPage, match, text } }: CandidateCheck): string {
  if (mpnPage !== null) return `${match === "base" ? "base part" : "MPN"} on p. ${mpnPage}`;
  return text ? "MPN not found" : "no page text";
}

export const evidenceWord = ({ evidence }: CandidateCheck): string => (evidence === "none" ? "no source" : evidence);
