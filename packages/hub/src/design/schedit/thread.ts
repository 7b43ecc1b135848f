// The text work of a schematic edit, in a thread: the operations on the sheet, and what KiCad's netlist of the result
// says of them. Texts pass between it and the hub in files of the scratch folder.

import { join } from "node:path";
import { parseCst } from "@gavrovesk/kicad/cst";
import { EditError } from "@gavrovesk/kicad/errors";
import {
  annotate,
  editSheet,
  type Numbering,
  type PlacedPart,
  type SheetEditContext,
  type SheetEditResult,
  type SheetOp,
  withoutApart,
} from "@gavrovesk/kicad/ops";
import { isUnconnected, isUnnamed } from "@gavrovesk/kicad/ops/nets";
import {
  instanceRefs,
  isKicadField,
  ownRefs,
  properties,
  type SchematicProject,
  SheetFile,
  uuidOf,
} from "@gavrovesk/kicad/schematic";
import { idleSupplies } from "@gavrovesk/kicad/swap/connections";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { sortedNames } from "@gavrovesk/protocol/lists";
import { messageOf, plural } from "@gavrovesk/protocol/text";
import { nullIfMissing, readHashed, readTextOrNull } from "../../files.js";
import {
  type ChangedSheet,
  closeFirst,
  type DesignCopy,
  type NetlistExport,
  putSheets,
  readNetlist,
  readSheets,
  replaceFile,
  type SymbolOffer,
  takeSymbol,
} from "../sheets.js";
import type { PinsSince } from "../types.js";
import {
  checkExpectations,
  netChanges,
  oldTexts,
  pinNets,
  pinsSince,
  shortsOn,
  supplyClasses,
  wrongNumbers,
} from "./changes.js";
import { followOn } from "./follow.js";
import { judgeNets } from "./verdict.js";

export interface SheetJob {
  copy: DesignCopy;
  sheet: string;
  ops: readonly SheetOp[];
  taken: readonly string[];
  offers: ReadonlyMap<string, SymbolOffer>;
  before: NetlistExport;
  board: BoardPlaces;
  openInKicad: readonly string[];
}

/** An edit that KiCad's netlist bears out. */
export interface Judged {
  sheets: ChangedSheet[];
  summary: string[];
  placed: PlacedPart[];
  after: NetlistExport;
  changes: string[];
  pins: PinsSince;
  board: FollowedBoard | null;
}

interface Hub {
  exportNetlist(): Promise<NetlistExport>;
}

/** Applies the operations, holds KiCad's netlist to their promises, and carries the change onto the board. */
export async function editAndJudge(
  job: SheetJob,
  hub: Hub,
): Promise<{ refused: string } | { broken: string[] } | Judged> {
  const read = await readSheets(job.copy).catch((error: Error) => error);
  if (read instanceof Error) return { refused: read.message };
  const original = await readNetlist(job.before);
  job = { ...job, taken: [...job.taken, ...(await leftOnBoard(job, read.project))] };
  const numbered = await numberFirst(job, read.project, hub);
  const apart = numbered?.apart ?? new Set<string>();
  const before = numbered?.netlist ?? original;
  const edited = applyOps(job, read.project, before, numbered);
  if ("refused" in edited) return { refused: withoutApart(edited.refused, apart) };
  if (numbered && numbered.count > 0) {
    if (!edited.files.has(job.sheet)) edited.files.set(job.sheet, read.project.sheet(job.sheet).text);
    edited.summary.push(`annotated ${plural(numbered.count, "reference")}`);
  }
  const { files, summary, placed, expect } = edited;
  const open = [...files.keys()].filter((file) => job.openInKicad.includes(file));
  if (open.length > 0) return { refused: closeFirst(open) };

  // When nothing is to be changed, all that the operations promise must hold already.
  const sheets = await putSheets(job.copy.folder, files, read.hashes);
  const judged = sheets.length === 0 ? job.before : await hub.exportNetlist();
  const now = sheets.length === 0 ? before : await readNetlist(judged);
  const promises = checkExpectations(expect, now);
  const { asked, unasked } = judgeNets(before, now, edited);
  // a part that landed on another net explains the promises that this broke
  const shorts = shortsOn(expect, now, edited.landed);
  const broken = [shorts, ...(edited.landed.length > 0 ? [unasked, promises] : [promises, unasked])].find(
    ({ length }) => length > 0,
  );
  if (broken) return { broken: broken.map((text) => withoutApart(text, apart)) };
  summary.push(...asked, ...edited.warnings);
  const text = files.get(job.sheet) ?? read.project.sheet(job.sheet).text;
  const after = sheets.length === 0 || apart.size === 0 ? judged : await nameAgain(job, text, apart, hub);
  const written = apart.size === 0 ? now : await readNetlist(after);
  summary.push(...wrongNumbers(original, written), ...oldTexts(original, written));
  summary.push(...supplyClasses(before, now));
  const board = sheets.length === 0 ? null : await follow(job.board, original, written);
  // of units that share a name, the netlist that tells them apart shows what changed
  const first = apart.size === 0 ? original : before;
  const changes = netChanges(first, now);
  const sheetsNow = () =>
    [...read.project.sheets.values()].map((old) => new SheetFile(old.file, files.get(old.file) ?? old.text));
  summary.push(...suppliesLeft(first, now, sheetsNow));
  const [told, changed] = [summary, changes].map((lines) => lines.map((line) => withoutApart(line, apart)));
  return { sheets, summary: told!, placed, after, changes: changed!, pins: pinsSince(first, now), board };
}

