// Whether mounting holes leave room for their screws (LW-304).

import { type BoardFile, copperLayers, expandLayers, insidePolygon, shapeDistance } from "@gavrovesk/kicad/board";
import { copperItems, padsOf, toItem } from "@gavrovesk/kicad/route";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { groupBy, sortedNames, unique } from "@gavrovesk/protocol/lists";
import { bracketed, firstFew } from "@gavrovesk/protocol/text";
import type { LayoutFacts } from "../context.js";
import type { MountHole } from "../edges.js";
import type { LayoutRecord } from "../model.js";
import { rule } from "../rules.js";
import { isRouted } from "./reports.js";
import { planesOf, usesOf } from "./routing/planes.js";
import { edgesOf, partsOf } from "./survey.js";
import { type Instance, tellOnce, type Verdicts } from "./verdicts.js";
import { figure, mm } from "./words.js";

/** What a circle drawn as a polygon, or a rounded place, may fall short by, in mm. */
const SHORT_BY = 0.005;
/** What a keepout has beyond the screw's head, in mm. */
const ROUND_HEAD = 0.5;

/**
 * Each hole gets at most one verdict about the copper round it, and the order of the chain decides
 * which: copper already under the head, then inner layers left open, then a missing or small
 * keepout while the board is not routed yet. On a routed board a small keepout with nothing under
 * the head is not told. The distance to the edge is judged apart from that chain, so a hole may
 * get a second verdict.
 */
export function mountingHoles(
  out: Verdicts,
  facts: LayoutFacts,
  layout: LayoutRecord,
  board: BoardFile,
  all: readonly MountHole[],
) {
  // Only a part with two or more different pad numbers drops out; pads that share one number, or
  // have none, leave it a mounting hole.
  const holes = all.filter(({ ref }) => !hasPins(board, ref));
  if (holes.length === 0) return out.skip("LW-304", "No mounting holes.");
  const routed = isRouted(facts, board);
  // The rule's table is read by screw size, so holes without one can't be measured against it:
  // they are told together here and passed over in the loop.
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
    const tell = (text: string, options: Parameters<Verdicts["hit"]>[3]) =>
      out.hit("LW-304", ref, `${ref}${bracketed(size)}${text}.`, { at, ...options });
    const need = rule("LW-304").params.holes[size];
    // The rule's radius includes the margin round the head. If it asked for 3.5 mm, the head would
    // be r 3 mm, which the keepout message gives as 6 mm across.
    const head = need.keepout - ROUND_HEAD;
    // No keepout counts as short. With 3.5 mm needed, 3.496 mm passes and 3.49 mm does not.
    const isShort = keepout === null || keepout < need.keepout - SHORT_BY;
    // The room is for copper that is still to come. What is there already either lies under the head or does not.
    const call = `pcb_edit keepout {id: "${ref.toLowerCase()}_keepout", circle: {at: [${figure(at[0], 3)}, ${figure(at[1], 3)}], r: ${need.keepout}}}`;
    const open = keepout === null ? leftOpen(board, hole) : [];
    // An empty result on an unrouted board would prove nothing, so copper is looked for only once
    // the board is routed.
    const under = isShort && routed ? copperUnder(board, hole, head) : [];
    if (under.length > 0)
      tellOnce(out, layout, ["LW-304", ref], under, (left) => {
        const list = firstFew(
          left.map(({ what }) => what),
          4,
          ", ",
        );
        // A join is a single entry that names several nets, so it takes the plural even when it
        // stands alone.
        const lie = left.length > 1 || left[0]!.isJoin ? "lie" : "lies";
        return `${ref}${bracketed(size)}: ${list} ${lie} under its screw's head (r ${mm(head)}).`;
      });
    else if (open.length > 0)
      tell(
        `: its keepout leaves ${open.join(" and ")} open to pours; draw one of r ${mm(need.keepout)} on every copper layer`,
        {
          names: ["no keepout"],
          call,
          ...(routed && { severity: "info" }),
        },
      );
    else if (isShort && !routed && keepout === null)
      tell(
        `: nothing keeps what is still to be routed from under its screw's head; it needs a keepout of r ${mm(need.keepout)} on every copper layer`,
        { names: ["no keepout"], call },
      );
    else if (isShort && !routed)
      tell(`: keepout r ${mm(keepout!)} < ${mm(need.keepout)} (largest common head ${mm(2 * head)} plus 0.5 mm)`, {
        names: ["keepout"],
        missed: [keepout!, need.keepout],
      });
    if (inset < need.inset - SHORT_BY)
      tell(`${toEdge(hole)}; it needs ${mm(need.inset)}`, {
        about: "edge",
        missed: [inset, need.inset],
      });
  }
  // Holes of no known size are listed too, by their drill.
  const told = holes.map(
    ({ ref, size, drill, keepout }) =>
      `${ref} ${size ?? mm(drill)}${bracketed(keepout !== null && `keepout r ${mm(keepout)}`)}`,
  );
  out.fact("Mounting holes", told.join(", "));
}

