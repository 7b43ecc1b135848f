// How wide a track may be: its class decides, and only near a pad too narrow for it may the track of a power net or
// of a controlled line be less.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { EditError } from "@gavrovesk/kicad/errors";
import { PIN_NECK, padByName, withNecks } from "@gavrovesk/kicad/route";
import { refOf } from "@gavrovesk/kicad/steproute";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { greatest } from "@gavrovesk/protocol/lists";
import { lineLength, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { joined } from "@gavrovesk/protocol/text";
import { isSupply } from "../../layout/acrossparts.js";
import { branchFault } from "../../layout/checks/routing/branch.js";
import { CARRYING, COOL, classWidth } from "../../layout/ipc.js";
import { isCoolNeck, lengthOffPads } from "../../layout/shortnecks.js";
import { leadsToTap } from "../../layout/taps.js";
import type { ConnectOp, TrackOp } from "../pcbops/types.js";
import { type CopperRun, type NewTrack, standingOn } from "./run.js";
import type { CopperSettings, NetGeometry, ThinTrack } from "./types.js";

/** A short leg into a pad that is narrower than the class's tracks, or from a chip's pin to its capacitor. */
export interface Neck {
  pad: string;
  /** The smaller of the pad's two sizes. */
  narrow: number;
  /** How narrow the leg may be. */
  least: number;
  /** The leg's beyond its pads. */
  length: number;
}

/** How long a leg may be beyond its pads and count as a neck, in mm. */
const NECK = 1;
const EPS = 1e-9;
/** How far a controlled line may be off its class's geometry, in mm. */
export const CONTROLLED = 0.0005;

/** Classes whose tracks carry current, so that they keep their width. */
const WIDE: ReadonlySet<string | null> = new Set([...CARRYING, "ground"]);
/** Those whose tracks only have to lead somewhere. */
export const SIGNALS: ReadonlySet<string | null> = new Set(["signal", "analog", "clock"]);

/** Whether somebody may have had a reason to draw a net narrower than its class: it carries no current to speak of. */
export function mayBeNarrow(board: BoardFile, net: string, { kind, controlled, row, like }: NetGeometry): boolean {
  if (controlled || row?.current || like !== undefined) return false;
  return kind === null ? !isGround(net) && !isSupply(board, net) : SIGNALS.has(kind);
}

/** How a net's single track is drawn by hand: one of a pair with an impedance is as wide as beside its partner. */
export const singly = (geometry: NetGeometry): NetGeometry =>
  geometry.controlled && geometry.kind === "diff" && geometry.pair
    ? { ...geometry, width: geometry.pair.width }
    : geometry;

/** How narrow a supply's track from a chip's pin to its capacitor may be: it may carry all of the net's current. */
export function pinWidth({ geometry }: Pick<CopperSettings, "geometry">, net: string): number | undefined {
  const { kind, width, row } = geometry(net);
  const least = row?.current ? classWidth(row.current, COOL, geometry(null).width) : width;
  return kind === "power" && least < width ? least : undefined;
}

/**
 * The width to draw; throws `EditError` for one that the net may not have. `which` tells the track from the call's
 * others, and `orElse` hears what only the current of a branch may allow.
 */
export function widthFor(
  net: string,
  asked: number | undefined,
  geometry: NetGeometry,
  settings: Pick<CopperSettings, "minWidth">,
  neck: Neck | null = null,
  which = () => "",
  orElse = (refusal: string): void => {
    throw new EditError(refusal);
  },
): number {
  const { width, kind, controlled, row, like } = geometry;
  if (asked === undefined) return width;
  if (asked < settings.minWidth - EPS)
    throw new EditError(`${net}: ${asked} mm is under the board's narrowest track (${settings.minWidth} mm).`);
  if (controlled && Math.abs(asked - width) > CONTROLLED && !(neck && asked < width && asked >= neck.least - 1e-6)) {
    throw new EditError(
      `${net} is controlled (${row?.target?.ohms ?? ""} Ω): its width is its class's, ${width} mm; change the class (layers phase) to change it. Without a width it necks by itself where a narrower pad's neighbours leave no room.`,
    );
  }
  if (!WIDE.has(kind) || like !== undefined || asked >= width - EPS || (neck && asked >= neck.least - 1e-6))
    return asked;
  const why = neck
    ? neck.least < neck.narrow
      ? `from ${neck.pad} to its capacitor ${neck.least} mm will do`
      : `a neck into ${neck.pad} is no narrower than the pad (${neck.narrow} mm)`
    : `a neck that reaches ${NECK} mm or less beyond the pad (${PIN_NECK} mm from a chip’s pin to a capacitor, and to a pour or a wide pad of the net where its recorded current leaves it cool), one leg into a pad of the net narrower than that (from or to the pad), may be as narrow as the pad`;
  const needed = row?.current ? classWidth(row.current, COOL, settings.minWidth) : width;
  const wayOut =
    asked >= needed - EPS
      ? ` ${asked} mm carry its ${row!.current} A, but lose more voltage: set its class’s width first (layout_edit class) where that may be.`
      : "";
  orElse(`${net} is in a ${kind} class: its tracks are at least ${width} mm wide; ${why}.${wayOut}${which()}`);
  return asked;
}

/** Whether it is known what flows through a net's branches. */
export const hasBranches = ({ layout }: Pick<CopperSettings, "layout">, { kind, row }: NetGeometry): boolean =>
  layout !== undefined && !!row?.current && WIDE.has(kind);

/** What may still allow a track that is thinner than its class: hears why not, where nothing can. */
export const unlessBranch = ({ layout }: Pick<CopperSettings, "layout">, refusals: string[]) =>
  layout ? (refusal: string) => void refusals.push(refusal) : undefined;

/** Why some tracks are too thin, on the board with all that their edit has drawn. */
export const thinFaults = (
  board: BoardFile,
  { layout }: Pick<CopperSettings, "layout">,
  tracks: readonly ThinTrack[],
): string[] =>
  tracks.flatMap((track) => {
    const fault = layout ? branchFault(board, layout, track) : "";
    return fault === null ? [] : joined([track.refusal, fault], " ");
  });

/** The ends and the length of a track as it was asked for. */
export function whichTrack(board: BoardFile, { path, from, to }: TrackOp): string {
  const points = path.flatMap((leg) => ("via" in leg ? [leg.via] : leg.points));
  const long = round3(lineLength(points));
  const beyond = lengthOffPads(points, padsAtEnds(board, [from, to], points));
  const end = (name: string | undefined, at: Point | undefined) => (isPadName(name) ? name : (at?.join(", ") ?? ""));
  return ` This is the track from ${end(from, points[0])} to ${end(to, points.at(-1))}, ${long} mm long${beyond < long ? `, ${beyond} mm of it beyond its pads` : ""}.`;
}

/** The pads that a track's ends name. */
const padsAtEnds = (board: BoardFile, ends: readonly (string | undefined)[], points: readonly Point[]) =>
  ends.flatMap((end, i) => (isPadName(end) ? padByName(board, end, i === 0 ? points[0] : points.at(-1)) : []));

const isPadName = (end: string | undefined): end is string => end !== undefined && end !== "via" && end !== "zone";

/**
 * Whether a track is as the router draws it to a supply's dividers, pull-ups and chip inputs, and
 * between a socket's doubled pads.
 */
export function isThinTap(
  board: BoardFile,
  settings: CopperSettings,
  { net, width, from, to }: Pick<ConnectOp | TrackOp, "net" | "width" | "from" | "to">,
): boolean {
  const own = singly(settings.geometry(net));
  if (width === undefined || width >= own.width || width < settings.geometry(null).width) return false;
  const pads = [from, to].filter((end) => typeof end === "string");
  if (own.kind === "diff") return pads.length === 2 && refOf(pads[0]!) === refOf(pads[1]!);
  return leadsToTap(board, settings, net, pads);
}

/** `leastAtPin` is the net's `pinWidth`. */
export function neckOf(
  board: BoardFile,
  { net, path, from, to, width: asked = 0 }: TrackOp,
  { width, controlled, row }: NetGeometry,
  leastAtPin = width,
): Neck | null {
  const [leg] = path;
  if (path.length !== 1 || !leg || "via" in leg) return null;
  const pads = padsAtEnds(board, [from, to], leg.points);
  const length = lengthOffPads(leg.points, pads);
  const ends = [from ?? "", to ?? ""];
  const isPinToCapacitor = ends.some(isIc) && ends.some((end) => prefixOf(end) === "C");
  const most = isPinToCapacitor ? PIN_NECK : NECK;
  const isCool = () =>
    !controlled && !!row?.current && isCoolNeck(board, { ...leg, net, width: asked }, pads, row.current);
  // A chip's pin tells more than its capacitor's pad.
  for (const pad of isPinToCapacitor && isIc(to ?? "") ? [to, from] : [from, to]) {
    if (!isPadName(pad)) continue;
    const dot = pad.lastIndexOf(".");
    const found = board.footprint(pad.slice(0, dot))?.pads.find(({ number }) => number === pad.slice(dot + 1));
    const narrow = found ? Math.min(...found.size) : width;
    const least = isPinToCapacitor ? Math.min(narrow, leastAtPin) : narrow;
    if (found?.net !== net || least >= width - EPS) continue;
    return length <= most || (asked >= least - 1e-6 && isCool()) ? { pad, narrow, least, length } : null;
  }
  return null;
}

/**
 * Gives a track of some width the necks that it needs at the pads it ends on, unless the router did, and tells of them.
 */
export function necked(
  run: CopperRun,
  net: string,
  built: NewTrack,
  width: number,
  ends: readonly (string | undefined)[],
  isRouted = false,
): NewTrack {
  const { board, settings, rules } = run;
  const [from, to] = [built.segments[0]?.from, built.segments.at(-1)?.to];
  if (!from || !to) return built;
  const pads = () => padsAtEnds(board, ends, [from, to]);
  const segments = isRouted
    ? built.segments
    : withNecks(built.segments, net, pads(), standingOn(board), rules, settings.minWidth);
  const whose = Math.abs(width - settings.geometry(net).width) > EPS ? "track" : "class";
  const necks = ends.flatMap((pad, i) => {
    const neck = neckIn(i === 0 ? segments : segments.toReversed(), width);
    if (!isPadName(pad) || !neck[0]) return [];
    const own = i === 0 ? neck : neck.toReversed();
    const points = [own[0]!.from, ...own.map(({ to }) => to)];
    const length = lengthOffPads(points, pads());
    const { narrow } = padByName(board, pad, i === 0 ? from : to);
    return { drawn: neck[0].width, pad, narrow, length, isWhole: neck.length === segments.length };
  });
  // A track that is narrow all along is told of once, by the narrower of its pads.
  const told = necks[0]?.isWhole ? [greatest(necks, ({ narrow }) => -narrow)!] : necks;
  run.summary.push(...told.flatMap((neck) => neckNote(net, neck.drawn, width, neck, whose)));
  return { ...built, segments };
}

/** The segments before the first that has the track's width. */
function neckIn(segments: NewTrack["segments"], width: number): NewTrack["segments"] {
  const end = segments.findIndex((segment) => segment.width >= width - EPS);
  return segments.slice(0, end < 0 ? segments.length : end);
}

/**
 * What is told of a track that is narrower than its class, or than the rest of it: nothing where it is so only in its
 * pads' copper.
 */
export const neckNote = (
  net: string,
  drawn: number,
  width: number,
  { pad, narrow, length }: Omit<Neck, "least">,
  whose: "class" | "track" = "class",
): string[] =>
  round3(length) === 0
    ? []
    : [
        `${net} necks to ${drawn} mm over ${round3(length)} mm into ${pad} (${round3(narrow)} mm wide; the ${whose} is ${width} mm)`,
      ];
