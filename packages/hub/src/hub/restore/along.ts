// A sync writes onto a board what the schematic says: the nets of pads, and the fields and flags of parts. That is
// nobody's own change there, whoever synced. So it keeps no change from being taken out, and where board and schematic
// were in step before an Undo or Redo, the board follows the schematic that is left.

import { isDeepStrictEqual } from "node:util";
import { BoardFile, type FootprintInfo } from "@gavrovesk/kicad/board";
import { atomsOf, childrenOf, firstOf, glance } from "@gavrovesk/kicad/cst";
import { type BoardOp, editBoard, type PadNetRequest } from "@gavrovesk/kicad/pcbsync";
import { copperItems } from "@gavrovesk/kicad/route";
import { zones } from "@gavrovesk/kicad/zones";
import { boardFields, type Netlist, type NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { groupBy } from "@gavrovesk/protocol/lists";
import { partFlags } from "@gavrovesk/protocol/partvalue";
import {
  boardNetlist,
  followedNets,
  match,
  netFor,
  pinsOf,
  renameOps,
  renamesOf,
  sharedReferences,
  updates,
} from "../../design/pcbedit/sync.js";
import type { RestorePlan } from "../../design/restore.js";
import { type FileWrite, inside } from "../../design/write.js";
import { readHashed } from "../../files.js";
import type { Hub } from "../../hub.js";
import { drawnIn, inVersion } from "../drafts/effect.js";
import { lately } from "../lately.js";
import { designNetlist } from "../services.js";
import { inThread } from "../thread.js";
import { FLAGS, isLatest, type Made, markOps, marksOf, marksOn } from "./followed.js";
import { readLike } from "./format.js";
import { textAfter } from "./stranded.js";

/** A board with the netlist of its schematic. */
export interface Both {
  board: string;
  netlist: Netlist;
}

/** What on the board is as the schematic says: pads, fields and, for flags, footprints, by their uuids. */
export async function carriedOnto(hub: Hub, projectId: string, pcb: string, text: string): Promise<string[]> {
  const kicad = await hub.kicad();
  const design = (await hub.designOrNull(projectId))?.design;
  if (!kicad || design?.pcb !== pcb || design.sch === null) return [];
  const netlist = await designNetlist(hub, projectId);
  return lately(["in step", pcb, text, JSON.stringify(netlist)], () =>
    inThread(import.meta.url, inStep, [pcb, { board: text, netlist }]),
  );
}

export interface Brought {
  /** The board's write, if KiCad has yet to judge that. */
  write: FileWrite | null;
  /** The parts with pads that stay on their nets, as the schematic has them. */
  kept: readonly string[];
}

const NOTHING: Brought = { write: null, kept: [] };

/**
 * Has the board follow the schematic that a plan's writes leave, in what was in step before. What was out of step,
 * somebody may have wanted so.
 * @param mayWrite whether a board may be written that the plan leaves alone
 */
export async function bringAlong(
  hub: Hub,
  projectId: string,
  { writes, files }: RestorePlan,
  made: Made,
  mayWrite: (pcb: string) => Promise<boolean>,
): Promise<Brought> {
  const kicad = await hub.kicad();
  const found = await hub.designOrNull(projectId);
  const pcb = found?.design.pcb;
  if (!kicad || !found?.design.sch || !pcb) return NOTHING;
  if (!writes.some(({ path }) => path.endsWith(".kicad_sch") || (made.isPart && path === pcb))) return NOTHING;
  const { root, design } = found;
  const write = writes.find(({ path }) => path === pcb);
  const keepsNets = write !== undefined && !(await isLatest(hub, projectId, made));
  const left = await textAfter(root, writes, pcb);
  if (left === null || !(write || (await mayWrite(pcb)))) return NOTHING;
  const there = await readHashed(inside(root, pcb));
  const now = { board: there.text, netlist: await designNetlist(hub, projectId) };
  const drawn = await inVersion(hub, projectId, made.version, writes, (folder) => drawnIn(kicad, folder, design));
  const { parts, nets } = now.netlist;
  if (!keepsNets && isDeepStrictEqual({ parts, nets }, { parts: drawn.parts, nets: drawn.nets })) return NOTHING;
  const first = await readLike(hub, projectId, made.to, pcb, left);
  const then = { board: left, netlist: drawn };
  const brought = await inThread(import.meta.url, broughtAlong, [pcb, now, then, first, keepsNets]);
  if (!brought) return NOTHING;
  const { kept } = brought;
  if (write && brought.isSame) {
    const place = writes.indexOf(write);
    for (const list of [writes, files]) list.splice(place, 1);
    return { write: null, kept };
  }
  const board = write ?? { path: pcb, data: null, expect: there.hash };
  board.data = brought.text;
  if (!write) {
    writes.push(board);
    files.push({ status: "M", path: pcb });
  }
  return { write: brought.isNew ? board : null, kept };
}

/** A part that is both on the board and in the schematic. */
interface Placed {
  footprint: FootprintInfo;
  part: NetlistPart;
  /** Its fields and flags, there and there. */
  marks: ReadonlyMap<string, string>;
  drawn: ReadonlyMap<string, string>;
  /** Its pins, by the numbers of their pads. */
  pins: ReadonlyMap<string, PadNetRequest>;
  /** The numbers of the pads that are on other nets than their pins. */
  astray: ReadonlySet<string>;
}

const NO_PINS: ReadonlyMap<string, PadNetRequest> = new Map();

/** By the footprints' uuids. KiCad's netlist mixes up parts that share a reference. */
function placedParts(board: BoardFile, netlist: Netlist): Map<string, Placed> {
  const footprints = board.footprints();
  const kept = boardNetlist(netlist, footprints);
  const shared = sharedReferences(kept);
  const pins = pinsOf(netlist, board.syntax === 10);
  const { matched } = match(
    kept.parts.filter(({ ref }) => !shared.includes(ref)),
    footprints,
  );
  const placed = new Set(matched.values());
  // A net that only has another name joins the same pads.
  const names = new Set(board.netNames());
  const orphans = footprints.filter((each) => !placed.has(each));
  const nets = new Map([...followedNets(matched, orphans, pins)].filter(([, to]) => !names.has(to)));
  return new Map(
    [...matched].map(([part, footprint]) => {
      const ops = updates(part, footprint, pins, nets);
      return [
        footprint.uuid,
        {
          footprint,
          part,
          marks: marksOn(footprint),
          drawn: marksOf(new Map([...boardFields(part), ["Value", part.value]]), partFlags(part)),
          pins: pins.get(part.ref) ?? NO_PINS,
          astray: new Set(ops.flatMap((op) => (op.op === "set_pad_nets" ? [...op.padNets.keys()] : []))),
        },
      ];
    }),
  );
}

/** Threads call it. */
export function inStep(file: string, { board, netlist }: Both): string[] {
  return [...placedParts(new BoardFile(file, board), netlist).values()].flatMap((placed) => {
    const { footprint, marks, drawn, astray } = placed;
    const node = glance(footprint.node);
    const [fields, pads] = ["property", "pad"].map((kind) =>
      childrenOf(node, kind).map((list) => ({ name: atomsOf(list)[0] ?? "", id: firstOf(glance(list), "uuid") ?? "" })),
    );
    const isSame = (name: string) => marks.get(name) === drawn.get(name);
    return [
      ...fields!.flatMap(({ name, id }) => (drawn.has(name) && isSame(name) ? id : [])),
      ...pads!.flatMap(({ name, id }) => (astray.has(name) ? [] : id)),
      ...(FLAGS.every(isSame) ? [footprint.uuid] : []),
    ];
  });
}

/**
 * A board with what the schematic says of it, where it said just so before; null where nothing is
 * to be done. Threads call it.
 * @param first the board before the change that is taken out: what is as it was there has nothing to follow
 * @param keepsNets also these pads are to be on the schematic's nets: others have gone on from there
 */
export function broughtAlong(
  file: string,
  now: Both,
  then: Both,
  first: string | null,
  keepsNets = false,
): { text: string; isNew: boolean; isSame: boolean; kept: string[] } | null {
  const board = new BoardFile(file, then.board);
  const here = placedParts(now.board === then.board ? board : new BoardFile(file, now.board), now.netlist);
  const left = placedParts(board, then.netlist);
  const was = new Map(first ? new BoardFile(file, first).footprints().map((part) => [part.uuid, part]) : []);
  const marks = [...left].flatMap(([id, part]) => marksAlong(part, here.get(id), was.get(id)));
  const nets = netsAlong(board, left, here, was, keepsNets);
  // References last: the others go by them.
  const ops = [...nets, ...marks, ...referencesAlong(board, left, here, was)];
  if (ops.length === 0) return null;
  const { text } = editBoard(board, ops);
  const onNets = ({ pads }: FootprintInfo) => pads.map(({ number, net = "" }) => `${number} ${net}`).join("\n");
  const moved = new Set(keepsNets ? nets.flatMap((op) => (op.op === "set_pad_nets" ? op.ref : [])) : []);
  const kept = (moved.size > 0 ? new BoardFile(file, text).footprints() : []).flatMap((part) => {
    const now = moved.has(part.reference) ? here.get(part.uuid) : undefined;
    return now && onNets(now.footprint) === onNets(part) ? part.reference : [];
  });
  // The schematic may have put back all that was taken out.
  const isSame = keepsNets && withNetNames(text) === withNetNames(now.board);
  return { text, isNew: nets.length > 0, isSame, kept };
}

/**
 * A board's text without its fills, and without the numbers that KiCad 9 gives nets: they change when another net goes.
 */
function withNetNames(board: string): string {
  const names = new Map([...board.matchAll(/^\t\(net (\d+) (".*")\)$/gm)].map(([, number, name]) => [number, name]));
  return board
    .replace(/^\t\(net \d+ ".*"\)\n/gm, "")
    .replace(/\(net (\d+)/g, (_, number) => `(net ${names.get(number)}`)
    .replace(/^\t\t\(filled_polygon\n[\s\S]*?^\t\t\)\n/gm, "");
}

type Parts = ReadonlyMap<string, Placed>;

function referencesAlong(
  board: BoardFile,
  left: Parts,
  here: Parts,
  was: ReadonlyMap<string, FootprintInfo>,
): BoardOp[] {
  const anew = [...left].flatMap(([id, { footprint, part }]): [NetlistPart, FootprintInfo][] => {
    const now = here.get(id);
    const inStep = now !== undefined && now.footprint.reference === now.part.ref;
    return inStep && was.get(id)?.reference !== footprint.reference ? [[part, footprint]] : [];
  });
  const footprints = board.footprints().map((each) => left.get(each.uuid)?.footprint ?? each);
  return renameOps(renamesOf(new Map(anew), footprints, []).keep);
}

function marksAlong(
  { footprint, marks, drawn }: Placed,
  here: Placed | undefined,
  was: FootprintInfo | undefined,
): BoardOp[] {
  if (!here) return [];
  const old = was && marksOn(was);
  const names = [...new Set([...here.drawn.keys(), ...drawn.keys()])].filter((name) => {
    const [before, after, mark] = [here.drawn.get(name), drawn.get(name), marks.get(name)];
    return before !== after && here.marks.get(name) === before && mark !== after && mark !== old?.get(name);
  });
  return markOps(footprint.reference, new Map(names.map((name) => [name, drawn.get(name) ?? null])));
}

/**
 * Nets on which others may have led tracks, or that keep some pads, keep their names: one that the schematic only calls
 * otherwise now joins the same pads.
 * @param keepsNets as `broughtAlong` has it
 */
function netsAlong(
  board: BoardFile,
  left: Parts,
  here: Parts,
  was: ReadonlyMap<string, FootprintInfo>,
  keepsNets: boolean,
): BoardOp[] {
  const names = new Set(board.netNames());
  const pads = [...left].flatMap(([id, { footprint, pins }]) =>
    footprint.pads.flatMap(({ number, net }) => {
      if (number === "") return [];
      const pin = pins.get(number);
      const to = netFor(pin, net);
      const [now, old] = [here.get(id), was.get(id)];
      const wasInStep = now !== undefined && !now.astray.has(number);
      const isUntouched = () => !(to && names.has(to)) && isOnlyNamed({ number, net, to }, now!);
      const follows =
        net !== to && wasInStep && (keepsNets ? !isUntouched() : isLeftBehind({ number, net, to }, now, old));
      return { ref: footprint.reference, number, net, pin: pin && asNow(pin, number, now), to, follows };
    }),
  );
  if (!pads.some(({ follows }) => follows)) return [];

  const staying = pads.flatMap(({ net, follows }) => (follows ? [] : { net }));
  const inUse = new Set([...copperItems(board), ...zones(board), ...staying].map(({ net }) => net));
  const kept = new Set(pads.flatMap(({ net, to }) => (net === to ? net : [])));
  /** What the board calls the schematic's nets, where it has none of their names. */
  const known = new Map<string, string>();
  const shares = [...groupBy(pads, ({ net }) => net)].flatMap(([net, joined]) =>
    [...groupBy(joined, ({ to }) => to)].map(([to, { length }]) => ({ net, to, length })),
  );
  for (const { net, to } of shares.sort((a, b) => b.length - a.length)) {
    if (net === undefined || to === undefined || names.has(to) || known.has(to)) continue;
    if (!inUse.has(net)) known.set(to, to);
    else if (!kept.has(net) && ![...known.values()].includes(net)) known.set(to, net);
  }
  const nameOf = (to: string | undefined) => to && (known.get(to) ?? to);
  const set = pads.filter(({ net, to, follows }) => follows && net !== nameOf(to));
  const ops = [...groupBy(set, ({ ref }) => ref)].map(([ref, own]): BoardOp => {
    const request = ({ pin, to }: (typeof own)[number]) => (pin && to ? { ...pin, net: nameOf(to)! } : null);
    return { op: "set_pad_nets", ref, padNets: new Map(own.map((pad) => [pad.number, request(pad)])) };
  });
  if (!keepsNets) return ops;
  // A net that had the schematic's name until now has it again, with its tracks.
  const had = new Set([...here.values()].flatMap(({ footprint }) => footprint.pads.map(({ net }) => net)));
  const following = new Set(pads.flatMap(({ net, follows }) => (follows ? net : [])));
  const back = [...known].filter(([to, net]) => had.has(to) && following.has(net));
  const renames = new Map(back.map(([to, net]) => [net, to]));
  // One whose pads have all gone to another has its tracks go with them: no pad would have their net.
  const joins = new Map<string, string>();
  const drawn = new Set(copperItems(board).map(({ net }) => net));
  for (const [net, own] of groupBy(
    board.footprints().flatMap((part) => part.pads),
    (pad) => pad.net,
  )) {
    const ways = shares.filter((share) => share.net === net);
    const to = ways.length === 1 && ways[0]!.length === own.length ? ways[0]!.to : undefined;
    if (net && to && net !== to && names.has(to) && drawn.has(net) && following.has(net)) joins.set(net, to);
  }
  return [
    // First, as pads may then take the name that another net gives up.
    ...(joins.size > 0 ? [{ op: "rename_nets", renames: joins, join: true } as const] : []),
    ...ops,
    ...(renames.size > 0 ? [{ op: "rename_nets", renames } as const] : []),
  ];
}

/**
 * A pin as the board names it now, where the schematic calls it no other: a board that KiCad 10 has taken over from
 * KiCad 9 keeps "G" for "G_1" until a sync writes the pad, and that is no change.
 */
function asNow(pin: PadNetRequest, number: string, now: Placed | undefined): PadNetRequest {
  const drawn = now?.pins.get(number);
  const pad = now?.footprint.pads.find((pad) => pad.number === number && pad.net !== undefined);
  if (!pad || drawn?.pinfunction !== pin.pinfunction || drawn?.pintype !== pin.pintype) return pin;
  const { pinfunction, pintype } = pad;
  return { net: pin.net, ...(pinfunction && { pinfunction }), ...(pintype && { pintype }) };
}

interface OnNet {
  number: string;
  net: string | undefined;
  /** The schematic's net of the pad. */
  to: string | undefined;
}

/** Whether a pad in step is on the nets that it was on, here and there: the board may have an older KiCad's names. */
const isOnlyNamed = ({ number, net, to }: OnNet, { footprint, pins }: Placed): boolean =>
  pins.get(number)?.net === to && footprint.pads.some((pad) => pad.number === number && pad.net === net);

/**
 * Whether the schematic has a pad on another net now, and the pad has not come back to the one that it was on before.
 */
function isLeftBehind({ number, net, to }: OnNet, here: Placed, was: FootprintInfo | undefined): boolean {
  if (here.pins.get(number)?.net === to) return false;
  const old = was?.pads.find((pad) => pad.number === number);
  return !old || old.net !== net;
}
