// What the layout's checks and the board edits read of a project's design, or of a draft's copy of it: gathered once
// and kept until a file changes, so that KiCad is not asked twice about the same files. Nothing that can't be read
// fails a gathering; its field is null and a sentence in `problems` tells why.

import { dirname, join } from "node:path";
import type { BoardFile } from "@gavrovesk/kicad/board";
import type { Brief } from "@gavrovesk/protocol/brief/document";
import type { Design, Netlist } from "@gavrovesk/protocol/kicad/reports";
import { plainOrder } from "@gavrovesk/protocol/order";
import { messageOf } from "@gavrovesk/protocol/text";
import type { Fab } from "../fab/registry.js";
import { knownHash, readFile, sha256 } from "../files.js";
import { librariesSha, runChecks } from "../kicad/checks.js";
import { allSchematics } from "../kicad/designs.js";
import { boardClasses } from "../kicad/pcbnew.js";
import { customRules, projectVars, readProject, rulesFile } from "../kicad/project.js";
import { type Kicad, keyOf, majorOf } from "../kicad/register.js";
import { remember } from "../remember.js";
import type { BoardPlace, BoardQuestion } from "../threads/boardthread.js";
import type { LayoutFacts } from "./context.js";
import type { PartAtPin, PlacedPart } from "./reasoned.js";
import { BoardText } from "./walk/board.js";
import { shared } from "./walk/bytes.js";
import type { Gathering } from "./walk/facts.js";
import { type BoardFormat, boardRules, copperEdgeRule, formatOf, netSettings } from "./walk/project.js";
import { type Measure, Survey, WalkThread } from "./walk/survey.js";

export type { LayoutFacts } from "./context.js";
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
  /** The KiCad in use, and the one whose Python reads boards of a major version. */
  kicad(): Promise<Kicad | null>;
  kicadFor(major: number): Promise<Kicad | null>;
  /** As that KiCad exports it. */
  netlist(root: string, sch: string, kicad: Kicad): Promise<Netlist>;
  /** What fails of these five counts as not known. */
  health?(netlist: Netlist, projectDir: string): Promise<LayoutFacts["health"]>;
  brief?(projectId: string): Promise<Brief>;
  watts?(projectId: string): Promise<ReadonlyMap<string, number>>;
  fab?(projectId: string): Promise<Fab | undefined>;
  reasoned?(projectId: string): readonly PlacedPart[];
  atPins?(projectId: string): readonly PartAtPin[];
  measure?: Measure;
  /** The product's own KiCad settings. */
  configHome: string;
}

/** A parsed board takes several times the size of its file. */
const BOARDS_KEPT = 4;
const FAB_PATH = ".gavrovesk/fab.json";
const CLASSES_KEPT = 50;
/** KiCad's checks may fail for a reason that passes, such as a busy machine. */
const FAILED_KEPT_MS = 60_000;

type Classes = Map<string, string[]> | null;

interface Kept {
  key: string;
  survey: Promise<Survey>;
  failedAt?: number;
  /** Once they stand. */
  facts: LayoutFacts | null;
}

export class Walk {
  readonly #deps: WalkDeps;
  /** By project, then by folder. */
  readonly #facts = new Map<string, Map<string, Kept>>();
  readonly #thread = new WalkThread();
  /** The board files read last, by their paths. */
  readonly #boards = new Map<string, BoardText>();
  readonly #classes = new Map<string, Promise<Classes>>();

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
    return (await this.#survey(projectId, root, false)).facts;
  }

  /** Each call hashes the design's files, so whoever has several questions asks one survey. */
  survey(projectId: string, root?: string): Promise<Survey> {
    return this.#survey(projectId, root, true);
  }

