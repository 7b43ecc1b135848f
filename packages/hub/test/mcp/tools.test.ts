/*
 * Checks the texts that agents get from the hub: the tool list and instructions, the answers and
 * refusals of the tools, and how chats on one project keep from overwriting each other's work.
 * Some tests start a chat and go through its `call` and `ask`; others hand made-up findings,
 * sheets or nets straight to the function that words the answer. Where two chats are needed, the
 * second is opened on the stage of the first, so that both share one hub and project. Calls within
 * a test build on the state that earlier ones left, so their order matters.
 */
import { renameSync } from "node:fs";
import { connect } from "node:net";
import { designInstructions } from "@gavrovesk/hub/kicad/instructions";
import { findNet } from "@gavrovesk/hub/mcp/design";
import { INSTRUCTIONS } from "@gavrovesk/hub/mcp/instructions";
import { ON_DEMAND, TOOL_NAMES } from "@gavrovesk/hub/mcp/names";
import { checksAnswer } from "@gavrovesk/hub/mcp/tools/checks";
import { describeSheet } from "@gavrovesk/hub/mcp/tools/sheet";
import { SheetFile } from "@gavrovesk/kicad/schematic";
import type { Finding } from "@gavrovesk/protocol/kicad/reports";
import { expect, test, vi } from "vitest";
import { scratch } from "../../../../testing/kicad.js";
import { kicadAt } from "../../../../testing/kicads.js";
import { finding } from "../layout/checked.js";
import { type Chat, chat, chatOf } from "./chat.js";

/**
 * Takes words in backticks that have an underscore, and `show`, which has none. Another tool with
 * a one-word name has to be added to the pattern, or the comparison of the instructions with the
 * tool list fails.
 */
const namesIn = (text: string) => new Set([...text.matchAll(/`([a-z]+_[a-z_]+|show)`/g)].map(([, name]) => name!));

