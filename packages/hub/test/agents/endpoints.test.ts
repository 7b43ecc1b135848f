import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import {
  addEndpoint,
  checkProvider,
  endpointsConfig,
  parseJsonc,
  readEndpoints,
  removeEndpoint,
} from "@gavrovesk/hub/agents/endpoints";
import { expect, test } from "vitest";
import { scratch } from "../../../../testing/kicad.js";

const config = endpointsConfig({
  dir: { under: ".config", name: "tool", env: "TOOL_CONFIG" },
  files: ["tool.jsonc", "tool.json"],
  map: "provider",
  package: "adapter",
  schema: "https://tool/schema",
})!;

const box = { id: "my-box", name: " My Box ", baseURL: "http://box:8080/v1?k=1", models: ["m1", " m1", "m2"] };

const read = (file: string) => JSON.parse(readFileSync(file, "utf8"));

test("an endpoint goes into a new configuration and out again", () => {
  const home = scratch();
  const env = { HOME: home };
  const { configFile } = addEndpoint(config, "Tool", box, env);
  expect(configFile).toBe(join(home, ".config", "tool", "tool.jsonc"));
  expect(read(configFile)).toEqual({
    $schema: "https://tool/schema",
    provider: {
      "my-box": {
        npm: "adapter",
        name: "My Box",
        options: { baseURL: "http://box:8080/v1?k=1" },
        models: { m1: { name: "m1" }, m2: { name: "m2" } },
      },
    },
  });
  expect(readdirSync(dirname(configFile))).toEqual(["tool.jsonc"]);
  const listed = { id: "my-box", name: "My Box", npm: "adapter", baseURL: "http://box:8080/v1", models: ["m1", "m2"] };
  expect(readEndpoints(config, env)).toEqual([listed]);
  expect(() => removeEndpoint(config, "Tool", "other", env)).toThrow(
    new Error(`${configFile} has no provider “other”; nothing was changed.`),
  );
  removeEndpoint(config, "Tool", "my-box", env);
  expect(readEndpoints(config, env)).toEqual([]);

  const elsewhere = { HOME: home, TOOL_CONFIG: join(home, "x") };
  expect(() => removeEndpoint(config, "Tool", "my-box", elsewhere)).toThrow(
    new Error(`Tool has no config at ${join(home, "x", "tool", "tool.jsonc")}; nothing was changed.`),
  );
  expect(existsSync(join(home, "x"))).toBe(false);
});

test("all else that a configuration holds stays, and so does the file as it was", () => {
  const home = scratch();
  const env = { TOOL_CONFIG: home, HOME: "/nowhere" };
  const dir = join(home, "tool");
  mkdirSync(dir);
  const text = `{ // mine
    "theme": "a // b, }", /* a
    comment */ "provider": {
      "my-box": { "name": "Old", "options": { "apiKey": "secret", "baseURL": "x" }, "models": { "m0": {}, "m1": { "limit": 5 } }, "own": 1 },
      "other": { "options": { "baseURL": "ftp://x" } },
    },
  }`;
  // people keep their configuration elsewhere and link to it
  const real = join(home, "dotfile");
  writeFileSync(real, text);
  chmodSync(real, 0o640);
  symlinkSync(real, join(dir, "tool.json"));

  const { configFile } = addEndpoint(config, "Tool", box, env);
  expect(configFile).toBe(join(dir, "tool.json"));
  expect(lstatSync(configFile).isSymbolicLink()).toBe(true);
  expect(statSync(real).mode & 0o777).toBe(0o640);
  const after = read(real);
  expect(after.theme).toBe("a // b, }");
  expect(Object.keys(after.provider)).toEqual(["my-box", "other"]);
  expect(after.provider["my-box"]).toEqual({
    npm: "adapter",
    name: "My Box",
    options: { apiKey: "secret", baseURL: "http://box:8080/v1?k=1" },
    models: { m0: {}, m1: { limit: 5, name: "m1" }, m2: { name: "m2" } },
    own: 1,
  });
  const [backup] = readdirSync(dir).filter((name) =>
    /^tool\.json\.bak-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z$/.test(name),
  );
  expect(readFileSync(join(dir, backup!), "utf8")).toBe(text);
  expect(readEndpoints(config, env).map(({ id }) => id)).toEqual(["my-box"]);

  for (const [broken, why] of [
    ["{", /could not be read \(.*\); nothing was changed\.$/],
    ["[]", /is not an object; nothing was changed\.$/],
    ['{"provider": 1}', /: "provider" is not an object; nothing was changed\.$/],
  ] as const) {
    writeFileSync(real, broken);
    expect(() => addEndpoint(config, "Tool", box, env)).toThrow(why);
    expect(readFileSync(real, "utf8")).toBe(broken);
    expect(readEndpoints(config, env)).toEqual([]);
  }
});

test("an endpoint is checked before anything is touched", () => {
  const refusals: [object, string][] = [
    [{ id: "My Box" }, "Provider id: lowercase letters, digits and dashes only."],
    [{ name: " " }, "Provider name: required."],
    [{ baseURL: 1 }, "Provider URL: required."],
    [{ baseURL: "box" }, "Provider URL: not a web address."],
    [{ baseURL: "ftp://box" }, "Provider URL: must start with http:// or https://."],
    [{ baseURL: "https://me:key@box" }, "Provider URL: no credentials in the address; add the key with Tool."],
    [{ models: [] }, "Provider models: at least one."],
    [{ models: ["a b"] }, "Provider models: names without spaces."],
  ];
  for (const [change, words] of refusals)
    expect(() => checkProvider({ ...box, ...change }, "Tool")).toThrow(new Error(words));
  expect(() => checkProvider(null, "Tool")).toThrow(new Error("Provider: not an object."));
});

test("comments and trailing commas are read over, strings are not", () => {
  expect(parseJsonc('{"a": "x\\", // y", /* , */ "b": [1, 2, // last\n ], }')).toEqual({ a: 'x", // y', b: [1, 2] });
  expect(parseJsonc('{"a": ",]"} // end')).toEqual({ a: ",]" });
  expect(() => parseJsonc('{"a": "x')).toThrow();
});
