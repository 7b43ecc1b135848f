// Whether a net runs under a crystal or a switch node (LW-607).

import { segmentDistance } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { boxHolds, SpatialIndex } from "@gavrovesk/kicad/spatial";
import { boxesMeet, grow } from "@gavrovesk/protocol/box";
import { padBox } from "../../slots.js";
import type { Verdicts } from "../verdicts.js";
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

  const above = (seg: Seg, own: string): string | undefined => {
    const reach = extent(seg);
    const crystal = crystals.find(
      ({ part, box }) =>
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
  for (const { name, segs } of nets) {
    const seg = isGround(name) || switching.has(name) ? undefined : segs.find((each) => above(each, name));
    if (seg) out.hit("LW-607", name, `${name}: a track on ${seg.layer} runs under ${above(seg, name)}.`, { at: seg.a });
  }
}
