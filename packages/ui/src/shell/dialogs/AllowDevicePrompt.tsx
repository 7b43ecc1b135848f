// Asks whether another computer or browser may use this hub. It appears unasked, perhaps while the person types or
// clicks something else, and what it lets in can run agents here: so "Allow" never gets the focus, and no answer counts
// in the first second. Give it the request's id as `key`.

import type { PairingAsk } from "@gavrovesk/protocol/wire/devices";
import { useState } from "react";
import { useClient } from "../../client.js";
import { Dialog, ErrorNotice, useAttempt, useOnChange } from "../../kit.js";
import { capitalize } from "../../lib/text.js";

const GUARD_MS = 1000;

export function AllowDevicePrompt({ request: { id, name, kind, address } }: { request: PairingAsk }) {
  const client = useClient();
  const { busy, error, run } = useAttempt();
  const [armed, setArmed] = useState(false);
  const title = `Allow ${name}?`;

  useOnChange(id, () => {
    notify(title, capitalize(kind), id);
    const timer = setTimeout(() => setArmed(true), GUARD_MS);
    return () => clearTimeout(timer);
  });

  const decide = (allow: boolean) => run(() => client.request("devices.decide", { id, allow }));
  return (
    <Dialog alert title={title} width={380}>
      <div className="stack">
        <p className="row">
          {capitalize(kind)}
          {address && <span className="mono faint">{address.replace(/^::ffff:/, "")}</span>}
        </p>
        <ErrorNotice error={error} />
      </div>
      <footer>
        <span className="end">
          <button type="button" className="button" disabled={busy || !armed} onClick={() => decide(false)}>
            Deny
          </button>
          <button type="button" className="button primary" disabled={busy || !armed} onClick={() => decide(true)}>
            Allow
          </button>
        </span>
      </footer>
    </Dialog>
  );
}

/** Calls the person to a window that is in the background. */
function notify(title: string, body: string, tag: string): void {
  try {
    if (document.hasFocus() || Notification.permission !== "granted") return;
    new Notification(title, { body, tag }).onclick = () => window.focus();
  } catch {
    // Some browsers have no notifications, or none for a page.
  }
}
