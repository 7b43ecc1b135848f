// The last look before a board is made: KiCad's DRC, the controlled lines as routed, test points and the fab's minimums
// (LW-701 to LW-706).

import type { BoardFile } from "@gavrovesk/kicad/board";
import { holes } from "@gavrovesk/kicad/geometry";
import { copperItems } from "@gavrovesk/kicad/route";
import { isConnectorRef } from "@gavrovesk/protocol/kicad/refs";
import { beyondListText, type Finding, partErrors, partErrorsText } from "@gavrovesk/protocol/kicad/reports";
import { greatest, groupBy, sortedNames, sum, unique } from "@gavrovesk/protocol/lists";
import { plainOrder } from "@gavrovesk/protocol/order";
import { firstFew, joined, labelled, plural } from "@gavrovesk/protocol/text";
import type { ImpedanceReport, LineReport } from "@gavrovesk/protocol/wire/impedance";
import { itemNet } from "../../design/pcbedit/findings.js";
import { finestText } from "../../fab/finest.js";
import { GENERIC } from "../../fab/registry.js";
import { fabOfFacts, type LayoutFacts, maskOfFacts, possessive } from "../context.js";
import { waiversIn } from "../model/items.js";
import type { LayoutRecord } from "../model.js";
import { isTestPoint, toldOf } from "../roles/parts.js";
import { netsOfKind } from "./placed.js";
import { drcOf, findingName, opensOf, parityOf } from "./reports.js";
import { withoutArms } from "./routing/arms.js";
import { impedances, inRouting, waivable } from "./routing/lines.js";
import { type RoutingInput, routedOf } from "./routing/nets.js";
import { type BoardPad, padsByNet } from "./survey.js";
import { judged, RANK, ruleIds, tellOnce, type Verdicts } from "./verdicts.js";
import { againstFab, mm, NO_BOARD, SHORT, SHORT_AND_RIGHT, targetText } from "./words.js";

/**
 * Puts KiCad's verdict first, since it has its own reasons to skip, and then the rules that need
 * the board itself. The impedance report comes from the caller: its findings become hits, and each
 * of its lines also becomes a fact. A missing board, missing targets and a missing report each
 * give their own reason, tried in that order.
 */
export function checkReview(out: Verdicts, facts: LayoutFacts, layout: LayoutRecord, lines: ImpedanceReport | null) {
  kicadsVerdict(out, facts);
  const { board } = facts;
  if (!board) return out.skip(ruleIds(704, 706), NO_BOARD);
  if (!layout.classes.some(({ target }) => target)) out.skip("LW-704", "No controlled classes.");
  else if (!lines) out.skip("LW-704", "The impedance check did not run.");
  else {
    controlledLines(out, { board, mask: maskOfFacts(facts) }, layout, lines);
    for (const measured of lines.lines) {
      const { label } = measured.line;
      out.fact(`Impedance ${label}`, lineText(measured));
      // An unrouted line is skipped by name, so that its lack of findings is not read as a pass.
      if (measured.status === "unrouted") out.skip("LW-704", `${label} is ${unroutedText(measured)}.`);
    }
  }
  testPoints(out, board, layout);
  fabMinimums(out, board, facts, layout);
}

