// An agent program is installed by its maker's script, in a hub of its own that trusts the server on this computer.

import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { Auth, loadSecret } from "@gavrovesk/hub/auth";
import { makeCertificate } from "@gavrovesk/hub/devices/certificate";
import { expect, it, onTestFinished } from "vitest";
import { scratch } from "../../../../testing/kicad.js";
import { client } from "../server/clients.js";
import { READY, start } from "../server/program.js";
import { rowIn } from "./machine.js";

/**
 * The path is taken from this module's own URL, so the test runs from any working directory. The
 * installed `maker` starts this program with `--script`, and it then plays the turns in the JSON
 * that the install script wrote.
 */
const STAND_IN = fileURLToPath(new URL("../../../../testing/agents/acp.mjs", import.meta.url));

/** It waits half-way, with a child of its own, until the file `go` is there. */
const SCRIPT = `
sleep 900 & echo $! > child
echo "Downloading 40%"
until [ -e go ]; do sleep 0.05; done
kill $!
mkdir -p .maker/bin
echo '{"turns":[[{"say":"Installed and well."}]]}' > .maker/script.json
cat > .maker/bin/maker <<END
#!/bin/sh
[ "\\$1" = --version ] && echo $VERSION || exec ${process.execPath} ${STAND_IN} --script $HOME/.maker/script.json
END
chmod +x .maker/bin/maker
`;

/** One that nobody has waited for yet still has its number. */
const runs = (pid: string) =>
  existsSync(`/proc/${pid}`) && !/^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, "utf8"));

// One server and one hub serve three installs in a row, and their order matters: the script stops
// at the file `go`, which is written only before the third, so the second is sure to be unfinished
// when it is cancelled.
it("refuses a plain hop, leaves nothing after a cancel, and installs an agent with which a chat then runs", async () => {
  const [home, user, defaults] = [scratch("home"), scratch("user"), scratch("defaults")];
  const { cert, key } = makeCertificate("maker", ["127.0.0.1"]);
  // The server reads this at each request, so changing it later redirects the next install without
  // a new server.
  let hop = "http";
  const server = createServer({ cert, key }, ({ url, headers }, response) => {
    if (url === "/install") response.writeHead(302, { location: `${hop}://${headers.host}/cdn` }).end();
    else if (url === "/cdn") response.writeHead(307, { location: "/script" }).end();
    else response.end(SCRIPT);
  });
  // Port 0 lets the system pick a free port, which `address()` can tell only once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close().closeAllConnections());
  const url = `https://127.0.0.1:${(server.address() as AddressInfo).port}/install`;
  // The script's here-document is unquoted, so `$VERSION` is filled in while installing, whereas
  // the escaped `$1` stays for `maker` itself. `maker --version` therefore prints 3.1.4, the state
  // expected at the end.
  const script = { posix: url, env: { VERSION: "3.1.4" } };
  const install = { url, script, bin: [".maker/bin"], licence: "MIT", host: "maker.test" };
  const maker = { id: "maker", label: "Maker", driver: "acp", command: "maker", args: [], install };
  writeFileSync(join(defaults, "agents.json"), JSON.stringify({ agents: [maker] }));
  // Node reads `NODE_EXTRA_CA_CERTS` when a process starts, so the certificate has to be on disk
  // before the hub is.
  writeFileSync(join(defaults, "ca.pem"), cert);

  const env = { HOME: user, GAVROVESK_DEFAULTS: defaults, NODE_EXTRA_CA_CERTS: join(defaults, "ca.pem") };
  const port = await start(["--home", home, "--port", "0"], env).line(READY);
  const person = await client(`http://127.0.0.1:${port}`, new Auth(await loadSecret(home)).uiToken());
  const act = async (action: string) =>
    rowIn(await person.ask("system.act", { item: "agent:maker", action }), "agent:maker");
  // Gathers the states of all pushes so far, not just the last, so a progress line that was soon
  // replaced is still found.
  const pushed = () =>
    person.pushes.flatMap((push) => (push.kind === "system" ? rowIn(push.state, "agent:maker").state : []));

  expect(await act("install")).toMatchObject({ state: "Install failed", title: `${url} was redirected off HTTPS.` });
  // The script's first command writes `child`, so its absence shows that no line of the script
  // ran.
  expect(existsSync(join(user, "child"))).toBe(false);

  hop = "https";
  // Not awaited, because this install can't end by itself. `child` is written before the progress
  // line, so once that line has been pushed there is a process number to check.
  const cancelled = act("install");
  await expect.poll(pushed).toContain("Downloading 40%");
  await act("cancel");
  expect((await cancelled).state).toBe("Not installed");
  // Polled, since a process may outlive the answer to the cancel for a moment. The number is that
  // of the script's own child, so this fails if just the shell was stopped.
  await expect.poll(() => runs(readFileSync(join(user, "child"), "utf8").trim())).toBe(false);
  expect([readdirSync(join(home, "setup")), await person.ask("system.installs")]).toEqual([[], { installs: [] }]);

  // The script runs in the person's home, where its loop looks for `go` every 0.05 seconds.
  writeFileSync(join(user, "go"), "");
  expect(await act("install")).toMatchObject({ dot: "ready", state: "3.1.4" });
  expect(JSON.parse(readFileSync(join(home, "installs.json"), "utf8"))).toMatchObject([
    { id: "agent:maker", name: "Maker", version: "3.1.4", source: "127.0.0.1/install", licence: "MIT" },
  ]);
  const { projectId } = (await person.ask("project.add", { root: scratch("project") })) as { projectId: string };
  const { threadId } = (await person.ask("thread.create", { projectId, harness: "maker" })) as { threadId: string };
  await person.ask("turn.send", { threadId, text: "Are you there?" });
  // Searching the items as text spares the test their exact shape. The sentence looked for below
  // comes from the JSON that the install wrote, so it proves that the installed program answered.
  const items = () => JSON.stringify(person.state.threads[threadId]?.items);
  // A hub that is killed in a turn leaves the private history unlistable.
  await expect.poll(items).toContain('"turn-end"');
  expect(items()).toContain("Installed and well.");
});
