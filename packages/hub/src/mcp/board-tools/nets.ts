// The nets that an agent names to a tool that works on the board as it is saved, which knows
// them by their full names only.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { severalNets } from "@gavrovesk/protocol/kicad/nets";
import { netsForThreads } from "../../hub/services.js";
import { nameNow } from "../../kicad/renamed.js";
import { type BoardPlace, boardThread } from "../../threads/boardthread.js";
import { kicadsName, netsMeant, projectOf } from "../design.js";
import type { ToolContext } from "../registry.js";
import { netsOf } from "./answers.js";

/**
 * In the same order. A net that the board lacks stays as it is written: a kept result may be of one that has gone
 * since.
 */
export async function boardNets(chat: ToolContext, written: readonly string[]): Promise<string[]> {
  const { projectId } = projectOf(chat);
  const design = written.length > 0 ? await chat.hub.designOrNull(projectId) : null;
  const file = design?.design.pcb;
  if (!file) return [...written];
  const found = await boardThread.ask(await placeOf(chat, file), import.meta.url, fullNames, [written]);
  return Promise.all(written.map(async (name, i) => found[i] ?? (await kicadsName(chat, name)) ?? name));
}

/** Those of some nets that the board lacks, as it does a mistyped one. */
export async function lackingNets(chat: ToolContext, nets: readonly string[]): Promise<string[]> {
  const { projectId } = projectOf(chat);
  const file = (await chat.hub.designOrNull(projectId))?.design.pcb;
  const found = file ? await boardThread.ask(await placeOf(chat, file), import.meta.url, fullNames, [nets]) : nets;
  return nets.filter((_, i) => !found[i]);
}

async function placeOf(chat: ToolContext, file: string): Promise<BoardPlace> {
  const { projectId, liveRoot } = projectOf(chat);
  return { root: liveRoot, file, nets: await netsForThreads(chat.hub, projectId, liveRoot) };
}

/** Null for one that the board lacks. */
export const fullNames = (board: BoardFile, written: readonly string[]): (string | null)[] =>
  written.map((name) => {
    const found = netsMeant(netsOf(board), nameNow(board, name));
    if (found.length > 1) throw new Error(severalNets(name, found));
    return found[0]?.name ?? null;
  });

/** The input of a tool that takes one net at most. */
export async function withBoardNet<Input extends { net?: string | null | undefined }>(
  chat: ToolContext,
  input: Input,
): Promise<Input> {
  const [net] = input.net ? await boardNets(chat, [input.net]) : [];
  return net === undefined ? input : { ...input, net };
}
