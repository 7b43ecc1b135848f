// The cards of a bench's run, a thermal solve and an EM check.

import { ownPoint, partsWithoutModel, pointsOf, runOutcome } from "@gavrovesk/protocol/sim/outcome";
import { celsius, hottestFirst, junctionText, thermalTone, thermalVerdict } from "@gavrovesk/protocol/thermal";
import type { SimRunSummary } from "@gavrovesk/protocol/wire/sim";
import type { ReactNode } from "react";
import { CardLine } from "../../kit.js";
import { measuresTable, RUN_TONES, shortCheckText } from "../../lib/sim/runs.js";
import { linesOf } from "../../lib/text.js";
import type { ChatActions } from "../../shell/actions.js";
import type { CardProps } from "../cards.js";
import { CardButton } from "./CardButton.js";

/**
 * Keeps the row itself to the verdict and gathers the rest in the tooltip: the error of a failed
 * run or the measures of one that ran, then failed checks, doubts and parts without a model. The
 * run goes on to SetupCard, so that Open shows this run and not just its bench.
 */
export function SimCard({ item: { benchId, benchName, run }, actions }: CardProps<"sim">) {
  const { status, verdict } = runOutcome(run);
  const unmodelled = partsWithoutModel(run);
  const title = linesOf(
    !run.ok && run.error,
    ...(run.ok ? measuresTable(run).rows : []).map(
      ({ id, cells }) => `${id}: ${cells.map(({ text }) => text).join(" · ")}`,
    ),
    ...pointsOf(run).flatMap(({ value, checks }) =>
      checks.map(({ id, pass, text }) => pass === false && `${id}${value ? ` @${value}` : ""} ✕ ${text}`),
    ),
    ...(run.doubts ?? []),
    unmodelled.length > 0 && `No model: ${unmodelled.join(", ")}`,
  );
  // The swept note reads `run.sweep!`, so it depends on ownPoint finding a point only in a run
  // that has a sweep.
  return (
    <SetupCard tag="Simulation" id={benchId} name={benchName} run={run} title={title} actions={actions}>
      <span className={RUN_TONES[status]}>{shortCheckText(verdict!)}</span>
      {ownPoint(run) && <span className="faint"> · {run.sweep!.target} swept</span>}
    </SetupCard>
  );
}

export function ThermalCard({ item, actions }: CardProps<"thermal">) {
  const { caseId, caseName, result, error } = item.run;
  // Sorting comes before the cut, so the five kept are the hottest. Without a result the list is
  // empty, and the error is all the tooltip can hold.
  const hottest = hottestFirst(result?.parts ?? []).slice(0, 5);
  const title = linesOf(
    error,
    ...hottest.map(
      (part) => `${part.ref}: board ${celsius(part.max)}, 1 mm out ${celsius(part.edge)} · Tj ${junctionText(part)}`,
    ),
  );
  // The presence of a result, not the absence of an error, decides between the verdict and
  // "Failed".
  return (
    <SetupCard tag="Thermal" id={caseId} name={caseName} title={title} actions={actions}>
      <span className={result ? RUN_TONES[thermalTone(result)] : "error"}>
        {result ? thermalVerdict(result) : "Failed"}
      </span>
    </SetupCard>
  );
}

/**
 * The tones sit one step above the words: a note is shown as a warning, and a warning as an error.
 */
const RF_TONES = { ok: "ok", note: "warn", warning: "error" } as const;

export function RfCard({ item: { setupId, card }, actions }: CardProps<"rf">) {
  const title = linesOf(...card.figures.map(({ label, value }) => `${label}: ${value}`));
  return (
    <SetupCard tag="RF" id={setupId} name={card.subject} title={title} actions={actions}>
      <span className={`status ${RF_TONES[card.status]}`}>
        <span className="dot" />
        {card.verdict}
      </span>
    </SetupCard>
  );
}

interface SetupCardProps {
  tag: string;
  id: string | null;
  name: string;
  /** A bench's, to be opened with it. */
  run?: SimRunSummary;
  title: string;
  actions: ChatActions;
  /** The outcome. */
  children: ReactNode;
}

function SetupCard({ tag, id, name, run, title, actions, children }: SetupCardProps) {
  // A null id leaves its span empty, while Open still hands that null on.
  const what = (
    <>
      <span className="mono faint">{id}</span> {name} · {children}
    </>
  );
  return (
    <div className="card">
      <CardLine whole tag={tag} what={what} title={title}>
        <CardButton onClick={() => actions.drafts.sim.open(id, run)}>Open</CardButton>
      </CardLine>
    </div>
  );
}
