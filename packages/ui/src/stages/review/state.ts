// What the shell keeps for the Review stage while other stages show.

import type { ResultOf } from "@gavrovesk/protocol/wire";
import type { SourcedBomRow } from "@gavrovesk/protocol/wire/design";

export interface ReviewState {
  section: "checks" | "bom" | "comments";
  checks: ResultOf<"review.checks"> | null;
  bom: SourcedBomRow[] | null;
  /** At the chat's start. */
  baseBom: SourcedBomRow[] | null;
}

export const newReviewState = (): ReviewState => ({ section: "checks", checks: null, bom: null, baseBom: null });

/** Where a problem is. Places are in millimetres. */
export type ReviewTarget =
  | { kind: "locate"; file: string; x: number; y: number }
  | { kind: "layout"; at: readonly [x: number, y: number] | null }
  | { kind: "impedance"; net: string }
  | { kind: "panel" }
  | { kind: "bench"; benchId: string };
