// What a board says about its manufacture: its stackup, and the parts that a fab would place.

import { type BoardFile, copperLayers, type FootprintInfo } from "@gavrovesk/kicad/board";
import { child, childrenOf, firstOf, glance } from "@gavrovesk/kicad/cst";
import { withFields } from "@gavrovesk/kicad/fieldtexts";
import { boardOutline, fabAttributes, footprintChords, isVia, viaAsks, viaSpan } from "@gavrovesk/kicad/geometry";
import { hiddenReferences } from "@gavrovesk/kicad/silkscreen";
import { readStackup } from "@gavrovesk/kicad/stackup";
import { DISTRIBUTORS, distributorPart, mpnOf } from "@gavrovesk/protocol/fabs";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { groupBy, unique } from "@gavrovesk/protocol/lists";
import type { LeftOffReason } from "@gavrovesk/protocol/orderfiles";
import { saysUnfitted } from "@gavrovesk/protocol/partvalue";
import { calcLayers, emptyStackup } from "@gavrovesk/protocol/stackup";
import type { BoardFab, DesignStackup } from "@gavrovesk/protocol/wire/fab";
import { halfHoles, isMount, sideOf } from "../layout/edges.js";
import { hasFingers, padBox } from "../layout/slots.js";
import { boardMajor } from "../layout/walk/project.js";
import { isKikitFeature } from "../panel/copies.js";
import { boardThread } from "../threads/boardthread.js";
import { finestText } from "./finest.js";
import { fabStackup, matchTemplate, presetOf } from "./matching.js";
import { type StackupOwner, templatesOf, USUAL_THICKNESS } from "./stackups.js";

export function boardFab(board: BoardFile): BoardFab {
  const read = readStackup(board);
  const stackup = fabStackup(read);
  const thickness = read.thickness ?? USUAL_THICKNESS;
  const match = matchTemplate(stackup, read.copper, thickness);
  const footprints = board.footprints();
  const toPlace = new Set(assembled(footprints).map(({ reference }) => reference));
  const unprinted = unique(hiddenReferences(board)).filter((ref) => toPlace.has(ref));
  const finest = finestText(board);
  const known = child(board.root, "variants");
  const variants = known ? childrenOf(known, "variant").flatMap((one) => firstOf(one, "name") ?? []) : [];
  return {
    copperLayers: read.copper,
    thickness,
    stackup,
    ...(read.names && { names: read.names }),
    match,
    parts: assembledParts(board),
    ...(footprints.length === 0 && { empty: true }),
    fingers: cardEdges(board),
    ...asked(board),
    // KiCad 10 no longer keeps the mark for them in the board's setup.
    ...(halfHoles(board, footprints).length > 0 && { castellated: true }),
    ...specialVias(board),
    ...(finest !== null && { finest }),
    ...(variants.length > 0 && { variants }),
    ...(unprinted.length > 0 && { unprinted }),
    kicad: boardMajor(board),
  };
}

/** What the board's setup asks of the fab beside the layers. */
function asked(board: BoardFile): Pick<BoardFab, "mask" | "silkscreen" | "platedEdge" | "bevel"> {
  const setup = child(board.root, "setup");
  const stackup = setup && child(setup, "stackup");
  if (!stackup) return {};
  const colourOf = (type: RegExp) => {
    const layers = childrenOf(stackup, "layer").filter((layer) => type.test(firstOf(layer, "type") ?? ""));
    const [top, bottom = top] = layers.flatMap((layer) => firstOf(layer, "color") || []);
    return top === bottom ? top : `${top} on the top, ${bottom} on the bottom`;
  };
  const [mask, silkscreen] = [colourOf(/solder mask/i), colourOf(/silk ?screen/i)];
  return {
    ...(mask && { mask }),
    ...(silkscreen && { silkscreen }),
    ...(firstOf(stackup, "edge_plating") === "yes" && { platedEdge: true }),
    ...(firstOf(stackup, "edge_connector") === "bevelled" && { bevel: true }),
  };
}

