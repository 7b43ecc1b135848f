// The DRC faults of a board that is put together anew, from a staged change or without one that is undone: KiCad judges
// it, and what the versions that it is made of had already is not held against it.

import { type CheckReport, type Design, type Finding, findingPlace, partIn } from "@gavrovesk/protocol/kicad/reports";
import { unique } from "@gavrovesk/protocol/lists";
import { round3 } from "@gavrovesk/protocol/rounding";
import type { DraftState } from "@gavrovesk/protocol/state";
import { firstFew, plural } from "@gavrovesk/protocol/text";
import { unmatched } from "../../design/pcbedit/findings.js";
import type { Hub } from "../../hub.js";
import { drcProblems, runChecks } from "../../kicad/checks.js";
import type { Kicad } from "../../kicad/register.js";
import { inVersion } from "../drafts/effect.js";
import * as pipelines from "../pipelines.js";
import { needKicad } from "../services.js";

/** The KiCad whose checks the person sees. */
export const checksKicad = async (hub: Hub, projectId: string): Promise<Kicad> =>
  (await hub.walk().kicadOf(projectId)) ?? needKicad(hub);

/** Without the schematic, whose parity with the board may rightly change. */
export const boardDrc = (root: string, design: Design, kicad: Kicad): Promise<CheckReport> =>
  runChecks(root, { ...design, sch: null }, kicad);

/** What KiCad finds on the board of a recorded version; null for the empty design. */
export async function versionDrc(hub: Hub, projectId: string, version: string | null): Promise<CheckReport> {
  if (version === null) return { findings: [], problems: [] };
  const kicad = await checksKicad(hub, projectId);
  const { design } = await hub.design(projectId);
  return inVersion(hub, projectId, version, [], (root) => boardDrc(root, design, kicad));
}

/** What KiCad's lists tell of a change's faults. */
export interface BoardFaults {
  /** Those that it adds. */
  faults: readonly Finding[];
  /** The types of which it may add more, since a list of them was full. */
  full: readonly string[];
}

const NO_FAULTS: BoardFaults = { faults: [], full: [] };

/** Copper whose other end has moved or gone. */
const DANGLING = /^(?:track|via)_dangling$/;

/** What speaks against a board that nobody has seen as it is put together. */
export function faultsBetween(before: readonly Finding[], after: readonly Finding[]): BoardFaults {
  const { fresh, full } = pipelines.compareFindings(before, after);
  return {
    faults: [...pipelines.newFaults(before, after), ...fresh.filter(({ type }) => DANGLING.test(type))],
    full: full.filter((type) => pipelines.REFUSING.has(type) || DANGLING.test(type)),
  };
}

/** The same of a change from one version to another; none where KiCad did not check both. */
export async function faultsOf(hub: Hub, projectId: string, from: string | null, to: string): Promise<BoardFaults> {
  const [before, after] = await Promise.all([from, to].map((version) => versionDrc(hub, projectId, version)));
  if ([before!, after!].some((report) => drcProblems(report).length > 0)) return NO_FAULTS;
  return faultsBetween(before!.findings, after!.findings);
}

/**
 * The faults that a staged change adds to a board on which it was not staged, but for those that it added where it was:
 * these went into what the person reviewed.
 */
export async function unreviewedFaults(
  hub: Hub,
  projectId: string,
  [before, after]: readonly [CheckReport, CheckReport],
  { base, head }: Pick<DraftState, "base" | "head">,
): Promise<BoardFaults> {
  const made = faultsBetween(before.findings, after.findings);
  return made.faults.length > 0 ? beyond(made, await faultsOf(hub, projectId, base, head)) : made;
}

/**
 * The faults beyond known ones; of a type whose known ones KiCad did not all list, nobody can say which these are. Made
 * again, an item has another uuid, and its distances may differ a little.
 */
export function beyond({ faults, full }: BoardFaults, known: BoardFaults): BoardFaults {
  const keyOf = ({ type, items }: Finding) => [type, ...items.map(({ description }) => description).sort()].join("|");
  const more = unmatched(faults, known.faults, keyOf);
  return {
    faults: more.filter(({ type }) => !known.full.includes(type)),
    full: unique([...full, ...known.full.filter((type) => more.some((fault) => fault.type === type))]),
  };
}

/** How many faults, and the first of them. Tracks and vias of a net read alike, so these are told with their place. */
export function faultsText(faults: readonly Finding[], name = "DRC fault"): string {
  const texts = faults.map(({ description, items }) => {
    const place = items.some(partIn) ? undefined : findingPlace(items);
    const what = items.map((item) => item.description).join(", ");
    return `${description}: ${what}${place ? ` at ${round3(place.x)}, ${round3(place.y)}` : ""}`;
  });
  return `${plural(faults.length, name)}: ${firstFew(texts, 3, "; ")}`;
}