/** A line's faults are told once, and not at all where LW-602 has told of it; its notes all differ. */
function controlledLines(
  out: Verdicts,
  on: Pick<RoutingInput, "board" | "mask">,
  layout: LayoutRecord,
  { findings }: ImpedanceReport,
) {
  // Runs the impedance rule of the routing phase again, over all nets and into verdicts of its
  // own. Its hits serve only for comparison and are not reported a second time.
  const routed = withoutArms(routedOf({ ...on, layout, nets: null, deltaT: layout.settings.deltaT }));
  const { hits } = judged((quick) => impedances(quick, routed));
  const waiverOf = waiversIn(layout);
  for (const [line, found] of groupBy(findings, (each) => each.line)) {
    // An info finding still counts as a fault if it names one other than "unmeasured"; a warning
    // or an error always does.
    const isFault = ({ severity, fault }: (typeof found)[number]) =>
      severity !== "info" || (fault !== undefined && fault !== "unmeasured");
    // Notes are told one by one, while the faults of a line are gathered into at most one hit.
    const notes = found.filter((each) => !isFault(each));
    for (const { text, severity, at, call } of notes)
      out.hit("LW-704", line, text, { about: "notes", severity, at, call, repeats: "impedance" });
    const faults = found.filter(isFault);
    const counted: { severity: string; where: string; alike: number }[] = [];
    // Faults are compared in the groups in which Routing tells them. A group it has told is only
    // counted, and the others stay in the list to be told here.
    const left = inRouting(line, faults).flatMap(({ own, told: { target } }) => {
      const { severity } = greatest(own, (fault) => RANK[fault.severity])!;
      // Routing's hit must weigh at least as much as the worst fault of the group. If it gave only
      // a warning, an error found here is still told.
      const told = hits.find((hit) => hit.target === target && RANK[hit.severity] >= RANK[severity]);
      if (!told) return own;
      // Only the faults as grave as the worst are counted: two errors and a warning give 2.
      const alike = own.filter((fault) => fault.severity === severity).length;
      const waiver = waiverOf(told);
      const where = waiver ? `waived in Routing (LW-602, ${waiver})` : "which Routing counts (LW-602)";
      counted.push({ severity, where, alike });
      return [];
    });
    // Groups with the same severity and the same whereabouts share one sentence. Two errors under
    // one target and one under another, both counted by Routing, read "3 errors, which Routing
    // counts (LW-602)".
    for (const same of groupBy(counted, ({ severity, where }) => `${severity} ${where}`).values()) {
      const { severity, where } = same[0]!;
      const count = plural(sum(same.map(({ alike }) => alike)), severity === "info" ? "note" : severity);
      out.skip("LW-704", `${line} has ${count}, ${where}.`, { counted: true });
    }
    // The worst remaining fault lends the hit its text, place and severity; the others show only
    // as a number. Nothing is left when Routing has told them all.
    const worst = greatest(left, (fault) => RANK[fault.severity]);
    if (!worst) continue;
    const more = left.length > 1 ? ` ${plural(left.length - 1, "more fault")} on this line.` : "";
    const { text, at, call } = worst;
    const { severity } = worst;
    out.hit("LW-704", line, text + more, { ...waivable(left), severity, at, call, repeats: "impedance" });
  }
}

/** The most frequent first: one setting of the board may make nearly all of them. */
function byType(findings: readonly Finding[]): string {
  // The number is left out when there is a single type, because the total stands just before it:
  // "9 errors (clearance)", but "12 errors (9 clearance, 3 track_width)".
  const types = [...groupBy(findings, ({ type }) => type)].sort(([, a], [, b]) => b.length - a.length);
  const counted = types.map(([type, { length }]) => (types.length > 1 ? `${length} ${type}` : type));
  return firstFew(counted, 5, ", ");
}

/**
 * Reads one DRC run for three rules: its errors, its open connections and its differences from the
 * schematic. If the run can't be read, all three are skipped for the same reason.
 */
