/*
 * Folds a colon-separated fingerprint behind a toggle and splits it into lines only while shown:
 * 20 pairs give lines of 8, 8 and 4, without the colon at each break.
 */
import { useState } from "react";

/** A certificate's fingerprint, folded away: few people compare it. */
export function FingerprintReveal({ fingerprint, note }: { fingerprint: string; note?: string }) {
  // Lasts while mounted: a new `fingerprint` prop does not fold it again.
  const [shown, setShown] = useState(false);
  return (
    <div className="fingerprint">
      <button type="button" className="link small" aria-expanded={shown} onClick={() => setShown(!shown)}>
        {shown ? "Hide" : "Show"}
      </button>
      {shown && <pre>{fingerprintGroups(fingerprint).join("\n")}</pre>}
      {shown && note && <p className="small faint">{note}</p>}
    </div>
  );
}

/** Lines of eight pairs. */
const fingerprintGroups = (fingerprint: string): string[] => fingerprint.match(/[^:]+(?::[^:]+){0,7}/g) ?? [];
