// The files that a panel and the order files are made from, and the one hash by which a build is compared with them.

import { join } from "node:path";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { hashFile, nullIfMissing, readHashed, sha256 } from "../files.js";

/** The paths are absolute. */
export interface SourceFiles {
  pcb: string;
  /** The project file and the design rules of the board's stem, where they exist. */
  pro: string | null;
  dru: string | null;
  /** Over all three. */
  sha: string;
}

export const NO_BOARD = "This design has no board.";

/** With the board's text, from the same read as the hash. */
export async function sourceFiles(root: string, design: Design): Promise<SourceFiles & { text: string }> {
  const pcb = boardPath(root, design);
  const { text, hash } = await readHashed(pcb);
  return { ...(await withBoard(pcb, hash)), text };
}

/** The hash alone, for which a large board need not be in memory. */
export async function sourceSha(root: string, design: Pick<Design, "pcb">): Promise<string> {
  const pcb = boardPath(root, design);
  return (await withBoard(pcb, await hashFile(pcb))).sha;
}

/**
 * Of what a saved panel is plotted from. KiCad also writes the project file of a board that is only looked at, and a
 * panel's texts have their variables filled in.
 */
export async function panelSha(pcb: string): Promise<string> {
  const rules = await hashFile(pcb.replace(/pcb$/, "dru")).catch(nullIfMissing);
  return sha256(`${await hashFile(pcb)}:${rules ?? "-"}`);
}

function boardPath(root: string, { pcb }: Pick<Design, "pcb">): string {
  if (pcb === null) throw new Error(NO_BOARD);
  return join(root, pcb);
}

async function withBoard(pcb: string, hash: string): Promise<SourceFiles> {
  const pro = pcb.replace(/pcb$/, "pro");
  const dru = pcb.replace(/pcb$/, "dru");
  const [proHash, druHash] = await Promise.all([pro, dru].map((file) => hashFile(file).catch(nullIfMissing)));
  return {
    pcb,
    pro: proHash ? pro : null,
    dru: druHash ? dru : null,
    sha: sha256(`${hash}:${proHash ?? "-"}:${druHash ?? "-"}`),
  };
}
