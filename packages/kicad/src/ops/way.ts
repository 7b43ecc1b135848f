// Finds how a sheet reaches the net that `connect` is asked for. A net has one name in KiCad's netlist, but each sheet
// may call it otherwise, and one text on two sheets means two nets. A pin on a new net of the old name looks connected
// and is not: that is refused here.

import { unique } from "@gavrovesk/protocol/lists";
import { lastPart } from "@gavrovesk/protocol/text";
import { type CstList, childrenOf } from "../cst.js";
import { EditError } from "../errors.js";
import { angleAt, instanceRefs, orientation, pointAt, type SheetPoint } from "../schematic.js";
import { LABELS } from "../sheetitems.js";
import { indexOf, powerNamed } from "../swap/sheetindex.js";
import { type Call, givenFor, type Joined, lookUpPin, otherSheetsOf, splitGiven } from "./call.js";
import { netNamed } from "./names.js";
import { hasName } from "./nets.js";
import { powerFor } from "./power.js";
import type { Tip } from "./signs.js";
import { currentNet, isLoose, isOnBus, labelsNamed, netAt, netText, reachedFrom } from "./trace.js";
import type { ConnectOp } from "./types.js";
import { textOfLabel } from "./wiring.js";

export interface Way extends Joined {
  /** The text of the labels to draw. */
  name: string;
  global: boolean;
  /** The use of the sheet that the net runs through. */
  path: string;
  /** What must get the label too, since the net has none on this sheet: a pin, as an operation gives it, or a sheet pin. */
  anchor?: string | Tip;
  /** Other nets end in the name, and no pin is known of the one that the labels join. */
  unsure?: boolean;
}

/**
 * Supplies, which are one net throughout a design. Not `netKind`: it takes AUDIO_IN too, and would short sheets' uses.
 */
export const SUPPLY = /^(?:[ADP]?GND|VCC|VDD|VSS|VEE|VBUS|[+-]?\d+(?:\.\d+)?V\d*)$/;

