// The Brief's labels, and the plain functions between its records and what is typed or shown.

import {
  CONCISE,
  type DiagramKind,
  type FoundVia,
  factLines,
  isBriefSlug,
  needText,
  type Priority,
  type RequirementCategory,
} from "@gavrovesk/protocol/brief";
import type { Brief, BriefDecision, BriefFunction, BriefQuestion } from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import type { CandidateCheck } from "@gavrovesk/protocol/brief/status";
import { capitalize, clip, labelled } from "@gavrovesk/protocol/text";
import { isSame } from "../../lib/laid-over.js";
import { freeSlug } from "../../lib/slug.js";
import { onClock } from "../../lib/time.js";

export const CATEGORY_LABELS: Record<RequirementCategory, string> = {
  function: "Functional",
  power: "Power",
  interface: "Interface",
  environment: "Environment",
  mechanical: "Mechanical",
  manufacturing: "Manufacturing",
  compliance: "Compliance",
  other: "Other",
};

export const PRIORITY_LABELS: Record<Priority, string> = { must: "Must", should: "Should", may: "May" };

export const FOUND_VIA_LABELS: Record<FoundVia, string> = {
  "past-board": "Earlier board",
  library: "KiCad library",
  web: "Web",
  datasheet: "Datasheet",
  person: "Person",
  memory: "Memory",
};

export const EVIDENCE_LABELS: Record<CandidateCheck["evidence"], string> = {
  verified: "Verified",
  linked: "Linked",
  none: "No source",
};

export const JLC_TIERS = { basic: "Basic", preferred: "Preferred", extended: "Extended" };

export const localTime = (at: number): string => new Date(onClock(at)).toLocaleString();

export const orNull = (typed: string): string | null => typed.trim() || null;

export const splitLines = (text: string): string[] =>
  text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);

/** An operation with what it changes of an item alone: the rest may be somebody else's by now. */
export function changedIn(op: BriefOp, item: object): BriefOp {
  const was = new Map(Object.entries(item));
  const isKept = ([name, value]: [string, unknown]) => isSame(value, was.get(name));
  const { op: kind, ...fields } = op;
  const changed = Object.entries(fields).filter((field) => !isKept(field));
  // Without a status, a new answer answers the question. With one, any other edit would open again
  // what was answered meanwhile.
  const status = changed.some(([name]) => name === "answer") && "status" in op && { status: op.status };
  return { op: kind, ...status, ...Object.fromEntries(changed) } as BriefOp;
}

/**
 * What a form saves of an item as it is now, and that item as the person knows it. Where they typed over something that
 * somebody else has changed since, both are the older ones, so that the hub asks whose is to stand.
 * @param seen the item as it was when they began to type
 */
export function editOf<Item extends { id: string; rev: number }>(op: BriefOp, item: Item, seen: Item = item) {
  const mine = changedIn(op, item);
  const then = new Map(Object.entries(seen));
  const isOld = ([name, value]: [string, unknown]) => name in mine && !isSame(value, then.get(name));
  const old = Object.entries(item).filter(isOld);
  const base = old.length > 0 ? seen.rev : item.rev;
  const was = { ...item, ...Object.fromEntries(old.map(([name]) => [name, then.get(name)])) };
  return { op: { ...mine, id: item.id, base } as BriefOp, was };
}

const FIELD_LABELS: ReadonlyMap<string, string> = new Map([
  ["text", ""],
  ["verify", "Verification"],
  ["mpn", "MPN"],
  ["manufacturer", "Maker"],
  ["qty", "Quantity"],
]);

/**
 * What somebody else made of an item, of which the person changed some fields meanwhile: the fields that they changed
 * since the person saw it, or else those that the two have apart.
 */
export function theirsIn(current: object, was: object | undefined, op: BriefOp | undefined): string {
  const known = new Map(Object.entries(was ?? op ?? {}));
  const told = Object.entries(current).flatMap(([name, value]) => {
    if (OWN.has(name) || !known.has(name) || isSame(known.get(name), value)) return [];
    const label = FIELD_LABELS.get(name) ?? capitalize(name);
    const simple = Array.isArray(value) ? value.every((one) => typeof one === "string") : typeof value !== "object";
    if (!simple && value !== null) return label;
    const text = [value ?? "—"].flat().join(", ") || "—";
    return `${label}${label && " "}“${clip(text, SHOWN)}”`;
  });
  if (told.length > 0) return told.join(" · ");
  const { text, decision, title, mpn } = current as Partial<Record<"text" | "decision" | "title" | "mpn", string>>;
  const gist = text ?? decision ?? title ?? mpn;
  return gist ? `“${clip(gist, SHOWN)}”` : "";
}

