/*
 * Puts the hub's self-made TLS certificates before outside judges: OpenSSL's strict verifier,
 * exact DER bytes and a real handshake on the loopback address. The later tests drive DeviceAccess
 * over a scratch folder with a clock they set themselves. There the key file and the certificate
 * file live separately: the fingerprint follows the key, so a renewed or damaged certificate must
 * leave it as it was. The first test needs the openssl command on the path.
 */
import { execFileSync } from "node:child_process";
import { createPublicKey, generateKeyPairSync, X509Certificate } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { connect, createServer } from "node:tls";
import { DeviceAccess } from "@gavrovesk/hub/devices/access";
import { fingerprintOf, ipBytes, makeCertificate, time } from "@gavrovesk/hub/devices/certificate";
import { integer } from "@gavrovesk/hub/devices/der";
import { expect, test } from "vitest";
import { scratch } from "../../../../testing/kicad.js";

const DAY = 86_400_000;

test("OpenSSL parses the certificate strictly, and finds in it what a server's needs", () => {
  const names = ["lab.local", "localhost", "127.0.0.1", "192.168.1.7", "fe80::1:2", "jörg.local", "not a host ü"];
  const made = makeCertificate("Gavro Vesk hub Jörgs Rechner 测试", names, new Date("2047-03-01T12:00:00Z"));
  const file = join(scratch("cert"), "cert.pem");
  writeFileSync(file, made.cert);
  const openssl = (...args: string[]) => execFileSync("openssl", args, { encoding: "utf8" });
  // OpenSSL wants seconds where Date.parse gives milliseconds. The moment lies a day after the
  // certificate's own date, so the result does not depend on the day the test runs.
  const at = `${Date.parse("2047-03-02") / 1000}`;
  // Without -check_ss_sig OpenSSL does not check the signature of a self-signed certificate that
  // it is told to trust.
  const verify = ["verify", "-x509_strict", "-check_ss_sig", "-purpose", "sslserver", "-attime", at];
  for (const host of [
    ["-verify_hostname", "lab.local"],
    ["-verify_ip", "192.168.1.7"],
    ["-verify_ip", "fe80::1:2"],
  ])
    expect(openssl(...verify, ...host, "-CAfile", file, file)).toContain("OK");

  // Joining each indented line to the one above without its spaces lets an expected string span a
  // heading and its value.
  const text = openssl("x509", "-in", file, "-noout", "-text", "-nameopt", "utf8,-esc_msb").replace(/\n\s+/g, "\n");
  // Made for noon on 1 March 2047, the certificate begins a day earlier and ends five years later.
  // Of the seven names six remain: "not a host ü" is left out, and jörg.local appears in its ASCII
  // form.
  for (const line of [
    "Version: 3 (0x2)",
    "Issuer: CN=Gavro Vesk hub Jörgs Rechner 测试",
    "Subject: CN=Gavro Vesk hub Jörgs Rechner 测试",
    "Not Before: Feb 28 12:00:00 2047 GMT",
    "Not After : Mar  1 12:00:00 2052 GMT",
    "X509v3 Basic Constraints: critical\nCA:FALSE",
    "X509v3 Key Usage: critical\nDigital Signature\n",
    "X509v3 Extended Key Usage: \nTLS Web Server Authentication\n",
    "DNS:lab.local, DNS:localhost, IP Address:127.0.0.1, IP Address:192.168.1.7, IP Address:FE80:0:0:0:0:0:1:2, DNS:xn--jrg-sna.local\n",
  ])
    expect(text).toContain(line);
});

