// The files that a panel and the order files are made from, and the hash by which a build is compared with them. It leaves
// out what nothing draws: what KiCad writes into the project file of a board that is only looked at, and part numbers,
// which the order files take from the board itself.

import { createHash } from "node:crypto";
import { basename, join } from "node:path";
import { BoardFile, type FootprintInfo } from "@gavrovesk/kicad/board";
import { atomsOf, type CstList, child, childrenOf, firstOf, glance } from "@gavrovesk/kicad/cst";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { groupBy } from "@gavrovesk/protocol/lists";
import type { DrcRules } from "@gavrovesk/protocol/wire/panel";
import { hashFile, readHashed, readTextOrNull, sha256 } from "../files.js";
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
  rules: DrcRules;
}

export const NO_BOARD = "This design has no board.";

export function boardPath(root: string, { pcb }: Pick<Design, "pcb">): string {
  if (pcb === null) throw new Error(NO_BOARD);
  return join(root, pcb);
}

/** With the board and its text, from the same read as the hashes. For a thread: a large board takes seconds. */
export async function readSource(pcb: string): Promise<{ src: SourceFiles; board: BoardFile; text: string }> {
  const { text, hash } = await readHashed(pcb);
  const board = new BoardFile(basename(pcb), text);
  const beside = await filesBeside(pcb);
  const { project, rules } = beside;
  const src = {
    pcb,
    pro: project === null ? null : pcb.replace(/pcb$/, "pro"),
    dru: rules === null ? null : pcb.replace(/pcb$/, "dru"),
    sha: drawnSha(shaWithoutFields(board, text, beside), beside),
    exact: exactOver(hash, beside),
    rules: drcRules(project),
  };
  return { src, board, text };
}

/** The `exact` of a board's files, for which a large board need not be in memory. */
export const exactSha = async (pcb: string): Promise<string> => exactOver(await hashFile(pcb), await filesBeside(pcb));

/** What is plotted of a saved panel, with all fields of its parts. */
export const plottedSha = async (pcb: string): Promise<string> => drawnSha(await hashFile(pcb), await filesBeside(pcb));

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

const drawnSha = (board: string, beside: Beside) => hashOver(board, sha256(plotSettings(beside.project)), beside);

const exactOver = (board: string, beside: Beside) =>
  hashOver(board, beside.project === null ? "-" : sha256(beside.project), beside);

/** Design rules that may tell parts by their fields. */
const BY_FIELDS = /getField|ComponentClass/i;

/** The hash of the board without its parts' hidden fields, but for those that a text or a rule may go by. */
function shaWithoutFields(board: BoardFile, text: string, { project, rules }: Beside): string {
  const hash = createHash("sha256");
  const bytes = Buffer.from(text);
  let at = 0;
  for (const field of BY_FIELDS.test(rules ?? "") ? [] : hiddenFields(board, namedFields(text, project ?? ""))) {
    let end = field.start;
    while (bytes[end - 1]! <= 0x20) end--;
    hash.update(bytes.subarray(at, end));
    at = field.end;
  }
  return hash.update(bytes.subarray(at)).digest("hex");
}

/** In capitals, as in ${MPN} and ${R1:MPN}. */
const namedFields = (...texts: string[]): Set<string> =>
  new Set(
    texts.flatMap((text) => [...text.matchAll(/\$\{(?:[^}:]*:)?([^}]*)\}/g)].map(([, name]) => name!.toUpperCase())),
  );

/** Of parts that can be told by their references, as the order files of a panel tell them. */
function hiddenFields(board: BoardFile, named: ReadonlySet<string>): CstList[] {
  const byRef = groupBy(board.footprints(), ({ reference }) => reference);
  const single = ({ reference }: FootprintInfo) => byRef.get(reference)!.length === 1;
  return board
    .footprints()
    .filter(single)
    .flatMap(({ node }) => childrenOf(glance(node), "property"))
    .filter((field) => {
      const name = atomsOf(field)[0] ?? "";
      if (name === "Reference" || name === "Value" || named.has(name.toUpperCase())) return false;
      return firstOf(field, "hide") === "yes" || !child(field, "layer");
    });
}
