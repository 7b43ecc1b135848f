// The certificate with which the hub speaks to paired devices. They trust no authority but pin its public key, so the
// key must outlive every renewal: losing it would unpair them all.

import {
  createHash,
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  type KeyObject,
  randomBytes,
  sign,
  X509Certificate,
} from "node:crypto";
import { readFileSync } from "node:fs";
import { isIP, isIPv4 } from "node:net";
import { join } from "node:path";
import { domainToASCII } from "node:url";
import { isMissing, replacePrivate } from "../files.js";
import { bits, element, integer, octets, oid, sequence, set, TRUE, tagged, time, utf8 } from "./der.js";

export { time };

export interface DeviceCertificate {
  /** PKCS #8 in PEM, not encrypted. */
  key: string;
  /** PEM */
  cert: string;
  /** The pin: SHA-256 of the public key, in base64url. */
  fingerprint: string;
}

const DAY_MS = 86_400_000;
const RENEW_MS = 30 * DAY_MS;
const YEARS = 5;

const ECDSA_SHA256 = "1.2.840.10045.4.3.2";
const COMMON_NAME = "2.5.4.3";
const BASIC_CONSTRAINTS = "2.5.29.19";
const KEY_USAGE = "2.5.29.15";
const EXT_KEY_USAGE = "2.5.29.37";
const SUBJECT_ALT_NAME = "2.5.29.17";
const SERVER_AUTH = "1.3.6.1.5.5.7.3.1";

/**
 * The certificate kept in a folder, renewed on the same key when it can't be used or ends soon. Without a folder it is
 * made for this process alone.
 */
export function loadCertificate(
  dir: string | null,
  commonName: string,
  names: readonly string[],
  now: number,
): DeviceCertificate {
  if (dir === null) return makeCertificate(commonName, names, new Date(now));
  const keyFile = join(dir, "key.pem");
  const certFile = join(dir, "cert.pem");
  const key = readText(keyFile);
  const cert = readText(certFile);
  if (key !== undefined && cert !== undefined && lasts(cert, key, now + RENEW_MS))
    return { key, cert, fingerprint: fingerprintOf(cert) };

  const made = renewed(commonName, names, new Date(now), key);
  if (made.key !== key) replacePrivate(keyFile, made.key);
  replacePrivate(certFile, made.cert);
  return made;
}

function renewed(commonName: string, names: readonly string[], now: Date, key: string | undefined): DeviceCertificate {
  if (key !== undefined)
    try {
      return makeCertificate(commonName, names, now, YEARS, key);
    } catch {
      // The key can't be used: devices have to pair again.
    }
  return makeCertificate(commonName, names, now);
}

/** Whether the certificate belongs to the key and is valid beyond the given time. */
function lasts(cert: string, key: string, until: number): boolean {
  try {
    const parsed = new X509Certificate(cert);
    return Date.parse(parsed.validTo) > until && parsed.checkPrivateKey(createPrivateKey(key));
  } catch {
    return false;
  }
}

/** Fails for a file that is there and can't be read: on another key, every device would have to pair again. */
function readText(file: string): string | undefined {
  try {
    return readFileSync(file, "utf8");
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

/** Makes a self-signed server certificate for host names and IP addresses, on the given key or on a new one. */
export function makeCertificate(
  commonName: string,
  names: readonly string[],
  now = new Date(),
  years = YEARS,
  keyPem?: string,
): DeviceCertificate {
  const key =
    keyPem === undefined
      ? generateKeyPairSync("ec", { namedCurve: "prime256v1" }).privateKey
      : createPrivateKey(keyPem);
  if (key.asymmetricKeyDetails?.namedCurve !== "prime256v1") throw new Error("The device key is no P-256 key.");
  const publicKey = spki(createPublicKey(key));

  const serial = randomBytes(16);
  serial[0]! &= 0x7f;
  const end = new Date(now);
  end.setUTCFullYear(end.getUTCFullYear() + years);
  const algorithm = sequence(oid(ECDSA_SHA256));
  const name = sequence(set(sequence(oid(COMMON_NAME), utf8(commonName))));
  const altNames = names.map(generalName).filter((item) => item !== null);

  const certificate = sequence(
    tagged(0, integer(Buffer.of(2))), // version 3
    integer(serial),
    algorithm,
    name,
    sequence(time(new Date(now.getTime() - DAY_MS)), time(end)),
    name,
    publicKey,
    tagged(
      3,
      sequence(
        sequence(oid(BASIC_CONSTRAINTS), TRUE, octets(sequence())),
        sequence(oid(KEY_USAGE), TRUE, octets(bits(Buffer.of(0x80), 7))), // digitalSignature
        sequence(oid(EXT_KEY_USAGE), octets(sequence(oid(SERVER_AUTH)))),
        ...(altNames.length > 0 ? [sequence(oid(SUBJECT_ALT_NAME), octets(sequence(...altNames)))] : []),
      ),
    ),
  );
  const signed = sequence(certificate, algorithm, bits(sign("sha256", certificate, key)));
  return {
    key: key.export({ type: "pkcs8", format: "pem" }) as string,
    cert: `-----BEGIN CERTIFICATE-----\n${signed.toString("base64").replace(/.{1,64}/g, "$&\n")}-----END CERTIFICATE-----\n`,
    fingerprint: pin(publicKey),
  };
}

function generalName(name: string): Buffer | null {
  if (isIP(name)) return element(0x87, ipBytes(name));
  // Strict readers refuse the whole certificate for one letter beyond ASCII.
  const host = /^[\x21-\x7e]+$/.test(name) ? name : domainToASCII(name);
  return host === "" ? null : element(0x82, Buffer.from(host));
}

/** The 4 or 16 bytes of an IP address. */
export function ipBytes(ip: string): Buffer {
  if (isIPv4(ip)) return Buffer.from(ip.split(".").map(Number));
  // A URL spells the last two groups in hexadecimal, whatever was given.
  const plain = new URL(`http://[${ip}]`).hostname.slice(1, -1);
  const [before, after] = plain.split("::").map((half) => half.split(":").filter((group) => group !== "")) as [
    string[],
    string[]?,
  ];
  const gap = after === undefined ? [] : Array<string>(8 - before.length - after.length).fill("0");
  const groups = [...before, ...gap, ...(after ?? [])];
  return Buffer.from(groups.map((group) => group.padStart(4, "0")).join(""), "hex");
}

/** The pin of a certificate. It depends on the key alone. */
export const fingerprintOf = (certPem: string): string => pin(spki(new X509Certificate(certPem).publicKey));

/** The fingerprint of the whole certificate, as browsers show it. */
export const browserFingerprint = (certPem: string): string => new X509Certificate(certPem).fingerprint256;

const spki = (key: KeyObject) => key.export({ type: "spki", format: "der" });
const pin = (publicKey: Buffer) => createHash("sha256").update(publicKey).digest("base64url");
