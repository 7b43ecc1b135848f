// Installs the stand-in solver with a stand-in for uv and a lock of the test's own.

import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { EM_LOCK, type EmLock, emHome, findEm, installEm } from "@gavrovesk/hub/em/install";
import { EmSolver } from "@gavrovesk/hub/em/solver";
import { platformKey } from "@gavrovesk/hub/uv";
import { expect, test, vi } from "vitest";
import { scratch } from "../../../../testing/kicad.js";
import { STAND_IN } from "./solver.js";

// The disk of the machine that tests need not have room for the real solver.
const disk = vi.hoisted(() => ({ bavail: 100, bsize: 2 ** 30 }));
// vitest moves this call above the imports, so the factory may only use what `vi.hoisted` has made
// by then. All of the module but `statfs` stays real. Every call answers the same `disk` object,
// so a test changes the free room by setting `bavail`: 100 blocks of 2^30 bytes are 100 GB.
vi.mock("node:fs/promises", async (real) => ({ ...(await real<object>()), statfs: async () => disk }));

/**
 * Keyed by `platformKey()`, so the tests find a build on whichever machine they run. The size
 * comes back in the progress words in decimal megabytes: 34,340,172 bytes are told as 34 MB.
 */
const LOCK: EmLock = {
  ...EM_LOCK,
  python: { version: "3.12.15", builds: { [platformKey()]: { file: "", sha256: "", size: 34_340_172 } } },
  download: { [platformKey()]: "about 10 MB" },
  unsupported: {},
  requirements: "emerge==2.8.9\n",
};

/** Answers the file in which it notes its calls. */
function standInUv(pip = "true", fetch = "true"): string {
  const uv = join(scratch("uv"), "uv");
  // The empty loop leaves the last argument in `$last`: the folder for `venv`, the requirements
  // file for `pip install`. A `fetch` that is to fail must call `exit` itself, since the `;` after
  // it would go on to `mkdir`. A call that no case matches ends well and says nothing.
  const script = `#!/bin/sh
echo "$*" >> "$0.calls"
for last; do :; done
case "$1 $2" in
  "--version ") echo "uv 9.9.9" ;;
  "python install") ${fetch}; mkdir -p "$UV_PYTHON_INSTALL_DIR" && touch "$UV_PYTHON_INSTALL_DIR/python" ;;
  "python find") echo "$UV_PYTHON_INSTALL_DIR/python" ;;
  "venv --python") python3 "${STAND_IN}" "$last" ;;
  "pip install") cat "$last" >> "$0.calls"; ${pip} ;;
esac`;
  writeFileSync(uv, script, { mode: 0o755 });
  // A later call in the same test makes a new script in a new folder and points the variable
  // there, so the first notes stay as they were.
  vi.stubEnv("GAVROVESK_UV", uv);
  return `${uv}.calls`;
}

test("the solver is installed from pinned wheels, and a later failure leaves it standing", async () => {
  const home = scratch("home");
  const calls = standInUv();
  expect((await findEm(home, LOCK)).status.state).toBe("missing");
  const words: string[] = [];
  const env = await installEm(home, { onProgress: (said) => words.push(said) }, LOCK);
  expect(words).toEqual([
    "Downloading Python 3.12.15 (34 MB)",
    "Installing EMerge 2.8.9 and its packages (about 10 MB)",
    "Checking the solver",
  ]);
  // The dot stops at a line's end, so all the flags must stand in one call. The requirement after
  // it is what `cat` noted, and the closing `$` makes that pip call the last of uv's calls.
  expect(readFileSync(calls, "utf8")).toMatch(/ --require-hashes --only-binary :all: --no-deps .*\nemerge==2\.8\.9\n$/);
  expect(await findEm(home, LOCK)).toMatchObject({ status: { state: "ready", source: "vesk" }, env });

  const before = readdirSync(env.dir);
  standInUv("echo 'error: Hash mismatch' >&2; exit 1");
  await expect(installEm(home, {}, LOCK)).rejects.toThrow("Installing EMerge 2.8.9 failed: error: Hash mismatch");
  // The second list must be empty and its folder must exist, since `readdirSync` throws without
  // one.
  expect([readdirSync(env.dir), readdirSync(join(home, "uv"))]).toEqual([before, []]);
});

test("a first install that does not start leaves nothing, and one without room does not begin", async () => {
  const home = scratch("home");
  // Only the version asked for changes. The requirements still name 2.8.9, so what gets installed
  // does not answer as 2.9.0.
  const newer = { ...LOCK, emerge: "2.9.0" };
  standInUv();
  await expect(installEm(home, {}, newer)).rejects.toThrow(/^The solver was installed but does not start: .*2\.8\.9$/s);
  expect(existsSync(emHome(home, newer))).toBe(false);
  // 4.9 blocks of 2^30 bytes are told as 4.9 GB, so room is counted in binary units, unlike the
  // download.
  disk.bavail = 4.9;
  await expect(installEm(home, {}, LOCK)).rejects.toThrow("(4.9 GB free where Vesk keeps its files)");
  // The object is shared by the whole file, so the tests that follow need the room back.
  disk.bavail = 100;
});

