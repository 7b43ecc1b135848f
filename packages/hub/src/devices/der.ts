// Writes ASN.1 values in DER (ITU-T X.690): a tag, a length, and the contents.

export function element(tag: number, ...contents: readonly Uint8Array[]): Buffer {
  const body = Buffer.concat(contents);
  // A length below 128 is its own byte. A longer one follows a byte that holds 0x80 plus the count
  // of length bytes: 300 gives 82 01 2c.
  if (body.length < 0x80) return Buffer.concat([Buffer.of(tag, body.length), body]);
  const length = bigEndian(body.length);
  return Buffer.concat([Buffer.of(tag, 0x80 | length.length), length, body]);
}

export const sequence = (...items: readonly Uint8Array[]) => element(0x30, ...items);
export const set = (...items: readonly Uint8Array[]) => element(0x31, ...items);
export const octets = (content: Uint8Array) => element(0x04, content);
/**
 * `unused` counts the padding bits at the end of the last byte.
 */
export const bits = (content: Uint8Array, unused = 0) => element(0x03, Buffer.of(unused), content);
export const utf8 = (text: string) => element(0x0c, Buffer.from(text));
export const TRUE = element(0x01, Buffer.of(0xff));
/** An explicit context tag. */
export const tagged = (tag: number, content: Uint8Array) => element(0xa0 + tag, content);

/** A number that is not negative, given big-endian. */
export function integer(bytes: Uint8Array): Buffer {
  let start = 0;
  // DER wants the shortest form, but the last byte stays, so zero is still one byte.
  while (start < bytes.length - 1 && bytes[start] === 0) start++;
  const short = bytes.subarray(start);
  // A set top bit would read as a negative number, hence the zero byte before it: 0x80 becomes 00
  // 80.
  return element(0x02, ...(short[0]! & 0x80 ? [Buffer.of(0)] : []), short);
}

/**
 * The first two arcs share one byte, so 1.2 gives 42. Later ones, which must stay below 2^32, are
 * split into groups of seven bits, highest first, with the top bit set on all but the last: 840
 * gives 86 48.
 */
export function oid(dotted: string): Buffer {
  const [first, second, ...rest] = dotted.split(".").map(Number) as [number, number, ...number[]];
  const arcs = rest.flatMap((arc) => {
    const groups = [arc & 0x7f];
    for (let left = arc >>> 7; left > 0; left >>>= 7) groups.unshift((left & 0x7f) | 0x80);
    return groups;
  });
  return element(0x06, Buffer.of(40 * first + second, ...arcs));
}

/** UTCTime, whose year has two digits, and GeneralizedTime from 2050 on (RFC 5280, 4.1.2.5). */
export function time(date: Date): Buffer {
  // The fraction goes first, or its digits would stay.
  const digits = `${date
    .toISOString()
    .replace(/\.\d+Z$/, "")
    .replace(/\D/g, "")}Z`;
  return date.getUTCFullYear() < 2050
    ? element(0x17, Buffer.from(digits.slice(2)))
    : element(0x18, Buffer.from(digits));
}

function bigEndian(value: number): Buffer {
  const hex = value.toString(16);
  // Hex decoding drops an odd last digit, so 300 is padded from "12c" to "012c".
  return Buffer.from(hex.padStart(hex.length + (hex.length % 2), "0"), "hex");
}
