// Changes a KiCad text by splices at the offsets of parsed nodes, so that every byte an edit does not touch stays as
// KiCad wrote it. All splices refer to the text before the edit; after `apply` the new text must be parsed again.
import { byteLength } from "@gavrovesk/protocol/kicad/bytes";
import { type Pieces, piecesOf, type Splice, spliceText } from "./cst/pieces.js";
import type { CstList, CstNode } from "./cst.js";
import { format, type KicadExpr } from "./format.js";

export type { Splice } from "./cst/pieces.js";

export class TextEdit {
  readonly splices: Splice[] = [];
  #pieces: Pieces | undefined;
  #eol: "\n" | "\r\n" | undefined;

  constructor(readonly text: string) {}

  /** The file's line ending. New text may use line feeds only; `apply` turns them into this. */
  get eol(): "\n" | "\r\n" {
    this.#eol ??= this.pieces.hasCarriageReturns() ? "\r\n" : "\n";
    return this.#eol;
  }

  get changed(): boolean {
    return this.splices.length > 0;
  }

  replace(node: CstNode, text: string): void {
    this.splices.push({ start: node.start, end: node.end, text });
  }

  replaceList(list: CstList, form: KicadExpr): void {
    this.replace(list, format(form, depthIn(this.pieces, list.start)));
  }

  insertAt(offset: number, text: string): void {
    this.splices.push({ start: offset, end: offset, text });
  }

  /** Takes a node out, with its line break and indentation when it stands first on its line. */
  remove(node: CstNode): void {
    let { start } = node;
    const before = this.pieces.lineBefore(start);
    const line = start - before.length;
    if (/^[\t ]*$/.test(before) && line > 0) {
      start = line - 1;
      if (start > 0 && this.pieces.slice(start - 1, start) === "\r") start--;
    }
    this.splices.push({ start, end: node.end, text: "" });
  }

  /** Adds a form as the list's last item, on a line of its own. */
  appendChild(list: CstList, form: KicadExpr): void {
    const last = list.items[list.items.length - 1];
    const depth = depthIn(this.pieces, list.start) + 1;
    this.insertAt(last?.end ?? this.nameEnd(list), `\n${"\t".repeat(depth)}${format(form, depth)}`);
  }

  insertAfter(node: CstNode, form: KicadExpr): void {
    const depth = depthIn(this.pieces, node.start);
    this.insertAt(node.end, `\n${"\t".repeat(depth)}${format(form, depth)}`);
  }

  insertBefore(node: CstNode, form: KicadExpr): void {
    const depth = depthIn(this.pieces, node.start);
    this.insertAt(node.start, `${format(form, depth)}\n${"\t".repeat(depth)}`);
  }

  /** The new text. Fails when two splices contradict each other, which is a fault of the caller. */
  apply(): string {
    if (!this.changed) return this.text;
    // The sort is stable, so splices at one place stay in the order asked.
    const sorted = this.splices.toSorted((a, b) => a.start - b.start || a.end - b.end);
    for (const [i, b] of sorted.entries()) {
      const a = sorted[i - 1];
      if (a !== undefined && b.start < a.end)
        throw new Error(`overlapping edits at bytes ${a.start}-${a.end} and ${b.start}-${b.end}`);
    }
    if (this.eol === "\n") return spliceText(this.text, sorted);
    return spliceText(
      this.text,
      sorted.map((splice) => ({ ...splice, text: splice.text.replace(/\r?\n/g, "\r\n") })),
    );
  }

  private get pieces(): Pieces {
    this.#pieces ??= piecesOf(this.text);
    return this.#pieces;
  }

  private nameEnd(list: CstList): number {
    const blank = /^\([\x00-\x20]*/.exec(this.pieces.slice(list.start, list.end))![0];
    return list.start + blank.length + byteLength(list.name);
  }
}

/** The number of tabs at the start of the line on which a byte offset lies. */
export function depthAt(text: string, offset: number): number {
  return depthIn(piecesOf(text), offset);
}

function depthIn(pieces: Pieces, offset: number): number {
  const before = pieces.lineBefore(offset);
  let depth = 0;
  while (before[depth] === "\t") depth++;
  // The offset may lie among the tabs.
  if (depth === before.length) while (pieces.slice(offset, ++offset) === "\t") depth++;
  return depth;
}
