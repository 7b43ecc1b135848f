/*
 * Takes remote device access through its life: a pairing window hands out codes, a device trades
 * one for a token or asks without one, a person decides, and the token is checked until the device
 * is revoked. A request that needs a decision shows up in the pending list as soon as pair is
 * called, but its promise settles later. Tests therefore call pair without awaiting it, answer
 * through decide, and await the result last. Time is faked, so windows and limits run out only
 * when a test advances the clock. The last two tests cover reading a stored file and sorting
 * network addresses.
 */
import { readFileSync, writeFileSync } from "node:fs";
import type { NetworkInterfaceInfo } from "node:os";
import { join } from "node:path";
import { Auth } from "@gavrovesk/hub/auth";
import {
  ALLOW_MS,
  DeviceAccess,
  deviceSourceOk,
  hubName,
  localName,
  networkAddresses,
  type PairResult,
  plainAddress,
} from "@gavrovesk/hub/devices/access";
import type { DevicesState } from "@gavrovesk/protocol/wire/devices";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { scratch } from "../../../../testing/kicad.js";

const HUB = hubName();
const MINUTE = 60_000;
const PHONE = "192.168.1.20";
const open = () => new AbortController().signal;
/**
 * Flattens a result to one string, so that status and message are compared together and a success
 * can't pass for a refusal.
 */
const refused = (result: PairResult) => (result.ok ? "paired" : `${result.status} ${result.error}`);

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Shared by every instance that begin makes, so a token gives the same key after the restart
 * played out below.
 */
const auth = Auth.ephemeral();

/** Remote access that is on, with browsers allowed and the front listening. */
async function begin(dir: string | null = null) {
  const access = new DeviceAccess({ dir, deviceKey: (token) => auth.deviceKey(token), addresses: () => ["10.0.0.2"] });
  // Plays the front: it reports port 4000 while access is enabled and null otherwise. It is set
  // before setEnabled, so that enabling already finds it, and the 4000 comes back in the pairing
  // result.
  access.useListener(async () => access.setListening(access.enabled ? 4000 : null, null));
  await access.setEnabled(true);
  access.setBrowsers(true);
  return access;
}

/** The codes of a new pairing window, as devices read them. */
function codes(access: DeviceAccess) {
  const { link, computerLink, code } = access.openPairing();
  const codeOf = (url: string) => new URL(url).searchParams.get("c")!;
  return { qr: codeOf(link!), link: codeOf(computerLink!), typed: code! };
}

test("each code pairs its kind once, and all but the camera's wait for the person", async () => {
  const access = await begin();
  const { qr, link, typed } = codes(access);
  // No kind is passed, so "phone" follows from the code itself. The tab and the outer spaces
  // vanish from the name, and the address is stored without its ::ffff: prefix.
  const phone = await access.pair({ code: qr, name: " My\tphone ", address: `::ffff:${PHONE}`, gone: open() });
  expect(phone).toMatchObject({ ok: true, kind: "phone", access: "device", hub: HUB, port: 4000 });
  expect(refused(await access.pair({ code: qr, address: PHONE, gone: open() }))).toBe(
    "401 The pairing code is not valid.",
  );

  // Awaiting here would hang, because the promise settles only once decide is called below. The
  // name of 70 characters is cut to 64.
  const computer = access.pair({ code: link, name: "x".repeat(70), kind: "computer", address: PHONE, gone: open() });
  // A typed code is accepted in lower case and with a space for its hyphen. A name of nothing but
  // a control character falls back to "Browser".
  const browser = access.pair({
    code: typed.toLowerCase().replace("-", " "),
    name: "\u0007",
    address: PHONE,
    gone: open(),
  });
  expect(access.state().pending.map(({ name, kind }) => [name, kind])).toEqual([
    ["x".repeat(64), "computer"],
    ["Browser", "browser"],
  ]);
  // With all three codes spent the window is gone, though two requests still wait; cancelling it
  // again does no harm.
  expect(access.state().pairing).toBeNull();
  expect(access.cancelPairing()).toBeUndefined();
  const [first, second] = access.state().pending;
  access.decide(first!.id, true);
  access.decide(second!.id, false);
  // A decision is final: the denied request has left the list, so a later yes throws instead of
  // overturning it.
  expect(() => access.decide(second!.id, true)).toThrow("Nothing is waiting to pair.");
  expect(await computer).toMatchObject({ ok: true, kind: "computer", access: "everything" });
  expect(refused(await browser)).toBe(`403 Not allowed on ${HUB}.`);
  expect(access.state().devices.find(({ kind }) => kind === "phone")).toMatchObject({
    name: "Myphone",
    address: PHONE,
  });
  expect(access.state().pending).toEqual([]);
});

