// The notices above the Brief: the state of its files, a conflict, and a past revision.

import { briefUnreadableText, NEWER_FORMAT } from "@gavrovesk/protocol/brief";
import type { BriefCard, ById, DocLogEntry, ThreadState } from "@gavrovesk/protocol/state";
import { labelled } from "@gavrovesk/protocol/text";
import type { BriefReading } from "@gavrovesk/protocol/wire/brief";
import { useState } from "react";
import { Notice } from "../../kit.js";
import { authorText, revisionSourceText } from "../../lib/history.js";
import { dayTimeText, onClock } from "../../lib/time.js";
import type { BriefDocument, HeldConflict } from "./document.js";
import { RowButton } from "./items.js";
import { theirsIn } from "./words.js";

export interface BriefBannersProps {
  read: BriefReading;
  /**
   * Null or undefined simply means no notices about outside changes.
   */
  card: BriefCard | null | undefined;
  /**
   * A commit names the version to go back to; null asks for the last valid or recorded one, when
   * the file is broken or gone.
   */
  onRestore(commit: string | null): void;
  onImport(): void;
}

/**
 * The four notices are independent and can stand together. Those for an invalid or missing file
 * have no Dismiss, as they hold for as long as the read reports them.
 */
export function BriefBanners({ read: { invalid, missing }, card, onRestore, onImport }: BriefBannersProps) {
  // Lives in the component alone, so a dismissed notice can return after a remount.
  const [dismissed, setDismissed] = useState<readonly string[]>([]);
  const { outside, mdEdited } = card ?? {};
  // The time is part of the key, so a dismissal covers one event only: after `outside:5` is
  // dismissed, a change at 9 has the key `outside:9` and is shown. Without a change the key ends
  // in "undefined", which does no harm because the notice is then not drawn.
  const [outsideKey, mdKey] = [`outside:${outside?.at}`, `md:${mdEdited?.at}`];
  const dismiss = (key: string) => <RowButton label="Dismiss" onClick={() => setDismissed([...dismissed, key])} />;
  // A file in a newer format gets no restore button, unlike a broken one, and is announced as
  // read-only.
  const newer = invalid?.error === NEWER_FORMAT;
  return (
    <>
      {invalid && (
        <Notice
          tone="error"
          text={newer ? "Read-only · newer format" : "brief.json invalid"}
          title={briefUnreadableText(invalid)}
        >
          {!newer && <RowButton label="Restore last valid" solid onClick={() => onRestore(null)} />}
        </Notice>
      )}
      {missing && (
        <Notice tone="warn" text="brief.json missing">
          <RowButton label="Restore" solid title="The last recorded version is shown" onClick={() => onRestore(null)} />
        </Notice>
      )}
      {outside && !dismissed.includes(outsideKey) && (
        <Notice tone="warn" text="Changed outside Gavro Vesk">
          <RowButton label="Undo" solid onClick={() => onRestore(outside.before)} />
          {dismiss(outsideKey)}
        </Notice>
      )}
      {mdEdited && !dismissed.includes(mdKey) && (
        <Notice tone="warn" text="brief.md edited outside">
          <RowButton label="Import as notes" solid title="Regenerated on next change" onClick={onImport} />
          {dismiss(mdKey)}
        </Notice>
      )}
    </>
  );
}

/**
 * Asks about the edit that `api` holds. Each read refreshes the held conflicts, so the text
 * follows what the other side has become since.
 */
export function BriefConflict(props: { held: HeldConflict; api: BriefDocument; threads: ById<ThreadState> }) {
  const { held, api, threads } = props;
  const text = held.conflicts.map(({ id, by, current }, at) => {
    // A summary operation is matched by the fixed word "summary", the others by their own id. `op`
    // is undefined if none fits, and is passed on as such.
    const op = held.ops.find((op) => (op.op === "summary" ? "summary" : op.id) === id);
    return (
      <span key={id} title={authorText(by, threads)}>
        {at > 0 && " · "}
        {id === "summary" ? "Summary" : id} changed elsewhere{labelled(": ", theirsIn(current, held.was, op))}
      </span>
    );
  });
  // "Use theirs" gives the edit up and reads the Brief again. "Keep mine" sends it once more,
  // based on the revisions in the conflicts, and may itself meet a new conflict.
  return (
    <Notice tone="warn" alert text={text}>
      <RowButton label="Use theirs" solid onClick={() => api.takeTheirs()} />
      <button type="button" className="button primary sm" onClick={() => api.keepMine()}>
        Keep mine
      </button>
    </Notice>
  );
}

export interface RevisionNoticeProps {
  entry: DocLogEntry;
  threads: ById<ThreadState>;
  /**
   * Null leaves out the Restore button; Close is there in either case.
   */
  onRestore: (() => void) | null;
  onClose(): void;
}

export function RevisionNotice({ entry, threads, onRestore, onClose }: RevisionNoticeProps) {
  return (
    <Notice
      tone="info"
      c="history"
      text={`Rev ${entry.rev} · ${dayTimeText(onClock(entry.at))} · ${revisionSourceText(entry, threads)}`}
    >
      {onRestore && <RowButton label="Restore" solid onClick={onRestore} />}
      <RowButton label="Close" onClick={onClose} />
    </Notice>
  );
}
