// The layout plan in a hub without KiCad: its revisions, and what chats and the person do to each other's changes.

import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { PERSON_CONTEXT } from "@gavrovesk/hub/docstore";
import { draftFolder } from "@gavrovesk/hub/hub/drafts/folder";
import { draftChanged } from "@gavrovesk/hub/hub/drafts/record";
import { floorplanFor } from "@gavrovesk/hub/layout/checks";
import { proposeClasses } from "@gavrovesk/hub/layout/classify";
import type { ClassRow, LayoutRecord } from "@gavrovesk/hub/layout/model";
import type { Survey } from "@gavrovesk/hub/layout/walk/survey";
import { checksInBrief } from "@gavrovesk/hub/mcp/layout-tools/checks";
import { classesView } from "@gavrovesk/hub/mcp/layout-tools/record";
import type { LayoutOp } from "@gavrovesk/protocol/layout/ops";
import type { LayoutStatus } from "@gavrovesk/protocol/layout/status";
import { expect, it, vi } from "vitest";
import { boardOf, part, track } from "../../../kicad/test/copper.js";
import { chat, chatOf } from "../mcp/chat.js";
import { factsOf, OUTLINE, row as plannedRow, planOf } from "./checked.js";
import { netlistOf } from "./circuit.js";

const reason = "why";
/**
 * Gives the smallest class operation that the tests need. Later spreads override single fields,
 * such as kind, so those must come after the spread.
 */
const row = (id: string, ...nets: string[]) => ({ op: "class", id, kind: "rf", kicad: "RF", nets, reason }) as const;

it("lets a Plan chat record and read, has it read the person's change first, and waives a hit", async () => {
  const { call, stage } = await chat({}, "plan");
  const { hub, projectId } = stage;
  const layout = await hub.layout();
  // Only a real change makes a revision: sending the same row again leaves the count at 1. The
  // revision numbers below depend on this, as each edit by the chat or the person adds one and a
  // refusal adds none.
  expect(await call("layout_edit", { ops: [row("feed", "ANT")] })).toBe("Layout rev 1: added feed.");
  expect(await call("layout_edit", { ops: [row("feed", "ANT")] })).toBe("Nothing changed (layout rev 1).");
  expect(await call("layout_get", { id: "LD-4" })).toBe("✗ No LD-4 in the layout.");

  const widen = { ops: [{ op: "class", id: "feed", width: 0.3, reason }] };
  await layout.edit(projectId, [{ op: "class", id: "feed", width: 0.4 }], PERSON_CONTEXT);
  // What the chat hasn't read, the refusal shows it: then it may send its change again.
  const refused = await call("layout_edit", widen);
  expect(refused).toMatch(
    /^✗ Not saved: changed since this chat last read feed \(rev 2\)\.\nAs recorded now; send the change again, made to fit:\n/,
  );
  // The refusal must be caught before this call, since layout_get itself counts as reading the row
  // and would hide whether the refusal showed enough.
  expect(refused).toContain(await call("layout_get", { id: "feed" }));
  await layout.edit(projectId, [row("other", "RF")], PERSON_CONTEXT);
  expect(await call("layout_edit", { ops: [{ op: "class", id: "other", width: 0.3, reason }] })).toMatch(
    /^✗ Not saved: recorded by others, and not read by this chat yet: other \(rev 3\)\.\n.*\n# other \(class\)\n/,
  );
  // Removing the row and widening feed make revisions 4 and 5. The second makes feed unread again
  // for this chat, so the same change needs the layout_get below before it passes as revision 6.
  await layout.edit(projectId, [{ op: "remove", id: "other" }], PERSON_CONTEXT);
  await layout.edit(projectId, [{ op: "class", id: "feed", width: 0.5 }], PERSON_CONTEXT);
  expect(await call("layout_get", { id: "feed" })).toContain("Last changed at rev 5 by the person.");
  expect(await call("layout_edit", widen)).toBe("Layout rev 6: changed feed.");

  expect(await call("layout_get")).toContain("  - LW-104 targets: feed (rf) has no impedance target: ");
  expect(await layout.waive(projectId, "LW-104", "targets", "Short.")).toEqual({ rev: 7, id: "LD-1" });
  expect(await call("layout_check", { group: "classes" })).toContain("0 errors, 0 warnings, 0 info, 1 waived");
  expect(await call("layout_edit", { ops: [{ op: "remove", id: "LD-1" }] })).toContain("only the person removes it");
  // A superseded decision stays in the plan but waives nothing, so the missing impedance target
  // blocks again. The chat could not get here by removing LD-1, which is left to the person.
  await layout.edit(projectId, [{ op: "decision", id: "LD-1", status: "superseded" }], PERSON_CONTEXT);
  expect((await layout.check(projectId, "classes")).blocking).toBe(1);
});

