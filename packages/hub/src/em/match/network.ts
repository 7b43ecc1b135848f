// Finds the matching network on a board: from the antenna's net along two-pad parts in series, with at most one part to
// ground at each node. Where the way is not clear it refuses and asks for the parts' names.

import type { BoardFile, FootprintInfo, PadInfo } from "@gavrovesk/kicad/board";
import { findPad } from "@gavrovesk/kicad/em";
import { fabAttributes } from "@gavrovesk/kicad/geometry";
import { itemName } from "@gavrovesk/protocol/kicad/libid";
import type { AntennaRequest, MatchNetwork, MatchRequest, MatchSlot } from "@gavrovesk/protocol/wire/em";
import { NAME_THE_ANTENNA } from "../requests.js";
import { isGround } from "../stack.js";
import { kindOfValue, sizeCode } from "./values.js";

export class MatchError extends Error {}

interface Part {
  footprint: FootprintInfo;
  ref: string;
  kind: MatchSlot["kind"];
  pads: [PadInfo, PadInfo];
}

const KINDS = new Map<string, MatchSlot["kind"]>([
  ["C", "C"],
  ["L", "L"],
  ["FB", "L"],
  ["R", "R"],
]);
const MOST_IN_SERIES = 3;
const NAME_THEM = "name the network's footprints (parts).";

export function networkOf(board: BoardFile, request: MatchRequest): { label: string; network: MatchNetwork } {
  const { antennaNet, antennaRef, label } = antennaOf(board, request);
  return { label, network: findNetwork(board, antennaNet, antennaRef, request.parts) };
}

/** The antenna as the network sees it. */
export function solveRequest(request: MatchRequest, { port, slots }: MatchNetwork): AntennaRequest {
  const { parts: _parts, q: _q, ...antenna } = request;
  return { ...antenna, kind: "antenna", feed: port, omit: slots.map(({ ref }) => ref) };
}

export function antennaOf(
  board: BoardFile,
  { footprint, net, feed }: Pick<MatchRequest, "footprint" | "net" | "feed">,
): { antennaNet: string; antennaRef?: string; label: string } {
  if ((footprint === undefined) === (net === undefined)) refuse(NAME_THE_ANTENNA);
  if (footprint === undefined) return { antennaNet: net!, label: net! };
  const antenna = board.footprint(footprint) ?? refuse(`There is no footprint ${footprint} on the board.`);
  const pad =
    feed === undefined
      ? onlyFeed(antenna)
      : (findPad(board, feed)?.pad ?? refuse(`There is no pad ${feed} on the board.`));
  return {
    antennaNet: pad.net || refuse("The antenna's feed pad is on no net."),
    antennaRef: footprint,
    label: footprint,
  };
}

export function findNetwork(
  board: BoardFile,
  antennaNet: string,
  antennaRef?: string,
  named: readonly string[] = [],
): MatchNetwork {
  if (isGround(antennaNet)) refuse(`${antennaNet} is ground, not the antenna's feed net.`);
  const parts = candidates(board, antennaRef, named);
  const { nodes, series } = seriesChain(parts, antennaNet);
  if (series.length === 0)
    refuse(
      `No capacitor, inductor or resistor in series from ${antennaNet}: there is no matching network between the antenna's feed and the RF side${named.length > 0 ? " among the parts named" : ""}.`,
    );
  const fromAntenna = nodes.flatMap((node, i) => [...(i > 0 ? [series[i - 1]!] : []), ...shuntAt(parts, node)]);
  const slots = fromAntenna.reverse();
  const isSlot = (ref: string) => slots.some((slot) => slot.ref === ref);
  const off = named.filter((ref) => !isSlot(ref));
  if (off.length > 0)
    refuse(
      `${off.join(", ")} ${off.length === 1 ? "is" : "are"} not on the path from ${antennaNet}: a series part from its net, or a part shunting one of its nodes to ground.`,
    );
  const sourceNet = nodes.at(-1)!;
  const sourcePads = board
    .footprints()
    .filter(({ reference }) => !isSlot(reference))
    .flatMap(({ reference, pads }) =>
      pads.flatMap(({ net, number }) => (net === sourceNet ? `${reference}.${number}` : [])),
    );
  return { antennaNet, sourceNet, slots, port: `${series[0]!.ref}.${series[0]!.pads[1]}`, sourcePads };
}

