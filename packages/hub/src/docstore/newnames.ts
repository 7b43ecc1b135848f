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
const REFERENCE = String.raw`(?<![\w+]|\w\.|(?<!\w)/)[A-Za-z_]+\d+(?:_deleted\d*)?(?=[A-Z]?(?![\w+]))`;

type Names = readonly (readonly [was: string, is: string])[];

/**
 * The new names, and one for each that was on record for something else, such as a part that is gone: "R7_deleted". That
 * gives the name back once it is free again, so that whoever undoes an annotation has all of it as it was.
 * @param earlier what has been named anew before, the oldest first
 */
export function withDeleted(names: Names, earlier: readonly Names[]): Names {
  const aside = new Set<string>();
  for (const [was, is] of earlier.flat()) {
    aside.delete(was);
    if (DELETED.test(is)) aside.add(is);
  }
  const asideFor = (name: string) => [...aside].filter((one) => one.replace(DELETED, "") === name);
  const olds = new Set(names.map(([was]) => was));
  const news = new Set(names.map(([, is]) => is));
  const taken = [...news].filter((name) => !olds.has(name));
  const free = [...olds].filter((name) => !news.has(name));
  return [
    ...names,
    ...taken.map((name) => [name, asDeleted(name, asideFor(name).length + 1)] as const),
    ...free.flatMap((name) =>
      asideFor(name)
        .slice(-1)
        .map((one) => [one, name] as const),
    ),
  ];
}

const DELETED = /_deleted\d*/;

/** A net has the name of its pin: "Net-(R7-Pad1)". */
const asDeleted = (name: string, nth: number): string =>
  name.replace(/-\([^-)]*|$/, (part) => `${part}_deleted${nth > 1 ? nth : ""}`);

/** The value with the new names in place of the old ones, all at once: parts may have changed theirs among themselves. */
export function withNewNames<Value>(value: Value, { parts, nets }: NewNames): Value {
  const partNames = new Map(parts);
  const slugs = new Map(parts.map(([was, is]) => [was.toLowerCase(), is.toLowerCase()]));
  const netNames = new Map([...nets.map(([was, is]) => [unescapeNet(was), unescapeNet(is)] as const), ...nets]);

  const longestFirst = [...netNames.keys()].sort((a, b) => b.length - a.length);
  const names = new RegExp([...longestFirst.map(escapeRegExp), REFERENCE].join("|"), "g");
  const inText = (text: string) => text.replace(names, (name) => netNames.get(name) ?? partNames.get(name) ?? name);
  const renamed = (text: string, key: string) => {
    if (NETS.has(key)) return netNames.get(text) ?? text;
    return (SLUGS.has(key) && slugs.get(text)) || inText(text);
  };

  const walk = (from: unknown, key: string): unknown => {
    if (typeof from === "string") return renamed(from, key);
    if (Array.isArray(from)) return from.map((one) => walk(one, key));
    if (!isRecord(from)) return from;
    return Object.fromEntries(
      Object.entries(from).map(([name, one]) => {
        if (isText(one) && BY_PART.has(key) && (name === "id" || name === "name"))
          return [name, renamed(one, "region")];
        if (name === "id") return [name, one];
        return [partNames.get(name) ?? name, OTHERS.has(name) ? one : walk(one, name)];
      }),
    );
  };
  return walk(value, "") as Value;
}
