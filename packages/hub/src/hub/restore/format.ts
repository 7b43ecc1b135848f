// A newer KiCad writes a sheet or board anew when the person first saves it there. What was recorded before is compared
// with it, and taken back in it, as that KiCad writes it: else every item would seem to have been changed by that save.

import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { withReferencesOf } from "@gavrovesk/kicad/pcbsync";
import { syntaxOf } from "@gavrovesk/kicad/versions";
import { readTextOrNull } from "../../files.js";
import type { Hub } from "../../hub.js";
import { keyOf } from "../../kicad/register.js";
import { inScratchFolder } from "../../kicad/scratch.js";
import { kicadEnv } from "../../kicad/settings.js";
import { run } from "../../run.js";
import { lately } from "../lately.js";
import { pathThen } from "../namethen.js";

/** A file's texts at several versions, the last of which is the newest, in that one's format; null for none. */
export async function readAlike(
  hub: Hub,
  projectId: string,
  versions: readonly (string | null)[],
  path: string,
): Promise<(string | null)[]> {
  const last = versions.at(-1) ?? null;
  const now = last === null ? null : await recorded(hub, projectId, last, path);
  const texts: (string | null)[] = [];
  // One by one: KiCad takes gigabytes for a board of 70 MB.
  for (const version of versions.slice(0, -1))
    texts.push(version && (await readLike(hub, projectId, version, path, now ?? "")));
  return [...texts, now];
}

/**
 * A file's text at a version, in the format of a later text where a KiCad here can write that; null for none.
 * @param other a text that stands there in place of the version's own
 */
export async function readLike(
  hub: Hub,
  projectId: string,
  version: string,
  path: string,
  later: string,
  other?: string,
): Promise<string | null> {
  const text = other ?? (await recorded(hub, projectId, version, path));
  if (text === null || !isOlder(text, later)) return text;
  // KiCad 10 is the first that can be asked to, and writes no format but its own.
  const isBoard = path.endsWith(".kicad_pcb");
  if (syntaxOf(isBoard ? "board" : "schematic", formatOf(later)) < 10) return text;
  const kicad = await hub.walk().kicadFor(10);
  if (!kicad) return text;
  const then = await pathThen(hub, projectId, version, path);
  const upgrade = async (dir: string) => {
    const root = await hub.history(projectId).materialize(version, dir);
    if (other !== undefined) await writeFile(join(root, then), other);
    const args = [isBoard ? "pcb" : "sch", "upgrade", then];
    const { error } = await run(kicad.cli, args, { cwd: root, env: await kicadEnv(kicad), timeoutMs: UPGRADE_MS });
    if (error) return undefined;
    const upgraded = await readTextOrNull(join(root, then));
    return upgraded === null || isBoard ? upgraded : withReferencesOf(text, upgraded);
  };
  const question = ["upgraded", projectId, version, then, keyOf(kicad), other] as const;
  const upgraded = await lately(question, () => inScratchFolder(kicad, "gavrovesk-format-", upgrade));
  return upgraded === undefined ? text : upgraded;
}

/** A board of 70 MB takes minutes on a busy machine. */
const UPGRADE_MS = 600_000;

async function recorded(hub: Hub, projectId: string, version: string, path: string): Promise<string | null> {
  const then = await pathThen(hub, projectId, version, path);
  const read = () =>
    hub
      .history(projectId)
      .read(version, then)
      .then(String, () => undefined);
  return (await lately(["recorded", projectId, version, then], read)) ?? null;
}

/** Whether an older KiCad wrote a sheet or board than a later text of it. */
export const isOlder = (text: string, later: string): boolean => formatOf(text) < formatOf(later);

const formatOf = (text: string): number => Number(/^\s*\(kicad_(?:pcb|sch)\s+\(version (\d+)\)/.exec(text)?.[1]);
