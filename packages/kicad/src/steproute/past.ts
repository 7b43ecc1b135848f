// Draws lines with an impedance past the pads that only hang on them, as an ESD diode's does. Led through such a pad, a
// line would be as narrow as that; so it runs on beside it, as wide as ever, and a short stub joins the pad.

import type { Box } from "@gavrovesk/protocol/box";
import { greatest, unique } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { disc } from "../route/distance.js";
import { type ClearanceRules, Obstacles } from "../route/obstacles.js";
import { roundPoint } from "../route/points.js";
import { leadsBetween, nearestOn } from "./ends.js";
import { add } from "./routes.js";
import { CORRIDORS, route, sizeOf } from "./search.js";
import type { ConnectionEnd, RoutedConnection, RouteStepSpec, StepConnection } from "./types.js";

/** The longest stub, from the edge of the line on, in mm. */
const STUB = 1;

/**
 * The ways of those lines that would else run through such pads, and have one past them, with their stubs. `open` tells
 * what a net lacks where some of its pads are joined last.
 */
export function drawPast(
  open: (net: string, last: readonly string[]) => StepConnection[],
  around: Obstacles,
  spec: RouteStepSpec,
  rules: ClearanceRules,
  outline: Box | null,
): RoutedConnection[] {
  const all = new Obstacles(around);
  const drawLine = (net: string, beside: readonly string[]): RoutedConnection[] => {
    const { width } = sizeOf(spec, net);
    const isBeside = ({ name }: ConnectionEnd) => beside.includes(name);
    const besideIn = (links: readonly StepConnection[]) =>
      links.flatMap(({ a, b }) => [a, ...(b ? [b] : [])].filter(isBeside));
    const usual = besideIn(open(net, [])).map(({ name }) => name);
    if (unique(usual).length === usual.length) return [];
    const links = open(net, beside);
    const pads = [...new Map(besideIn(links).map((end) => [end.name, end])).values()];
    const line = links.filter(({ a, b }) => b && !isBeside(a) && !isBeside(b));
    if (line.length === 0) return [];
    const own = new Obstacles(all);
    const drawn: RoutedConnection[] = [];
    const draw = (link: StepConnection, longest = Number.POSITIVE_INFINITY): boolean => {
      const { width } = link;
      const found = route(own, link, { ...spec, viaBudget: 0 }, rules, outline, undefined, CORRIDORS.slice(0, -1));
      if (!found.ok || found.length > longest) return false;
      const { path, length } = found;
      drawn.push({ net, ...leadsBetween(link), path, length, vias: 0, ...(width !== undefined && { width }) });
      add(own, drawn.at(-1)!, spec);
      return true;
    };
    const isDrawn =
      line.every((link) => draw(link)) &&
      pads.every((pad) => {
        const stub = stubTo(net, pad, drawn.slice(0, line.length), Math.max(pad.narrow!, spec.neck ?? width));
        return stub !== null && draw(stub, width / 2 + STUB);
      });
    if (!isDrawn) return [];
    for (const route of drawn) add(all, route, spec);
    return drawn;
  };
  return [...(spec.hanging ?? [])].flatMap(([net, pads]) => drawLine(net, pads));
}

/** From a pad to the nearest place in the middle of a line. */
function stubTo(
  net: string,
  pad: ConnectionEnd,
  line: readonly RoutedConnection[],
  width: number,
): StepConnection | null {
  const places = line.flatMap(({ path }) =>
    path.flatMap((leg) =>
      "via" in leg || !pad.layers.includes(leg.layer) ? [] : { at: nearestOn(leg.points, pad.at), layer: leg.layer },
    ),
  );
  const place = greatest(places, ({ at }) => -distance(at, pad.at));
  if (!place) return null;
  const at = roundPoint(place.at);
  const end = {
    name: `the track at ${at.join(", ")}`,
    onto: "zone" as const,
    at,
    shape: disc(at, 0.05),
    layers: [place.layer],
  };
  return { net, a: pad, b: end, length: round3(distance(pad.at, at)), width };
}