export function wayTo(call: Call, op: ConnectOp): Way {
  const given = netGiven(call, op.net);
  const name = lastPart(given.replace(/^\//, ""));
  const paths = usesMeant(call, op.pins);
  const path = paths[0]!;
  if (!hasName(name)) {
    const now = call.nets.nameOf(name);
    if (now !== name) return wayTo(call, { ...op, net: now });
    return { ...naming(call, name, op.net), global: op.global ?? false, formerly: undefined };
  }
  const labels = labelsNamed(call, name);
  const isBare = !given.startsWith("/");
  const label = isBare ? labels.find(({ kind }) => kind !== "global_label") : undefined;
  const here = label && netAt(call, path, label.at);
  const known = isBare ? netNamed(call, name) : undefined;
  // What a sheet itself calls so comes before what KiCad calls otherwise.
  const called = known === name || here === undefined || here === known ? known : undefined;
  const isGlobal = called !== undefined;
  const namesakes = [...new Set(call.nets.before.values())].filter((net) => lastPart(net) === name);
  // the parts of the others are gone, or wait to be connected again
  const left = namesakes.filter((net) => call.nets.hasPins(net));
  const single = namesakes.length === 1 && (here ?? namesakes[0]) === namesakes[0] ? namesakes[0] : undefined;
  const asked = isBare ? (called ?? single) : namesakes.includes(given) && given;
  const port = asked && !op.global && op.pins.length === 1 ? strayPort(call, asked, path) : undefined;
  if (port && asked) return { name: port, global: false, path, formerly: asked, anyName: true };
  if (!isBare && namesakes.includes(given)) return wayToKnown(call, given, paths, op.global ?? false);
  if (labels.length === 0 && (name === "" || /[\s()]/.test(name))) throw notALabel(op.net);
  // KiCad's netlist knows nothing yet of a power symbol that the same call placed.
  const namesSupply = SUPPLY.test(name) || powerFor(call, name, path) !== undefined;
  const isSupply =
    isBare && namesakes.length === 0 && namesSupply && labels.every(({ kind }) => kind === "global_label");
  const global = op.global ?? (isGlobal || isSupply);
  // KiCad warns of a net that has local and global labels of one text
  const isLocal = labels.length > 0 && labels.every(({ kind }) => kind === "label");
  const way = { name, path, formerly: called, anyName: called !== name };
  if (isGlobal && isLocal && op.global === undefined && here === called) return { ...way, global: false };
  if (isGlobal && (global || labels.length > 0 || powerNamed(call.sheet, name))) return { ...way, global };

  const own = op.pins
    .map((text) => lookUpPin(call, text))
    .map((found) => found && currentNet(call, found))
    .find((net) => net?.startsWith("/") && namesakes.includes(net));
  if (own !== undefined) return wayToKnown(call, own, paths, global);
  if (labels[0]) {
    const formerly = netAt(call, path, labels[0].at);
    if (formerly === undefined) return { name, global, path, formerly, unsure: isBare && left.length > 0 };
    return { name, global, path, formerly, anyName: lastPart(formerly) !== name };
  }

  const isHere = (net: string) => holdOn(call, net, [path]) ?? memberHere(call, name, path, folderOf(net));
  const reached = namesakes.filter((net) => net.startsWith("/") && isHere(net) !== undefined);
  if (reached.length > 1) throw new EditError(`${name} can be ${reached.join(" or ")} here. Give the full name.`);
  if (reached[0] !== undefined) return wayToKnown(call, reached[0], [path], global);
  if (isBare && left.length > 0) {
    if (global || new Set(op.pins).size < 2) throw outOfReach(call, name, left, path);
    call.summary.push(`${name} is a new net on this sheet, not joined with ${left.join(" or ")}`);
  }
  return { name, global, path, formerly: undefined };
}

/** The uses of the sheet that the pins may be in: a reference names one, a handle stands for all. */
function usesMeant(call: Call, pins: readonly string[]): readonly string[] {
  for (const text of pins) {
    const found = call.handles.has(splitGiven(call, text)[0]) ? undefined : lookUpPin(call, text);
    const paths = found ? call.paths.filter((path) => hasRefAt(found.sym, path, found.ref)) : [];
    if (paths.length > 0) return paths;
  }
  return call.paths;
}

const hasRefAt = (sym: CstList, path: string, ref: string) =>
  instanceRefs(sym).some((use) => use.path === path && use.reference === ref);

/** The way to a net that is named by a sheet's path. */
function wayToKnown(call: Call, net: string, paths: readonly string[], global: boolean): Way {
  const way = holdOn(call, net, paths);
  if (way) {
    if (way.anchor !== undefined && /[\s()]/.test(way.name)) throw notALabel(net);
    return { ...way, global };
  }
  const name = lastPart(net);
  // A label may reach the net through a bus, or be all that is left of it. KiCad's netlist will tell.
  const path = paths[0]!;
  if (labelsNamed(call, name).length > 0 || isOnBus(call, name)) return { name, global, path, formerly: net };
  const member = memberHere(call, name, path) ?? portTo(call, name, path);
  if (member !== undefined) return { name: member, global, path, formerly: net, anyName: true };
  if (!call.nets.hasPins(net)) return { name, global, path, formerly: undefined };
  throw new EditError(`${net} has no pin on ${call.sheet.file}. ${wayAcross(call, name, [net])}`);
}

/**
 * What a bus of this sheet calls a member that has another name on the sheet above. Its other members tell: where D4 is
 * on the net A4, A5 is D5, and where USB.DP is on the net HOST.DP, HOST.DM is USB.DM. Where they have all lost their
 * pins too, it is the only one that ends alike, and KiCad's netlist tells whether it leads there. With the net's
 * `folder`, as several nets may have the name, only members whose nets lie there tell.
 */
function memberHere(call: Call, name: string, path: string, folder?: string): string | undefined {
  const parts = (text: string) => (/^(.+\.)([^.]+)$/.exec(text) ?? /^(.*\D)(\d+)$/.exec(text))?.slice(1) ?? [];
  const [bus, wanted = ""] = parts(name);
  if (bus === undefined) return undefined;
  const alike = new Set<string>();
  for (const { name: text, at } of indexOf(call.sheet).labels) {
    const [own, member] = parts(text);
    if (own === undefined || own.endsWith(".") !== bus.endsWith(".")) continue;
    const net = netAt(call, path, at);
    if (net === undefined && member === wanted && isOnBus(call, text)) alike.add(text);
    const [other, its] = parts(lastPart(net ?? ""));
    if (other !== bus || (folder !== undefined && folderOf(net!) !== folder)) continue;
    const same = bus.endsWith(".") ? wanted : String(Number(wanted) + Number(member) - Number(its));
    if (isOnBus(call, own + same)) return own + same;
  }
  return alike.size === 1 && folder === undefined ? [...alike][0] : undefined;
}

/** A net's name without its last part: "/io/" of "/io/D5". */
const folderOf = (net: string): string => net.slice(0, net.length - lastPart(net).length);

/**
 * A port that has lost its pin here and leads to a net: KiCad would go on to warn of it if that were joined otherwise.
 */
const strayPort = (call: Call, net: string, path: string): string | undefined =>
  indexOf(call.sheet).labels.find(
    (label) => label.kind === "hierarchical_label" && isLoose(call, label) && netAt(call, path, label.at) === net,
  )?.name;

/** The port by which the sheet leads to a member of a bus above it, when the port has lost its pin here. */
function portTo(call: Call, name: string, path: string): string | undefined {
  const { file } = call.sheet;
  const leads = (at: SheetPoint) =>
    [...reachedFrom(call, { file, path, spots: [at] })].some((found) => "label" in found && found.label === name);
  return indexOf(call.sheet).labels.find(({ kind, at }) => kind === "hierarchical_label" && leads(at))?.name;
}

/** What the sheet has of a net: a label, best one that reads as the net does; else a pin; else a sheet pin. */
function holdOn(call: Call, net: string, paths: readonly string[]): Omit<Way, "global"> | undefined {
  const name = lastPart(net);
  const firsts = new Map(indexOf(call.sheet).labels.map((label) => [netText(label.name), label.at]));
  const twin = firsts.get(name);
  const use = twin && paths.find((path) => netAt(call, path, twin) === net);
  if (use) return { name, path: use, formerly: net };
  for (const path of paths) {
    const way = { name, path, formerly: net, anyName: true };
    for (const [text, at] of firsts) if (text !== name && netAt(call, path, at) === net) return { ...way, name: text };
    // a label of that text here is another net's, and a second one would join the two
    if (twin) continue;
    const pin = pinsHere(call, (its) => its === net).find((text) => usesMeant(call, [text]).includes(path));
    if (pin !== undefined) return { ...way, anyName: false, anchor: pin };
    const ports = call.sheet.sheets().flatMap(({ node }) => childrenOf(node, "pin").map(portTip));
    const port = ports.find(({ at }) => netAt(call, path, at) === net);
    if (port) return { ...way, anchor: port };
  }
  return undefined;
}

/** A sheet pin's angle is that of the way off its sheet. */
const portTip = (pin: CstList): Tip => ({
  at: pointAt(pin),
  out: orientation({ x: 0, y: 0 }, angleAt(pin))({ x: 1, y: 0 }),
});

/** The pins of a net that this sheet draws and that are still on it, as an operation gives them. */
function pinsHere(call: Call, isNet: (net: string) => boolean): string[] {
  return [...call.nets.before].flatMap(([pin, net]) =>
    isNet(net) && call.nets.stays(pin) ? (givenFor(call, pin) ?? []) : [],
  );
}

/** Gives an unnamed net a name. */
function naming(call: Call, net: string, asked: string): Pick<Way, "name" | "path" | "anchor"> {
  const isNet = (its: string) => its === net || lastPart(its) === net;
  const known = [...call.nets.before.values()].find(isNet);
  if (known === undefined) throw new EditError(`There is no net ${asked}. Connect its pins by a new name.`);
  const [anchor] = pinsHere(call, isNet);
  if (!anchor && !call.nets.hasPins(known)) {
    const name = labelForUnnamed(call, net);
    call.nets.join(net, name);
    return { name, path: call.paths[0]! };
  }
  if (!anchor) throw new EditError(`${asked} has no pin on ${call.sheet.file}. ${wayAcross(call, null, [known])}`);
  const name = labelForUnnamed(call, net);
  const path = usesMeant(call, [anchor])[0]!;
  call.summary.push(`named the unnamed net ${net} “${name}” so new pins can join it`);
  return { name, path, anchor };
}

/** A label's text for an unnamed net, Net-(U9-VDD) becoming U9_VDD; never one that names another net already. */
function labelForUnnamed(call: Call, net: string): string {
  const inner = net.replace(/^(Net-|unconnected-)\(/, "").replace(/\)$/, "");
  const text = plain(inner.replaceAll("-Pad", "_"));
  const taken = new Set([...call.nets.before.values()].map(lastPart));
  for (const kind of LABELS) for (const item of childrenOf(call.sheet.root, kind)) taken.add(textOfLabel(item));
  let unique = text;
  for (let n = 2; taken.has(unique); n++) unique = `${text}_${n}`;
  return unique;
}

/** The net asked for as KiCad's netlist spells it: a slash in a net's own name is not one between sheets. */
function netGiven(call: Call, net: string): string {
  const known = new Set(call.nets.before.values());
  const at = net.lastIndexOf("/");
  if (at < 1 || known.has(net)) return net;
  const spelled = [...known].find((its) => [net, `/${net}`].includes(its.replaceAll("{slash}", "/")));
  if (spelled !== undefined) return spelled;
  const folder = lastPart(net.slice(0, at));
  for (const sheet of call.project.sheets.values()) if (sheet.sheets().some(({ name }) => name === folder)) return net;
  throw new EditError(`There is no net ${net}. A slash in a net’s own name is written as “slash” in braces.`);
}

const plain = (text: string) => text.replace(/[^A-Za-z0-9_+]/g, "_");

const notALabel = (net: string) =>
  new EditError(`“${net}” can’t be a net label. Give the net a plain name, e.g. ${plain(net)}.`);

function outOfReach(call: Call, name: string, namesakes: readonly string[], path: string): EditError {
  const sheets = [...call.project.sheets.values()].flatMap((sheet) => sheet.sheets());
  const folders = path.split("/").flatMap((uuid) => sheets.find((sub) => sub.uuid === uuid)?.name ?? []);
  return new EditError(
    `${name} is the net ${namesakes.join(" or ")}, which does not reach ${call.sheet.file}. ` +
      `${wayAcross(call, name, namesakes)} For a new net of that name, give its full name, ${["", ...folders, name].join("/")}.`,
  );
}

/** How a net of another sheet is brought to this one. On a sheet that stands several times, a global label joins all uses. */
function wayAcross(call: Call, name: string | null, nets: readonly string[]): string {
  if (name !== null && nets.includes(name)) return "To join it, connect with global true.";
  const pins = [...call.nets.before].filter(([, net]) => nets.includes(net));
  const files = unique(pins.flatMap(([pin]) => otherSheetsOf(call, pin.slice(0, pin.lastIndexOf(".")))));
  const shared = files.find((file) => call.project.instancePaths(file).length > 1);
  if (shared !== undefined)
    return (
      `${shared} stands several times in the design, and a global label there would join all its uses: to join one, ` +
      `lead the net out of it in KiCad, by a hierarchical label${name === null ? "" : ` ${name}`} and its sheet pin.`
    );
  return name === null
    ? "To join it, first connect one of its pins, on its own sheet, by a new name with global true."
    : `To join it, first put a global label ${name} on that net (label with kind global, on its own sheet).`;
}
