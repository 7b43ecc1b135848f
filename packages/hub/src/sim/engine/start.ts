// The operating point from which a simulation starts. Where all of ngspice's searches for it fail, ngspice lets the
// circuit run for 10 µs from wherever they left it, and takes what it has come to, settled or not, for the point. Here
// such a run is made anew from a point that the circuit holds, or told from the others.

import { failure, type SimJob } from "./job.js";
import { CANCELLED, type EngineOptions, type EngineReply, type EngineVector, runEngine } from "./run.js";

const NO_POINT = "ngspice found no operating point";
/** Of a transient. */
export const NO_START = `${NO_POINT}, so the run starts from a state that the circuit does not hold, and only what comes once it has settled is true. With uic it starts from 0 V`;

const HELP =
  "and leaving the circuit to settle led to none. A transient bench with uic shows where the circuit goes from 0 V or its initial conditions; a model without jumps and steep limits lets ngspice find the point";
const ANALYSIS = /^\.(?:op|dc|ac|tran|noise)\b.*$/gim;
/** ngspice lets a circuit settle with what its sources have at 0 s, also where their DC value is another. */
const BEHIND_DC = /^([vi]\S*[ \t]+\S+[ \t]+\S+[ \t]+(?:dc[ \t]+)?[+-]?[\d.]\S*)[ \t].*$(?!\n\+)/gim;
/** One search takes a fraction of this, but where a circuit never comes to rest. */
const SEARCH_MS = 5000;
/** A sweep's searches, as a multiple of what the sweep itself took. */
const LONGER = 10;
const ROUNDS = 4;
const SEARCH = /stepping failed|Transient op /i;
/** The ways to a point. After its failed searches ngspice would go on from the thousands of volts where they ended. */
const [SOON, LATE, SEARCHED] = [settledFor(0.1, 100), settledFor(1, 1000), "1 1 1 0 0"];
/** The usual method leaves a coil's voltage ringing from one step to the next. */
const CALM = ".options method=gear";

type Voltages = Map<string, number>;

/** A transient that has no point to start from is answered with `unfound`; any other analysis fails then. */
export async function runFromPoint(job: SimJob, options: EngineOptions): Promise<EngineReply> {
  const started = Date.now();
  const first = await runEngine(job, options);
  if (!first.unfound || job.settle) return first;
  const [kind = ""] = job.deck.match(ANALYSIS) ?? [];
  const found = /^\.dc/i.test(kind)
    ? await settledSweep(job, { ...options, timeoutMs: Math.min(options.timeoutMs, SEARCH_MS + LONGER * first.ms) })
    : await heldRun(job, options);
  const ms = Date.now() - started;
  if (options.signal?.aborted) return { ...failure(job, CANCELLED), ms };
  if (found) return { ...found, ms };
  if (!first.ok || /^\.tran/i.test(kind)) return { ...first, ms };
  const { version, output } = first;
  return { ...failure(job, `${NO_POINT}, ${HELP}`), version, output, ms };
}

/** A way to an operating point: from 0 V, the circuit is left to settle for so many seconds. */
export function settledFor(step: number, seconds: number): string {
  return `0 0 0 ${step} ${seconds}`;
}

/** A sweep has a point for each of its values. They stand still if ten times as long changes none. */
async function settledSweep(job: SimJob, options: EngineOptions): Promise<EngineReply | null> {
  const calm = { ...job, deck: withCards(job.deck.replace(BEHIND_DC, "$1"), [CALM]) };
  const soon = await runEngine({ ...calm, settle: SOON }, options);
  if (!soon.ok || options.signal?.aborted) return null;
  const late = await runEngine({ ...calm, settle: LATE }, options);
  const isSame = ({ re }: EngineVector, i: number) => re.every((value, k) => isNear(value, soon.vectors[i]?.re[k]));
  if (!late.ok || !late.vectors.every(isSame)) return null;
  return { ...late, unfound: false, output: late.output.filter((line) => !SEARCH.test(line)) };
}

/** Leaves the circuit to settle, and has ngspice solve it from there without any other help. */
async function heldRun(job: SimJob, options: EngineOptions): Promise<EngineReply | null> {
  // A transient's sources have other values at its start than at the operating point of the other analyses.
  const deck = job.deck.replace(ANALYSIS, (card) => (/^\.tran/i.test(card) ? ".tran 1n 1n" : ".op"));
  const solve = async (settle: string, cards: readonly string[]): Promise<Voltages | null> => {
    if (options.signal?.aborted) return null;
    const look = {
      ...job,
      deck: withCards(deck, [".save all", ...cards]),
      vectors: [],
      all: true,
      noise: false,
      settle,
    };
    const { timeoutMs, signal } = options;
    const reply = await runEngine(look, { timeoutMs: Math.min(timeoutMs, SEARCH_MS), signal });
    return reply.ok ? voltagesOf(reply) : null;
  };
  const settled = await solve(LATE, [CALM]);
  const near = new Map(settled);
  let last = settled;
  for (let round = 0; last && round < ROUNDS; round++) {
    const now = await solve(SEARCHED, nodesets(near));
    if (!now) return null;
    const moved = [...now].filter(([node, volts]) => ![last, settled].some((other) => isNear(volts, other?.get(node))));
    if (moved.length === 0) {
      const run = await runEngine({ ...job, deck: withCards(job.deck, nodesets(near)), settle: SEARCHED }, options);
      return run.ok ? run : null;
    }
    // Where only a coil holds a node, ngspice solves it wrongly after having been given its voltage.
    for (const [node] of moved) near.delete(node);
    last = now;
  }
  return null;
}

const nodesets = (voltages: Voltages): string[] => [...voltages].map(([node, volts]) => `.nodeset v(${node})=${volts}`);

const withCards = (deck: string, cards: readonly string[]): string =>
  deck.replace(/\n\.end\s*$/i, () => `\n${cards.join("\n")}\n.end`);

/** At the run's first point. A device's own nodes and its currents have a "#" or an "@" in their names. */
const voltagesOf = ({ vectors }: EngineReply): Voltages =>
  new Map(vectors.flatMap(({ name, re }) => (/[#@]/.test(name) ? [] : [[name, re[0]!] as const])));

const isNear = (value: number, other = Number.NaN): boolean =>
  Math.abs(value - other) <= 1e-6 + 1e-3 * Math.max(Math.abs(value), Math.abs(other));
