// Has the router draw a step until what it tells is true of the board as KiCad fills it. New tracks push the fills of
// zones back, so that a net can lie in more pieces than before. One of the step's is joined again; of any other net,
// pads that were cut off get a via to their plane. Where none fits beside the route that cut them off, they get it
// first, and the route is looked for again round it; else it is taken out.

import { type BoardFile, segmentDistance } from "@gavrovesk/kicad/board";
import { hasPad, islandsByNet, isStray, type NetItem } from "@gavrovesk/kicad/connectivity";
import { type CopperItem, copperItems } from "@gavrovesk/kicad/route";
import {
  type Cut,
  connections,
  coversAll,
  cutsBy,
  type EarlierRoutes,
  type Ends,
  endsToAvoid,
  type FailedConnection,
  isBlocked,
  isLost,
  isOver,
  linkName,
  notTried,
  planes,
  type RoutedConnection,
  type RouteStepResult,
  type RouteStepSpec,
  refOf,
  THIN,
  upheld,
} from "@gavrovesk/kicad/steproute";
import { groupBy, unique } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { plural } from "@gavrovesk/protocol/text";

export interface Tools {
  route(board: BoardFile, spec: RouteStepSpec): Promise<RouteStepResult>;
  /** The board that the step began on with these routes, filled by KiCad. */
  draw(routes: RoutedConnection[]): Promise<BoardFile>;
  /** A step of other nets on the same layers. */
  specOf(nets: string[]): RouteStepSpec;
}

export interface WholeStep extends RouteStepResult {
  /** What leads pads to their planes again that the step's tracks cut off. */
  rejoined: RoutedConnection[];
  /** The board with all of it, and what was drawn there in its order. */
  board: BoardFile;
  drawn: RoutedConnection[];
  /** Whether it is a further try that was not drawn, as it can't win any more: its routes are on no board. */
  isGivenUp?: boolean;
}

/** How often the router is asked for what is still open. */
const ROUNDS = 3;
/** After so many boards KiCad is asked for no more than an end needs: it fills a large one in a minute. */
const BOARDS = 30;
/** So many of them may tell which routes cut nothing apart, as long as there is a round to draw the others anew. */
const BACK = 6;
/**
 * What a step whose time is over still gets to join what its own tracks have cut apart, in ms: pads side by side,
 * mostly.
 */
const MENDING_MS = 20_000;

/** How far a step is. */
interface Standing extends Pick<RouteStepResult, "routed" | "failed"> {
  now: BoardFile;
  open: FailedConnection[];
  rejoined: RoutedConnection[];
  ahead: RoutedConnection[];
}

interface Counted extends Tools {
  isSpent(): boolean;
  /** Vias that lead pads to their planes before a route closes them in: on every board that is drawn. */
  ahead: RoutedConnection[];
}

function counted(tools: Tools, spec: RouteStepSpec): Counted {
  let drawn = 0;
  const ahead: RoutedConnection[] = [];
  const draw = (routes: RoutedConnection[]) => {
    drawn++;
    return tools.draw([...ahead, ...routes]);
  };
  return { ...tools, draw, ahead, isSpent: () => drawn >= BOARDS || isOver(spec) };
}

