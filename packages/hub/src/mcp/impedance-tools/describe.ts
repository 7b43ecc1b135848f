// A calculation and the board's check as an agent reads them.

import { toAgent } from "@gavrovesk/protocol/advice";
import {
  gapsOf,
  gapText,
  type ImpedanceResult,
  type LineFlag,
  type LineStructure,
  type LineValues,
  type Ply,
} from "@gavrovesk/protocol/impedance";
import { unique } from "@gavrovesk/protocol/lists";
import { round3, round4 } from "@gavrovesk/protocol/rounding";
import { bracketed, joined, labelled, listed, plural, toleranceText } from "@gavrovesk/protocol/text";
import type { BoardImpedance, LineReport, SectionReport } from "@gavrovesk/protocol/wire/impedance";
import { PS_PER_MM } from "@gavrovesk/tline/calc";
import { runsBy } from "../../impedance/runs.js";
import type { CheckProgress } from "../../impedance/service.js";
import { isLong } from "../../impedance/stretches.js";
import { inRouting, waivable } from "../../layout/checks/routing/lines.js";
import { waiversIn } from "../../layout/model/items.js";
import type { LayoutRecord } from "../../layout/model.js";
import { table } from "../design.js";

/**
 * Turns finished impedance data into the markdown that an agent reads: a single calculation, the
 * check of a whole board, or the progress of a check that still runs. A calculation becomes a
 * title, a table of values and a list of details, parted by blank lines. For a board, the waivers
 * are matched to the findings first, because the table of lines and the lists of findings both
 * draw on that match. Nothing is solved or stored here: the functions take results and return
 * strings, and share the small formatters for lengths, impedances and delays.
 */
const NAMES: Record<LineStructure, string> = {
  microstrip: "Microstrip",
  cpwg: "CPWG",
  stripline: "Stripline",
  "diff-microstrip": "Edge-coupled microstrip pair",
  "diff-cpwg": "Coplanar pair over ground",
  "diff-stripline": "Edge-coupled stripline pair",
};

const len = (mm: number) => `${round4(mm)} mm`;
/**
 * Null means that there is no value, and prints as a dash. A calculation shows two decimals and
 * the board's tables one: 49.876 reads "49.88 Ω" or "49.9 Ω".
 */
const ohm = (z: number | null, decimals = 2) => (z === null ? "—" : `${z.toFixed(decimals)} Ω`);
/**
 * Delay grows with the square root of the effective permittivity: eeff 1 gives PS_PER_MM itself,
 * eeff 4 twice that.
 */
const ps = (eeff: number) => (Math.sqrt(eeff) * PS_PER_MM).toFixed(2);
/**
 * Each ply keeps its own thickness and εr, in the order given, so a mixed stack is not passed off
 * as one dielectric.
 */
const plies = (all: readonly Ply[]) =>
  all.map(({ thickness, name, er }) => `${len(thickness)}${labelled(" ", name)} (εr ${er})`).join(" + ");

export const describeImpedance = (result: ImpedanceResult): string =>
  [heading(result), valuesTable(result), details(result)].join("\n\n");

function heading({ structure, method, model, synthesis }: ImpedanceResult): string {
  const title = `# ${NAMES[structure]} on ${model.layer} over ${model.refs.join(" and ")} · ${model.stackup}`;
  // Without a synthesis the dimensions were given and not searched for, so the title says it all.
  if (!synthesis) return title;
  const { target, value, reachable, reason, evaluations } = synthesis;
  const dimension = synthesis.for.toUpperCase();
  const work = `${evaluations} ${method === "field" ? "field solves" : "evaluations"}`;
  // An unreachable target puts the reason first and names the dimension that was used instead, or
  // the table below would be taken for values at the target.
  return reachable
    ? `${title}\nSolved ${dimension} for ${target} Ω: ${len(value)} (${work}).`
    : `${title}\n${reason}. The values below are for ${dimension} = ${len(value)}.`;
}

