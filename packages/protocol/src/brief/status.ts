// What the hub works out about a Brief at every read. None of it is stored.

import type { BriefCounts } from "../brief.js";

/** Its records are keyed by ids, and a function may be called `constructor`: read them with `entryOf`. */
export interface BriefStatus {
  rev: number;
  /** Whether the project holds a KiCad design. */
  design: boolean;
  /** The KiCad version whose libraries the checks used. */
  kicad: string | null;
  /** Whether the library index is still being built. */
  pending: boolean;
  counts: BriefCounts;
  /** Only the candidates whose check ran. */
  candidates: Record<string, CandidateCheck>;
  functions: Record<string, FunctionStatus>;
  diagrams: Record<string, DiagramCheck>;
  warnings: { id: string; text: string }[];
}

export interface FunctionStatus {
  /** "differs": a part that the function names is in the design, but is not the chosen one. */
  state: "open" | "recommended" | "chosen" | "differs" | "placed";
  chosen: string | null;
  placed: string[];
  /** Which parts, or how many, the schematic lacks. */
  lacks?: string;
  /** Those of `placed` that are not populated, where that leaves fewer than the function needs. */
  unfitted?: string[];
  detail: string;
}

/** `functions` are the nodes that are functions of the Brief. */
export type DiagramCheck =
  | { ok: true; type: string; nodes: string[]; functions: string[] }
  | { ok: false; error: string; line: number | null; column: number | null };

/** Mermaid's error in one line. Its long message would repeat the position, and end in a line with a caret. */
export function diagramParseFault(failure: { shortMessage: string; line?: number | null; column?: number | null }) {
  const [first = "", ...rest] = failure.shortMessage.split("\n");
  const error = rest.length > 1 ? `${first.replace(/:$/, "")}: ${rest.at(-1)}` : first;
  return { error, line: failure.line || null, column: failure.column || null };
}

/** Where a symbol or footprint comes from. */
export const AVAILABILITY = {
  project: "in the project library",
  installed: "installed",
  "past-board": "only on earlier boards",
  made: "made with part_make",
  missing: "not found",
  unset: "not set",
} as const;

export type Availability = keyof typeof AVAILABILITY;

export const availabilityText = (state: Availability): string => AVAILABILITY[state];

/** Whether KiCad finds it by its id in this project. */
export const isPlaceable = (state: Availability): boolean => state === "project" || state === "installed";

export type Mount = "smd" | "tht" | "mixed";

/** "base": the same part in other packaging. */
export type MatchGrade = "exact" | "base";

export interface CandidateCheck {
  evidence: "verified" | "linked" | "none";
  symbol: { state: Availability; id: string | null; pins: number | null; suggest: string[] };
  footprint: {
    state: Availability;
    id: string | null;
    pads: number | null;
    /** In mm. */
    pitch: number | null;
    mount: Mount | null;
    model: "ok" | "missing" | "none" | "unknown";
    suggest: string[];
  };
  pinsPads: { state: "match" | "mismatch" | "extra-pads" | "unknown"; text: string };
  suggested: SuggestedPair | null;
  packageFit: { state: "match" | "mismatch" | "unknown"; text: string };
  /** Newest first. */
  used: UsedBoard[];
  /** Other parts of earlier boards whose number begins like this one's. */
  similar: { folder: string; mpn: string }[];
  /** `same`: whether that board has the number on this part; null when it does not say. */
  lcsc: { state: "none" | "malformed" | "ok"; seen: { folder: string; part: string; same: boolean | null }[] };
  datasheet: {
    state: "cached" | "linked" | "none";
    id: string | null;
    mpnPage: number | null;
    match: MatchGrade | null;
    /** Whether the kept datasheet has page text. */
    text: boolean;
  };
  needs: NeedResult[];
  /** Where a distributor's number stands in place of the maker's. */
  distributor: string | null;
  /** The design's parts that are this one. */
  placed: string[];
  notes: CheckNote[];
}

export interface CheckNote {
  level: "error" | "warning" | "info";
  text: string;
}

/** A symbol and a footprint that can be placed, with a pad for every pin. */
export interface SuggestedPair {
  symbol: string;
  symbolState: "project" | "installed" | "past-board";
  pins: number;
  footprint: string;
  pads: number;
}

/** An earlier board that used the part. */
export interface UsedBoard {
  folder: string;
  refs: string[];
  at: number;
  lcsc: string | null;
  by: "mpn" | "value" | "lcsc";
  match: MatchGrade;
}

export interface NeedResult {
  param: string;
  /** Null when the part's figures do not decide it. */
  ok: boolean | null;
  text: string;
}