test("offline, with a uv or without, the person hears what does in place of the download", async () => {
  const wayOut = "A Python of your own that has EMerge 2.8.9 does as well: start Vesk with GAVROVESK_EM_PYTHON set to";
  // With neither the variable nor a `PATH` to find uv by, the install has to fetch uv from
  // `baseUrl`, where the connection fails.
  vi.stubEnv("GAVROVESK_UV", "");
  vi.stubEnv("PATH", "");
  const without = installEm(scratch("home"), { baseUrl: "http://127.0.0.1:1/" }, LOCK);
  await expect(without).rejects.toThrow(`install again. ${wayOut}`);
  // Has to come before `standInUv`, whose own stub it would otherwise remove.
  vi.unstubAllEnvs();
  standInUv("true", "echo 'error: No route to host' >&2; exit 1");
  await expect(installEm(scratch("home"), {}, LOCK)).rejects.toThrow(`failed: error: No route to host. ${wayOut}`);
});

test("a machine without a build is told so", async () => {
  const home = scratch("home");
  // The reason is written without a full stop, and both messages below add it.
  const refused = { ...LOCK, unsupported: { [platformKey()]: "gmsh has no build" } };
  expect((await findEm(home, refused)).status).toMatchObject({ state: "unsupported", error: "gmsh has no build." });
  await expect(installEm(home, {}, refused)).rejects.toThrow("The EM solver cannot run here: gmsh has no build.");
  const none = { ...LOCK, python: { version: "3.12.15", builds: {} } };
  await expect(installEm(home, {}, none)).rejects.toThrow("There is no build of the solver for this machine");
});

test("an agent installs only what the person has agreed to, and a failure shows in the status", async ({
  onTestFinished,
}) => {
  // `EmSolver` is given no lock, so the exported one is changed in place. A shallow copy is enough
  // to restore it, because `Object.assign` replaces whole top-level values. The hook runs after a
  // failed test too.
  const shipped = { ...EM_LOCK };
  Object.assign(EM_LOCK, LOCK);
  onTestFinished(() => void Object.assign(EM_LOCK, shipped));
  const calls = standInUv("exit 2");
  let given = false;
  const home = scratch("home");
  const installEnded = vi.fn();
  const consent = { given: () => given, record: () => (given = true) };
  const solver = new EmSolver(home, { consent, installEnded }, (work) => work());
  await expect(solver.installForAgent()).rejects.toThrow("Vesk installs it only when the person agrees");
  // The notes appear with uv's first call, so a missing file proves that uv was not run at all.
  expect(existsSync(calls)).toBe(false);
  // The aborted install installs nothing, but it is the person's own and records the consent: the
  // agent's next attempt gets as far as pip.
  expect(await solver.install(undefined, AbortSignal.abort())).toMatchObject({ state: "missing" });
  expect(await solver.installForAgent()).toMatchObject({
    state: "error",
    error: "Installing EMerge 2.8.9 failed: uv exited with 2",
  });
  expect(installEnded).toHaveBeenCalledTimes(2);

  // The person's own install ends with a small solve of each kind, once for all who wait for it.
  standInUv();
  vi.stubEnv("EMERGE_STAND_IN", JSON.stringify({ log: join(home, "log") }));
  const words: string[] = [];
  // Both start before either is awaited, so the second joins the first and still hears the last
  // words.
  const installs = [solver.install(), solver.install((said) => words.push(said))];
  for (const status of await Promise.all(installs)) expect(status).toMatchObject({ state: "ready" });
  expect(words.at(-1)).toBe("Preparing the solver, about 5 minutes, once");
  // One of the four solves is the install's check, which leaves three for the preparation. Two
  // separate preparations would log more.
  expect(readFileSync(join(home, "log"), "utf8").match(/^end/gm)).toHaveLength(4);
  expect(readdirSync(join(home, "em"))).toEqual(["emerge-2.8.9"]);

  // Whoever sees it being prepared may stop that.
  const [another, log] = [scratch("home"), join(home, "stopped")];
  vi.stubEnv("EMERGE_STAND_IN", JSON.stringify({ log }));
  // The callback may name `stopped` because it runs only during `install`, after the constructor
  // has returned. The stop comes before `work()`, so the preparation is called off before its
  // first solve.
  const stopped = new EmSolver(another, { consent, installEnded }, async (work) => {
    expect((await stopped.find()).status).toMatchObject({ state: "ready", preparing: true });
    stopped.stopPreparing();
    await work();
  });
  expect(await stopped.install()).not.toHaveProperty("preparing");
  // Only the install's own check has run.
  expect(readFileSync(log, "utf8").match(/^end/gm)).toHaveLength(1);
});

test("a Python that the person names counts as the solver only where it has one", async () => {
  const python = join(scratch("named"), "python");
  writeFileSync(python, "#!/bin/sh\nexit 1\n", { mode: 0o755 });
  vi.stubEnv("GAVROVESK_EM_PYTHON", python);
  const error = `GAVROVESK_EM_PYTHON names ${python}, which has no EMerge.`;
  expect(await findEm(scratch("home"), LOCK)).toMatchObject({
    status: { state: "error", source: "env", error },
    env: null,
  });
  // Overwriting keeps the file executable, as the mode counts only when a file is created. Version
  // 2.8.8 is accepted although the lock asks for 2.8.9.
  writeFileSync(python, "#!/bin/sh\necho 2.8.8\n", { mode: 0o755 });
  expect((await findEm(scratch("home"), LOCK)).status).toMatchObject({ state: "ready", version: "2.8.8" });
});
