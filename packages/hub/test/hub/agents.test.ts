import { noteResolved, refusesUnanswered, turnOptions } from "@gavrovesk/hub/hub/agents";
import { describe, expect, it } from "vitest";
import { stage } from "./stage.js";

/**
 * Shared by two tests: once as a model that the agent comes with, once as one that is added to it
 * in the settings.
 */
const choice = { value: "swift", label: "Swift" };

// The agent runs as 1.0.0 and refuses unanswered edits only from 1.0.1 on. It stays available with
// a note on what to update, while `refusesUnanswered` says no.
it("lists an agent that an unreachable hub can't hold back, and says so", async () => {
  const { hub } = await stage({
    watch: false,
    agent: { refusesFrom: "1.0.1", efforts: [{ value: "high", label: "High" }] },
  });
  expect(await hub.listHarnesses()).toEqual([
    {
      id: "stand-in",
      label: "Stand-in",
      driver: "stream-json",
      efforts: [{ value: "high", label: "High" }],
      available: true,
      gate: "refuses",
      gateNote: "Stand-in 1.0.0: edits are not blocked while Vesk is unreachable. Update to 1.0.1 or later.",
      version: "1.0.0",
    },
  ]);
  expect(await refusesUnanswered(hub, "stand-in")).toBe(false);
});

describe("a chat's model", () => {
  it("is the pinned one, then that of layout work, then that of the mode", async () => {
    const { hub, projectId } = await stage({ watch: false, agent: { models: [choice] } });
    const threadId = hub.createThread(projectId);
    hub.writeAgentSettings({
      agents: { "stand-in": { modes: { direct: { model: "usual" } }, layout: { model: "careful" } } },
    });
    // With nothing pinned, the kind of work decides: layout has a model of its own, other work
    // takes that of the chat's mode. The space in " Layout" below makes no difference.
    expect(turnOptions(hub, threadId, "Schematic")).toEqual({ model: "usual", effort: null });
    expect(turnOptions(hub, threadId, " Layout")).toEqual({ model: "careful", effort: null });
    hub.setThreadModel(threadId, " swift ");
    expect(turnOptions(hub, threadId, "Layout")).toEqual({ model: "swift", effort: null });
    // The pin was stored trimmed, so setting `swift` again changes nothing and must not add an
    // event; `seq` would show one.
    const { seq } = hub.state;
    hub.setThreadModel(threadId, "swift");
    expect(hub.state.seq).toBe(seq);
    // A blank name takes the pin away and leaves `null`, not an empty string.
    hub.setThreadModel(threadId, "  ");
    expect(hub.state.threads[threadId]!.model).toBeNull();
    // Neither something that looks like an option nor a value that isn't text gets through as a
    // model.
    for (const value of ["--help", 7]) expect(() => hub.setThreadModel(threadId, value)).toThrow("Not a model name: ");
  });

  it("is pinned to a new chat only when the mode would choose another", async () => {
    const { hub, projectId } = await stage({ watch: false });
    hub.writeAgentSettings({
      agents: { "stand-in": { modes: { direct: { model: "usual" } }, layout: { model: "careful" } } },
    });
    const model = (name: string) => ({ provider: "agent:stand-in", agent: "stand-in", model: name });
    // Picks a model while creating the chat, as opposed to setting it later.
    const made = (name: string, layout = false) => {
      const threadId = hub.createThread(projectId, { model: model(name), layout });
      return hub.state.threads[threadId]!;
    };
    // `usual` is what the mode gives anyway, so the chat stays unpinned and will follow the
    // settings. For layout the default is `careful`, so there it is the other way round: `usual`
    // is pinned and `careful` is not.
    expect(made("usual").model ?? null).toBeNull();
    expect(made("swift").model).toBe("swift");
    expect([made("usual", true).model, made("careful", true).model ?? null]).toEqual(["usual", null]);
    expect(() => hub.createThread(projectId, { model: model("a b") })).toThrow('Model: "model" is not');
    expect(() => hub.createThread(projectId, { harness: "nobody" })).toThrow("Unknown agent: nobody");
    // The only agent is hidden now, which leaves none to start a chat with.
    hub.writeAgentSettings({ agents: { "stand-in": { hidden: true } } });
    expect(() => hub.createThread(projectId)).toThrow("Add an agent in Settings › Setup first.");
  });
});

it("keeps what an alias turned out to be", async () => {
  const { hub, projectId } = await stage({
    watch: false,
    agent: { modelVariants: [{ suffix: "[1m]", label: "1M" }], keepAliases: ["best"] },
  });
  const threadId = hub.createThread(projectId);
  // Of four names sent, one is remembered. `swift[1M]` loses its variant suffix, whatever its
  // case, and is kept as `swift`; `best` is listed in `keepAliases`, and `null` names nothing.
  for (const sent of ["swift[1M]", "swift-2", "best", null]) noteResolved(hub, threadId, sent, "swift-2-20261201");
  expect(hub.agentSettings().offered["stand-in"]?.resolved).toEqual({ swift: "swift-2-20261201" });
});

it("offers an agent's own models beside those that its program lists", async () => {
  const { hub } = await stage({ watch: false });
  hub.updateAgent("stand-in", { models: [choice, { value: "mine", label: "Mine" }] });
  const option = { id: "m", name: "Modell", category: "model" as const, current: "swift" };
  const effort = { id: "e", name: "Effort", category: "thought_level" as const, current: "low", values: [] };
  // `swift` is known to both sides and appears once, under the program's name "Swift 2" instead of
  // "Swift". `mine` is known only to the settings and follows it. Options that aren't about
  // models, like the effort, pass unchanged.
  hub.agentStore.offer("stand-in", [{ ...option, values: [{ value: "swift", name: "Swift 2" }] }, effort], "1.0.0");
  expect(hub.agentSettings().offered["stand-in"]!.options).toEqual([
    effort,
    {
      ...option,
      values: [
        { value: "swift", name: "Swift 2" },
        { value: "mine", name: "Mine" },
      ],
    },
  ]);
  expect(hub.agentStore.state().offered["stand-in"]!.options).toHaveLength(2);
});

it("forgets the models of a program when its agent runs another, and that it was hidden when it is added again", async () => {
  const { hub } = await stage({ watch: false });
  hub.removeAgent("stand-in");
  const add = () => hub.addAgent({ custom: { label: "Own", command: "sh" } });
  const values = [{ value: "m", name: "M" }];
  // Plays the program reporting its one model, then reads the labels of what a chat can be started
  // with.
  const models = async () => {
    hub.agentStore.offer("own", [{ id: "m", name: "Model", category: "model", current: "m", values }], null);
    return (await hub.providers().list()).starts.map(({ label }) => label);
  };
  // The same labels without a new report, so it shows what is still remembered.
  const now = () =>
    hub
      .providers()
      .starts()
      .map(({ label }) => label);
  add();
  expect(await models()).toEqual(["M"]);
  // Other arguments may mean another program, so "M" is dropped and the agent is offered by its
  // own label until it reports again.
  hub.updateAgent("own", { args: ["-x"] });
  expect(now()).toEqual(["Own"]);
  expect(await models()).toEqual(["M"]);
  hub.writeAgentSettings({ agents: { own: { hidden: true } } });
  expect(now()).toEqual([]);
  // Removing has to clear the hidden mark as well, or the agent added under the same id would not
  // show up.
  hub.removeAgent("own");
  add();
  expect(now()).toEqual(["Own"]);
});
