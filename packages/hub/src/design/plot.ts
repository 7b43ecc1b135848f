// KiCad's PDF plots of a design, and what lies where on them, so that a person can point at things. A plot is made once
// for one content of its files and kept.

import { createHash, randomBytes } from "node:crypto";
import { mkdir, rm, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import type { SheetUse } from "@gavrovesk/kicad/hierarchy";
import { addPoint, emptyBox } from "@gavrovesk/protocol/box";
import { recordOf } from "@gavrovesk/protocol/json";
import {
  boardPads,
  type CompareItem,
  instanceAt,
  itemsOf,
  layerOf,
  propertyValue,
} from "@gavrovesk/protocol/kicad/compare";
import type { BoardPlot, Design, PlotInfo, PlotPage, PlotView, SchematicPlot } from "@gavrovesk/protocol/kicad/reports";
import { atoms, child, children, num, parseSexpr, type SexprList } from "@gavrovesk/protocol/kicad/sexpr";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { SheetPage } from "@gavrovesk/protocol/wire/projects";
import { isWholeExport } from "../files/whole.js";
import { addFile, readFile, renameRetry, sha256 } from "../files.js";
import { drawingSheet } from "../kicad/drawingsheet.js";
import { keepNewest } from "../kicad/keep.js";
import { type Hierarchy, namesOf, projectVars, readHierarchy, readProject } from "../kicad/project.js";
import { type Kicad, keyOf, majorOf } from "../kicad/register.js";
import { onCopy } from "../kicad/scratch.js";
import { remember } from "../remember.js";
import { MB, run } from "../run.js";
import { offThread } from "../threads.js";
import { inPlotOrder } from "./plot/pages.js";

export type { PlotInfo };

export type PlotKind = "schematic" | "board";

const KEEP = 200;

export class DesignPlots {
  readonly #dir: string;
  readonly #making = new Map<string, Promise<boolean>>();
  /** The last boards read, by key: reading the largest takes seconds. */
  readonly #boards = new Map<string, BoardPlot>();

  constructor(dir: string) {
    this.#dir = dir;
  }

  /** What a design's pages or views are and what lies on them; null when it has no file of that kind. */
  async info(kicad: Kicad | null, root: string, design: Design, kind: PlotKind): Promise<PlotInfo | null> {
    const major = kicad ? majorOf(kicad) : undefined;
    const { sch, pcb } = design;
    const plot =
      kind === "board"
        ? pcb && (await this.#board(join(root, pcb)))
        : sch && (await offThread(import.meta.url, schematicPlot, [root, sch, major]));
    return plot ? { ...plot, key: await keyDrawn(plot, kicad, root, design) } : null;
  }

  async #board(file: string): Promise<BoardPlot | null> {
    const known = this.#boards.get(await boardKey(file));
    if (known) return known;
    const plot = await offThread(import.meta.url, boardPlot, [file]);
    if (plot) remember(this.#boards, plot.key, plot, 3);
    return plot;
  }

  /** The PDF of the schematic or of one view of the board, with the key of its content; fails with a sentence. */
  async pdf(kicad: Kicad, root: string, design: Design, kind: PlotKind, view?: string) {
    for (let tries = 0; tries < 3; tries++) {
      const info = await this.info(kicad, root, design, kind);
      if (!info) throw new Error(`This design has no ${kind}.`);
      const shown = info.kind === "board" ? (info.views.find(({ id }) => id === view) ?? info.views[0]!) : undefined;
      const made = sha256(`${info.key} ${keyOf(kicad)}`);
      const name = shown ? `${made}-${shown.id.replace(/[^A-Za-z0-9.-]/g, "_")}.pdf` : `${made}.pdf`;
      const file = join(this.#dir, name);
      if (await stat(file).catch(() => null)) return { file, key: info.key };
      let making = this.#making.get(name);
      if (!making) {
        const unchanged = async () => (await this.info(kicad, root, design, kind))?.key === info.key;
        making = this.#make(kicad, join(root, (kind === "board" ? design.pcb : design.sch)!), file, shown, unchanged);
        making = making.finally(() => this.#making.delete(name));
        this.#making.set(name, making);
      }
      if (await making) return { file, key: info.key };
    }
    throw new Error(`KiCad could not plot the ${kind}: it kept changing meanwhile`);
  }

  /** The schematic's pages by their numbers, without what is on them. */
  async sheetPages(root: string, { sch }: Design): Promise<SheetPage[]> {
    if (sch === null) return [];
    return numberedPages(await readHierarchy(root, sch))
      .map(({ use: { file, path, uuidPath }, number }) => ({ file, path, uuidPath, number }))
      .sort((a, b) => naturalOrder(a.number, b.number));
  }

  /** Answers false when the design changed while KiCad read it. */
  async #make(
    kicad: Kicad,
    source: string,
    file: string,
    view: PlotView | undefined,
    unchanged: () => Promise<boolean>,
  ) {
    await mkdir(this.#dir, { recursive: true });
    const temporary = `${file}.tmp.${randomBytes(4).toString("hex")}.pdf`;
    const args = view
      ? ["pcb", "export", "pdf", "--mode-single", "--layers", view.layers.join(",")]
      : ["sch", "export", "pdf", "--exclude-pdf-property-popups"];
    try {
      const said = await onCopy(kicad, source, async (copy) => {
        // In the hub's own environment: plots look as the person's own KiCad settings say.
        const result = await run(kicad.cli, [...args, "-o", temporary, copy.file], {
          cwd: copy.dir,
          timeoutMs: 120_000,
          maxBuffer: 8 * MB,
        });
        const code = (result.error as NodeJS.ErrnoException | undefined)?.code ?? Math.abs(result.code);
        return copy.said(result.stderr).trim().split("\n").slice(-2).join(" ") || `exit ${code}`;
      });
      if (!(await isWholeExport(temporary).catch(() => false)))
        throw new Error(`KiCad could not plot the ${view ? "board" : "schematic"}: ${said}`);
      if (!(await unchanged())) return false;
      await renameRetry(temporary, file);
    } finally {
      await rm(temporary, { force: true });
    }
    await keepNewest(this.#dir, KEEP, ".pdf");
    return true;
  }
}

/**
 * The key of a plot's files with what their project adds to it: its text variables, and a
 * schematic's settings and frame.
 */
async function keyDrawn({ key, kind }: PlotInfo, kicad: Kicad | null, root: string, { pro }: Design): Promise<string> {
  const project = await readProject(root, pro);
  const added: unknown[] = [key, [...projectVars(project, pro)]];
  if (kind === "schematic")
    added.push(recordOf(project).schematic, await drawingSheet(kicad, root, pro, project, "schematic"));
  return sha256(JSON.stringify(added)).slice(0, 32);
}

// ---- schematics

const firstOf = (list: SexprList | undefined, name: string): string | undefined => list && atoms(child(list, name))[0];

/** The files of a schematic's hierarchy and the uses of its sheets, in the order in which this KiCad plots them. */
async function readSheets(root: string, sch: string, major: number) {
  const texts = new Map<string, string>();
  const pages = numberedPages(await readHierarchy(root, sch, (file, data) => texts.set(file, data.toString("utf8"))));
  return { texts, uses: inPlotOrder(pages, major).map(({ use }) => use) };
}

function numberedPages({ top, uses }: Hierarchy) {
  // KiCad 6 lists all pages in the root sheet, by the uuids below it.
  const listed = new Map(
    (top ? children(child(top, "sheet_instances") ?? top, "path") : []).map((path) => [atoms(path)[0], path]),
  );
  return uses.map((use) => {
    const [, root = "", below] = /^(\/[^/]*)(.*)/.exec(use.uuidPath) ?? [];
    const above = root + below?.slice(0, below.lastIndexOf("/"));
    const page = (use.sheet && instanceAt(use.sheet.form, above)) ?? listed.get(below || "/");
    const number = firstOf(page, "page")?.trim() ?? (use.sheet ? "" : "1");
    return { use, number, level: use.uuidPath.split("/").length };
  });
}

/** `major` is that of the KiCad that plots it. */
export async function schematicPlot(root: string, sch: string, major = 10): Promise<SchematicPlot> {
  const { texts, uses } = await readSheets(root, sch, major);
  const hash = createHash("sha256").update(`schematic\0${major}\0`);
  for (const [file, text] of [...texts].sort(([a], [b]) => naturalOrder(a, b))) hash.update(`${file}\0${text}\0`);
  const items = new Map([...texts].map(([file, text]) => [file, itemsOf("sch", text) ?? []]));
  return {
    kind: "schematic",
    key: hash.digest("hex").slice(0, 32),
    pages: uses.map((use) => pageOf(use, use.sheet?.name ?? basename(sch, ".kicad_sch"), items.get(use.file) ?? [])),
  };
}

const LABELS = new Map([
  ["global_label", "global"],
  ["hierarchical_label", "hierarchical"],
  ["label", "local"],
] as const);

function pageOf({ file, path, uuidPath }: SheetUse<unknown>, name: string, items: readonly CompareItem[]): PlotPage {
  const page: PlotPage = { path, name, file, symbols: [], labels: [], sheets: [] };
  for (const { kind, form, box } of items) {
    if (!box) continue;
    const labelled = LABELS.get(kind as "label");
    if (labelled) {
      const text = atoms(form)[0] ?? "";
      page.labels.push({ text, kind: labelled, net: labelled === "global" ? text : path + text, box });
    } else if (kind === "sheet") {
      const { name } = namesOf(form);
      page.sheets.push({ name, path: `${path}${name}/`, box });
    } else if (kind === "symbol") {
      const ref = firstOf(instanceAt(form, uuidPath), "reference") ?? propertyValue(form, "Reference") ?? "";
      const value = propertyValue(form, "Value") ?? "";
      if (ref.startsWith("#PWR")) page.labels.push({ text: value, kind: "power", net: value || null, box });
      else if (!ref.startsWith("#")) page.symbols.push({ ref, value, box });
    }
  }
  return page;
}

// ---- boards

async function boardKey(file: string): Promise<string> {
  const hash = createHash("sha256").update("board\0");
  await addFile(hash, file);
  return hash.update("\0").digest("hex").slice(0, 32);
}

export async function boardPlot(file: string): Promise<BoardPlot | null> {
  const bytes = await readFile(file);
  const key = createHash("sha256").update("board\0").update(bytes).update("\0").digest("hex").slice(0, 32);
  const text = withoutZones(bytes.toString());
  const items = itemsOf("pcb", text);
  if (!items) return null;
  const plot: BoardPlot = {
    kind: "board",
    key,
    outline: null,
    views: boardViews(text),
    footprints: [],
    pads: boardPads(text),
    tracks: [],
  };
  const outline = emptyBox();
  for (const { kind, form, box, ref, net } of items) {
    if (net && (kind === "segment" || kind === "arc")) {
      const points = ["start", "mid", "end"].flatMap((name) => {
        const [x, y] = atoms(child(form, name));
        return x === undefined ? [] : [[num(x), num(y)] as [number, number]];
      });
      const width = num(firstOf(form, "width"), 0.2);
      if (points.length > 1) plot.tracks.push({ net, layer: layerOf(form), width, points });
    } else if (!box) continue;
    else if (kind === "footprint") {
      const side = (firstOf(form, "layer") ?? "F.Cu").startsWith("B.") ? "back" : "front";
      plot.footprints.push({ ref: ref ?? "", value: propertyValue(form, "Value") ?? "", side, box });
    } else if (kind.startsWith("gr_") && layerOf(form) === "Edge.Cuts") {
      addPoint(outline, box.x1, box.y1);
      addPoint(outline, box.x2, box.y2);
      plot.outline = outline;
    }
  }
  return plot;
}

/**
 * The copper fills are most of a large board's text and no part of what is shown here. KiCad writes one zone from a
 * line that opens it to one that closes it; in a text laid out otherwise nothing is left out.
 */
const withoutZones = (text: string): string => text.replace(/\n(\t| {2})\(zone\b.*?\n\1\)(?=\r?\n)/gs, "");

export function boardViews(text: string): PlotView[] {
  const layers = parseSexpr(/\(layers\s*\(.*?\)\s*\)/s.exec(text)?.[0] ?? "()");
  const rank = (name: string) =>
    name === "F.Cu" ? 0 : name === "B.Cu" ? 1000 : Number(/^In(\d+)\.Cu$/.exec(name)?.[1] ?? 500);
  const copper = (layers?.items ?? [])
    .flatMap((layer) => (typeof layer === "string" ? [] : (atoms(layer)[0] ?? [])))
    .filter((name) => name.endsWith(".Cu"))
    .sort((a, b) => rank(a) - rank(b));
  return [
    { id: "top", label: "Top", layers: ["F.Cu", "F.Mask", "F.Silkscreen", "Edge.Cuts"] },
    { id: "bottom", label: "Bottom", layers: ["B.Cu", "B.Mask", "B.Silkscreen", "Edge.Cuts"] },
    ...copper.map((name) => ({ id: `cu-${name}`, label: name, layers: [name, "Edge.Cuts"] })),
    { id: "assembly", label: "Assembly (front)", layers: ["F.Fab", "F.Courtyard", "Edge.Cuts"] },
  ];
}
