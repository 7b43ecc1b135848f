// What runs in the walk's thread. It keeps the board and the facts that it was last asked about, and has the hub send
// others only when a question is about them.

import { fromPieces } from "../../threads.js";
import type { ProposedClass } from "../classify.js";
import { classProposal, type LayoutFacts } from "../context.js";
import type { LayoutRecord } from "../model.js";
import { SOLVED, takeSolved } from "../solve.js";
import { BoardText } from "./board.js";
import { factsOf, type Gathering, type PlainFacts } from "./facts.js";

/** An exported function that is asked in the thread; its further arguments and its answer are plain data. */
export type Study<Args extends unknown[], Answer> = (
  facts: LayoutFacts,
  layout: LayoutRecord,
  proposal: readonly ProposedClass[],
  ...args: Args
) => Answer;

export interface Question {
  module: string;
  name: string;
  args: unknown[];
  /** The field solves that the hub knows of. */
  solved: Solves;
}

type Solves = [input: string, ohms: number | null][];

export interface Answered {
  answer: unknown;
  solved: Solves;
}

/** Asked only for what the thread does not have yet. */
export interface Sender {
  board(): Promise<Uint8Array>;
  /** With the long lists of KiCad's reports left empty: they come in pieces. */
  plain(): Promise<PlainFacts>;
  piece(list: "parts" | "nets" | "findings", number: number): Promise<string | null>;
  sheets(): Promise<Gathering["sheets"]>;
}

type BoardName = Pick<BoardText, "file" | "sha">;

let text: BoardText | null = null;
let kept: { id: number; facts: LayoutFacts; proposals: Map<number, ProposedClass[]> } | null = null;

export async function study(
  about: { id: number; board: BoardName | null; layout: LayoutRecord },
  send: Sender,
  question: Question,
): Promise<Answered> {
  const { id, board, layout } = about;
  if (kept?.id !== id) {
    kept = null;
    const gathering = {
      text: board && (await textOf(board, send)),
      plain: await plainOf(send),
      sheets: await send.sheets(),
    };
    kept = { id, facts: factsOf(gathering), proposals: new Map() };
  }
  const { facts, proposals } = kept;
  const { deltaT } = layout.settings;
  if (!proposals.has(deltaT)) proposals.set(deltaT, classProposal(facts, layout));
  return answer(question, facts, layout, proposals.get(deltaT));
}

export const studyBoard = async (board: BoardName, send: Pick<Sender, "board">, question: Question) =>
  answer(question, (await textOf(board, send)).board);

async function plainOf(send: Sender): Promise<PlainFacts> {
  const { netlist, checks, ...plain } = await send.plain();
  const list = <Item>(name: Parameters<Sender["piece"]>[0]) => fromPieces<Item>((number) => send.piece(name, number));
  return {
    ...plain,
    netlist: netlist && { parts: await list("parts"), nets: await list("nets") },
    checks: checks && { ...checks, findings: await list("findings") },
  };
}

async function textOf({ file, sha }: BoardName, send: Pick<Sender, "board">): Promise<BoardText> {
  if (text?.file === file && text.sha === sha) return text;
  // The old board goes before the new one comes: either may take a gigabyte.
  text = kept = null;
  text = new BoardText(file, await send.board(), sha);
  return text;
}

async function answer({ module, name, args, solved }: Question, ...first: unknown[]): Promise<Answered> {
  takeSolved(solved);
  return { answer: await (await import(module))[name](...first, ...args), solved: [...SOLVED] };
}
