// Finds the pads that KiCad calls starved: tracks beside them have left their thermal relief
// too few spokes into the pour.

import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { excerptOf } from "@gavrovesk/kicad/excerpt";
import { type BoardPad, padsOf } from "@gavrovesk/kicad/route";
import type { RoutedConnection, StarvedPad } from "@gavrovesk/kicad/steproute";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { isLive, problemTexts } from "@gavrovesk/protocol/kicad/reports";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { drcProblems } from "../../kicad/checks.js";
import { narrowDrc } from "../../kicad/narrowed.js";
import { inScratchFolder } from "../../kicad/scratch.js";
import { placesOf } from "../around/excerpt.js";
import { hasFills } from "../refill.js";
import { replaceFile } from "../sheets.js";
import { freshFindings, itemNet } from "./findings.js";
import type { EditJob, HubCalls } from "./job.js";
import { filled, keepsFills } from "./operations.js";

export interface Starved {
  pads: StarvedPad[];
  /** Why nobody knows of any, where KiCad's check did not run. */
  unknown: string | null;
}

/** Those of some nets, and of any other net those that the design on disk, which is the board `before`, has not. */
export async function starvedPads(
  job: EditJob,
  { before, board }: { before: BoardFile; board: BoardFile },
  nets: readonly string[],
  hub: HubCalls,
): Promise<Starved> {
  if (!hasFills(board.text)) return { pads: [], unknown: null };
  const places = keepsFills(job, board) && before !== board ? placesOf(before, board, job.largeFrom) : [];
  if (places === null) return { pads: [], unknown: "the tracks reach over much of a large board" };
  // Only an excerpt has new fills then.
  const textOf = async (board: BoardFile) =>
    places.length > 0 ? (await filled(job, new BoardFile(board.file, excerptOf(board, places)), hub)).text : board.text;
  const { problems, starved } = await starvedOn(job, await textOf(board), hub);
  if (problems.length > 0) return { pads: [], unknown: problemTexts(problems) };
  const names = new Map(board.netNames().map((name) => [unescapeNet(name), name]));
  const found = starved.flatMap((finding) => {
    const pad = finding.items.at(-1);
    const net = names.get((pad && itemNet(pad)) ?? "");
    const layer = /\(layer ([^;]+);/.exec(finding.description)?.[1];
    if (!pad || pad.x === null || pad.y === null || net === undefined || layer === undefined) return [];
    return [{ finding, pad: { net, at: [pad.x, pad.y] as Point, layer: board.layer(layer) } }];
  });
  const isOwn = ({ pad }: (typeof found)[number]) => nets.includes(pad.net);
  const had = found.every(isOwn)
    ? []
    : (await starvedOn(job, places.length > 0 ? await textOf(before) : null, hub)).starved;
  const fresh = new Set(freshFindings(had, starved));
  return { pads: found.filter((each) => isOwn(each) || fresh.has(each.finding)).map(({ pad }) => pad), unknown: null };
}

/** How far KiCad's report may be off a pad's middle, in mm. */
const SAME_PLACE = 0.05;

/** Whether a pad is the one that KiCad calls starved. */
export const isStarved =
  ({ net, at }: StarvedPad) =>
  (pad: BoardPad): boolean =>
    pad.net === net && distance(pad.at, at) < SAME_PLACE;

/** So many pieces of track at most lead from a starved pad: KiCad doesn't count every one. */
const PIECES = 3;

/**
 * Leads pieces of track from starved pads into their pours until KiCad counts them, and answers those that help, and
 * the pads that it still calls starved.
 */
export async function relieved(
  start: BoardFile,
  found: Starved,
  spokes: (board: BoardFile, pads: readonly StarvedPad[]) => RoutedConnection[],
  draw: (routes: readonly RoutedConnection[]) => Promise<BoardFile>,
  starved: (board: BoardFile) => Promise<Starved>,
): Promise<Starved & { added: RoutedConnection[] }> {
  const added: RoutedConnection[] = [];
  let [board, now] = [start, found];
  for (let i = 0; i < PIECES && now.pads.length > 0; i++) {
    const more = spokes(board, now.pads);
    if (more.length === 0) break;
    added.push(...more);
    board = await draw(added);
    now = await starved(board);
  }
  const isInVain = ({ from, path: [leg] }: RoutedConnection) =>
    now.pads.some(
      (each) =>
        leg &&
        "layer" in leg &&
        leg.layer === each.layer &&
        padsOf(start).some((pad) => isStarved(each)(pad) && `${pad.ref}.${pad.number}` === from),
    );
  return { ...now, added: added.filter((piece) => !isInVain(piece)) };
}

/**
 * What KiCad finds on a text of the board, or on the one on disk. It looks for nothing else,
 * which takes a tenth of the time.
 */
async function starvedOn({ design, kicad }: EditJob, text: string | null, hub: HubCalls) {
  const report = await inScratchFolder(kicad, "gavrovesk-relief-", async (scratch) => {
    const folder = join(scratch, "design", "routed");
    await hub.copyDesign(folder, scratch);
    const file = join(folder, design.pcb!);
    if (text !== null) await replaceFile(file, text);
    await narrowDrc(file, [STARVED]);
    return hub.checkBoard(folder);
  });
  const starved = report.findings.filter((finding) => finding.type === STARVED && isLive(finding));
  return { problems: drcProblems(report), starved };
}

const STARVED = "starved_thermal";
