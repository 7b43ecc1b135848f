// KiCad's own electrical and design rules checks. Each runs once for one state of the files that it reads: its result
// is kept under a key of their content, in memory and in the hub's home, so that a scratch copy with the same files, or
// the hub after a restart, has it at once.

import { mkdir, realpath, writeFile } from "node:fs/promises";
import { dirname, join, relative, resolve, sep } from "node:path";
import type { Box } from "@gavrovesk/protocol/box";
import { type CompareItem, itemsOf, propertyValue } from "@gavrovesk/protocol/kicad/compare";
import {
  type CheckProblem,
  type CheckReport,
  type CheckRun,
  type CheckRuns,
  type Design,
  type Finding,
  type FindingItem,
  partIn,
  type Severity,
} from "@gavrovesk/protocol/kicad/reports";
import { atoms, child, children } from "@gavrovesk/protocol/kicad/sexpr";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { round4 } from "@gavrovesk/protocol/rounding";
import { isFile, readFile } from "../files.js";
import { remember } from "../remember.js";
import { named, offThread } from "../threads.js";
import type { padsAtOwnEdge } from "./checks/edgepads.js";
import { ignoredCheck, ignoredTypes } from "./checks/ignored.js";
import { drcKey, ercKey, type Fillers, filledKey, sheetsOfDesign } from "./checks/keys.js";
import { DRC_REPORT, kicadOnCopy, REPORT } from "./export.js";
import { keepNewest } from "./keep.js";
import { sheetFiles } from "./project.js";
import type { Kicad } from "./register.js";
import { inScratchFolder } from "./scratch.js";
import { cliFailure, neededFor } from "./settings.js";
import { withLibrariesOf } from "./trimmed.js";

export { librariesSha } from "./checks/keys.js";
export type { CheckReport, Finding, FindingItem };

interface CheckOptions {
  /**
   * Runs the checks even when a result is kept, but joins a run of the same files that is under way: KiCad needs most
   * of a minute for a large board, and impatient callers ask again.
   */
  fresh?: boolean;
  /** Hears which of the two still runs once the other has ended. */
  onLeft?: (check: "ERC" | "DRC") => void;
  /** Takes it for an answer that only a part of a large board was looked at: the whole would take many minutes. */
  partly?: boolean;
}

/** Runs the checks that a design has files for. */
export async function runChecks(
  root: string,
  design: Design,
  kicad: Kicad,
  options: CheckOptions = {},
): Promise<CheckReport> {
  const { erc, drc } = await runEachCheck(root, design, kicad, options);
  const runs = [erc, drc].filter((run) => run !== null);
  return {
    findings: runs.flatMap(({ findings }) => findings).sort(byWeight),
    problems: runs.flatMap(({ problems }) => problems),
  };
}

/** The same with each check's own answer; null for one that the design has no file for. */
export async function runEachCheck(
  root: string,
  design: Design,
  kicad: Kicad,
  { fresh = false, onLeft, partly = false }: CheckOptions = {},
): Promise<CheckRuns> {
  const { sch, pcb } = design;
  const ercKeyNow = () => ercKey(root, design, kicad);
  const runs = [
    sch === null ? null : kept(root, design, kicad, "erc", ercKeyNow, fresh, () => runErc(root, sch, kicad)),
    pcb === null
      ? null
      : partly
        ? knownPart(root, design, kicad).then((part) => part ?? runDrcCheck(root, design, kicad))
        : runDrcCheck(root, design, kicad, fresh),
  ] as const;
  if (onLeft && runs[0] && runs[1])
    Promise.race([runs[0].then(() => "DRC" as const), runs[1].then(() => "ERC" as const)]).then(onLeft, () => {});
  const [erc, drc] = await Promise.all(runs);
  return { erc, drc };
}

/** DRC alone, for a design with a board. */
export const runDrcCheck = (root: string, design: Design, kicad: Kicad, fresh = false): Promise<CheckRun> =>
  kept(
    root,
    design,
    kicad,
    "drc",
    () => drcKey(root, design, kicad),
    fresh,
    () => runDrc(root, design, design.pcb!, kicad),
  );

