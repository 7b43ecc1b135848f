// The two orders in which the system sorts texts. Never sort by the machine's own locale: the hub and a browser in
// another country must agree.

const collator = new Intl.Collator("en", { numeric: true });

/** Natural order, for people: R2 before R10. */
export const naturalOrder = (a: string, b: string): number => collator.compare(a, b);

/** Plain order by code units, for files and keys. */
export const plainOrder = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0);

export const clamp = (value: number, lo: number, hi: number): number => Math.min(hi, Math.max(lo, value));
