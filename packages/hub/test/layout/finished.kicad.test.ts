// What the rules say of a finished board of KiCad's, and that each still sees a fault where the board has none.

import { readFileSync } from "node:fs";
import { join } from "node:path";
import { fabOf } from "@gavrovesk/hub/fab/registry";
import { traceLines } from "@gavrovesk/hub/impedance/trace";
import { checkPhase } from "@gavrovesk/hub/layout/checks";
import { classProposal, type LayoutFacts } from "@gavrovesk/hub/layout/context";
import { BoardFile } from "@gavrovesk/kicad/board";
import { type CopperItem, copperItems } from "@gavrovesk/kicad/route";
import { PHASES } from "@gavrovesk/protocol/layout";
import { groupBy } from "@gavrovesk/protocol/lists";
import { expect, test } from "vitest";
import { DEMOS, pcbnew } from "../../../../testing/kicad.js";
import { finding, ohms, planOf, row } from "./checked.js";
import { walkOf } from "./walkof.js";

/** These repeat what KiCad's own checks say, which differs between its versions. */
const REPEATED = /^LW-(?:00|70[123])/;

// Takes the hits on the untouched board as the base line, then makes one fault at a time and looks
// for a hit that the base line lacks. Infos and the repeated rules are left out throughout.
test("of StickHub few things are said, and new faults are", async () => {
  const { walk } = walkOf("stickhub");
  const facts: LayoutFacts = { ...(await walk.facts("P")), fab: fabOf() };
  const layout = planOf({
    classes: classProposal(facts, planOf()).map((each) => row(each.id, each.kind, each.nets, each)),
  });
  // Gives each net the KiCad class that its proposed class asks for, so the board is judged as if
  // those classes were already set.
  const kicadClasses = new Map(layout.classes.flatMap(({ nets, kicad }) => nets.map((net) => [net, [kicad]] as const)));
  const said = (more: Partial<LayoutFacts> = {}) =>
    PHASES.flatMap((phase) => checkPhase(phase, { ...facts, kicadClasses, ...more }, layout, []).hits).filter(
      ({ rule, severity }) => severity !== "info" && !REPEATED.test(rule),
    );
  const known = said();
  // Counts per rule, not texts: a rule that starts or stops speaking of this board fails here.
  expect(
    Object.fromEntries([...groupBy(known, ({ rule }) => rule)].map(([rule, hits]) => [rule, hits.length])),
  ).toEqual({
    ...{ "LW-102": 1, "LW-303": 1, "LW-502": 1, "LW-602": 15, "LW-607": 1, "LW-610": 2 },
    ...{ "LW-611": 1, "LW-706": 1 },
  });

  const board = facts.board!;
  const textOf = ({ start, end }: { start: number; end: number }) => board.text.slice(start, end);
  const boardWith = (text: string) => ({ board: new BoardFile(board.file, text) });
  // Puts the items in before the last bracket of the file, which closes the board.
  const added = (...items: string[]) => boardWith(board.text.replace(/\)\s*$/, `${items.join("\n")})`));
  // Copies a real +5V item as a pattern, so layer, width and net stay valid and only the position
  // has to be replaced.
  const like = (kind: CopperItem["kind"]) =>
    textOf(copperItems(board).find((item) => item.kind === kind && item.net === "+5V")!.node);
  const track = (from: string, to: string) =>
    like("segment")
      .replace(/\(start [^)]*\)/, `(start ${from})`)
      .replace(/\(end [^)]*\)/, `(end ${to})`);
  const pad = board.footprint("C10")!.pads[0]!;
  const cap = board.footprint("C21")!;
  const open = finding("unconnected", "unconnected_items", ["Pad 1 [+5V] of C33"]);
  // Each entry holds a rule, a piece of its text and the facts that differ: tracks that double
  // back to nearly where they began, a via on a pad's centre, C21 moved by 10 mm, and an open +5V
  // pad reported by KiCad.
  const faults: [rule: string, target: string, Partial<LayoutFacts>][] = [
    ["LW-605", "+5V", added(track("200 50", "205 50"), track("205 50", "200 52"))],
    ["LW-611", "C10.1", added(like("via").replace(/\(at [^)]*\)/, `(at ${pad.at.join(" ")})`))],
    [
      "LW-503",
      "C21",
      boardWith(board.text.replace(textOf(cap.node), textOf(cap.node).replace(/\(at \S+/, `(at ${cap.at[0] - 10}`))),
    ],
    ["LW-517", "blocks keep", { checks: { findings: [open], problems: [] } }],
  ];
  const texts = new Set(known.map(({ text }) => text));
  // Only texts that the base line lacks count, as a rule that already spoke of the board would
  // otherwise pass without seeing the fault.
  for (const [rule, about, fault] of faults)
    expect(
      said(fault).filter((hit) => !texts.has(hit.text)),
      rule,
    ).toContainEqual(expect.objectContaining({ rule, text: expect.stringContaining(about) }));
  // The same net open at a track that lies by no part.
  const elsewhere = finding("unconnected", "unconnected_items", ["Track [+5V] on F.Cu, length 1 mm"]);
  expect(said({ checks: { findings: [elsewhere], problems: [] } }).map(({ rule }) => rule)).not.toContain("LW-517");
});

// Compares two independent answers for one point of the line: the reference plane that
// `traceLines` finds, and the filled zone that KiCad itself reports there.
test("a line is measured over a supply's plane, where KiCad has that plane filled", () => {
  const file = join(DEMOS, "video", "video.kicad_pcb");
  const board = new BoardFile(file, readFileSync(file, "utf8"));
  const { report, supplies } = traceLines(board, [row("x", "signal", ["/X_DATA"], ohms(50))]).lines[0]!;
  // The longest section is picked because a short one may lie over a gap or near an end.
  const [longest] = report.sections.toSorted((a, b) => b.length - a.length);
  expect([longest!.refs, supplies]).toEqual([["In2.Cu"], ["In2.Cu (+5V)"]]);
  // Asks at the start of that section which zones on In2.Cu have filled copper under it, and
  // prints their nets as JSON.
  const said = pcbnew(
    `
board = pcbnew.LoadBoard(sys.argv[1])
at = pcbnew.VECTOR2I(*(pcbnew.FromMM(float(v)) for v in sys.argv[2:]))
layer = board.GetLayerID("In2.Cu")
print(json.dumps([str(zone.GetNetname()) for zone in board.Zones()
    if zone.IsOnLayer(layer) and zone.GetFilledPolysList(layer).Contains(at)]))
`,
    file,
    ...longest!.from.map(String),
  );
  // Only the last line of the output is parsed, so anything printed before the JSON does no harm.
  expect(JSON.parse(said.trim().split("\n").at(-1)!)).toEqual(["+5V"]);
});