function valuesTable(result: ImpedanceResult): string {
  // A null zdiff is what marks a single track. The head and the rows both follow this flag, so
  // that their cells match: six for a pair, five for a single track, the row without a value
  // included.
  const isPair = result.zdiff !== null;
  const row = (model: string, { z0, zdiff, zcm, eeff, eeffEven }: LineValues, flags: readonly LineFlag[]) => {
    // Far outside its range a closed form gives no number, though the field solver still does.
    if (!Number.isFinite(isPair ? zdiff : z0))
      return [model, ...Array(isPair ? 4 : 3).fill("—"), "No value for these dimensions"];
    // A pair's row with a finite zdiff must also carry eeffEven: the assertion only quiets the
    // compiler, and toFixed would throw on null.
    const modes = isPair ? [eeff, eeffEven!] : [eeff];
    return [
      model,
      ...(isPair ? [ohm(zdiff), ohm(zcm)] : [ohm(z0)]),
      modes.map((mode) => mode.toFixed(3)).join(" / "),
      `${modes.map(ps).join(" / ")} ps/mm`,
      flags.map(({ text }) => text).join(" · ") || "—",
    ];
  };
  const { estimate } = result;
  // The field solver's row stands first and shows no flags, as the Validity column holds those of
  // the closed form. The solver's own flags follow as notes in the details.
  return table(
    [
      "Model",
      ...(isPair ? ["Zdiff", "Zcm", "εeff odd / even", "Delay odd / even"] : ["Z0", "εeff", "Delay"]),
      "Validity",
    ],
    [
      ...(result.method === "field" ? [row("2D field solver", result, [])] : []),
      row(`Closed form: ${estimate.model}`, estimate, estimate.flags),
    ],
  );
}

function details({ model, zodd, zeven, dispersion, solver, flags, estimate }: ImpedanceResult): string {
  const { w, s, g, t, refs, below, above, fill, mask, notes } = model;
  const inputs = [`W ${len(w)}`, s !== null && `S ${len(s)}`, g !== null && `G ${len(g)}`, `copper ${len(t)}`];
  // refs runs from the upper plane to the lower when there is dielectric above: refs[0] belongs to
  // `above`, the last one to `below`. With a single reference the last is also the first.
  const upwards = above ? `; to ${refs[0]}: ${plies(above)}; around the track εr ${fill}` : "";
  // Stays null without a mask, which the line below turns into "none (bare copper)". With
  // dielectric above the track, the mask line is left out altogether.
  const coat =
    mask &&
    `εr ${mask.er}, ${len(mask.onCopper)} on copper, ${len(mask.onLaminate)} on laminate${mask.typical ? " (a typical LPI coat: the fab states none)" : ""}`;
  // Begins with "odd" because it is set right after the first number: "εeff 3.100 odd, 2.900
  // even". A single track has no even value, and its number stands alone.
  const even = dispersion?.eeffEven ? ` odd, ${dispersion.eeffEven.toFixed(3)} even` : "";
  // Drops what the agent has read by now: an unreachable target is told in the heading, and a flag
  // with the same code and text stands in the table's Validity column. The same code with another
  // text is still told.
  const untold = ({ code, text }: LineFlag) =>
    code !== "unreachable" && !estimate.flags.some((flag) => flag.code === code && flag.text === text);
  // Entries that are false or null stand for lines that do not apply. A note loses its final full
  // stop, as the template adds one.
  return joined(
    [
      `Inputs: ${joined(inputs, ", ")}.`,
      `Dielectric to ${refs.at(-1)}: ${plies(below)}${upwards}.`,
      !above && `Mask: ${coat ?? "none (bare copper)"}.`,
      zodd !== null && `Modes: Zodd ${ohm(zodd)}, Zeven ${ohm(zeven)} (Zdiff = 2·Zodd, Zcm = Zeven/2).`,
      dispersion && `At ${dispersion.f} GHz (Kirschning–Jansen): εeff ${dispersion.eeff.toFixed(3)}${even}.`,
      solver &&
        `Field solver: quasi-static, rectangular copper, ${solver.nodes} nodes, ${(solver.ms / 1000).toFixed(2)} s.`,
      ...flags.filter(untold).map(({ text }) => `Note: ${text}.`),
      ...notes.map((note) => `Note: ${note.replace(/\.$/, "")}.`),
    ],
    "\n",
  );
}

