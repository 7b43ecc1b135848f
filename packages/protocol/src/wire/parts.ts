// Parts that agents made, and swapping one part for another.

import type { SwapView } from "../events.js";
import type { Refused } from "./design.js";

export interface PartMethods {
  "part.preview": { params: { partId: string }; result: { symbolSvg: string | null; footprintSvg: string | null } };
  "part.save": { params: { threadId: string; partId: string; overwrite?: boolean }; result: SavedPart };
  /** Without `apply` it only plans. */
  "part.swap": {
    params: { projectId: string; threadId?: string | null; request: PartSwapRequest; apply: boolean };
    result: SwapOutcome;
  };
}

export interface PartSwapRequest {
  ref: string;
  /** "Lib:Name"; the part keeps its own without it. */
  symbol?: string;
  footprint?: string;
  value?: string;
  pins?: PinMap;
  /** Null removes a field. */
  fields?: Readonly<Record<string, string | null>>;
  /** Other parts that take the same value, footprint and fields in the same step. All keep their symbols. */
  alike?: readonly string[];
  /** What the person saw in the fields that it changes: refused where one has another value by now. */
  was?: Readonly<Record<string, string | null>>;
}

export interface SavedPart {
  symbol: string;
  footprint: string;
  files: readonly string[];
  inDraft: boolean;
  /** The first digits of the design's version with the part, if one was recorded. */
  version?: string | undefined;
}

export type SwapOutcome =
  | {
      ok: true;
      applied: boolean;
      swap: SwapView;
      files: readonly string[];
      summary: readonly string[];
      inDraft: boolean;
      before?: string | null;
      after?: string | null;
      afterTree?: string | null;
      saved?: string;
    }
  | (Refused & { swap?: SwapView; unknownSymbol?: true });

/** Old pins, by number or name, to the new pins that take their connections; null drops a connection. */
export type PinMap = Record<string, string | string[] | null>;
