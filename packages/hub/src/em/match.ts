// What values the matching network on a board should hold. The antenna is solved as the network sees it, with the
// network's parts left out; the networks themselves are arithmetic. It proposes schematic edits and writes nothing.

import type { MatchElement } from "@gavrovesk/protocol/matching";
import { BOARD_SPREAD } from "@gavrovesk/protocol/sim";
import { joined, percent, plural } from "@gavrovesk/protocol/text";
import type {
  AntennaRequest,
  AntennaResult,
  EmResponse,
  FarField,
  MatchNetwork,
  MatchRequest,
  MatchResult,
  MatchSolution,
} from "@gavrovesk/protocol/wire/em";
import type { OfBoard } from "@gavrovesk/protocol/wire/runs";
import { linspace, smithTraces } from "@gavrovesk/tline/matching";
import type { Fab } from "../fab/registry.js";
import { named, offThread } from "../threads.js";
import { detailNote } from "./antenna/fit.js";
import { apartText, impedanceAt, strangeness } from "./antenna/read.js";
import type { SavedBoard } from "./board.js";
import { MatchError, solveRequest } from "./match/network.js";
import { heldParts, kindNow, type PartSource, replacedIn, type Shelf, settle } from "./match/parts.js";
import {
  advised,
  type Bench,
  benchOf,
  buyable,
  currentNetwork,
  deliveredOff,
  fitToSlots,
  isSameNetwork,
  isSold,
  judge,
  judgeSpread,
  labelOf,
  ONE_PART,
  solutionsAt,
  solutionsBehind,
  Z0,
} from "./match/solutions.js";
import { type readSchematics, sourcingFields } from "./match/sourcing.js";
import { dB } from "./numbers.js";
import { centreOf } from "./requests.js";

/**
 * The answer of `services.solve` as far as `matchAnalysis` uses it. `s11` refers to `ohms`, so the
 * two are handed on together wherever an impedance is worked out.
 */
interface SolvedAntenna {
  s11: EmResponse;
  ohms: number;
  id: string;
  farfield: FarField | null;
  /**
   * The board that was solved. It can differ from the board at the time of the answer, so it is
   * compared with a new stamp at the end.
   */
  of: OfBoard;
  /** How far round the antenna the board was drawn in detail, where that was less than asked for. */
  margin?: number | undefined;
  convergence: AntennaResult["convergence"];
}

export interface MatchServices {
  /** It may join a solve that began before the board changed. */
  solve(request: AntennaRequest): Promise<SolvedAntenna>;
  /** The texts of the design's sheets. */
  schematics: readonly string[];
  parts: PartSource | null;
  fab?: Fab | undefined;
  /** The nets that the project keeps to 50 Ω. */
  lines: readonly string[];
  /** What an earlier question named as the parts of the antenna's own network. */
  told?: readonly string[] | null | undefined;
}

/**
 * Used where the request gives no value of its own; a request can replace either one without the
 * other.
 */
export const MATCH_Q = { inductor: 30, capacitor: 60 } as const;
const SMITH_POINTS = 51;
/**
 * A limit on the list after it is ranked. The last place may go to a lower-ranked solution that
 * needs no swaps.
 */
const SOLUTIONS_KEPT = 6;
/**
 * `offThread` gets this address and a function's name. The import of `readSchematics` above is of
 * its type only and is gone at run time.
 */
const SOURCING = new URL("./match/sourcing.js", import.meta.url).href;

/**
 * The order of steps matters: the schematics tell which parts are drawn, these help to find the
 * network, and only a known network can be left out of the solve. All candidates are then judged
 * on one bench, so their figures compare with each other and with the bare antenna. Rejects with a
 * `MatchError` where the solved impedance is too strange to build on.
 */