/** `start` is filled. */
export async function routeWhole(start: BoardFile, spec: RouteStepSpec, given: Tools): Promise<WholeStep> {
  const tools = counted(given, spec);
  const all: RouteStepResult = { routed: [], failed: [], ripped: 0, states: 0 };
  const reasons = new Map<string, Reason>();
  /** The same for those that are looked for again round vias which were set for them. */
  const first = new Map<string, Reason>();
  /** What those had cut off. */
  const led = new Map<string, Removed>();
  /** How the step stood before its routes at some parts gave way to other vias there. */
  let before: Standing | null = null;
  const spared = new Set<string>();
  const blocked = new Map<string, Ends[]>();
  let now = start;
  let rejoined: RoutedConnection[] = [];
  let open: FailedConnection[] = [];
  const short = () => spec.nets.filter((net) => countOn(open, net) > countOn(all.failed, net));
  let again = spec.nets;
  let isMending = false;
  for (let round = 1; round <= ROUNDS && !isMending; round++) {
    isMending = round > 1 && isOver(spec);
    if (round > 1 && !isMending && tools.isSpent()) break;
    const barred = isMending ? [] : all.failed.flatMap((each) => led.get(linkName(each)) ?? []);
    const stood = { now, open, rejoined, ahead: [...tools.ahead], routed: all.routed, failed: all.failed };
    const beside = barred.length > 0 ? await leadBeside(all.routed, rejoined, barred, tools) : null;
    if (beside) {
      before = stood;
      all.routed = beside.kept;
      all.failed = all.failed.filter(({ net }) => !beside.lines.includes(net));
      now = await tools.draw([...all.routed, ...rejoined]);
      open = openOn(now, { ...spec, blocked });
      again = unique([...again, ...beside.lines]);
    }
    const nets = isMending ? short() : unique([...again, ...linkedElsewhere(now, spec, all.failed, blocked)]);
    if (nets.length === 0) break;
    const avoided = [...spared];
    const found = await tools.route(now, {
      ...{ ...spec, nets, blocked, ...(isMending && { until: Date.now() + MENDING_MS }) },
      ...(spec.yielding && { yielding: yieldingBut(now, spec.yielding, tools.ahead) }),
      ...(avoided.length > 0 && { spared: avoided }),
      ...(all.routed.length > 0 && {
        earlier: earlierOn(now, start, all.routed, [...tools.ahead, ...rejoined], spec.nets),
      }),
    });
    // To draw and fill what a further try finds takes so long that there has to be time for it.
    const isGivenUp = isLost(spec, found.failed) || (spec.lostAt !== undefined && isOver(spec));
    if (round === 1 && isGivenUp) return { ...found, rejoined: [], board: start, drawn: [], isGivenUp };
    all.ripped += found.ripped;
    all.states += found.states;
    all.failed = [
      ...all.failed.filter(({ net }) => !nets.includes(net)),
      ...nets.flatMap((net) => leftOf(net, all.failed, found)),
    ];
    // Without new copper the same links would fail again.
    again = [];
    if (found.routed.length === 0) continue;
    const stay = all.routed.filter((_, i) => !found.moved?.includes(i));
    const boards = round < ROUNDS ? BACK : Number.POSITIVE_INFINITY;
    const whole = await withoutCuts(start, stay, found.routed, spec, tools, boards);
    now = whole.board;
    all.routed = whole.kept;
    rejoined = whole.rejoined;
    const ahead = round < ROUNDS ? await leadAhead(now, whole.out, tools) : [];
    if (ahead.length > 0) now = await tools.draw([...all.routed, ...rejoined]);
    /** What may only have gone with another: the next round tells. */
    const doubtful: string[] = [];
    for (const removed of whole.out) {
      const { route, net, pads, reason } = removed;
      // It is looked for again, round the vias of those pads.
      if (pads.some((pad) => ahead.includes(pad))) {
        first.set(linkName(route), { ...reason, obstacles: [] });
        led.set(linkName(route), removed);
        continue;
      }
      reasons.set(linkName(route), reason);
      const wentRound = avoided.includes(net) && found.routed.includes(route);
      const ends = route.connection && endsToAvoid(spec, route.connection);
      if (!wentRound && !coversAll(start, net, spec.layers)) spared.add(net);
      else if (whole.isUnsure) doubtful.push(route.net);
      else all.failed.push({ ...failedOf(route, reason.why), ...(ends && { ends }) });
    }
    open = openOn(now, { ...spec, blocked });
    again = unique([...short(), ...doubtful]);
  }
  if (before && open.length >= before.open.length) {
    ({ now, open, rejoined } = before);
    Object.assign(all, { routed: before.routed, failed: before.failed });
    tools.ahead.splice(0, tools.ahead.length, ...before.ahead);
    again = [];
  }
  if (all.failed.length + again.length > 0 && tools.ahead.length > 0) {
    const ahead = tools.ahead.splice(0);
    const bare = await withRejoined(start, all.routed, spec, tools);
    if (bare.cuts.length > 0) tools.ahead.push(...ahead);
    else {
      now = bare.board;
      rejoined = bare.rejoined;
      open = openOn(now, { ...spec, blocked });
      // What was in the way then is not there now.
      for (const [link, reason] of first) if (!reasons.has(link)) reasons.set(link, reason);
    }
  }
  const more = short();
  const untried = (each: FailedConnection) => (isOver(spec) ? notTried(each) : each);
  const left = open
    .filter(({ net }) => more.includes(net))
    .map((each) => all.failed.find(isSame(each)) ?? untried(each));
  const failed = [...all.failed.filter(({ net }) => !more.includes(net)), ...left];
  const isOpen = apartOn(now, unique(failed.map(({ net }) => net)));
  // What a way cut apart is the reason where there was time to look for another.
  all.failed = failed.filter(isOpen).map((each) => (each.late ? each : { ...each, ...reasons.get(linkName(each)) }));
  const { ahead } = tools;
  const drawn = [...ahead, ...all.routed, ...rejoined];
  return { ...all, rejoined: [...ahead, ...rejoined], board: now, drawn };
}

