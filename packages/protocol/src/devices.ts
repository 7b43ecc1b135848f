// Where this hub is found by a phone, a browser or another computer, and the link that pairs one with it. People scan
// that as a QR code or paste it.

/** An address or a name as the host of a URL, where an IPv6 address stands in brackets. */
export const urlHost = (address: string): string =>
  address.includes(":") && !address.startsWith("[") ? `[${address}]` : address;

/**
 * @param addresses network addresses of the hub's computer, best first
 * @param port of the hub's device front
 * @param code one-time pairing code, in base64url
 * @param fingerprint SHA-256 of the device front's public key (DER SubjectPublicKeyInfo), in base64url: 43 characters
 */
export function pairingLink(
  name: string,
  addresses: readonly string[],
  port: number,
  code: string,
  fingerprint: string,
): string {
  const fields = { v: "1", n: name, h: addresses.join(","), p: `${port}`, c: code, f: fingerprint };
  const query = Object.entries(fields).map(([key, value]) => `${key}=${encodeURIComponent(value)}`);
  return `gavrovesk://pair?${query.join("&")}`;
}
