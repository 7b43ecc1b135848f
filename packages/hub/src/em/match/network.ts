// Finds the matching network on a board: from the antenna's net along two-pad parts in series, with at most one part to
// ground at each node, up to the 50 Ω point. A radio may have a match of its own beyond, which brings it to 50 Ω there
// and is not the antenna's. Where the way is not clear it refuses and asks for the parts' names.

import type { BoardFile, FootprintInfo, PadInfo } from "@gavrovesk/kicad/board";
import { findPad } from "@gavrovesk/kicad/em";
import { fabAttributes } from "@gavrovesk/kicad/geometry";
import { itemName, sizeCode } from "@gavrovesk/protocol/kicad/libid";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { passiveOf } from "@gavrovesk/protocol/kicad/passives";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { distance } from "@gavrovesk/protocol/point";
import type { AntennaRequest, MatchNetwork, MatchRequest, MatchSlot, RadiosPart } from "@gavrovesk/protocol/wire/em";
import { isCoaxial } from "../../layout/classify/names.js";
import { NAME_THE_ANTENNA } from "../requests.js";
import { saysFifty } from "./lines.js";
import { heldKind } from "./parts.js";
import { currentNetwork, isEmptyPlace } from "./solutions.js";
import type { DrawnAs } from "./sourcing.js";
import { kindOfValue, parseValue } from "./values.js";

export class MatchError extends Error {
  /** `unclear` are the parts of which any may belong to the network. */
  constructor(
    message: string,
    readonly unclear: readonly MatchSlot[] = [],
  ) {
    super(message);
  }
}

/** What names an antenna, and where it is fed. */
type Antenna = Pick<MatchRequest, "footprint" | "net" | "feed">;

interface Part {
  footprint: FootprintInfo;
  ref: string;
  kind: MatchSlot["kind"];
  pads: [PadInfo, PadInfo];
}

const MOST_IN_SERIES = 3;
const NAME_THEM = "name the network's footprints (parts).";

/** What a project knows of its board, which that doesn't tell. */
export interface Known {
  /** The nets that are kept to 50 Ω. */
  lines: readonly string[];
  /** The parts that are of another kind than their references say. */
  replaced?: DrawnAs;
  /** What was named last as the parts of the antenna's own network. It counts where the board doesn't tell. */
  told?: readonly string[] | null | undefined;
}

export function networkOf(
  board: BoardFile,
  request: Antenna & Pick<MatchRequest, "parts">,
  known: Known,
): { label: string; network: MatchNetwork } {
  const { antennaNet, antennaRef, label } = antennaOf(board, request);
  const find = (parts = request.parts) => findNetwork(board, antennaNet, { ...request, ...known, parts, antennaRef });
  const told = request.parts?.length ? [] : (known.told ?? []);
  return { label, network: told.length > 0 ? byWhatWasTold(find, told) : find() };
}

/** The board's own word comes first: the same board has the same network, whatever was asked about it last. */
function byWhatWasTold(find: (parts?: string[]) => MatchNetwork, told: readonly string[]): MatchNetwork {
  const [own, named] = [undefined, [...told]].map((parts) => {
    try {
      return find(parts);
    } catch (error) {
      if (error instanceof MatchError) return error;
      throw error;
    }
  });
  const isClear = own instanceof MatchError ? own.unclear.length === 0 : !isDoubtful(own!, told);
  // A part that was named may have gone, and one that was not may have come.
  const isWhole = !(named instanceof MatchError) && !named!.reference?.missed;
  const network = isClear || !isWhole ? own! : named!;
  if (network instanceof MatchError) throw network;
  return network;
}

function isDoubtful({ reference }: MatchNetwork, told: readonly string[]): boolean {
  const { assumed, radios } = reference!;
  return assumed || (radios !== undefined && (!radios.isSure || told.includes(radios.ref)));
}

/** The antenna as the network sees it. */
export function solveRequest(request: MatchRequest, { port, slots }: MatchNetwork): AntennaRequest {
  const { parts: _parts, q: _q, ...antenna } = request;
  const foot = slots.slice(slots.findLastIndex(({ topology }) => topology === "series"));
  return { ...antenna, kind: "antenna", feed: port, omit: foot.map(({ ref }) => ref) };
}

