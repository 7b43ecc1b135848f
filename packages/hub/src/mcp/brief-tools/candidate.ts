// One candidate in full: what is recorded of it, what the checks found, and the operation that places it.

import { needText } from "@gavrovesk/protocol/brief";
import { type Candidate, candidateStatus } from "@gavrovesk/protocol/brief/document";
import { availabilityText, type CandidateCheck } from "@gavrovesk/protocol/brief/status";
import { entryOf } from "@gavrovesk/protocol/state";
import { bracketed, firstFew, joined, labelled, listed, type Piece, plural } from "@gavrovesk/protocol/text";
import type { PlacedPart } from "../../brief/checks/mpn.js";
import { table } from "../design.js";
import { host } from "./format.js";
import type { Seen } from "./items.js";
import { placementLine } from "./placement.js";
import {
  candidateNotes,
  checkedAgainst,
  evidenceWord,
  isWebLink,
  mpnWords,
  similarParts,
  suggestedParts,
  waysOf,
} from "./table.js";

/**
 * The helpers below give null, false or an empty string where they have nothing to say, and the
 * joins count on such pieces being left out, so a sparse candidate makes a short answer and not
 * one with gaps. A new line should follow the same habit.
 */
export function candidateView(candidate: Candidate, seen: Seen, parts: readonly PlacedPart[]): string {
  const { id, mpn, manufacturer, found } = candidate;
  // Undefined when the status holds no entry for this candidate. The check lines and the placement
  // line are then skipped, and the other helpers fall back on what the candidate itself records.
  const check = entryOf(seen.status.candidates, id);
  // Only a status other than "candidate" has somebody behind it to name; an open one shows no
  // decider.
  const decider = labelled(" ", candidate.status !== "candidate" && seen.who(candidate.decidedBy));
  return joined(
    [
      `# ${id} · ${mpn}${bracketed(manufacturer)} · ${candidate.function} · ${candidateStatus(candidate)}${decider}`,
      joined(
        [
          labelled("Package ", candidate.package),
          labelled("Value ", candidate.value),
          lcscFact(candidate, check),
          datasheetFact(candidate, check),
        ],
        " · ",
      ),
      candidate.description,
      ...(check ? checkLines(candidate, check) : []),
      `Found: ${joined([found.via, found.url, found.date], ", ")}`,
      reportedLine(candidate),
      specsTable(candidate),
      needsLine(candidate, seen, check),
      labelled("Rationale: ", candidate.rationale),
      labelled("Notes: ", candidate.notes),
      ...candidateNotes([candidate], seen.status),
      checkedAgainst(seen.status),
      check && placementLine(candidate, check, parts),
    ],
    "\n",
  );
}

/**
 * Without an LCSC number the result is that empty value itself, and the sources gathered here are
 * dropped with it.
 */
function lcscFact({ lcsc, reported }: Candidate, check: CandidateCheck | undefined): Piece {
  // Counts folders, not finds: the same part seen twice in folder A and once in folder B makes 2.
  // Without a check the set is empty and the count 0, which leaves the boards out.
  const boards = new Set(check?.lcsc.seen.filter(({ same }) => same).map(({ folder }) => folder)).size;
  const sources = [
    reported && `reported ${reported.date}`,
    boards > 0 && `the same part on ${plural(boards, "earlier board")}`,
  ];
  return lcsc && `LCSC ${lcsc}${bracketed(joined(sources, "; "))}`;
}

/**
 * The order of the tests decides the wording. A kept datasheet wins even when the candidate
 * records no link. A link counts as not found only when the check says "none"; with no check at
 * all it reads as linked but not kept.
 */
function datasheetFact({ datasheet }: Candidate, check: CandidateCheck | undefined): string {
  if (check?.datasheet.state === "cached") return `Datasheet kept (${check.datasheet.id})`;
  if (datasheet && check?.datasheet.state === "none") return `Datasheet not found (${datasheet})`;
  // What is recorded may be something other than a web address, and only a web link is shortened
  // to its host; the rest is written whole.
  return datasheet
    ? `Datasheet linked (${isWebLink(datasheet) ? host(datasheet) : datasheet}), not kept`
    : "No datasheet";
}

function checkLines(candidate: Candidate, check: CandidateCheck): Piece[] {
  const { symbol, footprint, datasheet, suggested, packageFit } = check;
  // Worked out even when nothing is suggested, but used only in the line that is guarded by
  // suggested.
  const pair = suggestedParts(candidate, suggested);
  const boards = check.used.map(({ folder, refs }) => `${folder}${bracketed(refs.join(", "))}`);
  // The two lists of things to consider leave out the suggested symbol and footprint, because the
  // line on the suggestion names them with the stronger statement that every pin has a pad. When
  // nothing is suggested, no id equals undefined, so the filters keep the full lists.
  return [
    `Evidence: ${evidenceWord(check)}${bracketed(evidenceReasons(candidate, check))}`,
    datasheet.state === "cached" && `Datasheet ${datasheet.id}: ${mpnWords(check)}`,
    symbol.state === "unset"
      ? "Symbol: not set"
      : `Symbol ${symbol.id}: ${availabilityText(symbol.state)}${symbol.pins === null ? "" : `, ${plural(symbol.pins, "pin")}`}`,
    listed(
      "Symbols to consider (not checked): ",
      symbol.suggest.filter((id) => id !== suggested?.symbol),
    ),
    footprintLine(check),
    listed(
      "Footprints to consider (not checked): ",
      footprint.suggest.filter((id) => id !== suggested?.footprint),
    ),
    suggested &&
      `Suggested by Vesk: ${joined([labelled("symbol ", pair.symbol), labelled("footprint ", pair.footprint)], " with ")}; every pin has a pad (land pattern not compared with the datasheet). Place it rather than make a part; record it on the candidate with brief_candidates.`,
    packageFit.state !== "unknown" && `Package against footprint: ${packageFit.text}`,
    listed("Placed: ", check.placed),
    labelled("Earlier boards: ", firstFew(boards, 3, " · ", " · ")),
    listed("Similar on earlier boards (not counted): ", similarParts(check, 4), " · "),
  ];
}

