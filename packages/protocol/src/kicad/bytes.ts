// Offsets into KiCad texts are byte offsets (UTF-8), while a string is indexed by UTF-16 units. This module converts
// between the two. Most files are plain ASCII, where both are the same and nothing is stored.
/** Converts offsets of one text. An offset inside a character counts as the character's start. */
export interface ByteMap {
  readonly text: string;
  /** The byte offset of a string index. */
  byteOf(index: number): number;
  /** The string index of a byte offset. */
  indexOf(byte: number): number;
}

export function byteMap(text: string): ByteMap {
  return /[^\x00-\x7f]/.test(text) ? new SparseMap(text) : new AsciiMap(text);
}

/** How many bytes a text has. */
export function byteLength(text: string): number {
  return byteMap(text).byteOf(text.length);
}

class AsciiMap implements ByteMap {
  constructor(readonly text: string) {}

  byteOf(index: number): number {
    return index;
  }

  indexOf(byte: number): number {
    return byte;
  }
}

/** The text is cut into blocks of this many UTF-16 units. */
const BLOCK = 64;

class SparseMap implements ByteMap {
  /** The byte offset of each block's start, and of the text's end. */
  private readonly starts: Uint32Array;

  constructor(readonly text: string) {
    const blocks = Math.ceil(text.length / BLOCK);
    const starts = new Uint32Array(blocks + 1);
    // The pattern finds the next block that needs counting much faster than a loop over the characters.
    const wide = /[^\x00-\x7f]/g;
    let next = wide.test(text) ? wide.lastIndex - 1 : text.length;
    let byte = 0;
    for (let block = 0; block < blocks; block++) {
      starts[block] = byte;
      const first = block * BLOCK;
      const end = Math.min(first + BLOCK, text.length);
      byte += end - first;
      if (next >= end) continue;
      for (let i = next; i < end; i++) byte += extraBytes(text, i);
      wide.lastIndex = end;
      next = wide.test(text) ? wide.lastIndex - 1 : text.length;
    }
    starts[blocks] = byte;
    this.starts = starts;
  }

  byteOf(index: number): number {
    const block = Math.floor(index / BLOCK);
    const first = block * BLOCK;
    let byte = this.starts[block]! + index - first;
    if (!this.isAscii(block)) for (let i = first; i < index; i++) byte += extraBytes(this.text, i);
    return byte;
  }

  indexOf(byte: number): number {
    let low = 0;
    let high = this.starts.length - 1;
    while (high - low > 1) {
      const middle = (low + high) >> 1;
      if (this.starts[middle]! <= byte) low = middle;
      else high = middle;
    }
    let index = low * BLOCK;
    let rest = byte - this.starts[low]!;
    if (this.isAscii(low)) return index + rest;
    while (index < this.text.length && (rest -= 1 + extraBytes(this.text, index)) >= 0) index++;
    return index;
  }

  private isAscii(block: number): boolean {
    return (block + 1) * BLOCK <= this.text.length && this.starts[block + 1]! - this.starts[block]! === BLOCK;
  }
}

/**
 * How many bytes the unit at `i` adds beyond one. Of a surrogate pair's four bytes the first half counts three; a lone
 * surrogate is written as the replacement character, which has three.
 */
function extraBytes(text: string, i: number): number {
  const code = text.charCodeAt(i);
  if (code < 0x80) return 0;
  if (code < 0x800) return 1;
  if (code < 0xdc00 || code > 0xdfff) return 2;
  const before = text.charCodeAt(i - 1);
  return before >= 0xd800 && before <= 0xdbff ? 0 : 2;
}
