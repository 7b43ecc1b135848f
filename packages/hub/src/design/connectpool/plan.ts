// Proposes the order in which a board is routed: what needs the open board first, then planes, power, and the signals.
// The same plan, footprints and copper always give the same steps.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { connectivity } from "@gavrovesk/kicad/connectivity";
import { padsOf } from "@gavrovesk/kicad/route";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { type ClassKind, type RoutingTier, type StepKind, TIER_OF } from "@gavrovesk/protocol/layout";
import type { PlannedStep } from "@gavrovesk/protocol/layout/status";
import { sortedNames, unique } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { round3 } from "@gavrovesk/protocol/rounding";
import { isDebugClock } from "../../layout/checks/routing/nets.js";
import { isFree } from "../../layout/classify/interfaces.js";
import { isCrystal } from "../../layout/classify/names.js";
import { guardedOn } from "../../layout/guarded.js";
import type { ClassRow, LayoutRecord } from "../../layout/model.js";

/**
 * Passed on from here so that connectpool.ts can export it beside the functions that make such
 * steps.
 */
export type { PlannedStep };

/** So many parts with a single net left share a step. */
const CHAIN = 4;
/**
 * A step holds no more nets than this. A list of 40 becomes three steps of 16, 16 and 8, titled
 * (1) to (3).
 */
const MOST_NETS = 16;

/**
 * The last resort for a step's vias: a budget in the class row goes before that of the draft, and
 * the draft's before this. A null here leaves the step without a number.
 */
const BUDGET: Readonly<Record<StepKind, number | null>> = {
  planes: null,
  rf: 0,
  diff: 2,
  clock: 2,
  "high-current": null,
  switching: null,
  decoupling: null,
  analog: 2,
  signals: 2,
};

const OUTER = ["F.Cu", "B.Cu"];

/** The copper layers that a kind of step is routed on. */
export function layersFor({ layers }: LayoutRecord, kind: StepKind, row: ClassRow | null): string[] {
  // Layers that the class names go before everything worked out below, and are copied so that a
  // step never shares its array with the layout.
  if (row?.layers) return [...row.layers];
  const roles = layers?.roles ?? [];
  const signal = roles.filter(({ role }) => role === "signal" || role === "mixed").map(({ layer }) => layer);
  const outer = signal.filter((layer) => layer === "F.Cu" || layer === "B.Cu");
  // A pair that works at any impedance may cross its own lines by vias, as a bus does between a chip and its terminal.
  const isBound = kind === "rf" || (kind === "diff" && !(row && isFree(row))) || kind === "clock";
  if (isBound) {
    // Without a ground plane in the roles, In1.Cu stands in for it, which leads to F.Cu.
    const ground = roles.find(({ role }) => role === "ground")?.layer ?? "In1.Cu";
    // One layer only, on the side of the ground plane. With ground on In2.Cu and signals on B.Cu
    // the answer is B.Cu; if B.Cu carries no signals, it is F.Cu whatever the roles say of that.
    return [ground !== "In1.Cu" && outer.includes("B.Cu") ? "B.Cu" : "F.Cu"];
  }
  // On a single layer tracks can't cross: they need short ways in the plane of another.
  const usable = signal.length === 1 ? [] : kind === "high-current" ? outer : signal;
  // Comes to both outer layers for a single signal layer, for a layout without roles, and for high
  // current where no outer layer carries signals.
  return usable.length > 0 ? usable : ["F.Cu", "B.Cu"];
}

// What the board says of its nets

interface NetPads {
  /** Each net's pads by their parts, in footprint order. */
  byNet: ReadonlyMap<string, readonly string[]>;
  /** Of each part with 8 pads or more, the least distance between two of them. */
  pitch: ReadonlyMap<string, number>;
  padCount: ReadonlyMap<string, number>;
}

/**
 * In mm, and only what lies below it is fine: a part at exactly 0.65 is not. Parts with too few
 * pads for a measured pitch are taken to have this one, so they never count as fine.
 */
const FINE_PITCH = 0.65;
const PITCH_PADS = 8;

/**
 * A part with two pads on a net stands twice in that net's list. So the length of a list counts
 * pads, and whoever wants the parts has to make them unique.
 */
