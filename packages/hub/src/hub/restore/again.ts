// The errors that come back when the design goes back, to a version or by one change. It had them once
// before, but nobody may remember, and what it had then is not held against an Undo. What no version had
// is told before it is written.

import { hasName } from "@gavrovesk/kicad/ops/nets";
import type { FileChange } from "@gavrovesk/protocol/events";
import { type Design, type Finding, isDrcError, isLive } from "@gavrovesk/protocol/kicad/reports";
import { compareErc, faultyNet, isUndriven, type PinNets } from "../../design/ercfindings.js";
import { faultKey, findingKey, listsFullOpens, opened } from "../../design/pcbedit/findings.js";
import { pinNets } from "../../design/schedit.js";
import type { Hub } from "../../hub.js";
import { type CheckReport, drcProblems, knownDrc, runChecks } from "../../kicad/checks.js";
import type { Kicad } from "../../kicad/register.js";
import { within } from "../../within.js";
import { logFailure } from "../core.js";
import { drawnIn, inVersion } from "../drafts/effect.js";
import { boardDrc, checksKicad } from "../edits/faults.js";
import { oldFillErrors } from "../oldfills.js";
import * as pipelines from "../pipelines.js";
import type { Drawing } from "./fault.js";
import { readLike } from "./format.js";

interface Restored {
  before: string | null;
  after: string | null;
  files: readonly FileChange[];
  /** Open connections that are told of already. */
  opened?: readonly string[];
}

/** What KiCad's checks find in one version and not in another. */
interface Compared {
  fresh: Finding[];
  /** What they found in the other, and no longer do. */
  gone: Finding[];
}
const ALIKE: Compared = { fresh: [], gone: [] };

/**
 * A line for each error that KiCad finds in the design after an Undo, Redo or restore, and did not before it; and how
 * many it had found that are gone, without which a few that are back would read as harm.
 */
export async function errorsAgain(
  hub: Hub,
  projectId: string,
  { before, after, files, opened = [] }: Restored,
): Promise<{ errors: string[]; gone: number }> {
  const none = { errors: [], gone: 0 };
  if (!before || !after || !(await hub.kicad())) return none;
  const isWritten = (kind: string) => files.some(({ path }) => path.endsWith(kind));
  try {
    const kicad = await checksKicad(hub, projectId);
    const erc = isWritten(".kicad_sch")
      ? ercErrors(hub, projectId, kicad, { version: after, writes: [] }, [before])
      : Promise.resolve(ALIKE);
    const isTold = async () => (await erc).fresh.length > 0;
    const found = await Promise.all([
      erc,
      isWritten(".kicad_pcb") ? drcErrors(hub, projectId, kicad, before, isTold) : ALIKE,
    ]);
    const all = (key: keyof Compared) =>
      found.flatMap((each) => each[key]).filter(({ source }) => source !== "unconnected" || opened.length === 0);
    return {
      errors: all("fresh").map(({ description, items }) =>
        [description, ...items.map((item) => item.description)].join(" · "),
      ),
      gone: all("gone").length,
    };
  } catch (error) {
    logFailure("Looking for errors that are back")(error);
    return none; // it is done all the same
  }
}

/**
 * The ERC errors of a schematic that nobody has seen, as an Undo would leave it, beyond those of the
 * design as it is and as it was before the change. What only comes back had its errors when it was made,
 * and these are told once it is there.
 */
export async function errorsLeft(hub: Hub, projectId: string, to: string, left: Drawing): Promise<Finding[]> {
  const kicad = await checksKicad(hub, projectId);
  const beyond = async (...versions: string[]) => (await ercErrors(hub, projectId, kicad, left, versions)).fresh;
  if ((await beyond(left.version)).length === 0) return [];
  const errors = await beyond(left.version, to);
  const sheets = left.writes.filter(({ path }) => path.endsWith(".kicad_sch"));
  const texts = await Promise.all(
    sheets.map(async ({ path, data }) => {
      const then = String(data);
      return { then, now: (await readLike(hub, projectId, left.version, path, then)) ?? "" };
    }),
  );
  const comesBack = (uuid: string) => texts.some(({ then, now }) => then.includes(uuid) && !now.includes(uuid));
  return errors.filter(({ items }) => !items.every(({ uuid }) => uuid && comesBack(uuid)));
}

