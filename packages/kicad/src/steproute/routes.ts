// The routes that a step has drawn so far, and all that further ways have to go round. A route may be taken up
// and drawn again in another way.

import type { BoardFile } from "../board.js";
import { Obstacles, obstacles, type Placed } from "../route/obstacles.js";
import { asObstacles, type Drawn, legsOf, sizeOf } from "./search.js";
import type { RoutedConnection, RouteStepSpec } from "./types.js";

export class Routes {
  #byPlace: Map<number, RoutedConnection>;
  /** Made when somebody asks for it. */
  #around: Obstacles | undefined;
  readonly #copper = new WeakMap<RoutedConnection, Placed[]>();
  /** By net, what `aroundOwn` answered last, and for which copper. */
  readonly #ownLast = new Map<string, { copper: (readonly Placed[])[]; around: Obstacles }>();

  /** `fixed` never gives way. The given routes take the first places. */
  constructor(
    private readonly fixed: Obstacles,
    routes: readonly RoutedConnection[],
    private readonly spec: RouteStepSpec,
  ) {
    this.#byPlace = new Map(routes.entries());
  }

  /** What a new way keeps off. */
  get around(): Obstacles {
    this.#around ??= this.#over(this.inOrder().map(([, route]) => route));
    return this.#around;
  }

  /** What a new way of a net keeps off where the routes of all others give way: of its own only the vias. */
  aroundOwn(net: string): Obstacles {
    const own = this.inOrder().flatMap(([, route]) => (route.net === net && route.vias > 0 ? route : []));
    if (own.length === 0) return this.fixed;
    const copper = own.map((route) => this.copperOf(route));
    // The same, as long as these are: much is known by it.
    const last = this.#ownLast.get(net);
    if (last?.copper.length === copper.length && copper.every((each, i) => each === last.copper[i])) return last.around;
    const around = this.#over(own);
    this.#ownLast.set(net, { copper, around });
    return around;
  }

  #over(routes: readonly RoutedConnection[]): Obstacles {
    const all = new Obstacles(this.fixed);
    for (const route of routes) for (const { obstacle, layers } of this.copperOf(route)) all.add(obstacle, layers);
    return all;
  }

  /** What a route draws. */
  copperOf(route: RoutedConnection): readonly Placed[] {
    const copper = this.#copper.get(route) ?? copperOf(route, this.spec);
    this.#copper.set(route, copper);
    return copper;
  }

  /** Each with its place among the step's connections. */
  inOrder(): [place: number, route: RoutedConnection][] {
    return [...this.#byPlace].sort(([i], [j]) => i - j);
  }

  at(place: number): RoutedConnection | undefined {
    return this.#byPlace.get(place);
  }

  put(place: number, route: RoutedConnection): void {
    this.#byPlace.set(place, route);
    if (this.#around) add(this.#around, route, this.spec);
  }

  /** Gives a route that is drawn one more way to its plane. */
  extend(route: RoutedConnection, way: NonNullable<RoutedConnection["more"]>[number]): void {
    (route.more ??= []).push(way);
    this.#copper.delete(route);
    if (this.#around) add(this.#around, { net: route.net, ...way }, this.spec);
  }

  remove(places: readonly number[]): void {
    for (const place of places) this.#byPlace.delete(place);
    this.#around = undefined;
  }

  /** Puts everything back as it was if the attempt fails. */
  attempt(succeeds: () => boolean): boolean {
    const before = new Map(this.#byPlace);
    if (succeeds()) return true;
    this.#byPlace = before;
    this.#around = undefined;
    return false;
  }
}

/** What stands in a step's way on the board, but for some tracks, vias and parts. */
export function standingFor(board: BoardFile, { fields = [] }: RouteStepSpec, skip: ReadonlySet<string>): Obstacles {
  const items = obstacles(board, skip);
  if (fields.length === 0) return items;
  const all = new Obstacles(items);
  for (const { obstacle, layers } of fields)
    if (obstacle.ref === undefined || !skip.has(obstacle.ref)) all.add(obstacle, layers);
  return all;
}

type Sizes = Pick<RouteStepSpec, "geometry">;
/** What is drawn of a net. */
export type Copper = Drawn & Pick<RoutedConnection, "net" | "width">;

/** The obstacles with some routes on top. */
export function over(under: Obstacles, routes: readonly Copper[], spec: Sizes): Obstacles {
  const all = new Obstacles(under);
  for (const route of routes) add(all, route, spec);
  return all;
}

export function add(to: Obstacles, route: Copper, spec: Sizes): void {
  for (const { obstacle, layers } of copperOf(route, spec)) to.add(obstacle, layers);
}

export function copperOf(route: Copper, spec: Sizes): Placed[] {
  const { width, via } = sizeOf(spec, route.net);
  return asObstacles(route.net, legsOf(route), route.width ?? width, via);
}
