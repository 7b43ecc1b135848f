/*
 * Checks how a uv is looked up, downloaded, unpacked and run, without the real program or the
 * internet. Shell scripts that print a version take its place; they lie on a PATH or are packed
 * with tar and handed out by a local server. `pinned` ties these together: it registers an archive
 * with the server and returns the options that make `ensureUv` fetch it. The server and its two
 * records are shared by the download tests.
 */
import { execFileSync } from "node:child_process";
import { readdirSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { sha256 } from "@gavrovesk/hub/files";
import { ensureUv, findUv, lastWords, platformKey, runQuiet, UV_VERSION, uvEnv, veskUv } from "@gavrovesk/hub/uv";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { scratch } from "../../../testing/kicad.js";

/** A folder with a program that answers as a uv of that version. */
function folderWith(version: string, name = "uv"): string {
  const folder = scratch();
  writeFileSync(join(folder, name), `#!/bin/sh\necho "uv ${version} (0a1b2c3 2026-11-02)"\n`, { mode: 0o755 });
  return folder;
}

/**
 * Packs the folder itself and not just its content, by naming it from its parent, so the program
 * lies one level down in the archive.
 */
function archiveOf(version: string, name?: string): Buffer {
  const folder = folderWith(version, name);
  return execFileSync("tar", ["-czf", "-", "-C", join(folder, ".."), folder.split("/").at(-1)!]);
}

describe("downloading uv", () => {
  const served = new Map<string, Buffer>();
  const asked: string[] = [];
  const server = createServer((request, response) => {
    const name = request.url!.slice(1);
    asked.push(name);
    // Sends 100,000 bytes, far more than the pinned size, and never ends the response, so the
    // download has to stop by itself.
    if (name === "endless") return void response.write(Buffer.alloc(100_000));
    response.writeHead(served.has(name) ? 200 : 404).end(served.get(name));
  });
  beforeAll(() => new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve)));
  // `close` alone waits for open connections, and the endless response would hold one.
  afterAll(() => void server.close().closeAllConnections());

  // `pin` is spread last and so overrides the true file, digest or size. The archive stays served
  // under `file`, which is why a pin of `gone` gets a 404. Call it only once the server listens,
  // since the port is chosen then.
  function pinned(file: string, archive: Buffer, pin = {}) {
    served.set(file, archive);
    return {
      env: { PATH: folderWith("0.12.0") },
      baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
      builds: { [platformKey()]: { file, sha256: sha256(archive), size: archive.length, ...pin } },
    };
  }

  it("passes over an old uv, fetches the pinned one once for two callers, and finds it afterwards", async () => {
    const home = scratch();
    const words: string[] = [];
    const options = { ...pinned("good", archiveOf(UV_VERSION)), onProgress: (text: string) => words.push(text) };
    const own = { path: veskUv(home), version: UV_VERSION };
    const none = { ...options, env: { PATH: "" } };
    // Both calls start before either has finished, so they must share one download; the count of
    // requests below shows it.
    expect(await Promise.all([ensureUv(home, none), ensureUv(home, none)])).toEqual([own, own]);
    expect(await ensureUv(home, options)).toEqual(own);
    expect(asked.filter((name) => name === "good")).toHaveLength(1);
    expect(words).toEqual([`Downloading uv ${UV_VERSION} (0 MB)`]);
    expect(readdirSync(join(home, "uv"), { recursive: true })).toEqual([UV_VERSION, `${UV_VERSION}/uv`]);
  });

  const mismatch = /^\w+ does not match its published checksum \(got [0-9a-f]{12}…, \d+ bytes\); nothing was installed/;
  // The archives come from functions so that each is made when its case runs. A string as the
  // message has to occur in the error, a pattern has to match it.
  it.each([
    ["another digest", () => archiveOf(UV_VERSION), { sha256: "0".repeat(64) }, mismatch],
    ["another size", () => archiveOf(UV_VERSION), { size: 1e6 }, mismatch],
    ["a body without end", () => archiveOf(UV_VERSION), { file: "endless" }, mismatch],
    ["no such file", () => archiveOf(UV_VERSION), { file: "gone" }, /^Downloading http.*gone failed: HTTP 404\.$/],
    ["another version", () => archiveOf("0.13.2"), {}, `The downloaded uv reports 0.13.2, not ${UV_VERSION}.`],
    ["no uv in it", () => archiveOf(UV_VERSION, "uvx"), {}, `The uv ${UV_VERSION} archive has no uv.`],
    ["no archive", () => Buffer.alloc(2000, "x"), {}, /^Unpacking uv failed: tar/],
  ])("leaves nothing of a download with %s", async (_, archive, pin, message) => {
    const home = scratch();
    await expect(ensureUv(home, pinned("bad", archive(), pin))).rejects.toThrow(message);
    // The folder must exist but be empty: `readdirSync` throws on a missing one.
    expect(readdirSync(join(home, "uv"))).toEqual([]);
  });
});

