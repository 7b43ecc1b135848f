// Which files of a project the history records, and how git is told.

import type { Stats } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";
import type { FileChange } from "@gavrovesk/protocol/state";
import { readTextOrNull } from "../files.js";

export const DESIGN_PATTERNS = [
  "*.kicad_pcb",
  "*.kicad_sch",
  "*.kicad_pro",
  "*.kicad_sym",
  "*.kicad_mod",
  "*.kicad_dru",
  "fp-lib-table",
  "sym-lib-table",
  // Their makers write these endings in capitals as well.
  "*.[sS][tT][eE][pP]",
  "*.[sS][tT][pP]",
];

/** KiCad's backups, autosaves and locks, the product's own folder, and packages of other tools. */
export const EXCLUDES = ["**/*-backups/**", "**/_autosave-*", ".gavrovesk/**", "**/node_modules/**", "**/*.lck"];

/** What the person leaves out of the history, as globs relative to the project folder. */
export async function userExcludes(root: string): Promise<string[]> {
  const text = (await readTextOrNull(join(root, ".gavrovesk", "history-exclude"))) ?? "";
  return text
    .split("\n")
    .map((line) => line.replace(/#.*/s, "").trim())
    .filter((line) => line !== "" && !line.startsWith(":") && !line.includes(".."))
    .map((line) => (line.includes("/") ? line.replace(/^\//, "") : `**/${line}`))
    .filter((glob) => glob !== "");
}

/** The git pathspecs that select a project's design files. */
export function pathspecs(prefix: string, extra: readonly string[]): string[] {
  const folder = literal(prefix);
  return [
    ...DESIGN_PATTERNS.map((pattern) => `:(glob)${folder}**/${pattern}`),
    ...[...EXCLUDES, ...extra].map((glob) => `:(glob,exclude)${folder}${glob}`),
  ];
}

/** The pathspecs of everything that the globs name. */
export function globspecs(prefix: string, globs: readonly string[]): string[] {
  return globs.map((glob) => `:(glob)${literal(prefix)}${glob}`);
}

/** A folder may be called "Board [rev B]", which a glob reads as a set of letters. */
function literal(path: string): string {
  return path.replace(/[[*?]/g, "[$&]").replace(/\\/g, "\\\\");
}

/** The paths that lie below a symbolic link; git refuses to record those. */
export async function beyondLinks(folder: string, paths: readonly string[]): Promise<string[]> {
  const links = new Map<string, boolean>();
  const isLink = async (path: string) => {
    let answer = links.get(path);
    if (answer === undefined) {
      const stat: Stats | null = await lstat(join(folder, path)).catch(() => null);
      links.set(path, (answer = stat?.isSymbolicLink() ?? false));
    }
    return answer;
  };
  const beyond: string[] = [];
  for (const path of paths) {
    for (let end = path.indexOf("/"); end !== -1; end = path.indexOf("/", end + 1)) {
      if (!(await isLink(path.slice(0, end)))) continue;
      beyond.push(path);
      break;
    }
  }
  return beyond;
}

/**
 * Fails where git would wait for ever: it reads these in every folder that it records, and follows no link for them.
 */
export async function requireNoPipes(folder: string, paths: Iterable<string>): Promise<void> {
  const folders = new Set([""]);
  for (const path of paths)
    for (let end = path.indexOf("/"); end !== -1; end = path.indexOf("/", end + 1)) folders.add(path.slice(0, end + 1));
  for (const place of folders)
    for (const name of [".gitattributes", ".gitignore"]) {
      const found: Stats | null = await lstat(join(folder, place, name)).catch(() => null);
      if (found?.isFIFO()) throw new Error(`${join(folder, place, name)} is a pipe, so git can’t record the design.`);
    }
}

/** The files whose name on disk differs from the recorded one only in letter case. */
export async function caseRenames(folder: string, paths: readonly string[]): Promise<{ from: string; to: string }[]> {
  const listings = new Map<string, { names: Set<string>; lower: Map<string, string> }>();
  const list = async (path: string) => {
    let listing = listings.get(path);
    if (!listing) {
      const names = await readdir(join(folder, path)).catch(() => []);
      listing = { names: new Set(names), lower: new Map() };
      for (const name of names) if (!listing.lower.has(name.toLowerCase())) listing.lower.set(name.toLowerCase(), name);
      listings.set(path, listing);
    }
    return listing;
  };
  const renames: { from: string; to: string }[] = [];
  for (const path of paths) {
    const end = path.lastIndexOf("/") + 1;
    const name = path.slice(end);
    const { names, lower } = await list(path.slice(0, end));
    if (names.has(name)) continue;
    const now = lower.get(name.toLowerCase());
    if (now !== undefined) renames.push({ from: path, to: path.slice(0, end) + now });
  }
  return renames;
}

/** Reads git's `--name-status -z` output; paths under the prefix lose it. */
export function parseNameStatus(out: string, prefix: string): FileChange[] {
  const fields = out.split("\0").filter((field) => field !== "");
  const changes: FileChange[] = [];
  for (let i = 0; i + 1 < fields.length; i += 2) {
    const status = fields[i]![0];
    const path = fields[i + 1]!;
    if (status === "A" || status === "M" || status === "D")
      changes.push({ status, path: path.startsWith(prefix) ? path.slice(prefix.length) : path });
  }
  return changes;
}
