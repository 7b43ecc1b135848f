/*
 * Runs the hub as a child process and judges it from outside: by its exit code, its output, and
 * the files it leaves in its home and temporary folders. The tests give it scratch folders, so
 * runs don't meet, and port 0 wherever the number doesn't matter. A test waits for a line of the
 * hub's output before it looks at files or sends a signal, since the hub's files exist only once
 * it is up.
 */
import { once } from "node:events";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";
import { EventStore } from "@gavrovesk/hub/store";
import { expect, test } from "vitest";
import { scratch } from "../../../testing/kicad.js";
import { READY, start } from "./server/program.js";

test("the command line is checked before anything is made", async () => {
  // The folder "none" is not created here, so its absence at the end shows that no case got as far
  // as making a home.
  const home = join(scratch("home"), "none");
  // Each case holds arguments, environment, exit code and expected text. The first shows that
  // --help wins over a bad port; 65536 is one above the highest port.
  const cases: [string[], Record<string, string>, number, RegExp][] = [
    [["--help", "--port", "x"], {}, 0, /^Usage: gavrovesk.*\n\n {2}--port N {5}Port on/],
    [["--version"], {}, 0, /^\d+\.\d+\.\d+\n$/],
    [["--port", "65536"], {}, 2, /^--port must be a port number from 0 to 65535 \(got "65536"\)\.\n\nUsage/],
    [[], { GAVROVESK_PORT: "abc" }, 2, /got "abc"/],
    [["--sort"], {}, 2, /sort.*\n\nUsage/s],
    [["board"], {}, 2, /board.*\n\nUsage/s],
  ];
  await Promise.all(
    cases.map(async ([args, env, code, says]) => {
      const end = await start(args, { ...env, GAVROVESK_HOME: home }).ended;
      // The arguments are compared along with the code only so that a failure shows which case it
      // was.
      expect([args, end.code]).toEqual([args, code]);
      expect(code === 0 ? end.out : end.err).toMatch(says);
    }),
  );
  expect(existsSync(home)).toBe(false);
});

test("a home has one hub, which says where it is and goes when told", async () => {
  const home = scratch("home");
  mkdirSync(join(home, "run"));
  // Leftovers of an earlier run: the listing of `run` below no longer has them, so starting up
  // must clear them away.
  for (const name of ["agent-mcp-1.json", "open-vesk-1.html"]) writeFileSync(join(home, "run", name), "a token");
  // "fork" gives the child a message channel, which the `send` further down needs.
  const first = start(["--port", "0", "--home", home], {}, "fork");
  const port = await first.line(READY);
  const link = await first.line(/^open: (.*)\n/m);
  // This pins the token's length as well. With a token longer or shorter than 64 characters, the
  // last 64 would not fit after "#token=" to rebuild the same link.
  expect(link).toBe(`http://127.0.0.1:${port}/#token=${link.slice(-64)}`);
  expect(readFileSync(join(home, "hub.lock"), "utf8")).toBe(`{"pid":${first.child.pid},"port":${port}}`);
  expect(readdirSync(join(home, "run"))).toEqual(["hub.sqlite", "tmp.json"]);

  // A second start in the same home is no failure: it exits with 0 and prints the link of the
  // first, whose port and token it must have found.
  const again = await start(["--port", "0", "--home", home]).ended;
  expect(again.code).toBe(0);
  expect(again.out).toBe(`Gavro Vesk hub already running on http://127.0.0.1:${port}
open: ${link}
(the link signs a browser in: keep it private; --open opens it in the browser, signed in)
`);

  // The desktop shell's way on Windows.
  first.child.send({ data: { type: "shutdown" } });
  expect(await first.ended).toMatchObject({ code: 0, err: "" });
  expect(existsSync(join(home, "hub.lock"))).toBe(false);

  // The test holds this port itself. The home is free again by now, so only the port can stop the
  // next start.
  const taken = createServer().listen(0, "127.0.0.1");
  await once(taken, "listening");
  const busy = (taken.address() as { port: number }).port;
  const refused = await start(["--port", `${busy}`, "--home", home]).ended;
  taken.close();
  expect(refused).toMatchObject({
    code: 1,
    err: `Port ${busy} is in use. Start the hub with --port N (or GAVROVESK_PORT) for another.\n`,
  });
});

