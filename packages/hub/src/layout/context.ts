// The facts that every layout rule is given, and what all phases ask of them. The rules run in the walk's thread, on
// facts that stay the same object for as long as the design's files stay the same.

import type { BoardFile } from "@gavrovesk/kicad/board";
import type { SchematicProject } from "@gavrovesk/kicad/schematic";
import type { Brief } from "@gavrovesk/protocol/brief/document";
import type { MaskCoat } from "@gavrovesk/protocol/impedance";
import type { CheckReport, Design, Netlist } from "@gavrovesk/protocol/kicad/reports";
import type { PartHealth } from "@gavrovesk/protocol/wire/library";
import { type Fab, fabOf, impedanceFab, LEGACY_FAB } from "../fab/registry.js";
import type { Kicad } from "../kicad/register.js";
import { type ProposedClass, proposeClasses } from "./classify.js";
import { signalLines } from "./finepitch.js";
import type { ClassRow, LayoutRecord } from "./model.js";
import { plannedClearance } from "./netclasses.js";
import type { PartAtPin, PlacedPart } from "./reasoned.js";
import type { BoardRules, NetSettings } from "./walk/project.js";

/** The facts of one design folder that layout checks and board edits work from. */
export interface LayoutFacts extends NetSettings {
  root: string;
  design: Design;
  /** That of the board's own version where there is one. */
  kicad: Kicad | null;
  netlist: Netlist | null;
  /**
   * With its nets as the schematic names them. Parsed when first asked for, which holds up everything else for a second
   * when the board is very large.
   */
  readonly board: BoardFile | null;
  /** SHA-256 of the board file. */
  boardSha: string | null;
  /** The KiCad version that wrote the board. */
  major: number | null;
  /** Absent when it can't be told. */
  fab?: Fab;
  /** Of the Default class, in mm. */
  defaults: { width: number; clearance: number };
  copperEdge: number | null;
  boardRules: BoardRules;
  /** Whether the board has custom rules that hold copper apart. */
  hasSpacingRules?: boolean;
  /** Parsed when first asked for. */
  readonly schematic: SchematicProject | null;
  /** Each net's classes, highest priority first. */
  kicadClasses: ReadonlyMap<string, readonly string[]> | null;
  /** Who told the classes: KiCad with the project loaded, or only its netlist. */
  classSource: "pcbnew" | "netlist" | null;
  checks: CheckReport | null;
  /** How the libraries have the design's parts. */
  health: readonly Pick<PartHealth, "ref" | "footprint">[] | null;
  brief: Brief | null;
  /** What parts turn to heat, in W, as far as the project's thermal cases tell. */
  watts?: ReadonlyMap<string, number>;
  /** Where parts were once put for a reason. */
  reasoned?: readonly PlacedPart[];
  /** Which were once put beside a pin, the latest last. */
  atPins?: readonly PartAtPin[];
  problems: string[];
}

/** The class rows that the design asks for, at the plan's temperature rise; none without a netlist. */
export function classProposal(
  facts: LayoutFacts,
  { settings: { deltaT } }: { settings: Pick<LayoutRecord["settings"], "deltaT"> },
): ProposedClass[] {
  const { netlist, kicadClasses, brief, defaults, classes } = facts;
  if (!netlist) return [];
  const widths = { defaultWidth: defaults.width, classWidths: classWidths(classes) };
  const linesFor = (nets: readonly string[]) => signalLines(facts, fabOfFacts(facts), nets);
  return proposeClasses({ netlist, kicadClasses, brief, deltaT, linesFor, ...widths }).classes;
}

/** The track widths that the project's net classes have. */
export const classWidths = (classes: LayoutFacts["classes"]): Map<string, number> =>
  new Map(
    classes.flatMap(({ name, track_width: width }) => (typeof width === "number" ? [[name, width] as const] : [])),
  );

/** The Default class's clearance, which all classes without one of their own have: the plan's may not be written yet. */
export const usualClearance = (
  { defaults }: Pick<LayoutFacts, "defaults">,
  layout: Pick<LayoutRecord, "classes">,
): number => plannedClearance(layout, "Default") ?? defaults.clearance;

/** A KiCad class's own clearance, once the plan is written; undefined where it goes by the Default class. */
function ownClearance(
  { classes }: Pick<LayoutFacts, "classes">,
  layout: Pick<LayoutRecord, "classes">,
  kicad: unknown,
): number | undefined {
  const written = classes.find(({ name }) => name === kicad)?.clearance;
  return plannedClearance(layout, kicad) ?? (typeof written === "number" ? written : undefined);
}

/** What a row's copper keeps from others', in mm. KiCad has one value for all rows that write the same class. */
export const rowClearance = (
  { clearance, kicad }: Pick<ClassRow, "clearance" | "kicad">,
  facts: Pick<LayoutFacts, "classes" | "defaults">,
  layout: Pick<LayoutRecord, "classes">,
): number => clearance ?? ownClearance(facts, layout, kicad) ?? usualClearance(facts, layout);

/** The same of each net: by its row of the plan, else by its class. */
export function clearanceOf(
  facts: Pick<LayoutFacts, "classes" | "assignments" | "kicadClasses" | "defaults" | "boardRules">,
  layout: Pick<LayoutRecord, "classes">,
): (net: string | null) => number {
  const { assignments, kicadClasses, boardRules } = facts;
  const least = boardRules.minClearance ?? 0;
  const usual = usualClearance(facts, layout);
  const rows = new Map(
    layout.classes.flatMap(({ nets, kicad, clearance }) => {
      const planned = clearance ?? plannedClearance(layout, kicad);
      return nets.map((net) => [net, planned] as const);
    }),
  );
  return (net) => {
    if (net === null) return least;
    const classes = [kicadClasses?.get(net) ?? assignments.get(net) ?? []].flat();
    const [own] = classes.flatMap((name) => ownClearance(facts, layout, name) ?? []);
    return Math.max(least, rows.get(net) ?? own ?? usual);
  };
}

/** The fab to check against: the project's, else that of a record that names none. */
export const fabOfFacts = ({ fab }: Pick<LayoutFacts, "fab">): Fab => fab ?? fabOf(LEGACY_FAB);

/** The solder mask that its lines are solved under. */
export const maskOfFacts = (facts: Pick<LayoutFacts, "fab">): MaskCoat => impedanceFab(fabOfFacts(facts))!.mask;

/** The parts that are not marked "do not populate". */
export const fittedRefs = ({ netlist }: Pick<LayoutFacts, "netlist">): Set<string> =>
  new Set(netlist?.parts.filter(({ dnp }) => !dnp).map(({ ref }) => ref));

/** Those that are. */
export const unfittedRefs = ({ netlist }: Pick<LayoutFacts, "netlist">): Set<string> =>
  new Set(netlist?.parts.filter(({ dnp }) => dnp).map(({ ref }) => ref));

export const possessive = (fab: Fab, apostrophe: "’" | "'" = "’"): string => `${fab.call}${apostrophe}s`;
