/*
 * Tests the list of agents from its first start to its later changes: which installed programs it
 * begins with, how entries are added, changed and removed, and how the list of an older version is
 * taken over. The store writes changes to agents.json in its folder, so the tests compare its
 * state with that file or open a second store on the same folder. Reading is tested on its own
 * too, where a fault comes back as text and isn't thrown. The test for installed programs is
 * passed in, so the results don't depend on the machine.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { AgentStore, migrate, readAgents } from "@gavrovesk/hub/agents/store";
import { expect, test } from "vitest";
import { scratch } from "../../../../testing/kicad.js";

/**
 * Stands in for the look at the search path: just the named commands count as installed.
 */
const has =
  (...commands: string[]) =>
  (command: string) =>
    commands.includes(command);

test("a first start takes the installed programs, and later ones what the person made of them", () => {
  const home = scratch();
  const file = join(home, "agents.json");
  const store = new AgentStore(home, [], has("claude", "opencode"));
  expect(store.state().agents.map(({ id }) => id)).toEqual(["claude", "opencode"]);
  expect(statSync(file).mode & 0o777).toBe(0o600);

  // Asks the store each time, so it shows the list as it is at the call.
  const ids = () => store.state().agents.map(({ id }) => id);
  const heard: number[] = [];
  const stop = store.onChange(({ agents }) => heard.push(agents.length));
  store.add({ template: "claude" });
  store.add({ custom: { label: " My Agent! ", command: "mine", args: ["--acp"] } });
  store.add({ custom: { label: "§§", command: "mine" } });
  // Ids come from the template or the label. A taken one gets a number, " My Agent! " loses
  // everything but its letters and the gap, and "§§" leaves nothing, so the id falls back to
  // "agent".
  expect(ids()).toEqual(["claude", "opencode", "claude-2", "my-agent", "agent"]);
  expect(heard).toEqual([3, 4, 5]);
  // From here on changes aren't heard, and the count above stays at three.
  stop();

  // Both labels are trimmed and the unknown key "x" is dropped before saving, as the store opened
  // anew shows.
  store.update("my-agent", { label: " Mine ", models: [{ value: "m1", label: " One ", x: 1 }] });
  expect(new AgentStore(home).state().agents[3]).toEqual({
    id: "my-agent",
    template: null,
    label: "Mine",
    driver: "acp",
    command: "mine",
    args: ["--acp"],
    models: [{ value: "m1", label: "One" }],
  });
  // An empty list removes the key, so the entry looks as if models had never been given.
  expect(store.update("my-agent", { models: [] }).agents[3]).not.toHaveProperty("models");

  store.remove("my-agent");
  store.remove("claude-2");
  // ids() is called once and gives a new array, so removing entries doesn't disturb the loop.
  for (const id of ids()) store.remove(id);
  // claude is installed, yet it doesn't come back: a saved empty list is a decision, and only a
  // missing one is filled.
  expect(new AgentStore(home, [], has("claude")).state().agents).toEqual([]);
});

test("what the person asks for in vain changes nothing", () => {
  const home = scratch();
  const store = new AgentStore(home, [], has("claude"));
  // Compared as text afterwards, so even a rewrite with a different layout would be noticed.
  const before = readFileSync(join(home, "agents.json"), "utf8");
  const refusals: [() => unknown, string][] = [
    [() => store.add({ template: "none" }), "No agent template “none”."],
    [() => store.add({}), "Agent: choose a template or give a command."],
    [() => store.add({ custom: { label: " ", command: "x" } }), "Agent: a name is required."],
    [() => store.add({ custom: { label: "X" } }), "Agent: a command is required."],
    [() => store.update("claude", { args: "x" }), "Agent: arguments are a list of text."],
    [() => store.update("claude", { models: [{ value: "-x", label: "X" }] }), "Agent: a model name can't be used."],
    [() => store.update("claude", { models: [{ value: "x", label: "" }] }), "Agent: a model needs a label."],
    [() => store.remove("none"), "No agent “none”."],
  ];
  for (const [ask, words] of refusals) expect(ask).toThrow(new Error(words));
  expect(readFileSync(join(home, "agents.json"), "utf8")).toBe(before);

  // Without its folder the store can't save. The removal must then be undone in memory as well, or
  // the list would differ from what the person was told.
  rmSync(home, { recursive: true });
  expect(() => store.remove("claude")).toThrow(/^Agents not saved: ENOENT.*\.$/);
  expect(store.has("claude")).toBe(true);
});