function padsByNet(footprints: ReturnType<BoardFile["footprints"]>): NetPads {
  const byNet = new Map<string, string[]>();
  const pitch = new Map<string, number>();
  const padCount = new Map<string, number>();
  for (const { reference, pads } of footprints) {
    padCount.set(reference, pads.length);
    for (const { net } of pads) {
      // Pads without a net still count for the part's size and pitch, but belong to no list.
      if (net === undefined) continue;
      const known = byNet.get(net);
      if (known) known.push(reference);
      else byNet.set(net, [reference]);
    }
    // Rounded before it is compared, as a distance that comes out a hair under 0.65 would
    // otherwise make the part a fine one.
    if (pads.length >= PITCH_PADS) pitch.set(reference, round3(finest(pads.map(({ at }) => at))));
  }
  return { byNet, pitch, padCount };
}

/** The least distance above 0.01 mm between two points; those sorted by x need only be compared while x is near. */
function finest(points: [x: number, y: number][]): number {
  const byX = [...points].sort((a, b) => a[0] - b[0]);
  let least = Number.POSITIVE_INFINITY;
  for (const [i, a] of byX.entries()) {
    // Once the gap in x alone reaches the least distance, no later point can be nearer. For pads
    // at x 0, 0.5 and 1 in a row, the first finds 0.5 and stops at the third.
    for (let j = i + 1; j < byX.length && byX[j]![0] - a[0] < least; j++) {
      const distance = Math.hypot(byX[j]![0] - a[0], byX[j]![1] - a[1]);
      // Pads that lie on one another would otherwise give a pitch of zero.
      if (distance > 0.01) least = Math.min(least, distance);
    }
  }
  return least;
}

// The proposal

interface Draft {
  kind: StepKind;
  title: string;
  nets: Iterable<string>;
  reason: string;
  row?: ClassRow | null;
  /**
   * Left out, it becomes the budget of the kind; null is kept as null.
   */
  viaBudget?: number | null;
  layers?: string[];
  /** When it is routed, if not with others of its kind. */
  tier?: RoutingTier;
}

/**
 * Goes through the kinds of nets in a fixed sequence, in which the first step that adds a net
 * keeps it. Moving a block therefore changes which nets the later ones still find, not just the
 * order. The sort by tier at the end decides when each step is routed. Without a board there is
 * nothing to propose.
 */
