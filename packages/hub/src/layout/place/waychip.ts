// Lays out what a supply passes on its way in together with the chip that it leads to, where it found no row alone.

import type { FootprintInfo } from "@gavrovesk/kicad/board";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { sum } from "@gavrovesk/protocol/lists";
import { netsOf } from "../roles/topology.js";
import { boxTaken, inTheWay } from "../slots.js";
import { coreWithout, goesInto, laidOnce } from "./converters.js";
import { movedCore } from "./core.js";
import { entrySpots, type Fed } from "./entry.js";
import type { HotLoop } from "./hotloop.js";
import { roomBeside } from "./keypart.js";
import { CORE_GAP } from "./laying.js";
import type { Progress } from "./progress.js";
import { pullsFor } from "./pulls.js";
import { wayIn } from "./supplyline.js";
import type { Spots } from "./trial.js";

/**
 * Where it goes together with the chip that it leads to: with the room that this needs for its small parts, in the
 * order of preference, or with what a converter has beside it.
 */
export function* wayWithChip(progress: Progress, loops: readonly HotLoop[]): Generator<Spots> {
  const { t } = progress.shared;
  const entry = wayIn(progress, loops);
  const chip = entry && isIc(entry.fed) && progress.waits(entry.fed) && progress.footprints.get(entry.fed);
  if (!chip || progress.keepsPlace(entry.fed) || chip.angle % 90 !== 0) return;
  const boxed = (part: FootprintInfo) => ({ part, box: boxTaken(progress.board, part)! });
  const whole = loops.find(({ ic }) => ic === entry.fed);
  const core =
    whole &&
    laidOnce(progress, progress.board, ...coreWithout(progress, "nothing", whole), { fits: goesInto(progress.box) });
  const pulls = pullsFor(progress, entry.fed);
  const weight = sum(pulls.map(({ w }) => w));
  const fed = pulls.flatMap(({ pin, to, w }): Fed | [] => {
    const { net } = t.pinsOf.get(entry.fed)!.get(pin)!;
    return netsOf(t, entry.last).includes(net) ? [] : { ref: entry.fed, net, at: to, share: w / weight };
  });
  const rooms = whole ? (core ? [core.box] : []) : [...roomBeside(progress, entry.fed).flat(), boxed(chip).box];
  for (const box of rooms) {
    const spots = entrySpots({
      source: boxed(entry.source),
      parts: [...entry.refs.map((ref) => boxed(progress.footprints.get(ref)!)), { part: chip, box }],
      ...{ fed, room: progress.box, isGround: t.isGround },
      blockers: inTheWay(progress.board, entry.refs[0]!, progress.toPlace, CORE_GAP),
    });
    const spot = spots.get(entry.fed);
    const all = core && spot ? new Map([...spots, ...movedCore(core, chip, spot)]) : spots;
    if (all.size > 0 && [...all].every(([ref, spot]) => progress.isFree(ref, spot))) yield all;
  }
}