/** A line for each net that has lost its last part and keeps power symbols: KiCad's ERC finds fault with those. */
function suppliesLeft(before: Netlist, after: Netlist, sheetsNow: () => SheetFile[]): string[] {
  const still = new Set(after.nets.map(({ name }) => name));
  const gone = before.nets.filter(({ name }) => !still.has(name) && !isUnconnected(name) && !isUnnamed(name));
  const sheets = gone.length > 0 ? sheetsNow() : [];
  return gone.flatMap(({ name }) => {
    const left = sheets.map((sheet) => idleSupplies(sheet, name));
    const refs = left.includes(null) ? [] : sortedNames(left.flatMap((each) => each ?? []));
    return refs.length > 0
      ? `no part is on ${name} now, but these still stand for it: ${refs.join(", ")}; delete them, or connect a power flag among them to the net in its place`
      : [];
  });
}

/**
 * The references that footprints keep on the board, when new parts are to be numbered: one that took the number of a
 * deleted part would get that one's footprint, with its tracks, at the next sync. A footprint whose part has another
 * reference by now, or none, as after a new annotation, leaves its own.
 */
async function leftOnBoard({ board, sheet, ops }: SheetJob, project: SchematicProject): Promise<string[]> {
  if (!ops.some(({ op }) => op === "place") && !OPEN.test(project.sheet(sheet).text)) return [];
  const text = board.pcb === null ? null : await readTextOrNull(board.from).catch(() => null);
  if (text === null) return []; // the edit tells that the board can't be read
  const symbols = [...project.sheets.values()].flatMap((each) => each.symbols());
  const refsOf = new Map(symbols.map((symbol) => [uuidOf(symbol), instanceRefs(symbol)]));
  const left: string[] = [];
  for (const [, named, path] of text.matchAll(FOOTPRINTS)) {
    if (named !== undefined) left.push(named);
    else if (refsOf.get(path!)?.every(({ reference }) => reference !== left.at(-1))) left.pop();
  }
  return left;
}

/** A footprint's reference, and after it the symbol that it is for. Reading a large board whole takes seconds. */
const FOOTPRINTS = /\(property "Reference" "([^"]*)"|\(path "[^"]*\/([^"/]+)"/g;

/** A reference without a number. */
const OPEN = /\(reference "[^"]*\?"/;

/** What `numberFirst` did. */
interface Numbered extends Pick<Numbering, "count" | "apart"> {
  netlist: Netlist;
  formerly: Map<string, Set<string>>;
}

/**
 * Numbers the parts of the sheet that are still called R?, in the copy: KiCad takes all of one such name
 * for one part, and its netlist would not tell which of them an edit joins. What can't be numbered is
 * told apart until that is judged.
 */
