// Solves a feed's cross-sections as lines. The 3D model has thin copper and no solder mask, so each is solved in 2D
// both as built and as modelled: the difference says how far the model is off the board.

import { EM_SCHEMA, type StackPly } from "@gavrovesk/kicad/em";
import { gapsOf, gapText, type ImpedanceInput, type LineValues } from "@gavrovesk/protocol/impedance";
import { groupBy, sum } from "@gavrovesk/protocol/lists";
import { rounded } from "@gavrovesk/protocol/rounding";
import { messageOf } from "@gavrovesk/protocol/text";
import type { EmFinding, FeedSection, SectionLines } from "@gavrovesk/protocol/wire/em";
import { type Solution, solveSection } from "../../impedance/solve.js";
import { type CheckContext, jobNotes, type MemoryLine, memoryOnly, solveWithin, told, withoutStop } from "../check.js";
import { failedAs, type LineModel, type RunnableFeed, stopped } from "../job.js";
import { rangeText } from "../numbers.js";
import { type BoardMasks, tlStack } from "../stack.js";
import type { CutSection } from "./sections.js";

export interface FeedContext extends CheckContext {
  calc(input: ImpedanceInput): Promise<LineValues>;
}

export interface Feed {
  model: RunnableFeed;
  sections: CutSection[];
  stack: StackPly[];
  masks: BoardMasks;
}

/** What a check gathers from its jobs. */
export interface Gathered {
  notes: Set<string>;
  peak: number;
}

export const LINE_GB: MemoryLine = { base: 0.7, perKtet: 0.01 };
const LINE_SECONDS = 6;

export async function solveLines(
  feed: Feed,
  context: FeedContext,
  gathered: Gathered,
): Promise<(FeedSection & SectionLines)[]> {
  const { sections, masks } = feed;
  const { track, signal } = context;
  if (sections.some(({ layer }) => masks.get(layer) === "default"))
    gathered.notes.add("The stackup gives no solder mask εr: the line as built has a default LPI coat");
  track.part("lines");
  if (sections.length === 0) track.step("lines");
  const solved = new Map<string, SectionLines>();
  const deepOnes = hasLineModel(feed.model) ? longest(sections) : [];
  for (const [i, section] of sections.entries()) {
    if (signal?.aborted) throw stopped();
    track.step("lines", `${i + 1}/${sections.length}`);
    if (solved.has(shapeOf(section))) continue;
    const flat = await in2d(section, feed, context, gathered);
    const stage = `Cross-section ${i + 1} of ${sections.length} in 3D`;
    const deep = deepOnes.includes(shapeOf(section))
      ? await in3d(section, flat.z2dModel, feed.model, stage, context, gathered)
      : null;
    solved.set(shapeOf(section), { ...flat, z3d: deep?.z3d ?? null, eeff3d: deep?.eeff3d ?? null });
  }
  const ohms = [...solved.values()].flatMap(({ z3d, z2dModel }) => z3d ?? z2dModel ?? []);
  if (ohms.length > 0) track.keep("lines", `${rangeText(ohms, (z) => z.toFixed(1))} Ω`);
  return sections.map((section) => ({ ...withoutCuts(section), ...solved.get(shapeOf(section))! }));
}

export const withoutCuts = ({ cuts: _, ...section }: CutSection): FeedSection => section;

export const linesSeconds = ({ model, sections }: Pick<Feed, "model" | "sections">): number =>
  hasLineModel(model) ? LINE_SECONDS * longest(sections).length : 1;

/**
 * How far the model's lines are off the board's, told once for each width of track: a long feed has dozens of sections.
 */
export function lineFindings(sections: readonly (FeedSection & SectionLines)[]): EmFinding[] {
  return [...groupBy(sections, ({ w }) => w)].flatMap(([w, alike]) =>
    [modelOffBoard(w, alike), modeOffModel(w, alike)].flatMap((text) => (text ? { severity: "info", text } : [])),
  );
}

function modelOffBoard(w: number, sections: readonly (FeedSection & SectionLines)[]): string | null {
  const off = sections.flatMap(({ z2d, z2dModel, z3d, ...section }) =>
    z2d !== null && z2dModel !== null && Math.abs(z2dModel - z2d) > 2
      ? { gaps: gapsOf(section), z2d, z2dModel, z3d, by: rounded(Math.abs(z2dModel - z2d), 2) }
      : [],
  );
  if (off.length === 0) return null;
  const beside = off.every(({ gaps }) => gaps.length > 0)
    ? ` with ${rangeText(
        off.flatMap(({ gaps }) => gaps),
        gapText,
      )} mm gaps`
    : "";
  const in3d = off.flatMap(({ z3d }) => z3d ?? []);
  const built = `${rangeText(off.map(({ z2d }) => z2d))} Ω as built (2D, with copper thickness and solder mask)`;
  const thin = `thin copper, no mask${in3d.length > 0 ? `; ${rangeText(in3d)} Ω in 3D` : ""}`;
  const modelled = `${rangeText(off.map(({ z2dModel }) => z2dModel))} Ω as the model draws it (${thin})`;
  return `The ${w} mm track${beside} is ${built} and ${modelled}: the model's line is ${rangeText(off.map(({ by }) => by))} Ω off the board's.`;
}

