import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { parseVersion, readJson, readText, ruleLabel, short } from "@gavrovesk/hub/agents/answers";
import { AgentConnections, runCommand } from "@gavrovesk/hub/agents/probes";
import { fromTemplate, harnessOf } from "@gavrovesk/hub/agents/store";
import { templateById } from "@gavrovesk/hub/agents/templates";
import { crashReason, stripAnsi } from "@gavrovesk/hub/run";
import { expect, onTestFinished, test, vi } from "vitest";
import { scratch, tool } from "../../../../testing/kicad.js";
import { eventually } from "../../../../testing/wait.js";
import { installPrograms } from "./programs.js";

const asked = installPrograms();
const agents = (...ids: string[]) => ids.map((id) => harnessOf(fromTemplate(templateById(id)!)));

test("programs tell their version, their sign-in and their models", async () => {
  const missing = { ...agents("gemini")[0]!, command: "no-such-program" };
  const probes = new AgentConnections(() => [...agents("claude", "codex", "opencode"), missing], {
    scratch: scratch(),
    screen: true,
  });
  const [claude, codex, opencode, gemini] = await probes.connections();
  expect(claude).toMatchObject({
    installed: true,
    version: "2.1.358",
    signedIn: true,
    via: "Claude Max",
    canSignIn: true,
    error: null,
    models: [
      { value: "sonnet", label: "Sonnet 5.6" },
      { value: "opus", label: "Opus 5.6" },
      { value: "sonnet[1m]", label: "Sonnet 5.6 (1M)" },
    ],
    resolved: { opus: "claude-opus-5-6" },
  });
  expect(codex).toMatchObject({ version: null, signedIn: true, via: "ChatGPT account", error: "no terminal" });
  expect(opencode).toMatchObject({ signedIn: true, via: "Anthropic, OpenRouter, Mistral", canSignIn: false });
  expect(opencode!.models).toHaveLength(5);
  expect(probes.credentials().get("opencode")).toEqual([
    { name: "Anthropic", type: "oauth" },
    { name: "OpenRouter", type: "api" },
    { name: "Mistral", type: "env" },
  ]);
  expect(gemini).toMatchObject({ installed: false, path: null, version: null, signInCommand: null, error: null });
});

test("an agent that another program runs does not have that program's version", async () => {
  const own = (id: string, ...args: string[]) => ({ ...agents("gemini")[0]!, id, command: "node", args });
  const probes = new AgentConnections(() => [own("direct"), own("run", "agent.js")]);
  const versions = (await probes.connections()).map(({ version }) => version);
  expect(versions).toEqual([process.versions.node, null]);
});

test("a program that this Node can't run is told to be broken, and why", async () => {
  const crash = await runCommand(
    process.execPath,
    ["--input-type=module", "-e", "import { no } from 'node:zlib'"],
    60_000,
  );
  const run = async () => crash;
  const [codex] = await new AgentConnections(() => agents("codex"), { run }).connections();
  const broken = `It needs a newer Node.js than ${process.versions.node}`;
  expect(codex).toMatchObject({ version: null, signedIn: null, broken: expect.stringContaining(broken) });
  const on = (node: string) => crashReason(crash.out.replace(/^Node\.js v.*$/m, `Node.js v${node}`), "22.15");
  expect(["20.20.2", "22.9.0", "22.15.0"].map(on)).toEqual([
    "It needs a newer Node.js than 20.20.2: 22.15 or later.",
    "It needs a newer Node.js than 22.9.0: 22.15 or later.",
    "It needs a newer Node.js than 22.15.0.",
  ]);
  // One that only can't tell its version works.
  const mute = async () => ({ ok: false, out: "unknown option --version" });
  expect((await new AgentConnections(() => agents("gemini"), { run: mute }).connections())[0]!.broken).toBeUndefined();
});

test("a program may end with a failure to say that it is signed out", async () => {
  const run = async (_: string, [first]: readonly string[]) =>
    first === "--version" ? { ok: true, out: "2.13.0" } : { ok: false, out: "Not logged in" };
  const [codex] = await new AgentConnections(() => agents("codex"), { run }).connections();
  expect(codex).toMatchObject({ signedIn: false, error: null });
});

test("an agent with variables of its own is asked with them, and says nothing of the program's other accounts", async () => {
  const [usual] = agents("claude");
  const own = { ...usual!, id: "claude-2", env: { ...usual!.env, CLAUDE_SIGNED_OUT: "1" } };
  const answered = vi.fn();
  const probes = new AgentConnections(() => [usual!, own], { models: false, answered });
  expect((await probes.connections()).map(({ signedIn }) => signedIn)).toEqual([true, false]);
  expect(answered.mock.lastCall).toMatchObject([[{ harness: "claude", signedIn: true }]]);
});

test("answers are kept for five minutes, unless the agents change or somebody asks anew", async () => {
  let now = 0;
  let list = agents("opencode");
  const run = vi.fn(async () => ({ ok: true, out: "1.2.3" }));
  const probes = new AgentConnections(() => list, { run, now: () => now, models: false });
  const times = async (ask: () => Promise<unknown>) => {
    run.mockClear();
    await ask();
    return run.mock.calls.length;
  };
  expect(await times(() => probes.connections())).toBe(2);
  now = 299_999;
  expect(await times(() => probes.connections())).toBe(0);
  expect(await times(() => probes.connections(true))).toBe(2);
  now += 300_000;
  expect(await times(() => probes.connections())).toBe(2);
  list = agents("opencode", "codex");
  expect(await times(() => probes.connections())).toBe(4);
  expect(await times(() => probes.refreshOne("codex"))).toBe(2);
  expect(await probes.refreshOne("claude")).toBeNull();

  // what was asked before a sign-in says nothing about the time after it
  const early = probes.connections(true);
  probes.invalidate();
  await early;
  expect(await times(() => probes.connections())).toBe(4);
});

