// What KiCad's tools tell of a design, as the hub reads it and the UI shows it. Paths are relative to the project's
// root with "/" between folders, lengths are millimetres, y grows downwards.

import type { Box } from "../box.js";
import { groupBy, sortedNames, unique } from "../lists.js";
import type { SymbolPart, Unfitted } from "../partvalue.js";
import { firstFew, plural } from "../text.js";

/** A KiCad design: three files with one stem. */
export interface Design {
  pro: string;
  pcb: string | null;
  sch: string | null;
}

export type Severity = "error" | "warning" | "info" | "exclusion";

export interface FindingItem {
  description: string;
  uuid: string | null;
  x: number | null;
  y: number | null;
  /** The net that a power symbol names, where this is its pin. */
  supply?: string;
}

/** One result of KiCad's electrical or design rules check. */
export interface Finding {
  source: "erc" | "drc" | "unconnected" | "parity";
  severity: Severity;
  /** KiCad's code of the rule, such as "clearance". */
  type: string;
  description: string;
  excluded: boolean;
  /** The file that it lies in; null when its sheet can't be found. */
  file: string | null;
  items: FindingItem[];
  /** The part whose own pad this is about, where the part is made for the board's edge and the pad belongs there. */
  edgePart?: string;
}

/** Whether a finding counts: nobody excluded it. */
export const isLive = ({ excluded, severity }: Finding): boolean => !excluded && severity !== "exclusion";

export const isDrcError = (finding: Finding): boolean =>
  isLive(finding) && finding.source === "drc" && finding.severity === "error";

/** DRC errors and connections not yet made; what somebody excluded does not count. */
export function countFaults(findings: readonly Finding[]): { drc: number; open: number } {
  return {
    drc: findings.filter(isDrcError).length,
    open: findings.filter((finding) => isLive(finding) && finding.source === "unconnected").length,
  };
}

/** DRC errors that some parts bring with them, wherever they stand. */
export interface PartErrors {
  count: number;
  /** Follows "9 errors, 4 of them ". */
  text: string;
  /** Follows "4 for ". */
  short: string;
  /** The design is as it should be. */
  isMeant: boolean;
}

/** Whether an item of a part is neither the whole of it nor a pad. */
export const isDrawn = ({ description }: FindingItem): boolean => !/^Footprint|\bpad\b/i.test(description);

const COPPER_RULES: ReadonlySet<string> = new Set(["clearance", "shorting_items"]);

/**
 * Those between the copper that a footprint draws, as a printed antenna's, and its own pad: KiCad takes it for a piece
 * of no net. Where it touches pads of two nets, it may well be a short. A track that runs into it can end earlier.
 */
function drawnCopperRefs(findings: readonly Finding[]): string[] {
  const drawnOf = ({ items }: Finding) => items.filter(isDrawn).flatMap((item) => partIn(item) ?? [])[0];
  const own = groupBy(
    findings.filter(
      (finding) =>
        isDrcError(finding) && COPPER_RULES.has(finding.type) && unique(finding.items.map(partIn)).length === 1,
    ),
    drawnOf,
  );
  const netsOf = ({ items }: Finding) =>
    items.flatMap((item) => netIn(item) ?? []).filter((net) => !/^$|^<.*>$/.test(net));
  return [...own].flatMap(([ref, errors]) =>
    ref !== undefined && unique(errors.flatMap(netsOf)).length === 1 ? errors.map(() => ref) : [],
  );
}

const HOLE_RULES: ReadonlySet<string> = new Set([
  "hole_clearance",
  "hole_to_hole",
  "annular_width",
  "drill_out_of_range",
]);

/**
 * Those of a pad without a net that lies on other pads of its part, as a transistor's thermal pad on the drain's: they
 * are one piece of metal. Where such pads touch, their openings in the solder mask do so too.
 */
