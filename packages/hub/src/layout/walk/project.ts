// What the layout's checks read of a project file and of a board's head.

import { posix } from "node:path";
import type { BoardFile } from "@gavrovesk/kicad/board";
import { atomsOf, child } from "@gavrovesk/kicad/cst";
import { formatMajor } from "@gavrovesk/kicad/geometry";
import { SchematicProject } from "@gavrovesk/kicad/schematic";
import { FORMATS } from "@gavrovesk/kicad/versions";
import { isRecord } from "@gavrovesk/protocol/json";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { rule } from "../rules.js";

/** A net class as the project file has it; lengths are mm. */
export interface ProjectClass {
  name: string;
  [key: string]: unknown;
}

export interface NetSettings {
  classes: ProjectClass[];
  /** As KiCad writes them. */
  patterns: unknown[];
  /** By net name: a class name or, since KiCad 9, a list of them. */
  assignments: ReadonlyMap<string, unknown>;
}

/** The value at a path of keys; undefined where there is none. */
function at(value: unknown, ...keys: string[]): unknown {
  let found = value;
  for (const key of keys) found = isRecord(found) && Object.hasOwn(found, key) ? found[key] : undefined;
  return found;
}

/** The net classes of a parsed project file; none of a value that is no project. */
export function netSettings(project: unknown): NetSettings {
  const settings = at(project, "net_settings");
  const classes = at(settings, "classes");
  const patterns = at(settings, "netclass_patterns");
  const assignments = at(settings, "netclass_assignments");
  return {
    classes: Array.isArray(classes)
      ? classes.filter((each): each is ProjectClass => isRecord(each) && typeof each.name === "string")
      : [],
    patterns: Array.isArray(patterns) ? patterns : [],
    assignments: new Map(isRecord(assignments) ? Object.entries(assignments) : []),
  };
}

/** The project's classes that are given to some net, by name or by a pattern: templates bring others along. */
export function givenClasses(project: unknown): string[] {
  const { classes, patterns, assignments } = netSettings(project);
  const given = new Set([...assignments.values(), ...patterns.map((pattern) => at(pattern, "netclass"))].flat());
  return classes.flatMap(({ name }) => (given.has(name) ? name : []));
}

function boardRule(project: unknown, rule: string): number | null {
  const value = at(project, "board", "design_settings", "rules", rule);
  return typeof value === "number" && Number.isFinite(value) ? value : null;
}

/** How far copper keeps off the board's edge, in mm; null for a project without the rule. */
export const copperEdgeRule = (project: unknown): number | null => boardRule(project, "min_copper_edge_clearance");

/** The least that the board's copper may have, in mm. */
export interface BoardRules {
  minClearance: number | null;
  minTrack: number | null;
  /** The smallest clearance of a net class, where one has any. */
  classClearance?: number;
  /** From copper to the board's edge and to a hole; KiCad's own defaults for a project without the rules. */
  edge: number;
  hole: number;
  via: ViaRules;
}

/** The least that the board's vias may have, in mm: across, as their drill, and as the ring around that. */
export interface ViaRules {
  size: number;
  drill: number;
  ring: number;
}

export function boardRules(project: unknown): BoardRules {
  const clearances = netSettings(project).classes.flatMap(({ clearance }) =>
    typeof clearance === "number" ? [clearance] : [],
  );
  return {
    minClearance: boardRule(project, "min_clearance"),
    minTrack: boardRule(project, "min_track_width"),
    edge: copperEdgeRule(project) ?? 0.5,
    hole: boardRule(project, "min_hole_clearance") ?? 0.25,
    via: viaRules(project),
    ...(clearances.length > 0 && { classClearance: Math.min(...clearances) }),
  };
}

const viaRules = (project: unknown): ViaRules => ({
  size: boardRule(project, "min_via_diameter") ?? 0,
  drill: boardRule(project, "min_through_hole_diameter") ?? 0,
  ring: boardRule(project, "min_via_annular_width") ?? 0,
});

/** How far the walls of two holes keep apart, in mm. */
export const holeToHoleRule = (project: unknown): number | null => boardRule(project, "min_hole_to_hole");

/**
 * The major version of the KiCad that a board is for: what the builds before KiCad 10 ("9.99") wrote, KiCad 9 can't
 * open.
 */
export function boardMajor({ version, root }: BoardFile): number {
  const generator = atomsOf(child(root, "generator_version"))[0] ?? null;
  const least = version > FORMATS.board[9] ? 10 : formatMajor(version, null);
  return Math.max(formatMajor(version, generator), least);
}

export interface BoardFormat {
  /** The major version of the board's KiCad. */
  kicad: string | null;
  /** Whether boards of that version are written; true without a board. */
  writable: boolean;
}

export const formatOf = (major: number | null): BoardFormat => ({
  kicad: major === null ? null : String(major),
  writable: major === null || rule("LW-004").params.writes.includes(major),
});

/** The whole schematic from its sheets' texts; null when it can't be read. */
export function readSchematic(
  { design: { pro, sch }, variables }: { design: Design; variables: ReadonlyMap<string, string> },
  texts: ReadonlyMap<string, string>,
): SchematicProject | null {
  if (sch === null) return null;
  try {
    return new SchematicProject(posix.basename(pro, ".kicad_pro"), sch, texts, variables);
  } catch {
    return null;
  }
}
