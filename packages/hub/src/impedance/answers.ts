// What the hub answers about impedance, from the calculator and from what it knows of a project.

import type { ImpedanceResult } from "@gavrovesk/protocol/impedance";
import type { BoardImpedance, TemplateRow } from "@gavrovesk/protocol/wire/impedance";
import { type Fab, fabs } from "../fab/registry.js";
import { templateStackup, templatesOf } from "../fab/stackups.js";
import { maybeText } from "../handlers/params.js";
import type { Hub } from "../hub.js";
import { classProposal, fabOfFacts } from "../layout/context.js";
import { boardThread } from "../threads/boardthread.js";
import { controlledLines } from "./lines.js";
import { parseImpedanceInput, withFab } from "./request.js";
import { SupersededError } from "./service.js";
import { type LineChoice, traceLines } from "./trace.js";

const TRACE = import.meta.resolve("./trace.js");

/** The impedance of the board's controlled lines as they are routed. */
export async function impedanceBoard(hub: Hub, projectId: string, choice: LineChoice = {}): Promise<BoardImpedance> {
  const facts = await hub.walk().facts(projectId);
  const { root, design, boardSha } = facts;
  if (design.pcb === null || boardSha === null) throw new Error("The project has no board.");
  const { layout } = await (await hub.layout()).peek(projectId);
  const planned = layout.classes.length > 0;
  const rows = planned ? layout.classes : classProposal(facts, layout);
  const from = controlledLines(rows).length === 0 ? "none" : planned ? "layout" : "proposal";
  const traced = await boardThread.ask({ root, file: design.pcb }, TRACE, traceLines, [rows, choice]);
  return { ...(await (await hub.impedance()).check(traced, fabOfFacts(facts))), from, boardSha };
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
