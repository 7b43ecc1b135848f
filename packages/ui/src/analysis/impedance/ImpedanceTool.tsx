// The Impedance tab beside the board: its controlled lines as they are routed, and a calculator
// that follows the picked one.

import type { Box } from "@gavrovesk/protocol/box";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { joined, labelled, lowerFirst } from "@gavrovesk/protocol/text";
import type { BoardImpedance, ImpedanceReport, LineReport } from "@gavrovesk/protocol/wire/impedance";
import { useAsk } from "../../client.js";
import { useKept } from "../../desk.js";
import { classes, ErrorNotice, NetChip, Segmented, Spinner, useDesign, useLayerLabel, useOnChange } from "../../kit.js";
import { lineName } from "../../lib/design-index.js";
import { CALC_DEFAULTS, type CalcForm } from "../../lib/impedance/calculator.js";
import {
  calcNote,
  type IsWaived,
  isOffTarget,
  lineBox,
  lineFigures,
  lineFindingBadges,
  lineForNet,
  lineSeed,
  offLabel,
  openStatus,
  type TrackPlace,
  targetLabel,
  verdictLabel,
  verdictText,
  zRangeText,
} from "../../lib/impedance/lines.js";
import type { DesignViewState } from "../../lib/view-state.js";
import type { RfApi } from "../../shell/analysis.js";
import { FeedCheckBar, RfBar } from "../em/bars.js";
import { FiguresTable } from "../FiguresTable.js";
import { ImpedanceCalculator } from "./ImpedanceCalculator.js";

/**
 * The picked net and the pane belong to the parent. This view asks to change them through onNet
 * and onPane and gets them back as props.
 */
export interface ImpedanceToolProps {
  projectId: string;
  rf: RfApi;
  net: string | null;
  place: TrackPlace | null;
  /** How often the person has picked another line here. */
  picks: number;
  pane: DesignViewState["impPane"];
  boardVersion: string;
  /** Of all that the layout rules read: the plan says what is controlled, and to which impedance. */
  layoutVersion: string;
  isWaived: IsWaived;
  onPane(pane: DesignViewState["impPane"]): void;
  onNet(net: string): void;
  /** The nets to light on the board. */
  onLit(nets: readonly string[]): void;
  onFrame(box: Box): void;
  onOpenKicad?: (() => void) | undefined;
}

const PANES = [
  { value: "board", label: "Board", title: "Controlled nets and pairs as routed" },
  { value: "calc", label: "Calculator", title: "The picked line, or any line, on the board’s stackup" },
] as const;

/**
 * Maps each status to a CSS class. A measured line without a judgement gets no colour, and an
 * unrouted one is faint.
 */
const STATUS_TONES = { ok: "ok", measured: "", warning: "warn", error: "error", unrouted: "faint" } as const;

/**
 * Tells whether the form still follows the picked line. If typedAt is 3 and picks is 3, a change
 * of the line on the board leaves the typed form alone; once the person picks another line, picks
 * is 4 and the form is filled anew.
 */
interface Calculation {
  form: CalcForm;
  /** The picked line, while the form is as it was made from that. */
  line: string;
  /** The count of picks when the person last changed the form. */
  typedAt: number | null;
}

