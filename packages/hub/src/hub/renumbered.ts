// KiCad can annotate a schematic anew, and then "R7" is another part; and somebody may give a net another
// name. What the project has on record names parts by their references and nets by their names, so it follows
// as soon as the design is found so; an Undo is followed in the same way. To follow twice would put what two
// parts have swapped back on the other: a note on disk tells, across a kill, whose names the documents have
// and which of them are still to follow.

import { mkdir, readdir, rm, stat } from "node:fs/promises";
import { basename, join, posix } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { isUnnamed } from "@gavrovesk/kicad/ops/nets";
import type { NewNames } from "@gavrovesk/protocol/events";
import type { Design, NetlistNet } from "@gavrovesk/protocol/kicad/reports";
import { DELETED } from "@gavrovesk/protocol/newnames";
import { escapeRegExp } from "@gavrovesk/protocol/text";
import { keptNetlist } from "../design/netlists.js";
import { PLAN_PATH, planText, readPlan, writePlan } from "../design/plan.js";
import { copyFiles, designSheets, readLarge, replaceFile, tablesOf } from "../design/sheets.js";
import { type Following, withDeleted, withNewNames } from "../docstore/newnames.js";
import { FAB_PATH, readSettingsFile, settingsText, writeSettingsFile } from "../fab/settings.js";
import { readOrNull, readTextOrNull, replacePrivate, sha256, tmpRoot } from "../files.js";
import { type DesignHistory, settingsChain } from "../history.js";
import type { Hub } from "../hub.js";
import type { Kicad } from "../kicad/register.js";
import { inScratchFolder } from "../kicad/scratch.js";
import { logFailure, requireProject, requireThread } from "./core.js";
import { type LostNet, netsSince } from "./netnames.js";
import { referencesIn, renumbered, usedTwice } from "./references.js";

/** Whose names a project's documents have. */
export interface Named {
  /** The version of the design. */
  version: string;
  /** What was named anew up to that version, the oldest first, while some documents are still to follow. */
  left: readonly Left[];
  /** The nets on record that the version no longer has. */
  lost?: readonly LostNet[];
}

interface Left {
  names: SavedNames;
  documents: readonly DocumentName[];
  /** Their files that came along with these names, as from git: they have them. */
  came: readonly string[];
  /** What the document that is written next will hold. */
  writing?: string;
}

type SavedNames = NewNames & { savedAt: number };

/**
 * Notes whose names the documents have before the next version is told, for a caller that holds the project's section.
 * `base` is the version that a reply begins with: nobody may have told one before.
 */
export async function noteNames(hub: Hub, projectId: string, base: string | null = null): Promise<Named | null> {
  const known = hub.named.get(projectId);
  if (known) return known;
  const noted = await readTextOrNull(noteFile(hub, projectId));
  if (noted !== null) {
    const named: Named = JSON.parse(noted);
    hub.named.set(projectId, named);
    return named;
  }
  const version = requireProject(hub, projectId).version ?? base;
  return version ? keep(hub, projectId, { version, left: [] }) : null;
}

/**
 * Looks at a design as it was just found or changed, for a caller that holds the project's section. Never fails. Whose
 * tool call it was doesn't matter: the documents follow also where that may not write them.
 */
export const followNames = (hub: Hub, projectId: string): Promise<void> =>
  hub.outside(() => follow(hub, projectId)).catch(logFailure("Following new names of parts and nets"));

async function follow(hub: Hub, projectId: string): Promise<void> {
  let named = await noteNames(hub, projectId);
  if (!named) return;
  if (named.left.length > 0) named = await followLeft(hub, projectId, named);
  const { version: now = null } = requireProject(hub, projectId);
  if (now === null || named.version === now) return;
  const found = await newNames(hub, projectId, named, now);
  if (found === "unsaved") return;
  const { names, lost } = found;
  const left = names ? [...named.left, await leftOf(hub, projectId, names)] : named.left;
  named = await keep(hub, projectId, { version: now, left, lost });
  if (names) await followLeft(hub, projectId, named);
}

