// The three codes of a pairing window, each good for one device.

import type { PairingView } from "@gavrovesk/protocol/wire/devices";
import qrcode from "qrcode-generator";
import { useMemo } from "react";
import { useCopied, useNow } from "../../kit.js";
import { svgDataUrl } from "../../lib/text.js";
import { clockText } from "../../lib/time.js";
import { SmallButton } from "../controls.js";
import { useRequests } from "../requests.js";

/**
 * Shows a Pair button or, while a pairing runs, its codes and the time left. The clock drives
 * both: it counts down, and once expiresAt is reached the button returns without word from the
 * hub. Each code is drawn only if the pairing has it, and the addresses only beside a code to type
 * there. Starting and ending a pairing are left to the parent.
 */
export interface PairingProps {
  pairing: PairingView | null;
  /** Where a browser opens this computer's hub; none while browsers are not allowed. */
  addresses: readonly string[];
  busy: boolean;
  onPair(): void;
  onHide(): void;
}

export function Pairing({ pairing, addresses, busy, onPair, onHide }: PairingProps) {
  const now = useNow(1000);
  const { act } = useRequests();
  const { copied, write } = useCopied(2000);
  // The exact moment of expiry counts as expired, so the countdown below cannot go under zero.
  if (!pairing || pairing.expiresAt <= now) {
    return (
      <SmallButton disabled={busy} onClick={onPair}>
        Pair
      </SmallButton>
    );
  }
  // The time left is rounded to whole seconds before it is put into words, as the ticks don't fall
  // on them: 61,400 ms becomes 61,000.
  const { link, computerLink, code, expiresAt } = pairing;
  return (
    <div className="pairing">
      {link && (
        <figure>
          <QrCode text={link} />
          <figcaption className="small muted">For the Gavro Vesk app on a phone</figcaption>
        </figure>
      )}
      <div className="stack">
        {computerLink && (
          <p className="row">
            <span className="faint">Link</span>
            <code className="cut" title={computerLink}>
              {computerLink}
            </code>
            <SmallButton onClick={() => act(() => write(computerLink))}>{copied ? "Copied" : "Copy"}</SmallButton>
          </p>
        )}
        {code && (
          <p className="row">
            <span className="faint">Code</span>
            <code className="code">{code}</code>
          </p>
        )}
        {code && addresses.length > 0 && (
          <div className="row browsers">
            <span className="faint">At</span>
            <div>
              <code className="addresses">{addresses.join("\n")}</code>
              <p className="small muted">
                Open {addresses.length > 1 ? "one of these" : "this"} in the other device’s browser. It will warn that
                the connection isn’t private, because this computer made its certificate itself. Compare that
                certificate’s SHA-256 fingerprint with “Fingerprint” above (press “Show”). If they are the same,
                continue, and type the code there.
              </p>
            </div>
          </div>
        )}
        <p className="row">
          <span className="muted">Expires in {clockText(Math.round((expiresAt - now) / 1000) * 1000)}</span>
          <SmallButton className="ghost" disabled={busy} onClick={onHide}>
            Hide
          </SmallButton>
        </p>
      </div>
    </div>
  );
}

const MODULE_PX = 4;
/**
 * Counted in modules so that it grows with them. The library takes the margin in pixels, hence the
 * product: 2 × 4 = 8.
 */
const BORDER_MODULES = 2;

/** Black on white in either theme, as scanners expect. */
function QrCode({ text }: { text: string }) {
  // The parent redraws with every tick of its clock. The memo builds the code again only for
  // another text.
  const picture = useMemo(() => {
    // Type number 0 lets the library pick the smallest size that holds the text, and "M" is the
    // error correction level. The data must be added before make, which lays out the modules that
    // the SVG is drawn from.
    const code = qrcode(0, "M");
    code.addData(text);
    code.make();
    return svgDataUrl(code.createSvgTag({ cellSize: MODULE_PX, margin: BORDER_MODULES * MODULE_PX }));
  }, [text]);
  return <img src={picture} alt="Pairing QR code" />;
}
