// Decides what goes into the BOM and the placement list. A part that is missing from them without a word
// is paid for and waited for: every part that a fab would place is placed, left off with a
// reason, or named in a finding.

import { type FootprintInfo, norm180, norm360 } from "@gavrovesk/kicad/board";
import { boxOf, fabAttributes } from "@gavrovesk/kicad/geometry";
import { boxCorners, centreOf } from "@gavrovesk/protocol/box";
import { distributorPart, makerOf, mpnOf } from "@gavrovesk/protocol/fabs";
import { groupBy, sortedNames, unique } from "@gavrovesk/protocol/lists";
import { naturalOrder, plainOrder } from "@gavrovesk/protocol/order";
import type { LeftOffReason } from "@gavrovesk/protocol/orderfiles";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { round2, round4 } from "@gavrovesk/protocol/rounding";
import { plural } from "@gavrovesk/protocol/text";
import type { FabFinding, OrderFilesResult, PlacementShift, RotationUse } from "@gavrovesk/protocol/wire/fab";
import { sha256 } from "../../files.js";
import { isKikitFeature, panelCopies } from "../../panel/copies.js";
import { padBoxes } from "../../panel/facts.js";
import { type BoardPart, type BoughtPart, boardParts, isPartRef, leftOffFor, MISNAMED } from "../board.js";
import { type Fab, partNumber, sourcingNumber } from "../registry.js";
import { correctionFor, footprintName, PART_FIELD, type RotationRule } from "../rotations.js";
import { assemblyFindings, leftOffFindings, type PlacedPart, withoutReference } from "./findings.js";

export interface AssemblyInput {
  footprints: readonly FootprintInfo[];
  /** The board is a KiKit panel, on which every copy of a part is placed. */
  panel: boolean;
  leaveOff: ReadonlySet<string>;
  /** The first that fits counts. */
  rules: readonly RotationRule[];
  fab: Fab;
}

export interface AssemblyResult extends Pick<OrderFilesResult, "boards" | "leftOff" | "rotated" | "shifted"> {
  bom: BomLine[];
  cpl: PlacementRow[];
  findings: FabFinding[];
}

/** Its numbers are its first part's. */
export interface BomLine {
  /** Every value that its parts have. */
  comment: string;
  designators: string[];
  /** Every one that its parts have. */
  footprint: string;
  /** The number that the fab buys it by. */
  part: string;
  lcsc: string;
  mpn: string;
  manufacturer: string;
}

export interface PlacementRow {
  designator: string;
  /** In mm from the board's origin, y upwards, as in the Gerbers. */
  x: number;
  y: number;
  layer: "Top" | "Bottom";
  rotation: number;
  footprint: string;
  value: string;
}

export function assemblyFiles({ footprints, panel, leaveOff, rules, fab }: AssemblyInput): AssemblyResult {
  const copies = panel ? panelCopies(footprints) : null;
  const noNumber: LeftOffReason = `no ${sourcingNumber(fab)}`;
  const reasons = new Map<string, Set<LeftOffReason>>();
  const placed: PlacedPart[] = [];
  let nameless = 0;
  for (const footprint of footprints) {
    const { reference: ref, value, libId, properties } = footprint;
    const out = leftOffFor(footprint);
    if ((panel && isKikitFeature(footprint)) || (out !== MISNAMED && !isPartRef(ref))) continue;
    if (ref === "") {
      nameless++;
      continue;
    }
    const part = partNumber(properties, fab);
    const copy = copies?.copyOf.get(footprint);
    const why =
      (leaveOff.has(ref) && "on the leave-off list") ||
      out ||
      (part === "" && noNumber) ||
      (panel && !copy && "on no board copy");
    if (why) {
      reasons.set(ref, (reasons.get(ref) ?? new Set()).add(why));
      continue;
    }
    const name = footprintName(libId);
    const correction = correctionFor(properties, name, libId, rules, fab.outputs.rotations.fields);
    placed.push({
      footprint,
      ref,
      designator: copy ? `${ref}_${copy.index}` : ref,
      value,
      fields: properties,
      name,
      part,
      correction,
    });
  }

  const lines = byLine(placed, fab);
  const leftOff = [...reasons].map(([ref, whys]) => ({ ref, why: [...whys].join(", ") }));
  // Boards of KiCad 7 or earlier have none that can be read, which is told of the whole board.
  const areRead = footprints.some(({ reference }) => reference !== "");
  const unnamed = areRead ? withoutReference(nameless) : `unreadable on ${plural(nameless, "part")}`;
  if (nameless > 0) leftOff.push({ ref: unnamed, why: MISNAMED });
  const fieldsOf = new Map(footprints.map(({ reference, properties }) => [reference, properties]));
  const unnumbered = [...reasons].flatMap(([ref, whys]) =>
    whys.has(noNumber) ? { ref, fields: fieldsOf.get(ref)! } : [],
  );
  const parts = boardParts(footprints).filter(({ ref }) => !leaveOff.has(ref));
  return {
    bom: sortedBy(lines.map(bomLine), ({ designators }) => designators[0]!),
    cpl: sortedBy(
      placed.map((one) => placement(one, fab)),
      ({ designator }) => designator,
    ),
    boards: copies?.copies.length ?? 1,
    leftOff: sortedBy(leftOff, ({ ref }) => ref),
    rotated: sortedBy(rotationUses(placed), ({ footprint }) => footprint),
    shifted: sortedBy(placementShifts(placed, fab), ({ footprint }) => footprint),
    findings: [...assemblyFindings({ placed, lines, unnumbered }, fab), ...leftOffFindings(parts, fab)],
  };
}

