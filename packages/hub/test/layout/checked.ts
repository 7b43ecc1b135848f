// Facts and plans for the tests of the layout rules, and what the rules say of them as lines of text.

import { runInNewContext } from "node:vm";
import { parsePcbOps } from "@gavrovesk/hub/design/pcbops/parse";
import { checkPhase } from "@gavrovesk/hub/layout/checks";
import type { LayoutFacts } from "@gavrovesk/hub/layout/context";
import { type ClassRow, emptyLayout, type LayoutRecord } from "@gavrovesk/hub/layout/model";
import { boardRules } from "@gavrovesk/hub/layout/walk/project";
import { toAgent } from "@gavrovesk/protocol/advice";
import type { Finding } from "@gavrovesk/protocol/kicad/reports";
import type { PhaseId } from "@gavrovesk/protocol/layout";
import type { PhaseResult } from "@gavrovesk/protocol/layout/status";
import { expect } from "vitest";
import { KICAD } from "../../../../testing/register.js";

export const OUTLINE = '(gr_rect (start 0 0) (end 60 40) (layer "Edge.Cuts"))';

export const factsOf = (more: Partial<LayoutFacts> = {}): LayoutFacts => ({
  ...{ root: "/amp", design: { pro: "amp.kicad_pro", pcb: "amp.kicad_pcb", sch: "amp.kicad_sch" }, kicad: KICAD },
  ...{ netlist: { parts: [], nets: [] }, board: null, boardSha: null, major: 10, schematic: null, brief: null },
  ...{ classes: [], patterns: [], assignments: new Map(), kicadClasses: null, classSource: null, health: null },
  ...{ defaults: { width: 0.2, clearance: 0.2 }, copperEdge: null, boardRules: boardRules(null) },
  ...{ checks: { findings: [], problems: [] }, problems: [] },
  ...more,
});

const META = { status: "accepted", reason: "", rev: 1, at: 0, by: { kind: "person" } } as const;

/** An item of the plan with the fields that a test cares about. */
export const item = <T>(fields: Partial<T>): T => ({ ...META, ...fields }) as T;

export const row = (id: string, kind: ClassRow["kind"], nets: string[], more: Partial<ClassRow> = {}): ClassRow => ({
  ...{ id, kind, nets, kicad: id.toUpperCase(), pairs: [], current: null, voltage: null, target: null, rate: null },
  ...{ width: null, clearance: null, via: null, pair: null, layers: null, viaBudget: null, origin: "person", ...META },
  ...more,
});

export const ohms = (target: number, mode: "single" | "diff" = "single") => ({
  target: { mode, ohms: target, tolerance: 0.1 },
});

export const planOf = (more: Partial<LayoutRecord> = {}): LayoutRecord => ({ ...emptyLayout(), ...more });

export const finding = (source: Finding["source"], type: string, items: string[] = [], more = {}): Finding => ({
  ...{ source, severity: "error", type, description: type, excluded: false, file: null },
  items: items.map((description) => ({ description, uuid: null, x: 1, y: 2 })),
  ...more,
});

/**
 * What one rule says to an agent: "severity target: text" for each hit, "skipped: why" for each skip. A
 * rule that passes says nothing.
 */
export const saidBy = (id: string, { hits, skipped }: PhaseResult): string[] => [
  ...hits.flatMap((hit) => (hit.rule === id ? `${hit.severity} ${hit.target}: ${toAgent(hit)}` : [])),
  ...skipped.flatMap(({ rule, why }) => (rule === id ? `skipped: ${why}` : [])),
];

/** What the agent is told to put in for itself. */
const OWN: Record<string, unknown> = {
  ...{
    reason: "Nearer",
    side: "auto",
    points: [
      [0, 0],
      [9, 0],
      [9, 9],
    ],
  },
};

/** The operations of an advised call: `pcb_edit zone {…}`, `pcb_edit with remove_copper {…}, place_near {…}`. */
function advisedOps(call: string): object[] {
  const fields = [...call.matchAll(/\b([a-z_]+) (\{(?:[^{}]|\{[^{}]*\})*\})/g)];
  return fields.map(([, op, asked]) => ({ op, ...runInNewContext(`(${asked})`, { ...OWN }) }));
}

/** What a person reads names no tool. */
const TOOL = /\b(?:pcb|sch|layout|em|sim|fab|board)_[a-z]+\b/;

export function check(phase: PhaseId, facts: Partial<LayoutFacts>, plan: Partial<LayoutRecord> = {}) {
  const result = checkPhase(phase, factsOf(facts), planOf(plan), []);
  for (const said of [...result.hits.map(({ text }) => text), ...result.skipped.map(({ why }) => why)])
    expect(said).not.toMatch(TOOL);
  for (const { call } of result.hits)
    if (call?.startsWith("pcb_edit")) expect(() => parsePcbOps(advisedOps(call)), call).not.toThrow();
  const targets = result.hits.map(({ rule, target }) => `${rule} ${target}`);
  expect(targets, "a waiver of one finding must not hold for another").toEqual([...new Set(targets)]);
  return {
    hits: result.hits,
    said: (...numbers: number[]) => numbers.flatMap((n) => saidBy(`LW-${String(n).padStart(3, "0")}`, result)),
    fact: (label: string) => result.facts.find((fact) => fact.label === label)?.value,
  };
}
