// How far the steps of the routing plan have come on a board.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { type ConnectivityReport, connectivity, type UnroutedLink } from "@gavrovesk/kicad/connectivity";
import { copperItems } from "@gavrovesk/kicad/route";
import { pours } from "@gavrovesk/kicad/zones";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { activeStepId } from "@gavrovesk/protocol/layout";
import { unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import type { LayoutRecord, RoutingStep } from "../../layout/model.js";

export interface StepProgress {
  id: string;
  /** How many connections are open, and how many of them are there for the router to draw. */
  unconnected: number;
  drawable: number;
  /** Vias on the step's nets, and how many of them are on nets that have more than their budget. */
  vias: number;
  overBudget: number;
  open: { net: string; from: Point; to: Point }[];
  over: { net: string; at: Point }[];
}

type StepNets = Pick<RoutingStep, "nets" | "refs">;

/** The first step by order that is neither done nor deferred. */
export function activeStep(layout: LayoutRecord): RoutingStep | null {
  const id = activeStepId(layout);
  return layout.steps.find((step) => step.id === id) ?? null;
}

/** The nets of a planes step without a filled zone, and those of its layers that hold no fill of any of its nets. */
export function missingPlanes(
  board: BoardFile,
  { nets, layers }: Pick<RoutingStep, "nets" | "layers">,
): Pick<RoutingStep, "nets" | "layers"> {
  const filled = pours(board).flatMap(({ net, area }) =>
    [...area].flatMap(([layer, mm2]) => (mm2 > 0 ? { net, layer } : [])),
  );
  return {
    nets: nets.filter((net) => !filled.some((fill) => fill.net === net)),
    layers: layers.filter((layer) => !filled.some((fill) => fill.layer === layer && nets.includes(fill.net))),
  };
}

export function planesDone(board: BoardFile, step: Pick<RoutingStep, "nets" | "layers">): boolean {
  const { nets, layers } = missingPlanes(board, step);
  return nets.length === 0 && layers.length === 0;
}

/**
 * The parts whose pads a step of planes has to lead there itself, since no other step does; empty for all parts on its
 * nets, null where nothing is left to it.
 */
export function leftToPlanes(board: BoardFile, layout: LayoutRecord, { kind, nets }: RoutingStep): string[] | null {
  if (kind !== "planes") return null;
  const others = layout.steps.filter((step) => step.kind !== "planes" && step.nets.some((net) => nets.includes(net)));
  if (others.length === 0) return [];
  const left = nets.flatMap((net) => {
    const leading = others.filter((step) => step.nets.includes(net));
    if (leading.some(({ refs }) => refs.length === 0)) return [];
    const served = new Set(leading.flatMap((step) => [...stepParts(board, layout, step)!]));
    return board
      .footprints()
      .flatMap(({ reference, pads }) =>
        !served.has(reference) && pads.some((pad) => pad.net === net) ? reference : [],
      );
  });
  return left.length > 0 ? unique(left) : null;
}

/** The parts that a step serves; null for every pad of its nets. */
export function stepParts(board: BoardFile, layout: LayoutRecord, { nets, refs }: StepNets): Set<string> | null {
  if (refs.length === 0) return null;
  const { shared, grounds } = supplyNets(layout);
  const footprints = board.footprints();
  const parts = new Set(refs);
  const own = new Set(nets.filter((net) => !shared.has(net)));
  for (const { reference, pads } of footprints)
    if (pads.some(({ net }) => net !== undefined && own.has(net))) parts.add(reference);

  const supplied = footprints
    .filter(({ reference }) => isIc(reference))
    .flatMap(({ reference, pads }) => pads.map(({ net, at }) => ({ reference, net, at })));
  for (const { reference, pads } of footprints) {
    if (parts.has(reference) || pads.length !== 2) continue;
    // Its ground is often left to a step of all grounds.
    if (!pads.every(({ net }) => net !== undefined && (nets.includes(net) || grounds.has(net)))) continue;
    const supply = pads.find(({ net }) => shared.has(net!) && !grounds.has(net!));
    if (!supply) continue;
    let nearest = { reference: "", distance: Number.POSITIVE_INFINITY };
    for (const pad of supplied) {
      if (pad.net !== supply.net) continue;
      const distance = Math.hypot(pad.at[0] - supply.at[0], pad.at[1] - supply.at[1]);
      if (distance < nearest.distance) nearest = { reference: pad.reference, distance };
    }
    if (refs.includes(nearest.reference)) parts.add(reference);
  }
  return parts;
}

/** The nets that parts have in common: those of planes, grounds and supplies. */
function supplyNets({ layers, classes }: LayoutRecord) {
  const shared = new Set<string>();
  const grounds = new Set<string>();
  const add = (kind: string, nets: readonly string[]) => {
    if (kind !== "ground" && kind !== "power") return;
    for (const net of nets) {
      shared.add(net);
      if (kind === "ground") grounds.add(net);
    }
  };
  for (const { role, net } of layers?.roles ?? []) add(role, net === null ? [] : [net]);
  for (const { kind, nets } of classes) add(kind, nets);
  return { shared, grounds };
}

/**
 * Tells the links that are a step's to draw; without the layout it serves just the parts that it names. What lies off
 * its plane is led there by the step of its own parts, whichever part's pad is nearest.
 */
export function ownLinks(board: BoardFile, step: StepNets, layout?: LayoutRecord): (link: UnroutedLink) => boolean {
  const { nets, refs } = step;
  const parts = layout ? stepParts(board, layout, step) : refs.length > 0 ? new Set(refs) : null;
  const counts = (pad: string) => parts === null || parts.has(pad.slice(0, pad.lastIndexOf(".")));
  return ({ net, a, b, off = [a, b] }) => nets.includes(net) && off.some(counts);
}

/** `known` is the connectivity of nets that include the step's. */
export function stepProgress(
  board: BoardFile,
  step: Pick<RoutingStep, "id" | "nets" | "refs" | "viaBudget">,
  known?: ConnectivityReport,
  layout?: LayoutRecord,
): StepProgress {
  const { id, nets, viaBudget } = step;
  const { unrouted, stray, floating, islands } = known ?? connectivity(board, nets);
  const isOwn = ownLinks(board, step, layout);
  const drawable = [...unrouted, ...floating].filter(isOwn);
  const open = [...drawable, ...stray.filter(isOwn)].map(({ net, from, to }) => ({ net, from, to }));

  const vias = copperItems(board).flatMap(({ kind, net, points }) =>
    kind === "via" && net !== null && nets.includes(net) ? { net, at: points[0]! } : [],
  );
  const over = nets.flatMap((net) => {
    if (viaBudget === null) return [];
    const pads = (islands.get(net) ?? []).reduce((sum, island) => sum + island.pads.length, 0);
    const own = vias.filter((via) => via.net === net);
    return own.length > viaBudget * Math.max(1, pads - 1) ? own : [];
  });
  return {
    id,
    unconnected: open.length,
    drawable: drawable.length,
    vias: vias.length,
    overBudget: over.length,
    open,
    over,
  };
}
