// Corrections to the angles of a placement file. A fab places parts from its own library, whose footprints are often
// drawn turned against KiCad's. A correction comes from the part's own field, else from the first rule that fits.

import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { runInNewContext } from "node:vm";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { RotationSource } from "@gavrovesk/protocol/orderfiles";
import { codeOf, exists, readFile, sha256 } from "../files.js";
import { parseCsv } from "../kicad/bom.js";
import type { Fab } from "./registry.js";

export interface RotationCorrection {
  degrees: number;
  /** The field's name, or the rule's key. */
  label: string;
  from: RotationSource;
}

export interface RotationRule extends RotationCorrection {
  match(name: string, libId: string): boolean;
}

/** Thousands of names take some milliseconds. */
const TRIED_MS = 1000;

export const PART_FIELD = "part field";

export function correctionFor(
  fields: ReadonlyMap<string, string>,
  name: string,
  libId: string,
  rules: readonly RotationRule[],
  ownFields: readonly string[] = [],
): RotationCorrection | null {
  for (const label of ownFields) {
    const degrees = degreesIn(fields.get(label));
    if (degrees !== null) return { degrees, label, from: PART_FIELD };
  }
  const rule = rules.find(({ match }) => match(name, libId));
  return rule ? { degrees: rule.degrees, label: rule.label, from: rule.from } : null;
}

/** The first of these fields that asks for a correction and holds no number; null where one of them does. */
export function unreadCorrection(fields: ReadonlyMap<string, string>, ownFields: readonly string[]): string | null {
  if (ownFields.some((name) => degreesIn(fields.get(name)) !== null)) return null;
  return ownFields.find((name) => /[^\s~]/.test(fields.get(name) ?? "")) ?? null;
}

/** A key is a footprint's name, its library id, or a /pattern/ with an optional "i". What makes no sense is skipped. */
export function rulesFrom(corrections: Readonly<Record<string, unknown>>, from: RotationSource): RotationRule[] {
  return Object.entries(corrections).flatMap(([label, degrees]) => {
    const [, pattern, flags] = /^\/(.*)\/(i*)$/s.exec(label) ?? [];
    const match =
      pattern === undefined
        ? (name: string, libId: string) => name === label || libId === label
        : matcher(pattern, flags ? "i" : "");
    return match && Number.isFinite(degrees) ? [{ match, label, degrees: degrees as number, from }] : [];
  });
}

/**
 * Tries rules on the footprints that they are for. Their patterns may come with a project, and a single one can take
 * years on a long name, so the first that does not end in time fails here, before a job is held up by it.
 */
export function tryRules(rules: readonly RotationRule[], libIds: Iterable<string>): void {
  let trying = "";
  const names = [...new Set(libIds)].map((libId) => ({ libId, name: footprintName(libId) }));
  const every = () => {
    for (const { label, match } of rules) {
      trying = label;
      for (const { name, libId } of names) match(name, libId);
    }
  };
  try {
    runInNewContext("every()", { every }, { timeout: TRIED_MS });
  } catch (error) {
    if (codeOf(error) !== "ERR_SCRIPT_EXECUTION_TIMEOUT") throw error;
    throw new Error(
      `The rotation correction ${trying} takes too long to compare with the footprints’ names. Write a simpler pattern.`,
    );
  }
}

/** A footprint's name without its library. */
export const footprintName = (libId: string): string => libId.slice(libId.indexOf(":") + 1);

/** Rows of a pattern and its degrees. A header is skipped like any other row without a number. */
export function parseRotationTable(text: string, from: RotationSource): RotationRule[] {
  return parseCsv(text).flatMap(([pattern = "", cell]) => {
    const label = pattern.trim();
    const degrees = degreesIn(cell);
    const match = label === "" ? null : matcher(label, "");
    return match && degrees !== null ? [{ match, label, degrees, from }] : [];
  });
}

/**
 * The table of the fab's KiCad plugin where the person has installed it: for the board's KiCad, else for the newest.
 * `data` are the folders in which KiCads keep plugins, by version.
 */
export async function pluginTable(
  fab: Pick<Fab, "outputs">,
  major: number,
  data: readonly string[],
): Promise<{ file: string; sha: string; rules: RotationRule[] } | null> {
  const { plugin } = fab.outputs.rotations;
  if (!plugin) return null;
  const namesIn = async (folder: string, pattern: RegExp) =>
    (await readdir(folder).catch(() => [])).filter((name) => pattern.test(name));
  const found: { version: string; file: string }[] = [];
  for (const place of new Set(data)) {
    for (const version of await namesIn(place, /^\d+\.\d+$/)) {
      const plugins = join(place, version, "3rdparty", "plugins");
      for (const name of await namesIn(plugins, new RegExp(plugin.pattern, "i"))) {
        const file = join(plugins, name, plugin.file);
        if (await exists(file).catch(() => false)) found.push({ version, file });
      }
    }
  }
  found.sort((a, b) => naturalOrder(b.version, a.version));
  const best = found.find(({ version }) => Number.parseInt(version, 10) === major) ?? found[0];
  if (!best) return null;
  const from: RotationSource = `${plugin.label} table (KiCad ${best.version})`;
  const text = await readFile(best.file, "utf8");
  return { file: best.file, sha: sha256(text), rules: parseRotationTable(text, from) };
}

/** A pattern with a colon is for the library id. Null when it is no regular expression. */
function matcher(pattern: string, flags: string): RotationRule["match"] | null {
  try {
    const expression = new RegExp(pattern, flags);
    return (name, libId) => expression.test(pattern.includes(":") ? libId : name);
  } catch {
    return null;
  }
}

function degreesIn(text = ""): number | null {
  const number = text.replace("°", "").trim();
  return number !== "" && Number.isFinite(Number(number)) ? Number(number) : null;
}
