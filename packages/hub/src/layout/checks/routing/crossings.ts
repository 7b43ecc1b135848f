// Whether a net runs under a crystal or a switch node (LW-607).

import { segmentDistance } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { boxHolds, SpatialIndex } from "@gavrovesk/kicad/spatial";
import { boxesMeet, grow } from "@gavrovesk/protocol/box";
import { groupBy } from "@gavrovesk/protocol/lists";
import { firstFew, plural } from "@gavrovesk/protocol/text";
import type { BoardSide } from "../../model.js";
import { padBox } from "../../slots.js";
import { tellOnce, type Verdicts } from "../verdicts.js";
import { copperOf, isCrystal, type Routed, type Seg, samples } from "./nets.js";
import { isGround, referenceLayers } from "./planes.js";

/** In mm. */
const STEP = 0.25;

const extent = ({ a, b, width }: Seg) => grow(boxOf([a, b]), width / 2);

export function underCrystals(out: Verdicts, { board, layout, nets, rows, layers }: Routed) {
  const crystals = board
    .footprints()
    .filter(
      ({ reference, pads }) => isCrystal(reference) && pads.some(({ net }) => rows.get(net ?? "")?.kind === "clock"),
    )
    .map((part) => ({ part, box: padBox(part) }));
  const switching = new Set(layout.classes.flatMap((row) => (row.kind === "switching" ? row.nets : [])));
  const hot = new SpatialIndex<Seg & { net: string }>();
  for (const net of switching)
    for (const seg of copperOf(board, net).segs)
      hot.add({ ...seg, net }, extent(seg), [seg.layer, ...referenceLayers(layers, seg.layer)]);

  const near = (side: BoardSide) => {
    const own = side === "back" ? "B.Cu" : "F.Cu";
    return [own, ...referenceLayers(layers, own)];
  };
  const above = (seg: Seg, own: string): string | undefined => {
    const reach = extent(seg);
    const crystal = crystals.find(
      ({ part, box }) =>
        near(part.side).includes(seg.layer) &&
        boxesMeet(box, reach) &&
        part.pads.every(({ net }) => net !== own) &&
        samples(seg, STEP).some((point) => boxHolds(box, point)),
    );
    if (crystal) return `crystal ${crystal.part.reference}`;
    const node = hot
      .query(reach, seg.layer)
      .find(({ a, b, width }) =>
        samples(seg, STEP).some((point) => segmentDistance(point, a, b) < (width + seg.width) / 2),
      );
    return node && `switch node ${node.net}`;
  };
  const found = nets.flatMap(({ name, segs }) => {
    const seg = isGround(name) || switching.has(name) ? undefined : segs.find((each) => above(each, name));
    return seg ? { name, at: seg.a, layer: seg.layer, what: above(seg, name)! } : [];
  });
  for (const [what, under] of groupBy(found, (each) => each.what))
    tellOnce(out, layout, ["LW-607", what], under, (left) => {
      const tracks = left.map(({ name, layer }) => `${name} on ${layer}`);
      return `${plural(left.length, "net runs", "nets run")} under ${what}: ${firstFew(tracks, 6, ", ")}.`;
    });
}