/**
 * Other vias than through the whole board, with copper layers counted from the top as fabs do, and those to be filled.
 */
function specialVias(board: BoardFile): Pick<BoardFab, "vias"> {
  const [isFilled, isCapped] = [viaAsks(board, "filling"), viaAsks(board, "capping")];
  const copper = copperLayers(board.layers.copper);
  const kinds = childrenOf(board.root, "via").flatMap((node) => {
    const via = glance(node);
    const span = viaSpan(board, via);
    const [from, to] = [span[0]!, span.at(-1)!].map((layer) => `L${copper.indexOf(layer) + 1}`);
    return [
      span.length < copper.length ? `only from ${from} to ${to}` : [],
      isFilled(via) ? `filled${isCapped(via) ? " and capped" : ""}` : [],
    ].flat();
  });
  const vias = [...groupBy(kinds, (kind) => kind)].map(([kind, { length }]) => `${length} ${kind}`);
  return vias.length > 0 ? { vias } : {};
}

/** How far contacts may end from the edge that goes into the socket. */
const AT_EDGE = 3;

function cardEdges(board: BoardFile): string[] {
  const contacts = board.footprints().filter(hasFingers);
  const outline = contacts.length > 0 ? boardOutline(board).box : null;
  const isAtEdge = (footprint: FootprintInfo) => outline && sideOf(padBox(footprint), outline).inset <= AT_EDGE;
  return contacts.filter(isAtEdge).map(({ reference }) => reference);
}

/** The preset is one of the fab's templates, or without a fab one of any. */
export async function designStackup(root: string, { pcb }: Design, fab: StackupOwner | null): Promise<DesignStackup> {
  const stackup =
    pcb === null
      ? emptyStackup()
      : await boardThread.ask({ root, file: pcb }, import.meta.resolve("@gavrovesk/kicad/stackup"), readStackup, []);
  return { stackup, preset: presetOf(stackup, templatesOf(fab))?.name ?? null, layers: calcLayers(stackup) ?? null };
}

/**
 * R1, I2C1, SW_A3, Q1A; not #PWR01, REF**, LOGO or TA-101, which fabs may take for a range. Nor R1_3: R1 has that name
 * in a panel's third copy.
 */
export const isPartRef = (ref: string): boolean => /^[A-Za-z](?!.*\d_\d)\w*\d[A-Za-z]?$/.test(ref);

export const MISNAMED: LeftOffReason = "a reference unlike a part’s";

/**
 * Why a board's BOM and placement file lack a part, whoever makes them. All others go into them by their numbers. What
 * has neither a part's reference nor anything to place is "no part", such as a logo.
 */
export const leftOffFor = (footprint: FootprintInfo): LeftOffReason | undefined =>
  keptOut(footprint) ??
  (isPartRef(footprint.reference) ? undefined : assembled([footprint]).length > 0 ? MISNAMED : "no part");

function keptOut(footprint: FootprintInfo): LeftOffReason | undefined {
  const { dnp, unmarked, excludeFromBom, excludeFromPos, boardOnly } = fabAttributes(footprint);
  if (dnp) return !unmarked ? "DNP" : saysUnfitted(footprint.value) ? "DNP by its value" : "DNP by a field";
  if (excludeFromBom) return excludeFromPos ? "excluded from BOM and placement" : "excluded from the BOM";
  if (isBare(footprint)) return "no solder paste on its pads";
  if (isHole(footprint)) return "a mounting hole";
  if (isVia(footprint)) return "a via";
  if (isFiducial(footprint)) return "a fiducial";
  if (excludeFromPos) return "excluded from placement files";
  return boardOnly ? "board only" : undefined;
}

/** With the fields that name others filled in. One that can't be is left out: a fab can't buy "${PART}". */
export const shownFootprints = (board: BoardFile): FootprintInfo[] =>
  board.footprints().map((footprint) => {
    const { value, properties } = footprint;
    if (![...properties.values()].some((text) => text.includes("${"))) return footprint;
    const shown = [...properties].map(([name, text]) => [name, withFields(text, properties)] as const);
    const known = shown.filter(([, text]) => !text.includes("${"));
    return { ...footprint, value: withFields(value, properties), properties: new Map(known) };
  });

