// One gathering of a design's facts, and what is worked out from it. Rules parse boards and solve fields, so every
// question is answered in the walk's thread; the hub keeps the answers for as long as the design and the plan stay.

import type { PhaseId } from "@gavrovesk/protocol/layout";
import type { EdgePartBox, LayoutOverlays, PhaseCheck } from "@gavrovesk/protocol/layout/status";
import type { ImpedanceReport } from "@gavrovesk/protocol/wire/impedance";
import { sha256 } from "../../files.js";
import type { BoardQuestion } from "../../threads/boardthread.js";
import { askHub, KeptThread, named, pieceOf } from "../../threads.js";
import { within } from "../../within.js";
import type { ProposedClass } from "../classify.js";
import type { LayoutFacts } from "../context.js";
import type { FootprintPlace } from "../edges.js";
import type { Floorplan } from "../floorplan.js";
import { emptyLayout, type LayoutRecord } from "../model.js";
import type { EdgeReading, LayoutOpsContext } from "../ops.js";
import { BoardText } from "./board.js";
import { shaOf, shared } from "./bytes.js";
import { factsOf, type Gathering } from "./facts.js";
import type { BoardFormat } from "./project.js";
import type * as studies from "./studies.js";
import type * as thread from "./thread.js";
import type { Answered, Question, Study } from "./thread.js";

/** What the plan's operations and its status need of the design. */
export interface WalkFacts extends BoardFormat {
  board: string | null;
  /** For a rise of 20 °C. */
  proposal: ProposedClass[];
  kicadClasses: Record<string, string>;
  /** The names of the project's net classes. */
  kicadNames: ReadonlySet<string>;
  /** The track widths of those that have one, in mm. */
  classWidths: ReadonlyMap<string, number>;
  /** What the classes of the ground nets keep from other copper, in mm. */
  groundClearances: ReadonlyMap<string, number>;
  clearances: NonNullable<LayoutOpsContext["clearances"]>;
  least: NonNullable<LayoutOpsContext["least"]>;
  defaultWidth: number;
  edges: EdgePartBox[];
  edgeReadings: ReadonlyMap<string, EdgeReading>;
  places: ReadonlyMap<string, FootprintPlace>;
  /** What the netlist and the board name; null without a netlist. */
  names: Required<NonNullable<LayoutOpsContext["names"]>> | null;
}

const THREAD = import.meta.resolve("./thread.js");
const STUDIES = import.meta.resolve("./studies.js");

const CALL = {
  limit: { ms: 600_000, late: "The layout's checks took longer than ten minutes, so they were stopped." },
  silent: "The thread that checks the layout ended",
};

export class WalkThread {
  readonly #thread = new KeptThread();

  /** While a design's facts are gathered for a question. */
  start(): void {
    this.#thread.start(THREAD, STUDIES);
  }

  ask(id: number, { plain, text, sheets }: Gathering, layout: LayoutRecord, asked: Asked): Promise<unknown> {
    const about = { id, board: text && { file: text.file, sha: text.sha }, layout };
    const { netlist, checks } = plain;
    const lists = { parts: netlist?.parts, nets: netlist?.nets, findings: checks?.findings };
    const send = askHub({
      board: async () => text!.data,
      plain: async () => ({
        ...plain,
        netlist: netlist && { parts: [], nets: [] },
        checks: checks && { ...checks, findings: [] },
      }),
      piece: async (list: keyof typeof lists, number: number) => pieceOf(lists[list] ?? [], number),
      sheets: async () => sheets,
    });
    return withSolves(asked, (question) =>
      this.#thread.call(THREAD, named<typeof thread.study>("study"), [about, send, question], CALL),
    );
  }

  /** A question about the board alone, for which KiCad is not run. */
  askBoard<Args extends unknown[], Answer>(
    { file, sha, data }: BoardText,
    module: string,
    { name }: BoardQuestion<Args, Answer>,
    args: NoInfer<Args>,
  ): Promise<Awaited<Answer>> {
    const send = askHub({ board: async () => data });
    return withSolves({ module, name, args }, (question) =>
      this.#thread.call(THREAD, named<typeof thread.studyBoard>("studyBoard"), [{ file, sha }, send, question], CALL),
    ) as Promise<Awaited<Answer>>;
  }

  close(): void {
    this.#thread.close();
  }
}

type Asked = Omit<Question, "solved">;

/** Board edits check the same lines in threads of their own, so the hub holds what any of them has solved. */
async function withSolves(asked: Asked, call: (question: Question) => Promise<Answered>): Promise<unknown> {
  const { SOLVED, takeSolved } = await import("../solve.js");
  const { answer, solved } = await call({ ...asked, solved: [...SOLVED] });
  takeSolved(solved);
  return answer;
}

