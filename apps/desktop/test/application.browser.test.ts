/*
 * Runs the real application against a real hub, each test in a home of its own, and checks what a
 * person, a page or the system would notice. Code goes three ways: into the main process, into the
 * page, and as requests to the hub. Dialogs, notifications and opened links don't reach the
 * desktop; they are noted in `seen`, and `press` there names the button that answers a box. Since
 * the application works by timers and restarts, most expectations are polled, and a step that
 * changes `press` has to come before the action that brings the box.
 */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type IncomingHttpHeaders } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { ENTRY_NAME } from "@gavrovesk/desktop/entry";
import { expect, onTestFinished, test } from "vitest";
import { READY, start } from "../../../packages/hub/test/server/program.js";
import { addStandIn } from "../../../testing/browser.js";
import { scratch } from "../../../testing/kicad.js";
import { eventually } from "../../../testing/wait.js";
import { Application, alive } from "./application.js";

/**
 * What the pairing calls of the bridge answer to a page that isn't the hub's.
 */
const NOT_HERE = { ok: false, error: "Not available here." };

/**
 * For tests that begin with a window: it returns only when the page is connected and the tray has
 * its menu, as the tests click there at once. A start without a window can't use it.
 */
async function started(...how: Parameters<Application["start"]>) {
  const app = new Application();
  const { ended } = await app.start(...how);
  const origin = await app.connected();
  await eventually(() => app.labels("tray"));
  return { app, origin, ended };
}