export async function matchAnalysis(
  board: SavedBoard,
  request: MatchRequest,
  services: MatchServices,
): Promise<MatchResult> {
  const { band, sweep } = request;
  const { shelf, drawnAs } = await shelfOf(services);
  // An empty list in the request still counts as an answer and is not replaced by the earlier one,
  // since `??` passes over null and undefined only.
  const told = request.parts ?? services.told;
  const known = { lines: services.lines, replaced: replacedIn(drawnAs), told };
  const { label, network: placed } = await board.ask("networkOf", request, known);
  const { s11, ohms, id, farfield, of, margin, convergence } = await services.solve(solveRequest(request, placed));
  // Only the copy has its kinds brought in line with the schematics. The solve, `heldParts` and
  // `copperOf` work with `placed`, as the board gave it.
  const network = { ...placed, slots: placed.slots.map((slot) => ({ ...slot, kind: kindNow(slot, drawnAs) })) };
  const centre = centreOf(band);
  const q = { ...MATCH_Q, ...request.q, at: centre };
  const bench = benchOf(s11, ohms, { band, sweep, q });
  const zant = impedanceAt(s11, centre, ohms);
  const strange = strangeness(zant, farfield);
  if (strange)
    throw new MatchError(
      `${strange}, as the solve of ${label} at ${network.port} has it, so no parts are proposed. See what was modeled, and whether all of the antenna's copper is drawn and joined.`,
    );
  const before = judge([], bench);
  const held = heldParts(placed.slots, drawnAs);
  const current = currentNetwork(held);
  // Parts that no proposal may change. They come first in each element list from here on, and
  // `unsureText` relies on that when it cuts them off the front.
  const stays = currentNetwork(held.filter((slot) => slot.stays)) ?? [];
  const { found, why } =
    stays.length > 0 ? { found: solutionsBehind(stays, bench), why: [] } : solutionsAt(bench.load(centre), centre);

  const skipped = new Set<string>();
  // A candidate falls out when the slots cannot take it or when one of its parts is not sold; only
  // the first case is listed in `skipped`. The places in `fit` are worked out on the ideal values,
  // so `buyable` has to keep the number and order of the elements. The result is judged with the
  // buyable values, not the ideal ones.
  const proposed = found.flatMap(({ type, elements: wanted }) => {
    const ideal = [...stays, ...wanted];
    const fit = fitToSlots(network.slots, ideal);
    if (!fit) skipped.add(labelOf(ideal));
    const real = buyable(wanted, bench, stays);
    if (!fit || !real.elements.every((element) => isSold(element, centre))) return [];
    const elements = [...stays, ...real.elements];
    return { type, ideal, ...fit, elements, after: judgeSpread(elements, bench) };
  });
  const f = linspace(sweep.start, sweep.stop, SMITH_POINTS);
  // Puts a network that needs no search into the form of a proposal. Its `swaps` is 0, so it can
  // also serve as the plain one below.
  const asIs = (type: string, elements: MatchElement[], at: number[] = []) => ({
    ...{ type, ideal: elements, elements, at, swaps: 0, after: judgeSpread(elements, bench) },
  });
  // The indices 0, 1, … are right as long as the slots that stay come first in the list.
  const bare = asIs(
    "No parts",
    stays,
    stays.map((_, i) => i),
  );
  // A fitted network that equals a candidate takes over that one's type; otherwise it is named by
  // its number of parts.
  const twin = current && [bare, ...proposed].find(({ elements }) => isSameNetwork(elements, current));
  // The index of each slot that holds an element, in step with `current`: with slots 0 and 2
  // filled and 1 empty, this is [0, 2].
  const places = held.flatMap((slot, i) => (currentNetwork([slot])?.length ? i : []));
  const fitted = current && asIs(twin?.type ?? plural(current.length, "part"), current, places);
  const inOrder = advised(proposed, bare, fitted);
  const kept = inOrder.slice(0, SOLUTIONS_KEPT);
  // One that only changes values is always among them.
  const plain = inOrder.find(({ swaps }) => swaps === 0);
  // Being outside the list, it ranks below all in it, so putting it in the last place keeps both
  // the length and the order.
  if (plain && !kept.includes(plain)) kept.splice(-1, 1, plain);
  const solutions = kept.map(({ type, ideal, at, elements, after }): MatchSolution => {
    const { load: antenna, matched } = smithTraces(elements, bench.load, f, Z0, bench.loss);
    // Turns the places round, from slot per element to element per slot. With three slots and `at`
    // [2, 0], slot 0 gets the second element and slot 2 the first; slot 1 is not found, and index
    // -1 gives undefined, which means no part there.
    const bySlot = network.slots.map((_, slot) => elements[at.indexOf(slot)]);
    return {
      topology: joined([type, labelOf(elements)], ": "),
      ideal,
      ...settle(network.slots, bySlot, shelf),
      after,
      smith: { f, antenna, matched },
    };
  });

  const notes: string[] = [];
  if (!convergence)
    notes.push(
      "The antenna was solved on one mesh only: nothing tells how far its impedance, and so the values, are off.",
    );
  else if (!convergence.converged) notes.push(`${apartText(convergence)} The values are no better than that.`);
  // Those that add something to the parts that stay. The length is checked below because `every`
  // is true of an empty list.
  const networks = kept.filter(({ elements }) => elements.length > stays.length);
  if (before.worst <= -10)
    notes.push(`The antenna alone is at ${dB(before.worst)} at worst in the band: it needs no matching network.`);
  else if (networks.length > 0 && networks.every(({ after }) => after.delivered <= before.delivered))
    notes.push("No network brings the antenna more power than it gets alone: the parts lose what the match wins.");
  // Also true when nothing was found at all. Behind parts that stay, `why` is empty and the note
  // is left out.
  if (why.length > 0 && found.every(({ type }) => type === ONE_PART))
    notes.push(`No L, π or T solution: ${why.join("; ")}.`);
  if (networks.length === 0)
    notes.push(`No network betters the antenna alone, which is at ${dB(before.worst)} at worst in the band.`);
  const { reference, sourceNet } = network;
  if (reference?.assumed)
    notes.push(
      `Nothing on the board says where its 50 Ω are: they are taken at ${sourceNet}, ${reference.why}. Where that is wrong, name all parts of the antenna's own network (parts).`,
    );
  if (reference) notes.push(...radiosNotes(network, reference));
  if (margin !== undefined && request.margin === undefined) notes.push(`${detailNote(margin)}.`);
  const stamp = await board.stamp();
  // Without the check for undefined, two boards that both lack a drawn hash would pass as the
  // same.
  const isOfThis = of.boardSha === stamp.boardSha || (of.drawnSha !== undefined && of.drawnSha === stamp.drawnSha);
  return {
    kind: "match",
    antenna: label,
    feed: network.port,
    band,
    sweep,
    solve: id,
    solved: { request, copper: isOfThis ? await board.ask("copperOf", request, placed) : null },
    ...(told && { told }),
    zant,
    network,
    q,
    before,
    current: current && judgeSpread(current, bench),
    radiation: farfield?.efficiency?.radiation ?? null,
    solutions,
    ...(kept[0] && { unsure: unsureText(kept[0].elements, bench, network) }),
    skipped: [...skipped],
    fields: shelf.names,
    notes,
    // A network and a solve of two boards are of neither, also when one of these comes back.
    ...(isOfThis ? stamp : { boardSha: "" }),
    at: Date.now(),
  };
}

