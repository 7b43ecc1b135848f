/*
 * Checks the helpers behind a chat: how its items are grouped and titled, which status it shows,
 * where a reply is split, and how names in running text become chips. Each test hands plain
 * objects to a helper and compares what comes back, with casts where a few fields of a type are
 * enough. The chip tests build a design index from parts and nets first, give it to the linker,
 * and then read the tree, which the linker changes in place.
 */
import type { ThreadItem, ThreadState } from "@gavrovesk/protocol/state";
import { expect, test } from "vitest";
import { threadStatus } from "../../src/chat/ChatList.js";
import { chipLinker, type MarkdownNode } from "../../src/chat/markdown/chips.js";
import { diagramId } from "../../src/chat/markdown/SaveDiagramBox.js";
import { withInstructions } from "../../src/chat/sending.js";
import { groupTimeline, splitDetails } from "../../src/chat/timeline/entries.js";
import { designIndex, indexThen, netByAlias } from "../../src/lib/design-index.js";
import { toolSummary, toolTarget } from "../../src/lib/tool-calls.js";
import { toolTitle } from "../../src/lib/tool-words.js";

// A pcb-step counts as a call, so the first three kinds make the group of 3. The next-steps item
// still ends that group, although it is moved behind turn-end: the call after it is a group of 1.
// The second turn has no end yet, so there next-steps goes behind the last call.
test("calls in a row are one group, and next steps come last in their turn", () => {
  const kinds = ["tool", "tool", "pcb-step", "next-steps", "tool", "turn-end", "message", "next-steps", "tool"];
  const entries = groupTimeline(kinds.map((kind) => ({ kind, role: "user" }) as ThreadItem));
  expect(entries.map((entry) => ("calls" in entry ? entry.calls.length : entry.item.kind)).join(" ")).toBe(
    "3 1 turn-end next-steps message 1 next-steps",
  );
});

test("a chat whose changes wait says for what", () => {
  const draft = { files: [{ path: "a.kicad_sch" }], held: { files: ["a.kicad_sch"], blocked: null } };
  const waiting = { runningTurn: null, draft, items: [] } as unknown as ThreadState;
  const other = { runningTurn: "turn" } as ThreadState;
  // One held file gets three answers: waiting while KiCad has it open, next when it is free but
  // another chat has a running turn, and entering when neither is so.
  expect([
    threadStatus(waiting, { threads: [waiting, other], inKicad: ["a.kicad_sch"] }),
    threadStatus(waiting, { threads: [waiting, other], inKicad: [] }),
    threadStatus(waiting, { threads: [waiting], inKicad: [] }),
  ]).toEqual(["waiting", "next", "entering"]);
});

test("a chat whose reply left tasks open is not done", () => {
  const items = [{ kind: "turn-end", turnId: "t", status: "completed" }];
  const statusOf = (status: string) => {
    // Tasks are found by the id of their turn, so the key t must match the turnId of the turn-end
    // item.
    const chat = { runningTurn: null, items, todoTurns: { t: [{ text: "Route", status }] } } as unknown as ThreadState;
    return threadStatus(chat, { threads: [chat], inKicad: [] });
  };
  expect([statusOf("completed"), statusOf("pending")]).toEqual(["done", "ended"]);
});

test("a reply's details begin at the first rule outside a code block", () => {
  const shown = "Done.\n```mermaid\n---\ntitle: Power\n---\n```";
  // The two rules inside the mermaid fence don't split the reply, and the second rule outside it
  // stays in the details as text.
  expect(splitDetails(`${shown}\n---\nWhy.\n---\nMore.`)).toEqual({ shown, details: "Why.\n---\nMore." });
  // A rule with nothing before it splits nothing off, or the reply would show no text at all.
  expect(splitDetails("---\nAll of it.").details).toBe("");
});

test("calls are summed up and named by what they did", () => {
  const own = (tool: string, input = {}) => ({ name: `mcp__vesk__${tool}`, input });
  // A pcb_edit with apply false changes nothing, so it counts as a query and the design changes
  // stay at 2.
  const calls = [own("sch_edit"), { name: "Read", input: {} }, own("sch_edit"), own("pcb_edit", { apply: false })];
  expect(toolSummary(calls)).toBe("2 design changes, Read 1 file, 1 Gavro Vesk query");
  // A status loses its underscore, a Windows path is cut to its last part, white space in a
  // command shrinks to one space, and a null input gives an empty target.
  const inputs = [{ taskId: 3, status: "in_progress" }, { file_path: "C:\\a\\b.md" }, { command: "ls\n -l" }, null];
  expect(inputs.map(toolTarget)).toEqual(["#3 in progress", "b.md", "ls -l", ""]);
  expect(toolTitle("vesk_board_zap", {})).toBe("Board zap");
  expect(toolTitle("Bash", { command: "cd a && kicad-cli pcb drc b" })).toBe("DRC");
});

