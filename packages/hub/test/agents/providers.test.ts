import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { AgentConnections } from "@gavrovesk/hub/agents/probes";
import { modelLabel, ProviderService } from "@gavrovesk/hub/agents/providers";
import { AgentStore } from "@gavrovesk/hub/agents/store";
import {
  type AgentSettings,
  type ChatStart,
  chooseStart,
  type DefaultStart,
  emptySettings,
  type ModelRef,
} from "@gavrovesk/protocol/agents";
import type { AgentOffer, ProvidersState } from "@gavrovesk/protocol/wire/agents";
import { afterEach, expect, test, vi } from "vitest";
import { scratch } from "../../../../testing/kicad.js";
import { installPrograms } from "./programs.js";

/**
 * Runs while the module loads, before a test can start a program, since it changes the search path
 * of this process.
 */
const asked = installPrograms();
// Otherwise a test that signs Claude Code out would leave it signed out for the tests after it.
afterEach(() => vi.unstubAllEnvs());

/** A person with these agents, and an endpoint of their own that OpenCode keeps. */
function person(
  templates: string[],
  offered: Record<string, AgentOffer> = {},
  settings = emptySettings(),
  screen = true,
) {
  const home = scratch();
  const config = join(home, "opencode", "opencode.json");
  mkdirSync(join(home, "opencode"));
  const endpoint = { npm: "@ai-sdk/openai-compatible", name: "My Box", options: { baseURL: "http://box/v1?key=k" } };
  // This one is in the same file but is not listed as an endpoint of the person's own, and it must
  // still be there after "my-box" is removed.
  const known = { npm: "other", options: { baseURL: "http://known" } };
  writeFileSync(config, JSON.stringify({ provider: { "my-box": endpoint, groq: known } }));
  // With null in place of a folder the store starts empty, so the agents are exactly the templates
  // added next.
  const store = new AgentStore(null);
  // A template given twice makes two agents: "claude" and then "claude-2".
  for (const template of templates) store.add({ template });
  const started: string[] = [];
  const probes = new AgentConnections(() => store.harnesses(), {
    scratch: scratch(),
    screen,
    // Records the command instead of running it, so a sign-in can be tested without a terminal
    // opening.
    spawner: (command) => started.push(command),
  });
  const service = new ProviderService({
    // These are functions, not values, so the service sees what a test changes in the store after
    // this point.
    connections: () => probes,
    agents: () => store.state().agents,
    offered: () => offered,
    settings: () => settings,
    // A new agent goes to the end of the list, so the last one has the id that was just given.
    addAgent: (template) => store.add({ template }).agents.at(-1)!.id,
    endpointsEnv: { XDG_CONFIG_HOME: home },
    dir: home,
  });
  return { home, config, store, service, started };
}

/**
 * Undefined when the provider isn't listed; the helper below then throws, which fails the test at
 * that spot.
 */
const entry = (state: ProvidersState | null, id: string) => state!.providers.find((provider) => provider.id === id);
const values = (state: ProvidersState | null, id: string) => entry(state, id)!.models.map(({ value }) => value);

test("each provider is listed once, with the models of every program that reaches it", async () => {
  const { service, store } = person(["opencode", "claude"]);
  // The same model that OpenCode lists as "anthropic/claude-opus-5-6", but pinned by the person
  // under Claude Code's own id.
  store.update("claude", { models: [{ value: "claude-opus-5-6", label: "Pinned" }] });
  const ref = { provider: "anthropic", agent: "claude", model: "anthropic/claude-opus-5-6" };
  // Before the first listing nothing is known about models, so the program named in the reference
  // is taken at its word.
  expect([service.current().providers, service.agentFor(ref), service.servedBy("opus")]).toEqual([[], "claude", []]);
  const state = await service.list();
  // Mistral is missing although OpenCode reports a key for it in the environment, as its list of
  // models has none from Mistral.
  expect(state.providers.map(({ id, via }) => [id, via])).toEqual([
    ["anthropic", "Claude Max"],
    ["openrouter", "API key"],
    ["opencode", "Free models"],
    ["my-box", "http://box/v1"],
  ]);
  // the same model met through the other program is left out, the person's own never is
  expect(entry(state, "anthropic")!.models).toEqual([
    { value: "sonnet", label: "Sonnet 5.6" },
    { value: "opus", label: "Opus 5.6" },
    { value: "sonnet[1m]", label: "Sonnet 5.6 (1M)" },
    { value: "claude-opus-5-6", label: "Pinned", custom: true },
    { value: "anthropic/claude-haiku-4-5-20251001", label: "Claude Haiku 4.5" },
  ]);
  expect(entry(state, "openrouter")!.models[0]!.label).toBe("Anthropic: Claude Opus Latest");
  expect(state.catalog.map(({ id }) => id)).toContain("custom");
  // The catalog holds what can still be connected, so a provider that is connected already is not
  // in it.
  expect(state.catalog.map(({ id }) => id)).not.toContain("anthropic");
  // The reference still says "claude", but now the listing is known, and the id with "anthropic/"
  // in front is one that OpenCode lists. It is found even though the merged list above leaves that
  // model out.
  expect(service.agentFor(ref)).toBe("opencode");
  expect(service.servedBy("opus")).toEqual([{ provider: "anthropic", label: "Anthropic", agent: "claude" }]);
});

