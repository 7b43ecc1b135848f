// Places the parts of a region: the recorded places come first, then what guards lines at their connectors, then the
// best plan for the rest, unless the block stands as well as it is.

import { EditError } from "@gavrovesk/kicad/errors";
import { editItems } from "@gavrovesk/kicad/pcbops";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { greatest, sortedNames, unique } from "@gavrovesk/protocol/lists";
import { firstFew } from "@gavrovesk/protocol/text";
import { standsAt } from "../../design/pcbops/items.js";
import type { BoardBlock } from "../blocks.js";
import { onBoard } from "../checks/placed.js";
import { partsOf, pinnedParts, placementFacts, regionAreas } from "../checks.js";
import { fromBox } from "../floorplan.js";
import { oneSideDecision } from "../gate.js";
import { regionName } from "../model.js";
import { straightOps } from "./askew.js";
import type { Isolation } from "./barrier.js";
import type { Expanded } from "./expansion.js";
import { guardOps } from "./guards.js";
import { hotLoopOf } from "./hotloop.js";
import {
  absentNotes,
  alongNotes,
  calledNotes,
  givenNotes,
  homelessNotes,
  refsOf,
  routedNotes,
  stay,
  stayingNotes,
} from "./notes.js";
import { placeAll } from "./order.js";
import { bestPlan } from "./plans.js";
import { type LaidCores, type Placed, Progress, type Site } from "./progress.js";
import { sideOps } from "./sides.js";
import { gain, hasPlaces, type Measured } from "./standing.js";
import { cardPlaces, keepingTracks, leftInPlace, offTracks, recordedPlaces } from "./stays.js";
import { LARGE, type SpotOp, tryOut } from "./trial.js";
import { unfittedOps } from "./unfitted.js";

