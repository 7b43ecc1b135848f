// What the thermal service needs of the hub and of the simulation service, whose document holds the thermal cases.

import type { EventBody } from "@gavrovesk/protocol/events";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import type { ThermalFields } from "@gavrovesk/protocol/sim/document";
import type { ThermalResult } from "@gavrovesk/protocol/wire/thermal";
import type { SourcesNow } from "../sim/sources.js";

export type ThermalCase = ThermalFields & { id: string; rev: number };

export interface ThermalSetups {
  thermal: readonly ThermalCase[];
  benches: readonly { id: string; rev: number }[];
}

export interface ThermalProgress {
  step(id: string, detail?: string): void;
  detail(text: string): void;
  meter(reading: { eta: number }, tell: boolean): void;
  end(ok: boolean): void;
}

export interface ThermalServiceHost {
  dataDir: string;
  /** By the log's clock, which never goes back: what was done later has the later time. */
  now(): number;
  design(projectId: string): Promise<{ root: string; design: Design }>;
  /** Waits until the cases name parts as a schematic does that was just saved. */
  settled(projectId: string): Promise<void>;
  read(projectId: string): Promise<{ doc: ThermalSetups; invalid: { error: string } | null }>;
  sourcesNow(projectId: string): Promise<SourcesNow>;
  runs: {
    start(projectId: string, kind: "thermal", setupId: string, steps: [id: string, label: string][]): ThermalProgress;
  };
  commit(body: EventBody): unknown;
  benchPower?(
    projectId: string,
    benchId: string,
    options: { signal: AbortSignal },
  ): Promise<{
    parts: { ref: string; watts: number }[];
    left: string[];
    absent?: string[];
    benchRev: number;
    benchSha?: string;
    schematicSha: string | null;
    reads?: string;
    models?: ThermalResult["models"];
  }>;
}
