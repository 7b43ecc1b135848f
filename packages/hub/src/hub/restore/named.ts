// Files that a design names and its history does not record: SPICE models, drawing sheets, datasheets, and 3D models
// but for STEP files whose ending is in small letters. A revision is incomplete without them.

import { readdir } from "node:fs/promises";
import { basename, join, posix } from "node:path";
import { readFile } from "../../files.js";
import { SKIP_DIR } from "../../kicad/designs.js";
import { inThread } from "../thread.js";

const MODEL = /\.(?:lib|mod|sub|cir|ckt|spi?|spice|mdl|model|inc|ibs|txt)$/i;
const DRAWN = /\.(?:kicad_wks|wbk|pdf|wrl|wrz|x3d|igs|iges|step|stp|stpz|gz)$/i;
const DESIGN = /\.kicad_(?:sch|pcb|pro|sym|mod)$/;

/** The files of a project folder that a version of its design names, itself or through a model, and does not hold. */
export const namedFiles = (root: string, version: string): Promise<string[]> =>
  inThread(import.meta.url, findNamed, [root, version]);

/** Threads call it: to look for a hundred datasheets in a board of 70 MB takes seconds. */
export async function findNamed(root: string, version: string): Promise<string[]> {
  const held = new Set(await filesBelow(version));
  let unnamed = (await filesBelow(root)).filter((path) => (MODEL.test(path) || DRAWN.test(path)) && !held.has(path));
  const named: string[] = [];
  const texts = [...held].filter((path) => DESIGN.test(path)).map((path) => join(version, path));
  // Models name further ones, so the list grows while it is read.
  for (const file of texts) {
    if (unnamed.length === 0) break;
    const text = await readFile(file, "utf8");
    const found = unnamed.filter((path) => text.includes(basename(path)));
    unnamed = unnamed.filter((path) => !found.includes(path));
    named.push(...found);
    texts.push(...found.filter((path) => MODEL.test(path)).map((path) => join(root, path)));
  }
  return named;
}

/** Plain files only: a link may lead anywhere. */
async function filesBelow(root: string, folder = ""): Promise<string[]> {
  const entries = await readdir(join(root, folder), { withFileTypes: true });
  const found = entries.map(async (entry) => {
    const path = posix.join(folder, entry.name);
    if (entry.isDirectory()) return SKIP_DIR.test(entry.name) ? [] : filesBelow(root, path);
    return entry.isFile() ? [path] : [];
  });
  return (await Promise.all(found)).flat();
}
