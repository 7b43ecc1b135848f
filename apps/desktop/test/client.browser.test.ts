/*
 * Pairs the real application with a second hub on the same machine, once by a link and once by a
 * short code, and follows it until the pairing ends. The tests act on both sides: they call the
 * page's bridge as the person here, and answer the request through the other hub's own client as
 * the person there. The page's origin tells which hub is in use: http is the one on this computer,
 * https the other one. Boxes are gathered over restarts, so each test ends by comparing the whole
 * list.
 */
import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { type AddressInfo, createServer } from "node:net";
import { join } from "node:path";
import { expect, test } from "vitest";
import { READY, start } from "../../../packages/hub/test/server/program.js";
import { addStandIn, askOnce, type Workbench } from "../../../testing/browser.js";
import { scratch } from "../../../testing/kicad.js";
import { eventually } from "../../../testing/wait.js";
import { Application } from "./application.js";

/** A second hub whose pairing is open. Its PATH is empty, so it announces nothing on the network. */
async function otherComputer() {
  const hub = start(["--port", "0"], { HOME: scratch("other"), PATH: "" });
  const [base, token] = [`http://127.0.0.1:${await hub.line(READY)}`, await hub.line(/#token=(\w{64})/)];
  const ask: Workbench["ask"] = (method, params) => askOnce(base, token, method, params);
  // Listening on port 0 makes the system choose a free port. It must be closed again before the
  // hub is told to listen there, and the tests need the number to recognise the origin.
  const free = createServer().listen(0);
  await once(free, "listening");
  const { port } = free.address() as AddressInfo;
  await once(free.close(), "close");
  await ask("devices.enable", { enabled: true, port });
  const pairing = await ask("devices.pair", {});
  const link = new URL(pairing.computerLink!);
  // The link is turned to the loopback address, and the name set here is the one that the error
  // about the certificate shows.
  link.searchParams.set("h", "127.0.0.1");
  link.searchParams.set("n", "Lab");
  const decide = async (allow: boolean) => {
    // While nothing is pending, reading the id throws, and the wait tries again. So this may be
    // called before the request has arrived.
    const id = await eventually(async () => (await ask("devices.status", {})).pending[0]!.id);
    await ask("devices.decide", { id, allow });
  };
  return { ask, port, link, code: pairing.code!, decide };
}

test("pairs by a link, trusts only its pin, and is the other computer's client until that revokes it", async () => {
  const app = new Application();
  const press = { TEST_PRESS: "Use this computer" };
  const [other, { ended }] = await Promise.all([otherComputer(), app.start([], press)]);
  await app.connected();
  const connect = (link: URL | string) => app.page(`gavroveskDesktop.connectComputer(${JSON.stringify(link)})`);
  const withField = (name: string, value: string) => {
    const changed = new URL(other.link);
    changed.searchParams.set(name, value);
    return changed;
  };
  const wrongPin = withField("f", "A".repeat(43));
  const notSent = { ok: false, error: "Lab's certificate isn't the one the link names. Nothing was sent." };

  // Had the right code gone out with the wrong pin, the other computer would ask its person and use the code up.
  expect(await connect(wrongPin)).toEqual(notSent);
  expect(await connect(withField("c", "B".repeat(22)))).toEqual({ ok: false, error: "The pairing code is not valid." });
  expect(await connect(wrongPin)).toEqual(notSent);
  expect(await other.ask("devices.status", {})).toMatchObject({ pending: [], devices: [] });

  // While the other computer's person makes up their mind, an agent begins to work here.
  const { projectId } = await app.ask("project.add", { root: scratch("project") });
  // The turn hangs, so the agent is still running when the pairing is allowed and when the
  // application quits.
  const harness = await addStandIn(app.ask, { turns: [[{ hang: "polite" }]] });
  const { threadId } = await app.ask("thread.create", { projectId, harness, title: "Supply" });
  // Not awaited yet: it settles only after the other side has decided. The turn is sent once the
  // request is pending, so the agent starts in between.
  const pairing = connect(other.link);
  await expect.poll(() => other.ask("devices.status", {})).toMatchObject({ pending: [{}] });
  await app.ask("turn.send", { threadId, text: "Go" });
  await other.decide(true);
  // The pairing itself holds in spite of the failure: the next start connects without asking for
  // another one.
  expect(await pairing).toEqual({
    ok: false,
    error: expect.stringMatching(/^Paired with .+, but not connected yet\. An agent is running on this computer\./),
  });
  // Only the string is returned, because the answer travels as JSON and the whole object also
  // holds menus and notifications.
  await app.main(({ seen }) => Object.assign(seen, { press: "Quit" }).press);
  await app.click("Quit Gavro Vesk");
  // The first process must be gone before the second start uses the same home.
  await ended;
  await app.start([], press);
  await app.connected((origin) => origin === `https://127.0.0.1:${other.port}`);
  const record = join(app.userData, "remote.json");
  // The mask drops the file type: 0o100600 becomes 0o600, readable by its owner alone.
  expect(statSync(record).mode & 0o777).toBe(0o600);
  expect(readFileSync(record, "utf8")).not.toMatch(/[0-9a-f]{64}/);
  expect(await app.page("'pickFolder' in gavroveskDesktop")).toBe(false);
  expect(await app.labels("File")).toContainEqual(expect.stringMatching(/^Disconnect from /));
  expect(await eventually(() => app.labels("tray"))).not.toContain("Open in Browser");
  // No lock in this home means that no hub runs here while the other computer's is in use.
  await expect.poll(() => app.hub()).toBeUndefined();

  const { devices } = await other.ask("devices.status", {});
  expect(devices).toMatchObject([{ kind: "computer", connected: true }]);
  await other.ask("devices.revoke", { deviceId: devices[0]!.id });
  // The quit waits for the next turn of the event loop, so that this call can still be answered.
  // The relaunch takes effect only once the application quits.
  await app.main(({ electron }) => {
    electron.app.relaunch();
    setImmediate(() => electron.app.quit());
  });
  await app.connected((origin) => origin.startsWith("http:"));
  expect(app.boxes()).toEqual([
    expect.stringMatching(/^An agent is running \| Quitting stops/),
    expect.stringMatching(/ no longer allows this computer \| Pair again/),
  ]);
  expect(existsSync(record)).toBe(false);
});

test("pairs with a computer on the network by its code, and disconnects", async () => {
  const app = new Application();
  const other = await otherComputer();
  // The escape \032 is decimal for a space, so the name is read as "Lab PC".
  const announced = `=;lo;IPv4;Lab\\032PC;_gavrovesk._tcp;local;lab.local;127.0.0.1;${other.port};`;
  mkdirSync(join(app.home, "bin"));
  // The home's bin folder comes first in the PATH, so this script is found before a real
  // avahi-browse. With %s, printf leaves the backslash in the name alone.
  writeFileSync(join(app.home, "bin/avahi-browse"), `#!/bin/sh\nprintf '%s\\n' '${announced}'\n`, { mode: 0o755 });
  // Begun at login, without a window: after disconnecting there must be one all the same.
  await app.start(["--background"]);
  // There is no menu called "tray", so the labels are the tray's, and asking fails until it
  // exists.
  await eventually(() => app.labels("tray"));
  await app.click("Open Gavro Vesk");
  await app.connected();

  const byCode = (code: string) => app.page(`gavroveskDesktop.connectByCode("Lab PC", "${code}")`);
  // An empty list is passed over, and the first one with an entry settles the promise.
  const found = "new Promise((told) => gavroveskDesktop.findComputers((list) => list.length && told(list)))";
  expect(await app.page(found)).toEqual([{ name: "Lab PC", port: other.port, self: false }]);
  // The right code is refused until the certificate has been peeked at, and is not used up by
  // that: the same code pairs below.
  expect(await byCode(other.code)).toEqual({ ok: false, error: "Pick the computer again." });
  const { certificate } = await other.ask("devices.status", {});
  expect(await app.page(`gavroveskDesktop.peekComputer("Lab PC")`)).toEqual({ ok: true, certificate });
  expect(await byCode("abc")).toMatchObject({ error: expect.stringContaining("8 characters") });
  // Both run together, since the first waits for the second's decision. Lower case is accepted
  // too.
  expect(await Promise.all([byCode(other.code.toLowerCase()), other.decide(true)])).toMatchObject([
    { ok: true },
    undefined,
  ]);

  await app.connected((origin) => origin.startsWith("https:"));
  // A page that hangs can't be asked whether something is typed there.
  await app.main(({ seen }) => Object.assign(seen, { press: "Leave" }).press);
  // The timer lets this call return before the loop blocks the page for six seconds. The menus
  // still answer, as they live in the main process.
  await app.page("void setTimeout(() => { for (const end = Date.now() + 6000; Date.now() < end; ); })");
  await app.click((await app.labels("File")).find((label) => label.startsWith("Disconnect"))!);
  await app.connected((origin) => origin.startsWith("http:"));
  expect(app.boxes()).toEqual([expect.stringContaining("The page doesn’t answer")]);
});
