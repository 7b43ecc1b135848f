// What a bench puts on the circuit, and what its last run found.

import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { sheetLabels } from "@gavrovesk/protocol/kicad/sheets";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { NO_MODEL, NOT_POPULATED, NOT_SIMULATED } from "@gavrovesk/protocol/sim";
import type { Bench } from "@gavrovesk/protocol/sim/document";
import { judgedWith, partsLeftOut, pointsOf, reservations } from "@gavrovesk/protocol/sim/outcome";
import type { SetupOutcome, SimRunSummary } from "@gavrovesk/protocol/wire/sim";
import type { ReactNode } from "react";
import { NumberTable } from "../../../analysis/NumberTable.js";
import { useAsk } from "../../../client.js";
import { BriefChip, Collapsed, classes, ErrorNotice, Notice, RefChip } from "../../../kit.js";
import { changedText, measuresTable, opPointRows } from "../../../lib/sim/runs.js";
import { PlotOf } from "../../../plots.js";
import { type PaneProps, useTrouble } from "../pane.js";
import { NameChip, ProbeLabel } from "./pickers.js";

/**
 * Gives nothing when the notes and all six lists are empty. Ground, sweep and checks aren't among
 * them, so a bench that sets just those shows nothing here; its title tells the ground and the
 * sweep.
 */
export function BenchParts({ bench: { scope, elements, overrides, exclude, probes, notes } }: { bench: Bench }) {
  const lists = [scope.sheets, scope.parts, elements, overrides, exclude, probes];
  if (!notes && lists.every((list) => list.length === 0)) return null;
  return (
    <div className="bench-parts">
      <Parts label="Only:" sheets={scope.sheets} refs={scope.parts} />
      {elements.map(({ id, pos, neg, value }) => (
        <p key={id}>
          <span className="mono">{id}</span> <NameChip name={pos} /> → <NameChip name={neg} />{" "}
          <span className="mono">{value}</span>
        </p>
      ))}
      {overrides.map(({ ref, value }) => (
        <p key={ref}>
          <RefChip part={ref} /> = <span className="mono">{value}</span>
        </p>
      ))}
      <Parts label="Left out:" refs={exclude} />
      {probes.length > 0 && <p>Probes: {probes.map(unescapeNet).join(", ")}</p>}
      {notes && <p className="notes">{notes}</p>}
    </div>
  );
}

/**
 * One labelled line of sheets and parts. It draws nothing when both are empty, so callers pass
 * their lists untested. `toSorted` makes a copy, which leaves the caller's list in its own order.
 */
function Parts(props: { label: string; sheets?: readonly string[]; refs: readonly string[] }) {
  const { label, sheets = [], refs } = props;
  if (sheets.length + refs.length === 0) return null;
  return (
    <p className="wrap small muted">
      {label}
      {sheets.length > 0 && <span>{sheetLabels(sheets).join(", ")}</span>}
      {refs.toSorted(naturalOrder).map((ref) => (
        <RefChip key={ref} part={ref} />
      ))}
    </p>
  );
}

/**
 * How many doubts stand open before the rest are folded away; `Doubts` lets one more through.
 */
const DOUBTS_SHOWN = 3;

/**
 * Pairs of the reason that `partsLeftOut` is asked for and the label of its line. The lines stand
 * below the results in this order.
 */
const LEFT_OUT = [
  [NO_MODEL, "No model"],
  [NOT_SIMULATED, "Excluded in schematic"],
  [NOT_POPULATED, "DNP"],
] as const;

interface BenchResultsProps extends Pick<PaneProps, "projectId" | "trouble"> {
  bench: Bench;
  run: SimRunSummary;
  /**
   * Decides which run the plot is asked for, and whether `outcome` may speak for this run.
   */
  isLast: boolean;
  /** Only of the last one. */
  outcome: SetupOutcome | null | undefined;
}

/** Made anew for each run. */
export function BenchResults(props: BenchResultsProps) {
  // A failed run can still reach the plot and the tables: `run.ok` only decides on the error
  // notice and the vectors, while `hasResults` looks at the single points.
  const { projectId, bench, run, isLast, outcome, trouble } = props;
  const op = run.analysis === "op";
  // The outcome is heeded for the last run and for one made from the bench's present revision. Any
  // other run is of another revision, so it is told as changed by the bench whatever the outcome
  // says.
  const changed = changedText(isLast || bench.rev === run.benchRev ? outcome : { changed: "bench" });
  // Stays false when no point has a check, and then no line is drawn.
  const judged = pointsOf(run).some(({ checks }) => checks.length > 0) && judgedWith(run);
  // A sweep has results also while some of its points failed.
  const hasResults = pointsOf(run).some(({ ok }) => ok);
  // The last run is asked for by project and bench alone; another one needs its own id. Spreading
  // `false` adds no key, so the question for the last run has no `run` at all.
  const plotted = { projectId, setupId: bench.id, ...(!isLast && { run: run.id }) };
  // An operating point is shown as a table of values and not as curves, so no plot is asked for.
  // Nor is one when every point failed.
  const plot = useAsk("sim.plot", hasResults && !op && plotted);
  // Waits until the ask is neither answered nor under way, or the text would flash up while the
  // plot loads. A bench that has probes but got no plot isn't told that it has none.
  const plotless = hasResults && !op && !plot.answer && !plot.loading && bench.probes.length === 0;
  // A swept operating point has no values of its own: its probes are among its measures.
  const vectors = useAsk("sim.vectors", run.ok && op && !run.sweep && { run: run.id });
  // Both asks hand their failures to the pane, since the error notice below is for the run's own
  // error.
  useTrouble(trouble, plot, vectors);
  return (
    <>
      {!run.ok && <ErrorNotice error={run.error} />}
      {changed && <Notice tone="warn" text={changed} />}
      <Doubts doubts={run.doubts ?? []} />
      {plot.answer && <PlotOf spec={plot.answer} height={300} />}
      {plotless && <p className="faint">Nothing to plot: the bench has no probes</p>}
      {vectors.answer && (
        <NumberTable
          head={["Probe", "Value"]}
          rows={opPointRows(vectors.answer).map(({ name, text }) => [<ProbeLabel key={name} probe={name} />, text])}
        />
      )}
      {judged && <p className="faint">{judged}</p>}
      <Measures run={run} />
      <Checks run={run} />
      {hasResults && LEFT_OUT.map(([why, label]) => <Parts key={why} label={label} refs={partsLeftOut(run, why)} />)}
      {hasResults && <Parts label="Generic" refs={run.generic} />}
    </>
  );
}

