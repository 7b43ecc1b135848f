// KiCad's ERC and DRC as the rules read them. A run that failed leaves no findings, just as a clean one does, so rules
// take them from here: the findings that count, or the sentence why there are none to read.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { connectivity } from "@gavrovesk/kicad/connectivity";
import { copperItems } from "@gavrovesk/kicad/route";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { refOf } from "@gavrovesk/kicad/steproute";
import { once } from "@gavrovesk/kicad/util";
import type { Box } from "@gavrovesk/protocol/box";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { type Finding, fullTypes, isLive, problemTexts } from "@gavrovesk/protocol/kicad/reports";
import type { Point } from "@gavrovesk/protocol/point";
import { bracketed, firstFew } from "@gavrovesk/protocol/text";
import { itemNet } from "../../design/pcbedit/findings.js";
import { ignoredOpens } from "../../kicad/checks/ignored.js";
import { drcProblems } from "../../kicad/checks.js";
import type { LayoutFacts } from "../context.js";
import type { LayoutRecord } from "../model.js";
import { padsByNet } from "./survey.js";
import { type Instance, severityOf, tellOnce, type Verdicts } from "./verdicts.js";
import { NO_BOARD } from "./words.js";

export type Findings = Finding[] | string;

export function ercOf(facts: LayoutFacts): Findings {
  const { design, checks } = facts;
  if (design.sch === null) return "No schematic.";
  if (!checks) return notRun(facts, "ERC");
  const failed = checks.problems.filter(({ check }) => check === "erc");
  return problemTexts(failed) || checks.findings.filter((finding) => finding.source === "erc" && isLive(finding));
}

/** Violations, open connections and differences from the schematic. */
export function drcOf(facts: LayoutFacts, what = "DRC"): Findings {
  const { design, checks } = facts;
  if (!checks) return notRun(facts, what);
  if (design.pcb === null) return NO_BOARD;
  return problemTexts(drcProblems(checks)) || checks.findings.filter((each) => each.source !== "erc" && isLive(each));
}

/** The open connections; why nobody knows of them also where the project has KiCad look for none. */
export function opensOf(facts: LayoutFacts, what = "DRC"): Findings {
  const drc = drcOf(facts, what);
  if (typeof drc === "string") return drc;
  return ignoredOpens(drc)?.description ?? drc.filter(({ source }) => source === "unconnected");
}

/** Older KiCads wrote an empty field as "~". */
const BLANK = /differs \(PCB: '~?', Schematic: '~?'\)/;

/** Without a schematic DRC compares nothing, and reports no difference. */
export function parityOf(facts: LayoutFacts, what = "DRC"): Findings {
  const drc = drcOf(facts, what);
  if (typeof drc === "string") return drc;
  if (facts.design.sch === null) return "No schematic.";
  return drc.filter(({ source, description }) => source === "parity" && !BLANK.test(description));
}

/** None from a DRC that did not run: for rules that do not rest on it. */
export function drcOfType(facts: LayoutFacts, type: string): Finding[] {
  const drc = drcOf(facts);
  return typeof drc === "string" ? [] : drc.filter((finding) => finding.type === type);
}

/** Courtyards that overlap, as one matter. */
export function tellOverlaps(
  out: Verdicts,
  layout: LayoutRecord,
  id: string,
  found: readonly (Instance & { finding: Finding })[],
) {
  tellOnce(
    out,
    layout,
    [id, "courtyards"],
    found,
    (left) =>
      `Courtyards overlap: ${firstFew(
        left.map(({ name }) => name.replace("/", " and ")),
        6,
        ", ",
      )}.`,
    (left) => ({
      severity: left.some(({ finding }) => severityOf(finding) === "error") ? "error" : "warning",
      repeats: left.map(({ finding }) => finding),
    }),
  );
}

/** The missing connections by our own reading. */
const missingIn = once((board: BoardFile) => connectivity(board).unrouted);

/** Tells of a net whether it lacks a connection. While DRC can't tell, our own reading does. */
export function openNets(facts: LayoutFacts, board: BoardFile): (net: string) => boolean {
  const open = opensOf(facts);
  if (typeof open === "string") {
    const nets = new Set(missingIn(board).map(({ net }) => net));
    return (net) => nets.has(net);
  }
  const nets = new Set(open.flatMap(({ items }) => items.map(itemNet)));
  return (net) => nets.has(unescapeNet(net));
}

/**
 * Tells of a part whether copper is still to run to it: a missing connection ends at its pad, or at a track
 * in its courtyard. KiCad's list ends at some length; past that every part of an open net counts. While DRC
 * can't tell, our own reading does.
 */
export function openParts(facts: LayoutFacts, board: BoardFile): (part: FootprintInfo, yard: Box) => boolean {
  const open = opensOf(facts);
  if (typeof open === "string") {
    const refs = new Set(missingIn(board).flatMap(({ a, b }) => [refOf(a), refOf(b)]));
    return ({ reference }) => refs.has(reference);
  }
  if (fullTypes(open).length > 0) {
    const isOpen = openNets(facts, board);
    return ({ pads }) => pads.some(({ net }) => net !== undefined && isOpen(net));
  }
  const ends = open.flatMap(({ items }) => items);
  const named = new Set(ends.map(({ description }) => NAMED.exec(description)?.[1]));
  // A zone's place is its first corner.
  const tracks = ends.flatMap(({ description, x, y }): Point[] =>
    x === null || y === null || NAMED.test(description) || /^Zone\b/.test(description) ? [] : [[x, y]],
  );
  return ({ reference }, yard) => named.has(reference) || tracks.some((at) => boxHolds(yard, at));
}

/** With this share of its nets open a board still counts as routed. */
const FEW_OPEN = 0.05;

export function isRouted(facts: LayoutFacts, board: BoardFile): boolean {
  const nets = [...padsByNet(board).keys()];
  return copperItems(board).length > 0 && nets.filter(openNets(facts, board)).length <= FEW_OPEN * nets.length;
}

const notRun = ({ kicad, problems }: LayoutFacts, what: string) =>
  (kicad !== null && problems.join(" ")) || `${what} needs kicad-cli.`;

/** What looks like a reference in an item's description. */
export const refIn = (description: string): string | undefined => /\b[A-Z]+\d+[A-Z]?\b/.exec(description)?.[0];

/** KiCad writes a pad's net before its part, "Pad 1 [GPIO3] of U1", and a net's name may look like a reference. */
const NAMED = /(?:Footprint|Symbol|[Pp]ad \S+(?: \[.*\])? of)\s+([^\s,]+)/;

export function findingRef({ items }: Finding): string | undefined {
  return items.map(({ description }) => NAMED.exec(description)?.[1] ?? refIn(description)).find(Boolean);
}

/** The pad that a finding is about, as "U3.1". */
export function findingPad({ items: [first] }: Finding): string | undefined {
  const [, pad, ref] = /[Pp]ad (\S+)(?: \[.*\])? of ([^\s,]+)/.exec(first?.description ?? "") ?? [];
  return ref && `${ref}.${pad}`;
}

/** What a finding is about, wherever it lies: "clearance R3 GND". */
export const findingName = ({ type, items }: Finding): string =>
  [type, ...items.flatMap((item) => NAMED.exec(item.description)?.[1] ?? itemNet(item) ?? [])].join(" ");

export const findingText = ({ description, items }: Finding): string =>
  description + bracketed(items.map((item) => item.description).join(", "));

export function findingAt({ items: [first] }: Finding): [x: number, y: number] | null {
  return first && first.x !== null && first.y !== null ? [first.x, first.y] : null;
}
