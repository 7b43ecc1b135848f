// Finds the files of footprints' 3D models.

import { join, resolve, sep } from "node:path";
import { exists } from "../files.js";
import { expandVars } from "./tables.js";

/** How KiCad 9 names a file that it keeps inside the footprint, symbol or design. */
export const EMBEDDED = /^kicad-embed:\/\//;

/** Whether one of the models is there, in its own format or in the other of KiCad's two. */
export async function modelExists(models: readonly string[], variables: ReadonlyMap<string, string>): Promise<boolean> {
  if (models.some((model) => EMBEDDED.test(model))) return true;
  for (const file of models.flatMap((model) => placesOf(model, variables))) if (await exists(file)) return true;
  return false;
}

/** What is known of a footprint's models. KiCad's own are a package of their own: without it, nothing is. */
export async function modelState(
  models: readonly string[],
  variables: ReadonlyMap<string, string>,
): Promise<"ok" | "missing" | "none" | "unknown"> {
  if (models.length === 0) return "none";
  // A folder that we may not look into holds no model for KiCad either.
  if (await modelExists(models, variables).catch(() => false)) return "ok";
  return (await areNotInstalled(models, variables)) ? "unknown" : "missing";
}

const OWN_FOLDER = /^(?:KICAD\d+_3DMODEL_DIR|KISYS3DMOD)$/;

async function areNotInstalled(models: readonly string[], variables: ReadonlyMap<string, string>): Promise<boolean> {
  const paths = models.map((model) => expandVars(model, variables));
  const folders = [...variables].flatMap(([name, folder]) => (OWN_FOLDER.test(name) ? folder : []));
  const folder = folders.find((each) => paths.every((path) => path?.startsWith(join(each, sep))));
  return folder !== undefined && !(await exists(folder));
}

/**
 * The files that a model may be, in its own format or in the other of KiCad's two. KiCad looks for a relative path
 * beside the project, then among its own models.
 */
export function placesOf(model: string, variables: ReadonlyMap<string, string>): string[] {
  const path = expandVars(model, variables);
  if (path === null) return [];
  const own = [...variables.keys()].findLast((name) => OWN_FOLDER.test(name));
  const folders = [variables.get("KIPRJMOD"), own && variables.get(own)].flatMap((folder) => folder || []);
  const files = (folders.length > 0 ? folders : [""]).map((folder) => resolve(folder, path));
  const inBoth = (file: string) => [file, file.replace(/\.wrl$/i, ".step"), file.replace(/\.step$/i, ".wrl")];
  return [...new Set(files.flatMap(inBoth))];
}
