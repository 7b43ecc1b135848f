// Has KiCad fill a board's zones anew, and takes over its fills, and its teardrops where copper changed: everything
// else in the board's text stays as it was. One call asks for the fills of the same board several times, and so does
// the next: the last ones are kept by what they depend on.

import { createHash } from "node:crypto";
import { mkdir, rm, stat, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { promisify } from "node:util";
import { gunzip, gzip } from "node:zlib";
import { atomsOf, type CstList, child, childrenOf, listsNamed, parseCst, textOf } from "@gavrovesk/kicad/cst";
import { depthAt, TextEdit } from "@gavrovesk/kicad/edit";
import { plainOrder } from "@gavrovesk/protocol/order";
import { isSaved } from "../files/whole.js";
import { readFile, readTextOrNull } from "../files.js";
import { DRC_REPORT } from "../kicad/export.js";
import { narrowDrc } from "../kicad/narrowed.js";
import { copyBeside, runPcbnew } from "../kicad/pcbnew.js";
import { type Kicad, keyOf } from "../kicad/register.js";
import { inScratchFolder } from "../kicad/scratch.js";
import { withLibrariesOf } from "../kicad/trimmed.js";
import { remember } from "../remember.js";
import { againIfCrashed, MB, run } from "../run.js";
import { keepingEdge, keptGap } from "./edgekept.js";
import { replaceFile } from "./sheets.js";
import { takeTeardrops } from "./teardrops.js";

export interface RefillRequest {
  root: string;
  /** The board's path in `root`. Its project file and design rules there tell how KiCad fills. */
  pcb: string;
  text: string;
  /** The KiCad that the board is from. */
  major: number;
  kicad: Kicad;
  /** Whose Python fills the zones of a KiCad 9 board. */
  pcbnew: Kicad | null;
  /** The product's own KiCad settings, for KiCad's Python. */
  configHome: string;
  /** A scratch copy of the design in which KiCad 10 checks the board in the same run. */
  check?: { dir: string; parity: boolean };
  /** The nets whose copper changed: they get the teardrops that KiCad 10 makes as it fills the zones. */
  redrawn?: ReadonlySet<string>;
}

export type RefillResult =
  | {
      text: string;
      /** How many zones had or took fills. */
      zones: number;
      /** How many new teardrops there are. */
      teardrops: number;
      /** KiCad's DRC report in JSON, when it ran in the check folder; not for fills that were known. */
      report?: string;
    }
  /** A line that says why KiCad did not. */
  | { error: string };

/** One run of KiCad that fills the zones of a board file where it lies. */
export interface FillJob extends Pick<RefillRequest, "major" | "kicad" | "pcbnew" | "configHome"> {
  /** A scratch copy. */
  folder: string;
  /** In the folder. */
  pcb: string;
  /** Where KiCad 10 writes its DRC report, with parity or without. */
  report?: string;
  parity?: boolean;
  /** Tells the same board, if its fills are worth keeping. */
  key?: string;
  /** The board's `keptGap`, for a caller that asked ahead. */
  gap?: Promise<number | null>;
}

/** Whether a board has zones that KiCad fills; rule areas are not among them. */
export function hasFills(text: string): boolean {
  const count = (list: RegExp) => text.match(list)?.length ?? 0;
  // A zone that was never filled, such as a board's first one, says nothing of a fill.
  return text.includes("(filled_polygon") || count(/\(zone\s/g) > count(/\(keepout\s/g);
}

/** The KiCad that fills a board's zones; it need not be of the board's version. */
export const fillerOf = ({ major, kicad, pcbnew }: Pick<RefillRequest, "major" | "kicad" | "pcbnew">): Kicad =>
  (major < 10 && pcbnew) || kicad;

/** Never fails for what KiCad does; `fill` runs KiCad. */
export async function refill(request: RefillRequest, fill = fillZones): Promise<RefillResult> {
  const { root, pcb, text, major, kicad, pcbnew, configHome, check, redrawn } = request;
  const filler = fillerOf(request); // another may see other folders
  const takeOver = async (file: string) => {
    const filled = await readFile(file, "utf8");
    const taken = spliceFills(text, filled);
    const hasDrops = major >= 10 && redrawn && /\(teardrop\s/.test(filled);
    return { ...taken, ...(hasDrops ? takeTeardrops(taken.text, filled, redrawn) : { teardrops: 0 }) };
  };
  if (check && major >= 10) {
    const file = join(check.dir, pcb);
    await replaceFile(file, text);
    const report = join(check.dir, ".refill-drc.json");
    const error = await fill({
      folder: check.dir,
      pcb,
      major,
      kicad,
      pcbnew,
      configHome,
      report,
      parity: check.parity,
      key: await fillsKey(filler, file, text),
    });
    if (error !== null) return { error };
    const said = await readTextOrNull(report);
    return { ...(await takeOver(file)), ...(said !== null && { report: said }) };
  }
  return inScratchFolder(filler, "gavrovesk-refill-", async (folder) => {
    await copyBeside(join(root, pcb), folder);
    const file = join(folder, basename(pcb));
    await writeFile(file, text);
    const key = await fillsKey(filler, file, text);
    const error = await fill({ folder, pcb: basename(file), major, kicad, pcbnew, configHome, key });
    return error === null ? takeOver(file) : { error };
  });
}

// KiCad

/** Loads a board, fills its zones and saves it. */
export const REFILL_PY = `import sys
import pcbnew

board = pcbnew.LoadBoard(sys.argv[1])
pcbnew.ZONE_FILLER(board).Fill(board.Zones())
pcbnew.SaveBoard(sys.argv[1], board)
`;

const REFILL_MS = 600_000;

/**
 * Answers null once the file holds the fills, else a line that says why not. Runs KiCad unless it has filled the same.
 */
export async function fillZones(job: FillJob, signal?: AbortSignal): Promise<string | null> {
  const { folder, pcb, key, report } = job;
  const file = join(folder, pcb);
  const known = key === undefined ? undefined : filledBoards.get(key);
  if (key !== undefined && known) {
    keepFilled(key, known);
    // That of another board may lie there.
    if (report !== undefined) await rm(report, { force: true });
    await writeFile(file, await unpacked(await known));
    return null;
  }
  const { fault } = await againIfCrashed(() => keepingEdge(file, () => runFiller(job, signal), job.gap));
  if (fault !== null || key === undefined) return fault;
  const filled = await readFile(file);
  // on a full disk KiCad saves a part and says that it is done (seen in 9.0.2 and 10.0.6)
  if (!isSaved(filled)) return "KiCad saved only a part of the board: the disk may be full";
  keepFilled(key, packed(filled, { level: 1 }));
  return null;
}

const [packed, unpacked] = [promisify(gzip), promisify(gunzip)];

/** One of a board of 80 MB takes 20 MB. */
const FILLED_KEPT = 6;
/** Boards as KiCad saved them with their zones filled, packed, by their keys; the one used last is the last. */
const filledBoards = new Map<string, Promise<Buffer>>();

const keepFilled = (key: string, board: Promise<Buffer>): void => remember(filledBoards, key, board, FILLED_KEPT);

/**
 * Tells apart what a KiCad fills in another way: the board without its fills, but for how far they keep from its edge,
 * its project and its design rules. What tracks and vias are called changes nothing, nor does the order in which the
 * board's items are written.
 */
async function fillsKey(filler: Kicad, file: string, text: string): Promise<string> {
  const items = parseCst(text).items.map((item) => {
    if (item.kind === "list" && item.name === "zone")
      return item.items
        .map((own) => (own.kind === "list" && own.name === "filled_polygon" ? "" : textOf(text, own)))
        .join("");
    const own = textOf(text, item);
    return item.kind === "list" && TRACKS.has(item.name) ? own.replace(/\(uuid [^)]*\)/, "") : own;
  });
  const beside = ["kicad_pro", "kicad_dru"].map((ending) => readTextOrNull(file.replace(/kicad_pcb$/, ending)));
  const gap = `${await keptGap(file)}`;
  const hash = createHash("sha256").update([keyOf(filler), gap, ...(await Promise.all(beside)), ""].join("\0"));
  for (const item of items.sort(plainOrder)) hash.update(`${item}\0`);
  return hash.digest("hex");
}

const TRACKS: ReadonlySet<string> = new Set(["segment", "arc", "via"]);

interface Filled {
  /** Null when the file holds its fills. */
  fault: string | null;
  crashed?: true | undefined;
}

async function runFiller(job: FillJob, signal: AbortSignal | undefined): Promise<Filled> {
  const { folder, pcb, major, kicad, pcbnew, configHome, parity = false } = job;
  if (major < 10) {
    if (!pcbnew) return { fault: `no KiCad ${major} Python to refill zones with` };
    const script = join(folder, "refill.py");
    await writeFile(script, REFILL_PY);
    await mkdir(configHome, { recursive: true });
    const { code, err, crashed } = await runPcbnew(pcbnew, script, [join(folder, pcb)], configHome, signal);
    return code === 0 ? DONE : { fault: lastLine(err.replace(/^.*Debug:.*$/gm, "")) ?? `exit ${code}`, crashed };
  }

  const report = job.report ?? join(folder, "drc.json");
  await rm(report, { force: true });
  // as the hub's own checks, whose report this one stands for
  const args = ["pcb", "drc", "--refill-zones", "--save-board", ...(job.report === undefined ? [] : DRC_REPORT)];
  if (job.report === undefined) await narrowDrc(join(folder, pcb), []);
  if (parity) args.push("--schematic-parity");
  const options = { cwd: folder, timeoutMs: REFILL_MS, maxBuffer: 64 * MB, signal };
  const { code, stderr, crashed } = await withLibrariesOf(kicad, [join(folder, pcb)], (env) =>
    run(kicad.cli, [...args, "-o", report, pcb], { ...options, env }),
  );
  // It writes the report before the board: stopped between the two, it has saved no fills.
  const isDone = (code >= 0 || crashed) && (await stat(report).catch(() => null));
  return isDone ? DONE : { fault: lastLine(stderr) ?? "kicad-cli failed", crashed };
}

const DONE: Filled = { fault: null };

const lastLine = (text: string): string | undefined => text.trim().split(/\r?\n/).at(-1)?.trim() || undefined;

// Taking over the fills

/** By what a zone is known again in a text that KiCad saved. Two zones of a board may have one uuid. */
export interface ZoneIdentity {
  zone: CstList;
  /** Empty when it has none. */
  uuid: string;
  /** Its net and its layers. KiCad may number the nets anew, and KiCad 10 has no numbers, so the name counts. */
  same: string;
  /** Its drawn polygons. */
  readonly shape: string;
}

/** Every zone of a board, those inside footprints included, in text order. */
export function zonesOf(text: string, root: CstList): ZoneIdentity[] {
  return listsNamed(root, "zone").map((zone) => {
    const words = (...names: string[]) => names.flatMap((name) => atomsOf(child(zone, name)));
    const [net = ""] = words("net_name", "net");
    return {
      zone,
      uuid: words("uuid")[0] ?? "",
      same: `${net}|${words("layer", "layers").join(" ")}`,
      get shape() {
        const polygons = childrenOf(zone, "polygon").map((polygon) => textOf(text, polygon));
        return polygons.join("|").replace(/\s+/g, " ");
      },
    };
  });
}

/** `text` with the fills of `filled`, the same board as KiCad saved it with its zones filled. */
export function spliceFills(text: string, filled: string): { text: string; zones: number } {
  const edit = new TextEdit(text);
  let zones = 0;
  const pairs = counterparts(zonesOf(text, parseCst(text)), zonesOf(filled, parseCst(filled)));
  for (const [{ zone }, { zone: other }] of pairs) if (takeFills(edit, zone, filled, other)) zones++;
  return { text: edit.apply(), zones };
}

/** Each zone with the one that it became: by its uuid, else by what is drawn. */
function counterparts(own: readonly ZoneIdentity[], theirs: readonly ZoneIdentity[]): Map<ZoneIdentity, ZoneIdentity> {
  const pairs = new Map<ZoneIdentity, ZoneIdentity>();
  const free = new Set(theirs);
  for (const by of ["uuid", "shape"] as const) {
    if (pairs.size === own.length) break;
    const waiting = new Map<string, ZoneIdentity[]>();
    const keyOf = (zone: ZoneIdentity) => `${zone.same}|${zone[by]}`;
    for (const zone of free) {
      const alike = waiting.get(keyOf(zone));
      if (alike) alike.push(zone);
      else waiting.set(keyOf(zone), [zone]);
    }
    for (const zone of own) {
      const other = pairs.has(zone) ? undefined : waiting.get(keyOf(zone))?.shift();
      if (!other) continue;
      pairs.set(zone, other);
      free.delete(other);
    }
  }
  return pairs;
}

/** Gives a zone another one's fills, and answers whether either has any. */
function takeFills(edit: TextEdit, zone: CstList, filled: string, other: CstList): boolean {
  const theirs = (list: CstList) => textOf(filled, list).replaceAll("\r\n", "\n");
  const [fill, newFill] = [child(zone, "fill"), child(other, "fill")];
  // Only whether it is filled: KiCad 10 leaves settings out as it saves that others wrote.
  if (fill && newFill && atomsOf(fill)[0] !== atomsOf(newFill)[0]) edit.replace(fill, theirs(newFill));

  const old = childrenOf(zone, "filled_polygon");
  const fresh = childrenOf(other, "filled_polygon").map(theirs);
  const kept = old.length === fresh.length && old.every((polygon, i) => textOf(edit.text, polygon) === fresh[i]);
  if (kept) return old.length > 0;
  for (const polygon of old) edit.remove(polygon);
  const outline = childrenOf(zone, "polygon").at(-1);
  if (outline && fresh.length > 0) {
    const line = `\n${"\t".repeat(depthAt(edit.text, outline.start))}`;
    edit.insertAt(outline.end, fresh.map((polygon) => line + polygon).join(""));
  }
  return true;
}
