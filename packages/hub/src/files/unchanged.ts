// Spares reading a file again that its status proves unchanged. That a status is still the same proves nothing within
// one step of the file system's clock, in which a file can be written twice: such a file is read again.

import { stat } from "node:fs/promises";
import { remember } from "../remember.js";

/**
 * Changes whenever the file is written or replaced; null when that was too recently to tell the next write by it.
 * Whoever reads the file takes it first. Links are followed.
 */
export async function stampOf(file: string): Promise<string | null> {
  const now = Date.now();
  const { dev, ino, size, mtimeNs, ctimeNs } = await stat(file, { bigint: true });
  const written = Math.max(Number(mtimeNs), Number(ctimeNs)) / 1e6;
  return written + stepAfter(written) < now ? [dev, ino, size, mtimeNs, ctimeNs].join(" ") : null;
}

/**
 * For how many milliseconds another write may give a file this same time. FAT, as on a USB stick, counts in steps of
 * two seconds, and others by the system's clock, whose steps are shorter than 20 ms.
 */
export const stepAfter = (time: number): number => (time % 1000 === 0 ? 2_000 : 0) + 20;

/** Makes a reader that reads a file anew only when it may have changed, and keeps the results of the last so many. */
export function unlessUnchanged<Result>(
  most: number,
  read: (file: string) => Promise<Result>,
): (file: string) => Promise<Result> {
  const known = new Map<string, { stamp: string; result: Promise<Result> }>();
  return async (file) => {
    // why it has none, the reading tells
    const stamp = await stampOf(file).catch(() => null);
    const last = known.get(file);
    const result = last && last.stamp === stamp ? last.result : read(file);
    if (stamp === null) known.delete(file);
    else remember(known, file, { stamp, result }, most);
    result.catch(() => known.get(file)?.result === result && known.delete(file));
    return result;
  };
}
