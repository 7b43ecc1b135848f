// How a function's candidates are ordered and compared, and what their checks say.

import { type BriefFunction, type Candidate, candidateStatus } from "@gavrovesk/protocol/brief/document";
import type { CandidateCheck } from "@gavrovesk/protocol/brief/status";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { joined, listed, plural } from "@gavrovesk/protocol/text";
import { footprintMark, type Mark, mark, modelMark, symbolMark } from "../../parts/marks.js";

/**
 * Lower comes first. Each status that `candidateStatus` can return needs a number here, or the
 * subtraction in the sort gives NaN.
 */
const CANDIDATE_ORDER = { chosen: 0, recommended: 1, candidate: 2, rejected: 3 };
const SPEC_COLUMNS = 4;

/**
 * Candidates of equal status differ by 0, so `||` goes on to the natural order of their ids.
 * `toSorted` returns a new array and leaves the Brief's own untouched.
 */
export const sortCandidates = (candidates: readonly Candidate[]): Candidate[] =>
  candidates.toSorted(
    (a, b) => CANDIDATE_ORDER[candidateStatus(a)] - CANDIDATE_ORDER[candidateStatus(b)] || naturalOrder(a.id, b.id),
  );

/**
 * Ignores case and returns the first match, the very object and not a copy; `specColumns` relies
 * on that. Missing rows give undefined.
 */
export const withParam = <Row extends { param: string }>(rows: readonly Row[] | undefined, param: string) =>
  rows?.find((row) => row.param.toLowerCase() === param.toLowerCase());

/** What the function needs, then what two of its candidates can be compared by. */
export function specColumns({ needs }: BriefFunction, candidates: readonly Candidate[]): string[] {
  // Counts candidates, not rows: one that states a parameter twice counts once.
  const stating = (param: string) => candidates.filter(({ specs }) => withParam(specs, param)).length;
  // A need must have an `op` and be stated by at least one candidate; any other parameter must be
  // stated by two, as one value alone compares with nothing.
  const all = [
    ...needs.filter(({ op, param }) => op && stating(param) > 0),
    ...candidates.flatMap(({ specs }) => specs).filter(({ param }) => stating(param) > 1),
  ];
  // Keeps a row only if it is the first of its name, then cuts to four. With a need "Vin", and
  // "vin" and "Iq" stated by two candidates each, `all` is Vin, vin, Iq, vin, Iq and the result
  // Vin, Iq. The need's spelling wins because needs come first.
  return all
    .filter((row) => withParam(all, row.param) === row)
    .slice(0, SPEC_COLUMNS)
    .map(({ param }) => param);
}

/**
 * A board may use the part several times but counts once.
 */
export const usedFolders = ({ used }: CandidateCheck): string[] => [...new Set(used.map(({ folder }) => folder))];

/**
 * The order of the tests is the order of precedence: a malformed number is reported first, then
 * one board with the same part outweighs another with a different one. Without a `check` the
 * number is shown with no remark.
 */
export function lcscCheck({ lcsc }: Pick<Candidate, "lcsc">, check: Pick<CandidateCheck, "lcsc"> | undefined) {
  if (!lcsc) return null;
  const fine = (more: string) => ({ label: lcsc, text: lcsc + more, bad: false });
  const seen = check?.lcsc.seen ?? [];
  // Compares with false strictly, because `same` may also be undecided. Such boards lead to "part
  // not named there", not to a warning.
  const other = seen.find(({ same }) => same === false);
  if (check?.lcsc.state === "malformed")
    return { label: "Invalid LCSC", text: `${lcsc} is not an LCSC number`, bad: true };
  if (seen.some(({ same }) => same)) return fine(": same part on earlier boards");
  if (other) return { label: "LCSC is another part", text: `${lcsc} is ${other.part} on ${other.folder}`, bad: true };
  return fine(seen.length > 0 ? ": on earlier boards, part not named there" : "");
}

/** The numbers under which earlier boards bought this part, unless the candidate has one of them. */
function earlierLcsc({ lcsc }: Candidate, { used }: CandidateCheck): string[] {
  // Upper case makes "c25" and "C25" one number. Uses matched by the LCSC number itself are left
  // out.
  const numbers = new Set(used.flatMap((use) => (use.by !== "lcsc" && use.lcsc ? use.lcsc.toUpperCase() : [])));
  // With C25 and C30 on earlier boards, a candidate with C30 gets an empty list, and one with C40
  // or none gets both.
  return lcsc && numbers.has(lcsc.toUpperCase()) ? [] : [...numbers];
}

export function datasheetCheck(
  { state, mpnPage, match, text }: CandidateCheck["datasheet"],
  link: string | null,
): [label: string, text: string] {
  if (state === "linked") return ["Datasheet linked", "Datasheet linked, not kept"];
  if (state === "none") return link ? ["Datasheet not found", `No file ${link}`] : ["No datasheet", "No datasheet"];
  // Only where `text` is set does the wording say that the MPN was not found; otherwise it says no
  // more than that the datasheet is kept.
  if (mpnPage === null)
    return text ? ["Not in datasheet", "MPN not found in the datasheet"] : ["Datasheet", "Datasheet kept"];
  if (match === "base") return [`Base part p. ${mpnPage}`, `Base part only, datasheet p. ${mpnPage}`];
  return [`Datasheet p. ${mpnPage}`, `MPN on datasheet p. ${mpnPage}`];
}

