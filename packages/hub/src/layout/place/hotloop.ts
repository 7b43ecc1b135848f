// How tight a converter's placement is: its hot loop, round which the switched current runs, and its switch node.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { greatest, sum, unique } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import { pinGap } from "../checks/copper.js";
import type { PlacementFacts } from "../checks.js";
import { CONVERTER_INPUT, CONVERTER_OUTPUT } from "../classify/names.js";
import { isCap, isCoil } from "../roles/parts.js";
import { type Side, type Stage, stageAt } from "../roles/stages.js";
import {
  boostOutput,
  isSwitchPin,
  linesOf,
  type NetTopology,
  netsOf,
  partIs,
  pinsOfPart,
  secondSwitchPin,
} from "../roles/topology.js";
import { farads, type PassiveRole, type PinRef } from "../roles.js";
import { padsBefore } from "../slots.js";

/** A stretch between two parts: from a pad of one to the nearest pad of the other, each by its number. */
export interface Link {
  from: { ref: string; pads: string[] };
  to: { ref: string; pads: string[] };
  /** What would do as well as `to`. */
  or?: { ref: string; pads: string[] };
  /** Where parts that stand close can bar each other's tracks; null else, and on ground, which a plane joins. */
  net: string | null;
  /** The net of a track that should cross no other's and pass no pad closely. */
  way?: string | undefined;
}

export interface HotLoop {
  ic: string;
  /** The parts whose places decide, in the order in which they take them. */
  refs: ReadonlySet<string>;
  loop: Link[];
  coil: Link;
  /** From the IC's ground to the capacitor's, where the loop runs through a diode instead. */
  ground?: Link;
  /** Where both ends of the coil are switched: the loop at the output, and the way to the coil's other end. */
  second?: Pick<HotLoop, "loop" | "coil">;
  /** From a controller to the transistors that it switches. */
  driven?: readonly Link[];
  /** The further capacitors at the input and at the output, the smallest first. */
  smoothing: Tied[];
  /** The linear regulators that its output feeds, each before its own capacitors. */
  fed: Tied[];
}

/** A capacitor or regulator with its links to what it is there for, and to the IC's ground. */
export interface Tied {
  ref: string;
  rail: Link[];
  ground: Link;
}

/**
 * The hot loop of a converter; null for any other part. A buck converter's runs through its smallest input capacitor, a
 * boost converter's through the smallest output capacitor that is `placed` with it.
 */
