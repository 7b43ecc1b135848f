// What each write of a target's order files into the project answered, and what the files were made for: the last one
// into each folder. It is kept in the hub's home, and counts only while the files in the project are still those.

import { rm } from "node:fs/promises";
import { join } from "node:path";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { FabFinding, OrderFilesResult, OrderTarget, OutputSettings } from "@gavrovesk/protocol/wire/fab";
import { hashFile, nullIfMissing, readJsonOrNull, replacePrivate } from "../../files.js";
import { type Fab, fabOf } from "../registry.js";
import type { OrderReading } from "./jobs.js";

export interface WrittenOrder {
  /** But for `compared`. */
  answer: OrderFilesResult;
  /** What was found by the schematic as it was then. */
  compared?: FabFinding[];
  /** Its id. */
  fab: string;
  /** The panel build that was plotted. */
  buildId: string | null;
  /** The hash of the board's files, for a panel of those that it was built from. */
  sourceSha: string;
  /** The hashes of the zip, the BOM and the placements, by their paths in the project. */
  files: Record<string, string>;
  // Older versions kept none of these.
  /** The hash of the files of the board that was plotted. */
  plottedSha?: string;
  /** The hash of what their parts are bought by. */
  boughtSha?: string;
  /** For bare boards, whose findings ask for less. */
  bare?: boolean;
  /** The hash of the board's files when a saved panel was plotted, which may have been of older ones. */
  boardSha?: string | null | undefined;
  /** What was to be left off and turned, by the settings. */
  chosen?: string;
  /** The plugin's table by which parts were turned. */
  table?: OrderReading["table"];
  /** The hashes of all files by their paths, also of those that earlier writes left in other folders. */
  ours?: Record<string, string>;
  /** What earlier writes left in other folders, the latest first. */
  elsewhere?: WrittenOrder[];
  /** Some of the files are still those of the write before. */
  cutOff?: true;
}

/** What would be written now. */
export interface OrderNow {
  fab: Fab;
  bare: boolean;
  sourceSha: string | null;
  /** Null for a panel that keeps its own part numbers, since the board has changed. */
  boughtSha: string | null;
  /** Null unless the panel that is saved would be plotted. */
  plottedSha: string | null;
  /** That of the panel. */
  buildId: string | null;
  chosen: string;
  /** The hash of the plugin's table for the same KiCad. */
  table: string | null;
}

/** `refs` are the board's: to leave off a part that it lacks changes nothing. */
export const chosenIn = ({ leaveOff, rotations }: OutputSettings, refs: readonly string[]): string =>
  JSON.stringify([
    leaveOff.filter((ref) => refs.includes(ref)),
    Object.entries(rotations).sort(([a], [b]) => naturalOrder(a, b)),
  ]);

const place = (dataDir: string, projectId: string, target: OrderTarget) =>
  join(dataDir, "cache", "fab", projectId, `${target}.json`);

export const keepWritten = (dataDir: string, projectId: string, target: OrderTarget, written: WrittenOrder): void =>
  replacePrivate(place(dataDir, projectId, target), JSON.stringify(written));

/** What a write is about to leave, with the hashes of the files that it writes. */
interface Writing {
  order: WrittenOrder;
  files: Record<string, string>;
}

/** The notes of this process's own writes. */
const underWay = new Set<string>();

const noteOf = (dataDir: string, projectId: string, target: OrderTarget) =>
  join(dataDir, "cache", "fab", projectId, `${target}-writing.json`);

/** Writes and keeps an order, with a note on disk until then: a hub that is killed may leave a part of it. */
export async function withNote<T>(
  dataDir: string,
  projectId: string,
  target: OrderTarget,
  writing: Writing,
  write: () => Promise<T>,
): Promise<T> {
  const note = noteOf(dataDir, projectId, target);
  underWay.add(note);
  try {
    replacePrivate(note, JSON.stringify(writing));
    const done = await write();
    await rm(note, { force: true });
    return done;
  } finally {
    underWay.delete(note);
  }
}

/** Keeps what a write that was cut off has left, so that it doesn't pass for somebody else's. */
async function settleWriting(dataDir: string, projectId: string, target: OrderTarget, root: string): Promise<void> {
  const note = noteOf(dataDir, projectId, target);
  const writing = underWay.has(note) ? null : ((await readJsonOrNull(note)) as Writing | null);
  if (!writing) return;
  const last = filesOf((await readJsonOrNull(place(dataDir, projectId, target))) as WrittenOrder | null);
  const changed = Object.entries(writing.files).filter(([path, hash]) => last[path] !== hash);
  const found = await Promise.all(changed.map(([path]) => hashFile(join(root, path)).catch(nullIfMissing)));
  const left = changed.filter(([, hash], i) => found[i] !== hash).map(([path]) => path);
  if (left.length < changed.length) {
    const { order } = writing;
    const asLeft = (files: Record<string, string>) =>
      Object.fromEntries(
        Object.entries(files).map(([path, hash]) => [path, (left.includes(path) && last[path]) || hash]),
      );
    const cutOff = left.length > 0 && { cutOff: true as const };
    keepWritten(dataDir, projectId, target, {
      ...order,
      files: asLeft(order.files),
      ours: asLeft(filesOf(order)),
      ...cutOff,
    });
  }
  await rm(note, { force: true });
}

