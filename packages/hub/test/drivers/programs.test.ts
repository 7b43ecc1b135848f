// The habits of the real agent programs. The messages are theirs, shortened: codex-acp 2.13, Gemini CLI 0.72,
// Copilot 1.0 and OpenCode 1.19.
import { execSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fromTemplate, harnessOf } from "@gavrovesk/hub/agents/store";
import { templateById } from "@gavrovesk/hub/agents/templates";
import { AcpCalls } from "@gavrovesk/hub/drivers/acp-calls";
import { geminiTrust } from "@gavrovesk/hub/drivers/gemini-trust";
import { namesTools } from "@gavrovesk/hub/drivers/program-env";
import type { Json } from "@gavrovesk/protocol/json";
import { expect, test } from "vitest";
import { scratch } from "../../../../testing/kicad.js";
import { chat, program } from "./stage.js";

const input = { text: "Hot", path: "a.pdf" };
/**
 * Codex marks even a tool of a server as execute and nests the real input under arguments, so
 * neither the kind nor the whole rawInput can be used as it comes.
 */
const ofCodex = (server: string) => ({
  kind: "execute",
  title: `${server}: comment_add`,
  rawInput: { server, tool: "comment_add", arguments: input },
  _meta: { is_mcp_tool_call: true },
});

// The columns are the call, the later request to permit it, the input expected and the program's
// way of wording a failure. Gemini CLI has the tool's full name only in the call's id and sends no
// rawInput, hence null. Copilot writes a hyphen after the server and calls the tool an edit.
test.each<[string, Json, Json, unknown, Json]>([
  ["Codex", ofCodex("vesk"), { kind: "execute" }, input, { rawOutput: { result: { content: [{ text: "No." }] } } }],
  [
    "Gemini CLI",
    { toolCallId: "mcp_vesk_comment_add__mcp_vesk_comment_add_17_0", kind: "other", title: "comment_add(text: Hot)" },
    {},
    null,
    { content: [{ content: { text: "No." } }] },
  ],
  [
    "Copilot",
    { kind: "edit", title: "vesk-comment_add", rawInput: input },
    { kind: "other", title: "Add a comment" },
    input,
    { rawOutput: { message: "No." } },
  ],
])(
  "%s: a design tool's call has its name and its reason, and is judged as no command or edit",
  (_, call, request, given, failure) => {
    const calls = new AcpCalls();
    const toolCallId = call.toolCallId ?? "c1";
    expect(calls.begin({ toolCallId, status: "pending", ...call })).toEqual([
      { type: "tool.start", toolId: toolCallId, name: "vesk_comment_add", input: given },
    ]);
    // The request needn't repeat the input, which then comes from what begin kept under the same
    // id. The path in it, a.pdf, is a parameter of the design tool and not a file to judge, so
    // paths stays empty.
    expect(calls.toJudge({ toolCallId, ...request })).toMatchObject({ kind: "other", input: given, paths: [] });
    expect(calls.update({ toolCallId, status: "failed", ...failure })).toMatchObject([{ ok: false, reason: "No." }]);
  },
);

// The reverse of the table above: a title alone must not make a call a design tool's, since a
// model can write it. A command, an edit and another server's tool are still judged as what they
// are. For a move, the request's location and the path in the call's diff both count, or one end
// would go unjudged.
test.each<[string, Json, Json, object]>([
  ["another server's tool", ofCodex("notes"), { kind: "execute" }, { kind: "other", input }],
  [
    "a command that the model titled like a design tool",
    { kind: "execute", title: "vesk-part_get", rawInput: { command: "rm a" } },
    {},
    { kind: "execute", input: { command: "rm a" } },
  ],
  [
    "another server's tool of that title",
    { kind: "other", title: "vesk-part_get", rawInput: { description: "vesk-part_get", ...input } },
    { kind: "other" },
    { kind: "other", input },
  ],
  ["an edit of that title", { kind: "other", title: "vesk-part_get" }, { kind: "edit" }, { kind: "edit" }],
  [
    "both ends of a move",
    { kind: "edit", content: [{ type: "diff", path: "/p/to" }] },
    { locations: [{ path: "/tmp/from" }] },
    { kind: "edit", paths: ["/tmp/from", "/p/to"] },
  ],
])("the gate judges %s", (_, call, request, judged) => {
  const calls = new AcpCalls();
  calls.begin({ toolCallId: "c1", ...call });
  expect(calls.toJudge({ toolCallId: "c1", ...request })).toMatchObject(judged);
});

