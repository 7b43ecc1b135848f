// Tells what `git add` would store for files on disk, without asking git for each. Most design files are stored as they
// are, so their ids can be worked out here; where a filter, an encoding or line ends may
// change the bytes, git is asked.

import { join } from "node:path";
import type { Env } from "../env.js";
import { digest } from "../files.js";
import { type Chain, indexName } from "./chains.js";
import { GitError } from "./git.js";
import { gitIn, type HistoryRepo } from "./repository.js";

export interface BlobHasher {
  /** The id of a symbolic link with this target. */
  link(target: string): Promise<string>;
  /** The id of these bytes, read from this path; null when git must hash the file. */
  asIs(data: Uint8Array, path: string): Promise<string | null>;
  /** The ids that git works out from the files themselves. */
  onDisk(paths: readonly string[]): Promise<string[]>;
  /** What the chain's index holds for each file that has not changed since it was staged there; else null. */
  indexed(paths: readonly string[]): Promise<(string | null)[]>;
}

const ATTRIBUTES = ["filter", "ident", "working-tree-encoding", "text", "eol", "crlf"] as const;
type Attributes = Record<(typeof ATTRIBUTES)[number], string>;

/** How git stores a file: unchanged, unchanged if it has no carriage return, or as only git can tell. */
type Storing = "as-is" | "without-cr" | "git";

interface Settings {
  drivers: Set<string>;
  converts: boolean;
}

export async function blobHasher(
  repo: HistoryRepo,
  paths: readonly string[],
  chain: Chain | null,
): Promise<BlobHasher> {
  // An index that never exists: attributes then come from the files in the work tree alone.
  const noIndex = { GIT_INDEX_FILE: join(repo.gitDir, "gavrovesk.no-index") };
  const [format, storing] = await Promise.all([
    gitIn(repo, ["rev-parse", "--show-object-format"]).catch(orNull),
    waysToStore(repo, paths, noIndex),
  ]);
  const algorithm = format?.trim() === "sha256" ? "sha256" : "sha1";
  const hash = (data: Uint8Array) => digest(algorithm, data, `blob ${data.length}\0`);

  return {
    link: (target) => hash(Buffer.from(target)),
    async asIs(data, path) {
      const how = storing.get(path) ?? "git";
      return how === "as-is" || (how === "without-cr" && !data.includes(13)) ? hash(data) : null;
    },
    async onDisk(files) {
      if (files.length === 0) return [];
      const input = files.map((file) => `${stdinPath(repo.prefix + file)}\n`).join("");
      const ids = (await gitIn(repo, ["hash-object", "--stdin-paths"], noIndex, input)).split("\n").slice(0, -1);
      if (ids.length !== files.length)
        throw new Error(`git hash-object answered for ${ids.length} of ${files.length} files.`);
      return ids;
    },
    async indexed(files) {
      if (!chain || files.length === 0) return files.map(() => null);
      const index = { GIT_INDEX_FILE: join(repo.gitDir, indexName(chain)) };
      const staged = await gitIn(repo, ["ls-files", "--stage", "-z"], index);
      const changed = await gitIn(repo, ["diff-files", "-z", "--name-only"], index);
      // a disk may write accents decomposed where git records them composed
      const blobs = new Map<string, string>();
      for (const line of staged.split("\0")) {
        const [, blob, path] = /^\d{6} ([0-9a-f]+) 0\t(.*)$/s.exec(line) ?? [];
        if (blob) blobs.set(path!.normalize("NFC"), blob);
      }
      for (const path of changed.split("\0")) blobs.delete(path.normalize("NFC"));
      return files.map((file) => blobs.get((repo.prefix + file).normalize("NFC")) ?? null);
    },
  };
}

/** How git stores files, and so what a checkout makes of them; what can't be told is left out. */
async function waysToStore(repo: HistoryRepo, paths: readonly string[], env?: Env): Promise<Map<string, Storing>> {
  const storing = new Map<string, Storing>();
  if (paths.length === 0) return storing;
  const named = paths.map((path) => `${repo.prefix}${path}\0`).join("");
  const [attributes, settings] = await Promise.all([
    gitIn(repo, ["check-attr", "-z", "--stdin", ...ATTRIBUTES], env, named).catch(orNull),
    readSettings(repo),
  ]);
  const values = attributes?.split("\0").slice(0, -1) ?? [];
  if (settings && values.length === paths.length * ATTRIBUTES.length * 3)
    for (const [i, path] of paths.entries()) {
      const at = i * ATTRIBUTES.length * 3;
      const own = Object.fromEntries(ATTRIBUTES.map((name, j) => [name, values[at + j * 3 + 2]!])) as Attributes;
      storing.set(path, storingOf(own, settings));
    }
  return storing;
}

/** Those of some paths whose blobs a checkout writes as they are stored. */
export async function storedAsIs(repo: HistoryRepo, paths: readonly string[]): Promise<ReadonlySet<string>> {
  const storing = await waysToStore(repo, paths);
  return new Set(paths.filter((path) => storing.get(path) === "as-is"));
}

/** The settings that change how files are stored; null when they can't be relied on. */
async function readSettings(repo: HistoryRepo): Promise<Settings | null> {
  let text: string;
  try {
    text = await gitIn(repo, ["config", "-z", "--get-regexp", "^(core\\.autocrlf|filter\\..+)$"]);
  } catch (error) {
    if (!(error instanceof GitError)) throw error;
    if (error.code !== 1) return null;
    text = "";
  }
  const settings: Settings = { drivers: new Set(), converts: false };
  for (const entry of text.split("\0")) {
    const end = entry.indexOf("\n");
    const key = end === -1 ? entry : entry.slice(0, end);
    // a key without a value is on
    if (key === "core.autocrlf") settings.converts = end === -1 || !/^(|false|no|off|0+)$/i.test(entry.slice(end + 1));
    else if (key.startsWith("filter.")) settings.drivers.add(key.slice("filter.".length, key.lastIndexOf(".")));
  }
  return settings;
}

function storingOf(own: Attributes, settings: Settings): Storing {
  if (settings.drivers.has(own.filter) || own.ident === "set" || own["working-tree-encoding"] !== "unspecified")
    return "git";
  const crlf = lineEndings(own.crlf);
  const kept = (text: LineEnds) =>
    text === "binary" ||
    (text === "unspecified" &&
      crlf.every(
        (meaning) =>
          meaning === "binary" ||
          (meaning === "unspecified" && own.eol !== "lf" && own.eol !== "crlf" && !settings.converts),
      ));
  return lineEndings(own.text).every(kept) ? "as-is" : "without-cr";
}

type LineEnds = "binary" | "text" | "unspecified";

/**
 * What a `text` or `crlf` value can mean. git prints the value "unset" like an attribute that is unset, and then treats
 * it as none at all; hence two meanings.
 */
function lineEndings(value: string): LineEnds[] {
  if (value === "unset") return ["binary", "unspecified"];
  if (value === "set") return ["text", "unspecified"];
  return value === "auto" || value === "input" ? ["text"] : ["unspecified"];
}

/** A path as a line of `--stdin-paths`. */
function stdinPath(path: string): string {
  if (!path.startsWith('"') && !/[\n\r]/.test(path)) return path;
  return `"${path.replace(/[\\"]/g, "\\$&").replace(/\n/g, "\\n").replace(/\r/g, "\\r")}"`;
}

function orNull(error: unknown): null {
  if (error instanceof GitError) return null;
  throw error;
}
