// What an agent is told of `pcb_edit`: the one place where it learns the board's operations. Those that need a service
// which is not built yet are left out.

import { emWiring } from "../../em/wiring.js";
import { PCB_OPS } from "../../layout/gate.js";
import { layoutWiring } from "../../layout/wiring.js";

/** Operations on whole regions of the layout plan, and on its class table. */
const PLANNED = ["netclasses", "place_block", "replicate", "replicate_copper"];
/**
 * Read once, when the module loads: a layoutWiring.make that is set afterwards changes neither
 * this flag nor what is built from it below. The flag steers OFFERED and the text of PCB_EDIT
 * alike, which keeps the list of operations and their description in step. With make undefined,
 * "replicate" fails both halves of the filter and is dropped, while a name outside PLANNED stays
 * whatever the flag says. A further operation that depends on the plan therefore needs two
 * changes: its name in PLANNED, and its line in PCB_EDIT put behind this flag.
 */
export const withPlan = layoutWiring.make !== undefined;

/** The operations that agents are offered. */
export const OFFERED: readonly string[] = PCB_OPS.filter((op) => withPlan || !PLANNED.includes(op));

/**
 * Gives an array so that the caller can spread it into the list: when(false, a, b) adds no entry
 * at all, and when(true, a, b) adds two, each a line of its own after the join. A bare condition
 * or an empty string in the list would instead leave the word false or a blank line in the text.
 * The lines are built before the call whether or not they are offered, so they must not depend on
 * anything that exists only with the plan.
 */
const when = (offered: boolean, ...lines: string[]): string[] => (offered ? lines : []);

/**
 * Each entry becomes one line of the text, in this order. The plan shows in several places that
 * must agree: the limit per call, the lines behind when, the sentence on which operations take
 * tracks, and the optional step of route_step, which without the plan starts directly at nets. The
 * em wiring changes only a remark in the line on extend; the operation itself is described either
 * way. Figures such as 60 operations or 200 vias are plain text here: a change to one alters what
 * the agent reads, not any limit. Entries with an inserted part need backticks.
 */
