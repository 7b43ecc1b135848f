// What a run was made from: its setup, and the model files that its summary keeps. Whether they and the
// schematic are still the same.

import { join, relative, resolve, sep } from "node:path";
import { recordOf, stableJson } from "@gavrovesk/protocol/json";
import type { SimRunSummary } from "@gavrovesk/protocol/wire/sim";
import { hashFile, sha256 } from "../files.js";
import { canonical, relativeIn } from "../paths.js";
import { shortHash } from "./cache.js";
import { drafted, type Inlined, type ModelPlaces } from "./spice/includes.js";

type Models = NonNullable<SimRunSummary["models"]>;

/** Hashes as they are now; null where one is not known. */
export interface SourcesNow {
  schematic: string | null;
  models(of: Models | undefined): Promise<string | null>;
  /** What a bench takes from the schematic now. `of` are the models of the result that is asked about. */
  reads(benchId: string, of: Models | undefined): Promise<string | null>;
}

/** What a bench's run and a thermal result keep of the schematic. */
interface OfSchematic {
  schematicSha?: string | null;
  reads?: string | undefined;
  models?: Models | undefined;
}

/** A setup of any kind, as far as its revision matters here. */
type Revised = { rev: number };

/** A hash of what a setup's result hangs on, whoever wrote it and when. */
export function setupSha(setup: Revised): string {
  const { id: _id, name: _name, notes: _notes, rev: _rev, at: _at, by: _by, ...content } = recordOf(setup);
  const counted = JSON.stringify(content, (key, value) => (SUBJECTS.has(key) ? undefined : value));
  return shortHash(stableJson(JSON.parse(counted)));
}

/** What a check or a part's watts were given for changes no result. */
const SUBJECTS: ReadonlySet<string> = new Set(["need", "part"]);

/** Whether a setup says what it did at that revision, whose hash earlier results lack. */
export const isAsIn = (setup: Revised, rev: number | null, sha: string | undefined): boolean =>
  setup.rev === rev || setupSha(setup) === sha;

/**
 * The schematic's hash to hold a bench's result against: the result's own where only that has changed
 * which the bench doesn't read.
 */
export async function schematicFor(
  benchId: string,
  { schematicSha, reads, models }: OfSchematic,
  now: SourcesNow,
): Promise<string | null> {
  if (!schematicSha || !reads || !schematicDiffers(now.schematic, schematicSha)) return now.schematic;
  return (await now.reads(benchId, models)) === reads ? schematicSha : now.schematic;
}

/** A file of a chat's draft is named as the project will have it. */
export function modelsOf(files: Inlined["files"], { base, draft }: ModelPlaces): Models {
  const draftRoot = draft && canonical(draft.root);
  const nameOf = (path: string) => {
    const inside = draft && relativeIn(draftRoot!, path);
    return relative(canonical(base), inside ? join(canonical(draft.of), inside) : path).replaceAll(sep, "/");
  };
  return { files: files.map(({ path }) => nameOf(path)), sha: shaOver(files.map(({ sha }) => sha)) };
}

/** Those that a run would have been made from, which need not be there. */
export async function filesNow(paths: readonly string[], places: ModelPlaces): Promise<Inlined["files"]> {
  const unique = [...new Set(paths.map((path) => canonical(resolve(places.base, path))))];
  return Promise.all(unique.map(async (path) => ({ path, sha: await shaNow(path, places) })));
}

/** The hash over the same files as they are now. */
export async function modelsNow({ files }: Models, places: ModelPlaces): Promise<string> {
  return shaOver(await Promise.all(files.map((name) => shaNow(resolve(places.base, name), places))));
}

/** Whether a schematic is another than it was. The hash of earlier results has no settings behind a dot. */
export function schematicDiffers(now: string | null, then: string | null | undefined): boolean {
  if (!now || !then) return false;
  return then.includes(".") ? now !== then : now.split(".")[0] !== then;
}

const shaNow = async (path: string, places: ModelPlaces) => hashFile(await drafted(path, places)).catch(() => "none");

const shaOver = (hashes: readonly string[]) => sha256(hashes.join());
