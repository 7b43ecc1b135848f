// What a document says of parts and nets, after KiCad annotated the schematic anew or somebody gave a net another name:
// it names them by their references and names, in its fields as in its sentences.

import type { NewNames } from "@gavrovesk/protocol/events";
import { isRecord, isText } from "@gavrovesk/protocol/json";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { unique } from "@gavrovesk/protocol/lists";
import { DELETED } from "@gavrovesk/protocol/newnames";
import { escapeRegExp } from "@gavrovesk/protocol/text";

/** How a document follows new names once, though the hub may be killed meanwhile. */
export interface Following {
  /** Whether a file came along with the names, as from git, and so has them. */
  cameAlong(file: string): boolean;
  /** Whether a file with this hash is what an earlier go wrote. */
  isWritten(hash: string | null): boolean;
  /** To be called with the hash of what is about to be written. */
  writing(hash: string): Promise<void>;
}

/** In these fields a word such as "R10" is no part's: a resistor's value, a maker's number, a check of a bench. */
const OTHERS: ReadonlySet<string> = new Set(
  "at by rev next date url value size mpn lcsc part symbol datasheet found function kicad measure board".split(" "),
);
/** In these it is the name of a net. */
const NETS: ReadonlySet<string> = new Set(["net", "nets", "pairs", "ground", "pos", "neg"]);
/** In these it stands as a bench probes it: "V(/OUT,GND)". */
const PROBES: ReadonlySet<string> = new Set(["of", "probes", "output", "reference"]);
/** The layout plan writes regions and blocks by the parts that they are for: "u3". */
const SLUGS: ReadonlySet<string> = new Set(["region", "blocks", "target"]);
/** Only in these lists is an item's id that of a part. */
const BY_PART: ReadonlySet<string> = new Set(["edges", "regions"]);

/** A reference, which a unit's letter may follow. "/R7" and "D1+" are nets, and the "C3" of "U1.C3" is a pin. */
const REFERENCE = String.raw`(?<![\w+]|\w\.|(?<!\w)/)[A-Za-z_]+\d+(?:_deleted\d*)?(?=[A-Z]?(?![\w+]))`;

/**
 * Another net's name may begin or end with this one: "/LAMP_ON", "/LAMP/ON", "/USB_D+". The
 * two of a pair stand as "/A//B".
 */
const BEFORE_NET = String.raw`(?<![\w+])`;
const AFTER_NET = String.raw`(?![\w+]|/\w|-(?!\w))`;
const netPattern = (name: string): string => `${BEFORE_NET}${escapeRegExp(name)}${AFTER_NET}`;

/** In a sentence "OUT", "RESET" and "5V" may be something else. */
const NO_WORD = /[/_(]/;

type Names = readonly (readonly [was: string, is: string])[];

/**
 * The new names, and one for each that was on record for something else, such as a part that is gone: "R7_deleted".
 * That gives the name back once it is free again, so that whoever undoes an annotation has all of it as it was.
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

/** A net has the name of its pin: "Net-(R7-Pad1)". */
const asDeleted = (name: string, nth: number): string =>
  name.replace(/-\([^-)]*|$/, (part) => `${part}_deleted${nth > 1 ? nth : ""}`);

/**
 * The value with the new names in place of the old ones, all at once: parts may have changed theirs among themselves.
 */
export function withNewNames<Value>(value: Value, { parts, nets }: NewNames): Value {
  const partNames = new Map(parts);
  const slugs = new Map(parts.map(([was, is]) => [was.toLowerCase(), is.toLowerCase()]));
  const netNames = new Map([...nets.map(([was, is]) => [unescapeNet(was), unescapeNet(is)] as const), ...nets]);

  const longestFirst = [...netNames.keys()].sort((a, b) => b.length - a.length);
  const anyOf = (names: readonly string[]) => new RegExp([...names.map(netPattern), REFERENCE].join("|"), "g");
  const [probed, said] = [anyOf(longestFirst), anyOf(longestFirst.filter((name) => NO_WORD.test(name)))];
  const inProbe = (text: string) => text.replace(probed, (name) => netNames.get(name) ?? partNames.get(name) ?? name);
  /** "/LAMP becomes /LAMP_OUT" tells of the new name itself, and has to go on naming both. */
  const tellsOf = (text: string, name: string) => !netNames.has(name) && new RegExp(netPattern(name)).test(text);
  const inSentence = (text: string) =>
    text.replace(said, (name) => {
      const net = netNames.get(name);
      return net === undefined ? (partNames.get(name) ?? name) : tellsOf(text, net) ? name : net;
    });
  const renamed = (text: string, key: string) => {
    if (NETS.has(key)) return netNames.get(text) ?? text;
    const named = SLUGS.has(key) ? (slugs.get(text) ?? netNames.get(text)) : undefined;
    return named || (PROBES.has(key) ? inProbe(text) : inSentence(text));
  };

  const walk = (from: unknown, key: string): unknown => {
    if (typeof from === "string") return renamed(from, key);
    if (Array.isArray(from)) {
      const list = from.map((one) => walk(one, key));
      // Somebody may have added the new name by hand.
      return key === "nets" && list.every(isText) ? unique(list) : list;
    }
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
