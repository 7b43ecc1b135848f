// Parts made for a project, parts replaced by others, kept analysis results written into the design, and datasheets.

import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { PartSpec } from "@gavrovesk/kicad/part";
import type { PartCheck } from "@gavrovesk/protocol/events";
import type { PartSwapRequest } from "../design/types.js";
import type { Hub } from "../hub.js";
import { notBuilt } from "./core.js";
import type { Datasheet } from "./interfaces.js";
import type { ApplyOutcome, MadeFiles, SavedPart, SwapOutcome } from "./types.js";

export const PARTS_MANIFEST = ".gavrovesk/parts.json";

/** A part that an agent made, kept in the hub's home until it is saved. */
export interface MadePart {
  partId: string;
  spec: PartSpec;
  library: string;
  checks: readonly PartCheck[];
  summary: readonly string[];
}

export async function makePart(_hub: Hub, _threadId: string, _spec: unknown): Promise<MadePart> {
  throw notBuilt("Making parts");
}

/** The library texts of a made part; null for an unknown one. */
export async function madeFiles(_hub: Hub, _partId: string): Promise<MadeFiles | null> {
  throw notBuilt("Making parts");
}

/** KiCad's drawings of a made part as SVG. */
export async function partPreview(
  _hub: Hub,
  _partId: string,
): Promise<{ symbolSvg: string | null; footprintSvg: string | null }> {
  throw notBuilt("Making parts");
}

/** Saves a made part into the project's library, or into the chat's draft. */
export async function savePart(
  _hub: Hub,
  _threadId: string,
  _partId: string,
  _options: { overwrite?: boolean } = {},
): Promise<SavedPart> {
  throw notBuilt("Saving parts");
}

/** Replaces a part and keeps its connections; without `apply` only says how. No chat: the person does it. */
export async function swapPart(
  _hub: Hub,
  _projectId: string,
  _threadId: string | null,
  _request: PartSwapRequest,
  _apply: boolean,
): Promise<SwapOutcome> {
  throw notBuilt("Replacing parts");
}

/** Writes what a kept analysis result proposed, outside any chat. */
export async function applyDesign(_hub: Hub, _projectId: string, _source: unknown): Promise<ApplyOutcome> {
  throw notBuilt("Applying analysis results");
}

/** Finds a datasheet and remembers it for the project. */
export async function datasheet(
  _hub: Hub,
  _projectId: string,
  _query: { source?: string; mpn?: string; part?: string },
): Promise<Datasheet> {
  throw notBuilt("Keeping datasheets");
}

/** The project's .gavrovesk/parts.json: datasheet ids by reference, value, part number or link. Empty when unreadable. */
export async function partsManifest(root: string): Promise<{ datasheets: Record<string, string> }> {
  const text = await readFile(join(root, PARTS_MANIFEST), "utf8").catch(() => "");
  try {
    const { datasheets } = JSON.parse(text);
    if (typeof datasheets === "object" && datasheets !== null && !Array.isArray(datasheets)) return { datasheets };
  } catch {
    // left as it is for the person to mend
  }
  return { datasheets: {} };
}
