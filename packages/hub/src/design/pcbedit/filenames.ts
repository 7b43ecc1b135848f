// A board from an older KiCad calls many nets otherwise than its schematic, by which the plan and people go, until
// somebody brings it up to date. An edit works by the file's own names, so that what it writes fits what is there.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { schematicNames } from "../../kicad/renamed.js";
import type { EditJob } from "./job.js";

export function inFileNames<Job extends EditJob>(job: Job, board: BoardFile | null): Job {
  // A sync gives the file the schematic's names.
  if (!board || !job.netlist || job.ops.some(({ op }) => op === "sync")) return job;
  const names = new Map([...schematicNames(board, job.netlist.nets)].map(([own, drawn]) => [drawn, own]));
  if (names.size === 0) return job;
  const { layout: plan, antennas } = job;
  const own = (net: string) => names.get(net) ?? net;
  const withOwn = <Item extends { nets: string[] }>(item: Item) => ({ ...item, nets: item.nets.map(own) });
  const layout = {
    ...plan,
    classes: plan.classes.map((row) => ({
      ...withOwn(row),
      pairs: row.pairs.map(([p, n]): [string, string] => [own(p), own(n)]),
    })),
    groups: plan.groups.map(withOwn),
    steps: plan.steps.map(withOwn),
  };
  return { ...job, layout, ...(antennas && { antennas: antennas.map(own) }), called: { names, plan } };
}