/**
 * The order matters: the cases below pick by index, where 0 is Sonnet and 1 is Opus.
 */
const CLAUDE = ["claude: Sonnet 5.6", "claude: Opus 5.6", "claude: Sonnet 5.6 (1M)"];
/**
 * The first entry is the model that Claude Code runs as well. Cases where both programs are usable
 * take slice(1), because Claude Code's entry then stands for it.
 */
const OPENCODE = [
  "opencode: Claude Opus 5.6",
  "opencode: Claude Haiku 4.5",
  "opencode: Anthropic: Claude Opus Latest",
  "opencode: Big Pickle",
  "opencode: M1",
];
const OPUS: ModelRef = { provider: "anthropic", agent: "claude", model: "opus" };

interface Choosing {
  when: string;
  templates: string[];
  offered: string[];
  /** Shown and sent. */
  chosen: string | undefined;
  /** Claude Code is. */
  signedOut?: true;
  /** No program has answered yet. */
  unasked?: true;
  /**
   * What the person picked by hand for this chat, in the form "agent" and an id.
   */
  picked?: string;
  /** The program chosen last. */
  last?: string;
  /**
   * Becomes the default for plan mode, the mode that the test asks for.
   */
  usual?: DefaultStart;
  /**
   * Settings by agent id; one case uses them to hide a program.
   */
  agents?: AgentSettings["agents"];
  /** By agent: the models of its last session, which ran with the last of them. */
  offers?: Record<string, string[]>;
}