/** A board may have many parts that are in doubt, and the answer stands below them. */
function Doubts({ doubts }: { doubts: readonly string[] }) {
  const notices = doubts.map((doubt) => <Notice key={doubt} tone="warn" text={doubt} />);
  // Goes negative with fewer than three doubts, which the next test takes as nothing to fold.
  const more = notices.length - DOUBTS_SHOWN;
  // A fold for a single notice would save no room. With 4 doubts `more` is 1 and all four stand
  // open; with 5 it is 2, so three stand open and two are folded.
  if (more <= 1) return notices;
  return (
    <>
      {notices.slice(0, DOUBTS_SHOWN)}
      <Collapsed label={`${more} more warnings`}>{notices.slice(DOUBTS_SHOWN)}</Collapsed>
    </>
  );
}

/**
 * One row for each row of `measuresTable`, one column for each entry of its `head`. Cells are
 * found by position, so every row must have a cell for each entry: the `!` below would otherwise
 * hide a missing one until it is read.
 */
function Measures({ run }: { run: SimRunSummary }) {
  const { head, rows } = measuresTable(run);
  if (rows.length === 0) return null;
  // The position is part of the key, so two columns with the same name stay apart.
  const columns = head.map((name, at) => ({ name, at, key: `${at} ${name}` }));
  return (
    <Table name="Measures">
      <thead>
        <tr>
          <th>Measure</th>
          <th>Of</th>
          {columns.map(({ name, key }) => (
            <th key={key} className="num">
              {name}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {rows.map(({ id, of, cells }) => (
          <tr key={id}>
            <td className="mono">{id}</td>
            <td className="faint">{of}</td>
            {columns.map(({ at, key }) => (
              <td key={key} className={classes("num", cells[at]!.error && "reason")}>
                {cells[at]!.text}
              </td>
            ))}
          </tr>
        ))}
      </tbody>
    </Table>
  );
}

/**
 * Lays the checks of all points in one list: 3 swept values with 2 checks each give 6 rows. The
 * same check id comes back at each point, so the key begins with the point's position.
 */
function Checks({ run }: { run: SimRunSummary }) {
  const rows = pointsOf(run).flatMap(({ value, checks }, at) =>
    checks.map((check) => ({ ...check, value, key: `${at} ${check.id}` })),
  );
  // `pass` has three states below: true, false and null. Null gets a dash, and only false flags
  // the row.
  if (rows.length === 0) return null;
  // A green dot would be taken for a proof.
  const passed = reservations(run) ? { tone: "warn", text: "Pass, in doubt" } : { tone: "ok", text: "Pass" };
  return (
    <Table name="Checks">
      <thead>
        <tr>
          <th>Check</th>
          {run.sweep && <th>{run.sweep.target}</th>}
          <th>Result</th>
          <th>Measured</th>
          <th>Requirement</th>
        </tr>
      </thead>
      <tbody>
        {rows.map(({ key, id, value, pass, text, requirement }) => (
          <tr key={key} className={pass === false ? "flagged" : undefined}>
            <td className="mono">{id}</td>
            {run.sweep && <td>{value}</td>}
            <td>
              {pass === null ? (
                <span className="status faint">—</span>
              ) : (
                <span className={`status ${pass ? passed.tone : "error"}`}>
                  <span className="dot" />
                  {pass ? passed.text : "Fail"}
                </span>
              )}
            </td>
            <td className="text">{text}</td>
            <td>{requirement && <BriefChip id={requirement} />}</td>
          </tr>
        ))}
      </tbody>
    </Table>
  );
}

/** A sweep has a column for each of its values: the table scrolls, not the plot with it. */
function Table({ name, children }: { name: string; children: ReactNode }) {
  // The outer box does the scrolling and takes the focus. The name is given as an aria label, as
  // no caption is drawn.
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
    <div className="sideways" tabIndex={0}>
      <table className="table dense" aria-label={name}>
        {children}
      </table>
    </div>
  );
}
