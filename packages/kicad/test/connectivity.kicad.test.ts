// Joined copper of KiCad's demo boards, found through an index, against the plain test of every pair.
import { readFileSync } from "node:fs";
import { basename } from "node:path";
import { BoardFile, shapeDistance } from "@gavrovesk/kicad/board";
import {
  connectivity,
  endTouches,
  itemsByNet,
  meets,
  type NetItem,
  shared,
  touch,
} from "@gavrovesk/kicad/connectivity";
import { pointInPolygon } from "@gavrovesk/kicad/geometry";
import { expect, test } from "vitest";
import { demoBoards } from "../../../testing/kicad.js";

const EPS = 0.001;
const gap = (a: readonly number[], b: readonly number[]) => Math.hypot(b[0]! - a[0]!, b[1]! - a[1]!);

/** `touch`, but for a fill every corner is looked at. */
function touches(a: NetItem, b: NetItem): boolean {
  const [fill, other] = a.kind === "fill" ? [a, b] : [b, a];
  if (fill.kind !== "fill" || other.kind === "fill") return touch(a, b) !== null;
  if (!meets(a.box, b.box) || !shared(a.layers, b.layers)) return false;
  if (other.kind === "track")
    return pointInPolygon(other.points[0]!, fill.poly) || pointInPolygon(other.points.at(-1)!, fill.poly);
  const near = (corner: [number, number]) =>
    other.kind === "pad" ? shapeDistance(other.shape, corner) <= EPS : gap(other.at, corner) <= other.r + EPS;
  return pointInPolygon(other.at, fill.poly) || fill.poly.some(near);
}

function plain(items: readonly NetItem[]) {
  const group = items.map((_, i) => i);
  const touched = new Set<NetItem>();
  for (const [i, a] of items.entries()) {
    for (const [j, b] of items.entries()) {
      if (j <= i || !touches(a, b)) continue;
      touched.add(a).add(b);
      const [to, from] = [group[i]!, group[j]!];
      if (to !== from) for (const [k, g] of group.entries()) if (g === from) group[k] = to;
    }
  }
  const islands = [...new Set(group)].map((g) => items.filter((_, i) => group[i] === g));
  const loose = items.flatMap((item) => {
    if (item.kind === "via") return touched.has(item) ? [] : [`${item.id} ${item.at}`];
    if (item.kind !== "track") return [];
    return [item.points[0]!, item.points.at(-1)!]
      .filter(
        (end) => !items.some((o) => o !== item && shared(o.layers, item.layers) && endTouches(end, item.width, o)),
      )
      .map((end) => `${item.id} ${end}`);
  });
  return { islands: islands.map((items) => items.map(({ id }) => id).join(" ")).sort(), loose };
}

/** The links between islands of pads, every pair of pads compared for each. */
function plainLinks(islands: { pads: { id: string; at: readonly number[] }[] }[]): string[] {
  const [first, ...open] = islands.filter(({ pads }) => pads.length > 0);
  const joined = first ? [first] : [];
  const links: string[] = [];
  while (open.length > 0) {
    let best = { length: Number.POSITIVE_INFINITY, link: "", island: open[0]! };
    for (const from of joined) {
      for (const island of open) {
        for (const a of from.pads) {
          for (const b of island.pads) {
            const length = gap(a.at, b.at);
            if (length < best.length - 1e-9)
              best = { length: Math.round(length * 1000) / 1000, link: `${a.id} ${b.id}`, island };
          }
        }
      }
    }
    links.push(`${best.link} ${best.length}`);
    joined.push(...open.splice(open.indexOf(best.island), 1));
  }
  return links;
}

test.each(demoBoards().map((file) => [basename(file), file]))(
  "%s: the same islands, links and loose ends",
  (_, file) => {
    const board = new BoardFile(file, readFileSync(file, "utf8"));
    const { islands, unrouted, dangling } = connectivity(board);
    let compared = 0;
    for (const [net, items] of itemsByNet(board)) {
      const corners = items.reduce((sum, item) => sum + (item.kind === "fill" ? item.poly.length : 1), 0);
      if (items.length * corners > 3e6) continue;
      compared++;
      const found = islands.get(net)!;
      const loose = dangling.filter((end) => end.net === net).map(({ item, at }) => `${item} ${at}`);
      expect({ islands: found.map(({ items }) => items.join(" ")).sort(), loose }).toEqual(plain(items));

      const pads = new Map<string, NetItem[]>();
      for (const item of items) if (item.kind === "pad") pads.set(item.id, [...(pads.get(item.id) ?? []), item]);
      // Pads of one name can't be told apart by their island.
      if ([...pads.values()].some((same) => same.length > 1) || pads.size > 150) continue;
      const places = found.map((island) => ({
        pads: island.pads.flatMap((id) =>
          pads.get(id)!.map((item) => ({ id, at: item.kind === "pad" ? item.at : [] })),
        ),
      }));
      const links = unrouted.filter((link) => link.net === net).map(({ a, b, length }) => `${a} ${b} ${length}`);
      expect(links).toEqual(plainLinks(places));
    }
    expect(compared).toBeGreaterThanOrEqual(islands.size / 2);
  },
);