  async #survey(projectId: string, root: string | undefined, isAsked: boolean): Promise<Survey> {
    const found = await this.#deps.design(projectId);
    const folder = root ?? found.root;
    const [inputs, brief = null, watts = new Map<string, number>()] = await Promise.all([
      this.#deps.kicad().then((kicad) => inputsOf(folder, found.design, found.root, kicad)),
      this.#deps.brief?.(projectId).catch(() => null),
      this.#deps.watts?.(projectId).catch(() => undefined),
    ]);
    const key = `${inputs}|brief:${brief?.rev ?? 0}|watts:${[...watts].join()}`;
    let kept = this.#facts.get(projectId);
    if (!kept) this.#facts.set(projectId, (kept = new Map()));
    const known = kept.get(folder);
    // The computer's clock may have been set back since.
    const isOver = known?.failedAt && Math.abs(Date.now() - known.failedAt) >= FAILED_KEPT_MS;
    if (known?.key === key && !isOver && (await this.#sameKicad(known))) return known.survey;
    const survey = this.#gather(projectId, folder, found.design, { brief, watts }, isAsked).then(
      (all) => new Survey(all, this.#thread, this.#deps.measure),
    );
    const entry: Kept = { key, survey, facts: null };
    kept.set(folder, entry);
    survey.then(
      ({ facts }) => {
        const { kicad, checks } = facts;
        entry.facts = facts;
        if (kicad !== null && (!checks || checks.problems.length > 0)) entry.failedAt = Date.now();
      },
      () => kept.get(folder) === entry && kept.delete(folder),
    );
    return survey;
  }

  /** The format of the project's board, for which nothing is gathered. */
  async format(projectId: string): Promise<BoardFormat> {
    const { root, design } = await this.#deps.design(projectId);
    return formatOf(design.pcb === null ? null : (await (await this.#boardText(root, design.pcb)).look()).major);
  }

  /** Calls an exported function of a module in the walk's thread, with a board as it is on disk. */
  async askBoard<Args extends unknown[], Answer>(
    { root, file }: BoardPlace,
    module: string,
    question: BoardQuestion<Args, Answer>,
    args: NoInfer<Args>,
  ): Promise<Awaited<Answer>> {
    return this.#thread.askBoard(await this.#boardText(root, file), module, question, args);
  }

  close(): void {
    this.#thread.close();
  }

  /** Drops every kept reading of the project; called after the hub wrote its files itself. */
  forget(projectId: string): void {
    this.#facts.delete(projectId);
  }

  async #gather(
    projectId: string,
    root: string,
    design: Design,
    documents: Required<Pick<LayoutFacts, "brief" | "watts">>,
    isAsked: boolean,
  ): Promise<Gathering> {
    const { pro, pcb, sch } = design;
    const problems: string[] = [];
    const noting = (error: unknown) => {
      problems.push(messageOf(error));
      return null;
    };

    const unread = (error: unknown) => {
      problems.push(unreadable(pcb!, error));
      return null;
    };

    let text = pcb === null ? null : await this.#boardText(root, pcb).catch(unread);
    const boardSha = text?.sha ?? null;
    const look = await text?.look().catch((error: unknown) => (text = unread(error)));
    const major = look?.major ?? null;

    const kicad = await this.kicadFor(major);
    if (kicad === null) problems.push("kicad-cli is not available: ERC, DRC, parity and the netlist need it.");

    const project = await readProject(root, pro);
    const settings = netSettings(project);
    const exported = kicad === null || sch === null ? null : this.#deps.netlist(root, sch, kicad).catch(noting);
    const gathered = Promise.all([
      exported,
      exported?.then((read) => read && this.#deps.health?.(read, dirname(join(root, pro)))).catch(() => null),
      this.#deps.fab?.(projectId).catch(() => undefined),
      kicad === null ? null : runChecks(root, design, kicad, { partly: true }).catch(noting),
      look && pcb !== null
        ? this.classesFor(root, pcb, look, typeof project === "object" ? JSON.stringify(project) : "")
        : null,
      sheetFiles(root, design).catch(noting),
    ]);
    // It gets ready while KiCad runs.
    if (isAsked) this.#thread.start();
    const [netlist, health = null, fab, checks, resolved, sheets] = await gathered;

    const length = (key: string) => {
      const value = settings.classes.find(({ name }) => name === "Default")?.[key];
      return typeof value === "number" ? value : 0.2;
    };
    const plain: Gathering["plain"] = {
      ...settings,
      variables: projectVars(project, pro),
      root,
      design,
      kicad,
      netlist,
      boardSha,
      major,
      defaults: { width: length("track_width"), clearance: length("clearance") },
      copperEdge: copperEdgeRule(project),
      boardRules: boardRules(project),
      hasSpacingRules: /\(constraint\s+(?:physical_)?(?:clearance|creepage)\b/.test(await customRules(root, pro)),
      kicadClasses: resolved ?? (netlist && netlistClasses(netlist)),
      classSource: resolved ? "pcbnew" : netlist && "netlist",
      checks,
      health,
      ...(fab && { fab }),
      ...documents,
      reasoned: this.#deps.reasoned?.(projectId) ?? [],
      atPins: this.#deps.atPins?.(projectId) ?? [],
      problems,
    };
    return { plain, text, sheets };
  }

  /** The KiCad of a board's own version, else the one in use. */
  async kicadFor(major: number | null): Promise<Kicad | null> {
    const own = major === null ? null : await this.#deps.kicadFor(major);
    return own !== null && majorOf(own) === major ? own : this.#deps.kicad();
  }

  /** The KiCad that checks a project whose layout is read. */
  async kicadOf(projectId: string): Promise<Kicad | null> {
    const { kicad: major } = await this.format(projectId);
    return this.kicadFor(major === null ? null : Number(major));
  }

  async #sameKicad({ facts }: Kept): Promise<boolean> {
    if (!facts) return true;
    const now = await this.kicadFor(facts.major);
    return (now && keyOf(now)) === (facts.kicad && keyOf(facts.kicad));
  }

  /** Each net's classes as KiCad resolves them; parts may move and copper change without asking KiCad again. */
  async classesFor(
    root: string,
    pcb: string,
    board: { major: number; nets: string },
    project: string,
  ): Promise<Classes> {
    const kicad = await this.#deps.kicadFor(board.major);
    if (!kicad) return null;
    const key = sha256([keyOf(kicad), project, board.nets].join("\0"));
    const known = this.#classes.get(key);
    if (known) return known;
    const read = boardClasses(kicad, root, pcb, this.#deps.configHome).catch(() => null);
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

  /** Null for a net that no board has, and undefined where KiCad can't tell. It may have to load the board first. */
  async classOnBoard(root: string, design: Design, net: string): Promise<string | null | undefined> {
    if (design.pcb === null) return null;
    const classes = await this.classesOf(root, design).catch(() => null);
    if (!classes) return undefined;
    // KiCad ends the list of what a net has with the class that all have.
    return (
      classes
        .get(net)
        ?.join(",")
        .replace(/,Default$/, "") ?? null
    );
  }

  async #boardText(root: string, pcb: string): Promise<BoardText> {
    const path = join(root, pcb);
    const text = await BoardText.read(root, pcb, this.#boards.get(path));
    remember(this.#boards, path, text, BOARDS_KEPT);
    return text;
  }
}

const unreadable = (pcb: string, error: unknown) => `${pcb} could not be read: ${messageOf(error)}`;

/**
 * Changes with every file that a gathering reads, and with the libraries that KiCad's checks read. A draft has the fab
 * of its project, whose folder is `home`.
 */
async function inputsOf(root: string, design: Design, home: string, kicad: Kicad | null): Promise<string> {
  const { pro, pcb, sch } = design;
  const files = new Set([pro, rulesFile(pro), FAB_PATH]);
  if (pcb !== null) files.add(pcb);
  if (sch !== null) for (const sheet of await allSchematics(root, design).catch(() => [sch])) files.add(sheet);
  const hashes = [...files].sort(plainOrder).map(async (file) => {
    const hash = await knownHash(join(file === FAB_PATH ? home : root, file)).catch(() => "");
    return `${file}:${hash}`;
  });
  const libraries = kicad && librariesSha(root, design, kicad);
  return (await Promise.all([...hashes, libraries])).join("|");
}

async function sheetFiles(root: string, design: Design): Promise<Gathering["sheets"]> {
  if (design.sch === null) return null;
  const sheets = new Map<string, Uint8Array>();
  for (const file of await allSchematics(root, design))
    sheets.set(file, await shared(await readFile(join(root, file))));
  return sheets;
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
