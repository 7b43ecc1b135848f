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

/** What KiCad notes of an item, and neither plots nor fills by. */
const OF_ITEM = ["locked"];
const OF_PART = [...OF_ITEM, "descr", "tags", "path", "sheetname", "sheetfile"];
const OF_PAD = [...OF_ITEM, "pinfunction", "pintype"];

/** Design rules that may go by these all the same, and the names by which a text may show them. */
const BY_NOTES = /memberOf|\.\s*(?:Locked|Parent|Sheet|Pin_|Library_|Keywords|Description)/i;
const SHOWN_NOTES = /^(?:SHEET|PIN_|DESCRIPTION|KEYWORDS)/;

/** The layers that are for people alone. A part's drawings there may mark its edge. */
const UNPLOTTED = /^(?:Dwgs|Cmts|Eco\d)\.User$|^User\.\d+$|^[FB]\.Fab$/;
const DRAWING = /^(?:gr_\w+|dimension|image|table)$/;

/**
 * The hash of the board's items without its parts' hidden fields, but for those that a text or a rule may go by: the
 * project file and the design rules are given where they count. Results keep it, so all of them read as out of date
 * once it is made in another way.
 */
export const drawnSha = (board: BoardFile, project = "", rules = ""): string =>
  hasher(board, project, rules)(missingCovers(board), false);

/**
 * First the same without what no plot, fill or placement hangs on, such as locks, groups, 3D models and notes on the
 * layers for them: a person goes on with these when the files have long gone out. Then what older versions had in its
 * place, by which they kept saved panels and order files.
 */
export function plotShas(board: BoardFile, project: string, rules: string): string[] {
  const shaOf = hasher(board, project, rules);
  const covers = missingCovers(board);
  return [shaOf(covers, true), shaOf(covers, false), ...(covers ? [shaOf(null, false)] : [])];
}

function hasher(board: BoardFile, project: string, rules: string) {
  const bytes = Buffer.from(board.text);
  const named = namedFields(board.text, project);
  const isByFields = BY_FIELDS.test(rules);
  const hidden = isByFields ? new Map<number, Span[]>() : hiddenFields(board, named);
  for (const setup of childrenOf(board.root, "setup"))
    hidden.set(
      setup.start,
      setup.items.filter((item) => item.kind === "list" && OF_EDITOR.includes(item.name)),
    );
  const areNotesRead = isByFields || BY_NOTES.test(rules) || [...named].some((name) => SHOWN_NOTES.test(name));
  const usual = new Map<CstNode, string>();

  function hashed({ start, end }: CstNode, left: readonly Span[], covers: Covers | null): string {
    const pieces: Buffer[] = [];
    let at = start;
    if (covers) {
      pieces.push(bytes.subarray(at, covers.at), Buffer.from(covers.text));
      at = covers.at;
    }
    for (const span of left) {
      let last = span.start;
      while (bytes[last - 1]! <= 0x20) last--;
      pieces.push(bytes.subarray(at, last));
      at = span.end;
    }
    const rest = bytes.subarray(at, end);
    return sha256(pieces.length > 0 ? Buffer.concat([...pieces, rest]) : rest);
  }

  return (covers: Covers | null, isPlot: boolean): string => {
    const isWhole = !isPlot || areNotesRead;
    const items = isWhole ? board.root.items : board.root.items.filter((item) => !isForPeople(item));
    const shas = items.map((item) => {
      const own = hidden.get(item.start) ?? [];
      const notes = isWhole ? [] : notesIn(item, bytes);
      const added = covers && covers.at > item.start && covers.at < item.end ? covers : null;
      if (added || notes.length > 0)
        return hashed(
          item,
          [...own, ...notes].sort((a, b) => a.start - b.start),
          added,
        );
      const sha = usual.get(item) ?? hashed(item, own, null);
      usual.set(item, sha);
      return sha;
    });
    return sha256(shas.sort().join());
  };
}

/** Bytes of the board's text. */
type Span = Pick<CstNode, "start" | "end">;

const isForPeople = (item: CstNode): boolean =>
  item.kind === "list" &&
  (item.name === "group" || (DRAWING.test(item.name) && UNPLOTTED.test(firstOf(glance(item), "layer") ?? "")));

function notesIn(item: CstNode, bytes: Buffer): Span[] {
  if (item.kind === "atom") return [];
  const of = (list: CstList, names: readonly string[]) =>
    list.items.filter((inner) => inner.kind === "list" && names.includes(inner.name));
  // There may be a million tracks.
  if (item.name !== "footprint")
    return bytes.subarray(item.start, item.end).includes("(locked") ? of(glance(item), OF_ITEM) : [];
  const part = glance(item);
  // That it has a model tells a part from bare copper.
  const models = childrenOf(part, "model").map(({ start, end }) => ({ start: start + "(model".length, end: end - 1 }));
  return [...of(part, OF_PART), ...childrenOf(part, "pad").flatMap((pad) => of(pad, OF_PAD)), ...models];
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
function hiddenFields(board: BoardFile, named: ReadonlySet<string>): Map<number, Span[]> {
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
