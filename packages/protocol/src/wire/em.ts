// EM analysis of feeds and antennas.

import type { Empty } from "./empty.js";

export interface EmMethods {
  "em.status": { params: { projectId: string }; result: unknown };
  "em.install": { params: Empty; result: unknown };
  "em.plan": { params: { projectId: string; request: unknown; cached?: boolean }; result: unknown };
  "em.run": { params: { projectId: string; request: unknown }; result: unknown };
  /** Plans for the setup, else for the antenna alone, else for the request. */
  "em.antennaPlan": {
    params: {
      projectId: string;
      setupId?: string;
      antenna?: { footprint: string } | { net: string };
      request?: unknown;
      quick?: boolean;
      cached?: boolean;
    };
    result: unknown;
  };
  "em.antennaRun": { params: { projectId: string; request: unknown }; result: unknown };
  "em.tune": { params: { projectId: string; request: unknown }; result: unknown };
  "em.match": { params: { projectId: string; request: unknown }; result: unknown };
  /** The band is in hertz. */
  "em.plots": {
    params: { projectId: string; antenna: string; band?: { start: number; stop: number } | null };
    result: unknown;
  };
  "em.cancel": { params: { projectId: string }; result: Empty };
  /** The model of a result, or without its id that of a setup. */
  "em.model": { params: { projectId: string; id?: string; setupId?: string }; result: unknown };
}