export function ImpedanceTool(props: ImpedanceToolProps) {
  // Two versions are in use: the stackup is asked for again when the board changes, the impedances
  // when anything that the layout rules read has changed.
  const { projectId, net, place, picks, pane, boardVersion, layoutVersion: version, onPane } = props;
  const board = useAsk("design.stackup", { projectId }, { version: boardVersion });
  const all = useAsk("impedance.board", { projectId }, { version });
  // The net is looked for among the controlled lines first. Only when that answer is there and
  // does not have it does the second question go out, for this net alone.
  const listed = lineForNet(all.answer, net);
  // A net that is in no controlled line is measured alone.
  const alone = useAsk("impedance.board", all.answer && net !== null && !listed && { projectId, nets: [net] }, {
    version,
  });
  // Must be the report that the shown line comes from, since its findings are matched against that
  // line below.
  const report = listed ? all.answer : alone.answer;
  // For a net outside the controlled lines this is the first line of its own report, or undefined
  // while that is on its way or when it has none.
  const shown = listed ?? alone.answer?.lines[0];

  // All nets of the line light up, so both halves of a pair do. Until a line is known the picked
  // net stands in for it, and with no net the list is empty and clears the light.
  const lit = shown?.line.nets ?? (net === null ? [] : [net]);
  // The list is a new array on each render, so its text is compared. The callback thus runs when
  // the nets change and not whenever this view renders.
  useOnChange(JSON.stringify(lit), () => props.onLit(lit));
  // The form values that describe the picked line as it is routed. Null until both the line and
  // the board's stackup are there.
  const own = shown && board.answer ? lineSeed(shown, board.answer.stackup.copper, place) : null;
  // Starts with an empty line, which equals no seed's text: that is either "null" or the JSON of
  // an object. The defaults are therefore never taken for the picked line.
  const [calculation, setCalculation] = useKept<Calculation>("impedance calculator", {
    form: CALC_DEFAULTS,
    line: "",
    typedAt: null,
  });
  const layerLabel = useLayerLabel();
  const line = JSON.stringify(own);
  // Puts the line's values over the defaults, so nothing typed earlier survives. Without a seed it
  // does nothing, and the form stays as it was.
  const calculate = () => own && setCalculation({ form: { ...CALC_DEFAULTS, ...own }, line, typedAt: null });
  // What the person has typed stays until they pick another line: agents change this one, and point at others.
  useOnChange(line, () => line !== calculation.line && calculation.typedAt !== picks && calculate());

  // Set only while the form is exactly what the picked line gave. Any edit stores an empty line,
  // which ends the match, and the note then says that the figure is not the line's own.
  const ownStackup = calculation.line === line ? board.answer?.stackup : undefined;
  // Either question may be the one that is out: the full list, or the single net after the list
  // did not have it.
  const measuring = !shown && (all.loading || alone.loading);
  // One of three: what the untouched form leaves out of the line, a warning that the form is not
  // the lit line, or false when nothing is lit. The calculator gets null for anything empty.
  const note =
    ownStackup && shown ? calcNote(shown, ownStackup, layerLabel, place) : lit.length > 0 && notOf(lit, measuring);

  // Relies on each line having at least one net; the first stands for the whole line, as
  // lineForNet finds it again from there. The view is framed only if the line has a box.
  const pick = (line: LineReport) => {
    props.onNet(line.line.nets[0]!);
    const box = lineBox(line);
    if (box) props.onFrame(box);
  };
  return (
    <div className={classes("scroll stack analysis", pane === "board" && "on-picture")}>
      <Segmented label="Impedance" options={PANES} value={pane} onChange={onPane} />
      {pane === "calc" && (
        <ImpedanceCalculator
          projectId={projectId}
          board={board}
          typed={calculation.form}
          note={note || null}
          setForm={(form) => setCalculation({ form, line: "", typedAt: picks })}
        />
      )}
      {pane === "board" && (
        <>
          <ErrorNotice error={all.error} />
          <ControlledLines
            report={all.answer}
            busy={all.loading}
            shown={shown}
            isWaived={props.isWaived}
            onPick={pick}
          />
          {shown && report && (
            <ControlledLineRow
              report={report}
              shown={shown}
              isWaived={props.isWaived}
              onCalc={
                own &&
                (() => {
                  // Called directly, so it refills the form even if the person had typed in it:
                  // the button asks for just that. It comes before the change of pane so that the
                  // calculator opens with the line's values.
                  calculate();
                  onPane("calc");
                })
              }
            />
          )}
          {shown && !shown.line.pair && net !== null && (
            <FeedCheckBar projectId={projectId} rf={props.rf} net={net} boardVersion={boardVersion} />
          )}
          {!shown && net !== null && (all.answer || all.loading) && (
            <p className="row faint">
              {measuring ? (
                <>
                  <Spinner /> Measuring…
                </>
              ) : (
                <>
                  <NetChip name={net} /> No copper
                </>
              )}
            </p>
          )}
        </>
      )}
    </div>
  );
}

/** The line is lit on the board, so the figure would be read as its own. */
function notOf(lit: readonly string[], measuring: boolean): string {
  // The two texts keep apart a figure that is about to be available and one that is known to
  // differ from the board.
  const line = lineName(lit);
  return measuring ? `Not ${line} yet: it is still being measured.` : `Not ${line} as it is on the board.`;
}

/**
 * Tooltip of the verdict badge for a line that is only reported, explaining why its target does
 * not count against it.
 */
const UNJUDGED = "Such a pair works at any impedance on its short way to the cable: the target is the cable’s";

interface ControlledLinesProps {
  report: BoardImpedance | null;
  busy: boolean;
  /**
   * Compared by identity with the lines of the report. A net that was measured alone comes from
   * another answer, so no entry is marked as current for it.
   */
  shown: LineReport | undefined;
  isWaived: IsWaived;
  onPick(line: LineReport): void;
}

