// How the controlled lines of the plan's classes are made, for the fab that is to hold their impedance: it looks for
// their tracks by width. What is drawn decides, whatever the plan has by now.

import type { BoardFile } from "@gavrovesk/kicad/board";
import type { ClassRow } from "@gavrovesk/protocol/layout/document";
import { greatest, groupBy, sum, unique } from "@gavrovesk/protocol/lists";
import type { LineReport, SectionReport } from "@gavrovesk/protocol/wire/impedance";
import { type PlannedLine, plannedLines } from "../layout/checks/layers.js";
import { tlineStack } from "../layout/checks/survey.js";
import type { ProposedClass } from "../layout/classify.js";
import { type LayoutFacts, maskOfFacts } from "../layout/context.js";
import type { LayoutRecord } from "../layout/model.js";
import { solve } from "../layout/solve.js";
import { ohmsOfSection } from "./solve.js";

/** A class's values go for those that its lines have on the board. */
export type MadeLine = PlannedLine & Partial<Pick<ClassRow, "width" | "pair" | "layers">>;

/**
 * A study of the walk, on the lines as they were traced. Of those that aren't drawn yet it tells the plan, as of those
 * that run by their pads alone, which hold the ground off.
 */
export function madeLines(
  facts: LayoutFacts,
  layout: LayoutRecord,
  proposal: readonly ProposedClass[],
  traced: readonly LineReport[],
): [id: string, line: MadeLine][] {
  const drawn = facts.board ? drawnLines(facts, facts.board, layout, traced) : [];
  return [...drawn, ...plannedLines(facts, layout, proposal, new Set(drawn.map(([id]) => id)))];
}

function drawnLines(
  facts: LayoutFacts,
  board: BoardFile,
  { classes }: LayoutRecord,
  lines: readonly LineReport[],
): [id: string, line: MadeLine][] {
  const stack = tlineStack(board);
  const mask = maskOfFacts(facts);
  return classes.flatMap(({ id, target, nets, layers }): [string, MadeLine][] => {
    const own = lines.filter(({ line }) => target && line.nets.every((net) => nets.includes(net)));
    const sections = own.flatMap((line) =>
      line.sections.filter(({ kind, onPad, s }) => kind !== "launch" && !onPad && (s !== null || !line.line.pair)),
    );
    const main = mainSection(sections);
    if (!target || !main) return [];
    const { w, s, g, gMax } = main;
    const ohms = stack && ohmsOfSection(main, (line) => solve({ ...line, stackup: { layers: stack }, mask }));
    return [
      [
        id,
        {
          ...(s === null ? { width: w } : { pair: { width: w, gap: s } }),
          ...(layers && { layers: unique(own.flatMap((line) => line.layers)) }),
          beside: g,
          ...(gMax !== undefined && { besideMax: gMax }),
          missed: ohms !== null && Math.abs(ohms - target.ohms) > target.tolerance * target.ohms ? ohms : null,
        },
      ],
    ];
  });
}

/** The longest one of the size that most of some lines has. */
function mainSection(sections: readonly SectionReport[]): SectionReport | undefined {
  const sizes = groupBy(sections, ({ w, s }) => `${w} ${s}`);
  const most = greatest([...sizes.values()], (same) => sum(same.map(({ length }) => length)));
  return most && greatest(most, ({ length }) => length);
}
