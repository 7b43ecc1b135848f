/*
 * Drives whole chats through a hub whose agent follows a script, and checks them from three sides:
 * the event log, the state of the thread and the messages that the agent heard. A send either
 * starts a turn or joins the queue, and `scene.turns` waits until the given number of turns has
 * ended, counting stopped and failed ones. Tests that need an exact moment hold the project or a
 * spied function at a barrier. After a restart the hub must be read from the scene again. The last
 * two tests call the text helpers directly, without a hub.
 */
import { cpSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { Hub } from "@gavrovesk/hub/hub";
import * as steps from "@gavrovesk/hub/hub/steps";
import { compactInput, withContext } from "@gavrovesk/hub/hub/turns";
import { EventStore } from "@gavrovesk/hub/store";
import { afterEach, describe, expect, it, vi } from "vitest";
import { scratch } from "../../../../testing/kicad.js";
import { kicadAt } from "../../../../testing/kicads.js";
import { eventually } from "../../../../testing/wait.js";
import { stage } from "./stage.js";

// `changedOutside` is spied on in its module, which later tests share, so a mock left in place
// would reach them too.
afterEach(() => vi.restoreAllMocks());

/** A point that somebody waits at until it is opened. */
function barrier() {
  // The function given to a Promise runs at once, so both empty functions are replaced before the
  // object is returned. `wait` first reports that somebody has arrived and then blocks. Once
  // `open` has been called, later waits pass straight through.
  let open = () => {};
  const passed = new Promise<void>((resolve) => (open = resolve));
  let reach = () => {};
  const reached = new Promise<void>((resolve) => (reach = resolve));
  const wait = async () => {
    reach();
    await passed;
  };
  return { open, reached, wait };
}

describe("a message", () => {
  // The stream-json agent reports its list of tasks through a tool call, so the update lies
  // between a start and an end. With acp the update comes alone.
  it.each([
    ["stream-json", ["ToolStarted", "TodosUpdated", "ToolEnded"]],
    ["acp", ["TodosUpdated"]],
  ] as const)("goes its whole road with a %s agent", async (driver, todos) => {
    // The outer list holds turns and the inner one the steps of a turn, played in order: a list of
    // tasks, a text, a file written, the usage.
    const script = {
      turns: [
        [
          { todos: [["Look", "in_progress"]] as [string, string][] },
          { say: "I look." },
          { write: "amp.kicad_sch", text: '(kicad_sch (version 20250114) (paper "A4"))\n' },
          { usage: { input: 900, output: 40 } },
        ],
      ],
    };
    const scene = await stage({ driver, script });
    const { hub, projectId } = scene;
    const threadId = hub.createThread(projectId);
    // Events up to this number belong to setting up the project and the chat, and are cut off
    // below.
    const before = hub.state.seq;
    const sent = await hub.send(threadId, "Look at the board.\nThoroughly.", { stage: "Layout", selection: ["U1"] });
    expect(sent).toEqual({ turnId: scene.thread(threadId).runningTurn });
    await scene.turns(threadId, 1);

    // Versions are recorded while the agent goes on, so their place between its events is not fixed.
    const events = hub.events().filter(({ seq, type }) => seq > before && type !== "DesignObserved");
    const types = events.map(({ type }) => type);
    // The two filtered types may fall anywhere between the agent's events, so only the rest has a
    // fixed order. Their content is checked separately below.
    expect(types.filter((type) => type !== "StepRecorded" && type !== "GateNotice")).toEqual([
      "ThreadRenamed",
      "MessageAdded",
      "TurnStarted",
      "TurnBaseRecorded",
      "SessionBound",
      ...todos,
      "MessageAdded",
      "ToolStarted",
      "ToolEnded",
      "UsageRecorded",
      "TurnEnded",
    ]);
    // Inside this test the name hides the imported module `steps`. The first step belongs to no
    // tool because it is the state before the agent began, and the second holds the file that the
    // agent wrote.
    const steps = scene.events("StepRecorded").map(({ step }) => step);
    expect(steps).toMatchObject([{ toolId: null }, { files: [{ path: "amp.kicad_sch" }] }]);
    expect(scene.events("GateNotice")).toMatchObject([
      { text: "Design files changed without KiCad’s checks:", files: ["amp.kicad_sch"] },
    ]);
    // The turn keeps the first version as its base, with commit and tree, and lists only the later
    // one among its steps.
    expect(scene.thread(threadId).turns).toEqual({
      [scene.events("TurnStarted")[0]!.turnId]: {
        base: steps[0]!.commit,
        baseTree: steps[0]!.tree,
        steps: [steps[1]!.commit],
      },
    });
    // The name of the chat is the first line of the message, without "Thoroughly."
    expect(scene.thread(threadId)).toMatchObject({ title: "Look at the board.", todos: { items: [{ text: "Look" }] } });
    const told = `<vesk_context>
Mode: Agent. Design changes apply as steps the person can undo.
Stage: Layout
Selected: U1
</vesk_context>

Look at the board.
Thoroughly.`;
    // The pattern is tied to the end only, so text may stand in front of the context block.
    expect(scene.heard()).toEqual([expect.stringMatching(new RegExp(`${told}$`))]);
  });

  it("leaves no blank at the end of the chat's name where it is cut", async () => {
    const scene = await stage({ script: { turns: [[{ say: "Yes." }]] } });
    const threadId = scene.hub.createThread(scene.projectId);
    // Twelve times five characters and "again." make 66. The expected name has 59, which is eleven
    // times "Look " and a last "Look", so the blank at position 60 is dropped.
    await scene.hub.send(threadId, `${"Look ".repeat(12)}again.`);
    expect(scene.thread(threadId).title).toMatch(/^(Look ){11}Look$/);
    await scene.turns(threadId, 1);
  });
});

it("leaves no versions of a Plan chat whose agent can't change anything unseen", async () => {
  const scene = await stage({ script: { turns: [[{ run: "ls" }]] } });
  const threadId = scene.hub.createThread(scene.projectId, { mode: "plan" });
  await scene.hub.send(threadId, "Look.");
  await scene.turns(threadId, 1);
  expect(scene.thread(threadId)).toMatchObject({ steps: [], turns: {} });
  // The tool did run and succeed, so the missing versions are not due to an idle turn.
  expect(scene.events("ToolEnded")).toMatchObject([{ ok: true }]);
});

describe("a queue", () => {
  it("goes on after a turn, also for a message in another mode", async () => {
    const scene = await stage();
    const { hub, projectId } = scene;
    const threadId = hub.createThread(projectId);
    // The first send is not awaited, so the second arrives while the first turn is still starting
    // and has to be queued.
    const first = hub.send(threadId, "One.");
    const second = await hub.send(threadId, "Two.", undefined, { mode: "plan" });
    expect(second).toHaveProperty("queued");
    await first;
    await scene.turns(threadId, 2);
    // The mode given with the queued message becomes the mode of the chat when its turn comes, and
    // the agent is told about the change in that message.
    expect(scene.thread(threadId)).toMatchObject({ mode: "plan", queued: [] });
    expect(scene.heard().map((text) => text.split("\n").at(-1))).toEqual(["One.", "Two."]);
    expect(scene.heard()[1]).toContain("Mode: Plan (changed from Agent).");
  });

  it("has what a button sends only once, however many press it, and what is typed as often as it is sent", async () => {
    // A turn that hangs does not end by itself, so the queue stays as it is while the test looks
    // at it.
    const scene = await stage({ script: { turns: [[{ hang: "polite" }]] } });
    const { hub, projectId } = scene;
    const threadId = hub.createThread(projectId);
    const press = (label: string) => hub.send(threadId, `${label} the work.`, undefined, { label });
    const first = await press("Resume");
    // A second press while the turn of the first one runs gets the same answer, the running turn's
    // id, and queues nothing.
    expect(await press("Resume")).toEqual(first);
    expect(await press("Check")).toEqual(await press("Check"));
    // The text equals that of the button, but there is no label, so it counts as typed and gets
    // its own place in the queue.
    await hub.send(threadId, "Check the work.");
    expect(scene.thread(threadId).queued).toMatchObject([{ label: "Check" }, { text: "Check the work." }]);
  });

  it("is held by Stop, and gives way to the message chosen with Send now", async () => {
    const scene = await stage({ script: { turns: [[{ hang: "polite" }]] } });
    const { hub, projectId } = scene;
    const threadId = hub.createThread(projectId);
    await hub.send(threadId, "One.");
    await hub.send(threadId, "Two.");
    const chosen = (await hub.send(threadId, "Three.")) as { queued: string };
    // This stops the running turn and starts "Three." in its place. "Two." keeps waiting and is
    // not held, because the person chose another message and did not stop the work.
    await hub.sendNow(threadId, chosen.queued);
    await eventually(() => expect(scene.heard()).toHaveLength(2));
    expect(scene.thread(threadId).queued).toMatchObject([{ text: "Two.", held: false }]);
    // Stop, by contrast, holds the queue: without `held`, "Two." would start as soon as this turn
    // had ended.
    hub.interrupt(threadId);
    await scene.turns(threadId, 2);
    expect(scene.thread(threadId).queued).toMatchObject([{ text: "Two.", held: true }]);
    expect(scene.events("TurnEnded").map(({ status }) => status)).toEqual(["interrupted", "interrupted"]);
  });

  it("waits for the person after a restart in the middle of a turn, and the session goes on", async () => {
    const scene = await stage({ script: { turns: [[{ hang: "polite" }], [{ say: "Again." }]] } });
    const threadId = scene.hub.createThread(scene.projectId);
    await scene.hub.send(threadId, "One.");
    await scene.hub.send(threadId, "Two.");
    // Both waits come before the restart. The session has to be in the log for the next program to
    // resume it, and the agent must have heard the message for the turn to be in its middle.
    await eventually(() => expect(scene.thread(threadId).sessionId).not.toBeNull());
    await eventually(() => expect(scene.heard()).toHaveLength(1));
    // The turn's end is only written at the next start, so it carries this earlier time as the
    // last sign of life.
    const { updatedAt: heardAt } = scene.thread(threadId);
    await scene.restart();
    const { hub } = scene;
    expect(scene.events("TurnEnded")).toMatchObject([{ status: "interrupted", error: "hub restarted", heardAt }]);
    expect(scene.thread(threadId)).toMatchObject({ runningTurn: null, queued: [{ text: "Two.", held: true }] });
    await hub.sendNow(threadId, scene.thread(threadId).queued![0]!.id);
    await scene.turns(threadId, 2);
    expect(scene.heard().map((text) => text.split("\n").at(-1))).toEqual(["One.", "Two."]);
    // A second restart finds no open turn and an already held queue, so it must add no event to
    // the log.
    const seq = hub.state.seq;
    await scene.restart();
    expect(scene.hub.state.seq).toBe(seq);
  });
});

it("has what had come of a reply when the hub was killed, told as cut off, and a whole reply only once", async () => {
  const script = { turns: [[{ say: "It needs 10 µF" }, { hang: "polite" as const }]] };
  const scene = await stage({ driver: "acp", script, watch: false });
  const { hub, projectId } = scene;
  const threadId = hub.createThread(projectId);
  await hub.send(threadId, "Which capacitor?");
  // A second store on the same database reads what the running hub has saved. The reply is kept
  // there while it is still coming, before there is a `MessageAdded` for it.
  const log = new EventStore(join(scene.home, "events.sqlite"));
  await eventually(() => expect(log.keptReply(threadId)).toBe("It needs 10 µF"));

  // As a kill leaves it.
  const home = join(scratch("killed"), "home");
  // The copy is made while the hub runs and the turn hangs, so nothing has been closed or finished
  // in it.
  cpSync(scene.home, home, { recursive: true });
  const store = new EventStore(join(home, "events.sqlite"));
  const next = new Hub({ store, harnesses: [], dataDir: home, watch: false, library: false });
  // The interrupted reply is there as soon as the hub has been built. The added "…" marks it as
  // cut off.
  expect(next.state.threads[threadId]!.items.slice(-2)).toMatchObject([
    { role: "assistant", text: "It needs 10 µF …" },
    { status: "interrupted", error: "hub restarted" },
  ]);
  await next.close();

  // The first hub never died, so its reply is stored by the ordinary end of the turn, without the
  // mark and only once.
  hub.interrupt(threadId);
  await scene.turns(threadId, 1);
  expect(scene.events("MessageAdded").map(({ text }) => text)).toEqual(["Which capacitor?", "It needs 10 µF"]);
  // Once the text is a message, the kept copy is gone from both databases. Otherwise the next
  // start would add it a second time.
  expect([store, log].map((each) => each.keptReply(threadId))).toEqual([null, null]);
});

describe("a Stop before the agent has the message", () => {
  it("keeps the message from it, whatever the start waits for", async () => {
    const scene = await stage();
    const { hub, projectId } = scene;
    const threadId = hub.createThread(projectId);
    await hub.send(threadId, "One.");
    await scene.turns(threadId, 1);

    const section = barrier();
    // The promise is not awaited, as it settles only after `open`, and waiting here would block
    // the test for good. Until then the start of the second turn cannot enter the project's
    // exclusive section.
    void hub.exclusive(projectId, section.wait, "a test");
    const two = hub.send(threadId, "Two.");
    hub.interrupt(threadId);
    section.open();
    await two;

    // The comparison with the last turn may run KiCad's checks, which takes long on a large board.
    const check = barrier();
    vi.spyOn(steps, "changedOutside").mockImplementation(() => check.wait().then(() => null));
    const three = hub.send(threadId, "Three.");
    // Only when the comparison has begun does the Stop fall into it. An earlier one would test the
    // same wait as the case above.
    await check.reached;
    hub.interrupt(threadId);
    check.open();
    await three;

    // A turn that was stopped before the agent got its message still ends with an event, so three
    // are counted although the agent heard one message.
    await scene.turns(threadId, 3);
    expect(scene.events("TurnEnded").map(({ status }) => status)).toEqual(["completed", "interrupted", "interrupted"]);
    expect(scene.heard()).toHaveLength(1);
  });

  it("tells it with the next message what others had changed before that", async () => {
    const scene = await stage({ watch: false });
    const { hub, projectId, root } = scene;
    const threadId = hub.createThread(projectId);
    await hub.send(threadId, "One.");
    await scene.turns(threadId, 1);
    // The change is made before the second message, whose turn is stopped before the agent hears
    // of it. That turn must not mark the change as told.
    writeFileSync(join(root, "amp.kicad_sch"), "(kicad_sch)");
    const section = barrier();
    void hub.exclusive(projectId, section.wait, "a test");
    const two = hub.send(threadId, "Two.");
    hub.interrupt(threadId);
    section.open();
    await two;
    await hub.send(threadId, "Three.");
    await scene.turns(threadId, 3);
    // Index 1 is "Three.", since "Two." never reached the agent.
    expect(scene.heard()[1]).toContain("outside this chat since your last message: amp.kicad_sch.\n");
  });

  it("lets the message go that was chosen in its place", async () => {
    const scene = await stage();
    const { hub, projectId } = scene;
    const threadId = hub.createThread(projectId);
    const section = barrier();
    void hub.exclusive(projectId, section.wait, "a test");
    const one = hub.send(threadId, "One.");
    // The project is held, so the first turn is still starting, and this message and the next go
    // into the queue.
    await hub.send(threadId, "Two.");
    const three = (await hub.send(threadId, "Three.")) as { queued: string };
    await hub.sendNow(threadId, three.queued);
    section.open();
    await one;
    // The first turn counts among the three although its message was dropped. "Three." goes first
    // because it was chosen, and "Two." follows from the queue.
    await scene.turns(threadId, 3);
    expect(scene.heard().map((text) => text.split("\n").at(-1))).toEqual(["Three.", "Two."]);
  });
});

it.each([
  ["agent", "Stand-in was removed. Add it again in Settings › Agents."],
  ["project", "This chat’s project was removed."],
])("a turn without its %s says why it can't start, and holds the queue", async (missing, error) => {
  const scene = await stage();
  const { hub, projectId } = scene;
  const threadId = hub.createThread(projectId);
  // One complete turn shows that the chat works before its agent or project is removed.
  await hub.send(threadId, "Zero.");
  await scene.turns(threadId, 1);
  if (missing === "agent") hub.removeAgent("stand-in");
  else hub.removeProject(projectId);
  // Not awaited, so that "Two." is already in the queue when the first message fails and there is
  // something to hold.
  const sent = hub.send(threadId, "One.");
  await hub.send(threadId, "Two.");
  await expect(sent).rejects.toThrow(error);
  expect(scene.events("TurnEnded").slice(1)).toMatchObject([{ status: "failed", error }]);
  expect(scene.thread(threadId).queued).toMatchObject([{ held: true }]);
});

describe.each(["stream-json", "acp"] as const)("a chat's %s program", (driver) => {
  it("is replaced by the right one when what it was started with has changed, and the session goes on", async () => {
    const scene = await stage({ driver, script: { turns: [[{ run: "ls amp.kicad_pro" }]] }, watch: false });
    const { hub, projectId, root } = scene;
    // The version in use is fixed by a mock, so that the test can change it later as an update of
    // KiCad would.
    const inUse = vi.spyOn(hub.kicads, "current").mockResolvedValue(kicadAt("/kicad/9.0.7"));
    const { command } = hub.harnesses()[0]!;
    const threadId = hub.createThread(projectId);
    await hub.send(threadId, "One.");
    await scene.turns(threadId, 1);
    const first = hub.live.get(threadId)!;
    // `stop` is wrapped and bound to its driver. When the old program has ended, `alone` records
    // whether the chat still has it as its live one, which means that no successor was registered
    // before.
    const stop = first.driver.stop.bind(first.driver);
    let alone = false;
    first.driver.stop = async () => {
      await stop();
      alone = hub.live.get(threadId) === first;
    };

    // The folder comes back under the same path but is another one on the disk. A program that was
    // started in the old one would keep a deleted working folder, and its `ls amp.kicad_pro` would
    // fail.
    cpSync(root, `${root}-copy`, { recursive: true });
    rmSync(root, { recursive: true });
    cpSync(`${root}-copy`, root, { recursive: true });
    await hub.send(threadId, "Two.");
    await scene.turns(threadId, 2);
    expect(hub.live.get(threadId)).not.toBe(first);
    expect(alone, "no other program until the first has ended").toBe(true);

    // No program can be started with this command, so the third turn fails with the message below
    // and the agent hears nothing. The right command is put back for the fourth.
    hub.agents.update("stand-in", { command: "nodee" });
    const lost = "Stand-in isn't installed, or Vesk can't find it (nodee). Settings › Setup.";
    await hub.send(threadId, "Three.");
    await scene.turns(threadId, 3);
    hub.agents.update("stand-in", { command });
    await hub.send(threadId, "Four.");
    await scene.turns(threadId, 4);
    const second = hub.live.get(threadId);
    // Nothing has changed since the fourth message, so the same program must answer.
    await hub.send(threadId, "Five.");
    await scene.turns(threadId, 5);
    expect(hub.live.get(threadId)).toBe(second);
    inUse.mockResolvedValue(kicadAt("/kicad/9.0.8"));
    await hub.send(threadId, "Six.");
    await scene.turns(threadId, 6);
    const third = hub.live.get(threadId);
    expect(third).not.toBe(second);
    hub.setThreadModel(threadId, "other");
    await hub.send(threadId, "Seven.");
    await scene.turns(threadId, 7);
    // The stream-json program gets its model as an argument at the start and has to be replaced
    // for a new one. The acp program stays.
    expect(hub.live.get(threadId) === third, "a model that is an argument").toBe(driver === "acp");

    // Turns without an error give an empty list, which `flatMap` drops, so only the failed third
    // turn is left.
    expect(scene.events("TurnEnded").flatMap(({ error }) => error ?? [])).toEqual([lost]);
    // Seven messages less the failed one make six tool calls, each of them run in a folder that
    // exists.
    expect(scene.events("ToolEnded").map(({ ok }) => ok)).toEqual(Array(6).fill(true));
    // A single binding over all these programs means that each later one resumed the first
    // session.
    expect(scene.events("SessionBound")).toHaveLength(1);
    const heard = scene.heard().map((text) => text.split("\n").at(-1));
    expect(heard).toEqual(["One.", "Two.", "Four.", "Five.", "Six.", "Seven."]);
  });

  it("ends when it idles, and the next message finds its session", async () => {
    const scene = await stage({ driver, agentIdleMs: 50 });
    const { hub, projectId } = scene;
    const threadId = hub.createThread(projectId);
    for (const [at, text] of ["One.", "Two."].entries()) {
      await hub.send(threadId, text);
      await scene.turns(threadId, at + 1);
      // The next message must not be sent before the idle program is gone, or it would simply be
      // answered by the same one.
      await eventually(() => expect(hub.live.size).toBe(0));
    }
    expect(scene.events("TurnEnded").map(({ status }) => status)).toEqual(["completed", "completed"]);
    expect(scene.events("SessionBound")).toHaveLength(1);
    expect(scene.heard()).toHaveLength(2);
  });

  it("tells each time that it has lost its session, and with it what stands in the chat", async () => {
    const scene = await stage({ driver, agentIdleMs: 50 });
    const { hub, projectId, sessions } = scene;
    const threadId = hub.createThread(projectId);
    for (const [at, text] of ["One.", "Two.", "Three."].entries()) {
      await hub.send(threadId, text);
      await scene.turns(threadId, at + 1);
      await eventually(() => expect(hub.live.size).toBe(0));
      // The sessions are deleted only after the program has ended, so the next one looks for its
      // session and finds none.
      rmSync(sessions, { recursive: true });
    }
    const lost = "Stand-in lost its session: it knows nothing from before your last message.";
    // Three messages give two notices, because the first had no earlier session to lose.
    expect(scene.events("GateNotice").map(({ text }) => text)).toEqual([lost, lost]);
  });
});

it("says once in a chat what each of its programs has to say of how it runs", async () => {
  const scene = await stage({ driver: "acp", agentIdleMs: 50, mcp: true, agent: { trust: "gemini" } });
  const { hub, projectId, root } = scene;
  // The folder has to exist before the first program starts, since the notice is about what the
  // agent would obey in the project.
  mkdirSync(join(root, ".gemini"));
  const threadId = hub.createThread(projectId);
  for (const [at, text] of ["One.", "Two."].entries()) {
    await hub.send(threadId, text);
    await scene.turns(threadId, at + 1);
    await eventually(() => expect(hub.live.size).toBe(0));
  }
  // Two programs have run, one for each message, and both had the same thing to say. The chat
  // shows it once.
  expect(scene.events("GateNotice").map(({ text }) => text)).toEqual([
    expect.stringContaining("it would then also obey"),
  ]);
});

it("keeps a program that idles when its session would end with it", async () => {
  const scene = await stage({ driver: "acp", agentIdleMs: 20 });
  const { hub, projectId, home } = scene;
  // The arguments are replaced by the script alone. Started like this, the agent offers no way to
  // resume its session, so ending the program would lose it.
  hub.agents.update("stand-in", { args: ["--script", join(home, "script.json")] });
  const threadId = hub.createThread(projectId);
  await hub.send(threadId, "One.");
  await scene.turns(threadId, 1);
  const live = hub.live.get(threadId)!;
  const asked = vi.spyOn(live.driver, "resumable");
  // The spy still calls the real method. More than one result means that the idle time has run out
  // repeatedly and the program was spared each time, not just that the first check was still to
  // come.
  await eventually(() => expect(asked.mock.results.length).toBeGreaterThan(1));
  expect([live.ending, hub.live.get(threadId)]).toEqual([undefined, live]);
});

// An empty selection gives no line of its own, the news are joined with semicolons, and lines on
// outside changes are taken over whole. The message keeps its own line break at the end.
it("tells the agent where the person is and what changed", () => {
  const context = { stage: "Schematic", selection: [] };
  const news = ["REQ-1 (person)", "+2 more"];
  const outside = "Design changed outside this chat since your last message: a.kicad_pcb.";
  expect(withContext("Go.\n", { mode: "direct", previous: "plan", context, news, outside: [outside] })).toBe(
    `<vesk_context>
Mode: Agent (changed from Plan). Design changes apply as steps the person can undo.
Stage: Schematic
Changed in the Brief since your last message: REQ-1 (person); +2 more.
${outside}
</vesk_context>

Go.
`,
  );
});

it("keeps a long tool input short in the log", () => {
  // The JSON around the text takes 11 characters, and with 4085 letters that makes exactly 4096.
  // At this length the same object comes back, not a copy.
  const short = { text: "a".repeat(4085) };
  expect(JSON.stringify(short)).toHaveLength(4096);
  expect(compactInput(short)).toBe(short);
  // The object under `d` is the first one too deep to be kept, so all of it, the list included,
  // becomes "{…}".
  const deep = { a: { b: { c: { d: { e: { f: 1 }, list: [1, 2] } } } } };
  // "ä" takes two bytes in UTF-8, so 4500 of them are reported as 9000 bytes while 200 characters
  // are kept. The hash still tells two long texts with the same beginning apart. Lists are cut to
  // 50 entries, and the number stays.
  expect(compactInput({ text: "ä".repeat(4500), n: 1, list: Array(60).fill(0), deep })).toEqual({
    text: expect.stringMatching(/^ä{200}… \[9000 bytes, sha256 [0-9a-f]{16}\]$/),
    n: 1,
    list: Array(50).fill(0),
    deep: { a: { b: { c: { d: "{…}" } } } },
  });
});
