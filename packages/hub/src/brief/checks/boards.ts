// What the person's earlier boards say of a candidate: who used it, under which LCSC number, and where a distributor's
// number stands in place of the maker's.

import { distributorNumber, mpnBase, normMpn } from "@gavrovesk/protocol/brief";
import type { Candidate } from "@gavrovesk/protocol/brief/document";
import type { CandidateCheck, CheckNote, MatchGrade, UsedBoard } from "@gavrovesk/protocol/brief/status";
import { splitId } from "@gavrovesk/protocol/kicad/libid";
import { sameValue, valueNumber } from "@gavrovesk/protocol/partvalue";
import { bracketed, firstFew } from "@gavrovesk/protocol/text";
import type { CandidateCheckEnv, UsedRow } from "./env.js";
import { LCSC_NUMBER, mouserPart, namesMpn, placedByValue } from "./mpn.js";

/** A part of an earlier board, and how it stands to the candidate. */
export interface Use extends UsedRow {
  /** How it names the candidate, when it does. */
  is: { by: "mpn" | "value"; match: MatchGrade } | null;
  /**
   * Letter case is ignored; false for each row when the candidate's number is null.
   */
  hasLcsc: boolean;
}

/** How many characters of a part number make another one similar. */
const STEM = 6;

/** Everything that may be the candidate or like it, from one query. */
export function usesOf(candidate: Candidate, env: CandidateCheckEnv): Use[] {
  const norm = normMpn(candidate.mpn);
  const base = mpnBase(candidate.mpn);
  const value = normMpn(candidate.value ?? "");
  // The search uses only the start of the number, so that one query brings both the matches and
  // the merely similar parts. A base of 4 characters searches with 4, one of 9 with 6. Without an
  // index there are no uses.
  const rows =
    env.index?.usedByPart([norm.slice(0, Math.min(base.length, STEM)), value], candidate.lcsc, env.root) ?? [];
  return rows.map((row) => {
    const hasLcsc = row.lcsc.toUpperCase() === candidate.lcsc?.toUpperCase();
    const byMpn = namesMpn(row.mpn, norm, base);
    // A value that merely equals the candidate's, such as "100n", fits many parts, so it counts
    // only together with the same LCSC number.
    const byValue =
      namesMpn(row.value, norm, base) ?? (hasLcsc && value !== "" && normMpn(row.value) === value ? "exact" : null);
    // The MPN field goes before the value when both name the candidate.
    return { ...row, hasLcsc, is: byMpn ? { by: "mpn", match: byMpn } : byValue && { by: "value", match: byValue } };
  });
}

/** Whether a part that carries the candidate's LCSC number is the same part; null when its board does not say. */
function lcscRow(candidate: Candidate, use: Use): boolean | null {
  if (use.is) return true;
  // Distributors' numbers are left out, since they don't show the maker's part number.
  const values = [use.mpn.trim(), use.value.trim()].filter((text) => text !== "" && !distributorNumber(text));
  // `use.is` is null here, so a text that is no plain value names some other part.
  if (values.some((text) => valueNumber(text) === null)) return false;
  const { value, mpn } = candidate;
  // For a part placed by its value, a row without any text agrees, and so does any row when the
  // candidate has no value; otherwise one text must equal it.
  if (placedByValue(candidate)) return values.length === 0 || !value || values.some((text) => sameValue(text, value));
  // Only plain values remain here, and they contradict a candidate that goes by its part number.
  if (values.length > 0) return false;
  // With both fields silent, the symbol's name is the last hint. It can confirm the part, but a
  // different name proves nothing, hence null.
  return namesMpn(splitId(use.libId)[1], normMpn(mpn), mpnBase(mpn)) ? true : null;
}

const partName = ({ mpn, value }: Use) => mpn.trim() || value.trim();
const union = (a: readonly string[], b: readonly string[]) => [...new Set([...a, ...b])];
const newestFirst = (a: { at: number }, b: { at: number }) => b.at - a.at;
/**
 * Lower is surer: an exact MPN gives 0, a base MPN 0.5, an exact value 1, a base value 1.5 and an
 * LCSC number 2.
 */
const rankOf = ({ by, match }: UsedBoard) => ["mpn", "value", "lcsc"].indexOf(by) + (match === "base" ? 0.5 : 0);