/** What is known of the files as they are now. It runs nothing, and waits for no run. */
export async function knownChecks(root: string, design: Design, kicad: Kicad): Promise<CheckRuns> {
  const [erc, drc] = await Promise.all([
    design.sch === null ? null : ercKey(root, design, kicad).then(knownRun),
    knownDrc(root, design, kicad),
  ]);
  return { erc, drc };
}

/** The same of DRC alone. */
export const knownDrc = async (root: string, design: Design, kicad: Kicad): Promise<CheckRun | null> =>
  design.pcb === null ? null : knownRun(await drcKey(root, design, kicad));

/** Of a run that is under way, the race is won by the null. */
const knownRun = async (key: string): Promise<CheckRun | null> =>
  failed.get(key) ?? (await Promise.race([checked.get(key), null])) ?? readChecked(key);

/**
 * Keeps a DRC report that kicad-cli wrote for the board as it is now, with the options of our own runs, so that the
 * next check needs none.
 */
export async function keepDrcReport(root: string, design: Design, kicad: Kicad, report: string): Promise<void> {
  const pcb = design.pcb ?? "";
  const real = await realpath(root).catch(() => root);
  const said = (text: string) => text.replaceAll(real, () => root);
  const findings = inWords(await drcFindings(JSON.parse(report), root, design), root, pcb, said);
  const key = await drcKey(root, design, kicad);
  const found = { findings: findings.sort(byWeight), problems: [] };
  const run: CheckRun = { ranAt: Date.now(), key, kicad: kicad.version, ...found };
  remember(checked, key, Promise.resolve(run), CHECKED_KEPT);
  await saveChecked(key, run);
  tell(root, design, "drc", run);
}

/**
 * Keeps what KiCad found on a large board of which it has measured only a part. Who can do without the rest (`partly`)
 * then reads why that is not known, and waits for nothing.
 */
export async function keepPart(
  root: string,
  design: Design,
  kicad: Kicad,
  { findings }: CheckReport,
  why: string,
): Promise<void> {
  const key = await partKey(root, design, kicad);
  const problems = [{ check: "drc", text: why } as const];
  const run: CheckRun = { ranAt: Date.now(), kicad: kicad.version, findings, problems };
  remember(checked, key, Promise.resolve(run), CHECKED_KEPT);
  await saveChecked(key, run);
}

/** That of the board as it is, unless the whole has been checked since. */
const knownPart = async (root: string, design: Design, kicad: Kicad): Promise<CheckRun | null> => {
  const part = await knownRun(await partKey(root, design, kicad));
  return part && ((await knownDrc(root, design, kicad)) ?? part);
};

const partKey = async (...design: Parameters<typeof drcKey>): Promise<string> => `${await drcKey(...design)}-part`;

/** Why DRC did not run; nothing when it did. Without it nobody knows what is wrong with a board. */
export const drcProblems = ({ problems }: CheckReport): CheckProblem[] =>
  problems.filter(({ check }) => check === "drc");

const SEVERITIES: readonly Severity[] = ["error", "warning", "info", "exclusion"];

const byWeight = (a: Finding, b: Finding) =>
  Number(a.excluded) - Number(b.excluded) ||
  SEVERITIES.indexOf(a.severity) - SEVERITIES.indexOf(b.severity) ||
  naturalOrder(a.type, b.type);

// ---- KiCad's reports

interface ReportEntry {
  severity?: string;
  type?: string;
  description?: string;
  excluded?: boolean;
  items?: { description?: string; uuid?: string; pos?: { x?: number; y?: number } }[];
}

interface ErcReport {
  sheets?: { path?: string; violations?: ReportEntry[] }[];
}

interface DrcReport {
  violations?: ReportEntry[];
  unconnected_items?: ReportEntry[];
  schematic_parity?: ReportEntry[];
}