/** A program that answers each request with the next of these: its updates, then its result or error. */
function answering(name: string, ...answers: Json[][]): string {
  // Replies go out by position and not by method. The first answers the opening request with the
  // agent's name, and the id i + 1 fits as long as the driver numbers its requests from 1, so the
  // answers must follow the order in which it asks.
  const replies = [[{ result: { agentInfo: { name } } }], ...answers].map((messages, i) => {
    const lines = messages.map((message) =>
      message.sessionUpdate
        ? { method: "session/update", params: { sessionId: "s", update: message } }
        : { id: i + 1, ...message },
    );
    // The quoted END keeps the shell from expanding anything in the JSON. Each request is added to
    // the file asked, where a test can read it.
    return `read -r line; echo "$line" >> asked; cat <<'END'\n${lines.map((line) => JSON.stringify(line)).join("\n")}\nEND`;
  });
  // The last read keeps the program alive after its final answer, until the driver writes again or
  // closes its input.
  return program(`${replies.join("\n")}\nread -r line`);
}

const OPENED = [{ result: { sessionId: "s" } }];
const DONE = { result: { stopReason: "end_turn" } };
const say = (text: string) => ({ sessionUpdate: "agent_message_chunk", content: { type: "text", text } });
const systemError = {
  sessionUpdate: "session_info_update",
  _meta: { codex: { threadStatus: { type: "systemError" } } },
};
const signedOut = "Stand-in isn't signed in, or its key was refused (Bad key). Settings › Setup.";

// After a systemError, Codex's next message is the reason, plain or JSON, and no text of the chat.
// With Copilot a last message that begins with "Error: " is a failure, but the further chunk "."
// makes it ordinary text. Another program's words aren't read that way. Of the errors in the
// protocol, 401 leads to Setup, and data.details goes before the general message.
test.each<[string, Json[], string[], string | undefined]>([
  ["Codex", [say("I look."), systemError, say("Too many requests\n\n"), DONE], ["I look."], "Too many requests"],
  ["Codex", [systemError, say('{"error":{"code":"quota","message":"No credit"}}'), DONE], [], "No credit"],
  ["Copilot", [say("I look."), say("Error: Failed to get it"), DONE], ["I look."], "Failed to get it"],
  ["Copilot", [say("Error: pin is open"), say("."), DONE], ["Error: pin is open."], undefined],
  ["another", [say("Error: pin is open"), DONE], ["Error: pin is open"], undefined],
  ["Gemini", [{ error: { code: 401, message: '{"error":{"message":"Bad key"}}' } }], [], signedOut],
  ["another", [{ error: { code: -32603, message: "Internal error", data: { details: "Busy" } } }], [], "Busy"],
])("how a turn of %s ends (%#)", async (name, answer, texts, error) => {
  const { driver, events, turn } = chat("acp", { command: answering(name, OPENED, answer) });
  expect(await turn()).toEqual({ type: "turn.end", status: error ? "failed" : "completed", error });
  await driver.stop();
  expect(events.flatMap((event) => (event.type === "text" ? [event.text] : []))).toEqual(texts);
});

test("OpenCode's call starts once its input is written", async () => {
  const call = { toolCallId: "c1", title: "vesk_part_get" };
  const answer = [
    { sessionUpdate: "tool_call", ...call, status: "pending", rawInput: {} },
    { sessionUpdate: "tool_call_update", ...call, status: "in_progress", rawInput: { ref: "R1" } },
    DONE,
  ];
  const { driver, events, turn } = chat("acp", { command: answering("OpenCode", OPENED, answer) });
  await turn();
  await driver.stop();
  // Matching a list of one also demands that no start was told for the empty input before.
  expect(events.filter(({ type }) => type === "tool.start")).toMatchObject([{ input: { ref: "R1" } }]);
});

test("Gemini CLI's list of models is offered and chosen from", async () => {
  const availableModels = ["auto", "pro"].map((modelId) => ({ modelId, name: modelId }));
  const opened = [{ result: { sessionId: "s", models: { availableModels, currentModelId: "auto" } } }];
  // The replies stand for the opening, the session, the choice of a model and the prompt. If the
  // prompt went out before the choice, it would get the empty result.
  const { driver, events, folder, turn } = chat("acp", { command: answering("g", opened, [{ result: {} }], [DONE]) });
  await turn("Go.", { model: "pro" });
  await driver.stop();
  expect(events.find((event) => event.type === "options")!.options).toMatchObject([
    { category: "model", values: [{ value: "auto" }, { value: "pro" }] },
  ]);
  expect(readFileSync(join(folder, "asked"), "utf8")).toContain(
    'set_model","params":{"sessionId":"s","modelId":"pro"}',
  );
});

