// What to enter on the fab's order form, what to confirm with the fab, and what is still to do.

import { joined } from "@gavrovesk/protocol/text";
import type { OrderNotesResult } from "@gavrovesk/protocol/wire/fab";
import type { Asked } from "../../client.js";
import { ErrorNotice, Icon, Loading, useCopied, useKeyedState } from "../../kit.js";
import { linesOf } from "../../lib/text.js";
import { Point, Ruled } from "./pieces.js";

/**
 * Long enough to read the tick and "Copied" on the button, which come from the `copied` flag of
 * `useCopied`; 1600 ms is 1.6 s.
 */
const COPIED_MS = 1600;

/**
 * Shows one answer as three blocks: a table of what to enter, points to confirm, and points still
 * missing. The last two disappear when their lists are empty, while the table section stays even
 * with no lines.
 */
export function OrderNotes({ notes: { answer, error, loading } }: { notes: Asked<OrderNotesResult> }) {
  const { copied, write } = useCopied(COPIED_MS);
  // Set when writing to the clipboard rejects, which puts a notice above the table. It is keyed to
  // the answer and not to the component, because the failure concerns the notes that were being
  // copied.
  const [noClipboard, setNoClipboard] = useKeyedState(answer, false);
  // The error goes first, so it replaces the notes even if an answer is at hand.
  if (error) return <ErrorNotice error={error} />;
  // Only a lack of any answer shows this. While `loading` is true with an answer present, the
  // notes stay readable and just the Copy button is disabled.
  if (!answer) return <Loading />;

  // `text` is what Copy writes, and it comes ready-made with the answer, so a change to the table
  // doesn't change it. The map over `missing` below has its own `text`, which hides this one.
  const { lines, confirm, missing, text } = answer;
  return (
    <>
      <section className="ruled" aria-label="Order notes">
        <header className="row">
          <h3 className="label">Order notes</h3>
          <button
            type="button"
            className="button ghost sm end"
            title="Copy the notes as text"
            disabled={loading}
            onClick={() => write(text).catch(() => setNoClipboard(true))}
          >
            <Icon c={copied ? "ok" : "copy"} />
            {copied ? "Copied" : "Copy"}
          </button>
        </header>
        <ErrorNotice error={noClipboard ? "Clipboard unavailable" : null} />
        <table className="table dense order-notes">
          <tbody>
            {lines.map(({ label, value, short, source }) => (
              <tr key={`${label} ${value}`} title={linesOf(short && value, `From ${source}`)}>
                <th scope="row">{label}</th>
                <td>{short ?? value}</td>
              </tr>
            ))}
          </tbody>
        </table>
      </section>
      {confirm.length > 0 && (
        <Ruled label="To confirm">
          {confirm.map(({ label, short, value }) => (
            <Point key={`${label} ${value}`} severity="info" title={value}>
              {joined([label, short], " · ")}
            </Point>
          ))}
        </Ruled>
      )}
      {missing.length > 0 && (
        <Ruled label="Before ordering">
          {missing.map(({ text, short, severity = "warning" }) => (
            <Point key={text} severity={severity} title={short && text}>
              {short ?? text}
            </Point>
          ))}
        </Ruled>
      )}
    </>
  );
}