/**
 * Where an antenna's network begins, and the parts that stand on the antenna's own net there. Null where there is none,
 * more than one way on, or a chip on that net, which may feed the antenna itself.
 */
export function footOf(board: BoardFile, antenna: Antenna): Required<Pick<AntennaRequest, "feed" | "omit">> | null {
  try {
    const { antennaNet, antennaRef } = antennaOf(board, antenna);
    const parts = candidates(board, antennaRef, []);
    const [first, another] = waysOn(parts, antennaNet, { feed: antenna.feed });
    if (!first || another || isGround(antennaNet)) return null;
    if (!antenna.feed && padsOn(board, antennaNet).some(({ ref }) => isIc(ref))) return null;
    const refs = [first, ...toGround(parts, antennaNet)].map(({ part }) => part.ref);
    return { feed: `${first.part.ref}.${first.near.number}`, omit: refs };
  } catch (error) {
    if (error instanceof MatchError) return null;
    throw error;
  }
}

export function antennaOf(
  board: BoardFile,
  { footprint, net, feed }: Antenna,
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

interface Search extends Pick<MatchRequest, "feed" | "parts">, Partial<Known> {
  antennaRef?: string | undefined;
}

export function findNetwork(
  board: BoardFile,
  antennaNet: string,
  { antennaRef, feed, parts: named = [], lines = [], replaced }: Search = {},
): MatchNetwork {
  if (isGround(antennaNet)) refuse(`${antennaNet} is ground, not the antenna's feed net.`);
  const parts = candidates(board, antennaRef, named, replaced);
  const isNamed = named.length > 0;
  const chain = seriesChain(parts, antennaNet, feed, (net) => !isNamed && proofOf(board, net) !== null);
  if (chain.series.length === 0)
    refuse(
      `No capacitor, inductor or resistor in series from ${antennaNet}: there is no matching network between the antenna's feed and the RF side${isNamed ? " among the parts named" : ""}.`,
    );
  const { end, reference } = isNamed
    ? { end: chain.series.length, reference: { why: "behind the parts that were named", assumed: false } }
    : sourceIn(board, chain, lines);
  const [nodes, series] = [chain.nodes.slice(0, end + 1), chain.series.slice(0, end)];
  const sourceNet = nodes.at(-1)!;
  const all = isNamed ? candidates(board, antennaRef, [], replaced) : parts;
  const radios = radiosShunt(all, sourceNet, series);
  const own = isNamed ? parts : parts.filter(({ ref }) => ref !== radios?.ref || !radios.isSure);
  const fromAntenna = nodes.flatMap((node, i) => [...(i > 0 ? [series[i - 1]!] : []), ...shuntAt(own, node, series)]);
  const slots = fromAntenna
    .reverse()
    .map((slot) => (slot.ref === radios?.ref && !isNamed ? { ...slot, stays: true as const } : slot));
  const isSlot = (ref: string) => slots.some((slot) => slot.ref === ref);
  const off = named.filter((ref) => !isSlot(ref));
  if (off.length > 0)
    refuse(
      `${off.join(", ")} ${off.length === 1 ? "is" : "are"} not on the path from ${antennaNet}: a series part from its net, or a part shunting one of its nodes to ground.`,
    );
  const sourcePads = padsOn(board, sourceNet).filter(({ ref }) => !isSlot(ref));
  const missed = nodes
    .flatMap((node) => fittedToGround(all, node))
    .flatMap(({ part: { ref } }) => (isSlot(ref) || ref === radios?.ref ? [] : ref));
  return {
    antennaNet,
    sourceNet,
    reference: { ...reference, ...(radios && { radios }), ...(isNamed && missed.length > 0 && { missed }) },
    slots,
    port: `${series[0]!.ref}.${series[0]!.pads[1]}`,
    sourcePads: sourcePads.map(({ ref, number }) => `${ref}.${number}`),
  };
}

const padsOn = (board: BoardFile, wanted: string) =>
  board
    .footprints()
    .flatMap(({ reference: ref, libId, pads }) =>
      pads.flatMap(({ net, number }) => (net === wanted ? { ref, number, libId } : [])),
    );

// The 50 Ω point

/** What says that a net has 50 Ω, wherever on the way it lies. */
function proofOf(board: BoardFile, net: string): string | null {
  if (saysFifty(net)) return "by its name";
  const socket = padsOn(board, net).find(({ libId }) => isCoaxial(libId));
  return socket ? `at ${socket.ref}'s socket` : null;
}

interface Source {
  /** The node's place in the chain. */
  end: number;
  reference: NonNullable<MatchNetwork["reference"]>;
}

/**
 * How far the antenna's network goes. The nets of a line are often kept to one impedance up to the radio's pin,
 * whatever the parts between them make of it: that tells only where it ends before.
 */
function sourceIn(board: BoardFile, { nodes, series }: Chain, lines: readonly string[]): Source {
  const last = series.length;
  const proof = proofOf(board, nodes[last]!);
  if (proof) return { end: last, reference: { why: proof, assumed: false } };
  const kept = nodes.findLastIndex((net, i) => i > 0 && lines.includes(net));
  if (kept > 0 && kept < last) return { end: kept, reference: { why: "by its net class", assumed: false } };
  const chip = padsOn(board, nodes[last]!).find(({ ref }) => isIc(ref))?.ref;
  if (!chip || last === 1) return { end: last, reference: { why: `if ${chip ?? "the line"} has it`, assumed: true } };
  // A pin at 50 Ω has seldom more than one part in series before its antenna.
  const match = series.slice(1).flatMap((slot) => (passes(slot) ? [] : slot.ref));
  const why = match.length > 0 ? `if ${chip} is matched to it by ${match.join(" and ")}` : `if ${chip} has it`;
  return { end: 1, reference: { why, assumed: true } };
}

/**
 * Where a radio's own match goes on from the source, it may end in a part to ground there: the one that is nearest to
 * it. An only one that is clearly nearer to the antenna's parts is theirs. In a close row it is the radio's where that
 * has none at its pin, since a coil alone matches no radio; else nothing tells. A link or a blocking capacitor is no
 * match.
 */
function radiosShunt(parts: readonly Part[], source: string, series: readonly MatchSlot[]): RadiosPart | undefined {
  const beyond = waysOn(parts, source, { taken: series }).find(
    ({ part, near, far }) => !passes(slotOf(part, "series", far, near)),
  );
  if (!beyond) return undefined;
  const apart = ({ near }: OnNode) => distance(near.at, beyond.near.at);
  const [nearest, another] = fittedToGround(parts, source).sort((a, b) => apart(a) - apart(b));
  if (!nearest) return undefined;
  const { near, far, part } = nearest;
  const atPin = fittedToGround(parts, beyond.far.net!).map((one) => one.part.ref);
  const found = { ref: part.ref, value: part.footprint.value, match: [...atPin, beyond.part.ref] };
  const own = onNode(parts, source).find(({ part }) => part.ref === series.at(-1)?.ref);
  if (another || !own) return { ...found, isSure: true };
  const [nearer, length] = [apart(nearest) - distance(near.at, own.near.at), distance(near.at, far.at)];
  if (nearer >= length) return undefined;
  return { ...found, isSure: atPin.length === 0 || nearer <= -length };
}

const fittedToGround = (parts: readonly Part[], node: string): OnNode[] =>
  toGround(parts, node).filter(({ part, near, far }) => currentNetwork([slotOf(part, "shunt", near, far)])?.length);

/** In farad. */
const BLOCKING = 10e-12;

function passes({ kind, value: text }: MatchSlot): boolean {
  const value = parseValue(text);
  return value === 0 || (kind === "C" && value !== null && value >= BLOCKING);
}

function refuse(sentence: string, unclear?: readonly MatchSlot[]): never {
  throw new MatchError(sentence, unclear);
}

const isSignal = (net: string | undefined): net is string => Boolean(net) && !isGround(net!);

function onlyFeed({ reference, pads }: FootprintInfo): PadInfo {
  const offGround = pads.filter(({ net }) => isSignal(net) && !net.startsWith("unconnected-"));
  const names = [...new Set(offGround.map(({ number }) => `${reference}.${number}`))];
  if (names.length > 1) refuse(`Name the antenna's feed pad: ${names.join(", ")}.`);
  return offGround[0] ?? refuse(`${reference} has no pad off ground: name the feed pad.`);
}

function candidates(
  board: BoardFile,
  antennaRef: string | undefined,
  named: readonly string[],
  replaced: DrawnAs = new Map(),
): Part[] {
  const parts = board.footprints().flatMap((footprint): Part | [] => {
    const ref = footprint.reference;
    const told = passiveOf({ ref, footprint: footprint.libId });
    const kind = told && heldKind({ ref, kind: told, value: footprint.value }, replaced);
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

interface OnNode {
  part: Part;
  near: PadInfo;
  far: PadInfo;
}

/** The parts with a pad on a node, each with that pad and its other one. */
const onNode = (parts: readonly Part[], node: string): OnNode[] =>
  parts.flatMap((part) => {
    const [a, b] = part.pads;
    return a.net === node ? { part, near: a, far: b } : b.net === node ? { part, near: b, far: a } : [];
  });

const toGround = (parts: readonly Part[], node: string): OnNode[] =>
  onNode(parts, node).filter(({ far }) => far.net && isGround(far.net));

/**
 * Those in series that are not taken yet. Of several it is the one at the feed pad, or else
 * the only one that is fitted.
 */
function waysOn(
  parts: readonly Part[],
  node: string,
  { taken = [], feed }: { taken?: readonly MatchSlot[]; feed?: string | undefined },
): OnNode[] {
  const ways = onNode(parts, node).filter(
    ({ part, far }) => isSignal(far.net) && far.net !== node && !taken.some(({ ref }) => ref === part.ref),
  );
  const fed = ways.filter(({ part, near }) => `${part.ref}.${near.number}` === feed);
  const fitted = ways.filter(({ part, near, far }) => !isEmptyPlace(slotOf(part, "series", far, near)));
  return [fed, fitted].find(({ length }) => length === 1) ?? ways;
}

/** Both from the antenna to the source. */
interface Chain {
  nodes: string[];
  series: MatchSlot[];
}

function seriesChain(
  parts: readonly Part[],
  antennaNet: string,
  feed: string | undefined,
  isSource: (net: string) => boolean,
): Chain {
  const nodes = [antennaNet];
  const series: MatchSlot[] = [];
  for (;;) {
    const node = nodes.at(-1)!;
    if (series.length > 0 && isSource(node)) return { nodes, series };
    const ways = waysOn(parts, node, { taken: series, feed });
    if (ways.length > 1) {
      const slots = ways.map(({ part, near, far }) => slotOf(part, "series", far, near));
      refuse(`${refsOf(ways)} are all in series from ${node}: ${NAME_THEM}`, [...series, ...slots]);
    }
    const [next] = ways;
    if (!next || nodes.includes(next.far.net!)) return { nodes, series };
    if (series.length === MOST_IN_SERIES)
      refuse(`More than three parts in series from ${antennaNet}: ${NAME_THEM}`, series);
    series.push(slotOf(next.part, "series", next.far, next.near));
    nodes.push(next.far.net!);
  }
}

function shuntAt(parts: readonly Part[], node: string, series: readonly MatchSlot[]): MatchSlot[] {
  const shunts = toGround(parts, node);
  const slots = shunts.map(({ part, near, far }) => slotOf(part, "shunt", near, far));
  if (shunts.length > 1) refuse(`${refsOf(shunts)} all shunt ${node} to ground: ${NAME_THEM}`, [...series, ...slots]);
  return slots;
}

const refsOf = (found: readonly { part: Part }[]): string => found.map(({ part }) => part.ref).join(" and ");

const slotOf = ({ footprint, ref, kind }: Part, topology: MatchSlot["topology"], a: PadInfo, b: PadInfo): MatchSlot => {
  const { dnp, unmarked } = fabAttributes(footprint);
  return {
    ref,
    // A capacitor's place may hold an inductor.
    kind: kindOfValue(footprint.value) ?? kind,
    topology,
    value: footprint.value,
    ...(dnp && { dnp }),
    ...(unmarked && { unmarked }),
    footprint: sizeCode(footprint.libId) || itemName(footprint.libId),
    pads: [a.number, b.number],
  };
};
