// Changes a KiCad text by splices at the offsets of parsed nodes, so that every byte an edit does not touch stays as
// KiCad wrote it. All splices refer to the text before the edit; after `apply` the new text must be parsed again.
import { byteMap } from "@gavrovesk/protocol/kicad/bytes";
import type { CstList, CstNode } from "./cst.js";
import { format, type KicadExpr } from "./format.js";

/** New text for the bytes from `start` up to, not including, `end`. */
export interface Splice {
  readonly start: number;
  readonly end: number;
  readonly text: string;
}

export class TextEdit {
  readonly splices: Splice[] = [];
  private lineEnd: "\n" | "\r\n" | undefined;

  constructor(readonly text: string) {}

  /** The file's line ending. New text may use line feeds only; `apply` turns them into this. */
  get eol(): "\n" | "\r\n" {
    this.lineEnd ??= this.text.includes("\r\n") ? "\r\n" : "\n";
    return this.lineEnd;
  }

  get changed(): boolean {
    return this.splices.length > 0;
  }

  replace(node: CstNode, text: string): void {
    this.splices.push({ start: node.start, end: node.end, text });
  }

  replaceList(list: CstList, form: KicadExpr): void {
    this.replace(list, format(form, this.depth(list.start)));
  }

  insertAt(offset: number, text: string): void {
    this.splices.push({ start: offset, end: offset, text });
  }

  /** Takes a node out, with its line break and indentation when it stands first on its line. */
  remove(node: CstNode): void {
    const map = byteMap(this.text);
    const index = map.indexOf(node.start);
    let from = index;
    while (from > 0 && isBlank(this.text.charCodeAt(from - 1))) from--;
    if (from > 0 && this.text.charCodeAt(from - 1) === 10) {
      from--;
      if (from > 0 && this.text.charCodeAt(from - 1) === 13) from--;
    } else from = index;
    this.splices.push({ start: map.byteOf(from), end: node.end, text: "" });
  }

  /** Adds a form as the list's last item, on a line of its own. */
  appendChild(list: CstList, form: KicadExpr): void {
    const last = list.items[list.items.length - 1];
    const depth = this.depth(list.start) + 1;
    const at = last === undefined ? this.nameEnd(list) : last.end;
    this.insertAt(at, `\n${"\t".repeat(depth)}${format(form, depth)}`);
  }

  insertAfter(node: CstNode, form: KicadExpr): void {
    const depth = this.depth(node.start);
    this.insertAt(node.end, `\n${"\t".repeat(depth)}${format(form, depth)}`);
  }

  insertBefore(node: CstNode, form: KicadExpr): void {
    const depth = this.depth(node.start);
    this.insertAt(node.start, `${format(form, depth)}\n${"\t".repeat(depth)}`);
  }

  /** The new text. Fails when two splices contradict each other, which is a fault of the caller. */
  apply(): string {
    const { text, splices } = this;
    if (splices.length === 0) return text;
    // The sort is stable, so splices at one place stay in the order asked.
    const sorted = [...splices].sort((a, b) => a.start - b.start || a.end - b.end);
    const map = byteMap(text);
    const parts: string[] = [];
    let done = 0;
    let previous: Splice | undefined;
    for (const splice of sorted) {
      if (previous !== undefined && splice.start < previous.end)
        throw new Error(
          `overlapping edits at bytes ${previous.start}-${previous.end} and ${splice.start}-${splice.end}`,
        );
      previous = splice;
      parts.push(text.slice(done, map.indexOf(splice.start)));
      parts.push(this.eol === "\r\n" ? splice.text.replace(/\r?\n/g, "\r\n") : splice.text);
      done = map.indexOf(splice.end);
    }
    parts.push(text.slice(done));
    return parts.join("");
  }

  private nameEnd(list: CstList): number {
    const map = byteMap(this.text);
    let index = map.indexOf(list.start) + 1;
    while (this.text.charCodeAt(index) <= 32) index++;
    return map.byteOf(index + list.name.length);
  }

  private depth(offset: number): number {
    return depthAt(this.text, offset);
  }
}

/** The number of tabs at the start of the line on which a byte offset lies. */
export function depthAt(text: string, offset: number): number {
  const index = byteMap(text).indexOf(offset);
  const first = index === 0 ? 0 : text.lastIndexOf("\n", index - 1) + 1;
  let depth = 0;
  while (text.charCodeAt(first + depth) === 9) depth++;
  return depth;
}

function isBlank(code: number): boolean {
  return code === 32 || code === 9;
}
