// Why one change can't be taken out of a design that others went on with, though each file could get back what it held.

import type { NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import type { FileWrite } from "../../design/write.js";
import type { Hub } from "../../hub.js";
import { netlistAt, usedTwice } from "../drafts/effect.js";
import { someFiles } from "../steps.js";

/**
 * What would be wrong with the schematic of a version after some writes, as the end of a sentence; null for nothing, or
 * when KiCad can't tell.
 * @param to the version that the writes are from
 */
export async function faultAfter(
  hub: Hub,
  projectId: string,
  version: string,
  to: string,
  writes: readonly FileWrite[],
): Promise<string | null> {
  if (!writes.some(({ path }) => /\.kicad_(?:sch|sym|mod)$/.test(path))) return null;
  const history = hub.history(projectId);
  const rest = (await history.diffRaw(to, version)).filter(({ path }) => !writes.some((write) => write.path === path));
  if (!rest.some(({ path }) => path.endsWith(".kicad_sch"))) return null;
  const sch = (await hub.kicad()) && (await hub.designOrNull(projectId))?.design.sch;
  if (!sch) return null;
  const lists = await Promise.all([[], writes].map((some) => netlistAt(hub, projectId, version, sch, some))).catch(
    () => null, // one of the two can't be read, which must keep nobody from going back
  );
  if (!lists) return null;

  const [before, after] = lists.map(({ parts }) => parts) as [NetlistPart[], NetlistPart[]];
  const already = usedTwice(before);
  // "R?" still waits for its number
  const twice = usedTwice(after).filter((ref) => !already.includes(ref) && !ref.endsWith("?"));
  if (twice.length > 0) return `${someFiles(twice)} would be used twice`;

  const there = await history.tree(version);
  for (const { path, data } of writes) {
    if (!there.has(path)) continue;
    const left = idsIn(path, data);
    const gone = idsIn(path, await history.read(version, path)).filter((id) => !left.includes(id));
    const user = after.find(({ lib, footprint }) => gone.includes(lib ?? "") || gone.includes(footprint));
    if (user) return `${user.ref} still uses ${gone.includes(user.footprint) ? user.footprint : user.lib}`;
  }
  return null;
}

/** What a library file holds, by the names that parts have for it: "amp:OPA333". */
function idsIn(path: string, data: FileWrite["data"]): string[] {
  const [, library, footprint] = /([^/]+)\.(?:kicad_sym|pretty\/([^/]+)\.kicad_mod)$/.exec(path) ?? [];
  if (library === undefined || data === null) return [];
  if (footprint !== undefined) return [`${library}:${footprint}`];
  return [...data.toString().matchAll(/\(symbol "([^"]*)"/g)].map(([, name]) => `${library}:${name}`);
}