test("agents are told of the tools that they have, and of no others", async () => {
  const onDemand = { later: true };
  const service = { endpoint: "https://usage.invalid", key: null };
  const { ask, call, stage } = await chat({ agent: { onDemand }, usage: { service } });
  const { tools } = (await ask("tools/list", {})) as {
    tools: { name: string; _meta?: object; annotations: object; inputSchema: object }[];
  };
  const names = tools.map(({ name }) => name);
  expect(new Set(names)).toEqual(TOOL_NAMES);
  expect(namesIn(INSTRUCTIONS)).toEqual(new Set(names));
  // The instructions for a design need not name every tool, so this checks one direction, while
  // INSTRUCTIONS above has to match the list exactly.
  for (const name of namesIn(designInstructions([], kicadAt("/kicad/10.0.6")))) expect(names).toContain(name);
  const { serverInfo, instructions } = await ask("initialize", {
    protocolVersion: "2025-06-18",
    capabilities: {},
    clientInfo: { name: "test", version: "1" },
  });
  expect([serverInfo, instructions]).toEqual([{ name: "vesk", version: "1.2.3" }, INSTRUCTIONS]);

  for (const { name, _meta, inputSchema } of tools) {
    // The agent's own `onDemand` object comes back as `_meta` on the tools in ON_DEMAND; the
    // others must have no `_meta` at all.
    expect(_meta).toEqual(ON_DEMAND.has(name) ? onDemand : undefined);
    // some agents' programs refuse a tool whose input holds a tuple
    expect(JSON.stringify(inputSchema)).not.toContain("prefixItems");
    // Google's models take a choice only among texts.
    expect(JSON.stringify(inputSchema), name).not.toMatch(/"(?:enum":\[|const":)(?:\d|true|false)/);
  }
  const { annotations } = tools.find(({ name }) => name === "sch_edit")!;
  expect(annotations).toEqual({ readOnlyHint: false, destructiveHint: true, openWorldHint: false });

  // These calls are made for the usage count that is read below, where each tool has to appear as
  // `tool.` and its name. The two refused edits also check that an unknown op and an unknown field
  // are turned down.
  await call("view_get");
  await call("sch_edit", { ops: [{ op: "junction", at: [0, 0] }] });
  expect(await call("sch_edit", { ops: [{ op: "weld", at: [0, 0] }] })).toMatch(/^✗ /);
  const label = { op: "label", name: "OUT", at: [0, 0], global: true };
  expect(await call("sch_edit", { ops: [label] })).toMatch(/^✗ .*global/s);
  const counted = JSON.stringify(stage.hub.usage().state());
  expect(counted).toContain("tool.view_get");
  expect(counted).toContain("tool.sch_edit");
});

test("a finding that every part has leaves the others their place in the list", () => {
  const missing = ["R1", "R2", "R3"].map((ref) =>
    finding("parity", "missing_footprint", [ref], { severity: "warning" }),
  );
  // Five findings for a list of three rows. The three of parity have the same type and have to
  // share one row; if each took its own, drc or erc would drop out.
  const findings = [
    ...missing,
    finding("erc", "pin_to_pin", ["U1"], { severity: "warning" }),
    finding("drc", "clearance"),
  ];
  const answer = checksAnswer({ findings, problems: [] }, 3, { sch: "a", pcb: "b" });
  // Reads the second cell of each table row. The header gives “Check”, and the line of dashes
  // below it doesn't match `\w+`.
  expect([...answer.matchAll(/^\| \w+ \| (\w+)/gm)].map(([, check]) => check)).toEqual([
    "Check",
    "drc",
    "erc",
    "parity",
  ]);

  // Now each description names its own part and value, as real ones do. They still have to fold
  // into one row: with a limit of 1, three rows would leave two over and bring a “more” into the
  // answer.
  const told = missing.map((one, i) => ({ ...one, description: `Missing footprint R${i + 1} (1k)` }));
  const before = checksAnswer({ findings: told, problems: [] }, 1, { sch: "a", pcb: "b" });
  expect(before).toContain("| Missing footprints: R1, R2, R3 |");
  expect(before).not.toContain("more");
});

test("errors between a part’s own pads and holes are told apart, and where the rule that they break stands", () => {
  const [pad, peg] = ["Pad A1 [GND] of J1 on F.Cu", "NPTH pad of J1"] as const;
  // One finding for each outcome: a pad and a hole of J1 lie within the footprint, a track against
  // the same hole isn't the footprint's doing and is in neither count, and two pads with different
  // nets are told as pads of one part.
  const findings = [
    finding("drc", "hole_clearance", [pad, peg]),
    finding("drc", "hole_clearance", ["Track [GND] on F.Cu, length 1 mm", peg]),
    finding("drc", "clearance", [pad, "Pad A4 [VBUS] of J1 on F.Cu"]),
  ];
  const answer = checksAnswer({ findings, problems: [] }, 3, { sch: "a", pcb: "b" });
  expect(answer).toMatch(
    /^DRC errors: 1 of them within J1, as the footprint is drawn: .*Constraints\); 1 of them between two pads of the same part \(J1\), wherever it stands: .*\.$/m,
  );
});

test("a pad without a net that lies on others of its part is to get theirs, not another distance", () => {
  const touching = { description: "Clearance violation ( clearance 0.1000 mm; actual 0.0000 mm)" };
  const pads = (one: string, other: string) => [`Pad ${one} of Q1 on B.Cu`, `Pad ${other} of Q1 on B.Cu`];
  // Pad 9 has no net and an actual clearance of 0 to pad 5, so both of its findings count, the
  // mask bridge too: “2 of them”, with Q1.9 named. Pad 4 has no net either, but nothing here says
  // that it touches, so it isn't named. Pad 3 touches but has a net of its own, so it must not be
  // told as a pad without one.
  const findings = [
    finding("drc", "clearance", pads("5 [D]", "9 [<no net>]"), touching),
    finding("drc", "solder_mask_bridge", pads("5 [D]", "9 [<no net>]")),
    finding("drc", "solder_mask_bridge", pads("5 [D]", "4 [<no net>]")),
    finding("drc", "clearance", pads("5 [D]", "3 [S]"), touching),
  ];
  const answer = checksAnswer({ findings, problems: [] }, 3, { sch: "a", pcb: "b" });
  expect(answer).toMatch(
    /^DRC errors: 2 of them where a pad without a net .* \(Q1\.9\), .*; 1 of them between two pads of the same part \(Q1\)/m,
  );
});

test("errors of the copper that a footprint draws are told apart where only its own pads of one net touch it", () => {
  const [hole, piece] = ["PTH pad [<no net>] of AE1", "Segment [<no net>] of AE1 on F.Cu"] as const;
  const antenna = [
    finding("drc", "clearance", [hole, piece]),
    finding("drc", "clearance", ["Pad 1 [/ANT] of AE1 on F.Cu", piece]),
  ];
  // None of these may raise the count. Tracks aren't pads of the footprint, even the one on /ANT,
  // and the last finding is between two pads without the drawn piece.
  const others = [
    finding("drc", "shorting_items", ["Track [/ANT] on F.Cu, length 2 mm", piece]),
    finding("drc", "shorting_items", ["Track [/SDA] on F.Cu, length 2 mm", piece]),
    finding("drc", "clearance", ["Pad 1 [/ANT] of AE1 on F.Cu", "Pad 2 [GND] of AE1 on F.Cu"]),
  ];
  // Gives the number in the sentence about AE1's own copper as text, or undefined where the answer
  // has no such sentence.
  const told = (...findings: Finding[]) =>
    /^DRC errors: .*?(\d+) of them between AE1’s own copper/m.exec(
      checksAnswer({ findings, problems: [] }, 3, { sch: "a", pcb: "b" }),
    )?.[1];
  expect(told(...antenna, ...others)).toBe("2");
  // With pad 2 on GND, pads of two nets touch the piece, /ANT and GND. That could be a real short,
  // so the whole sentence has to go, not just the one finding.
  expect(told(...antenna, finding("drc", "clearance", ["Pad 2 [GND] of AE1 on F.Cu", piece]))).toBeUndefined();
});

test("a request body is taken up to its limit, and a client may go away", async () => {
  const { url, mcp, threadId, stage, ask } = await chat();
  const post = (length: number) =>
    fetch(url, { method: "POST", headers: { "content-type": "application/json" }, body: "x".repeat(length) });
  // The limit is 4 MiB, 4,194,304 bytes, and that length itself still passes. The body is no JSON,
  // so the second request may fail in another way; it must not be 413.
  const large = await post(4 * 1_048_576 + 1);
  expect([large.status, await large.text()]).toEqual([413, "Request body too large."]);
  expect((await post(4 * 1_048_576)).status).not.toBe(413);
  expect((await fetch(url)).status).toBe(405);
  expect((await fetch(url, { method: "DELETE" })).status).toBe(405);

  const { hostname, port, pathname } = new URL(url);
  const socket = connect(Number(port), hostname);
  // Announces 100 bytes, sends one and hangs up, so the hub is left with a body that never ends.
  // The `tools/list` after it shows that the hub still answers.
  socket.write(`POST ${pathname} HTTP/1.1\r\nhost: x\r\ncontent-length: 100\r\n\r\n{`, () => socket.destroy());
  await new Promise((resolve) => socket.on("close", resolve));
  expect((await ask("tools/list", {})).tools.length).toBeGreaterThan(0);

  // A chat keeps one handler over its calls, and no two chats share one.
  expect(mcp.handlerFor(threadId)).toBe(mcp.handlerFor(threadId));
  expect(mcp.handlerFor(stage.hub.createThread(stage.projectId))).not.toBe(mcp.handlerFor(threadId));
});

test("each tool says what it can't do without a KiCad project", async () => {
  const { call, stage, threadId } = await chat({ design: scratch("empty") }, "plan");
  const none =
    "✗ No KiCad project in this folder yet. The Brief tools (brief_get, brief_edit, brief_diagram, brief_candidates) work without one.";
  const copper = { kind: "copper", thickness: 0.035 };
  // Each case is a tool, its input and the answer, as the whole text or as a pattern. They run in
  // this order on one chat in Plan mode. Inputs that don't fit are told by field, even for tools
  // that would refuse for want of a project: `sch_edit` with “annotate” gets as far as the missing
  // project, with “draw” it doesn't.
  const cases: [string, object, string | RegExp][] = [
    [
      "design_overview",
      {},
      /^# amp\nFolder: .*\/amp\nNo KiCad project in this folder yet\.\nMode: Plan\. .*\nBrief: empty\. Read it with brief_get\.$/,
    ],
    ["part_get", { ref: "R1" }, none],
    ["net_get", { name: "GND" }, none],
    ["parts_find", {}, none],
    ["sheet_get", {}, none],
    ["checks_run", {}, none],
    ["sch_edit", { ops: [{ op: "annotate" }] }, none],
    ["next_steps", {}, /next_steps: summary: missing/],
    ["library_get", { kind: "part" }, /kind: expected one of symbol, footprint, not "part"; id: missing$/],
    ["board_get", { what: "picture", r: 0 }, /r: at least 0\.1, not 0$/],
    ["sch_edit", { ops: [{ op: "draw" }] }, /ops\.0\.op: expected one of place, move, .*, not "draw"$/],
    ["sch_edit", { ops: [{ op: "junction", at: [1, 1], size: 2 }] }, /ops\.0: unknown size; takes op, at$/],
    [
      "impedance_calc",
      {
        structure: "microstrip",
        layer: 1,
        stackup: { layers: [copper, { kind: "dielectric", thickness: 0.2 }, copper] },
      },
      /impedance_calc: stackup: layers\.1\.er: missing$/,
    ],
    [
      "impedance_calc",
      { structure: "microstrip", layer: 1, stackup: "JLC04161H-7628" },
      /stackup: expected object, not "JLC04161H-7628"$/,
    ],
    // A text is no list that is too long.
    ["sch_edit", { ops: "x".repeat(300) }, /: ops: expected array, not "x+…"$/],
    ["impedance_calc", { structure: "cpwg", solve: "w" }, /solve: expected object \{for, target\}, not "w"$/],
    [
      "impedance_calc",
      { structure: "microstrip", layer: 1, stackup: {} },
      /stackup: template: missing, or layers: missing$/,
    ],
    // A neighbour's name for the one field that a tool needs is taken, where its value fits.
    ["thermal_run", { setup: "TH-9" }, /TH-9/],
    ["em_run", { setup: "RF-1" }, "✗ No RF setup RF-1. The project has none yet."],
    ["em_run", { net: "RF" }, "✗ Give sweep_mhz, or setup: an RF setup (RF-n)."],
    ["em_plan", { footprint: "U3" }, "✗ Give sweep_mhz and band_mhz, or setup: an antenna setup (RF-n)."],
    ["em_plan", { setup: "RF-1" }, "✗ No RF setup RF-1. The project has none yet."],
    [
      "em_run",
      { antenna: "AE1", kind: "antenna", sweep_mhz: [2200, 2700], band_mhz: { start: 2400, stop: 2484 } },
      /Name the antenna: .*\nIgnored: antenna\. This tool takes .*footprint/,
    ],
    ["part_swap", { ref: "R1", apply: false }, none],
    ["show", { targets: ["R1"] }, none],
    ["comment_add", { on: "R1", text: "Why?" }, none],
    ["project_create", {}, /^✗ Plan chat: .*no project was created/],
    ["draft_note", { note: "x" }, "✗ Plan chats have no pending changes."],
    ["view_get", {}, "The person has not had this project open in Vesk since the hub started."],
    ["comments_get", {}, "No open comments."],
    ["comments_get", { all: true }, "No comments on this design."],
    ["comments_get", { state: "all" }, "No open comments.\nIgnored: state. This tool takes all."],
    ["comment_resolve", { id: "x" }, "✗ Comment not found."],
    [
      "next_steps",
      { summary: "Make it.", steps: [" Draw it. "] },
      "Proposed. The person starts it with Start. Nothing in the Brief waits for the person.",
    ],
    ["next_steps", { text: "Make it." }, /^Proposed\..*\nTook the field "text" for "summary"\.$/],
  ];
  for (const [name, input, answer] of cases)
    expect(await call(name, input), name).toEqual(answer instanceof RegExp ? expect.stringMatching(answer) : answer);
  // The first event comes from the first `next_steps` that was accepted, since the call with an
  // empty input proposed nothing. Its step was given as “ Draw it. ” and is kept without the
  // spaces around it.
  expect(stage.events("NextStepsProposed")[0]).toMatchObject({ summary: "Make it.", steps: ["Draw it."] });

  // From here on each step takes something away: the mode, the chat, the folder and last the
  // project. The project has to go last, because after that the chat is refused before the folder
  // is looked at.
  stage.hub.setMode(threadId, "direct");
  expect(await call("next_steps", { summary: "More." })).toBe(
    "✗ next_steps is for Plan chats; carry out the steps in this chat.",
  );
  expect(await call("draft_note", { note: "x" })).toMatch(/^✗ draft_note is for Staged chats/);
  expect(await (await chatOf(stage, "gone")).call("view_get")).toBe("✗ This chat no longer exists.");
  renameSync(stage.root, `${stage.root}-moved`);
  for (const name of ["checks_run", "fab_profile_get", "project_create"])
    expect(await call(name), name).toMatch(/^✗ The folder .* is gone/);
  stage.hub.removeProject(stage.projectId);
  expect(await call("view_get")).toMatch(/^✗ This chat/);
});

test("an agent is told what the person sees and says", async () => {
  const { call, stage, threadId } = await chat();
  const { hub, projectId } = stage;
  hub.setView(projectId, { stage: "Schematic", file: "amp.kicad_sch", attached: ["R1", "net GND"], inspecting: "R1" });
  expect(await call("view_get")).toMatch(
    /^Stage: Schematic\nOn screen: amp\.kicad_sch\nAttached to the chat: R1, net GND\nInspecting: R1\n\(reported 0s ago\)$/,
  );

  const other = hub.createThread(projectId, { title: "Power" });
  const at = { file: "amp.kicad_pcb", at: { x: 1, y: 2.5 } };
  // The three differ in what they are on (a place in a file, a pin, a net) and in who wrote them.
  // The first holds a line break and a bar, either of which would break its row in the table, so
  // it is expected as “Too close /”.
  const ids = [
    hub.addComment(projectId, at, "Too\n close |", { kind: "person" }),
    hub.addComment(projectId, { ref: "U1", pin: "3" }, "Open", { kind: "agent", threadId: other }),
    hub.addComment(projectId, { net: "GND" }, "Thin", { kind: "agent", threadId }),
  ];
  expect(await call("comment_resolve", { id: ids[2]!, note: "Widened" })).toBe(`Resolved comment ${ids[2]}.`);
  // Cuts off the header and the line of dashes. An agent's comment is “you” in the chat that wrote
  // it and goes by the chat's title elsewhere.
  const rows = (await call("comments_get", { all: true })).split("\n").slice(2);
  expect(rows).toEqual([
    `| ${ids[0]} | amp.kicad_pcb @ 1, 2.5 | the person | Too close / | open |`,
    `| ${ids[1]} | U1.3 | an agent (chat “Power”) | Open | open |`,
    `| ${ids[2]} | net GND | you | Thin | resolved: Widened |`,
  ]);
  // Two lines of table head and the two open comments: the resolved one shows up with `all` alone.
  expect((await call("comments_get")).split("\n")).toHaveLength(4);
});

test("a sheet is described with the room that its drawing leaves", () => {
  // Puts the items on a sheet and returns the description in lines, without its first. The paper
  // line is cut between the colon and the first full stop, so that just the size is left; the
  // others stay whole.
  const told = (items: string) => {
    const [, paper, extent, free, ...rest] = describeSheet(
      new SheetFile("a.kicad_sch", `(kicad_sch (version 20250114) ${items})`),
      ["a.kicad_sch", "sub/b.kicad_sch"],
      [],
    ).split("\n");
    return [paper!.split(":")[1]!.split(".")[0]!.trim(), extent, free!, ...rest];
  };
  const areas = (...of: string[]) => `Free areas for new parts with their labels, the largest first: ${of.join("; ")}.`;
  const none = "No parts yet.";
  const box = (kind: string, at: string, size: string) => `(${kind} (at ${at}) (size ${size}))`;
  // a PNG of 600 by 300 pixels without a resolution: 50.8 by 25.4 mm
  const png = Buffer.from("89504e470d0a1a0a0000000d49484452000002580000012c0802000000", "hex").toString("base64");

  // The areas of an empty A4 sheet. They leave out the lower right corner, x over 175.26 and y
  // over 162.56, where KiCad draws the title block. All edges are multiples of 2.54 mm.
  const whole = areas("x 12.70–281.94, y 12.70–162.56", "x 12.70–175.26, y 165.10–195.58");
  expect(told("")).toEqual(["297 × 210 mm", "Empty sheet.", whole, none]);
  expect(told('(paper "A4" portrait)')[0]).toBe("210 × 297 mm");
  // The height ends at 50 because `told` cuts at the first full stop, which here is the decimal
  // point of 50.5. The next line shows that an unknown paper is taken as A4 lying down, like a
  // sheet that names none.
  expect(told('(paper "User" 100 50.5)')[0]).toBe("100 × 50");
  expect(told('(paper "Z9")')[0]).toBe("297 × 210 mm");
  expect(told('(symbol (lib_id "L:R") (at 100 50 90) (mirror y))').at(-1)).toBe(
    "| ? |  | L:R | 100, 50 | 90, mirror y |",
  );
  const frame = "(rectangle (start 20 20) (end 270 150))";
  // Each case is the items, the extent and the free areas. The figures fit a margin of 2.54 mm,
  // then rounded to the next multiple of 2.54 away from the drawing: a sheet that ends at x 70
  // gives 72.54 and so 73.66. The frame blocks its lines alone, so the largest area lies inside
  // it. The image is 50.8 by 25.4 mm, doubled by its scale and centred on 100, 100, which makes x
  // 49.2–150.8 and y 74.6–125.4.
  const cases: [string, string, string][] = [
    [
      box("sheet", "50 60", "20 10"),
      "x 50–70, y 60–70",
      areas("x 73.66–281.94, y 12.70–162.56", "x 12.70–71.12, y 73.66–195.58", "x 12.70–71.12, y 12.70–55.88"),
    ],
    [
      box("text_box", "50 60 0", "150 10"),
      "x 50–200, y 60–70",
      areas("x 12.70–175.26, y 73.66–195.58", "x 203.20–281.94, y 12.70–162.56", "x 12.70–203.20, y 12.70–55.88"),
    ],
    [frame, "x 20–270, y 20–150", areas("x 22.86–266.70, y 22.86–147.32", "x 12.70–175.26, y 154.94–195.58")],
    [
      "(wire (pts (xy 10 20) (xy 250 20)))",
      "x 10–250, y 20–20",
      areas("x 12.70–281.94, y 22.86–162.56", "x 12.70–175.26, y 165.10–195.58"),
    ],
    [
      `(image (at 100 100) (scale 2) (data "${png}"))`,
      "x 49.2–150.8, y 74.6–125.4",
      areas("x 154.94–281.94, y 12.70–162.56", "x 12.70–154.94, y 129.54–195.58", "x 12.70–154.94, y 12.70–71.12"),
    ],
  ];
  for (const [items, extent, free] of cases)
    expect(told(items).slice(1)).toEqual([`Drawing spans ${extent}.`, free, none]);
  // a text turns with its symbol
  const value = `(property "Value" "${"N".repeat(80)}" (at 200 100 90) (effects (justify right)))`;
  // Symbol and text are both turned by 90, so together the text lies flat. It takes a band along y
  // 100, between 96.52 and 104.14, and leaves the left of the sheet free over its full height.
  // With its own angle alone it would stand upright.
  expect(told(`(symbol (at 200 100 90) ${value})`)[2]).toBe(
    areas("x 12.70–175.26, y 12.70–195.58", "x 175.26–281.94, y 12.70–96.52", "x 175.26–281.94, y 104.14–162.56"),
  );
  // A power symbol is no part and gets no row. The other is drawn as unit 2, which the row has to
  // say.
  const embedded = `(lib_symbols (symbol "own:+5V" (power)) (symbol "own:A" (symbol "A_2_1")))`;
  const drawn = ["own:+5V", "own:A"].map((id) => `(symbol (lib_id "${id}") (at 50 50 0) (unit 2))`).join(" ");
  const rows = told(`${embedded} ${drawn}`).filter((line) => line?.includes("own:"));
  expect(rows).toEqual(["| ? unit 2 |  | own:A | 50, 50 | 0 |"]);
  // Wires across the sheet, one every `pitch` mm. At 15 mm, the margins of 2.54 on both sides
  // leave 9.92, less than the 12.7 that an area needs. At 25 mm, 19.92 is left, enough even after
  // rounding to the grid.
  const ruled = (pitch: number) =>
    Array.from({ length: 210 / pitch }, (_, i) => `(wire (pts (xy 10 ${i * pitch}) (xy 290 ${i * pitch})))`).join("");
  expect(told(ruled(15))[2]).toMatch(/^No free area of 25.4 × 12.7 mm for new parts: /);
  expect(told(ruled(25))[2]).toMatch(/^Free areas for new parts /);

  const labels = Array.from({ length: 82 }, (_, i) => `(global_label "N${i}" (at ${i} 5 0))`).join("");
  const fields = `(property "Sheetname" "Power") (property "Sheetfile" "sub/b.kicad_sch")`;
  expect(told(`(sheet (at 50 60) (size 20 10) ${fields})`).at(-1)).toBe(
    "Sheets on it: Power (sub/b.kicad_sch) at 50, 60",
  );
  // Picks the lines by their place in the description, so a line added before them shifts both.
  // There are 83 labels with the local one, which comes first though it is last in the file. Shown
  // are “a” and N0 to N78, 80 in all, and “…+3” stands for N79 to N81.
  const [, , , , , named, , flags] = told(`${labels}(label "a" (at 1 2 0))(no_connect (at 3 4))`);
  expect(named).toMatch(/^Labels: a at 1, 2; N0 \(global\) at 0, 5; .*; N78 \(global\) at 78, 5 …\+3$/);
  expect(flags).toBe("No-connect flags at: 3, 4");
});

test("a net is found by any name that only it has, and by its full name", () => {
  const nets = ["GND", "/io/GND", "/a/IN", "/b/IN", "/usb/D{slash}N"].map((name) => ({ name }));
  // `findNet` gives the net, or a text that says why there is none; this makes a text of both.
  const found = (name: string) => {
    const net = findNet(nets, name);
    return typeof net === "string" ? net : net.name;
  };
  // Spaces around a name don't count. “GND” is the full name of one net and wins over /io/GND,
  // which also ends so. “b/IN” is enough of a path to tell two nets apart, and “D/N” finds the
  // name in which KiCad writes the slash as {slash}.
  expect([" GND ", "/io/GND", "b/IN", "D/N"].map(found)).toEqual(["GND", "/io/GND", "/b/IN", "/usb/D{slash}N"]);
  expect(found("IN")).toBe("“IN” names 2 nets: /a/IN, /b/IN. Use the full name.");
  expect(found("OUT")).toBe("No net named “OUT”. Try nets_find.");
});

test("a plan of connections takes out nothing that its chat never read", async () => {
  const ann = await chat({ design: scratch("empty") });
  const { hub, projectId } = ann.stage;
  const bob = await chatOf(ann.stage, hub.createThread(projectId, { mode: "plan" }));
  const [clock, reset, data] = ["CLK", "RST", "DATA"].map((name) => ({ name, pins: ["U1.1"], note: `for ${name}` }));
  // Each call hands over the whole plan, so a net that isn't in it is taken out. That is what the
  // refusals guard.
  const set = ({ call }: Chat, ...nets: unknown[]) => call("connections_set", { nets });
  expect(await set(ann, clock)).toMatch(/^Saved/);
  // Bob's plan would drop CLK, which Ann saved and he never read. The refusal lists the net with
  // its pins and note; with CLK in his plan, the next call goes through.
  expect(await set(bob, reset)).toMatch(/^✗ Nothing saved.*\n- net CLK: U1\.1 \(for CLK\)\n/);
  expect(await set(bob, clock, reset)).toMatch(/^Saved/);
  expect(await set(ann, clock, data)).toMatch(/- net RST/);
  expect(await ann.call("connections_get")).toContain("| for RST |");
  // Ann has now read the plan, so she may drop both CLK and RST, the latter Bob's.
  expect(await set(ann, data)).toMatch(/^Saved/);
});

test("a bench that others changed is changed only by a chat that has read it", async () => {
  const ann = await chat();
  const bob = await chatOf(ann.stage, ann.stage.hub.createThread(ann.stage.projectId, { mode: "direct" }));
  const edit = ({ call }: Chat, op: object) => call("sim_bench_edit", { ops: [op] });
  const set = (chat: Chat, name: string) => edit(chat, { op: "set", id: "SB-1", patch: { name } });
  expect(await edit(ann, { op: "add", bench: { name: "5 V", analysis: { kind: "op" } } })).toMatch(/^SB-1 added/);
  // The refusal shows the bench as it stands, and that counts as having read it: Bob's next change
  // goes through. So does the one after, as a chat knows its own changes.
  expect(await edit(bob, { op: "remove", id: "SB-1" })).toMatch(/^✗ Nothing saved\..*"name": "5 V"/s);
  expect(await set(bob, "4 V")).toMatch(/^SB-1 changed/);
  expect(await set(bob, "3 V")).toMatch(/^SB-1 changed/);
  expect(await set(ann, "6 V")).toMatch(/^✗ .*"name": "3 V"/s);
  // Makes what Ann saw in her refusal, “3 V”, out of date. She reads the bench again, and then her
  // change is taken.
  await set(bob, "2 V");
  expect(await ann.call("sim_bench_get", { id: "SB-1" })).toContain("2 V");
  expect(await set(ann, "6 V")).toMatch(/^SB-1 changed/);
});

test("a call that is cut off counts as done once it has written the change that it is for, but no sweep that still runs", async () => {
  const { stage, threadId, call } = await chat();
  const { hub } = stage;
  const sim = await hub.sim();
  // No reason against the sweep, and no result from it in time: `sim_sweep` then answers while its
  // run counts as still going, without a simulator.
  vi.spyOn(sim, "whyUnswept").mockResolvedValue(null);
  vi.spyOn(sim, "runWithin").mockResolvedValue(null);
  // Plays a turn that is interrupted after the tool has done its work but before anything reports
  // the tool's end, and returns the state that the hub gives the tool. The tool's name serves as
  // turn id and tool id as well. The start has to be committed before the call, so that a running
  // tool is there when the change is written.
  const cutOff = async (name: string, input: object) => {
    vi.spyOn(hub, "liveTurn").mockReturnValue(name);
    hub.commit({ type: "TurnStarted", threadId, turnId: name });
    hub.commit({ type: "ToolStarted", threadId, toolId: name, name: `mcp__vesk__${name}`, input, doing: null });
    expect(await call(name, input)).toContain("SB-1");
    hub.commit({ type: "TurnEnded", threadId, turnId: name, status: "interrupted" });
    return stage.thread(threadId).items.findLast((item) => item.kind === "tool")?.state;
  };
  const bench = { name: "5 V", analysis: { kind: "op" } };
  // The order matters: this call adds the bench SB-1 that the sweep below runs on. The bench is
  // saved, so the call is “ok”; the sweep has no result yet and ends as “stopped”.
  expect(await cutOff("sim_bench_edit", { ops: [{ op: "add", bench }] })).toBe("ok");
  expect(await cutOff("sim_sweep", { bench: "SB-1", target: "R1", values: ["1k"] })).toBe("stopped");
});