/**
 * Notes that a chat's last edit gave no part and no net another name, for a caller that holds the project's section: to
 * find that out again takes seconds for a large schematic.
 */
export async function passOver(hub: Hub, projectId: string, threadId: string): Promise<void> {
  const named = await noteNames(hub, projectId);
  const { version } = requireProject(hub, projectId);
  const step = requireThread(hub, threadId).steps.at(-1);
  if (!named || !version || step?.commit !== version || !step.parent || step.others) return;
  const since = await hub.history(projectId).diff(named.version, step.parent);
  if (!since.some(({ path }) => path.endsWith(".kicad_sch"))) await keep(hub, projectId, { ...named, version });
}

/**
 * Has KiCad read the nets that a look will ask for, for a caller that doesn't hold the project: nobody has to wait for
 * that, which takes seconds for a large schematic. Never fails.
 */
export const readNetsAhead = (hub: Hub, projectId: string): Promise<void> =>
  hub.outside(() => readAhead(hub, projectId)).catch(logFailure("Reading the nets of a schematic as found"));

async function readAhead(hub: Hub, projectId: string): Promise<void> {
  const { version: was, lost = [] } = hub.named.get(projectId) ?? {};
  const design = was && (await hub.designOrNull(projectId))?.design;
  if (!was || !design || design.sch === null) return;
  const { root } = requireProject(hub, projectId);
  const history = hub.history(projectId);
  if ((await history.treeOf(was).catch(() => null)) === null) return;
  const sheets = [...(await history.tree(was))].flatMap(([path, { blob }]) =>
    path.endsWith(".kicad_sch") ? { path, blob } : [],
  );
  const known = await history.readBlobs(sheets);
  const found = await Promise.all(sheets.map(({ path }) => readOrNull(join(root, path))));
  const changed = known.flatMap((then, i) => (found[i] && !found[i].equals(then) ? { then, now: found[i] } : []));
  const kicad = changed.length > 0 ? await hub.kicad() : null;
  const isNamed = kicad && (await mentions(hub, projectId));
  if (!kicad || !isNamed) return;
  const namesIn = (key: "then" | "now") => namesGiven(changed.map((sheet) => String(sheet[key])));
  if (lost.length === 0 && !isNamed("Net-(") && isDeepStrictEqual(namesIn("then"), namesIn("now"))) return;
  await inScratchFolder(kicad, "gavrovesk-nets-", async (dir) => {
    const [then, here] = [join(dir, "was"), join(dir, "now")];
    await layOutSheets(history, was, design, then);
    const drawn = await designSheets(root, design, design.sch!);
    if ("error" in drawn) return;
    await copyFiles(root, here, [design.pro, ...tablesOf(design), ...drawn]);
    await Promise.all([then, here].map((folder) => netsIn(kicad, folder, design)));
  });
}

/** Whether a net on record has lost its pins, which the next edit may join again under another name. */
export const hasLostNets = (hub: Hub, projectId: string): boolean => (hub.named.get(projectId)?.lost ?? []).length > 0;

/** Whether a document could not follow yet. */
export const isLeftBehind = (hub: Hub, projectId: string): boolean => (hub.named.get(projectId)?.left.length ?? 0) > 0;

const noteFile = (hub: Hub, projectId: string): string => join(hub.namesRoot, `${projectId}.json`);

async function keep(hub: Hub, projectId: string, named: Named): Promise<Named> {
  hub.named.set(projectId, named);
  const write = async () => {
    await mkdir(hub.namesRoot, { recursive: true, mode: 0o700 });
    replacePrivate(noteFile(hub, projectId), JSON.stringify(named));
  };
  await write().catch(logFailure("Noting whose names the documents have"));
  return named;
}

export async function forgetNames(hub: Hub, projectId: string): Promise<void> {
  hub.named.delete(projectId);
  await rm(noteFile(hub, projectId), { force: true });
}

