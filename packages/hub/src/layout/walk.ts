// What the layout's checks and the board edits read of a project's design, or of a draft's copy of it: gathered once and
// kept until a file changes, so that KiCad is not asked twice about the same files. Nothing that can't be read fails a
// gathering; its field is null and a sentence in `problems` tells why.

import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { BoardFile } from "@gavrovesk/kicad/board";
import type { SchematicProject } from "@gavrovesk/kicad/schematic";
import type { Brief } from "@gavrovesk/protocol/brief/document";
import type { Design, Netlist } from "@gavrovesk/protocol/kicad/reports";
import { plainOrder } from "@gavrovesk/protocol/order";
import { runChecks } from "../kicad/checks.js";
import { listSchematics } from "../kicad/designs.js";
import { hashFile } from "../kicad/keep.js";
import { NetlistCache } from "../kicad/netlist.js";
import { boardClasses, pcbnewFor } from "../kicad/pcbnew.js";
import { readProject } from "../kicad/project.js";
import type { ProposedClass } from "./classify.js";
import { classProposal, type LayoutFacts } from "./context.js";
import { rule } from "./rules.js";
import { BoardText } from "./walk/board.js";
import { boardRules, copperEdgeRule, netSettings, readSchematic } from "./walk/project.js";

export { classProposal, fabOfFacts, type LayoutFacts } from "./context.js";
export {
  boardMajor,
  boardRules,
  copperEdgeRule,
  type NetSettings,
  netSettings,
  type ProjectClass,
  readSchematic,
} from "./walk/project.js";

export interface WalkDeps {
  /** Fails with a sentence when the folder holds no design. */
  design(projectId: string): Promise<{ root: string; design: Design }>;
  /** The hub's own kicad-cli. */
  cli(): string | null;
  /** From the hub's own cache. */
  netlist(root: string, sch: string): Promise<Netlist>;
  /** The product's own KiCad settings. */
  configHome: string;
}

export interface WalkFacts {
  board: string | null;
  /** The major version of the board's KiCad. */
  kicad: string | null;
  /** Whether the board's format can be written. */
  writable: boolean;
  /** Worked out when first asked for. */
  readonly proposal: ProposedClass[];
  kicadClasses: Record<string, string>;
  defaultWidth: number;
  /** What the netlist and the board name; null without a netlist. */
  readonly names: { nets: Set<string>; refs: Set<string> } | null;
}

/** The KiCad versions whose boards are written. */
const WRITES = rule("LW-004").params.writes;

/** A parsed board takes several times the size of its file. */
const BOARDS_KEPT = 4;
const CLASSES_KEPT = 50;

type Classes = Map<string, string[]> | null;

export class Walk {
  readonly #deps: WalkDeps;
  /** By project, then by folder. */
  readonly #facts = new Map<string, Map<string, { key: string; facts: Promise<LayoutFacts> }>>();
  /** The board files read last, by their paths. */
  readonly #boards = new Map<string, BoardText>();
  readonly #classes = new Map<string, Promise<Classes>>();
  readonly #netlists = new Map<string, NetlistCache>();

  constructor(deps: WalkDeps) {
    this.#deps = deps;
  }

  /** The board as it is on disk; `root` is the project's folder unless given. */
  async boardOf(projectId: string, root?: string): Promise<{ design: Design; board: BoardFile }> {
    const found = await this.#deps.design(projectId);
    const { pcb } = found.design;
    if (pcb === null) throw new Error("No board in this project yet.");
    const text = await this.#boardText(root ?? found.root, pcb);
    try {
      return { design: found.design, board: text.board };
    } catch (error) {
      throw new Error(unreadable(pcb, error));
    }
  }

  async facts(projectId: string, root?: string): Promise<LayoutFacts> {
    const found = await this.#deps.design(projectId);
    const folder = root ?? found.root;
    const key = await inputsOf(folder, found.design);
    let kept = this.#facts.get(projectId);
    if (!kept) this.#facts.set(projectId, (kept = new Map()));
    const known = kept.get(folder);
    if (known?.key === key) return known.facts;
    const entry = { key, facts: this.gather(folder, found.design) };
    kept.set(folder, entry);
    entry.facts.catch(() => {
      if (kept.get(folder) === entry) kept.delete(folder);
    });
    return entry.facts;
  }

  async walkFacts(projectId: string, root?: string, deltaT = 20): Promise<WalkFacts> {
    const facts = await this.facts(projectId, root);
    const { design, major, kicadClasses, defaults } = facts;
    let proposal: ProposedClass[] | undefined;
    return {
      board: design.pcb,
      kicad: major === null ? null : String(major),
      writable: major === null || WRITES.includes(major),
      kicadClasses: Object.fromEntries([...(kicadClasses ?? [])].map(([net, names]) => [net, names.join(",")])),
      defaultWidth: defaults.width,
      get proposal() {
        proposal ??= classProposal(facts, { settings: { deltaT } });
        return proposal;
      },
      get names() {
        const { netlist, board } = facts;
        if (!netlist) return null;
        const placed = board?.footprints() ?? [];
        return {
          nets: new Set(netlist.nets.map(({ name }) => name)),
          refs: new Set([...netlist.parts, ...placed.map(({ reference: ref }) => ({ ref }))].map(({ ref }) => ref)),
        };
      },
    };
  }

  /** Drops every kept reading of the project; called after the hub wrote its files itself. */
  forget(projectId: string): void {
    this.#facts.delete(projectId);
  }

