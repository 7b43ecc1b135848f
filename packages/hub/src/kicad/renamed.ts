// Nets that only have another name. KiCad names many after their parts, and each version after another pin of them, so
// that a board from an older KiCad has other names than its schematic until somebody brings it up to date. People and
// agents read the schematic's: `asDrawn` gives a board with these, to read and never to write.

import { createHash } from "node:crypto";
import { BoardFile } from "@gavrovesk/kicad/board";
import { once } from "@gavrovesk/kicad/util";
import type { NetPad } from "@gavrovesk/protocol/kicad/compare";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { type Finding, type Netlist, type NetlistNet, netIn } from "@gavrovesk/protocol/kicad/reports";
import { groupBy } from "@gavrovesk/protocol/lists";

export const NO_NET = "—";

/** A pad's net on two sides. */
export interface PadNets {
  old: string;
  now: string;
}

/** Tells the pads whose net went over to its new name with all its pads, and met no others there. */
export function renaming(pads: readonly PadNets[]): (pad: PadNets) => boolean {
  const ends = (side: keyof PadNets, other: keyof PadNets) =>
    new Map([...groupBy(pads, (pad) => pad[side])].map(([net, all]) => [net, new Set(all.map((one) => one[other]))]));
  const [became, came] = [ends("old", "now"), ends("now", "old")];
  return ({ old, now }) => {
    const sources = came.get(now)!;
    return (
      old !== NO_NET &&
      now !== NO_NET &&
      became.get(old)!.size === 1 &&
      sources.size === 1 + Number(sources.has(NO_NET))
    );
  };
}

type PadOnNet = Pick<NetPad, "ref" | "pad" | "net">;

/** The nets of a board that its schematic calls otherwise, and that join the same pins there, with its names of them. */
export function renamedNets(board: readonly PadOnNet[], schematic: readonly NetlistNet[]): Map<string, string> {
  const key = ({ ref, pad }: Omit<PadOnNet, "net">) => `${ref}\n${pad}`;
  const nets = new Map(
    schematic.flatMap(({ name, nodes }) => nodes.map(({ ref, pin }) => [key({ ref, pad: pin }), unescapeNet(name)])),
  );
  const numbered = board.filter(({ pad }) => pad !== "");
  const pads = numbered.map((pad) => ({ old: unescapeNet(pad.net), now: nets.get(key(pad)) ?? NO_NET }));
  // A pin whose pad has no net yet will have the schematic's.
  const isRenamed = renaming(pads);
  return new Map(pads.flatMap((pad) => (pad.old !== pad.now && isRenamed(pad) ? [[pad.old, pad.now]] : [])));
}

/** The same of a board as it was read; also of one that is given as drawn. */
export function renamedOn({ board, netlist }: { board: BoardFile | null; netlist: Netlist | null }) {
  const pads = (board?.footprints() ?? []).flatMap(({ reference: ref, pads }) =>
    pads.flatMap(({ number: pad, net }) => (net ? { ref, pad, net } : [])),
  );
  const given = [...(board ? namesOnFile(board) : NONE)].map((names) => names.map(unescapeNet) as [string, string]);
  return new Map([...renamedNets(pads, netlist?.nets ?? []), ...given]);
}

const NONE: ReadonlyMap<string, string> = new Map();
const called = new WeakMap<BoardFile, ReadonlyMap<string, string>>();

/**
 * What the schematic calls nets of a board, where that differs in the name alone. None that would then pass for another
 * net of the board, nor one whose name the schematic has for another: who gives that name means the schematic's.
 */
export function schematicNames(board: BoardFile, nets: readonly NetlistNet[]): ReadonlyMap<string, string> {
  const drawn = new Map(nets.map(({ name }) => [unescapeNet(name), name]));
  const own = new Map(board.netNames().map((name) => [unescapeNet(name), name]));
  // Reading all pads of a large board takes seconds.
  if (drawn.size === 0 || [...own.keys()].every((name) => drawn.has(name))) return NONE;
  const renamed = renamedOn({ board, netlist: { parts: [], nets: [...nets] } });
  return new Map(
    [...renamed].flatMap(([was, is]) => (own.has(is) || drawn.has(was) ? [] : [[own.get(was)!, drawn.get(is)!]])),
  );
}

/** The board as its schematic names its nets; the very same board where it does so itself. */
export function asDrawn(board: BoardFile, nets: readonly NetlistNet[] | undefined): BoardFile {
  const names = schematicNames(board, nets ?? []);
  if (names.size === 0) return board;
  const drawn = withNames(board, names);
  called.set(drawn, names);
  return drawn;
}

