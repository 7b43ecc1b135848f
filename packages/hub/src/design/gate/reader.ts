// What the write gate reads of the disk: the scripts that a command runs, and which paths are folders.
import { statSync } from "node:fs";
import { resolve } from "node:path";
import { readFileSync } from "../../files.js";
import { fromHome } from "../../paths.js";
import type { ShellOptions } from "./command.js";
import { hostPath } from "./paths.js";

/** Longer files are no scripts, and reading them would hold up the hub. */
const MAX_SCRIPT = 1 << 20;

/** @param root the project's root, from which relative paths count */
export function projectFiles(root: string): ShellOptions & { root: string } {
  const places = (path: string): string[] => {
    const named = fromHome(path);
    return [...new Set([hostPath(named), named])].map((place) => resolve(root, place));
  };
  const first = <T>(path: string, look: (place: string) => T | undefined): T | undefined => {
    for (const place of places(path)) {
      try {
        const found = look(place);
        if (found !== undefined) return found;
      } catch {
        // Not there, or not for us: the gate then expects the worst.
      }
    }
    return undefined;
  };
  return {
    root,
    read: remembered((path) => first(path, (place) => readFileSync(place, "utf8", MAX_SCRIPT))),
    isFolder: remembered((path) => first(path, (place) => statSync(place).isDirectory() || undefined) ?? false),
  };
}

/** Asks only once for each path: a long script names the same ones again and again. */
export function remembered<T>(ask: (path: string) => T): (path: string) => T {
  const answers = new Map<string, T>();
  return (path) => {
    if (!answers.has(path)) answers.set(path, ask(path));
    return answers.get(path)!;
  };
}
