// What drivers read and write, without a program.
import { readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { agentOptions } from "@gavrovesk/hub/drivers/acp";
import { directToHub, startError } from "@gavrovesk/hub/drivers/driver";
import { notDoneReason } from "@gavrovesk/hub/drivers/reason";
import {
  agentVersion,
  blocksOnFailure,
  streamArgs,
  writeMcpConfigFile,
  writeSettingsFile,
} from "@gavrovesk/hub/drivers/stream-json";
import { StreamLines } from "@gavrovesk/hub/drivers/stream-lines";
import { describe, expect, test } from "vitest";
import { scratch } from "../../../../testing/kicad.js";
import { program } from "./stage.js";

// The first line with words counts, without the prefix that a program put before it, and null
// means there was nothing to tell. A text of 140 characters stays whole, while 138 x, a space and
// 61 y make 200, so that one is cut and the space before the ellipsis goes too. The long case
// holds JSON inside its text, and the reason is the first line of the text in its response.
test.each([
  ["PreToolUse:Bash hook error: Not done: It is read-only.", "It is read-only."],
  [[" \n", { text: "\nFirst.\nSecond." }], "First."],
  [[{ type: "content", content: { type: "text", text: "Not done: No net GND." } }], "No net GND."],
  [`${"x".repeat(138)} ${"y".repeat(61)}`, `${"x".repeat(138)}…`],
  ["x".repeat(140), "x".repeat(140)],
  ["MCP server 'vesk': No net GND.", "No net GND."],
  [
    `MCP tool 'net_get' reported tool error for function call: {"args":{"text":"a"}} with response: [{"text":"No \\"A\\".\\nB"}]`,
    'No "A".',
  ],
  ["Not done:", null],
  [[], null],
  [{ text: null }, null],
])("the reason of a failed call: %j", (content, reason) => {
  expect(notDoneReason(content)).toBe(reason);
});

// Both spellings are set, as programs differ in which one they read. The hub's three names are
// added where they are missing, so localhost isn't listed twice in the second case, where a space
// parts names as a comma does. A spelling that wasn't set takes over the other's list, and "*"
// needs nothing added.
test.each([
  [{}, "127.0.0.1,localhost,::1", "127.0.0.1,localhost,::1"],
  [{ NO_PROXY: "10.0.0.1 localhost" }, "10.0.0.1,localhost,127.0.0.1,::1", "10.0.0.1,localhost,127.0.0.1,::1"],
  [{ NO_PROXY: "*", no_proxy: "corp" }, "*", "corp,127.0.0.1,localhost,::1"],
])("agents reach the hub past any proxy: %j", (env, NO_PROXY, no_proxy) => {
  expect(directToHub({ ...env, HOME: "/h" })).toEqual({ HOME: "/h", NO_PROXY, no_proxy });
});

test("a start that fails is told in words for the person", () => {
  const agent = { label: "Agent", command: "agent" };
  const error = (code: string) => Object.assign(new Error("spawn agent"), { code });
  expect(startError(agent, error("ENOENT"))).toBe(
    "Agent isn't installed, or Vesk can't find it (agent). Settings › Setup.",
  );
  expect(startError(agent, error("EACCES"))).toBe("Could not start Agent: spawn agent");
});

test("of a session's options, the model and the thought level are kept, without groups", () => {
  const [low, high] = ["low", "high"].map((value) => ({ value, name: value.toUpperCase() }));
  const option = { type: "select", id: "m", name: "Model", category: "model", currentValue: "low" };
  const kept = { id: "m", name: "Model", category: "model", current: "low", values: [low, high] };
  // Only the first entry survives: its category is model and its type select, where the others
  // fail on one of the two. Its group is opened up in place, so low from the group and the
  // ungrouped high give [low, high] in that order.
  expect(
    agentOptions([
      { ...option, options: [{ group: "g", name: "Group", options: [low] }, high] },
      { ...option, category: "mode", options: [low] },
      { ...option, type: "boolean" },
    ]),
  ).toEqual([kept]);
});

test("versions compare by whole numbers", async () => {
  expect(blocksOnFailure("1.0.0")).toBe(true);
  // The middle number decides before the last is looked at: 0 is less than 1, so the 99 doesn't
  // help.
  expect(blocksOnFailure("2.0.99", "2.1.0")).toBe(false);
  expect(blocksOnFailure("2.1.303", "2.1.300")).toBe(true);
  expect(await agentVersion(program("echo '2.1.303 (Agent)'"))).toBe("2.1.303");
  expect(await agentVersion(program("echo v2"))).toBeNull();
  expect(await agentVersion(program("echo 2.1.303; exit 1"))).toBeNull();
  expect(await agentVersion("no-such-program-anywhere")).toBeNull();
  // The limit is 50 ms. The background sleep inherits the output pipe and can keep it open after
  // the shell is gone, so a check that waited for the pipe to close would take 1000 seconds.
  expect(await agentVersion(program("sleep 1000 & sleep 1000"), {}, 50)).toBeNull();
});

test("the chat's token is in private files and on no command line", () => {
  const options = {
    cwd: "/",
    sessionId: "s1",
    instructions: "Be exact.",
    hookUrl: "http://127.0.0.1:7/hooks/tool/c1?key=secret",
    preHookUrl: "http://127.0.0.1:7/hooks/pre/c1?key=secret",
    mcp: { url: "http://127.0.0.1:7/mcp/c1", token: "secret" },
    privateDir: join(scratch("home"), "run"),
    env: {},
  };
  const Authorization = "Bearer secret";
  // The key has moved from the query of the address to the Authorization header, so the address in
  // the file carries none.
  const hook = (name: string, timeout: number) => ({
    type: "http",
    url: `http://127.0.0.1:7/hooks/${name}/c1`,
    timeout,
    headers: { Authorization },
  });
  const settings = writeSettingsFile(options);
  const mcp = writeMcpConfigFile(options)!;
  // A failure of the hook before a call blocks that call, so a hub that doesn't answer can't let
  // it through. The hook after a call has nothing left to block and gets a longer timeout, 120
  // instead of 30.
  expect(JSON.parse(readFileSync(settings, "utf8"))).toEqual({
    hooks: {
      PostToolUse: [{ matcher: "*", hooks: [hook("tool", 120)] }],
      PreToolUse: [{ matcher: "*", hooks: [{ ...hook("pre", 30), onFailure: "block" }] }],
    },
  });
  expect(JSON.parse(readFileSync(mcp, "utf8"))).toEqual({
    mcpServers: { vesk: { type: "http", url: options.mcp.url, headers: { Authorization }, alwaysLoad: true } },
  });
  // The mask takes off the bits for the file type and leaves the permissions: the owner alone may
  // read and write the files, or enter the folder.
  expect([settings, mcp, options.privateDir].map((path) => statSync(path).mode & 0o777)).toEqual([0o600, 0o600, 0o700]);

  const harness = { args: ["--own"], efforts: [{ value: "high", label: "High" }] };
  const usual = "-p --input-format stream-json --output-format stream-json --verbose --include-partial-messages";
  const closing = ["--disallowedTools", "EnterPlanMode,ExitPlanMode", "--own"];
  // S and M are given as the paths of the two files. Exact equality also proves that the token is
  // in none of the arguments.
  expect(streamArgs(harness, { ...options, model: "m", effort: "high" }, "S", "M")).toEqual([
    ...usual.split(" "),
    ...["--settings", "S", "--mcp-config", "M", "--allowedTools", "mcp__vesk", "--strict-mcp-config"],
    ...["--append-system-prompt", "Be exact.", "--resume", "s1", "--model", "m", "--effort", "high"],
    ...closing,
  ]);
  expect(streamArgs(harness, { ...options, sessionId: null, effort: "odd" }, "S", undefined, "I")).toEqual([
    ...usual.split(" "),
    ...["--settings", "S", "--strict-mcp-config", "--append-system-prompt-file", "I"],
    ...closing,
  ]);
});

describe("a line of a stream-json program", () => {
  const assistant = (...content: object[]) => ({ type: "assistant", message: { content } });
  const use = (name: string, input: object, id = "t1") => assistant({ type: "tool_use", id, name, input });
  const result = (content: unknown, more = {}, id = "t1") => ({
    type: "user",
    message: { content: [{ type: "tool_result", tool_use_id: id, content }] },
    ...more,
  });
  // The result is empty, so the reason for the failure has to come from a line before it.
  const failed = { type: "result", subtype: "error_during_execution", result: "" };
  const limitWords = "You've hit your usage limit.";
  const unknownLimit = { resetsAt: null, window: null };

  // A row gives a name, the lines in order and all the events they yield. Times arrive in seconds
  // and leave in milliseconds, so 2 becomes 2000. What doesn't fit is left out without an error:
  // the to-do item with the status "odd" is dropped, while its neighbour without an id becomes "2"
  // by its place, and output_tokens "7" counts as 0 because it is a string. Where two models wrote
  // 3 tokens each, the first one listed gives its name and its contextWindow of 9.
  test.each<[string, object[], object[]]>([
    ["of a sub-agent is no news", [{ ...assistant({ type: "text", text: "Hm." }), parent_tool_use_id: "t0" }], []],
    [
      "streams text only",
      ["text_delta", "input_json_delta"].map((type) => ({
        type: "stream_event",
        event: { type: "content_block_delta", delta: { type, text: "Hi" } },
      })),
      [{ type: "text.delta", text: "Hi" }],
    ],
    [
      "tells why a turn failed after the words came alone",
      [{ ...assistant({ type: "text", text: limitWords }), error: "rate_limit" }, failed],
      [{ type: "turn.end", status: "failed", error: limitWords, limit: unknownLimit }],
    ],
    [
      "keeps the limit that has a time",
      [
        {
          type: "rate_limit_event",
          rate_limit_info: { status: "rejected", resetsAt: 1792558800, rateLimitType: "week" },
        },
        { ...assistant({ type: "text", text: limitWords }), error: "rate_limit" },
        { ...failed, result: "No." },
      ],
      [{ type: "turn.end", status: "failed", error: "No.", limit: { resetsAt: 1792558800000, window: "week" } }],
    ],
    [
      "tells of a retry until the model answers",
      [
        { type: "system", subtype: "api_retry", attempt: 2, max_retries: 10, error_status: 429, error: "rate_limit" },
        { type: "stream_event" },
        { type: "stream_event" },
      ],
      [
        { type: "waiting", text: "Retry 2 of 10: 429 rate limit" },
        { type: "waiting", text: null },
      ],
    ],
    [
      "sends a person who is signed out to Setup",
      [
        { ...assistant({ type: "text", text: "Not logged in · Please run /login" }), error: "authentication_failed" },
        failed,
      ],
      [
        { type: "signed.out" },
        { type: "turn.end", status: "failed", error: expect.stringMatching(/\(Not logged in\)\. Settings › Setup\.$/) },
      ],
    ],
    [
      "may call a failure a success",
      [{ type: "result", subtype: "success", is_error: true }],
      [{ type: "turn.end", status: "failed", error: "success" }],
    ],
    [
      "tells how much of the plan is used",
      [
        {
          type: "rate_limit_event",
          rate_limit_info: { unifiedWindows: { week: { utilization: 0.5, resetsAt: 2 }, x: 1 } },
        },
      ],
      [{ type: "limits", windows: [{ name: "week", utilization: 0.5, resetsAt: 2000 }] }],
    ],
    [
      "numbers to-do items by their places",
      [
        use("TodoWrite", {
          todos: [
            { id: "a", content: "One", status: "completed" },
            { subject: "Two", status: "pending", activeForm: "Doing two" },
            { content: "Three", status: "odd" },
          ],
        }),
      ],
      [
        { type: "tool.start", toolId: "t1", name: "TodoWrite", input: expect.anything() },
        {
          type: "todos",
          change: {
            items: [
              { id: "a", text: "One", status: "completed" },
              { id: "2", text: "Two", status: "pending", active: "Doing two" },
            ],
          },
        },
      ],
    ],
    [
      "gives a new task its number",
      [use("TaskCreate", { subject: "Place U1" }), result([{ text: "Task #12 cre" }, { text: "ated: Place U1" }])],
      [
        { type: "tool.start", toolId: "t1", name: "TaskCreate", input: { subject: "Place U1" } },
        { type: "tool.end", toolId: "t1", ok: true },
        { type: "todos", change: { id: "12", text: "Place U1", status: "pending" } },
      ],
    ],
    [
      "changes and removes tasks",
      [
        use("TaskUpdate", { taskId: 3, status: "deleted" }, "a"),
        use("TaskUpdate", { taskId: "4" }, "b"),
        use("TaskUpdate", { taskId: "5", status: "completed" }, "c"),
        use("TaskList", {}, "d"),
        result("", {}, "a"),
        result("", {}, "b"),
        result("", {}, "c"),
        result("", { tool_use_result: { tasks: [{ id: "5", subject: "Route", status: "completed" }, {}] } }, "d"),
      ],
      [
        ...["a", "b", "c", "d"].map((toolId) => expect.objectContaining({ type: "tool.start", toolId })),
        { type: "tool.end", toolId: "a", ok: true },
        { type: "todos", change: { id: "3", remove: true } },
        { type: "tool.end", toolId: "b", ok: true },
        { type: "tool.end", toolId: "c", ok: true },
        { type: "todos", change: { id: "5", status: "completed" } },
        { type: "tool.end", toolId: "d", ok: true },
        { type: "todos", change: { items: [{ id: "5", text: "Route", status: "completed" }] } },
      ],
    ],
    [
      "names the model that wrote the most",
      [
        {
          type: "result",
          subtype: "success",
          usage: { input_tokens: 5, output_tokens: "7" },
          modelUsage: {
            small: { outputTokens: 1 },
            one: { outputTokens: 3, contextWindow: 9 },
            two: { outputTokens: 3 },
          },
          total_cost_usd: 0.5,
        },
      ],
      [
        {
          type: "usage",
          usage: {
            ...{ input: 5, output: 0, cacheRead: 0, cacheWrite: 0 },
            ...{ costUsd: 0.5, model: "one", context: null, contextWindow: 9 },
          },
        },
        { type: "turn.end", status: "completed" },
      ],
    ],
  ])("%s", (_, lines, events) => {
    const reader = new StreamLines();
    // A line can yield no event or several: the result with usage gives usage first and then
    // turn.end, and the second stream_event after a retry gives nothing, since the first one
    // already ended the waiting.
    expect(lines.flatMap((line) => reader.parse(line as Record<string, unknown>))).toEqual(events);
  });
});
