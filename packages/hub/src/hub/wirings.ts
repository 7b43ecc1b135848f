// The hub's services, a line for each, in the order in which they are closed.

import { briefWiring } from "../brief/wiring.js";
import { emWiring } from "../em/wiring.js";
import { fabWiring } from "../fab/wiring.js";
import type { Hub } from "../hub.js";
import { impedanceWiring } from "../impedance/wiring.js";
import { layoutWiring } from "../layout/wiring.js";
import { datasheetWiring, inspectorWiring, libraryWiring } from "../library/wiring.js";
import { panelWiring } from "../panel/wiring.js";
import type { Route } from "../server/files.js";
import { systemWiring } from "../setup/wiring.js";
import { simWiring } from "../sim/wiring.js";
import { thermalWiring } from "../thermal/wiring.js";
import { Lazy, type Wiring } from "./wiring.js";

/**
 * The table feeds all that is exported here: per hub, the `Lazy` holders and one record of
 * handlers, and once, on import, the list of routes. The types are derived from it too, so a new
 * entry needs no second listing in this module.
 */
const WIRINGS = {
  library: libraryWiring,
  inspector: inspectorWiring,
  datasheets: datasheetWiring,
  impedance: impedanceWiring,
  brief: briefWiring,
  layout: layoutWiring,
  sim: simWiring,
  system: systemWiring,
  thermal: thermalWiring,
  em: emWiring,
  fab: fabWiring,
  panels: panelWiring,
};

type Wirings = typeof WIRINGS;

/**
 * Keeps each service's own type under its key; an entry that is no `Wiring` becomes `never`.
 */
export type Services = {
  readonly [Name in keyof Wirings]: Wirings[Name] extends Wiring<infer Service> ? Lazy<Service> : never;
};

/**
 * `Object.fromEntries` forgets which key has which type, hence the cast. Keys keep the table's
 * order.
 */
export const servicesOf = (hub: Hub): Services =>
  Object.fromEntries(
    Object.entries<Wiring<unknown>>(WIRINGS).map(([name, wiring]) => [name, new Lazy(hub, wiring)]),
  ) as Services;

/** One record with the members of all these. */
type Merged<Each> = (Each extends unknown ? (each: Each) => void : never) extends (all: infer All) => void
  ? All
  : never;

/**
 * Handler names must differ between services: on a duplicate, `Object.assign` keeps the later
 * entry's.
 */
export const serviceHandlers = (hub: Hub): Merged<ReturnType<Wirings[keyof Wirings]["handlers"]>> =>
  Object.assign({}, ...Object.values(WIRINGS).map((wiring) => wiring.handlers(hub)));

/**
 * A wiring without `routes` adds nothing. Pairs, unlike a record, keep duplicate keys.
 */
export const SERVICE_ROUTES: readonly [string, Route][] = Object.values(WIRINGS).flatMap(({ routes = {} }) =>
  Object.entries(routes),
);
