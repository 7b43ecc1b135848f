/*
 * Checks what a person is told of an agent's work: its to-do list, whether a message means that
 * the plan's limit is reached, and a short phrase for each tool call. `applyTodos` takes the list
 * so far with either a whole new list or a change to one entry, and returns the next list. In the
 * cases here where a change has no effect, it hands back the very list it was given.
 */
import { activityWords, applyTodos, isLimitText, sameTodos, type TodoItem } from "@gavrovesk/protocol/progress";
import { expect, test } from "vitest";

const item = (id: string, text: string, more: Partial<TodoItem> = {}): TodoItem => ({
  id,
  text,
  status: "pending",
  ...more,
});

test("a whole to-do list replaces the one before and keeps what was said of unchanged entries", () => {
  const list = [
    item("1", "Place U1", { status: "in_progress", active: "Placing U1" }),
    item("2", "Route", { active: "Routing" }),
  ];
  // The second entry with id 1 is ignored, and so are the blank and the deleted one. Spaces within
  // a text are joined. `Place U1` keeps its `active` words, but `Route USB` is a new text and
  // loses them.
  const next = applyTodos(list, {
    items: [
      { id: "1", text: " Place  U1", status: "completed" },
      { id: "1", text: "Again", status: "pending" },
      { id: "2", text: "Route USB", status: "pending" },
      { id: "3", text: " \n ", status: "pending" },
      { id: "4", text: "Odd", status: "deleted" },
    ],
  });
  expect(next).toEqual([item("1", "Place U1", { status: "completed", active: "Placing U1" }), item("2", "Route USB")]);
  // Goes past both bounds: of 120 entries 100 stay, and 401 characters become 399 and an ellipsis,
  // which is 400 in all.
  const many = Array.from({ length: 120 }, (_, i) => item(`${i}`, "x".repeat(401)));
  const kept = applyTodos([], { items: many });
  expect(kept).toHaveLength(100);
  expect(kept[0]!.text).toBe(`${"x".repeat(399)}…`);
  // A full list takes no new entry and is returned as it is.
  expect(applyTodos(kept, { id: "new", text: "One more" })).toBe(kept);
});

test("one entry is added, changed or removed", () => {
  const list = [item("1", "Place U1", { active: "Placing U1" })];
  expect(applyTodos(list, { id: "2", text: "Route" })).toEqual([...list, item("2", "Route")]);
  // The `active` words described the old text, so they go with it.
  expect(applyTodos(list, { id: "1", text: "Place U2" })).toEqual([item("1", "Place U2")]);
  expect(applyTodos(list, { id: "1", text: "Place U1", status: "completed" })).toEqual([
    item("1", "Place U1", { status: "completed", active: "Placing U1" }),
  ]);
  expect(applyTodos(list, { id: "1", remove: true })).toEqual([]);
  // None of these has an effect: an unknown id without a text can't become an entry, an unknown
  // entry can't be removed, and a deleted status leaves a single entry as it was.
  for (const change of [{ id: "2" }, { id: "2", remove: true as const }, { id: "1", status: "deleted" }])
    expect(applyTodos(list, change)).toBe(list);
  expect(sameTodos(list, [item("1", "Place U1")])).toBe(false);
});

test("only the plan's own limit counts as one", () => {
  const limits = ["You've hit your 5-hour limit", "Reached your Opus weekly limit.", "Claude usage limit reached"];
  expect(limits.every(isLimitText)).toBe(true);
  // Near misses: a rate limit of the organization, `hit` and `limit` only as parts of longer
  // words, and an HTTP status.
  const others = [
    "would exceed your organization's rate limit",
    "whit your limit",
    "hit your limits",
    "429 Too Many Requests",
  ];
  expect(others.some(isLimitText)).toBe(false);
});

