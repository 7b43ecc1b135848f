/*
 * Starts the hub's server and talks to it over real HTTP and WebSocket connections, to check who
 * is let in, what they may do and what they hear. Each test has a site of its own from served:
 * site.local is the address for this computer, and remote opens a second one for devices, whose
 * tokens come from pair. Tests also reach into site.stage.hub, to commit events, to hold or fail a
 * method and to compare states. A refused call answers with its sentence, so refusals are compared
 * as text.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";
import { Runs } from "@gavrovesk/hub/sim/runs";
import { deviceAllowed, METHOD_ACCESS } from "@gavrovesk/protocol/access";
import type { SwapOutcome } from "@gavrovesk/protocol/wire/parts";
import { expect, test, vi } from "vitest";
import { randomEvents } from "../../../testing/events.js";
import { scratch } from "../../../testing/kicad.js";
import { eventually } from "../../../testing/wait.js";
import { ask, bearing, Client, client, heard, pair, remote, served } from "./server/clients.js";

test("each method is there, and answers a device only as its level allows", async () => {
  const site = await served({ kicadPluginsDir: scratch("plugins") });
  const front = await remote(site);
  for (const [kind, access] of [
    ["phone", "device"],
    ["computer", "everything"],
  ] as const) {
    const device = await client(front, (await pair(site, front, kind)).token);
    expect(device.hello).toMatchObject({ device: true, access, hub: site.stage.hub.devices().name });
    // The methods are called without parameters, so an answer may well be some other error. Only
    // the sentence about remote use counts as a refusal, and Promise.all keeps the order of
    // METHOD_ACCESS, which the comparison relies on.
    const answers = await Promise.all(
      Object.keys(METHOD_ACCESS).map(async (method) => [method, await device.ask(method)] as const),
    );
    const refused = answers.filter(([, answer]) => answer === "Not available remotely.").map(([method]) => method);
    expect(refused).toEqual(Object.keys(METHOD_ACCESS).filter((method) => !deviceAllowed(method, access)));
    expect(JSON.stringify(answers)).not.toContain("Unknown method");
    // This action is refused to both kinds of device, even to the computer whose access is
    // "everything".
    expect(await device.ask("system.act", { item: "agent", action: "sign-in" })).toBe("Not available remotely.");
  }

  const local = await client(site.local, site.token);
  // The first three are names that plain objects inherit, so a bare property lookup would find
  // something for them. The last one cannot be turned into a string at all, and still has to get
  // the sentence.
  for (const name of ["toString", "constructor", "__proto__", 7, undefined, { toString: 1 }])
    expect(await local.ask(name)).toMatch(/^Unknown method: /);
  // Broken JSON, an array and an id that is text. The calls after them on the same socket show
  // that it survives.
  for (const text of ["{", "[1]", '{"id":"1","method":"usage.status"}']) local.ws.send(text);
  expect(await local.ask("thread.rename")).toBe("thread.rename needs its parameters, as an object.");
  expect(await local.ask("providers.list")).toHaveProperty("providers");
  expect(await local.ask("layout.check", { group: "soldering" })).toBe("Unknown group of checks.");
  // One character short of the 40 of a full SHA-1 commit id.
  expect(await local.ask("brief.restore", { commit: "a".repeat(39) })).toBe("Not a Brief revision.");
  expect(await local.ask("layout.read", { projectId: "x" })).toBe("Project not found.");
  // No KiCad project lies in that folder yet.
  expect(await local.ask("layout.read", { projectId: site.stage.projectId })).toHaveProperty("layout");
  // The loop above paired two devices, a phone and a computer.
  expect(await local.ask("devices.status")).toMatchObject({ enabled: true, devices: [{}, {}] });
  expect(local.stray).toBe(0);
});

test("parameters of the wrong kind are refused with a sentence, never by a bug of ours", async () => {
  const site = await served({ kicadPluginsDir: scratch("plugins") });
  const { hub, projectId } = site.stage;
  const local = await client(site.local, site.token);
  // Errors that are bugs reach console.error, so the spy gathers them for the check at the end and
  // keeps them off the screen.
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  const ids = { projectId, threadId: hub.createThread(projectId) };
  const names = "title anchor file request ops patch plan source view settings id commit nets".split(" ");
  // Each of the three values is put under all the names at once. The valid ids are spread after
  // them, so that a call is not turned away merely because its project or chat is unknown.
  const wrong = [7, [null], { ref: 7 }].map((value) => ({
    ...Object.fromEntries(names.map((name) => [name, value])),
    ...ids,
    text: "Why?",
  }));
  // These open a dialog, take the project away, start an agent, or may download.
  const spared = ["project.pick", "project.remove", "turn.send", "em.install", "kikit.install"];
  // Five sets of parameters for each method, one call after another. The answers themselves don't
  // matter here.
  for (const method of Object.keys(METHOD_ACCESS).filter((method) => !spared.includes(method)))
    for (const params of [null, {}, ...wrong]) await local.ask(method, params);
  // Refusals may be errors too. What must not appear are the kinds that JavaScript throws by
  // itself when a value is used as something it is not.
  expect(logged.mock.calls.filter(([line]) => /(Type|Range|Reference)Error/.test(line))).toEqual([]);
  logged.mockRestore();
});

test("requests are let in by their front, their credential and their size", async () => {
  const ui = scratch("ui");
  mkdirSync(join(ui, "assets"));
  writeFileSync(join(ui, "index.html"), "<p>Vesk</p>");
  writeFileSync(join(ui, "assets/app.js"), "start()");
  const site = await served({}, ui);
  const { hub, home, projectId, root } = site.stage;
  // The name starts with the UI folder's own name, so a check that compares paths as bare text
  // would take this file for one inside that folder. A request for it has to get the page instead.
  writeFileSync(join(home, "..", `${ui.split("/").at(-1)}-secret`), "secret");
  const threadId = hub.createThread(projectId);
  const device = await remote(site);
  const phone = (await pair(site, device, "phone")).token;
  const { port } = site.server;
  // Good for one chat only: the same key is refused for /hooks/pre/other. The hooks take it as a
  // key in the address or as a header, /mcp only as a header.
  const chat = hub.auth.threadToken(threadId);
  const own = bearing(site.token);
  // Sixteen characters get a proof. With the first one cut off, or at the devices' address, the
  // answer ends after the build and carries none.
  const nonce = "0123456789abcdef";
  const file = `/api/file?project=${projectId}&path=amp.kicad_sch`;
  // One byte more than 4 MiB, which is 4 × 1,048,576 = 4,194,304.
  const large = "x".repeat(4_194_305);

  // Each row gives the address, method, path, headers, body and expected status, then what the
  // answer has to say: a string it contains or a pattern it matches. A row without the last one
  // checks the status alone.
  const cases: [string, string, string, object, string, number, (string | RegExp)?][] = [
    // who may come in at all
    [site.local, "GET", "/api/hello", { host: "evil.example" }, "", 403, "Forbidden"],
    [site.local, "GET", "/api/hello", { host: "LOCALHOST" }, "", 403],
    [site.local, "GET", "/api/hello", { host: "[::1]:99" }, "", 200],
    [site.local, "GET", "/api/hello", { origin: `http://localhost:${port}` }, "", 200],
    [site.local, "GET", "/api/hello", { origin: `http://localhost:${port + 1}` }, "", 403],
    [device, "GET", "/api/hello", { host: "evil.example" }, "", 403],
    [device, "GET", "/api/hello", { origin: site.local }, "", 403],
    [device, "GET", "/api/hello", { origin: device }, "", 200],
    [site.local, "GET", "http://hub/api/hello", {}, "", 400, "Bad request"],
    // the proof that this hub holds the home's secret
    [site.local, "GET", `/api/hello?nonce=${nonce}`, {}, "", 200, hub.auth.proof(nonce)],
    [site.local, "GET", `/api/hello?nonce=${nonce.slice(1)}`, {}, "", 200, /"build":"\w{7}"}$/],
    [device, "GET", `/api/hello?nonce=${nonce}`, {}, "", 200, /"build":"\w{7}"}$/],
    // credentials
    [site.local, "GET", "/api/status", {}, "", 401, "Unauthorized"],
    [site.local, "GET", "/api/status", own, "", 200, '"remote":{"on":true,"connected":0}'],
    [site.local, "GET", "/api/status", bearing(phone), "", 401],
    [device, "GET", "/api/status", own, "", 401],
    [device, "GET", "/api/status", bearing(phone), "", 200],
    [device, "GET", "/api/remote", {}, "", 200, '"certificate"'],
    [site.local, "GET", "/api/remote", {}, "", 401],
    [site.local, "GET", file, own, "", 200, readFileSync(join(root, "amp.kicad_sch"), "utf8")],
    [site.local, "GET", `${file}&commit=${"1".repeat(40)}`, own, "", 500],
    [site.local, "GET", `${file}/../../../secret`, own, "", 404],
    [site.local, "GET", `/api/plot?project=${projectId}`, own, "", 503, /^kicad-cli not found/],
    [site.local, "GET", `/api/em/field?project=${projectId}&run=1`, own, "", 404, "Not found"],
    // signing in
    [site.local, "POST", "/api/session", {}, '{"token":"guess"}', 401, "Sign-in link is not valid for this hub."],
    [site.local, "POST", "/api/session", {}, JSON.stringify({ token: site.token, x: "x".repeat(5000) }), 401],
    [site.local, "GET", "/api/session", {}, "", 401],
    [site.local, "GET", "/api/session", own, "", 204],
    [device, "POST", "/api/session", {}, "{}", 403, "Pair from Settings › Remote on the computer."],
    [device, "GET", "/api/pair", {}, "", 405],
    [device, "POST", "/api/pair", {}, '{"kind":"toaster"}', 400, "Not a device kind."],
    // the agents' programs
    [site.local, "POST", `/hooks/pre/${threadId}`, {}, "{}", 401, "Unauthorized"],
    [site.local, "POST", `/hooks/pre/${threadId}?key=${chat}`, {}, "{}", 200],
    [site.local, "POST", `/hooks/tool/${threadId}`, bearing(chat), "", 200],
    [site.local, "POST", `/hooks/pre/other?key=${chat}`, {}, "{}", 401],
    [site.local, "POST", `/hooks/pre/${threadId}?key=${chat}`, {}, "{", 500],
    [site.local, "POST", `/hooks/pre/${threadId}?key=${chat}`, {}, large, 500, "Request body too large."],
    [site.local, "POST", `/mcp/${threadId}?key=${chat}`, {}, "{}", 401],
    [site.local, "POST", "/mcp/gone", bearing(hub.auth.threadToken("gone")), "{}", 404, "Chat not found"],
    [device, "POST", `/mcp/${threadId}`, bearing(chat), "{}", 404, "Not found"],
    [device, "POST", `/hooks/pre/${threadId}?key=${chat}`, {}, "{}", 404],
    // the UI's files
    [site.local, "GET", "/assets/app.js", {}, "", 200, "start()"],
    [site.local, "GET", "/project/7", {}, "", 200, "<p>Vesk</p>"],
    [site.local, "GET", "/../../../../etc/passwd", {}, "", 200, "<p>Vesk</p>"],
    [site.local, "GET", "/%2e%2e%2f%2e%2e%2fetc%2fpasswd", {}, "", 200, "<p>Vesk</p>"],
    [site.local, "GET", `/..%2f${ui.split("/").at(-1)}-secret`, {}, "", 200, "<p>Vesk</p>"],
    [site.local, "GET", "/%zz", {}, "", 500],
    [site.local, "POST", "/", {}, "", 404],
  ];
  for (const [base, method, path, headers, body, status, says = ""] of cases) {
    // The headers are copied because many rows share the object in own.
    const answer = await ask(base, method, path, { ...headers }, body);
    // The request is compared along with the status, so that a failure shows which row it belongs
    // to.
    expect({ method, path, headers, status: answer.status }).toEqual({ method, path, headers, status });
    if (says instanceof RegExp) expect(answer.body).toMatch(says);
    else expect(answer.body).toContain(says);
  }
  for (const [path, token] of [
    ["/ws", "guess"],
    ["/api/hello", site.token],
  ] as const) {
    // A wrong token is answered with an HTTP status. A right token at any path but the socket's
    // gets no answer at all: the connection just ends, which Node reports as a hang-up.
    const socket = new Client(`${site.local}${path === "/ws" ? "" : path}`, token);
    await expect(socket.open()).rejects.toThrow(path === "/ws" ? "401" : "hang up");
  }
});

test("signing out and taking a device's right away close their sockets alone", async () => {
  const site = await served();
  // Trades the site's token for a session. Two calls give two sessions, and ending one must leave
  // the other alone.
  const signIn = async () => {
    const { body } = await ask(site.local, "POST", "/api/session", {}, JSON.stringify({ token: site.token }));
    return JSON.parse(body).session as string;
  };
  const [one, other] = [await signIn(), await signIn()];
  const [first, second, shell] = await Promise.all([one, other, site.token].map((token) => client(site.local, token)));
  // Taken before the request that causes it, so that the close cannot slip by unheard.
  const signedOut = first!.closed();
  await ask(site.local, "DELETE", "/api/session", bearing(one));
  expect(await signedOut).toBe("4001 signed out");
  // The session is gone for plain requests too, not only for its socket.
  expect((await ask(site.local, "GET", "/api/session", bearing(one))).status).toBe(401);

  const front = await remote(site);
  const { token, deviceId } = await pair(site, front, "phone");
  const phone = await client(front, token);
  const revoked = phone.closed();
  await shell!.ask("devices.revoke", { deviceId });
  expect(await revoked).toBe("4001 device revoked");
  // The token is dead as well: a new socket is turned away before it opens.
  await expect(client(front, token)).rejects.toThrow("401");
  // The phone heard of nothing that is this computer's own.
  expect(phone.pushes.map(({ kind }) => kind)).toEqual([]);
  expect(shell!.pushes.map(({ kind }) => kind)).toContain("devices");

  const computer = await client(front, (await pair(site, front, "computer")).token);
  const cut = computer.closed();
  expect(await shell!.ask("devices.enable", { enabled: false })).toMatchObject({ enabled: false, listening: null });
  // 1006 is what a WebSocket client reports when the connection drops without a closing message,
  // so no reason follows the space. Turning devices off cuts them, while revoking one says goodbye
  // with 4001.
  expect(await cut).toBe("1006 ");
  // 1 means open: the other session and the shell outlived all three closings.
  expect([second!.ws.readyState, shell!.ws.readyState]).toEqual([1, 1]);

  // Port 0 lets the system choose a free port, which this server then occupies. Enabling devices
  // on it must answer with the problem instead of failing.
  const taken = createServer().listen(0);
  const { port } = taken.address() as { port: number };
  expect(await shell!.ask("devices.enable", { enabled: true, port })).toMatchObject({
    listening: null,
    problem: `Port ${port} is in use.`,
  });
  taken.close();
  const state = () => shell!.ask("devices.status");
  // Nobody asks for devices to be enabled again. Once the port is free, the hub has to take it by
  // itself.
  await eventually(async () => expect(await state()).toMatchObject({ listening: port, problem: null }));
});

test("clients that come and go hold exactly the hub's state", async () => {
  const site = await served();
  const { hub } = site.stage;
  const events = randomEvents(6000);
  const commit = (count: number) => {
    // The assertion holds only while the generator has events left. The fixed commits take 2,500 +
    // 3 × 100 = 2,800, and each round of the loop below takes ten more.
    for (let i = 0; i < count; i++) hub.commit(events.next().value!);
  };
  commit(2500);
  for (let visit = 0; visit < 3; visit++) {
    const clients = [new Client(site.local, site.token), new Client(site.local, site.token)];
    // Not awaited yet, because the commits below have to fall into the time while the clients are
    // being served.
    const opening = clients.map((each) => each.open());
    // The log goes on while it is being sent.
    while (clients.some(({ hello }) => !hello)) {
      commit(10);
      // Gives the event loop a turn. Without it no network traffic would be handled, hello would
      // never arrive and the loop would not end.
      await new Promise(setImmediate);
    }
    await Promise.all(opening);
    commit(100);
    for (const each of clients) {
      // Messages on one socket arrive in order, so once this reply is here, the events sent before
      // it are too. Comparing earlier could catch a client that is merely late.
      await each.ask("usage.status");
      expect(each.state).toEqual(hub.state);
      each.ws.terminate();
    }
  }
});

test("no request waits for another, and no client for one that doesn't read", async () => {
  const site = await served();
  const { hub } = site.stage;
  const deaf = await client(site.local, site.token);
  // From here on its socket reads nothing, and what the server sends to it piles up.
  deaf.ws.pause();
  const clients = await Promise.all(Array.from({ length: 50 }, () => client(site.local, site.token)));

  // The promise runs its function at once, so release is the real one before anybody can call it.
  let release = () => {};
  const held = new Promise<object>((resolve) => {
    release = () => resolve({ design: { sch: null } });
  });
  const slow = vi.spyOn(hub, "design").mockReturnValue(held as Promise<never>);
  const waiting = clients.map((each) => each.call("design.netlist", { projectId: "slow" }));
  // 50 × 19 = 950 quick calls, sent while each client still has a slow one open. If a socket
  // handled its requests in turn, these would wait for release, which is only called after them.
  const asked = clients.flatMap((each) => Array.from({ length: 19 }, () => each.call("usage.status")));
  expect((await Promise.all(asked)).every(({ ok }) => ok)).toBe(true);
  release();
  expect(await Promise.all(waiting)).toHaveLength(50);
  // Each slow call reached the hub by itself; none was answered with the result of another.
  expect(slow).toHaveBeenCalledTimes(50);
  expect(clients.map(({ stray }) => stray)).toEqual(clients.map(() => 0));

  // In the end it is cut off, before the hub's memory is full of what it leaves unread.
  for (const each of clients) each.ws.terminate();
  // The 50 are gone. The client that doesn't read is one of the two listeners left, and the loop
  // below goes on until it has been dropped.
  await vi.waitUntil(() => hub.listeners.size === 2);
  // 8 MiB, offered to each listener in every round, so that the unread part grows fast.
  const text = "x".repeat(8_388_608);
  while (hub.listeners.size > 1) {
    for (const tell of hub.listeners) tell({ kind: "delta", threadId: "t", text });
    await new Promise(setImmediate);
  }
});

test("what takes long is known to a page that is loaded anew, and so is why it failed", async () => {
  const site = await served();
  const { hub, projectId } = site.stage;
  // Replaced as soon as the promise below is made. Calling it later ends the swap with an error at
  // a moment that the test chooses.
  let fail = (_error: string) => {};
  const held = new Promise<SwapOutcome>((resolve) => {
    fail = (error) => resolve({ ok: false, error });
  });
  vi.spyOn(hub, "swapPart").mockReturnValue(held);
  const [asker, other] = [await client(site.local, site.token), await client(site.local, site.token)];
  const tasksOf = ({ pushes }: typeof asker) => pushes.flatMap((push) => (push.kind === "task" ? [push.task] : []));
  // Not awaited, since the answer comes only after fail. R1 and the two parts like it make the 3
  // in the task's words.
  void asker.call("part.swap", { projectId, request: { ref: "R1", alike: ["R2", "R3"] }, apply: true });
  const task = { projectId, what: "Replacing 3 parts" };
  // Whoever ends the hub would stop it from the first moment on; pages hear of what takes long.
  await expect.poll(() => hub.status().tasks).toEqual([task.what]);
  // The status names the task at once, while other pages have not been told yet. They hear of it
  // only when it lasts.
  expect(tasksOf(other)).toEqual([]);
  await expect.poll(() => tasksOf(other)).toEqual([task]);
  const run = new Runs((...told) => hub.tellRun(...told)).start(projectId, "thermal", "TH-1", [["solve", "Solve"]]);
  expect(hub.status().tasks).toEqual([task.what, "Solving TH-1"]);
  run.end(true);
  expect(hub.status().tasks).toEqual([task.what]);
  // The reply comes after whatever was pushed before it, so the empty list means that the page
  // which asked is not told of its own task.
  await asker.ask("usage.status");
  expect(tasksOf(asker)).toEqual([]);

  const before = hub.listeners.size;
  // The page that asked is gone, but its task goes on. A page that connects now finds it in its
  // hello, and later hears why it failed.
  asker.ws.terminate();
  await expect.poll(() => hub.listeners.size).toBe(before - 1);
  const again = await client(site.local, site.token);
  expect(Object.values(again.hello.tasks)).toEqual([task]);
  fail("No room.");
  await expect.poll(() => tasksOf(again)).toEqual([{ ...task, error: "No room." }]);
  // A failure is told once to the pages that are open. It is not kept for those that come later.
  expect((await client(site.local, site.token)).hello.tasks).toEqual({});
});

test("what clients do is counted, and only words get into the log", async () => {
  const site = await served();
  const { hub, projectId } = site.stage;
  // The spy only listens; the real count still runs.
  const count = vi.spyOn(hub.usage(), "count");
  const local = await client(site.local, site.token);
  const { threadId } = (await local.ask("thread.create", { projectId, mode: "review" })) as { threadId: string };
  // Five views, but three counts: "layout" in small letters and the empty name add none.
  for (const stage of ["Layout", "layout", "", "Parts", "Layout"])
    await local.ask("ui.view", { projectId, view: { stage } });
  expect(await local.ask("thread.rename", { threadId, title: 7 })).toBe("A title has to be text.");
  expect(await local.ask("turn.send", { threadId, text: null })).toBe("A message has to be text.");
  // As a property name, an array with one id reads the same as the id itself, so a lookup without
  // a check of its kind would find the chat.
  expect(await local.ask("thread.rename", { threadId: [threadId], title: "Mine" })).toBe("Chat not found.");
  await local.ask("turn.send", { threadId, text: "Go.", context: { stage: "Layout", selection: [{}, "U1"], more: 1 } });
  // The object in the selection and the unknown key "more" were dropped on the way in.
  expect(site.stage.events("MessageAdded")[0]!.context).toEqual({ stage: "Layout", selection: ["U1"] });
  await local.ask("no.method");
  // The order is part of the check. The call of an unknown method leaves no entry, so text chosen
  // by a client does not become a name in the counts.
  expect(count.mock.calls.flat()).toEqual([
    ...["chats.review", "stage.layout", "stage.parts", "stage.layout"],
    ...["failed.thread.rename", "failed.turn.send", "failed.thread.rename", "turns", "agent.custom"],
  ]);
  // Lets the agent's turn end before the test does.
  await site.stage.turns(threadId, 1);
});

test("a chat's agent works through the server, and no client hears its secrets", async () => {
  const key = "sk-0123456789";
  const script = {
    turns: [
      [
        { tool: "comments_get", input: {} },
        { write: "amp.kicad_sch", text: "(kicad_sch)" },
      ],
    ],
  };
  const site = await served({ agent: { env: { API_KEY: key } }, script });
  const { hub, projectId } = site.stage;
  const local = await client(site.local, site.token);
  const threadId = hub.createThread(projectId, { mode: "plan" });
  await hub.send(threadId, "Go.");
  await site.stage.turns(threadId, 1);
  // In Plan mode the tool that reads comments succeeds, and the write to the schematic is refused.
  expect(site.stage.events("ToolEnded").map(({ ok }) => ok)).toEqual([true, false]);
  expect(await local.ask("agents.list")).toMatchObject({ agents: [{ id: "stand-in" }] });
  await local.ask("agents.add", { custom: { label: "Mine", command: "mine" } });
  await local.ask("agents.update", { id: "stand-in", patch: { label: "Stand-in 2" } });
  await local.ask("agents.remove", { id: "mine" });
  // One push each for adding, changing and removing an agent.
  expect(local.pushes.filter(({ kind }) => kind === "agents")).toHaveLength(3);
  // The patch named only the label, so the environment has to be kept. The hub still holds the key
  // that the check below must not find among what clients heard.
  expect(hub.harnesses()[0]!.env).toEqual({ API_KEY: key });

  const all = heard.join("\n");
  for (const secret of [key, site.token, hub.auth.threadToken(threadId)]) expect(all.includes(secret)).toBe(false);
});

test("a bug of ours leaves its stack in the log, a refusal nothing", async () => {
  const site = await served();
  const local = await client(site.local, site.token);
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  expect(await local.ask("design.netlist", { projectId: "x" })).toBe("Project not found.");
  // Checked before the failing call below, since that one does write to the log.
  expect(logged).not.toHaveBeenCalled();
  vi.spyOn(site.stage.hub, "design").mockRejectedValue(new TypeError("x is undefined"));
  expect(await local.ask("design.netlist", { projectId: "x" })).toBe("x is undefined");
  // The client gets the bare message, while the log gets the method, the kind of error and the
  // first line of the stack.
  expect(logged).toHaveBeenCalledWith(
    expect.stringMatching(/^design.netlist failed: TypeError: x is undefined\n +at /),
  );
  logged.mockRestore();
});

test("a refusal by which a page decides carries its code, and no other does", async () => {
  const site = await served();
  const { hub, projectId } = site.stage;
  const local = await client(site.local, site.token);
  const threadId = hub.createThread(projectId);
  // Committed directly, so the chat counts as running without any agent at work.
  hub.commit({ type: "TurnStarted", threadId, turnId: "turn" });
  expect(await local.call("thread.setMode", { threadId, mode: "plan" })).toMatchObject({ code: "chat-running" });

  // An error that comes from a thread has lost its class, and Node's own have codes too.
  for (const [code, told] of [
    ["no-stackup", "no-stackup"],
    ["ENOENT", undefined],
  ]) {
    // A plain Error with a code added, as it would be after crossing from a thread. ENOENT is
    // Node's code for a missing file and must not reach the page.
    vi.spyOn(hub, "design").mockRejectedValueOnce(Object.assign(new Error("No."), { code }));
    // toEqual treats a property that is undefined like one that is absent, so the second case
    // passes when the reply has no code.
    expect(await local.call("design.netlist", { projectId })).toEqual({
      ...REFUSED,
      id: expect.any(Number),
      code: told,
    });
  }
});

/**
 * Can stand below the test that uses it, because test bodies run only after the whole module has
 * been evaluated.
 */
const REFUSED = { kind: "reply", ok: false, error: "No." };
