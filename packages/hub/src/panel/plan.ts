// What is known of a panel before it is built: its size, its tabs, and all that can be judged from the settings and the
// board alone. It reads nothing but its arguments.

import { once } from "@gavrovesk/kicad/util";
import { sortedNames, unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { round2, round3 } from "@gavrovesk/protocol/rounding";
import { allOf, capitalize, plural } from "@gavrovesk/protocol/text";
import type { PanelPlan, PanelSettings, PlacedTab, TabPlan } from "@gavrovesk/protocol/wire/panel";
import { type Fab, tierLabel } from "../fab/registry.js";
import { fewOf, firstOf, hasRule } from "../fab/rules.js";
import { remember } from "../remember.js";
import { settingsFindings } from "./checks.js";
import { type EdgeLink, edgeLinks, hasRail, railGap } from "./edges.js";
import { EDGES, type Edge, type NearEdgeItem, type PanelFacts, present, type RimItem, runsAcross } from "./facts.js";
import { Findings, figure, mm as length } from "./findings.js";
import { bitePlaces, bittenBy, fixedTabs, isBent } from "./fixed.js";
import {
  BENT,
  BITTEN,
  COPPER_CLEARANCE,
  type Hindrance,
  heldOtherwise,
  plannedPieces,
  planTabs,
  tellPieces,
  tellTabs,
} from "./tabs.js";

const mm = (value: number) => length(value, 2);
/**
 * Repeated names are dropped before the limit counts, so a part with several entries takes one of
 * the `most` places.
 */
const list = (names: readonly string[], most = 6) => firstOf(unique(names), most);

/** The latest plans of a board for a fab. What proposes settings compares several, at each look at the panel. */
const plansOf = once((_: PanelFacts) => once((_: Fab) => new Map<string, PanelPlan>()));
/**
 * The limit holds for one board and one fab, since each such pair has its own map, and not for all
 * plans together.
 */
const PLANS_KEPT = 12;

/**
 * Equal settings for the same facts and fab get the very same plan object back while it is kept,
 * so a caller that changed it would change it for the next one too.
 */
export function planPanel(facts: PanelFacts, settings: PanelSettings, fab: Fab): PanelPlan {
  const kept = plansOf(facts)(fab);
  // The whole settings are the key, in the order of their properties. Equal settings written in
  // another order miss the kept plan and are planned anew, which costs time but gives the same
  // answer.
  const key = JSON.stringify(settings);
  const plan = kept.get(key) ?? makePlan(facts, settings, fab);
  remember(kept, key, plan, PLANS_KEPT);
  return plan;
}

/**
 * Each helper adds what it notices to `out`, so the order of the calls is the order of the
 * findings, after those on the settings alone. Tabs are planned just for clear-edge tabs on a
 * panel that is not V-cut. Fixed tabs yield findings but leave `tabs` null, and on a V-cut panel
 * neither kind is looked at.
 */
function makePlan(facts: PanelFacts, settings: PanelSettings, fab: Fab): PanelPlan {
  const { name, width, height, copperLayers, thickness, kicad, format, footprints, overhang, antennas } = facts;
  const { role } = edgeLinks(settings);
  const size = panelSize(facts, settings);
  const panel = { width: size.width, height: size.height, boards: settings.layout.rows * settings.layout.cols };
  const out = new Findings(fab, "plan");
  sizeFindings(out, facts, settings, panel);
  // Overhang is judged on the items that `present` returns, while `toleranceFor` below gets the
  // full facts, because footprints are copied whether or not a board gets the part.
  overhangFindings(out, { ...facts, items: present(facts) }, settings);
  const sourceTolerance = toleranceFor(out, facts, settings);
  if (settings.cuts.type === "vcut") vCutFindings(out, facts, settings);
  if (settings.rails.type === "none" && settings.assembly !== "none") heldEdgeFindings(out, facts, settings);
  const tabs =
    settings.tabs.type === "clear-edge" && settings.cuts.type !== "vcut" ? tabsFor(out, facts, settings) : null;
  if (settings.tabs.type === "fixed" && settings.cuts.type !== "vcut") fixedTabFindings(out, facts, settings);
  return {
    board: { name, width, height, copperLayers, thickness, kicad, format, footprints },
    panel,
    overhang,
    antennas: EDGES.flatMap((edge) => {
      const { mm, refs } = antennas[edge];
      // An edge with nothing past it is left out. An antenna that reaches 5 mm over an edge facing
      // another board is over that board at 3 mm spacing, but not at 5 mm, where it ends just at
      // it.
      return mm > 0 ? { edge, mm, refs, overBoard: role[edge] === "board" && mm > settings.layout.spacing } : [];
    }),
    sourceTolerance,
    tabs,
    findings: [...settingsFindings(settings, fab), ...out.all],
  };
}

/**
 * Sizes are in mm, and `boardW` and `boardH` are those of a board as it lies in the panel, after
 * rotation. One edge of each pair is asked about rails, left for the width and top for the height,
 * and a rail there counts for both sides.
 */
export function panelSize(facts: Pick<PanelFacts, "width" | "height">, settings: PanelSettings) {
  const { rows, cols, spacing, rotation } = settings.layout;
  // A rotation that is no multiple of 180 swaps the sides: 50 × 30 turned by 90 takes 30 across
  // and 50 down.
  const [boardW, boardH] = rotation % 180 === 0 ? [facts.width, facts.height] : [facts.height, facts.width];
  // Spacing lies only between boards, so there is one gap fewer than boards. Two boards of 50 mm
  // with 2 mm spacing, 5 mm rails and a rail gap of 2 mm span 2 × 50 + 2 + 2 × (5 + 2) = 116 mm.
  const span = (count: number, size: number, railed: boolean) =>
    round3(count * size + (count - 1) * spacing + (railed ? 2 * (settings.rails.width + railGap(settings)) : 0));
  return {
    width: span(cols, boardW, hasRail(settings.rails, "left")),
    height: span(rows, boardH, hasRail(settings.rails, "top")),
    boardW,
    boardH,
  };
}

function sizeFindings(
  out: Findings,
  facts: PanelFacts,
  { cuts, assembly }: PanelSettings,
  panel: PanelPlan["panel"],
): void {
  const { width, height, boards } = panel;
  const { call } = out.fab;
  const [shorter, longer] = [Math.min(width, height), Math.max(width, height)];
  const [short, dims] = [`Panel ${figure(width, 2)}×${figure(height, 2)}`, `${mm(width)} × ${mm(height)}`];
  // The shorter side is held against the least and the longer against the most, so it makes no
  // difference which way round the panel lies. With limits of 50 and 400, both 40 × 300 and 300 ×
  // 40 are told for their 40.
  const within = (id: string, least: number, most: number, who: string) => {
    if (shorter < least || longer > most)
      out.add(
        id,
        `${short} · ${least}×${least}–${most}×${most}`,
        `The panel is ${dims}; ${who} ${least} × ${least} to ${most} × ${most} mm.`,
      );
  };

  if (cuts.type === "vcut")
    within("P-11", out.number("P-11", "min"), out.number("P-11", "max"), "V-cut panels must be");

  // For standard assembly the two limits differ in weight: too small is told with the rule's own
  // severity, too large as a warning. A panel that breaks both is told only that it is too small.
  const [least, most] = out.range("P-40", assembly);
  const tier = tierLabel(out.fab, assembly);
  if (assembly !== "standard") within("P-40", least, most, `${tier} takes`);
  else if (shorter < least)
    out.add(
      "P-40",
      `${short} · min ${least}×${least}`,
      `The panel is ${dims}; ${tier} needs at least ${least} × ${least} mm.`,
    );
  else if (longer > most)
    out.add(
      "P-40",
      `${short} · max ${most}×${most}`,
      `The panel is ${dims}; ${call} keeps assembly panels within ${most} × ${most} mm where possible.`,
      "warning",
    );

  // This is about the single board, not the panel, so more rows or columns do not help.
  const [side, free] = [Math.min(facts.width, facts.height), out.number("P-16", "min")];
  if (cuts.type === "vcut" && side < free)
    out.add(
      "P-16",
      `Board side ${figure(side, 2)} · V-cut extra < ${free} mm`,
      `A board side is ${mm(side)}: V-cut costs extra under ${free} mm.`,
    );

  // Only the upper ends are judged. A panel with fewer boards than `few` or sides under `small`
  // passes, and those two numbers just complete the text.
  const [[few, many], [small, large]] = [out.range("P-41", "boards"), out.range("P-41", "sides")];
  if (assembly !== "none" && (boards > many || longer > large))
    out.add(
      "P-41",
      `${short} · ${few}–${many} boards, ${small}–${large} mm`,
      `${boards} boards, ${dims}: ${call} suggests ${few}-${many} boards and sides of ${small}-${large} mm for assembly.`,
    );
}

/** A courtyard that reaches so much too far, in mm, keeps no part from its place. */
const SLIGHT = 0.1;

/**
 * An edge gets at most one overhang finding: the next board comes before the rail, and the open
 * side is told only where neither is hit. Silkscreen is judged apart from that and can add a
 * second finding for the same edge.
 */
function overhangFindings(out: Findings, facts: PanelFacts, settings: PanelSettings): void {
  const { role } = edgeLinks(settings);
  const { spacing } = settings.layout;
  for (const edge of EDGES) {
    // The distance is that of the part reaching farthest. The text speaks of courtyards only if no
    // body passes the edge; a single body past it makes the whole group hang.
    const hang = (parts: readonly PartPast[]) => {
      const refs = unique(parts.map(({ ref }) => ref));
      const far = `${mm(Math.max(...parts.map(({ reach }) => reach)))} past the ${edge} edge`;
      if (parts.every(({ body }) => body <= 0))
        return refs.length === 1
          ? `${refs[0]}’s courtyard reaches ${far}`
          : `The courtyards of ${list(refs)} reach ${far}`;
      return `${list(refs)} ${refs.length === 1 ? "hangs" : "hang"} ${far}`;
    };
    const { board, rail } = hits(facts, settings, edge);
    // One grave part makes the finding an error. `isGrave` takes off the stretch that is courtyard
    // only: with a reach of 1.5, a body of 1.0 and an excess of 0.4, 0.4 − 0.5 is below `SLIGHT`,
    // so it stays a warning. With a body of 1.4, 0.4 − 0.1 = 0.3 is above it and makes an error,
    // if the part is fitted and the panel assembled.
    const severity = (parts: readonly Hit[]) => (parts.some((hit) => isGrave(hit, settings)) ? "error" : "warning");
    const past = partsPast(facts.items, edge);
    // The advice to wait is given only if the fab fits none of the parts; one fitted part among
    // them is enough to drop it.
    const wait = (parts: readonly Hit[]) =>
      parts.some(({ fitted }) => fitted)
        ? ""
        : ` The fab fits ${unique(parts.map(({ ref }) => ref)).length === 1 ? "none there: it" : "none of these: they"} can also wait until the boards are apart.`;
    // V-cut boards have no room between them, so leaving some means changing the cut first.
    const leave = settings.cuts.type === "vcut" ? "use mouse bites, and leave" : "leave";
    if (board.length > 0) {
      out.add(
        "F-overhang",
        `${fewOf(unique(board.map(({ ref }) => ref)))} into next board (${edge})`,
        `${hang(board)}, into the board it faces (${mm(spacing)} apart). ${capitalize(leave)} ${mm(roomFor(board))} between the boards.${wait(board)}`,
        severity(board),
      );
    } else if (rail.length > 0)
      out.add(
        "F-overhang",
        `${fewOf(unique(rail.map(({ ref }) => ref)))} over rail (${edge})`,
        `${hang(rail)}, over the rail (${mm(railGap(settings))} away): move the rails to the other edges, or ${leave} ${mm(roomFor(rail))} between them and the boards.${wait(rail)}`,
        severity(rail),
      );
    else if (past.length > 0 && role[edge] === "open")
      out.add("F-overhang", "", `${hang(past)}, on the open side of the panel.`, "info");

    const printed = facts.silk[edge];
    // Print that ends exactly at the next board passes here, whereas a part that just touches it
    // counts as a hit.
    if (role[edge] === "board" && printed.mm > spacing) {
      // Scored boards touch.
      const way = `${settings.cuts.type === "vcut" ? "mouse bites and " : ""}${Math.ceil(printed.mm)} mm between the boards`;
      out.add(
        "F-silk",
        `Silkscreen on next board (${edge})`,
        `The silkscreen of ${list(printed.refs)} reaches ${mm(printed.mm)} past the ${edge} edge, onto the board it faces: ${way} keep it off.`,
        "warning",
      );
    }
  }
}

interface PartPast {
  ref: string;
  edge: Edge;
  from: number;
  to: number;
  /**
   * In mm, measured out from the edge and including the courtyard; above 0 in all that `partsPast`
   * returns.
   */
  reach: number;
  /** The same of its body alone; 0 or less where that ends at the edge. */
  body: number;
  fitted: boolean;
}

/**
 * Depth counts inwards from the edge, so a negative one lies outside: −1.2 gives a reach of 1.2.
 * Items without a reference are dropped, and so is what rounds to 0, such as 0.004 mm. A part may
 * appear more than once, which is why callers make the references unique.
 */
const partsPast = (items: readonly NearEdgeItem[], edge: Edge): PartPast[] =>
  items.flatMap(({ ref, from, to, fitted, ...item }) => {
    const reach = round2(-item.depth);
    // Where the body's own depth is not known, the part counts as body all the way, which is the
    // stricter reading.
    const body = round2(-(item.body ?? item.depth));
    return item.edge === edge && ref !== null && reach > 0 ? { ref, edge, from, to, reach, body, fitted } : [];
  });

/** A part that hangs too far over an edge: it would need `needs` mm there, and has `excess` less. */
interface Hit extends PartPast {
  needs: number;
  excess: number;
}

/** What hangs over an edge into another board, and over a rail. */
function hits({ items }: PanelFacts, settings: PanelSettings, edge: Edge): Record<"board" | "rail", Hit[]> {
  const { role, links, railed } = edgeLinks(settings);
  const past = partsPast(items, edge);
  // An excess of 0, mere contact, is a hit. The rounding matters for that: 0.7 + 0.1 − 0.8 comes
  // out just below 0 in floating point, and the contact would be missed.
  const beyond = (room: number, needs: (part: PartPast) => number) =>
    past
      .map((part) => ({ ...part, needs: needs(part), excess: round3(needs(part) - room) }))
      .filter(({ excess }) => excess >= 0);
  // Both lists can be filled for one edge. Towards a board, the parts coming from the other side
  // use up room as well; a rail has nothing that comes to meet the part.
  return {
    board:
      role[edge] === "board" ? beyond(settings.layout.spacing, (part) => part.reach + facing(part, items, links)) : [],
    rail: railed.has(edge) ? beyond(railGap(settings), ({ reach }) => reach) : [],
  };
}

/** What nobody fits on the panel can wait until the boards are apart, and a courtyard is more than the part. */
const isGrave = ({ fitted, excess, reach, body }: Hit, { assembly }: PanelSettings) =>
  fitted && assembly !== "none" && excess - (reach - Math.max(0, body)) > SLIGHT;

/**
 * The next whole mm above the need, not the need rounded up: 2.4 and 2.0 both give 3, since at 2.0
 * the parts would still touch and count as hits. The list must not be empty, or the result is
 * minus infinity; callers check that first.
 */
const roomFor = (parts: readonly Hit[]): number => Math.floor(Math.max(...parts.map(({ needs }) => needs))) + 1;

/** The least spacing, in whole mm, with which each fitted part has its place; 0 where all have theirs. */
export function neededSpacing(facts: PanelFacts, settings: PanelSettings): number {
  // Hits on rails are gathered along with those on boards, so the answer can stem from a rail too.
  const grave = EDGES.flatMap((edge) => Object.values(hits(facts, settings, edge)).flat()).filter((hit) =>
    isGrave(hit, settings),
  );
  return grave.length > 0 ? roomFor(grave) : 0;
}

/** How far fitted parts that hang over the edge of the next board come towards a part, where they would meet. */
function facing({ edge, from, to }: PartPast, items: readonly NearEdgeItem[], links: readonly EdgeLink[]): number {
  // A link joins two edges that meet in the panel, and this edge may be either end of it. The
  // result is the largest reach found over all its links, or 0 if nothing comes the other way. A
  // reach of 1.2 facing one of 0.8 needs 2.0 mm.
  const reaches = links.flatMap(({ a, b, factor }) => {
    if (a !== edge && b !== edge) return [];
    // Places run along an edge from its middle. With a factor of 1 both edges count the same way;
    // otherwise the other one runs backwards, and 2 to 5 here is −5 to −2 there.
    const [start, end] = factor === 1 ? [from, to] : [-to, -from];
    // Stretches that only share an end do not meet, and parts the fab does not fit take no room
    // from the others.
    return partsPast(items, a === edge ? b : a).flatMap((part) =>
      part.fitted && part.from < end && part.to > start ? part.reach : [],
    );
  });
  return Math.max(0, ...reaches);
}

/** How far past the outline KiKit is to take parts along. */
function toleranceFor(out: Findings, { items, origins }: PanelFacts, { sourceTolerance: set }: PanelSettings): number {
  // The footprint of a part that no board gets is taken along, too.
  const past = EDGES.flatMap((edge) => partsPast(items, edge));
  const reach = Math.max(origins.mm, ...past.map((part) => part.reach));
  // At least 1 mm is added and the sum goes up to a whole one: a reach of 2.3 gives 4, and a board
  // with nothing past its outline gets 1.
  const needed = Math.ceil(reach + 1);
  if (set !== null && set < origins.mm)
    out.add(
      "F-source",
      "Parts beyond source tolerance",
      `Parts reach ${mm(reach)} past the outline; a source tolerance of ${mm(set)} leaves them off the copies.`,
    );
  // A tolerance from the settings wins even if it is smaller than the computed one, and a 0 stays
  // 0; only null takes the computed value.
  return set ?? needed;
}

/**
 * Called for V-cut panels only. Open edges are passed over throughout, as no cut runs along them.
 */
function vCutFindings(out: Findings, { items, straight, thickness }: PanelFacts, settings: PanelSettings): void {
  const { fab } = out;
  const { role } = edgeLinks(settings);
  const bent = EDGES.filter((edge) => role[edge] !== "open" && straight[edge].length === 0);
  if (bent.length > 0)
    out.add(
      "F-vcut",
      `No straight edge (${bent.join(", ")})`,
      `V-cuts run along straight edges, and the board has none at its ${allOf(bent)}: use mouse bites.`,
    );

  // Items past the edge have a negative depth and so count as near, too. One exactly at the least
  // distance does not.
  const near = (wanted: NearEdgeItem["kind"], least: number) =>
    items
      .filter(({ kind, edge, depth }) => kind === wanted && role[edge] !== "open" && depth < least)
      .map(({ what, edge }) => `${what} (${edge})`);

  // The distance for copper comes from the settings, that for parts below from the fab's rule. The
  // finding goes under the fab's rule where it has one, and under the general V-cut check
  // otherwise.
  const { clearance } = settings.cuts;
  const copper = near("copper", clearance);
  if (copper.length > 0)
    out.add(
      hasRule(fab, "P-14") ? "P-14" : "F-vcut",
      `Copper near V-cut · min ${mm(clearance)}`,
      `Copper within ${mm(clearance)} of a V-cut: ${list(copper)}.`,
    );

  const apart = out.number("P-14", "parts");
  const parts = near("part", apart);
  if (parts.length > 0)
    out.add(
      "P-14",
      `Parts near V-cut · min ${apart} mm`,
      `Parts within ${apart} mm of a V-cut: ${list(parts)}.`,
      "warning",
    );

  // A fab that states no least thickness gets 0, which no board falls below, so nothing is told.
  const thinnest = fab.capabilities.vcut?.minThickness ?? 0;
  if (thickness < thinnest)
    out.add(
      "F-vcut",
      `Thickness ${figure(thickness, 2)} · V-cut min ${thinnest} mm`,
      `The board is ${mm(thickness)} thick; ${capitalize(fab.call)} scores V-cuts on ${thinnest} mm and thicker.`,
    );
}

/**
 * Called only for assembled panels without rails. Then the open edges are the ones the line grips;
 * edges that face another board stay out of it, and so does copper.
 */
function heldEdgeFindings(out: Findings, { items }: PanelFacts, settings: PanelSettings): void {
  const { role } = edgeLinks(settings);
  const least = out.number("P-31", "min");
  const near = items.filter(({ kind, edge, depth }) => kind === "part" && role[edge] === "open" && depth < least);
  const refs = unique(near.map(({ what }) => what));
  if (refs.length > 0)
    out.add(
      "P-31",
      `Near edge, no rails: ${fewOf(refs)}`,
      `Without rails the assembly line holds the boards' edges; parts closer than ${least} mm: ${list(refs)}.`,
    );
}

/**
 * Plans the automatic tabs, then explains each edge that got too few, and last how well each copy
 * is held. Needs tabs of the clear-edge type, as it reads and varies their width.
 */
function tabsFor(out: Findings, facts: PanelFacts, settings: PanelSettings): TabPlan {
  const routed = out.number("P-20", "min") || undefined;
  // `short`, the edges with too few tabs, serves the findings here and is kept out of the plan
  // that is returned.
  const { short, ...plan } = planTabs(facts, settings, routed);
  // Without a number from the fab, 1 mm is the narrowest tab tried, which also keeps the search
  // below from going down to 0.
  const least = out.number("P-21", "min") || 1;
  /** Whether more than so many tabs of a width fit on an edge. */
  const fits = (edge: Edge, placed: number, width: number) => {
    // Plans all tabs again at that width. The edge does better if it is no longer among the short
    // ones, or is still there with more tabs than before.
    const { short } = planTabs(facts, { ...settings, tabs: { ...settings.tabs, width } }, routed);
    return short.every((one) => one.edge !== edge || one.placed > placed);
  };
  // Takes the name out of the reason a stretch is blocked: "pad of R5 …" becomes "R5". Names can
  // repeat, so they are made unique where they are shown.
  const obstacles = (...edges: Edge[]) =>
    plan.blocked.flatMap(({ edge, why }) => (edges.includes(edge) ? why.replace(/^pad of /, "").split(" ")[0]! : []));
  for (const { edge, facing, placed } of short) {
    const both = facing.length > 0 ? ` and, facing it, on the next board’s ${allOf(facing)}` : "";
    const lack =
      placed === 0
        ? `No clear stretch on the ${edge} edge${both} for a ${mm(settings.tabs.width)} tab`
        : `Only ${placed} tab fits on the ${edge} edge${both}`;
    const reasons =
      facing.length > 0
        ? [edge, ...facing].flatMap((side) => obstacles(side).map((what) => `${what} (${side})`))
        : obstacles(edge);
    let width = settings.tabs.width;
    // Goes down in steps of 0.5 mm, ending at the least width: from 5 with a least of 3.2 it tries
    // 4.5, 4, 3.5 and 3.2. Each step plans the panel's tabs anew.
    while (width > least && !fits(edge, placed, width)) width = Math.max(least, round3(width - 0.5));
    // The loop ends at the least width without having tried it, so the fit is asked once more
    // before the width is recommended.
    const isNarrower = width < settings.tabs.width && fits(edge, placed, width);
    const way = isNarrower ? ` ${placed === 0 ? "One" : "Two"} up to ${mm(width)} wide would fit.` : "";
    out.add(
      "P-23",
      `${plural(placed, "tab")} on ${edge}`,
      `${lack}${reasons.length > 0 ? `: ${list(reasons, 8)} in the way` : ""}.${way}`,
    );
  }
  const by = unique(obstacles(...EDGES.filter((edge) => plan.edges[edge] !== "open")));
  // Passed on as a function, so the search for other settings runs only when `tellHeld` needs its
  // answer for a finding.
  const way = () => {
    const other = heldOtherwise(facts, settings, least, routed);
    return other
      ? `They would hold with ${other}.`
      : "No other rails, width or distance from parts would do: order the boards singly, or place fixed tabs and see what they meet.";
  };
  return { ...plan, boards: tellHeld(out, facts, settings, plan.placed, { by, way }) };
}

const OTHERWISE = "Give them another number or width, or take automatic tabs, which keep off.";

/**
 * Fixed tabs stay where the settings put them, so this only tells what they meet. Three checks
 * share the names already told, and run from the gravest to the mildest.
 */
function fixedTabFindings(out: Findings, facts: PanelFacts, settings: PanelSettings): void {
  const tabs = fixedTabs(facts, settings);
  // Gives an entry for each tab and item that meet, so a part under two tabs comes twice. Items
  // without a reference go by the first word of their description.
  const met = (kind: RimItem["kind"], clearance = 0) =>
    tabs.flatMap((tab) =>
      bittenBy(facts, settings, tab, clearance).flatMap((item) =>
        item.kind === kind ? { name: item.ref ?? item.what.split(" ")[0]!, edge: tab.edge } : [],
      ),
    );
  const told = new Set<string>();
  const tell = (
    items: ReturnType<typeof met>,
    rule: string,
    short: string,
    text: string,
    severity: "error" | "warning",
  ) => {
    // Each name is told once, under the first check that finds it. If R5 has bites in its copper,
    // that is an error, and neither the clearance check nor the one for parts repeats it. Swapping
    // the calls below would turn that error into a warning.
    const fresh = items.filter(({ name }) => !told.has(name));
    if (fresh.length === 0) return;
    const names = sortedNames(new Set(fresh.map(({ name }) => name)));
    for (const name of names) told.add(name);
    const edges = allOf(EDGES.filter((edge) => fresh.some((item) => item.edge === edge)));
    out.add(rule, `${short}: ${fewOf(names)}`, `${text}: ${firstOf(names, 8)} (${edges}). ${OTHERWISE}`, severity);
  };
  // An edge is named once, however many of its tabs lie across a corner.
  const bent = unique(tabs.flatMap((tab) => (isBent(bitePlaces(facts, settings, tab)) ? [tab.edge] : [])));
  if (bent.length > 0)
    out.add(
      BENT,
      `Tabs across corners (${bent.join(", ")})`,
      `Fixed tabs lie across corners of the board’s edge (${allOf(bent)}) and can’t be broken off along a line. ${OTHERWISE}`,
    );
  tell(met("copper"), BITTEN, "Mouse bites in copper", "The fixed tabs have mouse bites in copper", "error");
  tell(
    met("copper", COPPER_CLEARANCE),
    BITTEN,
    "Mouse bites near copper",
    `The fixed tabs have mouse bites less than ${mm(COPPER_CLEARANCE)} from copper`,
    "warning",
  );
  tell(met("part"), "F-parts", "Tabs at parts", "The fixed tabs stand where parts are", "warning");
  tellHeld(out, facts, settings, tabs);
}

/** Answers how many of the tabs hold each copy. */
function tellHeld(
  out: Findings,
  facts: PanelFacts,
  settings: PanelSettings,
  placed: readonly PlacedTab[],
  hindrance?: Hindrance,
): number[] {
  // Places are measured from the middle of the unrotated board, with y growing downwards. On a
  // board of 50 × 30, a tab at 10 on the top edge is at (10, −15), and one at 5 on the left edge
  // at (−25, 5).
  const [x, y] = [facts.width / 2, facts.height / 2];
  const place = ({ edge, at }: PlacedTab): Point =>
    runsAcross(edge) ? [at, edge === "top" ? -y : y] : [edge === "left" ? -x : x, at];
  const { held } = edgeLinks(settings);
  // `held` has one list of edges for each copy, and a copy counts the tabs on just those edges.
  // Copies with fewer held edges can therefore have fewer tabs, and the numbers returned follow
  // the order of `held`.
  const boards = held.map((edges) => placed.filter(({ edge }) => edges.includes(edge)));
  const places = boards.map((tabs) => tabs.map(place));
  tellTabs(out, settings, places, hindrance);
  const pieces = plannedPieces(settings, placed);
  // A panel that hangs together is one piece, and then there is nothing to tell.
  if (pieces.length > 1) tellPieces(out, pieces);
  return boards.map(({ length }) => length);
}
