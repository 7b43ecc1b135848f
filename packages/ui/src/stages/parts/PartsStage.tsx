// The Parts stage: the bill of materials as KiCad exports it, held against the libraries and the Brief.

import { undrawnText } from "@gavrovesk/protocol/kicad/reports";
import { lacksKicadModels } from "@gavrovesk/protocol/wire/library";
import { useMemo, useRef } from "react";
import { useAsk } from "../../client.js";
import { useKept } from "../../desk.js";
import {
  AgentButton,
  Icon,
  Loading,
  Notice,
  Segmented,
  Spinner,
  StageBar,
  ToolButton,
  useDesign,
  useEnded,
  useOnChange,
} from "../../kit.js";
import { bomLineLabel, FIND_MPNS, FIND_NUMBERS, NOT_SOURCED } from "../../lib/bom.js";
import { linesOf } from "../../lib/text.js";
import { libraryProblemText } from "../../parts/hits.js";
import { LibraryFinder } from "../../parts/LibraryFinder.js";
import { NO_KICAD_MODELS } from "../../parts/marks.js";
import { useStageDrawer } from "../drawer.js";
import type { PartsStageProps } from "../inputs.js";
import { StageError } from "../StageError.js";
import { bomGroups, hasLibraryGap, plannedParts, worstHealth } from "./lines.js";
import { BomTable, type Line, PlannedPartsTable } from "./tables.js";
import "./parts.css";

/**
 * Each entry carries its own test, which serves both the count on the button and the rows of the
 * table.
 */
const FILTERS = [
  { value: "all", label: "All", passes: () => true },
  {
    value: "unsourced",
    label: "Not sourced",
    title: NOT_SOURCED,
    // Compares with false on purpose: a line whose sourcing is not known is not reported as
    // unsourced. DNP lines need no source.
    passes: ({ sourced, dnp }: Line) => sourced === false && !dnp,
  },
  {
    value: "gaps",
    label: "Library gaps",
    title: "Missing library symbol, footprint or 3D model",
    passes: ({ health, dnp }: Line) => !dnp && hasLibraryGap(health),
  },
  {
    value: "dnp",
    label: "DNP",
    title: "Without parts excluded from the bill of materials",
    passes: ({ dnp }: Line) => dnp,
  },
];

/**
 * Kept apart from FILTERS because it has no test on bill lines; choosing it swaps the table for
 * that of the planned parts.
 */
const PLANNED = { value: "planned", label: "Planned", title: "Chosen in the Brief, not in the schematic" };

/**
 * Joins four answers: the bill's rows, the health of each part in the libraries, the state of the
 * libraries and the Brief. Rows are grouped into lines, which feed the filters, the table and what
 * is attached to the chat. The selection itself belongs to the shell: this stage receives the keys
 * and reports changes through onSelect, also on its own when a new bill alters the selected lines.
 */
