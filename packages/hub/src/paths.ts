// Compares files and folders by their real paths: links resolved, in the spelling that the disk holds, and without
// regard to letter case where the disk ignores it.

import { lstatSync, realpathSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from "node:path";

/**
 * A file's name for comparing: macOS writes names decomposed where git has them composed, and
 * letter case may be corrected.
 */
export const folded = (path: string): string => path.normalize("NFC").toLowerCase();

/** A path as a person or a shell writes it, with "~" for the home folder. */
export const fromHome = (path: string): string => path.replace(/^~(?=[/\\]|$)/, () => homedir());

/** The real path of the nearest existing folder, with the names below it as given. */
export function canonical(path: string): string {
  const absolute = resolve(path);
  const missing: string[] = [];
  for (let at = absolute; ; at = dirname(at)) {
    try {
      return join(realpathSync.native(at), ...missing);
    } catch {
      if (dirname(at) === at) return absolute;
      missing.unshift(basename(at));
    }
  }
}

const caseCache = new Map<string, boolean>();

/** Whether the disk that holds an existing folder ignores letter case. */
export function ignoresCase(folder: string): boolean {
  let answer = caseCache.get(folder);
  if (answer === undefined) caseCache.set(folder, (answer = findsSwapped(folder)));
  return answer;
}

function findsSwapped(folder: string): boolean {
  for (let at = resolve(folder); dirname(at) !== at; at = dirname(at)) {
    const name = basename(at);
    const swapped = Array.from(name, (c) => (c === c.toLowerCase() ? c.toUpperCase() : c.toLowerCase())).join("");
    if (swapped === name) continue;
    try {
      const a = statSync(at, { bigint: true });
      const b = statSync(join(dirname(at), swapped), { bigint: true });
      return a.dev === b.dev && a.ino === b.ino;
    } catch {
      return false;
    }
  }
  return process.platform === "win32";
}

/** Where a file lies in a root, both given by their real paths: "" for the root itself, null outside it. */
export function relativeIn(root: string, file: string): string | null {
  const plain = ignoresCase(root) ? folded : (path: string) => path;
  const way = relative(plain(root), plain(file));
  if (way === "") return "";
  if (way === ".." || way.startsWith(`..${sep}`) || isAbsolute(way)) return null;
  // the file's own spelling, whatever was compared
  return resolve(file).split(sep).slice(-way.split(sep).length).join("/");
}

/** Whether two paths name the same file or folder. */
export function samePath(a: string, b: string): boolean {
  return relativeIn(canonical(a), canonical(b)) === "";
}

/**
 * Tells a folder from every other one: a new name or place on its disk leaves it as it is, a copy has another. A later
 * folder may get the number of one that was deleted, but not its birth. Null where the disk keeps none.
 */
export function folderId(path: string): string | null {
  const { ino, birthtimeNs } = statSync(path, { bigint: true });
  return birthtimeNs > 0n ? `${ino}-${birthtimeNs}` : null;
}

/** The real path of a file that is about to be written; a link at the name itself stays where it is. */
export function canonicalTarget(path: string): string {
  const absolute = resolve(path);
  return isLink(absolute) ? join(canonical(dirname(absolute)), basename(absolute)) : canonical(absolute);
}

function isLink(path: string): boolean {
  try {
    return lstatSync(path).isSymbolicLink();
  } catch {
    return false;
  }
}
