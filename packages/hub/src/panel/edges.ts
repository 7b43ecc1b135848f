// Which edge of the board faces what once its copies are turned and laid out. Directions have y downwards, and a
// positive angle turns counter-clockwise on the screen, as in KiCad.

import { dot, type Point } from "@gavrovesk/protocol/point";
import type { EdgeRole, PanelSettings } from "@gavrovesk/protocol/wire/panel";
import { EDGES, type Edge, runsAcross } from "./facts.js";

/** Two edges that face each other. A place t along `a` meets `factor` × t along `b`. */
export interface EdgeLink {
  a: Edge;
  b: Edge;
  factor: number;
}

/**
 * An edge of a copy, and what it faces: another copy, or a rail. Copies count from 0, row by row; a frame is one rail.
 */
export interface Joint {
  copy: number;
  edge: Edge;
  to: number | Edge | "frame";
}

/** Outwards. A side of a copy's cell in the panel is named like the edge that an unturned copy shows there. */
const NORMAL: Record<Edge, Point> = { top: [0, -1], bottom: [0, 1], left: [-1, 0], right: [1, 0] };
const TANGENT: Record<Edge, Point> = { top: [1, 0], bottom: [1, 0], left: [0, 1], right: [0, 1] };
const RANK: Record<EdgeRole, number> = { open: 0, rail: 1, board: 2 };

export const hasRail = ({ type }: PanelSettings["rails"], side: Edge): boolean =>
  type === "frame" || type === (runsAcross(side) ? "top-bottom" : "left-right");

export const railGap = ({ rails, layout }: PanelSettings): number => rails.gap ?? layout.spacing;

/**
 * `railed` are the edges that face a rail on some copy, whatever they face on others; `held` are those of each copy,
 * row by row, that face a rail or another copy.
 */
export function edgeLinks({ layout, rails }: PanelSettings) {
  const railed = new Set<Edge>();
  const role: Record<Edge, EdgeRole> = { top: "open", bottom: "open", left: "open", right: "open" };
  const links: EdgeLink[] = [];
  const held: Edge[][] = [];
  const joints: Joint[] = [];
  const shown = (row: number, col: number, side: Edge) => edgeAt(side, copyAngle(layout, row, col));
  const link = (a: ReturnType<typeof edgeAt>, b: typeof a) =>
    links.push({ a: a.edge, b: b.edge, factor: a.sign * b.sign });
  for (let row = 0; row < layout.rows; row++)
    for (let col = 0; col < layout.cols; col++) {
      const outer = {
        top: row === 0,
        bottom: row === layout.rows - 1,
        left: col === 0,
        right: col === layout.cols - 1,
      };
      const copy = row * layout.cols + col;
      const beside = { top: copy - layout.cols, bottom: copy + layout.cols, left: copy - 1, right: copy + 1 };
      const own: Edge[] = [];
      held.push(own);
      for (const side of EDGES) {
        const { edge } = shown(row, col, side);
        const faces = !outer[side] ? "board" : hasRail(rails, side) ? "rail" : "open";
        if (RANK[faces] > RANK[role[edge]]) role[edge] = faces;
        if (faces === "rail") railed.add(edge);
        if (faces === "open") continue;
        own.push(edge);
        joints.push({ copy, edge, to: faces === "board" ? beside[side] : rails.type === "frame" ? "frame" : side });
      }
      if (!outer.bottom) link(shown(row, col, "bottom"), shown(row + 1, col, "top"));
      if (!outer.right) link(shown(row, col, "right"), shown(row, col + 1, "left"));
    }
  return { role, links, railed, held, joints };
}

export function copyAngle({ rotation, alternate }: PanelSettings["layout"], row: number, col: number): number {
  const flips = (which: "rows" | "cols", index: number) =>
    alternate === which || alternate === "both" ? index % 2 : 0;
  return (rotation + 180 * (flips("rows", row) + flips("cols", col))) % 360;
}

/** Row by row, as KiKit lays them out. */
export const copyAngles = (layout: PanelSettings["layout"]): number[] =>
  Array.from({ length: layout.rows * layout.cols }, (_, i) =>
    copyAngle(layout, Math.floor(i / layout.cols), i % layout.cols),
  );

/** By quarter turns. */
export const turned = ([x, y]: Point, angle: number): Point => (angle === 0 ? [x, y] : turned([y, -x], angle - 90));

/** The edge that a turned copy shows on a side, and whether its places run with the panel's axis (1) or against it. */
function edgeAt(side: Edge, angle: number): { edge: Edge; sign: number } {
  const edge = EDGES.find((one) => dot(turned(NORMAL[one], angle), NORMAL[side]) === 1)!;
  return { edge, sign: dot(turned(TANGENT[edge], angle), TANGENT[side]) };
}
