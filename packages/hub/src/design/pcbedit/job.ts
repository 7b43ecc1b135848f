// What a board edit's thread is given, what it asks of the hub, and what it answers. The thread works on
// texts, which are too large for the hub's event loop; the hub runs KiCad, whose processes must end with it,
// and alone writes to the project.

import type { Box } from "@gavrovesk/protocol/box";
import type { CheckReport } from "@gavrovesk/protocol/kicad/reports";
import type { ExportedFacts } from "../../kicad/boardfacts.js";
import type { FileNames } from "../copper/names.js";
import type { FillJob } from "../refill.js";
import type { PcbEditInput, PcbEditResult } from "../types.js";
import type { FileWrite } from "../write.js";

export interface EditJob extends Omit<PcbEditInput, "footprint" | "heldNow" | "board" | "signal" | "tell"> {
  /** Whether KiCad's board editor holds the board, so that its copy counts. */
  open: boolean;
  /** Where the board's file calls nets otherwise than the schematic. `layout` has its names then, and here is the plan. */
  called?: { names: FileNames; plan: EditJob["layout"] };
}

/** The folders here are scratch copies of the design. */
export interface HubCalls {
  footprint(id: string): Promise<string | null>;
  /** The text of KiCad's copy of the board when that holds unsaved work, else null. */
  openBoard(): Promise<string | null>;
  /** Copies the design into a folder that lies two below `scratch`. */
  copyDesign(folder: string, scratch: string): Promise<void>;
  /** KiCad's checks of a copy, or of the design as it is. */
  check(folder: string | null): Promise<CheckReport>;
  /** Its DRC of a copy, without the schematic. */
  checkBoard(folder: string): Promise<CheckReport>;
  /** What `checkAround` answers for some places of the board in a copy. */
  checkAround(folder: string, boxes: readonly Box[], major: number): Promise<CheckReport>;
  /** Keeps that for the board as it will be. */
  keepPart(folder: string, report: CheckReport): Promise<void>;
  keepReport(folder: string, report: string): Promise<void>;
  fillZones(job: FillJob): Promise<string | null>;
  /** Notes that the board in a copy has just been filled. */
  noteFilled(folder: string): Promise<void>;
  /** Whether the design's board is known to have the fills that KiCad would give it now. */
  isFilled(): Promise<boolean>;
  exportFacts(folder: string): Promise<ExportedFacts>;
  /** Each net's classes as KiCad resolves them. */
  classes(folder: string): Promise<Map<string, string[]> | null>;
  /** Tells who waits how far the router is: null while it leads pads to their planes again, empty once it has ended. */
  tellMade(made: string | null): Promise<void>;
}

export interface EditOutcome {
  result: PcbEditResult;
  /** What is left to write; nothing for a refused or a dry run. */
  writes: FileWrite[];
}
