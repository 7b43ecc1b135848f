// What the two screens that pair with another computer have in common.

import type { ComponentProps } from "react";
import { FingerprintReveal, Spinner } from "../../kit.js";

export function CodeField({ onCode, ...input }: ComponentProps<"input"> & { onCode(code: string): void }) {
  return (
    <label className="field">
      <span>Code</span>
      <input
        className="input mono"
        placeholder="K7QM-4XW9"
        maxLength={12}
        autoComplete="off"
        autoCapitalize="characters"
        spellCheck={false}
        // biome-ignore lint/a11y/noAutofocus: the code is all that the screen asks for
        autoFocus
        onChange={(event) => onCode(event.target.value.toUpperCase())}
        {...input}
      />
    </label>
  );
}

export function WaitingForAllow({ on }: { on: string }) {
  return (
    <p className="row muted" role="status">
      <Spinner />
      Waiting for Allow on {on}
    </p>
  );
}

/** A spinner while the certificate is null. */
export function Fingerprint({ certificate, of }: { certificate: string | null; of: string }) {
  return (
    <div className="field">
      <span>Fingerprint</span>
      {certificate ? (
        <FingerprintReveal fingerprint={certificate} note={`Matches Settings › Remote on ${of}.`} />
      ) : (
        <Spinner />
      )}
    </div>
  );
}
