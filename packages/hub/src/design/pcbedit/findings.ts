// Compares what KiCad's checks find before and after a board edit.

import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { type Finding, fullTypes, isDrawn, isDrcError, isLive, partIn } from "@gavrovesk/protocol/kicad/reports";
import { groupBy, sortedNames, unique } from "@gavrovesk/protocol/lists";
import { isIgnored } from "../../kicad/checks/ignored.js";

/** The DRC findings that an edit may not add. */
export const REFUSING: ReadonlySet<string> = new Set([
  "clearance",
  "shorting_items",
  "tracks_crossing",
  "hole_clearance",
  "copper_edge_clearance",
  "courtyards_overlap",
  "items_not_allowed",
  "track_width",
  "via_diameter",
  "annular_width",
  "drill_out_of_range",
  "invalid_outline",
  "zones_intersect",
]);

/** What makes two findings the same one, however often KiCad reports it. */
export const findingKey = (finding: Finding): string => keyWith(finding, lastingText(finding));

/** The same whatever KiCad measures: two items that are too close to each other may come a little closer. */
export const faultKey = (finding: Finding): string => keyWith(finding, lastingText(finding).replace(/\(actual .*/, ""));

const keyWith = (finding: Finding, text: string): string =>
  [
    ...[finding.source, finding.type, text],
    ...(netsInItems(finding) ?? finding.items.map((item) => item.uuid ?? item.description).sort()),
  ].join("|");

/** The rules on all of a net's or a pair's copper. */
const OF_NETS: ReadonlySet<string> = new Set([
  "length_out_of_range",
  "skew_out_of_range",
  "too_many_vias",
  "diff_pair_uncoupled_length_too_long",
]);

/**
 * The nets that break a rule on all of their copper: KiCad (9.0.2, 10.0.6) names any pieces of it, and others once
 * there are more. It also measures a length otherwise in each run where tracks meet. Null for all else.
 */
export const netsInItems = ({ type, items }: Finding): string[] | null =>
  OF_NETS.has(type) ? sortedNames(new Set(items.map((item) => itemNet(item) ?? item.description))) : null;

/**
 * A finding's text without what another run of KiCad's checks measures otherwise, or another rule asks for. Its items
 * tell what is shorted: the nets are named in either order, and otherwise once a sheet's connections name them anew.
 */
export const lastingText = ({ type, description }: Finding): string =>
  OF_NETS.has(type)
    ? description.replace(/; actual .*/, "")
    : description.replace(/\(.*; actual /, "(actual ").replace(/ \(nets .+ and .+\)$/, "");

/** Those without a counterpart among the others, each of which is the counterpart of only one. */
export function unmatched(
  some: readonly Finding[],
  others: readonly Finding[],
  keyOf: (finding: Finding) => string,
): Finding[] {
  const left = new Map([...groupBy(others, keyOf)].map(([key, { length }]) => [key, length]));
  return some.filter((finding) => {
    const key = keyOf(finding);
    const count = left.get(key) ?? 0;
    left.set(key, count - 1);
    return count <= 0;
  });
}

/** What two runs of KiCad's checks tell of the change between them. */
export interface Comparison {
  /** New, each once; what somebody excluded is left out. */
  fresh: Finding[];
  /** Not listed before, when the list was full: they may have been there. */
  maybe: Finding[];
  /** The types of which there may be more new ones, since a list of them was full. */
  full: string[];
}

/**
 * What the lists of both runs can tell, which is all that may be said of the change. What was not listed before a
 * change in a full list is new all the same where it is of an item that was not there.
 * @param board the board's text before
 */
export function compareFindings(
  before: readonly Finding[],
  after: readonly Finding[],
  board: string | null = null,
): Comparison {
  const seen = new Set(before.map(findingKey));
  const unseen = after.filter((finding) => {
    const key = findingKey(finding);
    if (seen.has(key)) return false;
    seen.add(key);
    return isLive(finding);
  });
  let added: ReadonlySet<string | null> | undefined;
  return judgeUnseen(before, after, unseen, ({ items }) => {
    added ??= board === null ? new Set() : itemsBeyond(board, unseen);
    return items.some(({ uuid }) => added!.has(uuid));
  });
}

/**
 * What the findings that were not listed before a change tell of it.
 * @param isOfNew whether one is of an item that was not there
 */
export function judgeUnseen(
  before: readonly Finding[],
  after: readonly Finding[],
  unseen: readonly Finding[],
  isOfNew: (finding: Finding) => boolean,
): Comparison {
  const wereFull = new Set(fullTypes(before));
  const maybe = new Set(unseen.filter((finding) => wereFull.has(finding.type) && !isOfNew(finding)));
  return {
    fresh: unseen.filter((finding) => !maybe.has(finding)),
    maybe: [...maybe],
    full: unique([...fullTypes(after), ...[...maybe].map(({ type }) => type)]),
  };
}

/** The items, by their uuids, that a board lacks. It may have 70 MB, so it is read once for all of them. */
function itemsBeyond(board: string, findings: readonly Finding[]): Set<string | null> {
  const uuids = new Set(findings.flatMap(({ items }) => items.flatMap(({ uuid }) => uuid ?? [])));
  for (const [, uuid] of board.matchAll(/\((?:uuid|tstamp) "?([^")]+)/g)) uuids.delete(uuid!);
  return uuids;
}

