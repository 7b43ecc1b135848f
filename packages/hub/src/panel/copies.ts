// Reads a panel back: which copy of the board each footprint belongs to. References repeat on every copy, but KiKit
// names the nets of its copy n "Board_n-…". Our own numbers run from the top left, whatever KiKit's are.

import type { FootprintInfo } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import type { Box } from "@gavrovesk/protocol/box";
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
  const copyOf = new Map(
    votes.map(({ part, kikit }) => [part, copies.find((copy) => copy.kikit === kikit) ?? copyAt(copies, part.at)]),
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

function copyAt(copies: readonly PanelCopy[], [x, y]: Point): PanelCopy | undefined {
  const holds = ({ box }: PanelCopy) =>
    x >= box.x1 - MARGIN && x <= box.x2 + MARGIN && y >= box.y1 - MARGIN && y <= box.y2 + MARGIN;
  return copies.find(holds) ?? copies.toSorted((a, b) => distance(a.centre, [x, y]) - distance(b.centre, [x, y]))[0];
}
