// Makes a KiCad project in a project folder that has none.

import { readdir } from "node:fs/promises";
import { looseText } from "@gavrovesk/protocol/kicad/loose";
import { entryOf } from "@gavrovesk/protocol/state";
import type { NewProject } from "../../design/types.js";
import { writeFiles } from "../../design/write.js";
import { requireFolder } from "../../files.js";
import type { Hub } from "../../hub.js";
import { discoverDesigns, looseFiles } from "../../kicad/designs.js";
import { logFailure, requireProject } from "../core.js";
import { mayWrite, PLAN_REFUSALS, runningTurn } from "../gate.js";
import { recordWritten } from "../parts/record.js";
import { makeNewProject } from "../pipelines.js";
import { needKicad } from "../services.js";
import { rememberOwn, snapshot, writingCall } from "../steps.js";

/**
 * Checks for a plan chat before the job is handed to the hub, so a refusal there costs no lookup
 * of KiCad and no reading of the folder. Everything else is decided inside the exclusive job,
 * where the folder is looked at and written in one go.
 */
export async function createProject(
  hub: Hub,
  projectId: string,
  threadId: string | null,
  input: { name?: string; layers?: number; kicad?: number },
): Promise<NewProject> {
  if (hub.inPlan(threadId)) throw new Error(PLAN_REFUSALS.create);
  // Read at the call rather than in the job: mayWrite then gets the turn that asked, even if
  // another is running once the job starts.
  const running = runningTurn(hub, threadId);
  const job = () => create(hub, projectId, threadId, input, running);
  return hub.exclusive(projectId, job, "the making of a KiCad project");
}

async function create(
  hub: Hub,
  projectId: string,
  threadId: string | null,
  { name: given, layers, kicad: format }: { name?: string; layers?: number; kicad?: number },
  running: string | null,
): Promise<NewProject> {
  const project = requireProject(hub, projectId);
  const { root } = project;
  await requireFolder(root);
  const kicad = await needKicad(hub);
  // A project file directly in the folder counts first, the lowest name in sort order: with
  // b.kicad_pro and a.kicad_pro, the error names a.kicad_pro. Only without one are designs
  // searched for.
  const found =
    (await readdir(root)).sort().find((file) => file.endsWith(".kicad_pro")) ?? (await discoverDesigns(root))[0]?.pro;
  if (found !== undefined) throw new Error(`This folder already has a KiCad project (${found}).`);

  const refusal = await mayWrite(hub, threadId, running);
  if (refusal !== null) throw new Error(refusal);

  // A name of only spaces trims to an empty string, which || passes over and ?? would keep.
  const name = given?.trim() || project.name;
  const title = (await briefTitle(hub, projectId)) || name;
  // The day in UTC, which near midnight can differ from the local one.
  const date = new Date().toISOString().slice(0, 10);
  const made = await makeNewProject({
    name,
    title,
    layers,
    format,
    kicad,
    installed: await hub.kicads.all(),
    date,
  });
  const loose = await looseFiles(root);
  // Only loose files at the very paths about to be written stand in the way; others may stay.
  const taken = made.files.flatMap(({ path }) => (loose.includes(path) ? [path] : []));
  if (taken.length > 0) throw new Error(`${looseText(taken)} Or give the new project another name.`);
  const writes = made.files.map((file) => ({ ...file, expect: null }));
  await hub.writers.noting(threadId, root, () => writeFiles(root, writes));
  const files = made.files.map(({ path }) => path);
  const summary = `new project ${files.join(", ")} (KiCad ${made.format} format, ${made.layers} copper layers)`;
  // Told only after the write has succeeded, so a failed one leaves no edit in the state.
  hub.commit({ type: "DesignEdited", projectId, threadId, files, summary: [summary] });
  // A chat that is no longer in the state is treated like none: its files are recorded below,
  // without a step.
  if (threadId !== null && entryOf(hub.state.threads, threadId)) {
    const step = await snapshot(hub, threadId, writingCall(hub, threadId));
    if (!step) return made;
    rememberOwn(hub, threadId, step, { project: true });
    return { ...made, saved: step.commit.slice(0, 7) };
  }
  // The files are written and told by now, so a failed recording goes to the log handler.
  await recordWritten(hub, projectId, `vesk: ${summary}`).catch(logFailure("Recording a new KiCad project"));
  return made;
}

/**
 * A brief that can't be read gives an empty title, as a missing one does, and the caller falls
 * back to the project's name.
 */
const briefTitle = (hub: Hub, projectId: string): Promise<string> =>
  hub
    .brief()
    .then((brief) => brief.peek(projectId))
    .then(
      (found) => found.brief.summary.title?.trim() ?? "",
      () => "",
    );
