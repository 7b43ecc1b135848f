// Words, limits and one-line texts of the Brief (a project's requirements, functions, part candidates, decisions,
// questions and notes) that the hub, the agent tools and the web UI must use alike. The Brief's records themselves are
// in the folder `brief`; the types here name only the fields that are read.
import { clipLine } from "./text.js";

export const REQUIREMENT_CATEGORIES = [
  "function",
  "power",
  "interface",
  "environment",
  "mechanical",
  "manufacturing",
  "compliance",
  "other",
] as const;
export const PRIORITIES = ["must", "should", "may"] as const;
export const REQUIREMENT_STATUSES = ["proposed", "agreed", "dropped"] as const;
export const DECISION_STATUSES = ["proposed", "accepted", "superseded"] as const;
export const QUESTION_STATUSES = ["open", "answered", "dropped"] as const;
export const CANDIDATE_STATUSES = ["candidate", "chosen", "rejected"] as const;
export const DIAGRAM_KINDS = ["block", "power", "signal", "sequence", "state", "other"] as const;
export const FOUND_VIA = ["past-board", "library", "web", "datasheet", "person", "memory"] as const;

export type RequirementCategory = (typeof REQUIREMENT_CATEGORIES)[number];
export type Priority = (typeof PRIORITIES)[number];
export type RequirementStatus = (typeof REQUIREMENT_STATUSES)[number];
export type DecisionStatus = (typeof DECISION_STATUSES)[number];
export type QuestionStatus = (typeof QUESTION_STATUSES)[number];
export type CandidateStatus = (typeof CANDIDATE_STATUSES)[number];
export type DiagramKind = (typeof DIAGRAM_KINDS)[number];
export type FoundVia = (typeof FOUND_VIA)[number];

/** How long an agent's questions and decisions may be: characters, or a count where the field is a list. */
export const CONCISE = {
  question: { text: 140, context: 4, fact: 120, options: { min: 2, max: 5 }, option: 80 },
  decision: { title: 80, decision: 200, steps: 8, step: 100, rationale: 5, fact: 120, alternatives: 200 },
} as const;

export interface BriefCounts {
  requirements: number;
  proposed: number;
  functions: number;
  chosen: number;
  open: number;
  candidates: number;
  diagrams: number;
  decisions: number;
  questions: number;
  forPerson: number;
  notes: number;
  summary: boolean;
}

export function emptyCounts(): BriefCounts {
  return {
    requirements: 0,
    proposed: 0,
    functions: 0,
    chosen: 0,
    open: 0,
    candidates: 0,
    diagrams: 0,
    decisions: 0,
    questions: 0,
    forPerson: 0,
    notes: 0,
    summary: false,
  };
}

/** What `countsOf` reads of a Brief. */
export interface CountedBrief {
  summary: { text: string };
  requirements: readonly { status: string }[];
  functions: readonly { id: string }[];
  candidates: readonly { function: string; status: string }[];
  diagrams: readonly unknown[];
  decisions: readonly { status: string }[];
  questions: readonly { status: string; for: string }[];
  notes: readonly unknown[];
}

export function countsOf(brief: CountedBrief): BriefCounts {
  const requirements = brief.requirements.filter((r) => r.status !== "dropped");
  const served = new Set(brief.candidates.filter((c) => c.status === "chosen").map((c) => c.function));
  const chosen = brief.functions.filter((f) => served.has(f.id)).length;
  const questions = brief.questions.filter((q) => q.status === "open");
  return {
    requirements: requirements.length,
    proposed: requirements.filter((r) => r.status === "proposed").length,
    functions: brief.functions.length,
    chosen,
    open: brief.functions.length - chosen,
    candidates: brief.candidates.filter((c) => c.status !== "rejected").length,
    diagrams: brief.diagrams.length,
    decisions: brief.decisions.filter((d) => d.status !== "superseded").length,
    questions: questions.length,
    forPerson: questions.filter((q) => q.for === "person").length,
    notes: brief.notes.length,
    summary: brief.summary.text.trim() !== "",
  };
}

/** Ids of requirements, questions, decisions and candidates: "REQ-1", "CAND-3". */
export const isBriefId = (text: string): boolean => /^(?:REQ|Q|DEC|CAND)-[1-9][0-9]*$/.test(text);

/** Ids of functions, diagrams and notes: "buck_3v3". */
export const isBriefSlug = (text: string): boolean => /^[a-z][a-z0-9_]{0,39}$/.test(text);

/** A text of one fact per line as its facts, without list markers. "-5 V" is a fact, "- 5 V" a marked one. */
export function factLines(text: string | null): string[] {
  return (text ?? "")
    .split("\n")
    .map((line) => line.replace(/^\s*(?:[-*•]|[0-9]+[.)])\s+/, "").trim())
    .filter((line) => line !== "");
}

/** The option that a question's answer names, if it is one of them. */
export function chosenOption<Option extends { text: string }>(question: {
  answer?: string | null;
  options?: readonly Option[] | null;
}): Option | null {
  const answer = question.answer?.trim();
  return (answer && question.options?.find((option) => option.text === answer)) || null;
}

/** What `briefLabel` reads of an item; which fields it has depends on its kind. */
export interface LabelledBriefItem {
  id?: string;
  text?: string;
  name?: string;
  mpn?: string;
  function?: string;
  title?: string | null;
}

