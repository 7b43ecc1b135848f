// What `npm start` and the other commands do first on a fresh clone, with a stand-in for npm.

import { execFile } from "node:child_process";
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { expect, it } from "vitest";
import { scratch } from "../../../../testing/kicad.js";

/**
 * Copied into the test's folder below, so the script that runs is the real one.
 */
const STEPS = fileURLToPath(new URL("../../../../scripts/steps.mjs", import.meta.url));
/**
 * Each run appends one "once " to `installs` in its working directory, so that file counts the
 * runs. The one-second wait holds the install open long enough for the other command to meet it
 * half done.
 */
const NPM = `
import { appendFileSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
appendFileSync("installs", "once ");
rmSync("node_modules", { recursive: true, force: true });
await new Promise((done) => setTimeout(done, 1000));
mkdirSync("node_modules/typescript/bin", { recursive: true });
writeFileSync("node_modules/typescript/bin/tsc", "");
`;

it("installs the packages once for commands that start together, also after one that was killed", async () => {
  const clone = scratch("clone");
  mkdirSync(join(clone, "scripts"));
  copyFileSync(STEPS, join(clone, "scripts", "steps.mjs"));
  // A `.installing` that is already there, naming process 2^30 = 1073741824, plays the killed
  // install: the commands must not wait for it.
  const files = {
    "package.json": '{ "engines": { "node": ">=20" } }',
    "package-lock.json": "{}",
    "npm.mjs": NPM,
    "compile.mjs": 'import { compile } from "./scripts/steps.mjs"; compile();',
    // No process has this id.
    ".installing": String(2 ** 30),
  };
  for (const [name, text] of Object.entries(files)) writeFileSync(join(clone, name), text);
  const options = { cwd: clone, env: { ...process.env, npm_execpath: join(clone, "npm.mjs") } };
  const compile = () => promisify(execFile)(process.execPath, ["compile.mjs"], options);
  // `execFile` rejects on a failing exit status, so both commands must also succeed.
  await Promise.all([compile(), compile()]);
  // A second install would make this "once once ".
  expect(readFileSync(join(clone, "installs"), "utf8")).toBe("once ");
});
