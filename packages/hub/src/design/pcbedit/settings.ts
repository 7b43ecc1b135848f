// How a net's copper is drawn: by its row of the layout plan, else by its KiCad class, else by the Default class. A
// class may ask for less than the board's own minimums, and then those hold, as in KiCad's router and its DRC.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { HOLE_TO_HOLE, type ViaSize } from "@gavrovesk/kicad/route";
import { otherHalf, POWER_CLASS } from "@gavrovesk/protocol/kicad/nets";
import { greatest } from "@gavrovesk/protocol/lists";
import { round3 } from "@gavrovesk/protocol/rounding";
import { isSupply, suppliesAcross } from "../../layout/acrossparts.js";
import { CARRYING } from "../../layout/ipc.js";
import type { LayoutRecord } from "../../layout/model.js";
import { parse } from "../../layout/netclasses.js";
import { boardRules, holeToHoleRule, netSettings, type ProjectClass } from "../../layout/walk/project.js";
import type { CopperSettings, NetGeometry } from "../copper/types.js";

/** Each net's classes as KiCad resolves them, patterns included; the one of the highest priority first. */
export type KicadClasses = ReadonlyMap<string, readonly string[]>;

/**
 * `project` is the project file's text; one that can't be read counts as none. By the board a supply that no row lists
 * is known as wide as what it feeds, or is fed by: a new one may have its class from a pattern that is meant for others.
 */
export function copperSettings(
  layout: LayoutRecord,
  project: string | null,
  kicadClasses?: KicadClasses | null,
  board?: BoardFile | null,
): CopperSettings {
  const settings = readProject(project);
  const { classes, assignments } = netSettings(settings);
  const defaults = classes.find(({ name }) => name === "Default");
  const usualVia = layout.layers?.vias[0];
  const { minClearance, minTrack, edge, hole, via: least } = boardRules(settings);
  const allowed = (via: ViaSize): ViaSize => {
    const drill = Math.max(via.drill, least.drill);
    return { size: Math.max(via.size, least.size, round3(drill + 2 * least.ring)), drill };
  };

  const givenTo = (net: string | null): unknown[] =>
    net === null ? [] : [kicadClasses?.get(net) ?? assignments.get(net) ?? []].flat();
  const classOf = (net: string | null, named: string | undefined): ProjectClass | undefined => {
    // KiCad fills from Default what a net's classes leave open, and doesn't always name it with them
    const names =
      named === undefined
        ? [...givenTo(net), "Default"]
        : // by the person's patterns a net may be in other classes, too
          [named, ...givenTo(net).filter((name) => name !== "Default")];
    const own = names.flatMap((name) => classes.find((each) => each.name === name) ?? []);
    // of several classes, the first that sets a value gives it
    const values = own.reverse().flatMap((each) => Object.entries(each).filter(([, value]) => value !== null));
    return own.length > 0 ? (Object.fromEntries(values) as ProjectClass) : defaults;
  };
  const ownGeometry = (net: string | null): NetGeometry => {
    const row = layout.classes.find(({ nets }) => net !== null && nets.includes(net)) ?? null;
    const own = classOf(net, row?.kicad || undefined);
    const length = (key: string, usual: number) => mm(own, key) ?? mm(defaults, key) ?? usual;
    // KiCad's DRC goes by the class as the project has it, until the table is written there.
    const clearance = Math.max(row?.clearance ?? 0, length("clearance", 0.2), minClearance ?? 0);
    const planned =
      row?.pair ?? both(mm(own, "diff_pair_width"), mm(own, "diff_pair_gap"), (width, gap) => ({ width, gap })) ?? null;
    const pair = planned && { ...planned, width: Math.max(planned.width, minTrack ?? 0) };
    const other = net === null ? null : otherHalf(net);
    return {
      kind: row?.kind ?? null,
      row,
      width: Math.max(row?.width ?? length("track_width", 0.2), minTrack ?? 0),
      clearance,
      via: allowed(
        row?.via ??
          both(mm(own, "via_diameter"), mm(own, "via_drill"), (size, drill) => ({ size, drill })) ??
          (usualVia && { size: usualVia.size, drill: usualVia.drill }) ?? {
            size: mm(defaults, "via_diameter") ?? 0.6,
            drill: mm(defaults, "via_drill") ?? 0.3,
          },
      ),
      pair,
      // KiCad takes a pair's gap for the clearance between its two nets, down to the board's own.
      ...(other !== null &&
        pair !== null &&
        pair.gap < clearance && { coupled: { net: other, clearance: Math.max(pair.gap, minClearance ?? 0) } }),
      controlled: Boolean(row?.target),
    };
  };

  const own = kept(ownGeometry);
  const tellsWidth = (net: string): boolean => {
    const { row, width } = own(net);
    if (row) return CARRYING.includes(row.kind) && !row.target;
    return width > own(null).width && isSupply(board!, net);
  };
  const geometryOf = (net: string | null): NetGeometry => {
    const geometry = own(net);
    if (!board || net === null || geometry.row || givenTo(net).some((name) => POWER_CLASS.test(`${name}`)))
      return geometry;
    const like = greatest(suppliesAcross(board, net, tellsWidth), (other) => own(other).width);
    if (like === undefined || own(like).width <= geometry.width) return geometry;
    const { row, width, via, clearance } = own(like);
    // Behind the coil at a switch node there is a steady supply.
    const kind = row?.kind === "switching" ? "power" : row?.kind;
    return {
      ...{ ...geometry, width, via, like, clearance: Math.max(geometry.clearance, clearance) },
      ...(row && kind && { kind, row: { ...row, kind } }),
    };
  };

  return {
    geometry: kept(geometryOf),
    edge,
    hole,
    holeToHole: holeToHoleRule(settings) ?? HOLE_TO_HOLE,
    minWidth: minTrack ?? 0.1,
    layout,
  };
}

function kept<Key, Value>(make: (key: Key) => Value): (key: Key) => Value {
  const known = new Map<Key, Value>();
  return (key) => {
    if (!known.has(key)) known.set(key, make(key));
    return known.get(key)!;
  };
}

/** A project file's text as its values; one that can't be read counts as none. */
export function readProject(project: string | null): unknown {
  try {
    return project === null ? null : parse(project);
  } catch {
    return null;
  }
}

function mm(from: ProjectClass | undefined, key: string): number | undefined {
  const value = from?.[key];
  return typeof value === "number" ? value : undefined;
}

const both = <T>(a: number | undefined, b: number | undefined, make: (a: number, b: number) => T): T | undefined =>
  a === undefined || b === undefined ? undefined : make(a, b);
