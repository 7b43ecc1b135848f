// Carries out one plan for a region, from its key parts to what only has to lie somewhere.

import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { sortedNames, sum } from "@gavrovesk/protocol/lists";
import { type Hanging, hangingGroups } from "../roles/hanging.js";
import { placePart } from "./atpin.js";
import { placeLine } from "./feed.js";
import { placeKey } from "./keypart.js";
import type { Placed, Progress } from "./progress.js";
import { placeHanging, placeServing, type Turns } from "./serving.js";
import { wayIn } from "./supplyline.js";
import { areaOfPart, type Spots } from "./trial.js";

/** `settled` has the parts whose places are known beforehand. */
export function placeAll(progress: Progress, settled: Spots = new Map(), turns: Turns = {}): Placed {
  const notes = progress.notes;
  for (const [ref, spot] of settled) progress.put(ref, spot);
  const entry = wayIn(progress);
  const left = entry?.refs.filter((ref) => progress.waits(ref)) ?? [];
  if (left.length > 1)
    notes.push(
      `Placed one by one, not in a row from ${entry!.source.reference} to ${entry!.fed} as the supply passes them: ${left.join(", ")}. See where they stand.`,
    );
  // What the plan gives to a chip's pin goes there.
  const given = progress.shared.roles.flatMap(({ ref, planned, anchor }) =>
    planned && anchor && isIc(anchor.ref) ? ref : [],
  );
  const isHere = (ref: string) => !given.includes(ref) && (progress.waits(ref) || progress.stands(ref));
  const hanging = hangingGroups(progress.shared.t)
    .filter(({ at }) => progress.refs.includes(at.ref))
    .map(({ at, refs }) => ({ at, refs: refs.filter(isHere) }));
  const apart = new Set(hanging.flatMap(({ refs }) => refs));
  for (const whole of progress.members) {
    const block = { ...whole, refs: whole.refs.filter((ref) => !apart.has(ref)) };
    const { anchor } = block;
    if (anchor !== null && !apart.has(anchor)) {
      if (progress.waits(anchor)) placeKey(progress, anchor, whole);
      placeLine(progress, anchor);
    }
    placeServing(progress, block, turns);
    const tie = (ref: string) => progress.model.ties.get(ref) ?? 0;
    for (const ref of sortedNames(block.refs).sort((a, b) => tie(b) - tie(a))) placePart(progress, ref);
  }
  // The largest finds room near its pin only as long as there is some.
  const room = ({ refs }: Hanging) => sum(refs.map((ref) => areaOfPart(progress.board, ref)));
  for (const group of hanging.toSorted((a, b) => room(b) - room(a))) placeHanging(progress, group);
  return { ops: progress.ops, notes, lacksRoom: progress.lacksRoom };
}
