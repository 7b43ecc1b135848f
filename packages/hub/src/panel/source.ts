// The files that a panel and the order files are made from, and the hash by which a build is compared with them. It leaves
// out what KiCad writes into the project file of a board that is only looked at.

import { join } from "node:path";
import { type Json, listOf, recordOf } from "@gavrovesk/protocol/json";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { plainOrder } from "@gavrovesk/protocol/order";
import { hashFile, nullIfMissing, readHashed, readOrNull, sha256 } from "../files.js";

/** The paths are absolute. */
export interface SourceFiles {
  pcb: string;
  /** The project file and the design rules of the board's stem, where they exist. */
  pro: string | null;
  dru: string | null;
  /** Over all three, but of the project file only over what plots and fills take from it. */
  sha: string;
  /** Over all that they hold. */
  exact: string;
}

export const NO_BOARD = "This design has no board.";

/** With the board's text, from the same read as the hash. */
export async function sourceFiles(root: string, design: Design): Promise<SourceFiles & { text: string }> {
  const pcb = boardPath(root, design);
  const { text, hash } = await readHashed(pcb);
  return { ...(await withBoard(pcb, hash)), text };
}

/** The hashes alone, for which a large board need not be in memory. */
export async function sourceHashes(
  root: string,
  design: Pick<Design, "pcb">,
): Promise<Pick<SourceFiles, "sha" | "exact">> {
  const pcb = boardPath(root, design);
  return withBoard(pcb, await hashFile(pcb));
}

/** The `sha` of any board, such as a saved panel, by its path. */
export const plottedSha = async (pcb: string): Promise<string> => (await withBoard(pcb, await hashFile(pcb))).sha;

function boardPath(root: string, { pcb }: Pick<Design, "pcb">): string {
  if (pcb === null) throw new Error(NO_BOARD);
  return join(root, pcb);
}

async function withBoard(pcb: string, hash: string): Promise<SourceFiles> {
  const pro = pcb.replace(/pcb$/, "pro");
  const dru = pcb.replace(/pcb$/, "dru");
  const [project, rules] = await Promise.all([readOrNull(pro), hashFile(dru).catch(nullIfMissing)]);
  const over = (ofProject: string) => sha256(`${hash}:${ofProject}:${rules ?? "-"}`);
  return {
    pcb,
    pro: project && pro,
    dru: rules && dru,
    sha: over(sha256(plotSettings(project ?? Buffer.from("{}")))),
    exact: over(project ? sha256(project) : "-"),
  };
}

/** Those that a fill keeps to, in mm, and KiCad's own values of them. */
const FILL_RULES = {
  max_error: 0.005,
  min_clearance: 0,
  min_copper_edge_clearance: 0.5,
  min_hole_clearance: 0.25,
  solder_mask_to_copper_clearance: 0,
};

/** KiCad's priority of the default class. */
const LAST = 2 ** 31 - 1;

/** What plots and fills take from a project file, with the values that KiCad adds where it has none. */
function plotSettings(project: Buffer): string | Buffer {
  let json: Json;
  try {
    json = recordOf(JSON.parse(project.toString("utf8")));
  } catch {
    // no JSON
    return project;
  }
  const design = recordOf(recordOf(json.board).design_settings);
  const rules = recordOf(design.rules);
  const nets = recordOf(json.net_settings);
  const classes = listOf(nets.classes).map((one, i) => {
    const { name, clearance, priority = name === "Default" ? LAST : i - 1 } = recordOf(one);
    return [name, clearance, priority];
  });
  if (!classes.some(([name]) => name === "Default")) classes.push(["Default", 0.2, LAST]);
  return JSON.stringify([
    Object.entries(FILL_RULES).map(([rule, usual]) => rules[rule] ?? usual),
    design.zones_allow_external_fillets ?? false,
    classes.sort(([a], [b]) => plainOrder(String(a), String(b))),
    listOf(nets.netclass_patterns).map((one) => [recordOf(one).netclass, recordOf(one).pattern]),
    ...[nets.netclass_assignments, json.text_variables].map((names) =>
      Object.entries(recordOf(names)).sort(([a], [b]) => plainOrder(a, b)),
    ),
    listOf(recordOf(json.component_class_settings).assignments),
  ]);
}