/** Whose the part to ground at the 50 Ω point is, and what was left out of the reckoning. */
function radiosNotes(
  { slots, sourceNet }: MatchNetwork,
  { radios, missed }: NonNullable<MatchNetwork["reference"]>,
): string[] {
  const notes: string[] = [];
  if (missed)
    notes.push(
      `${joined(missed, ", ")} ${missed.length === 1 ? "is" : "are"} fitted there, too, but not named: no figure counts ${missed.length === 1 ? "it" : "them"}.`,
    );
  if (!radios) return notes;
  const { ref, value, match, isSure } = radios;
  const [part, others] = [`${ref} ${value} at ${sourceNet}`, match.join(" and ")];
  // Three cases follow: the part is outside the network, in it but fixed, or in it and open to
  // change because it was named.
  const slot = slots.find((each) => each.ref === ref);
  const otherwise = "Where it is the antenna's, name it with all parts of the antenna's own network (parts).";
  const text = !slot
    ? `${part} ends the radio's own match, with ${others}: it stays as it is, and is none of the antenna's. ${otherwise}`
    : slot.stays
      ? `${part} may end the radio's own match, with ${others}, or begin the antenna's: it is reckoned with as it is, and no other value is proposed. ${otherwise}`
      : `${part} ${isSure ? "seems to" : "may"} end the radio's own match, with ${others}. It counts to the antenna's because it was named: look into the radio's datasheet before you change it or leave it off, or name the other parts alone to leave it to the radio.`;
  return [...notes, text];
}