/**
 * The keys are the severities of findings and their order is that of the answer, errors first. A
 * severity without a key here would not be listed.
 */
const GROUPS = { error: "Errors", warning: "Warnings", info: "Notes" };

/** `decisions` are the layout's, which may waive what its rules find of a line. */
export function describeCheck(
  { stackup, method, from, solves, lines, findings }: BoardImpedance,
  decisions: LayoutRecord["decisions"] = [],
): string {
  const waiverOf = waiversIn({ decisions });
  /** The layout's rules tell of a line's impedance, too, and their waivers hold for what they name of it. */
  const waived = new Map(
    unique(findings.map(({ line }) => line)).flatMap((target) => {
      // Info findings stay out of the map, so they never show a waiver and never keep a line from
      // counting as waived.
      const faults = findings.filter(({ line, severity }) => line === target && severity !== "info");
      return inRouting(target, faults).flatMap(({ own, told }) => {
        // A waiver may be recorded against the hit as the layout tells it, against LW-704 on the
        // line, or against what `waivable` makes of the findings. All three are looked up, and
        // each one found is named by rule and id.
        const ids = [told, { rule: "LW-704", target, ...waivable(own) }].flatMap((hit) => {
          const by = waiverOf(hit);
          const waiver = decisions.find(({ id }) => id === by);
          return waiver ? `${waiver.rule}, ${waiver.id}` : [];
        });
        // The key is the finding object itself, so later lookups must use the objects of
        // `findings` and not copies. A finding without a waiver is entered with an empty list,
        // which waivedBy relies on.
        return own.map((fault) => [fault, unique(ids)] as const);
      });
    }),
  );
  // A line's status shows waivers only when each of its mapped findings has one: lists of
  // ["LW-704, LD-3"] and [] give none, as one finding still stands. A line without findings passes
  // `every` as well, but has nothing to list.
  const waivedBy = (target: string) => {
    const all = [...waived].flatMap(([{ line }, ids]) => (line === target ? [ids] : []));
    return all.every((ids) => ids.length > 0) ? unique(all.flat()) : [];
  };
  const targets =
    from === "layout" ? "the layout’s classes" : "the classes Vesk infers from the netlist (none recorded)";
  // Zero solves can mean that results were reused or that nothing was solved. A section with a Z
  // tells the first from the second, which reads as a plain count of zero.
  const isSolved = lines.some(({ sections }) => sections.some(({ z }) => z !== null));
  // The ten headings must keep the order of the cells in sectionRow.
  const sectionHead = ["Kind", "Structure", "Layer", "Reference", "Length", "W", "S", "G", "Z", "From"];
  return [
    `# Impedance check · ${stackup}`,
    `${method}; targets from ${targets}; ${solves === 0 && isSolved ? "solved in an earlier check" : plural(solves, "field solve")}.`,
    table(
      ["Line", "Target", "Z", "Coupled", "Length", "Vias", "Skew", "Status"],
      lines.map((measured) => lineRow(measured, waivedBy(measured.line.label))),
    ),
    ...lines.flatMap(({ line, sections }) =>
      sections.length > 0 ? [`## ${line.label}`, table(sectionHead, rowsOf(sections).map(sectionRow))] : [],
    ),
    ...Object.entries(GROUPS).flatMap(([level, title]) => {
      const own = findings
        .filter(({ severity }) => severity === level)
        .map((each) => `- ${toAgent(each)}${bracketed(listed("waived: ", waived.get(each) ?? [], "; "))}`);
      // Heading and bullets are joined here into one piece, so that the blank lines of the outer
      // join fall between groups and not between findings.
      return own.length > 0 ? [[`## ${title}`, ...own].join("\n")] : [];
    }),
  ].join("\n\n");
}

