// Parts made for a project, in a folder of the hub's home. Not built yet: each function refuses with a sentence.

import type { PartSpec } from "@gavrovesk/kicad/part";
import { notBuilt } from "../hub/core.js";
import type { LibraryIndex } from "../library/service.js";
import type { LibraryWrites, MadePart } from "./types.js";

/** The name of a project's own parts library. */
export function libraryName(_project: string): string {
  throw notBuilt("Making parts");
}

/** The KiCad syntax of a project's new parts. */
export async function projectSyntax(_root: string, _library: string): Promise<{ symbols: 9 | 10; footprints: 9 | 10 }> {
  throw notBuilt("Making parts");
}

export async function makePart(_input: {
  spec: PartSpec;
  library: string;
  cli: string | null;
  dir: string;
  index: LibraryIndex | null;
  kicad: { symbols: 9 | 10; footprints: 9 | 10 };
}): Promise<MadePart> {
  throw notBuilt("Making parts");
}

export async function readMadePart(_dir: string, _partId: string): Promise<MadePart | null> {
  throw notBuilt("Making parts");
}

export async function partPreviews(
  _dir: string,
  _part: MadePart,
): Promise<{ symbolSvg: string | null; footprintSvg: string | null }> {
  throw notBuilt("Making parts");
}

/** What puts a made part into the library of a project folder. Writes nothing. */
export async function savePlan(_root: string, _part: MadePart, _overwrite?: boolean): Promise<LibraryWrites> {
  throw notBuilt("Saving parts");
}