export function proposePlan(layout: LayoutRecord, board: BoardFile | null): PlannedStep[] {
  if (!board) return [];
  const footprints = board.footprints();
  const { byNet, pitch, padCount } = padsByNet(footprints);
  const partsOn = (net: string) => byNet.get(net) ?? [];
  // Counts pads, so a net between two pads of one part passes, and one with a single pad has
  // nothing to connect.
  const routable = (nets: Iterable<string>) => [...nets].filter((net) => partsOn(net).length >= 2);
  // Sorted as a copy, which leaves the layout's own rows alone and makes the plan independent of
  // their order.
  const rows = [...layout.classes].sort((a, b) => naturalOrder(a.id, b.id));
  const rowsOf = (...kinds: ClassKind[]) => rows.filter(({ kind }) => kinds.includes(kind));
  const netsOf = (...kinds: ClassKind[]) => rowsOf(...kinds).flatMap(({ nets }) => nets);
  // A net that several rows name gets the last of them by id.
  const rowOf = (net: string | undefined) => rows.findLast(({ nets }) => nets.includes(net!)) ?? null;

  /** Where parts stand on the board's other side, no track on one layer alone reaches all of a line's pads. */
  const reaching = (layers: string[], nets: readonly string[]): string[] => {
    const pads = padsOf(board).filter(({ net }) => net !== null && nets.includes(net));
    const reach = (some: readonly string[]) => pads.every((pad) => pad.layers.some((layer) => some.includes(layer)));
    // Tried in this order: the usual layers, F.Cu alone, B.Cu alone, then both. A line meant for
    // F.Cu with one surface pad on each side ends with both; where none of these reaches every
    // pad, the usual ones stay.
    const all = [layers, ...OUTER.map((layer) => [layer]), OUTER];
    return [...(all.find(reach) ?? layers)];
  };

  const steps: PlannedStep[] = [];
  // Only add reads and fills this. What goes straight to push may repeat nets of other steps, and
  // leaves them open for later ones.
  const taken = new Set<string>();
  const push = (
    { kind, title, nets, reason, row = null, viaBudget = BUDGET[kind], layers, tier = TIER_OF[kind] }: Draft,
    refs: string[] = [],
  ) => {
    const all = [...nets];
    const usual = layersFor(layout, kind, row);
    // An empty list makes no step at all, so callers of add needn't check whether any net is left.
    for (let i = 0; i < all.length; i += MOST_NETS) {
      const nets = all.slice(i, i + MOST_NETS);
      steps.push({
        title: all.length > MOST_NETS ? `${title} (${i / MOST_NETS + 1})` : title,
        kind,
        nets,
        layers: layers ?? (row?.layers ? usual : reaching(usual, nets)),
        viaBudget: row?.viaBudget ?? viaBudget,
        refs,
        reason,
        tier,
      });
    }
  };
  /** Adds a step for the nets that no earlier one routes. */
  const add = (draft: Draft) => {
    // Sorted here, before the list is cut into steps, so that the same nets always fall into the
    // same parts.
    const nets = sortedNames(draft.nets).filter((net) => !taken.has(net));
    push({ ...draft, nets });
    for (const net of nets) taken.add(net);
  };

  const planes = (layout.layers?.roles ?? []).filter(({ role, net }) => (role === "ground" || role === "power") && net);
  // Two layers with the same net give one net in the step, but both layers.
  const planeNets = unique(planes.map(({ net }) => net!));
  if (planes.length > 0) {
    add({
      kind: "planes",
      title: `Planes: ${planes.map(({ layer, net }) => `${layer} ${net}`).join(", ")}`,
      nets: planeNets,
      reason: "Planes first: every later step routes over its reference and drops its vias into them.",
      layers: planes.map(({ layer }) => layer),
    });
  }

  for (const row of rowsOf("rf")) {
    const target = row.target ? `${row.target.ohms} Ω controlled` : "RF";
    const reason = `${row.id}: ${target}, on its layer over the ground plane with no vias, fenced.`;
    for (const net of routable(row.nets)) add({ kind: "rf", title: `RF feed ${net}`, nets: [net], row, reason });
  }

  // A pair is planned whole as soon as one of its nets has two pads. The row's other lines follow
  // in a step of their own.
  for (const row of rowsOf("diff")) {
    const target = row.target ? `${row.target.ohms} Ω differential` : "a differential pair";
    const reason = `${row.id}: ${target}; vias only in symmetric pairs, ESD in line.`;
    for (const pair of row.pairs)
      if (routable(pair).length > 0)
        add({ kind: "diff", title: `${row.id} pair ${pair.join("/")}`, nets: pair, row, reason });
    const beside = routable(row.nets).filter((net) => !taken.has(net));
    if (beside.length > 0)
      add({
        kind: "diff",
        title: `${row.id} lines beside pairs`,
        nets: beside,
        row,
        reason: `${row.id}: as its pairs.`,
      });
  }

  // On a single layer a debugger's clock would ring a chip's pins.
  const clockRows = rowsOf("clock").filter((row) => !isDebugClock(row));
  const clocks = sortedNames(routable(clockRows.flatMap(({ nets }) => nets)));
  // Nets that touch no crystal drop out of the groups and come to the step for clocks below, where
  // add in turn leaves out those taken here.
  for (const [ref, nets] of grouped(clocks, (net) => partsOn(net).find(isCrystal))) {
    const reason = `${ref} and its load caps: short, no vias, ground on both sides.`;
    add({ kind: "clock", title: `Crystal ${ref}`, nets, row: rowOf(nets[0]), viaBudget: 0, reason });
  }
  add({
    kind: "clock",
    title: "Clocks",
    nets: clocks,
    row: clockRows[0] ?? null,
    reason: "Fast clocks: short, ground on both sides.",
  });

  const wide = (kind: ClassKind, what: string) => {
    for (const row of rowsOf(kind)) {
      const amps = row.current ? `: ${row.current} A` : "";
      const reason = `${row.id}${amps}; width from current, pours or wide tracks, via arrays sized by current.`;
      for (const net of routable(row.nets))
        add({ kind: "high-current", title: `${what} ${net}`, nets: [net], row, reason });
    }
  };
  wide("high-voltage", "High voltage");

  // Before other wide tracks, which would wall it in: round those it would lead through the ground below its hot loop.
  const switching = sortedNames(routable(netsOf("switching")));
  for (const [ref, nets] of grouped(switching, (net) => partsOn(net).find(isIc) ?? partsOn(net)[0])) {
    // Feedback nets are known by their names and by a pad on the same part. Taken here, they are
    // gone when the analog rows get their turn.
    const feedback = netsOf("analog").filter(
      (net) => !taken.has(net) && /fb|feedback/i.test(net) && partsOn(net).includes(ref),
    );
    add({
      kind: "switching",
      title: `Switching ${ref}`,
      nets: [...nets, ...feedback],
      row: rowOf(nets[0]),
      reason: `${ref}'s switch node and hot loop as short wide copper; its feedback routed away from the switch node.`,
    });
  }

  wide("high-current", "High current");

  const power = new Set(netsOf("power"));
  const grounds = new Set(netsOf("ground"));
  const ics = footprints
    .filter(({ reference }) => isIc(reference))
    .sort((a, b) => naturalOrder(a.reference, b.reference));
  // These steps use push, since several chips share a supply net: with add, the first chip would
  // take it from all others and from the power rails.
  for (const { reference: ref, pads } of ics) {
    const nets = unique(
      pads.flatMap(({ net }) => (net !== undefined && (power.has(net) || grounds.has(net)) ? net : [])),
    );
    // A chip with ground pads but no supply net gets no step of its own; the step for plane and
    // ground pads covers its ground.
    if (!nets.some((net) => power.has(net))) continue;
    const reason = `${ref}: each supply pin to its cap, the cap to the plane by a via; ground pads to the ground plane.`;
    push({ kind: "decoupling", title: `Decoupling ${ref}`, nets: sortedNames(nets).slice(0, MOST_NETS), reason }, [
      ref,
    ]);
  }

  // A chip's own converter has coils there, too; that of another makes a rail.
  const isPart = (net: string) => (ref: string) =>
    prefixOf(ref) === "C" || isCrystal(ref) || (prefixOf(ref) === "L" && !power.has(net));
  // True for a net with exactly one chip and otherwise only such parts: U1 with C5 passes, U1 with
  // C5 and R2 doesn't.
  const leadsToOwnPassives = (net: string) => {
    const [chips, others] = [true, false].map((isChip) => unique(partsOn(net)).filter((ref) => isIc(ref) === isChip));
    return chips!.length === 1 && others!.length > 0 && others!.every(isPart(net));
  };
  const small = routable(byNet.keys()).filter((net) => !planeNets.includes(net) && !grounds.has(net));
  const atPins = small.filter(leadsToOwnPassives);
  const coils = atPins.flatMap(partsOn).filter((ref) => prefixOf(ref) === "L");
  // The far side of a coil that hangs on a chip's pin: with U1 to L1 as one net, the net from L1
  // to C3 has no chip on it and is found through L1.
  const isBetweenCoils = (net: string) =>
    partsOn(net).every(isPart(net)) && partsOn(net).some((ref) => coils.includes(ref));
  add({
    kind: "decoupling",
    title: "Chips’ own capacitors",
    nets: [...atPins, ...small.filter(isBetweenCoils)],
    reason: "From a chip’s pin to the capacitor beside it: the vias and tracks of the rails would wall them in.",
    tier: TIER_OF["high-current"],
  });
  add({
    kind: "signals",
    title: "Lines with ESD parts",
    nets: routable(netsOf("signal", "clock", "analog")).filter((net) => guardedOn(board, net)),
    reason:
      "From the connector through the ESD part’s pads: a rail’s track between these would make each line hop over it.",
    tier: TIER_OF["high-current"],
  });
  // Added after the two steps above, which share its tier, so that the stable sort leaves it
  // behind them.
  add({
    kind: "high-current",
    title: "Power rails",
    nets: routable(power).filter((net) => !planeNets.includes(net)),
    reason: "Power distribution between the parts: width from each class’s current, vias sized by current.",
  });
  // Has to be push: the step for the planes took their nets at the start, and add would drop them
  // all.
  push({
    kind: "decoupling",
    title: "Plane and ground pads",
    nets: sortedNames(routable([...planeNets, ...grounds])),
    reason: "The pads of plane and ground nets the IC steps left, each to its plane by a via.",
  });

  for (const row of rowsOf("analog")) {
    const reason = `${row.id}: sense, feedback and ADC inputs away from switch nodes.`;
    // The row that is proposed for them is called so.
    const title = row.id === "analog" ? "Analog lines" : `Analog lines: ${row.id}`;
    add({ kind: "analog", title, nets: routable(row.nets), row, reason });
  }

  // Signals: by group, then by the largest part on each net; where escaping is hard first, then the short ones.
  const open = new Map<string, number>();
  // A net in several pieces has several open connections, whose lengths add up.
  for (const { net, length } of connectivity(board).unrouted) open.set(net, (open.get(net) ?? 0) + length);
  const isFine = (nets: readonly string[]) =>
    nets.some((net) => partsOn(net).some((ref) => (pitch.get(ref) ?? FINE_PITCH) < FINE_PITCH));
  // Fine ones go first whatever their length: 80 mm at a fine-pitch part comes before 5 mm
  // elsewhere. Equal lengths are settled by id, to keep the plan the same each time.
  const inOrder = <T extends { id: string; nets: string[] }>(bundles: T[]) =>
    bundles
      .map((bundle) => ({
        ...bundle,
        fine: isFine(bundle.nets),
        length: bundle.nets.reduce((sum, net) => sum + (open.get(net) ?? 0), 0),
      }))
      .sort((a, b) => Number(b.fine) - Number(a.fine) || a.length - b.length || naturalOrder(a.id, b.id));

  const signals = new Set(routable(netsOf("signal", "clock", "analog")));
  const left = (nets: Iterable<string>) => unique(nets).filter((net) => signals.has(net) && !taken.has(net));
  // All groups are filtered before any is added, so a net in two groups is in both lists; the
  // group that is added first keeps it.
  const groups = layout.groups.map(({ id, name, nets }) => ({ id, name, nets: left(nets) }));
  for (const { id, name, nets, fine } of inOrder(groups.filter(({ nets }) => nets.length > 0)))
    add({
      kind: "signals",
      title: name,
      nets,
      reason: `Group ${id}${fine ? ", at a fine-pitch part (escape first)" : ""}.`,
    });

  // The part with the most pads, and among equals the first by name.
  const owner = (net: string) =>
    unique(partsOn(net)).sort((a, b) => padCount.get(b)! - padCount.get(a)! || naturalOrder(a, b))[0];
  const owned = grouped(sortedNames(left(signals)), owner).map(([id, nets]) => ({ id, nets }));
  // In a row of LEDs D1 to D5 with equal pads, each net belongs to the lower number: D1 to D4 own
  // one net each. Those four links make a chain and share one step; three would stay steps of
  // their own.
  const isLink = ({ id, nets }: { id: string; nets: string[] }) => nets.length === 1 && !isIc(id);
  const links = owned.filter(isLink);
  const isChain = links.length >= CHAIN;
  for (const { id, nets, fine } of inOrder(isChain ? owned.filter((each) => !isLink(each)) : owned))
    add({
      kind: "signals",
      title: `Signals at ${id}`,
      nets,
      reason: `Nets of ${id}${fine ? " (fine pitch: escape first)" : ""}.`,
    });
  if (isChain)
    add({
      kind: "signals",
      title: "Signals between small parts",
      nets: links.flatMap(({ nets }) => nets),
      reason: "From one to the next, as in a chain of LEDs.",
    });

  // The sort is stable, so steps of one tier stay in the order in which they were pushed above.
  steps.sort((a, b) => a.tier - b.tier);
  // With steps of tier 1 in the plan, the reason given to the planes above, that they come first,
  // no longer fits and is replaced.
  if (steps.some(({ tier }) => tier === 1)) {
    for (const step of steps) {
      if (step.kind === "planes")
        step.reason =
          "After the RF and high-speed lines, routed first while the board is open: every later step routes over its reference and drops its vias into the planes.";
    }
  }
  return steps;
}

/** Nets by the part that each belongs to, the parts in natural order; nets without one are left out. */
function grouped(
  nets: readonly string[],
  partOf: (net: string) => string | undefined,
): [ref: string, nets: string[]][] {
  const groups = new Map<string, string[]>();
  for (const net of nets) {
    const ref = partOf(net);
    if (ref === undefined) continue;
    const known = groups.get(ref);
    if (known) known.push(net);
    else groups.set(ref, [net]);
  }
  return [...groups].sort(([a], [b]) => naturalOrder(a, b));
}
