// Finds a candidate's symbol and footprint as KiCad would for this design: by its library tables, never by the index.
// What no library has may still be known from an earlier board, or have been made here.

import { basename, join } from "node:path";
import type { Availability } from "@gavrovesk/protocol/brief/status";
import { splitId } from "@gavrovesk/protocol/kicad/libid";
import { stampOf } from "../../files.js";
import type { MadeFiles } from "../../hub/types.js";
import { type LibTableEntry, readLibTables } from "../../library/tables.js";
import { KeptThread } from "../../threads.js";
import { type CandidateCheckEnv, oncePerRead } from "./env.js";
import {
  type FootprintShape,
  footprintShape,
  NO_SHAPE,
  readFootprintShape,
  readSymbolShape,
  SHAPES,
  symbolPinNumbers,
  symbolShape,
} from "./shapes.js";

export interface FoundSymbol {
  state: Availability;
  id: string | null;
  numbers: string[] | null;
  /** The default footprint of an installed symbol, and its footprint filters. */
  footprint?: string;
  fpFilters?: string;
  /** Of one in a library. */
  datasheet?: string;
}

export interface FoundFootprint extends FootprintShape {
  state: Availability;
  id: string | null;
}

export async function symbolOf(
  env: CandidateCheckEnv,
  id: string | null,
  made: MadeFiles | null = null,
): Promise<FoundSymbol> {
  if (id !== null) {
    const [nickname, name] = splitId(id);
    const library = await libraryOf(env, "symbol", nickname);
    const shape = library?.path ? await shapeIn(env, library.path, name, symbolShapeIn) : null;
    if (library?.state === "project")
      return { state: shape ? "project" : "missing", id, numbers: shape?.numbers ?? null, datasheet: shape?.datasheet };
    if (shape) return { state: "installed", id, ...shape };
    const copy = env.index?.usedSymbolFor(id);
    if (copy) return { state: "past-board", id, numbers: symbolPinNumbers([copy.text]) };
  }
  if (made?.symbol) return { state: "made", id: made.symbol.id, numbers: symbolPinNumbers([made.symbol.text]) };
  return { state: id === null ? "unset" : "missing", id, numbers: null };
}

export async function footprintOf(
  env: CandidateCheckEnv,
  given: string | null,
  made: MadeFiles | null = null,
): Promise<FoundFootprint> {
  const fromText = (state: Availability, id: string, text: string) => ({
    state,
    id,
    ...footprintShape(text, splitId(id)[1]),
  });
  // A made part without a footprint of its own names one of a library.
  const id = given ?? (made?.footprint.text === null ? made.footprint.id : null);
  if (id !== null) {
    const [nickname, name] = splitId(id);
    const library = await libraryOf(env, "footprint", nickname);
    const file = library?.path && basename(name) === name && join(library.path, `${name}.kicad_mod`);
    const shape = file ? await shapeIn(env, file, name, footprintShapeIn) : null;
    if (library && shape) return { state: library.state, id, ...shape };
    if (library?.state === "project") return { state: "missing", id, ...NO_SHAPE };
    const [copy] = env.index?.usedFootprints(id) ?? [];
    if (copy) return fromText("past-board", id, copy.text);
  }
  if (made?.footprint.text) return fromText("made", made.footprint.id, made.footprint.text);
  return { state: id === null ? "unset" : "missing", id, ...NO_SHAPE };
}

/** A nickname of the project's own table hides an installed one. The path is null for a library that can't be used. */
export async function libraryOf(env: CandidateCheckEnv, kind: LibTableEntry["kind"], nickname: string) {
  for (const state of ["project", "installed"] as const) {
    const read = () => (state === "project" ? readLibTables(env.kicad, env.folder, false) : readLibTables(env.kicad));
    const entry = (await oncePerRead(env, `tables ${state}`, read)).find(
      (each) => each.kind === kind && each.nickname === nickname,
    );
    if (entry) return { state, path: entry.status === "ok" ? entry.path : null };
  }
  return null;
}

/** A library of symbols may have ten megabytes, and a Brief is read after every change. */
const thread = new KeptThread({ idleMs: 30_000 });
const shapes = new Map<string, unknown>();
const MOST_SHAPES = 5000;

/** Where the index has the file as it is now, only the symbol's own text is read. */
async function symbolShapeIn(file: string, name: string, { index }: CandidateCheckEnv) {
  const cut = await index?.cutSymbol?.(file, name);
  return cut === undefined
    ? thread.call(SHAPES, readSymbolShape, [file, name])
    : thread.call(SHAPES, symbolShape, [cut]);
}

const footprintShapeIn = (file: string, name: string) => thread.call(SHAPES, readFootprintShape, [file, name]);

/**
 * Reads a shape again only when its file has changed. Null also for a file that can't be read: nor can KiCad read it.
 */
async function shapeIn<Shape>(
  env: CandidateCheckEnv,
  file: string,
  name: string,
  read: (file: string, name: string, env: CandidateCheckEnv) => Promise<Shape | null>,
): Promise<Shape | null> {
  const stamp = await oncePerRead(env, `file ${file}`, () => stampOf(file).catch(() => undefined));
  if (stamp === undefined) return null;
  const key = [file, name, stamp].join("\0");
  if (shapes.has(key)) return shapes.get(key) as Shape | null;
  const shape = await read(file, name, env).catch(() => undefined);
  if (shapes.size >= MOST_SHAPES) shapes.clear();
  if (shape !== undefined && stamp !== null) shapes.set(key, shape);
  return shape ?? null;
}