const orderable = (footprints: readonly FootprintInfo[]): FootprintInfo[] =>
  footprints.filter((footprint) => !isKikitFeature(footprint) && !keptOut(footprint));

/** What has neither a type nor a number is a drawing, a hole or the like. */
export const assembled = (footprints: readonly FootprintInfo[]): FootprintInfo[] =>
  orderable(footprints).filter(
    (footprint) => fabAttributes(footprint).type !== "other" || isNumbered(footprint.properties),
  );

const isNumbered = (fields: ReadonlyMap<string, string>): boolean =>
  mpnOf(fields) !== "" || DISTRIBUTORS.some(({ id }) => distributorPart(fields, id) !== "");

/** A part that can be ordered, and what it is bought by. */
export interface BoughtPart {
  ref: string;
  fields: ReadonlyMap<string, string>;
}

export interface BoardPart extends BoughtPart {
  value: string;
  /** Its library and name. */
  footprint: string;
  /** Why the BOM and the placement file lack it, whatever number it has. */
  out: LeftOffReason | undefined;
}

export const boardParts = (footprints: readonly FootprintInfo[]): BoardPart[] =>
  footprints.flatMap((one) => {
    const { reference: ref, properties: fields, value, libId: footprint } = one;
    return isKikitFeature(one) ? [] : { ref, fields, value, footprint, out: leftOffFor(one) };
  });

/** Also those without a number, which they may get or have had. */
export const boughtParts = (footprints: readonly FootprintInfo[]): BoughtPart[] =>
  orderable(footprints).map(({ reference: ref, properties: fields }) => ({ ref, fields }));

/**
 * Pads without solder paste and without a hole are nothing to assemble: a fiducial, a test point or a solder jumper.
 * KiCad gives some of them no type, as it does a part to be soldered by hand; that has a 3D model.
 */
export function isBare(footprint: FootprintInfo): boolean {
  const { type } = fabAttributes(footprint);
  if (type !== "smd" && !isFlat(footprint)) return false;
  // Up to KiCad 5 all had this type that weren't placed by a machine: test pads, and connectors that somebody buys.
  if (type === "through_hole" && isNumbered(footprint.properties)) return false;
  const isPasted = footprint.pads.some(({ layers }) => layers.some((layer) => layer.endsWith(".Paste")));
  return !isPasted && footprintChords(footprint, PASTE).length === 0;
}

/** Nothing but a hole for a screw. Some libraries call headers H1, too, which have several pins. */
const isHole = (footprint: FootprintInfo): boolean =>
  isMount(footprint) &&
  !isNumbered(footprint.properties) &&
  unique(footprint.pads.flatMap(({ number }) => number || [])).length <= 1;

/** Some have paste on their one pad, as those that came from Eagle do. */
const isFiducial = ({ reference, libId, pads, properties }: FootprintInfo): boolean =>
  pads.length === 1 && (/^FID\d/.test(reference) || /fiducial/i.test(libId)) && !isNumbered(properties);

/** Some footprints draw their paste themselves, smaller than the pads. */
const PASTE = new Set(["F.Paste", "B.Paste"]);

const isFlat = ({ node, pads }: FootprintInfo): boolean =>
  pads.length > 0 && pads.every(({ type }) => FLAT.includes(type)) && !child(glance(node), "model");

const FLAT = ["smd", "connect"];

export function assembledParts(board: BoardFile): BoardFab["parts"] {
  const counts = { top: 0, bottom: 0, smd: 0, tht: 0 };
  for (const footprint of assembled(board.footprints())) {
    counts[footprint.side === "back" ? "bottom" : "top"]++;
    counts[fabAttributes(footprint).type === "smd" ? "smd" : "tht"]++;
  }
  return counts;
}
