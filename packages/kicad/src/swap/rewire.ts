// Rewires one sheet after a part got another symbol, the way a person would by hand: a connection stays where a new pin
// of the same net lands on the old spot; else a clear wire runs from the old spot to the new pin; else both sides are
// joined by the net's name. KiCad's netlist judges the result afterwards, so what can't be rewired safely is refused.
//
// The sheet is parsed anew after every change: keep uuids and points, never nodes.

import { round4 } from "@gavrovesk/protocol/rounding";
import { atomsOf, child, childrenOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import { type KicadExpr, L, str } from "../format.js";
import {
  embeddedName,
  key,
  netOfPin,
  pieces,
  pointAt,
  properties,
  SheetFile,
  type SheetPoint,
  type SymbolPin,
  symbolPins,
  uuidOf,
} from "../schematic.js";
import {
  classFlags,
  insertLibSymbol,
  insertTopLevel,
  LABELS,
  labelForm,
  moveItem,
  rotationFor,
  STUBS,
  sheetSyntax,
  wireForm,
} from "../sheetitems.js";
import { type Attachment, attachedAt, joinedWith, labelFor, type NetLabel, symbolOf } from "./connections.js";
import {
  type Bounds,
  bodyBox,
  inside,
  outFrom,
  overlaps,
  powerOrigin,
  powerRotation,
  route,
  type Segment,
  touches,
  within,
} from "./paths.js";
import { isConnected, type NewSymbol, pinLabel, retarget, type SwapContext, type SwapPlan } from "./plan.js";
import { indexOf, isFlag, joinsItself, type Wire } from "./sheetindex.js";

/** A connection that moved, for the summary. */
export interface MovedPin {
  /** The part's reference and pins: U1.3→5. */
  what: string;
  by: "wire" | "labels";
}

/** A power symbol to place. */
export interface PowerToPlace {
  /** The embedded name of its library symbol. */
  lib: string;
  at: [x: number, y: number];
  rotation: 0 | 90 | 180 | 270;
  /** Its value, which names the net. */
  value: string;
}

/** A spot where the old side of a connection is to carry the net's name; the wire there runs toward a point. */
interface Anchor {
  at: SheetPoint;
  toward: SheetPoint;
}

/** What becomes of the connection at one old pin's spot. */
interface PinMove {
  ref: string;
  old: SymbolPin;
  att: Attachment;
  /** The new symbol has a foreign pin or its body there, so nothing may stay on the spot. */
  blocked: boolean;
  /** The new pins still to be connected. */
  to: SymbolPin[];
  way: "wire" | "reroute" | "labels" | "leave";
  /** A sheet port that joins a new pin which has its own connection already. */
  port: boolean;
  /** A new pin of the net sits on the spot. */
  stays: boolean;
  label: NetLabel;
  anchors: Anchor[];
  /** Uuids of the power symbols that go along to the new pin. */
  powers: string[];
  cut: boolean;
  /** The other end of a rerouted wire. */
  far?: SheetPoint;
}

/** An old spot whose connection no new pin takes. */
interface Stray {
  old: SymbolPin;
  att: Attachment;
  blocked: boolean;
  /** Where its wires end now, if it led anywhere: what hung on the pin alone goes with it. */
  ends: SheetPoint[];
}

interface OldPin {
  pin: SymbolPin;
  att: Attachment;
}

interface Unit {
  uuid: string;
  ref: string;
  olds: OldPin[];
  news: SymbolPin[];
  body: Bounds | undefined;
}

interface Job {
  sheet: SheetFile;
  readonly plan: SwapPlan;
  readonly context: SwapContext;
  readonly uuid: () => string;
  /** Uuids of the part's units on this sheet. */
  readonly own: ReadonlySet<string>;
  readonly units: Unit[];
  /** New pin number to the connected net it takes. */
  readonly takes: ReadonlyMap<string, string>;
  readonly labels: Map<string, NetLabel>;
  /** Points of new pins that get a no-connect flag. */
  readonly flags: SheetPoint[];
  readonly powers: { symbol: PowerToPlace; pinAt: SheetPoint }[];
  readonly moved: MovedPin[];
  /** The lines kept clear out of the new pins that are still to be connected. */
  reserved: { pin: SymbolPin; line: Segment }[];
}

/** KiCad's usual grid, the shortest stub, and how far a further pin of a net may be wired; in mm. */
const GRID = 1.27;
const STUB = 2.54;
const NEAR = 10.16;

export interface SheetSwap {
  plan: SwapPlan;
  symbol: NewSymbol;
  context: SwapContext;
  uuid: () => string;
  /** Takes the pins that moved. */
  moved: MovedPin[];
}

/** Turns the units with these uuids over to the new symbol, and connects what moved. */
export function swapOnSheet(
  sheet: SheetFile,
  uuids: readonly string[],
  { plan, symbol, context, uuid, moved }: SheetSwap,
): { sheet: SheetFile; powers: PowerToPlace[]; covered: string[] } {
  const own = new Set(uuids);
  const olds = uuids.map((id) => oldPins(sheet, id, own));
  const turned = replaceSymbol(sheet, uuids, plan, symbol, uuid);
  const takes = new Map<string, string>();
  for (const { from, to } of plan.pins.carry) {
    const net = netOfPin(context.pinNets, plan.ref, from);
    if (isConnected(net)) takes.set(to, net);
  }
  const job: Job = {
    sheet: turned,
    plan,
    context,
    uuid,
    own,
    units: uuids.map((id, i) => newUnit(turned, id, plan, olds[i]!)),
    takes,
    labels: new Map(),
    flags: [],
    powers: [],
    moved,
    reserved: [],
  };

  const moves: PinMove[] = [];
  const strays: Stray[] = [];
  for (const unit of job.units) planUnit(job, unit, moves, strays);
  keepClear(job, moves, strays);
  for (const { port, ref, to } of moves) if (!port) checkClear(job, ref, to);
  connect(job, moves);
  for (const at of job.flags) {
    insert(job, (id) => L("no_connect", L("at", at.x, at.y), L("uuid", str(id))));
  }
  for (const move of moves) {
    if (!move.stays) for (const at of [move.old.at, ...move.anchors.map((anchor) => anchor.at)]) tidy(job, at);
  }
  for (const { ends } of strays) for (const at of ends) tidy(job, at);
  for (const { ref, news } of job.units) {
    checkClear(
      job,
      ref,
      news.filter((pin) => !takes.has(pin.number)),
    );
  }
  keepClasses(job, sheet);
  return { sheet: job.sheet, powers: job.powers.map((power) => power.symbol), covered: coveredBy(job) };
}

const lineOf = (pin: SymbolPin): Segment => [pin.at, outFrom(pin, -pin.length)];

/** Warnings about what others have drawn where a new pin lies now. */
function coveredBy({ sheet, units }: Job): string[] {
  const { points } = indexOf(sheet);
  const isOwn = (entry: string) => units.some(({ ref }) => entry.startsWith(`pin ${ref}.`));
  return units.flatMap(({ ref, news, olds }) =>
    news.flatMap((pin) => {
      const under = points.filter(
        ({ at, entries }) =>
          within(lineOf(pin), at) && !entries.every(isOwn) && !olds.some((old) => within(lineOf(old.pin), at)),
      );
      const joined = under.length > 0 ? joinedWith(sheet, [pin.at]) : new Set();
      const first = under.find(({ at }) => !joined.has(key(at)));
      if (!first) return [];
      const what = first.entries.find((entry) => !isOwn(entry))!;
      const name = what === "wire" ? "a wire’s end" : what;
      return `Pin ${pinLabel(pin)} of ${ref} is drawn over ${name} at (${first.at.x}, ${first.at.y}), and seems to be joined to it: move one of them.`;
    }),
  );
}

function oldPins(sheet: SheetFile, uuid: string, own: ReadonlySet<string>): OldPin[] {
  const symbol = symbolOf(sheet, uuid)!;
  const library = sheet.placedLib(symbol);
  if (!library) {
    throw new EditError(`${embeddedName(symbol)} is placed but not embedded in lib_symbols of ${sheet.file}.`);
  }
  return symbolPins(symbol, library).map((pin) => ({ pin, att: attachedAt(sheet, pin.at, own) }));
}

/** Embeds the new symbol, turns the units over to it, and drops old copies that nothing uses any more. */
function replaceSymbol(
  sheet: SheetFile,
  uuids: readonly string[],
  plan: SwapPlan,
  symbol: NewSymbol,
  uuid: () => string,
): SheetFile {
  let current = sheet;
  if (!current.libSymbol(plan.to)) {
    const edit = new TextEdit(current.text);
    insertLibSymbol(current, edit, symbol.form);
    current = new SheetFile(current.file, edit.apply());
  }
  const edit = new TextEdit(current.text);
  const embedded = current.libSymbol(plan.to)!;
  const left = new Set<string>();
  for (const id of uuids) {
    const placed = symbolOf(current, id)!;
    left.add(embeddedName(placed));
    retarget(edit, placed, plan, embedded, uuid, current);
  }
  left.delete(plan.to);
  for (const placed of current.symbols()) {
    if (!uuids.includes(atomsOf(child(placed, "uuid"))[0] ?? "")) left.delete(embeddedName(placed));
  }
  for (const name of left) edit.remove(current.libSymbol(name)!);
  return new SheetFile(current.file, edit.apply());
}

function newUnit(sheet: SheetFile, uuid: string, plan: SwapPlan, olds: OldPin[]): Unit {
  const symbol = symbolOf(sheet, uuid)!;
  const library = sheet.placedLib(symbol)!;
  return {
    uuid,
    ref: properties(symbol).get("Reference") ?? plan.ref,
    olds,
    news: [...symbolPins(symbol, library)],
    body: bodyBox(symbol, library),
  };
}

function change(job: Job, edits: (edit: TextEdit, sheet: SheetFile) => void): void {
  const edit = new TextEdit(job.sheet.text);
  edits(edit, job.sheet);
  if (edit.changed) job.sheet = new SheetFile(job.sheet.file, edit.apply());
}

/** Adds a new top-level item under a new uuid, which it answers. */
function insert(job: Job, form: (uuid: string) => KicadExpr): string {
  const uuid = job.uuid();
  change(job, (edit, sheet) => insertTopLevel(sheet, edit, [{ form: form(uuid), uuid }]));
  return uuid;
}

const drawWire = (job: Job, a: SheetPoint, b: SheetPoint) => insert(job, (uuid) => wireForm(a, b, uuid));

function removeItems(job: Job, kinds: readonly string[], uuids: readonly string[]): void {
  if (!uuids.length) return;
  change(job, (edit, sheet) => {
    for (const kind of kinds) {
      for (const item of childrenOf(sheet.root, kind)) {
        if (uuids.includes(atomsOf(child(item, "uuid"))[0] ?? "")) edit.remove(item);
      }
    }
  });
}

const removeWires = (job: Job, uuids: readonly string[]) => removeItems(job, ["wire"], uuids);
const removeLabels = (job: Job, uuids: readonly string[]) => removeItems(job, LABELS, uuids);

/** Gives a wire new ends and keeps everything else of it. */
function moveWire(job: Job, wire: Wire, a: SheetPoint, b: SheetPoint): void {
  change(job, (edit) => {
    const points = L("pts", L("xy", a.x, a.y), L("xy", b.x, b.y));
    edit.replaceList(child(wire.node, "pts")!, points);
  });
}

const wireOf = (job: Job, uuid: string) => indexOf(job.sheet).wires.find((wire) => wire.uuid === uuid);
const same = (a: SheetPoint, b: SheetPoint) => key(a) === key(b);
const manhattan = (a: SheetPoint, b: SheetPoint) => Math.abs(a.x - b.x) + Math.abs(a.y - b.y);
const onWire = (wire: Wire, at: SheetPoint) => same(wire.a, at) || same(wire.b, at) || within([wire.a, wire.b], at);

function onePerSpot(pins: SymbolPin[]): SymbolPin[] {
  const seen = new Set<string>();
  return pins.filter(({ at }) => !seen.has(key(at)) && seen.add(key(at)));
}

/** Wires and labels only, with nothing else on the old pin: a name on a stick, which can be drawn anew anywhere. */
const isLabelStub = ({ wires, strand, pins, sheetPins, powers }: Attachment) =>
  wires.length > 0 && strand.bare && strand.labels.length > 0 && pins.length + sheetPins.length + powers.length === 0;

const isPort = ({ kind }: Pick<NetLabel, "kind">) => kind === "hierarchical_label";

/** Its power symbol would stand in the way of the new pin that is drawn on the spot. */
const isPowerStub = ({ strand, powers }: Attachment) => strand.power !== undefined && powers.length === 0;

const touching = ({ pins, sheetPins }: Attachment) => [...pins, ...sheetPins.map((name) => `sheet pin ${name}`)];

/** Nothing leads to the old pin, which joined its net by name: a hidden supply pin does. */
const isEmpty = ({ wires, labels, powers, pins, sheetPins }: Attachment) =>
  wires.length + labels.length + powers.length + pins.length + sheetPins.length === 0;

function wayFor(att: Attachment, blocked: boolean): PinMove["way"] {
  if (isLabelStub(att) || isEmpty(att)) return "labels";
  if (!blocked) return "wire";
  if (isPowerStub(att)) return "labels";
  const plainWire = att.wires.length === 1 && att.labels.length + att.powers.length + att.junctions.length === 0;
  return plainWire ? "reroute" : "labels";
}

/** Where a connected net of the part comes to its old pins: their spots, and the wires from there. */
interface Reach {
  spots: Set<string>;
  wires: Set<string>;
}

/** Decides for every old spot of a unit what becomes of its connection, and joins new pins that lie on its wires. */
function planUnit(job: Job, unit: Unit, moves: PinMove[], strays: Stray[]): void {
  const { plan, takes } = job;
  const netOf = (pin: SymbolPin) => netOfPin(job.context.pinNets, plan.ref, pin.number);
  const taken = new Set(takes.values());
  const nets = new Map<string, Reach>();
  for (const { pin, att } of unit.olds) {
    const net = netOf(pin);
    if (!isConnected(net)) continue;
    const reach = nets.get(net) ?? { spots: new Set(), wires: new Set() };
    reach.spots.add(key(pin.at));
    for (const wire of att.strand.wires) reach.wires.add(wire);
    nets.set(net, reach);
  }
  const carriersOf = (old: SymbolPin) =>
    unit.news.filter((pin) => plan.pins.carry.some(({ from, to }) => from === old.number && to === pin.number));

  const seen = new Set<string>();
  for (const { pin: old, att } of unit.olds) {
    const spot = key(old.at);
    if (seen.has(spot)) continue;
    seen.add(spot);
    const net = netOf(old);
    const here = unit.news.filter((pin) => key(pin.at) === spot);
    const stays = isConnected(net) && here.some((pin) => takes.get(pin.number) === net);
    const blocked = here.length > 0 ? !stays : isDrawnOver(job, unit, old.at, att, net);
    const carriers = onePerSpot(
      unit.olds.filter(({ pin }) => key(pin.at) === spot).flatMap(({ pin }) => carriersOf(pin)),
    );

    if (att.noConnects.length && !stays) {
      const flagged = isConnected(net) ? [] : carriers.map((pin) => pin.at);
      const elsewhere = flagged.filter((at) => !same(at, old.at));
      if (elsewhere.length === flagged.length) removeItems(job, ["no_connect"], att.noConnects);
      job.flags.push(...elsewhere);
    }
    // Whatever becomes of the connection: another part's pin would join a foreign new pin.
    if (blocked && here.length) refuseTouching(unit, old, att, here[0]);
    if (!isConnected(net) || !taken.has(net)) {
      if (isConnected(net) && isLabelStub(att) && !att.strand.labels.some(isPort)) removeStrand(job, att);
      strays.push({ old, att, blocked, ends: isConnected(net) ? [old.at] : [] });
      continue;
    }

    const { to, onStrand } = joinReached(job, old, att, carriers, nets.get(net)!, stays);
    let label = job.labels.get(net);
    if (!label) job.labels.set(net, (label = labelFor(job.sheet, att, net, plan.ref, old, job.context.pinNets)));
    const move: PinMove = {
      ref: unit.ref,
      old,
      att,
      blocked,
      to,
      way: "leave",
      port: false,
      stays,
      label,
      anchors: [],
      powers: [],
      cut: false,
    };
    if (stays) {
      if (to.length) moves.push({ ...move, way: "labels" });
      continue;
    }
    const goesAlong = unit.olds.some(
      ({ pin, att: other }) =>
        carriersOf(pin).length > 0 && other.strand.wires.some((wire) => att.strand.wires.includes(wire)),
    );
    if (!to.length && !onStrand && !goesAlong)
      joinPort(
        move,
        unit.news.filter((pin) => takes.get(pin.number) === net && !here.includes(pin)),
      );
    if (move.to.length) {
      if (blocked) refuseTouching(unit, old, att, here[0]);
      move.way = move.port && !blocked ? "wire" : wayFor(att, blocked);
    }
    moves.push(move);
  }
}

/**
 * Whether the new symbol's body lies over an old spot, or a pin of another net, on which the connection would seem to
 * be: KiCad joins nothing there, but whoever reads the sheet does.
 */
function isDrawnOver(
  job: Job,
  { body, news }: Unit,
  at: SheetPoint,
  att: Attachment,
  net: string | undefined,
): boolean {
  if (body && inside(body, at)) return true;
  const lines = news.filter(({ number }) => net === undefined || job.takes.get(number) !== net).map(lineOf);
  // The power symbol goes along with its wires.
  const wires = isPowerStub(att) ? indexOf(job.sheet).wires.filter(({ uuid }) => att.strand.wires.includes(uuid)) : [];
  const spots = [at, ...wires.flatMap(({ a, b }) => [a, b])];
  return lines.some((line) => spots.some((spot) => touches(line, [spot, spot])));
}

function refuseTouching(unit: Unit, old: SymbolPin, att: Attachment, here: SymbolPin | undefined): void {
  const list = touching(att);
  if (!list.length) return;
  const first = att.pins[0];
  const symbol = first ? first.slice(0, first.lastIndexOf(".")) : "the sheet";
  throw new EditError(
    `${list.join(", ")} touches ${unit.ref} pin ${pinLabel(old)} directly, where the new symbol ` +
      `${here ? `has pin ${here.number}` : "is drawn"}. Move ${symbol} or wire it first.`,
  );
}

/**
 * Joins the new pins that lie on the net's old spots or wires already. Answers those that are still to be connected,
 * and whether any lies on the wires of this very spot.
 */
function joinReached(
  job: Job,
  old: SymbolPin,
  att: Attachment,
  carriers: SymbolPin[],
  reach: Reach,
  stays: boolean,
): { to: SymbolPin[]; onStrand: boolean } {
  const wires = () => indexOf(job.sheet).wires.filter(({ uuid }) => reach.wires.has(uuid));
  const wiresAt = (at: SheetPoint) => wires().filter((wire) => onWire(wire, at));
  const reached = carriers.filter(({ at }) => reach.spots.has(key(at)) || wiresAt(at).length > 0);
  const to = carriers.filter((pin) => !reached.includes(pin));
  const onStrand = reached.some(({ at }) => wiresAt(at).some(({ uuid }) => att.strand.wires.includes(uuid)));

  const others = att.labels.length + att.powers.length + touching(att).length + att.junctions.length;
  const alone = !stays && to.length === 0 && att.wires.length === 1 && others === 0;
  for (const { at } of reached.sort((a, b) => manhattan(a.at, old.at) - manhattan(b.at, old.at))) {
    const there = wiresAt(at);
    for (const { uuid } of there) hold(job, uuid);
    const wire = there[0];
    if (!wire || reach.spots.has(key(at)) || there.some(({ a, b }) => same(a, at) || same(b, at))) continue;
    const free = alone && !jointsOn(job, [old.at, at]).length;
    if (free && same(wire.a, old.at)) moveWire(job, wire, at, wire.b);
    else if (free && same(wire.b, old.at)) moveWire(job, wire, wire.a, at);
    else split(job, wire, at, reach.wires);
  }
  return { to, onStrand };
}

/** A sheet port whose connection no new pin takes here would end up in the air: it joins the net's nearest new pin. */
function joinPort(move: PinMove, pins: SymbolPin[]): void {
  const { labels, strand } = move.att;
  const port = [...labels, ...(strand.bare ? strand.labels : [])].find(isPort);
  if (!port) return;
  const byDistance = (a: SymbolPin, b: SymbolPin) => manhattan(a.at, move.old.at) - manhattan(b.at, move.old.at);
  move.to = onePerSpot(pins).sort(byDistance).slice(0, 1);
  move.port = true;
  move.label = { kind: port.kind, name: port.name, shape: port.shape, derived: false };
}

/** A new pin lies on the wire, so the strands that hold it are no longer a mere name on a stick. */
function hold(job: Job, wire: string): void {
  for (const { att } of job.units.flatMap((unit) => unit.olds)) {
    if (att.strand.wires.includes(wire)) Object.assign(att.strand, { bare: false, power: undefined });
  }
}

/** Splits a wire at a point on it, such as a new pin: KiCad joins pins with the ends of wires only. */
function split(job: Job, wire: Wire, at: SheetPoint, strandWires?: Set<string>): void {
  moveWire(job, wire, wire.a, at);
  const piece = drawWire(job, at, wire.b);
  strandWires?.add(piece);
  for (const { pin: old, att } of job.units.flatMap((unit) => unit.olds)) {
    if (same(old.at, wire.b)) att.wires = att.wires.map((uuid) => (uuid === wire.uuid ? piece : uuid));
    if (att.strand.wires.includes(wire.uuid)) att.strand.wires.push(piece);
  }
}

/**
 * The wire that ends at a point, up to where something else holds it: a label or junction on its middle must not lose
 * its hold when the wire is shortened or goes.
 */
function looseEnd(job: Job, uuid: string, point: SheetPoint): Wire | undefined {
  const wire = wireOf(job, uuid);
  if (!wire || !(same(wire.a, point) || same(wire.b, point))) return undefined;
  const joints = jointsOn(job, [wire.a, wire.b]);
  const nearest = joints.sort((a, b) => manhattan(a, point) - manhattan(b, point))[0];
  if (!nearest) return wire;
  split(job, wire, nearest);
  return indexOf(job.sheet).wires.find(({ a, b }) => ends(a, b, point, nearest) || ends(b, a, point, nearest));
}

/** The labels and junctions on the middle of a wire. */
function jointsOn(job: Job, wire: Segment): SheetPoint[] {
  const { labels, junctions } = indexOf(job.sheet);
  return [...labels.map(({ at }) => at), ...junctions].filter((at) => within(wire, at));
}

const ends = (a: SheetPoint, b: SheetPoint, c: SheetPoint, d: SheetPoint) => same(a, c) && same(b, d);

/** Whether a point lies on the line kept clear for a pin other than these. */
const onReserved = (job: Job, at: SheetPoint, except: readonly SymbolPin[] = []) =>
  job.reserved.some(({ pin, line }) => !except.includes(pin) && touches(line, [at, at]));

/** Whether a wire runs over the line kept clear for a pin other than these. */
const runsOver = (job: Job, wire: Segment, except: readonly SymbolPin[] = []) =>
  job.reserved.some(({ pin, line }) => !except.includes(pin) && (overlaps(wire, line) || within(wire, pin.at)));

/** Takes old connections out of the way of the new pins. */
function keepClear(job: Job, moves: PinMove[], strays: Stray[]): void {
  job.reserved = moves
    .filter(({ port }) => !port)
    .flatMap(({ to }) => to.map((pin) => ({ pin, line: [pin.at, outFrom(pin, STUB)] as Segment })));
  const isObstacle = (at: SheetPoint, att: Attachment, except?: SymbolPin[]) =>
    onReserved(job, at, except) ||
    att.wires.some((uuid) => {
      const wire = wireOf(job, uuid);
      return wire && runsOver(job, [wire.a, wire.b], except);
    });
  for (const move of moves) {
    if (move.stays || move.blocked || !isObstacle(move.old.at, move.att, move.to)) continue;
    const list = touching(move.att);
    if (list.length) {
      throw new EditError(
        `${list.join(", ")} touches ${move.ref} pin ${pinLabel(move.old)} where a new pin's wire must start. ` +
          `Move ${move.ref} or wire it first.`,
      );
    }
    move.blocked = true;
    if (move.way !== "leave") move.way = wayFor(move.att, true);
  }
  for (const { old, att, blocked, ends } of strays) {
    const clear = isObstacle(old.at, att);
    if (!blocked && !clear) continue;
    const left = att.wires.flatMap((wire) => pullBack(job, wire, old.at, clear) ?? []);
    if (ends.length > 0) ends.splice(0, 1, ...left.map(({ at }) => at));
  }
  for (const move of moves) {
    if (move.way !== "reroute") continue;
    const wire = looseEnd(job, move.att.wires[0]!, move.old.at);
    if (wire) move.far = same(wire.a, move.old.at) ? wire.b : wire.a;
  }
  for (const move of moves) {
    if (move.stays) continue;
    if (move.way === "reroute") removeWires(job, move.att.wires);
    else if (move.way === "labels" || move.blocked || isLabelStub(move.att)) cut(job, move);
  }
}

/** Moves the flags of net classes whose wire went with its old pin to the pin that took its connection. */
function keepClasses(job: Job, before: SheetFile): void {
  const { wires, pinsAt } = indexOf(job.sheet);
  const isLoose = (at: SheetPoint) => !pinsAt.has(key(at)) && !wires.some((wire) => onWire(wire, at));
  for (const flag of classFlags(before)) {
    const at = pointAt(flag);
    if (!isLoose(at)) continue;
    const held = indexOf(before).wires.filter((wire) => onWire(wire, at));
    for (const { olds, news } of job.units) {
      const old = olds.find(
        ({ pin, att }) => same(pin.at, at) || held.some(({ uuid }) => att.strand.wires.includes(uuid)),
      );
      const net = old && netOfPin(job.context.pinNets, job.plan.ref, old.pin.number);
      const pin = net && news.find(({ number }) => job.takes.get(number) === net);
      if (!pin) continue;
      change(job, (edit, sheet) => {
        const there = classFlags(sheet).find((item) => uuidOf(item) === uuidOf(flag));
        if (there) moveItem(edit, there, pin.at.x, pin.at.y);
      });
      break;
    }
  }
}

function connect(job: Job, moves: PinMove[]): void {
  const fallback: PinMove[] = [];
  for (const move of moves) {
    if (move.stays || move.way === "leave") continue;
    if (move.way === "wire" && connectBy(job, move, move.old.at)) continue;
    if (move.way === "reroute" && move.far) {
      if (connectBy(job, move, move.far)) continue;
      move.cut = true;
      move.anchors.push({ at: move.far, toward: beyond(move.old.at, move.far) });
    }
    fallback.push(move);
  }
  for (const move of fallback) cut(job, move);
  for (const move of fallback) byLabels(job, move, move.to);
  for (const move of moves) {
    if (move.stays) byLabels(job, move, move.to, move.old.at);
    else if (move.way === "leave" && move.cut) byLabels(job, move, []);
  }
}

/** The point as far beyond b as b is from a. */
const beyond = (a: SheetPoint, b: SheetPoint): SheetPoint => ({ x: round4(2 * b.x - a.x), y: round4(2 * b.y - a.y) });

const linesOfOthers = (job: Job, pin: SymbolPin) =>
  job.reserved.filter((one) => one.pin !== pin).map(({ line }) => line);

function draw(job: Job, path: SheetPoint[]): void {
  for (const [a, b] of pieces(path)) drawWire(job, a, b);
}

/** Wires a connection from a point to its first new pin; further pins join from there. */
function connectBy(job: Job, move: PinMove, start: SheetPoint): boolean {
  const [first, ...more] = move.to;
  const path = first && route(job.sheet, start, first, linesOfOthers(job, first));
  if (!path) return false;
  draw(job, path);
  job.moved.push({ what: `${move.ref}.${move.old.number}→${first.number}`, by: "wire" });
  if (more.length) {
    move.anchors = move.label.derived ? [{ at: first.at, toward: outFrom(first, GRID) }] : [];
    byLabels(job, move, more, start);
  }
  return true;
}

/**
 * Joins new pins by the net's name. Where the connection stays at a hub, near pins are wired from it and the old side
 * needs the name only if it was made up.
 */
function byLabels(job: Job, move: PinMove, to: SymbolPin[], hub?: SheetPoint): void {
  const { label, att, old } = move;
  const pins = to.filter((pin) => !joinsItself(job.sheet, pin, label.name));
  let stubs = 0;
  for (const pin of pins) {
    const path = hub && route(job.sheet, hub, pin, linesOfOthers(job, pin));
    if (path && pieces(path).reduce((sum, [a, b]) => sum + manhattan(a, b), 0) <= NEAR + 1e-6) {
      draw(job, path);
      continue;
    }
    const wired = move.port && indexOf(job.sheet).wiresAt.has(key(pin.at));
    const end = wired ? pin.at : stubEnd(job, pin);
    if (!end) {
      throw new EditError(
        `No free spot to connect ${move.ref} pin ${pinLabel(pin)} at (${pin.at.x}, ${pin.at.y}): ` +
          `${inTheWay(job, pin)} Move ${move.ref}, or map the pin to another one.`,
      );
    }
    if (!wired) drawWire(job, pin.at, end);
    const symbols = move.powers.splice(0);
    for (const power of symbols) movePowerTo(job, power, end);
    if (!symbols.some((uuid) => !isFlag(job.sheet, uuid))) addLabel(job, label, end, pin.out, pin.out);
    stubs++;
  }
  if (hub && !stubs) return;

  const held = move.anchors.length + att.labels.length + att.powers.length + touching(att).length;
  const name = hub ? label.derived : label.derived || !pins.length || held > 1 || touching(att).length > 0;
  if (name) {
    if (hub && !move.anchors.length) move.anchors.push({ at: hub, toward: outFrom(old, GRID) });
    for (const { at, toward } of move.anchors) {
      const along = { x: toward.x - at.x, y: toward.y - at.y };
      addLabel(job, label, at, along, { x: -along.x, y: -along.y });
    }
  }
  if (!hub && pins.length) {
    job.moved.push({ what: `${move.ref}.${old.number}→${pins.map((pin) => pin.number).join("+")}`, by: "labels" });
  }
}

/** The end of the shortest free stub out of a pin, if possible off the lines that other new pins need. */
function stubEnd(job: Job, pin: SymbolPin): SheetPoint | undefined {
  const { points, entriesAt, wires, buses } = indexOf(job.sheet);
  const lines = [...buses, ...wires.map(({ a, b }): Segment => [a, b])];
  const free = STUBS.map((length) => outFrom(pin, length)).filter((end) => {
    const stub: Segment = [pin.at, end];
    return (
      !entriesAt.has(key(end)) &&
      !lines.some((line) => touches(line, [end, end]) || overlaps(stub, line)) &&
      !points.some(({ at }) => within(stub, at))
    );
  });
  const others = linesOfOthers(job, pin);
  return free.find((end) => !others.some((line) => touches([pin.at, end], line))) ?? free[0];
}

function removeStrand(job: Job, { strand }: Attachment): void {
  removeWires(job, strand.wires);
  removeLabels(
    job,
    strand.labels.map(({ id }) => id),
  );
}

/** Takes the old connection off its spot; what remains of it is noted as anchors. */
function cut(job: Job, move: PinMove): void {
  if (move.cut || move.stays) return;
  move.cut = true;
  const { att, old, blocked } = move;
  if (isLabelStub(att) || (blocked && isPowerStub(att))) {
    removeStrand(job, att);
    if (att.strand.power) removeItems(job, ["symbol"], [att.strand.power]);
    return;
  }
  for (const uuid of att.wires) {
    if (blocked) {
      const anchor = pullBack(job, uuid, old.at, true);
      if (anchor) move.anchors.push(anchor);
    } else {
      const wire = wireOf(job, uuid);
      if (wire) move.anchors.push({ at: old.at, toward: same(wire.a, old.at) ? wire.b : wire.a });
    }
  }
  if (!blocked && touching(att).length) move.anchors.push({ at: old.at, toward: outFrom(old, GRID) });
  removeLabels(
    job,
    att.labels.map(({ id }) => id),
  );
  const kept = move.to.length ? att.powers.find((uuid) => !isFlag(job.sheet, uuid)) : undefined;
  move.powers = att.powers.filter((uuid) => uuid === kept || (move.to.length > 0 && isFlag(job.sheet, uuid)));
  removeItems(
    job,
    ["symbol"],
    att.powers.filter((uuid) => !move.powers.includes(uuid)),
  );
  if (blocked || !move.anchors.length) removeItems(job, ["junction"], att.junctions);
}

/** Moves a wire's end off a point, back along the wire to the first free grid point; else the wire goes. */
function pullBack(job: Job, uuid: string, point: SheetPoint, clear: boolean): Anchor | undefined {
  const wire = looseEnd(job, uuid, point);
  if (!wire) return undefined;
  const far = same(wire.a, point) ? wire.b : wire.a;
  const length = Math.hypot(far.x - point.x, far.y - point.y);
  const { entriesAt, wires } = indexOf(job.sheet);
  const free = (at: SheetPoint) =>
    !entriesAt.has(key(at)) &&
    !wires.some((other) => other.uuid !== wire.uuid && onWire(other, at)) &&
    !(clear && (onReserved(job, at) || runsOver(job, [at, far])));
  if (!clear || length > 2 * STUB - 1e-6) {
    for (let back = clear ? STUB : GRID; back < length - 1e-6; back += GRID) {
      const at = {
        x: round4(point.x + ((far.x - point.x) * back) / length),
        y: round4(point.y + ((far.y - point.y) * back) / length),
      };
      if (!free(at)) continue;
      moveWire(job, wire, at, far);
      return { at, toward: far };
    }
  }
  removeWires(job, [wire.uuid]);
  return { at: far, toward: beyond(point, far) };
}

/** Takes away what dangles at a spot, wire by wire, up to where it meets something. */
function tidy(job: Job, spot: SheetPoint): void {
  let at = spot;
  for (let step = 0; step < 64; step++) {
    if (job.powers.some(({ pinAt }) => same(pinAt, at))) return;
    const att = attachedAt(job.sheet, at, new Set());
    if (touching(att).length + att.noConnects.length) return;
    const here = at;
    const meets = indexOf(job.sheet).wires.some(({ a, b }) => within([a, b], here));
    if (att.junctions.length > 0 && (att.wires.length > 0 || meets)) return;
    removeItems(job, ["junction"], att.junctions);
    if (indexOf(job.sheet).busEntriesAt.has(key(at))) return;
    if (!att.wires.length) {
      if (att.labels.some(isPort)) return;
      // What marks the whole net as driven may be its only one.
      const flags = att.powers.filter((uuid) => isFlag(job.sheet, uuid));
      if (flags.length > 0 && flags.length < att.powers.length) return;
      removeLabels(
        job,
        att.labels.map(({ id }) => id),
      );
      removeItems(job, ["symbol"], att.powers);
      return;
    }
    if (att.wires.length > 1 || att.labels.length + att.powers.length || meets) return;
    const wire = looseEnd(job, att.wires[0]!, at)!;
    at = same(wire.a, at) ? wire.b : wire.a;
    removeWires(job, [wire.uuid]);
  }
}

/** Puts the net's name on a point: its power symbol, whose body points one way, or a label, whose text runs another. */
function addLabel(job: Job, label: NetLabel, at: SheetPoint, text: SheetPoint, body: SheetPoint): void {
  const library = label.power === undefined ? undefined : job.sheet.libSymbol(label.power);
  if (label.power !== undefined && library) {
    const rotation = powerRotation(library, body);
    const origin = powerOrigin(library, at, rotation);
    job.powers.push({
      symbol: { lib: label.power, at: [origin.x, origin.y], rotation, value: label.name },
      pinAt: at,
    });
    return;
  }
  const { kind, name, shape } = label;
  insert(job, (uuid) =>
    labelForm({ kind, name, shape }, { at, angle: rotationFor(text), uuid, syntax: sheetSyntax(job.sheet) }),
  );
}

/** Moves a power symbol so that its first pin lands on a point. */
function movePowerTo(job: Job, uuid: string, point: SheetPoint): void {
  change(job, (edit, sheet) => {
    const symbol = symbolOf(sheet, uuid);
    const pin = symbol && symbolPins(symbol, sheet.placedLib(symbol)!)[0];
    if (!pin) return;
    const { x, y } = pointAt(symbol);
    moveItem(edit, symbol, x + point.x - pin.at.x, y + point.y - pin.at.y);
  });
}

/** The part's own pins are no obstacle to each other. */
const foreign = (job: Job, entries: readonly string[]) =>
  entries.filter((entry) => !job.units.some(({ ref }) => entry.startsWith(`pin ${ref}.`)));

/** What blocks the wire out of a pin, for the refusal. */
function inTheWay(job: Job, pin: SymbolPin): string {
  const { entriesAt, wires } = indexOf(job.sheet);
  for (let out = GRID; out <= 12.7 + 1e-6; out += GRID) {
    const at = outFrom(pin, out);
    const entry = entriesAt.get(key(at))?.[0];
    const what = entry === "wire" ? "a wire end" : entry;
    if (what) return `${what} is in the way at (${at.x}, ${at.y}).`;
    if (wires.some((wire) => onWire(wire, at))) return `a wire is in the way at (${at.x}, ${at.y}).`;
  }
  return "something is drawn right next to it.";
}

/** New pins that are still to be connected, or take no connection, must touch nothing. */
function checkClear(job: Job, ref: string, pins: readonly SymbolPin[]): void {
  const { entriesAt, wires } = indexOf(job.sheet);
  for (const pin of pins) {
    const entries = foreign(job, entriesAt.get(key(pin.at)) ?? []).filter((entry) => entry !== "no_connect");
    const crossed = wires.some(({ a, b }) => within([a, b], pin.at));
    if (!entries.length && !crossed) continue;
    const what = entries.find((entry) => entry.startsWith("pin ")) ?? entries[0] ?? "a wire";
    throw new EditError(
      `New pin ${pinLabel(pin)} of ${ref} would land on ${what} at (${pin.at.x}, ${pin.at.y}). ` +
        `Move ${ref} or the wire first.`,
    );
  }
}
