// What the simulation service needs of the hub.

import type { Requirement } from "@gavrovesk/protocol/brief/document";
import type { Design, Netlist } from "@gavrovesk/protocol/kicad/reports";
import type { RunProgress } from "@gavrovesk/protocol/wire/runs";
import type { NewFile, SheetOp } from "../design/types.js";
import type { DocumentStoreHost } from "../docstore/types.js";
import type { EmService } from "../em/service.js";
import type { SchOutcome } from "../hub/types.js";
import type { Kicad } from "../kicad/register.js";
import type { ThermalService } from "../thermal/service.js";
import type { TellRun } from "./runs.js";

export interface SimServiceHost extends DocumentStoreHost {
  design(projectId: string): Promise<{ root: string; design: Design }>;
  /** Waits until the benches name parts and nets as a schematic does that was just saved. */
  settled(projectId: string): Promise<void>;
  kicad(): Promise<Kicad | null>;
  netlist(root: string, sch: string): Promise<Netlist>;
  /** Every part's reference and every net's name; null where the schematic can't tell. */
  names(projectId: string): Promise<ReadonlySet<string> | null>;
  /** Those of the Brief. */
  requirements(projectId: string): Promise<readonly Requirement[]>;
  /** Tells the clients from now on when one of these files changes that lie outside the project. */
  follow(projectId: string, files: readonly string[]): void;
  /** The run cache's folder and its size limit. */
  cacheDir: string;
  cacheBytes?: number;
  /** The person's, whose KiCad documents may hold models. */
  home: string;
  /** A checked schematic edit, which also writes the further files. */
  editFields(
    projectId: string,
    threadId: string | null,
    sheet: string,
    ops: readonly SheetOp[],
    files: readonly NewFile[],
  ): Promise<SchOutcome>;
  /** The model that a step has brought to this path; null for none. */
  keptModel(projectId: string, path: string): Promise<Buffer | null>;
  thermal(): Promise<Pick<ThermalService, "results" | "overlay" | "run" | "cancelCase" | "forget">>;
  em(): Promise<EmService>;
  /** The EM checks under way; asking does not make that service. */
  emRuns(projectId: string): RunProgress[];
  run: TellRun;
}
