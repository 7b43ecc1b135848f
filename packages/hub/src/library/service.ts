// The parts library: decides what is indexed and when, and answers what the person and the agents ask about parts.

import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { splitId } from "@gavrovesk/protocol/kicad/libid";
import type { Netlist, NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { placeOfPart } from "@gavrovesk/protocol/partvalue";
import type { LibraryProblem, LibrarySearch, PartHealth, UsedPreview } from "@gavrovesk/protocol/wire/library";
import { kicadRecentProjects } from "../desktop.js";
import { readFile, scratchRm } from "../files.js";
import type { IsSourced } from "../hub/services.js";
import { kicadDocuments } from "../kicad/folders.js";
import type { PartInspector } from "../kicad/inspect.js";
import { type Kicad, keyOf } from "../kicad/register.js";
import { relativeIn } from "../paths.js";
import type { BoardPlace } from "../threads/boardthread.js";
import { partsWithBody } from "./bodies.js";
import { partsHealth } from "./health.js";
import type { IsWanted } from "./index/search.js";
import { LibraryIndex } from "./index.js";
import { modelState } from "./models.js";
import { designLibraries, kicadVariables, type LibTableEntry, libraryFolder, readLibTables } from "./tables.js";
import { partKey } from "./used.js";

export interface LibraryServiceOptions {
  /** The hub's home; without one the index lasts as long as the service. */
  home: string | null;
  /** Asked at each use: KiCad may be installed while the hub runs. */
  kicad(): Promise<Kicad | null>;
  /** The root folders of the hub's projects. */
  projects(): string[];
  inspector(): Promise<PartInspector>;
  /** "projects" leaves out KiCad's global tables, and the boards that the hub does not hold. */
  scope?: "machine" | "projects";
  /** Globs of project folders whose parts are not offered. */
  usedExclude?: readonly string[];
}

const STALE_MS = 5 * 60_000;

const byMpn: IsSourced = (_ref, has) => has("MPN");

export class LibraryService {
  readonly index: LibraryIndex;
  readonly #options: LibraryServiceOptions;
  readonly #wholeMachine: boolean;
  readonly #folder: string;
  /** When the last refresh ended, and which KiCad and projects it was for. */
  #refreshed: { at: number; of: string } | null = null;
  #saves = 0;
  #refreshing: Promise<void> | null = null;

  constructor(options: LibraryServiceOptions) {
    this.#options = options;
    this.#wholeMachine = options.scope !== "projects";
    this.#folder = options.home ?? mkdtempSync(join(tmpdir(), "gavrovesk-library-"));
    const exclude = options.usedExclude ?? process.env.GAVROVESK_USED_EXCLUDE?.split(",") ?? [];
    this.index = new LibraryIndex(join(this.#folder, "library.sqlite"), { exclude });
  }

  /** The libraries to index. */
  async libs(): Promise<LibTableEntry[]> {
    const kicad = await this.#options.kicad();
    const entries = this.#wholeMachine ? await readLibTables(kicad) : [];
    const own = async (root: string) => readLibTables(kicad, await libraryFolder(root), false);
    // a project whose tables can't be read must not keep the others' parts out; its own checks tell of them
    for (const root of this.#options.projects()) entries.push(...(await own(root).catch(() => [])));
    const key = ({ kind, path, uri, nickname }: LibTableEntry) => JSON.stringify([kind, path ?? uri, nickname]);
    return [...new Map(entries.map((entry) => [key(entry), entry])).values()];
  }

  /** Ends at once when the last refresh is recent, and was for the same KiCad and projects. All callers share one. */
  async refresh(force = false): Promise<void> {
    await (await this.#begin(force)).ended;
  }

  /** Somebody has changed a project's own library: the next search is to show it. */
  outdate(): void {
    this.#saves++;
  }

  /** Answers at once, from the index as it stands. `own` is the folder of the project that asks. */
  async search(query: string, netlist: Netlist | null, limit = 12, own: string | null = null): Promise<LibrarySearch> {
    // A failure is told in the index's progress.
    (await this.#begin()).ended.catch(() => {});
    const { index } = this;
    const named = index.searchUsed(query, limit, own);
    const keys = new Set(named.map(partKey));
    const isKnown = own === null ? undefined : await this.#knownIn(own);
    const variables = await kicadVariables(await this.#options.kicad(), own && (await libraryFolder(own)));
    const footprints = index.searchFootprints(query, limit, isKnown).map(async (hit) => {
      return { ...hit, model: await modelState(hit.models, variables) };
    });
    const described = index.searchUsedByFunction(query, limit, own).filter((hit) => !keys.has(partKey(hit)));
    return {
      inDesign: query.trim() ? partsHolding(netlist?.parts ?? [], query).slice(0, limit) : [],
      used: [...named, ...described].slice(0, limit),
      symbols: index.searchSymbols(query, limit, isKnown),
      footprints: await Promise.all(footprints),
      progress: { ...index.progress },
    };
  }

  /** Another project's libraries are indexed as well, and KiCad has none of them in this one. */
  async #knownIn(root: string): Promise<IsWanted> {
    const libraries = await readLibTables(await this.#options.kicad(), await libraryFolder(root), this.#wholeMachine);
    const paths = new Map(libraries.map(({ kind, nickname, path }) => [`${kind} ${nickname}`, path]));
    return (kind, lib, path) => {
      const own = paths.get(`${kind} ${lib}`);
      return own ? relativeIn(own, path) !== null : false;
    };
  }

  /** The libraries that can't be read: those of the design whose .kicad_pro lies in the folder, or else all. */
  async problems(folder: string | null, netlist: Netlist | null): Promise<LibraryProblem[]> {
    const kicad = await this.#options.kicad();
    const libraries = folder === null ? await this.libs() : await readLibTables(kicad, folder, this.#wholeMachine);
    const names = (kind: LibTableEntry["kind"], nickname: string) =>
      (netlist?.parts ?? []).some(
        ({ lib = "", footprint }) => splitId(kind === "symbol" ? lib : footprint)[0] === nickname,
      );
    const standIns = libraries.filter(({ scope, status }) => scope === "project" && status === "ok");
    return libraries.flatMap(({ kind, nickname, uri, status, scope }) => {
      if (status === "ok" || status === "disabled") return [];
      const replaced = standIns.some((other) => other.kind === kind && other.nickname === nickname);
      return { kind, nickname, uri, status, scope, used: !replaced && names(kind, nickname) };
    });
  }

  /**
   * `folder` is that of the design's .kicad_pro. A part whose footprint on `board` has its 3D model, in itself perhaps,
   * lacks none, whatever its library names by now.
   */
  async health(
    netlist: Netlist,
    folder: string,
    isSourced: IsSourced = byMpn,
    board: BoardPlace | null = null,
  ): Promise<PartHealth[]> {
    const kicad = await this.#options.kicad();
    const libraries = await designLibraries(folder, kicad, this.index);
    const variables = await kicadVariables(kicad, folder);
    const health = await partsHealth(netlist, libraries, variables, isSourced);
    if (!board || health.every(({ model }) => model === "ok")) return health;
    // A board that can't be read shows no models either.
    const bodied = await partsWithBody(board, variables).catch(() => new Set<string>());
    return health.map((part) => (bodied.has(part.ref) ? { ...part, model: "ok" } : part));
  }

  /** KiCad's drawing of an indexed symbol or footprint: the one that a project has, if that is given. */
  async preview(kind: string, lib: string, name: string, own: string | null = null): Promise<string | null> {
    const inspector = await this.#options.inspector();
    const isKnown = own === null ? undefined : await this.#knownIn(own);
    if (kind === "symbol") {
      const symbol = await this.index.symbol(lib, name, isKnown);
      return symbol && inspector.librarySymbolSvg([...symbol.ancestors.toReversed(), symbol.text], name);
    }
    const file = this.index.footprintPath(lib, name, isKnown);
    const text = file && (await readFile(file, "utf8").catch(() => null));
    return file && text ? inspector.footprintSvg(text, basename(file, ".kicad_mod")) : null;
  }

  /** KiCad's drawings of a part of an earlier board. */
  async usedPreview(symbolHash: string | null, fpid: string | null, libId: string | null): Promise<UsedPreview> {
    const { index } = this;
    const copy = symbolHash ? index.usedSymbol(symbolHash) : libId ? index.usedSymbolFor(libId) : null;
    const inspector = await this.#options.inspector();
    const drawFootprint = async (id: string) => {
      const [shape] = index.usedFootprints(id);
      return (
        (await this.preview("footprint", ...splitId(id))) ?? (shape ? inspector.footprintSvg(shape.text, id) : null)
      );
    };
    const [symbol, footprint] = await Promise.all([
      copy && inspector.symbolSvg(copy.text, copy.libId, 1),
      fpid ? drawFootprint(fpid) : null,
    ]);
    return { symbol, footprint };
  }

  close(): void {
    this.index.close();
    if (this.#options.home === null) rmSync(this.#folder, scratchRm());
  }

  /** Begins a refresh when one is due. `ended` is the end of the one under way. */
  async #begin(force = false): Promise<{ ended: Promise<void> }> {
    const kicad = await this.#options.kicad();
    const of = JSON.stringify([kicad && keyOf(kicad), this.#options.projects(), this.#saves, this.index.renewed]);
    if (force || this.#refreshed?.of !== of || performance.now() - this.#refreshed.at >= STALE_MS)
      this.#refreshing ??= this.#refreshNow(kicad, of).finally(() => {
        this.#refreshing = null;
      });
    return { ended: this.#refreshing ?? Promise.resolve() };
  }

  async #refreshNow(kicad: Kicad | null, of: string): Promise<void> {
    // The index says "indexing" from now on, also while the tables are read.
    const libraries = this.libs();
    await this.index.refresh(libraries);
    await libraries;
    const roots = this.#options.projects();
    if (this.#wholeMachine) {
      const recent = await kicadRecentProjects(kicad).catch(() => []);
      await this.index.refreshUsed([...roots, ...recent.map(({ root }) => root)], kicadDocuments());
    } else await this.index.refreshUsed(roots);
    this.#refreshed = { at: performance.now(), of };
  }
}

const partsHolding = (parts: readonly NetlistPart[], query: string): NetlistPart[] =>
  parts.filter(
    ({ ref, value, footprint, lib = "", fields }) =>
      placeOfPart(query, [ref, value, footprint, lib, ...Object.values(fields)]) >= 0,
  );
