// Parts made for a project, parts replaced by others, kept analysis results written into the design, and datasheets.

import { join } from "node:path";
import { footprintId, type PartSpec } from "@gavrovesk/kicad/part";
import type { SavedPart } from "@gavrovesk/protocol/wire/parts";
import type { MadePart } from "../design/types.js";
import { writeFiles } from "../design/write.js";
import { readTextOrNull } from "../files.js";
import type { Hub } from "../hub.js";
import { libraryFolder } from "../library/tables.js";
import { requireProject, requireThread } from "./core.js";
import { draftFolder } from "./drafts/folder.js";
import { draftChanged } from "./drafts/record.js";
import { mayWrite, PLAN_REFUSALS } from "./gate.js";
import { kicadHolds } from "./held/files.js";
import * as pipelines from "./pipelines.js";
import { beforeWrite, ownStep } from "./steps.js";
import type { MadeFiles } from "./types.js";

export { applyDesign } from "./parts/apply.js";
export { datasheet, PARTS_MANIFEST, partsManifest } from "./parts/datasheets.js";
export { swapPart } from "./parts/swap.js";

/** Makes a part and has KiCad check it. It stays in the hub's home until it is saved, so a Plan chat may make one. */
export async function makePart(hub: Hub, threadId: string, spec: unknown): Promise<MadePart> {
  const { projectId } = requireThread(hub, threadId);
  // The library's name, its folder and the file syntax are all read from this one root, so that
  // they agree with each other. The part itself goes under hub.partsRoot, and nothing here writes
  // to the design.
  const root = await hub.workingRoot(threadId);
  const library = await pipelines.ownLibrary(root, requireProject(hub, projectId).name);
  const part = await pipelines.makePart({
    spec: spec as PartSpec,
    library,
    reader: await hub.kicad(),
    dir: hub.partsRoot,
    folder: await libraryFolder(root),
    kicad: await pipelines.projectSyntax(root, library),
  });
  const { partId, checks, summary } = part;
  // The part is recorded whatever its checks say. One with errors can still be looked at and
  // previewed; it is save that refuses it.
  hub.commit({
    type: "PartMade",
    projectId,
    threadId,
    partId,
    name: part.spec.name,
    footprint: footprintId(part.spec, library),
    checks,
    summary,
  });
  return part;
}

/** The library texts of a made part; null for an unknown one. */
export async function madeFiles(hub: Hub, partId: string): Promise<MadeFiles | null> {
  const part = await pipelines.readMadePart(hub.partsRoot, partId);
  if (!part) return null;
  const { spec, library } = part;
  // Paths are taken from the part's own folder. With library "Lib" and a footprint named "Pad",
  // the footprint below is read from <partId>/Lib.pretty/Pad.kicad_mod.
  const read = (...path: string[]) => readTextOrNull(join(hub.partsRoot, partId, ...path));
  const symbol = await read(`${library}.kicad_sym`);
  const { footprint } = spec;
  // A footprint given as a string is only referred to by its id, so there is no text of its own to
  // read and null stands for it. A symbol whose file can't be read is null as a whole, while the
  // footprint always keeps its id.
  return {
    symbol: symbol === null ? null : { id: `${library}:${spec.name}`, text: symbol },
    footprint: {
      id: footprintId(spec, library),
      text: typeof footprint === "string" ? null : await read(`${library}.pretty`, `${footprint.name}.kicad_mod`),
    },
  };
}

/** KiCad's drawings of a made part as SVG. */
export async function partPreview(
  hub: Hub,
  partId: string,
): Promise<{ symbolSvg: string | null; footprintSvg: string | null }> {
  const part = await pipelines.readMadePart(hub.partsRoot, partId);
  if (!part) throw new Error("Part not found.");
  return pipelines.partPreviews(hub.partsRoot, part, await hub.inspector());
}

/** Saves a made part into the project's library, or into the chat's draft. */
export async function savePart(
  hub: Hub,
  threadId: string,
  partId: string,
  { overwrite = false }: { overwrite?: boolean } = {},
): Promise<SavedPart> {
  // The running turn is taken before the job waits for the project's section and is handed on to
  // mayWrite. Read inside the job, it could already be that of a later turn.
  const { projectId, mode, runningTurn: running } = requireThread(hub, threadId);
  if (mode === "plan") throw new Error(PLAN_REFUSALS.save(partId));
  const job = () => save(hub, threadId, partId, { overwrite, running });
  return hub.exclusive(projectId, job, "the saving of a part");
}

/**
 * Must run within hub.exclusive, as savePart calls it. Each refusal is thrown before writeFiles,
 * so keep new checks above the writing: a part must not be refused when half of it is saved.
 */
async function save(
  hub: Hub,
  threadId: string,
  partId: string,
  { overwrite, running }: { overwrite: boolean; running: string | null },
): Promise<SavedPart> {
  const { projectId } = requireThread(hub, threadId);
  const part = await pipelines.readMadePart(hub.partsRoot, partId);
  if (!part) throw new Error(`Part ${partId} not found. It has to be made first.`);
  // Only checks of level "error" stop the saving; those of other levels let it pass. Two errors
  // "a" and "b" are told as "a; b".
  const errors = part.checks.filter(({ level }) => level === "error").map(({ text }) => text);
  if (errors.length > 0)
    throw new Error(`Part ${part.spec.name} has errors: ${errors.join("; ")}. Have it made again without them.`);

  const refusal = await mayWrite(hub, threadId, running);
  if (refusal !== null) throw new Error(refusal);
  const draft = await draftFolder(hub, threadId, true);
  const root = draft?.root ?? requireProject(hub, projectId).root;
  // This only plans the writes. Their paths are needed first, to ask whether KiCad holds one of
  // these files.
  const { writes, symbol, footprint } = await pipelines.savePlan(root, part, overwrite);
  const files = writes.map(({ path }) => path);
  // Null means go ahead, a text is the reason to refuse. A draft skips this and the question to
  // KiCad, as its files are written below its own root and not over the project's.
  const late = draft ? null : await beforeWrite(hub, threadId);
  if (late !== null) throw new Error(late);
  const held = draft ? [] : await kicadHolds(hub, projectId, files);
  if (held.length > 0)
    throw new Error(
      `KiCad has ${held.join(", ")} open. Save and close ${held.length === 1 ? "it" : "them"} in KiCad first; KiCad overwrites files when it saves.`,
    );

  // Where the footprint is only referred to, the summary names the symbol alone, as no footprint
  // was saved with it.
  const made = typeof part.spec.footprint !== "string";
  const summary = [`saved ${symbol}${made ? ` and ${footprint}` : ""} to the project library`];
  let version: string | undefined;
  if (draft) {
    await writeFiles(root, writes);
    await draftChanged(hub, threadId, draft, { kind: "part", partId, overwrite }, summary);
  } else {
    // Written under the chat's id, since the search for changes made outside Vesk asks the same
    // hub.writers which files are its own.
    await hub.writers.noting(threadId, root, () => writeFiles(root, writes));
    hub.commit({ type: "DesignEdited", projectId, threadId, files, summary });
    // Comes after the writing, so that the chat's step can have the new files. For a draft no step
    // is made here and the version stays undefined.
    version = await ownStep(hub, threadId);
    hub.services.library.made?.outdate();
  }

  const inDraft = draft !== null;
  // Reached only when the writing has succeeded, for a draft as for the project; inDraft tells the
  // two apart. DesignEdited is committed for the project alone.
  hub.commit({ type: "PartSaved", projectId, threadId, partId, symbol, footprint, inDraft });
  return { symbol, footprint, files, inDraft, version };
}