/** KiCad's DRC lets the board's edge cut a bare hole. */
function toEdge({ inset, drill }: MountHole): string {
  // The inset is negative where the hole's middle lies outside the board.
  const far = `${mm(Math.abs(inset))} ${inset < 0 ? "beyond" : "from"} the edge`;
  // With a 3.2 mm drill, an inset of 1.5 mm is less than the radius of 1.6 mm, so the edge cuts
  // the hole; at 2 mm only the distance is told. Both texts are made to follow directly on the
  // hole's name and size.
  return Math.abs(inset) < drill / 2 ? `: the board’s edge cuts its hole, whose middle is ${far}` : ` is ${far}`;
}

/** The layers that a hole's keepout on both sides leaves out: KiCad doesn't extend it to those that a board gets. */
function leftOpen(board: BoardFile, { at }: MountHole): string[] {
  // An area counts only if it forbids tracks, vias and pours together and has the hole's middle
  // inside it.
  const round = edgesOf(board).areas.filter(
    ({ no, points }) => no.tracks && no.vias && no.pour && insidePolygon(at, points),
  );
  // The layers of all such areas are pooled, so one area for each side does as well as one for
  // both.
  const named = new Set(round.flatMap(({ layers }) => expandLayers(layers)));
  const left = copperLayers(board.layers.copper).filter((layer) => !named.has(layer));
  // With an outer layer open there is no keepout on both sides to extend, so nothing is returned
  // and the caller's later cases deal with the hole. Areas on F.Cu and B.Cu of a four-layer board
  // give In1.Cu and In2.Cu.
  return left.includes("F.Cu") || left.includes("B.Cu") ? [] : left;
}

/** A shield's outline has holes for screws beside its rows of pins. */
const hasPins = (board: BoardFile, ref: string): boolean =>
  new Set(
    partsOf(board)
      .get(ref)
      ?.pads.flatMap(({ number }) => number || []),
  ).size > 1;

interface Under extends Instance {
  /**
   * The words for the message; the inherited name is what tells one instance from another.
   */
  what: string;
  /** Of two nets or more, which the screw may join. */
  isJoin: boolean;
}

/**
 * What a screw's head may short, on either side of the board: other copper than the hole's own
 * and ground's, or two grounds.
 */
function copperUnder(board: BoardFile, hole: MountHole, radius: number): Under[] {
  const { at } = hole;
  const own = new Set(
    partsOf(board)
      .get(hole.ref)
      ?.pads.flatMap(({ net }) => net ?? []),
  );
  // A net met several times, or on both sides, is told once, by its first find: F.Cu comes before
  // B.Cu, and on a layer tracks come before pads and pours.
  const touched = [...groupBy(touching(board, hole, radius), ({ name }) => name).values()].map(([first]) => first!);
  // Copper without a net is foreign whatever the hole is tied to.
  const foreign = touched.filter(({ net }) => !net || !(isGround(net) || own.has(net)));
  // The hole's own nets count here too: a hole on GND whose head touches AGND joins two grounds,
  // while one that touches only GND joins nothing.
  const grounds = unique([...own, ...touched.flatMap(({ net }) => net || [])]).filter(isGround);
  const joined = sortedNames(grounds);
  return [
    ...foreign.map(({ name, what }) => ({ name, at, what, isJoin: false })),
    ...(joined.length > 1 ? [{ name: joined.join("/"), at, what: joined.join(" and "), isJoin: true }] : []),
  ];
}

function touching(board: BoardFile, { ref, at }: MountHole, radius: number) {
  return ["F.Cu", "B.Cu"].flatMap((layer) => {
    // The distance runs to the item's centre line, so half its width is added to the reach: under
    // a 3 mm head, a 0.2 mm track is touched from 3.1 mm inwards.
    const tracks = copperItems(board)
      .filter((item) => item.layers.includes(layer) && toItem(at, item) < radius + item.width / 2)
      .map(({ net }) => ({ net, name: net || "copper", what: `${net || "copper"} on ${layer}` }));
    // The hole's own pads are meant to meet the screw. A pad without a net goes by its number and
    // part, which keeps two such pads from merging into one entry.
    const pads = padsOf(board)
      .filter((pad) => pad.ref !== ref && pad.layers.includes(layer) && shapeDistance(pad.shape, at) < radius)
      .map(({ net, number, ref: part }) => {
        const what = `pad ${number} of ${part}`;
        return { net, name: net || what, what };
      });
    const filling = [
      ...(usesOf(board)
        .find((use) => use.layer === layer)
        ?.fills.keys() ?? []),
    ];
    const pours = filling.flatMap((net) => {
      const pour = planesOf(board, (each) => each === net)(layer);
      // A pour that leaves the hole free does not hold its middle, so an edge of the pour within
      // the radius counts as well.
      const isUnder = pour && (pour.holds(at) || Number.isFinite(pour.edgeFrom(at, radius)));
      return isUnder ? { net, name: net, what: `${net}'s pour on ${layer}` } : [];
    });
    return [...tracks, ...pads, ...pours];
  });
}
