// EM analysis, as its callers see it. It is not built yet: the service itself takes this file's place.

import type { EmModelView } from "@gavrovesk/protocol/emmodel";
import type * as em from "@gavrovesk/protocol/wire/em";
import type { KeptResults } from "../design/apply.js";

export interface EmService extends KeptResults {
  status(projectId: string): Promise<em.EmProjectStatus>;
  install(onProgress?: (text: string) => void, signal?: AbortSignal): Promise<em.EmStatus>;
  plan(projectId: string, request: unknown, options: { cached: boolean }): Promise<em.FeedPlan>;
  run(projectId: string, request: unknown): Promise<em.Served<em.FeedResult>>;
  planAntenna(
    projectId: string,
    request: unknown,
    options: { quick: boolean; cached: boolean },
  ): Promise<em.AntennaPlan>;
  planAlone(projectId: string, antenna: object, options: { quick: boolean; cached: boolean }): Promise<em.AntennaPlan>;
  runAntenna(projectId: string, request: unknown): Promise<em.Served<em.AntennaResult>>;
  tuneAntenna(projectId: string, request: unknown): Promise<em.TuneResult>;
  match(projectId: string, request: unknown): Promise<em.MatchResult>;
  plots(projectId: string, antenna: string, band: { start: number; stop: number } | null): Promise<em.AntennaPlots>;
  cancel(projectId: string): Promise<void>;
  model(projectId: string, subject: { id: string }): Promise<EmModelView | null>;
  touchstone(projectId: string, runId: string): Promise<{ name: string; data: Uint8Array | string } | null>;
  field(projectId: string, runId: string): Promise<Uint8Array | null>;
  /** Deletes the folders of old runs. */
  prune(): Promise<void>;
}