const agent = (id: string) => harnessOf(fromTemplate(templateById(id)!));

const mcp = { url: "http://127.0.0.1:1/mcp/c1", token: "0123abcd" };

test("Codex has the design tools in its configuration, and their token in no variable", async () => {
  // The program first writes its environment to a file and then becomes the scripted one, so the
  // test sees what the driver handed over.
  const command = program(`env > env; exec ${answering("Codex", OPENED, [DONE])}`);
  // The quotes and the space in this path break a helper command that isn't quoted for the shell.
  const privateDir = join(scratch(), `it's "mine"`);
  const { driver, folder, turn } = chat("acp", { command, mcp, privateDir, harness: { env: agent("codex").env! } });
  await turn();
  const env = readFileSync(join(folder, "env"), "utf8");
  const { url, http_headers_helper } = JSON.parse(/^CODEX_CONFIG=(.*)$/m.exec(env)![1]!).mcp_servers.vesk;
  // The helper is a shell command that prints the header. It has to run before stop, which empties
  // the private folder.
  expect([url, String(execSync(http_headers_helper))]).toEqual([mcp.url, '{"Authorization":"Bearer 0123abcd"}']);
  expect(env).not.toContain(mcp.token);
  await driver.stop();
  expect(readdirSync(privateDir)).toEqual([]);
  expect([agent("codex"), agent("opencode")].map(namesTools)).toEqual([true, false]);
});

const LIST = "home/.gemini/trustedFolders.json";

// An @ becomes the scratch folder. The outcome true means that a variable gives trust, a string is
// part of the notice, and false means neither. The nearest entry decides. In the first row
// @/designs/b merely shares the beginning of its name with board and doesn't cover it, but with
// TRUST_PARENT the same entry covers @/designs and so board too.
test.each<[string, Record<string, string>, boolean | string]>([
  ["nothing said", { [LIST]: '{"@/designs/b": "DO_NOT_TRUST"}' }, true],
  ["settings above", { "designs/.env": "" }, "would then also obey @/designs/.env"],
  ["distrusted", { [LIST]: '{"@/designs/board": "DO_NOT_TRUST"} // mine' }, "you told it not to"],
  ["distrusted nearer", { [LIST]: '{"@": "TRUST_FOLDER", "@/designs": "DO_NOT_TRUST"}' }, "you told it not to"],
  ["trusted nearer", { [LIST]: '{"@": "DO_NOT_TRUST", "@/designs/b": "TRUST_PARENT"}', "designs/.env": "" }, false],
  ["a broken list", { [LIST]: "{" }, "can’t be read"],
  ["no check", { "home/.gemini/settings.json": '{"security":{"folderTrust":{"enabled":false}}}', ".env": "" }, false],
])("Gemini CLI is given trust, needs none, or the person is told why not: %s", (_, files, outcome) => {
  const top = scratch();
  for (const [name, text] of Object.entries({ "designs/board/a": "", ...files })) {
    mkdirSync(dirname(join(top, name)), { recursive: true });
    writeFileSync(join(top, name), text.replaceAll("@", top));
  }
  expect(geminiTrust(agent("gemini"), join(top, "designs/board"), { GEMINI_CLI_HOME: join(top, "home") })).toEqual({
    env: outcome === true ? { GEMINI_CLI_TRUST_WORKSPACE: "true" } : {},
    notice: typeof outcome === "string" ? expect.stringContaining(outcome.replace("@", top)) : undefined,
  });
});

test("a program without the design tools is told of once", async () => {
  const harness = { trust: agent("gemini").trust!, env: { GEMINI_CLI_TRUST_WORKSPACE: "false" } };
  // There are two prompts in one chat, and the match with a list of one fails if the second turn
  // repeats the notice.
  const { driver, events, turn } = chat("acp", { command: answering("g", OPENED, [DONE], [DONE]), mcp, harness });
  await turn();
  await turn();
  await driver.stop();
  expect(events.filter(({ type }) => type === "notice")).toMatchObject([
    { text: expect.stringMatching(/none of Vesk’s design tools.* restart Vesk/) },
  ]);
});
