// The operation that puts pins on a net, by labels or, as the sheet itself does, by power symbols. Which text joins
// that net on this sheet is for `way.ts` to find.

import { type Box, centreOf } from "@gavrovesk/protocol/box";
import { refAndPin } from "@gavrovesk/protocol/kicad/pins";
import { lastPart } from "@gavrovesk/protocol/text";
import { type CstList, childrenOf, parseCst } from "../cst.js";
import { EditError } from "../errors.js";
import { format } from "../format.js";
import { angleAt, key, ownRefs, pointAt, refAt, type SheetPoint, uuidOf } from "../schematic.js";
import { LABELS, type LabelText, rotationFor } from "../sheetitems.js";
import { boxAround, labelBox } from "../sheettexts.js";
import { joinedWith } from "../swap/connections.js";
import { powerRotation } from "../swap/paths.js";
import { indexOf } from "../swap/sheetindex.js";
import {
  type Call,
  type FoundPin,
  findPin,
  lookUpPin,
  namesakesOf,
  noteMoved,
  pinIds,
  promise,
  redrawn,
  shownName,
  splitGiven,
  stackOf,
} from "./call.js";
import { clearest, coveredBeside, coveredBy, overlaps, wayOut, waysLeft } from "./clear.js";
import { noteDrawn } from "./links.js";
import { hasName } from "./nets.js";
import { besideFrame } from "./offsheet.js";
import { embedPower, isAlike, powerDrawing, powerFor, powerSample, supplyPoints } from "./power.js";
import { placesAlong, placesAt, placesBeside, type Sign, type SignPlace, type Tip } from "./signs.js";
import { currentNet, isAlone, isCrossed, isLoose, labelsNamed } from "./trace.js";
import type { ConnectOp } from "./types.js";
import { SUPPLY, wayTo } from "./way.js";
import { type Drawing, draw, junctionDrawing, labelDrawing, removeItems, splitAt, wireDrawing } from "./wiring.js";