export const freshFindings = (
  before: readonly Finding[],
  after: readonly Finding[],
  board: string | null = null,
): Finding[] => compareFindings(before, after, board).fresh;

/** The DRC findings after a change that it must not add. */
export function newFaults(before: readonly Finding[], after: readonly Finding[]): Finding[] {
  const drc = (findings: readonly Finding[]) => findings.filter(({ source }) => source === "drc");
  return freshFindings(drc(before), drc(after)).filter(({ type }) => REFUSING.has(type));
}

/**
 * KiCad's findings where they name every open connection; null when its list is full, or the project has them ignored.
 */
export function wholeOpens(found: readonly Finding[] | null, project: string | null): readonly Finding[] | null {
  return (found && listsFullOpens(found)) || isIgnored(project, "unconnected_items") ? null : found;
}

/** Then nobody knows which nets have how many. */
export const listsFullOpens = (findings: readonly Finding[]): boolean =>
  fullTypes(findings).includes("unconnected_items");

/** Whether new fills may end a finding. Thermal reliefs lack spokes in these, too. */
export const isOfFill = ({ source, type, items }: Finding): boolean =>
  source !== "parity" && type !== "starved_thermal" && items.some(({ description }) => description.startsWith("Zone"));

/** The connections that are still to be made. */
export const openFindings = (findings: readonly Finding[]): Finding[] =>
  findings.filter(({ source, excluded }) => source === "unconnected" && !excluded);

const SHORTS: ReadonlySet<string> = new Set(["shorting_items", "tracks_crossing"]);

/**
 * The shorts between nets, but for what a footprint draws across its own pads, as a printed antenna's does. Such copper
 * is of no net, so that one net's tracks may run on into it.
 */
export function shortFindings(findings: readonly Finding[]): Finding[] {
  const shorts = findings.filter((finding) => isDrcError(finding) && SHORTS.has(finding.type));
  const byDrawing = groupBy(shorts, drawingIn);
  const signalsAt = (drawing: string) => {
    const nets = unique(byDrawing.get(drawing)!.flatMap(({ items }) => items.flatMap((item) => itemNet(item) ?? [])));
    return nets.filter((net) => net !== NO_NET && !isGround(net));
  };
  return shorts.filter((finding) => {
    const drawing = drawingIn(finding);
    if (drawing !== null) return signalsAt(drawing).length > 1;
    const [part, ...others] = unique(finding.items.map(partIn));
    return part === undefined || others.length > 0;
  });
}

