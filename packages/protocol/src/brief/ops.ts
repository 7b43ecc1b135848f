// The operations that change a Brief. A field left out keeps its value, and null clears it. A requirement, decision,
// question or candidate without an id is a new one.

import type { FoundVia } from "../brief.js";
import type {
  BriefDecision,
  BriefDiagram,
  BriefFunction,
  BriefNote,
  BriefQuestion,
  BriefSummary,
  Candidate,
  CandidateSpec,
  FunctionNeed,
  Reported,
  Requirement,
} from "./document.js";

/** Any of a record's own fields but those named. */
type Some<Item, Not extends string = never> = Partial<Omit<Item, "rev" | "at" | "by" | Not>>;

interface Fields {
  summary: Some<BriefSummary>;
  requirement: Some<Requirement>;
  function: Some<BriefFunction, "needs"> & { id: string; needs?: (Some<FunctionNeed> & { param: string })[] };
  candidate: Some<Candidate, "specs" | "reported" | "found" | "decidedBy"> & {
    specs?: (Some<CandidateSpec> & { param: string })[];
    reported?: (Some<Reported> & { date: string }) | null;
    found?: { via: FoundVia; url?: string | null; date?: string };
  };
  diagram: Some<BriefDiagram> & { id: string };
  decision: Some<BriefDecision, "steps" | "rationale"> & {
    steps?: string[] | null;
    rationale?: string | string[] | null;
  };
  question: Some<BriefQuestion, "context" | "options" | "answeredBy"> & {
    context?: string[] | null;
    options?: (string | { id?: string; text: string })[] | null;
  };
  note: Some<BriefNote> & { id: string };
  /** Null puts it first. */
  move: { id: string; after: string | null };
  remove: { id: string };
}

/** `base` is the item's revision as the sender last saw it. */
export type BriefOp<Kind extends keyof Fields = keyof Fields> = {
  [Op in Kind]: { op: Op; base?: number } & Fields[Op];
}[Kind];
