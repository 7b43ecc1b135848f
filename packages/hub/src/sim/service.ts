// Simulation, as its callers see it. It is not built yet: the service itself takes this file's place.

import type { EmModelView } from "@gavrovesk/protocol/emmodel";
import type { DocEditResult } from "@gavrovesk/protocol/wire/documents";
import type { AntennaPlan } from "@gavrovesk/protocol/wire/em";
import type { RunProgress } from "@gavrovesk/protocol/wire/runs";
import type { ChangeContext, Doc, DocItem, DocumentStore } from "../docstore.js";

export interface SimService {
  readonly store: Pick<DocumentStore<Doc, DocItem>, "observed" | "close">;
  read(projectId: string): Promise<{ doc: unknown; invalid: unknown; missing: boolean }>;
  edit(projectId: string, ops: readonly unknown[], context: ChangeContext): Promise<DocEditResult>;
  undoTurn(threadId: string, turnId: string, redo: boolean): Promise<unknown>;
  status(): Promise<{ version: string | null }>;
  health(projectId: string): Promise<unknown>;
  start(projectId: string, benchId: string, context: ChangeContext): Promise<unknown>;
  runSetup(projectId: string, setupId: string, context: ChangeContext, analysis?: "tune" | "match"): Promise<unknown>;
  rfLatest(projectId: string, setupId: string): Promise<unknown>;
  /** An antenna setup's kept Tune or Match. */
  rfKept(
    projectId: string,
    setupId: string,
    kind: "tune" | "match",
  ): Promise<{ stale: boolean; result: unknown } | null>;
  cancel(projectId: string, benchId: string): Promise<void>;
  cancelSetup(projectId: string, setupId: string): Promise<void>;
  vectors(run: string, options: { probes?: string[]; points?: number }): Promise<unknown>;
  list(projectId: string): Promise<unknown>;
  plot(projectId: string, setupId: string): Promise<unknown>;
  smith(projectId: string, setupId: string): Promise<unknown>;
  polar(projectId: string, setupId: string): Promise<unknown>;
  overlay(projectId: string, setupId: string, layer: string | null, view: "field" | null): Promise<unknown>;
  running(projectId: string): RunProgress[];
  emModel(projectId: string, setupId: string): Promise<EmModelView | null>;
  antennaPlan(projectId: string, setupId: string, options: { quick: boolean; cached: boolean }): Promise<AntennaPlan>;
  /** Looks for ngspice again at the next use. */
  resetEngine(): void;
}
