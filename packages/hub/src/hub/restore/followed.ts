// What a change had carried from the schematic onto the board was not always its own: a sync brings what anybody has
// drawn, and one that came later found it done. As long as the schematic says so, it stays on the board when the change
// is undone, and then goes with what had drawn it.

import { join } from "node:path";
import { BoardFile, type FootprintInfo } from "@gavrovesk/kicad/board";
import { atomsOf, type CstList, child, firstOf, glance } from "@gavrovesk/kicad/cst";
import { type BoardOp, editBoard } from "@gavrovesk/kicad/pcbsync";
import { properties, SheetFile, uuidOf } from "@gavrovesk/kicad/schematic";
import type { partFlags } from "@gavrovesk/protocol/partvalue";
import type { RestorePlan } from "../../design/restore.js";
import { readTextOrNull } from "../../files.js";
import type { Hub } from "../../hub.js";
import { listSchematics } from "../../kicad/designs.js";
import { requireProject } from "../core.js";
import { diffNow, readThen } from "../namethen.js";
import { isRewritten } from "../rewritten.js";
import { inThread } from "../thread.js";
import { textAfter } from "./stranded.js";

/** A change that is taken out of the design. */
export interface Made {
  /** The versions before and after it. */
  to: string;
  after: string;
  /** The design as it is. */
  version: string;
  /** Nobody else drew anything while it was made. */
  alone: boolean;
  /** Some of it stays. */
  isPart: boolean;
}

/**
 * Leaves the fields and flags on the board that the schematic still has after a plan's writes, and answers whose they
 * are.
 */
export async function keepFollowed(hub: Hub, projectId: string, plan: RestorePlan, made: Made): Promise<string[]> {
  const { writes, files } = plan;
  const found = await hub.designOrNull(projectId);
  const place = writes.findIndex(({ path }) => path === found?.design.pcb);
  const board = writes[place];
  const now = found && board?.data && (await readTextOrNull(join(found.root, board.path)));
  if (!now) return [];
  const then = Buffer.from(board.data as string).toString();
  // To read a large board takes seconds.
  if (marksAll(now) === marksAll(then)) return [];
  if (await isLatest(hub, projectId, made)) return [];
  const sheets = await listSchematics(found.root, found.design);
  const texts = await Promise.all(sheets.map((path) => textAfter(found.root, writes, path)));
  const { text: kept, refs } = await inThread(import.meta.url, withFollowed, [board.path, now, then, texts]);
  if (refs.length === 0) return [];
  const wasLeft = requireProject(hub, projectId).restores.some(
    ({ undid, followed }) => undid === made.after && followed,
  );
  if (kept !== now) board.data = kept;
  // Whoever undoes a sync and nothing else asks for just that, unless an Undo of more had left it before.
  else if (writes.length > 1 || wasLeft) for (const list of [writes, files]) list.splice(place, 1);
  else return [];
  return refs;
}

/**
 * Whether nobody else has drawn anything while a change was made, nor since. It leads back to just what was there:
 * else, with all undone, the board would differ from the schematic.
 */
export async function isLatest(hub: Hub, projectId: string, { after, version, alone }: Made): Promise<boolean> {
  if (!alone) return false;
  const drawn = (await diffNow(hub, projectId, after, version)).filter(({ path }) => /\.kicad_(?:pcb|sch)$/.test(path));
  const at = (version: string, path: string) => () => readThen(hub, projectId, version, path);
  const rewritten = await Promise.all(drawn.map(({ path }) => isRewritten(path, at(after, path), at(version, path))));
  return rewritten.every(Boolean);
}

/** All fields and attributes of a board's parts. */
const marksAll = (board: string): string =>
  board.match(/\(property "[^"]*" "(?:[^"\\]|\\.)*"|\(attr\b[^)]*/g)?.join("\n") ?? "";

type Texts = readonly (string | null)[];

/** The board `then` with those fields and flags of the board `now` that the sheets have, too. Threads call it. */
export function withFollowed(file: string, now: string, then: string, sheets: Texts): { text: string; refs: string[] } {
  const symbols = symbolsIn(sheets);
  const here = new Map(new BoardFile(file, now).footprints().map((part) => [part.uuid, part]));
  return marked(new BoardFile(file, then), (part) => {
    const left = here.get(part.uuid);
    const symbol = left && symbols.get(symbolOf(left));
    if (!symbol) return [];
    const [was, drawn] = [marksOn(part), marksIn(symbol)];
    return [...marksOn(left)].filter(([name, text]) => drawn.get(name) === text && was.get(name) !== text);
  });
}

const symbolsIn = (sheets: Texts) =>
  new Map(
    sheets.flatMap((text) => (text ? new SheetFile("the sheet", text).symbols() : [])).map((one) => [uuidOf(one), one]),
  );

const symbolOf = ({ path }: FootprintInfo): string => path?.split("/").at(-1) ?? "";

/** These go with the part itself. */
const OWN = new Set(["Reference", "Footprint"]);
/** Flags go among the fields, by names that no field has. */
export const FLAGS = ["\ndnp", "\nexclude_from_bom"] as const;
const [DNP, NOT_IN_BOM] = FLAGS;

/** A part's fields and flags on the board. */
export function marksOn({ properties, node }: FootprintInfo): Map<string, string> {
  const flags = atomsOf(child(glance(node), "attr"));
  return marksOf(properties, { dnp: flags.includes("dnp"), excludeFromBom: flags.includes("exclude_from_bom") });
}

const marksIn = (symbol: CstList): Map<string, string> =>
  marksOf(properties(symbol), {
    dnp: firstOf(symbol, "dnp") === "yes",
    excludeFromBom: firstOf(symbol, "in_bom") === "no",
  });

export const marksOf = (fields: ReadonlyMap<string, string>, flags: ReturnType<typeof partFlags>) =>
  new Map([
    ...[...fields].filter(([name]) => !OWN.has(name)),
    [DNP, `${flags.dnp}`],
    [NOT_IN_BOM, `${flags.excludeFromBom}`],
  ]);

/** Gives a board's parts other marks, and answers whose. */
function marked(board: BoardFile, marksFor: (part: FootprintInfo) => [name: string, text: string | null][]) {
  const ops = board.footprints().map((part) => markOps(part.reference, new Map(marksFor(part))));
  const refs = ops.flatMap(([op]) => (op && "ref" in op ? op.ref : []));
  return { text: refs.length > 0 ? editBoard(board, ops.flat()).text : board.text, refs };
}

/** What gives a part on the board these marks; null takes a field off. */
export function markOps(ref: string, marks: ReadonlyMap<string, string | null>): BoardOp[] {
  const fields = new Map([...marks].filter(([name]) => name !== DNP && name !== NOT_IN_BOM));
  const [dnp, notInBom] = [marks.get(DNP), marks.get(NOT_IN_BOM)];
  const flags = { ...(dnp && { dnp: dnp === "true" }), ...(notInBom && { excludeFromBom: notInBom === "true" }) };
  return [
    ...(fields.size > 0 ? [{ op: "set_fields", ref, fields } as const] : []),
    ...(Object.keys(flags).length > 0 ? [{ op: "set_flags", ref, ...flags } as const] : []),
  ];
}