it("calls no proposed class left over whose nets the plan has under another name", () => {
  const { classes } = proposeClasses({ netlist: netlistOf({ "/USB_D+": "J1.1 U1.1", "/USB_D-": "J1.2 U1.2" }) });
  // Only the fields that the view needs here are filled in; the cast hides the rest, so a view
  // that reads more of the status would fail at run time and not in the type check.
  const status = { proposal: { classes, unclassified: [] }, kicadClasses: {} } as unknown as LayoutStatus;
  const { id, kind, nets } = classes[0]!;
  const taken = (...rows: ClassRow[]) => classesView(planOf({ classes: rows }), status).text;
  expect(taken()).toContain(`Proposed and not taken yet: ${id}\n`);
  expect(taken(plannedRow("port", kind, nets))).not.toContain("not taken yet");
  // Nets decide and not names: a row called port takes the proposal when it holds all its nets,
  // but with the first one missing the proposal is still open.
  expect(taken(plannedRow("port", kind, nets.slice(1)))).toContain("not taken yet");
});

it("says in brief how many of a group's errors it leaves out", () => {
  const hit = { rule: "LW-407", severity: "error", target: "u1", text: "No region.", waived: null };
  const anchors = { hits: Array(6).fill(hit), blocking: 6, skipped: [] };
  const lines = checksInBrief({ checks: { anchors } } as unknown as LayoutStatus);
  // Six hits give four lines and a remainder of two. The last line names the call that shows the
  // group in full, so nothing is dropped without a trace.
  expect(lines.filter((line) => line.startsWith("  - "))).toEqual([
    ...Array(4).fill("  - LW-407 u1: No region."),
    '  - +2 more: layout_check {group: "anchors"}',
  ]);
});