export function connect(call: Call, op: ConnectOp): void {
  const way = wayTo(call, op);
  const { name, global, formerly, anchor } = way;
  const label = labelFor(call, name, global);
  const power = global && !op.global ? powerFor(call, name, way.path) : undefined;
  const isTheNet = (net: string) =>
    net === formerly || net === name || (!formerly?.startsWith("/") && lastPart(net) === name);

  const pins = [...op.pins];
  // the port that its last pin left behind moves on to the new one
  const isPort = label.kind === "hierarchical_label";
  const ports = isPort ? labelsNamed(call, name).flatMap((port) => (isLoose(call, port) ? port.node : [])) : [];
  const labels = LABELS.flatMap((kind) => childrenOf(call.sheet.root, kind));
  // the texts of parts that lie on their side find another place in the end
  const leaving = new Set(call.sheet.symbols().filter((sym) => call.unsettled.has(uuidOf(sym)) && angleAt(sym) % 180));
  const plan: Plan = {
    named: new Set(pins.map((text) => findPin(call, text).sym)),
    gone: new Set(),
    stubs: [],
    drawings: [],
    covered: [...coveredBeside(call.sheet, new Set(ports), leaving), ...besideFrame(call.sheet)],
    names: labels.flatMap((each) => (ports.includes(each) ? [] : labelBox(each))),
    signed: joinedWith(call.sheet, signsOf(call, name, global)),
    sign: {
      kind: power ? "power" : label.kind === "label" ? "text" : "flag",
      isUpright: (out) => !!power && powerRotation(power.library, out) === 0,
    },
    drawing: ({ at, out }) =>
      power ? powerDrawing(call, power, at, out) : labelDrawing(call, label, at, rotationFor(out)),
    covers(place) {
      const { from, at, out } = place;
      const sample = power ? powerSample(call, power, at, out) : this.drawing(place).form("");
      const covered = coveredBy(parseCst(format(sample)), power?.library);
      const names = power ? covered.map((box) => centreOf(box)).map(([x, y]) => boxAround([at, { x, y }])) : [];
      // One along the edge of a part's body, or that ends there, looks joined to the part.
      const along = { x: Math.sign(at.x - from.x), y: Math.sign(at.y - from.y) };
      const wire = at === from ? [] : [wayOut(from, { at, out: along }, AHEAD)];
      return { covered, lines: [...wire, ...names] };
    },
  };
  if (typeof anchor === "object") nameAt(call, anchor, "the sheet pin", plan);
  else if (anchor !== undefined && !pins.includes(anchor)) pins.unshift(anchor);

  const openCopies = (found: FoundPin) => redrawn(call, found).filter((copy) => isAlone(call, copy));
  /** The pins that need nothing: what this operation itself names is connected, not there before. */
  const already = new Set(
    pins.filter((text) => {
      const found = findPin(call, text);
      const net = currentNet(call, found);
      const isOn = net !== undefined && hasName(net) ? isTheNet(net) : plan.signed.has(key(found.pin.at));
      return text !== anchor && isOn && openCopies(found).length === 0;
    }),
  );
  const done = new Set<string>();
  const namesakes: FoundPin[] = [];
  for (const text of pins) {
    const found = findPin(call, text);
    if (call.handles.has(splitGiven(call, text)[0])) found.ref = refAt(found.sym, way.path);
    const { sym, pin, ref } = found;
    const id = idOf(found);
    namesakes.push(...namesakesOf(call, text, found));
    if (done.has(id)) continue;
    done.add(id);
    // it names the net itself, once something is at its pin
    if (power && isAlike(call.sheet, sym, power)) {
      if (isAlone(call, found)) call.lone.set(uuidOf(sym), text);
      continue;
    }
    const current = currentNet(call, found);
    const isNamed = current !== undefined && hasName(current);
    // what a placed or moved pin lies on by accident is told by the netlist, with the pins that it joins
    const isAstray = isNamed && !isTheNet(current) && call.nets.isMoved(pinIds(call, ref, pin)[0] ?? "");
    if (isNamed && !isTheNet(current) && !isAstray)
      throw new EditError(`${id} is already on ${current}. Disconnect it first, or connect to ${current} instead.`);
    for (const stacked of stackOf(call, found))
      for (const its of pinIds(call, ref, stacked)) {
        const notAlone = way.unsure && { notAlone: true as const };
        promise(call, sym, { kind: "pin-on-net", ref, pin: refAndPin(its)[1], net: name, ...notAlone }, way);
      }
    if (!isNamed && global && !power && !SUPPLY.test(name)) refuseOtherUses(call, found, op);
    if (!isNamed) noteDrawn(call, { kind: "pin", points: [pin.at], naming: { name, isGlobal: global, net: formerly } });
    if (!isNamed || isAstray) noteMoved(call, found, formerly ?? name);
    if (already.has(text)) call.summary.push(`${id} was already on ${name}`);
    if (!isNamed || isAstray || text === anchor) labelPin(call, found, plan);
    for (const copy of openCopies(found)) labelPin(call, copy, plan);
  }
  if (plan.drawings.length > 0) for (const port of ports) plan.gone.add(port);
  removeItems(call, [...plan.gone]);
  if (power && plan.drawings.length > 0) embedPower(call, power);
  draw(call, plan.drawings);
  const alone = new Set(call.lone.values());
  const told = (text: string) => {
    const [target, wanted] = splitGiven(call, text);
    return text === anchor ? idOf(findPin(call, text)) : `${shownName(call, target)}.${wanted}`;
  };
  const connected = pins.flatMap((text) => (alone.has(text) || already.has(text) ? [] : told(text))).join(", ");
  if (connected !== "") {
    const sign = power ? " (power symbol)" : global ? " (global label)" : "";
    // by whatever name it was asked for
    const isOther = way.anyName && formerly && hasName(formerly) && lastPart(formerly) !== lastPart(op.net);
    const kicads = isOther ? `, which KiCad calls ${formerly}` : "";
    call.summary.push(`connected ${connected} to ${name}${sign}${kicads}`);
  }

  // the second D+ of a USB-C socket, or the other VDDs of a processor
  const left = namesakes.filter((other) => !isTheNet(currentNet(call, other) ?? ""));
  const others = new Set(left.map((found) => `${idOf(found)} (${found.pin.name})`));
  if (others.size > 0) call.summary.push(`a name stands for one pin: this did not connect ${[...others].join(", ")}`);
}

