// What EM analysis found for a feed or an antenna, and what it proposes. These views only read.

import type { ApplySource } from "@gavrovesk/protocol/events";
import { lineSize } from "@gavrovesk/protocol/impedance";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import type { PlotSpec, PolarSpec, SmithSpec } from "@gavrovesk/protocol/plot";
import { antennaStatus, feedStatus } from "@gavrovesk/protocol/sim";
import type {
  AntennaPlots,
  AntennaResult,
  FeedResult,
  MatchResult,
  Served,
  TuneResult,
} from "@gavrovesk/protocol/wire/em";
import { Notice, useKeyedState } from "../../kit.js";
import { fixedOrDash, formatQuantity } from "../../lib/numbers.js";
import {
  antennaFigures,
  antennaLevel,
  feedVerdict,
  feedWarnings,
  firstChoice,
  levelText,
  matchFigures,
  matchSource,
  meshFigures,
  referenceFigure,
  tunedAlone,
  tuneFigures,
  tuneSolves,
  tuneText,
  tuneTone,
  VERDICT_TONES,
} from "../../lib/rf/figures.js";
import { PlotOf, PolarOf, type SharedCursor, SmithOf } from "../../plots.js";
import { FiguresTable } from "../FiguresTable.js";
import { NumberTable } from "../NumberTable.js";
import { ApplyBar } from "./bars.js";
import {
  EmModelDetails,
  MatchNetwork,
  MatchPlots,
  MatchSolutions,
  SolutionState,
  StackLine,
  TouchstoneLink,
  Verdict,
} from "./pieces.js";

/**
 * One height in pixels for the S11 plots of the line, antenna and tune views. The Smith and polar
 * charts take their own size where they are drawn.
 */
const PLOT_HEIGHT = 170;

/**
 * Props that the line view and the antenna view share. Both pull out the fields named here and
 * pass whatever is left, the shared cursor, on to their plots, so a field added here must also be
 * pulled out there or it ends up among the plot's props.
 */
interface CheckProps<Result> extends SharedCursor {
  r: Served<Result>;
  plot: PlotSpec | null;
  stale: boolean;
  onError(error: unknown): void;
}

/**
 * Props that the tune view and the match view share. Each view builds the source itself from its
 * result and hands it, with apply, to ApplyBar, so neither one writes anything on its own.
 */
interface ProposalProps extends SharedCursor {
  plots: AntennaPlots;
  stale: boolean;
  /** Writes what is proposed into the design; fails with the reason. */
  apply(source: ApplySource): Promise<void>;
}

/**
 * A look of false or an empty string becomes undefined, so the span gets no class at all. Callers
 * can therefore pass a plain condition such as finer && "accent".
 */
const marked = (text: string, look: string | false) => <span className={look || undefined}>{text}</span>;

/**
 * The threshold for the warning look lies in feedStatus, which keeps the table cells in step with
 * whatever else judges a feed by it.
 */
const s11Text = (s11: number) => marked(`${fixedOrDash(s11, 1)} dB`, feedStatus(s11) === "warning" && "warn");

/**
 * The ends of the line and its verdict come first, then plots, then tables. The cursor goes to
 * both the S11 plot and the Smith chart. A verdict may be absent: then the heading shows just the
 * ends, with no tone.
 */
export function LineEmResult(props: CheckProps<FeedResult> & { smith: SmithSpec | null }) {
  const { r, plot, smith, stale, onError, ...cursor } = props;
  const verdict = feedVerdict(r);
  // Takes null as well, because a section's z3d can be null while another section has one.
  const ohms = (z: number | null) => `${fixedOrDash(z, 1)} Ω`;
  // Decides the heading for the whole table, while each row adds its own built cell. The columns
  // line up as long as built is set on all bands or on none: five cells with it (band, as built,
  // modeled, S21, mismatch), four without.
  const isBuilt = r.bands.some(({ built }) => built !== undefined);
  // One section with a 3D value is enough to open the 3D column. The rows test this same flag, not
  // their own value, so a section without one still fills its cell.
  const in3d = r.sections.some(({ z3d }) => z3d !== null);
  return (
    <>
      <Verdict tone={verdict?.tone} stale={stale} title={feedWarnings(r).join("\n")}>
        {r.ends.join(" → ")}
        {verdict && ` · ${verdict.text}`}
      </Verdict>
      {plot && <PlotOf spec={plot} height={PLOT_HEIGHT} {...cursor} />}
      {smith && <SmithOf spec={smith} size={220} title={`Smith chart of ${unescapeNet(r.net)}`} {...cursor} />}
      <NumberTable
        head={["Band", ...(isBuilt ? ["As built", "Modeled"] : ["S11"]), "S21", "Mismatch"]}
        rows={r.bands.map(({ name, s11, built, s21, mismatch }) => [
          name,
          ...(built === undefined ? [] : [s11Text(built)]),
          s11Text(s11),
          `${fixedOrDash(s21)} dB`,
          `${fixedOrDash(mismatch)} dB`,
        ])}
      />
      <FiguresTable figures={meshFigures(r)} />
      <StackLine stack={r.stack} />
      {r.sections.length > 0 && (
        <NumberTable
          head={["Line", "As built", "Modeled", ...(in3d ? ["3D"] : [])]}
          rows={r.sections.map((section) => [
            lineSize(section),
            ...[section.z2d, section.z2dModel, ...(in3d ? [section.z3d] : [])].map(ohms),
          ])}
        />
      )}
      <TouchstoneLink url={r.touchstoneUrl} path={r.touchstone} onError={onError} />
      <EmModelDetails r={r} />
    </>
  );
}