test("a file that can't be used stays until the person changes the list", () => {
  const home = scratch();
  const file = join(home, "agents.json");
  writeFileSync(file, "[1]");
  // The list can't be used, so the installed programs are shown in its place, but the file isn't
  // touched.
  const store = new AgentStore(home, [], has("claude"));
  expect(store.state()).toMatchObject({ problem: "agent 1 is not an object", agents: [{ id: "claude" }] });
  expect(readFileSync(file, "utf8")).toBe("[1]");
  // The first change by the person replaces the broken file, which also ends the problem.
  expect(store.update("claude", { label: "C" }).problem).toBeNull();
  expect(new AgentStore(home).state()).toMatchObject({ problem: null, agents: [{ label: "C" }] });

  // there, and yet not readable
  const other = scratch();
  // A folder under the file's name exists but fails to read, which is not the same as a missing
  // file. The older list next to it must be left alone: had it been read, "[]" would have been
  // reported as a problem.
  mkdirSync(join(other, "agents.json"));
  writeFileSync(join(other, "harnesses.json"), "[]");
  const unread = new AgentStore(other, [], has("claude"));
  expect(unread.state().problem).toMatch("EISDIR");
  expect(unread.harnessesProblem).toBeNull();
});

test("each fault of agents.json is named", () => {
  // The label has spaces on purpose: reading trims it, and drops the unknown key "more".
  const good = { id: "a", template: null, label: " A ", driver: "acp", command: "a", args: [] };
  expect(readAgents([{ ...good, env: { A: "1" }, gate: "flags", more: 1 }])).toEqual([
    { ...good, label: "A", env: { A: "1" }, gate: "flags" },
  ]);
  // Agents are counted from 1 in these messages. Each case breaks one thing in an otherwise good
  // entry.
  const faults: [unknown, string][] = [
    [{}, "not a list of agents"],
    [[good, good], 'agent 2: id "a" is used twice'],
    [[{ ...good, id: "A" }], "agent 1: bad id"],
    [[{ ...good, label: " " }], "agent 1: no label"],
    [[{ ...good, driver: "x" }], "agent 1: driver is neither stream-json nor acp"],
    [[{ ...good, command: "" }], "agent 1: no command"],
    [[{ ...good, args: [1] }], 'agent 1: "args" is not a list of text'],
    [[{ ...good, template: undefined }], 'agent 1: "template" is not text'],
    [[{ ...good, gate: "x" }], "agent 1: bad gate"],
    [[{ ...good, env: { A: 1 } }], 'agent 1: "env" is not text values'],
    [[{ ...good, models: {} }], 'agent 1: "models" is not a list'],
  ];
  for (const [raw, fault] of faults) expect(readAgents(raw)).toBe(fault);
});

test("an older version's list is taken over, unless it would make a list that can't be read", () => {
  // Starts a store on a folder that has only the older file, and tells whether a new file was
  // written.
  const older = (entries: unknown) => {
    const home = scratch();
    writeFileSync(join(home, "harnesses.json"), JSON.stringify(entries));
    const store = new AgentStore(home, [], has("claude"));
    const { agents } = store.state();
    return {
      ids: agents.map(({ id }) => id),
      problem: store.harnessesProblem,
      kept: existsSync(join(home, "agents.json")),
    };
  };
  const entry = { id: "own", label: "Own", driver: "acp", command: "own" };
  // An entry with an unknown driver is left out and the others are taken over and saved.
  expect(older([entry, { ...entry, id: "x", driver: "gone" }])).toEqual({ ids: ["own"], problem: null, kept: true });
  // When no entry survives, the list is empty and nothing is written; claude isn't put in its
  // place either.
  expect(older([{ ...entry, driver: "gone" }])).toEqual({ ids: [], problem: null, kept: false });
  expect(older([])).toEqual({ ids: ["claude"], problem: "not a list of harnesses", kept: true });
  // Each entry is fine alone, but the result would fail the check for repeated ids, so the
  // installed programs are used.
  expect(older([entry, entry])).toEqual({ ids: ["claude"], problem: 'agent 2: id "own" is used twice', kept: true });
  expect(migrate([entry, { id: "y" }])).toBe("entry 2 needs id, label, driver and command");
});

test("a driver gets the template's naming and both environments", () => {
  const store = new AgentStore(null);
  store.add({ template: "opencode" });
  store.add({ template: "claude" });
  const [opencode, claude] = store.harnesses();
  expect(opencode).toMatchObject({ id: "opencode", driver: "acp", env: { OPENCODE_PERMISSION: expect.any(String) } });
  expect(claude).toMatchObject({ provider: "anthropic", refusesFrom: expect.any(String), gate: "refuses" });
  // Not everything in a template belongs to a driver; this key stays behind.
  expect(claude).not.toHaveProperty("status");

  // Has the id of a template but its own command and driver, to show which side wins.
  const given = {
    id: "claude",
    label: "Mine",
    driver: "acp" as const,
    command: "x",
    args: [],
    model: "m",
    efforts: [],
  };
  const home = scratch();
  const embedded = new AgentStore(home, [given]);
  // The given values stay, and the template only fills in what is missing, such as the provider.
  expect(embedded.harnesses()).toMatchObject([{ ...given, provider: "anthropic" }]);
  // Agents handed in by the caller are not the person's list, so they aren't saved as one.
  expect(existsSync(join(home, "agents.json"))).toBe(false);
});
