// Sees to it that copper which is drawn again is as wide as what stood there: a class doesn't hold why somebody drew a
// track wider than it asks for, or a signal's narrower.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { connectivity } from "@gavrovesk/kicad/connectivity";
import { type CopperItem, copperItems } from "@gavrovesk/kicad/route";
import {
  isDirect,
  linksAt,
  type RoutedConnection,
  type Stood,
  stoodApart,
  stoodOn,
  widthsBetween,
} from "@gavrovesk/kicad/steproute";
import { pours } from "@gavrovesk/kicad/zones";
import { unique } from "@gavrovesk/protocol/lists";
import { firstFew } from "@gavrovesk/protocol/text";
import { isFree } from "../../layout/classify.js";
import { isRouted } from "../copper/routed.js";
import type { CopperSettings } from "../copper/types.js";
import { isThinTap, mayBeNarrow } from "../copper/width.js";

type Geometry = Pick<CopperSettings, "geometry">;

/** How wide the tracks were that are gone from a board, where somebody drew them wider than their class asks for. */
export const stoodWider = (before: BoardFile, now: BoardFile, settings: Geometry): ReadonlyMap<string, Stood> =>
  widerAmong(before, now, goneFrom(before, now), settings);

function goneFrom(before: BoardFile, now: BoardFile): CopperItem[] {
  const left = new Set(copperItems(now).map(({ uuid }) => uuid));
  return copperItems(before).filter(({ uuid, net }) => net !== null && !left.has(uuid));
}

function widerAmong(before: BoardFile, now: BoardFile, gone: readonly CopperItem[], { geometry }: Geometry) {
  const least = geometry(null).width;
  const isWider = (item: CopperItem) => {
    const { width, controlled, kind } = geometry(item.net);
    const isFree = !controlled && kind !== "diff";
    return item.kind !== "via" && isFree && item.width > Math.min(width, least) && !isRouted(item);
  };
  return new Map([...stoodApart(before, now, gone, isWider), ...stoodOn(before, gone, isWider)]);
}

/** A signal that somebody drew narrower than its class asks for. */
interface Narrow {
  /** The greatest by which its tracks that are gone had joined anything. */
  width: number;
  stood: Stood;
}

/** How wide signals stood whose tracks are gone from a board, where somebody drew them narrower than their class. */
export const stoodNarrower = (before: BoardFile, now: BoardFile, settings: Sizes): ReadonlyMap<string, Narrow> =>
  narrowerAmong(before, now, goneFrom(before, now), settings);

type Sizes = Pick<CopperSettings, "geometry" | "minWidth">;

function narrowerAmong(before: BoardFile, now: BoardFile, gone: readonly CopperItem[], { geometry, minWidth }: Sizes) {
  const isTrack = ({ kind }: CopperItem) => kind !== "via";
  // What the router drew narrower only follows a former class.
  const isNarrower = (item: CopperItem) =>
    isTrack(item) && item.width < geometry(item.net).width - SAME && !isRouted(item);
  const nets = new Set(gone.filter(isNarrower).map(({ net }) => net));
  const own = gone.filter(({ net }) => nets.has(net));
  const all = new Map([...stoodApart(before, now, own, isTrack), ...stoodOn(before, own, isTrack)]);
  return new Map(
    [...all].flatMap(([net, stood]): [string, Narrow][] => {
      const isNew = (pads: ReadonlySet<string>) =>
        !stood.otherwise.some((others) => [...pads].every((pad) => others.has(pad)));
      const widest = stood.widths.find(({ joined }) => joined.some(isNew));
      const width = Math.max(widest?.width ?? Number.POSITIVE_INFINITY, minWidth);
      const isMeant = width < geometry(net).width - SAME && mayBeNarrow(now, net, geometry(net));
      return isMeant ? [[net, { width, stood }]] : [];
    }),
  );
}

/** In mm. */
const SAME = 1e-6;