/**
 * Gives the words in brackets after the evidence grade, and an empty string for "none", so that no
 * brackets follow it.
 */
function evidenceReasons(candidate: Candidate, check: CandidateCheck): string {
  if (check.evidence === "none") return "";
  // Names one source, the first that applies: the datasheet link, then the address where the part
  // was found. If neither holds, the symbol's datasheet is given as the reason.
  if (check.evidence === "linked") {
    const ofItself = check.datasheet.state !== "none" ? "datasheet link" : candidate.found.url && "where it was found";
    return `${ofItself || "the datasheet that its symbol names"}; not verified by Vesk`;
  }
  // Letter case is ignored, so c1234 on a board matches C1234 here. The test for a number comes
  // first because two parts without one would otherwise compare undefined with undefined and count
  // as a match.
  const byNumber = check.used.some(({ lcsc }) => lcsc && lcsc.toUpperCase() === candidate.lcsc?.toUpperCase());
  // A set, so that LCSC is named once even if the other ways already hold it.
  const ways = new Set([...waysOf(check.used), ...(byNumber ? ["LCSC"] : [])]);
  return joined(
    [
      listed("earlier boards, by ", [...ways], " and "),
      check.datasheet.mpnPage !== null && `datasheet, ${mpnWords(check)}`,
    ],
    "; ",
  );
}

const MOUNTS = { smd: "SMD", tht: "THT", mixed: "SMD and THT" } as const;
/**
 * An unknown state has empty text, so the line says nothing of the model instead of claiming that
 * there is none.
 */
const MODELS = { ok: "3D model present", missing: "3D model missing", none: "no 3D model", unknown: "" } as const;

function footprintLine({ footprint: { state, id, pads, mount, pitch, model }, pinsPads }: CandidateCheck): string {
  if (state === "unset") return "Footprint: not set";
  // Pads and pitch are compared with null and not tested for truth, so a footprint with 0 pads
  // still gets its count. A pitch of 0.5 is written as P0.5 mm.
  const facts = [
    availabilityText(state),
    pads !== null && plural(pads, "pad"),
    mount && MOUNTS[mount],
    pitch !== null && `P${pitch} mm`,
    MODELS[model],
  ];
  // A match gets fixed wording; any other state speaks through the text of the check.
  return `Footprint ${id}: ${joined(facts, ", ")}${labelled("; ", pinsPads.state === "match" ? "every pin has a pad" : pinsPads.text)}`;
}

/**
 * Keeps the page's claims apart from what was checked. A report with no tier, price or stock still
 * gets its line, with a dash for the facts, as its date and source are worth showing.
 */
function reportedLine({ reported }: Candidate): Piece {
  if (!reported) return null;
  const { url, date, jlc, price, stock } = reported;
  const facts = joined([labelled("tier ", jlc), labelled("price ", price), labelled("stock ", stock)], ", ") || "—";
  return `Reported${labelled(" by ", url && host(url))} on ${date} (as the page states it; not checked by Vesk): ${facts}`;
}

function specsTable({ specs }: Candidate): Piece {
  // Only null and undefined become empty cells; a minimum of 0 stays "0".
  const rows = specs.map(({ param, min, typ, max, unit, page, text }) =>
    [param, min, typ, max, unit, page, text].map((cell) => String(cell ?? "")),
  );
  // False without rows, which avoids a table that is only a head.
  return rows.length > 0 && table(["Param", "Min", "Typ", "Max", "Unit", "Page", "Note"], rows);
}

/**
 * Puts the needs that were compared first, then those that have no operator and so can't be
 * compared with a figure. A function that the Brief no longer holds counts as having no needs of
 * that second kind.
 */
function needsLine(candidate: Candidate, { brief }: Seen, check: CandidateCheck | undefined): string {
  const needs = brief.functions.find(({ id }) => id === candidate.function)?.needs ?? [];
  // an undecided one says why
  const checked = (check?.needs ?? []).map(({ ok, text }) => (ok === null ? text : `${text} ${ok ? "✓" : "✗"}`));
  const others = needs.filter(({ op }) => op === null).map((need) => `${needText(need)} (not checked)`);
  // The hint appears only when specs would help: none are recorded, and there is at least one need
  // that the check deals with.
  const hint =
    candidate.specs.length === 0 && checked.length > 0 ? ". Give specs with their datasheet pages to check them." : "";
  return `${listed(`Needs of ${candidate.function}: `, [...checked, ...others], " · ")}${hint}`;
}