/**
 * Z comes as a range whose equal ends collapse: [50, 50] reads "50.0 Ω", [48.2, 51] reads "48.2
 * Ω–51.0 Ω". The brackets after the status depend on it: the verdict's reason for ok or measured,
 * the waivers for an error or a warning.
 */
const lineRow = (
  { line: { label, target, onlyReported }, z, coupled, length, vias, skew, status, verdict }: LineReport,
  waivers: readonly string[],
) => [
  label,
  target ? `${target.ohms} Ω ${toleranceText(target.tolerance)}` : "—",
  z ? [...new Set(z)].map((end) => ohm(end, 1)).join("–") : "—",
  coupled === null ? "—" : `${coupled} mm`,
  `${length} mm`,
  `${vias}`,
  skew ? `${skew.mm} mm${skew.ps === null ? "" : ` (${skew.ps} ps)`}` : "—",
  (status === "measured" && !z ? "not measured" : status) +
    bracketed((status === "ok" || status === "measured") && verdict?.why) +
    bracketed(onlyReported && status === "measured" && "not judged: it works at any impedance") +
    bracketed((status === "error" || status === "warning") && listed("waived: ", waivers, "; ")),
];

/**
 * With more sections than this, a line's short ones share rows: one board's arcs made a table of 760. Those by its pads
 * always do, as none of them is judged by itself.
 */
const MOST_ROWS = 24;

function rowsOf(sections: readonly SectionReport[]): SectionReport[][] {
  // A null key keeps a section on a row of its own; equal keys let neighbours share one. A line of
  // 24 sections still gets a row for each except its launches, while at 25 the short ones merge
  // too. Long sections stand alone either way.
  return runsBy(sections, (section) => {
    const { kind, layer, refs, s } = section;
    const isFew = sections.length <= MOST_ROWS && kind !== "launch";
    // Without a gap, Z is one track's and not the pair's.
    return isFew || isLong(section) ? null : `${kind} ${layer} ${refs} ${s === null}`;
  });
}

function sectionRow(run: readonly SectionReport[]): string[] {
  // The key makes kind, layer and references the same throughout a run, so the first section
  // speaks for all. Its `from` is where the run starts.
  const { kind, layer, refs, from } = run[0]!;
  const span = (key: "w" | "s" | "g" | "z", write = gapText) => {
    const values = run.flatMap((section) => (key === "g" ? gapsOf(section) : (section[key] ?? [])));
    // The ends are compared as written, so 50.01 and 50.04 show once as "50.0 Ω". The check for
    // emptiness matters, as Math.min of nothing is Infinity.
    return values.length > 0 ? [...new Set([Math.min(...values), Math.max(...values)].map(write))].join("–") : "—";
  };
  // The structure is not in the key and may differ within a run, hence the list. The summed length
  // is rounded to remove floating-point residue such as 0.1 + 0.2.
  return [
    kind,
    [...new Set(run.map(({ structure }) => structure))].join(", "),
    layer,
    refs.join(", ") || "none",
    `${round3(run.reduce((sum, { length }) => sum + length, 0))} mm`,
    span("w"),
    span("s"),
    span("g"),
    span("z", (z) => ohm(z, 1)),
    from.map((coordinate) => coordinate.toFixed(2)).join(", "),
  ];
}

/** For a check that goes on after the agent's call has been answered. */
export function stillChecking({ done, of }: CheckProgress): string {
  // No lines are known until the board is traced, and "0 of 0 done" would read as finished.
  if (of === 0)
    return "The impedance check is still reading the board and tracing its lines; none is solved yet. Call impedance_check again to wait for it.";
  return `The impedance check is still solving: ${done} of ${plural(of, "line")} done. Call impedance_check again to wait for it, or name nets to solve only their lines.`;
}