test.each<Choosing>([
  { when: "nothing is installed", templates: ["gemini"], offered: [], chosen: undefined },
  {
    when: "no program has answered",
    templates: ["gemini", "codex", "claude"],
    offered: ["codex: Codex", "claude: Claude Code"],
    chosen: "codex: Codex",
    unasked: true,
  },
  {
    when: "a program lists no models",
    templates: ["claude", "codex"],
    offered: [...CLAUDE, "codex: Codex"],
    chosen: "codex: Codex",
    last: "codex",
  },
  {
    when: "a program has listed its models since it was picked",
    templates: ["claude", "opencode"],
    offered: [...CLAUDE, ...OPENCODE.slice(1)],
    chosen: OPENCODE[1],
    picked: "agent opencode",
    usual: OPUS,
  },
  {
    when: "a program has signed in since it was picked, and has a usual model for the mode",
    templates: ["opencode", "claude"],
    offered: [...CLAUDE, ...OPENCODE.slice(1)],
    chosen: CLAUDE[1],
    picked: "agent claude",
  },
  {
    when: "a program has signed in since it was picked, and the mode's default is a model of it",
    templates: ["opencode", "claude"],
    offered: [...CLAUDE, ...OPENCODE.slice(1)],
    chosen: CLAUDE[0],
    picked: "agent claude",
    usual: { ...OPUS, model: "sonnet" },
  },
  {
    when: "a program lists another model before the one that it runs with",
    templates: ["claude", "codex"],
    offered: [...CLAUDE, "codex: Mini", "codex: Large"],
    chosen: "codex: Large",
    last: "codex",
    offers: { codex: ["mini", "large"] },
  },
  {
    when: "the default is there",
    templates: ["claude", "codex"],
    offered: [...CLAUDE, "codex: Codex"],
    chosen: CLAUDE[0],
    last: "codex",
    usual: { ...OPUS, model: "sonnet" },
  },
  {
    when: "the default is a program that lists no models",
    templates: ["claude", "codex"],
    offered: [...CLAUDE, "codex: Codex"],
    chosen: "codex: Codex",
    last: "claude",
    usual: { agent: "codex" },
  },
  {
    when: "the default is a program that has listed its models since",
    templates: ["opencode", "claude"],
    offered: [...CLAUDE, ...OPENCODE.slice(1)],
    chosen: CLAUDE[1],
    last: "opencode",
    usual: { agent: "claude" },
  },
  {
    when: "a program is signed out",
    templates: ["claude", "codex"],
    offered: ["codex: Codex", "claude: Claude Code · signed out"],
    chosen: "codex: Codex",
    signedOut: true,
    last: "claude",
    usual: OPUS,
  },
  {
    when: "a program doesn't work",
    templates: ["copilot", "codex"],
    offered: ["codex: Codex", "copilot: GitHub Copilot · not working"],
    chosen: "codex: Codex",
    last: "copilot",
  },
  {
    when: "the only program is signed out",
    templates: ["claude"],
    offered: ["claude: Claude Code · signed out"],
    chosen: "claude: Claude Code · signed out",
    signedOut: true,
  },
  {
    when: "two programs run a model",
    templates: ["opencode", "claude"],
    offered: [...CLAUDE, ...OPENCODE.slice(1)],
    chosen: CLAUDE[1],
  },
  {
    when: "another program runs all models of one",
    templates: ["claude", "claude"],
    offered: [...CLAUDE, "claude-2: Claude Code"],
    chosen: "claude-2: Claude Code",
    last: "claude-2",
  },
  {
    when: "the first of them is hidden",
    templates: ["opencode", "claude"],
    offered: OPENCODE,
    chosen: OPENCODE[0],
    last: "claude",
    usual: OPUS,
    agents: { claude: { hidden: true } },
  },
  {
    when: "the default's provider is gone",
    templates: ["claude"],
    offered: CLAUDE,
    chosen: CLAUDE[1],
    usual: { ...OPUS, provider: "mistral" },
  },
])("a new chat's choice when $when", async ({ templates, offered, chosen, signedOut, unasked, ...wishes }) => {
  if (signedOut) vi.stubEnv("CLAUDE_SIGNED_OUT", "1");
  const { picked = null, last = null, usual, agents = {}, offers = {} } = wishes;
  // Turns the short form into the offer of a past session. With codex: ["mini", "large"] the
  // current model is "large", so that one is chosen although "mini" is listed first. The names are
  // empty, so the labels "Mini" and "Large" come from the ids.
  const sessions = Object.entries(offers).map(([id, models]): [string, AgentOffer] => {
    const values = models.map((value) => ({ value, name: "" }));
    const option = { id: "model", name: "Model", category: "model" as const, current: models.at(-1)!, values };
    return [id, { options: [option], version: null, at: 1 }];
  });
  // Without a usual start the key "defaults" is left out altogether, not set to undefined.
  const settings: AgentSettings = { agents, ...(usual && { defaults: { plan: usual } }) };
  const { service, store } = person(templates, Object.fromEntries(sessions), settings);
  if (!unasked) await service.list();
  const starts = service.starts();
  // Passes undefined through, so that a case where nothing can be chosen compares with its
  // undefined "chosen".
  const name = (start?: ChatStart) => start && `${start.agent}: ${start.label}`;
  expect(starts.map(name)).toEqual(offered);
  // The same list that was offered goes in, so a choice outside it would show up as a wrong name.
  expect(name(chooseStart(starts, { mode: "plan", settings, agents: store.harnesses(), picked, last }))).toBe(chosen);
  // The hub sends the chat where the person was told.
  for (const { agent, model } of starts) if (model) expect(service.agentFor(model)).toBe(agent);
});

test("programs with models of their own are providers themselves", async () => {
  // The current model "m" is not among the values, and the expected list shows that it isn't added
  // to them.
  const option = { id: "model", name: "Model", category: "model" as const, current: "m" };
  const offer = { options: [{ ...option, values: [{ value: "m-3-5", name: "" }] }], version: null, at: 1 };
  // Both agents have the same offer from an earlier session. Only the one whose program is found
  // may be listed, so an old offer alone doesn't make a provider.
  const { service, store } = person([], { own: offer, gone: offer });
  store.add({ custom: { label: "Own", command: "opencode-like" } });
  store.add({ custom: { label: "Gone", command: "no-such-program" } });
  // The shell can be found on the search path, unlike the command that the agent was added with.
  store.update("own", { command: "sh" });
  const { providers } = await service.list();
  expect(providers).toMatchObject([
    { id: "agent:own", label: "Own", connected: true, agent: "own", models: [{ value: "m-3-5", label: "M 3.5" }] },
  ]);
});