/** The impedance check of the plan's controlled lines. */
export type Measure = (survey: Survey, layout: LayoutRecord) => Promise<ImpedanceReport>;

let surveys = 0;

export class Survey {
  /** On the hub's loop, leave its `board` and `schematic` alone: parse them in a question. */
  readonly facts: LayoutFacts;
  readonly #id = ++surveys;
  readonly #gathering: Gathering;
  readonly #thread: WalkThread;
  readonly #measure: Measure | undefined;
  /** The latest answer to each question, with what it was worked out from. */
  readonly #answers = new Map<string, { from: string; answer: Promise<unknown> }>();

  constructor(gathering: Gathering, thread: WalkThread, measure?: Measure) {
    this.#measure = measure;
    this.facts = factsOf(gathering);
    this.#gathering = gathering;
    this.#thread = thread;
  }

  /** The same design with the board as KiCad's editor holds it. */
  async withBoard(text: string): Promise<Survey> {
    const data = await shared(Buffer.from(text));
    const board = new BoardText(this.facts.design.pcb!, data, await shaOf(data));
    return new Survey({ ...this.#gathering, text: board }, this.#thread, this.#measure);
  }

  walkFacts(): Promise<WalkFacts> {
    return this.#kept("walkFacts", "", () =>
      this.ask(STUDIES, named<typeof studies.walkFacts>("walkFacts"), emptyLayout(), []),
    );
  }

  /** Before waivers. The review waits for the impedance check so long, in ms, and then does without it. */
  async check(phase: PhaseId, layout: LayoutRecord, solvesMs: number): Promise<PhaseCheck> {
    const lines = phase === "review" ? await within(this.#measured(layout), solvesMs) : null;
    return this.#kept(phase, `${keyOf(layout)} ${lines !== null}`, () =>
      this.ask(STUDIES, named<typeof studies.check>("check"), layout, [phase, lines]),
    );
  }

  /** Hundreds of solves can take minutes. They go on when nobody waits, for a later read to find. */
  async #measured(layout: LayoutRecord): Promise<ImpedanceReport | null> {
    const measure = this.#measure;
    if (!measure || !this.#gathering.text || !layout.classes.some(({ target }) => target)) return null;
    // The review tells of a check that failed as of one that did not run.
    return this.#kept("impedance", JSON.stringify(layout.classes), () => measure(this, layout)).catch(() => null);
  }

  overlays(layout: LayoutRecord): Promise<LayoutOverlays> {
    return this.askOnce(STUDIES, named<typeof studies.overlays>("overlays"), layout, []);
  }

  floorplan(layout: LayoutRecord): Promise<Floorplan | null> {
    return this.ask(STUDIES, named<typeof studies.floorplanFor>("floorplanFor"), layout, []);
  }

  /** Calls an exported function of a module in the thread, with these facts and the classes proposed for the plan. */
  ask<Args extends unknown[], Answer>(
    module: string,
    { name }: Study<Args, Answer> | { name: string; signature?: Study<Args, Answer> },
    layout: LayoutRecord,
    args: NoInfer<Args>,
  ): Promise<Awaited<Answer>> {
    return this.#thread.ask(this.#id, this.#gathering, layout, { module, name, args }) as Promise<Awaited<Answer>>;
  }

  /** Like `ask`, but the function's latest answer stands for as long as the plan and the arguments are the same. */
  askOnce<Args extends unknown[], Answer>(
    module: string,
    study: Study<Args, Answer> | { name: string; signature?: Study<Args, Answer> },
    layout: LayoutRecord,
    args: NoInfer<Args>,
  ): Promise<Awaited<Answer>> {
    const from = `${keyOf(layout)} ${JSON.stringify(args)}`;
    return this.#kept(`${module} ${study.name}`, from, () => this.ask(module, study, layout, args));
  }

  #kept<T>(question: string, from: string, work: () => Promise<T>): Promise<T> {
    const known = this.#answers.get(question);
    if (known?.from === from) return known.answer as Promise<T>;
    const entry = { from, answer: work() };
    this.#answers.set(question, entry);
    entry.answer.catch(() => this.#answers.get(question) === entry && this.#answers.delete(question));
    return entry.answer;
  }
}

const keys = new WeakMap<LayoutRecord, string>();

/** Not the revision: a file that was just edited by hand still has the old one. */
function keyOf(layout: LayoutRecord): string {
  if (!keys.has(layout)) keys.set(layout, sha256(JSON.stringify(layout)));
  return keys.get(layout)!;
}