export interface CheckLine {
  mark: Mark;
  text: string;
  title?: string;
}

export function checkLines(candidate: Candidate, check: CandidateCheck): CheckLine[] {
  const { needs, distributor, placed } = check;
  const [label, text] = datasheetCheck(check.datasheet, candidate.datasheet);
  // The part in the schematic may have one.
  const isNone = check.datasheet.state === "none" && !candidate.datasheet && placed.length > 0;
  // The helpers and the conditions put `false` where a line doesn't apply, and the filter at the
  // end removes it. For a need, null means the candidate doesn't state the value, which is kept
  // apart from failing it.
  return [
    ...libraryLines(check),
    ...earlierLines(candidate, check),
    line(
      mark(check.datasheet.state === "cached" && check.datasheet.mpnPage !== null, true, text),
      isNone ? "No datasheet in the Brief" : label,
      text,
    ),
    ...needs.map(({ param, ok, text }) =>
      line(ok === null ? mark(false, true, "Not stated") : mark(ok, false, `${ok ? "Meets" : "Fails"} ${param}`), text),
    ),
    distributor !== null && line(mark(false, true, distributor), "Distributor number", distributor),
    placed.length > 0 && line(mark(true, false, "Placed"), listed("Placed as ", placed)),
  ].filter((each) => each !== false);
}

/**
 * Turns an empty title into undefined, so callers can pass a joined list without checking whether
 * it has anything in it.
 */
const line = (mark: Mark, text: string, title?: string): CheckLine => ({ mark, text, title: title || undefined });

/**
 * Has no entry for "unknown", so `libraryLines` must rule that state out before looking it up.
 */
const PINS_PADS = { match: "Pins = pads", mismatch: "Pin mismatch", "extra-pads": "Extra pads" };

function libraryLines(check: CandidateCheck): (CheckLine | false)[] {
  const { symbol, footprint, pinsPads, packageFit } = check;
  const { pads, mount, pitch } = footprint;
  const consider = (ids: string[]) => listed("Consider, not checked: ", ids, " · ");
  // Pins and pads are tested against null, so a count of 0 is still stated.
  const symbolFacts = [symbol.id, symbol.pins !== null && plural(symbol.pins, "pin")];
  const footprintFacts = [
    footprint.id,
    pads !== null && plural(pads, "pad"),
    mount?.toUpperCase(),
    pitch !== null && `P${pitch} mm`,
  ];
  const fits = packageFit.state === "match";
  return [
    line(symbolMark(check), symbol.id ? joined(symbolFacts, " · ") : "No symbol set", consider(symbol.suggest)),
    line(
      footprintMark(check),
      footprint.id ? joined(footprintFacts, " · ") : "No footprint set",
      consider(footprint.suggest),
    ),
    pinsPads.state !== "unknown" &&
      line(mark(pinsPads.state !== "mismatch", false, pinsPads.text), PINS_PADS[pinsPads.state]),
    packageFit.state !== "unknown" &&
      line(mark(fits, true, packageFit.text), fits ? "Package fits" : "Package mismatch"),
    footprint.id !== null && line(modelMark(check), modelMark(check).title),
  ];
}

function earlierLines(candidate: Candidate, check: CandidateCheck): (CheckLine | false)[] {
  // Counts folders, while `uses` has a line for each use: two uses on one board read "1 board"
  // with two lines in the title.
  const boards = usedFolders(check).length;
  const uses = check.used.map(({ folder, refs }) => `${folder} (${refs.join(", ")})`).join("\n");
  const [similar] = check.similar;
  const lcsc = lcscCheck(candidate, check);
  // Empty only if the candidate has no number and earlier boards offer none; the LCSC line is then
  // dropped. If they do offer one, the line says "No LCSC" and its title names theirs.
  const lcscTitle = joined([lcsc?.text, listed("Earlier boards use LCSC ", earlierLcsc(candidate, check))], "\n");
  return [
    boards > 0
      ? line(mark(true, false, `Used on ${plural(boards, "earlier board")}`), plural(boards, "board"), uses)
      : line(
          mark(false, true, "Not on earlier boards"),
          check.placed.length > 0 ? "Not on earlier boards" : "Not used",
        ),
    similar !== undefined &&
      line(mark(false, true, "Family match: not verified"), "Similar MPN", `${similar.mpn} on ${similar.folder}`),
    lcscTitle !== "" && line(mark(lcsc?.bad === false, !lcsc, lcscTitle), lcsc?.label ?? "No LCSC", lcscTitle),
  ];
}

export function linkHost(link: string | null | undefined): string | null {
  return (link && URL.canParse(link) && new URL(link).host.replace(/^www\./, "")) || null;
}
