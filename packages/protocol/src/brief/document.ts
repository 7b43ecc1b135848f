// The Brief as .gavrovesk/brief.json holds it: what a board must do, and the parts considered for it. Agents draft it;
// only the person agrees, accepts, chooses and answers.

import type {
  CandidateStatus,
  DecisionStatus,
  DiagramKind,
  FoundVia,
  Need,
  Priority,
  QuestionStatus,
  RequirementCategory,
  RequirementStatus,
} from "../brief.js";
import type { Author } from "../events.js";
import type { ItemMeta } from "../wire/documents.js";

export interface Brief {
  format: 1;
  rev: number;
  /** The number that the next item of each numbered kind takes. They only grow, so no number is given twice. */
  next: { REQ: number; Q: number; DEC: number; CAND: number };
  summary: BriefSummary;
  requirements: Requirement[];
  functions: BriefFunction[];
  candidates: Candidate[];
  diagrams: BriefDiagram[];
  decisions: BriefDecision[];
  questions: BriefQuestion[];
  notes: BriefNote[];
}

export interface BriefSummary extends ItemMeta {
  title: string | null;
  text: string;
}

export interface Requirement extends ItemMeta {
  id: string;
  text: string;
  category: RequirementCategory;
  priority: Priority;
  status: RequirementStatus;
  verify: string | null;
  note: string | null;
  /** Ids of Brief items, part references or net names. */
  links: string[];
}

export type FunctionNeed = Need;

/** Something that a part must be chosen for. */
export interface BriefFunction extends ItemMeta {
  id: string;
  name: string;
  group: string | null;
  qty: number;
  needs: FunctionNeed[];
  /** The requirements that it serves. */
  requirements: string[];
  /** The design's parts that perform it. */
  refs: string[];
  note: string | null;
}

/** One figure of a part, as its datasheet states it. */
export interface CandidateSpec {
  param: string;
  min: number | null;
  typ: number | null;
  max: number | null;
  unit: string | null;
  text: string | null;
  page: number | null;
}

/** The fab's assembly tiers. */
export const TIERS = ["basic", "preferred", "extended"] as const;

/** What a distributor's page said on a day. */
export interface Reported {
  jlc: (typeof TIERS)[number] | null;
  price: string | null;
  stock: string | null;
  url: string | null;
  date: string;
}

/** A part considered for one function. */
export interface Candidate extends ItemMeta {
  id: string;
  function: string;
  mpn: string;
  manufacturer: string | null;
  package: string | null;
  description: string | null;
  value: string | null;
  specs: CandidateSpec[];
  /** "Library:Name", as is the footprint. */
  symbol: string | null;
  footprint: string | null;
  /** The id of a part made here. */
  part: string | null;
  /** A link or a file. */
  datasheet: string | null;
  lcsc: string | null;
  reported: Reported | null;
  found: { via: FoundVia; url: string | null; date: string };
  status: CandidateStatus;
  recommended: boolean;
  rationale: string | null;
  notes: string | null;
  /** Who chose or rejected it. */
  decidedBy: Author | null;
}

export interface BriefDiagram extends ItemMeta {
  id: string;
  title: string;
  kind: DiagramKind;
  mermaid: string;
  caption: string | null;
}

export interface BriefDecision extends ItemMeta {
  id: string;
  title: string;
  decision: string;
  steps: string[];
  /** One fact per line. */
  rationale: string | null;
  alternatives: string | null;
  status: DecisionStatus;
  links: string[];
}

export interface BriefQuestion extends ItemMeta {
  id: string;
  text: string;
  /** The facts that the answer turns on. */
  context: string[];
  options: { id: string; text: string }[];
  /** Who is to answer. */
  for: "person" | "agent";
  status: QuestionStatus;
  answer: string | null;
  answeredBy: Author | null;
  links: string[];
}

export interface BriefNote extends ItemMeta {
  id: string;
  title: string;
  text: string;
}

export interface BriefItems {
  summary: BriefSummary;
  requirement: Requirement;
  function: BriefFunction;
  candidate: Candidate;
  diagram: BriefDiagram;
  decision: BriefDecision;
  question: BriefQuestion;
  note: BriefNote;
}

export type BriefKind = keyof BriefItems;
export type ListKind = Exclude<BriefKind, "summary">;
export type BriefItem = BriefItems[BriefKind];

/** An item with its kind, which tells its type. The summary's id is "summary". */
export type BriefEntry = { [Kind in BriefKind]: { kind: Kind; id: string; item: BriefItems[Kind] } }[BriefKind];

/** Each kind with its list, in the order of the export and of every walk over the items. */
export const LISTS = [
  ["requirement", "requirements"],
  ["function", "functions"],
  ["candidate", "candidates"],
  ["diagram", "diagrams"],
  ["decision", "decisions"],
  ["question", "questions"],
  ["note", "notes"],
] as const;

/**
 * What edits may put into one Brief; texts in UTF-16 code units. A file written by hand is only held to `fileBytes`.
 */
export const LIMITS = {
  fileBytes: 2_097_152,
  prose: 20_000,
  title: 120,
  links: 50,
  requirement: { text: 500, verify: 500, note: 2000 },
  question: { text: 1000, answer: 4000, context: 10, fact: 500, options: 8, option: 200 },
  decision: { title: 200, decision: 4000, steps: 20, step: 500, rationale: 4000, alternatives: 2000 },
  function: { name: 80, needs: 12, note: 2000 },
  candidate: { specs: 40, notes: 4000, rationale: 2000 },
  diagram: { mermaid: 20_000 },
  items: {
    requirements: 300,
    questions: 200,
    decisions: 200,
    functions: 150,
    candidates: 600,
    notes: 100,
    diagrams: 30,
  },
  ops: 100,
} as const;

/** The summary, then the items of every list. */
export function itemsOf(brief: Brief): BriefEntry[] {
  const listed = LISTS.flatMap(([kind, list]) =>
    brief[list].map((item) => ({ kind, id: item.id, item }) as BriefEntry),
  );
  return [{ kind: "summary", id: "summary", item: brief.summary }, ...listed];
}

export function findItem(brief: Brief, id: string): BriefEntry | null {
  if (id === "summary") return { kind: "summary", id, item: brief.summary };
  for (const [kind, list] of LISTS) {
    const item = brief[list].find((item) => item.id === id);
    if (item) return { kind, id, item } as BriefEntry;
  }
  return null;
}

export const candidatesOf = (brief: Brief, functionId: string): Candidate[] =>
  brief.candidates.filter((candidate) => candidate.function === functionId);

/** A candidate's status as it is shown. */
export const candidateStatus = ({ status, recommended }: Pick<Candidate, "status" | "recommended">) =>
  status === "candidate" && recommended ? "recommended" : status;

/** How far the choice of a function's part has come. */
export function choiceOf(brief: Brief, functionId: string): "open" | "recommended" | "chosen" {
  const states = candidatesOf(brief, functionId).map(candidateStatus);
  return (["chosen", "recommended"] as const).find((state) => states.includes(state)) ?? "open";
}

/** The status that the Brief shows of an item; null for a kind that has none. */
export function statusOf(kind: string, item: BriefItem): string | null {
  if (kind === "candidate") return candidateStatus(item as Candidate);
  return "status" in item ? item.status : null;
}
