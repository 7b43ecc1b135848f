// What a part's reference tells of it.

/** U of U12, #PWR of #PWR01. */
export const prefixOf = (ref: string): string => /^[a-z#]*/i.exec(ref)![0].toUpperCase();

const IC: ReadonlySet<string> = new Set(["U", "IC", "MODULE", "MOD", "M"]);

export const isIc = (ref: string): boolean => IC.has(prefixOf(ref));
