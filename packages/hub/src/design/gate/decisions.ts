// What each chat mode refuses of an agent's own file edits and shell commands. Whatever the mode, the project's
// documents change only through the design tools and its history not at all; a Plan chat writes nothing in the project,
// a Staged chat no design file. A decision that has words answers those that the hub's refusal quotes, or null.
import {
  braces,
  DESIGN_SAMPLES,
  documentNamed,
  HISTORY_FOLDER,
  holds,
  isDesignFile,
  lastName,
  liesIn,
  namesDesignFile,
  takes,
  takesVeskDocuments,
  VARIABLES,
  VESK_DOCUMENTS,
  VESK_FOLDER,
  type Within,
} from "./paths.js";
import { type Deed, finds, type Search } from "./search.js";
import type { ShellWrites } from "./writes.js";

/** A path as the project names it, with what writes it. */
interface Entry {
  path: string;
  by: string | undefined;
}

function entries(paths: readonly string[], within: Within, by?: ReadonlyMap<string, string>): Entry[] {
  return [...new Set(paths)].flatMap((path) =>
    [within(path), within.alt?.(path)]
      .filter((reading) => reading !== null && reading !== undefined)
      .map((reading) => ({ path: reading, by: by?.get(path) })),
  );
}

const filesWritten = (writes: readonly string[], shell: ShellWrites | null, within: Within): Entry[] => [
  ...entries(writes, within),
  ...entries(shell?.files ?? [], within, shell?.by),
];

/**
 * The project's document that would change, or its folder.
 * @param writes the paths that a file tool would write
 * @param shell what the call's command would write, when it runs one
 */
export function veskDocumentHit(writes: readonly string[], shell: ShellWrites | null, within: Within): string | null {
  for (const { path } of filesWritten(writes, shell, within)) {
    const document = documentNamed(path);
    if (document) return document;
  }
  if (!shell) return null;
  const taken =
    entries(shell.removed, within).some(({ path }) => takesVeskDocuments(path)) ||
    entries(shell.folders, within).some(({ path }) => liesIn(path, VESK_FOLDER)) ||
    shell.veskDocuments !== null;
  return taken ? VESK_FOLDER : null;
}

/** A git folder with versions of the design. */
export interface HistoryPlace {
  /** As the folder that `within` tells about names it. */
  path: string;
  within: Within;
  /** The person's own, in which they may change what is theirs. */
  own: boolean;
  /** Whether searches find the files in it. */
  listed: boolean;
}

export const privateHistory = (within: Within): HistoryPlace => ({
  path: HISTORY_FOLDER,
  within,
  own: false,
  listed: true,
});

const DIGITS = [..."0123456789abcdef"];
/** Names of every kind that git gives its files. */
const GIT_FILES = [
  ...["HEAD", "config", "index", "packed-refs", "refs/gavrovesk/threads/1/steps", "refs/heads/main"],
  ...["pack", "idx", "rev"].map((ending) => `objects/pack/pack-${DIGITS.join("")}.${ending}`),
  ...DIGITS.map((digit) => `objects/3b/${digit}${DIGITS.join("")}`),
];
/** Without these a version can't be found or read. */
const VITAL = ["HEAD", "objects", "packed-refs", "refs/gavrovesk"];

/** The history that would be damaged by name, which nothing could take back. */
export function historyHit(
  writes: readonly string[],
  shell: ShellWrites | null,
  places: readonly HistoryPlace[],
): string | null {
  const removed = shell?.removed ?? [];
  const named = shell ? [shell.files, shell.folders, removed, ...shell.unlisted.map(({ paths }) => paths)].flat() : [];
  const hit = ({ path, within, own }: HistoryPlace) => {
    if (!own) return entries([...writes, ...named], within).some((entry) => liesIn(entry.path, path));
    const vital = VITAL.map((name) => `${path}/${name}`);
    return entries(removed, within).some((entry) =>
      vital.some((file) => takes(entry.path, file) || liesIn(entry.path, file)),
    );
  };
  return places.find(hit)?.path ?? null;
}

/** The first command whose search comes across one of some files. */
function unseenHit(
  shell: ShellWrites,
  within: Within,
  filesOf: (search: Search, from: string, deed: Deed) => readonly string[],
): string | undefined {
  return shell.unseen.find(({ searches, deed }) =>
    searches?.some((search) =>
      entries(search.from, within).some(({ path }) =>
        filesOf(search, path, deed).some((file) => finds(search, path, file, deed)),
      ),
    ),
  )?.what;
}

/**
 * What changes the files that a search finds, where the search comes across the design's history or the project's
 * documents, and the place.
 * @param documents those that there are
 */
export function searchHit(
  shell: ShellWrites,
  within: Within,
  places: readonly HistoryPlace[],
  documents: readonly string[] = VESK_DOCUMENTS,
): { what: string; path: string } | null {
  for (const { path, within: inPlace, listed } of places) {
    const files = GIT_FILES.map((name) => `${path}/${name}`);
    // what can't be listed can still be moved away as a whole
    const what = unseenHit(shell, inPlace, (_, __, deed) => (listed ? files : deed === "moves" ? [path] : []));
    if (what !== undefined) return { what, path };
  }
  const what = unseenHit(shell, within, () => documents);
  return what === undefined ? null : { what, path: VESK_FOLDER };
}

