// Both drivers with programs that really run: the stand-in agents, and a few lines of shell.

import { cpSync, existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { DriverEvent } from "@gavrovesk/hub/drivers/types";
import type { DriverName } from "@gavrovesk/protocol/wire/agents";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import type { Script, Step } from "../../../../testing/agents/script.mjs";
import { scratch } from "../../../../testing/kicad.js";
import { eventually } from "../../../../testing/wait.js";
import { allHang, type Chat, chat, chatServer, program, runningOf } from "./stage.js";

const DRIVERS: DriverName[] = ["stream-json", "acp"];

const textsOf = (events: DriverEvent[]) => events.flatMap((event) => (event.type === "text" ? [event.text] : []));

const endsOf = (events: DriverEvent[]) => events.filter((event) => event.type === "turn.end");

describe.each(DRIVERS)("%s", (name) => {
  let hub: Awaited<ReturnType<typeof chatServer>>;
  beforeAll(async () => {
    hub = await chatServer();
  });
  afterAll(() => hub.close());

  test("a turn with tools, refusals, a to-do list and usage", async () => {
    // One turn takes several paths: a call that works, one that its tool refuses (VBUS), a command
    // that isn't allowed and a write that is. U+2028 counts as a line end for some readers, yet
    // JSON leaves it unescaped in a string, so a driver that split its input there would cut the
    // to-do message in two.
    const script: Script = {
      models: ["a", "b"],
      turns: [
        [
          { todos: [["Look\u2028around", "in_progress"]] },
          { say: "I look." },
          { tool: "board_get", input: { net: "GND" } },
          { tool: "board_get", input: { net: "VBUS" } },
          { run: "cat secret" },
          { write: "notes.md", text: "Fine." },
          { say: "All fine." },
          {
            usage: { input: 90, output: 4, cacheRead: 2, cacheWrite: 1, costUsd: 0.5, context: 95, contextWindow: 200 },
          },
        ],
      ],
    };
    const { driver, events, folder, turn } = chat(name, { script, ...hub.options });
    expect(await turn("Go.", { model: "b" })).toEqual({ type: "turn.end", status: "completed" });
    await driver.stop();

    const todos = events.find((event) => event.type === "todos")!;
    expect(todos.change).toMatchObject({ items: [{ id: "1", text: "Look\u2028around", status: "in_progress" }] });
    expect(textsOf(events)).toEqual(["I look.", "All fine."]);
    const names = new Map(events.flatMap((event) => (event.type === "tool.start" ? [[event.toolId, event.name]] : [])));
    // A tool.end has only the id of its call, hence the map of names. Each call becomes a pair of
    // name and outcome, the reason where one was given and otherwise ok: a refused command reads
    // ["Bash", "That is secret."], a good write ["Write", true].
    const calls = events.flatMap((event) =>
      event.type === "tool.end" ? [[names.get(event.toolId), event.reason ?? event.ok]] : [],
    );
    const tools = calls.filter(([tool]) => tool !== "TodoWrite");
    if (name === "acp")
      expect(tools).toEqual([
        ["vesk_board_get", true],
        ["vesk_board_get", "No net VBUS."],
        ["cat secret", "Not allowed."],
        ["Write notes.md", true],
      ]);
    else {
      expect(tools).toEqual([
        ["mcp__vesk__board_get", true],
        ["mcp__vesk__board_get", "No net VBUS."],
        ["Bash", "That is secret."],
        ["Write", true],
      ]);
      expect(hub.told.filter(({ tool_name }) => tool_name === "Write").map(({ hook }) => hook)).toEqual([
        "/hooks/pre/c1",
        "/hooks/tool/c1",
      ]);
    }
    expect(existsSync(join(folder, "notes.md"))).toBe(true);
    expect(events.find((event) => event.type === "usage")!.usage).toEqual({
      ...{ input: 90, output: 4, cacheRead: 2, cacheWrite: 1, costUsd: 0.5, context: 95, contextWindow: 200 },
      model: "b",
    });
  });

  test("a chat goes on in its session, whatever process serves it", async () => {
    const sessions = scratch("sessions");
    // Turns are counted by the session and not by the process: the program that follows the exit
    // goes on with the fourth, and the fifth turn, in the later chat, gets the last entry again.
    const script: Script = {
      turns: [[{ say: "One." }], [{ say: "Two." }], [{ say: "Three." }, { die: 0 }], [{ say: "Four." }]],
    };
    const first = chat(name, { script, sessions });
    await first.turn();
    await first.turn("Go on.", { effort: "high" });
    // An exit code of 0 is a failure too when the turn has had no result.
    expect((await first.turn("Go on.", { effort: "high" })).error).toMatch(/exited \(0\)$/);
    await first.turn();
    await first.driver.stop();
    expect(textsOf(first.events)).toEqual(["One.", "Two.", "Three.", "Four."]);
    const { sessionId } = first.events.find((event) => event.type === "session")!;

    const later = chat(name, { script, sessions, sessionId });
    expect(await later.turn()).toMatchObject({ status: "completed" });
    await later.driver.stop();
    expect(textsOf(later.events)).toEqual(["Four."]);

    // A session that the program does not know any more must not end the chat.
    const lost = chat(name, { script, sessions: scratch("sessions"), sessionId });
    // The new folder holds no conversation, so the turn begins with the script's first entry
    // again, under a new id.
    expect(await lost.turn()).toMatchObject({ status: "completed" });
    await lost.driver.stop();
    expect(textsOf(lost.events)).toEqual(["One."]);
    expect(lost.events.find((event) => event.type === "session")).toMatchObject({ forgot: true });
    expect(lost.events.find((event) => event.type === "session")!.sessionId).not.toBe(sessionId);
    const others = [...first.events, ...later.events].filter((event) => event.type === "session");
    expect(others.filter(({ forgot }) => forgot)).toEqual([]);
  });

  test("a program that can't be started, or stops for a reason of its own", async () => {
    const missing = chat(name, { command: "no-such-program-anywhere" });
    expect((await missing.turn()).error).toBe(
      "Stand-in isn't installed, or Vesk can't find it (no-such-program-anywhere). Settings › Setup.",
    );
    // Node reports ENOENT for a missing working folder as well as for a missing program, so the
    // two must be told apart for the message to name the right one.
    const nowhere = chat(name, { cwd: "/no/such/folder" });
    expect((await nowhere.turn()).error).toBe("Could not start Stand-in: there is no folder /no/such/folder");
    const broken = chat(name, { command: program("echo 'No licence.' >&2; exit 3") });
    expect((await broken.turn()).error).toMatch(/agent exited \(3\) No licence\.$/);
    const crashing = chat(name, { command: program("exec node /no/such/agent.js") });
    expect((await crashing.turn()).error).toMatch(
      /agent exited \(1\) Error: Cannot find module '\/no\/such\/agent.js'\n/,
    );

    // Both turns run in one chat, so a failed turn leaves it usable. The reason for stopping keeps
    // each protocol's form: acp puts max_tokens into words, stream-json passes on a name of its
    // own.
    const { driver, turn } = chat(name, { script: { turns: [[{ fail: "Overloaded." }], [{ stop: "max_tokens" }]] } });
    expect(await turn()).toEqual({ type: "turn.end", status: "failed", error: "Overloaded." });
    expect((await turn()).error).toBe(name === "acp" ? "stopped: max tokens" : "error_max_tokens");
    await driver.stop();
  });
});

describe.each(DRIVERS)("%s: every turn ends once, and nothing runs on", (name) => {
  // The sleep is a background child that outlasts its shell and, with its output sent away,
  // doesn't hold the program's pipes open. Ending the program alone would leave it running.
  const usual: Step[] = [{ say: "One." }, { run: "sleep 1000 >/dev/null 2>&1 &" }, { say: "Two." }];
  const phases = ["start", "open", "load", ...(name === "acp" ? ["choose"] : [])] as const;
  // Numbers are positions in the usual turn: 0 to 2 put the bad step before the step of that
  // index, and 3 puts it after the last. With the phases that makes 7 places for stream-json and 8
  // for acp.
  const places = [...phases, ...usual.map((_, i) => i), usual.length];

  /** An earlier session of the chat. */
  const sessions = scratch("sessions");
  let sessionId: string;
  beforeAll(async () => {
    const { driver, events, turn } = chat(name, { sessions });
    await turn();
    await driver.stop();
    sessionId = events.find((event) => event.type === "session")!.sessionId;
  });

  /** A chat whose program comes to a bad step at one place. */
  function stuck(place: (typeof places)[number], step: Step): Chat {
    const script: Script = { turns: [usual], models: ["a", "b"] };
    // toSpliced copies, which matters because all the chats share the usual steps. Place 1 with a
    // die gives: say One, die, run the sleep, say Two.
    if (typeof place === "number") script.turns = [usual.toSpliced(place, 0, step)];
    else script[place as "start"] = [step];
    const own = scratch("sessions");
    // A new session is only opened when there is none to load.
    if (place !== "open") cpSync(sessions, own, { recursive: true });
    // acp gets the id in each case: at "open" the folder is empty, so nothing can be loaded and a
    // new session is opened. stream-json gets it for "load" alone and otherwise begins a new
    // session.
    return chat(name, { script, sessions: own, sessionId: name === "acp" || place === "load" ? sessionId : null });
  }

  test.each<[string, Step, "dies" | "is interrupted" | "is stopped"]>([
    ["exits", { die: 3 }, "dies"],
    ["is killed", { die: "SIGKILL" }, "dies"],
    ["hangs", { hang: "polite" }, "is interrupted"],
    ["hangs for good", { hang: "deaf" }, "is interrupted"],
    ["hangs for good", { hang: "deaf" }, "is stopped"],
  ])("it %s (%j) and %s", async (_, step, fate) => {
    const chats = places.map((place) => stuck(place, step));
    for (const { driver } of chats) driver.interruptGraceMs = 300;
    // Held without an await, because under "is stopped" no end of the turn is expected and waiting
    // here could block the test.
    const ends = chats.map(({ turn }) => turn("Go.", { model: "b" }));
    // An interrupt sent before a program has reached its place would test another place than the
    // one named.
    if (fate !== "dies") await allHang(chats);
    if (fate === "is interrupted") for (const { driver } of chats) driver.interrupt();
    if (fate !== "is stopped") await Promise.all(ends);
    // Taken between the end of the turn and stop. Later the lists have to be empty in any case and
    // would not show whether the turn's end alone had cleared the processes away.
    const after = runningOf(chats);
    await Promise.all(chats.map(({ driver }) => driver.stop()));
    expect(runningOf(chats)).toEqual(places.map(() => []));

    const status = { dies: "failed", "is interrupted": "interrupted", "is stopped": undefined }[fate];
    places.forEach((place, i) => {
      // A program that dies of an old session is started afresh, and then all goes well.
      const recovers = name === "stream-json" && place === "load" && fate === "dies";
      // The ends are compared as a list, so a missing one fails as well as a second one.
      const told = endsOf(chats[i]!.events).map((end) => end.status);
      expect(told, `at ${place}`).toEqual(recovers ? ["completed"] : status ? [status] : []);
      // Only a polite program lives on after its turn.
      if (fate !== "is stopped" && step.hang !== "polite" && !recovers) expect(after[i], `at ${place}`).toEqual([]);
    });
  });
});

test("a result that the program printed last wins over its exit", async () => {
  // The read makes the program wait for its message, and the exit follows the result at once.
  // Output and exit reach the driver as separate events whose order can vary, hence the 20 rounds.
  const command = program(`read line; echo '{"type":"result","subtype":"success"}'; exit 3`);
  for (let i = 0; i < 20; i++)
    expect(await chat("stream-json", { command }).turn()).toEqual({ type: "turn.end", status: "completed" });
});

test("stopping removes the private files", async () => {
  const { driver, folder, turn } = chat("stream-json", {});
  await turn();
  expect(readdirSync(join(folder, "run"))).toHaveLength(1);
  await driver.stop();
  expect(readdirSync(join(folder, "run"))).toEqual([]);
});

/** What the person said in the one conversation that a stand-in keeps in a folder. */
function toldTo(sessions: string): string[] {
  // Only the first file is read, so the folder must hold exactly one conversation.
  const [file] = readdirSync(sessions);
  const { said } = JSON.parse(readFileSync(join(sessions, file!), "utf8")) as { said: { by: string; text: string }[] };
  return said.filter(({ by }) => by === "user").map(({ text }) => text);
}

test("the standing instructions come until a first message was answered", async () => {
  const sessions = scratch("sessions");
  // The first turn fails and the empty second one completes. One therefore doesn't count as
  // answered, Two carries the instructions again, and Three goes alone.
  const { driver, turn } = chat("acp", { script: { turns: [[{ fail: "Busy." }], []] }, sessions });
  for (const text of ["One", "Two", "Three"]) await turn(text);
  await driver.stop();
  expect(toldTo(sessions)).toEqual(["Be exact.\n\nOne", "Be exact.\n\nTwo", "Three"]);
});

test("a stand-in for one project does nothing in another", async () => {
  const standIn = fileURLToPath(new URL("../../../../testing/agents/acp.mjs", import.meta.url));
  const args = (only: string) => [standIn, "--script", "script.json", "--only", only];
  const script: Script = { turns: [[{ write: "made", text: "" }]] };
  // The chat runs in its own folder and not in /else, so the script must stay unplayed although
  // the turn completes.
  const { driver, events, folder, turn } = chat("acp", { script, harness: { command: "node", args: args("/else") } });
  expect(await turn()).toEqual({ type: "turn.end", status: "completed" });
  await driver.stop();
  expect(textsOf(events)).toEqual([expect.stringContaining("play my script in /else alone")]);
  expect(existsSync(join(folder, "made"))).toBe(false);
});

test("what a program says after its turn's end is a message of its own", async () => {
  const standIn = fileURLToPath(new URL("../../../../testing/agents/acp.mjs", import.meta.url));
  // The subshell waits in the background until late has content, then copies it to the stdout it
  // shares with the agent, so the driver takes it for the agent's own words. $0 is the argument
  // after the command string, here the path in standIn.
  const args = ["-c", `(until [ -s late ]; do sleep 0.1; done; cat late) & exec "$0" --script script.json`, standIn];
  const { events, driver, folder, turn } = chat("acp", {
    script: { turns: [[{ say: "It builds." }], [{ say: "Fine." }]] },
    harness: { command: "sh", args },
  });
  await turn();
  const { sessionId } = events.find((event) => event.type === "session")!;
  const updates = ["The build ", "is done."].map((text) => {
    const update = { sessionUpdate: "agent_message_chunk", content: { type: "text", text } };
    return `${JSON.stringify({ jsonrpc: "2.0", method: "session/update", params: { sessionId, update } })}\n`;
  });
  // Written only now because the messages need the session's id, and in one go because the loop
  // starts cat as soon as the file isn't empty.
  writeFileSync(join(folder, "late"), updates.join(""));
  await eventually(() => expect(textsOf(events)).toEqual(["It builds.", "The build is done."]));
  await turn();
  await driver.stop();
  expect(textsOf(events)).toEqual(["It builds.", "The build is done.", "Fine."]);
});

test("nothing is sent after an interrupt while the session opens, be it a new one or an earlier one", async () => {
  const sessions = scratch("sessions");
  const first = chat("acp", { sessions });
  const end = first.turn("One");
  // Called with no await in between, so the session can't be open yet.
  first.driver.interrupt();
  expect(await end).toEqual({ type: "turn.end", status: "interrupted" });
  expect(await first.turn("Two")).toEqual({ type: "turn.end", status: "completed" });
  await first.driver.stop();

  const { sessionId } = first.events.find((event) => event.type === "session")!;
  const later = chat("acp", { sessions, sessionId });
  const stopped = later.turn("Three");
  later.driver.interrupt();
  expect(await stopped).toEqual({ type: "turn.end", status: "interrupted" });
  expect(await later.turn("Four")).toEqual({ type: "turn.end", status: "completed" });
  await later.driver.stop();
  // One and Three are missing because they were held back, and the instructions come with Two, the
  // first message that was really sent.
  expect(toldTo(sessions)).toEqual(["Be exact.\n\nTwo", "Four"]);
});

test("a session that ends every program which loads it is given up for a new one", async () => {
  const sessions = scratch("sessions");
  // A program that loads a session exits with 3, so the first turn fails. The second must open a
  // new session instead of loading "old" again, or the chat would be stuck for good.
  const { driver, turn } = chat("acp", { script: { turns: [[]], load: [{ die: 3 }] }, sessions, sessionId: "old" });
  expect(await turn("One")).toMatchObject({ status: "failed", error: expect.stringMatching(/exited \(3\)$/) });
  expect(await turn("Two")).toEqual({ type: "turn.end", status: "completed" });
  await driver.stop();
  expect(toldTo(sessions)).toEqual(["Be exact.\n\nTwo"]);
});

test("a program that says nothing while it starts is given up", async () => {
  const silent = chat("acp", { script: { turns: [[]], open: [{ hang: "polite" }] } });
  silent.driver.silenceMs = 1000;
  expect(await silent.turn()).toEqual({
    type: "turn.end",
    status: "failed",
    error: "Stand-in said nothing for 1 seconds while starting.",
  });
  // As one that speaks another protocol.
  const other = chat("acp", { script: { turns: [[]], start: [{ hang: "polite" }] } });
  // This program is silent from its start, where the first one hangs later, at the opening of a
  // session. That is why the message adds a question about the protocol.
  other.driver.silenceMs = 1000;
  expect((await other.turn()).error).toMatch(/ while starting\. Does it speak the Agent Client Protocol\?/);
  await Promise.all([silent, other].map(({ driver }) => driver.stop()));
  expect(runningOf([silent, other])).toEqual([[], []]);
});
