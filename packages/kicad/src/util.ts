// Small value functions shared by every reader and writer of KiCad texts.

declare const crypto: { randomUUID(): string };

/** An atom's text as a number: the fallback when it is absent or empty, NaN when it is no decimal number. */
export function numberOf(text: string | undefined, fallback = 0): number {
  if (text === undefined || text === "") return fallback;
  // Number() also reads "0x1f", "0b11" and "0o7".
  return text.charCodeAt(1) > 64 && /^0[xbo]/i.test(text) ? Number.NaN : Number(text);
}

/** A reader that reads each object once and answers the same result for as long as the object lives. */
export function once<K extends object, T>(read: (from: K) => T): (from: K) => T {
  const known = new WeakMap<K, { result: T }>();
  return (from) => {
    let entry = known.get(from);
    if (entry === undefined) {
      entry = { result: read(from) };
      known.set(from, entry);
    }
    return entry.result;
  };
}

/** A record of which each field is made when it is first read. */
export function lazily<T extends object>(makers: { [Name in keyof T]: () => T[Name] }): T {
  const made = {} as T;
  for (const name of Object.keys(makers) as (keyof T)[])
    Object.defineProperty(made, name, {
      configurable: true,
      enumerable: true,
      get() {
        const value = makers[name]();
        Object.defineProperty(made, name, { value, enumerable: true });
        return value;
      },
    });
  return made;
}

export function randomUuid(): string {
  return crypto.randomUUID();
}

/** Whether a reference is that of one part. "R?" waits for its number, and any hole or logo may be called "REF**". */
export const isNumbered = (reference: string): boolean => /\d$/.test(reference);

/** The natural order of pin and pad numbers: digit runs by value, the rest by character code. */
export function strNumCmp(a: string, b: string): -1 | 0 | 1 {
  let i = 0;
  let j = 0;
  while (i < a.length && j < b.length) {
    if (isDigit(a.charCodeAt(i)) && isDigit(b.charCodeAt(j))) {
      let x = 0;
      let y = 0;
      while (isDigit(a.charCodeAt(i))) x = x * 10 + a.charCodeAt(i++) - 48;
      while (isDigit(b.charCodeAt(j))) y = y * 10 + b.charCodeAt(j++) - 48;
      if (x !== y) return x < y ? -1 : 1;
    }
    const c = i < a.length ? a.charCodeAt(i) : 0;
    const d = j < b.length ? b.charCodeAt(j) : 0;
    if (c !== d) return c < d ? -1 : 1;
    if (i < a.length) i++;
    if (j < b.length) j++;
  }
  if (i < a.length) return 1;
  return j < b.length ? -1 : 0;
}

function isDigit(code: number): boolean {
  return code >= 48 && code <= 57;
}
