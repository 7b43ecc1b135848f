// What the hub answers about impedance, from the calculator and from what it knows of a project.

import type { ImpedanceResult } from "@gavrovesk/protocol/impedance";
import type { BoardImpedance, TemplateRow } from "@gavrovesk/protocol/wire/impedance";
import { type Fab, fabs } from "../fab/registry.js";
import { templateStackup, templatesOf } from "../fab/stackups.js";
import { maybeText } from "../handlers/params.js";
import type { Hub } from "../hub.js";
import { fabOfFacts } from "../layout/context.js";
import type { LayoutRecord } from "../layout/model.js";
import type { Survey } from "../layout/walk/survey.js";
import { named } from "../threads.js";
import type { MadeLine, madeLines } from "./made.js";
import { parseImpedanceInput, withFab } from "./request.js";
import { type CheckProgress, type ImpedanceService, SupersededError } from "./service.js";
import type { LineChoice, traceDesign } from "./trace.js";

const TRACE = import.meta.resolve("./trace.js");
const MADE = import.meta.resolve("./made.js");

/** The impedance of the board's controlled lines as they are routed. */
export async function impedanceBoard(
  hub: Hub,
  projectId: string,
  choice: LineChoice = {},
  progress?: CheckProgress,
): Promise<BoardImpedance> {
  const survey = await hub.walk().survey(projectId);
  const { layout } = await (await hub.layout()).peek(projectId);
  return measureLines(survey, layout, await hub.impedance(), choice, progress);
}

/** The same for facts that are gathered already. */
export async function measureLines(
  survey: Survey,
  layout: LayoutRecord,
  impedance: ImpedanceService,
  choice: LineChoice = {},
  progress?: CheckProgress,
): Promise<BoardImpedance> {
  const found = await survey.askOnce(TRACE, named<typeof traceDesign>("traceDesign"), layout, [choice]);
  if (!found) throw new Error("The project has no board.");
  const { facts } = survey;
  // Vesk infers them from the netlist: without it, a board with many would pass for one with none.
  if (found.traced.lines.length === 0 && found.from === "none" && facts.design.sch !== null && !facts.netlist)
    throw new Error(`Which lines have a controlled impedance can’t be told. ${facts.problems.join(" ")}`);
  const report = await impedance.check(found.traced, fabOfFacts(facts), progress);
  return { ...report, from: found.from, boardSha: facts.boardSha };
}

/** All that the design's findings tell of: what asks for the same lines has them traced once. */
export const ALL_LINES: LineChoice = { nets: [], uncontrolled: true };

/** How each class's controlled lines are made. */
export async function linesMade(hub: Hub, projectId: string, layout: LayoutRecord): Promise<[string, MadeLine][]> {
  if (!layout.classes.some(({ target }) => target)) return [];
  const survey = await hub.walk().survey(projectId);
  const found = await survey.askOnce(TRACE, named<typeof traceDesign>("traceDesign"), layout, [ALL_LINES]);
  const lines = found?.traced.lines.map(({ report }) => report) ?? [];
  return survey.ask(MADE, named<typeof madeLines>("madeLines"), layout, [lines]);
}

/** Each client's latest request. Looking up the fab takes its time, so requests may reach the queue out of order. */
const latest = new WeakMap<object, object>();

export async function clientCalc(hub: Hub, params: { projectId?: unknown }, client: object): Promise<ImpedanceResult> {
  const input = parseImpedanceInput(params);
  latest.set(client, input);
  const [impedance, fab] = await Promise.all([hub.impedance(), fabIfKnown(hub, maybeText(params.projectId))]);
  if (latest.get(client) !== input) throw new SupersededError();
  return impedance.calc(withFab(input, fab), client);
}

export async function templateRows(hub: Hub, projectId: string | undefined): Promise<TemplateRow[]> {
  const own = await fabIfKnown(hub, projectId);
  return [...new Set([own ?? [], fabs()].flat())].flatMap((fab) =>
    templatesOf(fab).map((template) => ({
      name: template.name,
      fab: fab.name,
      layers: template.layers,
      thickness: template.thickness,
      default: template.default === true,
      usable: template.plies !== null,
      note: template.note ?? null,
      stack: templateStackup(template),
    })),
  );
}

/** A project without a design has none. */
export const fabIfKnown = async (hub: Hub, projectId: string | undefined): Promise<Fab | null> =>
  projectId === undefined ? null : (await hub.fab()).fab(projectId).catch(() => null);