/** A name that code puts together, such as f"{folder}/{part}.kicad_sch" or folder + "/amp.kicad_pcb". */
function puzzled(path: string): string | null {
  const pattern = path.replace(/\{[^{}/]*\}|%\w/g, "*").replace(VARIABLES, "*");
  const name = lastName(pattern);
  return namesDesignFile(name) && (pattern !== path || pattern === `/${name}`) ? name : null;
}

/** Whether a call writes a file, or is a command that may write any and only mentions it. */
export type Naming = "writes" | "mentions";

/** What a command writes, without the folders in which it only puts other files than the design's. */
function rewritten({ files, exports }: ShellWrites): string[] {
  const left = [...exports];
  return files.filter((path) => {
    const at = left.indexOf(path);
    if (at >= 0) left.splice(at, 1);
    return at < 0 || namesDesignFile(path);
  });
}

/**
 * Tells how a call names a file, also as what a search is to find; null when it names nothing in the project.
 * @param command the call's command
 */
export function namedFiles(
  writes: readonly string[],
  shell: ShellWrites | null,
  within: Within,
  command = "",
): ((path: string) => Naming | null) | null {
  const wordsOf = (entries: readonly Entry[]) => entries.flatMap(({ path }) => braces(path));
  const named = entries([...writes, ...(shell ? [...rewritten(shell), ...shell.removed] : [])], within);
  const mentioned = (shell?.unlisted ?? [])
    .flatMap(({ paths }) => paths)
    // KiCad's Python saves the project's settings with a board
    .flatMap((path) => (path.endsWith(".kicad_pcb") ? [path, path.replace(/pcb$/, "pro")] : [path]));
  const written = wordsOf(named);
  const words = wordsOf([
    ...entries(mentioned, within).filter(({ path }) => path !== "."),
    ...entries(shell?.folders ?? [], within),
  ]);
  const names = mentioned.map(puzzled).filter((name) => name !== null);
  // in a variable, or in a loop over a pattern
  if (shell?.unlisted.some(({ paths }) => paths.every((path) => path === ".")))
    names.push(
      ...command
        .split(/[\s"'`=;|&()<>]+/)
        .filter(namesDesignFile)
        .map(lastName),
    );
  if (written.length + words.length + names.length === 0 && !shell?.unseen.some(({ searches }) => searches))
    return null;
  const isIn = (words: readonly string[], path: string) => words.some((word) => word === "." || holds(word, path));
  return (path) => {
    const writes = isIn(written, path) || (shell !== null && unseenHit(shell, within, () => [path]) !== undefined);
    if (writes) return "writes";
    const mentions = isIn(words, path) || names.some((name) => holds(name, lastName(path)));
    if (!mentions) return null;
    return shell?.wholesale ? "writes" : "mentions";
  };
}

const placeOf = (path: string): string => (path === "." ? "the project folder" : path);

/** What a Plan chat refuses: anything that may write in the project. */
export function planHit(writes: readonly string[], shell: ShellWrites | null, within: Within): string | null {
  const [file] = filesWritten(writes, shell, within);
  if (file) return `writing ${file.path}${file.by ? ` with ${file.by}` : ""}`;
  if (!shell) return null;
  const [folder] = entries(shell.folders, within, shell.by);
  if (folder) return `writing into ${placeOf(folder.path)} with ${folder.by ?? "a command"}`;
  if (shell.wholesale !== null) return `${shell.wholesale}, which can rewrite files,`;
  for (const { what, paths } of shell.unlisted) {
    if (paths.length === 0) return `${what}, which may write in the project folder,`;
    const [named] = entries(paths, within);
    if (named) return `${what} (it names ${named.path})`;
  }
  return null;
}

/** Names of design files, with some that fit each of these patterns when any can. */
function designsLike(patterns: readonly string[]): string[] {
  const stems = ["", "x", ...patterns.map((pattern) => pattern.replace(/[*?]/g, "x"))];
  return stems.flatMap((stem) => [stem, ...DESIGN_SAMPLES.map((sample) => stem + sample)]).filter(isDesignFile);
}

/** What a Staged chat refuses: writing design files past the draft. */
export function reviewHit(writes: readonly string[], shell: ShellWrites | null, within: Within): string | null {
  const file =
    entries(writes, within).find(({ path }) => isDesignFile(path)) ??
    entries(shell?.files ?? [], within).find(({ path }) => namesDesignFile(path));
  if (file) return `writing ${file.path} directly`;
  if (!shell) return null;
  const what =
    shell.wholesale ??
    unseenHit(shell, within, ({ names }, from) =>
      designsLike(names).map((name) => (from === "." ? name : `${from}/${name}`)),
    );
  if (what) return `${what}, which can rewrite design files`;
  const [folder] = entries(shell.folders, within, shell.by);
  return folder ? `${folder.by ?? "a command"} into ${placeOf(folder.path)}, which can write design files` : null;
}