test("the person's own model ids are kept by provider", async () => {
  const { service, home } = person(["opencode"]);
  await service.list();
  const told: ProvidersState[] = [];
  // Registered after the listing, so that only changes made by setModels are counted.
  service.onChange((state) => told.push(state));
  // Four entries become two: the spaces are trimmed, the empty one is dropped, and the second
  // "vendor/m1" is a duplicate. In the list "vendor/m1" gets the provider in front, while
  // "openrouter/m2" has it already. slice(1) skips the model that OpenCode itself lists.
  const state = service.setModels("openrouter", [" vendor/m1 ", "", "vendor/m1", "openrouter/m2"]);
  expect(values(state, "openrouter").slice(1)).toEqual(["openrouter/vendor/m1", "openrouter/m2"]);
  // The same list as is stored after tidying, so nobody is told a second time.
  service.setModels("openrouter", ["vendor/m1", "openrouter/m2"]);
  expect(told).toHaveLength(1);
  const file = join(home, "providers.json");
  // The file keeps the ids as they were typed, without the prefix that the list adds.
  expect(JSON.parse(readFileSync(file, "utf8"))).toEqual({ models: { openrouter: ["vendor/m1", "openrouter/m2"] } });

  expect(() => service.setModels("openrouter", "x")).toThrow(new Error("Models: a list of model ids."));
  expect(() => service.setModels("openrouter", ["a b"])).toThrow(new Error("Not a model name: a b."));
  expect(() => service.setModels("custom", ["a"])).toThrow(new Error("No provider “custom”."));
  // An empty list takes the person's models away and leaves the one from the program.
  expect(values(service.setModels("openrouter", []), "openrouter")).toHaveLength(1);

  writeFileSync(file, '{"models": {"x": 1}}');
  const { store } = person([]);
  // Works in the first person's folder, where the file was just broken; the second person lends
  // only an empty store. A write would replace what the person has in that file, so it is refused
  // with the reason.
  const broken = new ProviderService({
    connections: () => new AgentConnections(() => store.harnesses()),
    agents: () => [],
    offered: () => ({}),
    dir: home,
  });
  expect(() => broken.setModels("openai", ["m"])).toThrow(
    new Error(`providers.json can't be read ("x" is not a list of model names); nothing was changed.`),
  );
});

test("a provider is connected through a program that the person has or could have", async () => {
  const { service, store, started } = person(["opencode"]);
  // Neither sign-in is started, even with a screen; the person gets the command to run instead.
  expect(await service.connect("custom")).toEqual({ started: false, command: "opencode auth login" });
  expect(await service.connect("mistral")).toEqual({ started: false, command: "opencode auth login" });
  expect(started).toEqual([]);
  // Claude Code is installed, and becomes an agent for it
  expect(await service.connect("anthropic", "claude")).toEqual({ started: true, command: "claude auth login" });
  // The agent wasn't in the store before, so connecting added it through the callback in person().
  expect([started, store.has("claude")]).toEqual([["claude"], true]);
  // The last argument says there is no screen. The same sign-in that was started above is then
  // only named.
  const blind = person(["claude"], {}, undefined, false).service;
  expect(await blind.connect("anthropic")).toEqual({ started: false, command: "claude auth login" });

  await expect(service.connect("none")).rejects.toThrow(new Error("No provider “none”."));
  await expect(service.connect("mistral", "claude")).rejects.toThrow(
    new Error("Mistral isn't reached through Claude Code."),
  );
});

test("a provider is removed as far as that goes, and every failure is told", async () => {
  const { service, config } = person(["opencode", "claude"]);
  await service.remove("my-box");
  // The rest of OpenCode's file has to survive, since it holds more than this endpoint.
  expect(Object.keys(JSON.parse(readFileSync(config, "utf8")).provider)).toEqual(["groq"]);
  await expect(service.remove("anthropic")).rejects.toThrow(
    new Error("OpenCode did not sign out: no answer. Claude Code did not sign out: Failed: no network."),
  );
  await service.remove("openrouter");
  // The log has the questions of the whole file, so the test looks for one line and doesn't
  // compare the list.
  expect(asked()).toContain("opencode auth logout openrouter");
  // This provider is there through free models, with no credential to sign out of.
  await expect(service.remove("opencode")).rejects.toThrow(new Error("OpenCode Zen can't be removed here."));
  await expect(service.remove("none")).rejects.toThrow(new Error("No provider “none”."));
});

test("model ids read as names", () => {
  // The rules by example: eight digits at the end are dropped unless nothing else would remain,
  // and two single digits in a row become a version, once, so "1-2-3" reads "1.2 3". A vendor
  // behind "~" is put in front of the name, a plain prefix is cut off, and a name that already has
  // spaces stays as it is.
  const labels: [string, string][] = [
    ["claude-sonnet-3-5-20241022", "Claude Sonnet 3.5"],
    ["gpt-oss-20b", "GPT OSS 20B"],
    ["x/o3-mini", "o3 Mini"],
    ["qwen/r1-1-2-3", "R1 1.2 3"],
    ["openrouter/~openai/gpt-5", "OpenAI: GPT 5"],
    ["a/Keep This", "Keep This"],
    ["20241022", "20241022"],
    ["/", "/"],
  ];
  for (const [id, label] of labels) expect(modelLabel(id)).toBe(label);
});
