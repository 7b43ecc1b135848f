/*
 * These tests cover how the desktop app finds other computers and pairs with them. A pairing link
 * written by the protocol package is parsed back, and the parsed form is then what pairing starts
 * from. Pairing takes its fetch and its sealing function as arguments, so it runs here without a
 * network or a key store. Discovery does start a real process, but one that a shell script stands
 * in for, found through a replaced PATH. The lists it tells arrive later, so those tests poll for
 * them.
 */
import { writeFileSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import { browse, type Computer } from "@gavrovesk/desktop/discover";
import { askToPair, pairingLink } from "@gavrovesk/desktop/remote";
import { pairingLink as writeLink } from "@gavrovesk/protocol/devices";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { scratch } from "../../../testing/kicad.js";

const [CODE, PIN, TOKEN] = ["c".repeat(16), "p".repeat(43), "a".repeat(64)];
const LINK = { hub: "Lab", addresses: ["fd00::1", "lab.local"], port: 3871, code: CODE, pin: PIN };

// Gives PATH back after each test, since `listsOf` replaces it for the whole process.
afterEach(() => void vi.unstubAllEnvs());

test("reads the links that a hub writes, and no others", () => {
  const link = writeLink("Lab", LINK.addresses, 3871, CODE, PIN);
  // The space and the line break around the link are what copying often adds, and they must not
  // matter.
  expect(pairingLink(` ${link}\n`)).toEqual(LINK);
  // A blank name gives way to the first address, and addresses are trimmed and dropped when empty.
  // Port 1 is the lowest that is taken.
  expect(pairingLink(writeLink(" ", [" a ", "", "b"], 1, CODE, PIN))).toMatchObject({
    hub: "a",
    addresses: ["a", "b"],
  });
  // Each pair swaps one piece of a good link for a bad one. The code and the pin each lose one
  // character (16 to 15, 43 to 42), and the ports 0 and 65536 lie just outside 1 to 65535. A piece
  // that isn't found leaves the link good, so the test then fails instead of passing for nothing.
  const broken = [
    ["v=1", "v=2"],
    ["c=c", "c="],
    ["f=p", "f="],
    ["3871", "0"],
    ["3871", "65536"],
    ["gavrovesk", "https"],
  ];
  for (const [good, bad] of broken) expect(pairingLink(link.replace(good!, bad!)), bad).toBeNull();
});

// In the last case port 0 gives way to the link's 3871, "a b" and "x/y" are dropped as addresses,
// and lab.local is known already. Of the eight digits only six are added, which makes eight
// addresses in all. `toEqual` takes an undefined `code` as a missing one.
test.each([
  [new Response("Enter the code.", { status: 428 }), { error: "Enter the code.", needsCode: true }],
  [new Response(" ", { status: 500 }), { error: "Pairing failed (500)." }],
  [Response.json({ token: "short" }), { error: "The other computer answered with no sign-in." }],
  [new Error("net::ERR_CONNECTION_REFUSED"), { error: "Can't reach Lab." }],
  [
    new Error("net::ERR_CERT_AUTHORITY_INVALID"),
    { error: "Lab's certificate changed since it was picked. Nothing was sent." },
  ],
  [
    Response.json({ token: TOKEN, port: 0, addresses: ["a b", "x/y", "lab.local", ..."12345678"] }),
    { record: { ...LINK, code: undefined, addresses: [...LINK.addresses, ..."123456"], deviceId: "", sealed: "64" } },
  ],
])("pairs at the first address that answers (%#)", async (second, expected) => {
  const fetch = async (url: string) => {
    // The first address fails in every case, so the expected result comes from the second. An IPv6
    // address needs brackets in a URL.
    if (url === "https://[fd00::1]:3871/api/pair") throw new Error("net::ERR_ADDRESS_UNREACHABLE");
    if (second instanceof Error) throw second;
    return second;
  };
  // The last argument seals the token. Giving back its length shows as "64" in the record that the
  // token went through it.
  const result = await askToPair(LINK, true, fetch, (token) => `${token.length}`);
  expect(result).toEqual({ ok: "record" in expected, ...expected });
});

/** Every list that is told while the system's tool is this script. */
function listsOf(system: NodeJS.Platform, tool: string, script: string) {
  const folder = scratch("tools");
  writeFileSync(join(folder, tool), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  // PATH holds nothing but this folder, so an installed tool can't answer instead, and the scripts
  // may use only what the shell has built in.
  vi.stubEnv("PATH", folder);
  const lists: (Computer[] | null)[] = [];
  // What `browse` returns ends the search, and it is called when the test is over, even after a
  // failure.
  onTestFinished(browse(system, (list) => lists.push(list)));
  return lists;
}

test("follows avahi: IPv4 comes first, and a computer stays while an interface sees it", async () => {
  const own = `${hostname().split(".")[0]}.local`;
  const lines = [
    "=;eth0;IPv6;B\\195\\188ro\\032\\.1;T;local;b.local;fd00::1;1;",
    "=;eth0;IPv4;B\\195\\188ro\\032\\.1;T;local;b.local;192.0.2.1;2;",
    "=;wlan0;IPv6;B\\195\\188ro\\032\\.1;T;local;b.local;fd00::2;3;",
    "-;eth0;IPv4;B\\195\\188ro\\032\\.1;T;local",
    "=;eth0;IPv4;Gone;T;local;g.local;192.0.2.2;4;",
    "-;eth0;IPv4;Gone;T;local",
    `=;eth0;IPv4;A;T;local;${own};192.0.2.3;5;`,
  ];
  // Single quotes and `%s` keep the shell and printf from reading the backslashes, so they reach
  // the parser as written.
  const printed = lines.map((line) => `'${line.replace(";T;", ";_gavrovesk._tcp;")}'`).join(" ");
  const lists = listsOf("linux", "avahi-browse", `printf '%s\\n' ${printed}`);
  await expect
    .poll(() => lists.at(-1))
    .toEqual([
      { name: "A", host: "192.0.2.3", port: 5, self: true },
      { name: "Büro .1", host: "192.0.2.1", port: 2, self: false },
    ]);
});

test("follows dns-sd, which is asked once more for each name's place", async () => {
  // With -L the name is the second argument, so the answer is right only if the name found by -B,
  // space included, is passed on whole. The host is expected in lower case and without its last
  // dot.
  const script = `case $1 in
    -B) echo "12:00:01.234  Add        2  14 local.               _gavrovesk._tcp.     Lab PC" ;;
    -L) echo "12:00:02.000  $2._gavrovesk._tcp.local. can be reached at Lab-PC.local.:3871 (interface 14)" ;;
  esac`;
  const lists = listsOf("darwin", "dns-sd", script);
  await expect.poll(() => lists.at(-1)).toEqual([{ name: "Lab PC", host: "lab-pc.local", port: 3871, self: false }]);
});

test.each(["linux", "win32"] as const)("says so where it can't look (%s)", async (system) => {
  // The folder holds only a tool of another name, so starting the right one fails, which is told
  // as null and not as an empty list.
  const lists = listsOf(system, "another-tool", "");
  await expect.poll(() => lists).toContain(null);
});
