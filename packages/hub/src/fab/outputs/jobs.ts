// The parts of making order files that take too long for the hub's own thread.

import { writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { BoardFile, type FootprintInfo } from "@gavrovesk/kicad/board";
import { connectivity } from "@gavrovesk/kicad/connectivity";
import { child, childrenOf, firstOf, glance } from "@gavrovesk/kicad/cst";
import { boardOutline, holes } from "@gavrovesk/kicad/geometry";
import { looseEnds } from "@gavrovesk/kicad/outline";
import { copperItems } from "@gavrovesk/kicad/route";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { lackingTeardrops } from "@gavrovesk/kicad/teardrops";
import { planeAreas, poursOf } from "@gavrovesk/kicad/zones";
import { groupBy, sortedNames, unique } from "@gavrovesk/protocol/lists";
import type { RotationSource } from "@gavrovesk/protocol/orderfiles";
import type { Point } from "@gavrovesk/protocol/point";
import type { OrderTarget } from "@gavrovesk/protocol/wire/fab";
import { readFile } from "../../files.js";
import { cutMounts } from "../../layout/edges.js";
import { boardMajor } from "../../layout/walk/project.js";
import { BOARD_NET, isPanelBoard } from "../../panel/copies.js";
import { readSource } from "../../panel/source.js";
import { type AssemblyResult, assemblyFiles, bomCsv, boughtSha, cplCsv } from "../assembly.js";
import { type BoardPart, type BoughtPart, boardParts, boughtParts, shownFootprints } from "../board.js";
import { type Fab, partNumber } from "../registry.js";
import { footprintName, pluginTable, rulesFrom, tryRules } from "../rotations.js";
import { zip } from "../zip.js";

/** In mm. Lasers make holes of 0.05 mm, and no fab makes finer ones. */
const FINEST_HOLE = 0.05;

export interface OrderAsked {
  fab: Fab;
  target: OrderTarget;
  leaveOff: string[];
  /** The first go before the later ones. */
  corrections: { from: RotationSource; degrees: Record<string, number> }[];
  /** The board's, whose fields a panel's parts take: they may be newer than the panel. */
  parts: BoughtPart[] | null;
  /** Where this machine's KiCads keep the person's plugins, by version. */
  kicadData: string[];
}

/** What a board's plots depend on. */
export interface ToPlot {
  /** The KiCad that wrote the board. */
  major: number;
  copperLayers: number;
  /** Its setup has a physical stackup. */
  hasStackup: boolean;
  hasZones: boolean;
  /** Those of its texts in copper, in the mask and on the silkscreen, but for KiCad's own. */
  fonts: string[];
}

export interface OrderReading extends Omit<AssemblyResult, "bom" | "cpl"> {
  /** The hashes of the board's files and of what is bought by. */
  sha: string;
  boughtSha: string;
  /** Its nets are named by copy. */
  panel: boolean;
  /** Those whose part number is the board's in place of the panel's own. */
  renumbered: string[];
  /** Of all its footprints. */
  refs: string[];
  /** Also those that are not to be placed; but for those on the leave-off list. */
  allParts: BoardPart[];
  /** The net of each open connection, whether there is an outline, and what is placed off it; not of a panel. */
  open: string[];
  /** The area of each net's zones on each layer, as they were last filled. */
  planes: Map<string, number>;
  /** There are such, or open nets with zones: their fills in the board may be old, or none. */
  judgedFilled: boolean;
  outlined: boolean;
  /** Where the outline is not closed. */
  looseEnds: Point[];
  outside: string[];
  /** Its holes that are so fine that the drill file has none of their size; also of a panel. `sizes` are their mm. */
  undrilled: { vias: number; refs: string[]; sizes: number[] };
  /** Its mounting holes that the board's edge cuts. */
  cut: string[];
  /** Its pads and vias without the teardrops that they ask for. */
  withoutTeardrops: string[];
  /** The keys of the corrections given that fit none of its footprints. */
  idleRotations: string[];
  /** The KiCad that wrote the board, and the hash of the table of the fab's plugin for it; null where there is none. */
  table: { kicad: number; sha: string | null };
  bom: { csv: string; lines: number };
  cpl: { csv: string; rows: number };
}

/** Reads the board that is to be plotted, and makes its assembly files. From `begin` on its file may change. */
export async function readOrder(
  file: string,
  { fab, target, leaveOff, corrections, parts, kicadData }: OrderAsked,
  begin: (board: ToPlot) => void,
): Promise<OrderReading> {
  const source = await readSource(file);
  const { board, text } = source;
  const own = shownFootprints(board);
  const footprints = withFields(own, parts ?? []);
  const numberOf = ({ properties }: FootprintInfo) => partNumber(properties, fab);
  const renumbered = own.filter((one, i) => numberOf(one) !== "" && numberOf(one) !== numberOf(footprints[i]!));
  const major = boardMajor(board);
  const panel = target === "panel" && isPanelBoard(footprints);
  const table = await pluginTable(fab, major, kicadData);
  const given = corrections.flatMap(({ degrees, from }) => rulesFrom(degrees, from));
  tryRules(
    given,
    footprints.map(({ libId }) => libId),
  );
  const fits = (label: string) =>
    given.some((rule) => rule.label === label && own.some(({ libId }) => rule.match(footprintName(libId), libId)));
  const idleRotations = unique(corrections.flatMap(({ degrees }) => Object.keys(degrees))).filter((key) => !fits(key));
  begin({
    major,
    copperLayers: board.layers.copper,
    hasStackup: child(child(board.root, "setup") ?? board.root, "stackup") !== undefined,
    // Also those that were never filled, which hold no trace of a fill.
    hasZones: /\(zone\s/.test(text),
    fonts: fontsOf(board),
  });
  const rules = [...given, ...(table?.rules ?? [])];
  const { chords, box: outline } = target === "board" ? boardOutline(board) : { chords: [], box: null };
  const open = openNets(board);
  const planes = new Map(planeAreas(board));
  const { bom, cpl, ...rest } = assemblyFiles({ footprints, panel, leaveOff: new Set(leaveOff), rules, fab });
  return {
    ...rest,
    sha: source.src.sha,
    boughtSha: boughtSha(parts ?? boughtParts(footprints), fab),
    panel,
    renumbered: sortedNames(new Set(renumbered.map(({ reference }) => reference))),
    refs: footprints.map(({ reference }) => reference),
    allParts: boardParts(footprints).filter(({ ref }) => !leaveOff.includes(ref)),
    open: open.map(netOf(panel)),
    planes,
    judgedFilled: planes.size > 0 || open.some((net) => poursOf(board, net).length > 0),
    outlined: target === "panel" || outline !== null,
    looseEnds: looseEnds(chords),
    outside: cpl.flatMap(({ designator, x, y }) => (outline && !boxHolds(outline, [x, -y]) ? designator : [])),
    undrilled: tooFine(board, own),
    cut: target === "panel" ? [] : cutMounts(board, own),
    withoutTeardrops: lackingTeardrops(board),
    idleRotations,
    table: { kicad: major, sha: table?.sha ?? null },
    bom: { csv: bomCsv(bom, fab), lines: bom.length },
    cpl: { csv: cplCsv(cpl, fab), rows: cpl.length },
  };
}

function tooFine(board: BoardFile, footprints: readonly FootprintInfo[]): OrderReading["undrilled"] {
  const isFine = ({ drill }: { drill: number }) => drill < FINEST_HOLE;
  const vias = copperItems(board).filter((item) => item.kind === "via" && isFine(item));
  const pads = holes(footprints).filter(isFine);
  const sizes = unique([...vias, ...pads].map(({ drill }) => drill)).sort((a, b) => a - b);
  return { vias: vias.length, refs: pads.map(({ ref }) => ref), sizes };
}

/** Those whose references `parts` has once, with the fields that they have there. */
function withFields(footprints: readonly FootprintInfo[], parts: readonly BoughtPart[]): FootprintInfo[] {
  const known = groupBy(parts, ({ ref }) => ref);
  return footprints.map((footprint) => {
    const [part, another] = known.get(footprint.reference) ?? [];
    return part && !another ? { ...footprint, properties: part.fields } : footprint;
  });
}

/** The `open` connections and the `planes` of the board as it lies in a file. */
export async function readFilled(file: string, panel: boolean): Promise<Pick<OrderReading, "open" | "planes">> {
  const board = new BoardFile(basename(file), await readFile(file, "utf8"));
  return { open: openNets(board).map(netOf(panel)), planes: new Map(planeAreas(board)) };
}

function openNets(board: BoardFile): string[] {
  const { unrouted, floating } = connectivity(board);
  return [...unrouted, ...floating].map(({ net }) => net);
}

const netOf = (panel: boolean) => (net: string) => (panel ? net.replace(BOARD_NET, "") : net);

export async function zipFiles(folder: string, names: string[], archive: string): Promise<void> {
  const entries = await Promise.all(names.map(async (name) => ({ name, data: await readFile(join(folder, name)) })));
  await writeFile(archive, await zip(entries));
}

const TEXTS = ["gr_text", "gr_text_box", "fp_text", "fp_text_box", "property"];

function fontsOf(board: BoardFile): string[] {
  const holders = [board.root, ...board.footprints().map(({ node }) => glance(node))];
  const texts = holders.flatMap((holder) => TEXTS.flatMap((name) => childrenOf(holder, name)));
  const fonts = texts.flatMap((text) => {
    const font = child(child(text, "effects") ?? text, "font");
    const face = font && firstOf(font, "face");
    const isPlotted = face && /\.(?:Cu|Mask|SilkS)$/.test(board.layer(firstOf(text, "layer") ?? ""));
    return isPlotted && firstOf(text, "hide") !== "yes" ? face : [];
  });
  return unique(fonts);
}
