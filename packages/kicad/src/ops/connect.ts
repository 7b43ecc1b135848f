// The operation that puts pins on a net, by labels or, as the sheet itself does, by power symbols. Which text joins that
// net on this sheet is for `way.ts` to find.

import type { Box } from "@gavrovesk/protocol/box";
import { refAndPin } from "@gavrovesk/protocol/kicad/pins";
import { lastPart } from "@gavrovesk/protocol/text";
import { type CstList, childrenOf, parseCst } from "../cst.js";
import { EditError } from "../errors.js";
import { format } from "../format.js";
import { key, pointAt, refAt, type SheetPoint, uuidOf } from "../schematic.js";
import { freeStubEnds, type LabelText, rotationFor } from "../sheetitems.js";
import { boxAround } from "../sheettexts.js";
import { joinedWith } from "../swap/connections.js";
import { indexOf } from "../swap/sheetindex.js";
import {
  type Call,
  type FoundPin,
  findPin,
  namesakesOf,
  noteMoved,
  pinIds,
  promise,
  splitGiven,
  stackOf,
} from "./call.js";
import { coveredBy, isClear } from "./clear.js";
import { noteDrawn } from "./links.js";
import { hasName } from "./nets.js";
import { embedPower, isAlike, powerDrawing, powerFor, powerSample } from "./power.js";
import { currentNet, isAlone, isCrossed, isLoose, labelsNamed } from "./trace.js";
import type { ConnectOp } from "./types.js";
import { wayTo } from "./way.js";
import { type Drawing, draw, labelDrawing, removeItems, wireDrawing } from "./wiring.js";

export function connect(call: Call, op: ConnectOp): void {
  const way = wayTo(call, op);
  const { name, global, formerly, anchor } = way;
  const label = labelFor(call, name, global);
  const power = global && !op.global ? powerFor(call, name, way.path) : undefined;
  const isTheNet = (net: string) =>
    net === formerly || net === name || (!formerly?.startsWith("/") && lastPart(net) === name);

  const pins = [...op.pins];
  const plan: Plan = {
    named: new Set(pins.map((text) => findPin(call, text).sym)),
    gone: new Set(),
    stubs: [],
    drawings: [],
    covered: [],
    isPower: power !== undefined,
    sign: (at, out) => (power ? powerDrawing(call, power, at, out) : labelDrawing(call, label, at, rotationFor(out))),
    covers(at, out) {
      const sample = power ? powerSample(call, power, at, out) : this.sign(at, out).form("");
      return coveredBy(parseCst(format(sample)), power?.library);
    },
  };
  if (typeof anchor === "object") plan.drawings.push(labelDrawing(call, label, anchor, 0));
  else if (anchor !== undefined && !pins.includes(anchor)) pins.unshift(anchor);

  const done = new Set<string>();
  const namesakes: FoundPin[] = [];
  for (const text of pins) {
    const found = findPin(call, text);
    if (call.handles.has(splitGiven(call, text)[0])) found.ref = refAt(found.sym, way.path);
    const { sym, pin, ref } = found;
    const id = `${ref}.${pin.number}`;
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
    if (!isNamed) noteDrawn(call, { kind: "pin", points: [pin.at], naming: { name, isGlobal: global, net: formerly } });
    if (!isNamed || isAstray) noteMoved(call, found, formerly ?? name);
    if (isNamed && !isAstray && text !== anchor) call.summary.push(`${id} was already on ${name}`);
    else labelPin(call, found, plan);
  }
  // the port that its last pin left behind moves on to the new one
  if (label.kind === "hierarchical_label" && plan.drawings.length > 0)
    for (const port of labelsNamed(call, name)) if (isLoose(call, port)) plan.gone.add(port.node);
  removeItems(call, [...plan.gone]);
  if (power && plan.drawings.length > 0) embedPower(call, power);
  draw(call, plan.drawings);
  const alone = new Set(call.lone.values());
  const connected = pins.filter((text) => !alone.has(text)).join(", ");
  if (connected !== "")
    call.summary.push(
      `connected ${connected} to ${name}${power ? " (power symbol)" : global ? " (global label)" : ""}`,
    );

  // the second D+ of a USB-C socket, or the other VDDs of a processor
  const left = namesakes.filter((other) => !isTheNet(currentNet(call, other) ?? ""));
  const told = new Set(left.map(({ ref, pin }) => `${ref}.${pin.number} (${pin.name})`));
  if (told.size > 0) call.summary.push(`a name stands for one pin: this did not connect ${[...told].join(", ")}`);
}

/**
 * A name that the sheet has only as a port is repeated as one. KiCad ranks a local label above a port, and would call the
 * whole net by it: the net would lose its class, and its place in the layout plan. So is a port that has lost its pin.
 */
function labelFor(call: Call, name: string, global: boolean): LabelText {
  if (global) return { kind: "global_label", name };
  const labels = labelsNamed(call, name);
  const ports = labels.filter(({ kind }) => kind === "hierarchical_label");
  const port = ports.length === labels.length ? ports[0] : ports.find((each) => isLoose(call, each));
  return port ?? { kind: "label", name };
}

/** What one operation draws and removes, in one step for all its pins. */
interface Plan {
  /** The symbols whose pins it names: a no-connect flag on another one's stays. */
  named: ReadonlySet<CstList>;
  gone: Set<CstList>;
  stubs: [SheetPoint, SheetPoint][];
  drawings: Drawing[];
  /** What the drawings cover. */
  covered: Box[];
  /** Whether the net is named by power symbols. */
  isPower: boolean;
  /** A label or power symbol of the net at a point, turned away from a pin. */
  sign(at: SheetPoint, out: SheetPoint): Drawing;
  /** What that covers. */
  covers(at: SheetPoint, out: SheetPoint): Box[];
}

/**
 * Names the net at a pin that has a wire, else at the end of a new wire out of the pin, else on the pin itself. The wire is
 * as short as it can be for the name to lie on nothing.
 */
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

  const at = key(pin.at);
  const wired =
    call.sheet.connectionPoints().get(at)?.includes("wire") ||
    plan.stubs.some((ends) => ends.some((end) => key(end) === at));
  const [nearest, ...others] = wired ? [] : freeStubEnds(call.sheet, pin, plan.stubs);
  const crossed = isCrossed(call, pin.at);
  if (!nearest && crossed)
    throw new EditError(`No free spot to label ${ref}.${pin.number}: something is drawn right next to it.`);
  // On the pin itself a power symbol ends where the labels beside it begin.
  const ends = nearest ? [nearest, ...(plan.isPower && !crossed ? [pin.at] : []), ...others] : [pin.at];
  const reach = (end: SheetPoint) => [boxAround([pin.at, end]), ...plan.covers(end, pin.out)];
  const end = ends.find((one) => isClear(call.sheet, reach(one), plan.covered)) ?? ends[0]!;
  if (end !== pin.at) {
    plan.stubs.push([pin.at, end]);
    plan.drawings.push(wireDrawing(pin.at, end));
  }
  plan.covered.push(...reach(end));
  plan.drawings.push(plan.sign(end, pin.out));
}