/** Which routes are not as wide as their class asks for, and which are thinner than what stood there. */
export function widthNotes(
  routed: readonly RoutedConnection[],
  { geometry }: Geometry,
  narrow: ReadonlyMap<string, Pick<Narrow, "width">> = new Map(),
): string[] {
  const ways = routed.flatMap((route) => {
    const { net, from, to, connection, width = geometry(net).width } = route;
    const ends = `${from} → ${to || "its plane"}`;
    const isBranch = width === connection?.thinner;
    return connection
      ? { net, ends, width, stood: connection.wider?.[0]?.width, atPin: isDirect(route), isBranch }
      : [];
  });
  const asNarrow = unique(routed.map(({ net }) => net)).flatMap((net) => {
    const kept = narrow.get(net);
    return kept ? `${net} ${kept.width} mm (its class: ${geometry(net).width} mm)` : [];
  });
  const all = ways.flatMap(({ stood, ...way }) => (stood === undefined ? [] : { ...way, stood }));
  const narrower = ways.filter(({ net, width, stood }) => stood === undefined && width < geometry(net).width);
  const kindOf = ({ atPin, isBranch }: (typeof narrower)[number]) => (atPin ? "pin" : isBranch ? "branch" : "tap");
  const [atPins, branches, thin] = ["pin", "branch", "tap"].map((kind) =>
    narrower.flatMap((way) =>
      kindOf(way) === kind ? `${way.net} ${way.ends}, ${way.width} mm (its class: ${geometry(way.net).width} mm)` : [],
    ),
  ) as [string[], string[], string[]];
  const kept = all.filter(({ net, width, stood }) => width >= stood && width > geometry(net).width);
  const thinner = all.filter(({ width, stood }) => width < stood);
  const beside = routed.flatMap(({ net, from, to, connection }) =>
    connection?.isThin ? `${net} ${from} → ${to || "its plane"}` : [],
  );
  const wide = unique(kept.map(({ net, width }) => `${net} ${width} mm (its class: ${geometry(net).width} mm)`));
  return [
    ...sizeless(routed, { geometry }),
    ...likeNotes(unique(routed.map(({ net }) => net)), { geometry }),
    ...(thin.length > 0
      ? [
          `As narrow as a signal’s, since they lead to mere inputs, pull-ups, dividers or the like: ${firstFew(thin, SHOWN, "; ")}. connect with a width draws one wider.`,
        ]
      : []),
    ...(branches.length > 0
      ? [
          `As wide as what can flow there wants them, since their class’s width found no way: ${firstFew(branches, SHOWN, "; ")}.`,
        ]
      : []),
    ...(atPins.length > 0
      ? [
          `Narrow from chips’ pins to the capacitors beside them, as nothing wider leads there directly: ${firstFew(atPins, SHOWN, "; ")}.`,
        ]
      : []),
    ...(beside.length > 0
      ? [
          `Drawn though tracks joined these already: those are as narrow as a signal’s, or touch a pad with their rim alone, and the supply’s current ran over them: ${firstFew(beside, SHOWN, "; ")}.`,
        ]
      : []),
    ...(wide.length > 0 ? [`Drawn as wide as what stood there: ${firstFew(wide, SHOWN, "; ")}.`] : []),
    ...(asNarrow.length > 0
      ? [
          `Drawn as narrow as what stood there: ${firstFew(asNarrow, SHOWN, "; ")}. To have the class’s width, take them off in one call and draw them in the next.`,
        ]
      : []),
    ...thinner.map(
      ({ net, ends, width, stood }) =>
        `${net} drawn ${width} mm wide where ${stood} mm stood (${ends}): no wider way was found.`,
    ),
  ];
}

/** Which supplies have their width from others, as the plan has none for them. */
export function likeNotes(nets: readonly string[], { geometry }: Geometry): string[] {
  const told = nets.flatMap((net) => {
    const { like, width } = geometry(net);
    return like === undefined ? [] : `${net} as ${like}, ${width} mm`;
  });
  return told.length > 0
    ? [
        `In no row of the layout’s classes, so as wide as the supply that their current comes from or goes on to: ${firstFew(told, SHOWN, "; ")}. A row with their own current gives them another width.`,
      ]
    : [];
}

/** Rows that name an impedance, but no width to hold it: their lines come out as wide as any signal. */
function sizeless(routed: readonly RoutedConnection[], { geometry }: Geometry): string[] {
  const rows = routed.flatMap(({ net }) => geometry(net).row ?? []);
  return unique(rows).flatMap(({ id, pairs, target, width, pair }) =>
    target && width === null && pair === null && !isFree({ pairs })
      ? `${id} is to have ${target.ohms} Ω and records no width for it: its lines are as wide as KiCad’s net class. layout_get layers names the width that holds it; record that (layout_edit class), write it (pcb_edit netclasses) and draw them again.`
      : [],
  );
}