const idOf = ({ ref, pin }: FoundPin) => `${ref}.${pin.number}`;

/**
 * A pin of one use of the sheet is drawn with its counterparts, and a global label would make one net of all their
 * nets.
 */
function refuseOtherUses(call: Call, { sym, pin, ref }: FoundPin, op: ConnectOp): void {
  const named = new Set(op.pins.flatMap((text) => lookUpPin(call, text)?.ref ?? []));
  const netIn = (use: string) => call.nets.before.get(pinIds(call, use, pin)[0] ?? "");
  const others = ownRefs(sym, call.paths).filter((use) => !named.has(use) && netIn(use) !== netIn(ref));
  if (others.length === 0) return;
  const counterparts = others.map((use) => `${use}.${pin.number}`).join(", ");
  const local = op.global ? " Without “global”, each use of the sheet has a net of its own." : "";
  throw new EditError(
    `${ref}.${pin.number} is drawn as one with ${counterparts}, and a global label would join them all on ${lastPart(op.net)}.${local} To join them, name all of these pins.`,
  );
}

/**
 * A name that the sheet has only as a port is repeated as one. KiCad ranks a local label above a port,
 * and would call the whole net by it: the net would lose its class, and its place in the layout plan. So
 * is a port that has lost its pin.
 */
function labelFor(call: Call, name: string, global: boolean): LabelText {
  if (global) return { kind: "global_label", name };
  const labels = labelsNamed(call, name);
  const ports = labels.filter(({ kind }) => kind === "hierarchical_label");
  const port = ports.length === labels.length ? ports[0] : ports.find((each) => isLoose(call, each));
  return port ?? { kind: "label", name };
}

/**
 * Where the sheet names a net already: the same call may have put a label or a power symbol on a pin, or a wire from
 * there, of which KiCad's netlist knows nothing yet.
 */
function signsOf(call: Call, name: string, global: boolean): SheetPoint[] {
  const { sheet } = call;
  const labels = labelsNamed(call, name).filter(({ kind }) => (kind === "global_label") === global);
  const points = sheet.connectionPoints();
  return [...labels.map(({ at }) => at), ...(global ? supplyPoints(sheet, name) : [])].filter(
    (at) => points.get(key(at))!.length > 1,
  );
}

/** What one operation draws and removes, in one step for all its pins. */
interface Plan {
  /** The symbols whose pins it names: a no-connect flag on another one's stays. */
  named: ReadonlySet<CstList>;
  gone: Set<CstList>;
  stubs: [SheetPoint, SheetPoint][];
  drawings: Drawing[];
  /** What the sheet covers, and the drawings. */
  covered: Box[];
  /** What the labels among these cover. */
  names: Box[];
  /** The points where the net is named now, with all that wires join to them. */
  signed: Set<string>;
  sign: Sign;
  /** The label or power symbol itself. */
  drawing(place: SignPlace): Drawing;
  /**
   * What that covers, and the lines that nothing should cross: the wire that leads there, and from a symbol to its
   * name.
   */
  covers(place: SignPlace): { covered: Box[]; lines: Box[] };
}

/** How much worse it is to cross such a line than to lie on something. */
const CROSSED = 4;
/** What is kept free in front of a new wire's end, in mm. */
const AHEAD = 0.5;

