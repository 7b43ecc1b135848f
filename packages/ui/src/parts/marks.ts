// The verdicts on a part's symbol, footprint and 3D model.

import type { CandidateCheck } from "@gavrovesk/protocol/brief/status";
import { plural } from "@gavrovesk/protocol/text";

export interface Mark {
  /**
   * HealthMark in pieces.tsx uses the tone both as a key into its glyph table and as the icon's
   * class, so a new tone needs an entry there.
   */
  tone: "ok" | "warn" | "bad";
  title: string;
}

/** `warn` makes what is not ok a warning, else it is bad. */
export const mark = (ok: boolean, warn: boolean, title: string): Mark => ({
  tone: ok ? "ok" : warn ? "warn" : "bad",
  title,
});

export const NO_KICAD_MODELS = mark(false, true, "KiCad’s own 3D models are not installed");

/**
 * Without a check the state falls back to "unset", so an unchecked part gets a warning, not an
 * error.
 */
export function symbolMark(check: CandidateCheck | undefined): Mark {
  const marks = {
    project: { tone: "ok", title: "Symbol in project library" },
    installed: { tone: "ok", title: "Symbol installed" },
    made: { tone: "ok", title: "Made part" },
    "past-board": { tone: "warn", title: "Symbol only on earlier boards" },
    missing: { tone: "bad", title: "No symbol" },
    unset: { tone: "warn", title: "Symbol not set" },
  } as const;
  return marks[check?.symbol.state ?? "unset"];
}

export function footprintMark(check: CandidateCheck | undefined): Mark {
  // Null means no pad count is known. The title tests for null and not for falsiness, so a count
  // of 0 is still shown.
  const pads = check?.footprint.pads ?? null;
  const installed = {
    tone: "ok",
    title: `Footprint installed${pads === null ? "" : `, ${plural(pads, "pad")}`}`,
  } as const;
  const marks = {
    project: installed,
    installed,
    made: { tone: "ok", title: "Made part" },
    "past-board": { tone: "warn", title: "Footprint only on earlier boards" },
    missing: { tone: "bad", title: "Library missing" },
    unset: { tone: "warn", title: "Footprint not set" },
  } as const;
  return marks[check?.footprint.state ?? "unset"];
}

export function modelMark(check: CandidateCheck | undefined): Mark {
  // A footprint that was read tells its models, and only KiCad's own are then not looked for.
  if (check?.footprint.model === "unknown" && check.footprint.pads !== null) return NO_KICAD_MODELS;
  // Reached with "unknown" only when there is no check or its pads are null, that is, when no
  // footprint was read.
  const marks = {
    ok: { tone: "ok", title: "3D model present" },
    missing: { tone: "bad", title: "3D model missing" },
    none: { tone: "warn", title: "No 3D model" },
    unknown: { tone: "warn", title: "3D model not checked" },
  } as const;
  return marks[check?.footprint.model ?? "unknown"];
}

/**
 * The order must match the Sym, Fp and 3D heads in pieces.tsx, as HealthCells places marks by
 * position. An undefined check still gives three marks, all of tone "warn".
 */
export const candidateMarks = (check: CandidateCheck | undefined): Mark[] =>
  [symbolMark, footprintMark, modelMark].map((rule) => rule(check));
