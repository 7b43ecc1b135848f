// Datasheets of a project's parts: found by part number or link, kept once in the hub's home, and remembered in the
// project's .gavrovesk/parts.json.

import { isAbsolute, join, resolve } from "node:path";
import { normMpn } from "@gavrovesk/protocol/brief";
import type { NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import type { DatasheetInfo } from "../../design/datasheets.js";
import { writeFiles } from "../../design/write.js";
import { readFile } from "../../files.js";
import type { Hub } from "../../hub.js";
import { EMBEDDED } from "../../library/models.js";
import { expandVars, kicadVariables, libraryFolder } from "../../library/tables.js";
import { requireProject } from "../core.js";

export const PARTS_MANIFEST = ".gavrovesk/parts.json";

/** Finds a datasheet and remembers it for the project. */
export async function datasheet(
  hub: Hub,
  projectId: string,
  query: { source?: string; mpn?: string; part?: string },
): Promise<DatasheetInfo> {
  const { root } = requireProject(hub, projectId);
  const store = await hub.datasheets();
  const { datasheets } = await partsManifest(root);
  const given = query.source?.trim() || null;
  const mpn = query.mpn?.trim() || null;
  const keys = mpn === null ? [] : [`mpn:${normMpn(mpn)}`];
  let source = given;
  if (query.part) {
    const part = await partOf(hub, projectId, query.part);
    const link = fieldOf(part, "Datasheet");
    keys.push(...keysOf(part, link));
    source ??= link;
    if (source === null && !keys.some((key) => Object.hasOwn(datasheets, key)))
      throw new Error(`${query.part} has no Datasheet field. Provide a link or file instead.`);
  }

  const key = given === null ? knownKey(datasheets, keys, source) : undefined;
  const kept = key === undefined ? null : await store.get(datasheets[key]!);
  // Somebody may have corrected the part's link since.
  const isOtherLink = source !== null && !Object.hasOwn(datasheets, `url:${source}`);
  if (kept && (!isOtherLink || (unreached.get(source ?? "") ?? 0) > performance.now())) return kept;
  if (source === null)
    throw new Error(
      mpn !== null && !query.part
        ? `No datasheet kept for ${mpn}. Give its link or file as source.`
        : "Provide a datasheet link or file, or a part with a Datasheet field.",
    );
  const add = async (from: string) => store.add(await located(hub, root, from));
  // A link that leads nowhere takes away nothing that is known of the part.
  const keeping = (sheet: DatasheetInfo) => () => {
    if (isLink(source)) unreached.set(source, performance.now() + UNREACHED_MS);
    return sheet;
  };
  const found = kept ? await add(source).catch(keeping(kept)) : await add(source);
  if (found === kept) return kept;
  await remember(root, [...keys, `url:${source}`], found.id);
  return found;
}

/** Links that led nowhere, with the time until which nobody waits for them again. */
const unreached = new Map<string, number>();
const UNREACHED_MS = 10 * 60_000;

const isLink = (source: string) => /^(?:https?:|www\.)/i.test(source);

/** What a part's datasheet is remembered by, if it is. */
function knownKey(datasheets: Datasheets, keys: readonly string[], link: string | null): string | undefined {
  const known = keys.filter((key) => Object.hasOwn(datasheets, key));
  // The number's is the one of the latest link, which may have been another.
  const isOfOther = keys.some((key) => Object.keys(datasheets).some((name) => name.startsWith(withLink(key, ""))));
  const byLink = isOfOther && known.find((key) => key === `url:${link}`);
  return known.find((key) => key.endsWith(withLink("", link ?? ""))) ?? (byLink || known[0]);
}

const withLink = (number: string, link: string) => `${number} url:${link}`;

/** A link as it is, or the path of a file. A Datasheet field may name that by KiCad's variables. */
async function located(hub: Hub, root: string, source: string): Promise<string> {
  if (/^(?:https?|file):/i.test(source) || isAbsolute(source)) return source;
  // KiCad's own libraries have links without a scheme.
  if (/^www\.[^/]+\//i.test(source)) return `https://${source}`;
  if (EMBEDDED.test(source))
    throw new Error(
      `${source.replace(EMBEDDED, "")} is embedded in KiCad’s files, where Vesk can’t read it. Provide a link or file instead.`,
    );
  const path = expandVars(source, await kicadVariables(await hub.kicad(), await libraryFolder(root)));
  return resolve(root, path ?? source);
}

async function partOf(hub: Hub, projectId: string, ref: string): Promise<NetlistPart> {
  const { root, design } = await hub.design(projectId);
  const netlists = hub.netlists();
  const parts =
    design.sch === null
      ? []
      : await netlists.get(root, design.sch).then(
          ({ parts }) => parts,
          () => [],
        );
  const part = parts.find((other) => other.ref === ref);
  if (!part) throw new Error(`Part ${ref} not found in this design.`);
  return part;
}

const fieldOf = ({ fields }: NetlistPart, name: string): string | null => {
  const text = Object.hasOwn(fields, name) ? fields[name]!.trim() : "";
  return text === "" || text === "~" ? null : text;
};

/**
 * What a part's datasheet is remembered by. Its value only when nothing else tells what it is, and its reference only
 * when it has no value either: the next U3 may be another part.
 */
function keysOf(part: NetlistPart, link: string | null): string[] {
  const numbers = ["MPN", "Manufacturer Part Number"].flatMap((name) => fieldOf(part, name) ?? []);
  const keys =
    link === null ? numbers : [...numbers.map((number) => withLink(number, link)), ...numbers, `url:${link}`];
  return keys.length > 0 ? keys : [part.value || part.ref];
}

// The project's parts.json

type Datasheets = Readonly<Record<string, string>>;

/** Datasheet ids by part number, link, reference or value. Empty when there is none or it can't be read. */
export async function partsManifest(root: string): Promise<{ datasheets: Datasheets }> {
  return { datasheets: (await readManifest(root)) ?? {} };
}

/** Null for a file that is there and is not JSON: it is the person's to mend. */
async function readManifest(root: string): Promise<Datasheets | null> {
  const text = await readFile(join(root, PARTS_MANIFEST), "utf8").catch((error) =>
    error.code === "ENOENT" ? "{}" : "",
  );
  try {
    const datasheets = JSON.parse(text)?.datasheets;
    return typeof datasheets === "object" && datasheets !== null && !Array.isArray(datasheets) ? datasheets : {};
  } catch {
    return null;
  }
}

/** By project folder: the end of its queue of updates, so that none loses another's keys. */
const updates = new Map<string, Promise<void>>();

function remember(root: string, keys: readonly string[], id: string): Promise<void> {
  const update = async () => {
    const known = await readManifest(root);
    if (!known || keys.every((key) => Object.hasOwn(known, key) && known[key] === id)) return;
    const datasheets = Object.fromEntries([...Object.entries(known), ...keys.map((key) => [key, id])]);
    await writeFiles(root, [{ path: PARTS_MANIFEST, data: `${JSON.stringify({ datasheets }, null, 2)}\n` }]);
  };
  const job = (updates.get(root) ?? Promise.resolve()).then(update);
  updates.set(
    root,
    job.catch(() => {}),
  );
  return job;
}
