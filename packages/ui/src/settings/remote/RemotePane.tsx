// Opens this computer's hub to phones, browsers and other computers, pairs them, and lists the paired ones.

import { urlHost } from "@gavrovesk/protocol/devices";
import { capitalize } from "@gavrovesk/protocol/text";
import type { ConnectedDevice, DevicesState } from "@gavrovesk/protocol/wire/devices";
import type { KeyboardEvent } from "react";
import { useClient, useSnapshot } from "../../client.js";
import { FingerprintReveal, useKeyedState, useNow, useOnChange } from "../../kit.js";
import { lastSeenText } from "../../lib/time.js";
import { Check, Dot, None, SmallButton, TextInput } from "../controls.js";
import { useRequests } from "../requests.js";
import { Pairing } from "./Pairing.js";

/** Nobody tells the page that this computer has joined a network, or another one. */
const ADDRESSES_MS = 5000;

/**
 * Draws the device state from the snapshot, with each part depending on the one before: the
 * details need remote connections to be enabled, and pairing also needs a port that is being
 * listened on. Pairing is keyed by its expiry, so a new pairing starts with fresh state, without
 * the "Copied" of the last one.
 */
export function RemotePane() {
  const client = useClient();
  const state = useSnapshot((snapshot) => snapshot.devices);
  const { load } = useRequests();
  // A second set of requests, so that the regular reading does not count as busy. With one for
  // both, the checks, the buttons and the port field would lock for a moment at every read.
  const { act, busy } = useRequests();
  useOnChange(null, () => {
    const look = () => load(async () => client.set({ devices: await client.request("devices.status", {}) }));
    void look();
    // A tick without a connection is skipped. The first look is not, because load makes up for it
    // once the hub is back.
    const timer = setInterval(() => client.snapshot.connected && look(), ADDRESSES_MS);
    // Without this the timer would go on asking after the pane is gone.
    return () => clearInterval(timer);
  });
  // Stands after the hooks, which React needs in the same order on every draw, and before the code
  // that reads state.
  if (!state) return <p className="faint">Loading…</p>;

  // The hub answers with the whole state, so the checks show what it accepted and not what was
  // clicked. After a failure they stay as they were.
  const change = (answer: Promise<DevicesState>) => act(async () => client.set({ devices: await answer }));
  const allow = (
    <Check
      label="Allow remote connections"
      checked={state.enabled}
      disabled={busy}
      onChange={(enabled) => change(client.request("devices.enable", { enabled }))}
    />
  );
  return (
    <>
      <div>
        {allow}
        {state.enabled && (
          <Check
            label="Allow browsers"
            hint="A paired browser can do what you can here, such as run programs. Turning this off ends their pairings."
            checked={state.browsers}
            disabled={busy}
            onChange={(enabled) => change(client.request("devices.browsers", { enabled }))}
          />
        )}
      </div>
      {state.enabled && (
        <dl className="props remote">
          <dt>This computer</dt>
          <dd className="mono addresses">{state.addresses.join("\n") || "None"}</dd>
          <dt>Port</dt>
          <dd className="row">
            <PortField
              state={state}
              busy={busy}
              onPort={(port) => change(client.request("devices.enable", { enabled: true, port }))}
            />
            {state.problem ? (
              <span className="error">{state.problem}</span>
            ) : (
              state.listening === null && <span className="faint">Starting…</span>
            )}
          </dd>
          {state.certificate && (
            <>
              <dt>Fingerprint</dt>
              <dd>
                <FingerprintReveal fingerprint={state.certificate} />
              </dd>
            </>
          )}
          {state.listening !== null && (
            <>
              <dt>Pair</dt>
              <dd>
                <Pairing
                  key={state.pairing?.expiresAt}
                  pairing={state.pairing}
                  addresses={
                    state.browsers ? state.addresses.map((host) => `https://${urlHost(host)}:${state.listening}`) : []
                  }
                  busy={busy}
                  onPair={() => act(() => client.request("devices.pair", {}))}
                  onHide={() => act(() => client.request("devices.pairCancel", {}))}
                />
              </dd>
            </>
          )}
          <dt>Paired</dt>
          <dd>
            <Paired
              devices={state.devices}
              busy={busy}
              onRevoke={(deviceId) => change(client.request("devices.revoke", { deviceId }))}
            />
          </dd>
        </dl>
      )}
    </>
  );
}

/**
 * The text is a draft beside the saved port. Enter or leaving the field commits it, while Escape
 * or an unusable number brings the saved port back.
 */
function PortField({ state, busy, onPort }: { state: DevicesState; busy: boolean; onPort(port: number): void }) {
  const saved = String(state.port);
  // The saved port is both key and starting text, so a read that brings the same port changes
  // neither, and what is being typed stays.
  const [text, setText] = useKeyedState(saved, saved);
  // Can run twice for one entry, on Enter and then on leaving the field. The busy check keeps the
  // second from repeating a request under way.
  const commit = () => {
    // Only digits count, with spaces around them allowed: " 8080 " gives 8080, while "80a", "-1"
    // and an empty text give 0. The range check then refuses 0 just as it does 65536.
    const port = /^\d+$/.test(text.trim()) ? Number(text) : 0;
    if (port < 1 || port > 65535) setText(saved);
    // The same port again retries one that failed.
    else if (!busy && (port !== state.port || state.problem)) onPort(port);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === "Enter") commit();
    // Escape passes on when there is nothing to undo. With a changed draft it is stopped here, so
    // that handlers further out don't act on the same key press.
    if (event.key !== "Escape" || text === saved) return;
    event.stopPropagation();
    setText(saved);
  };
  return (
    <TextInput
      label="Port"
      inputMode="numeric"
      value={text}
      readOnly={busy}
      aria-invalid={state.problem !== null}
      onChange={setText}
      onBlur={commit}
      onKeyDown={onKeyDown}
    />
  );
}

function Paired({
  devices,
  busy,
  onRevoke,
}: {
  devices: ConnectedDevice[];
  busy: boolean;
  onRevoke(id: string): void;
}) {
  // Needed only for the words about when a device was last seen, which connected ones don't show,
  // so a slow clock will do. As a hook it must come before the early return.
  const now = useNow(30_000);
  if (devices.length === 0) return <None />;
  return (
    <div className="card">
      {devices.map(({ id, name, kind, address, connected, lastSeen }) => (
        <div key={id} className="setup-row" title={address ?? undefined}>
          <Dot tone={connected && "ok"} label={connected ? "Connected" : "Not connected"} />
          <strong>{name}</strong>
          <span className="cut">
            {capitalize(kind)} · {connected ? "Connected" : lastSeenText(lastSeen, now)}
          </span>
          <SmallButton disabled={busy} onClick={() => onRevoke(id)}>
            Revoke
          </SmallButton>
        </div>
      ))}
    </div>
  );
}
