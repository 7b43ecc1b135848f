// Has the router draw a step until what it tells is true of the board as KiCad fills it. New tracks push the fills of zones
// back, so that a net can lie in more pieces than before: one of the step's is joined again, and a route that cuts any
// other net apart is taken out.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { islandsByNet, type NetItem } from "@gavrovesk/kicad/connectivity";
import {
  connections,
  cutsBy,
  type FailedConnection,
  planes,
  type RoutedConnection,
  type RouteStepResult,
  type RouteStepSpec,
} from "@gavrovesk/kicad/steproute";

export interface Tools {
  route(board: BoardFile, spec: RouteStepSpec): Promise<RouteStepResult>;
  /** The board that the step began on with these routes, filled by KiCad. */
  draw(routes: RoutedConnection[]): Promise<BoardFile>;
}

export interface WholeStep extends RouteStepResult {
  /** Those of the step's nets that have copper which reaches no pad. KiCad counts it as open. */
  loose: string[];
}

/** How often the router is asked for what is still open. */
const ROUNDS = 3;

/** `start` is filled. */
export async function routeWhole(start: BoardFile, spec: RouteStepSpec, tools: Tools): Promise<WholeStep> {
  const all: RouteStepResult = { routed: [], failed: [], ripped: 0, states: 0 };
  const reasons = new Map<string, string>();
  const spared = new Set<string>();
  let now = start;
  let { nets } = spec;
  for (let round = 1; round <= ROUNDS && nets.length > 0; round++) {
    const found = await tools.route(now, { ...spec, nets, ...(spared.size > 0 && { spared: [...spared] }) });
    all.ripped += found.ripped;
    all.states += found.states;
    all.failed = [...all.failed.filter(({ net }) => !nets.includes(net)), ...found.failed];
    if (found.routed.length === 0) {
      nets = [];
      break;
    }
    const { board, kept, cut } = await withoutCuts(start, [...all.routed, ...found.routed], spec, tools);
    now = board;
    all.routed = kept;
    for (const { route, net, why } of cut) {
      spared.add(net);
      reasons.set(nameOf(route), why);
    }
    const open = openOn(now, spec);
    nets = spec.nets.filter((net) => countOn(open, net) > countOn(all.failed, net));
  }
  const left = openOn(now, { ...spec, nets }).map((each) => all.failed.find(isSame(each)) ?? each);
  const failed = [...all.failed.filter(({ net }) => !nets.includes(net)), ...left];
  all.failed = failed.map((each) => ({ ...each, why: reasons.get(nameOf(each)) ?? each.why }));
  const isLoose = (items: NetItem[]) =>
    items.every(({ kind }) => kind !== "pad") && items.some(({ kind }) => kind !== "fill");
  const loose = [...islandsByNet(now, spec.nets)].flatMap(([net, islands]) => (islands.some(isLoose) ? net : []));
  return { ...all, loose };
}

type Named = Pick<FailedConnection, "net" | "from" | "to">;

const countOn = (all: readonly Named[], net: string) => all.filter((each) => each.net === net).length;
const nameOf = ({ net, from, to }: Named) => [net, ...[from, to || `the ${net} plane`].sort()].join(" ");
const isSame = (one: Named) => (other: Named) => nameOf(one) === nameOf(other);

/** What a step still lacks on a board. */
const openOn = (board: BoardFile, spec: RouteStepSpec): FailedConnection[] =>
  connections(board, spec, planes(board, spec.nets)).map(({ net, a, b }) => ({
    net,
    from: a.name,
    to: b?.name ?? `the ${net} plane`,
    why: "it is open again on the board as KiCad fills its zones",
    obstacles: [],
  }));

interface Removed {
  route: RoutedConnection;
  /** The net that it cut apart. */
  net: string;
  why: string;
}

/** The board with those routes that leave the nets whole which the step doesn't name. */
async function withoutCuts(
  start: BoardFile,
  routes: readonly RoutedConnection[],
  spec: RouteStepSpec,
  tools: Tools,
): Promise<{ board: BoardFile; kept: RoutedConnection[]; cut: Removed[] }> {
  let kept = [...routes];
  const cut: Removed[] = [];
  // Most pieces hang on one route. Where they don't, more go each time, so that this ends soon.
  for (let most = 1; kept.length > 0; most *= 2) {
    const board = await tools.draw(kept);
    const cuts = cutsBy(start, board, kept, spec.nets);
    if (cuts.length === 0) return { board, kept, cut };
    const gone = new Set<RoutedConnection>();
    for (const { net, pad, routes } of cuts)
      for (const route of routes.slice(0, most).flatMap((each) => withPartner(kept, each))) {
        if (gone.has(route)) continue;
        gone.add(route);
        const why = `its way cuts ${net} apart${pad === undefined ? "" : ` at ${pad}`}; a step that names ${net}, too, joins it again`;
        cut.push({ route, net, why });
      }
    kept = kept.filter((route) => !gone.has(route));
  }
  return { board: start, kept, cut };
}

/** A pair's tracks are drawn together, P before N. */
function withPartner(routes: readonly RoutedConnection[], route: RoutedConnection): RoutedConnection[] {
  const at = routes.indexOf(route);
  if (route.pair) return routes.slice(at, at + 2);
  return route.coupled === undefined ? [route] : routes.slice(at - 1, at + 1);
}
