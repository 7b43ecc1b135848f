// The teardrops of an edited board. They go with the tracks that they hang on, and only KiCad makes new ones: KiCad 10
// whenever it fills the zones, KiCad 9 in its board editor alone.

import { BoardFile } from "@gavrovesk/kicad/board";
import { textOf } from "@gavrovesk/kicad/cst";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { lackingTeardrops } from "@gavrovesk/kicad/teardrops";
import { zones } from "@gavrovesk/kicad/zones";
import { firstFew, plural } from "@gavrovesk/protocol/text";

/**
 * Gives some nets of a board the teardrops of `filled`, the same board as KiCad 10 saved it, and tells how many are
 * new.
 */
export function takeTeardrops(
  text: string,
  filled: string,
  nets: ReadonlySet<string>,
): { text: string; teardrops: number } {
  const [board, saved] = [new BoardFile("", text), new BoardFile("", filled)];
  // A later KiCad may write them in a way that the board's own can't read.
  if (nets.size === 0 || saved.version !== board.version) return { text, teardrops: 0 };
  const [own, theirs] = [dropsOf(board, nets), dropsOf(saved, nets)];
  const edit = new TextEdit(text);
  for (const [shape, { node }] of own) if (!theirs.has(shape)) edit.remove(node);
  const fresh = [...theirs].flatMap(([shape, { node }]) => (own.has(shape) ? [] : textOf(filled, node)));
  const last = zones(board).at(-1)?.node ?? board.root.items.at(-1)!;
  edit.insertAt(last.end, fresh.map((drop) => `\n\t${drop.replaceAll("\r\n", "\n")}`).join(""));
  return { text: edit.apply(), teardrops: fresh.length };
}

const dropsOf = (board: BoardFile, nets: ReadonlySet<string>) =>
  new Map(
    zones(board).flatMap((zone) => {
      const { teardrop, net, layers, outline } = zone;
      return teardrop && net !== null && nets.has(net) ? [[JSON.stringify([net, layers, outline]), zone] as const] : [];
    }),
  );

const SHOWN = 8;

/** What to tell of an edit on a board of KiCad 9, if pads or vias lack teardrops since. */
export function teardropsNote(before: BoardFile, after: BoardFile): string | null {
  const lacking = lackingTeardrops(after);
  const had = new Set(lacking.length > 0 ? lackingTeardrops(before) : []);
  const news = lacking.filter((name) => !had.has(name));
  if (news.length === 0) return null;
  const what = plural(news.length, "pad or via lacks its teardrop", "pads or vias lack their teardrops");
  return `${what} now (${firstFew(news, SHOWN, ", ")}). They get new ones once the person refills the zones in KiCad’s board editor (key B).`;
}