function modeOffModel(w: number, sections: readonly SectionLines[]): string | null {
  const off = sections.flatMap(({ z3d, z2dModel }) =>
    z3d !== null && z2dModel !== null && Math.abs(z3d - z2dModel) > 0.05 * z2dModel ? { z3d, z2dModel } : [],
  );
  if (off.length === 0) return null;
  const [deep, flat] = [rangeText(off.map(({ z3d }) => z3d)), rangeText(off.map(({ z2dModel }) => z2dModel))];
  return `The 3D model's port mode (${deep} Ω) differs from the 2D solver (${flat} Ω) by more than 5% for the ${w} mm track.`;
}

/** The cross-sections that are solved in 3D too. A line past other copper has a dozen, which would take minutes. */
const IN_3D = 3;

/** The shapes of the cross-sections that take up most of the feed. The runner's line has the same gap on both sides. */
function longest(sections: readonly CutSection[]): string[] {
  const lengths = new Map<string, number>();
  for (const section of sections) {
    if (section.gMax !== undefined) continue;
    const shape = shapeOf(section);
    lengths.set(shape, (lengths.get(shape) ?? 0) + section.to - section.from);
  }
  return [...lengths.keys()].sort((a, b) => lengths.get(b)! - lengths.get(a)!).slice(0, IN_3D);
}

/** The runner's line is one sheet over a conducting floor. */
const hasLineModel = ({ floor, layers }: RunnableFeed): boolean => floor !== null && layers.length === 1;

const shapeOf = ({ layer, w, cuts }: CutSection): string =>
  JSON.stringify([layer, w, cuts.map(({ refs, g, gMax, length }) => [refs, g, gMax, cuts.length > 1 && length])]);

/** By the lengths of its cuts. */
async function in2d(section: CutSection, { stack, masks }: Feed, { calc }: FeedContext, { notes }: Gathered) {
  const { layer, w, cuts } = section;
  const solve = async (thin: string | null, mask: ImpedanceInput["mask"]) => {
    const common = { stackup: { layers: tlStack(stack, thin) }, ...(mask && { mask }) };
    const line = (cut: Omit<ImpedanceInput, "stackup">) =>
      calc({ ...cut, ...common }).then(
        // Delays are those of vacuum here.
        ({ z0, eeff }) => ({ z0, zdiff: null, delay: Math.sqrt(eeff) }),
        (error: unknown) => {
          notes.add(`2D solver, the ${w} mm track: ${withoutStop(messageOf(error).slice(0, 200))}`);
          return null;
        },
      );
    const solved = await Promise.all(cuts.map((cut) => solveSection(cut, line)));
    const mean = (read: (line: Solution) => number) =>
      solved.some((line) => line === null)
        ? null
        : sum(solved.map((line, i) => read(line!) * cuts[i]!.length)) / sum(cuts.map(({ length }) => length));
    return { z0: mean(({ z0 }) => z0!), eeff: mean(({ delay }) => delay ** 2) };
  };
  const coat = masks.get(layer);
  const [built, modelled] = await Promise.all([
    solve(null, coat === "default" ? undefined : coat),
    solve(layer, "none"),
  ]);
  return { z2d: figure(built.z0, 2), z2dModel: figure(modelled.z0, 2), eeff2dModel: figure(modelled.eeff, 3) };
}

/** The port mode's search goes wrong from about 20,000 unknowns on, some eight for each triangle. */
const PORT_TRIANGLES = 1400;
/** A 3D line that is further off the 2D solver's is no line's mode, but a false one. */
const PLAUSIBLE = 0.25;

async function in3d(
  { w, g }: FeedSection,
  z2d: number | null,
  feed: RunnableFeed,
  stage: string,
  context: FeedContext,
  gathered: Gathered,
) {
  const [above, height] = [feed.air.above, feed.plies[0]!.top - feed.plies.at(-1)!.bottom];
  const side = rounded(Math.max(1.8, 3 * height), 3);
  const face = (w + 2 * (side + (g ?? 0))) * (above + height);
  const model: LineModel = {
    schema: EM_SCHEMA,
    kind: "line",
    w,
    g,
    side,
    length: rounded(Math.max(0.6, height), 3),
    air: above,
    f: feed.field.f,
    mesh: rounded(Math.min(w, height, g ?? height) / 2, 3),
    port: rounded(Math.sqrt(face / (0.43 * PORT_TRIANGLES)), 3),
    plies: feed.plies,
  };
  const label = `Cross-section ${w} mm in 3D`;
  context.onStage(stage);
  try {
    const job = await solveWithin(model, context, LINE_GB, told(stage, context, memoryOnly(context, "lines")));
    gathered.peak = Math.max(gathered.peak, job.peak);
    for (const note of jobNotes(label, job.notes)) gathered.notes.add(note);
    const z3d = figure(job.result.z0, 2);
    if (z2d !== null && z3d !== null && Math.abs(z3d / z2d - 1) > PLAUSIBLE) {
      gathered.notes.add(`${label}: the solver found no line's mode there (${z3d} Ω, in 2D ${z2d} Ω)`);
      return null;
    }
    return { z3d, eeff3d: figure(job.result.eeff, 3) };
  } catch (error) {
    if (failedAs(error, "cancelled", "timeout", "memory")) throw error;
    gathered.notes.add(`${label}: ${withoutStop(messageOf(error))}`);
    return null;
  }
}

const figure = (value: number | null | undefined, decimals: number): number | null =>
  typeof value === "number" ? rounded(value, decimals) : null;
