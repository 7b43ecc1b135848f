// What a board edit did, in the few lines that its agent reads, so that it need not look at the board again.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { troubleAt } from "@gavrovesk/kicad/trouble";
import { planeAreas } from "@gavrovesk/kicad/zones";
import type { BoardCheckCounts } from "@gavrovesk/protocol/events";
import {
  AROUND,
  type Finding,
  type FindingItem,
  findingKinds,
  fullTypes,
  isDrcError,
} from "@gavrovesk/protocol/kicad/reports";
import { groupBy, sortedNames, sum, unique } from "@gavrovesk/protocol/lists";
import { clipLine, firstFew, plural } from "@gavrovesk/protocol/text";
import { firstOf } from "../../fab/rules.js";
import { findingKey, findingNet, listsFullOpens, openCounts, opened, unmatched } from "./findings.js";

/** KiCad's findings before and after an edit. */
export interface DrcDelta {
  before: readonly Finding[];
  after: readonly Finding[];
  /** Those that are new. */
  fresh: readonly Finding[];
  /** Lines on what nobody knows, as KiCad's lists were full. */
  doubts: readonly string[];
  /** The nets that the edit worked on. */
  working: ReadonlySet<string>;
}

/** How many characters the lines may have in all, each counted with its line break. */
export const FACTS_MAX = 1500;

const SHOWN = 8;
const SHOWN_PLANES = 4;
/** Of more warnings of a kind than this, one stands for all. */
const ALIKE = 3;

/**
 * `rules` are the lines on impedance and rules that the routing steps gave.
 * @param isPart whether KiCad has measured only what lies around the edit
 */
export function factsLines(
  delta: DrcDelta,
  counts: BoardCheckCounts | undefined,
  before: BoardFile,
  after: BoardFile,
  rules: readonly string[],
  isPart = false,
): string[] {
  let room = FACTS_MAX;
  const fitting = (lines: readonly string[]) => {
    const over = lines.findIndex((line) => {
      room -= line.length + 1;
      return room < 0;
    });
    return over < 0 ? lines : lines.slice(0, over);
  };
  // A long list of findings must not push out what else the edit did.
  const head = fitting([...(counts ? [errorsLine(delta, counts, isPart)] : []), ...delta.doubts]);
  const tail = fitting([...(counts ? [opensLine(delta, counts, after)] : []), ...planesLine(before, after)]);
  const lines = [...head, ...fitting(freshLines(delta.fresh, after)), ...tail, ...fitting(rules)];
  return room < 0 ? [...lines, 'More: board_get {what: "findings"}.'] : lines;
}

/** KiCad may list one error several times, and counts each. Which ones came and went, a full list does not tell. */
function errorsLine({ before, after }: DrcDelta, { drc }: BoardCheckCounts, isPart: boolean): string {
  const [had, has] = [before, after].map((found) => found.filter(isDrcError)) as [Finding[], Finding[]];
  const [added, gone] = [unmatched(has, had, findingKey).length, unmatched(had, has, findingKey).length];
  const isTold = added + gone > 0 && fullTypes(had).length + fullTypes(has).length === 0;
  return `DRC errors ${drc[0]}→${drc[1]}${isTold ? ` (+${added} −${gone})` : ""}${isPart ? `, distances only within ${AROUND} mm of the edit` : ""}`;
}

function freshLines(fresh: readonly Finding[], board: BoardFile): string[] {
  const atEdge = groupBy(fresh, ({ edgePart = "" }) => edgePart);
  const tight = groupBy(atEdge.get("") ?? [], (finding) => finePads(finding)?.wanted ?? "");
  const others = tight.get("") ?? [];
  for (const groups of [atEdge, tight]) groups.delete("");
  return [...[...atEdge].map(edgePartLine), ...[...tight.values()].map(finePadsLine), ...kindLines(others, board)];
}

const edgePartLine = ([ref, { length }]: readonly [string, readonly Finding[]]): string =>
  `+copper_edge_clearance ×${length} by ${ref}’s own pads: it is made for the board’s edge, so they belong there`;

/**
 * The part that two pads, or a pad and a hole, belong to which are closer than their net class or the board's set-up
 * asks: no place on the board mends that.
 */
function finePads({ type, description, items }: Finding): { ref: string; wanted: string; gap: number } | null {
  const [, wanted, actual] =
    /((?:netclass '[^']+' clearance|board setup constraints hole [a-z ]+) [\d.]+ mm); actual ([\d.]+) mm/.exec(
      description,
    ) ?? [];
  const [ref, other] = items.map((item) => /\b[Pp]ad (?:.* )?of (\S+)/.exec(item.description)?.[1]);
  const isOne = ["clearance", "hole_clearance"].includes(type) && ref !== undefined && ref === other;
  return isOne && wanted && Number(actual) > 0 ? { ref, wanted, gap: Number(actual) } : null;
}

