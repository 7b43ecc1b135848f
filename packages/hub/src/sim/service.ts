// Simulation, as its callers see it. It is not built yet: the service itself takes this file's place.

import type { EmModelView } from "@gavrovesk/protocol/emmodel";
import type { AntennaPlan } from "@gavrovesk/protocol/wire/em";
import type { RunProgress } from "@gavrovesk/protocol/wire/runs";
import type { SimMethods } from "@gavrovesk/protocol/wire/sim";
import type { ChangeContext, Doc, DocItem, DocumentStore } from "../docstore.js";

import type { RfSetups } from "./rfsetups.js";

export interface SimService {
  readonly rf: RfSetups;
  readonly store: Pick<DocumentStore<Doc, DocItem>, "observed" | "close">;
  read(projectId: string): Promise<SimMethods["sim.read"]["result"]>;
  edit(projectId: string, ops: readonly unknown[], context: ChangeContext): Promise<SimMethods["sim.edit"]["result"]>;
  undoTurn(threadId: string, turnId: string, redo: boolean): Promise<SimMethods["sim.undoTurn"]["result"]>;
  status(): Promise<SimMethods["sim.status"]["result"]>;
  health(projectId: string): Promise<SimMethods["sim.health"]["result"]>;
  start(projectId: string, benchId: string, context: ChangeContext): Promise<SimMethods["sim.run"]["result"]>;
  runSetup(
    projectId: string,
    setupId: string,
    context: ChangeContext,
    analysis?: "tune" | "match",
  ): Promise<SimMethods["sim.runSetup"]["result"]>;
  rfLatest(projectId: string, setupId: string): Promise<SimMethods["sim.rfLatest"]["result"]>;
  /** An antenna setup's kept Tune or Match. */
  rfKept(
    projectId: string,
    setupId: string,
    kind: "tune" | "match",
  ): Promise<{ stale: boolean; result: unknown } | null>;
  cancel(projectId: string, benchId: string): Promise<void>;
  cancelSetup(projectId: string, setupId: string): Promise<void>;
  vectors(run: string, options: { probes?: string[]; points?: number }): Promise<SimMethods["sim.vectors"]["result"]>;
  list(projectId: string): Promise<SimMethods["sim.list"]["result"]>;
  plot(projectId: string, setupId: string): Promise<SimMethods["sim.plot"]["result"]>;
  smith(projectId: string, setupId: string): Promise<SimMethods["sim.smith"]["result"]>;
  polar(projectId: string, setupId: string): Promise<SimMethods["sim.polar"]["result"]>;
  overlay(
    projectId: string,
    setupId: string,
    layer: string | null,
    view: "field" | null,
  ): Promise<SimMethods["sim.overlay"]["result"]>;
  running(projectId: string): RunProgress[];
  emModel(projectId: string, setupId: string): Promise<EmModelView | null>;
  antennaPlan(projectId: string, setupId: string, options: { quick: boolean; cached: boolean }): Promise<AntennaPlan>;
  /** Looks for ngspice again at the next use. */
  resetEngine(): void;
}
