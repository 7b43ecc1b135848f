// The layout plan, as its callers see it. It is not built yet: the service itself takes this file's place.

import type { PhaseId } from "@gavrovesk/protocol/layout";
import type { PhaseCheck } from "@gavrovesk/protocol/layout/status";
import type { LayoutReading } from "@gavrovesk/protocol/wire/layout";
import type { DocumentService } from "../docstore/service.js";
import type { ChangeContext } from "../docstore.js";
import type { LayoutRecord } from "./model.js";

export interface LayoutService extends DocumentService<LayoutRecord> {
  read(projectId: string, root?: string): Promise<LayoutReading>;
  peek(projectId: string): Promise<{ layout: LayoutRecord; source: string; missing: boolean; invalid: unknown }>;
  check(projectId: string, group: PhaseId): Promise<PhaseCheck | null>;
  waive(projectId: string, rule: string, target: string, reason: string): Promise<{ rev: number; id: string }>;
  /** Sets routing steps' states from the board, as one revision. */
  boardSteps(
    projectId: string,
    moves: readonly { id: string; state: "active" | "done" }[],
    context: ChangeContext,
  ): Promise<unknown>;
  /** The text of layout.md. */
  render(layout: LayoutRecord): string;
}
