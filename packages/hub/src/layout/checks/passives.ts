// Whether each passive stands at the pin that it serves (LW-503, LW-505 to LW-510, LW-512). What is not
// on the board is passed over.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { trackWays } from "@gavrovesk/kicad/netpath";
import { once } from "@gavrovesk/kicad/util";
import { pours } from "@gavrovesk/kicad/zones";
import { passiveOf } from "@gavrovesk/protocol/kicad/passives";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { greatest, groupBy, sortedNames, unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { firstFew } from "@gavrovesk/protocol/text";
import { isNamedSupply, takesSupply } from "../classify/names.js";
import { sizeOf } from "../floorplan/boxes.js";
import { loadPins } from "../loads.js";
import type { LayoutRecord } from "../model.js";
import { placedApart } from "../roles/drawn.js";
import { isLarge } from "../roles/owners.js";
import { farads, isCap, isCoil, isReservoir, isThermometer } from "../roles/parts.js";
import { stageAt } from "../roles/stages.js";
import { boostOutput, isSupply, isSwitchPin, type NetPin, partIs, pinsAcross, pinsOfPart } from "../roles/topology.js";
import { entriesOf, netsOf, type PassiveRole, type Pin, type PinRef, shuntsAt } from "../roles.js";
import { rule } from "../rules.js";
import { acrossNodes } from "./aside.js";
import { copperGap, linePiece, pinCopper } from "./copper.js";
import { feedbackFromSwitch } from "./feedback.js";
import { isDealt, nearest, type PlacementFacts, pinName, stands } from "./placed.js";
import { shortened } from "./routing/farfed.js";
import { copperByNet, isLeaded, padName, padsByNet, partsOf } from "./survey.js";
import { tellOnce, type Verdicts } from "./verdicts.js";
import { tenths } from "./words.js";

/** How many more pins are named where a rail's are far from its capacitors. */
const MOST_PINS = 60;

interface Scene extends PlacementFacts {
  board: BoardFile;
  layout: LayoutRecord;
}

/** A passive that has a pin to serve. */
interface Serving extends PassiveRole {
  anchor: PinRef;
  /** The pin's pad. */
  pin: Point | null;
  /** Its own pad that is nearest to that. */
  near: { at: Point; d: number } | null;
}

export function checkPassives(out: Verdicts, board: BoardFile, placed: PlacementFacts, layout: LayoutRecord) {
  const scene = { ...placed, board, layout };
  const checks = [
    decoupling,
    reservoirs,
    inputCaps,
    outputCaps,
    hotLoop,
    feedback,
    feedbackFromSwitch,
    acrossNodes,
    loadCaps,
    esd,
    nearTheirPins,
  ];
  for (const check of checks) check(out, scene);
}

/** Those on the board: what waits beside it for its place is far from everything. */
function serving(scene: Scene, ...wanted: PassiveRole["role"][]): Serving[] {
  const { board } = scene;
  return scene.roles.flatMap((role) => {
    const { anchor } = role;
    if (!anchor || !wanted.includes(role.role) || !stands(board, role.ref) || !stands(board, anchor.ref)) return [];
    return { ...role, anchor, pin: scene.pad(anchor.ref, anchor.pin), near: nearest(scene, role.ref, anchor) };
  });
}

function onOtherSides({ board }: Scene, a: string, b: string): boolean {
  const sideOf = (ref: string) => partsOf(board).get(ref)?.side ?? "front";
  return sideOf(a) !== sideOf(b);
}

/**
 * With its number where the part has several pins of that name, which may stand far apart, or where it is a mere sign,
 * as an amplifier's "-".
 */
export function pinText({ t }: Pick<PlacementFacts, "t">, { ref, fn, pin }: PinRef): string {
  if (!fn) return `${ref} pin ${pin}`;
  const isAlone = /\w/.test(fn) && pinsOfPart(t, ref).filter((each) => each.fn === fn).length === 1;
  return `${ref} ${fn}${isAlone ? "" : ` (pin ${pin})`}`;
}

interface Served {
  pin: PinRef;
  /** The supply pin, as "U3.1". */
  name: string;
  lead: string;
  net: string;
  at: Point;
  /** The nearest capacitor from its rail to ground; null on a rail without any. */
  cap: string | null;
  d: number;
  /** The one that the plan has for it, where that stands farther off. */
  planned?: { cap: string; d: number };
}

/**
 * Each supply pin that is placed, with the capacitor that its current comes from: the nearest, whichever the schematic
 * draws beside the pin, and on whichever side. A rail's capacitors may be still to place.
 */
export function supplyPins(scene: PlacementFacts): Served[] {
  const { t, gap, pad } = scene;
  const wanting = [...scene.decoupling, ...leftOut(scene)];
  // A rail may feed hundreds of pins.
  const caps = new Map(unique(wanting.map(({ net }) => net)).map((rail) => [rail, capsOn(scene, rail)]));
  const all = wanting.flatMap(({ pin, net }): Served[] => {
    const at = pad(pin.ref, pin.pin);
    if (!at) return [];
    const served = { pin, name: pinName(pin), lead: pinText(scene, pin), net, at };
    const measured = caps.get(net)!.map((cap) => ({ cap, d: placedApart(t, gap, pin, cap) }));
    const near = greatest(measured, ({ d }) => -d);
    if (!near) return [{ ...served, cap: null, d: Number.POSITIVE_INFINITY }];
    const own = scene.roles.find(
      ({ ref, planned, anchor }) => planned && ref !== near.cap && anchor && pinName(anchor) === served.name,
    );
    const planned = own && measured.find(({ cap, d }) => cap === own.ref && Number.isFinite(d));
    return Number.isFinite(near.d) ? [{ ...served, ...near, ...(planned && { planned }) }] : [];
  });
  // What a chip makes at one pin it may take in again at another, which needs no capacitor of its own.
  const isFewer = (net: string) =>
    t.ownRails.has(net) && caps.get(net)!.length < all.filter((each) => each.net === net).length;
  return all.filter((one) => !isFewer(one.net) || !all.some(({ net, d }) => net === one.net && d < one.d));
}

/**
 * What the capacitors serve as they stand. The circuit tells which is meant for which supply pin, while on the board
 * another may be at a pin: then that is the pin's, unless the plan has one for it.
 */
export function asPlaced(placed: PlacementFacts, board: BoardFile | null): PlacementFacts {
  if (!board) return placed;
  const { t, gap, roles, decoupling } = placed;
  const planned = new Set(roles.flatMap(({ ref, planned }) => (planned ? ref : [])));
  const free = new Set(roles.flatMap((role) => (isDealt(role) && !role.planned ? role.ref : [])));
  // What waits beside the board for its place stands by nothing yet.
  const onBoard = decoupling.filter(({ pin }) => stands(board, pin.ref));
  const standing = [...groupBy(onBoard, ({ net }) => net)].flatMap(([net, pins]) =>
    capsOn(placed, net).flatMap((cap) => {
      const near = greatest(
        pins.map(({ pin }) => ({ cap, pin, d: placedApart(t, gap, pin, cap) })),
        ({ d }) => -d,
      )!;
      return isServed(near) && free.has(cap) && stands(board, cap) ? near : [];
    }),
  );
  const atPin = groupBy(standing, ({ pin }) => pinName(pin));
  const taken = new Map<string, PinRef>();
  const own = decoupling.map((each) => {
    const there = atPin.get(pinName(each.pin)) ?? [];
    const near = greatest(there, ({ d }) => -d);
    if (!near || each.caps.some((ref) => planned.has(ref) || there.some(({ cap }) => cap === ref))) return each;
    taken.set(near.cap, each.pin);
    return { ...each, caps: [near.cap] };
  });
  // A pin whose capacitor is another's now gets one that such a pin had in its place, if any.
  const spare = decoupling.flatMap((each, i) => (own[i] === each ? [] : each.caps.filter((ref) => !taken.has(ref))));
  const anchors = new Map(taken);
  const dealt = own.map((each, i) => {
    if (each !== decoupling[i] || !each.caps.some((ref) => taken.has(ref))) return each;
    const caps = each.caps.filter((ref) => !taken.has(ref));
    const next = caps.length === 0 && spare.find((ref) => !anchors.has(ref) && capsOn(placed, each.net).includes(ref));
    if (!next) return { ...each, caps };
    anchors.set(next, each.pin);
    return { ...each, caps: [next] };
  });
  const served = roles.map((role) => {
    const anchor = role.anchor && anchors.get(role.ref);
    return anchor ? { ...role, anchor, why: role.why.replace(`${role.anchor!.ref}'s`, `${anchor.ref}'s`) } : role;
  });
  return { ...placed, roles: served, decoupling: dealt };
}

/**
 * The chips on a rail that has capacitors, but none for them: they all stand where the rail is
 * made, or at a converter's input.
 */
function leftOut({ t, gap, roles, decoupling }: PlacementFacts) {
  const known = new Set(decoupling.map(({ net }) => net));
  const rails = new Set(
    roles.flatMap(({ role, net }) =>
      ["bulk", "hot-loop"].includes(role) && net !== null && !known.has(net) ? net : [],
    ),
  );
  // LW-505 looks at a converter's input once its capacitor is on the board.
  const isInput = (own: PinRef) =>
    roles.some(
      ({ ref, role, anchor }) =>
        role === "hot-loop" &&
        anchor &&
        pinName(anchor) === pinName(own) &&
        Number.isFinite(placedApart(t, gap, anchor, ref)),
    );
  return t.supplyPins.flatMap((pin) => {
    const { net, node } = t.pinsOf.get(pin.ref)!.get(pin.pin)!;
    const isFed = takesSupply(node) || isNamedSupply(node);
    return rails.has(net) && isFed && !isInput(pin) ? { pin, net } : [];
  });
}

/** The capacitors from a rail to ground. */
export const capsOn = ({ t }: Pick<PlacementFacts, "t">, rail: string): string[] =>
  sortedNames(t.on(rail).map(({ ref }) => ref)).filter(
    (ref) => partIs(t, ref, isCap) && netsOf(t, ref).some((net) => t.isGround(net)),
  );

/** The supply pins at which any capacitor of their rail stands. */
export function pinsWithCapacitor(board: BoardFile, scene: PlacementFacts): PinRef[] {
  const { t, gap } = scene;
  const placed = t.supplyPins.filter(({ ref }) => stands(board, ref));
  const byRail = groupBy(placed, ({ ref, pin }) => t.pinsOf.get(ref)!.get(pin)!.net);
  return [...byRail].flatMap(([rail, pins]) => {
    const caps = capsOn(scene, rail).filter((cap) => stands(board, cap));
    return pins.filter((pin) => caps.some((cap) => isServed({ d: placedApart(t, gap, pin, cap) })));
  });
}

/** The supply pin at which a capacitor of its rail stands, the nearest of several. */
export function supplyPinAt({ t, gap }: PlacementFacts, cap: string): PinRef | undefined {
  const rails = netsOf(t, cap).filter((net) => !t.isGround(net));
  const pins = t.supplyPins.filter(({ ref, pin }) => rails.includes(t.pinsOf.get(ref)!.get(pin)!.net));
  const near = greatest(
    pins.map((pin) => ({ pin, d: placedApart(t, gap, pin, cap) })),
    ({ d }) => -d,
  );
  return near && isServed(near) ? near.pin : undefined;
}

/**
 * Whether a capacitor stands at a supply pin of one of these parts, as near as the pins want one: then it is theirs.
 */
export function suppliesAt(scene: PlacementFacts, cap: string, isOne: (ref: string) => boolean): boolean {
  const { t, roles, gap, decoupling } = scene;
  if (!partIs(t, cap, isCap) || !netsOf(t, cap).some(t.isGround)) return false;
  // The plan may have given it to another pin.
  if (roles.some(({ ref, planned }) => ref === cap && planned)) return false;
  return decoupling.some(({ pin }) => isOne(pin.ref) && isServed({ d: placedApart(t, gap, pin, cap) }));
}

export const isServed = ({ d }: Pick<Served, "d">): boolean => d <= rule("LW-503").params.warn;

function decoupling(out: Verdicts, scene: Scene) {
  const { pass, warn } = rule("LW-503").params;
  const far: (Served & { off: number })[] = [];
  const isPlaced = (ref: string | null) => ref === null || stands(scene.board, ref);
  const pins = supplyPins(scene).filter(({ pin, cap }) => isPlaced(pin.ref) && isPlaced(cap));
  const waysOn = tracksOn(scene.board);
  /** A place nearer by may be behind another part, where the way is longer. */
  const byTrack = ({ name, pin, net, cap, d }: Served) => {
    const end = pinsOfPart(scene.t, cap!).find((each) => each.net === net);
    const way = end && waysOn(net)?.(name, pinName(end));
    const inPads = way ? withinPad(scene.board, pin) + withinPad(scene.board, end) : 0;
    return way && way - inPads > d + LONGER ? `, and ${tenths(way)} by its tracks` : "";
  };
  for (const pin of pins) {
    const { name, lead, net, at, cap, d } = pin;
    const note = (text: string) =>
      out.hit("LW-503", name, `${lead}: ${text}.`, { names: ["distance"], at, off: d, severity: "info" });
    if (cap === null) {
      // A charge pump's stands between its pin and the supply.
      const stands = ({ ref }: PinRef) => partIs(scene.t, ref, isCap) && netsOf(scene.t, ref).length > 1;
      if (!scene.t.on(net).some(stands)) note(`no capacitor from ${net} to ground`);
    } else if (!isServed(pin)) far.push({ ...pin, off: d });
    else if (d > pass) note(`${cap} is ${tenths(d, pass)} from the pin${byTrack(pin)}`);
  }
  far.sort((p, q) => q.d - p.d);
  for (const [net, pins] of groupBy(far, (pin) => pin.net))
    tellOnce(out, scene.layout, ["LW-503", net], pins, (left) => {
      const list = left.map(
        ({ lead, cap, d, planned }) =>
          `${lead}: ${cap} is ${tenths(d, warn)} from the pin${planned ? `, and ${planned.cap}, which is meant for it, ${tenths(planned.d)}` : ""}`,
      );
      const count = left.length > 1 ? `${left.length} supply pins on ${net} have no capacitor near them. ` : "";
      const others = left.slice(3).map(({ name }) => name);
      const more = others.length > 0 ? `; and ${firstFew(others, MOST_PINS, ", ")}` : "";
      return `${count}${list.slice(0, 3).join("; ")}${more} (${warn} mm at most).`;
    });
  roundabout(out, scene, pins.filter(isServed), waysOn);
}

/** By how much more than they lie apart two pads' tracks are told, in mm. */
const LONGER = 1;

/** Tells how long the tracks between pads of a net are; nothing of one that is poured or not drawn. */
function tracksOn(board: BoardFile) {
  const poured = new Set(pours(board).map(({ net }) => net));
  const known = new Map<string, ReturnType<typeof trackWays>>();
  return (net: string) => {
    const copper = copperByNet(board).get(net);
    if (poured.has(net) || !copper) return undefined;
    const ways = known.get(net) ?? trackWays(board, net, copper);
    known.set(net, ways);
    return ways;
  };
}

/** The supply pin that a large capacitor is for, where a chip takes a heavy load's current in. */
export function loadOf(placed: PlacementFacts, cap: string): PinRef | undefined {
  const { t, roles } = placed;
  const chip = partIs(t, cap, isReservoir) && roles.find(({ ref }) => ref === cap)?.anchor?.ref;
  return chip ? loadsIn(placed).find(({ pin }) => pin.ref === chip)?.pin : undefined;
}

/** Asked of each capacitor, of which a large board has hundreds. */
const loadsIn = once(({ t, rows }: PlacementFacts) => loadPins(t, rows));

/**
 * Whether a capacitor stands at what takes a heavy load's current in from its rail: a large one as near as it has to, a
 * small one as near as a supply pin wants it.
 */
export function isAtLoad(scene: PlacementFacts, cap: string, isOne: (ref: string) => boolean = () => true): boolean {
  const { t, gap } = scene;
  if (!partIs(t, cap, isCap) || !netsOf(t, cap).some(t.isGround)) return false;
  const { load, warn } = rule("LW-503").params;
  const most = partIs(t, cap, isReservoir) ? load : warn;
  const own = netsOf(t, cap);
  return loadsIn(scene).some(
    ({ pin, rail }) => own.includes(rail) && isOne(pin.ref) && placedApart(t, gap, pin, cap) <= most,
  );
}

/**
 * A motor's current comes in bursts, which a long way from the nearest large capacitor turns into dips and overshoots.
 */
function reservoirs(out: Verdicts, scene: Scene) {
  const { t, rows, gap, board, layout } = scene;
  const { load } = rule("LW-503").params;
  const far = loadPins(t, rows).flatMap(({ pin, rail, by = [] }) => {
    const large = capsOn(scene, rail).filter((ref) => partIs(t, ref, isReservoir));
    // One that still waits for its place may come near.
    if (![pin.ref, ...large].every((ref) => stands(board, ref))) return [];
    const near = greatest(
      large.map((cap) => ({ cap, d: placedApart(t, gap, pin, cap) })),
      ({ d }) => -d,
    );
    if (near && !(near.d > load && Number.isFinite(near.d))) return [];
    // Some libraries give a part's number for its value.
    const unread = capsOn(scene, rail).filter((ref) => farads(t.parts.get(ref)!.value) === null);
    const tell = unread.length > 0 ? ` by the values, of which ${firstFew(unread, 3, ", ")}’s can’t be read` : "";
    const what = near ? `${near.cap} is ${tenths(near.d, load)} away` : `there is none on ${rail}${tell}`;
    return {
      name: pinName(pin),
      part: pin.ref,
      at: scene.pad(pin.ref, pin.pin),
      rail,
      near,
      off: near?.d,
      what,
      lead: by.length > 0 && !by.includes(pin.ref) ? `${pinText(scene, pin)} at ${by[0]}` : pinText(scene, pin),
    };
  });
  for (const [, alike] of groupBy(far, ({ rail, near }) => `${rail} ${near !== undefined}`)) {
    const [{ rail, near }] = alike as [(typeof far)[0]];
    tellOnce(
      out,
      layout,
      ["LW-503", `loads on ${rail}`],
      alike,
      (left) => {
        const list = left.map(({ lead, what }) => `${lead} (${what})`);
        return `No large capacitor near what draws a heavy load’s current from ${rail}: ${firstFew(list, 3, ", ")}. One of 47 µF or more belongs within ${load} mm.`;
      },
      () => (near ? {} : { severity: "info" }),
    );
  }
}

/**
 * A capacitor beside its pin is of no use where the tracks between them lead far round. A pour joins them by itself.
 */
function roundabout(out: Verdicts, scene: Scene, pins: readonly Served[], waysOn: ReturnType<typeof tracksOn>) {
  const { board, t, gap, rows } = scene;
  const rowOf = (line: string) => rows.find(({ nets }) => nets.includes(line));
  const { warn } = rule("LW-503").params;
  for (const [net, own] of groupBy(pins, (pin) => pin.net)) {
    const wayFrom = waysOn(net);
    if (!wayFrom) continue;
    const caps = capsOn(scene, net);
    for (const { name, pin, lead, at } of own) {
      const ways = caps.flatMap((cap) => {
        const end = pinsOfPart(t, cap).find((each) => each.net === net)!;
        const d = gap(pin, end);
        const most = 2 * warn + withinPad(board, pin) + withinPad(board, end);
        return d <= warn ? { cap, end, d, most, way: wayFrom(name, pinName(end)) } : [];
      });
      // One that is still to be joined may get a short way.
      if (ways.some(({ way, most }) => way === null || way <= most)) continue;
      // The nearest is the easiest to join, though the tracks may lead to another one before it.
      const { cap, end, d, way } = greatest(ways, (each) => -each.d)!;
      const [from, to] = [pinName(end), name].map((each) =>
        padsByNet(board)
          .get(net)
          ?.find((pad) => padName(pad) === each),
      );
      const found = `${lead}: ${cap} is ${tenths(d)} from the pin, but the tracks between them are ${tenths(way!)} long`;
      const { text, call } = from && to ? shortened(board, rowOf, from, to) : { text: "join them directly." };
      out.hit("LW-503", name, `${found}: ${text}`, { about: "tracks", at, off: way!, call });
    }
  }
}

/** How far a track may run on within a pin's pad, to its middle. */
const withinPad = (board: BoardFile, pin: Pin): number =>
  Math.max(...pinCopper(board, pin).map(({ box }) => Math.hypot(...sizeOf(box)) / 2));

function inputCaps(out: Verdicts, scene: Scene) {
  const { pass, warn } = rule("LW-505").params;
  const caps = serving(scene, "hot-loop").filter(({ ref, near }) => near && partIs(scene.t, ref, isCap));
  // A converter may have several pins at its input.
  const byInput = groupBy(caps, ({ anchor, net }) => `${anchor.ref} ${net}`);
  for (const name of sortedNames(byInput.keys())) {
    const group = byInput.get(name)!;
    const { anchor, pin, net } = group[0]!;
    const inputs = pinsOfPart(scene.t, anchor.ref).filter((other) => other.net === net && other.fn === anchor.fn);
    // Its current comes from the nearest, also from one that the plan calls a pin's decoupling.
    const caps = unique([...group.map(({ ref }) => ref), ...capsOn(scene, net!)]);
    const d = Math.min(...inputs.flatMap((input) => caps.map((cap) => placedApart(scene.t, scene.gap, input, cap))));
    const isOutput = boostOutput(scene.t, anchor.ref)?.net === net;
    const text = `${anchor.ref}'s ${isOutput ? "output" : "input"} cap is ${tenths(d, pass, warn)} from ${anchor.fn || "VIN"}`;
    const told = { about: net ?? undefined, at: pin, off: d };
    if (d > warn) out.hit("LW-505", anchor.ref, `${text} (${warn} mm at most).`, told);
    else if (d > pass) out.hit("LW-505", anchor.ref, `${text}.`, { ...told, severity: "info" });
  }
}

/** A linear regulator may oscillate without a capacitor at its output, whatever its rail has elsewhere. */
function outputCaps(out: Verdicts, scene: Scene) {
  const { t, gap } = scene;
  const { warn } = rule("LW-505").params;
  const isOutput = ({ ref, pin }: PinRef) => isIc(ref) && t.pinsOf.get(ref)?.get(pin)?.node.type === "power_out";
  const caps = serving(scene, "bulk", "decoupling").filter(({ anchor, near }) => near && isOutput(anchor));
  for (const [first] of groupBy(caps, ({ anchor }) => pinName(anchor)).values()) {
    const { anchor, pin, net } = first!;
    const large = capsOn(scene, net!).filter((cap) => isLarge(t, cap));
    const d = Math.min(...large.map((cap) => placedApart(t, gap, anchor, cap)));
    const text = `${anchor.ref}'s output cap is ${tenths(d, warn)} from ${anchor.fn || "VOUT"} (${warn} mm at most).`;
    if (d > warn && Number.isFinite(d)) out.hit("LW-505", anchor.ref, text, { about: net!, at: pin, off: d });
  }
}

function hotLoop(out: Verdicts, scene: Scene) {
  const { t } = scene;
  const { diode, inductor } = rule("LW-506").params;
  for (const { ref, role, anchor, near } of serving(scene, "hot-loop", "bootstrap")) {
    if (!near || near.d <= diode || (role === "hot-loop" && !ref.startsWith("D"))) continue;
    const isCatch = netsOf(t, ref).some(t.isGround);
    const loop = isCatch ? "catch diode" : "output diode";
    const what = role !== "bootstrap" ? loop : ref.startsWith("D") ? "bootstrap diode" : "bootstrap cap";
    const text = `${ref} (${what}) is ${tenths(near.d, diode)} from ${pinText(scene, anchor)} (${diode} mm at most).`;
    out.hit("LW-506", ref, text, { at: near.at, missed: [near.d, diode] });
  }
  const isPlaced = (ref: string) => stands(scene.board, ref);
  const ics = [...t.pinsOf.keys()].filter((ref) => isIc(ref) && isPlaced(ref));
  for (const pin of ics.flatMap((ic) => pinsOfPart(t, ic)).filter((each) => isSwitchPin(t, each))) {
    const coils = t.on(pin.net).flatMap(({ ref }) => (partIs(t, ref, isCoil) && isPlaced(ref) ? ref : []));
    for (const coil of new Set(coils)) {
      // Of a controller, it belongs at the transistors.
      const from = stageAt(t, pin)?.upper.node ?? pin;
      const near = nearest(scene, coil, from);
      if (near && near.d > inductor)
        out.hit(
          "LW-506",
          coil,
          `${coil}'s pad is ${tenths(near.d, inductor)} from ${from.ref} ${from === pin ? "SW" : from.fn} (${inductor} mm at most).`,
          {
            at: near.at,
            missed: [near.d, inductor],
          },
        );
    }
  }
}

function feedback(out: Verdicts, scene: Scene) {
  const { max } = rule("LW-507").params;
  for (const { ref, anchor, near } of serving(scene, "feedback"))
    if (near && near.d > max)
      out.hit("LW-507", ref, `${ref} is ${tenths(near.d, max)} from ${pinText(scene, anchor)} (${max} mm at most).`, {
        at: near.at,
        off: near.d,
      });
}

function loadCaps(out: Verdicts, scene: Scene) {
  const caps = serving(scene, "crystal-load");
  const isWaiting = caps.length === 0 && scene.roles.some(({ role, anchor }) => role === "crystal-load" && anchor);
  if (isWaiting) out.skip("LW-509", "No crystal is on the board yet with a load capacitor.");
  else if (caps.length === 0) out.skip("LW-509", "No crystal with load capacitors.");
  const { max } = rule("LW-509").params;
  const away = caps.flatMap(({ ref: name, anchor, near }) => {
    const crystal = anchor.ref;
    // The pins of a leaded crystal come out on both sides.
    const isBehind = onOtherSides(scene, name, crystal) && !isLeaded(partsOf(scene.board).get(crystal));
    if (!isBehind && !(near && near.d > max)) return [];
    return { name, crystal, at: near?.at ?? null, where: isBehind ? "on the other side" : tenths(near!.d, max) };
  });
  for (const [crystal, parts] of groupBy(away, (part) => part.crystal))
    tellOnce(out, scene.layout, ["LW-509", crystal], parts, (left) => {
      const list = left.map(({ name, where }) => `${name} is ${where}`);
      return `${list.join(", ")} from ${crystal} (${max} mm at most).`;
    });
}

function esd(out: Verdicts, scene: Scene) {
  const { pass, warn } = rule("LW-510").params;
  const planned = new Set(scene.layout.passives.flatMap(({ ref, anchor }) => (anchor ? ref : [])));
  const away = serving(scene, "esd").flatMap(({ ref, anchor }) => {
    const entries = planned.has(ref) ? [anchor] : entriesOf(scene.t, ref);
    const near = entries.flatMap((entry) => {
      const pad = nearest(scene, ref, entry);
      return pad ? { ...pad, connector: entry.ref, line: scene.t.pinsOf.get(entry.ref)!.get(entry.pin)!.net } : [];
    });
    // An array may protect lines of several connectors, and of each line's connectors the nearest counts, at any pin.
    const firsts = [...groupBy(near, ({ line }) => line).values()].map((ends) => {
      const connectors = new Set(ends.map(({ connector }) => connector));
      return greatest(
        near.filter(({ connector }) => connectors.has(connector)),
        ({ d }) => -d,
      )!;
    });
    const first = greatest(firsts, ({ d }) => d);
    return first && first.d > pass ? { ...first, name: ref, part: first.connector, off: first.d } : [];
  });
  away.sort((a, b) => b.d - a.d);
  for (const [isFar, alike] of groupBy(away, ({ d }) => d > warn))
    tellOnce(
      out,
      scene.layout,
      ["LW-510", isFar ? "far ESD parts" : "ESD parts"],
      alike,
      (left) => {
        const list = left.map(({ name, connector, d }) => `${name} is ${tenths(d, warn)} from ${connector}`);
        return `${firstFew(list, 6, ", ")}${isFar ? ` (${warn} mm at most)` : ""}.`;
      },
      () => (isFar ? {} : { severity: "info" }),
    );
}

function nearTheirPins(out: Verdicts, scene: Scene) {
  const { max } = rule("LW-512").params;
  for (const { ref, role, net, anchor, planned, pin, near } of serving(scene, "pull", "series", "filter")) {
    // A thermistor stands where it measures.
    if (partIs(scene.t, ref, isThermometer)) continue;
    // A gate's zener diode stands where its resistor would.
    const called = role === "pull" && prefixOf(ref) === "D" ? "clamp" : role;
    const own = pinsOfPart(scene.t, ref).find((each) => each.net === net);
    const at = own && scene.pad(ref, own.pin);
    if (!own || !pin || !at || !near || (role === "pull" && !planned && fromLine(scene, ref, net) <= max)) continue;
    const pins = planned ? undefined : pinsAcross(scene.t, ref);
    if (pins && (role === "filter" || pins.every(({ node }) => node.type === "input"))) {
      const across = fartherPin(scene, ref, pins);
      if (across && across.d > max)
        out.hit("LW-512", ref, `${ref} (${called}) is ${tenths(across.d, max)} from ${pinText(scene, across.pin)}.`, {
          severity: "info",
          at: across.at,
          off: across.d,
        });
      continue;
    }
    // The lines from a shunt to the chip that measures it must be short, wherever its current goes.
    const isInLine = role === "series" && !shuntsAt(scene, anchor.ref).includes(ref);
    const ends = isInLine ? farEnds(scene, ref, net) : [];
    // Its line may have several pins, any of which it may stand beside.
    const pads = isInLine && !planned ? padsOnLine(scene, ref, net) : [];
    const ways = [pin, ...pads].flatMap((from) => ends.map((to) => linePiece(from, to, 0, [])));
    const beside = isInLine && !planned ? fromLine(scene, ref, net) : near.d;
    const d = ends.length > 0 ? copperGap(pinCopper(scene.board, own), ways) : Math.min(near.d, beside);
    if (d <= max) continue;
    if (ends.length > 0)
      out.hit("LW-512", ref, `${ref} (series) is ${tenths(d, max)} off the path from ${anchor.ref} to its other end.`, {
        severity: "info",
        at,
        off: d,
      });
    else {
      const text = `${ref} (${called}) is ${tenths(d, max)} from ${pinText(scene, anchor)}.`;
      out.hit("LW-512", ref, text, { severity: "info", at: near.at, off: d });
    }
  }
}

/**
 * Of a part between two pins of a chip, the one that it is farther from; null where that is only as far as these are
 * apart: it stands at one of them then, or between.
 */
function fartherPin({ t, pad, gap }: Scene, ref: string, pins: readonly [NetPin, NetPin]) {
  const ways = pins.map((pin) => {
    const own = pinsOfPart(t, ref).find(({ net }) => net === pin.net)!;
    return { pin, own, at: pad(ref, own.pin), d: gap(own, pin) };
  });
  const [one, other] = ways as [(typeof ways)[0], (typeof ways)[0]];
  const farther = one.d > other.d ? one : other;
  return Number.isFinite(farther.d) && farther.d > gap(...pins) + gap(one.own, other.own) ? farther : null;
}

/** The pins of a net that no passive has. */
const linePins = ({ t }: Scene, part: string, net: string | null): NetPin[] =>
  t.on(net ?? "").filter(({ ref }) => ref !== part && passiveOf(t.parts.get(ref)!) === null);

const padsOnLine = (scene: Scene, part: string, net: string | null): Point[] =>
  linePins(scene, part, net).flatMap(({ ref, pin }) => {
    const at = scene.pad(ref, pin);
    return at ? [at] : [];
  });

/** From a pull to the nearest pin on its line: it holds the whole line, and may stand anywhere there. */
const fromLine = (scene: Scene, pull: string, net: string | null): number =>
  Math.min(...linePins(scene, pull, net).map((pin) => nearest(scene, pull, pin)?.d ?? Number.POSITIVE_INFINITY));

/** Over so many passives a series part's line is followed. */
const MOST_PASSED = 3;

/** Where a series part's line runs on to: the first pad that is no passive's, or all of those behind a capacitor. */
function farEnds(scene: Scene, part: string, own: string | null): Point[] {
  const { t, pad } = scene;
  const inOrder = [...t.parts.keys()];
  const passed = new Set([part]);
  let nets = netsOf(t, part).filter((net) => net !== own);
  for (let count = 0; count <= MOST_PASSED && nets.length > 0; count++) {
    const ends = nets.flatMap((net) => linePins(scene, part, net));
    ends.sort((a, b) => inOrder.indexOf(a.ref) - inOrder.indexOf(b.ref));
    const places = ends.map(({ ref, pin }) => pad(ref, pin)).filter((at) => at !== null);
    if (places.length > 0) return count > 0 ? places : places.slice(0, 1);
    const next = nets.flatMap(t.on).flatMap(({ ref }) => (passed.has(ref) ? [] : ref));
    for (const ref of next) passed.add(ref);
    nets = unique(next.flatMap((ref) => netsOf(t, ref))).filter(
      (net) => net !== own && !nets.includes(net) && !t.isGround(net) && !isSupply(t, net),
    );
  }
  return [];
}
