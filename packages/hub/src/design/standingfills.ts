// Fills that a board has had before: where two boards differ only in what KiCad doesn't look at as it fills zones, such
// as values and texts on the silk screen, the one's fills are the other's. Filling a large board takes half a minute.

import { atomsOf, type CstList, type CstNode, child, parseCst, textOf } from "@gavrovesk/kicad/cst";
import { plainOrder } from "@gavrovesk/protocol/order";
import { spliceFills } from "./refill.js";

/** `text` with the fills of the first of some boards that KiCad would fill alike; null where none is. */
export function withStandingFills(text: string, boards: readonly string[]): string | null {
  const wanted = filledBy(text);
  const like = boards.find((board) => board === text || filledBy(board) === wanted);
  return like === undefined ? null : spliceFills(text, like).text;
}

/** These tell of the sheet, of the file and of what a board is plotted with. */
const BESIDE = new Set(
  "generator generator_version paper title_block property net group image embedded_fonts embedded_files".split(" "),
);
/** The same of a footprint, beside its texts and drawings. */
const OF_PART = new Set("uuid tstamp descr tags path sheetname sheetfile attr model embedded_fonts units".split(" "));
/** The same of a pad: what the schematic calls its pin. */
const OF_PAD = new Set(["uuid", "tstamp", "pinfunction", "pintype"]);
const DRAWN = /^(?:property|(?:fp|gr)_\w+|dimension|table)$/;
const TRACKS = new Set(["segment", "arc", "via"]);

/** All that decides how a board's zones are filled, in an order of its own. The design's own rules may go by more. */
function filledBy(text: string): string {
  const without = (list: CstList, isLeft: (item: CstList) => boolean): string =>
    [list.name, ...list.items.flatMap((item) => (item.kind === "list" && isLeft(item) ? [] : told(item)))].join(" ");
  const told = (item: CstNode): string =>
    item.kind === "list" && item.name === "pad" ? without(item, ({ name }) => OF_PAD.has(name)) : textOf(named, item);
  const isOffCopper = (item: CstList) => DRAWN.test(item.name) && !atomsOf(child(item, "layer")).some(isFilledRound);
  const named = withNetNames(text);
  return parseCst(named)
    .items.flatMap((item) => {
      if (item.kind !== "list") return [];
      if (BESIDE.has(item.name) || isOffCopper(item)) return [];
      if (item.name === "zone") return without(item, ({ name }) => name === "filled_polygon" || name === "uuid");
      if (item.name === "setup") return without(item, ({ name }) => name === "pcbplotparams");
      if (item.name === "footprint") return without(item, (own) => OF_PART.has(own.name) || isOffCopper(own));
      return TRACKS.has(item.name) ? without(item, ({ name }) => name === "uuid") : textOf(named, item);
    })
    .sort(plainOrder)
    .join("\n");
}

/**
 * Nets by their names alone, as a save may number them anew. Each pin that is on none has a net of its own, which KiCad
 * names anew from version to version.
 */
function withNetNames(text: string): string {
  const net = /\(net (?:(\d+)(?: ("(?:[^"\\]|\\.)*"))?|("(?:[^"\\]|\\.)*"))\)/g;
  const names = new Map<string, string>();
  const mentions = new Map<string, number>();
  for (const [, number, name, only] of text.matchAll(net)) {
    if (name) names.set(number!, name);
    const own = name ?? only ?? names.get(number!) ?? "";
    mentions.set(own, (mentions.get(own) ?? 0) + 1);
  }
  // Up to KiCad 9, the board lists its nets first.
  const alone = names.size > 0 ? 2 : 1;
  const isOfNoNet = (name: string) =>
    name.startsWith('"unconnected-(') || (name.startsWith('"Net-(') && mentions.get(name) === alone);
  return text.replaceAll(net, (whole, number, _, only) => {
    const name = only ?? names.get(number);
    return name ? `(net ${isOfNoNet(name) ? '"unconnected"' : name})` : whole;
  });
}

const isFilledRound = (layer: string): boolean => /\.Cu$|^Edge\.Cuts$|^Margin$/.test(layer);