function kicadsVerdict(out: Verdicts, facts: LayoutFacts) {
  const drc = drcOf(facts);
  if (typeof drc === "string") return out.skip(ruleIds(701, 703), drc);
  // Open connections and parity come in the same list under other sources. They have rules of
  // their own, so counting them here would tell them twice.
  const errors = drc.filter(({ source, severity }) => source === "drc" && severity === "error");
  if (errors.length > 0) {
    const found = `${plural(errors.length, "error")} (${byType(errors)})`;
    const counted = `DRC: ${joined([found, partErrorsText(partErrors(errors))], ", ")}.`;
    out.hit("LW-701", "board", joined([counted, beyondListText(errors)], " "), {
      names: unique(errors.map(findingName)),
      repeats: errors,
    });
  }

  const open = opensOf(facts);
  if (typeof open === "string") out.skip("LW-702", open);
  else if (open.length > 0) {
    // Items without a net are dropped and each net is listed once, so the waivable names are nets
    // and not single connections.
    const nets = unique(open.flatMap(({ items }) => items.flatMap((item) => itemNet(item) ?? [])));
    const counted = `${plural(open.length, "unconnected item")} (${firstFew(nets, 6, ", ")}).`;
    out.hit("LW-702", "board", joined([counted, beyondListText(open)], " "), {
      names: nets,
      repeats: open,
    });
  }

  // The differences are told where the design is checked for readiness. Here they are only marked
  // as counted.
  const parity = parityOf(facts);
  if (typeof parity === "string") out.skip("LW-703", parity);
  else if (parity.length > 0)
    out.skip("LW-703", `${plural(parity.length, "difference")}, which LW-003 tells.`, { counted: true });
  // A number that isn't known is left out of the fact, so that it does not look like a zero.
  const compared = typeof parity !== "string" && `${parity.length} parity`;
  const unconnected = typeof open !== "string" && `${open.length} unconnected`;
  out.fact("DRC", joined([plural(errors.length, "error"), unconnected, compared], ", "));
}

const unroutedText = ({ gone }: LineReport): string =>
  gone ? `not measured: no pad has ${gone.join(" or ")}` : "not routed";

/**
 * An unrouted line has no values to show, so it returns before they are read. Otherwise the
 * impedance is preferred, then the verdict on a line without one, and last "not measured".
 */
function lineText(measured: LineReport): string {
  const { line, status, z, coupled, sections, vias, skew, verdict } = measured;
  const want = line.target ? targetText(line.target) : "no target";
  if (status === "unrouted") return `${unroutedText(measured)} (${want})`;
  // Equal values collapse: 90 and 90 give "90.0 Ω", while 48 and 52 give "48.0–52.0 Ω".
  const found = z
    ? `${[...new Set(z)].map((ohms) => ohms.toFixed(1)).join("–")} Ω`
    : verdict
      ? verdict.why === null
        ? SHORT_AND_RIGHT
        : SHORT
      : "not measured";
  const over = coupled ? ` over ${coupled} mm coupled` : "";
  const why = labelled("; ", verdict?.why);
  return `${found}${over} (${want})${why}; ${plural(sections.length, "section")}, ${plural(vias, "via")}${skew ? `, skew ${skew.mm} mm` : ""}`;
}

/**
 * A through-hole pad can be probed whatever its part is; a surface pad only on a connector or a
 * test point.
 */
const isReachable = ({ type, part }: BoardPad) =>
  type === "thru_hole" || isConnectorRef(part.reference) || isTestPoint(toldOf(part));

function testPoints(out: Verdicts, board: BoardFile, { classes }: LayoutRecord) {
  const rails = netsOfKind(classes, "power", "high-current").sort(plainOrder);
  if (rails.length === 0) out.skip("LW-705", "No power rails in the class table.");
  for (const net of rails) {
    // A rail without an entry among the board's pads is passed over, as there is nothing to probe
    // yet.
    const pads = padsByNet(board).get(net);
    if (pads && !pads.some(isReachable))
      out.hit("LW-705", net, `${net} has no test point, connector pin or through-hole pad to probe.`);
  }
}

/**
 * The small margin keeps rounding from failing a value that equals the limit: 0.1499999 passes for
 * 0.15. An unknown value is never below.
 */
const below = (value: number | null, least: number) => value !== null && value < least - 1e-6;

/**
 * Compares tracks, clearance, vias and footprint holes with what the fab can make. For a chosen
 * fab each shortfall is a hit of its own; for the generic one they are collected and told together
 * at the end.
 */
