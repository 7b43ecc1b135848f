// The files that a panel and the order files are made from, and the hash by which a build is compared with them. It
// leaves out what nothing draws: what KiCad writes into the project file of a board that is only looked at, and part
// numbers, which the order files take from the board itself.

import { basename, join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { KicadSyntaxError } from "@gavrovesk/kicad/errors";
import { lazily } from "@gavrovesk/kicad/util";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import type { DrcRules, PanelHashes } from "@gavrovesk/protocol/wire/panel";
import { plotShas } from "../design/drawn.js";
import { fabThread } from "../fab/thread.js";
import { knownHash, readHashed, readTextOrNull, sha256 } from "../files.js";
import { named } from "../threads.js";
import { drcRules, plotSettings } from "./source/project.js";

/** The paths are absolute. */
export interface SourceFiles {
  pcb: string;
  /** The project file and the design rules of the board's stem, where they exist. */
  pro: string | null;
  dru: string | null;
  /** Over what plots and fills take from all three. */
  sha: string;
  /** Over all that they hold. */
  exact: string;
  /** What older versions had for these same files. */
  former: readonly string[];
  rules: DrcRules;
}

export const NO_BOARD = "This design has no board.";

export function boardPath(root: string, { pcb }: Pick<Design, "pcb">): string {
  if (pcb === null) throw new Error(NO_BOARD);
  return join(root, pcb);
}

/** The hashes of a large board take most of a second, and are made when they are first asked for. */
export interface Source {
  src: SourceFiles;
  board: BoardFile;
  text: string;
}

/** With the board and its text, from the same read as the hashes. For a thread: a large board takes seconds. */
export async function readSource(pcb: string): Promise<Source> {
  const { text, hash } = await readHashed(pcb);
  const board = new BoardFile(basename(pcb), text);
  const beside = await filesBeside(pcb);
  return lazily<Source>({ src: () => sourceFiles(pcb, board, hash, beside), board: () => board, text: () => text });
}

function sourceFiles(pcb: string, board: BoardFile, hash: string, beside: Beside): SourceFiles {
  const { project, rules } = beside;
  const drawn = plotShas(board, project ?? "", rules ?? "");
  const [sha, ...former] = [false, true].flatMap((asFormerly) => {
    const settings = sha256(plotSettings(project, asFormerly));
    return drawn.map((items) => hashOver(items, settings, beside));
  });
  const exact = exactOver(hash, beside);
  return {
    pcb,
    pro: project === null ? null : pcb.replace(/pcb$/, "pro"),
    dru: rules === null ? null : pcb.replace(/pcb$/, "dru"),
    sha: sha!,
    exact,
    former: [exact, ...former],
    rules: drcRules(project),
  };
}

/** What was made of a board is of the same board under its hash of today. */
export const asHashedNow = <Made extends { sourceSha: string }>(made: Made, src: SourceFiles | undefined): Made =>
  src?.former.includes(made.sourceSha) ? { ...made, sourceSha: src.sha } : made;

/** The `exact` of a board's files, for which a large board need not be in memory. */
export const exactSha = async (pcb: string): Promise<string> => exactOver(await knownHash(pcb), await filesBeside(pcb));

interface HashesNow extends PanelHashes {
  /** As of `SourceFiles`. */
  former: readonly string[];
}

/** A text that doesn't parse is not as Vesk wrote it. */
export async function readHashes(pcb: string): Promise<HashesNow> {
  try {
    const { exact, sha, former } = (await readSource(pcb)).src;
    return { exact, sha, former };
  } catch (error) {
    if (!(error instanceof KicadSyntaxError)) throw error;
    return unread(await exactSha(pcb));
  }
}

const unread = (exact: string): HashesNow => ({ exact, sha: exact, former: [] });

/** By the path. */
const known = new Map<string, HashesNow>();

/**
 * Those of a panel's files, which are read only when they are neither as they were written nor as they were last. The
 * `kept` hash is answered where it is of the same panel, though an older version made it.
 */
export async function panelHashes(pcb: string, written?: PanelHashes, kept = written?.sha): Promise<PanelHashes> {
  const exact = await exactSha(pcb);
  if (written?.exact === exact && written.sha === kept) return written;
  const last = known.get(pcb);
  const now = last?.exact === exact ? last : ((await hashesNow(pcb)) ?? unread(exact));
  return kept && now.former.includes(kept) ? { exact, sha: kept } : now;
}

/** Null when the thread that reads them ends, as a large board can need more memory than there is for the moment. */
export async function hashesNow(pcb: string): Promise<HashesNow | null> {
  try {
    const now = await fabThread.call(import.meta.url, named<typeof readHashes>("readHashes"), [pcb]);
    known.set(pcb, now);
    return now;
  } catch {
    return null;
  }
}

/** The texts of the project file and of the design rules. */
interface Beside {
  project: string | null;
  rules: string | null;
}

async function filesBeside(pcb: string): Promise<Beside> {
  const [project, rules] = await Promise.all(["pro", "dru"].map((kind) => readTextOrNull(pcb.replace(/pcb$/, kind))));
  return { project: project!, rules: rules! };
}

const hashOver = (board: string, project: string, { rules }: Beside) =>
  sha256(`${board}:${project}:${rules === null ? "-" : sha256(rules)}`);

const exactOver = (board: string, beside: Beside) =>
  hashOver(board, beside.project === null ? "-" : sha256(beside.project), beside);