export const PCB_EDIT = [
  "Changes the board and the project with a list of operations, applied in order as one step. KiCad reads back each change, refills the zones and runs DRC, and the result says what it found: DRC errors and open connections from before to after, each new fault with its place, plane areas that moved. `!` marks a net the call didn't name. The step is saved even when it adds faults, so that work may pass through them: fix what they say, or take the step back with design_restore. What can't be written is refused with the reason (copper too close to other copper, parts fixed for fit). Board millimeters, y down. Refused in Plan chats.",
  withPlan
    ? "A call takes at most one of place_block, replicate, route_step and replicate_copper, and at most 60 operations: never place or route a whole board in one go."
    : "A call takes at most one route_step, and at most 60 operations: never place or route a whole board in one go.",
  "Project and placement:",
  "- sync {}: brings the board in step with the schematic: pad nets and values; references annotated again are renamed; missing footprints are added below the outline; footprints with no part are named, not removed.",
  ...when(
    withPlan,
    "- netclasses {classes?: [ids]}: writes the layout's class table into the project; not while KiCad has the project open.",
  ),
  '- stackup {count: 2|4|6, template?, onRemoved?: {move: "In1.Cu"}|"delete"}: the layers; onRemoved says what becomes of the copper on removed ones.',
  '- outline {shape: "rect"|"rounded", size: [w, h], origin?: [x, y], radius?} or {polygon: [[x, y], …]}.',
  '- mounting_hole {at, size: "M2"|"M2.5"|"M3"|"M4", ref?}; keepout {id, circle: {at, r} | rect: {at, size} | polygon, layers?, no?: {tracks, vias, pads, pour, footprints}} (true: not allowed).',
  '- rule_area {layers, name?, rules?: {tracks, vias, pads, copperpour, footprints: "allowed"|"not_allowed"}, points: [[x, y], …] | around: {ref, margin?} | under: {pad: "J1.1", margin?, layers?}}: a KiCad rule area, all not allowed but footprints by default. around: the footprint\'s courtyard box grown by the margin (an antenna\'s keepout); under: the pad\'s rectangle grown by the margin (a ground cutout under a launch), its layers given there instead. Zones are refilled around it, and the result gives its uuid. rule_area_delete {area: uuid or name}.',
  '- place {ref, at?, rotation?, side?: "front"|"back"}; move {ref, by: [dx, dy]}; rotate {ref, angle, any?} (any: any angle); flip {ref}; lock {refs}.',
  '- edge {ref, edge: "top"|"bottom"|"left"|"right", along, inset, rotation?}: along is the part\'s center in mm from the edge\'s start; inset the courtyard\'s distance in, negative over. A part whose library draws a PCB Edge mark, as edge-mount connectors do, goes by the mark: 0 puts it on the edge.',
  '- place_near {ref, anchor: "U9.6", gap?, side?: "n"|"e"|"s"|"w"|"auto"}: the nearest legal slot by the pin that the part serves.',
  ...when(
    withPlan,
    "- place_block {region}: the floorplan region's parts arranged as a designer arranges a block: its key IC turned and placed so that its pins face where their nets go, then each part by the pin it serves (the hot loop tight, decoupling at each supply pin with the smallest capacitor nearest, feedback at FB away from the switch node, the crystal and its loads, ESD at the connector, series parts and pulls at their pins), then the rest by what they share. Inside the region where there is room; parts fixed or at an edge stay. Read the placement check afterwards (layout_check with the group placement).",
    "- replicate {from, to?: [ids]}: one copy of a sheet drawn more than once, placed, repeated on its other copies: each part where its counterpart is, moved by the regions' offset. Parts fixed or at an edge stay, and any that differ are named.",
    "- replicate_copper {from, to?: [ids]}: once the copy is routed and the target placed as it is (replicate), its tracks and vias repeated on the target, each net mapped through the matched parts.",
  ),
  '- align {refs, axis: "x"|"y", to?: mm|"first"}: lines parts up on an axis, to a coordinate or to the first part; distribute {refs, axis, pitch?}: spreads them on an axis.',
  `- place, move, rotate, flip, edge and place_near also take reason (a sentence). A part with copper on its pads is refused unless the operation says what becomes of the copper: tracks: "remove" (clears what serves the part, then moves it) or "leave" (moves it and reports the open ends). ${withPlan ? "align, distribute, place_block and replicate" : "align and distribute"} take tracks too.`,
  "Copper (widths and vias from the net’s class; power, high-current and controlled classes keep their width):",
  '- zone {net, layers, outline: "board"|{rect: {at, size}}|{polygon}, name, priority?, clearance?, minWidth?, connect?: "thermal"|"solid", thermal?: {gap, spoke}}.',
  "- zone_edit {zone, cut?: {rect}|{polygon}, set?: {priority, clearance, minWidth, connect, thermal, name}}: a zone by its name, its uuid or NET@LAYER (GND@In1.Cu); cut makes a hole inside it. zone_delete {zone}.",
  '- track {net, path: [{layer, points: [[x, y], …]}, {via: [x, y]}, …] or layer and points for one leg, from?: "U9.3", to?: "J6.3"|"via"|"zone", width?, any?}: your own path of legs with vias between them; it may end in a via. Its ends snap to the named pads. Angles within 0.5° of 45° become exact; others are refused with the knee that fixes them (any: true allows any angle). A power track keeps its class width, but one leg of 1 mm or less from or to a narrower pad of its net may neck to the pad\'s width.',
  "- pair {nets: [P, N], layer, center: [[x, y], …], from?: [P pad, N pad], to?: [P pad, N pad], width?, gap?}: two tracks offset from a center line at the class width and gap, entered from the pads at 45°.",
  '- connect {net, from: "U9.3"|{via: [x, y]}, to, layer?, through?: [[x, y], …], corridor?, width?}: one connection from a pad to a pad or to a via you placed, on one layer (the pads\' one shared copper layer when none is given), through optional points, inside a corridor of 0.3 to 5 mm (default 1.5). It never changes layer, places a via or touches other copper, and names the obstacles when it finds no path.',
  `- route_step ${withPlan ? "{step?} for a recorded step (the active one when none is named), or, when no step is recorded, " : ""}{nets: up to 16, layers?, viaBudget?}: Vesk's router draws every open connection of the step on the board as the operations before it in the call leave it (remove_copper first to draw a routed step again), shortest first, on the step's layers (nets without layers: on every copper layer, those of planes too), within its via budget (vias only where one fits on every layer, never in a small SMD pad), at 45° with no corner under 90°, at the class width and clearance, a layer's planned direction preferred. A connection with no path removes the step's own routes in its way, is drawn first, and they are drawn again. Draw by hand (track, pair, connect) only what it could not draw. It is written as one step with the KiCad readback and DRC, and what it could not draw is named with why and what is in the way.`,
  '- via {net, at: [x, y]|near: "U9.6", within?: up to 2, stub?, size?: {size, drill}}; stitch {net, along: {net, offset, pitch}|area: [[x, y], …] with pitch, size?}: stitching vias along a net or over an area, at most 200; illegal spots are skipped.',
  "- remove_copper {net?|group?, between?: [pad, pad], near?: ref, at?: [x, y] with r, box?: [x1, y1, x2, y2]}: copper by net or group, between two pads, or near a footprint (near alone: all copper that serves the part), or every track and via touching a circle or a box, on one net or all (zones stay). cleanup {net?|group?}.",
  `- extend {net, end?: [x, y], by}: an open track end (by default the net's one open end) moved along its segment by a length in mm, negative to shorten it${emWiring.make ? ", as em_tune proposes for an antenna's arm" : ""}. A longer end clears other copper and the edge.`,
].join("\n");
