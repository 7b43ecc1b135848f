// Attaches the desktop application to another computer's hub, found on the network or named by a pairing link. After a
// success the dialog goes on waiting: the application is about to restart as that computer's client.

import type { DesktopBridge, FoundComputer, PairResult } from "@gavrovesk/protocol/desktop";
import { messageOf } from "@gavrovesk/protocol/text";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { useSnapshot } from "../../client.js";
import { Dialog, ErrorNotice } from "../../kit.js";
import { CodeField, Fingerprint, WaitingForAllow } from "../signin/pairing.js";

/**
 * The computer picked from the list, as far as the pairing has come. The certificate is null until
 * the lookup has answered. A code of null hides the field, while an empty string shows it with
 * nothing typed yet.
 */
interface Chosen {
  name: string;
  certificate: string | null;
  /** Null until the other computer asks for its code. */
  code: string | null;
}

/**
 * Two ways lead to pair(): a computer from the list goes through choose(), which looks up its
 * certificate first, and a pasted link goes there directly. While chosen is null the list and the
 * link field show; once it is set, the fingerprint and, if asked for, the code field take their
 * place.
 */
export function ConnectComputerDialog({ desktop, onClose }: { desktop: DesktopBridge; onClose(): void }) {
  const found = useFoundComputers(desktop);
  const [link, setLink] = useState("");
  const [chosen, setChosen] = useState<Chosen | null>(null);
  // True from the start of a request until it is refused. A success never resets it, which keeps
  // the fields disabled and the dialog without its onClose.
  const [waiting, setWaiting] = useState(false);
  const [error, setError] = useState<string | null>(null);
  // The number of the latest choice. A lookup remembers its own number and gives up if the counter
  // has moved on meanwhile; a ref serves because the running function must see the current value,
  // not that of its render.
  const choices = useRef(0);
  // A computer that is still being looked up must not be asked to pair once the dialog is closed.
  useEffect(() => () => void choices.current++, []);

  // Awaits one request to pair and shows how it ended. byName is false for a link, which has no
  // chosen computer to hold a code, so a demand for one is then shown as an error.
  async function pair(call: Promise<PairResult>, byName = true): Promise<void> {
    setWaiting(true);
    setError(null);
    // A rejected call becomes an answer with ok false, so that waiting is reset below in that case
    // too.
    const answer: PairResult = await call.catch(failure);
    if (answer.ok) return;
    setWaiting(false);
    // Going from null to an empty string opens the code field; a code that was already typed is
    // kept. The updater form reads the latest choice, since this runs after an await, and leaves
    // null alone.
    if (answer.needsCode && byName) setChosen((now) => now && { ...now, code: now.code ?? "" });
    else setError(answer.error);
  }

  // Null is the way back to the list. It raises the counter as well, so a lookup that is still
  // under way can't bring its computer back.
  async function choose(name: string | null): Promise<void> {
    const choice = ++choices.current;
    setChosen(name === null ? null : { name, certificate: null, code: null });
    setError(null);
    if (name === null) return;
    const peeked = await desktop.peekComputer!(name).catch(failure);
    // Another choice, Back or closing the dialog came first, so neither the certificate nor the
    // error of this lookup may show, and no request may go out.
    if (choice !== choices.current) return;
    if (!peeked.ok) return setError(peeked.error);
    setChosen({ name, certificate: peeked.certificate, code: null });
    // The first request carries no code. If the other computer wants one, pair() opens the field
    // and Connect sends the next request with what was typed.
    await pair(desktop.connectByCode!(name, ""));
  }

  // Spaces and hyphens don't count towards the eight characters: "1234-5678" is complete, "1234
  // 567" has seven and is not. A code of null is never complete, and neither is one without a
  // certificate. For a link anything but blanks will do.
  const complete = chosen ? chosen.certificate && chosen.code?.replace(/[\s-]/g, "").length === 8 : link.trim();
  const ready = !waiting && Boolean(complete);
  const connect = () =>
    chosen
      ? pair(desktop.connectByCode!(chosen.name, chosen.code ?? ""))
      : pair(desktop.connectComputer!(link.trim()), false);
  // Enter doesn't pass through the disabled button, so it has to check ready itself.
  const connectByKey = (event: KeyboardEvent) => event.key === "Enter" && ready && connect();

  return (
    <Dialog title={chosen?.name ?? "Connect to a computer"} onClose={waiting ? undefined : onClose}>
      <div className="stack">
        {!chosen && found && (
          <div className="field">
            <span>On this network</span>
            <div className="list">
              {found.length === 0 && <p className="faint">Searching…</p>}
              {found.map(({ name }) => (
                <button key={name} type="button" className="item" disabled={waiting} onClick={() => choose(name)}>
                  {name}
                </button>
              ))}
            </div>
          </div>
        )}
        {!chosen && (
          <label className="field">
            <span>Pairing link</span>
            <input
              className="input mono"
              placeholder="gavrovesk://pair?…"
              spellCheck={false}
              data-autofocus={found ? undefined : true}
              disabled={waiting}
              value={link}
              onChange={(event) => setLink(event.target.value)}
              onKeyDown={connectByKey}
            />
          </label>
        )}
        {!chosen && <p className="small faint">Copy it from Pair under Settings › Remote on the other computer.</p>}
        {chosen && chosen.code !== null && (
          <CodeField
            value={chosen.code}
            disabled={waiting}
            onCode={(code) => setChosen({ ...chosen, code })}
            onKeyDown={connectByKey}
          />
        )}
        {chosen && (chosen.certificate || !error) && <Fingerprint certificate={chosen.certificate} of={chosen.name} />}
        {waiting && <WaitingForAllow on={chosen?.name ?? pairingLinkName(link) ?? "the other computer"} />}
        <ErrorNotice error={error} />
      </div>
      <footer>
        {chosen && (
          <button type="button" className="button" disabled={waiting} onClick={() => choose(null)}>
            Back
          </button>
        )}
        {chosen?.code !== null ? (
          <button type="button" className="button primary end" disabled={!ready} onClick={connect}>
            Connect
          </button>
        ) : (
          error &&
          chosen.certificate && (
            <button type="button" className="button primary end" onClick={connect}>
              Ask again
            </button>
          )
        )}
      </footer>
    </Dialog>
  );
}