test("running text gives chips only for references, upper-case nets and known Brief ids", () => {
  // A and LED are nets too, but read as ordinary words and stay plain. OUT+ ends the names of two
  // nets, so it can't tell which is meant.
  const nets = ["/power/VBUS", "reset", "A", "LED", "/left/OUT+", "/right/OUT+"].map((name) => ({ name, nodes: [] }));
  const index = designIndex({ parts: [{ ref: "R5" }], nets } as never);
  const brief = new Map([["Q-3", { id: "Q-3", kind: "question" as const, label: "Q-3", status: "open" }]]);
  const tree: MarkdownNode = {
    type: "paragraph",
    children: [
      { type: "text", value: "A LED reset of /power/VBUS, R5.1, Q-3, Q-4, OUT+ and R5." },
      { type: "link", children: [{ type: "text", value: "R5" }] },
    ],
  };
  chipLinker(index, brief)(tree);
  // A chip prints as its value in angle brackets. The link has no value of its own and prints as
  // its type.
  const written = tree.children!.map(({ type, value }) => (type === "text" ? value : `<${value ?? type}>`));
  expect(written.join("")).toBe("A LED reset of </power/VBUS>, R5.1, <Q-3>, Q-4, OUT+ and <R5>.<link>");
});

test("a net's full name in running text gives that net's chip, whatever its last word means alone", () => {
  const nets = ["/Power in/GND", "GND", "/USB/D+", "USB", "/SDA", "/SCL", "/L/OUT", "/R/OUT", "/reset"];
  const index = designIndex({ parts: [], nets: nets.map((name) => ({ name, nodes: [] })) } as never);
  const written = (...texts: string[]) => {
    // Texts at odd positions become inline code, which prints in angle brackets whether or not it
    // is linked.
    const children = texts.map((value, at) => ({ type: at % 2 ? "inlineCode" : "text", value }));
    const tree: MarkdownNode = { type: "paragraph", children };
    chipLinker(index, null)(tree);
    return tree.children!.map(({ type, value }) => (type === "text" ? value : `<${value}>`)).join("");
  };
  // The first name has a space in it, and USB is a net by itself, yet the longest name wins. OUT
  // alone would be ambiguous, but /L/OUT is not.
  expect(written("/Power in/GND, (/USB/D+) and /L/OUT.")).toBe("</Power in/GND>, (</USB/D+>) and </L/OUT>.");
  // A slash between two short names only separates them, also when the first one stands in inline
  // code before the text. As /tmp/GND is no net, its last word alone gets the chip.
  expect(written("SDA/SCL, /tmp/GND, /reset, OUT; ", "SDA", "/SCL")).toBe(
    "<SDA>/<SCL>, /tmp/<GND>, /reset, OUT; <SDA>/<SCL>",
  );
});

test("a net's full name means that net, though a sheet has one of its own whose name ends so, and a name of several none", () => {
  const nets = ["/Power/GND", "GND", "/Power/EN", "/left/OUT", "/right/OUT"].map((name) => ({ name, nodes: [] }));
  const index = designIndex({ parts: [], nets } as never);
  // An exact name goes first, then a unique ending: EN finds /Power/EN, while OUT fits two nets
  // and gives null, as the unknown SW does.
  expect(["GND", "Power/GND", "EN", "SW", "OUT", "left/OUT"].map((name) => netByAlias(index, name))).toEqual([
    "GND",
    "/Power/GND",
    "/Power/EN",
    null,
    null,
    "/left/OUT",
  ]);
});

test("what was said before a new annotation means the parts and nets that had these names then", () => {
  const nets = [
    { name: "/SDA", nodes: [{ ref: "R1", pin: "1" }] },
    { name: "/SCL", nodes: [{ ref: "R2", pin: "1" }] },
  ];
  const now = designIndex({ parts: ["R1", "R2", "R3"].map((ref) => ({ ref })), nets } as never);
  // Each pair is the old name, then the present one. R3_deleted is no part of the present design,
  // so the old R3 is missing from the result.
  const swapped = [
    ["R1", "R2"],
    ["R2", "R1"],
    ["R3", "R3_deleted"],
  ] as const;
  const renumbered = [{ parts: swapped, nets: [["/A/DATA", "/SDA"] as const], savedAt: 1, at: 5 }];
  // Time 4 is after savedAt but before at, and still gets the old names: at decides. From 5 on,
  // the very same index comes back.
  const then = indexThen(now, { renumbered }, 4);
  expect([...then.parts].map(([was, { ref }]) => [was, ref])).toEqual([
    ["R2", "R1"],
    ["R1", "R2"],
  ]);
  expect(["DATA", "SDA", "SCL"].map((name) => then.nets.get(netByAlias(then, name) ?? "")?.name)).toEqual([
    "/SDA",
    undefined,
    "/SCL",
  ]);
  // Both halves are translated: today's R1.1 on /SDA was R2.1 on /A/DATA.
  expect(then.pinNet.get("R2.1")).toBe("/A/DATA");
  expect(indexThen(now, { renumbered }, 5)).toBe(now);
});

// The title is put in lower case and other characters become single underscores. A leading digit
// gets d_ in front, a title with nothing left becomes diagram, and a used id counts up: taken and
// taken_2 exist, so taken_3 is next.
test.each([
  ["Power tree (5 V)", "power_tree_5_v"],
  ["3.3 V rail", "d_3_3_v_rail"],
  ["?!", "diagram"],
  ["Taken", "taken_3"],
])("the diagram %s is saved as %s", (title, id) => {
  expect(diagramId(title, new Set(["taken", "taken_2"]))).toBe(id);
});

test("instructions stand behind their label, and before what was typed instead", () => {
  // The label ends in a space, which the typed text lacks. They must still match, or the
  // instructions would be sent with their own label repeated below them.
  const instructions = { label: "Explain U1 ", text: "Explain the circuit of U1." };
  expect(withInstructions("Explain U1", instructions)).toEqual(instructions);
  expect(withInstructions("Briefly", instructions)).toEqual({
    text: `${instructions.text}\n\nBriefly`,
    label: "Briefly",
  });
});
