/*
 * Tests the defaults file that describes the known agents: how it is parsed, how it is found and
 * cached, and how an agent is matched to its template. Parsing throws at the first fault, while
 * loading catches it and gives empty defaults with the problem as text. One test also checks the
 * file that comes with the hub, since its ids, routes and patterns refer to each other.
 */
import { writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import {
  AGENT_TEMPLATES,
  agentBins,
  driverOf,
  loadDefaults,
  parse,
  templateFor,
} from "@gavrovesk/hub/agents/templates";
import { expect, test } from "vitest";
import { scratch } from "../../../../testing/kicad.js";

/**
 * "old" is no driver; it works only through the alias in the file below.
 */
const template = {
  id: "a",
  label: "A",
  command: "a",
  driver: "old",
  args: [],
  install: { url: "https://a" },
  extra: 1,
};

test("the defaults file is taken whole or refused for its first fault", () => {
  // "wrong" leads to something that isn't a driver either, so an agent that uses it must be
  // refused.
  const file = { driverAliases: { old: "acp", wrong: "tcp" }, agents: [template], providers: [{ id: "x" }] };
  // The missing version becomes 1, and the incomplete provider is dropped without refusing the
  // file.
  expect(parse(file)).toMatchObject({ version: 1, agents: [{ ...template, driver: "acp" }], providers: [] });

  const faults: [unknown, string][] = [
    [[], "not an object"],
    [{}, '"agents" is not a list'],
    [{ agents: [1] }, "agents[0] is not an object"],
    [{ ...file, agents: [template, { ...template, id: "" }] }, "agents[1]: id is missing"],
    [{ ...file, agents: [{ ...template, driver: "wrong" }] }, "agents[0]: driver is neither stream-json nor acp"],
    [{ ...file, agents: [{ ...template, args: [1] }] }, "agents[0]: args is not a list of strings"],
    [{ ...file, agents: [{ ...template, install: { url: 1 } }] }, "agents[0]: install needs a url"],
  ];
  for (const [raw, fault] of faults) expect(() => parse(raw)).toThrow(new Error(fault));
});

test("each defaults folder is read once, and a broken file offers nothing", () => {
  const dir = scratch();
  // Relative to the working folder, while the result must name the absolute one.
  const env = { GAVROVESK_DEFAULTS: relative(process.cwd(), dir) };
  writeFileSync(join(dir, "agents.json"), "{");
  const read = loadDefaults(env);
  expect(read).toMatchObject({ dir, defaults: { agents: [] } });
  expect(read.problem).toMatch(`${join(dir, "agents.json")}: `);
  writeFileSync(join(dir, "agents.json"), JSON.stringify({ agents: [] }));
  // The file is good by now, but the same object comes back, since the folder was read already.
  expect(loadDefaults(env)).toBe(read);
  // Loading another folder pushes the first out of the cache, so the next call reads the repaired
  // file.
  loadDefaults();
  expect(loadDefaults(env).problem).toBeNull();
});

test("the defaults that come with the hub fit together", () => {
  const { problem, defaults } = loadDefaults();
  expect(problem).toBeNull();
  const ids = defaults.agents.map(({ id }) => id);
  for (const id of ids) expect(id).toMatch(/^[a-z0-9][a-z0-9-]{0,37}$/);
  for (const { routes } of defaults.providers) for (const { agent } of routes) expect(ids).toContain(agent);
  // every pattern in the file must compile, since a broken one silently matches nothing
  JSON.stringify(defaults.agents, (key, value) => {
    // JSON.stringify serves as a walk through all nested keys, and its text is thrown away. A
    // broken pattern throws here and fails the test.
    if (
      ["regex", "item", "split", "signedIn", "signedOut", "name", "aliases", "alias"].includes(key) &&
      value.length > 0
    )
      new RegExp(value);
    // Needed for the walk to go on into the value.
    return value;
  });
});

test("an agent's template is known by its id, its origin or its program", () => {
  const idOf = (id: string, command: string, from?: string) => templateFor({ id, command, template: from ?? null })?.id;
  expect(idOf("claude", "other")).toBe("claude");
  expect(idOf("claude-2", "other", "claude")).toBe("claude");
  // The folder, the capitals and the Windows extension don't count.
  expect(idOf("mine", "C:\\Tools\\OpenCode.CMD")).toBe("opencode");
  expect(idOf("mine", "/opt/own")).toBeUndefined();
  // Names that objects inherit are no drivers.
  expect([driverOf("acp"), driverOf("constructor"), driverOf(1)]).toEqual(["acp", null, null]);
});

test("a program's folder counts before the program is installed, and once", () => {
  const ours = agentBins("/home/me").filter((folder) => folder === join("/home/me", ".npm-global", "bin"));
  expect(ours).toHaveLength(1);
  // Makes sure that several templates name this folder, as otherwise finding it once would prove
  // nothing.
  expect(AGENT_TEMPLATES.filter(({ paths }) => (paths as string[]).includes(".npm-global/bin")).length).toBeGreaterThan(
    1,
  );
});