/** Each board once, by its surest match. */
export function earlierBoards(candidate: Candidate, uses: readonly Use[]): Pick<CandidateCheck, "used" | "similar"> {
  // A number shorter than six normalized characters finds no similar parts, because the test below
  // wants a full stem.
  const stem = normMpn(candidate.mpn).slice(0, STEM);
  const boards = new Map<string, UsedBoard>();
  const similar = new Map<string, { folder: string; mpn: string }>();
  for (const use of uses) {
    const { folder, refs, at } = use;
    // The LCSC number alone counts only when `lcscRow` is true; both false and null leave the
    // board out of `used`.
    const is = use.is ?? (use.hasLcsc && lcscRow(candidate, use) ? ({ by: "lcsc", match: "exact" } as const) : null);
    const mpn = partName(use);
    if (is) {
      const board: UsedBoard = { folder, refs, at, lcsc: use.lcsc || null, ...is };
      const first = boards.get(folder) ?? board;
      const merged = { refs: union(first.refs, refs), at: Math.max(first.at, at), lcsc: first.lcsc ?? board.lcsc };
      // The surer match gives the grade, and a tie keeps the earlier entry. References, latest
      // time and first known LCSC number are merged from all rows, so they are spread last.
      boards.set(folder, { ...(rankOf(board) < rankOf(first) ? board : first), ...merged });
    } else if (stem.length === STEM && normMpn(mpn).startsWith(stem)) similar.set(`${folder}\0${mpn}`, { folder, mpn });
  }
  return { used: [...boards.values()].sort(newestFirst), similar: [...similar.values()].slice(0, 8) };
}

export function lcscCheck(
  candidate: Candidate,
  uses: readonly Use[],
  used: readonly UsedBoard[],
  notes: CheckNote[],
): CandidateCheck["lcsc"] {
  const { lcsc } = candidate;
  const state = !lcsc ? "none" : LCSC_NUMBER.test(lcsc) ? "ok" : "malformed";
  const groups = new Map<string, { folder: string; part: string; same: boolean | null; refs: string[]; at: number }>();
  // A missing or malformed number is not compared with any board.
  for (const use of state === "ok" ? uses.filter(({ hasLcsc }) => hasLcsc) : []) {
    const part = partName(use);
    const key = `${use.folder}\0${part}`;
    // The first row of a group starts from its own references and time; later ones add to them.
    const { refs, at } = groups.get(key) ?? use;
    groups.set(key, {
      folder: use.folder,
      part,
      same: lcscRow(candidate, use),
      refs: union(refs, use.refs),
      at: Math.max(at, use.at),
    });
  }
  const seen = [...groups.values()].sort(newestFirst);
  // Null means that the board doesn't say, which is no reason for a warning.
  const others = seen.filter(({ same }) => same === false);
  // Warns once for each part name. As `seen` is sorted, a part found on two boards is reported
  // with the newer one.
  for (const [i, { part, folder, refs }] of others.entries())
    if (others.findIndex((other) => other.part === part) === i)
      notes.push({
        level: "warning",
        text: `${lcsc} is ${part || "another part"} on ${folder}${bracketed(refs.join(", "))}.`,
      });

  // Boards known only by the LCSC number are left out, since they carry the candidate's own number
  // anyway.
  const theirs = [...new Set(used.flatMap((board) => (board.by !== "lcsc" && board.lcsc?.toUpperCase()) || []))];
  // A candidate without a number compares as "", so it gets the hint as well; one that already has
  // any of these numbers doesn't.
  if (theirs.length > 0 && !theirs.includes(lcsc?.toUpperCase() ?? ""))
    notes.push({ level: "info", text: `Earlier boards use LCSC ${theirs.join(", ")} for this part.` });
  return { state, seen: seen.map(({ folder, part, same }) => ({ folder, part, same })) };
}

const DISTRIBUTOR = { digikey: "Digi-Key", mouser: "Mouser" } as const;
const PLACES = [
  ["value", "Value on earlier boards"],
  ["mpn", "MPN field"],
] as const;

/** The first place where a distributor's number stands for the part, or null. */
export function distributorCheck({ mpn }: Candidate, uses: readonly Use[], notes: CheckNote[]): string | null {
  const phrases: string[] = [];
  const own = distributorNumber(mpn);
  if (own) {
    phrases.push(`MPN looks like a ${DISTRIBUTOR[own]} number`);
    notes.push({
      level: "warning",
      text: `${mpn} looks like a ${DISTRIBUTOR[own]} number, not the maker’s part number.`,
    });
  }
  const base = mpnBase(mpn);
  // A base shorter than four characters would match the start of too many numbers.
  const insideMousers = (text: string) => base.length >= 4 && normMpn(mouserPart(text) ?? "").startsWith(base);
  const related = uses.filter((use) => use.is || use.hasLcsc || insideMousers(use.mpn) || insideMousers(use.value));
  for (const [field, where] of PLACES) {
    const entries = new Map<string, string>();
    for (const { [field]: text, folder } of related) {
      const whose = distributorNumber(text);
      // Each text is listed once per field, with the first folder that has it.
      if (!whose || entries.has(text)) continue;
      // Some makers' own numbers have the form of Mouser's.
      const phrase = `${where} ${whose === "digikey" ? "holds" : "may hold"} a ${DISTRIBUTOR[whose]} number`;
      phrases.push(phrase);
      entries.set(text, `${phrase}: ${text} (${folder})`);
    }
    if (entries.size > 0) notes.push({ level: "info", text: `${firstFew([...entries.values()], 2, "; ")}.` });
  }
  // Phrases were added in the order own MPN, value, MPN field, so the first one follows that
  // order.
  return phrases[0] ?? null;
}