/** A board that `asDrawn` gave, by its file's own names again. */
export function onFile(board: BoardFile): BoardFile {
  const names = called.get(board);
  return names ? withNames(board, new Map([...names].map(([was, is]) => [is, was]))) : board;
}

function withNames({ file, text }: BoardFile, names: ReadonlyMap<string, string>): BoardFile {
  const named = text.replace(/(\(net(?:_name)?\s+(?:\d+\s+)?)"([^"]*)"/g, (whole, head: string, name: string) =>
    names.has(name) ? `${head}"${names.get(name)}"` : whole,
  );
  return new BoardFile(file, named);
}

/** The file's names of the nets that `asDrawn` gave others, with these. */
const namesOnFile = (board: BoardFile): ReadonlyMap<string, string> => called.get(board) ?? NONE;

/** What a board given as drawn calls a net that somebody may name as its file does. */
export const nameNow = (board: BoardFile, net: string): string => namesOnFile(board).get(net) ?? net;

/** What its file calls one of its nets. */
export const nameOnFile = (board: BoardFile, net: string): string =>
  fileNames(board).find(([drawn]) => drawn === net)?.[1] ?? net;

/** For a board's thread to find the question by. */
export const RENAMED = import.meta.url;

/** Of a board given as drawn, the nets that its file calls otherwise, with the file's names. */
export const fileNames = (board: BoardFile): [net: string, onFile: string][] =>
  [...namesOnFile(board)].map(([own, drawn]) => [drawn, own]);

/** A netlist's nets as threads are given them with each question: in memory that they share. */
export interface SentNets {
  key: string;
  bytes: Uint8Array;
}

export const sentNets = once(({ nets }: Netlist): SentNets => {
  const data = Buffer.from(JSON.stringify(nets));
  const bytes = new Uint8Array(new SharedArrayBuffer(data.length));
  bytes.set(data);
  return { key: createHash("sha256").update(data).digest("hex"), bytes };
});

export const netsSent = ({ bytes }: SentNets): NetlistNet[] => JSON.parse(Buffer.from(bytes).toString("utf8"));

/**
 * What a board calls the schematic's nets, also where it lags behind in more than names: a net is the one that has most
 * of its pads, or one of the same name. Whoever puts a pad on a net that others are on needs the board's name.
 * @param moving parts whose own pads count only where a net has no others
 */
export function namesOnBoard(
  board: BoardFile,
  schematic: readonly NetlistNet[],
  moving: readonly string[],
): Map<string, string> {
  const drawn = new Map(
    schematic.flatMap(({ name, nodes }) =>
      name.startsWith("unconnected-") ? [] : nodes.map(({ ref, pin }) => [`${ref}\n${pin}`, name]),
    ),
  );
  const pads = board.footprints().flatMap(({ reference: ref, pads }) =>
    pads.flatMap(({ number, net: own }) => {
      const net = drawn.get(`${ref}\n${number}`);
      return own && number !== "" ? { own, net, stays: !moving.includes(ref) } : [];
    }),
  );
  const shares = [...groupBy(pads, ({ own }) => own)].flatMap(([own, all]) =>
    [...groupBy(all, ({ net }) => net)].flatMap(([net, joined]) => {
      const staying = joined.filter(({ stays }) => stays).length;
      const isSame = net === own && staying > 0;
      if (net === undefined || !(isSame || joined.length * 2 > all.length)) return [];
      return { own, net, rank: [Number(isSame), staying, joined.length] };
    }),
  );
  const names = new Map<string, string>();
  // Of one net, the board may have two.
  for (const { own, net } of shares.sort((a, b) => compareRanks(b.rank, a.rank)))
    if (!names.has(net)) names.set(net, own);
  return names;
}

const compareRanks = (a: readonly number[], b: readonly number[]): number =>
  a.map((rank, i) => rank - b[i]!).find((by) => by !== 0) ?? 0;

export const isNetConflict = ({ type }: Pick<Finding, "type">): boolean => type === "net_conflict";

/** Of what KiCad tells of pads on other nets than the schematic's, that which only a name makes. */
export const isRenaming = (finding: Finding, renamed: ReadonlyMap<string, string>): boolean =>
  isNetConflict(finding) && finding.items.some((item) => renamed.has(unescapeNet(netIn(item) ?? "")));