function refuse(sentence: string): never {
  throw new MatchError(sentence);
}

const isSignal = (net: string | undefined): net is string => Boolean(net) && !isGround(net!);

function onlyFeed({ reference, pads }: FootprintInfo): PadInfo {
  const offGround = pads.filter(({ net }) => isSignal(net));
  const names = [...new Set(offGround.map(({ number }) => `${reference}.${number}`))];
  if (names.length > 1) refuse(`Name the antenna's feed pad: ${names.join(", ")}.`);
  return offGround[0] ?? refuse(`${reference} has no pad off ground: name the feed pad.`);
}

function candidates(board: BoardFile, antennaRef: string | undefined, named: readonly string[]): Part[] {
  const parts = board.footprints().flatMap((footprint): Part | [] => {
    const ref = footprint.reference;
    const kind = KINDS.get(/^[A-Za-z]*/.exec(ref)![0].toUpperCase());
    // Small passives have pads of paste alone, without a number, beside their two of copper.
    const pads = footprint.pads.filter(({ type, number }) => type !== "np_thru_hole" && number !== "");
    return kind && ref !== antennaRef && pads.length === 2 ? { footprint, ref, kind, pads: [pads[0]!, pads[1]!] } : [];
  });
  for (const ref of named) {
    if (!board.footprint(ref)) refuse(`There is no footprint ${ref} on the board.`);
    if (!parts.some((part) => part.ref === ref))
      refuse(`${ref} is not a two-pad capacitor, inductor or resistor: a matching network is made of those.`);
  }
  return named.length > 0 ? parts.filter(({ ref }) => named.includes(ref)) : parts;
}

/** The parts with a pad on a node, each with that pad and its other one. */
const onNode = (parts: readonly Part[], node: string) =>
  parts.flatMap((part) => {
    const [a, b] = part.pads;
    return a.net === node ? { part, near: a, far: b } : b.net === node ? { part, near: b, far: a } : [];
  });

/** Both from the antenna to the source. */
function seriesChain(parts: readonly Part[], antennaNet: string): { nodes: string[]; series: MatchSlot[] } {
  const nodes = [antennaNet];
  const series: MatchSlot[] = [];
  for (;;) {
    const node = nodes.at(-1)!;
    const onward = onNode(parts, node).filter(
      ({ part, far }) => isSignal(far.net) && far.net !== node && !series.some(({ ref }) => ref === part.ref),
    );
    if (onward.length > 1) refuse(`${refsOf(onward)} are all in series from ${node}: ${NAME_THEM}`);
    const [next] = onward;
    if (!next || nodes.includes(next.far.net!)) return { nodes, series };
    if (series.length === MOST_IN_SERIES) refuse(`More than three parts in series from ${antennaNet}: ${NAME_THEM}`);
    series.push(slotOf(next.part, "series", next.far, next.near));
    nodes.push(next.far.net!);
  }
}

function shuntAt(parts: readonly Part[], node: string): MatchSlot[] {
  const shunts = onNode(parts, node).filter(({ far }) => far.net && isGround(far.net));
  if (shunts.length > 1) refuse(`${refsOf(shunts)} all shunt ${node} to ground: ${NAME_THEM}`);
  return shunts.map(({ part, near, far }) => slotOf(part, "shunt", near, far));
}

const refsOf = (found: readonly { part: Part }[]): string => found.map(({ part }) => part.ref).join(" and ");

const slotOf = (
  { footprint, ref, kind }: Part,
  topology: MatchSlot["topology"],
  a: PadInfo,
  b: PadInfo,
): MatchSlot => ({
  ref,
  // A capacitor's place may hold an inductor.
  kind: kindOfValue(footprint.value) ?? kind,
  topology,
  value: footprint.value,
  ...(fabAttributes(footprint).dnp && { dnp: true }),
  footprint: sizeCode(footprint.libId) || itemName(footprint.libId),
  pads: [a.number, b.number],
});
