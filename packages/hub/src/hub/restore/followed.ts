// What a change had carried from the schematic onto the board was not always its own: a sync brings what anybody has drawn,
// and one that came later found it done. As long as the schematic says so, it stays on the board when the change is undone.

import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { atomsOf, child, firstOf, glance } from "@gavrovesk/kicad/cst";
import { type BoardOp, editBoard } from "@gavrovesk/kicad/pcbsync";
import { properties, SheetFile, uuidOf } from "@gavrovesk/kicad/schematic";
import type { RestorePlan } from "../../design/restore.js";
import { readTextOrNull } from "../../files.js";
import type { Hub } from "../../hub.js";
import { listSchematics } from "../../kicad/designs.js";
import { offThread } from "../../threads.js";
import { isRewritten } from "../rewritten.js";
import { textAfter } from "./stranded.js";

/**
 * Leaves the fields and flags on the board that the schematic still has after a plan's writes.
 * @param after the version that the change had made
 * @param version the design as it is
 * @param alone nobody else drew anything while the change was made
 */
export async function keepFollowed(
  hub: Hub,
  projectId: string,
  plan: RestorePlan,
  { after, version, alone }: { after: string; version: string; alone: boolean },
): Promise<void> {
  const { writes, files } = plan;
  const found = await hub.designOrNull(projectId);
  const place = writes.findIndex(({ path }) => path === found?.design.pcb);
  const board = writes[place];
  const now = found && board?.data && (await readTextOrNull(join(found.root, board.path)));
  if (!now) return;
  const then = Buffer.from(board.data as string).toString();
  // To read a large board takes seconds.
  if (marksOf(now) === marksOf(then)) return;
  // The latest change, made alone, leads back to just what was there: else, with all undone, the board would differ from
  // the schematic.
  const history = hub.history(projectId);
  const drawn = (await history.diffRaw(after, version)).filter(({ path }) => /\.kicad_(?:pcb|sch)$/.test(path));
  const at = (version: string, path: string) => () => history.read(version, path);
  const rewritten = await Promise.all(drawn.map(({ path }) => isRewritten(path, at(after, path), at(version, path))));
  if (alone && rewritten.every(Boolean)) return;
  const sheets = await listSchematics(found.root, found.design);
  const texts = await Promise.all(sheets.map((path) => textAfter(found.root, writes, path)));
  const kept = await offThread(import.meta.url, withFollowed, [board.path, now, then, texts]);
  if (kept === then) return;
  if (kept !== now) board.data = kept;
  // Whoever undoes a sync and nothing else asks for just that.
  else if (writes.length > 1) for (const list of [writes, files]) list.splice(place, 1);
}

/** All fields and attributes of a board's parts. */
const marksOf = (board: string): string =>
  board.match(/\(property "[^"]*" "(?:[^"\\]|\\.)*"|\(attr\b[^)]*/g)?.join("\n") ?? "";

/** The board `then` with those fields and flags of the board `now` that the sheets have, too. Threads call it. */
export function withFollowed(file: string, now: string, then: string, sheets: readonly (string | null)[]): string {
  const symbols = new Map(
    sheets.flatMap((text) => (text ? new SheetFile("the sheet", text).symbols() : [])).map((one) => [uuidOf(one), one]),
  );
  const here = new Map(new BoardFile(file, now).footprints().map((part) => [part.uuid, part]));
  const board = new BoardFile(file, then);
  const ops = board.footprints().flatMap((part): BoardOp[] => {
    const left = here.get(part.uuid);
    const symbol = symbols.get(left?.path?.split("/").at(-1) ?? "");
    if (!left || !symbol) return [];
    const drawn = properties(symbol);
    const fields = new Map(
      [...left.properties].filter(
        ([name, text]) => !OWN.has(name) && drawn.get(name) === text && part.properties.get(name) !== text,
      ),
    );
    const [is, was] = [left, part].map(({ node }) => atomsOf(child(glance(node), "attr"))) as [string[], string[]];
    const keeps = (flag: string, drawn: boolean) => is.includes(flag) === drawn && was.includes(flag) !== drawn;
    const [dnp, excludeFromBom] = [firstOf(symbol, "dnp") === "yes", firstOf(symbol, "in_bom") === "no"];
    const flags = {
      ...(keeps("dnp", dnp) && { dnp }),
      ...(keeps("exclude_from_bom", excludeFromBom) && { excludeFromBom }),
    };
    const ref = part.reference;
    return [
      ...(fields.size > 0 ? [{ op: "set_fields", ref, fields } as const] : []),
      ...(Object.keys(flags).length > 0 ? [{ op: "set_flags", ref, ...flags } as const] : []),
    ];
  });
  return ops.length > 0 ? editBoard(board, ops).text : then;
}

/** These go with the part itself. */
const OWN = new Set(["Reference", "Footprint"]);
