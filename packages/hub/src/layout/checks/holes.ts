// Whether mounting holes leave room for their screws (LW-304).

import { type BoardFile, shapeDistance } from "@gavrovesk/kicad/board";
import { copperItems, padsOf, toItem } from "@gavrovesk/kicad/route";
import { bracketed, firstFew } from "@gavrovesk/protocol/text";
import type { LayoutFacts } from "../context.js";
import type { MountHole } from "../edges.js";
import type { LayoutRecord } from "../model.js";
import { rule } from "../rules.js";
import { isRouted } from "./reports.js";
import { isGround, planesOf } from "./routing/planes.js";
import { partsOf } from "./survey.js";
import { tellOnce, type Verdicts } from "./verdicts.js";
import { mm } from "./words.js";

/** What a circle drawn as a polygon, or a rounded place, may fall short by, in mm. */
const SHORT_BY = 0.005;
/** What a keepout has beyond the screw's head, in mm. */
const ROUND_HEAD = 0.5;

export function mountingHoles(
  out: Verdicts,
  facts: LayoutFacts,
  layout: LayoutRecord,
  board: BoardFile,
  all: readonly MountHole[],
) {
  const holes = all.filter(({ ref }) => !hasPins(board, ref));
  if (holes.length === 0) return out.skip("LW-304", "No mounting holes.");
  const routed = isRouted(facts, board);
  const odd = holes.filter(({ size }) => size === null).map((hole) => ({ ...hole, name: hole.ref }));
  tellOnce(
    out,
    layout,
    ["LW-304", "screws"],
    odd,
    (left) => {
      const list = left.map(({ ref, drill }) => `${ref} ${mm(drill)}`);
      return `Holes that fit none of M2, M2.5, M3 and M4: ${firstFew(list, 6, ", ")}; check their screws.`;
    },
    () => ({ severity: routed ? "info" : "warning" }),
  );
  for (const hole of holes) {
    const { ref, at, size, keepout, inset } = hole;
    if (size === null) continue;
    const tell = (text: string, missed?: readonly [number, number], call?: string) =>
      out.hit("LW-304", ref, `${ref}${bracketed(size)}${text}.`, { at, call, ...(missed && { missed }) });
    const need = rule("LW-304").params.holes[size];
    const head = need.keepout - ROUND_HEAD;
    const isShort = keepout === null || keepout < need.keepout - SHORT_BY;
    // The room is for copper that is still to come. What is there already either lies under the head or does not.
    const under = isShort && routed ? copperUnder(board, hole, head) : null;
    if (under) tell(`: ${under} under its screw's head (r ${mm(head)})`);
    else if (isShort && !routed && keepout === null)
      tell(
        ` has no keepout on every copper layer; it needs r ${mm(need.keepout)}`,
        undefined,
        "pcb_edit keepout circle",
      );
    else if (isShort && !routed)
      tell(`: keepout r ${mm(keepout!)} < ${mm(need.keepout)} (largest common head ${mm(2 * head)} plus 0.5 mm)`, [
        keepout!,
        need.keepout,
      ]);
    if (inset < need.inset - SHORT_BY)
      tell(` is ${mm(inset)} from the edge; it needs ${mm(need.inset)}`, [inset, need.inset]);
  }
  const told = holes.map(
    ({ ref, size, drill, keepout }) =>
      `${ref} ${size ?? mm(drill)}${bracketed(keepout !== null && `keepout r ${mm(keepout)}`)}`,
  );
  out.fact("Mounting holes", told.join(", "));
}

/** A shield's outline has holes for screws beside its rows of pins. */
const hasPins = (board: BoardFile, ref: string): boolean =>
  new Set(
    partsOf(board)
      .get(ref)
      ?.pads.flatMap(({ number }) => number || []),
  ).size > 1;

/** What a screw's head may short, on either side of the board: other copper than the hole's own and ground's, or two grounds. */
function copperUnder(board: BoardFile, hole: MountHole, radius: number): string | null {
  const own = new Set(
    partsOf(board)
      .get(hole.ref)
      ?.pads.map(({ net }) => net),
  );
  const foreign = touched(board, hole, radius, (net) => !net || !(isGround(net) || own.has(net)));
  if (foreign) return `${foreign} lies`;
  const grounds = board.netNames().filter(isGround);
  const joined = grounds.filter((ground) => own.has(ground) || touched(board, hole, radius, (net) => net === ground));
  return joined.length > 1 ? `${joined.join(" and ")} lie` : null;
}

function touched(
  board: BoardFile,
  { ref, at }: MountHole,
  radius: number,
  counts: (net: string | null) => boolean,
): string | null {
  for (const layer of ["F.Cu", "B.Cu"]) {
    const track = copperItems(board).find(
      (item) => item.layers.includes(layer) && counts(item.net) && toItem(at, item) < radius + item.width / 2,
    );
    const pad = padsOf(board).find(
      (each) =>
        each.ref !== ref && each.layers.includes(layer) && counts(each.net) && shapeDistance(each.shape, at) < radius,
    );
    const pour = planesOf(board, counts)(layer);
    if (track) return `${track.net || "copper"} on ${layer}`;
    if (pad) return `pad ${pad.number} of ${pad.ref}`;
    if (pour && (pour.holds(at) || Number.isFinite(pour.edgeFrom(at, radius)))) return `another net's pour on ${layer}`;
  }
  return null;
}