/** The other computers on the network; null where the application cannot look for them. */
function useFoundComputers(desktop: DesktopBridge): FoundComputer[] | null {
  // Needed below to leave this very hub out of the list.
  const ownPort = useSnapshot((snapshot) => snapshot.devices?.listening);
  // Looking takes all three calls: to find computers, to look up a certificate and to connect. The
  // list appears only if they exist, which is what lets choose() use them without a check.
  const looks = Boolean(desktop.findComputers && desktop.peekComputer && desktop.connectByCode);
  const [found, setFound] = useState<FoundComputer[] | null>(looks ? [] : null);
  // What findComputers returns is handed to React as the cleanup.
  useEffect(() => (looks ? desktop.findComputers?.(setFound) : undefined), [desktop, looks]);
  // Only an entry that is both this computer and on this hub's port is dropped; a second hub on
  // this computer, on another port, stays in the list.
  return found?.filter(({ self, port }) => !(self && port === ownPort)) ?? null;
}

/**
 * The name that a pairing link gives in its "n" parameter, for the text shown while waiting. A
 * query of n=%20Lab%20 gives "Lab"; text that is no URL, or a name that is absent or blank, gives
 * null, and the caller falls back to general words.
 */
function pairingLinkName(link: string): string | null {
  return (URL.canParse(link.trim()) && new URL(link.trim()).searchParams.get("n")?.trim()) || null;
}

/**
 * Gives a thrown error the shape of a refused answer, so callers test ok alone. It has no
 * needsCode, so pair() shows it as an error and doesn't ask for a code.
 */
const failure = (error: unknown) => ({ ok: false as const, error: messageOf(error) });
