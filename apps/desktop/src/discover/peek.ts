// Reads a computer's certificate without trusting it, so that the person can compare it with what that computer shows.

import { X509Certificate } from "node:crypto";
import { isIP } from "node:net";
import { connect } from "node:tls";
import { fingerprintOf } from "@gavrovesk/hub/devices/certificate";

const IDLE_MS = 5000;

/** `certificate` is the fingerprint that people compare. Nothing is sent on the connection. */
export async function peek(host: string, port: number): Promise<{ pin: string; certificate: string }> {
  const der = await new Promise<Buffer | undefined>((resolve, reject) => {
    const socket = connect({ host, port, rejectUnauthorized: false, ...(!isIP(host) && { servername: host }) }, () => {
      resolve(socket.getPeerCertificate().raw);
      socket.destroy();
    });
    socket.setTimeout(IDLE_MS, () => socket.destroy(new Error("timed out")));
    socket.on("error", reject);
  });
  if (!der) throw new Error("no certificate");
  const certificate = new X509Certificate(der);
  return { pin: fingerprintOf(certificate.toString()), certificate: certificate.fingerprint256 };
}