test("signs the page in, and gives nobody else the token or the bridge", async () => {
  const heard: IncomingHttpHeaders[] = [];
  // Keeps the headers of every request, so that the end of the test can tell whether the token
  // ever went to another origin.
  const other = createServer((request, response) => {
    heard.push(request.headers);
    response.setHeader("content-type", "text/html").end("<title>Other</title>");
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void other.close());
  await once(other, "listening");
  const elsewhere = `http://127.0.0.1:${(other.address() as AddressInfo).port}/`;
  const { app, origin } = await started();

  // The function is sent to the main process as text and sees nothing of this scope, so the
  // address goes along as an argument.
  const status = (url: string) => app.main(async ({ electron }, to) => (await electron.net.fetch(to)).status, url);
  expect(await status(`${origin}/api/status`)).toBe(200);
  // The same hub under another name is another origin: it answers, but the request gets no token
  // and ends in 401.
  expect(await status(`${origin.replace("127.0.0.1", "localhost")}/api/status`)).toBe(401);
  expect(await app.page(`navigator.permissions.query({ name: "geolocation" }).then(({ state }) => state)`)).toBe(
    "denied",
  );

  await app.page(
    `open("${origin}/"), open("file:///etc/passwd"), open("${elsewhere}"), location.href = "${elsewhere}", 0`,
  );
  // One entry out of four attempts: the hub's own address and the file are denied without being
  // handed on, and the navigation is stopped in the window.
  await expect.poll(() => app.main(({ seen }) => seen.opened)).toEqual([elsewhere]);
  expect(await app.page("location.origin")).toBe(origin);

  expect(await app.page(`gavroveskDesktop.setDesktopSetting("toldBackground", true)`)).toBeNull();
  const autostart = join(app.home, ".config/autostart");
  // A file where the folder belongs makes the first attempt fail, which shows that the error
  // reaches the page and that the setting works once the obstacle is gone.
  writeFileSync(autostart, "no folder");
  const setting = `gavroveskDesktop.setDesktopSetting("openAtLogin", true)`;
  expect(await app.page(`${setting}.catch(({ message }) => message)`)).toMatch(/^EEXIST: /);
  rmSync(autostart);
  expect(await app.page(setting)).toMatchObject({
    openAtLogin: true,
  });
  expect(existsSync(join(autostart, ENTRY_NAME))).toBe(true);
  expect(await app.page(`gavroveskDesktop.setAppIcon("green")`)).toBe(true);
  expect(await app.page("gavroveskDesktop.appIcons()")).toMatchObject({
    current: "green",
    options: Array(3).fill({ image: expect.stringMatching(/^data:image\/png;base64,.{500}/) }),
  });

  // No link leads there, so the test itself takes the window to the other origin.
  await app.main(({ electron }, url) => electron.BrowserWindow.getAllWindows()[0]!.loadURL(url), elsewhere);
  // The braces keep `d` out of the page's global scope; the value of the block is still that of
  // its last expression, the promise.
  const asked = `{ const d = gavroveskDesktop; Promise.all([d.appIcons(), d.setAppIcon("purple"), d.desktopSettings(),
    d.setDesktopSetting("keepRunning", false), d.pickFolder(), d.connectComputer(""), d.peekComputer(""), d.connectByCode("", "")]) }`;
  expect(await app.page(asked)).toEqual([null, false, null, null, null, NOT_HERE, NOT_HERE, NOT_HERE]);
  // Without a single request heard, the next check would pass and prove nothing.
  expect(heard).not.toHaveLength(0);
  expect(heard.filter(({ authorization }) => authorization)).toEqual([]);
});

test("stays in the tray, and a second start with KiCad's link opens the one window", async () => {
  const { app, ended } = await started();
  // Set before the window closes, so that the next window's page is listening at `dom-ready`. A
  // waiting link is delivered only 800 ms after the load, so the command can't be missed.
  await app.main(({ electron }) => {
    electron.app.on("web-contents-created", (_, page) => {
      page.on("dom-ready", () =>
        page.executeJavaScript("heard = []; gavroveskDesktop.onCommand((c) => heard.push(c)); 0"),
      );
    });
    electron.BrowserWindow.getAllWindows()[0]!.close();
  });
  await expect
    .poll(() => app.main(({ seen }) => seen.notifications.map(({ body }) => body)))
    .toEqual(["Gavro Vesk is still running in the system tray."]);

  // As KiCad's button does, on a desktop that knows the application by its own entry only.
  await expect.poll(() => app.run("xdg-mime", "query", "default", "x-scheme-handler/gavrovesk")).toBe(ENTRY_NAME);
  await app.run("xdg-open", "gavrovesk://kicad/show");
  await expect.poll(() => app.page("heard")).toEqual(["kicad-show"]);
  expect(await app.main(({ electron }) => electron.BrowserWindow.getAllWindows().length)).toBe(1);

  await app.click("Check for Updates…");
  await expect.poll(app.boxes).toEqual(["This build has nowhere to look for updates. |"]);
  await app.page(`gavroveskDesktop.setDesktopSetting("keepRunning", false)`);
  // Closing ends the application now, so it waits until this call has been answered. `void` keeps
  // the timer's handle out of the answer, which has to be JSON.
  await app.main(({ electron }) => void setImmediate(() => electron.BrowserWindow.getAllWindows()[0]!.close()));
  expect(await ended).toBe(0);
});

test("shows the same place again after the hub was killed", async () => {
  const { app, origin } = await started();
  const { projectId } = await app.ask("project.add", { root: scratch("project") });
  // Gives the page's place after the menu's command, and is called again until the project shows
  // up in it.
  const review = async () => {
    await app.click("Review");
    return app.page("location.hash");
  };
  // The page may not have heard of the project yet.
  await expect.poll(review).toMatch(new RegExp(`p=${projectId}.*s=review`));
  // The person has typed something, and would rather stay than lose it.
  const typed = `typed = "Half a question"; addEventListener("beforeunload", (event) => event.preventDefault())`;
  // The `true` counts as a gesture of the person; Chromium heeds `beforeunload` only on a page
  // that has had one.
  await app.main(
    ({ electron }, code) => electron.BrowserWindow.getAllWindows()[0]!.webContents.executeJavaScript(code, true),
    `${typed}; 0`,
  );
  const question = "You typed something that isn’t sent | It will be lost.";
  await app.click("Quit Gavro Vesk");
  // No button is named in `press` yet, so the first one, Stay, is taken and the application goes
  // on.
  await expect.poll(app.boxes).toEqual([question]);
  const { pid } = app.hub()!;
  process.kill(pid, "SIGKILL");
  // While no hub is noted, `?? pid` counts as the old one, so the poll ends only with a new
  // process.
  await expect.poll(() => app.hub()?.pid ?? pid).not.toBe(pid);
  // A variable of the page survives only if the page was not loaded anew.
  expect([await app.connected(), await app.page("typed")]).toEqual([origin, "Half a question"]);

  // As when its port has been taken. Whoever stays then can't send anything, and finds the hub again by Reload.
  rmSync(join(app.userData, "hub.json"));
  // With no port kept, the next hub takes any free one. The page is then loaded from there, its
  // listener objects, and Stay leaves it at the old address.
  process.kill(app.hub()!.pid, "SIGKILL");
  const stranded = expect.stringContaining("the hub has another address now");
  await expect.poll(app.boxes).toEqual([question, stranded]);
  await app.main(({ seen }) => Object.assign(seen, { press: "Leave" }).press);
  // The delay lets this call return before the reload takes its page away.
  await app.page("void setTimeout(() => location.reload())");
  await app.connected((now) => now !== origin);
  // The third box is the reload's, answered with Leave. The old address then fails to load, and
  // the window goes to the new one with the same hash.
  expect(app.boxes()).toEqual([question, stranded, stranded]);
  await expect.poll(() => app.page("location.hash")).toMatch(new RegExp(`p=${projectId}.*s=review`));
});

test("takes its hub along when it is killed, and comes back at the origin that holds the page's storage", async () => {
  const { app, origin } = await started();
  const { pid } = app.hub()!;
  // SIGKILL lets no code for quitting run, so the hub's end can't depend on it.
  process.kill(await app.main(() => process.pid), "SIGKILL");
  await eventually(() => expect([alive(pid), app.hub()]).toEqual([false, undefined]));
  await app.start();
  expect(await app.connected()).toBe(origin);
});

test("watches the agents, asks before it stops one, and leaves no process", async () => {
  const { app, ended } = await started();
  const { projectId } = await app.ask("project.add", { root: scratch("project") });
  const harness = await addStandIn(app.ask, { turns: [[{ hang: "polite" }]] });
  const { threadId } = await app.ask("thread.create", { projectId, harness, title: "Supply" });
  // The label also proves that the watch has had its first look, which announces nothing; a turn
  // that ends later counts as new.
  const work = async () => {
    await app.ask("turn.send", { threadId, text: "Go" });
    await expect.poll(() => app.labels("tray")).toContain("Agents: 1 working");
  };

  // A focused window would keep the notification from being shown.
  await app.main(({ electron }) => electron.BrowserWindow.getAllWindows()[0]!.hide());
  await work();
  await app.ask("turn.interrupt", { threadId });
  await expect
    .poll(() => app.main(({ seen }) => seen.notifications.map(({ title }) => title)))
    .toEqual(["Agent stopped"]);
  await app.main(({ seen }) => seen.notifications[0]!.emit("click"));
  await expect.poll(() => app.page("location.hash")).toContain(`t=${threadId}`);

  // At once: the application looks at the hub every few seconds only.
  await app.ask("turn.send", { threadId, text: "Go" });
  // The tray may not show the new turn yet, so the question can't rest on the last look, up to
  // three seconds old.
  await app.click("Quit Gavro Vesk");
  await expect
    .poll(app.boxes)
    .toEqual([expect.stringMatching(/^An agent is running \| Quitting stops “.+”\. Changes made/)]);
  const { pid } = app.hub()!;
  // Read while the hub lives, as its children can't be found by their parent afterwards. `pgrep`
  // fails when there are none, so at least one is certain here.
  const agents = execFileSync("pgrep", ["-P", `${pid}`], { encoding: "utf8" })
    .trim()
    .split("\n")
    .map(Number);
  await app.main(({ seen }) => Object.assign(seen, { press: "Quit" }).press);
  await app.click("Quit Gavro Vesk");
  expect(await ended).toBe(0);
  await expect.poll(() => [pid, ...agents].filter(alive)).toEqual([]);
});

test("uses a hub that runs already, without a window at login, leaves it running, and its own takes that address", async () => {
  const app = new Application();
  const hub = start(["--port", "0"], { HOME: app.home, PATH: process.env.PATH ?? "" });
  const port = await hub.line(READY);
  const { ended } = await app.start(["--background"]);
  await eventually(() => app.labels("tray"));
  expect(await app.main(({ electron }) => electron.BrowserWindow.getAllWindows().length)).toBe(0);
  await app.click("Open Gavro Vesk");
  expect(await app.connected()).toBe(`http://127.0.0.1:${port}`);
  const opened = join(app.home, "opened");
  mkdirSync(join(app.home, "bin"));
  // The opener is handed a file that leads to the address, not the address itself. It is copied
  // because the original must be gone by the end of the test.
  writeFileSync(join(app.home, "bin/xdg-open"), `#!/bin/sh\ncp "$1" ${opened}\n`, { mode: 0o755 });
  await app.click("Open in Browser");
  await expect.poll(() => existsSync(opened) && readFileSync(opened, "utf8")).toContain(`127.0.0.1:${port}/#token=`);
  const { projectId } = await app.ask("project.add", { root: scratch("project") });
  const harness = await addStandIn(app.ask, { turns: [[{ hang: "polite" }]] });
  const { threadId } = await app.ask("thread.create", { projectId, harness, title: "Supply" });
  await app.ask("turn.send", { threadId, text: "Go" });
  await expect.poll(() => app.labels("tray")).toContain("Agents: 1 working");
  await app.click("Quit Gavro Vesk");
  await ended;
  // An agent is still working, yet nothing is asked: this hub goes on without the application, as
  // the next request to it shows.
  expect(app.boxes()).toEqual([]);
  expect(await app.ask("devices.status", {})).toMatchObject({ enabled: false });
  expect(readdirSync(app.home).filter((name) => name.startsWith("open-vesk"))).toEqual([]);

  // What the page kept at that address is there for the first hub of the application's own, too.
  process.kill(app.hub()!.pid);
  await expect.poll(() => app.hub()).toBeUndefined();
  await app.start();
  // The port was noted while the other hub was in use, since none had been kept before.
  expect(await app.connected()).toBe(`http://127.0.0.1:${port}`);
});

test("says why it can't start", async () => {
  const app = new Application();
  mkdirSync(app.hubHome);
  writeFileSync(join(app.hubHome, "secret"), "no secret");
  await (await app.start()).ended;
  expect(app.boxes()).toEqual([expect.stringMatching(/^Could not start Gavro Vesk \| .*secret is not a valid secret/)]);
  // The unreadable secret is reported and left as it was, not replaced by a new one.
  expect(readFileSync(join(app.hubHome, "secret"), "utf8")).toBe("no secret");
});

test("a snapshot that can't be written is a failure, and leaves no hub", async () => {
  const app = new Application();
  // The folder doesn't exist, so writing the picture fails.
  const picture = join(app.home, "missing", "page.png");
  const { ended } = await app.start([], { GAVROVESK_SNAPSHOT: picture, GAVROVESK_SNAPSHOT_DELAY: "1" });
  // The code is set only as the application quits, after the hub has been dealt with; an immediate
  // exit would leave it behind.
  expect(await ended).toBe(1);
  await expect.poll(() => app.hub()).toBeUndefined();
});
