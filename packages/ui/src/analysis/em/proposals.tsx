// The RF tool's sections: what is proposed for an antenna, each with the button that writes it into the design.

import type { ApplySource } from "@gavrovesk/protocol/events";
import { type AntennaPlan, isFitted, type KeepoutProposal, type RfLatest } from "@gavrovesk/protocol/wire/em";
import { type ReactNode, useState } from "react";
import { Notice, useKeyedState } from "../../kit.js";
import { formatQuantity } from "../../lib/numbers.js";
import { dbText, matchFigures, matchSource, tunedAlone, tuneText, tuneTone } from "../../lib/rf/figures.js";
import { noArm, type RfTab } from "../../lib/rf/setups.js";
import { FiguresTable } from "../FiguresTable.js";
import { ApplyBar, RfBar, SimulateButton } from "./bars.js";
import { MatchNetwork, MatchPlots, MatchSolutions, SolutionState, StaleBadge } from "./pieces.js";

/**
 * Turns the plan and latest results of one antenna into sections for tuning, matching and keepout,
 * each with one possible write to the design. A section decides whether its proposal still holds
 * and builds a source from it; Proposal then offers either Apply or a way to run the analysis
 * again. A stale tune or match stays readable under a badge but yields no source.
 */
type Kind = ApplySource["kind"];

export interface SectionProps {
  /** The antenna's footprint or net. */
  name: string;
  plan: AntennaPlan | null;
  /** Null for an antenna without a setup. */
  latest: RfLatest | null;
  /** Fails with the reason. */
  apply(source: ApplySource): Promise<void>;
  simulate(tab: RfTab): void;
}

export function TuneSection(props: SectionProps) {
  const { latest, plan } = props;
  const kept = latest?.tune;
  // The noArm text replaces the section when no tune is kept and either latest blocks tuning for a
  // footprint or the plan has no arm. A null plan proves nothing about the arm, so it doesn't
  // count.
  if (!kept && (latest?.blocked.tune === "footprint" || (plan && !plan.arm)))
    return <p className="muted">{noArm(props.name)}</p>;
  const fresh = kept && !kept.stale ? kept.result : null;
  const alone = fresh && tunedAlone(fresh);
  return (
    <>
      <Proposal {...props} kind="tune" rerun={!fresh} source={fresh?.op && { id: fresh.antenna }}>
        <span className={fresh ? tuneTone(fresh) : "faint"}>{kept ? tuneText(kept.result) : "No proposal"}</span>
        {fresh?.proposal && <span className="muted">{formatQuantity(fresh.proposal.resonance, "Hz")}</span>}
        <StaleBadge stale={kept?.stale} />
      </Proposal>
      {alone && <Notice tone="warn" text={alone} />}
    </>
  );
}

export function MatchSection(props: SectionProps) {
  const { latest, name } = props;
  const kept = latest?.match;
  const best = kept?.result.solutions[0];
  // If the first solution is what is fitted already, it starts selected; otherwise none is until a
  // row is clicked. The state is keyed by the result's at, because an index into an earlier list
  // could point at a different solution.
  const [choice, setChoice] = useKeyedState<number | null>(kept?.result.at, best && isFitted(best) ? 0 : null);
  // Held here so that the Smith chart and the S11 plot move one cursor together.
  const [cursor, setCursor] = useState<number | null>(null);
  const fresh = kept && !kept.stale ? kept.result : null;
  const chosen = choice === null ? undefined : fresh?.solutions[choice];
  return (
    <>
      <Proposal {...props} kind="match" rerun={!fresh} source={fresh && matchSource(fresh, choice)}>
        {chosen && `S11 ${dbText(chosen.after.worst)}`}
        {fresh && <SolutionState m={fresh} choice={choice} />}
        {!kept && <span className="faint">No proposal</span>}
        <StaleBadge stale={kept?.stale} />
      </Proposal>
      {kept && (
        <>
          <MatchNetwork m={kept.result} />
          <FiguresTable figures={matchFigures(kept.result).map(({ label, value }) => ({ label, value }))} />
          <MatchSolutions m={kept.result} choice={choice} onChoose={setChoice} />
          <MatchPlots plots={latest.plots} choice={choice} antenna={name} cursor={cursor} onCursor={setCursor} />
        </>
      )}
    </>
  );
}

export function KeepoutSection(props: SectionProps) {
  // A keepout that exists already gets no source, which disables Apply while the "Added" badge
  // shows.
  const keepout = props.plan?.addKeepout;
  return (
    <Proposal {...props} kind="keepout" source={keepout && !keepout.exists ? { id: props.name } : null}>
      {keepout ? keepoutText(keepout) : props.plan && <span className="faint">No keepout</span>}
      {keepout?.exists && <span className="badge ok">Added</span>}
    </Proposal>
  );
}

/** By the areas that the board has in its place, where it has. */
const keepoutText = ({ name, others }: KeepoutProposal): string => (others ? others.join(", ") || "Keepout" : name);

interface ProposalProps extends SectionProps {
  kind: Kind;
  /** There is no proposal that still holds. */
  rerun?: boolean;
  /** What Apply writes, when it can. */
  source: Omit<ApplySource, "kind"> | null | undefined;
  children: ReactNode;
}

/**
 * Keepout has no tab to simulate in, so it goes to ApplyBar whatever its state; tune and match do
 * so while their proposal holds. A null source leaves the button disabled. The work name joins
 * kind and antenna, which tells the sections' writes apart.
 */
function Proposal({ name, kind, rerun, source, apply, simulate, children }: ProposalProps) {
  if (rerun && kind !== "keepout") {
    const end = <SimulateButton text="Run in Simulate" onClick={() => simulate(kind)} />;
    return <RfBar end={end}>{children}</RfBar>;
  }
  return (
    <ApplyBar source={source ? { kind, ...source } : null} name={`apply ${kind} to ${name}`} apply={apply}>
      {children}
    </ApplyBar>
  );
}
