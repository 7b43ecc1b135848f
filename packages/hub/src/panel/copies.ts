// Reads a panel back: which copy of the board each footprint belongs to. References repeat on every copy, but KiKit
// names the nets of its copy n "Board_n-…". Our own numbers run from the top left, whatever KiKit's are.

import type { FootprintInfo } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import type { Box } from "@gavrovesk/protocol/box";
import { groupBy } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";

export const BOARD_NET = /^Board_(\d+)-/;

/** A part without nets this far outside a copy's other parts, in mm, is still that copy's. */
const MARGIN = 0.5;

export interface PanelCopy {
  /** From 1. */
  index: number;
  kikit: number;
  /** Of its footprints' positions. */
  box: Box;
  centre: Point;
}

/** Tab holes, fiducials and tooling holes. */
export const isKikitFeature = ({ reference }: Pick<FootprintInfo, "reference">): boolean =>
  reference.startsWith("KiKit_");

/** What the references of mouse bites begin with, before the numbers of the tab and of the hole. */
export const BITE = "KiKit_MB_";

export const isBite = ({ reference }: Pick<FootprintInfo, "reference">): boolean => reference.startsWith(BITE);

/** The mouse bites of each tab. */
export const bitesByTab = (footprints: readonly FootprintInfo[]): FootprintInfo[][] => [
  ...groupBy(footprints.filter(isBite), ({ reference }) => reference.slice(BITE.length).split("_")[0]).values(),
];

export const isPanelBoard = (footprints: readonly FootprintInfo[]): boolean =>
  footprints.some(({ pads }) => pads.some(({ net = "" }) => BOARD_NET.test(net)));

export function panelCopies(footprints: readonly FootprintInfo[]): {
  copies: PanelCopy[];
  copyOf: Map<FootprintInfo, PanelCopy | undefined>;
} {
  const votes = footprints.filter((part) => !isKikitFeature(part)).map((part) => ({ part, kikit: voteOf(part) }));
  const boxes = new Map<number, Box>();
  for (const { part, kikit } of votes) if (kikit !== undefined) boxes.set(kikit, boxOf([part.at], boxes.get(kikit)));
  const copies = numbered(boxes);
  const unnamed = votes.flatMap(({ part, kikit }) => (kikit === undefined ? [part] : []));
  const found = byPlace(copies, anchors(copies, votes), unnamed);
  const copyOf = new Map(
    votes.map(({ part, kikit }) => [part, found.get(part) ?? copies.find((copy) => copy.kikit === kikit)]),
  );
  return { copies, copyOf };
}

/** The copy that most of its pads' nets name; the first met among equals. */
function voteOf({ pads }: FootprintInfo): number | undefined {
  const votes = new Map<number, number>();
  for (const { net = "" } of pads) {
    const named = BOARD_NET.exec(net)?.[1];
    if (named !== undefined) votes.set(Number(named), (votes.get(Number(named)) ?? 0) + 1);
  }
  return [...votes].sort((a, b) => b[1] - a[1])[0]?.[0];
}

function numbered(boxes: ReadonlyMap<number, Box>): PanelCopy[] {
  const found = [...boxes].map(([kikit, box]) => {
    return { kikit, box, centre: [(box.x1 + box.x2) / 2, (box.y1 + box.y2) / 2] as Point };
  });
  const half = Math.max(1, ...found.map(({ box }) => (box.y2 - box.y1) / 2));
  const rows: (typeof found)[] = [];
  for (const copy of found.sort((a, b) => a.centre[1] - b.centre[1])) {
    const row = rows.find(([first]) => copy.centre[1] - first!.centre[1] < half);
    if (row) row.push(copy);
    else rows.push([copy]);
  }
  return rows
    .flatMap((row) => row.sort((a, b) => a.centre[0] - b.centre[0]))
    .map((copy, i) => ({ index: i + 1, ...copy }));
}

/** For each copy the one part that all of them have, and have once. */
function anchors(copies: readonly PanelCopy[], votes: readonly { part: FootprintInfo; kikit: number | undefined }[]) {
  const named = votes.filter(({ kikit }) => kikit !== undefined);
  for (const parts of groupBy(named, ({ part }) => part.reference).values()) {
    const own = copies.map((copy) => parts.filter(({ kikit }) => kikit === copy.kikit));
    if (own.every(({ length }) => length === 1)) return own.map(([one]) => one!.part);
  }
  return null;
}

/** A part without nets lies on its copy just where its likes lie on theirs. */
function byPlace(copies: readonly PanelCopy[], seen: readonly FootprintInfo[] | null, parts: readonly FootprintInfo[]) {
  const placesOf = (part: FootprintInfo) => (seen ?? []).map((anchor) => placeFrom(anchor, part));
  const likes = new Map<string, number>();
  for (const part of parts) for (const place of placesOf(part)) likes.set(place, (likes.get(place) ?? 0) + 1);
  return new Map(
    parts.map((part) => {
      const counts = placesOf(part).map((place) => likes.get(place)!);
      const most = Math.max(...counts);
      const likely = copies.filter((_, i) => seen === null || counts[i] === most);
      return [part, likely.length === 1 ? likely[0] : copyAt(likely, part.at)];
    }),
  );
}

/** The part's reference, and where it lies as seen from another one, to 0.1 mm. */
function placeFrom({ at, angle }: FootprintInfo, { reference, at: [x, y] }: FootprintInfo): string {
  const [dx, dy] = [x - at[0], y - at[1]];
  const [cos, sin] = [Math.cos((angle * Math.PI) / 180), Math.sin((angle * Math.PI) / 180)];
  // People place parts on whole and half steps, which must not fall to either side.
  const step = (length: number) => Math.round(10 * length + 0.17);
  return `${step(dx * cos - dy * sin)} ${step(dx * sin + dy * cos)} ${reference}`;
}

function copyAt(copies: readonly PanelCopy[], [x, y]: Point): PanelCopy | undefined {
  const holds = ({ box }: PanelCopy) =>
    x >= box.x1 - MARGIN && x <= box.x2 + MARGIN && y >= box.y1 - MARGIN && y <= box.y2 + MARGIN;
  return copies.find(holds) ?? copies.toSorted((a, b) => distance(a.centre, [x, y]) - distance(b.centre, [x, y]))[0];
}
