/*
 * Checks how the hub's secret is made and read, how credentials derived from it are kept apart,
 * and how browser sessions are stored and pruned. The Auth tests pass a fixed secret, so a second
 * Auth with the same secret and session file stands for a restarted hub. Tests that write files
 * use scratch folders of their own.
 */
import { chmodSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { Auth, bearer, loadSecret, wsAuth } from "@gavrovesk/hub/auth";
import { expect, test } from "vitest";
import { scratch } from "../../../testing/kicad.js";

const DAY = 24 * 60 * 60 * 1000;

test("two programs that start at once on an empty home share one whole secret", async () => {
  // The second argument replaces the hard-link step. Even when that step rejects, three concurrent
  // calls must agree on one secret and leave no other file behind.
  for (const link of [undefined, () => Promise.reject(new Error("no hard links here"))]) {
    const home = join(scratch("home"), "new");
    const secrets = await Promise.all([loadSecret(home, link), loadSecret(home, link), loadSecret(home, link)]);
    expect(new Set(secrets).size).toBe(1);
    expect(readFileSync(join(home, "secret"), "utf8")).toBe(`${secrets[0]}\n`);
    expect(readdirSync(home)).toEqual(["secret"]);
    expect(statSync(join(home, "secret")).mode & 0o777).toBe(0o600);
  }
});

test("a secret is taken with white space around it and made private; anything else stops the start", async () => {
  const home = scratch("home");
  const file = join(home, "secret");
  const secret = "0123456789abcdef".repeat(4);
  writeFileSync(file, ` ${secret}\r\n`);
  chmodSync(file, 0o644);
  expect(await loadSecret(home)).toBe(secret);
  expect(statSync(file).mode & 0o777).toBe(0o600);
  // Upper case, 63 characters and an empty file are refused, not replaced: a new secret would void
  // the tokens made from the old one.
  for (const bad of [secret.toUpperCase(), secret.slice(1), ""]) {
    writeFileSync(file, bad);
    await expect(loadSecret(home)).rejects.toThrow(`${file} is not a valid secret; delete it to make a new one`);
  }
});

test("a token serves one role only and lasts as long as the secret", () => {
  const auth = new Auth("ab".repeat(32));
  const tokens = [auth.uiToken(), auth.threadToken("x"), auth.proof("x"), auth.deviceKey("x"), auth.sessionKey("x")];
  expect(new Set(tokens).size).toBe(tokens.length);
  expect(new Auth("ab".repeat(32)).uiToken()).toBe(auth.uiToken());
  expect(Auth.ephemeral().uiToken()).not.toBe(auth.uiToken());
  expect(auth.checkThread("x", auth.threadToken("x"))).toBe(true);
  // The last string is 32 characters but 64 bytes in UTF-8; it must give false, not an exception.
  for (const wrong of [auth.threadToken("y"), auth.uiToken(), "", null, 7, "é".repeat(32)])
    expect(auth.checkThread("x", wrong)).toBe(false);
  for (const wrong of [auth.threadToken("x"), "", undefined, {}]) expect(auth.checkUi(wrong)).toBe(false);
  expect(auth.checkUi(auth.uiToken())).toBe(true);
});

test("browser sessions outlive the hub, end at sign-out, and old or surplus ones go with the next save", async () => {
  const file = join(scratch("home"), "sessions.json");
  const auth = new Auth("ab".repeat(32), file);
  const token = await auth.openSession();
  expect(readFileSync(file, "utf8")).not.toContain(token);
  const again = new Auth("ab".repeat(32), file);
  expect(again.checkUi(token)).toBe(true);
  await again.closeSession(token);
  expect(again.checkUi(token)).toBe(false);
  expect(readFileSync(file, "utf8")).toBe("{}");

  const now = Date.now();
  // Entries are keyed by sessionKey(token), so the token itself never reaches the file. Here s0 is
  // the most recently used and s69 the least.
  const saved: [string, unknown][] = Array.from({ length: 70 }, (_, i) => [
    again.sessionKey(`s${i}`),
    { created: 0, used: now - i * 1000 },
  ]);
  saved.push(
    [again.sessionKey("old"), { created: 0, used: now - 91 * DAY }],
    ["__proto__", {}],
    ["a".repeat(64), null],
  );
  writeFileSync(file, JSON.stringify(Object.fromEntries(saved)));
  const third = new Auth("ab".repeat(32), file);
  const newest = await third.openSession();
  expect(Object.keys(JSON.parse(readFileSync(file, "utf8")))).toHaveLength(64);
  // The save keeps 64 entries: the new session and the 63 used last, s0 to s62. So s63 is the
  // first to go.
  expect(["old", "s62", "s63", newest].map((session) => third.checkUi(session))).toEqual([false, true, false, true]);

  // An unreadable session file means that nobody is signed in; it does not stop the hub.
  writeFileSync(file, "{ damaged");
  expect(new Auth("ab".repeat(32), file).checkUi(newest)).toBe(false);
});

test("credentials are read from both kinds of header", () => {
  expect(bearer({ authorization: "bearer   abc" })).toBe("abc");
  for (const authorization of ["Bearer a b", "Basic abc", ""]) expect(bearer({ authorization })).toBeNull();
  expect(wsAuth({ "sec-websocket-protocol": "gavrovesk, gavrovesk.auth.abc" })).toBe("abc");
  expect(wsAuth({ "sec-websocket-protocol": "gavrovesk" })).toBeNull();
});