// What is named anew

interface Found {
  names: SavedNames | null;
  lost: readonly LostNet[];
}

/**
 * "unsaved" while a sheet is still to come whose parts have the references that others have
 * now, or parts wait for a number.
 */
async function newNames(
  hub: Hub,
  projectId: string,
  { version: was, lost = [] }: Named,
  now: string,
): Promise<Found | "unsaved"> {
  const { root, renumbered: earlier = [] } = requireProject(hub, projectId);
  const history = hub.history(projectId);
  const design = (await hub.designOrNull(projectId))?.design;
  // Somebody may have deleted the history that had it.
  if (!design || (await history.treeOf(was).catch(() => null)) === null) return { names: null, lost: [] };
  const sheets = (await history.diff(was, now)).flatMap(({ path, status }) =>
    status === "M" && path.endsWith(".kicad_sch") ? path : [],
  );
  if (sheets.length === 0) return { names: null, lost };
  const kicad = await hub.kicad();
  const isNamed = await mentions(hub, projectId);
  const netNames = earlier.flatMap(({ nets }) => nets);
  const found = await inScratchFolder(kicad ?? { scratch: tmpRoot() }, "gavrovesk-names-", async (dir) => {
    const [then, here] = [join(dir, "was"), join(dir, "now")];
    await layOutSheets(history, was, design, then);
    await layOutSheets(history, now, design, here);
    const parts = await renumbered(then, here, design);
    const twice = parts.size > 0 ? new Set(await usedTwice(here, design)) : new Set();
    const had = parts.size > 0 ? await referencesIn(then, design) : new Set<string>();
    if ([...parts.values()].some((ref) => twice.has(ref) || ref.endsWith("?"))) return "unsaved";
    const mayDiffer = async () =>
      parts.size > 0 || lost.length > 0 || isNamed?.("Net-(") || (await labelled(then, here, sheets));
    if (!kicad || !isNamed || !(await mayDiffer())) return { parts, had, renamed: [], lost };
    const [before, after] = await Promise.all([then, here].map((folder) => netsIn(kicad, folder, design)));
    // The next version may be whole again.
    if (before && !after) return "unsaved";
    return {
      parts,
      had,
      ...(before && after ? netsSince(before, after, parts, lost, isNamed, netNames) : { renamed: [], lost }),
    };
  });
  if (found === "unsaved") return found;
  const { parts, had, renamed } = found;
  const onRecord = found.lost.filter(({ name }) => isNamed?.(name));
  const isOwn = ([name]: readonly [string, string]) => !isUnnamed(name);
  const made = renamed.filter((pair) => !isOwn(pair) && (parts.size > 0 || isNamed?.(pair[0])));
  const own = renamed.filter(isOwn);
  if (parts.size === 0 && made.length === 0 && own.length === 0) return { names: null, lost: onRecord };
  const saved = await Promise.all(sheets.map((path) => stat(join(root, path)).catch(() => null)));
  const savedAt = Math.min(Date.now(), ...saved.flatMap((file) => (file ? file.mtimeMs : [])));
  if (parts.size === 0) return { names: { parts: [], nets: [...made, ...own], savedAt }, lost: onRecord };
  const before = earlier.filter(({ parts }) => parts.length > 0);
  /** A number that no part had, and nothing on record names, was nobody's before. */
  const wasUsed = ([name, now]: readonly [string, string]) =>
    !DELETED.test(now) || had.has(name) || DELETED.test(name) || isNamed?.(name);
  const names = {
    parts: withDeleted(
      [...parts],
      before.map(({ parts }) => parts),
    ).filter(wasUsed),
    nets: [
      ...withDeleted(
        made,
        before.map(({ nets }) => nets),
      ),
      ...own,
    ],
    savedAt,
  };
  return { names, lost: onRecord };
}

/**
 * Whether sheets hold other labels, supplies or sheet names than before. Else no net has another name but those that
 * nobody named, and KiCad, which takes seconds for a large schematic, need not be asked.
 */