test("a sign-in starts in the browser or in a terminal, and a failed sign-out is told", async () => {
  const started: unknown[] = [];
  const spawner = (...call: unknown[]) => void started.push(call);
  const list = [...agents("claude", "opencode", "gemini"), { ...agents("codex")[0]!, command: "gone" }];
  const probes = new AgentConnections(() => list, { spawner, screen: true });
  expect(await probes.signIn("claude")).toEqual({ started: true });
  expect(started).toEqual([["claude", ["auth", "login"], list[0]!.env]]);
  const lines: string[][] = [];
  await probes.signIn("opencode", (line) => lines.push(line) > 0);
  expect(lines).toEqual([[expect.stringMatching(/\/opencode$/), "auth", "login"]]);
  // Without a screen the program could only print where to go on.
  const blind = new AgentConnections(() => list, { spawner, screen: false, models: false });
  expect((await blind.connections())[0]).toMatchObject({ canSignIn: false, signInCommand: "claude auth login" });
  await expect(blind.signIn("claude")).rejects.toThrow("Claude Code signs in in a terminal; Vesk can't start it.");

  const refusals: [Promise<unknown>, string][] = [
    [probes.signIn("none"), "No agent “none”."],
    [probes.signIn("opencode"), "OpenCode signs in in a terminal; Vesk can't start it."],
    [probes.signIn("opencode", () => false), "No terminal to open here."],
    [probes.signIn("codex"), "Codex isn't installed."],
    [probes.signOut("claude", ["auth", "logout"]), "Claude Code did not sign out: Failed: no network."],
  ];
  for (const [asking, words] of refusals) await expect(asking).rejects.toThrow(new Error(words));
  expect(asked()).toContain("claude auth logout");
});

/** Where nobody collects dead processes they stay as "Z". */
const isRunning = (pid: string) =>
  existsSync(`/proc/${pid}`) && !readFileSync(`/proc/${pid}/stat`, "utf8").includes(") Z ");

test("a program that hangs is ended with what it started", async () => {
  let hung = { ok: true, out: "" };
  // a slow machine may need longer to start it at all
  for (let limit = 200; hung.out === ""; limit *= 2)
    hung = await runCommand("sh", ["-c", "sleep 1000 & echo $!; wait"], limit);
  expect(hung.ok).toBe(false);
  await eventually(() => expect(isRunning(hung.out.trim())).toBe(false));
  expect(await runCommand("sh", ["-c", "echo a; echo b >&2; exit 3"], 5000)).toMatchObject({ ok: false });
  expect((await runCommand("no-such-program", [], 5000)).ok).toBe(false);
});

test("a sign-in that nobody finishes ends with the hub, but not the browser that it opened", async () => {
  const bin = scratch("bin");
  const [command, pids] = [join(bin, "claude"), join(bin, "pids")];
  writeFileSync(command, `#!/bin/sh\nsleep 1000 & echo $$ $! > "$0.new"; mv "$0.new" ${pids}; wait\n`, { mode: 0o755 });
  const hub = `import { existsSync } from "node:fs";
    import { AgentConnections } from "@gavrovesk/hub/agents/probes";
    const agent = { id: "claude", label: "Claude Code", command: "${command}", args: [] };
    await new AgentConnections(() => [agent], { screen: true }).signIn("claude");
    setInterval(() => existsSync("${pids}") && process.exit(), 20);`;
  tool(process.execPath, ["--input-type=module", "-e", hub], { cwd: import.meta.dirname });
  const [program, browser] = readFileSync(pids, "utf8").trim().split(" ");
  onTestFinished(() => void process.kill(Number(browser)));
  await eventually(() => expect(isRunning(program!)).toBe(false));
  expect(isRunning(browser!)).toBe(true);
});

test("answers are read as the templates say", () => {
  expect(stripAnsi("\x1b[1;32ma\x1b]8;;http://x\x1b\\b\x1b]0;t\x07c")).toBe("abc");
  expect([short(" a\n b "), short("\x1b[0m\n"), short("x".repeat(200)).length]).toEqual(["a b", "no answer", 120]);
  expect([parseVersion("v1.2.3-rc.1 x"), parseVersion("1.2")]).toEqual(["1.2.3-rc.1", null]);

  const unknown = { signedIn: null, via: null };
  const json = {
    signedIn: "user.ok",
    via: [{ when: { "user.plan": "^pro$" }, label: "{user.plan|cap} {user.seats}" }],
  };
  expect(readJson('Note\n{"user": {"ok": true, "plan": "PRO", "seats": 2}}', json)).toEqual({
    signedIn: true,
    via: "Pro 2",
  });
  expect(readJson('{"user": {"ok": false, "plan": "PRO"}}', json)).toEqual({ signedIn: false, via: null });
  expect([readJson("[1]", json), readJson('{"user": {"ok": "yes"}}', json)]).toEqual([unknown, unknown]);

  const text = { signedOut: "signed out", signedIn: "^user:(.*)$", say: { constructor: "C" } };
  expect(readText("USER: \n", text)).toEqual({ signedIn: true, via: null });
  expect(readText("a\nuser: toString", text)).toEqual({ signedIn: true, via: "toString" });
  expect(readText("user: x\nSigned out", text)).toEqual({ signedIn: false, via: null });
  expect(readText("?", { signedIn: "(" })).toEqual(unknown);

  const rules = [{ when: { a: "(" }, label: "broken" }, { when: { a: "x", b: "y" }, label: "no" }, { label: "{a}" }];
  expect(ruleLabel(rules, { a: "x", b: 1 })).toBe("x");
  expect(ruleLabel([], {})).toBeNull();
});