/** Draws some nets of such a step again, together with what it lacks. Its other routes stay. */
export async function routeAgain(
  before: WholeStep,
  nets: readonly string[],
  spec: RouteStepSpec,
  tools: Tools,
): Promise<WholeStep> {
  const stays = ({ net }: { net: string }) => !nets.includes(net);
  const kept = before.drawn.filter(stays);
  const all = unique([...before.failed.map(({ net }) => net), ...nets]);
  const made = await routeWhole(
    await tools.draw(kept),
    { ...spec, nets: all, ...(before.failed.length > 0 && { lostAt: before.failed.length }) },
    { ...tools, draw: (routes) => tools.draw([...kept, ...routes]) },
  );
  return {
    ...made,
    routed: [...before.routed.filter(stays), ...made.routed],
    rejoined: [...before.rejoined, ...made.rejoined],
    drawn: [...kept, ...made.drawn],
    ripped: before.ripped + made.ripped,
    states: before.states + made.states,
  };
}

/**
 * What may still give way beside the vias that were set ahead: where one takes the old way of its pad to the plane, it
 * is not drawn twice, and that way has to stay.
 */
function yieldingBut(board: BoardFile, yielding: readonly string[], ahead: readonly RoutedConnection[]): string[] {
  const lies = (point: Point, line: readonly Point[]) => segmentDistance(point, line[0]!, line.at(-1)!) < SAME;
  const isUsedBy = ({ kind, layers, points }: CopperItem, { path, drop }: RoutedConnection) =>
    kind === "via"
      ? [drop, ...path.map((leg) => "via" in leg && leg.via)].some((at) => at && distance(at, points[0]!) < SAME)
      : path.some((leg) => {
          if ("via" in leg || leg.layer !== layers[0]) return false;
          const lines = leg.points.slice(1).map((to, i) => [leg.points[i]!, to]);
          return lines.some((line) => line.every((end) => lies(end, points)) || points.every((end) => lies(end, line)));
        });
  const isUsed = (item: CopperItem) => ahead.some((way) => way.net === item.net && isUsedBy(item, way));
  const used = new Set(copperItems(board).flatMap((item) => (isUsed(item) ? item.uuid : [])));
  return yielding.filter((uuid) => !used.has(uuid));
}

/** Places closer than this, in mm, are one. */
const SAME = 0.001;

/** Whether two ends lie apart: a way that failed may have been made by another connection's, drawn later. */
function apartOn(board: BoardFile, nets: readonly string[]): (link: Named) => boolean {
  const islands = islandsByNet(board, nets);
  /** Several pads of a part can have one number. */
  const places = new Map<string, Set<NetItem[]>>();
  for (const items of [...islands.values()].flat())
    for (const { kind, id } of items) if (kind === "pad") places.set(id, (places.get(id) ?? new Set()).add(items));
  return ({ net, from, to }) => {
    const [a, b] = [places.get(from), places.get(to)];
    if (a && b) return new Set([...a, ...b]).size > 1;
    // The other end may lie on a track or a via, which has no name of its own.
    const isOnCopper = (a ?? b) !== undefined && to !== planeOf(net);
    return !isOnCopper || islands.get(net)!.filter(hasPad).length > 1;
  };
}

/**
 * Gives pads that routes cut off for good their vias before those are drawn again, and answers which pads have one now.
 */
async function leadAhead(board: BoardFile, out: readonly Removed[], tools: Counted): Promise<string[]> {
  const has = new Set(tools.ahead.map(({ from }) => from));
  const lacking = out.filter(({ pads }) => pads.length > 0 && !pads.some((pad) => has.has(pad)));
  if (lacking.length === 0 || tools.isSpent()) return [];
  const nets = unique(lacking.map(({ net }) => net));
  const cutOff = unique(lacking.flatMap(({ pads }) => pads));
  const { routed } = await tools.route(board, { ...tools.specOf(nets), cutOff, ahead: true });
  const vias = routed.filter(isBeside);
  tools.ahead.push(...vias);
  return vias.map(({ from }) => from);
}

/** So many routes at most are looked for again together with a pad's via: a crystal has no more. */
const MOST_BESIDE = 6;

