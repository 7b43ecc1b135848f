// How the Review stage was left, and what ERC and DRC last said. It lies on the desk, where the rail reads it too.

import type { CheckRun, CheckRuns, Finding } from "@gavrovesk/protocol/kicad/reports";
import type { Point } from "@gavrovesk/protocol/point";
import type { DesignMethods, KnownRuns } from "@gavrovesk/protocol/wire/design";
import type { CameraTarget } from "../../desk.js";

export interface ReviewState {
  section: "checks" | "bom" | "comments";
  checks: Record<keyof CheckRuns, KnownRun | null>;
  /** The person ran the checks here: from then on the layout rules follow each change of the design. */
  live: boolean;
  bom: DesignMethods["review.bom"]["result"] | null;
  /** The hash of the schematic that it was made of. */
  bomOf: string | null;
  /** The change key of the fab's choices, which say what has a source. */
  bomFab: string;
}

export interface KnownRun extends CheckRun {
  /** The version of the design that it is known to be true of; empty for an earlier one. */
  of: string;
  /** The version of the KiCad that ran it, where another or none is in use now. */
  by?: string | undefined;
}

/** Its subject on the desk. */
export const REVIEW = "review";

export const newReviewState = (): ReviewState => ({
  section: "checks",
  checks: { erc: null, drc: null },
  live: false,
  bom: null,
  bomOf: null,
  bomFab: "",
});

/** What the hub knows, asked for a version of the design. */
export function withKnown(state: ReviewState, known: KnownRuns, version: string): ReviewState {
  const next = (id: keyof CheckRuns): KnownRun | null => {
    const [was, now] = [state.checks[id], known[id]];
    // The answer may have been on its way while the person ran the checks.
    if (was?.of === version && (!now || was.ranAt > now.ranAt)) return was;
    if (!now) return null;
    const { old, ...run } = now;
    const of = old ? "" : version;
    if (was?.ranAt !== now.ranAt) return { ...run, of };
    // The findings stay the same list, of which rows were made.
    return was.of === of && was.by === now.by ? was : { ...was, of, by: now.by };
  };
  const checks = { erc: next("erc"), drc: next("drc") };
  const same = checks.erc === state.checks.erc && checks.drc === state.checks.drc;
  return same ? state : { ...state, checks };
}

/** Where a problem is. Places are in millimetres. */
export type ReviewTarget =
  | {
      kind: "locate";
      file: string;
      x: number;
      y: number;
      /** The part that it is about. A sheet may be drawn several times, and a board's part has its side. */
      ref?: string | undefined;
      /** Of a finding about several: a point, or the line of a track, each. */
      places?: readonly (readonly Readonly<Point>[])[];
      /** The tracks, wires or edges that it is about, where it has no place but the start of one. */
      lineIds?: readonly string[] | undefined;
      /** KiCad's finding about them. */
      finding?: Finding;
    }
  | Extract<CameraTarget, { kind: "regions" }>
  /** Of either one at least. */
  | { kind: "items"; refs: readonly string[]; nets: readonly string[] }
  | { kind: "stackup" }
  /** A line, and the place on it that is wrong. */
  | { kind: "impedance"; net: string; at?: Readonly<Point> }
  | { kind: "panel" }
  | { kind: "rf"; antenna: string }
  | { kind: "bench"; benchId: string }
  | { kind: "brief"; id: string };
