// Files that an edit brings into the project beside the design, such as a SPICE model. None replaces what is there.

import { isAbsolute, join } from "node:path";
import { readOrNull } from "../files.js";
import type { NewFile } from "./types.js";
import type { FileWrite } from "./write.js";

/** Adds the writes of the further files that the project lacks, or answers the sentence that refuses them. */
export async function addFiles(root: string, files: readonly NewFile[], writes: FileWrite[]): Promise<string | null> {
  const added = new Map<string, Buffer>();
  for (const { path, data } of files) {
    if (path.split(/[\\/]/).includes("..") || isAbsolute(path)) return `${path}: not a path inside the project`;
    const bytes = Buffer.from(data);
    const there = added.get(path) ?? (await readOrNull(join(root, path)));
    if (there?.equals(bytes)) continue;
    if (there) return `${path} is already in the project with other contents. Nothing was written.`;
    added.set(path, bytes);
    writes.push({ path, data: bytes, expect: null });
  }
  return null;
}
