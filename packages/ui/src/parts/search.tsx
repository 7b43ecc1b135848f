// Searching the libraries while a text is typed, for the finder and for the replacement of a part.

import { messageOf } from "@gavrovesk/protocol/text";
import type { LibrarySearch } from "@gavrovesk/protocol/wire/library";
import { type ReactNode, useEffect, useState } from "react";
import { useClient } from "../client.js";
import { Icon } from "../kit.js";

const PAUSE_MS = 180;
/** While the index is being built, the same text finds more each time. */
const INDEXING_MS = 1500;

/** The last answer stays until the next one comes, also through a failure. A blank text asks nothing. */
export function useLibrarySearch(projectId: string, text: string, limit: number) {
  const client = useClient();
  const query = text.trim();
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
  return { answer: last.answer, error: query ? last.error : null, busy: query !== "" && query !== last.query };
}

/** Nothing without rows. */
export function HitList({ title, earlier, children }: { title: string; earlier?: boolean; children: ReactNode[] }) {
  if (children.length === 0) return null;
  return (
    <section className="hits" aria-label={title}>
      <h3 className="label row">
        {earlier && <Icon c="earlier" />}
        {title}
      </h3>
      <div className="list">{children}</div>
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
