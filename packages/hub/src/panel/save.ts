// Puts a build into the `panel` folder beside the board. Every refusal comes before the first write, and nothing is
// removed but what the last save wrote into that folder, by its hash: a panel that somebody went on with is theirs.

import { join, posix } from "node:path";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { plainOrder } from "@gavrovesk/protocol/order";
import { buildErrorsRefusal, foreignFilesRefusal } from "@gavrovesk/protocol/panel";
import type { FabFinding } from "@gavrovesk/protocol/wire/fab";
import type { PanelBuild, PanelHashes, SavedPanel } from "@gavrovesk/protocol/wire/panel";
import { type FileWrite, writeFiles } from "../design/write.js";
import type { Actor } from "../fab/outputs/host.js";
import { exists, hashFile, namesIn, nullIfMissing, readFile, readTextOrNull, sha256 } from "../files.js";
import { buildFile, isPlainId, readBuild } from "./cache.js";
import type { BoardReading } from "./reading.js";
import { panelName } from "./settings.js";
import { sameRules } from "./source/project.js";
import { hashesNow, panelHashes } from "./source.js";

const ENDINGS = { pcb: ".kicad_pcb", pro: ".kicad_pro", dru: ".kicad_dru", resolved: ".kikit.json" };
const KICAD_FILE = /\.kicad_(?:pcb|pro|sch|dru|prl)$/;
const EXCLUDES = ".gavrovesk/history-exclude";
const EXCLUDES_HEAD = "# Panel rebuilt from the board by Vesk";

export interface SaveOptions {
  /** The newest unless given. */
  buildId?: string;
  /** The person's alone: in spite of errors, and of KiCad files that are somebody else's. */
  force?: boolean;
  overwrite?: boolean;
}

export interface Saving extends SaveOptions {
  board: BoardReading;
  cacheDir: string;
  by: Actor;
  last: SavedPanel | null;
  openInKicad(paths: string[]): Promise<string[]>;
}

export const panelFolder = ({ pcb, pro }: Design): string => posix.join(posix.dirname(pcb ?? pro), "panel");

/** The list comes with the project, and its files are deleted by the next save: only a panel's own can be on it. */
export function trusted(saved: SavedPanel | null, design: Design): SavedPanel | null {
  const lead = `${panelFolder(design)}/`;
  const isOurs = (file: string) =>
    file.startsWith(lead) &&
    !/[/\\]/.test(file.slice(lead.length)) &&
    Object.values(ENDINGS).some((end) => file.endsWith(end));
  return saved && { ...saved, files: saved.files.filter(isOurs) };
}

export async function saveBuild(builds: readonly PanelBuild[], saving: Saving): Promise<SavedPanel> {
  const { board, cacheDir, last } = saving;
  const build = savable(builds, saving);
  const folder = panelFolder(board.design);
  const stem = `${folder}/${panelName(build.settings, board.src.pcb)}`;
  const writes: FileWrite[] = [];
  for (const [role, ending] of Object.entries(ENDINGS)) {
    const file = buildFile(cacheDir, build, role);
    if (file) writes.push({ path: stem + ending, data: await readFile(file) });
  }
  const files = writes.map(({ path }) => path);
  const found = await lookAt(folder, saving);
  await checkFolder(
    folder,
    found.filter(({ path }) => KICAD_FILE.test(path)),
    files,
    saving,
  );

  const there = new Map(found.map((file) => [file.path, file]));
  // A board that somebody went on with keeps its project and rules, unless it is replaced.
  const goneOn = found.some(({ path, ours }) => !ours && last?.files.includes(path) && !files.includes(path));
  const left = goneOn ? [] : found.filter(({ path, ours }) => ours && !files.includes(path));
  await writeFiles(board.root, [
    ...writes.flatMap((write): FileWrite[] => {
      const old = there.get(write.path);
      if (!old) return [{ ...write, expect: null }];
      // What is deleted goes into the trash, what is replaced does not.
      return old.asWritten ? [{ ...write, expect: old.hash }] : [{ path: write.path, data: null }, write];
    }),
    ...left.map(({ path }) => ({ path, data: null })),
  ]);
  await excludeFromHistory(
    board.root,
    files.filter((path) => KICAD_FILE.test(path)),
  );
  const written = await hashesNow(buildFile(cacheDir, build, "pcb")!);
  return {
    at: Date.now(),
    buildId: build.id,
    sourceSha: build.sourceSha,
    files,
    hashes: Object.fromEntries(writes.map(({ path, data }) => [path, sha256(data!)])),
    errors: build.findings.filter(isError),
    ...(written && { written: { exact: written.exact, sha: written.sha } }),
    made: { settings: build.settings, summary: build.summary, rules: build.rules, scripts: build.scripts },
  };
}

const isError = ({ severity }: FabFinding) => severity === "error";

interface FoundFile {
  path: string;
  hash: string | null;
  /** The last save wrote it, and it holds nobody's work since. */
  ours: boolean;
  /** To the byte. */
  asWritten: boolean;
}