/**
 * With a match in the design, the reference figure comes first and a label then marks the figures
 * below as those of the antenna alone. A stale result keeps its text but loses its tone. The polar
 * chart gets no cursor, unlike the plot.
 */
export function AntennaEmResult(props: CheckProps<AntennaResult> & { polar: PolarSpec | null }) {
  const { r, plot, polar, stale, onError, ...cursor } = props;
  return (
    <>
      <Verdict tone={!stale && VERDICT_TONES[r.status]} stale={stale}>
        {r.band.name} · {antennaLevel(r, levelText)}
      </Verdict>
      {plot && <PlotOf spec={plot} height={PLOT_HEIGHT} {...cursor} />}
      {r.matched && <FiguresTable figures={[referenceFigure(r.matched.at, r.matched.reference)]} />}
      {r.matched && <span className="label">Antenna alone</span>}
      <FiguresTable figures={antennaFigures(r)} />
      {polar && <PolarOf spec={polar} size={240} title={`Pattern of ${r.antenna}`} />}
      <StackLine stack={r.stack} />
      <TouchstoneLink url={r.touchstoneUrl} path={r.touchstone} onError={onError} />
      <EmModelDetails r={r} />
    </>
  );
}

export function TuneResultView({ r, stale, plots, apply, ...cursor }: ProposalProps & { r: TuneResult }) {
  // The unit belongs to the resonance column: it goes into the heading, and the rows carry bare
  // values. Both come from one call so that they agree.
  const { unit, rows } = tuneSolves(r);
  // Null when there is no operation to apply or the result is stale, so an outdated tune is never
  // handed to ApplyBar. The const assertion keeps kind as the literal "tune", which the source
  // type needs.
  const source = r.op && !stale ? ({ kind: "tune", id: r.antenna } as const) : null;
  // The notice describes the present design, so it is left out once the result is stale.
  const alone = stale ? null : tunedAlone(r);
  return (
    <>
      <ApplyBar name={`apply tune to ${r.antenna}`} source={source} apply={apply}>
        <Verdict tone={!stale && tuneTone(r)} stale={stale}>
          {tuneText(r)}
          {r.proposal && ` · ${formatQuantity(r.proposal.resonance, "Hz")}`}
        </Verdict>
      </ApplyBar>
      {alone && <Notice tone="warn" text={alone} />}
      {plots.s11 && <PlotOf spec={plots.s11} height={PLOT_HEIGHT} {...cursor} />}
      <FiguresTable figures={tuneFigures(r)} />
      {rows.length > 0 && (
        <NumberTable
          head={["Solve", "mm", unit, "dB"]}
          rows={rows.map(({ name, finer, by, resonance, band, edge }) => [
            marked(name, finer && "accent"),
            by,
            marked(resonance, edge && "warn"),
            band,
          ])}
        />
      )}
    </>
  );
}

export function MatchResultView({ m, stale, plots, apply, ...cursor }: ProposalProps & { m: MatchResult }) {
  // The choice is an index into m.solutions and means nothing in another result, hence the key
  // m.at. It starts at firstChoice, which may be null.
  const [choice, setChoice] = useKeyedState<number | null>(m.at, firstChoice(m));
  // A null choice must not be used as an index, so it gives undefined. From there level is
  // undefined too, the tone falls to "warning" and the text reads "No solution".
  const chosen = choice === null ? undefined : m.solutions[choice];
  const level = chosen?.after.worst;
  // A stale match yields no source, whichever solution is chosen. The solutions and plots below
  // can still be looked through.
  const written = stale ? null : matchSource(m, choice);
  // Stays null when nothing can be written. Otherwise the fields from matchSource are joined by
  // the kind that tells a match from a tune.
  const source = written && ({ kind: "match", ...written } as const);
  return (
    <>
      <ApplyBar
        name={`apply match ${choice} to ${m.antenna}`}
        source={source}
        why={chosen?.swaps && "Replace the parts first, then match again"}
        apply={apply}
      >
        <Verdict tone={!stale && VERDICT_TONES[level === undefined ? "warning" : antennaStatus(level)]} stale={stale}>
          {level === undefined ? "No solution" : `S11 ${levelText(level)}`}
        </Verdict>
        {!stale && <SolutionState m={m} choice={choice} />}
      </ApplyBar>
      <MatchNetwork m={m} />
      <FiguresTable figures={matchFigures(m)} />
      <MatchSolutions m={m} choice={choice} onChoose={setChoice} />
      <MatchPlots plots={plots} choice={choice} antenna={m.antenna} {...cursor} />
    </>
  );
}
