// Gathers the claimed nets into class rows, and gives each row its target, current, width and voltage.

import type { Brief } from "@gavrovesk/protocol/brief/document";
import type { Netlist, NetlistNet, NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import type { ClassKind } from "@gavrovesk/protocol/layout";
import type { ProposedClass } from "@gavrovesk/protocol/layout/status";
import { greatest, groupBy, unique } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { firstFew, toleranceText } from "@gavrovesk/protocol/text";
import { frequenciesIn, hertzText } from "../checks/radio.js";
import type { Lines } from "../finepitch.js";
import { widthBasis, widthForKind } from "../ipc.js";
import { balancedLines } from "../roles/match.js";
import { type Claim, claimNets } from "./claims.js";
import { briefCurrents, currentOfNets, type RailCurrent } from "./currents.js";
import { type ProposedGroup, proposeGroups } from "./groups.js";
import { interfaceOf, interfaceOfNets } from "./interfaces.js";
import { isAntenna, isRfPart, railVolts, slug } from "./names.js";
import type { NetPair } from "./pairs.js";

export interface ClassInput {
  netlist: Netlist;
  /** Each net's KiCad classes; the first counts. */
  kicadClasses?: ReadonlyMap<string, readonly string[]> | null;
  brief?: (Pick<Brief, "diagrams" | "functions"> & Partial<Pick<Brief, "requirements">>) | null;
  /** The rise that widths are sized for, in °C. */
  deltaT?: number;
  /** No class gets narrower tracks than this, in mm. */
  defaultWidth?: number;
  /** The track widths of the design's own KiCad classes, in mm; none gets a narrower one. */
  classWidths?: ReadonlyMap<string, number>;
  /** How the signals of KiCad's Default class are to be drawn; null where that class stays as it is. */
  linesFor?: (nets: readonly string[]) => (Lines & { why: string }) | null;
}

export type { ProposedClass };

export interface ClassProposal {
  classes: ProposedClass[];
  groups: ProposedGroup[];
  /** The nets that join at least two fitted pins; each is in one row. */
  nets: string[];
}

const KIND_ORDER: readonly ClassKind[] = [
  "ground",
  "power",
  "high-current",
  "high-voltage",
  "switching",
  "rf",
  "diff",
  "clock",
  "analog",
  "signal",
];
const MOST_EVIDENCE = 12;

export function proposeClasses(input: ClassInput): ClassProposal {
  const { netlist, kicadClasses, brief = null } = input;
  const parts = new Map(netlist.parts.map((part) => [part.ref, part]));
  const nets = netlist.nets
    .filter(({ nodes }) => nodes.filter(({ ref }) => !parts.get(ref)?.dnp).length >= 2)
    .sort((a, b) => naturalOrder(a.name, b.name));
  const { claims, pairs } = claimNets(nets, parts, kicadClasses);
  const currents = briefCurrents(brief, netlist);

  // A KiCad class may hold nets of several kinds, and be called as one of our rows is.
  const rowKey = ({ name }: NetlistNet) => {
    const { row, kicad, kind } = claims.get(name)!;
    return [row, kicad, kind].join("\n");
  };
  const classes = [...groupBy(nets, rowKey).values()].map((own) => {
    const row = rowOf(own, claims, pairs);
    if (row.kind === "rf" || row.kind === "diff") addTarget(row, own, netlist);
    if (row.kind === "rf") addFrequency(row, own, parts, brief?.requirements);
    if (row.kind === "power" || row.kind === "switching") {
      addCurrent(row, currents, input);
      const volts = row.nets.flatMap((net) => railVolts(net) ?? []);
      if (volts.length > 0) row.voltage = Math.max(row.voltage ?? 0, ...volts);
    }
    if (row.kind === "signal" && row.kicad === "Default") addLines(row, input);
    const dropped = row.evidence.splice(MOST_EVIDENCE).length;
    if (dropped > 0) row.evidence.push(`+${dropped} more`);
    return row;
  });
  tellApart(classes);
  shareWidths(classes);
  classes.sort((a, b) => KIND_ORDER.indexOf(a.kind) - KIND_ORDER.indexOf(b.kind) || naturalOrder(a.id, b.id));

  const signals = classes.filter(({ kind }) => ["signal", "clock", "analog"].includes(kind)).flatMap((row) => row.nets);
  return { classes, groups: proposeGroups(nets, parts, new Set(signals)), nets: nets.map(({ name }) => name) };
}

/** A row is of its first net's kind, and as sure as its least sure net. */
function rowOf(
  own: readonly NetlistNet[],
  claims: ReadonlyMap<string, Claim>,
  pairs: readonly NetPair[],
): ProposedClass {
  const nets = own.map(({ name }) => name);
  const told = nets.map((net) => claims.get(net)!);
  const { row, kind, kicad, isolated = false } = told[0]!;
  const holds = new Set(nets);
  return {
    // Only a KiCad class whose name starts with no letter has this prefix.
    id: kind === "rf" || kind === "diff" ? row.replace(/^class_/, `${kind}_`) : row,
    kind,
    kicad,
    nets,
    pairs: pairs.filter((pair) => pair.every((net) => holds.has(net))),
    current: null,
    voltage:
      greatest(
        told.flatMap(({ volts }) => volts ?? []),
        Number,
      ) ?? null,
    target: null,
    rate: null,
    width: null,
    clearance: null,
    via: null,
    isolated,
    confidence:
      (["low", "medium"] as const).find((level) => told.some((claim) => claim.confidence === level)) ?? "high",
    evidence: nets.map((net, i) => `${net}: ${told[i]!.why}`),
  };
}

/** Of rows with one id, that with the most nets keeps it; a ground only among its like. */
function tellApart(rows: readonly ProposedClass[]): void {
  const taken = new Set<string>();
  const isGround = ({ kind }: ProposedClass) => Number(kind === "ground");
  for (const row of rows.toSorted((a, b) => isGround(a) - isGround(b) || b.nets.length - a.nets.length)) {
    const { id, kind } = row;
    for (let n = 1; taken.has(row.id); n++) row.id = `${id.slice(0, 25)}_${slug(kind)}${n > 1 ? `_${n}` : ""}`;
    taken.add(row.id);
  }
}

/** Sizes a row by its greatest current, once that of each of its nets is known. */
function addCurrent(
  row: ProposedClass,
  currents: ReadonlyMap<string, RailCurrent>,
  { deltaT = 20, defaultWidth = 0.2, classWidths }: ClassInput,
): void {
  const most = currentOfNets(row.nets, currents);
  if (!most) return;
  const unknown = row.nets.filter((net) => !currentOfNets([net], currents));
  if (unknown.length > 0) {
    row.evidence.push(`${most.from}, but no current for ${firstFew(unknown, 3, ", ")}`);
    return;
  }
  const width = widthForKind(row.kind, most.amps, deltaT, defaultWidth);
  const own = classWidths?.get(row.kicad) ?? 0;
  row.current = most.amps;
  row.width = Math.max(width, own);
  const kept = own > width ? `; KiCad class ${row.kicad} keeps its ${own} mm` : "";
  const ipc = `IPC-2221 width for a rise of ${deltaT} °C, 1 oz outer`;
  const sizedBy = widthBasis(row.kind, most.amps, width, defaultWidth, ipc);
  row.evidence.push(`Current ${most.amps} A from ${most.from}; ${sizedBy}: ${width} mm${kept}`);
}

/** One row has them for all of the class: KiCad gives its values to every net that has none of its own. */
function addLines(row: ProposedClass, { linesFor }: ClassInput): void {
  const lines = linesFor?.(row.nets);
  if (!lines) return;
  const { why, ...own } = lines;
  Object.assign(row, own);
  row.evidence.unshift(why);
}

/** KiCad has one width for all rows that write the same class: that which the greatest current needs. */
function shareWidths(rows: readonly ProposedClass[]): void {
  for (const [kicad, own] of groupBy(rows, ({ kicad }) => kicad)) {
    const sized = own.filter(({ width }) => width !== null);
    if (kicad !== "Default") for (const row of sized) row.width = Math.max(...sized.map(({ width }) => width!));
  }
}

/** What a requirement calls a radio, whose frequencies are no clock's. */
const RADIO =
  /\b(?:antennas?|radio|wireless|RF|ISM|LoRa(?:WAN)?|Wi-?Fi|WLAN|Bluetooth|BLE|Zigbee|Thread|GNSS|GPS|LTE)\b/i;

/**
 * An antenna’s value or its footprint often tells its band, and else the Brief; what sits on its lines is judged at
 * that.
 */
function addFrequency(
  row: ProposedClass,
  nets: readonly NetlistNet[],
  parts: ReadonlyMap<string, NetlistPart>,
  requirements: Brief["requirements"] = [],
): void {
  if (row.rate !== null) return;
  const ends = unique(nets.flatMap(({ nodes }) => nodes.map(({ ref }) => parts.get(ref)))).filter(isRfPart);
  const byPart = ends.flatMap((part) => {
    const bands = [part!.value, part!.footprint].map(frequenciesIn).find(({ length }) => length > 0);
    return bands ? [{ from: part!.ref, bands }] : [];
  });
  const byBrief = requirements.flatMap(({ id, text }) => {
    const bands = RADIO.test(text) ? frequenciesIn(text) : [];
    return bands.length > 0 ? [{ from: id, bands }] : [];
  });
  const told = byPart.length > 0 ? byPart : byBrief;
  if (told.length === 0) return;
  row.rate = unique(told.flatMap(({ bands }) => bands.map(hertzText))).join(", ");
  row.evidence.push(`Frequency: ${row.rate}, as ${told.map(({ from }) => from).join(", ")} tells`);
}

/** The impedance in the name of a KiCad class: 90Ohm-diff_CSI, 100R. */
const NAMED_OHMS = /(?<![\d.])(\d{2,3})[ _]?(?:ohms?|Ω|Ω|R)(?![a-z])/i;

export const namedOhms = (kicadClass: string): number | null => Number(NAMED_OHMS.exec(kicadClass)?.[1]) || null;

function addTarget(row: ProposedClass, nets: readonly NetlistNet[], netlist: Netlist): void {
  const mode = row.kind === "rf" ? "single" : "diff";
  const ends = new Map(netlist.parts.map((part) => [part.ref, part]));
  const isFeed = mode === "single" && nets.some(({ nodes }) => nodes.some(({ ref }) => isAntenna(ends.get(ref))));
  const known = interfaceOfNets(nets, mode) ?? (isFeed ? interfaceOf([], ["ANT"], mode) : undefined);
  const own = namedOhms(row.kicad);
  if (own && own !== known?.ohms) {
    const tolerance = known?.tolerance ?? 0.1;
    row.target = { mode, ohms: own, tolerance };
    row.rate = known?.rate ?? null;
    row.evidence.push(`Target: ${own} Ω ${toleranceText(tolerance)}, as KiCad class ${row.kicad} is called`);
    return;
  }
  if (!known) {
    const isBalanced = mode === "diff" && nets.every(({ name }) => balancedLines(netlist).has(name));
    row.evidence.push(
      isBalanced
        ? "Target: none; it leads to a balun, as the chip's maker draws it"
        : "Target: the names tell none, and LW-104 asks for one",
    );
    return;
  }
  const { name, ohms, tolerance, controlled, rate } = known;
  row.target = { mode, ohms, tolerance };
  row.rate = rate;
  const only = controlled ? "" : " (not controlled on the board; reported only)";
  row.evidence.push(`Target: ${name} ${ohms} Ω ${toleranceText(tolerance)}${only}`);
}
