// What a supply passes on its way in and what clamps it there, in the order in which the current comes by: from the
// terminal on, before the chip that it feeds.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { boardOutline } from "@gavrovesk/kicad/geometry";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { type PlacementFacts, partsOf } from "../checks.js";
import { powerChain } from "../powerchain.js";
import { isLed } from "../roles/parts.js";
import { netsOf, pinsOfPart } from "../roles/topology.js";

/**
 * By how much farther than the chip a part has to be to stand behind it, in mm: two diodes side by side are 4 mm apart.
 */
const BEHIND = 2;

/** A part behind the chip that it should stand before. */
export interface Behind {
  ref: string;
  isClamp: boolean;
  /** What the supply comes from to both, by which net. */
  from: string;
  net: string;
  chip: string;
  /** From there to the part, and to the chip, in mm. */
  far: number;
  near: number;
}

export class SupplyWay {
  /** The parts that the design's supply passes, in the order in which it does. */
  readonly chain: readonly string[];

  constructor(private readonly known: Pick<PlacementFacts, "t" | "roles">) {
    this.chain = powerChain(known.t);
  }

  /** Whether a diode leads from a line to ground, but for a converter's catch diode and what the supply passes. */
  isClamp(ref: string): boolean {
    const { t, roles } = this.known;
    const part = t.parts.get(ref);
    if (!part || prefixOf(ref) !== "D" || isLed(part) || this.chain.includes(ref)) return false;
    const isCatch = roles.some((each) => each.ref === ref && each.role === "hot-loop");
    return !isCatch && pinsOfPart(t, ref).some(({ net }) => t.isGround(net));
  }

  /** The part before it; of a clamp, the one that it stands behind. */
  feederOf(ref: string): string | undefined {
    const { t } = this.known;
    if (!this.isClamp(ref)) return this.chain[this.chain.indexOf(ref) - 1];
    const live = pinsOfPart(t, ref).flatMap(({ net }) => (t.isGround(net) ? [] : net));
    return this.chain.find((each) => pinsOfPart(t, each).some(({ net }) => live.includes(net)));
  }

  /** Those of some parts that stand in it, with what clamps it there. */
  inTurn(refs: readonly string[]): string[] {
    const clamps = refs.filter((ref) => this.isClamp(ref));
    return this.chain.flatMap((part) => [
      ...(refs.includes(part) && !isIc(part) ? [part] : []),
      ...clamps.filter((ref) => this.feederOf(ref) === part),
    ]);
  }

  /** Those of some parts that the current reaches only past the first chip. */
  behindChip(board: BoardFile, refs: readonly string[]): Behind[] {
    const { t } = this.known;
    const end = this.chain.findIndex(isIc);
    const chip = this.chain[end];
    const entered = end > 0 ? netsOf(t, chip!).filter((net) => netsOf(t, this.chain[end - 1]!).includes(net)) : [];
    const { box } = boardOutline(board);
    // What lies beside the board has no place yet.
    const isPlaced = (at: Point) => box === null || boxHolds(box, at);
    const padsOn = (ref: string, nets: readonly string[]) =>
      (partsOf(board).get(ref)?.pads ?? []).flatMap(({ net, at }) =>
        nets.includes(net ?? "") && isPlaced(at) ? [at] : [],
      );
    const input = padsOn(
      chip ?? "",
      entered.filter((net) => !t.isGround(net)),
    );
    const before = this.chain.slice(0, end);
    return this.inTurn(refs).flatMap((ref): Behind[] => {
      const from = this.feederOf(ref);
      if (from === undefined || !before.includes(from)) return [];
      const next = netsOf(t, this.chain[this.chain.indexOf(from) + 1]!);
      const isOnWay = (net: string) => !t.isGround(net) && netsOf(t, from).includes(net) && next.includes(net);
      const net = netsOf(t, ref).find(isOnWay);
      // A terminal may have a bus's lines beside the supply, with clamps of their own.
      if (net === undefined) return [];
      const source = padsOn(from, [net]);
      const [far, near] = [leastBetween(source, padsOn(ref, [net])), leastBetween(source, input)];
      const isBehind = Number.isFinite(far) && far > near + BEHIND;
      return isBehind ? [{ ref, isClamp: this.isClamp(ref), from, net, chip: chip!, far, near }] : [];
    });
  }
}

const leastBetween = (from: readonly Point[], to: readonly Point[]): number =>
  Math.min(...from.flatMap((a) => to.map((b) => distance(a, b))));