export function PartsStage(props: PartsStageProps) {
  const { project, version, selected, onAsk } = props;
  const projectId = project.id;
  const bom = useAsk("review.bom", { projectId }, { version });
  const health = useAsk("parts.health", { projectId }, { version });
  const libraries = useAsk("library.status", { projectId }, { version });
  // Both versions form the key, so the Brief is asked for again when either the sheets or the
  // Brief change.
  const brief = useAsk("brief.read", { projectId }, { version: `${version} ${props.briefVersion}` });
  const [filter, setFilter] = useKept("parts filter", "all");
  const drawer = useStageDrawer("parts", props, {
    finder: () => (
      <div className="scroll">
        <LibraryFinder projectId={projectId} onAsk={onAsk} />
      </div>
    ),
    history: props.historyPanel,
  });

  // The lines show as soon as the bill is there. Until the health answer comes the map is empty,
  // and worstHealth works without entries.
  const lines = useMemo(() => {
    const byRef = new Map(health.answer?.parts.map((part) => [part.ref, part]));
    return bomGroups(bom.answer?.rows ?? []).map((group) => ({ ...group, health: worstHealth(group, byRef) }));
  }, [bom.answer, health.answer]);
  const notCounted = health.answer?.parts.some(lacksKicadModels) && `${NO_KICAD_MODELS.title}: not counted`;
  const filters = FILTERS.map((each) => ({
    ...each,
    title: each.value === "gaps" ? linesOf(each.title, notCounted) : each.title,
    count: lines.filter(each.passes).length,
  }));
  // A design marks parts DNP that it also excludes from the bill: "DNP 0" would deny them.
  const shown = filters.filter(({ value, count }) => value !== "dnp" || count > 0 || filter === value);
  // The last answers still show while the next ones come, or where they fail.
  const isCurrent = [bom, health].every(({ answer, loading, error }) => answer && !loading && error === null);
  // Null while the bill or the health is missing, being read or failed, so that a count from
  // outdated answers is not reported to the shell.
  const gaps = isCurrent ? filters.find(({ value }) => value === "gaps")!.count : null;
  // The shell forgets the count when the schematic changes, also where it stays the same.
  useOnChange(`${props.version} ${gaps}`, () => gaps !== null && props.onGaps(gaps));

  // After an error the Brief's earlier answer is not used, unlike that of the bill, which stays on
  // screen.
  const planned = plannedParts(brief.error ? null : brief.answer);
  // Offered while there are planned parts, and also at 0 while it is the chosen filter, since the
  // control would otherwise have no option for its value.
  const offered = planned.length > 0 || filter === PLANNED.value ? [{ ...PLANNED, count: planned.length }] : [];
  // Undefined for "planned", which is how the table below is chosen.
  const passes = FILTERS.find(({ value }) => value === filter)?.passes;
  const undrawn = useDesign().index?.undrawn ?? [];
  const problems = libraries.answer?.problems.filter(({ used }) => used) ?? [];
  // Turns keys into what the shell attaches. Keys without a line drop out, and the result follows
  // the order of the lines, not that of the keys.
  const select = (keys: readonly string[]) => {
    const attached = lines.filter(({ key }) => keys.includes(key));
    props.onSelect(attached.map((line) => ({ key: line.key, label: bomLineLabel(line), refs: line.refs })));
  };
  // Concerns the attached lines, not the whole bill. A single one without an MPN makes the request
  // FIND_MPNS; if all have one it is FIND_NUMBERS.
  const unsourced = lines.filter(({ key, sourced, dnp }) => selected.includes(key) && sourced === false && !dnp);
  const find = unsourced.some(({ mpn }) => mpn === "") ? FIND_MPNS : FIND_NUMBERS;
  // What is selected stays so when its line reads otherwise or has other parts, and goes with its parts.
  const seen = useRef(lines);
  // Carries the selection over to a new bill. Each selected line is traced by its first reference:
  // if a line with R1 and R2 gets another key after a value change, its new line contains R1 and
  // is attached in its place. A line whose key is still selected is kept as well, with its present
  // parts. If R1 and R2 are gone, so is the selection.
  useOnChange(bom.answer, () => {
    const refs = seen.current.flatMap(({ key, refs }) => (selected.includes(key) ? refs[0]! : []));
    const isSame = (key: string) => {
      const [was, is] = [seen.current, lines].map((all) => all.find((line) => line.key === key)?.refs.join());
      return is !== undefined && was === is;
    };
    // Must come before `seen` is overwritten, as isSame compares the old lines with the new ones;
    // afterwards it would compare the new lines with themselves. With nothing selected it is true,
    // and nothing is sent to the shell.
    const isAll = selected.every(isSame);
    seen.current = lines;
    if (!bom.answer || isAll) return;
    const kept = lines.filter((line) => selected.includes(line.key) || refs.some((ref) => line.refs.includes(ref)));
    select(kept.map(({ key }) => key));
  });
  // What the refresh button reads again, and what its spinner and check mark speak for. The Brief
  // is not among them; it follows its version.
  const asked = [bom, health, libraries];
  const reading = asked.some(({ loading }) => loading);
  const { ended, begin } = useEnded(reading);
  const isRead = ended && asked.every(({ error }) => error === null);
  const refresh = () => {
    for (const each of asked) each.refresh();
    begin();
  };

  // The bill's last answer stays below a StageError when a later read fails. BomTable has the
  // filter as its key, so each filter starts with a fresh table and no state from the one before.
  return (
    <>
      <StageBar
        title="Parts"
        end={
          <>
            {selected.length > 0 && (
              <span className="badge accent" title="Attached to the chat">
                {selected.length} selected
              </span>
            )}
            {unsourced.length > 0 && (
              <AgentButton label={find.label} title={find.text} onClick={() => onAsk(find.text)} />
            )}
            <ToolButton
              c="refresh"
              title="Read the schematic and the libraries again"
              disabled={reading}
              onClick={refresh}
            >
              {reading ? <Spinner /> : isRead && <Icon c="ok" size={14} className="ok" />}
            </ToolButton>
            <ToolButton c="history" on={drawer.shown === "history"} onClick={() => drawer.toggle("history")} />
          </>
        }
        primary={
          <button
            type="button"
            className="button primary"
            aria-pressed={drawer.shown === "finder"}
            onClick={() => drawer.toggle("finder")}
          >
            <Icon c="find" />
            Find part
          </button>
        }
      />
      <StageError of={[bom]} />
      {problems.length > 0 && (
        <Notice
          tone="warn"
          text={
            problems.length === 1
              ? `Library unreadable: ${problems[0]!.nickname}`
              : `${problems.length} libraries unreadable`
          }
          title={libraryProblemText(problems)}
        />
      )}
      {undrawn.length > 0 && (
        <Notice
          tone="warn"
          text={
            undrawn.length === 1
              ? `${undrawn[0]!.ref} is missing here: the schematic lacks its symbol`
              : `${undrawn.length} parts are missing here: the schematic lacks their symbols`
          }
          title={undrawnText(undrawn) ?? ""}
        />
      )}
      <div className="stage-body wordy">
        <div className="stage-main">
          {bom.answer ? (
            <>
              <div className="filter-bar">
                <Segmented label="Show" options={[...shown, ...offered]} value={filter} onChange={setFilter} />
              </div>
              {passes ? (
                <BomTable
                  key={filter}
                  lines={lines.filter(passes)}
                  selected={selected}
                  inspected={props.inspected}
                  onSelect={select}
                  onInspect={props.onInspect}
                />
              ) : (
                <PlannedPartsTable planned={planned} onAsk={onAsk} />
              )}
            </>
          ) : (
            bom.loading && <Loading />
          )}
        </div>
        {drawer.element}
      </div>
    </>
  );
}