/**
 * Other vias for pads where those that were set ahead bar the very lines for which they make way: looked for together
 * with all lines at the pads' parts. Answers what stays of the step's routes, and the nets that are to be drawn again;
 * null where no such vias are found.
 */
async function leadBeside(
  routed: readonly RoutedConnection[],
  rejoined: readonly RoutedConnection[],
  barred: readonly Removed[],
  tools: Counted,
): Promise<{ kept: RoutedConnection[]; lines: string[] } | null> {
  const cutOff = unique(barred.flatMap(({ pads }) => pads));
  const refs = unique(cutOff.map(refOf));
  const there = routed.filter(({ from, to }) => [from, to].some((end) => refs.includes(refOf(end))));
  const lines = unique([...barred.map(({ route }) => route), ...there].map(({ net }) => net));
  const kept = routed.filter(({ net }) => !lines.includes(net));
  if (routed.length - kept.length > MOST_BESIDE) return null;
  const before = tools.ahead.splice(0);
  const stay = before.filter(({ from }) => !cutOff.includes(from));
  tools.ahead.push(...stay);
  const board = await tools.draw([...kept, ...rejoined]);
  const nets = unique(barred.map(({ net }) => net));
  const found = await tools.route(board, { ...tools.specOf([...nets, ...lines]), refs, ahead: true });
  const vias = found.routed.filter((way) => isBeside(way) && cutOff.includes(way.from));
  const isLed = barred.every(({ pads }) => vias.some(({ from }) => pads.includes(from)));
  if (isLed && !found.failed.some(({ net }) => lines.includes(net))) {
    tools.ahead.push(...vias);
    return { kept, lines };
  }
  tools.ahead.splice(0, tools.ahead.length, ...before);
  return null;
}

/** Those of some nets that have copper which reaches no pad. KiCad counts it as open. */
export const looseOn = (board: BoardFile, nets: readonly string[]): string[] =>
  [...islandsByNet(board, nets)].flatMap(([net, islands]) => (islands.some(isStray) ? net : []));

/**
 * The nets whose pieces may be linked elsewhere than where no way was found, which then counts as blocked. Each once.
 */
function linkedElsewhere(
  board: BoardFile,
  spec: RouteStepSpec,
  failed: readonly FailedConnection[],
  blocked: Map<string, Ends[]>,
): string[] {
  const links = failed.flatMap(({ net, ends }) => (ends && !blocked.has(net) ? { net, ends } : []));
  if (links.length === 0) return [];
  for (const [net, own] of groupBy(links, (link) => link.net))
    blocked.set(
      net,
      own.map(({ ends }) => ends),
    );
  const nets = unique(links.map(({ net }) => net));
  const now = { ...spec, nets, blocked };
  const others = connections(board, now, planes(board, nets)).filter(
    ({ net, a, b }) => b && !isBlocked(now, net, a.at, b.at),
  );
  return unique(others.map(({ net }) => net));
}

/**
 * What a net lacks after a further try. Where that has joined nothing, the nearest ends tell best what is in the way.
 */
function leftOf(net: string, before: readonly FailedConnection[], { routed, failed }: RouteStepResult) {
  const [were, are] = [before, failed].map((all) => all.filter((each) => each.net === net)) as [
    FailedConnection[],
    FailedConnection[],
  ];
  if (were.length !== are.length || routed.some((route) => route.net === net)) return are;
  const closedBy = unique([...were, ...are].flatMap((each) => each.closedBy ?? []));
  const without = unique([...were, ...are].flatMap((each) => each.without ?? []));
  const inWay = unique([...were, ...are].flatMap((each) => each.inWay ?? []));
  return were.map((each) => ({
    ...each,
    ...(closedBy.length > 0 && { closedBy }),
    ...(without.length > 0 && { without }),
    ...(inWay.length > 0 && { inWay }),
  }));
}

/** What the step has drawn so far, which may move; but not what leads pads to their planes again. */
function earlierOn(
  board: BoardFile,
  start: BoardFile,
  routed: readonly RoutedConnection[],
  rejoined: readonly RoutedConnection[],
  nets: readonly string[],
): EarlierRoutes {
  const isOwn = ({ net }: { net: string | null }) => net !== null && nets.includes(net);
  const had = new Set(copperItems(start).map(({ uuid }) => uuid));
  const copper = copperItems(board).flatMap((item) => (isOwn(item) && !had.has(item.uuid) ? item.uuid : []));
  const fixed = rejoined.filter(isOwn).map(({ connection: _, ...route }) => route);
  return { routes: [...routed, ...fixed], copper };
}