test("a code that doesn't fit counts; the fifth closes the window", async () => {
  const access = await begin();
  access.setBrowsers(false);
  const { qr, link, typed } = codes(access);
  const pair = async (code: unknown, kind?: unknown) =>
    refused(await access.pair({ code, kind, address: PHONE, gone: open() }));
  // A right code refused because browsers are off isn't counted. Otherwise the last of the four
  // misfits below would be the fifth and get the 429.
  expect(await pair(typed)).toBe(`403 Browsers are not allowed on ${HUB}.`);
  // A real code with another kind than its own is a misfit too. "constructor" is a name plain
  // objects inherit, so it must not pass as a known kind.
  for (const [code, kind] of [["WRONG"], [7], [qr, "computer"], [link, "constructor"]])
    expect(await pair(code, kind)).toBe("401 The pairing code is not valid.");
  // The fifth misfit: the code is right, but the kind is unknown. From here even the unused camera
  // code meets a closed window.
  expect(await pair(typed, "toaster")).toBe(`429 Too many wrong codes. Pair again on ${HUB}.`);
  expect(await pair(qr)).toBe(`403 Pairing is not open on ${HUB}.`);

  // The lockout ends with its window; a new one can be opened at once and lasts less than the full
  // ten minutes advanced here.
  const late = codes(access);
  vi.advanceTimersByTime(10 * MINUTE);
  expect(access.state().pairing).toBeNull();
  expect(await pair(late.qr)).toBe(`403 Pairing is not open on ${HUB}.`);
  await access.setEnabled(false);
  expect(() => access.openPairing()).toThrow("Allow remote connections first.");
});

test("a device without a code may ask three times an hour, and three may wait at once", async () => {
  const access = await begin();
  const ask = (address: string | null, device?: unknown, kind?: unknown, gone = open()) =>
    access.pair({ kind, device, address, gone }).then(refused);
  const waiting = () => access.state().pending;

  expect(await ask(null, "short")).toBe("400 Not a device.");
  // A malformed request uses up none of the hourly three. If it did, the dropped request below
  // would be this address's fourth and get 428 instead of 408.
  expect(await ask(PHONE, undefined, "toaster")).toBe("400 Not a device kind.");

  const denied = ask(PHONE, "device-1");
  // The device id, not the address, marks a request as a repeat: the same id from elsewhere is
  // turned away while the first waits.
  expect(await ask("192.168.1.99", "device-1")).toBe(`409 Already waiting for Allow on ${HUB}.`);
  access.decide(waiting()[0]!.id, false);
  expect(await denied).toBe(`403 Not allowed on ${HUB}.`);
  const unanswered = ask(PHONE, "device-2");
  vi.advanceTimersByTime(ALLOW_MS);
  expect(await unanswered).toBe(`408 No answer on ${HUB}.`);
  const request = new AbortController();
  const dropped = ask(PHONE, undefined, undefined, request.signal);
  request.abort();
  expect(await dropped).toBe("408 The request was dropped.");
  expect(waiting()).toEqual([]);
  // The three requests before this one were denied, left unanswered and dropped, and each counted,
  // so the fourth is sent to the code.
  expect(await ask(PHONE)).toBe(`428 Enter the code from Settings › Remote › Pair on ${HUB}.`);

  // Each address is new, so the hourly limit plays no part; "d" fails because three requests
  // already wait.
  const three = ["a", "b", "c"].map((address) => ask(address));
  expect(await ask("d")).toBe(`429 Too many requests. Enter the code from Settings › Remote › Pair on ${HUB}.`);
  for (const { id } of waiting()) access.decide(id, true);
  expect(await Promise.all(three)).toEqual(["paired", "paired", "paired"]);

  vi.advanceTimersByTime(60 * MINUTE);
  const again = ask(PHONE);
  access.decide(waiting()[0]!.id, true);
  expect(await again).toBe("paired");
  await access.setEnabled(false);
  expect(await ask(PHONE)).toBe(`403 Remote connections are off on ${HUB}.`);
});

test("turning browsers off ends their pairing and denies those that wait", async () => {
  const access = await begin();
  const revoked: string[] = [];
  access.onRevoke((id) => revoked.push(id));
  const { qr, typed } = codes(access);
  await access.pair({ code: qr, kind: "phone", address: PHONE, gone: open() });
  const pairing = access.pair({ code: typed, kind: "browser", address: PHONE, gone: open() });
  access.decide(access.state().pending[0]!.id, true);
  const browser = (await pairing) as PairResult & { ok: true };
  // This browser asks without a code and is still undecided when browsers are turned off, while
  // the one above is already paired. One call must handle both, and only the paired one is
  // reported as revoked.
  const waiting = access.pair({ kind: "browser", address: PHONE, gone: open() });
  access.setBrowsers(false);
  expect(refused(await waiting)).toBe(`403 Not allowed on ${HUB}.`);
  expect(revoked).toEqual([browser.deviceId]);
  expect(access.check(browser.token)).toBeNull();
  expect(access.state().devices.map(({ kind }) => kind)).toEqual(["phone"]);
});

