// What values the matching network on a board should hold. The antenna is solved as the network sees it, with the
// network's parts left out; the networks themselves are arithmetic. It proposes schematic edits and writes nothing.

import type {
  AntennaRequest,
  EmResponse,
  MatchNetwork,
  MatchRequest,
  MatchResult,
  MatchSolution,
} from "@gavrovesk/protocol/wire/em";
import { linspace, loadFromS11, searchRounded, smithTraces } from "@gavrovesk/tline/matching";
import { type Fab, inferFab } from "../fab/registry.js";
import { named, offThread } from "../threads.js";
import { impedanceAt } from "./antenna/read.js";
import type { SavedBoard } from "./board.js";
import { type PartSource, type Shelf, settle } from "./match/parts.js";
import { type Bench, byPower, currentNetwork, fitToSlots, judge, labelOf, solutionsAt, Z0 } from "./match/solutions.js";
import { type readSchematics, sourcingFields } from "./match/sourcing.js";
import { dB } from "./numbers.js";
import { centreOf } from "./requests.js";

export interface MatchServices {
  solve(request: AntennaRequest): Promise<{ s11: EmResponse; ohms: number; id: string }>;
  /** The texts of the design's sheets. */
  schematics: readonly string[];
  parts: PartSource | null;
  fab?: Fab | undefined;
}

export const MATCH_Q = { inductor: 30, capacitor: 60 } as const;
const POINTS = { band: 21, sweep: 101, smith: 51 };
const SOLUTIONS_KEPT = 6;
const SOURCING = new URL("./match/sourcing.js", import.meta.url).href;

export async function matchAnalysis(
  board: SavedBoard,
  request: MatchRequest,
  services: MatchServices,
): Promise<MatchResult> {
  const { band, sweep } = request;
  const { label, network } = await board.ask("networkOf", request);
  const [{ s11, ohms, id }, shelf] = await Promise.all([
    services.solve(solveRequest(request, network)),
    shelfOf(services),
  ]);
  const centre = centreOf(band);
  const q = { ...MATCH_Q, ...request.q, at: centre };
  const bench: Bench = {
    load: loadFromS11({ f: s11.f, re: s11.s11.map(([re]) => re), im: s11.s11.map(([, im]) => im), z0: ohms }),
    band: linspace(band.start, band.stop, POINTS.band),
    sweep: linspace(sweep.start, sweep.stop, POINTS.sweep),
    loss: { qL: q.inductor, qC: q.capacitor },
  };
  const before = judge([], bench);
  const current = currentNetwork(network.slots);
  const { found, why } = solutionsAt(bench.load(centre), centre);

  const skipped = new Set<string>();
  const fitted = found.flatMap(({ type, elements: ideal }) => {
    const at = fitToSlots(network.slots, ideal);
    if (!at) skipped.add(labelOf(ideal));
    return at
      ? { type, ideal, at, ...searchRounded(ideal, { L: "E12", C: "E24" }, bench.load, bench.band, Z0, bench.loss) }
      : [];
  });
  const f = linspace(sweep.start, sweep.stop, POINTS.smith);
  const solutions = fitted
    .sort(byPower)
    .slice(0, SOLUTIONS_KEPT)
    .map(({ type, ideal, at, elements }): MatchSolution => {
      const { load: antenna, matched } = smithTraces(elements, bench.load, f, Z0, bench.loss);
      const bySlot = network.slots.map((_, slot) => elements[at.indexOf(slot)]);
      return {
        topology: `${type}: ${labelOf(elements)}`,
        ideal,
        ...settle(network.slots, bySlot, shelf),
        after: judge(elements, bench),
        smith: { f, antenna, matched },
      };
    });

  const notes: string[] = [];
  if (before.worst <= -10)
    notes.push(`The antenna alone is at ${dB(before.worst)} at worst in the band: it needs no matching network.`);
  else if (solutions[0] && solutions[0].after.delivered! <= before.delivered!)
    notes.push("No network brings the antenna more power than it gets alone: the parts lose what the match wins.");
  if (found.length === 0)
    notes.push(why.length > 0 ? `No L, π or T solution: ${why.join("; ")}.` : "No solution for this load.");
  else if (solutions.length === 0) notes.push("No solution fits the parts the board has.");
  return {
    kind: "match",
    antenna: label,
    feed: network.port,
    band,
    sweep,
    solve: id,
    zant: impedanceAt(s11, centre, ohms),
    network,
    q,
    before,
    current: current && judge(current, bench),
    solutions,
    skipped: [...skipped],
    fields: shelf.names,
    notes,
    ...(await board.stamp()),
    at: Date.now(),
  };
}

export function solveRequest(request: MatchRequest, { port, slots }: MatchNetwork): AntennaRequest {
  const { parts: _parts, q: _q, ...antenna } = request;
  return { ...antenna, kind: "antenna", feed: port, omit: slots.map(({ ref }) => ref) };
}

async function shelfOf({ schematics, parts: source, fab }: MatchServices): Promise<Shelf> {
  const { fields, parts } = await offThread(SOURCING, named<typeof readSchematics>("readSchematics"), [schematics]);
  const symbols = [...fields.values()];
  const { sourcing } =
    fab ??
    inferFab(
      null,
      symbols.map((own) => ({ fields: own })),
    ).fab;
  return { project: parts, source, fields, names: sourcingFields(symbols, sourcing) };
}
