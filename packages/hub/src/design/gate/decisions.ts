// What each chat mode refuses of an agent's own file edits and shell commands. Whatever the mode, the project's documents
// change only through the design tools and its history not at all; a Plan chat writes nothing in the project, a Staged
// chat no design file. A decision that has words answers those that the hub's refusal quotes, or null.
import {
  documentNamed,
  inHistory,
  inVeskFolder,
  isDesignFile,
  namesDesignFile,
  takesVeskDocuments,
  VESK_FOLDER,
  type Within,
} from "./paths.js";
import type { ShellWrites } from "./writes.js";

/** A path as the project names it, with what writes it. */
interface Entry {
  path: string;
  by: string | undefined;
}

function entries(paths: readonly string[], within: Within, by?: ReadonlyMap<string, string>): Entry[] {
  return paths.flatMap((path) =>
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
    entries(shell.folders, within).some(({ path }) => inVeskFolder(path)) ||
    shell.veskDocuments !== null;
  return taken ? VESK_FOLDER : null;
}

/** Whether the project's private history would be written or removed: nothing could take that back. */
export function historyHit(writes: readonly string[], shell: ShellWrites | null, within: Within): boolean {
  const named = shell ? [shell.files, shell.folders, shell.removed, ...shell.unlisted.map(({ paths }) => paths)] : [];
  return entries([writes, ...named].flat(), within).some(({ path }) => inHistory(path));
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

/** What a Staged chat refuses: writing design files past the draft. */
export function reviewHit(writes: readonly string[], shell: ShellWrites | null, within: Within): string | null {
  const file =
    entries(writes, within).find(({ path }) => isDesignFile(path)) ??
    entries(shell?.files ?? [], within).find(({ path }) => namesDesignFile(path));
  if (file) return `writing ${file.path} directly`;
  if (!shell) return null;
  if (shell.wholesale !== null) return `${shell.wholesale}, which can rewrite design files`;
  const [folder] = entries(shell.folders, within, shell.by);
  return folder ? `${folder.by ?? "a command"} into ${placeOf(folder.path)}, which can write design files` : null;
}