function netlessPadErrors(findings: readonly Finding[]): { errors: Set<Finding>; pads: string[] } {
  const padOf = ({ items }: Finding) => {
    const pads = items.flatMap((item) => {
      const [, number] = /\bpad (\S+) \[/i.exec(item.description) ?? [];
      return number === undefined ? [] : { name: `${partIn(item)}.${number}`, ref: partIn(item), net: netIn(item) };
    });
    const [own, ...others] = pads.filter(({ net }) => net === "<no net>");
    const isPair = pads.length === 2 && pads[0]!.ref === pads[1]!.ref && others.length === 0;
    return isPair ? own?.name : undefined;
  };
  const lying = new Set(
    findings.flatMap((finding) =>
      finding.type === "clearance" && /\bactual 0\.0+ mm/.test(finding.description) ? (padOf(finding) ?? []) : [],
    ),
  );
  const errors = findings.filter((finding) => isDrcError(finding) && lying.has(padOf(finding) ?? ""));
  return { errors: new Set(errors), pads: sortedNames(errors.flatMap((error) => padOf(error) ?? [])) };
}

/** Each kind of them, all told apart: pads that belong at the edge, and what footprints’ own holes, pads or copper break. */
export function partErrors(findings: readonly Finding[]): PartErrors[] {
  const netless = netlessPadErrors(findings);
  const within = (isOf: (type: string, items: readonly FindingItem[]) => boolean) =>
    findings.flatMap((finding) => {
      if (netless.errors.has(finding)) return [];
      const [ref, ...others] = unique(finding.items.map(partIn));
      return ref && others.length === 0 && isDrcError(finding) && isOf(finding.type, finding.items) ? ref : [];
    });
  const atEdge = findings.flatMap((finding) => (isDrcError(finding) ? (finding.edgePart ?? []) : []));
  const holes = within((type) => HOLE_RULES.has(type));
  const pads = within((type, items) => type === "clearance" && !items.some(isDrawn));
  const drawn = drawnCopperRefs(findings);
  const named = (refs: readonly string[]) => firstFew(sortedNames(refs), 4, ", ");
  const all: PartErrors[] = [
    {
      count: atEdge.length,
      text: `about pads of ${named(atEdge)}, at the board’s edge by design`,
      short: `${named(atEdge)}’s edge pads`,
      isMeant: true,
    },
    {
      count: holes.length,
      text: `within ${named(holes)}, as the footprint is drawn: where the fab makes such holes, allow them in KiCad (Board Setup › Constraints)`,
      short: `${named(holes)}’s own holes`,
      isMeant: false,
    },
    {
      count: netless.errors.size,
      text: `where a pad without a net lies on others of its part (${named(netless.pads)}), one piece of metal with them: take a symbol that has this pin and connect it like theirs, or a footprint that numbers the pad like theirs`,
      short: `${named(netless.pads)} without a net`,
      isMeant: false,
    },
    {
      count: pads.length,
      text: `between two pads of the same part (${named(pads)}), wherever it stands: take a footprint with its pads farther apart, or record less clearance for their nets where that is enough`,
      short: `${named(pads)}’s close pads`,
      isMeant: false,
    },
    {
      count: drawn.length,
      text: `between ${named(drawn)}’s own copper and its pad, as the footprint draws it: they can be excluded in KiCad`,
      short: `${named(drawn)}’s own copper`,
      isMeant: true,
    },
  ];
  return all.filter(({ count }) => count > 0);
}

/** Follows "9 errors, "; empty where there are none. */
export const partErrorsText = (errors: readonly PartErrors[]): string =>
  errors.map(({ count, text }) => `${count} of them ${text}`).join("; ");

/** How many of a type the DRC of KiCad 9 and 10 lists at most. */
const mostListed = (type: string): number => (type === "clearance" || type === "unconnected_items" ? 499 : 199);

/** The types of which KiCad's DRC lists no more, so that it may have found others. */
export function fullTypes(listed: readonly { type: string; source?: Finding["source"] }[]): string[] {
  const types = groupBy(
    listed.filter(({ source }) => source !== "erc"),
    ({ type }) => type,
  );
  return [...types].flatMap(([type, { length }]) => (length >= mostListed(type) ? type : []));
}

/** What a count of findings misses, where the list of some types was full; empty where none was. */
export function beyondListText(listed: Parameters<typeof fullTypes>[0]): string {
  const types = fullTypes(listed);
  return types.length > 0 ? `KiCad’s DRC lists only so many of a type: there may be more of ${types.join(", ")}.` : "";
}

/** What nobody knows of a change, where the list of some types was full before or after it. */
export const fullListsText = (types: readonly string[]): string =>
  `KiCad’s DRC list was full for ${types.join(", ")} (it holds only so many of a type), so it can’t tell whether this added more.`;

/** How far round a change KiCad's DRC looks on a large board, in mm. No rule of a usual one asks for more distance. */
export const AROUND = 10;

/** What nobody knows where it has looked no farther. */
export const lookedAround = (what: string): string =>
  `KiCad’s DRC looked only within ${AROUND} mm of ${what}: the whole board would take it many minutes. Run it on the whole before you order.`;

/**
 * The net of a pin for which its part's footprint has no pad, empty for a pin without a net; undefined for all else
 * that was found. KiCad writes "No pad found for pin M1 (GND) in schematic".
 */
export const netWithoutPad = ({ description }: Pick<Finding, "description">): string | undefined => {
  const [found, net = ""] = /^No pad found for pin \S+(?: \((.+)\))? in schematic/.exec(description) ?? [];
  return found === undefined ? undefined : net;
};

/**
 * The part that an item of the DRC belongs to, none for a panel's own holes and marks. KiCad writes "Footprint C1" and
 * "Pad 2 [GND] of BDM_PORT101 on F.Cu".
 */
export const partIn = ({ description }: Pick<FindingItem, "description">): string | undefined =>
  /(?:^Footprint| of) ((?!KiKit_)[A-Za-z][\w-]*\d)(?= on |$)/.exec(description)?.[1];

/** The net of an item of the DRC, "Track [/D[0]] on F.Cu, length 3 mm" for one. */
export const netIn = ({ description }: Pick<FindingItem, "description">): string | undefined =>
  /\[(.*?)\](?=[\s,]|$)/.exec(description)?.[1];

/** "3 connections open: GND, VCC", by the net of each. */
export const openedText = (nets: readonly string[]): string =>
  `${plural(nets.length, "connection")} open: ${firstFew(sortedNames(nets), 4, ", ")}`;

/** What KiCad places at its first point: that of an edge or a zone may lie farther off than a track's. */
const BEGIN_AFAR = [/^(?:Zone|Rule Area|Track)\b|\bEdge\.Cuts\b/, /^(?:Zone|Rule Area)\b|\bEdge\.Cuts\b/];

/**
 * Where to look for a finding: at the first item of a part, else at the first that has a place of its
 * own, as a via. An edge, a zone or a track often stands before it, and its place is its first point,
 * which may lie far from what is wrong.
 */
export function findingPlace(
  items: readonly Pick<FindingItem, "description" | "x" | "y">[],
): { x: number; y: number } | undefined {
  const placed = items.flatMap((item) =>
    item.x === null || item.y === null ? [] : [{ ...item, x: item.x, y: item.y }],
  );
  const near = BEGIN_AFAR.flatMap((afar) => placed.find(({ description }) => !afar.test(description)) ?? []);
  const { x, y } = placed.find(partIn) ?? near[0] ?? placed[0] ?? {};
  return x === undefined || y === undefined ? undefined : { x, y };
}

/** By check, rule and severity, errors first and then the rarest: what every part has must not crowd out the others. */
export function findingKinds(findings: readonly Finding[]): Finding[][] {
  const kinds = groupBy(findings, ({ source, type, severity }) => `${source} ${type} ${severity}`);
  const isError = ([first]: readonly Finding[]) => Number(first!.severity === "error");
  return [...kinds.values()].sort((a, b) => isError(b) - isError(a) || a.length - b.length);
}

/** A check that did not run, and why in a sentence. */
export interface CheckProblem {
  check: "erc" | "drc";
  text: string;
  /** The KiCad that could read the file, when this one is too old for it. */
  needs?: string;
}

export interface CheckReport {
  findings: Finding[];
  problems: CheckProblem[];
}

/** One check's answer, and when it began. */
export interface CheckRun extends CheckReport {
  ranAt: number;
  /** A hash of all that KiCad read for it; none where a file was saved meanwhile. */
  key?: string;
  /** The version of the KiCad that ran it. */
  kicad?: string;
  /** How many of the DRC's errors are about zone fills that are older than what lies in them. */
  oldFills?: number;
}

/** Null for a check that has not run. */
export interface CheckRuns {
  erc: CheckRun | null;
  drc: CheckRun | null;
}

export const problemTexts = (problems: readonly CheckProblem[]): string => problems.map(({ text }) => text).join(" ");

/** One reference of the bill of materials. */
export interface BomRow {
  ref: string;
  value: string;
  footprint: string;
  /** Its symbol's name, without the library's. */
  symbol?: string;
  mpn: string;
  manufacturer: string;
  dnp: boolean;
  /** Part numbers by distributor id. */
  suppliers: Record<string, string>;
}

export interface NetlistPart extends Unfitted {
  ref: string;
  value: string;
  footprint: string;
  /** The schematic file that it is drawn in. */
  sheet: string | null;
  /** Without those that are empty. */
  fields: Record<string, string>;
  emptyFields?: string[];
  /** The symbol's library and name, "Device:R". */
  lib?: string;
  /** With which the references of its symbol begin, whatever this one's does: "D" for an LED. */
  prefix?: string;
  /** Where its symbol comes with part numbers. */
  symbol?: SymbolPart;
  excludeFromBom?: true;
  /** The uuids from the root sheet down to the symbol. */
  path?: string;
  /** The same for the symbols of its further units; a board may be linked to any of them. */
  unitPaths?: string[];
  /** The sheet's names, such as "/Power/". */
  sheetName?: string;
  sheetFile?: string;
}

/** Of all its units. */
export const pathsOf = ({ path, unitPaths = [] }: NetlistPart): string[] => (path ? [path, ...unitPaths] : []);

/** Its reference and value are followed as such, and what class a part is in the board doesn't keep as a field. */
const NO_BOARD_FIELDS = new Set(["Reference", "Value", "Component Class"]);

/** The fields that a footprint has from its part, the empty ones too: KiCad 10 misses them there. */
export const boardFields = ({ fields, emptyFields = [] }: NetlistPart): Map<string, string> =>
  new Map(
    [...Object.entries(fields), ...emptyFields.map((name): [string, string] => [name, ""])].filter(
      ([name]) => !NO_BOARD_FIELDS.has(name),
    ),
  );

export interface NetlistNode {
  ref: string;
  pin: string;
  /** The pin's function. */
  fn: string | null;
  /** The pin's electrical type as KiCad writes it, such as "power_in". */
  type: string | null;
  /** The schematic file that the pin's unit is drawn in, where that is not its part's. */
  sheet?: string;
}

export interface NetlistNet {
  name: string;
  netClass: string | null;
  /** A power symbol on a sheet has the net's name. */
  supply?: true;
  nodes: NetlistNode[];
}

export interface Netlist {
  parts: NetlistPart[];
  nets: NetlistNet[];
  /** The schematic's parts that KiCad leaves out. */
  undrawn?: UndrawnPart[];
}

/** A part whose sheet lacks the library symbol: KiCad's editor shows "??" for it. */
export interface UndrawnPart {
  ref: string;
  lib: string;
}

/** Null where nothing is left out. */
export function undrawnText(parts: readonly UndrawnPart[] = []): string | null {
  if (parts.length === 0) return null;
  const [those, symbols] = parts.length === 1 ? ["it", "symbol"] : ["them", "symbols"];
  const refs = firstFew(
    parts.map(({ ref }) => ref),
    8,
    ", ",
  );
  const libs = firstFew(unique(parts.map(({ lib }) => lib)), 4, ", ");
  return `The schematic lacks the ${symbols} of ${refs} (${libs}), so KiCad leaves ${those} out of its netlist and ERC. ${UNDRAWN_REMEDY}`;
}

export const UNDRAWN_REMEDY = "Add the library in KiCad, then use Tools › Update Symbols from Library there.";

export interface PlotLabel {
  text: string;
  kind: "power" | "global" | "hierarchical" | "local";
  net: string | null;
  box: Box;
}

/** One use of a sheet, and what lies where on it. */
export interface PlotPage {
  /** "/" for the root, else the names from the root down: "/Power/". */
  path: string;
  name: string;
  file: string;
  symbols: { ref: string; value: string; box: Box }[];
  labels: PlotLabel[];
  sheets: { name: string; path: string; box: Box }[];
}

export interface SchematicPlot {
  kind: "schematic";
  /** Changes with the content that is plotted. */
  key: string;
  pages: PlotPage[];
}

export interface PlotView {
  id: string;
  label: string;
  layers: string[];
}

export interface PlotTrack {
  net: string;
  layer: string;
  width: number;
  points: [number, number][];
}

export interface BoardPlot {
  kind: "board";
  key: string;
  outline: Box | null;
  views: PlotView[];
  footprints: { ref: string; value: string; side: "front" | "back"; box: Box }[];
  pads: { ref: string; pad: string; net: string; box: Box }[];
  tracks: PlotTrack[];
}

export type PlotInfo = SchematicPlot | BoardPlot;
