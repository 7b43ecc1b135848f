// The project's .gavrovesk/fab.json: the profile, and the settings of the order files. People edit it by hand, so what
// is wrong in it reads as unset, and what a write does not concern stays as it was found. Change it within
// `settingsWrite` only: two changes at once would lose one of them.

import { join } from "node:path";
import { isRecord, isText, type Json, listOf, recordOf } from "@gavrovesk/protocol/json";
import type { FabSettings, OutputSettings, ProfilePatch, ProfileStatus } from "@gavrovesk/protocol/wire/fab";
import { writeFiles } from "../design/write.js";
import { readOrNull, sha256 } from "../files.js";
import { changeChoices, chosenProfile, profilePatchSchema, type SeedBasis } from "./profile.js";
import { type Fab, fabOf } from "./registry.js";

export const FAB_PATH = ".gavrovesk/fab.json";

/** What a change of a project's settings needs of the hub. */
export interface SettingsHost {
  /** Runs the job in the project's section. */
  exclusive<T>(projectId: string, job: () => Promise<T>, what: string): Promise<T>;
  /** Records fab.json and panel.json in the history. Never fails. */
  record(projectId: string, message: string): Promise<void>;
}

/** A settings file as it was read. */
export interface SettingsFile {
  /** Empty when it is missing or broken. */
  json: Json;
  /** It is there, but holds no JSON object or can't be read. */
  broken: boolean;
  /** Guards its write. */
  hash: string | null;
}

/** Runs one change, from reading a settings file to writing it, between two records of the files. */
export function settingsWrite<T>(host: SettingsHost, projectId: string, message: string, write: () => Promise<T>) {
  const recorded = async () => {
    await host.record(projectId, "as found");
    const result = await write();
    await host.record(projectId, message);
    return result;
  };
  return host.exclusive(projectId, recorded, `a change of the settings (${message})`);
}

/** Never fails. */
export async function readSettingsFile(root: string, path: string): Promise<SettingsFile> {
  let hash: string | null = null;
  try {
    const data = await readOrNull(join(root, path));
    if (data === null) return { json: {}, broken: false, hash };
    hash = sha256(data);
    // The decoder drops the byte order mark that Windows' editors put first.
    const value: unknown = JSON.parse(new TextDecoder().decode(data));
    return { json: recordOf(value), broken: !isRecord(value), hash };
  } catch {
    // not readable, or no JSON
    return { json: {}, broken: true, hash };
  }
}

export async function writeSettingsFile(
  root: string,
  path: string,
  json: object,
  expect?: string | null,
): Promise<void> {
  await writeFiles(root, [{ path, data: settingsText(json), expect }]);
}

export const settingsText = (json: object): string => `${JSON.stringify(json, null, 2)}\n`;

export const defaultFabSettings = (fab = fabOf()): FabSettings => fabSettingsOf({}, fab);

/** `seed` is the fab that the board names: its folders hold until another is chosen. */
export const readFabSettings = async (root: string, seed?: Fab): Promise<FabSettings> =>
  fabSettingsOf((await readSettingsFile(root, FAB_PATH)).json, seed);

export function fabSettingsOf(json: Json, seed = fabOf()): FabSettings {
  const profile = profileIn(json);
  const { leaveOff, rotations, folder } = recordOf(json.outputs);
  const usual = (profile?.fab === undefined ? seed : fabOf(profile.fab)).outputs.folder;
  const { board, panel } = recordOf(folder);
  const degrees = Object.entries(recordOf(rotations)).filter((entry): entry is [string, number] =>
    Number.isFinite(entry[1]),
  );
  const outputs: OutputSettings = {
    leaveOff: listOf(leaveOff).filter(isText),
    rotations: Object.fromEntries(degrees),
    folder: { board: isText(board) ? board : usual.board, panel: isText(panel) ? panel : usual.panel },
  };
  return { version: 1, ...(profile && { profile }), outputs };
}

/** A folder that is the fab's usual one is left out, so that it follows when the fab changes. */
export async function writeFabSettings(root: string, { profile, outputs }: FabSettings, seed?: Fab): Promise<void> {
  const { json, hash } = await readSettingsFile(root, FAB_PATH);
  const named = profile ?? profileIn(json);
  const usual: Json = (named?.fab === undefined ? seed : fabOf(named.fab))?.outputs.folder ?? {};
  const folder = Object.fromEntries(Object.entries(outputs.folder).filter(([target, path]) => path !== usual[target]));
  const written = { ...json, version: 1, ...(profile && { profile }), outputs: { ...outputs, folder } };
  await writeSettingsFile(root, FAB_PATH, written, hash);
}

/** What was chosen of the profile; null when that is nothing, or can't be read. */
export const readChoices = async (root: string): Promise<ProfilePatch | null> =>
  profileIn((await readSettingsFile(root, FAB_PATH)).json);

export async function currentProfile(
  root: string,
  basis: SeedBasis,
): Promise<Pick<ProfileStatus, "profile" | "seeded" | "sources">> {
  const chosen = await readChoices(root);
  return { ...chosenProfile(basis, chosen ?? {}), seeded: chosen === null };
}

/** Saves what was chosen and nothing else; `reset` forgets all earlier choices. */
export async function changeProfile(root: string, basis: SeedBasis, patch: unknown, reset = false): Promise<void> {
  const { json, hash } = await readSettingsFile(root, FAB_PATH);
  const profile = changeChoices(basis, (!reset && profileIn(json)) || {}, patch);
  const { profile: _, ...others } = json;
  const kept = Object.keys(profile).length > 0 ? { ...json, version: 1, profile } : { ...others, version: 1 };
  await writeSettingsFile(root, FAB_PATH, kept, hash);
}

/** Older versions saved every field with the first change: all of those count as chosen. */
function profileIn(json: Json): ProfilePatch | null {
  const chosen = profilePatchSchema.safeParse(json.profile).data;
  return chosen && Object.keys(chosen).length > 0 ? chosen : null;
}