test("a hub that doesn't answer keeps its home until it ends", async () => {
  const home = scratch("home");
  const tmp = { TMPDIR: scratch("tmp") };
  // It has the prefix of the hub's temporary folders but is not one the hub made, so it must
  // survive the clearing up at the end.
  const others = join(tmp.TMPDIR, "gavrovesk-tmp-others");
  mkdirSync(others);
  const first = start(["--port", "0", "--home", home], tmp);
  const port = await first.line(READY);
  // Taken before the second start, to show later that the refused hub added no event to the store.
  const { lastSeq } = new EventStore(join(home, "events.sqlite"));
  // A stopped process keeps its lock file and its listening port but answers nothing, unlike one
  // that has ended.
  first.child.kill("SIGSTOP");
  const second = await start(["--port", "0", "--home", home]).ended;
  expect(second).toMatchObject({ code: 1, out: "" });
  expect(second.err).toMatch(/^The hub that serves .* does not answer/);
  first.child.kill("SIGCONT");
  expect(await (await fetch(`http://127.0.0.1:${port}/api/hello`)).json()).toMatchObject({ name: "gavrovesk" });
  expect(new EventStore(join(home, "events.sqlite")).lastSeq).toBe(lastSeq);

  // A killed one leaves its lock file behind, which stops nobody.
  first.child.kill("SIGKILL");
  await first.ended;
  expect(existsSync(join(home, "hub.lock"))).toBe(true);
  // Read anew at each call, because the third hub records a folder of its own in the same file.
  const ownTmp = () => JSON.parse(readFileSync(join(home, "run/tmp.json"), "utf8")).folder as string;
  const left = ownTmp();
  // Makes the folder non-empty, so that removing it has to take its contents too.
  mkdirSync(join(left, "gavrovesk-edit-1"));
  const third = start(["--port", "0", "--home", home], tmp);
  await third.line(READY);
  // Polled, as the old folder may still be there when the ready line appears.
  await expect.poll(() => existsSync(left)).toBe(false);
  expect(existsSync(ownTmp())).toBe(true);
  third.child.kill("SIGTERM");
  expect((await third.ended).code).toBe(0);
  expect(readdirSync(tmp.TMPDIR).filter((name) => name.startsWith("gavrovesk-tmp-"))).toEqual(["gavrovesk-tmp-others"]);
});

test("a browser that sees no hidden folder gets a private page, which goes with the hub", async () => {
  const home = scratch("user");
  const [bin, left] = [scratch("bin"), join(home, "open-vesk-999999999-a")];
  mkdirSync(left);
  // Stands in for a browser that can't see hidden folders: it fails for a path with a hidden part
  // below the home and for one outside it. Otherwise it records the folder's mode and the page.
  // The result is written to `part` and then renamed, so the poll below never sees half a file.
  const opener = `#!/bin/sh
case "$1" in "$HOME"/.* | *[!/]*/.*) exit 1 ;; "$HOME"/*) ;; *) exit 1 ;; esac
(stat -c %a "$(dirname "$1")"; cat "$1") >"$HOME/part"; mv "$HOME/part" "$HOME/opened"
`;
  writeFileSync(join(bin, "xdg-open"), opener, { mode: 0o755 });
  const hub = start(["--port", "0", "--open"], { HOME: home, PATH: `${bin}:/usr/bin:/bin` });
  const link = await hub.line(/^open: (.*)\n/m);
  await expect.poll(() => existsSync(join(home, "opened"))).toBe(true);
  // Mode 700 keeps other users out of the folder, which matters because the page holds the link
  // with the token.
  expect(readFileSync(join(home, "opened"), "utf8")).toMatch(/^700\n<!doctype html>/);
  expect(readFileSync(join(home, "opened"), "utf8")).toContain(`location.replace("${link}")`);
  expect(existsSync(left)).toBe(false);
  // The one left is the new page's folder, as the older one has just been found gone.
  expect(readdirSync(home).filter((name) => name.startsWith("open-vesk"))).toHaveLength(1);
  hub.child.kill("SIGTERM");
  await hub.ended;
  expect(readdirSync(home).sort()).toEqual([".gavrovesk", "opened"]);
});

test("a page for which there is no browser is gone at once", async () => {
  const home = scratch("user");
  // No command can be found on this path, so opening the browser must fail while the hub itself
  // still starts.
  const hub = start(["--port", "0", "--open"], { HOME: home, PATH: "/none" });
  await hub.line(READY);
  await new Promise<void>((resolve) =>
    hub.child.stderr!.on("data", (data) => {
      if (`${data}`.includes("Could not open the browser: ")) resolve();
    }),
  );
  expect(readdirSync(home)).toEqual([".gavrovesk"]);
});