/** What a footprint has drawn in copper, by its uuid. */
function drawingIn({ items }: Finding): string | null {
  const drawn = items.find((item) => partIn(item) && isDrawn(item) && itemNet(item) === NO_NET);
  return drawn ? (drawn.uuid ?? drawn.description) : null;
}

/** What KiCad's reports write for the net of copper that has none. */
const NO_NET = "<no net>";

/** The nets that are shorted to others, as KiCad's reports write them. */
export const shortedNets = (findings: readonly Finding[]): Set<string> =>
  new Set(shortFindings(findings).flatMap(({ items }) => items.flatMap((item) => itemNet(item) ?? [])));

/**
 * The net that a finding's item names in square brackets, of which a name may hold pairs; null when it names none.
 * KiCad's reports write a name plainly where the board has escapes: compare it with `unescapeNet` of the board's.
 */
export const itemNet = ({ description }: Finding["items"][number]): string | null =>
  /\[((?:[^[\]]|\[[^[\]]*\])+)\]/.exec(description)?.[1] ?? null;

/** A finding's net is that of its first item that names one. */
export function findingNet({ items }: Finding): string | null {
  for (const item of items) {
    const net = itemNet(item);
    if (net !== null) return net;
  }
  return null;
}

/** How an agent gives pads with too few spokes another way into their pours; null where there are none. */
export function reliefHint(findings: readonly Finding[]): string | null {
  const nets = unique(findings.flatMap((each) => (each.type === "starved_thermal" ? (findingNet(each) ?? []) : [])));
  return nets.length > 0
    ? `starved_thermal: pcb_edit route_step {nets: ${JSON.stringify(nets)}} gives such pads a piece of track into their pours, where there is room.`
    : null;
}

/** How an agent clears references that lie on something; null where none do. */
export function referenceHint(findings: readonly Finding[]): string | null {
  const isCovered = ({ type, items }: Finding) =>
    type.startsWith("silk_") && items.some(({ description }) => description.startsWith("Reference field of "));
  return findings.some(isCovered)
    ? "silk_*: pcb_edit move {ref, by: [0, 0]} leaves a part in place and puts its reference where that is free. A locked part's only the person moves, in KiCad."
    : null;
}

/** The connections that opened on nets that the edit did not work on, with a line for each. */
export function newOpens(
  before: readonly Finding[],
  after: readonly Finding[],
  working: ReadonlySet<string>,
): { net: string; text: string }[] {
  if (listsFullOpens(before)) return [];
  return opened(before, after).flatMap((finding) => {
    const net = findingNet(finding);
    if (net === null || working.has(net)) return [];
    return { net, text: `${net}: ${finding.items.map(({ description }) => description).join(" to ")}` };
  });
}

/**
 * The connections that are open now and were not. KiCad names as many for a net as it takes to join the net's islands,
 * each by two of their items in either order, and which islands it pairs may change with anything: so only their number
 * tells that one has opened. That is the one whose ends it named least before.
 */
export function opened(before: readonly Finding[], after: readonly Finding[]): Finding[] {
  const ofNets = (findings: readonly Finding[]) =>
    groupBy(
      findings.filter(({ source }) => source === "unconnected"),
      findingNet,
    );
  const had = ofNets(before);
  return [...ofNets(after)].flatMap(([net, found]) => {
    const old = had.get(net) ?? [];
    // An exchanged part's pads have other uuids.
    const named = new Set(old.flatMap(({ items }) => items.flatMap(({ uuid, description }) => [uuid, description])));
    const known = ({ items }: Finding) =>
      items.filter(({ uuid, description }) => (uuid !== null && named.has(uuid)) || named.has(description)).length;
    const fresh = [...found].sort((a, b) => known(a) - known(b)).slice(0, Math.max(0, found.length - old.length));
    return fresh.filter(isLive);
  });
}

/** How many connections each net lacks, in the order of the findings. */
export function openCounts(findings: readonly Finding[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const finding of openFindings(findings)) {
    const net = findingNet(finding);
    if (net !== null) counts.set(net, (counts.get(net) ?? 0) + 1);
  }
  return counts;
}
