// A large text that was changed by splices, kept as pieces of the texts it was made from. A batch of edits changes the
// same 70 MB board again and again. Joining two strings costs nothing until somebody looks into the result; then the
// engine copies all of it. So edits and the reader look into the pieces instead, and the whole is only copied when it
// is written to disk.
import { type ByteMap, byteMap } from "@gavrovesk/protocol/kicad/bytes";
import type { CstList } from "../cst.js";

/** New text for the bytes from `start` up to, not including, `end`. */
export interface Splice {
  readonly start: number;
  readonly end: number;
  readonly text: string;
}

interface Piece {
  /** Where the piece starts in the whole, in bytes. */
  start: number;
  map: ByteMap;
  /** Where it starts in the text that it is taken from, in bytes. */
  from: number;
}

export class Pieces {
  private constructor(
    private readonly pieces: readonly Piece[],
    /** The length of the whole in bytes. */
    readonly end: number,
  ) {}

  /** A text in one piece. */
  static of(map: ByteMap): Pieces {
    return new Pieces([{ start: 0, map, from: 0 }], map.byteOf(map.text.length));
  }

  get count(): number {
    return this.pieces.length;
  }

  /** The text between two byte offsets. */
  slice(start: number, end: number): string {
    let text = "";
    for (let i = this.at(start); start < end; i++) {
      const { map, from, start: first } = this.pieces[i]!;
      const to = Math.min(end, this.endOf(i));
      text += map.text.slice(map.indexOf(from + start - first), map.indexOf(from + to - first));
      start = to;
    }
    return text;
  }

  /** A byte's line from its first character up to that byte. */
  lineBefore(byte: number): string {
    for (let size = 256; ; size *= 16) {
      const from = Math.max(0, byte - size);
      const text = this.slice(from, byte);
      const feed = text.lastIndexOf("\n");
      if (feed >= 0 || from === 0) return text.slice(feed + 1);
    }
  }

  /** Whether any line ends in a carriage return and a line feed. */
  hasCarriageReturns(): boolean {
    return this.pieces.some(
      ({ start }, i) =>
        this.slice(start, this.endOf(i)).includes("\r\n") || (i > 0 && this.slice(start - 1, start + 1) === "\r\n"),
    );
  }

  /** The same text with splices applied, which are in order and don't overlap. */
  spliced(splices: readonly Splice[]): Pieces {
    const pieces: Piece[] = [];
    let length = 0;
    const keep = (start: number, end: number) => {
      for (let i = this.at(start); start < end; i++) {
        const piece = this.pieces[i]!;
        const to = Math.min(end, this.endOf(i));
        pieces.push({ start: length, map: piece.map, from: piece.from + start - piece.start });
        length += to - start;
        start = to;
      }
    };
    let done = 0;
    for (const { start, end, text } of splices) {
      keep(done, start);
      done = end;
      if (text === "") continue;
      const map = byteMap(text);
      pieces.push({ start: length, map, from: 0 });
      length += map.byteOf(text.length);
    }
    keep(done, this.end);
    return new Pieces(pieces, length);
  }

  /** The number of the piece that holds a byte. */
  private at(byte: number): number {
    let low = 0;
    let high = this.pieces.length;
    while (high - low > 1) {
      const middle = (low + high) >> 1;
      if (this.pieces[middle]!.start <= byte) low = middle;
      else high = middle;
    }
    return low;
  }

  private endOf(i: number): number {
    return this.pieces[i + 1]?.start ?? this.end;
  }
}

/** A text that was read, or one that edits have just made and nobody has read yet. */
export interface KnownText {
  readonly text: string;
  readonly pieces: Pieces;
  /** The tree of a text that was read. */
  readonly root?: CstList;
  /** What a new text was made of. */
  readonly change?: { readonly old: CstList; readonly splices: readonly Splice[] };
}

/** Shorter texts are simply joined and read anew. */
const LARGE = 10_000;
/** More pieces than this are slower than a copy. */
const MANY = 5000;

/**
 * The large texts known last. They live as long as their trees, or until the end of the running job. Since the engine
 * clears weak references only between jobs, and one job may edit a board a hundred times, the older ones are emptied.
 */
let known: WeakRef<Slot>[] = [];
const KNOWN = 4;
const slots = new WeakMap<CstList, Slot>();

interface Slot {
  entry: KnownText | undefined;
}

function knownText(text: string): KnownText | undefined {
  if (text.length < LARGE) return undefined;
  // Comparing two equally long texts may copy both, so the one in use comes first.
  for (const [i, ref] of known.entries()) {
    const entry = ref.deref()?.entry;
    if (entry?.text !== text) continue;
    if (i > 0) known = [ref, ...known.filter((other) => other !== ref)];
    return entry;
  }
  return undefined;
}

function remember(entry: KnownText): void {
  const slot = { entry };
  if (entry.root !== undefined) slots.set(entry.root, slot);
  known.unshift(new WeakRef<Slot>(slot));
  for (const ref of known.splice(KNOWN)) {
    const old = ref.deref();
    if (old !== undefined) old.entry = undefined;
  }
}

/** Keeps what is known of a text with its tree. */
export function rememberTree(text: string, root: CstList, pieces: Pieces): void {
  if (text.length < LARGE) return;
  if (knownText(text) !== undefined) known.shift();
  remember({ text, pieces, root });
}

/** How a text came from one whose tree is there, when that is known. */
export function changeOf(text: string): (KnownText & Required<Pick<KnownText, "change">>) | undefined {
  const entry = knownText(text);
  return entry?.change && { ...entry, change: entry.change };
}

/** The tree of an edited text that was read already. */
export function editedTree(text: string): CstList | undefined {
  const entry = knownText(text);
  return entry && entry.pieces.count > 1 ? entry.root : undefined;
}

export function piecesOf(text: string): Pieces {
  return knownText(text)?.pieces ?? Pieces.of(byteMap(text));
}

/** The text with splices applied, which are in order and don't overlap. */
export function spliceText(text: string, splices: readonly Splice[]): string {
  const old = knownText(text);
  const pieces = (old?.pieces ?? Pieces.of(byteMap(text))).spliced(splices);
  const result = pieces.slice(0, pieces.end);
  if (old?.root !== undefined && pieces.count < MANY && result.length >= LARGE)
    remember({ text: result, pieces, change: { old: old.root, splices } });
  return result;
}