/**
 * Each button is keyed by the line's label, so labels have to differ within a report. A null
 * report draws just the heading, while an empty one says "None".
 */
function ControlledLines({ report, busy, shown, isWaived, onPick }: ControlledLinesProps) {
  const { index } = useDesign();
  return (
    <>
      <header className="row">
        <h3 className="label">Controlled</h3>
        {report?.from === "proposal" && (
          <span className="badge" title="Targets Gavro Vesk inferred from the netlist">
            Inferred
          </span>
        )}
        {busy && <Spinner />}
      </header>
      {report?.lines.length === 0 && <p className="faint">None</p>}
      <div className="list">
        {report?.lines.map((one) => (
          <button
            key={one.line.label}
            type="button"
            className="item solution"
            title={joined(
              [one.line.nets.map(unescapeNet).join(" / "), verdictText(one, report.findings, isWaived)],
              "\n",
            )}
            aria-current={one === shown || undefined}
            onClick={() => onPick(one)}
          >
            <span className="cut">{lineName(one.line.nets, index)}</span>
            <span className={STATUS_TONES[openStatus(one, report.findings, isWaived)]}>{zRangeText(one)}</span>
            {one.line.target && (
              <span className="small muted">
                {targetLabel(one.line.target)}
                {labelled(" · ", lowerFirst(verdictLabel(one, report.findings, isWaived) ?? ""))}
              </span>
            )}
          </button>
        ))}
      </div>
    </>
  );
}

/**
 * Details of one line. Waived findings are left out of its status, but the badges at the end get
 * the full list together with isWaived, so that they can deal with waived ones themselves.
 */
function ControlledLineRow({
  report,
  shown,
  isWaived,
  onCalc,
}: {
  report: ImpedanceReport;
  shown: LineReport;
  isWaived: IsWaived;
  /**
   * Null when the line has no seed for the calculator. The button is then disabled and its tooltip
   * gives the reason.
   */
  onCalc: (() => void) | null;
}) {
  const { line } = shown;
  const status = openStatus(shown, report.findings, isWaived);
  // isOffTarget takes no isWaived, so the waived findings are removed beforehand. Otherwise a
  // waived deviation would still bring up the off-target badge.
  const open = report.findings.filter((finding) => !isWaived(finding));
  const layerLabel = useLayerLabel();
  // Without copper there is nothing to measure, so the impedance label, the "Not controlled" badge
  // and the table of figures are all left out.
  const routed = status !== "unrouted";
  // Only a line with a target is judged, here as in Review.
  const judged = line.target !== null;
  // Shown as a badge only for "ok" and "measured". A warning shows how far off the line is
  // instead, and only if an open finding says so; an error shows the bare word, with the reason in
  // the text below.
  const verdict = verdictLabel(shown, report.findings, isWaived);
  const why = verdictText(shown, report.findings, isWaived);
  const calculate = (
    <button
      type="button"
      className="button sm"
      title={onCalc ? "This line in the calculator" : "Not routed, or no plane: no cross-section to calculate"}
      disabled={!onCalc}
      onClick={() => onCalc?.()}
    >
      Calculate
    </button>
  );
  return (
    <section className="ruled">
      <RfBar end={calculate}>
        {line.nets.map((net) => (
          <NetChip key={net} name={net} />
        ))}
      </RfBar>
      <div className="wrap small muted">
        <span className={`figure-line ${judged ? STATUS_TONES[status] : ""}`}>{zRangeText(shown)}</span>
        {routed && <span>{line.pair ? "Zdiff" : "Z0"}</span>}
        {line.target && <span>target {targetLabel(line.target)}</span>}
        {!judged && routed && (
          <span className="badge" title="It has no impedance target, so nothing here is an error">
            Not controlled
          </span>
        )}
        {(status === "ok" || status === "measured") && verdict && (
          <span className={classes("badge", status === "ok" && "ok")} title={line.onlyReported && UNJUDGED}>
            {verdict}
          </span>
        )}
        {judged && status === "warning" && isOffTarget(open, line) && (
          <span className="badge warn">{offLabel(shown)}</span>
        )}
        {judged && status === "error" && <span className="badge error">Error</span>}
      </div>
      {why && <p className="small muted">{why}</p>}
      {routed && <FiguresTable figures={lineFigures(shown, report, layerLabel)} />}
      <div className="wrap">
        {lineFindingBadges(report.findings, line, isWaived).map(({ label, tone, details }) => (
          <span key={label} className={classes("badge", judged && tone)} title={details.join("\n")}>
            {label}
          </span>
        ))}
      </div>
    </section>
  );
}
