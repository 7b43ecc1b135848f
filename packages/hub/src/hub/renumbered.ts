// KiCad can annotate a schematic anew, and then "R7" is another part. What the project has on record names parts by their
// references, so it follows as soon as the design is found so; an Undo of the annotation is followed in the same way.

import { stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import type { NewNames } from "@gavrovesk/protocol/events";
import type { Design, NetlistNet } from "@gavrovesk/protocol/kicad/reports";
import { PLAN_PATH, readPlan, writePlan } from "../design/plan.js";
import { asRecorded } from "../design/restore.js";
import { type FileWrite, writeFiles } from "../design/write.js";
import { withDeleted, withNewNames } from "../docstore/newnames.js";
import { FAB_PATH, readSettingsFile, writeSettingsFile } from "../fab/settings.js";
import { sha256 } from "../files.js";
import { settingsChain } from "../history.js";
import type { Hub } from "../hub.js";
import { inScratchFolder } from "../kicad/scratch.js";
import { logFailure, requireProject } from "./core.js";
import { drawnAt } from "./drafts/effect.js";
import { renumbered, usedTwice } from "./references.js";

/** Looks at a design as it was just found, for a caller that holds the project's section; `known` is the version before. */
export async function followRenumbered(hub: Hub, projectId: string, known: string | null): Promise<void> {
  const was = hub.annotated.get(projectId) ?? known;
  const { version: now = null, root } = requireProject(hub, projectId);
  if (now === null) return;
  // A restore may come before the next look.
  hub.annotated.set(projectId, was ?? now);
  if (was === now) return;
  const found = was && (await hub.designOrNull(projectId));
  const names = found ? await newNames(hub, projectId, found.design, [was, now]) : null;
  if (names === "unsaved") return;
  hub.annotated.set(projectId, now);
  if (!names) return;

  // A version that git checked out has its own documents with it, which have the names of that version.
  const cameAlong = async (file: string) => {
    const saved = await stat(join(root, file)).catch(() => null);
    return saved !== null && saved.mtimeMs >= names.savedAt - CHECKOUT_MS;
  };
  hub.commit({ type: "PartsRenumbered", projectId, ...names });
  const [layout, brief, sim] = await Promise.all([hub.layout(), hub.brief(), hub.sim()]);
  for (const document of [layout, brief, sim.store])
    await document
      .follow(projectId, names, cameAlong)
      .catch(logFailure("Following parts that were annotated anew in a document"));
  await followInConnections(root, names, cameAlong).catch(
    logFailure("Following parts that were annotated anew in the planned connections"),
  );
  await followInFab(hub, projectId, names, cameAlong).catch(
    logFailure("Following parts that were annotated anew in fab.json"),
  );
}

/** How long git may take to write a version's files. */
const CHECKOUT_MS = 5000;

/** "unsaved" while a sheet is still to come whose parts have the references that others have now, or parts wait for a number. */
async function newNames(
  hub: Hub,
  projectId: string,
  design: Design,
  [was, now]: readonly [string, string],
): Promise<(NewNames & { savedAt: number }) | "unsaved" | null> {
  const { root, renumbered: earlier = [] } = requireProject(hub, projectId);
  const history = hub.history(projectId);
  const isDrawn = (path: string) => path.endsWith(".kicad_sch");
  const sheets = (await history.diff(was, now)).flatMap(({ path, status }) =>
    status === "M" && isDrawn(path) ? path : [],
  );
  if (sheets.length === 0) return null;
  const kicad = await hub.kicad();
  const parts = await inScratchFolder(kicad ?? { scratch: tmpdir() }, "gavrovesk-annotated-", async (dir) => {
    const files = await history.tree(was);
    const writes: FileWrite[] = [];
    for (const path of files.keys())
      if (isDrawn(path) || path === design.pro) writes.push(await asRecorded(history, files, path));
    await writeFiles(dir, writes);
    return renumbered(dir, root, design);
  });
  if (parts.size === 0) return null;
  const twice = new Set(await usedTwice(root, design));
  if ([...parts.values()].some((ref) => twice.has(ref) || ref.endsWith("?"))) return "unsaved";
  const saved = await Promise.all(sheets.map((path) => stat(join(root, path)).catch(() => null)));
  const savedAt = Math.min(Date.now(), ...saved.flatMap((file) => (file ? file.mtimeMs : [])));
  const drawn = kicad && [was, now].map((version) => drawnAt(hub, projectId, kicad, design, version));
  const [before, after] = drawn ? await Promise.all(drawn) : [];
  const nets = before && after ? newNetNames(before.nets, after.nets, parts) : [];
  return {
    parts: withDeleted(
      [...parts],
      earlier.map(({ parts }) => parts),
    ),
    nets: withDeleted(
      nets,
      earlier.map(({ nets }) => nets),
    ),
    savedAt,
  };
}

/** Of the nets to which KiCad gives the name of one of their pins. */
function newNetNames(
  before: readonly NetlistNet[],
  after: readonly NetlistNet[],
  parts: ReadonlyMap<string, string>,
): NewNames["nets"] {
  const pins = ({ nodes }: NetlistNet, nameOf: (ref: string) => string) =>
    nodes
      .map(({ ref, pin }) => `${nameOf(ref)}.${pin}`)
      .sort()
      .join(" ");
  const now = new Map(after.map((net) => [pins(net, (ref) => ref), net.name]));
  return before.flatMap((net) => {
    const name = net.name.includes("Net-(") ? now.get(pins(net, (ref) => parts.get(ref) ?? ref)) : undefined;
    return name === undefined || name === net.name ? [] : [[net.name, name] as const];
  });
}

async function followInConnections(
  root: string,
  names: NewNames,
  cameAlong: (file: string) => Promise<boolean>,
): Promise<void> {
  const plan = await readPlan(root);
  const followed = withNewNames(plan, names);
  if (JSON.stringify(followed) !== JSON.stringify(plan) && !(await cameAlong(PLAN_PATH)))
    await writePlan(root, followed);
}

/** The parts that are left off an order, and those that are turned. */
async function followInFab(
  hub: Hub,
  projectId: string,
  names: NewNames,
  cameAlong: (file: string) => Promise<boolean>,
): Promise<void> {
  const { root } = requireProject(hub, projectId);
  const { json, hash } = await readSettingsFile(root, FAB_PATH);
  if (!json.outputs) return;
  const history = hub.history(projectId);
  const recorded = await history.head(settingsChain(projectId));
  const own = recorded && (await history.documentFile(recorded, basename(FAB_PATH)));
  if (own && sha256(own) !== hash && (await cameAlong(FAB_PATH))) return;
  const outputs = withNewNames(json.outputs, names);
  if (JSON.stringify(outputs) === JSON.stringify(json.outputs)) return;
  await hub.recordSettings(projectId, "as found");
  await writeSettingsFile(root, FAB_PATH, { ...json, outputs }, hash);
  await hub.recordSettings(projectId, "parts annotated anew");
}
