// Tells of small parts at a converter's sensitive pins that no short track can reach: while none leads there, of those
// that stand across its switch node or its hot loop (LW-508), then of tracks that lead far round to them (LW-601). The
// router's answer tells the same of what it drew.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { trackWays } from "@gavrovesk/kicad/netpath";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import type { Advice } from "@gavrovesk/protocol/advice";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import type { ClassKind } from "@gavrovesk/protocol/layout";
import { greatest } from "@gavrovesk/protocol/lists";
import { distance, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { ANALOG_PIN, fnMatches } from "../classify/names.js";
import type { Edge } from "../floorplan/boxes.js";
import { CARRYING } from "../ipc.js";
import type { RowOf } from "../padvias.js";
import { hotLoopOf, type Link } from "../place/hotloop.js";
import { acrossFeeds, feedLines, standingParts } from "../slots.js";
import { isFeedback } from "../taps.js";
import { shortestTree } from "../tree.js";
import { kindsOf, netsOfKind, type PlacementFacts } from "./placed.js";
import { isFarRound } from "./routing/farfed.js";
import type { Routed } from "./routing/nets.js";
import { joinedFirst, ledRound, linesBetween } from "./routing/smoothed.js";
import { type BoardPad, copperByNet, nodeOf, outlineOf, padName, padsByNet, partsOf } from "./survey.js";
import type { Verdicts } from "./verdicts.js";

interface Scene extends PlacementFacts {
  board: BoardFile;
}

/** What hangs at a pin that takes a slow voltage and little current, on the chip's side of the board. */
interface Sensitive {
  chip: string;
  net: string;
  /** The pin's pad, or that of the part through which the line goes on, and then the others. */
  pads: BoardPad[];
}

const isSmall = ({ part }: BoardPad): boolean =>
  ["R", "C"].includes(prefixOf(part.reference)) && part.pads.length === 2;

function sensitiveLines(board: BoardFile, kindOf: (net: string) => ClassKind): Sensitive[] {
  const isSwitched = ({ pads }: FootprintInfo) => pads.some(({ net }) => net && kindOf(net) === "switching");
  const isLine = (net: string) => !isGround(net) && kindOf(net) !== "switching" && !CARRYING.includes(kindOf(net));
  const padsOn = (net: string) => padsByNet(board).get(net) ?? [];
  const converters = board.footprints().filter((part) => isIc(part.reference) && isSwitched(part));
  return converters.flatMap((part) =>
    part.pads.flatMap((pad): Sensitive[] => {
      const chip = part.reference;
      const { net } = pad;
      if (!net || !isLine(net) || !(isFeedback(pad) || fnMatches(nodeOf(pad), ANALOG_PIN))) return [];
      const isBeside = (other: BoardPad) => isSmall(other) && other.part.side === part.side && !isSwitched(other.part);
      const own = padsOn(net).filter(isBeside);
      const beyond = own.flatMap(({ part }): Sensitive[] => {
        const end = part.pads.find((other) => other.net && other.net !== net && isLine(other.net));
        const others = end ? padsOn(end.net!).filter((other) => other.part !== part) : [];
        return end && others.every(isBeside) ? [{ chip, net: end.net!, pads: [{ ...end, part }, ...others] }] : [];
      });
      return [{ chip, net, pads: [{ ...pad, part }, ...own] }, ...beyond];
    }),
  );
}

interface Across {
  from: BoardPad;
  to: BoardPad;
  what: string;
}

/** The small parts to which a track would have to cross a switch node or a hot loop, or go round the converter. */
export function partsAcross(scene: Scene): Map<string, Across> {
  const { board, rows } = scene;
  const outline = outlineOf(board).box;
  const isOnBoard = ({ at }: { at: Point }) => outline !== null && boxHolds(outline, at);
  const nodesOn = (side: FootprintInfo["side"]) =>
    feedLines(standingParts(board), netsOfKind(rows, "switching"), (part) => part.side === side && isOnBoard(part));
  const nodesBySide = { front: nodesOn("front"), back: nodesOn("back") };
  const across = new Map<string, Across>();
  for (const { chip, net, pads } of sensitiveLines(board, kindsOf(rows))) {
    const nodes = nodesBySide[pads[0]!.part.side];
    if (!nodes) continue;
    const wayOf = trackWays(board, net, copperByNet(board).get(net));
    const loop = loopOf(scene, chip);
    const standing = pads.filter(isOnBoard);
    for (const branch of shortestTree(standing.map(({ at }) => at))) {
      const [from, to] = branch.map((at) => standing.find((pad) => pad.at === at)!) as [BoardPad, BoardPad];
      const isAcross = acrossFeeds(nodes, [{ a: from.at, b: to.at }], []) > 0;
      const isBarred = isAcross || loop.some(({ a, b }) => segmentsCross(a, b, from.at, to.at));
      if (isBarred && wayOf(padName(from), padName(to)) === null)
        across.set(to.part.reference, { from, to, what: `${chip}’s ${isAcross ? "switch node" : "hot loop"}` });
    }
  }
  return across;
}

export function acrossNodes(out: Verdicts, scene: Scene) {
  for (const [ref, { from, to, what }] of partsAcross(scene))
    out.hit(
      "LW-508",
      ref,
      `${ref} is across ${what} from ${padName(from)}: its track has to cross that, or go round the converter. Move ${ref} to that pin’s side.`,
      {
        at: to.at,
        call: `pcb_edit with place_near {ref: "${ref}", anchor: "${padName(from)}", side, tracks: "remove"}`,
      },
    );
}

/**
 * The straight ways round which a converter's switched current runs, but for that to its own
 * ground, which finds another.
 */
function loopOf({ board, t, roles }: Scene, ic: string): Edge[] {
  const padsOf = ({ ref, pads }: Link["from"]) =>
    (partsOf(board).get(ref)?.pads ?? []).filter(({ number }) => pads.includes(number));
  return (hotLoopOf({ t, roles }, ic, [...t.pinsOf.keys()])?.loop ?? []).flatMap(({ from, to }) => {
    const own = padsOf(from).filter(({ net }) => from.ref !== ic || !isGround(net ?? ""));
    const ways = own.flatMap(({ at: a }) => padsOf(to).map(({ at: b }) => ({ a, b })));
    return greatest(ways, ({ a, b }) => -distance(a, b)) ?? [];
  });
}

export function ledAside(out: Verdicts, { board, nets, rows }: Routed) {
  const names = nets.map(({ name }) => name);
  for (const { net, pad, at, text, call } of farAside(board, names, (each) => rows.get(each)))
    out.hit("LW-601", net, text, { about: `way to ${pad}`, at, call });
}

interface Aside extends Advice {
  net: string;
  pad: string;
  at: Point;
}

/** Of each of these nets the small part that its tracks lead the farthest round to. */
export function farAside(board: BoardFile, nets: readonly string[], rowOf: RowOf): Aside[] {
  const kindOf = (net: string) => rowOf(net)?.kind ?? "signal";
  const lines = sensitiveLines(board, kindOf).filter(({ net }) => nets.includes(net));
  return lines.flatMap(({ net, pads: [from, ...others] }): Aside[] => {
    const wayOf = trackWays(board, net, copperByNet(board).get(net));
    const ways = others.flatMap((to) => {
      const length = wayOf(padName(from!), padName(to));
      return length !== null && isFarRound(length, distance(from!.at, to.at)) ? { to, length } : [];
    });
    const way = greatest(ways, ({ length }) => length);
    if (!way) return [];
    const { to, length } = way;
    const ref = to.part.reference;
    const told = { net, pad: padName(to), at: to.at };
    if (!linesBetween(board, from!, to).some((line) => kindOf(line) === "switching"))
      return [{ ...told, ...joinedFirst(board, from!, to, length) }];
    return [
      {
        ...told,
        text: `${ledRound(board, from!, to, length)}: it picks up what is switched there. Move ${ref} to that pin’s side.`,
        call: `pcb_edit with remove_copper {net: "${net}"}, place_near {ref: "${ref}", anchor: "${padName(from!)}", side, tracks: "remove"}, route_step {nets: ["${net}"]}, in this order`,
      },
    ];
  });
}