async function labelled(then: string, here: string, sheets: readonly string[]): Promise<boolean> {
  const namesIn = async (folder: string) => {
    const texts = await Promise.all(sheets.map((path) => readTextOrNull(join(folder, path))));
    return namesGiven(texts.map((text) => text ?? ""));
  };
  return !isDeepStrictEqual(await namesIn(then), await namesIn(here));
}

/** Each name, and whether it is given more than once: a net that has another now may have left it to a lone pin. */
function namesGiven(sheets: readonly string[]): Map<string, boolean> {
  const given = new Map<string, boolean>();
  for (const [, ...names] of sheets.flatMap((text) => [...text.matchAll(GIVES_NAME)])) {
    const name = names.join("");
    given.set(name, given.has(name));
  }
  return given;
}

/** A label, a sheet's pin (a symbol's has no kind behind its number) or name, or the value of a power symbol. */
const GIVES_NAME =
  /\((?:label|global_label|hierarchical_label) "((?:[^"\\]|\\.)*)"|\(pin "((?:[^"\\]|\\.)*)" \w|"Sheet ?name" "((?:[^"\\]|\\.)*)"|"Reference" "#(?!FLG)[^"]*"[^"]*?\(property "Value" "((?:[^"\\]|\\.)*)"/g;

/** A version's schematic, with what KiCad needs to read it. */
async function layOutSheets(history: DesignHistory, version: string, design: Design, folder: string): Promise<void> {
  const files = await history.tree(version);
  const beside = [design.pro, ...tablesOf(design)];
  const paths = [...files.keys()].filter((path) => path.endsWith(".kicad_sch") || beside.includes(path));
  const contents = await history.readBlobs(paths.map((path) => ({ blob: files.get(path)!.blob, path })));
  for (const [i, path] of paths.entries()) await replaceFile(join(folder, path), contents[i]!);
}

/** Null for a schematic that KiCad can't read. */
async function netsIn(kicad: Kicad, folder: string, design: Design): Promise<readonly NetlistNet[] | null> {
  const sheets = design.sch === null ? null : await designSheets(folder, design, design.sch);
  if (!sheets || "error" in sheets) return null;
  const exported = await keptNetlist(kicad, { folder, design }, "vesk-names.net");
  return readLarge(exported).then(
    ({ nets }) => nets,
    () => null,
  );
}

/**
 * Tells whether anything on record names a net: KiCad gives unnamed ones another name with every other part that is
 * added. Null where nothing is on record that could.
 */
async function mentions(hub: Hub, projectId: string): Promise<((name: string) => boolean) | null> {
  const { root, comments } = requireProject(hub, projectId);
  const chats = Object.values(hub.state.threads).filter((thread) => thread.projectId === projectId);
  const documents = await Promise.all((await recordsIn(root)).map((path) => readTextOrNull(join(root, path))));
  const anchors = [...comments, ...chats].flatMap(({ anchor }) => anchor ?? []);
  const text = [...documents, ...anchors.map((anchor) => JSON.stringify(anchor))].join("\n");
  if (text === "") return null;
  return (name) => {
    const written = JSON.stringify(name).slice(1, -1);
    // "R10" is no "R1"
    return text.includes(written) && (!/\d$/.test(name) || new RegExp(`${escapeRegExp(written)}(?!\\d)`).test(text));
  };
}

// Who follows

type Follow = (hub: Hub, projectId: string, names: NewNames, following: Following) => Promise<void>;

const DOCUMENTS = {
  layout: async (hub, ...names) => (await hub.layout()).follow(...names),
  brief: async (hub, ...names) => (await hub.brief()).follow(...names),
  sim: async (hub, ...names) => (await hub.sim()).store.follow(...names),
  connections: followInConnections,
  order: followInOrder,
} satisfies Record<string, Follow>;

type DocumentName = keyof typeof DOCUMENTS;

