// The drawing sheet, or title block, that a project names for its boards or its schematics.

import { dirname, join, resolve } from "node:path";
import { recordOf } from "@gavrovesk/protocol/json";
import { readTextOrNull } from "../files.js";
import { expandVars, kicadVariables } from "../library/tables/read.js";
import type { ProjectFile } from "./project.js";
import type { Kicad } from "./register.js";

/** Its text; empty where KiCad draws its own. */
export async function drawingSheet(
  kicad: Kicad | null,
  root: string,
  pro: string,
  project: ProjectFile,
  of: "pcbnew" | "schematic",
): Promise<string> {
  const name = recordOf(recordOf(project)[of]).page_layout_descr_file;
  if (typeof name !== "string" || name === "") return "";
  const folder = dirname(join(root, pro));
  const file = expandVars(name, await kicadVariables(kicad, folder));
  return (file !== null && (await readTextOrNull(resolve(folder, file)))) || "";
}
