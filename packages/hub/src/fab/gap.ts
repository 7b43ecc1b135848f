// What is wrong with an order by the schematic. Order files go by the board, so a fab would mount the old part, or
// none, where the schematic was changed and the board not updated from it. The schematic may change, and change back,
// while the files stay what they are: so all of this is found anew whenever it is told.

import { itemName } from "@gavrovesk/protocol/kicad/libid";
import type { Netlist, NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { sortedNames } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { LeftOffReason } from "@gavrovesk/protocol/orderfiles";
import { partFlags, saysUnfitted } from "@gavrovesk/protocol/partvalue";
import type { FabFinding } from "@gavrovesk/protocol/wire/fab";
import { giveWay } from "../giveway.js";
import { numberRule, unbuyable, valueFindings, withoutNumber } from "./assembly.js";
import type { BoardPart } from "./board.js";
import type { GivenNumbers, NumberHolder } from "./numbers.js";
import { type Fab, partNumber, sourcingLabel } from "./registry.js";
import { asInfo, fewOf, firstOf, veskFinding } from "./rules.js";

const GAP_RULE = "F-footprints";

/** Its board editor refuses the update when it was opened by itself. */
export const IN_KICAD = "in KiCad (F8 in the board editor, opened from the project manager)";

const UPDATE = `update it from the schematic ${IN_KICAD}, then write them`;

export interface OrderedDesign {
  netlist: Pick<Netlist, "parts">;
  /** Of all the board's footprints. */
  refs: readonly string[];
  /** The parts of what is ordered, but for those on the leave-off list. */
  placed: readonly BoardPart[];
  fab: Fab;
  /** Bare boards are ordered. */
  bare: boolean;
  given(holder: NumberHolder): GivenNumbers;
}

export async function bySchematic(design: OrderedDesign): Promise<FabFinding[]> {
  const { netlist, refs, placed, fab, bare, given } = design;
  const values = await valueFindings(netlist.parts, placed, given, fab);
  await giveWay();
  return [
    ...notOnBoard(netlist, refs),
    ...behindSchematic(netlist, placed, fab, bare),
    ...(bare ? values.map(asInfo) : values),
  ];
}

/** The schematic's fitted parts that have no footprint among `refs`. */
function notOnBoard({ parts }: OrderedDesign["netlist"], refs: readonly string[]): FabFinding[] {
  const placed = new Set(refs);
  const wanted = parts.filter((part) => !isLeftOut(part) && !part.ref.startsWith("#"));
  const lacking = wanted.flatMap(({ ref }) => (placed.has(ref) ? [] : [ref])).sort(naturalOrder);
  if (lacking.length === 0) return [];
  // Up to KiCad 7 a board's references are texts, which are not read. Somebody may also have removed them all.
  if (refs.length > 0 && refs.every((ref) => ref === "")) {
    const text =
      "No part on the board has a reference that can be read, as on boards of KiCad 7 or earlier: the BOM and the placement file lack them all. Open it in KiCad and save it once. If they still have none there, update it from the schematic.";
    return [veskFinding(GAP_RULE, "outputs", "error", text, "Parts unreadable: save the board in KiCad once")];
  }
  const text = `In the schematic, not on the board (no footprint placed): ${firstOf(lacking, 20)}.`;
  // None comes to the board without one.
  const bare = new Set(wanted.flatMap(({ ref, footprint }) => (footprint === "" ? ref : [])));
  const unset = lacking.filter((ref) => bare.has(ref));
  const first =
    unset.length > 0
      ? `Choose footprints in the schematic first${unset.length < lacking.length ? ` for ${firstOf(unset, 20)}` : ""}. `
      : "";
  // Kept with the files, so that both the person and agents read it.
  const advice = `${first}Update the board from the schematic in KiCad, or have an agent sync it.`;
  return [veskFinding(GAP_RULE, "outputs", "error", `${text} ${advice}`, `Not on board: ${fewOf(lacking)}`)];
}

/** Of a bare board only the pads count. */
function behindSchematic(
  { parts }: OrderedDesign["netlist"],
  placed: readonly BoardPart[],
  fab: Fab,
  bare: boolean,
): FabFinding[] {
  const wanted = new Map(parts.map((part) => [part.ref, part]));
  const compared = [...new Map(placed.map((one) => [one.ref, one])).values()].map((one) => {
    const part = wanted.get(one.ref);
    const own = part ? partNumber(part.fields, fab) : "";
    const ordered = partNumber(one.fields, fab);
    return { ref: one.ref, part, own, ordered, isPlaced: !one.out, gaps: part ? gapsOf(part, one, own, ordered) : [] };
  });
  type Compared = (typeof compared)[number];
  const note = (
    isOne: (one: Compared) => boolean,
    told: (refs: string) => string,
    short: string,
    { named = ({ ref }: Compared) => ref, isError = (_: Compared): boolean => true } = {},
  ) => {
    const found = compared.filter(isOne).sort((a, b) => naturalOrder(a.ref, b.ref));
    if (found.length === 0) return [];
    const errors = found.filter(isError);
    // The texts name the first few.
    const sorted = [...errors, ...found.filter((one) => !errors.includes(one))];
    const refs = fewOf(sorted.map(({ ref }) => ref));
    const severity = errors.length > 0 ? "error" : "warning";
    return veskFinding(GAP_RULE, "outputs", severity, told(firstOf(sorted.map(named))), `${short}: ${refs}`);
  };
  const gapsIn = ({ gaps }: Compared) => gaps.filter(({ ofPads }) => ofPads || !bare);
  const changed = note(
    (one) => gapsIn(one).length > 0,
    (them) => `The schematic has other parts than the board: ${them}. Order files go by the board: ${UPDATE}.`,
    "Behind schematic, update the board in KiCad",
    {
      named: (one) =>
        `${one.ref} (${gapsIn(one)
          .map(({ text }) => text)
          .join("; ")})`,
      isError: (one) => gapsIn(one).some(({ ofOrder }) => ofOrder),
    },
  );
  if (bare) return [changed].flat();
  return [
    numbersBehind(parts, placed, fab),
    changed,
    onlyOnBoard(parts, placed, fab),
    note(
      ({ part, isPlaced, ordered }) => !part && isPlaced && ordered !== "" && parts.length > 0,
      (refs) =>
        `On the board, not in the schematic: ${refs}. They would be bought and mounted: remove them from the board, or put them on the leave-off list.`,
      "Not in the schematic",
    ),
  ].flat();
}

/** Of the parts that lack the fab's number only because the board wasn't updated since the schematic has it. */
export function numbersBehind(drawn: readonly NetlistPart[], placed: readonly BoardPart[], fab: Fab): FabFinding[] {
  const numbered = new Set(
    drawn.flatMap((part) => (isLeftOut(part) || partNumber(part.fields, fab) === "" ? [] : part.ref)),
  );
  const behind = withoutNumber(placed, fab).filter(({ ref }) => numbered.has(ref));
  if (behind.length === 0) return [];
  const [label, refs] = [sourcingLabel(fab), sortedNames(new Set(behind.map(({ ref }) => ref)))];
  const text = `The schematic has the ${label} of ${firstOf(refs)}, but the board doesn’t yet, and order files go by the board, so that they would be left off: ${UPDATE}.`;
  const short = `${label} not on the board yet, update it in KiCad: ${fewOf(refs)}`;
  return [{ ...veskFinding(GAP_RULE, "outputs", "error", text, short), refs }];
}

/** Those that lack it in the schematic, too, and are to be fitted. */
export function numberless(drawn: readonly NetlistPart[], placed: readonly BoardPart[], fab: Fab): BoardPart[] {
  const settled = settledIn(drawn, fab);
  return withoutNumber(placed, fab).filter(({ ref }) => !settled.has(ref));
}

/** The parts that need no number any more once the board is updated: they have one, or are not fitted. */
const settledIn = (drawn: readonly NetlistPart[], fab: Fab): ReadonlySet<string> =>
  new Set(drawn.flatMap((part) => (isLeftOut(part) || partNumber(part.fields, fab) !== "" ? part.ref : [])));

/** What was found wrong with order files by the board alone, without the numbers that only its update lacks. */
export const besideSchematic = (
  findings: readonly FabFinding[],
  { netlist, placed, fab, bare }: Pick<OrderedDesign, "netlist" | "placed" | "fab" | "bare">,
): FabFinding[] =>
  findings.flatMap((found) => {
    const { refs } = found;
    if (bare || !refs || found.rule !== numberRule(fab)) return found;
    const settled = settledIn(netlist.parts, fab);
    if (!refs.some((ref) => settled.has(ref))) return found;
    return unbuyable(
      placed.filter(({ ref }) => refs.includes(ref) && !settled.has(ref)),
      fab,
    );
  });

/** A number that only the board has may be left from another part. */
export function onlyOnBoard(drawn: readonly NetlistPart[], placed: readonly BoardPart[], fab: Fab): FabFinding[] {
  const unnumbered = new Set(
    drawn.flatMap((part) => (isLeftOut(part) || partNumber(part.fields, fab) !== "" ? [] : part.ref)),
  );
  const ordered = new Map(
    placed.flatMap(({ ref, fields, out }) => {
      const number = partNumber(fields, fab);
      return out || number === "" || !unnumbered.has(ref) ? [] : [[ref, number]];
    }),
  );
  if (ordered.size === 0) return [];
  const refs = sortedNames([...ordered.keys()]);
  const them = firstOf(refs.map((ref) => `${ref} (ordered as ${ordered.get(ref)})`));
  const text = `The schematic has no part number for ${them}. Order files have the board’s, which may be left from another part. Where it is right, take it into the schematic (“Update Schematic from PCB” in KiCad, with “Other fields”); else enter the right one there, and update the board from it.`;
  return [{ ...veskFinding(GAP_RULE, "outputs", "error", text, `Number only on the board: ${fewOf(refs)}`), refs }];
}

interface Gap {
  /** "1nF → 2.2nF": the board's, then the schematic's. */
  text: string;
  /** It shows on a bare board, too. */
  ofPads?: true;
  /** Something else is bought than the schematic says, or nothing. */
  ofOrder?: true;
}

const BY_SCHEMATIC: readonly (LeftOffReason | undefined)[] = [
  "DNP",
  "DNP by its value",
  "DNP by a field",
  "excluded from the BOM",
  "excluded from BOM and placement",
];

const isLeftOut = ({ dnp, excludeFromBom }: NetlistPart) => Boolean(dnp || excludeFromBom);

function gapsOf(part: NetlistPart, placed: BoardPart, own: string, ordered: string): Gap[] {
  const gaps: Gap[] = [];
  // Libraries are often named otherwise on another computer.
  if (part.footprint !== "" && itemName(part.footprint) !== itemName(placed.footprint))
    gaps.push({ text: `${itemName(placed.footprint)} → ${itemName(part.footprint)}`, ofPads: true });
  const isOut = BY_SCHEMATIC.includes(placed.out);
  if (isLeftOut(part)) {
    const marks = partFlags(part);
    const how = marks.dnp
      ? "“do not place”"
      : marks.excludeFromBom
        ? "excluded from the BOM"
        : saysUnfitted(part.value)
          ? part.value
          : "DNP";
    if (!placed.out) gaps.push({ text: `fitted → ${how}`, ...(ordered !== "" && { ofOrder: true }) });
  } else if (isOut) {
    if (own !== "") gaps.push({ text: `${placed.out} → fitted`, ofOrder: true });
  } else if (!placed.out && ordered !== "") {
    if (part.value !== placed.value) gaps.push({ text: `${placed.value} → ${part.value}` });
    if (own !== "" && own !== ordered) gaps.push({ text: `${ordered} → ${own}`, ofOrder: true });
  }
  return gaps;
}
