// The page without a credential. On the hub's own computer it asks for the printed link; on
// another, for a pairing code.

import { type ReactNode, useEffect, useState } from "react";
import { useClient } from "../../client.js";
import { ErrorNotice, useAppIcon, useAttempt } from "../../kit.js";
import { CodeField, Fingerprint, WaitingForAllow } from "./pairing.js";

/**
 * The JSON of /api/remote goes into state without a check of its shape, so these names must match
 * what the device front sends.
 */
interface RemoteHub {
  name: string;
  /**
   * Shown as the fingerprint that the person compares with Settings › Remote on that computer.
   */
  certificate: string;
}

export function LockedScreen() {
  // Null until the question is answered; until then the main element stays empty, so neither form
  // flashes up first.
  const [hub, setHub] = useState<RemoteHub | "own" | null>(null);
  // Asked once per mount. A status such as 404 becomes "own" in the first step; a failed fetch or
  // a body that isn't JSON gets there through the second handler.
  useEffect(() => {
    // Only the device front answers this; any failure means that the hub is this computer's own.
    fetch("/api/remote", { cache: "no-store" })
      .then((answer) => (answer.ok ? answer.json() : "own"))
      .then(setHub, () => setHub("own"));
  }, []);
  return <main className="locked">{hub === "own" ? <SignInRequired /> : hub && <RemoteSignIn hub={hub} />}</main>;
}

/**
 * A blank link keeps the button disabled, which also stops Enter from submitting the form.
 */
function SignInRequired() {
  const client = useClient();
  const [link, setLink] = useState("");
  const { busy, error, run } = useAttempt();
  return (
    <SignInCard title="Sign-in required" onSubmit={() => run(() => client.unlock(link))}>
      <p className="muted">
        Run <code>npm start</code>, or paste the link that it printed. The desktop application has “Open in Browser” in
        the menu of its tray icon.
      </p>
      <input
        className="input mono"
        aria-label="Sign-in link"
        placeholder="http://127.0.0.1:3870/#token=…"
        autoComplete="off"
        spellCheck={false}
        // biome-ignore lint/a11y/noAutofocus: the link is all that the screen asks for
        autoFocus
        value={link}
        onChange={(event) => setLink(event.target.value)}
      />
      <ErrorNotice error={error} />
      <button type="submit" className="button primary lg" disabled={busy || !link.trim()}>
        Sign in
      </button>
    </SignInCard>
  );
}

function RemoteSignIn({ hub }: { hub: RemoteHub }) {
  const client = useClient();
  // Already in capitals, since CodeField converts what is typed: "k7qm-4xw9" arrives as
  // "K7QM-4XW9".
  const [code, setCode] = useState("");
  const { busy, error, run } = useAttempt();
  return (
    <SignInCard title={`Gavro Vesk on ${hub.name}`} onSubmit={() => run(() => client.pair(code))}>
      <CodeField value={code} disabled={busy} onCode={setCode} />
      <button type="submit" className="button primary lg" disabled={busy || !code.trim()}>
        Sign in
      </button>
      {busy && <WaitingForAllow on={hub.name} />}
      <ErrorNotice error={error} />
      <Fingerprint certificate={hub.certificate} of={hub.name} />
    </SignInCard>
  );
}

/**
 * The children must hold the submit button: it lies inside this form, and that is how a click or
 * Enter reaches onSubmit.
 */
function SignInCard({ title, onSubmit, children }: { title: string; onSubmit(): void; children: ReactNode }) {
  return (
    <form
      className="card stack"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew, which
        // loses what was typed.
        event.preventDefault();
        onSubmit();
      }}
    >
      <img src={useAppIcon()} width={40} height={40} alt="" />
      <h1 className="heading">{title}</h1>
      {children}
    </form>
  );
}
