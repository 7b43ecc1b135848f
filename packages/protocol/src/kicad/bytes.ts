/**
 * Offsets into KiCad texts are byte offsets (UTF-8), while a string is indexed by UTF-16 units. This module converts
 * between the two. Most files are plain ASCII, where both are the same and nothing is stored.
 */

/** Converts offsets of one text. An offset inside a character counts as the character's start. */
export interface ByteMap {
  readonly text: string;
  /** The byte offset of a string index. */
  byteOf(index: number): number;
  /** The string index of a byte offset. */
  indexOf(byte: number): number;
}

/** One entry of the table for this many UTF-16 units. */
const STRIDE = 128;

/** The maps made last, so that a parsed tree and the edits of its text share one. Held weakly: texts can be huge. */
const recent: WeakRef<ByteMap>[] = [];
const RECENT = 8;

export function byteMap(text: string): ByteMap {
  for (const ref of recent) {
    const map = ref.deref();
    if (map !== undefined && map.text === text) return map;
  }
  const map = /[^\x00-\x7f]/.test(text) ? new SparseMap(text) : new AsciiMap(text);
  recent.unshift(new WeakRef<ByteMap>(map));
  if (recent.length > RECENT) recent.pop();
  return map;
}

/** The text between two byte offsets. */
export function sliceBytes(text: string, start: number, end: number): string {
  const map = byteMap(text);
  return text.slice(map.indexOf(start), map.indexOf(end));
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

class SparseMap implements ByteMap {
  /** The byte offset of every STRIDE-th unit, and of the text's end as the last entry. */
  private readonly bytes: Uint32Array;

  constructor(readonly text: string) {
    const length = text.length;
    this.bytes = new Uint32Array(Math.ceil(length / STRIDE) + 1);
    let byte = 0;
    for (let block = 0, i = 0; i < length; block++) {
      this.bytes[block] = byte;
      const end = Math.min(i + STRIDE, length);
      byte += end - i;
      for (; i < end; i++) {
        const code = text.charCodeAt(i);
        if (code > 0x7f) byte += moreBytes(text, i, code);
      }
    }
    this.bytes[this.bytes.length - 1] = byte;
  }

  byteOf(index: number): number {
    const block = Math.floor(index / STRIDE);
    const first = block * STRIDE;
    let byte = this.bytes[block]!;
    if (this.isAscii(block)) return byte + index - first;
    for (let i = first; i < index; i++) byte += 1 + moreBytes(this.text, i, this.text.charCodeAt(i));
    return byte;
  }

  indexOf(byte: number): number {
    let low = 0;
    let high = this.bytes.length - 1;
    while (high - low > 1) {
      const middle = (low + high) >> 1;
      if (this.bytes[middle]! <= byte) low = middle;
      else high = middle;
    }
    let index = low * STRIDE;
    let at = this.bytes[low]!;
    if (this.isAscii(low)) return index + byte - at;
    while (at < byte && index < this.text.length) {
      at += 1 + moreBytes(this.text, index, this.text.charCodeAt(index));
      if (at > byte) break;
      index++;
    }
    return index;
  }

  private isAscii(block: number): boolean {
    const next = this.bytes[block + 1];
    return next !== undefined && next - this.bytes[block]! === Math.min(STRIDE, this.text.length - block * STRIDE);
  }
}

/**
 * How many bytes beyond the first the unit at `i` adds: a pair of surrogates makes four bytes, three of them counted at
 * its first half; a lone surrogate is written as the replacement character, which has three.
 */
function moreBytes(text: string, i: number, code: number): number {
  if (code < 0x80) return 0;
  if (code < 0x800) return 1;
  if (code < 0xd800 || code > 0xdfff) return 2;
  if (code < 0xdc00) return 2;
  const before = text.charCodeAt(i - 1);
  return before >= 0xd800 && before <= 0xdbff ? 0 : 2;
}
