// The design as it is and as it was: checks, bill of materials, plots, netlist, versions.

import type { ApplySource, FileChange, PcbStep } from "../events.js";
import type { BomRow, CheckRun, CheckRuns, Netlist, PlotInfo } from "../kicad/reports.js";
import type { LeftOffReason } from "../orderfiles.js";
import type { ReloadOutcome } from "../recorded.js";
import type { BoardImpedance } from "./impedance.js";
import type { LayoutReading } from "./layout.js";

/** The design has changed since an `old` run, or `by`, the KiCad that ran it, is not in use now. */
export type KnownRuns = Record<keyof CheckRuns, (CheckRun & { old?: true; by?: string }) | null>;

export interface LastFindings {
  layout: LayoutReading | null;
  impedance: BoardImpedance | null;
}

export interface DesignMethods {
  "review.checks": { params: { projectId: string }; result: CheckRuns };
  /** What is known of the design as it is now, else what was last found. Nothing is run for it. */
  "review.known": { params: { projectId: string }; result: KnownRuns };
  /** What the checks last found that need KiCad's: a client asks for it while those are out of date. */
  "review.last": { params: { projectId: string }; result: LastFindings };
  "review.bom": { params: { projectId: string; commit?: string | null }; result: { rows: SourcedBomRow[] } };
  "design.plot": { params: { projectId: string; kind: "board" | "schematic" }; result: PlotInfo | null };
  "design.netlist": { params: { projectId: string }; result: Netlist };
  /** The schematic's nets that the board's file calls otherwise, with its names. */
  "design.boardNames": { params: { projectId: string }; result: [net: string, onBoard: string][] };
  /** Tells whether the schematic says what it said earlier; null without one. */
  "design.schematicSha": { params: { projectId: string }; result: string | null };
  /** `known`: as of "history.restore", how many results were known to be applied. */
  "design.apply": { params: { projectId: string; source: ApplySource; known?: number }; result: ApplyOutcome };
  /** With `after`, only the change that led from `commit` to it is taken out. */
  "history.restore": {
    params: {
      projectId: string;
      commit: string;
      force?: boolean;
      threadId?: string | null;
      undo?: boolean;
      after?: string;
      /** Leave the change in what others changed as well: for a request that failed as "partly". */
      partly?: boolean;
      /** Leave also what KiCad finds fault with: for a request that failed as "faults". */
      withFaults?: boolean;
      /**
       * For a request whose answer was lost with the connection: how many restores were known when it was made. Nothing
       * is restored again, only told.
       */
      known?: number;
    };
    result: RestoreResult;
  };
  /** Without a commit, the design as it is now. */
  "history.checkpoint": {
    params: { projectId: string; name: string; commit?: string | null };
    result: { checkpointId: string; commit: string };
  };
  "history.removeCheckpoint": { params: { projectId: string; checkpointId: string }; result: null };
  "history.fork": {
    params: { projectId: string; commit: string; folder: string };
    result: { projectId: string; root: string };
  };
}

/** Why a change was not made, in its parts: `error` has them in one text, for the agent. */
export interface Reason {
  text: string;
  /** What the text is about, such as the copper that is in the way, a line each. */
  found?: readonly string[];
  /** How the agent can do it another way. */
  help?: string;
}

export interface Refused {
  ok: false;
  error: string;
  /** Of a board edit, where several things are in the way or one can be told in parts. */
  reasons?: readonly Reason[];
  /** What KiCad's reading of the result broke, a line each. */
  failed?: readonly string[];
}

export type ApplyOutcome =
  | {
      ok: true;
      label: string;
      files: readonly string[];
      summary: readonly string[];
      drc: PcbStep["drc"];
      before: string | null;
      after: string | null;
      afterTree: string | null;
    }
  | { ok: false; error: string };

export type RestoreResult =
  | {
      ok: true;
      files: readonly FileChange[];
      before: string | null;
      after: string | null;
      /** Files that others changed at the time of the change taken out: they are as they were. */
      left?: readonly string[];
      /** What of the change was left as it is in other files, since others changed the same. */
      items?: readonly string[];
      /** Those of them that the change may have written, too: there it is not taken out. */
      unsure?: readonly string[];
      /** Parts whose fields, flags or nets it left on the board, as the schematic has them. */
      followed?: readonly string[];
      /** Parts that it took out of the schematic and that are still on the board, as somebody else placed them. */
      stranded?: readonly string[];
      /** The types of DRC faults of which it may have added some: KiCad's list of them was full. */
      fullLists?: readonly string[];
      /** The net of each connection that it left open on a board on which others have worked since. */
      opened?: readonly string[];
      /** Whether DRC has looked only around the change, as the board is so large. */
      isPart?: boolean;
      /** What ERC and DRC find wrong that was not so before, a line each. */
      errors?: readonly string[];
      /** How many errors beside these are no longer found. */
      gone?: number;
      /** The design is just as in the version to which it went back, which had these errors. */
      hadErrors?: true;
      /** What became of the change in KiCad's board editor, if that has the board open. */
      kicad?: string;
      reload?: ReloadOutcome | undefined;
    }
  | { ok: false; openInKicad: readonly string[] };

/**
 * `sourced`: it has the number by which the profile's fab buys it; of what no fab buys, a manufacturer's will do. Null
 * where there is nothing to buy. `leftOff`: why order files lack it, whatever number it has.
 */
export type SourcedBomRow = BomRow & { sourced: boolean | null; leftOff?: LeftOffReason };