/** Whether somebody has changed what the person saw of an item. */
export function isNews(current: object, was: object): boolean {
  const now = new Map(Object.entries(current));
  return Object.entries(was).some(([name, value]) => !OWN.has(name) && !isSame(value, now.get(name)));
}

const SHOWN = 160;

/** They tell who changed an item. */
const OWN: ReadonlySet<string> = new Set(["id", "rev", "at", "by", "decidedBy", "answeredBy"]);

/** Functions, diagrams and notes share one namespace. */
export const slugsOf = ({ functions, diagrams, notes }: Brief): Set<string> =>
  new Set([...functions, ...diagrams, ...notes].map(({ id }) => id));

/** Empty for a title without a letter or a digit. */
export const noteId = (title: string, brief: Brief): string => freeSlug(title, "n_", slugsOf(brief));

/** Why Save refuses an id that was typed. */
export const idFault = (id: string, taken: boolean): string | false =>
  taken ? "Id taken" : id !== "" && !isBriefSlug(id) && "Only a–z, 0–9 and _, a letter first";

type Bounds = Record<"op" | "min" | "max", string>;

const checkOf = ({ min, max }: Bounds): string => {
  if (min.trim()) return max.trim() ? "covers" : ">=";
  return max.trim() ? "<=" : "";
};

/**
 * Typed needs, whose check follows the bounds until the person chooses another: a bound without a check is neither
 * shown nor compared with a part.
 */
export const withChecks = <Row extends Bounds>(rows: readonly Row[], before: readonly Row[]): Row[] =>
  rows.map((row, at) => {
    const was = rows.length === before.length ? before[at]! : row;
    return row.op === was.op && was.op === checkOf(was) ? { ...row, op: checkOf(row) } : row;
  });

export const needsText = ({ needs }: BriefFunction): string => needs.map(needText).join(" · ");

export const findCandidatesPrompt = (fn: BriefFunction): string =>
  `Find candidates for ${fn.id} (${fn.name})${labelled(": ", needsText(fn))}. Record them with brief_candidates, earlier boards first; mark one recommended.`;

/** A list of facts; one long fact is a text. */
export function rationaleView(rationale: string | null): string | string[] | null {
  const facts = factLines(rationale);
  if (facts.length === 0) return null;
  return facts.length === 1 && facts[0]!.length > CONCISE.decision.fact ? facts[0]! : facts;
}

/** The questions that a decision came from. */
export function decisionProvenance({ links, by }: BriefDecision) {
  const questions = links.filter((id) => /^Q-[1-9]\d*$/.test(id));
  if (questions.length === 0) return null;
  return { questions, who: { agent: "chat", outside: "outside", person: null }[by.kind] };
}

export const longContext = ({ context }: BriefQuestion): boolean => context.length > 2 || context.join("").length > 160;

export const personAnswers = (questions: readonly BriefQuestion[]): BriefQuestion[] =>
  questions.filter(
    (q) => q.status === "answered" && q.answer && q.by.kind === "person" && q.answeredBy?.kind === "person",
  );

/** A line that is an option already keeps that option's id. */
export const optionsFromText = (text: string, current: BriefQuestion["options"]) =>
  splitLines(text).map((line) => current.find((option) => option.text === line) ?? line);

export type Starter = Extract<DiagramKind, "block" | "power"> | "blank";

const STARTER_NODES = 24;

export function starterDiagram(kind: Starter, { functions }: Pick<Brief, "functions">): string {
  if (kind === "blank") return "flowchart LR\n";
  const node = ({ id, name }: BriefFunction) => `${id}["${name.replaceAll('"', "'")}"]`;
  const source = (head: string, lines: string[]) => [head, ...lines].join("\n  ");
  if (kind === "block") {
    const example = ['input["Input"] --> core["Core"]', 'core --> output["Output"]'];
    return source("flowchart LR", functions.length ? functions.slice(0, STARTER_NODES).map(node) : example);
  }
  const rails = functions
    .filter(
      ({ group, name }) => /power|supply/i.test(group ?? "") || /regulat|buck|boost|ldo|supply|charger/i.test(name),
    )
    .map((fn, at) => `vin -->${at === 0 ? '|"VIN"|' : ""} ${node(fn)}`);
  const example = ['vin -->|"rail · current"| reg["Regulator"]'];
  return source("flowchart TD", ['vin["Input"]', ...(rails.length ? rails : example)]);
}

export function diagramErrorLine(line: number | null, column: number | null, message: string): string {
  if (line === null) return message;
  return `Line ${line}${column === null ? "" : `:${column}`} · ${message.replace(/^Parse error on line \d+:\s*/i, "")}`;
}