export function hotLoopOf(
  { t, roles }: Pick<PlacementFacts, "t" | "roles">,
  ic: string,
  placed: readonly string[],
): HotLoop | null {
  const pins = pinsOfPart(t, ic);
  const node = pins.find((pin) => isSwitchPin(t, pin))?.net;
  const coil = node === undefined ? undefined : t.on(node).find(({ ref }) => partIs(t, ref, isCoil));
  if (node === undefined || !coil) return null;
  const stages = pins.flatMap((pin) => (isSwitchPin(t, pin) ? (stageAt(t, pin) ?? []) : []));
  if (stages.length > 0) return loopOfStages({ t, roles }, ic, coil.ref, stages, placed);
  const hot = roles.filter(({ role, anchor }) => role === "hot-loop" && anchor?.ref === ic);
  const diode = hot.find(({ ref }) => prefixOf(ref) === "D")?.ref;
  const fedBy = new Set(pins.flatMap(({ fn, net }) => (CONVERTER_INPUT.test(fn) ? net : [])));
  // The plan may call one that is there for the loop something else.
  const inputs = roles.filter(
    ({ ref, role, anchor, planned, net }) =>
      anchor?.ref === ic && partIs(t, ref, isCap) && (role === "hot-loop" || (planned && net && fedBy.has(net))),
  );
  const other = secondSwitchPin(t, ic);
  if (other) return loopsOnBothSides({ t, roles }, ic, coil.ref, [node, other.net]);

  const beyond = (ref: string) => netsOf(t, ref).find((net) => net !== node) ?? node;
  const rectified = diode !== undefined && !t.isGround(beyond(diode)) ? beyond(diode) : undefined;
  const output = rectified ?? boostOutput(t, ic)?.net;
  const outputs = placed.filter(
    (ref) => partIs(t, ref, isCap) && netsOf(t, ref).some((net) => net === output) && netsOf(t, ref).some(t.isGround),
  );
  const size = (ref: string) => sizeOf(t, ref);
  const caps = output === undefined ? inputs.map(({ ref }) => ref) : outputs;
  const [cap, ...larger] = caps.toSorted((a, b) => size(a) - size(b));
  if (cap === undefined) return null;
  const rail = netsOf(t, cap).find((net) => !t.isGround(net));

  // A boost converter's coil and capacitors lie on two sides of it, unless a diode brings them together.
  const isCrowded = output === undefined || diode !== undefined;
  const link = (from: string, to: string, is: (net: string) => boolean): Link => ({
    ...linkOf(t, from, to, is),
    net: (isCrowded && netsOf(t, from).find((net) => is(net) && !t.isGround(net))) || null,
  });
  const isNode = (net: string) => net === node;
  const isRail = (net: string) => net === rail;
  // The diode joins the switch node to ground in a buck converter, and to the output in a boost converter.
  const [toCap, toDiode] = output === undefined ? [isRail, t.isGround] : [t.isGround, isRail];
  const back = diode === undefined ? [link(ic, cap, toDiode)] : [link(ic, diode, isNode), link(diode, cap, toDiode)];
  const switched = [cap, ...(diode === undefined ? [] : [diode])];
  const isBoost = output !== undefined;
  const out = output ?? beyond(coil.ref);
  const isOut = (net: string) => net === out;
  // Another part's own capacitor stays with it.
  const isOwn = ({ role, anchor }: PassiveRole) =>
    role === "bulk"
      ? !anchor || [ic, coil.ref].includes(anchor.ref)
      : role === "decoupling" && anchor?.ref === coil.ref;
  const smooths = isBoost
    ? larger
    : roles.flatMap((each) => (each.net === out && placed.includes(each.ref) && isOwn(each) ? each.ref : []));
  const isFeed = (net: string) => net === beyond(coil.ref);
  const tied = (ref: string, ...rail: Link[]): Tied => ({ ref, rail, ground: link(ic, ref, t.isGround) });
  const source = isBoost ? (diode ?? ic) : coil.ref;
  // Copper leads from the supply past the larger capacitors and the smallest one to the pin, and past no other pin.
  const fed = (ref: string): Link => ({ ...link(ref, ic, isRail), or: padsOf(t, cap, isRail), net: rail ?? null });
  return {
    ic,
    // A buck converter's coil can stand behind the diode.
    refs: new Set([ic, ...(isBoost ? [coil.ref, ...switched] : [...switched, coil.ref])]),
    loop: [link(ic, cap, toCap), ...back],
    coil: link(ic, coil.ref, isNode),
    ...(diode !== undefined && !isBoost && { ground: link(ic, cap, t.isGround) }),
    smoothing: [
      ...(isBoost
        ? inputs.flatMap(({ ref, net }) =>
            net === output
              ? []
              : tied(
                  ref,
                  { ...link(ic, ref, isFeed), way: (diode === undefined && net) || undefined },
                  link(coil.ref, ref, isFeed),
                ),
          )
        : larger.map((ref) => tied(ref, fed(ref)))),
      ...smooths.map((ref) => tied(ref, link(source, ref, isOut))),
    ].sort((a, b) => size(a.ref) - size(b.ref)),
    fed: placed
      .filter((ref) => isRegulatorOn(t, ref, out))
      .flatMap((ref) => [tied(ref, link(source, ref, isOut)), ...capacitorsAt({ t, roles }, ref, placed)]),
  };
}

/** Those of a regulator, without which it is not stable, with their links to it. */
const capacitorsAt = (
  { t, roles }: Pick<PlacementFacts, "t" | "roles">,
  regulator: string,
  placed: readonly string[],
): Tied[] =>
  roles.flatMap(({ ref, net, anchor, beside }) => {
    if ((anchor?.ref ?? beside) !== regulator || !placed.includes(ref) || !partIs(t, ref, isCap)) return [];
    const rail = linkOf(t, regulator, ref, (each) => each === net);
    return { ref, rail: [rail], ground: linkOf(t, regulator, ref, t.isGround) };
  });

const sizeOf = (t: NetTopology, ref: string) => farads(t.parts.get(ref)?.value ?? "") ?? 1;

