// Finds the files of footprints' 3D models.

import { exists } from "../files.js";
import { expandVars } from "./tables.js";

/** Whether one of the models is there, in its own format or in the other of KiCad's two. */
export async function modelExists(models: readonly string[], variables: ReadonlyMap<string, string>): Promise<boolean> {
  for (const model of models) {
    const path = expandVars(model, variables);
    if (path === null) continue;
    for (const file of new Set([path, path.replace(/\.wrl$/i, ".step"), path.replace(/\.step$/i, ".wrl")]))
      if (await exists(file)) return true;
  }
  return false;
}
