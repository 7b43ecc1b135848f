// Sorts KiCad's DRC of a panel into three heaps: what the panel's own features cause, what the board has by itself, and
// what is new.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { troubleAt } from "@gavrovesk/kicad/trouble";
import { fullTypes, netIn, partIn } from "@gavrovesk/protocol/kicad/reports";
import { groupBy, sortedNames, unique } from "@gavrovesk/protocol/lists";
import { plainOrder } from "@gavrovesk/protocol/order";
import { bracketed } from "@gavrovesk/protocol/text";
import type { FabFinding, FabSeverity } from "@gavrovesk/protocol/wire/fab";
import type { PanelDrc } from "@gavrovesk/protocol/wire/panel";
import { fewOf, firstOf, veskFinding } from "../fab/rules.js";
import { BITE, BOARD_NET } from "./copies.js";
import { figure } from "./findings.js";

/** What is read of kicad-cli's JSON. */
export interface DrcReport {
  violations?: DrcEntry[];
  unconnected_items?: DrcEntry[];
}

export interface DrcEntry {
  type: string;
  severity: string;
  excluded?: boolean;
  items?: { description: string; uuid?: string; pos?: { x: number; y: number } }[];
}

const PANEL_ITEM = /KiKit_(?:MB|TO|FID)_/;
const FIDUCIAL = /KiKit_FID_/;
const LOST_LINKS = "footprint library links the copies lose outside the project";

/** Also of a board's own part that was changed since it left its library: KiCad still finds that then. */
const MISMATCH = "lib_footprint_mismatch";

/** The bridges of openings that are drawn in the solder mask. */
const DRAWN_OPENING = "solder_mask_bridge of a drawing";

const WHY: ReadonlyMap<string, string> = new Map([
  ["npth_inside_courtyard", "tab holes inside the courtyards of parts that are not fitted"],
  ["lib_footprint_issues", LOST_LINKS],
  [MISMATCH, LOST_LINKS],
  ["solder_mask_bridge", "fiducial openings"],
  [DRAWN_OPENING, "mouse bites in the solder mask’s openings"],
]);

const OF_FEATURES = ["silk_overlap", "silk_over_copper", "silk_edge_clearance", "missing_courtyard"];

/** What the panel's DRC is held against. */
interface Panel {
  copies: number;
  /** The references of the fitted parts. */
  fitted: ReadonlySet<string>;
  hasBites: boolean;
  /** As KiCad checked it. */
  board: BoardFile;
}

/** Mouse bites in copper are told of by `checkBites`. */
export function classifyDrc(
  panel: DrcReport,
  board: DrcReport | null,
  { copies, fitted, hasBites, board: checked }: Panel,
): { drc: PanelDrc; findings: FabFinding[] } {
  const live = liveEntries(panel);
  const own = ownCounts(panel, board, copies);
  const expected = new Set(live.filter((entry) => isExpected(entry, fitted)));
  const kinds = byKind(live);
  // KiCad 9 takes each bite in an opening for copper of one more net, and names only the copper beside it.
  for (const kind of hasBites ? [DRAWN_OPENING, MISMATCH] : [MISMATCH])
    for (const entry of (kinds.get(kind) ?? []).slice(own(kind))) expected.add(entry);
  const small = live.filter(isSmallHole);
  const opened = openedIn(live, board, own(OPEN));
  const inherited: string[] = [];
  const fresh: { news: string; text: string; grave: boolean }[] = [];
  const others = live.filter((one) => !expected.has(one) && !isBitten(one) && !small.includes(one));
  for (const [kind, entries] of byKind(others)) {
    if (kind === OPEN && opened) continue;
    const type = [...byType(entries).keys()].join(" or ");
    // Where the board has some of a kind, nothing tells which are new.
    const more = entries.length - own(kind);
    const grave = entries.some((entry) => isError(entry) && !isOfOverhang(entry));
    if (more <= 0) {
      inherited.push(`${type} ×${entries.length}`);
      continue;
    }
    const news = `${type} ×${more}${grave ? "" : mildness(entries, own(kind) === 0, hasBites)}`;
    fresh.push({ news, text: news + (grave && own(kind) === 0 ? placeOf(entries[0]!, checked) : ""), grave });
  }
  fresh.sort((a, b) => Number(b.grave) - Number(a.grave));

  const findings: FabFinding[] = [];
  const tell = (level: FabSeverity, text: string, short?: string) =>
    findings.push(veskFinding("F-drc", "drc", level, text, short));
  if (opened) tell("error", opened.text, opened.short);
  if (expected.size > 0)
    tell("info", `From the panel's own features, expected: ${[...byKind(expected)].map(explained).join("; ")}.`);
  if (small.length > 0)
    tell(
      "warning",
      `Mouse bites or tooling holes are smaller than the board’s design rules allow holes to be (drill_out_of_range ×${small.length}). Make them larger, or make sure that the fab drills them.`,
      "Panel holes below the board’s minimum",
    );
  if (inherited.length > 0)
    tell(
      "warning",
      `From the board itself, once per copy: ${firstOf(inherited, 8)}.`,
      `Board DRC ×copies: ${fewOf(inherited)}`,
    );
  const errorTypes = new Set(
    allEntries(panel).flatMap((entry) => (isError(entry) && !expected.has(entry) ? entry.type : [])),
  );
  const full = fullTypes(allEntries(panel)).filter((type) => errorTypes.has(type));
  if (full.length > 0)
    tell(
      "warning",
      `KiCad lists only so many faults of a type, so new ones may be missing: ${firstOf(full, 8)}. Mend the board’s own first.`,
      `DRC list full: ${fewOf(full)}`,
    );
  if (fresh.length > 0) {
    const texts = fresh.map(({ text }) => text);
    const news = fresh.map((one) => one.news);
    tell(fresh[0]!.grave ? "error" : "warning", `New in the panel: ${firstOf(texts, 8)}.`, `New: ${fewOf(news)}`);
  }

  const errors = live.filter(isError).length;
  const counts = Object.fromEntries([...byType(live)].map(([type, { length }]) => [type, length]));
  return { drc: { errors, warnings: live.length - errors, expected: expected.size, byType: counts }, findings };
}

