/*
 * Tests the store that keeps a person's agent settings and, in a second file, what the programs
 * offered in earlier sessions. Settings are checked against the harnesses passed with each write,
 * while offers are merged by agent and listeners hear of real changes. Tests make a second store
 * on the same folder to prove that the data came from disk.
 */
import { statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { AgentSettingsStore, offersOf } from "@gavrovesk/hub/agents/settings";
import type { Harness } from "@gavrovesk/hub/drivers/types";
import type { AgentOption } from "@gavrovesk/protocol/wire/agents";
import { expect, test } from "vitest";
import { scratch } from "../../../../testing/kicad.js";

/**
 * The label is the id in capitals, which is why messages below speak of "A".
 */
const harness = (id: string, more: Partial<Harness> = {}): Harness => ({
  id,
  label: id.toUpperCase(),
  driver: "acp",
  command: id,
  args: [],
  ...more,
});

const option = (...values: string[]): AgentOption => ({
  id: "model",
  name: "Model",
  category: "model",
  current: values[0]!,
  values: values.map((value) => ({ value, name: value })),
});

test("settings are replaced whole, and only by settings that the agents' programs know", () => {
  const home = scratch();
  // Valid JSON of the wrong shape: the store starts with empty settings and reports the problem.
  writeFileSync(join(home, "settings.json"), '{"agents": 1}');
  const store = new AgentSettingsStore(home);
  expect(store.state()).toMatchObject({ problem: '"agents" is not an object', settings: { agents: {} } });

  const harnesses = [harness("a", { efforts: [{ value: "low", label: "Low" }] }), harness("b")];
  const choose = (agent: string, where: object) => ({ agents: { [agent]: where } });
  expect(() => store.write(choose("a", { modes: { plan: { effort: "huge" } } }), harnesses)).toThrow(
    new Error("Settings not saved: A has no effort “huge” (plan)."),
  );
  expect(() => store.write([], harnesses)).toThrow(new Error("Settings not saved: not an object."));
  // A refused write doesn't clear the problem; the accepted one below does.
  expect(store.state().problem).not.toBeNull();

  // The same effort passes here: under "layout" it isn't held against the list of "a", and "b"
  // declares no efforts to check it with.
  const settings = { agents: { a: { layout: { effort: "huge" } }, b: { modes: { plan: { effort: "huge" } } } } };
  expect(store.write(settings, harnesses)).toMatchObject({ problem: null, settings });
  expect(new AgentSettingsStore(home).get()).toEqual(settings);
  // Readable and writable by the owner alone.
  expect(statSync(join(home, "settings.json")).mode & 0o777).toBe(0o600);
});

test("what programs offer is kept, and told only when it changed", () => {
  const home = scratch();
  const store = new AgentSettingsStore(home);
  let told = 0;
  store.onChange(() => told++);
  store.offer("a", [option("m1", "m2")], "1.0.0");
  store.resolve("a", "m", "m-2025");
  store.offer("a", [option("m1", "m2")], "1.0.0");
  store.resolve("a", "m", "m-2025");
  // One for the first offer and one for the first resolved name; the repeats are equal and stay
  // silent.
  expect(told).toBe(2);
  store.offer("a", [option("m1")], "1.0.0");
  // Every plain object inherits a "constructor", so a careless lookup would find an entry that
  // nobody stored.
  store.resolve("constructor", "x", "y");
  const { offered } = new AgentSettingsStore(home).state();
  // The newer offer replaced the options but kept the resolved name.
  expect(offered.a).toMatchObject({ options: [option("m1")], version: "1.0.0", resolved: { m: "m-2025" } });
  expect(offered.constructor).toMatchObject({ options: [], version: null, resolved: { x: "y" } });

  writeFileSync(join(home, "agent-options.json"), "{");
  expect(new AgentSettingsStore(home).state()).toMatchObject({ offered: {}, problem: null });
  // "a" has neither options nor a time and is dropped. "b" stays, without its incomplete option
  // and without the resolved name that isn't text.
  const kept = offersOf({ a: { options: [] }, b: { options: [option("m"), { id: "x" }], at: 1, resolved: { x: 1 } } });
  expect([...kept]).toEqual([["b", { options: [option("m")], version: null, at: 1 }]]);
});