function finePadsLine(findings: readonly Finding[]): string {
  const pads = findings.map((finding) => finePads(finding)!);
  const refs = firstFew(sortedNames(pads.map(({ ref }) => ref)), SHOWN, ", ");
  const gap = Math.min(...pads.map((pair) => pair.gap));
  const { wanted } = pads[0]!;
  if (findings[0]!.type === "hole_clearance")
    return `+hole_clearance ×${pads.length} between the own pads and holes of ${refs} (${wanted}; actual ${gap} mm), wherever they stand: take a footprint with more room there (part_swap), or have the rule lowered in KiCad (Board Setup › Constraints) if the fab makes that`;
  return `+clearance ×${pads.length} between the own pads of ${refs} (${wanted}): set clearance ${gap} in that class's row (layout_edit class), then write it (pcb_edit netclasses); where its voltage needs more, take a footprint with its pads farther apart (part_swap)`;
}

function kindLines(fresh: readonly Finding[], board: BoardFile): string[] {
  const kinds = findingKinds(fresh).map((kind) =>
    kind.length > ALIKE && kind[0]!.severity !== "error" ? [kind] : kind.map((finding) => [finding]),
  );
  const told = kinds.flat();
  // One change may bring dozens of a kind, before which a short of another kind would go unread.
  if (told.length > SHOWN) {
    const turns = new Map(kinds.flatMap((kind) => kind.map((alike, turn) => [alike, turn])));
    const isError = ([first]: readonly Finding[]) => Number(first!.severity === "error");
    told.sort((a, b) => isError(b) - isError(a) || turns.get(a)! - turns.get(b)!);
  }
  const left = told.slice(SHOWN).flat().length;
  return [...told.slice(0, SHOWN).map((alike) => freshLine(alike, board)), ...(left > 0 ? [`and ${left} more`] : [])];
}

function freshLine(alike: readonly Finding[], board: BoardFile): string {
  const [finding] = alike;
  const { type, description, items } = finding!;
  const kind = alike.length > 1 ? `${type} ×${alike.length}, such as` : type;
  const what = items.length > 0 ? items.map((item) => item.description).join(", ") : description;
  const measured = items.length > 0 ? measuredOf(description) : "";
  return `${clipLine(`+${kind} ${what}`, 120)}${placeOf(finding!, board)}${measured && ` (${measured})`}`;
}

/** What a description ends with in parentheses, when that is a measure. */
const measuredOf = (description: string): string => /\(([^()]*\d[^()]*)\)\s*$/.exec(description)?.[1] ?? "";

function placeOf(finding: Finding, board: BoardFile): string {
  const at = troubleAt(board, finding);
  return at ? ` @${at}` : "";
}

/** The connections still to be made; a net that the edit did not work on gets a "!", and where it came apart. */
function opensLine({ before, after, working }: DrcDelta, { open }: BoardCheckCounts, board: BoardFile): string {
  const had = openCounts(before);
  const has = openCounts(after);
  const nets = [before, after].some(listsFullOpens) ? [] : unique([...had.keys(), ...has.keys()]);
  const fresh = opened(before, after);
  const changed = nets.flatMap((net) => {
    const [from, to] = [had.get(net) ?? 0, has.get(net) ?? 0];
    if (from === to) return [];
    const foreign = !working.has(net);
    const first = foreign && to > from && fresh.find((finding) => findingNet(finding) === net);
    const where = first ? ` ${first.items.map(endOf).join("–")}${placeOf(first, board)}` : "";
    return { text: `${net}${foreign ? "!" : ""} ${from}→${to}${where}`, isMore: to > from };
  });
  // Where not all have room, what is still to be made is told first.
  if (changed.length > SHOWN) changed.sort((a, b) => Number(b.isMore) - Number(a.isMore));
  const told = changed.map(({ text }) => text);
  return `Opens ${open[0]}→${open[1]}${told.length > 0 ? `: ${firstLines(told, SHOWN)}` : ""}`;
}

const firstLines = (lines: readonly string[], most: number): string =>
  [...lines.slice(0, most), ...(lines.length > most ? [`and ${lines.length - most} more`] : [])].join("; ");

/** One end of an open connection: a pad by its name, anything else as KiCad describes it. */
function endOf(item: FindingItem): string {
  const pad = padOf(item);
  return pad ? `${pad.ref}.${pad.number}` : item.description.split(",")[0]!;
}

function padOf({ description }: FindingItem): { ref: string; number: string } | null {
  const [, number, ref] = /^(?:\S+ )*?[Pp]ad (\S+) .*\bof (\S+)/.exec(description) ?? [];
  return number && ref ? { ref, number } : null;
}