/**
 * How many of a kind the copies have of the board. KiKit takes along what somebody excluded there, but not beside the
 * board's edges: those that are not excluded on the panel as well are found anew.
 */
function ownCounts(panel: DrcReport, board: DrcReport | null, copies: number): (kind: string) => number {
  if (!board) return () => 0;
  const [live, excluded, stillExcluded] = [liveEntries(board), excludedEntries(board), excludedEntries(panel)].map(
    byKind,
  );
  const count = (entries: typeof live, kind: string) => entries!.get(kind)?.length ?? 0;
  return (kind) =>
    count(live, kind) * copies + Math.max(0, count(excluded, kind) * copies - count(stillExcluded, kind));
}

const OPEN = "unconnected_items";

/** Tells of connections that the board has and the panel lacks; null when there are none. */
function openedIn(live: readonly DrcEntry[], board: DrcReport | null, known: number) {
  const open = live.filter(({ type }) => type === OPEN);
  const count = open.length - known;
  if (count <= 0) return null;
  const netOf = ({ items = [] }: DrcEntry) =>
    items.flatMap((item) => netIn(item)?.replace(BOARD_NET, "") ?? [])[0] ?? "";
  const openBefore = new Set(
    board ? liveEntries(board).flatMap((entry) => (entry.type === OPEN ? netOf(entry) : [])) : [],
  );
  const surelyNew = open.filter((entry) => !openBefore.has(netOf(entry)));
  const byNet = groupBy(surelyNew.length > 0 ? surelyNew : open, netOf);
  const ends = [...byNet].map(([net, entries]) => {
    const parts = unique(entries.flatMap(({ items = [] }) => items.flatMap((item) => partIn(item) ?? [])));
    return `${net}${bracketed(firstOf(sortedNames(parts), 8))}`;
  });
  const are = count > 1 ? "connections are" : "connection is";
  // Without a report of the board, nobody knows whether they are open there, too.
  const those = board ? " that the board itself has" : "";
  return {
    text: `${count} ${are} open in the panel${those}: ${firstOf(ends, 8)}. Boards made from it would not work.`,
    short: `Open in the panel: ${fewOf([...byNet.keys()])}`,
  };
}

/**
 * What comes of parts that hang over the edge, such as a module with free space for its antenna: the
 * plan says whether it matters.
 */
const OF_OVERHANGS = [
  "courtyards_overlap",
  "silk_overlap",
  "silk_over_copper",
  "pth_inside_courtyard",
  "npth_inside_courtyard",
];

const isOfOverhang = ({ type, items = [] }: DrcEntry) =>
  OF_OVERHANGS.includes(type) && !items.some(({ description }) => PANEL_ITEM.test(description));

