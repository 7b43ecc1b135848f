// Whether one of KiCad's files is there whole: some programs write theirs in place, so that a reader may meet half of one.

const QUOTE = 34;
const OPEN = 40;
const CLOSE = 41;
const BACKSLASH = 92;

/** Whether a text, or its UTF-8 bytes, is exactly one whole list with nothing but blanks around it. */
export function isWholeSexpr(text: string | Uint8Array): boolean {
  const bytes = typeof text === "string" ? Buffer.from(text) : text;
  let depth = 0;
  let lists = 0;
  let quoted = false;
  for (let i = 0; i < bytes.length; i++) {
    const byte = bytes[i]!;
    if (quoted) {
      if (byte === BACKSLASH) i++;
      else if (byte === QUOTE) quoted = false;
    } else if (byte === OPEN) {
      if (depth === 0) lists++;
      depth++;
    } else if (byte === CLOSE) {
      if (--depth < 0) return false;
    } else if (depth === 0) {
      if (byte > 32) return false;
    } else if (byte === QUOTE) quoted = true;
  }
  return !quoted && depth === 0 && lists === 1;
}