type Named = Pick<FailedConnection, "net" | "from" | "to">;

const planeOf = (net: string) => `the ${net} plane`;

const countOn = (all: readonly Named[], net: string) => all.filter((each) => each.net === net).length;
const isSame = (one: Named) => (other: Named) => linkName(one) === linkName(other);

/** What a step still lacks on a board. */
function openOn(board: BoardFile, spec: RouteStepSpec): FailedConnection[] {
  const poured = planes(board, spec.nets);
  return connections(board, spec, poured).map(({ net, a, b, isThin }) => {
    const as = poured.has(net) ? " as KiCad fills its zones" : "";
    const why = isThin ? THIN : `it is open again on the board${as}; another call looks for its way`;
    return failedOf({ net, from: a.name, to: b?.name ?? "" }, why);
  });
}

const failedOf = ({ net, from, to }: Named, why: string): FailedConnection => ({
  net,
  from,
  to: to || planeOf(net),
  why,
  obstacles: [],
});

interface Suspect {
  route: RoutedConnection;
  /** The net that it cut apart. */
  net: string;
  /** Those that were cut off. */
  pads: string[];
}

interface Removed extends Suspect {
  reason: Reason;
}

/** Why a connection stays open whose way was taken out. */
type Reason = Pick<FailedConnection, "why" | "cuts" | "without" | "late"> &
  Partial<Pick<FailedConnection, "obstacles">>;

/** Some routes on the board, and what they cut apart there for good. */
interface Drawn {
  board: BoardFile;
  kept: RoutedConnection[];
  rejoined: RoutedConnection[];
  cuts: Cut[];
}

/**
 * The board with those routes that leave whole what the step doesn't join again itself, as the earlier ones did. At
 * most so many boards are drawn to put back what went with the others.
 */
async function withoutCuts(
  start: BoardFile,
  earlier: readonly RoutedConnection[],
  found: readonly RoutedConnection[],
  spec: RouteStepSpec,
  tools: Counted,
  boards: number,
): Promise<Drawn & { out: Removed[]; isUnsure: boolean }> {
  const routes = [...earlier, ...found];
  // What ends on a route that was taken out comes back with it, and else isn't drawn.
  const draw = async (kept: RoutedConnection[]) => ({
    ...(await withRejoined(start, upheld(kept, routes), spec, tools)),
    kept,
  });
  const out: Suspect[] = [];
  let now = await draw(routes);
  // Most pieces hang on one route. Where they don't, more go each time, so that this ends soon.
  for (let most = 1; now.cuts.length > 0; most *= 2) {
    const gone = new Set<RoutedConnection>();
    for (const { net, pads, routes } of now.cuts) {
      const own = routes.filter((route) => found.includes(route));
      const suspects = (own.length > 0 ? own : routes).slice(0, most);
      for (const route of suspects.flatMap((each) => withPartner(now.kept, each))) {
        if (gone.has(route)) continue;
        gone.add(route);
        out.push({ route, net, pads });
      }
    }
    now = await draw(now.kept.filter((route) => !gone.has(route)));
  }
  const units = out.map(({ route }) => route).filter((route) => !isSecond(route));
  let left = boards;
  const isEnough = () => left <= 0 || tools.isSpent();
  const drawBack = (kept: RoutedConnection[]) => {
    left--;
    return draw(kept);
  };
  now = await withBack(now, units, routes, drawBack, isEnough);
  // One that went alone is known to cut.
  const isSure = units.length < 2 || !isEnough();
  const reasonOf = ({ route, net, pads }: Suspect): Reason => {
    if (!isSure && isOver(spec)) {
      const { why, late } = notTried(route);
      return { why, late };
    }
    const cuts = isSure ? "its way cuts" : "its way, or one near it, cuts";
    const where = pads.length === 0 ? "" : ` at ${pads[0]}`;
    const isOwn = spec.nets.includes(net);
    const way = isOwn ? "no via fits there" : `a step that names ${net}, too, may join it again`;
    return { why: `${cuts} ${net} apart${where}; ${way}`, without: [], ...(!isOwn && { cuts: net }) };
  };
  const removed = out
    .filter(({ route }) => !now.kept.includes(route))
    .map((suspect) => ({ ...suspect, reason: reasonOf(suspect) }));
  return { ...now, kept: upheld(now.kept, routes), out: removed, isUnsure: left <= 0 && !tools.isSpent() };
}

/**
 * Puts those routes back that cut nothing apart: they went because they lay near one that did. All together they do.
 */
