// The rules of the web view's network layer. The page never holds the person's credential: it is added here, on the way
// out, and only for the hub's exact scheme, host and port.

import { type Session, session } from "electron";
import { hasPin, type Pinned } from "../remote.js";
import { sameOrigin, state } from "./state.js";

/** Answers of a certificate check. The usual refusal, -2, would read "ERR_FAILED", like any other failure. */
const VERDICT = { trusted: 0, leftToChromium: -3, authorityInvalid: -202 };

export function guardSession(): void {
  const { defaultSession } = session;
  addCredential(defaultSession);
  refusePermissions(defaultSession);
  pinCertificates(defaultSession, () => state.remote);
}

/**
 * Electron keeps a verdict for the life of a session, whatever is expected later: another pin needs another session.
 */
export function pinCertificates(network: Session, expected: () => Pinned | null): void {
  network.setCertificateVerifyProc(({ hostname, certificate }, answer) => {
    const computer = expected();
    const matches = computer && hasPin(computer, hostname, certificate.data);
    answer(matches === null ? VERDICT.leftToChromium : matches ? VERDICT.trusted : VERDICT.authorityInvalid);
  });
}

function addCredential(network: Session): void {
  network.webRequest.onBeforeSendHeaders(({ url, requestHeaders }, send) => {
    const toHub = /^(http|ws)s?:/.test(url) && sameOrigin(url.replace(/^ws/, "http"), state.hubUrl);
    const signed = Object.keys(requestHeaders).some((name) => name.toLowerCase() === "authorization");
    if (toHub && state.token && !signed) requestHeaders.Authorization = `Bearer ${state.token}`;
    send({ requestHeaders });
  });
}

function refusePermissions(network: Session): void {
  const allowed = (permission: string, url: string) =>
    permission === "clipboard-sanitized-write" && sameOrigin(url, state.hubUrl);
  network.setPermissionRequestHandler((_page, permission, answer, { requestingUrl }) =>
    answer(allowed(permission, requestingUrl)),
  );
  // Without this one, every check answers "granted".
  network.setPermissionCheckHandler((_page, permission, origin) => allowed(permission, origin));
}