function toFinding(entry: ReportEntry, source: Finding["source"], file: string | null): Finding {
  const position = (value: unknown) => (typeof value === "number" ? value : null);
  return {
    source,
    severity: SEVERITIES.find((severity) => severity === entry.severity) ?? "warning",
    type: entry.type ?? "",
    description: entry.description ?? "",
    excluded: entry.excluded === true,
    file,
    items: (entry.items ?? []).map(({ description, uuid, pos }) => ({
      description: description ?? "",
      // The board itself has another one each time it is loaded; by it, an old finding would pass for a new one.
      uuid: description === "PCB" ? null : (uuid ?? null),
      x: position(pos?.x),
      y: position(pos?.y),
    })),
  };
}

async function drcFindings(report: DrcReport, root: string, design: Design): Promise<Finding[]> {
  const from = (entries: ReportEntry[] | undefined, source: Finding["source"]) =>
    (entries ?? []).map((entry) => toFinding(entry, source, design.pcb));
  const parity = from(report.schematic_parity, "parity");
  const violations = from(report.violations, "drc");
  await Promise.all([tellValues(parity, root, design), tellEdgeParts(violations, root, design)]);
  const ignored = (await ignoredTypes(root, design)).map((type) => ignoredCheck(type, design.pcb));
  return [...ignored, ...violations, ...from(report.unconnected_items, "unconnected"), ...parity];
}

/** What KiCad 9.0.2 and 10.0.6 call the symbol's value here is the board's. */
const VALUES_DIFFER = /^Value \((.+)\) doesn't match symbol value \((.*)\)\.?$/;

async function tellValues(parity: readonly Finding[], root: string, design: Design): Promise<void> {
  const differing = parity.filter(({ description }) => VALUES_DIFFER.test(description));
  if (differing.length === 0) return;
  const values = await offThread(import.meta.url, valuesDrawn, [root, await sheetsOfDesign(root, design)]);
  for (const finding of differing)
    finding.description = finding.description.replace(VALUES_DIFFER, (said, ref, board) => {
      const drawn = values.get(ref);
      return drawn === undefined || drawn === board
        ? said
        : `Value of ${ref}: ${board} on the board, ${drawn} on the schematic`;
    });
}

/** The value of each part on some sheets, by its reference. */
export async function valuesDrawn(root: string, sheets: readonly string[]): Promise<Map<string, string>> {
  const values = new Map<string, string>();
  for (const sheet of new Set(sheets)) {
    const text = await readFile(join(root, sheet), "utf8").catch(() => "");
    for (const { ref, refs = [], form } of itemsOf("sch", text) ?? [])
      for (const one of ref ? [ref, ...refs] : refs) values.set(one, propertyValue(form, "Value") ?? "");
  }
  return values;
}

const EDGE_PADS = new URL("./checks/edgepads.js", import.meta.url).href;

