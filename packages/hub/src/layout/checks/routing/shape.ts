// The shape of tracks: their corners (LW-605) and the directions that they take on each layer (LW-612).

import type { BoardFile } from "@gavrovesk/kicad/board";
import { angleOf } from "@gavrovesk/kicad/route";
import { groupBy, sum } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { firstFew, percent, plural } from "@gavrovesk/protocol/text";
import { rule } from "../../rules.js";
import { copperByNet } from "../survey.js";
import { tellOnce, type Verdicts } from "../verdicts.js";
import { some, spot } from "../words.js";
import { landsOf } from "./lands.js";
import { copperOf, endKey, lengthOf, type Routed, type Seg } from "./nets.js";

/** In degrees: by so much a drawn angle may miss the one that is meant. */
const SLACK = 0.5;
/** A layer with less track, in mm, has no direction to speak of. */
const LEAST_LENGTH = 10;

/** What is said of a corner by its kind, the gravest first. */
const CORNERS = {
  fold: (at: string) => `the track folds back on itself at ${at}`,
  corner: (at: string) => `a corner under 90° at ${at} (an acid trap)`,
  bend: (at: string) => `a bend sharper than 45° at ${at} on an RF path`,
};
const GRAVEST = Object.keys(CORNERS) as (keyof typeof CORNERS)[];

function kindOf(angle: number, isRf: boolean): keyof typeof CORNERS | null {
  if (angle < 1) return "fold";
  if (angle < 90 - SLACK) return "corner";
  return isRf && angle < 135 - SLACK ? "bend" : null;
}

export function corners(out: Verdicts, { board, layout, nets }: Routed) {
  const { tiny } = rule("LW-605").params;
  const crumbs: { name: string; segs: Seg[] }[] = [];
  for (const { name, row, segs } of nets) {
    const straight = segs.filter(({ isArc }) => !isArc);
    const lands = landsOf(board, name);
    const sharp = sharpOn(board, name, row?.kind === "rf").map(({ kind, at }) => {
      return { name: `${kind} at ${spot(at)}`, kind, at };
    });
    sharp.sort((a, b) => GRAVEST.indexOf(a.kind) - GRAVEST.indexOf(b.kind));
    tellOnce(out, layout, ["LW-605", name], sharp, (left) => {
      const told = left.map(({ kind, at }) => CORNERS[kind](spot(at)));
      return `${name}: ${firstFew(told, 3, "; ")}.`;
    });
    const short = straight.filter(
      ({ a, b, length, layer }) => length < tiny && !(lands.hold(a, layer) && lands.hold(b, layer)),
    );
    if (short.length > 0) crumbs.push({ name, segs: short });
  }
  if (crumbs.length === 0) return;
  const count = plural(sum(crumbs.map(({ segs }) => segs.length)), "segment");
  const list = some(
    crumbs.map(({ name, segs }) => `${name} ${segs.length}`),
    8,
    ", ",
    ", …",
  );
  out.hit(
    "LW-605",
    "tiny segments",
    `${count} under ${tiny} mm on ${plural(crumbs.length, "net")}: ${list}; cleanup removes them where the copper meets without them.`,
    { at: crumbs[0]!.segs[0]!.a, severity: "info", names: crumbs.map(({ name }) => name) },
  );
}

/** The corners of a net that are too sharp, but for those that pads and vias hold. */
export function sharpOn(board: BoardFile, name: string, isRf: boolean) {
  const lands = landsOf(board, name);
  return cornersOf(copperOf(board, name).segs.filter(({ isArc }) => !isArc)).flatMap(({ at, angle, layer }) => {
    const kind = kindOf(angle, isRf);
    return kind && !lands.hold(at, layer) ? { kind, at, layer } : [];
  });
}

/**
 * Where just two segments meet, with the angle between them: 180° for a straight run. Left out are those that the
 * copper covers: of segments as short as they are wide no corner can be seen.
 */
function cornersOf(segs: readonly Seg[]): { at: Point; layer: string; angle: number }[] {
  const ends = segs.flatMap(({ a, b, ...seg }) => [
    { ...seg, at: a, to: b },
    { ...seg, at: b, to: a },
  ]);
  return [...groupBy(ends, ({ at, layer }) => `${layer} ${endKey(at)}`).values()].flatMap(([p, q, third]) => {
    if (!p || !q || third || distance(p.at, p.to) === 0 || distance(q.at, q.to) === 0) return [];
    const turn = Math.abs(angleOf(p.at, p.to) - angleOf(q.at, q.to));
    const angle = Math.min(turn, 360 - turn);
    // How far from the corner the inner edges meet; a fold has none.
    const covered = Math.max(p.width, q.width) / Math.max(1, 2 * Math.tan((angle * Math.PI) / 360));
    return Math.min(p.length, q.length) > covered ? { at: p.at, layer: p.layer, angle } : [];
  });
}

export function directions(out: Verdicts, { board, nets, only, rows, layers, layout }: Routed) {
  // Most plain signals are in no class, and what is said is said of the layer.
  const others = only ? [] : [...copperByNet(board).keys()].filter((name) => name !== "" && !rows.has(name));
  const byLayer = groupBy(
    [...nets, ...others.map((name) => copperOf(board, name))].flatMap(({ segs }) => segs),
    ({ layer }) => layer,
  );
  const used = [...byLayer].flatMap(([layer, segs]) => {
    const total = lengthOf(segs);
    const ways = groupBy(segs, directionOf);
    const share = (way: Direction) => lengthOf(ways.get(way) ?? []) / total;
    return total > 0 ? { layer, total, h: share("h"), v: share("v"), diagonal: share("diagonal") } : [];
  });
  const told = used
    .toSorted((a, b) => layers.indexOf(a.layer) - layers.indexOf(b.layer))
    .map(({ layer, h, v, diagonal }) => `${layer} ${percent(h)} H, ${percent(v)} V, ${percent(diagonal)} diagonal`);
  if (told.length > 0) out.fact("Directions", told.join("; "));
  for (const use of used) {
    const planned = layout.layers?.roles.find(({ layer }) => layer === use.layer)?.direction;
    if (!planned || use.total < LEAST_LENGTH || use[planned] >= 0.5) continue;
    const way = planned === "h" ? "horizontally" : "vertically";
    const text = `${use.layer}: ${percent(use[planned])} of its length runs ${way}, the direction the layer plan gives it.`;
    out.hit("LW-612", use.layer, text);
  }
}

type Direction = "h" | "v" | "diagonal";

function directionOf({ a, b }: Seg): Direction {
  const fromLevel = Math.abs(((angleOf(a, b) + 90) % 180) - 90);
  return fromLevel <= SLACK ? "h" : fromLevel >= 90 - SLACK ? "v" : "diagonal";
}
