// Where the tabs go: on straight stretches that are clear of copper and parts. All copies get the same tabs, so edges
// that face each other anywhere in the panel must agree on them. Places are mm along an edge from the board's centre.

import { unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { joined, labelled, plural } from "@gavrovesk/protocol/text";
import type { PanelSettings, PlacedTab, TabBlock, TabPlan } from "@gavrovesk/protocol/wire/panel";
import { fewOf, firstOf } from "../fab/rules.js";
import { type EdgeLink, edgeLinks } from "./edges.js";
import { EDGES, type Edge, type NearEdgeItem, type PanelFacts, type Run, runsAcross } from "./facts.js";
import { boardNames, type Findings, mm } from "./findings.js";

/** Between a mouse-bite hole and copper. */
export const COPPER_CLEARANCE = 0.3;
/** Kept clear at each end of a straight run, where a corner's arc begins. */
const CORNER = 0.5;
/** Between two tabs, beyond their widths and run-ons. */
const BETWEEN = 1;
/** The narrowest gap where the fab names none: as wide as most routers' bits. */
const ROUTED = 2;
/** A tab may lie so far beside the outermost point of a round edge. */
const OFF_CREST = 0.2;
/** The length of edge that one tab holds. */
const SERVED = 60;

export interface ShortEdge {
  edge: Edge;
  /** Those of the next boards that it faces: a tab needs room on them, too. */
  facing: Edge[];
  placed: number;
  wanted: number;
}

/** `routed` is the narrowest gap that the fab mills. */
export function planTabs(
  facts: PanelFacts,
  settings: PanelSettings,
  routed = ROUTED,
): Omit<TabPlan, "boards"> & { short: ShortEdge[] } {
  const options = tabOptions(settings);
  const { width, prolong, count } = options;
  const apart = width + Math.max(2 * prolong + BETWEEN, routed);
  const { role, links } = edgeLinks(settings);
  const blocks = new Map(EDGES.map((edge) => [edge, edgeBlocks(nearOutermost(facts, edge), options)]));
  const placed: PlacedTab[] = [];
  const short: ShortEdge[] = [];
  for (const group of groupsOf(links)) {
    const { root, factors } = group;
    const members = EDGES.filter((edge) => factors.has(edge) && role[edge] !== "open");
    if (members.length === 0) continue;
    const margin = (edge: Edge) =>
      cornerMargin(
        settings,
        EDGES.some((other) => runsAcross(other) !== runsAcross(edge) && role[other] !== "open"),
      );
    const usual = count || Math.max(2, Math.ceil((runsAcross(root) ? facts.width : facts.height) / SERVED));
    const open = members.map((edge) => openLevels(facts, edge, options, margin(edge), routed));
    const { levels, wanted, places } = outermost(group, open, usual, apart);
    for (const { edge, blocks: own } of levels) {
      blocks.set(edge, own);
      // Adding 0 makes a negative zero plain.
      placed.push(...places.map((at) => ({ edge, at: round3(at * factors.get(edge)!) + 0, width })));
      if (places.length < Math.min(2, wanted)) {
        const facing = members.filter((other) => other !== edge);
        short.push({ edge, facing, placed: places.length, wanted });
      }
    }
  }
  placed.sort((a, b) => EDGES.indexOf(a.edge) - EDGES.indexOf(b.edge) || a.at - b.at);
  return { placed, blocked: [...blocks.values()].flat(), edges: role, short };
}

/** The rule by which mouse bites in copper are told of. */
export const BITTEN = "F-bites";

/** The rule by which tabs are told of that lie across a corner. */
export const BENT = "F-corners";

/** What keeps automatic tabs off. */
export interface Hindrance {
  by: readonly string[];
  /** What would hold the boards all the same, as a sentence. */
  way(): string;
}

/** `places` are those of the tabs of each copy on the panel, from its middle. */
export function tellTabs(
  out: Findings,
  settings: PanelSettings,
  places: readonly (readonly Point[])[],
  hindrance?: Hindrance,
): void {
  const { layout, rails, tabs } = settings;
  if (layout.rows * layout.cols === 1 && rails.type === "none") return;
  const narrower = tabs.width <= out.number("P-21", "min") ? "" : "narrower ";
  const boards = (which: (own: readonly Point[]) => boolean) => places.flatMap((own, i) => (which(own) ? i + 1 : []));
  for (const [count, words] of [
    [0, "No tab"],
    [1, "Only 1 tab"],
  ] as const) {
    const loose = boards(({ length }) => length === count);
    if (loose.length === 0) continue;
    const { by = [], way = () => `Try other rails, another layout, or ${narrower}tabs nearer to the parts.` } =
      hindrance ?? {};
    out.add(
      "F-tabs",
      joined([`${plural(count, "tab")} on ${boardNames(loose)} · min 2`, labelled("in the way: ", fewOf(by))], " · "),
      `${words} on ${boardNames(loose)}: a board needs two to hold.${by.length > 0 ? ` In the way: ${firstOf(by, 6)}.` : ""} ${way()}`,
    );
  }
  const hanging = boards((own) => own.length > 1 && inOneHalf(own));
  if (hanging.length > 0)
    out.add(
      "F-tabs",
      `Tabs in one half of ${boardNames(hanging)}`,
      `All tabs lie in one half of ${boardNames(hanging)}, and the other half hangs free. Other rails or another layout can hold both.`,
      "warning",
    );
}

const RAILED = { "top-bottom": "rails at the top and bottom", "left-right": "rails left and right", frame: "a frame" };

/** Nearer to parts a tab is not to be, in mm, as it may crack them when it is broken off; and narrower it breaks itself. */
const [NEAREST, NARROWEST] = [0.5, 3];

/** The other settings nearest to these with which automatic tabs hold every board, in words; null where none do. */
export function heldOtherwise(facts: PanelFacts, settings: PanelSettings, least: number, routed?: number) {
  const { rails, tabs } = settings;
  const holds = (other: PanelSettings) => {
    const { placed } = planTabs(facts, other, routed);
    const { held } = edgeLinks(other);
    const isHeld = (edges: readonly Edge[]) => placed.filter(({ edge }) => edges.includes(edge)).length > 1;
    return held.every(isHeld) && plannedPieces(other, placed).length === 1;
  };
  const types = unique([rails.type, ...(Object.keys(RAILED) as (keyof typeof RAILED)[])]);
  const widths = [tabs.width, 4, NARROWEST].filter((width, i) => i === 0 || (width < tabs.width && width >= least));
  for (const type of types)
    for (const partClearance of unique([tabs.partClearance, Math.min(tabs.partClearance, NEAREST)]))
      for (const width of widths)
        if (holds({ ...settings, rails: { ...rails, type }, tabs: { ...tabs, width, partClearance } }))
          return joined(
            [
              type !== rails.type && type !== "none" && RAILED[type],
              labelled(
                "tabs ",
                joined(
                  [
                    width !== tabs.width && `${mm(width)} wide`,
                    partClearance !== tabs.partClearance && `${mm(partClearance)} from parts`,
                  ],
                  " and ",
                ),
              ),
            ],
            ", and ",
          );
  return null;
}

/** The rule by which a panel that falls apart is told of. */
export const PIECES = "F-pieces";

const LOOSE_RAIL = "a rail";

/**
 * `pieces` have the numbers of their boards; a loose rail has none. Nothing is known of the
 * boards where no piece has any.
 */
export function tellPieces(out: Findings, pieces: readonly (readonly number[])[]): void {
  const names = pieces
    .toSorted(([a = Number.MAX_VALUE], [b = Number.MAX_VALUE]) => a - b)
    .map((boards) => (boards.length > 0 ? boardNames(boards) : LOOSE_RAIL));
  const held = names.filter((name) => name !== LOOSE_RAIL).length;
  const advice = held === 1 ? " Put the rails on edges that have tabs, or leave them out." : "";
  const text = `The panel’s outline makes ${pieces.length} pieces${held > 0 ? `: ${firstOf(names, 8)}` : ""}.${advice}`;
  out.add(PIECES, `Panel in ${pieces.length} pieces`, text);
}

/** What the tabs join, in the form that `tellPieces` takes. */
export function plannedPieces(settings: PanelSettings, placed: readonly PlacedTab[]): number[][] {
  const held = new Set(placed.map(({ edge }) => edge));
  const { joints } = edgeLinks(settings);
  const pieces = new Map(joints.flatMap(({ copy, to }) => [copy, to]).map((one) => [one, [one]]));
  for (const { copy, edge, to } of joints) {
    const [piece, other] = [pieces.get(copy)!, pieces.get(to)!];
    if (piece === other || !held.has(edge)) continue;
    piece.push(...other);
    for (const one of other) pieces.set(one, piece);
  }
  return unique(pieces.values()).map((piece) =>
    piece.flatMap((one) => (typeof one === "number" ? one + 1 : [])).sort((a, b) => a - b),
  );
}

/** A tab whose middle is so near to the board's, in mm, holds both halves. */
const MIDDLE = 0.5;

const isOneSided = (places: readonly number[]) => [1, -1].some((side) => places.every((at) => side * at > MIDDLE));

const inOneHalf = (places: readonly Point[]) => [0, 1].some((axis) => isOneSided(places.map((at) => at[axis]!)));

export function tabOptions({ cuts, tabs: { width, partClearance, count } }: PanelSettings) {
  const bites = cuts.type === "mousebites";
  const holeRadius = bites ? cuts.drill / 2 : 0;
  /** How far into the board the holes reach. */
  const holeDepth = bites ? Math.max(0, cuts.offset) + holeRadius : 0;
  return { width, prolong: bites ? cuts.prolong : 0, holeDepth, holeRadius, partClearance, count };
}

type TabOptions = ReturnType<typeof tabOptions>;

const nearOutermost = ({ items }: PanelFacts, edge: Edge) => items.filter((item) => item.edge === edge);

function edgeBlocks(items: readonly NearEdgeItem[], options: TabOptions): TabBlock[] {
  const { holeDepth, holeRadius, partClearance } = options;
  return items.flatMap(({ edge, kind, ref, what, from, to, depth }) => {
    const block = (margin: number, why: string) => [{ edge, from: from - margin, to: to + margin, why }];
    if (kind === "overhang") return block(1, `${ref} past the edge`);
    if (kind === "part") return depth < partClearance ? block(0.5, `${ref} ${depth.toFixed(2)} mm from the edge`) : [];
    return depth < holeDepth + COPPER_CLEARANCE ? block(holeRadius + COPPER_CLEARANCE, what) : [];
  });
}

/** Up to n places in the runs, ascending and at least the gap apart; symmetric ones come as ±v, and 0. */
export function choose(runs: readonly Run[], n: number, gap: number, symmetric: boolean): number[] {
  if (runs.length === 0 || n <= 0) return [];
  const [lo, hi] = [runs[0]![0], runs.at(-1)![1]];
  const picked: number[] = [];
  const free = (at: number) => picked.every((other) => Math.abs(other - at) >= gap);
  const nearest = (target: number) =>
    runs
      .map(([from, to]) => Math.min(to, Math.max(from, target)))
      .reduce((best, at) => (Math.abs(at - target) < Math.abs(best - target) ? at : best));
  if (symmetric) {
    const pairs = Math.floor(n / 2);
    for (let i = 0; i < pairs; i++) {
      const at = nearest(hi - (i * (hi - gap / 2)) / pairs);
      if (at >= gap / 2 && free(at) && free(-at)) picked.push(at, -at);
    }
    if ((n % 2 === 1 || picked.length === 0) && nearest(0) === 0 && free(0)) picked.push(0);
  } else
    for (let i = 0; i < n; i++) {
      const at = nearest(n === 1 ? hi : lo + (i * (hi - lo)) / (n - 1));
      if (free(at)) picked.push(at);
    }
  return picked.sort((a, b) => a - b);
}

/** Edges whose tabs must meet. A place t on the root is `factor` × t on a member; symmetric groups need -t as well. */
interface EdgeGroup {
  root: Edge;
  factors: Map<Edge, number>;
  symmetric: boolean;
}

function groupsOf(links: readonly EdgeLink[]): Set<EdgeGroup> {
  const groups = new Map(
    EDGES.map((root): [Edge, EdgeGroup] => [root, { root, factors: new Map([[root, 1]]), symmetric: false }]),
  );
  for (const { a, b, factor } of links) {
    const [first, second] = [groups.get(a)!, groups.get(b)!];
    const between = first.factors.get(a)! * factor * second.factors.get(b)!;
    first.symmetric ||= first === second ? between === -1 : second.symmetric;
    if (first === second) continue;
    for (const [edge, own] of second.factors) {
      first.factors.set(edge, own * between);
      groups.set(edge, first);
    }
  }
  return new Set(groups.values());
}

/** Where the edge round the corner has tabs too, the outermost holes of the two must stay a pitch apart. */
const cornerMargin = ({ cuts }: PanelSettings, shared: boolean): number =>
  shared ? Math.max(CORNER, cuts.offset + cuts.pitch / Math.SQRT2) : CORNER;

/** A level of an edge that is long enough for a tab. */
interface OpenLevel {
  edge: Edge;
  round: boolean;
  blocks: TabBlock[];
  /** Where the centres of tabs may lie. */
  centres: Run[];
}

/** From the outside in; where no level is long enough, the outermost. */
function openLevels(facts: PanelFacts, edge: Edge, options: TabOptions, corner: number, routed: number): OpenLevel[] {
  const half = options.width / 2 + options.prolong;
  /** What a router needs beside a wall, beyond the tab's run-on. */
  const slit = Math.max(0, routed - options.prolong);
  const levels = facts.levels[edge].flatMap(({ runs, walls, items, round }) => {
    const long = runs
      .map(([from, to]): Run => [from + corner + half, to - corner - half])
      .filter(([from, to]) => from <= to);
    if (long.length === 0) return [];
    const blocks = edgeBlocks(items, options);
    const beside = walls.map(([from, to]) => ({ from: from - slit, to: to + slit }));
    return {
      edge,
      round,
      blocks,
      centres: clearOf([...blocks, ...beside], round ? long.map(middleOf) : long, half),
    };
  });
  return levels.length > 0
    ? levels
    : [{ edge, round: false, blocks: edgeBlocks(nearOutermost(facts, edge), options), centres: [] }];
}

/** The tabs on the outermost levels that hold two, in both halves if any do; or else as many as any hold. */
function outermost({ factors, symmetric }: EdgeGroup, open: readonly OpenLevel[][], usual: number, gap: number) {
  const ways = combinations(open).map((levels) => {
    const shared = levels.map(({ edge, centres }) => scaled(centres, factors.get(edge)!)).reduce(intersection);
    const runs = symmetric ? intersection(shared, scaled(shared, -1)) : shared;
    const wanted = levels.some(({ round }) => round) ? 1 : usual;
    return { levels, wanted, places: choose(runs, wanted, gap, symmetric) };
  });
  const most = Math.max(...ways.map(({ places }) => Math.min(2, places.length)));
  const good = ways.filter(({ places }) => places.length >= most);
  return good.find(({ places }) => places.length > 1 && !isOneSided(places)) ?? good[0]!;
}

/** What is left of the runs for the centre of a tab that reaches `half` each way. */
const clearOf = (blocks: readonly Pick<TabBlock, "from" | "to">[], runs: Run[], half: number): Run[] =>
  blocks.reduce((left, block) => {
    const [start, end] = [block.from - half, block.to + half];
    return left.flatMap(([from, to]): Run[] => {
      if (end <= from || start >= to) return [[from, to]];
      const sides: Run[] = [
        [from, start],
        [end, to],
      ];
      return sides.filter(([a, b]) => a < b);
    });
  }, runs);

/** Each way to take one of every list, the first ones first. */
const combinations = <T>(lists: readonly (readonly T[])[]): T[][] =>
  lists.reduce<T[][]>((found, list) => found.flatMap((some) => list.map((one) => [...some, one])), [[]]);

/** A round edge is level in the middle only. Those that face each other may differ a little. */
const middleOf = ([from, to]: Run): Run => {
  const middle = (from + to) / 2;
  return [Math.max(from, middle - OFF_CREST), Math.min(to, middle + OFF_CREST)];
};

const scaled = (runs: Run[], factor: number): Run[] =>
  factor === 1 ? runs : runs.map(([a, b]): Run => [-b, -a]).reverse();

const intersection = (first: Run[], second: Run[]): Run[] =>
  first
    .flatMap(([a, b]) => second.map(([c, d]): Run => [Math.max(a, c), Math.min(b, d)]))
    .filter(([from, to]) => from <= to);
