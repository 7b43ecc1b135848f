// Searching the libraries while a text is typed, for the finder and for the replacement of a part.

import { messageOf } from "@gavrovesk/protocol/text";
import type { LibrarySearch } from "@gavrovesk/protocol/wire/library";
import { type ReactNode, useEffect, useState } from "react";
import { useClient } from "../client.js";
import { Icon, useKeyedState } from "../kit.js";

const PAUSE_MS = 180;
/** What a list grows to; the hub answers one more, which tells that it goes on. */
const MOST_HITS = 99;
/** While the index is being built, the same text finds more each time. */
const INDEXING_MS = 1500;

/** How much of each list shows, and how to see more of it. */
export interface Shown {
  most: number;
  onMore: (() => void) | null;
}

/**
 * The last answer stays until the next one comes, also through a failure. A blank text asks nothing. At first each list
 * shows `first` rows; `from` is how many to choose these from.
 */
export function useLibrarySearch(projectId: string, text: string, first: number, from = 0) {
  const client = useClient();
  const query = text.trim();
  const [most, setMost] = useKeyedState(query, first);
  const limit = Math.max(most + 1, from);
  const [last, setLast] = useState({ query: "", answer: null as LibrarySearch | null, error: null as string | null });
  useEffect(() => {
    if (!query) return;
    let current = true;
    const search = async () => {
      const news = await client.request("library.search", { projectId, query, limit }).then(
        (answer) => ({ answer, error: null }),
        (failure) => ({ error: messageOf(failure) }),
      );
      if (!current) return;
      setLast((last) => ({ ...last, ...news, query }));
      if ("answer" in news && news.answer.progress.state === "indexing") timer = setTimeout(search, INDEXING_MS);
    };
    let timer = setTimeout(search, PAUSE_MS);
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [client, projectId, query, limit]);
  return {
    answer: last.answer,
    error: query ? last.error : null,
    busy: query !== "" && query !== last.query,
    shown: { most, onMore: most < MOST_HITS ? () => setMost(MOST_HITS) : null } satisfies Shown,
  };
}

/** That nothing was found, and where: no supplier is asked. */
export function NothingFound({ text, places, answer }: { text: string; places: string; answer: LibrarySearch }) {
  return (
    <>
      <p className="faint">{text}</p>
      <p className="small faint">
        Searched: {places}
        {answer.progress.state === "indexing" && ", as far as indexed"}
      </p>
    </>
  );
}

/** Below a list that goes on. */
export function MoreHits({ count, shown: { most, onMore } }: { count: number; shown: Shown }) {
  if (count <= most) return null;
  if (!onMore) return <p className="small faint">The first {most}. Type more to narrow the search.</p>;
  return (
    <button type="button" className="button ghost sm" onClick={onMore}>
      More
    </button>
  );
}

interface HitListProps {
  title: string;
  earlier?: boolean;
  shown: Shown;
  children: ReactNode[];
}

/** Nothing without rows. */
export function HitList({ title, earlier, shown, children }: HitListProps) {
  if (children.length === 0) return null;
  return (
    <section className="hits" aria-label={title}>
      <h3 className="label row">
        {earlier && <Icon c="earlier" />}
        {title}
      </h3>
      <div className="list">{children.slice(0, shown.most)}</div>
      <MoreHits count={children.length} shown={shown} />
    </section>
  );
}

/** The button that picks a found thing: its name, and a line or two below it. */
export function HitButton({ name, onPick, children }: { name: string; onPick(): void; children: ReactNode }) {
  return (
    <button type="button" className="hit" onClick={() => onPick()}>
      <span className="mono">{name}</span>
      {children}
    </button>
  );
}
