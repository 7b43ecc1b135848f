// A datasheet that the hub keeps, a page at a time.

import { useEffect, useRef, useState } from "react";
import { authFetch, gavroveskDesktop, useAsk } from "../client.js";
import { Dialog, ErrorNotice, Icon, IconButton, Spinner, useAttempt, useOnChange, useStable } from "../kit.js";
import "./parts.css";

/** How long the new window has to load the PDF. */
const LINK_MS = 60_000;

/**
 * Three page values work together: `wanted` is what was asked for, `shown` the last answer that
 * came, and `page` the number that the head, the buttons and the PDF link use.
 */
export function DatasheetViewer({ id, page: first, onClose }: { id: string; page: number; onClose(): void }) {
  const [wanted, setWanted] = useState(Math.max(1, first));
  const asked = useAsk("datasheet.page", { id, page: wanted });
  // The last page stays while the next is drawn.
  const [shown, setShown] = useState(asked.answer);
  // Set while rendering, so React renders again at once with the new answer; the comparison ends
  // that, as the two are then the same.
  if (asked.answer && asked.answer !== shown) setShown(asked.answer);
  const body = useRef<HTMLDivElement>(null);
  useOnChange(shown?.page, () => body.current?.scrollTo(0, 0));
  const opening = useAttempt();
  const pages = shown?.pages ?? 0;
  // A request past the end counts as the last page: with 12 wanted of 9, `page` is 9, and one step
  // back asks for 8.
  const page = pages ? Math.min(wanted, pages) : wanted;

  const turn = useStable((by: number) => {
    // The arrow keys don't pass through the disabled buttons, so the bounds are checked here too.
    // Before the first answer `pages` is 0, which bars going forward but not back.
    if (page + by < 1 || (by > 0 && page >= pages)) return;
    opening.setFailure(null);
    setWanted(page + by);
  });
  useEffect(() => {
    const onKey = ({ key }: KeyboardEvent) => (key === "ArrowLeft" ? turn(-1) : key === "ArrowRight" && turn(1));
    // Captured, since the dialog keeps the arrows to itself.
    addEventListener("keydown", onKey, true);
    // Removal must name the capture phase as well, or the listener would stay.
    return () => removeEventListener("keydown", onKey, true);
  }, [turn]);

  const head = (
    <>
      <span className="small faint">{pages > 0 && `p. ${page} of ${pages}`}</span>
      <span className="end">
        {asked.loading && <Spinner />}
        <IconButton label="Previous page" data-repeats disabled={page <= 1} onClick={() => turn(-1)}>
          <Icon c="back" size={14} />
        </IconButton>
        <IconButton label="Next page" data-repeats disabled={page >= pages} onClick={() => turn(1)}>
          <Icon c="chevron" size={14} />
        </IconButton>
        {!gavroveskDesktop && (
          <button type="button" className="button ghost" onClick={() => opening.run(() => openPdf(id, page))}>
            Open PDF <Icon c="web" />
          </button>
        )}
      </span>
    </>
  );
  // Any error takes the place of the page image, a failed opening of the PDF before a failed page.
  const error = opening.error ?? asked.error ?? (shown && !shown.png ? "No page image" : null);
  return (
    <Dialog
      className="datasheet"
      label="Datasheet"
      title={shown?.title || `Datasheet ${id}`}
      head={head}
      width={960}
      onClose={onClose}
    >
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a keyboard must be able to scroll it */}
      <div ref={body} className="stack" tabIndex={0}>
        <ErrorNotice error={error} />
        {!error && shown && <img src={`data:image/png;base64,${shown.png}`} alt={`Page ${shown.page}`} />}
      </div>
    </Dialog>
  );
}

async function openPdf(id: string, page: number): Promise<void> {
  const answer = await authFetch(`/api/datasheet?id=${encodeURIComponent(id)}`);
  // The answer's body becomes the error's message, for the caller's `opening` to show.
  if (!answer.ok) throw new Error(await answer.text());
  const link = URL.createObjectURL(await answer.blob());
  open(`${link}#page=${page}`, "_blank", "noopener");
  // The blob stays in memory until its URL is revoked.
  setTimeout(() => URL.revokeObjectURL(link), LINK_MS);
}