const SHOWN = 6;

/**
 * How wide the tracks were that had joined two pads and that a call has taken off, if wider than their class asks for
 * (with the widths of their narrower places, the widest first), or a signal's narrower, or as narrow as those to a
 * supply's taps.
 */
export function stoodBetween(
  before: BoardFile,
  now: BoardFile,
  settings: CopperSettings,
  { net, from, to }: { net: string; from: string; to: string },
): number[] {
  const usual = settings.geometry(net).width;
  const all = goneFrom(before, now);
  const wider = widthsBetween(widerAmong(before, now, all, settings).get(net), from, to, usual);
  if (wider.length > 0) return wider;
  const narrow = narrowerAmong(before, now, all, settings).get(net);
  if (narrow && widthsBetween(narrow.stood, from, to, 0).length > 0) return [narrow.width];
  const gone = all.filter((item) => item.net === net);
  const [width] = widthsBetween(stoodOn(before, gone, ({ kind }) => kind !== "via").get(net), from, to, 0);
  return width !== undefined && isThinTap(now, settings, { net, from, to, width }) ? [width] : [];
}

/**
 * What a later call can't know: how wide the tracks were whose connections are left open, or joined by narrower ones.
 * Of the nets in `told` the latter is said elsewhere.
 */
export function lostWidthNotes(
  before: BoardFile,
  now: BoardFile,
  settings: Sizes,
  told: ReadonlySet<string> = new Set(),
): string[] {
  // Pours may join their pads as KiCad fills them. To read their fills takes long.
  const poured = new Set<string | null>(pours(now).map(({ net }) => net));
  const joining = goneFrom(before, now).filter(({ net }) => !poured.has(net));
  const stood = widerAmong(before, now, joining, settings);
  const narrow = narrowerAmong(before, now, joining, settings);
  if (stood.size + narrow.size === 0) return [];
  const open = [...narrow].flatMap(([net, own]) =>
    linksAt(now, net, 0)
      .filter(({ a, b }) => widthsBetween(own.stood, a, b, 0).length > 0)
      .map(({ a, b }) => `${net} ${a} → ${b}, ${own.width} mm (its class: ${settings.geometry(net).width} mm)`),
  );
  const { islands } = connectivity(now, stood.keys());
  const lost = [...stood].flatMap(([net, own]) => {
    const usual = settings.geometry(net).width;
    const isJoined = (...ends: string[]) =>
      (islands.get(net) ?? []).some(({ pads }) => ends.every((end) => pads.includes(end)));
    // What is open lacks as many links as there are gaps; by its wide tracks alone the net can be in more pieces.
    return [0, ...own.widths.map(({ width }) => width)].flatMap((least) =>
      linksAt(now, net, least).flatMap(({ a, b }) => {
        const [width] = widthsBetween(own, a, b, usual);
        const isOpen = !isJoined(a, b);
        const isMeant = width !== undefined && (isOpen ? least === 0 : least === width);
        return isMeant ? { net, isOpen, text: `${net} ${a} → ${b}, ${width} mm (its class: ${usual} mm)` } : [];
      }),
    );
  });
  const textsOf = (some: typeof lost) => some.map(({ text }) => text);
  const tell = (some: readonly string[], what: string, remedy: string) =>
    some.length > 0 ? [`${what}: ${firstFew(some, SHOWN, "; ")}. ${remedy}`] : [];
  const remedy = "Give connect or track that width; route_step keeps it only in the call that takes them off.";
  return [
    ...tell(
      textsOf(lost.filter(({ isOpen }) => isOpen)),
      "Open now, where wider tracks stood than their class asks for",
      remedy,
    ),
    ...tell(open, "Open now, where narrower tracks stood than their class asks for", remedy),
    ...tell(
      textsOf(lost.filter(({ net, isOpen }) => !isOpen && !told.has(net))),
      "Joined now by narrower tracks than stood there",
      "Draw them again with that width if they need it.",
    ),
  ];
}