function fabMinimums(out: Verdicts, board: BoardFile, facts: LayoutFacts, layout: LayoutRecord) {
  const fab = fabOfFacts(facts);
  const untypical: { name: string; found: string; typical: string }[] = [];
  const tell = (name: string, found: string, words: string, typical: string) => {
    const { text, severity } = againstFab(fab, found, words, typical);
    if (fab.id === GENERIC) untypical.push({ name, found, typical });
    else out.hit("LW-706", name, text, { severity });
  };
  const { trace, via } = fab.capabilities;
  // More than two copper layers select the multilayer limits, so a four-layer board is held to
  // other numbers than a two-layer one.
  const isMultilayer = board.layers.copper > 2;
  const { track, space } = isMultilayer ? trace.multilayer : trace.twoLayer;

  const tracks = copperItems(board).filter(({ kind }) => kind !== "via");
  // Starting from infinity means that a board without tracks has nothing below the limit.
  const narrowest = tracks.reduce((least, { width }) => Math.min(least, width), Number.POSITIVE_INFINITY);
  const kind = isMultilayer ? "multilayer" : "1-2 layer";
  if (below(narrowest, track))
    tell(
      "tracks",
      `The narrowest track is ${mm(narrowest, 3)}`,
      `; ${possessive(fab, "'")} minimum is ${track} mm on ${kind} boards.`,
      `${track} mm`,
    );
  const { minClearance, classClearance } = facts.boardRules;
  if (below(minClearance, space)) {
    const found = `The board's minimum clearance is ${minClearance} mm`;
    const words = `; ${fab.call} spaces ${space} mm or more.`;
    // KiCad's own default is 0. DRC holds copper to its class then, unless a pad or a custom rule allows less.
    if (classClearance === undefined || below(classClearance, space)) tell("clearance", found, words, `${space} mm`);
    else {
      // The classes keep enough distance here, so the low board minimum is only noted. This goes
      // out directly, even without a fab, and does not join the collected ones.
      const { text } = againstFab(fab, found, words, `${space} mm`);
      const kept = `The board's net classes keep ${classClearance} mm, unless a pad or a custom rule allows less.`;
      out.hit("LW-706", "clearance", `${text} ${kept}`, { severity: "info" });
    }
  }

  const vias = copperItems(board).filter((item) => item.kind === "via");
  // The ring is the copper left on each side of the hole: a 0.6 mm pad with a 0.3 mm drill leaves
  // 0.15 mm.
  const ring = (via.pad - via.drill) / 2;
  // Any one of the three is enough. Against a smallest via of 0.6/0.3 mm, one of 0.6/0.35 mm
  // passes on pad and drill but leaves a ring of only 0.125 mm.
  const small = vias.filter(
    ({ width, drill }) => below(width, via.pad) || below(drill, via.drill) || below((width - drill) / 2, ring),
  ).length;
  if (small > 0)
    tell(
      "vias",
      `${plural(small, "via")} under ${via.pad} mm, drilled under ${via.drill} mm or with a ring under ${mm(ring, 3)}`,
      ` (${possessive(fab)} smallest via is ${via.pad}/${via.drill} mm).`,
      `${via.pad}/${via.drill} mm`,
    );

  // Chips' footprints have the vias of their thermal pads, often of 0.2 mm.
  const inPads = holes(board.footprints());
  // These holes are judged by their drill alone and told apart from the vias, since they are
  // changed in the footprint and not in the routing.
  const fine = inPads.filter(({ drill }) => below(drill, via.drill));
  if (fine.length > 0)
    tell(
      "holes",
      `${plural(fine.length, "hole")} in the footprints of ${firstFew(sortedNames(fine.map(({ ref }) => ref)), 4, ", ")} drilled under ${via.drill} mm`,
      ` (${possessive(fab)} smallest drill).`,
      `a drill of ${via.drill} mm`,
    );

  // Without a fab they are one question: who makes so fine a board?
  tellOnce(
    out,
    layout,
    ["LW-706", "minimums"],
    untypical,
    (left) => {
      const typical = left.map((each) => each.typical).join(", ");
      // The sentences are joined by semicolons, so from the second on the leading capital of "The"
      // is lowered.
      const found = left.map((each, i) => (i > 0 ? each.found.replace(/^T/, "t") : each.found));
      return againstFab(fab, found.join("; "), "", typical).text;
    },
    () => ({ severity: "warning" }),
  );

  out.fact("Fab minimums", finestText(board) ?? "no tracks yet");
}
