// The design as blocks: the steps of making it, in their order.

import { sortedNames } from "@gavrovesk/protocol/lists";
import { allFitted, topology } from "../roles/topology.js";
import { type BoardBlock, blocksOf } from "./block.js";
import { type BlockCool, keptCool } from "./cool.js";
import { type SheetCopies, sheetCopies } from "./copies.js";
import { type BlockApart, type BlockLink, keptApart, linksOf, tiesOf } from "./links.js";
import { type Seed, seedsOf } from "./seeds.js";
import { type BlockInput, type Wiring, wiringOf } from "./wiring.js";

export interface BoardModel {
  /** Each fitted part that is on a net is in exactly one. */
  blocks: BoardBlock[];
  copies: SheetCopies[];
  links: BlockLink[];
  apart: BlockApart[];
  cool: BlockCool[];
  /** The fitted parts that are on no net. */
  loose: string[];
  /** How strongly each part is tied to the others of its block. */
  ties: Map<string, number>;
}

export function boardModel(input: BlockInput): BoardModel {
  const { t } = input;
  const wiring = wiringOf(input);
  const blocks = blocksOf(fittedSeeds(wiring), wiring);
  const copies = sheetCopies(blocks, t);
  return {
    blocks: blocks.map((block) => ({
      ...block,
      copies: copies.find((of) => of.blocks.includes(block.id))?.id ?? null,
    })),
    copies,
    links: linksOf(blocks, wiring),
    apart: keptApart(blocks, wiring),
    cool: keptCool(blocks, wiring),
    loose: sortedNames(t.parts.keys()).filter((ref) => !t.pinsOf.has(ref)),
    ties: tiesOf(blocks, wiring),
  };
}

/** What serves a part stays with it also while that is not fitted: nobody moves a buzzer's driver for it. */
function fittedSeeds(wiring: Wiring): Seed[] {
  const { t, netlist } = wiring;
  const parts = allFitted(netlist);
  if (t.parts.size === parts.length) return seedsOf(wiring, t);
  const ground = new Set(netlist.nets.flatMap(({ name }) => (t.isGround(name) ? name : [])));
  const whole = topology({ ...netlist, parts }, ground, t.power);
  return seedsOf(wiringOf({ ...wiring, t: whole }), t).flatMap((seed) => {
    const refs = seed.refs.filter((ref) => t.parts.has(ref));
    return refs.length > 0 ? { ...seed, refs } : [];
  });
}