function labelPin(call: Call, found: FoundPin, plan: Plan): void {
  const { pin, ref } = found;
  const joined = isAlone(call, found) ? new Set<string>() : joinedWith(call.sheet, [pin.at]);
  const { pinsAt } = indexOf(call.sheet);
  const flags = childrenOf(call.sheet.root, "no_connect").filter((flag) => {
    const at = key(pointAt(flag));
    return joined.has(at) && (pinsAt.get(at) ?? []).every(({ symbol }) => plan.named.has(symbol));
  });
  for (const flag of flags) plan.gone.add(flag);
  if (flags.length > 0) call.summary.push(`took the no-connect flag off ${ref}.${pin.number}`);
  nameAt(call, pin, `${ref}.${pin.number}`, plan);
}

/**
 * Names the net where that can be read: along the wires of a pin that has some, else at the end of a new one out of it.
 */
function nameAt(call: Call, tip: Tip, what: string, plan: Plan): void {
  const { sheet } = call;
  if (plan.signed.has(key(tip.at))) return;
  const { wiresAt, pinsAt, sheetPinsAt, junctionsAt } = indexOf(sheet);
  const isWired = wiresAt.has(key(tip.at));
  const crossed = isCrossed(call, tip.at);
  const places = isWired
    ? placesAlong(sheet, tip, plan.sign, plan.stubs)
    : placesBeside(sheet, tip, plan.sign, plan.stubs, crossed);
  if (places.length === 0 && crossed && !isWired)
    throw new EditError(`No free spot to label ${what}: something is drawn right next to it.`);
  const atTip = placesAt(tip);
  const [onTip] = atTip;
  const ways = waysLeft(sheet).filter((way) => way.at !== key(tip.at) && !plan.signed.has(way.at));
  const left = ways.map(({ box }) => box);
  const overlapsAt = (one: SignPlace) => {
    const { covered, lines } = plan.covers(one);
    const over = overlaps(covered, plan.covered) + CROSSED * overlaps(lines, plan.covered);
    return over + overlaps([...covered, ...lines], left);
  };
  const clear = clearest(places, overlapsAt) ?? onTip;
  // Right at its pin a text ends where those beside it begin. That reads better than one that lies on something, or that
  // turns aside across a name to come.
  const mayTouch = !isWired && !crossed && plan.sign.kind !== "power";
  const besides = ways.flatMap(({ out, box }) => (out.x === tip.out.x && out.y === tip.out.y ? box : []));
  const isAcross = () => overlaps(plan.covers(clear).covered, besides) > 0;
  const [over, overTip] = [overlapsAt(clear), mayTouch ? overlapsAt(onTip) : Number.POSITIVE_INFINITY];
  const usual = over > 0 && (overTip === 0 || (overTip < over && isAcross())) ? onTip : clear;
  // Of two names over each other neither can be read: rather to the pin's side, or on something else.
  const isOnName = (one: SignPlace) => overlaps(plan.covers(one).covered, plan.names) > 0;
  const apart = mayTouch && isOnName(usual) ? atTip.filter((one) => !isOnName(one)) : [];
  const place = clearest(apart, overlapsAt) ?? usual;

  const { from, at } = place;
  const there = key(from);
  if (at !== from) {
    plan.stubs.push([from, at]);
    plan.drawings.push(wireDrawing(from, at));
  }
  if (isWired && (at !== from || plan.sign.kind === "power")) {
    const { gone, drawings } = splitAt(sheet, from);
    for (const wire of gone) plan.gone.add(wire);
    plan.drawings.push(...drawings);
    const parts = new Set(pinsAt.get(there)?.map(({ owner }) => owner));
    const meeting = [...(wiresAt.get(there) ?? []), ...parts, ...(sheetPinsAt.get(there) ?? [])];
    if (meeting.length !== 1 && !junctionsAt.has(there)) plan.drawings.push(junctionDrawing(from));
  }
  const { covered, lines } = plan.covers(place);
  plan.covered.push(...covered, ...lines);
  plan.names.push(...covered);
  plan.drawings.push(plan.drawing(place));
  for (const spot of joinedWith(sheet, [tip.at])) plan.signed.add(spot);
}