/** Of a converter that steps up and down: its current is switched at the input and at the output. */
function loopsOnBothSides(
  { t, roles }: Pick<PlacementFacts, "t" | "roles">,
  ic: string,
  coil: string,
  nodes: readonly [string, string],
): HotLoop | null {
  const output = boostOutput(t, ic)?.net;
  const capsOn = (isOutput: boolean) => {
    const playing = (...wanted: PassiveRole["role"][]) =>
      roles.flatMap(({ ref, role, anchor, net }) =>
        wanted.includes(role) && anchor?.ref === ic && partIs(t, ref, isCap) && net && (net === output) === isOutput
          ? { ref, net }
          : [],
      );
    const hot = playing("hot-loop");
    // The plan may call one that is there for the loop something else.
    return (hot.length > 0 ? hot : playing("bulk", "decoupling")).sort((a, b) => sizeOf(t, a.ref) - sizeOf(t, b.ref));
  };
  const [input, ...inputs] = capsOn(false);
  const [out, ...outputs] = capsOn(true);
  if (!input || !out) return null;
  const linkTo = (ref: string, net: string): Link => ({ ...linkOf(t, ic, ref, (each) => each === net), way: net });
  const toGround = (ref: string) => linkOf(t, ic, ref, t.isGround);
  const loopThrough = ({ ref, net }: typeof input) => [toGround(ref), linkTo(ref, net)];
  return {
    ic,
    refs: new Set([ic, input.ref, out.ref, coil]),
    loop: loopThrough(input),
    coil: linkTo(coil, nodes[0]),
    second: { loop: loopThrough(out), coil: linkTo(coil, nodes[1]) },
    smoothing: [...inputs, ...outputs].map(({ ref, net }) => ({
      ref,
      rail: [linkTo(ref, net)],
      ground: toGround(ref),
    })),
    fed: [],
  };
}

/**
 * Of a controller: it runs through the transistors, each with its own capacitors, and these stand where their gates'
 * lines are short.
 */
function loopOfStages(
  { t, roles }: Pick<PlacementFacts, "t" | "roles">,
  ic: string,
  coil: string,
  stages: readonly Stage[],
  placed: readonly string[],
): HotLoop | null {
  const isFed = ({ fedBy }: Side, anchor: PinRef | null) => fedBy.some(({ ref }) => ref === anchor?.ref);
  const join = (from: string, to: string, net: string): Link => ({ ...linkOf(t, from, to, (own) => own === net), net });
  const sides = stages.flatMap(({ controller: { net: node }, upper, lower }) => {
    const caps = roles.flatMap(({ ref, role, anchor, net }) =>
      role === "hot-loop" && isFed(upper, anchor) && partIs(t, ref, isCap) && placed.includes(ref) && net
        ? { ref, net }
        : [],
    );
    const [cap, ...larger] = caps.sort((a, b) => sizeOf(t, a.ref) - sizeOf(t, b.ref));
    if (!cap) return [];
    /** From a switch to the capacitor, by what measures the current on the way. */
    const way = ({ rail, shunt }: Side, is: (net: string) => boolean) =>
      is(rail.net) || shunt === undefined
        ? [linkOf(t, rail.ref, cap.ref, is)]
        : [join(rail.ref, shunt, rail.net), linkOf(t, shunt, cap.ref, is)];
    const [top, bottom] = [upper.node.ref, lower.node.ref];
    // A controller's own supply pin gets one of several.
    const own = netsOf(t, ic).includes(cap.net) ? larger[0]?.ref : undefined;
    return {
      refs: [top, upper.shunt ?? [], cap.ref, bottom, lower.shunt ?? []].flat(),
      loop: [...way(upper, (net) => net === cap.net), ...way(lower, t.isGround), join(top, bottom, node)],
      coil: join(top, coil, node),
      smoothing: larger.map(
        ({ ref, net }): Tied => ({
          ref,
          rail: [linkOf(t, ref === own ? ic : cap.ref, ref, (each) => each === net)],
          ground: linkOf(t, ref === own ? ic : cap.ref, ref, t.isGround),
        }),
      ),
      driven: [
        ...[top, bottom].flatMap((ref) => linesOf(t, ref).map((net) => linkOf(t, ic, ref, (each) => each === net))),
        ...(own === undefined ? [linkOf(t, ic, cap.ref, (net) => net === cap.net)] : []),
      ],
    };
  });
  const [first, second] = sides;
  if (!first) return null;
  const out = netsOf(t, coil).find((net) => !stages.some(({ controller }) => controller.net === net));
  const smooths = roles.flatMap(({ ref, role, net, anchor }) =>
    net === out && placed.includes(ref) && role === "bulk" && (!anchor || [ic, coil].includes(anchor.ref)) ? ref : [],
  );
  return {
    ic,
    refs: new Set([ic, ...first.refs, coil, ...(second?.refs ?? [])]),
    loop: first.loop,
    coil: first.coil,
    ...(second && { second }),
    driven: sides.flatMap(({ driven }) => driven),
    smoothing: [
      ...sides.flatMap(({ smoothing }) => smoothing),
      ...smooths.map((ref) => ({
        ref,
        rail: [linkOf(t, coil, ref, (net) => net === out)],
        ground: linkOf(t, first.refs[1]!, ref, t.isGround),
      })),
    ],
    fed: [],
  };
}