/** Why a kind is no error here: KiCad may call it one. */
function mildness(entries: readonly DrcEntry[], allNew: boolean, hasBites: boolean): string {
  if (!entries.some(isError)) return " (warnings)";
  // KiCad doesn't say what clips a silkscreen: mouse bites have openings in the mask, too.
  const atTabs = hasBites && entries.some(({ type }) => type === "silk_over_copper");
  const where = atTabs ? "at tabs or neighbouring boards" : "between neighbouring boards";
  const parts = sortedNames(entries.flatMap(({ items = [] }) => items.flatMap((item) => partIn(item) ?? [])));
  return ` (${where}${allNew && parts.length > 0 ? `: ${fewOf(parts)}` : ""})`;
}

function placeOf({ type, items = [] }: DrcEntry, board: BoardFile): string {
  const placed = items.map(({ description, uuid = null, pos }) => ({ description, uuid, x: null, y: null, ...pos }));
  const at = troubleAt(board, { type, items: placed });
  return at ? ` at ${at.map((mm) => figure(mm, 1)).join(", ")}` : "";
}

const isError = ({ severity }: DrcEntry) => severity === "error";

const isTold = (entry: DrcEntry) => isError(entry) || entry.severity === "warning";

const allEntries = ({ violations = [], unconnected_items: open = [] }: DrcReport) => [...violations, ...open];

const liveEntries = (report: DrcReport) => allEntries(report).filter((entry) => !entry.excluded && isTold(entry));

const excludedEntries = (report: DrcReport) => allEntries(report).filter((entry) => entry.excluded && isTold(entry));

/** A drawing without a net, such as "Polygon of J1 on F.Mask". */
const DRAWING = /^(?:Segment|Arc|Circle|Curve|Polygon|Rectangle|PCB text '.*')(?: of \S+)? on /;

const byKind = (entries: Iterable<DrcEntry>) =>
  groupBy(entries, ({ type, items = [] }) => {
    // KiCad 10 tells of copper that touches by either, and of one copy otherwise than of the next.
    if (type === "shorting_items") return "clearance";
    return type === "solder_mask_bridge" && DRAWING.test(items[0]?.description ?? "") ? DRAWN_OPENING : type;
  });

const byType = (entries: Iterable<DrcEntry>) => groupBy(entries, ({ type }) => type);

/** The items that are not KiKit's, each by its footprint's reference where it is a footprint. */
const othersOf = ({ items = [] }: DrcEntry) =>
  items
    .filter(({ description }) => !PANEL_ITEM.test(description))
    .map(({ description }) => /Footprint (\S+)/.exec(description)?.[1]);

/** KiCad tells of a hole in a pad by its mask alone. */
const isBitten = ({ type, items = [] }: DrcEntry) =>
  (type === "solder_mask_bridge" || type === "hole_clearance") &&
  items.some(({ description }) => description.includes(BITE)) &&
  !items.every(({ description }) => PANEL_ITEM.test(description));

/** One of the panel's own. The board's rules may know what its fab can drill. */
const isSmallHole = ({ type, items = [] }: DrcEntry) =>
  type === "drill_out_of_range" && items.some(({ description }) => PANEL_ITEM.test(description));

/** What mouse bites are drilled into or too near to: parts by their pads, or that it is a track, a via or a zone. */
export const bittenIn = (report: DrcReport): string[] =>
  liveEntries(report)
    .filter(isBitten)
    .flatMap(({ items = [] }) => items)
    .filter(({ description }) => !PANEL_ITEM.test(description))
    .map(({ description }) => /.* of (\S+)/.exec(description)?.[1] ?? description.split(" ")[0]!.toLowerCase());

function isExpected(entry: DrcEntry, fitted: ReadonlySet<string>): boolean {
  const { type, items = [] } = entry;
  if (type === "lib_footprint_issues") return true;
  if (type === "solder_mask_bridge") return items.some(({ description }) => FIDUCIAL.test(description));
  if (!items.some(({ description }) => PANEL_ITEM.test(description))) return false;
  return type === "npth_inside_courtyard" ? !fitted.has(othersOf(entry)[0] ?? "") : OF_FEATURES.includes(type);
}

function explained([kind, entries]: [string, DrcEntry[]]): string {
  const { type } = entries[0]!;
  const refs =
    type === "npth_inside_courtyard" ? [...new Set(entries.flatMap(othersOf).flatMap((ref) => ref ?? []))] : [];
  const named = refs.length > 0 && refs.length <= 8 ? `: ${refs.sort(plainOrder).join(", ")}` : "";
  return `${type} ×${entries.length} (${WHY.get(kind) ?? "KiKit features"}${named})`;
}