export async function readWritten(
  dataDir: string,
  projectId: string,
  target: OrderTarget,
  root: string,
): Promise<WrittenOrder | null> {
  await settleWriting(dataDir, projectId, target, root);
  const written = (await readJsonOrNull(place(dataDir, projectId, target))) as WrittenOrder | null;
  if (!written || written.compared) return written;
  const findings = written.answer.findings.filter((finding) => !isCompared(finding));
  return { ...written, answer: { ...written.answer, findings }, compared: written.answer.findings.filter(isCompared) };
}

/** The hashes of all that it left in the project, by their paths. */
export const filesOf = (written: WrittenOrder | null): Record<string, string> => ({
  ...written?.files,
  ...written?.ours,
});

/** The same of the last writes for each target. */
export async function writtenFiles(dataDir: string, projectId: string, root: string): Promise<Record<string, string>> {
  const targets = ["board", "panel"] as const;
  const written = await Promise.all(targets.map((one) => readWritten(dataDir, projectId, one, root)));
  return Object.assign({}, ...written.map(filesOf));
}

/** Older versions kept what they found by the schematic in the answer. */
const isCompared = ({ rule, text }: FabFinding): boolean =>
  rule === "F-footprints" || rule === "F-number" || / is (?:ordered for|used with) different values[ :]/.test(text);

/** What `elsewhere` is after a write of these files. */
export function elsewhereAfter(last: WrittenOrder | null, files: readonly string[]): WrittenOrder[] {
  if (!last) return [];
  const { ours: _, elsewhere = [], ...own } = last;
  return [own, ...elsewhere].filter((order) => !Object.keys(order.files).some((path) => files.includes(path)));
}

/** The last order files that are there, and how they are. */
interface FoundOrder extends WrittenOrder {
  there: string[];
  /** What somebody has changed or removed of them. */
  changed: string[];
  missing: string[];
  /** The archives that are left of earlier ones, each with the hash of the board's files that it is of. */
  older: [path: string, sourceSha: string][];
}

/**
 * Those for the fab in use come before later ones, which may have been written to see what another would get. Null when
 * there is none, or nothing of any is left.
 */
export async function lastWritten(
  dataDir: string,
  projectId: string,
  target: OrderTarget,
  root: string,
  fab: Fab,
): Promise<FoundOrder | null> {
  const last = await readWritten(dataDir, projectId, target, root);
  const all = last ? [last, ...(last.elsewhere ?? [])] : [];
  const isForFab = (written: WrittenOrder) => written.fab === fab.id;
  let found: FoundOrder | null = null;
  for (const written of [...all.filter(isForFab), ...all.filter((one) => !isForFab(one))]) {
    const [there, changed, missing]: [string[], string[], string[]] = [[], [], []];
    for (const [path, hash] of Object.entries(written.files)) {
      const found = await hashFile(join(root, path)).catch(nullIfMissing);
      (found === null ? missing : there).push(path);
      if (found !== null && found !== hash) changed.push(path);
    }
    if (found) {
      const archives = there.filter((path) => path.endsWith(".zip"));
      found.older.push(...archives.map((path): [string, string] => [path, written.sourceSha]));
    } else if (there.length > 0) found = { ...written, there, changed, missing, older: [] };
  }
  return found;
}

/** Why files are not the ones to order with now. */
export function faultOf(written: WrittenOrder, now: OrderNow): string | null {
  const { bare = now.bare, plottedSha = now.plottedSha } = written;
  if (written.cutOff) return "written only in part";
  if (written.fab !== now.fab.id) return `written for ${fabOf(written.fab).name}`;
  if (written.sourceSha !== now.sourceSha) return "written before the board’s last change";
  if (now.buildId !== null && written.buildId !== now.buildId) return `written before panel build ${now.buildId}`;
  if (now.plottedSha !== null && plottedSha !== now.plottedSha) return "written before the saved panel’s last change";
  if (bare !== now.bare) return `written for ${bare ? "bare" : "assembled"} boards`;
  const { boughtSha = now.boughtSha, chosen = now.chosen, table } = written;
  if (!bare && (chosen !== now.chosen || (table && table.sha !== now.table)))
    return "written before the last change of what is left off or turned";
  if (bare || now.boughtSha === null || boughtSha === now.boughtSha) return null;
  return "written before the part numbers’ last change";
}