function planesLine(before: BoardFile, after: BoardFile): string[] {
  const had = planeAreas(before);
  const has = planeAreas(after);
  const changes = [...new Set([...had.keys(), ...has.keys()])].flatMap((plane) => {
    const [from, to] = [had.get(plane) ?? 0, has.get(plane) ?? 0];
    const isMuch = Math.abs(to - from) > Math.max(1, 0.02 * from);
    return isMuch ? `${plane} ${Math.round(from)}→${Math.round(to)}` : [];
  });
  return changes.length > 0 ? [`Planes ${firstLines(changes, SHOWN_PLANES)}`] : [];
}

/** How much of the line those results may take of which one operation has many. */
const MANY_MAX = 300;
const SHOWN_PARTS = 20;
const SHOWN_VIAS = 8;

interface Apart {
  /** Those lines that tell what no operation says, such as copper that went with a part. They come first. */
  unasked?: readonly string[];
  /** Those by which an operation says that it changed nothing. */
  idle?: readonly string[];
  /** Those of which one operation may have dozens, such as the router's tracks. */
  many?: readonly string[];
  /** The routing steps that are done, by their ids: one edit may finish several, and who misses that calls them. */
  done?: readonly string[];
}

/**
 * What the operations did, in one line. Each one's result is in it, however long: an agent reads nowhere else how many
 * vias were placed, or what was in the way. Only of what one operation has done many times is the rest counted.
 */
export function didLine(
  summary: readonly string[],
  { unasked = [], idle = [], many = [], done: ids = [] }: Apart = {},
): string {
  const apart = new Set([...unasked, ...idle, ...many]);
  const rest = summary.filter((line) => !apart.has(line));
  const told = [...summedUp(idle), ...summedUp(oneClearing(unasked)), ...summedUp(rest)];
  const alike = summedUp(many);
  let room = MANY_MAX;
  const shown = alike.filter((line, i) => {
    const fits = i === 0 || line.length + 2 <= room;
    if (fits) room -= line.length + 2;
    return fits;
  });
  const left = alike.length - shown.length;
  const lines = [
    ...told,
    ...shown,
    ...(left > 0 ? [`and ${plural(left, "more step")}`] : []),
    ...(ids.length > 0 ? [`${ids.join(", ")} done.`] : []),
  ];
  // Some are whole sentences.
  return lines.map((line, i) => (i < lines.length - 1 ? line.replace(/\.$/, "") : line)).join("; ");
}

const CLEARED =
  /^(remove_copper copper serving) (\S+): (\d+) track segments? and (\d+) vias? removed(?:, with (\d+) teard.*)?$/;

/** Tells in one line of the copper that went with several parts: theirs would leave none for where they went. */
function oneClearing(lines: readonly string[]): string[] {
  const cleared = lines.flatMap((line) => [CLEARED.exec(line) ?? []].filter(({ length }) => length > 0));
  if (cleared.length < 2) return [...lines];
  const [segments, vias, teardrops] = [3, 4, 5].map((i) => sum(cleared.map((found) => Number(found[i] ?? 0))));
  const parts = firstOf(unique(cleared.map(([, , ref]) => ref!)), SHOWN_PARTS);
  const hanging = teardrops! > 0 ? `, with ${plural(teardrops!, "teardrop")}` : "";
  const gone = `${plural(segments!, "track segment")} and ${plural(vias!, "via")} removed${hanging}`;
  return [`${cleared[0]![1]} ${parts}: ${gone}`, ...lines.filter((line) => !CLEARED.test(line))];
}

/** Like operations are told in one: "2 vias on GND (4, 5; 6, 5)", "moved R1, R2, R3". */
function summedUp(summary: readonly string[]): string[] {
  const groups = new Map<string, { line: string; items: string[] }>();
  for (const line of summary) {
    const [, net, place] = /^via (\S+) at (.*)$/.exec(line) ?? [];
    const [, done, ref] =
      /^((?:sync: )?set nets on) \d+ pads? of (\S+)$/.exec(line) ??
      /^((?:sync: )?(?:moved|turned|flipped|placed|arranged the texts of|added|re-linked|set .+ on)) (?!nets? )(\S+)(?: |$)/.exec(
        line,
      ) ??
      /^(edge: .+:) (\S+)$/.exec(line) ??
      [];
    const key = net === undefined ? (done ?? line) : `vias on ${net}`;
    const group = groups.get(key) ?? { line, items: [] };
    groups.set(key, group);
    group.items.push(ref ?? place ?? "");
  }
  return [...groups].map(([key, { line, items }]) => {
    if (items.length === 1) return line;
    if (key.startsWith("vias on ")) return `${items.length} ${key} (${firstFew(items, SHOWN_VIAS, "; ")})`;
    return items[0] ? `${key} ${firstOf(unique(items), SHOWN_PARTS)}` : `${key} (${items.length} times)`;
  });
}