test("values are written as strict readers want them", () => {
  const hex = (bytes: Buffer) => bytes.toString("hex");
  // DER integers are signed and as short as possible. Leading zeros go, but one stays before 0x80,
  // whose top bit would make the number negative; 0x7f needs none, and zero itself keeps one byte.
  expect(hex(integer(Buffer.of(0, 0, 0x80, 1)))).toBe("0203008001");
  expect(hex(integer(Buffer.of(0, 0x7f)))).toBe("02017f");
  expect(hex(integer(Buffer.of(0)))).toBe("020100");
  // Years up to 2049 take the short form with two digits (tag 0x17, 13 characters), later ones the
  // long form (tag 0x18, 15 characters). The 999 milliseconds are cut off, not rounded up into
  // 2050.
  expect(time(new Date("2049-12-31T23:59:59.999Z")).toString("latin1")).toBe("\x17\x0d491231235959Z");
  expect(time(new Date("2050-01-01T00:00:00Z")).toString("latin1")).toBe("\x18\x0f20500101000000Z");
  // Here "::" stands for four zero groups, since the dotted tail fills the last two of the eight.
  expect(hex(ipBytes("fd00::1:192.0.2.1"))).toBe("fd0000000000000000000001c0000201");
  expect(hex(ipBytes("::"))).toBe("0".repeat(32));
});

test("a TLS client takes the hub by its pin", async () => {
  const { key, cert, fingerprint } = makeCertificate("Gavro Vesk hub", ["localhost"]);
  // Port 0 lets the system choose a free one, which can be read only once the server listens.
  const server = createServer({ key, cert, minVersion: "TLSv1.2" }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  // The certificate signs itself, so the client has to be given it as its own authority.
  const socket = connect({ port, host: "127.0.0.1", servername: "localhost", ca: cert });
  await once(socket, "secureConnect");
  expect(socket.authorized).toBe(true);
  expect(fingerprintOf(socket.getPeerX509Certificate()!.toString())).toBe(fingerprint);
  expect(fingerprint).toMatch(/^[\w-]{43}$/);
  socket.destroy();
  server.close();
});

test("the key outlives everything that makes a new certificate", () => {
  const dir = scratch("home");
  const key = join(dir, "device-tls/key.pem");
  const cert = join(dir, "device-tls/cert.pem");
  const start = Date.now();
  // Each call builds a new DeviceAccess, so only the files carry anything from one call to the
  // next.
  const tls = (now = start) =>
    new DeviceAccess({ dir, deviceKey: (token) => token, now: () => now, addresses: () => ["10.0.0.2"] }).tls();

  const first = tls();
  expect([key, cert].map((file) => statSync(file).mode & 0o777)).toEqual([0o600, 0o600]);
  // A file moved into the key's place would have another inode, even with the same contents.
  const written = statSync(key).ino;
  const end = Date.parse(new X509Certificate(first.cert).validTo);
  // With 31 days left the old pair comes back unchanged, with 29 a new certificate is made.
  expect(tls(end - 31 * DAY)).toEqual(first);

  const renewed = tls(end - 29 * DAY);
  expect(renewed.cert).not.toBe(first.cert);
  expect(new X509Certificate(renewed.cert).serialNumber).not.toBe(new X509Certificate(first.cert).serialNumber);
  writeFileSync(cert, "damaged");
  const repaired = tls();
  // as after a crash between the two files
  writeFileSync(cert, makeCertificate("another key's", []).cert);
  for (const { fingerprint } of [renewed, repaired, tls()]) expect(fingerprint).toBe(first.fingerprint);
  expect(statSync(key).ino).toBe(written);

  // Only a key that can't be used is replaced.
  const rsa = generateKeyPairSync("rsa", { modulusLength: 2048 }).privateKey.export({ type: "pkcs8", format: "pem" });
  // The cut PEM does not parse at all; the RSA key parses but is of the wrong kind.
  for (const useless of [first.key.slice(0, 100), rsa]) {
    writeFileSync(key, useless);
    const { fingerprint } = tls();
    expect(fingerprint).not.toBe(first.fingerprint);
    // The same fingerprint on a second call shows that the new key was saved, not made afresh each
    // time.
    expect(tls().fingerprint).toBe(fingerprint);
    expect(createPublicKey(readFileSync(key)).asymmetricKeyDetails).toEqual({ namedCurve: "prime256v1" });
  }
});

test("a certificate that can't be kept fails", () => {
  const dir = scratch("home");
  // A folder in the key's place can be neither read nor written as a file, even by a root user,
  // whom file modes would not stop.
  mkdirSync(join(dir, "device-tls/key.pem"), { recursive: true });
  expect(() => new DeviceAccess({ dir, deviceKey: (token) => token }).tls()).toThrow();
});