const MEASURE_FIRST = "Measure the antenna on a first board before more are made";

/** The parts suit the solved resonance: where the board's own lies elsewhere, it may do better with none. */
function unsureText(network: readonly MatchElement[], bench: Bench, placed: MatchNetwork): string {
  const { band, sweep } = bench;
  const stays = placed.slots.filter((slot) => slot.stays);
  if (network.length === stays.length)
    return `The solved resonance needs no parts, and the board’s may lie ${percent(BOARD_SPREAD)} off it. ${MEASURE_FIRST}.`;
  // A resonance that lies higher by a share d acts at f as the solved one does at f / (1 + d), so
  // the sweep must reach beyond the band on both sides. For a band of 2.4 to 2.4835 GHz and a
  // spread of 2 %, that is from about 2.353 to 2.534 GHz. Both lists must ascend.
  const isSwept = sweep[0]! <= band[0]! / (1 + BOARD_SPREAD) && sweep.at(-1)! >= band.at(-1)! / (1 - BOARD_SPREAD);
  const off = percent(BOARD_SPREAD);
  if (!isSwept)
    return `The parts suit the solved resonance. The sweep is too narrow to tell what they do where the board’s lies ${off} off it. ${MEASURE_FIRST}.`;
  const [above, below] = [BOARD_SPREAD, -BOARD_SPREAD].map((off) => {
    // Without the proposed parts, those that stay are still there, so the comparison is with them
    // and not with an empty network.
    const [fitted, bare] = [network, network.slice(0, stays.length)].map((parts) => deliveredOff(parts, bench, off));
    // Compared before rounding, so one can be worse though both texts show the same figure.
    return { fitted: percent(fitted!), bare: percent(bare!), isWorse: fitted! < bare! };
  });
  // One bad side is enough: with 80 % against 70 % above but 40 % against 55 % below, the advice
  // is to start with links.
  const advice =
    above!.isWorse || below!.isWorse
      ? `So order the first board with a 0 Ω link in each series place and nothing across (${bareText(placed)}), measure the antenna there, and choose the parts by that`
      : MEASURE_FIRST;
  return `The parts suit the solved resonance. If the board’s lies ${off} above it, the antenna gets at least ${above!.fitted} of the power with the first network’s parts and ${above!.bare} without; ${off} below it, ${below!.fitted} and ${below!.bare}. ${advice}.`;
}

/** By name: what may be the radio's own is not to go. */
const bareText = ({ slots, reference }: MatchNetwork): string =>
  slots
    .map(({ ref, topology }) => {
      // A series place left open would cut the antenna off, so it gets a link; a part across can
      // simply be left out.
      const bare = topology === "series" ? "0R" : "not fitted";
      return `${ref} ${ref === reference?.radios?.ref ? "as it is" : bare}`;
    })
    .join(", ");

async function shelfOf({ schematics, parts: source, fab }: MatchServices) {
  const read = await offThread(SOURCING, named<typeof readSchematics>("readSchematics"), [schematics]);
  const { fields, drawnAs, parts } = read;
  const symbols = [...fields.values()];
  // `project` holds the parts read from the sheets and `source` the service's own, which is why
  // the latter is renamed in the parameters.
  const shelf: Shelf = { project: parts, source, fields, names: sourcingFields(symbols, fab?.sourcing) };
  return { shelf, drawnAs };
}
