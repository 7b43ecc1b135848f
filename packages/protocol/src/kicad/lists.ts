// The ground that both readers of KiCad's bracketed texts stand on. Boards grow to many megabytes of which a reader
// mostly wants a few items. So a text is only checked as a whole, which notes where its longer lists end, and what lies
// inside a list is read when somebody asks for it.
import { type ByteMap, byteMap } from "./bytes.js";

const QUOTE = 34;
const OPEN = 40;
const CLOSE = 41;
const BACKSLASH = 92;

/** Lists of at least this many characters are noted; shorter ones are quickly passed over. */
const LONG = 128;

/**
 * KiCad 9.0 wrote a teardrop's last value without its opening bracket, and KiCad reads it so. It is passed over here.
 */
const UNOPENED = ")filter_ratio ";
const UNOPENED_F = UNOPENED.charCodeAt(1);

/** Why a text is not exactly one list, and the byte offset where that shows. */
export class ListFault {
  constructor(
    readonly what: string,
    readonly offset: number,
  ) {}
}

/** What `readInside` meets. All places are string indices. */
export interface ListVisitor {
  /** `number` is what `readInside` takes to go on inside that list. */
  list(number: number, from: number, to: number): void;
  /** A quoted atom's place includes its quotes. */
  atom(from: number, to: number, quoted: boolean): void;
}

/**
 * A checked text and its long lists in the order in which they open, the top-level list first as number 0. Lists
 * directly inside the top-level list are noted whatever their length.
 */
export class CheckedText {
  readonly bytes: ByteMap;
  /** Where each noted list starts and ends, as string indices. */
  starts = new Int32Array(64);
  ends = new Int32Array(64);
  /** The number of the first noted list after each one that does not lie inside it. */
  private next = new Int32Array(64);

  /** Throws a `ListFault`. */
  constructor(readonly text: string) {
    this.bytes = byteMap(text);
    let i = skipBlank(text, 0);
    if (i === text.length) throw new ListFault("no list", 0);
    if (text.charCodeAt(i) !== OPEN) throw this.outside(i);
    i = skipBlank(text, this.check(i));
    if (i < text.length) throw this.outside(i);
  }

  /** Checks the list that opens at `first`, notes the long ones in it and gives its end. */
  private check(first: number): number {
    const { text } = this;
    const { length } = text;
    let { starts, ends, next } = this;
    let count = 0;
    /** The numbers of the open lists. A short list's number is given out again once it is closed. */
    const open: number[] = [];
    for (let i = first; i < length; i++) {
      const code = text.charCodeAt(i);
      if (code > CLOSE || code < QUOTE) continue;
      if (code === OPEN) {
        if (count === starts.length) {
          this.grow();
          ({ starts, ends, next } = this);
        }
        starts[count] = i;
        open.push(count++);
      } else if (code === CLOSE) {
        const list = open.pop()!;
        if (i - starts[list]! >= LONG) {
          ends[list] = i + 1;
          next[list] = count;
        } else if (open.length < 2) {
          ends[list] = i + 1;
          next[list] = count = list + 1;
        } else count = list;
        if (open.length === 0) return i + 1;
        if (text.charCodeAt(i + 1) === UNOPENED_F) i = pastUnopened(text, i);
      } else if (code === QUOTE) {
        const end = stringEnd(text, i);
        if (end < 0) throw this.fault("an unterminated string", i);
        i = end - 1;
      }
    }
    throw this.fault("an unclosed list", starts[open[open.length - 1]!]!);
  }

  private grow(): void {
    for (const key of ["starts", "ends", "next"] as const) {
      const larger = new Int32Array(this[key].length * 2);
      larger.set(this[key]);
      this[key] = larger;
    }
  }

  private outside(i: number): ListFault {
    const code = this.text.charCodeAt(i);
    if (code === OPEN) return this.fault("a second top-level list", i);
    return this.fault(code === CLOSE ? "an unmatched )" : "text outside the top-level list", i);
  }

  private fault(what: string, i: number): ListFault {
    return new ListFault(what, this.bytes.byteOf(i));
  }