async function followInConnections(
  hub: Hub,
  projectId: string,
  names: NewNames,
  { cameAlong, isWritten, writing }: Following,
): Promise<void> {
  const { root } = requireProject(hub, projectId);
  const text = await readTextOrNull(join(root, PLAN_PATH));
  if (text === null || cameAlong(PLAN_PATH) || isWritten(sha256(text))) return;
  const plan = await readPlan(root);
  const followed = withNewNames(plan, names);
  if (JSON.stringify(followed) === JSON.stringify(plan)) return;
  await writing(sha256(planText(followed)));
  await writePlan(root, followed);
}

/** The parts that are left off an order, and those that are turned. */
async function followInOrder(
  hub: Hub,
  projectId: string,
  names: NewNames,
  { cameAlong, isWritten, writing }: Following,
): Promise<void> {
  const { root } = requireProject(hub, projectId);
  const { json, hash } = await readSettingsFile(root, FAB_PATH);
  if (!json.outputs || isWritten(hash)) return;
  const history = hub.history(projectId);
  const recorded = await history.head(settingsChain(projectId));
  const own = recorded && (await history.documentFile(recorded, basename(FAB_PATH)));
  if (own && sha256(own) !== hash && cameAlong(FAB_PATH)) return;
  const outputs = withNewNames(json.outputs, names);
  if (JSON.stringify(outputs) === JSON.stringify(json.outputs)) return;
  await hub.recordSettings(projectId, "as found");
  const next = { ...json, outputs };
  await writing(sha256(settingsText(next)));
  await writeSettingsFile(root, FAB_PATH, next, hash);
  await hub.recordSettings(projectId, "parts annotated anew");
}

/** The files of the project's documents, all of them beside that of the planned connections. */
async function recordsIn(root: string): Promise<string[]> {
  const folder = posix.dirname(PLAN_PATH);
  const files = await readdir(join(root, folder)).catch(() => []); // a project need not have any
  return files.filter((file) => file.endsWith(".json")).map((file) => posix.join(folder, file));
}

async function leftOf(hub: Hub, projectId: string, names: SavedNames): Promise<Left> {
  const { root } = requireProject(hub, projectId);
  const records = await recordsIn(root);
  const times = await Promise.all(records.map((path) => stat(join(root, path)).catch(() => null)));
  // A version that git checked out has its own documents with it.
  const came = records.filter((_, i) => (times[i]?.mtimeMs ?? 0) >= names.savedAt - CHECKOUT_MS);
  return { names, documents: Object.keys(DOCUMENTS) as DocumentName[], came };
}

/** How long git may take to write a version's files. */
const CHECKOUT_MS = 5000;

/** Has those follow that are left. One that fails again waits, also with what was named anew after that. */
async function followLeft(hub: Hub, projectId: string, named: Named): Promise<Named> {
  const failed = new Set<DocumentName>();
  const left = [...named.left];
  const note = async () => {
    named = await keep(hub, projectId, { ...named, left: left.filter(({ documents }) => documents.length > 0) });
  };
  for (const [i, { names, came }] of left.entries()) {
    const { renumbered: told = [] } = requireProject(hub, projectId);
    if (!told.some(({ at: _, ...one }) => isDeepStrictEqual(one, names)))
      hub.commit({ type: "PartsRenumbered", projectId, ...names });
    for (const document of left[i]!.documents) {
      if (failed.has(document)) continue;
      const { writing: written, ...rest } = left[i]!;
      const following: Following = {
        cameAlong: (file) => came.includes(file),
        isWritten: (hash) => hash !== null && hash === written,
        async writing(hash) {
          left[i] = { ...rest, writing: hash };
          await note();
        },
      };
      try {
        await DOCUMENTS[document](hub, projectId, names, following);
        left[i] = { ...rest, documents: rest.documents.filter((other) => other !== document) };
        await note();
      } catch (error) {
        failed.add(document);
        logFailure(`Following new names in the project's ${document}`)(error);
      }
    }
  }
  return named;
}
