/*
 * Checks how agent settings are read and how a turn's model is then chosen from them. The reader
 * gives either cleaned settings or a string that names the fault, so the tests compare its result
 * directly and expect no exception. The cleaned settings have the shape that the choice takes,
 * together with the harness's own defaults.
 */
import {
  type AgentSettings,
  isChoiceValue,
  isModelRef,
  readAgentSettings,
  turnChoice,
} from "@gavrovesk/protocol/agents";
import { expect, test } from "vitest";

const ref = { provider: "acme:eu", agent: "coder", model: "big-1" };

test("good settings are kept without what does not belong there", () => {
  // Parsed from text because "__proto__" in an object literal would set the prototype, while
  // JSON.parse makes it an ordinary own key.
  const raw = JSON.parse(`{
    "agents": {
      "__proto__": { "hidden": true, "extra": 1 },
      "coder": { "hidden": false, "modes": { "plan": { "model": "", "effort": null }, "direct": { "model": "a/b@1[x]" } } },
      "constructor": { "layout": { "effort": "high", "temperature": 1 } },
      "empty": { "layout": null }
    },
    "defaults": { "plan": null, "review": { "provider": "acme:eu", "agent": "coder", "model": "big-1", "price": 3 },
      "direct": { "agent": "coder", "price": 3 } },
    "other": true
  }`);
  const settings = readAgentSettings(raw) as AgentSettings;
  // Object.entries lists own keys only, so "__proto__" must have been stored as one. False, null
  // and empty values go, but the emptied plan stays as {}, which has a meaning of its own in a
  // turn's choice.
  expect(Object.entries(settings.agents)).toEqual([
    ["__proto__", { hidden: true }],
    ["coder", { modes: { plan: {}, direct: { model: "a/b@1[x]" } } }],
    ["constructor", { layout: { effort: "high" } }],
    ["empty", {}],
  ]);
  expect(settings.defaults).toEqual({ review: ref, direct: { agent: "coder" } });
  // Reading cleaned settings again must change nothing, so they can be saved and loaded
  // repeatedly.
  expect(readAgentSettings(JSON.parse(JSON.stringify(settings)))).toEqual(settings);
  expect(readAgentSettings({ agents: null })).toEqual({ agents: {} });
});

// The texts are matched exactly. Where a row has two faults, the first one checked is told:
// "hidden" before "modes". An unknown mode is a fault even when its value is null, though null for
// a known mode is accepted.
test.each<[string, unknown]>([
  ["not an object", []],
  ['"agents" is not an object', { agents: [] }],
  ['agent "a" is not an object', { agents: { a: null } }],
  ['agent "a": "hidden" is not true or false', { agents: { a: { hidden: "yes", modes: [] } } }],
  ['agent "a": "modes" is not an object', { agents: { a: { modes: null } } }],
  ['agent "a": no mode "ask"', { agents: { a: { modes: { ask: {} } } } }],
  ['agent "a", plan: not an object', { agents: { a: { modes: { plan: null } } } }],
  ['agent "a", plan: "effort" is not a model name', { agents: { a: { modes: { plan: { effort: "--x" } } } } }],
  ['agent "a": "layout" is not an object', { agents: { a: { layout: "big" } } }],
  ['agent "a", layout: "model" is not a model name', { agents: { a: { layout: { model: 7 } } } }],
  ['"defaults" is not an object', { defaults: null }],
  ['defaults: no mode "ask"', { defaults: { ask: null } }],
  ["defaults, plan: not a model", { defaults: { plan: "big" } }],
  ['defaults, plan: "agent" is not an agent id', { defaults: { plan: { ...ref, agent: "a".repeat(82) } } }],
])("fault: %s", (fault, raw) => {
  expect(readAgentSettings(raw)).toBe(fault);
});

test("names that may be passed to an agent", () => {
  // 200 characters is the longest that passes. A leading hyphen is refused, as is a trailing
  // newline.
  expect(["a".repeat(200), "a".repeat(201), "big 1", "-big", "big\n", ""].map(isChoiceValue)).toEqual([
    true,
    ...Array(5).fill(false),
  ]);
  expect(isModelRef({ ...ref, agent: "a".repeat(81) })).toBe(true);
});

test("a turn takes the first choice that applies", () => {
  const harness = {
    id: "coder",
    model: "own",
    defaults: { plan: { model: "template", effort: "low" }, layout: { model: "router" } },
  };
  const choice = (settings: AgentSettings, more: { pin?: string; layout?: boolean } = {}) =>
    turnChoice({ mode: "plan", layout: false, harness, settings, ...more });
  const none = { agents: {} };
  // Model and effort are found separately: the pin gives only a model, so the effort still comes
  // from the plan template.
  expect(choice(none, { pin: "pinned", layout: true })).toEqual({ model: "pinned", effort: "low", source: "chat" });
  expect(choice(none, { layout: true })).toEqual({ model: "router", effort: "low", source: "layout" });
  expect(choice({ ...none, defaults: { plan: ref } })).toEqual({ model: "big-1", effort: "low", source: "mode" });
  // A default that names another agent is passed over for this harness.
  expect(choice({ ...none, defaults: { plan: { ...ref, agent: "other" } } }).model).toBe("template");
  // An empty choice in the settings hides the template's.
  expect(choice({ agents: { coder: { modes: { plan: {} } } } })).toEqual({ model: "own", source: "harness" });
  // The id is also a property that every plain object inherits; it must not be taken for an entry
  // in the empty agents.
  expect(turnChoice({ mode: "plan", layout: true, harness: { id: "constructor" }, settings: none })).toEqual({
    source: "agent",
  });
});