it("says offline what was not installed, and what to do", async () => {
  const advice =
    /\(.+\)\. Check the internet connection, then install again\. A uv of your own does as well: .+ on the PATH\.$/;
  const offline = { what: "EMerge", env: { PATH: "" }, baseUrl: "http://127.0.0.1:1/" };
  const said = await ensureUv(scratch(), offline).catch(({ message }) => message);
  expect(said).toMatch(/^EMerge was not installed: 127\.0\.0\.1:1 could not be reached /);
  expect(said).toMatch(advice);
  const stderr = `error: Failed to fetch: https://pypi.org/simple/six/
  cause: error sending request for url (https://pypi.org/simple/six/)
  cause: client error (Connect)
  cause: dns error
  cause: failed to lookup address information: Temporary failure in name resolution`;
  expect(lastWords({ stdout: "", stderr })).toBe(
    "pypi.org could not be reached (failed to lookup address information: Temporary failure in name resolution). Check the internet connection, then install again.",
  );
});

it("finds the named uv or none, then the desktop's at any version, then a recent one on PATH", async () => {
  const home = scratch();
  const [recent, old] = [folderWith("0.13.10"), join(folderWith("0.9.0"), "uv")];
  expect(await findUv(home, { PATH: recent })).toEqual({ path: join(recent, "uv"), version: "0.13.10" });
  expect(await findUv(home, { PATH: recent }, old)).toEqual({ path: old, version: "0.9.0" });
  expect(await findUv(home, { PATH: recent, GAVROVESK_UV: old })).toEqual({ path: old, version: "0.9.0" });
  // A named program that is no uv is an error, although a usable one is on the PATH.
  await expect(findUv(home, { PATH: recent, GAVROVESK_UV: "/bin/true" })).rejects.toThrow(
    "GAVROVESK_UV names /bin/true, which is not a working uv.",
  );
});

it("keeps from uv what would point it elsewhere", () => {
  const base = { HOME: "/h", UV_INDEX_URL: "x", uv_native_tls: "1", PythonPath: "/p", VIRTUAL_ENV: "/v" };
  // `uvEnv({}, {})` gives whatever it sets by itself. UV_INDEX_URL, PythonPath and VIRTUAL_ENV are
  // dropped from the inherited names, while UV_CACHE_DIR stays because the first argument passes
  // it.
  expect(uvEnv({ UV_CACHE_DIR: "/c" }, base)).toEqual({
    ...uvEnv({}, {}),
    HOME: "/h",
    uv_native_tls: "1",
    UV_CACHE_DIR: "/c",
  });
});

it("keeps the end of a long output, and words a failure without the hints", async () => {
  const script = `process.stdout.write("x".repeat(3e6) + "end"); console.error("a\\nb\\n\\n c\\nd\\nHint: try"); process.exitCode = 2`;
  const result = await runQuiet(process.execPath, ["-e", script]);
  // Of the lines a, b, blank, c, d and the hint, the last three that are neither blank nor a hint
  // remain, trimmed and joined. An exit code of 2 still resolves; a program that can't start
  // rejects.
  expect([result.code, result.stdout.slice(-4), lastWords(result)]).toEqual([2, "xend", "b c d"]);
  expect(result.stdout.length).toBeLessThanOrEqual(2e6);
  await expect(runQuiet("/no/such/program", [])).rejects.toThrow("ENOENT");
});