// The expected phrase comes first, as it is the test's title too. Shell commands are named by
// their first program after `cd` and assignments, unless `cd` is all there is; a description
// replaces that name, but not for a DRC. A web address gives only host and port, without the user.
// Repeated targets are named once. `constructor` and `toString` exist on every plain object, so a
// lookup that doesn't check for own keys would find a function there.
test.each<[string, string, unknown]>([
  ["Reading board.kicad_pcb", "Read", { file_path: "C:\\amp\\board.kicad_pcb" }],
  ["Editing a file", "MultiEdit", { file_path: " " }],
  ["Searching for “GND”", "Grep", { pattern: "GND" }],
  ["Reading example.com:8080", "WebFetch", { url: "https://me@example.com:8080/x?y" }],
  ["Reading a web page", "WebFetch", { url: "/x" }],
  ["Running node", "Bash", { command: "cd /tmp && A=1 B=2 '/usr/bin/node' x.js" }],
  ["Running cd", "Bash", { command: "A=1 cd /tmp" }],
  ["Running", "Bash", null],
  ["Build it", "Bash", { command: "make", description: "Build it" }],
  ["Running DRC", "Bash", { command: "cd x; /opt/kicad-cli.exe  pcb drc a.kicad_pcb", description: "Check" }],
  ["Running ERC", "Bash", { command: "flatpak run --command=kicad-cli org.kicad.KiCad sch erc a.kicad_sch" }],
  ["Exporting with kicad-cli", "PowerShell", { command: "kicad-cli pcb export gerbers a.kicad_pcb" }],
  ["Updating the task list", "TodoWrite", {}],
  ["Constructor", "constructor", {}],
  ["Working", "  ", []],
  ["Reading R1", "vesk_part_get", { ref: "R1" }],
  [
    "Updating R4, R5",
    "vesk_sch_edit",
    { ops: ["R4", "R5", "R4"].map((target) => ({ op: "set_fields", target, fields: {} })) },
  ],
  ["Vesk: constructor", "vesk_constructor", {}],
  ["Reading net VBUS", "use_tool", { tool_name: "vesk__net_get", arguments: { name: "VBUS" } }],
  ["Planning a replacement for U1", "mcp__vesk__part_swap", { ref: "U1", apply: false }],
  ["Checking Floorplan", "mcp__vesk__layout_check", { group: "anchors" }],
  ["Running the layout checks", "mcp__vesk__layout_check", { group: "toString" }],
  ["Connecting SDA", "mcp__vesk__sch_edit", { ops: [{ op: "place" }, { op: "connect", net: "/mcu/SDA" }] }],
  ["Editing power", "mcp__vesk__sch_edit", { sheet: "power.kicad_sch", ops: [{ op: "wire" }] }],
])("%s", (phrase, tool, input) => {
  expect(activityWords(tool, input)).toBe(phrase);
});

// Parts and nets are counted once however many operations name them: R1 is moved and rotated, yet
// with R2 that makes 2 parts. Of a net's path only the last name is told, so `/power/GND` becomes
// GND.
test.each<[string, object[]]>([
  ["Editing the board", []],
  ["Adding a via on GND", [{ op: "via", net: "/power/GND" }]],
  [
    "Moving 2 parts",
    [
      { op: "move", ref: "R1" },
      { op: "move", ref: "R2" },
      { op: "rotate", ref: "R1" },
    ],
  ],
  ["Moving U1", [{ op: "place", ref: "U1" }]],
  ["Routing 1 net", [{ op: "pair", nets: ["/D"] }]],
  ["Routing D", [{ op: "sync" }, { op: "track", net: "/D" }, { op: "connect", nets: ["/D"] }]],
  ["Routing the active step", [{ op: "route_step" }]],
  ["Clearing copper near U1", [{ op: "rip_up", near: "U1" }]],
  ["Aligning 3 parts", [{ op: "align", refs: ["R1", "R2", "R3"] }]],
  ["Changing zone", [{ op: "zone_edit" }]],
])("board edit: %s", (phrase, ops) => {
  expect(activityWords("mcp__vesk__pcb_edit", { ops })).toBe(phrase);
});