/** The errors that none of the earlier versions has, and those that only the first of these has. */
async function ercErrors(
  hub: Hub,
  projectId: string,
  kicad: Kicad,
  now: Drawing,
  earlier: readonly string[],
): Promise<Compared> {
  const { design } = await hub.design(projectId);
  const drawings = [now, ...earlier.map((version) => ({ version, writes: [] }))];
  const inEach = <T>(use: (root: string) => Promise<T>) =>
    Promise.all(drawings.map(({ version, writes }) => inVersion(hub, projectId, version, writes, use)));
  const runs = await inEach((root) => runChecks(root, { ...design, pcb: null }, kicad));
  if (runs.some(({ problems }) => problems.length > 0)) return ALIKE;
  // What somebody excluded in one of them is not new in the other.
  const [found, ...were] = runs.map(({ findings }) =>
    findings.filter((finding) => finding.severity === "error" || !isLive(finding)),
  );
  let reading: Promise<PinNets[]> | undefined;
  const nets = () => (reading ??= inEach(async (root) => pinNets(await drawnIn(kicad, root, design))));
  const changes = await Promise.all(
    were.map((was, i) =>
      compareErc(was, found!, findingKey, async () => {
        const [are, ...earlier] = await nets();
        return [earlier[i]!, are!];
      }),
    ),
  );
  const fresh = found!.filter((error) => isLive(error) && changes.every((change) => change.fresh.includes(error)));
  const gone = changes[0]!.gone.filter(isLive);
  if (!fresh.some(isUndriven)) return { fresh, gone };
  const [are] = await nets();
  return { fresh: fresh.map((error) => namedByNet(error, are!)), gone };
}

/**
 * Who is told of a net that nothing drives looks for the net, not for the pin that KiCad happens to name. What has no
 * name is found by the pin.
 */
function namedByNet(error: Finding, nets: PinNets): Finding {
  const net = isUndriven(error) ? faultyNet(error, nets) : undefined;
  return net !== undefined && hasName(net)
    ? { ...error, items: [{ ...error.items[0]!, description: `Net ${net}`, uuid: null }] }
    : error;
}

/** How long an Undo holds the project to learn what DRC said of the board that it took away. A large one takes minutes. */
const COMPARE_MS = 30_000;

/**
 * Nobody waits for DRC unless the board that is back is known to have errors. That it has open connections is no reason,
 * as most boards do that somebody works on.
 * @param isTold whether the schematic has errors to tell of, beside which those count that are gone from the board
 */
async function drcErrors(
  hub: Hub,
  projectId: string,
  kicad: Kicad,
  before: string,
  isTold: () => Promise<boolean>,
): Promise<Compared> {
  const { root, design } = await hub.design(projectId);
  const now = await knownEither(root, design, kicad);
  const errors = now ? await errorsIn(hub, root, design, now) : [];
  if (!now || (errors.length === 0 && !(await isTold()))) return ALIKE;
  const comparing = inVersion(hub, projectId, before, [], async (folder) => {
    const known = await knownEither(folder, design, kicad);
    const drc = known ?? (errors.some(isDrcError) ? await boardDrc(folder, design, kicad) : null);
    return drc && { drc, errors: await errorsIn(hub, folder, design, drc) };
  });
  const was = await within(comparing, COMPARE_MS);
  if (!was || drcProblems(was.drc).length > 0) return ALIKE;
  return { fresh: errorsBeyond(was.drc.findings, errors), gone: errorsBeyond(now.findings, was.errors) };
}

/**
 * The person's own files may hold fills from before a move: what DRC says of them is no fault of the version, be it the
 * one that is back or the one that is left.
 */
async function errorsIn(hub: Hub, root: string, design: Design, { findings }: CheckReport): Promise<Finding[]> {
  const errors = findings.filter(isError);
  const byFills = new Set(await oldFillErrors(hub, root, design, errors));
  return errors.filter((error) => !byFills.has(error));
}

const isOpen = ({ source }: Finding): boolean => source === "unconnected";

function errorsBeyond(others: readonly Finding[], errors: readonly Finding[]): Finding[] {
  const known = new Set(others.map(faultKey));
  return [
    ...pipelines.compareFindings(others, errors).fresh.filter((error) => !isOpen(error) && !known.has(faultKey(error))),
    ...(listsFullOpens(others) ? [] : opened(others, errors)),
  ];
}

const isError = (finding: Finding): boolean =>
  isDrcError(finding) || (isLive(finding) && finding.source === "unconnected" && finding.severity === "error");

/** With the schematic's parity or without it. */
async function knownEither(root: string, design: Design, kicad: Kicad): Promise<CheckReport | null> {
  const known = await Promise.all([design, { ...design, sch: null }].map((part) => knownDrc(root, part, kicad)));
  return known.find((drc) => drc !== null) ?? null;
}
