// Tells a board that was only saved again from one that has changed: KiCad 10 saves the same items in another order,
// and its dialogs keep their choices in the board's file.

import { basename, dirname } from "node:path";
import type { BoardFile } from "@gavrovesk/kicad/board";
import { atomsOf, type CstList, type CstNode, child, childrenOf, firstOf, glance } from "@gavrovesk/kicad/cst";
import { format } from "@gavrovesk/kicad/format";
import { VIA_COVERS } from "@gavrovesk/kicad/newproject";
import { FORMATS, syntaxOf } from "@gavrovesk/kicad/versions";
import { groupBy } from "@gavrovesk/protocol/lists";
import type { OfBoard } from "@gavrovesk/protocol/wire/runs";
import { knownHash, sha256 } from "../files.js";
import { boardThread } from "../threads/boardthread.js";

/** A board's file as it is saved now. */
export interface BoardNow {
  pcb: string;
  sha: string;
}

/** Null when there is no board that can be read. */
export const boardNow = (file: Promise<string>): Promise<BoardNow | null> =>
  file.then(async (pcb) => ({ pcb, sha: await knownHash(pcb) })).catch(() => null);

/** By the path: the hash of the items of the file that was read last. */
const known = new Map<string, BoardNow & { drawn: Promise<string> }>();

/** A result whose board was only saved again since is one of the board as it is saved now. */
export async function asOfNow<Result extends OfBoard>(result: Result, now: BoardNow | null): Promise<Result> {
  const { boardSha, drawnSha: then } = result;
  if (!now || boardSha === now.sha || !then) return result;
  const { pcb, sha } = now;
  let last = known.get(pcb);
  if (last?.sha !== sha) {
    const place = { root: dirname(pcb), file: basename(pcb) };
    const drawn = boardThread.ask(place, import.meta.url, drawnSha, []).catch(() => {
      // It counts as another board until it can be read.
      known.delete(pcb);
      return sha;
    });
    last = { pcb, sha, drawn };
    known.set(pcb, last);
  }
  return (await last.drawn) === then ? { ...result, boardSha: sha } : result;
}

/** Design rules that may tell parts by their fields. */
const BY_FIELDS = /getField|ComponentClass/i;

/** What KiCad's editor keeps in a board's setup for its own dialogs. */
const OF_EDITOR = ["grid_origin", "pcbplotparams"];

/**
 * The hash of the board's items without its parts' hidden fields, but for those that a text or a rule may go by: the
 * project file and the design rules are given where they count. Saved panels, order files and results keep it, so all
 * of them read as out of date once it is made in another way.
 */
export const drawnSha = (board: BoardFile, project = "", rules = ""): string =>
  shaOf(board, project, rules, missingCovers(board));

/** What older versions made of a board that lacks its vias' covers; null for any other. */
export const formerSha = (board: BoardFile, project = "", rules = ""): string | null =>
  missingCovers(board) && shaOf(board, project, rules, null);

function shaOf(board: BoardFile, project: string, rules: string, covers: Covers | null): string {
  const bytes = Buffer.from(board.text);
  const hidden = BY_FIELDS.test(rules)
    ? new Map<number, CstNode[]>()
    : hiddenFields(board, namedFields(board.text, project));
  for (const setup of childrenOf(board.root, "setup"))
    hidden.set(
      setup.start,
      setup.items.filter((item) => item.kind === "list" && OF_EDITOR.includes(item.name)),
    );
  const items = board.root.items.map(({ start, end }) => {
    const pieces: Buffer[] = [];
    let at = start;
    if (covers && covers.at > start && covers.at < end) {
      pieces.push(bytes.subarray(at, covers.at), Buffer.from(covers.text));
      at = covers.at;
    }
    for (const field of hidden.get(start) ?? []) {
      let last = field.start;
      while (bytes[last - 1]! <= 0x20) last--;
      pieces.push(bytes.subarray(at, last));
      at = field.end;
    }
    const rest = bytes.subarray(at, end);
    return sha256(pieces.length > 0 ? Buffer.concat([...pieces, rest]) : rest);
  });
  return sha256(items.sort().join());
}

interface Covers {
  at: number;
  text: string;
}

/** What KiCad adds to the setup of a board that some other program made, at its first save. */
function missingCovers(board: BoardFile): Covers | null {
  const setup = child(board.root, "setup");
  const before = setup && child(setup, "allow_soldermask_bridges_in_footprints");
  const version = Number(firstOf(board.root, "version"));
  if (!before || child(setup, "tenting") || version < FORMATS.board[9]) return null;
  const covers = VIA_COVERS[syntaxOf("board", version)];
  return { at: before.end, text: covers.map((one) => `\n\t\t${format(one, 2)}`).join("") };
}

/** In capitals, as in ${MPN} and ${R1:MPN}. */
const namedFields = (...texts: string[]): Set<string> =>
  new Set(
    texts.flatMap((text) => [...text.matchAll(/\$\{(?:[^}:]*:)?([^}]*)\}/g)].map(([, name]) => name!.toUpperCase())),
  );

/**
 * By the start of their part. Only of parts that their references tell apart, as the order files of a panel need it.
 */
function hiddenFields(board: BoardFile, named: ReadonlySet<string>): Map<number, CstNode[]> {
  const byRef = groupBy(board.footprints(), ({ reference }) => reference);
  const isHidden = (field: CstList) => {
    const name = atomsOf(field)[0] ?? "";
    if (name === "Reference" || name === "Value" || named.has(name.toUpperCase())) return false;
    return firstOf(field, "hide") === "yes" || !child(field, "layer");
  };
  return new Map(
    [...byRef.values()].flatMap(([part, another]) =>
      another ? [] : [[part!.node.start, childrenOf(glance(part!.node), "property").filter(isHidden)]],
    ),
  );
}