/** Over all that order files take from the fields of parts. Parts of one reference count once, as on a panel. */
export function boughtSha(parts: readonly BoughtPart[], fab: Fab): string {
  const bought = parts.map(({ ref, fields }) => {
    const turns = fab.outputs.rotations.fields.map((name) => fields.get(name) ?? "");
    return JSON.stringify([
      ref,
      partNumber(fields, fab),
      distributorPart(fields, "LCSC"),
      mpnOf(fields),
      makerOf(fields),
      ...turns,
    ]);
  });
  return sha256([...new Set(bought)].sort(plainOrder).join("\n"));
}

/** Those that the fab would place, but could not buy. */
export const withoutNumber = (parts: readonly BoardPart[], fab: Fab): BoardPart[] =>
  parts.filter(({ fields, out }) => !out && partNumber(fields, fab) === "");

/**
 * KiCad's footprints of surface-mount parts have their origin in the body's middle, which pads at three sides don't
 * show.
 */
const bodyCentre = (footprint: FootprintInfo): Point =>
  fabAttributes(footprint).type === "smd" ? footprint.at : padCentre(footprint);

/** Where a machine puts the part: a footprint's origin is often its first pin. */
export function padCentre(footprint: FootprintInfo): Point {
  const corners = padBoxes(footprint).flatMap(({ box }) => boxCorners(box));
  return corners.length === 0 ? footprint.at : centreOf(boxOf(corners));
}

interface BoughtByNumber {
  part: string;
  fields: ReadonlyMap<string, string>;
}

/** The same MPN from two makers is two parts. */
export function byLine<Part extends BoughtByNumber>(parts: readonly Part[], fab: Fab): Part[][] {
  const makerIn = (fields: Part["fields"]) => (fab.sourcing.by === "mpn" ? makerOf(fields).toLowerCase() : "");
  return [...groupBy(parts, ({ part, fields }) => `${part}\n${makerIn(fields)}`).values()];
}

function bomLine(parts: readonly PlacedPart[]): BomLine {
  const { part, fields } = parts[0]!;
  const sorted = sortedBy([...parts], ({ designator }) => designator);
  return {
    comment: unique(sorted.map(({ value }) => value)).join(", "),
    designators: sorted.map(({ designator }) => designator),
    footprint: unique(sorted.map(({ name }) => name)).join(", "),
    part,
    lcsc: distributorPart(fields, "LCSC"),
    mpn: mpnOf(fields),
    manufacturer: makerOf(fields),
  };
}

const placeOf = (footprint: FootprintInfo, { outputs }: Fab): Point =>
  outputs.cpl.centres === "kicad" ? bodyCentre(footprint) : padCentre(footprint);

function placement({ footprint, designator, name, value, correction }: PlacedPart, fab: Fab): PlacementRow {
  const { angles } = fab.outputs.cpl;
  const [x, y] = placeOf(footprint, fab);
  const back = footprint.side === "back";
  const asKicad = angles === "kicad";
  const angle = round4((back && !asKicad ? 180 - footprint.angle : footprint.angle) + (correction?.degrees ?? 0));
  const rotation = round4(asKicad ? norm180(angle) : norm360(angle));
  // Adding 0 turns -0 into 0.
  return {
    designator,
    x: round4(x) + 0,
    y: round4(-y) + 0,
    layer: back ? "Bottom" : "Top",
    rotation: rotation + 0,
    footprint: name,
    value,
  };
}

function rotationUses(placed: readonly PlacedPart[]): RotationUse[] {
  const uses = new Map<string, RotationUse>();
  for (const { name, correction } of placed) {
    if (!correction) continue;
    const from = correction.from === PART_FIELD ? PART_FIELD : `${correction.from}: ${correction.label}`;
    const use = { footprint: name, degrees: correction.degrees, from };
    const key = JSON.stringify(use);
    uses.set(key, { ...use, count: (uses.get(key)?.count ?? 0) + 1 });
  }
  return [...uses.values()];
}

function placementShifts(placed: readonly PlacedPart[], fab: Fab): PlacementShift[] {
  // A panel's copies of a part differ by nanometres, which can decide how its distance is rounded.
  const once = [...groupBy(placed, ({ ref }) => ref).values()].map(([first]) => first!);
  const off = once
    .map(({ footprint, name, ref }) => ({
      name,
      ref,
      mm: round2(round4(distance(placeOf(footprint, fab), footprint.at))),
    }))
    .filter(({ mm }) => mm > 0);
  return [...groupBy(off, ({ name, mm }) => `${mm} ${name}`).values()].map((parts) => {
    const { name, mm } = parts[0]!;
    return { footprint: name, refs: sortedNames(new Set(parts.map(({ ref }) => ref))), mm };
  });
}

const sortedBy = <T>(list: T[], key: (item: T) => string): T[] => list.sort((a, b) => naturalOrder(key(a), key(b)));