async function numberFirst(
  { copy, sheet, taken }: SheetJob,
  project: SchematicProject,
  hub: Hub,
): Promise<Numbered | null> {
  const drawn = project.sheet(sheet);
  const paths = project.instancePaths(sheet);
  if (!OPEN.test(drawn.text)) return null;
  const { text, count, refs, apart } = annotate(drawn, paths, new Set([...project.usedRefs(), ...taken]), {
    tellApart: true,
  });
  if (count + apart.size === 0) return null;
  const formerly = new Map<string, Set<string>>();
  for (const symbol of drawn.symbols()) {
    const name = ownRefs(symbol, paths).find((ref) => ref.endsWith("?"));
    const [now] = refs.get(uuidOf(symbol)) ?? [];
    if (name !== undefined && now !== undefined) formerly.set(name, (formerly.get(name) ?? new Set()).add(now));
  }
  project.sheets.set(sheet, new SheetFile(sheet, text));
  await replaceFile(join(copy.folder, sheet), text);
  return { netlist: await readNetlist(await hub.exportNetlist()), count, apart, formerly };
}

/** Gives units that were told apart their own reference again, and answers the netlist of what is written. */
async function nameAgain(
  { copy, sheet }: SheetJob,
  text: string,
  apart: ReadonlySet<string>,
  hub: Hub,
): Promise<NetlistExport> {
  const named = text.replace(/\(reference "[^"]*"\)/g, (reference) => withoutApart(reference, apart));
  await replaceFile(join(copy.folder, sheet), named);
  return hub.exportNetlist();
}

/** What a library symbol says of one part, such as a part number of the house's own. */
const ownFields = (symbol: string): string[] =>
  [...properties(parseCst(symbol))].flatMap(([name, value]) =>
    value === "" || isKicadField(name) ? [] : `${name} ${value}`,
  );

function applyOps(
  { sheet, ops, taken, offers }: SheetJob,
  project: SchematicProject,
  netlist: Netlist,
  numbered: Pick<SheetEditContext, "formerly" | "apart"> | null,
): SheetEditResult | { refused: string } {
  const library = new Map();
  const notes: string[] = [];
  for (const [id, offer] of offers) {
    const found = takeSymbol(id, offer, project);
    if (!found) continue;
    library.set(id, found.symbol);
    if (found.from === undefined) continue;
    const own = ownFields(found.symbol.text);
    const along = own.length > 0 ? ` It brings its fields along: ${own.join(", ")}.` : "";
    notes.push(`Placed from the copy on ${found.from}; no installed library has ${id}.${along}`);
  }
  try {
    const edited = editSheet(project, sheet, ops, {
      library,
      pinNets: pinNets(netlist),
      taken,
      ...(numbered && { formerly: numbered.formerly, apart: numbered.apart }),
    });
    return { ...edited, summary: [...edited.summary, ...notes] };
  } catch (error) {
    if (!(error instanceof EditError)) throw error;
    return { refused: error.message };
  }
}

export interface BoardJob extends BoardPlaces {
  before: NetlistExport;
  after: NetlistExport;
}

export interface BoardPlaces {
  /** The board's name in the design, if it has one. */
  pcb: string | null;
  /** The file to read the board from, and the one to write its new text to. */
  from: string;
  to: string;
  /** The project file. */
  project: string;
  /** Those of the new parts' footprints that are in no library. */
  unfound: readonly string[];
}

/** As `Followed`, with the new text in a file; `hash` is that of the text that was read. */
export type FollowedBoard = { hash: string } & (
  | { unreadable: string }
  | { footprints: string[]; notes: string[]; edit: { summary: string[] } | { refused: string } | null }
);

/** Carries the change onto another text of the board. */
export const followBoard = async (job: BoardJob): Promise<FollowedBoard | null> =>
  follow(job, await readNetlist(job.before), await readNetlist(job.after));

async function follow(job: BoardPlaces, before: Netlist, after: Netlist): Promise<FollowedBoard | null> {
  const found = job.pcb === null ? null : await readHashed(job.from).catch(nullIfMissing).catch(messageOf);
  if (!found) return null;
  if (typeof found === "string") return { hash: "", unreadable: found };
  const { hash, text } = found;
  const project = (await readTextOrNull(job.project)) ?? undefined;
  const followed = followOn(job.pcb!, text, before, after, project, job.unfound);
  if ("unreadable" in followed) return { hash, ...followed };
  const { edit, ...rest } = followed;
  if (edit === null || "refused" in edit) return { hash, ...rest, edit };
  await replaceFile(job.to, edit.text);
  return { hash, ...rest, edit: { summary: edit.summary } };
}
