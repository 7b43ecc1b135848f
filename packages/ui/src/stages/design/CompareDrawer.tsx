// The list of what a comparison found. A new board may have tens of thousands of rows, so only those in view exist.

import { type ReactNode, useLayoutEffect, useMemo, useRef, useState } from "react";
import { Loading, Notice } from "../../kit.js";
import { changeColor } from "../../lib/marks.js";
import type { Comparison } from "./file-items.js";
import type { ChangeRow } from "./items.js";

export interface CompareDrawerProps {
  title: ReactNode;
  /** Null until the first result has come. */
  comparison: Comparison | null;
  /** The heading of what others did. */
  theirs: string | undefined;
  focus: number | null;
  onFocus(row: number): void;
}

/** The theme's readable forms of the marks' colours. */
const TONES = [
  ["changed", "warn"],
  ["added", "ok"],
  ["removed", "error"],
] as const;

export function CompareDrawer({ title, comparison, theirs, focus, onFocus }: CompareDrawerProps) {
  const rows = comparison && "rows" in comparison ? comparison.rows : null;
  const counts = useMemo(() => {
    const own = rows?.filter((row) => !row.theirs);
    return TONES.map(([type, tone]) => ({ type, tone, count: own?.filter((row) => row.type === type).length }));
  }, [rows]);
  return (
    <>
      <div className="compare-head wrap on-picture">
        {title}
        <div className="row small">
          {counts.map(({ type, tone, count }) =>
            count ? <span key={type} className={tone}>{`${count} ${type}`}</span> : null,
          )}
        </div>
      </div>
      {!comparison && <Loading text="Comparing…" />}
      {comparison && "failure" in comparison && <Notice tone="error" text="Can’t compare" title={comparison.failure} />}
      {rows?.length === 0 && <p className="group faint">No changes</p>}
      {rows && rows.length > 0 && <ChangeList rows={rows} theirs={theirs} focus={focus} onFocus={onFocus} />}
    </>
  );
}

/** Of an old value and the new one, the old is cut where there is no room for both. Several changes are cut at the end. */
function Detail({ text }: { text: string }) {
  const arrow = text.indexOf("→");
  if (arrow < 0 || arrow !== text.lastIndexOf("→")) return <span className="cut small">{text}</span>;
  return (
    <span className="small became">
      <span className="cut">{text.slice(0, arrow)}</span>
      <span className="cut">{text.slice(arrow)}</span>
    </span>
  );
}

/** In pixels. */
const ROW_HEIGHT = 36;
/** Rows beyond each edge, so that the keyboard and a quick scroll find some. */
const SPARE = 20;

function ChangeList({
  rows,
  theirs,
  focus,
  onFocus,
}: { rows: readonly ChangeRow[] } & Pick<CompareDrawerProps, "theirs" | "focus" | "onFocus">) {
  const list = useRef<HTMLDivElement>(null);
  const [top, setTop] = useState(0);
  const follow = () => setTop(Math.floor(list.current!.scrollTop / ROW_HEIGHT));
  // A shorter list scrolls back by itself.
  useLayoutEffect(follow);
  const lines = useMemo(() => {
    const places = [...rows.keys()];
    const heading = rows.findIndex((row) => row.theirs);
    return heading < 0 ? places : [...places.slice(0, heading), null, ...places.slice(heading)];
  }, [rows]);
  const first = Math.max(0, top - SPARE);
  const inView = lines.slice(first, top + Math.ceil(screen.height / ROW_HEIGHT) + SPARE);
  return (
    <div ref={list} className="changes scroll" onScroll={follow}>
      <div style={{ height: lines.length * ROW_HEIGHT, paddingTop: first * ROW_HEIGHT }}>
        {inView.map((row) => {
          if (row === null) {
            return (
              <h3 key="theirs" className="theirs cut" style={{ height: ROW_HEIGHT }} title={theirs}>
                {theirs}
              </h3>
            );
          }
          const { label, detail } = rows[row]!;
          return (
            <button
              key={row}
              type="button"
              className="item"
              style={{ height: ROW_HEIGHT }}
              title={`${label}\n${detail}`}
              aria-current={row === focus || undefined}
              onClick={() => onFocus(row)}
            >
              <span className="swatch" style={{ color: changeColor(rows[row]!) }} />
              <span className="cut">{label}</span>
              <Detail text={detail} />
            </button>
          );
        })}
      </div>
    </div>
  );
}
