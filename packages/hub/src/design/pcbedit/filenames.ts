// A board from an older KiCad calls many nets otherwise than its schematic, by which the plan and people go, until
// somebody brings it up to date. An edit works by the file's own names, so that what it writes fits what is there, and
// tells what it did by the schematic's.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { isRecord, isText } from "@gavrovesk/protocol/json";
import type { NetlistNet } from "@gavrovesk/protocol/kicad/reports";
import { schematicNames } from "../../kicad/renamed.js";
import type { LayoutRecord } from "../../layout/model.js";
import type { FileNames } from "../copper/names.js";
import type { EditJob } from "./job.js";

export function inFileNames<Job extends EditJob>(job: Job, board: BoardFile | null): Job {
  // A sync gives the file the schematic's names.
  if (!board || !job.netlist || job.ops.some(({ op }) => op === "sync")) return job;
  const names = namesInFile(board, job.netlist.nets);
  if (names.size === 0) return job;
  const { layout: plan, antennas } = job;
  const own = antennas?.map((net) => names.get(net) ?? net);
  return { ...job, layout: planInFile(plan, names), ...(own && { antennas: own }), called: { names, plan } };
}

/** The file's names of nets, by the schematic's, where these differ. */
export const namesInFile = (board: BoardFile, nets: readonly NetlistNet[]): FileNames =>
  new Map([...schematicNames(board, nets)].map(([own, drawn]) => [drawn, own]));

export function planInFile(plan: LayoutRecord, names: FileNames): LayoutRecord {
  if (names.size === 0) return plan;
  const own = (net: string) => names.get(net) ?? net;
  const withOwn = <Item extends { nets: string[] }>(item: Item) => ({ ...item, nets: item.nets.map(own) });
  return {
    ...plan,
    classes: plan.classes.map((row) => ({
      ...withOwn(row),
      pairs: row.pairs.map(([p, n]): [string, string] => [own(p), own(n)]),
    })),
    groups: plan.groups.map(withOwn),
    steps: plan.steps.map(withOwn),
  };
}

/** What an answer says in words. */
const SAID: ReadonlySet<string> = new Set([
  ...["summary", "warnings", "notes", "measured", "did", "facts"],
  ...["error", "reasons", "failed"],
]);

/** An edit's answer, with the schematic's names for those that KiCad made of pins: others may be words, too. */
export function asTold<Answer extends object>(answer: Answer, { called }: Pick<EditJob, "called">): Answer {
  if (!called) return answer;
  const drawn = new Map([...called.names].map(([drawn, own]) => [own, drawn]));
  const told = (said: unknown): unknown => {
    if (isText(said)) return said.replace(/Net-\((?:[^()]|\([^()]*\))*\)/g, (net) => drawn.get(net) ?? net);
    if (Array.isArray(said)) return said.map(told);
    return isRecord(said) ? Object.fromEntries(Object.entries(said).map(([key, value]) => [key, told(value)])) : said;
  };
  const all = Object.entries(answer).map(([key, value]) => [key, SAID.has(key) ? told(value) : value]);
  return Object.fromEntries(all) as Answer;
}