/** KiCad asks the same distance from the board's edge of a connector that is soldered onto that edge. */
async function tellEdgeParts(violations: readonly Finding[], root: string, { pcb }: Design): Promise<void> {
  const near = violations.flatMap((finding) => {
    const pad = finding.items.find(({ description }) => /\bpad\b/i.test(description));
    const ref = pad && partIn(pad);
    const clearance = Number(/clearance ([\d.]+) mm; actual/.exec(finding.description)?.[1]);
    if (finding.type !== "copper_edge_clearance" || !ref || pad.x === null || pad.y === null || !clearance) return [];
    return { finding, pad: { ref, at: [pad.x, pad.y] as const, clearance } };
  });
  if (near.length === 0 || pcb === null) return;
  const pads = near.map(({ pad }) => pad);
  const belong = await offThread(EDGE_PADS, named<typeof padsAtOwnEdge>("padsAtOwnEdge"), [join(root, pcb), pads]);
  for (const [i, { finding, pad }] of near.entries()) {
    if (!belong[i]) continue;
    finding.edgePart = pad.ref;
    // Before the figures in parentheses.
    finding.description = finding.description.replace(/(?= \(|$)/, ` by a pad of ${pad.ref}, at the edge by design`);
  }
}

async function runErc(root: string, sch: string, kicad: Kicad): Promise<CheckReport> {
  const files = await sheetFiles(root, sch);
  const read = async (output: string) =>
    JSON.parse(await offThread(import.meta.url, ercFindings, [root, output, files]));
  const check = {
    check: "erc",
    command: ["sch", "erc", ...REPORT],
    root,
    files: [sch, ...files.values()],
    read,
  } as const;
  const { findings, problems } = await runCheck(kicad, check);
  const missing = [...new Set(files.values())].filter((file) => !isFile(join(root, file)));
  return { findings: [...missing.map(missingSheet), ...findings], problems };
}

/** KiCad's editor tells of it when it opens the schematic, its command line never does. */
const missingSheet = (file: string): Finding => ({
  source: "erc",
  severity: "error",
  type: "missing_sheet",
  description: `The sheet ${file} is missing. KiCad leaves out all that is on it, also from the bill of materials.`,
  excluded: false,
  file: null,
  items: [],
});

/**
 * A large design's report has many megabytes, so a thread reads it. Its findings cross several times quicker as JSON.
 */
export async function ercFindings(root: string, output: string, files: ReadonlyMap<string, string>): Promise<string> {
  const report = await reportIn<ErcReport>(output);
  const findings = report?.sheets?.flatMap(({ path = "/", violations = [] }) =>
    violations.map((violation) => toFinding(violation, "erc", files.get(path) ?? null)),
  );
  return JSON.stringify(report && (await placeErcItems(root, findings ?? [], [...files.values()])));
}

function runDrc(root: string, design: Design, pcb: string, kicad: Kicad): Promise<CheckReport> {
  const command = ["pcb", "drc", ...DRC_REPORT, ...(design.sch === null ? [] : ["--schematic-parity"])];
  const read = async (output: string) => {
    const report = await reportIn<DrcReport>(output);
    return report && drcFindings(report, root, design);
  };
  return runCheck(kicad, { check: "drc", command, root, files: [pcb], read });
}

/** Null when KiCad wrote none, or only a part of one. */
const reportIn = <Report>(output: string): Promise<Report | null> =>
  readFile(output, "utf8")
    .then(JSON.parse)
    .catch(() => null);

/**
 * Names files as seen from the folder of the checked one: KiCad 10.0.6 tells the full path of a missing library, and a
 * result serves every folder with the same files. `said` turns a copy's paths into those below the root.
 */
function inWords(findings: Finding[], root: string, file: string, said: (text: string) => string): Finding[] {
  const top = resolve(root);
  const folder = dirname(join(top, file));
  for (const finding of findings)
    finding.description = said(finding.description)
      .replaceAll(folder + sep, "")
      .replaceAll(top + sep, () => relative(folder, top) + sep);
  return findings;
}

interface Check {
  check: CheckProblem["check"];
  command: readonly string[];
  root: string;
  /** The first is checked. The libraries that they name are all that KiCad gets: parity compares with none. */
  files: readonly string[];
  /** The findings in KiCad's report file; null without a report. */
  read(output: string): Promise<Finding[] | null>;
}

/** On a busy machine a board of 80 MB takes more than three minutes. */
const CHECK_MS = 600_000;

function runCheck(kicad: Kicad, { check, command, root, files, read }: Check): Promise<CheckReport> {
  const paths = files.map((each) => resolve(root, each));
  const file = paths[0]!;
  return inScratchFolder(kicad, "gavrovesk-checks-", async (folder) => {
    const output = join(folder, "report.json");
    const { stderr, said } = await withLibrariesOf(kicad, paths, (env) =>
      kicadOnCopy(kicad, [...command, "-o", output], file, { env, timeoutMs: CHECK_MS }),
    );
    const findings = await read(output);
    if (findings) return { findings: inWords(findings, root, files[0]!, said), problems: [] };
    const text = await cliFailure(check.toUpperCase(), stderr, file, kicad);
    const needs = await neededFor(file, kicad);
    return { findings: [], problems: [{ check, text, ...(needs && { needs }) }] };
  });
}

// ---- where ERC findings lie

/** What lies on a sheet: the boxes of its items, and the symbols and sheets that its pins belong to. */
interface Drawn {
  boxes: Map<string, Box>;
  pins: Map<string, CompareItem>;
}

/**
 * Gives each finding the sheet that its items are drawn on and each item its place there. KiCad 9.0.2 and 10.0.6 file
 * most ERC findings under the root sheet and write positions at a hundredth of their size; the items' uuids tell where
 * they really are. A pin, and what is found on no sheet, keeps its own position, at the right size.
 */
async function placeErcItems(root: string, findings: Finding[], sheets: readonly string[]): Promise<Finding[]> {
  const drawn = new Map<string, Drawn>();
  for (const file of new Set([...findings.flatMap(({ file }) => file ?? []), ...sheets])) {
    const text = await readFile(join(root, file), "utf8").catch(() => null);
    if (text !== null) drawn.set(file, drawnOn(itemsOf("sch", text) ?? []));
  }
  const holds = (file: string | null, uuid: string) => {
    const sheet = file === null ? undefined : drawn.get(file);
    return sheet !== undefined && (sheet.boxes.has(uuid) || sheet.pins.has(uuid));
  };

  const ratios: number[] = [];
  const waiting: FindingItem[] = [];
  for (const finding of findings) {
    const uuids = finding.items.flatMap(({ uuid }) => uuid ?? []);
    if (uuids.length > 0 && !uuids.some((uuid) => holds(finding.file, uuid)))
      finding.file = [...drawn.keys()].find((file) => uuids.some((uuid) => holds(file, uuid))) ?? finding.file;
    const sheet = finding.file === null ? undefined : drawn.get(finding.file);
    for (const item of finding.items) {
      const own = sheet?.boxes.get(item.uuid ?? "");
      const owner = sheet?.pins.get(item.uuid ?? "");
      const supply = owner && POWER_PIN.test(item.description) && propertyValue(owner.form, "Value");
      if (supply) item.supply = supply;
      const box = own ?? owner?.box;
      if (box) {
        const x = (box.x1 + box.x2) / 2;
        const y = (box.y1 + box.y2) / 2;
        const written = Math.abs(item.x ?? 0) + Math.abs(item.y ?? 0);
        if (written > 1e-6) ratios.push((Math.abs(x) + Math.abs(y)) / written);
        if (own) Object.assign(item, { x, y });
      }
      if (!own) waiting.push(item);
    }
  }
  ratios.sort((a, b) => a - b);
  const median = ratios[Math.floor(ratios.length / 2)] ?? 1;
  // an item's centre lies beside the point that KiCad means, so only the order of magnitude counts
  const scale = median > 10 ? 10 ** Math.round(Math.log10(median)) : 1;
  for (const item of waiting) {
    if (item.x !== null) item.x *= scale;
    if (item.y !== null) item.y *= scale;
  }
  // A wire of 2.54 mm is written as one of 0.0254 mm.
  const inSize = (_: string, mm: string) => `, length ${round4(Number(mm) * scale)} mm`;
  for (const item of findings.flatMap(({ items }) => items))
    item.description = item.description.replace(/, length ([\d.]+) mm/, inSize);
  return findings;
}

/** A flag says that something drives its net, and names none. */
const POWER_PIN = /^Symbol #(?!FLG)/;

function drawnOn(items: CompareItem[]): Drawn {
  const drawn: Drawn = { boxes: new Map(), pins: new Map() };
  for (const item of items) {
    const { key, kind, box, form } = item;
    if (!box) continue;
    drawn.boxes.set(key, box);
    if (kind === "symbol" || kind === "sheet")
      for (const pin of children(form, "pin")) {
        const uuid = atoms(child(pin, "uuid"))[0];
        if (uuid) drawn.pins.set(uuid, item);
      }
  }
  return drawn;
}

// ---- results kept by content

const CHECKED_KEPT = 200;
const checked = new Map<string, Promise<CheckRun>>();
/** The keys of those that KiCad is at work on. */
const running = new Set<string>();
/** The runs that somebody asked for and KiCad could not make: they are told, and made again for whoever needs them. */
const failed = new Map<string, CheckRun>();
let keptIn: string | undefined;

/** Sets the folder in which results outlive the hub. */
export function keepChecksIn(folder: string): void {
  keptIn = folder;
}

type CheckListener = (root: string, design: Design, check: keyof CheckRuns, run: CheckRun) => void;
const listeners = new Set<CheckListener>();

/** Tells of each new result, whoever wanted it, and the folder that was checked. Answers how to stop. */
export function onChecked(listener: CheckListener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function tell(...news: Parameters<CheckListener>): void {
  for (const listener of listeners) listener(...news);
}

async function kept(
  root: string,
  design: Design,
  { version }: Kicad,
  name: keyof CheckRuns,
  keyNow: () => Promise<string>,
  fresh: boolean,
  check: () => Promise<CheckReport>,
): Promise<CheckRun> {
  const key = await keyNow();
  const known = checked.get(key);
  if (known && (!fresh || running.has(key))) return known;
  const forget = () => {
    if (checked.get(key) === job) checked.delete(key);
  };
  const job = (async () => {
    const stored = fresh ? null : await readChecked(key);
    if (stored) return stored;
    running.add(key);
    const ranAt = Date.now();
    const report: CheckRun = { ranAt, kicad: version, ...(await check().finally(() => running.delete(key))) };
    report.findings.sort(byWeight);
    const isMade = report.problems.length === 0;
    // Someone may have saved a file while KiCad was reading: then nobody knows what the report is about.
    const isSure = (await keyNow()) === key;
    if (isSure) report.key = key;
    if (isMade && isSure) {
      await saveChecked(key, report);
    } else {
      forget();
      if (fresh && isSure) remember(failed, key, report, CHECKED_KEPT);
    }
    if (isMade || fresh) tell(root, design, name, report);
    return report;
  })();
  remember(checked, key, job, CHECKED_KEPT);
  job.catch(forget);
  return job;
}

async function readChecked(key: string): Promise<CheckRun | null> {
  if (keptIn === undefined) return null;
  try {
    const stored = JSON.parse(await readFile(join(keptIn, `${key}.json`), "utf8"));
    const whole = Array.isArray(stored?.findings) && Array.isArray(stored.problems) && stored.ranAt;
    return whole ? stored : null;
  } catch {
    return null;
  }
}

/** The next check of the same files answers with it, also after a restart. */
export async function saveChecked(key: string, report: CheckRun): Promise<void> {
  failed.delete(key);
  if (keptIn !== undefined) await save(keptIn, key, ".json", JSON.stringify(report));
}

async function save(folder: string, key: string, ending: string, text: string): Promise<void> {
  try {
    await mkdir(folder, { recursive: true });
    await writeFile(join(folder, key + ending), text);
    await keepNewest(folder, CHECKED_KEPT, ending);
  } catch {
    // a full disk: it is known until the hub ends
  }
}

// ---- boards with new fills

const filled = new Set<string>();

/** Notes that a board's zones hold what KiCad has just filled them with. */
export async function noteFilled(root: string, design: Design, fillers: Fillers): Promise<void> {
  const key = await filledKey(root, design, fillers);
  filled.add(key);
  if (keptIn !== undefined) await save(keptIn, key, ".filled", "");
}

/**
 * Whether KiCad would fill a board's zones as they are: nothing on it has changed since it did. Nothing else tells that
 * without filling them again, which takes a minute for a board of 80 MB.
 */
export async function isFilled(root: string, design: Design, fillers: Fillers): Promise<boolean> {
  const key = await filledKey(root, design, fillers);
  return filled.has(key) || (keptIn !== undefined && isFile(join(keptIn, `${key}.filled`)));
}
