// Which parts each region of the plan holds: those of its blocks, but for parts that the plan puts elsewhere by name, be it as
// anchors or as members of a group. A part is in one region.

import type { BoardBlock } from "./blocks.js";
import type { LayoutRecord } from "./model.js";

/** The ids of the parts' regions, by reference. */
export function regionsOfParts(
  { regions, groups, anchors }: Pick<LayoutRecord, "regions" | "groups" | "anchors">,
  blocks: readonly Pick<BoardBlock, "id" | "refs">[],
): Map<string, string> {
  const regionOf = new Map<string, string>();
  const put = (refs: readonly string[], region: string) => {
    for (const ref of refs) regionOf.set(ref, region);
  };
  for (const { id, blocks: own } of regions.toReversed())
    for (const block of blocks) if (own.includes(block.id)) put(block.refs, id);
  // A bus or an interface names every part that it reaches.
  for (const { id, groups: own } of regions.toReversed())
    for (const group of groups) if (group.kind === "function" && own.includes(group.id)) put(group.refs, id);
  for (const { ref, region } of anchors) if (regions.some(({ id }) => id === region)) put([ref], region!);
  return regionOf;
}
