// What the checks of one read of a Brief may ask.

import type { DatasheetIndex } from "../../design/datasheets.js";
import type { MadeFiles } from "../../hub/types.js";
import type { Kicad } from "../../kicad/register.js";
import type { UsedRow } from "../../library/index/used.js";
import type { IndexedSymbols } from "../../library/tables.js";

export type { UsedRow };

export interface CheckEnv {
  env: CandidateCheckEnv;
  /** The version whose libraries count ("10.0"). */
  kicad: string | null;
  /** The library is still being indexed. */
  pending: boolean;
}

/** Made anew for every read: the checks remember by it what they have looked up. */
export interface CandidateCheckEnv {
  root: string;
  /** Where the main design's .kicad_pro lies, and with it the project's library tables; the root without a design. */
  folder: string;
  kicad: Kicad | null;
  index: CheckIndex | null;
  /** The project's datasheets by reference, value, part number or link. */
  datasheets: Readonly<Record<string, string>>;
  made(partId: string): Promise<MadeFiles | null>;
  vars(): Promise<ReadonlyMap<string, string>>;
  sheets: CheckSheets | null;
}

interface Named {
  lib: string;
  name: string;
}

export type FootprintNamed = Named & { pads: number };

/**
 * What they ask of the library's index. It also holds other projects' libraries, so it never says what is installed.
 */
export interface CheckIndex extends Partial<IndexedSymbols> {
  searchSymbols(query: string, limit: number): Named[];
  searchFootprints(query: string, limit: number): FootprintNamed[];
  symbolsStartingWith(prefix: string): Named[];
  /** Without what lies below the folder `own`. */
  usedByPart(terms: string[], lcsc: string | null, own: string): UsedRow[];
  usedSymbolFor(libId: string): { text: string } | null;
  /** Newest first. */
  usedFootprints(fpid: string): { text: string }[];
}

export interface CheckSheets {
  index(id: string): Promise<SheetIndex | null>;
}

export type SheetIndex = Pick<DatasheetIndex, "text" | "pageText" | "sections">;

const answers = new WeakMap<CandidateCheckEnv, Map<string, unknown>>();

/** Asks once in a read, however many candidates want to know. */
export function oncePerRead<T>(env: CandidateCheckEnv, question: string, ask: () => T): T {
  let known = answers.get(env);
  if (!known) answers.set(env, (known = new Map()));
  if (!known.has(question)) known.set(question, ask());
  return known.get(question) as T;
}