async function lookAt(folder: string, { board: { root }, last, cacheDir }: Saving): Promise<FoundFile[]> {
  const edited = await isEdited(root, last, cacheDir);
  const names = (await namesIn(join(root, folder))).sort(plainOrder);
  return Promise.all(
    names.map(async (name) => {
      const path = `${folder}/${name}`;
      if (!last?.files.includes(path)) return { path, hash: null, ours: false, asWritten: false };
      const hash = await hashFile(join(root, path)).catch(() => null);
      const asWritten = hash !== null && hash === last.hashes?.[path];
      // KiCad writes anew what was only looked at.
      return { path, hash, ours: asWritten || !edited || !KICAD_FILE.test(path), asWritten };
    }),
  );
}

const boardOf = (saved: SavedPanel | null) => saved?.files.find((file) => file.endsWith(ENDINGS.pcb));

/** Null when somebody has removed its board. */
export async function stillThere(root: string, saved: SavedPanel | null): Promise<SavedPanel | null> {
  const pcb = boardOf(saved);
  return pcb && (await exists(join(root, pcb))) ? saved : null;
}

/** Whether somebody has changed the saved panel's board, or what its zones are filled by. */
export async function isEdited(root: string, saved: SavedPanel | null, cacheDir: string): Promise<boolean> {
  const pcb = boardOf(saved);
  if (!pcb) return false;
  const file = join(root, pcb);
  const { buildId, hashes, written } = saved!;
  if (!written) {
    // Older versions kept the hash of each file alone, and so does a save that could not read them.
    const own = hashes?.[pcb];
    if (own === undefined || [own, null].includes(await hashFile(file).catch(nullIfMissing))) return false;
  }
  const was = written ?? (await hashesOfBuild(cacheDir, buildId));
  if (!was) return true;
  const now = await panelHashes(file, was).catch(nullIfMissing);
  return now !== null && now.sha !== was.sha;
}

/** Those of the build that was saved, for as long as it is kept. */
async function hashesOfBuild(cacheDir: string, id: string): Promise<PanelHashes | null> {
  const build = isPlainId(id) ? await readBuild(join(cacheDir, id)) : null;
  const pcb = build && buildFile(cacheDir, build, "pcb");
  return pcb ? panelHashes(pcb).catch(nullIfMissing) : null;
}

function savable(builds: readonly PanelBuild[], { buildId, board, by, force }: Saving): PanelBuild {
  const build = buildId ? builds.find(({ id }) => id === buildId) : builds[0];
  if (!build) throw new Error(buildId ? `No build ${buildId}.` : "Nothing built yet: build the panel first.");
  if (!build.ok || !build.files.pcb) throw new Error("That build did not produce a usable panel.");
  if (build.sourceSha !== board.src.sha)
    throw new Error("The board changed since this build: rebuild the panel first.");
  if (!sameRules(build.rules, board.src.rules))
    throw new Error("The design rules changed since this build: rebuild the panel first.");
  const errors = build.findings.filter(isError).map(({ text }) => text);
  if (errors.length === 0 || (by.kind === "person" && force)) return build;
  throw new Error(buildErrorsRefusal(errors, by.kind === "person"));
}

async function checkFolder(
  folder: string,
  kicadFiles: readonly FoundFile[],
  targets: string[],
  saving: Saving,
): Promise<void> {
  const { by, overwrite, last } = saving;
  // KiCad leaves a .kicad_prl beside every board that it has opened.
  const foreign = kicadFiles.filter(({ path, ours }) => !ours && !path.endsWith(".kicad_prl"));
  if (foreign.length > 0 && !(by.kind === "person" && overwrite)) {
    const paths = foreign.map(({ path }) => path);
    const changed = new Set(paths.filter((path) => last?.files.includes(path)).map((path) => posix.basename(path)));
    const names = paths.map((path) => posix.basename(path));
    throw new Error(foreignFilesRefusal(folder, names, changed, by.kind === "person"));
  }
  const open = await saving.openInKicad([...new Set([...targets, ...kicadFiles.map(({ path }) => path)])]);
  if (open.length > 0) throw new Error(`KiCad has ${open.join(", ")} open: close the panel in KiCad first.`);
}

export async function excludeFromHistory(root: string, paths: readonly string[]): Promise<void> {
  const old = (await readTextOrNull(join(root, EXCLUDES))) ?? "";
  const there = old.split("\n").map((line) => line.trim());
  const added = paths.filter((path) => !there.includes(path));
  if (added.length === 0) return;
  const lines = [...(old.includes(EXCLUDES_HEAD) ? [] : [EXCLUDES_HEAD]), ...added];
  await writeFiles(root, [
    { path: EXCLUDES, data: `${old}${old === "" || old.endsWith("\n") ? "" : "\n"}${lines.join("\n")}\n` },
  ]);
}