export function briefLabel(kind: string, item: LabelledBriefItem): string {
  const { id = "", text = "", name = "", mpn = "" } = item;
  switch (kind) {
    case "summary":
      return "Summary";
    case "requirement":
    case "question":
      return clipLine(`${id} ${text}`, 80);
    case "function":
      return clipLine(`${id} ${name}`, 80);
    case "candidate":
      return clipLine(`${id} ${mpn} (${item.function ?? ""})`, 80);
    default:
      return clipLine(`${id} ${item.title ?? ""}`, 80);
  }
}

/** What a function needs of its part, for instance an output voltage that covers 3 to 5.5 V. */
export interface Need {
  param: string;
  op: "covers" | ">=" | "<=" | null;
  min: number | null;
  max: number | null;
  unit: string | null;
  text: string | null;
}

export function needText(need: Need): string {
  const { param, op, min, max, text } = need;
  if (op === null) return text ?? ((min ?? max) === null ? param : `${param}: ${specValue(need)}`);
  const unit = need.unit ? ` ${need.unit}` : "";
  const note = text ? ` (${text})` : "";
  if (op === "covers") {
    const range = min !== null && min === max ? `${min}` : `${min ?? "?"}–${max ?? "?"}`;
    return `${param} covers ${range}${unit}${note}`;
  }
  return op === ">=" ? `${param} ≥ ${min ?? "?"}${unit}${note}` : `${param} ≤ ${max ?? min ?? "?"}${unit}${note}`;
}

/** One value of a part as its datasheet gives it. */
export interface Spec {
  min?: number | null;
  typ?: number | null;
  max?: number | null;
  unit?: string | null;
  text?: string | null;
}

export function specValue(spec: Spec): string {
  const { min = null, typ = null, max = null } = spec;
  const unit = spec.unit ? ` ${spec.unit}` : "";
  let value = "";
  if (min !== null && max !== null) value = `${min === max ? min : `${min}–${max}`}${unit}`;
  else if (min !== null) value = `≥ ${min}${unit}`;
  else if (max !== null) value = `≤ ${max}${unit}`;
  if (typ !== null) value = value ? `${value} (typ ${typ}${unit})` : `${typ}${unit}`;
  return [value, spec.text].filter(Boolean).join(", ") || "—";
}

/** Packaging codes that makers append to a part number after a slash. */
const PACKAGING = new Set("NOPB PBF TR TR7 TR13 T R RL REEL REEL7 BULK TUBE TRAY".split(" "));

/** Mouser's codes of makers whose own part numbers may start with a digit. */
const MOUSER_MAKERS = new Set(
  (
    "512 595 511 579 556 621 771 863 667 71 72 75 77 78 80 81 187 581 " +
    "603 652 576 538 571 710 726 584 700 968 634 963 755 757 604 859 810"
  ).split(" "),
);

/** The form in which part numbers are compared. */
export const normMpn = (text: string): string => text.toUpperCase().replace(/\s+/g, "");

/** A part number without its packaging: the same part on another reel has the same base. */
export function mpnBase(text: string): string {
  const mpn = normMpn(text).split("#", 1)[0]!;
  const slash = mpn.lastIndexOf("/");
  return slash > 0 && PACKAGING.has(mpn.slice(slash + 1)) ? mpn.slice(0, slash) : mpn;
}

/** Whose catalogue a number comes from when it was written in place of the maker's part number. */
export function distributorNumber(text: string): "digikey" | "mouser" | null {
  const number = text.trim();
  if (number.endsWith("-ND")) return "digikey";
  const [, maker, rest] = /^([0-9]{2,3})-(\S+)$/.exec(number) ?? [];
  if (!maker || !rest || !/[A-Z]/.test(rest)) return null;
  return /^[A-Z]/.test(rest) || MOUSER_MAKERS.has(maker) ? "mouser" : null;
}

/** Why a document could not be read. Any other error names the field and what is wrong with it. */
export const NOT_JSON = "not valid JSON";
export const NEWER_FORMAT = "newer format";

export interface ReadError {
  error: string;
  line: number | null;
}

export function briefUnreadableText({ error, line }: ReadError): string {
  if (error === NEWER_FORMAT) return "Brief written by a newer Vesk; read-only.";
  return `brief.json is not ${unreadable("a valid Brief", error, line)}`;
}

/** The end of "<file> is not …" for a document that is broken. */
export function unreadable(validFile: string, error: string, line: number | null): string {
  const fault = error === NOT_JSON ? `valid JSON${line === null ? "" : ` (line ${line})`}` : `${validFile} (${error})`;
  return `${fault}. Fix it, or restore the last valid version.`;
}

/** The chat message that the person's Start on a next-steps card sends to the agent. */
export function nextStepsMessage(steps: readonly string[], assumptions: readonly string[] = [], summary = ""): string {
  return [
    "The person pressed Start on this work.",
    ...(summary ? [summary] : []),
    ...steps.map((step, i) => `${i + 1}. ${step}`),
    ...(assumptions.length ? ["Assumed while their questions stay open:", ...assumptions.map((a) => `- ${a}`)] : []),
    "Planned before the work; where the board disagrees, the board is right.",
  ].join("\n");
}
