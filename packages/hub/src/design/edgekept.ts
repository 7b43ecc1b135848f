// Keeps filled zones off the board's edge where the project's rule no longer does. Up to version 7 KiCad kept a zone's
// own clearance from the edge as well; from then on it goes by the project's copper-to-edge rule alone, which projects
// of that time have at next to nothing. Filled anew, their planes would lie bare at the milled edge, and no DRC tells it.

import { rm, writeFile } from "node:fs/promises";
import { readJsonOrNull, readTextOrNull } from "../files.js";
import { copperEdgeRule } from "../layout/walk/project.js";
import { named, offThread } from "../threads.js";
import type { lastGap } from "./edgekept/lastgap.js";

const LAST_GAP = new URL("./edgekept/lastgap.js", import.meta.url).href;

/** From so many mm on a rule was set by somebody: the lines of an edge are thinner than twice that. */
const SET_RULE = 0.2;

/**
 * Has a KiCad fill the zones of a board in a scratch copy. They end as far from the edge as their last fills did, unless
 * the project has a rule for it. `known` is its `keptGap`, for a caller that asked ahead.
 */
export async function keepingEdge<T>(board: string, fill: () => Promise<T>, known = keptGap(board)): Promise<T> {
  const gap = await known;
  if (gap === null) return fill();
  const rules = rulesOf(board);
  const own = await readTextOrNull(rules);
  await keepFromEdge(board, gap);
  try {
    return await fill();
  } finally {
    await (own === null ? rm(rules, { force: true }) : writeFile(rules, own));
  }
}

/**
 * Adds to a board's own rules that its zones end so many mm from the edge, whoever fills them. DRC tells nothing of it:
 * at a rounded edge KiCad's fills come some micrometres nearer than they are told to.
 */
export async function keepFromEdge(board: string, gap: number): Promise<void> {
  const rules = rulesOf(board);
  const own = (await readTextOrNull(rules))?.trim() || "(version 1)";
  const kept = `(rule "Zones end as far from the edge as they did" (severity ignore)
  (condition "A.Type == 'Zone'") (constraint edge_clearance (min ${gap}mm)))`;
  await writeFile(rules, `${own}\n\n${kept}\n`);
}

/** In mm. Null where somebody set a rule for the project, or where rules of its own may tell it. */
export async function keptGap(board: string): Promise<number | null> {
  const rule = copperEdgeRule(await readJsonOrNull(board.replace(/kicad_pcb$/, "kicad_pro")));
  if (rule === null || rule >= SET_RULE) return null;
  if ((await readTextOrNull(rulesOf(board)))?.includes("edge_clearance")) return null;
  return offThread(LAST_GAP, named<typeof lastGap>("lastGap"), [board, rule]);
}

const rulesOf = (board: string): string => board.replace(/kicad_pcb$/, "kicad_dru");