async function withBack(
  now: Drawn,
  out: readonly RoutedConnection[],
  order: readonly RoutedConnection[],
  draw: (kept: RoutedConnection[]) => Promise<Drawn>,
  isSpent: () => boolean,
): Promise<Drawn> {
  if (out.length < 2 || isSpent()) return now;
  const middle = Math.ceil(out.length / 2);
  const [one, other] = [out.slice(0, middle), out.slice(middle)];
  const drawWith = ({ kept }: Drawn, half: readonly RoutedConnection[]) => {
    const back = new Set([...kept, ...half.flatMap((route) => withPartner(order, route))]);
    return draw(order.filter((route) => back.has(route)));
  };
  // KiCad mostly waits as it fills zones, so two boards take hardly longer than one.
  const [first, second] = await Promise.all([drawWith(now, one), drawWith(now, other)]);
  if (first.cuts.length === 0) return withBack(first, other, order, draw, isSpent);
  const before = await withBack(now, one, order, draw, isSpent);
  if (before !== now && isSpent()) return before;
  const both = before === now ? second : await drawWith(before, other);
  return both.cuts.length === 0 ? both : withBack(before, other, order, draw, isSpent);
}

/** Draws some routes, and leads pads that they cut off to their planes again where that takes no more than a via. */
async function withRejoined(
  start: BoardFile,
  kept: RoutedConnection[],
  spec: RouteStepSpec,
  tools: Tools,
): Promise<Drawn> {
  if (kept.length === 0) return { board: start, kept, rejoined: [], cuts: [] };
  // A step that serves some parts leaves the others' pads open.
  const own = spec.refs.length === 0 ? spec.nets : [];
  const board = await tools.draw(kept);
  const cuts = cutsBy(start, board, kept, own);
  const cutOff = cuts.flatMap(({ pads }) => pads);
  if (cutOff.length === 0) return { board, kept, rejoined: [], cuts };
  const { routed } = await tools.route(board, { ...tools.specOf(unique(cuts.map(({ net }) => net))), cutOff });
  const rejoined = routed.filter(isBeside);
  if (rejoined.length === 0) return { board, kept, rejoined, cuts };
  const whole = await tools.draw([...kept, ...rejoined]);
  return { board: whole, kept, rejoined, cuts: cutsBy(start, whole, kept, own) };
}

/** The longest track to a via that leads a pad to its plane again, in mm. */
const BESIDE = 3;
/** Whether a way leads a pad to its plane again, by a via of its own or on a pad beside it. */
const isBeside = ({ drop, to, length }: RoutedConnection) => (!!drop || to !== "") && length <= BESIDE;

export function rejoinedNote(rejoined: readonly RoutedConnection[]): string {
  const isMore = rejoined.some(({ vias }) => vias > 1);
  const pads = rejoined.map(({ net, from, to, vias }) => {
    const how = vias === 0 ? `, on ${to}` : isMore ? `, ${plural(vias, "via")}` : "";
    return `${from} (${net}${how})`;
  });
  const isInwards = rejoined.some(({ vias }) => vias === 0);
  const by = isMore ? "vias lead them there again" : "a via leads each there again";
  const back = isInwards ? `${by}, or a track to a pad beside it` : by;
  return `The new tracks cut these pads off from their planes; ${back}: ${pads.join(", ")}.`;
}

/** Tells of those whose vias end on no more than small pieces of their planes. */
export const smallPiecesNote = (rejoined: readonly RoutedConnection[]): string =>
  `The new tracks cut these pads off from their planes, too, of which only small pieces are in reach there, so that their currents go on by other vias, maybe a long way round: ${rejoined.map(({ net, from }) => `${from} (${net})`).join(", ")}. Draw the tracks round them elsewhere, or move their parts.`;

export const spokesNote = (spokes: readonly RoutedConnection[]): string =>
  `Tracks leave these pads too few spokes into their pours; a piece of track, which KiCad counts as one, leads from each: ${unique(spokes.map(({ net, from }) => `${from} (${net})`)).join(", ")}.`;

const isSecond = ({ coupled, apart }: RoutedConnection) => coupled !== undefined || apart === "second";

/** A pair's tracks are drawn together, P before N. */
function withPartner(routes: readonly RoutedConnection[], route: RoutedConnection): RoutedConnection[] {
  const at = routes.indexOf(route);
  if (route.pair || route.apart === "first") return routes.slice(at, at + 2);
  return isSecond(route) ? routes.slice(at - 1, at + 1) : [route];
}