  /** The facts of a folder, read afresh. */
  async gather(root: string, design: Design, brief: Brief | null = null): Promise<LayoutFacts> {
    const { pro, pcb, sch } = design;
    const problems: string[] = [];
    const noting = (error: unknown) => {
      problems.push((error as Error).message);
      return null;
    };

    let text = pcb === null ? null : await this.#boardText(root, pcb).catch(() => null);
    const boardSha = text?.sha ?? null;
    const look = await text?.look().catch((error: unknown) => {
      problems.push(unreadable(pcb!, error));
      text = null;
    });
    const major = look?.major ?? null;

    const cli = await this.cliFor(major);
    if (cli === null) problems.push("kicad-cli is not available: ERC, DRC, parity and the netlist need it.");

    const project = await readProject(root, pro);
    const settings = netSettings(project);
    const [netlist, checks, resolved, sheets] = await Promise.all([
      cli === null || sch === null ? null : this.netlistFor(cli, root, sch).catch(noting),
      cli === null ? null : runChecks(root, design, cli).catch(noting),
      look && pcb !== null
        ? this.classesFor(root, pcb, look, typeof project === "object" ? JSON.stringify(project) : "")
        : null,
      sheetTexts(root, design),
    ]);

    const length = (key: string) => {
      const value = settings.classes.find(({ name }) => name === "Default")?.[key];
      return typeof value === "number" ? value : 0.2;
    };
    let schematic: SchematicProject | null | undefined;
    return {
      ...settings,
      root,
      design,
      cli,
      netlist,
      get board() {
        return text?.board ?? null;
      },
      boardSha,
      major,
      defaults: { width: length("track_width"), clearance: length("clearance") },
      copperEdge: copperEdgeRule(project),
      boardRules: boardRules(project),
      get schematic() {
        if (schematic === undefined) schematic = sheets && readSchematic(design, sheets);
        return schematic;
      },
      kicadClasses: resolved ?? (netlist && netlistClasses(netlist)),
      classSource: resolved ? "pcbnew" : netlist && "netlist",
      checks,
      health: null,
      brief,
      problems,
    };
  }

  /** The kicad-cli of a board's own KiCad version, else the hub's. */
  async cliFor(major: number | null): Promise<string | null> {
    const own = major === null ? null : await pcbnewFor(major);
    return own !== null && own.major === major ? own.cli : this.#deps.cli();
  }

  /** Each net's classes as KiCad resolves them; parts may move and copper change without asking KiCad again. */
  async classesFor(
    root: string,
    pcb: string,
    board: { major: number; nets: string },
    project: string,
  ): Promise<Classes> {
    const key = createHash("sha256").update([board.major, project, board.nets].join("\0")).digest("hex");
    const known = this.#classes.get(key);
    if (known) return known;
    const read = boardClasses(root, pcb, board.major, this.#deps.configHome).catch(() => null);
    if (this.#classes.size >= CLASSES_KEPT) this.#classes.clear();
    this.#classes.set(key, read);
    const classes = await read;
    if (classes === null && this.#classes.get(key) === read) this.#classes.delete(key);
    return classes;
  }

  /** The same for a design's board as it is, without waiting for KiCad's checks. */
  async classesOf(root: string, { pro, pcb }: Design): Promise<Classes> {
    if (pcb === null) return null;
    const [look, project] = await Promise.all([(await this.#boardText(root, pcb)).look(), readProject(root, pro)]);
    return this.classesFor(root, pcb, look, typeof project === "object" ? JSON.stringify(project) : "");
  }

  netlistFor(cli: string, root: string, sch: string): Promise<Netlist> {
    if (cli === this.#deps.cli()) return this.#deps.netlist(root, sch);
    let cache = this.#netlists.get(cli);
    if (!cache) this.#netlists.set(cli, (cache = new NetlistCache(cli)));
    return cache.get(root, sch);
  }

  async #boardText(root: string, pcb: string): Promise<BoardText> {
    const path = join(root, pcb);
    const text = await BoardText.read(root, pcb, this.#boards.get(path));
    this.#boards.delete(path);
    this.#boards.set(path, text);
    for (const oldest of this.#boards.keys()) {
      if (this.#boards.size <= BOARDS_KEPT) break;
      this.#boards.delete(oldest);
    }
    return text;
  }
}

const unreadable = (pcb: string, error: unknown) => `${pcb} could not be read: ${(error as Error).message}`;

/** Changes with every file that a gathering reads. */
async function inputsOf(root: string, design: Design): Promise<string> {
  const { pro, pcb, sch } = design;
  const files = new Set([pro, pro.replace(/\.kicad_pro$/, ".kicad_dru"), ".gavrovesk/fab.json"]);
  if (pcb !== null) files.add(pcb);
  if (sch !== null) for (const sheet of await listSchematics(root, design).catch(() => [sch])) files.add(sheet);
  const hashes = [...files].sort(plainOrder).map(async (file) => {
    const hash = createHash("sha256");
    // a file that can't be read counts as an empty one
    await hashFile(hash, join(root, file)).catch(() => {});
    return `${file}:${hash.digest("hex")}`;
  });
  return (await Promise.all(hashes)).join("|");
}

async function sheetTexts(root: string, design: Design): Promise<Map<string, string> | null> {
  if (design.sch === null) return null;
  try {
    const files = await listSchematics(root, design);
    return new Map(
      await Promise.all(files.map(async (file) => [file, await readFile(join(root, file), "utf8")] as const)),
    );
  } catch {
    return null;
  }
}

const netlistClasses = ({ nets }: Netlist): Map<string, string[]> =>
  new Map(
    nets.map(({ name, netClass }) => [
      name,
      netClass
        ? netClass
            .split(",")
            .map((each) => each.trim())
            .filter((each) => each !== "")
        : ["Default"],
    ]),
  );
