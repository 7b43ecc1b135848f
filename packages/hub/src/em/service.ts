// EM analysis, as its callers see it. It is not built yet: the service itself takes this file's place.

import type { KeptResults } from "../design/apply.js";

export interface EmService extends KeptResults {
  status(projectId: string): Promise<unknown>;
  install(onProgress?: (text: string) => void, signal?: AbortSignal): Promise<unknown>;
  plan(projectId: string, request: unknown, options: { cached: boolean }): Promise<unknown>;
  run(projectId: string, request: unknown): Promise<unknown>;
  planAntenna(projectId: string, request: unknown, options: { quick: boolean; cached: boolean }): Promise<unknown>;
  planAlone(projectId: string, antenna: object, options: { quick: boolean; cached: boolean }): Promise<unknown>;
  runAntenna(projectId: string, request: unknown): Promise<unknown>;
  tuneAntenna(projectId: string, request: unknown): Promise<unknown>;
  match(projectId: string, request: unknown): Promise<unknown>;
  plots(projectId: string, antenna: string, band: { start: number; stop: number } | null): Promise<unknown>;
  cancel(projectId: string): Promise<void>;
  model(projectId: string, subject: { id: string }): Promise<unknown>;
  touchstone(projectId: string, runId: string): Promise<{ name: string; data: Uint8Array | string } | null>;
  field(projectId: string, runId: string): Promise<Uint8Array | null>;
  /** Deletes the folders of old runs. */
  prune(): Promise<void>;
}
