// What the views of EM results are put together from.

import { MATCH_RANK_WHY, PART_SPREAD_WHY } from "@gavrovesk/protocol/sim";
import {
  type AntennaPlots,
  type AntennaResult,
  type EmStackUsed,
  type FeedResult,
  isFitted,
  type MatchResult,
} from "@gavrovesk/protocol/wire/em";
import type { ReactNode } from "react";
import { downloadFile } from "../../client.js";
import { Collapsed, classes, Icon, useLayerLabel } from "../../kit.js";
import { secondsText } from "../../lib/numbers.js";
import { matchRows, replaceText, stackBadges, type VerdictTone } from "../../lib/rf/figures.js";
import { PlotOf, type SharedCursor, SmithOf } from "../../plots.js";
import { NumberTable } from "../NumberTable.js";

/**
 * Supplies the small parts that views of EM results are built from: verdicts, badges, the stack,
 * the mesh table, a download button, and the list and plots of matching solutions. The matching
 * parts share one choice, an index into m.solutions or null, which the parent holds:
 * MatchSolutions reports a click, and SolutionState and MatchPlots show what belongs to that
 * index.
 */
export function Verdict(props: {
  tone: VerdictTone | false | undefined;
  stale: boolean;
  title?: string;
  children: ReactNode;
}) {
  return (
    <div className="wrap">
      <strong className={props.tone || undefined} title={props.title}>
        {props.children}
      </strong>
      <StaleBadge stale={props.stale} />
    </div>
  );
}

export const StaleBadge = ({ stale }: { stale: boolean | undefined }) =>
  stale && <span className="badge warn">Stale</span>;

/**
 * A ply whose value was assumed gets the warning colour and the tooltip "Default", which tells it
 * apart from one that was given.
 */
export function StackLine({ stack }: { stack: EmStackUsed }) {
  const layerLabel = useLayerLabel();
  return (
    <div className="wrap">
      {stackBadges(stack, layerLabel).map(({ text, assumed }, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two plies may read the same
        <span key={at} className={classes("badge", assumed && "warn")} title={assumed ? "Default" : undefined}>
          {text}
        </span>
      ))}
    </div>
  );
}

/**
 * Renders nothing without a url. The path is just the tooltip, and a download that fails goes to
 * onError, since the click handler has nowhere else to report it.
 */
export function TouchstoneLink({
  url,
  path,
  onError,
}: {
  url: string | null;
  path: string | null;
  onError(error: unknown): void;
}) {
  if (!url) return null;
  return (
    <div>
      <button
        type="button"
        className="button sm"
        title={path ?? undefined}
        onClick={() => downloadFile(url).catch(onError)}
      >
        <Icon c="download" />
        Touchstone
      </button>
    </div>
  );
}

/**
 * Rows are named by position, the first "Coarser" and later ones "Finer", so meshes must come
 * coarsest first. What the model left out is listed in the tooltip, from leftOut or, where that is
 * absent, from left.
 */
export function EmModelDetails({ r }: { r: FeedResult | AntennaResult }) {
  const leftOut = r.leftOut ?? r.left;
  return (
    <Collapsed label="Model" title={leftOut.length > 0 ? `Left out: ${leftOut.join(" · ")}` : undefined}>
      <NumberTable
        head={["Mesh", "Tets", "Signal", "Time", "Memory"]}
        rows={r.meshes.map(({ tets, signal, seconds, peakGb }, at) => [
          at === 0 ? "Coarser" : "Finer",
          tets.toLocaleString("en"),
          `${signal} mm`,
          secondsText(seconds),
          `${peakGb} GB`,
        ])}
      />
      <p className="small faint">
        EMerge {r.stats.emerge} · {secondsText(r.stats.seconds)} · {r.ohms} Ω
      </p>
    </Collapsed>
  );
}

/**
 * The tooltip reads "not fitted" for a slot marked dnp, whatever its value, and a dash for a
 * fitted slot with an empty value.
 */
export function MatchNetwork({ m }: { m: MatchResult }) {
  return (
    <div className="wrap">
      <span className="label">Network</span>
      {m.network.slots.map(({ ref, topology, kind, dnp, value }) => (
        <span key={ref} className="badge" title={`${ref} · ${topology} ${kind} · ${dnp ? "not fitted" : value || "—"}`}>
          {ref}
        </span>
      ))}
    </div>
  );
}

/** Why a solution has nothing to apply. */
export function SolutionState({ m, choice }: { m: MatchResult; choice: number | null }) {
  // Compared with null because 0 is a valid choice, the first solution. An index past the end
  // gives undefined and shows nothing.
  const chosen = choice === null ? undefined : m.solutions[choice];
  if (!chosen) return null;
  if (isFitted(chosen)) {
    // The first solution counts as the best, so if it is the fitted one there is nothing to
    // change; a fitted one further down is just marked as such.
    const isBest = choice === 0;
    return (
      <span className="badge ok" title={isBest ? "No other parts are worth a change" : undefined}>
        {isBest ? "Keep as fitted" : "Fitted"}
      </span>
    );
  }
  const replace = replaceText(chosen);
  return (
    replace && (
      <span
        className="small warn"
        title="These parts become ones of another kind: replace them, then match again. Their references stay until they are changed in KiCad"
      >
        Replace {replace}
      </span>
    )
  );
}

/**
 * Hands back the position of the clicked row as the choice, so matchRows must keep the order and
 * length of m.solutions. Form and values together are the key of a row and must differ between
 * rows.
 */
export function MatchSolutions({
  m,
  choice,
  onChoose,
}: {
  m: MatchResult;
  choice: number | null;
  onChoose(at: number): void;
}) {
  if (m.solutions.length === 0) return <p className="faint">No solution</p>;
  return (
    <div className="list" role="listbox" aria-label="Solutions">
      {matchRows(m).map(({ form, power, db, bw, values, parts }, at) => (
        <button
          key={`${form} ${values}`}
          type="button"
          role="option"
          className="item solution"
          aria-selected={at === choice}
          onClick={() => onChoose(at)}
        >
          <span className="cut">{form}</span>
          <span title={`Least power that reaches the antenna. ${MATCH_RANK_WHY}`}>{power}</span>
          <span title={`Worst S11 in the band, and the same ${PART_SPREAD_WHY}`}>{db}</span>
          <span className="muted">{bw}</span>
          <span className="small">{values}</span>
          <span className="small muted">{parts}</span>
        </button>
      ))}
    </div>
  );
}

export function MatchPlots(props: { plots: AntennaPlots; choice: number | null; antenna: string } & SharedCursor) {
  const { plots, choice, antenna, ...cursor } = props;
  // plots.match is read with the same index as the solutions and must run parallel to them. With
  // no choice this is false, and nothing is drawn.
  const chosen = choice !== null && plots.match[choice];
  return (
    chosen && (
      <>
        <SmithOf spec={chosen.smith} size={220} title={`Smith chart of ${antenna}`} {...cursor} />
        <PlotOf spec={chosen.s11} height={130} {...cursor} />
      </>
    )
  );
}
