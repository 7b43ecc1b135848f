// What the shell keeps of the Review stage while a project is open, so that a look at another stage loses no results.

import type { BomRow } from "@gavrovesk/protocol/kicad/reports";
import type { Point } from "@gavrovesk/protocol/point";
import type { ResultOf } from "@gavrovesk/protocol/wire";

export interface ReviewState {
  section: "checks" | "bom" | "comments";
  checks: ResultOf<"review.checks"> | null;
  /** The design's version when the checks were asked for. */
  checksOf: string;
  bom: readonly BomRow[] | null;
  /** The same for the bill of materials. */
  bomOf: string;
  /** As the open chat found it. */
  baseBom: readonly BomRow[] | null;
}

export const newReviewState = (): ReviewState => ({
  section: "checks",
  checks: null,
  checksOf: "",
  bom: null,
  bomOf: "",
  baseBom: null,
});

/** Where a problem is. Places are in millimetres. */
export type ReviewTarget =
  | { kind: "locate"; file: string; x: number; y: number }
  | { kind: "layout"; at: Readonly<Point> | null }
  | { kind: "impedance"; net: string }
  | { kind: "panel" }
  | { kind: "bench"; benchId: string };