/** The parts with a recorded place go there first, and the others round them. */
export function arranged(given: Omit<Site, "offCopper">, members: readonly BoardBlock[]): Expanded {
  const { facts, layout, proposal, region } = given;
  const refs = members.flatMap((block) => block.refs);
  const pinned = pinnedParts(given.board, layout);
  const { left, called } = leftInPlace(given, members, pinned);
  for (const ref of left) pinned.add(ref);
  const routed = keepingTracks(given, refs, pinned);
  const others = refs.filter((ref) => !pinned.has(ref) && !routed.includes(ref) && !given.also.includes(ref));
  const still = [...routed, ...(given.alone ? others : [])];
  for (const ref of still) pinned.add(ref);
  const offCopper = offTracks(
    given,
    refs.filter((ref) => !pinned.has(ref)),
  );
  const site = { ...given, offCopper };
  const planned = recordedPlaces(site.board, layout, new Set(refs.filter((ref) => !pinned.has(ref))));
  const isSettled = (ref: string) => pinned.has(ref) || planned.some((each) => each.ref === ref);
  const cards = cardPlaces(
    site.board,
    refs.filter((ref) => !isSettled(ref)),
  );
  const recorded = [...planned, ...cards];
  const begun = recorded.length > 0 ? editItems(site.board, recorded, {}).board : site.board;
  const staying = new Set([...pinned, ...recorded.map(({ ref }) => ref)]);
  const known = placementFacts(facts, layout, proposal);
  const waiting = new Set(refs.filter((ref) => !staying.has(ref)));
  const unfitted = unfittedOps(facts, layout, proposal, { refs, staying, within: fromBox(region.box) });
  const { ops: turns, board: straight } = straightOps(begun, waiting);
  const { ops: flips, board: sided } = oneSideDecision(layout)
    ? { ops: [], board: straight }
    : sideOps(straight, known, waiting, unfitted);
  const areas = regionAreas(sided, given.model, layout);
  const { ops: guards, board, along } = guardOps({ ...site, board: sided, areas }, known, waiting);
  for (const { ref } of guards) staying.add(ref);
  const shared = { ...known, ...onBoard(board) };
  const hotLoops = sortedNames(refs.filter(isIc)).flatMap((ic) => hotLoopOf(shared, ic, refs) ?? []);
  const laid: LaidCores = new Map();
  const begin = (isolation: Isolation | null) =>
    new Progress({ ...site, board, isolation }, members, shared, staying, laid);
  // A copy that reaches over its region's edge would be repeated onto its neighbour.
  const isCopy = members.some(({ copies }) => copies !== null);
  const avoid = areas.filter(({ id }) => isCopy || id !== region.id);
  const held = refs.filter(
    (ref) => pinned.has(ref) && !left.has(ref) && !still.includes(ref) && partsOf(board).has(ref),
  );
  const absent = absentNotes(
    facts.health,
    refs.filter((ref) => !partsOf(board).has(ref)),
  );
  const answer = ({ ops, notes }: Placed): Expanded => ({
    ops: [...recorded, ...turns, ...flips, ...guards, ...ops],
    notes: [
      ...notes,
      ...absent,
      ...givenNotes(known.roles, [...waiting]),
      ...alongNotes(along),
      ...stayingNotes(held, [...left], refsOf(planned), refsOf(cards)),
      ...routedNotes(routed),
      ...calledNotes(called.filter((ref) => !still.includes(ref))),
    ],
    ...(hotLoops.length > 0 && { hotLoops }),
  });
  const triesAll = unfitted.length > 0 && board.text.length < LARGE;
  /** What isn't fitted comes last, and must not keep the others from their places. */
  const whole = ({ ops, notes, board: tried }: Placed): Placed => {
    if (!triesAll || !tried) return { ops: [...ops, ...unfitted], notes };
    const last = tryOut(tried, unfitted, fromBox(region.box), { avoid, offCopper });
    return { ops: [...ops, ...last.ops], notes: [...notes, ...homelessNotes(last.homeless)] };
  };
  const moving = [...waiting].filter((ref) => partsOf(board).has(ref));
  const measured: Measured = {
    ...{ refs: moving, block: refs, meant: given.meant },
    ...{ facts: known, hotLoops, region: fromBox(region.box), offCopper },
  };
  /**
   * What stands well stays: its neighbours and tracks have changed what the search finds, and it would lose its tracks.
   */
  const unlessStanding = (made: Placed): Expanded => {
    const anew = answer(made);
    const isSet = recorded.every(({ ref, at, rotation, side }) =>
      standsAt(partsOf(given.board).get(ref)!, at, rotation, side),
    );
    if (given.alone || !isSet || flips.length > 0 || given.board.text.length >= LARGE) return anew;
    // A block's others stand round its key part, and all of a region round that of its largest block.
    const largest = greatest(members, (block) => block.refs.length);
    const keyed = members.filter(({ anchor }) => anchor !== null && given.also.includes(anchor));
    const also = unique([...given.also, ...keyed.flatMap((block) => (block === largest ? refs : block.refs))]);
    const unnamed = moving.filter((ref) => !also.includes(ref));
    if (!hasPlaces(given.board, unnamed)) return anew;
    const box = fromBox(region.box);
    const after = tryOut(begun, [...guards, ...made.ops], box, { avoid, offCopper }).board;
    if (given.also.length > 0) {
      const alone = arranged({ ...given, also, alone: true }, members);
      const clear = { avoid, offCopper: offTracks(given, also) };
      const beside = tryOut(given.board, alone.ops as SpotOp[], box, clear).board;
      if (gain(beside, after, measured) !== null) return anew;
      const named = moving.filter((ref) => given.also.includes(ref));
      // Beside what stays, a part may find no place as good as its own.
      if (
        keyed.length === 0 &&
        hasPlaces(given.board, named) &&
        gain(beside, given.board, { ...measured, refs: named })
      ) {
        const better = `${named.join(", ")} ${stay(named)}: beside the others, a new place would be worse.`;
        return { ops: [], notes: [better, ...absent, ...stayingNotes(held, [], [], [])], standing: named };
      }
      const rest = `${firstFew(unnamed, 8, ", ")} ${stay(unnamed)}: the block gains nothing if they are placed anew, which also: [refs] does.`;
      return { ...alone, notes: [...alone.notes, rest] };
    }
    const gained = gain(begun, after, measured);
    if (gained !== null)
      return { ...anew, notes: [`The block in ${regionName(region)} is placed anew: ${gained}.`, ...anew.notes] };
    const beside = left.size > 0 ? ` beside what was placed for a reason (${firstFew([...left], 8, ", ")})` : "";
    // One that isn't fitted belongs to no block, and may still wait beside the board.
    const late = unfitted.filter(({ ref }) => !hasPlaces(given.board, [ref]));
    const offThose = offTracks(given, refsOf(late));
    const { ops, homeless } = tryOut(given.board, late, box, { avoid, offCopper: offThose });
    const notes = [
      `${regionName(region)} stands as well as it would anew${beside}, so its parts stay where they are; also: [refs] has them placed anew.`,
      ...absent,
      ...homelessNotes(homeless),
      ...stayingNotes(held, [], [], []),
    ];
    return { ops, notes, standing: refs.filter((ref) => partsOf(board).has(ref)) };
  };
  try {
    const search = { board, region, staying, measured, begin, triesAll, avoid, offCopper };
    return unlessStanding(whole(bestPlan(search)));
  } catch (error) {
    if (!(error instanceof EditError)) throw error;
    // The call's earlier operations may yet draw an outline; if not, the edit itself refuses with this sentence.
    const { ops, notes } = placeAll(begin(null));
    return answer({ ops: [...ops, ...unfitted], notes });
  }
}