test("paired devices outlive the hub, by their token alone, until they are revoked", async () => {
  const dir = scratch("home");
  const access = await begin(dir);
  const paired = (await access.pair({
    code: codes(access).qr,
    name: "Phone",
    kind: "phone",
    address: PHONE,
    gone: open(),
  })) as PairResult & { ok: true };
  const file = join(dir, "devices.json");
  expect(readFileSync(file, "utf8")).not.toContain(paired.token);

  // what a request changes is written once a minute
  const before = readFileSync(file, "utf8");
  vi.advanceTimersByTime(MINUTE - 1);
  // The new address is visible in memory at once, while the file stays as it was until the minute
  // is full.
  expect(access.check(paired.token, "::ffff:10.1.1.1")).toMatchObject({ id: paired.deviceId, address: "10.1.1.1" });
  expect(readFileSync(file, "utf8")).toBe(before);
  vi.advanceTimersByTime(1);
  // This check passes no address, and the one from the check before is still what gets written.
  access.check(paired.token);
  expect(readFileSync(file, "utf8")).toContain("10.1.1.1");

  const again = await begin(dir);
  // The token must match exactly. The key derived from it doesn't work as a token either, since
  // check derives a key from whatever it is given.
  for (const token of [paired.token.toUpperCase(), auth.deviceKey(paired.token), "", null])
    expect(again.check(token)).toBeNull();
  again.connection(paired.deviceId, 1);
  expect(again.check(paired.token)).toMatchObject({ connected: true });
  again.connection(paired.deviceId, -1);
  // One closing more than openings still reads as not connected.
  again.connection(paired.deviceId, -1);
  expect(again.check(paired.token)).toMatchObject({ connected: false });
  const told: DevicesState[] = [];
  again.onChange((state) => told.push(state));
  again.revoke(paired.deviceId);
  expect(told.at(-1)!.devices).toEqual([]);
  expect(again.check(paired.token)).toBeNull();
  expect(() => again.revoke(paired.deviceId)).toThrow("No such device.");
  await expect(again.setEnabled(true, 65_536)).rejects.toThrow("The port must be a number from 0 to 65535.");
});

test("a damaged or edited file gives no device more than its kind may hold", () => {
  const dir = scratch("home");
  const file = join(dir, "devices.json");
  // No token is checked in this test, so the key function may return its input.
  const read = () => new DeviceAccess({ dir, deviceKey: (token) => token }).state();
  writeFileSync(file, "{ damaged");
  expect(read()).toMatchObject({ enabled: false, browsers: false, port: 3871, devices: [] });
  const device = (id: unknown, kind: string) => ({ id, kind, access: "everything", pairedAt: 1 });
  // All five claim full access. The phone is lowered to "device", and the unknown "toaster" is
  // read as a phone with the same limit. The entry with a numeric id and the one under a key that
  // isn't 64 characters long are dropped.
  const devices = {
    ["a".repeat(64)]: device("phone", "phone"),
    ["b".repeat(64)]: device("other", "toaster"),
    ["c".repeat(64)]: device("computer", "computer"),
    ["d".repeat(64)]: device(7, "computer"),
    short: device("short", "computer"),
  };
  // Neither value is usable: 1 is not true, so access stays off, and 99,999 exceeds the highest
  // port, so the default returns.
  writeFileSync(file, JSON.stringify({ enabled: 1, port: 99_999, devices }));
  const state = read();
  expect(state).toMatchObject({ enabled: false, port: 3871 });
  expect(state.devices.map(({ id, kind, access }) => [id, kind, access])).toEqual([
    ["phone", "phone", "device"],
    ["other", "phone", "device"],
    ["computer", "computer", "everything"],
  ]);
});

test("knows which addresses are its own and which may knock", () => {
  const ip = (address: string, internal = false, family = "IPv4") =>
    [{ address, internal, family }] as NetworkInterfaceInfo[];
  const interfaces = {
    lo: ip("127.0.0.1", true),
    tailscale0: ip("100.100.1.1"),
    docker0: ip("172.17.0.1"),
    ap1: ip("192.168.9.1"),
    wlan0: [...ip("fe80::1", false, "IPv6"), ...ip("192.168.1.7")],
    eth0: ip("169.254.3.3"),
    apple0: ip("100.128.0.1"),
  };
  const addresses = ["192.168.1.7", "100.128.0.1", "100.100.1.1"];
  expect(networkAddresses(interfaces, true)).toEqual([...addresses, localName()]);
  expect(networkAddresses(interfaces, false)).toEqual(addresses);
  expect(plainAddress("::FFFF:10.0.0.1")).toBe("10.0.0.1");
  // The prefix comes off only when a dotted IPv4 address follows.
  expect(plainAddress("::ffff:1")).toBe("::ffff:1");
  // A public IPv4 source passes, but IPv6 has to be loopback, link-local (fe80 to febf) or unique
  // local, as fd12::1 is.
  for (const address of ["8.8.8.8", "::ffff:8.8.8.8", "::1", "fe80::1%eth0", "febf::1", "fd12::1"])
    expect(deviceSourceOk(address), address).toBe(true);
  // fec0 and fe00 lie just outside the link-local range on either side, and a missing address is
  // refused.
  for (const address of [undefined, "", "2001:db8::1", "fec0::1", "::2", "fe00::1"])
    expect(deviceSourceOk(address), address).toBe(false);
});