/** Between the pads of two parts that are on such a net. */
const linkOf = (t: NetTopology, from: string, to: string, is: (net: string) => boolean): Link => ({
  from: padsOf(t, from, is),
  to: padsOf(t, to, is),
  net: null,
});

function padsOf(t: NetTopology, ref: string, is: (net: string) => boolean) {
  const joined = pinsOfPart(t, ref).filter(({ net }) => is(net));
  // An enable pin on the input takes no current, nor does one that is tied to ground.
  const carrying = [
    joined.filter(({ fn }) => CONVERTER_INPUT.test(fn)),
    joined.filter(({ node }) => node.type !== "input"),
  ].find(({ length }) => length > 0);
  return { ref, pads: (carrying ?? joined).map(({ pin }) => pin) };
}

/** Whether an IC makes another supply of a net, without a coil. */
function isRegulatorOn(t: NetTopology, ref: string, net: string): boolean {
  const pins = isIc(ref) ? pinsOfPart(t, ref) : [];
  return (
    pins.some((pin) => pin.net === net && CONVERTER_INPUT.test(pin.fn)) &&
    pins.some((pin) => pin.net !== net && CONVERTER_OUTPUT.test(pin.fn)) &&
    !pins.some((pin) => isSwitchPin(t, pin))
  );
}

/** In mm, from copper to copper: of the hot loop and the way to the coil, twice where both its ends are switched. */
function waysOn(board: BoardFile, hot: HotLoop): { loop: number; node: number }[] {
  const pinsOf = ({ ref, pads }: Link["from"]) => pads.map((pin) => ({ ref, pin }));
  const gap = pinGap(board);
  const lengthOf = ({ from, to }: Link) =>
    Math.min(...pinsOf(from).flatMap((one) => pinsOf(to).map((other) => gap(one, other))));
  return [hot, hot.second ?? []]
    .flat()
    .map(({ loop, coil }) => ({ loop: sum(loop.map(lengthOf)), node: lengthOf(coil) }));
}

/** All of a converter's, in mm. */
export const lengthOn = (board: BoardFile, hot: HotLoop): number =>
  sum(waysOn(board, hot).map(({ loop, node }) => loop + node));

/** What to say of a region's converters; nothing of one while a part of it is not on the board. */
export function hotLoopNotes(board: BoardFile, loops: readonly HotLoop[]): string[] {
  return loops.flatMap((each) => {
    const ways = waysOn(board, each);
    if (!Number.isFinite(lengthOn(board, each))) return [];
    const told = (of: (way: (typeof ways)[number]) => number) =>
      `${ways.map((way) => of(way).toFixed(1)).join(" + ")} mm`;
    const lengths = `loop ${told(({ loop }) => loop)}, SW ${told(({ node }) => node)}, from pad to pad.${roundPads(board, each)}`;
    return loops.length > 1 ? `${each.ic}: hot ${lengths}` : `Hot ${lengths}`;
  });
}

/** Longer than any way in a hot loop, in mm. */
const LONGEST = 100;

/** What to say where the IC's own pads bar a track of its hot loop, however near the other part stands. */
function roundPads(board: BoardFile, { ic, loop }: HotLoop): string {
  const owner = board.footprint(ic)!;
  return loop
    .flatMap(({ from, to }) => {
      const part = board.footprint(to.ref)!;
      if (from.ref !== ic || part.side !== owner.side) return [];
      const pins = owner.pads.filter(({ number, net }) => from.pads.includes(number) && !isGround(net ?? ""));
      const ends = part.pads.filter(({ number }) => to.pads.includes(number));
      const ways = pins.flatMap((pad) =>
        ends.map((end) => ({ pad, end, barring: padsBefore({ owner, pad }, end.at) })),
      );
      const way = greatest(ways, ({ pad, end, barring }) => -barring.length * LONGEST - distance(pad.at, end.at));
      if (!way || way.barring.length === 0) return [];
      const pads = unique(way.barring.map(({ number }) => `${ic}.${number}`)).join(", ");
      return ` The track from ${ic}.${way.pad.number} to ${to.ref}.${way.end.number} has to go round ${pads}.`;
    })
    .join("");
}
