// The walk's own questions, as its thread answers them.

import type { PhaseId } from "@gavrovesk/protocol/layout";
import type { PhaseCheck } from "@gavrovesk/protocol/layout/status";
import type { ImpedanceReport } from "@gavrovesk/protocol/wire/impedance";
import { checkPhase, edgesOf, phaseCheck } from "../checks.js";
import type { ProposedClass } from "../classify.js";
import { classWidths, clearanceOf, type LayoutFacts } from "../context.js";
import { type FootprintPlace, footprintPlaces, standsAtEdge } from "../edges.js";
import { toBox } from "../floorplan.js";
import type { LayoutRecord } from "../model.js";
import type { EdgeReading } from "../ops.js";
import { formatOf } from "./project.js";
import type { WalkFacts } from "./survey.js";

export { floorplanFor, overlays } from "../checks.js";

/**
 * Survey calls this by name in the walk's thread and keeps the answer until it fails, so the
 * result has to be data that can cross threads: functions such as `ofClass` are worked out here,
 * net by net. `_layout` fills the place that a Study gives the plan. The answer reads nothing from
 * it, though the proposal was made for that plan's `deltaT`.
 */
export function walkFacts(facts: LayoutFacts, _layout: LayoutRecord, proposal: readonly ProposedClass[]): WalkFacts {
  // Taking `board` out of the facts runs the getter in factsOf, which parses the board if nothing
  // has asked for it before.
  const { design, major, kicadClasses, defaults, netlist, board, classes, boardRules } = facts;
  // With no board, both the places and the candidates are empty, so `edges` and `edgeReadings`
  // come out empty instead of null.
  const places: Map<string, FootprintPlace> = board ? footprintPlaces(board) : new Map();
  const candidates = board ? edgesOf(board).candidates : [];
  const ofClass = clearanceOf(facts, { classes: [] });
  return {
    board: design.pcb,
    ...formatOf(major),
    proposal: [...proposal],
    kicadClasses: Object.fromEntries([...(kicadClasses ?? [])].map(([net, names]) => [net, names.join(",")])),
    kicadNames: new Set(classes.map(({ name }) => name)),
    classWidths: classWidths(classes),
    groundClearances: new Map(
      proposal.flatMap(({ kind, nets }) => (kind === "ground" ? nets.map((net) => [net, ofClass(net)] as const) : [])),
    ),
    clearances: {
      least: boardRules.minClearance ?? 0,
      usual: defaults.clearance,
      hasRules: facts.hasSpacingRules,
      ofClass: new Map(
        classes.flatMap(({ name, clearance }) => (typeof clearance === "number" ? [[name, clearance] as const] : [])),
      ),
    },
    least: boardRules,
    defaultWidth: defaults.width,
    edges: candidates.map(({ ref, kind, edge, inset, box }) => ({ ref, kind, edge, inset, box: toBox(box) })),
    edgeReadings: new Map(
      candidates.flatMap((part): [string, EdgeReading][] => {
        // The reading takes the inset as placed, while `edges` above carries the candidate's own
        // `inset`; the two share a name but not a source.
        const { ref, kind, edge, along, placedInset: inset } = part;
        // An excluded part gets no reading but stays in `edges`, so the two can differ in length.
        if (kind === "excluded") return [];
        const rotation = places.get(ref)?.rotation ?? null;
        // A part that doesn't stand at its edge is told by `kind` alone: spreading false adds no
        // keys.
        return [[ref, { kind, ...(standsAtEdge(part) && { edge, along, inset, rotation }) }]];
      }),
    ),
    places,
    names: netlist && {
      nets: new Set(netlist.nets.map(({ name }) => name)),
      refs: new Set([...netlist.parts.map(({ ref }) => ref), ...places.keys()]),
      pins: new Map(netlist.nets.flatMap(({ name, nodes }) => nodes.map(({ ref, pin }) => [`${ref}.${pin}`, name]))),
    },
  };
}

export function check(
  facts: LayoutFacts,
  layout: LayoutRecord,
  proposal: readonly ProposedClass[],
  phase: PhaseId,
  impedance: ImpedanceReport | null,
): PhaseCheck {
  // The time is that of the work, not of the request: while Survey keeps the answer, later reads
  // show the same `at`.
  const meta = { at: Date.now(), kicad: formatOf(facts.major).kicad, boardSha: facts.boardSha };
  return phaseCheck(phase, checkPhase(phase, facts, layout, proposal, impedance), meta);
}