it("holds a change back until the chat has read all that it changes, also what a refusal has no room for", async () => {
  const { call, stage } = await chat({}, "plan");
  const layout = await stage.hub.layout();
  const nets = Array.from({ length: 400 }, (_, i) => `a_rather_long_name_of_a_net_${i}`);
  // With 400 names of 31 to 33 characters, each row carries over 13,000 characters of nets, so a
  // refusal has room to show one row but not both.
  const rows = ["a", "b"].map((id) => row(id, ...nets.map((net) => `${id}_${net}`)));
  await layout.edit(stage.projectId, rows, PERSON_CONTEXT);
  const widen = { ops: ["a", "b"].map((id) => ({ op: "class", id, width: 0.3, reason })) };
  // The first refusal shows a and so counts it as read, but only names b. The second try is
  // refused for b alone and shows it, and the third passes, with both rows changed in one
  // revision.
  expect(await call("layout_edit", widen)).toMatch(/# a \(class\).*\nFirst read the others with layout_get.*: b\.$/s);
  expect(await call("layout_edit", widen)).toMatch(
    /^✗ Not saved: recorded by others, .*: b \(rev 1\)\.\n.*\n# b \(class\)/,
  );
  expect(await call("layout_edit", widen)).toBe("Layout rev 2: changed a, b.");
});

it("proposes a region for the plan that the change's other operations leave", async () => {
  const { stage } = await chat();
  const { hub, projectId } = stage;
  const layout = await hub.layout();
  const netlist = netlistOf({ A: "U1.1 R1.1", B: "U1.2 R1.2", C: "U1.3 R2.1", D: "U1.4 R2.2" });
  const board = boardOf(OUTLINE, ...["U1", "R1", "R2"].map((ref, i) => part(ref, `${70 + 5 * i} 0`, ["A", "0 0"])));
  // Works from the plan that it is handed and not from a fixed one. That lets the test see whether
  // the operations before the adoption were already applied when the region was proposed.
  const floorplan = async (plan: LayoutRecord) => floorplanFor(factsOf({ netlist, board }), plan, []);
  vi.spyOn(hub.walk(), "survey").mockResolvedValue({ floorplan } as unknown as Survey);
  const old: LayoutOp = { op: "region", id: "old", box: [0, 0, 9, 9], blocks: ["u1"], reason };
  await layout.edit(projectId, [old], PERSON_CONTEXT);
  const adopt = { op: "region", id: "u1", adopt: true, reason } as const;
  expect(await layout.edit(projectId, [adopt], PERSON_CONTEXT)).toMatchObject({
    errors: [{ text: "Vesk proposes no region u1: its block is in region old; adopt that one, or remove it first." }],
  });
  // In the same call the removal comes first, so u1 is free by the time its region is worked out.
  // Adopting alone fails above, as old still holds the block.
  expect(await layout.edit(projectId, [{ op: "remove", id: "old" }, adopt], PERSON_CONTEXT)).toMatchObject({
    ok: true,
  });
  expect((await layout.peek(projectId)).layout.regions).toMatchObject([{ id: "u1", blocks: ["u1"] }]);
});

it("counts what a section shows as read by the chat", async () => {
  const { call, stage } = await chat({}, "plan");
  const layout = await stage.hub.layout();
  const region = (name: string): LayoutOp => ({ op: "region", id: "r", name, box: [0, 0, 9, 9], reason });
  await layout.edit(stage.projectId, [region("Here")], PERSON_CONTEXT);
  // The chat never asks for r by its id, yet its edit passes, because the anchors section shows
  // the region that the person recorded.
  await call("layout_get", { section: "anchors" });
  expect(await call("layout_edit", { ops: [region("There")] })).toBe("Layout rev 2: changed r.");
});

it("waives a cause for the things that were told, and for no later ones", async () => {
  const { call, stage } = await chat({}, "plan");
  const { hub, projectId } = stage;
  const layout = await hub.layout();
  const rail = (id: string) => ({ ...row(id, id), kind: "power" }) as const;
  // Lists the first word of each hit that no waiver covers, which for these hits is the class
  // concerned. All of them share the target currents, so the target could not tell them apart.
  const standing = async () =>
    (await layout.check(projectId, "classes")).hits.flatMap(({ waived, text }) => (waived ? [] : text.split(" ")[0]!));
  await layout.edit(projectId, [rail("a"), rail("b")], PERSON_CONTEXT);
  await layout.waive(projectId, "LW-102", "currents", "Measured.");
  expect(await standing()).toEqual([]);
  await layout.edit(projectId, [rail("c")], PERSON_CONTEXT);
  // The waiver was made when a and b were told, so it covers these two. The rail c falls under the
  // same rule and target, but needs a waiver of its own.
  expect(await standing()).toEqual(["c"]);
  const again = { ops: [{ op: "waiver", rule: "LW-102", target: "currents", reason }] };
  expect(await call("layout_edit", again)).toBe("Layout rev 4: added LD-2.");
  expect(await standing()).toEqual([]);
  // With LD-2 in place nothing is left to waive, so the same request is turned down instead of
  // adding a duplicate.
  expect(await call("layout_edit", again)).toContain("LD-2 already waives LW-102 for currents.");
});

it("waives each finding on a hole by itself, while a waiver from before they had names holds for them all", async () => {
  const { call, stage } = await chat({}, "plan");
  const { hub, projectId, root } = stage;
  const layout = await hub.layout();
  const ring = (drill: number) => ["", "0 0", drill, `np_thru_hole circle (drill ${drill}) (layers "*.Cu")`] as const;
  const holes = [part("H1", "3 20", [...ring(3.3)]), part("H2", "57 20", [...ring(3.3)])];
  writeFileSync(join(root, "amp.kicad_pcb"), boardOf(OUTLINE, ...holes).text);
  const standing = async () =>
    (await layout.check(projectId, "edges")).hits.flatMap(({ rule, target, waived }) =>
      rule === "LW-304" && !waived ? target : [],
    );
  // Each hole has two findings under one rule, and the target tells them apart: H1 and H1 edge.
  // Waiving the first must leave the second standing.
  expect(await standing()).toEqual(["H1", "H2", "H1 edge", "H2 edge"]);
  await layout.waive(projectId, "LW-304", "H1", "A plastic screw.");
  expect(await standing()).toEqual(["H2", "H1 edge", "H2 edge"]);

  const file = join(root, ".gavrovesk/layout.json");
  const plan = JSON.parse(readFileSync(file, "utf8"));
  // Without its list of names the decision looks like one from before findings had them. It then
  // covers H1 edge as well, where it had covered H1 alone.
  delete plan.decisions[0].names;
  writeFileSync(file, JSON.stringify(plan));
  expect(await standing()).toEqual(["H2", "H2 edge"]);

  const mains = { ...row("mains", "L"), kind: "power", voltage: 354, clearance: 6 } as const;
  await layout.edit(projectId, [mains], PERSON_CONTEXT);
  const waiver = (target: string) => call("layout_edit", { ops: [{ op: "waiver", rule: "LW-103", target, reason }] });
  expect(await waiver("mains")).toContain("added LD-2");
  expect(await waiver("mains limits"), "it was the only finding there").toContain("LD-2 already waives LW-103");
  const both = [
    { ...mains, clearance: 1 },
    { op: "waiver", rule: "LW-103", target: "mains", reason },
  ] as const;
  // The operations are applied in order: the clearance drops from 6 to 1 first, which raises a
  // finding that LD-2 doesn't name. The waiver after it therefore becomes LD-3 and is not refused
  // as a repeat.
  const { ids } = (await layout.edit(projectId, both, PERSON_CONTEXT)) as { ids: string[] };
  expect(ids, "the same call makes another").toEqual(["mains", "LD-3"]);

  const hv = { ...mains, id: "hv", nets: ["N"] };
  await layout.edit(projectId, [{ ...hv, clearance: 1 }], PERSON_CONTEXT);
  const waived = { op: "waiver", rule: "LW-103", target: "hv", reason } as const;
  // Setting 12 V and a clearance of 6 again ends the finding that the waiver in the same call is
  // meant for. It is recorded all the same, with exactly one name, as an array in toMatchObject
  // must match in length too.
  await layout.edit(projectId, [{ ...hv, voltage: 12 }, waived], PERSON_CONTEXT);
  const { decisions } = (await layout.peek(projectId)).layout;
  expect(decisions.at(-1), "it holds for no other than the one that the same call ended").toMatchObject({
    target: "hv",
    names: [expect.any(String)],
  });

  const edge = async () => (await standing()).includes("H2 edge");
  await layout.waive(projectId, "LW-304", "H2 edge", "A small screw.");
  expect(await edge()).toBe(false);
  // Moves H2 from x 57 to 58 in the board file. The waiver was given for the hole as it stood, so
  // the same target with a smaller distance is told again.
  writeFileSync(join(root, "amp.kicad_pcb"), boardOf(OUTLINE, part("H2", "58 20", [...ring(3.3)])).text);
  expect(await edge(), "it has come nearer").toBe(true);
});

it("takes the design from a Staged chat's draft", async () => {
  const { stage } = await chat();
  const { hub, projectId, root } = stage;
  const withJacks = (at: string, other: string) =>
    boardOf(OUTLINE, part("J1", at, ["A", "0 0"]), part("J2", other, ["A", "0 0"])).text;
  writeFileSync(join(root, "amp.kicad_pcb"), withJacks("10 10", "10 20"));
  writeFileSync(join(root, "old.kicad_sch"), "(kicad_sch)");
  const staged = await chatOf(stage, hub.createThread(projectId, { mode: "review" }));
  // The draft has to begin before the person's changes below, since the reply lists what was saved
  // in the design after that moment.
  const draft = (await draftFolder(hub, staged.threadId, true))!;
  writeFileSync(join(draft.root, "amp.kicad_pcb"), withJacks("20 10", "10 20"));
  await draftChanged(hub, staged.threadId, draft, { kind: "pcb", ops: [] }, ["moved J1"]);
  // Now each side has moved one jack: the draft has J1 at 20 10 and the project has J2 at 30 20.
  // Taking either board as a whole would give a wrong place for one of them.
  writeFileSync(join(root, "amp.kicad_pcb"), withJacks("10 10", "30 20"));
  rmSync(join(root, "old.kicad_sch"));
  const fix = (id: string) => ({ op: "edge", id, kind: "connector", fixed: true, reason });
  // Fixing an edge without a place takes the place from the design. The reply also warns which
  // files the draft lacks, with the deleted schematic among them.
  expect(await staged.call("layout_edit", { ops: [fix("J1"), fix("J2")] })).toMatch(
    /^Layout rev 1: added J1, J2\.\n.*not what was saved in the design since they began: amp\.kicad_pcb \(\d\d:\d\d\), old\.kicad_sch \(deleted\)\./,
  );
  const { layout } = await (await hub.layout()).peek(projectId);
  expect(
    layout.edges.map(({ fixed }) => fixed?.at),
    "J2 was moved by the person since",
  ).toEqual([
    [20, 10],
    [30, 20],
  ]);
});

it("undoes a turn but for a row whose net has moved on, and takes a step's state from the board alone", async () => {
  const { call, stage, threadId } = await chat({ script: { turns: [[{ hang: "polite" }]] } });
  const { hub, projectId, root } = stage;
  const layout = await hub.layout();
  const step = { op: "step", title: "Feed", kind: "rf", nets: ["ANT"], reason } as const;
  await layout.edit(projectId, [row("feed", "ANT"), { ...step, nets: ["ANT"] }], PERSON_CONTEXT);
  const first = (await layout.head(projectId))!;

  await hub.send(threadId, "Tidy up.");
  // The scripted turn hangs, so it stays live while the test makes its calls, and these are booked
  // to that turn. The id must be taken now, as there is no live turn once it is interrupted.
  await expect.poll(() => hub.liveTurn(threadId)).not.toBeNull();
  const turnId = hub.liveTurn(threadId)!;
  await call("layout_get", { id: "feed" });
  expect(await call("layout_edit", { ops: [{ op: "remove", id: "feed" }, step] })).toBe(
    "Layout rev 2: added RS-2; removed feed.",
  );
  const done = { id: "RS-2", state: "done" } as const;
  await layout.boardSteps(projectId, [done], (await layout.peek(projectId)).layout, PERSON_CONTEXT);
  await hub.interrupt(threadId);
  await stage.turns(threadId, 1);
  await layout.edit(projectId, [row("other", "ANT")], PERSON_CONTEXT);
  // RS-2 goes although the board has marked it done since, as a state set by the board is no edit
  // to protect. The row feed can't return, because ANT has moved to other and a net may be in one
  // row only.
  expect(await layout.undoTurn(threadId, turnId)).toEqual({
    rev: 5,
    reverted: ["RS-2"],
    skipped: [{ id: "feed", why: "ANT is in other now; a net is in one row" }],
  });

  const { layout: now } = await layout.peek(projectId);
  const move = () => layout.boardSteps(projectId, [{ id: "RS-1", state: "active" }], now, PERSON_CONTEXT);
  // The second move asks for the state that the step already has, so it gives null and makes no
  // revision.
  expect([await move(), await move()]).toEqual([{ rev: 6 }, null]);
  const file = join(root, ".gavrovesk/layout.json");
  writeFileSync(file, readFileSync(file, "utf8").replace('"active"', '"done"'));
  await layout.sync(projectId);
  // The hand-made change of state in the file is dropped, since only the board decides it. The
  // edit still leaves a trace: the step is now marked as changed from outside.
  expect((await layout.item(projectId, "RS-1"))?.item).toMatchObject({ state: "active", by: { kind: "outside" } });

  await layout.restore(projectId, first);
  // The restored plan had only RS-1, yet the counter stays at 3. Numbers are not handed out again,
  // so RS-2 can't come to mean another step.
  expect((await layout.peek(projectId)).layout).toMatchObject({ classes: [{ id: "feed" }], next: { RS: 3 } });
  expect(stage.events("LayoutChanged").map(({ source }) => source)).toEqual(
    "edit edit board edit undo board outside restore".split(" "),
  );
});

it("lets an agent change a step that only the board has moved on since", async () => {
  const { call, stage, threadId } = await chat();
  const layout = await stage.hub.layout();
  const step = { op: "step" as const, title: "Feed", kind: "rf" as const, nets: ["ANT"], reason };
  await call("layout_edit", { ops: [step] });
  const { layout: judged } = await layout.peek(stage.projectId);
  await layout.boardSteps(stage.projectId, [{ id: "RS-1", state: "done" }], judged, PERSON_CONTEXT);
  const { steps } = (await layout.peek(stage.projectId)).layout;
  // The board's move changes the state but leaves the step's revision and its author as they were.
  // That is why the agent's next edit isn't taken for one made on an outdated reading, while the
  // person's new title below does block it.
  expect(steps).toMatchObject([{ state: "done", at: judged.steps[0]!.at, by: { kind: "agent", threadId } }]);
  const again = { ops: [{ ...step, id: "RS-1", nets: ["ANT", "GND"] }] };
  expect(await call("layout_edit", again)).toMatch(/^Layout rev 3: changed RS-1/);
  await layout.edit(stage.projectId, [{ ...step, id: "RS-1", title: "Antenna" }], PERSON_CONTEXT);
  expect(await call("layout_edit", again)).toMatch(/^✗ Not saved: changed since this chat last read RS-1/);
});

it("has the steps follow the board after every revision of the plan", async () => {
  const { stage } = await chat();
  const { hub, projectId, root } = stage;
  const pads = (ref: string, at: string) => part(ref, at, ["A", "0 0"], ["B", "0 5"]);
  // Only net A has a track. Net B has pads on both resistors but no copper between them, so a step
  // with A alone is done and one with A and B is not.
  const board = boardOf(OUTLINE, pads("R1", "10 10"), pads("R2", "20 10"), track("A", "10 10", "20 10"));
  writeFileSync(join(root, "amp.kicad_pcb"), board.text);
  const layout = await hub.layout();
  const states = async () => (await layout.peek(projectId)).layout.steps.map(({ state }) => state);
  const step = (...nets: string[]) => ({ op: "step", title: "Feed", kind: "signals", nets, reason }) as const;
  await layout.edit(projectId, [step("A")], PERSON_CONTEXT);
  await expect.poll(states).toEqual(["done"]);
  const first = (await layout.head(projectId))!;
  // Keeps the plan as it was while the step had A alone, to be handed in later as an outdated
  // judgement.
  const { layout: judged } = await layout.peek(projectId);
  const asked = vi.spyOn(hub, "designOrNull");
  const edit = async () => {
    await layout.edit(projectId, [{ ...step("A", "B"), id: "RS-1" }], PERSON_CONTEXT);
    expect(asked, "an edit may be changing the board").not.toHaveBeenCalled();
  };
  // While the project is held, the edit must return without reading the design. The steps are
  // brought up to date afterwards, so the test polls for the new state instead of expecting it at
  // once.
  await hub.exclusive(projectId, edit);
  await expect.poll(states).toEqual(["active"]);
  // The verdict was reached on a plan in which RS-1 had only A. The step now has B too, so the
  // result is thrown away and null comes back.
  expect(
    await layout.boardSteps(projectId, [{ id: "RS-1", state: "done" }], judged, PERSON_CONTEXT),
    "it was done with the nets that it had",
  ).toBeNull();
  await layout.restore(projectId, first);
  await expect.poll(states).toEqual(["done"]);
});
