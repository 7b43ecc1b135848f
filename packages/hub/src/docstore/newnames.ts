// What a document says of parts and nets, after KiCad annotated the schematic anew: it names them by their references, in
// its fields as in its sentences.

import type { NewNames } from "@gavrovesk/protocol/events";
import { isRecord, isText } from "@gavrovesk/protocol/json";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { escapeRegExp } from "@gavrovesk/protocol/text";

/** In these fields a word such as "R10" is no part's: a resistor's value, a maker's number, a check of a bench. */
const OTHERS: ReadonlySet<string> = new Set(
  "at by rev next date url value size mpn lcsc part symbol datasheet found function kicad measure board".split(" "),
);
/** In these it is the name of a net. */
const NETS: ReadonlySet<string> = new Set(["net", "nets", "pairs", "ground", "pos", "neg"]);
/** The layout plan writes regions and blocks by the parts that they are for: "u3". */
const SLUGS: ReadonlySet<string> = new Set(["region", "blocks", "target"]);
/** Only in these lists is an item's id that of a part. */
const BY_PART: ReadonlySet<string> = new Set(["edges", "regions"]);

/** A reference, which a unit's letter may follow. "/R7" and "D1+" are nets, and the "C3" of "U1.C3" is a pin. */
const REFERENCE = String.raw`(?<![\w+]|\w\.|(?<!\w)/)[A-Za-z_]+\d+(?=[A-Z]?(?![\w+]))`;

/**
 * The value with the new names in place of the old ones, all at once: parts may have changed theirs among themselves. What it
 * has for a part that is gone, and whose reference another has now, goes.
 */
export function withNewNames<Value>(value: Value, { parts, nets }: NewNames): Value {
  const partNames = new Map(parts);
  const slugs = new Map(parts.map(([was, is]) => [was.toLowerCase(), is.toLowerCase()]));
  const netNames = new Map([...nets.map(([was, is]) => [unescapeNet(was), unescapeNet(is)] as const), ...nets]);
  const taken = new Set(partNames.values());
  const isGone = (name: unknown) => taken.has(name as string) && !partNames.has(name as string);

  const longestFirst = [...netNames.keys()].sort((a, b) => b.length - a.length);
  const names = new RegExp([...longestFirst.map(escapeRegExp), REFERENCE].join("|"), "g");
  const inText = (text: string) => text.replace(names, (name) => netNames.get(name) ?? partNames.get(name) ?? name);
  const renamed = (text: string, key: string) => {
    if (NETS.has(key)) return netNames.get(text) ?? text;
    return (SLUGS.has(key) && slugs.get(text)) || inText(text);
  };

  const walk = (from: unknown, key: string): unknown => {
    if (typeof from === "string") return renamed(from, key);
    if (Array.isArray(from)) {
      const partOf = (one: unknown) => (isRecord(one) ? (one.ref ?? (BY_PART.has(key) ? one.id : undefined)) : one);
      const kept = NETS.has(key) ? from : from.filter((one) => !isGone(partOf(one)));
      return kept.map((one) => walk(one, key));
    }
    if (!isRecord(from)) return from;
    return Object.fromEntries(
      Object.entries(from).flatMap(([name, one]) => {
        if (isGone(name)) return [];
        if (isText(one) && BY_PART.has(key) && (name === "id" || name === "name"))
          return [[name, renamed(one, "region")]];
        if (name === "id") return [[name, one]];
        return [[partNames.get(name) ?? name, OTHERS.has(name) ? one : walk(one, name)]];
      }),
    );
  };
  return walk(value, "") as Value;
}
