// What a part's reference tells of it.

import { onceByText } from "../text.js";

/** U of U12, #PWR of #PWR01. */
export const prefixOf = onceByText((ref) => /^[a-z#]*/i.exec(ref)![0].toUpperCase());

const IC: ReadonlySet<string> = new Set(["U", "IC", "MODULE", "MOD", "M"]);

export const isIc = (ref: string): boolean => IC.has(prefixOf(ref));

/** Chips, and supplies that are bought whole: PS1. */
export const mayConvert = (ref: string): boolean => isIc(ref) || prefixOf(ref) === "PS";

/** Also as other programs number them, whose boards KiCad imports: CON1, TB1. */
const CONNECTOR: ReadonlySet<string> = new Set(["J", "P", "CN", "CON", "USB", "TB"]);

export const isConnectorRef = (ref: string): boolean => CONNECTOR.has(prefixOf(ref));

/** Oscillators go by the same letters. */
const CRYSTAL: ReadonlySet<string> = new Set(["Y", "X", "XTAL", "XT", "OSC"]);

export const isCrystalRef = (ref: string): boolean => CRYSTAL.has(prefixOf(ref));