  /** Tells a visitor what lies directly inside a list after its name. `number` is -1 for a list that was not noted. */
  readInside(number: number, afterName: number, visitor: ListVisitor): void {
    const { text, starts } = this;
    // The noted lists inside this one follow it.
    let noted = number + 1;
    const notedEnd = number < 0 ? 0 : this.next[number]!;
    for (let i = afterName; ; ) {
      const code = text.charCodeAt(i);
      let end = i + 1;
      if (code === CLOSE) return;
      if (code === UNOPENED_F && text.startsWith(UNOPENED, i - 1)) {
        i = pastUnopened(text, i - 1) + 1;
        continue;
      }
      if (code === OPEN) {
        if (noted < notedEnd && starts[noted] === i) {
          end = this.ends[noted]!;
          visitor.list(noted, i, end);
          noted = this.next[noted]!;
        } else {
          end = listEnd(text, i);
          visitor.list(-1, i, end);
        }
      } else if (code === QUOTE) {
        end = stringEnd(text, i);
        visitor.atom(i, end, true);
      } else if (code > 32) {
        end = tokenEnd(text, i);
        visitor.atom(i, end, false);
      }
      i = end;
    }
  }

  /** Tells where the lists of a name lie that open between two places. */
  find(name: string, from: number, to: number, found: (from: number, to: number) => void): void {
    const { text } = this;
    for (let i = from; i < to; i++) {
      const code = text.charCodeAt(i);
      if (code === QUOTE) i = stringEnd(text, i) - 1;
      else if (code === OPEN) {
        const first = skipBlank(text, i + 1);
        if (text.startsWith(name, first) && tokenEnd(text, first) === first + name.length) found(i, listEnd(text, i));
      }
    }
  }
}

/** Whether a character code ends a bare token: white space (every code up to 32), a bracket or a double quote. */
export function isDelimiter(code: number): boolean {
  return code <= 32 || code === OPEN || code === CLOSE || code === QUOTE;
}

/** The index of the first character at or after `i` that is no white space. */
export function skipBlank(text: string, i: number): number {
  while (text.charCodeAt(i) <= 32) i++;
  return i;
}

/** The index of the first delimiter at or after `i`. */
export function tokenEnd(text: string, i: number): number {
  while (i < text.length && !isDelimiter(text.charCodeAt(i))) i++;
  return i;
}

/** The index past the closing quote of the string that opens at `i`, or -1 when the text ends before it. */
function stringEnd(text: string, i: number): number {
  for (i++; i < text.length; i++) {
    const code = text.charCodeAt(i);
    if (code === QUOTE) return i + 1;
    if (code === BACKSLASH) i++;
  }
  return -1;
}

/** The index past the closing bracket of the list that opens at `i`, in a checked text. */
function listEnd(text: string, i: number): number {
  for (let depth = 0; ; i++) {
    const code = text.charCodeAt(i);
    if (code > CLOSE || code < QUOTE) continue;
    if (code === OPEN) depth++;
    else if (code === CLOSE) {
      if (--depth === 0) return i + 1;
      if (text.charCodeAt(i + 1) === UNOPENED_F) i = pastUnopened(text, i);
    } else if (code === QUOTE) i = stringEnd(text, i) - 1;
  }
}

/** The closing bracket that has no opening one, where such a list follows the bracket at `i`; otherwise `i`. */
function pastUnopened(text: string, i: number): number {
  return text.startsWith(UNOPENED, i) ? Math.max(i, text.indexOf(")", i + 1)) : i;
}

/** What an atom stands for: its text, without quotes and escapes when it is quoted. */
export function atomValue(text: string, from: number, to: number, quoted: boolean): string {
  if (!quoted) return detached(text.slice(from, to));
  const raw = text.slice(from + 1, to - 1);
  if (!raw.includes("\\")) return detached(raw);
  return raw.replace(/\\(.)/gs, (_, c: string) => (c === "n" ? "\n" : c === "t" ? "\t" : c === "r" ? "\r" : c));
}

/**
 * V8 keeps the whole file's text as long as any slice of 13 or more characters is in use: one remembered uuid would
 * hold a whole board. A slice of a joined string only holds the joined string.
 */
function detached(slice: string): string {
  return slice.length < 13 || slice.length > 1000 ? slice : ` ${slice}`.slice(1);
}
