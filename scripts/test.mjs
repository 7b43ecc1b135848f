// npm test                     everything: compile, format, lint, types, and all tests with KiCad 9, then those that need
//                              KiCad again with KiCad 10
// npm run test:only -- FILE    these test files only, with KiCad 9 (KICAD_MAJOR=10: with KiCad 10)
// That is for root on Debian or Ubuntu, where scripts/kicad-root sets both up. Anybody else gets the tests that their
// machine can run, and is told of the others.

import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { electronForTests, getTestElectron } from "./electron.mjs";
import { build, bundleUi, compile, KICAD_ROOT, maySetUp, node, onPath, output, ROOT, run } from "./steps.mjs";

const VITEST = ["node_modules/vitest/vitest.mjs", "run"];
const KIKIT = "testing/kikit.mjs";
const chosen = process.argv.slice(2);

if (chosen.length > 0) {
  compile();
  if (testFiles().some((file) => file.includes(".browser.") && chosen.some((word) => file.includes(word)))) bundleUi();
  if (maySetUp() && chosen.some((word) => word.includes("desktop"))) getTestElectron();
  const uses = (/** @type {string} */ file) => readFileSync(join(ROOT, file), "utf8").includes(KIKIT);
  if (maySetUp() && testFiles().some((file) => chosen.some((word) => file.includes(word)) && uses(file)))
    run(KICAD_ROOT, ["node", KIKIT]);
  if (maySetUp()) run(KICAD_ROOT, ["node", ...VITEST, ...chosen]);
  else node(...VITEST, ...chosen);
} else if (maySetUp()) {
  console.log(
    "What is missing is installed first: the npm packages, an Electron, KiKit, and KiCad 9 and 10 with the tests' tools (the list is at\n" +
      "the top of scripts/kicad-root). A KiCad that this system doesn't offer gets a Debian tree of 3 GB in /var/lib/kicad-root.",
  );
  check();
  withKicad(9, "node", KIKIT);
  withKicad(10, "node", KIKIT);
  getTestElectron();
  withKicad(9, "node", ...VITEST);
  console.log("The tests that need KiCad, again with KiCad 10:");
  withKicad(10, "node", ...VITEST, ".kicad.test.ts");
} else {
  check();
  withWhatIsHere();
}

function check() {
  build();
  node("node_modules/@biomejs/biome/bin/biome", "ci", "--error-on-warnings", ".");
}

/**
 * @param {number} major
 * @param {string[]} command
 */
function withKicad(major, ...command) {
  run(KICAD_ROOT, command, { env: { ...process.env, KICAD_MAJOR: String(major) } });
}

function withWhatIsHere() {
  const major = Number.parseInt(output("kicad-cli", ["version"]) ?? "0", 10);
  const hasKicad =
    major >= 9 && existsSync("/usr/share/kicad/demos") && output("python3", ["-c", "import pcbnew"]) !== null;
  // A test file says by its name that it needs KiCad, a browser or Python, and by what it calls that it needs more.
  const needs = [
    {
      what: "KiCad 9 or later with its Python, libraries and demos (kicad, kicad-symbols, kicad-footprints, kicad-demos)",
      here: hasKicad,
      named: /\.(kicad|browser)\.test\./,
    },
    { what: "Chromium (chromium)", here: onPath("chromium"), named: /\.browser\.test\./ },
    {
      what: "Electron (`npm run desktop` fetches it)",
      here: electronForTests() !== null,
      named: /^apps\/.*\.browser\./,
    },
    {
      what: "the stand-in RF solver's Python packages (python3-gmsh, python3-numpy, python3-psutil, python3-loguru)",
      here: output("python3", ["-c", "import gmsh, numpy, psutil, loguru"]) !== null,
      named: /\.python\.test\./,
      calls: /\buseStandIn\b/,
    },
    {
      what: `KiKit (\`node ${KIKIT}\` installs it, or says why not)`,
      here: hasKicad && output(process.execPath, [KIKIT]) !== null,
      calls: /testing\/kikit/,
    },
    { what: "a virtual screen (xvfb)", here: onPath("Xvfb"), calls: /\b(openEditor|Xvfb)\b/ },
    ...["ngspice", "atlc", "xterm"].map((name) => ({ what: name, here: onPath(name), calls: new RegExp(name) })),
  ].filter(({ here }) => !here);

  /** @type {Map<string, string[]>} */
  const left = new Map();
  for (const file of testFiles().filter((name) => /(\.kicad|\.browser|\.python|\/atlc)\.test\./.test(name))) {
    const text = readFileSync(join(ROOT, file), "utf8");
    const need = needs.find(({ named, calls }) => named?.test(file) || calls?.test(text));
    if (need) left.set(need.what, [...(left.get(need.what) ?? []), file]);
  }
  process.on("exit", () => {
    console.log("\nNot run on this machine:");
    for (const [what, files] of left) console.log(`- ${files.length} test files that need ${what}`);
    if (hasKicad) console.log(`- the tests that need KiCad, with any other version than ${major}`);
    console.log("Install what is named, or run `npm test` as root on Debian or Ubuntu, which sets everything up.");
  });
  node(...VITEST, ...[...left.values()].flat().flatMap((file) => ["--exclude", file]));
}

/** Every test file, from the checkout's folder and with forward slashes. */
function testFiles() {
  return ["packages", "apps"]
    .filter((top) => existsSync(join(ROOT, top)))
    .flatMap((top) => readdirSync(join(ROOT, top)).map((name) => `${top}/${name}/test`))
    .filter((folder) => existsSync(join(ROOT, folder)))
    .flatMap((folder) =>
      readdirSync(join(ROOT, folder), { recursive: true, encoding: "utf8" })
        .filter((name) => name.endsWith(".test.ts"))
        .map((name) => `${folder}/${name.replaceAll("\\", "/")}`),
    );
}
