// The Nets stage: every net of the schematic, or the connections that are planned.

import { isSinglePinNet } from "@gavrovesk/protocol/kicad/nets";
import { filesOfNet, sheetLabels } from "@gavrovesk/protocol/kicad/sheets";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { memo, useDeferredValue, useMemo, useRef } from "react";
import { useKept } from "../../desk.js";
import {
  classes,
  dragProps,
  keyActivate,
  Loading,
  NetChip,
  RefChips,
  RowControls,
  SearchField,
  Segmented,
  StageBar,
  ToolButton,
  useDesign,
  useGrowingList,
  useOnChange,
  useRowStop,
} from "../../kit.js";
import type { DesignIndex } from "../../lib/design-index.js";
import { useStageDrawer } from "../drawer.js";
import type { NetsStageProps } from "../inputs.js";
import { StageError } from "../StageError.js";
import { ConnectionPlanView } from "./ConnectionPlanView.js";
import { filterNets, NET_FILTERS, type NetFilter, type NetRow, netMatchesFilter, netRows } from "./netlist.js";
import "./nets.css";

/**
 * `as const` keeps the values literal, so the type of the kept view follows from this list.
 */
const VIEWS = [
  { value: "netlist", label: "Netlist", title: "All nets in the schematic" },
  { value: "planned", label: "Planned", title: "Planned connections, checked against the schematic" },
] as const;

/**
 * Switches between the netlist and the connection plan. The chosen view and the search are kept
 * under their own names, so going to Planned and back does not lose the filter. The netlist needs
 * the design index: without it the stage shows a loading sign, or just the StageError if reading
 * failed, while an index that is there stays on screen even beside an error.
 */
export function NetsStage(props: NetsStageProps) {
  const { project, version, netlist, onAsk } = props;
  const { error } = netlist;
  const { index } = useDesign();
  const [view, setView] = useKept<(typeof VIEWS)[number]["value"]>("nets view", "netlist");
  const [search, setSearch] = useKept<Search>("nets search", { filter: "all", text: "" });
  const drawer = useStageDrawer("nets", props, { history: props.historyPanel });
  return (
    <>
      <StageBar
        title="Nets"
        end={<ToolButton c="history" on={drawer.shown === "history"} onClick={() => drawer.toggle("history")} />}
      >
        <Segmented label="View" options={VIEWS} value={view} onChange={setView} />
      </StageBar>
      <StageError of={[netlist]} />
      <div className="stage-body">
        <div className="stage-main nets">
          {view === "planned" && <ConnectionPlanView projectId={project.id} version={version} onAsk={onAsk} />}
          {view === "netlist" &&
            (index ? <Netlist {...props} index={index} search={search} onSearch={setSearch} /> : !error && <Loading />)}
        </div>
        {drawer.element}
      </div>
    </>
  );
}

/**
 * Filter and text travel as one object, so the deferred copy in Netlist changes both together and
 * the table never mixes a new filter with an old text.
 */
interface Search {
  filter: NetFilter;
  text: string;
}

/**
 * Narrows the nets in steps: all rows from the index, those that pass the applied search, then the
 * part of them that useGrowingList has let in so far. The controls read `search`, the table reads
 * `applied`.
 */
function Netlist(props: NetsStageProps & { index: DesignIndex; search: Search; onSearch(search: Search): void }) {
  const { index, selected, attached, onOpen, search, onSearch } = props;
  // Depends on the index alone, so typing does not build and sort the rows again.
  const all = useMemo(() => netRows(index), [index]);
  // Counts are taken over all nets and ignore the typed text: "Power 4" stays 4 while the search
  // leaves one row.
  const filters = useMemo(
    () =>
      NET_FILTERS.map((each) => ({ ...each, count: all.filter((row) => netMatchesFilter(row, each.value)).length })),
    [all],
  );
  // The typed key shows first, the table follows.
  const applied = useDeferredValue(search);
  const passing = useMemo(() => filterNets(all, applied.filter, applied.text), [all, applied]);
  const { rows, more } = useGrowingList(passing, applied);
  // Keeps one row as the table's tab stop, chosen among the rows that are now shown. A row that
  // gets the focus makes itself the stop through onReach.
  const { stop, setStop } = useRowStop(rows.map(({ net }) => net.name));
  const scroller = useRef<HTMLDivElement>(null);
  // A new search starts at the top; the old scroll position would mean nothing in another list.
  useOnChange(applied, () => scroller.current?.scrollTo(0, 0));
  return (
    <>
      <div className="filter-bar">
        <Segmented
          label="Show"
          options={filters}
          value={search.filter}
          onChange={(filter) => onSearch({ ...search, filter })}
        />
        <SearchField
          label="Filter nets"
          placeholder="Filter"
          value={search.text}
          onChange={(text) => onSearch({ ...search, text })}
        />
      </div>
      <div ref={scroller} className="scroll">
        <table className="table netlist">
          <thead>
            <tr>
              <th>Net</th>
              <th className="num">Pins</th>
              <th>Parts</th>
              <th>Sheets</th>
            </tr>
          </thead>
          <tbody>
            {rows.map((row) => (
              <Row
                key={row.net.name}
                index={index}
                row={row}
                on={row.net.name === selected || attached.includes(row.net.name)}
                inReach={row.net.name === stop}
                onReach={setStop}
                onOpen={onOpen}
              />
            ))}
          </tbody>
        </table>
        {more}
        {rows.length === 0 && <p className="group faint">No matching nets.</p>}
      </div>
    </>
  );
}

/**
 * Memoized because the list can be long and the parent renders on each typed key. `on` and
 * `inReach` come in as booleans, not as the selected name or the stop, so moving either changes
 * the props of just the rows concerned.
 */
const Row = memo(function Row(props: {
  index: DesignIndex;
  row: NetRow;
  on: boolean;
  /** Tab comes to this row. */
  inReach: boolean;
  onReach(name: string): void;
  onOpen: NetsStageProps["onOpen"];
}) {
  const { index, row, on, inReach, onReach, onOpen } = props;
  const { name, nodes } = row.net;
  const sheets = sheetLabels(filesOfNet(row.net, index.parts)).join(", ");
  // A part can sit on a net with several pins, so references are made unique. Nodes U1.1, U1.2 and
  // R3.1 count as 3 pins but list two parts, R3 and U1.
  const refs = [...new Set(nodes.map(({ ref }) => ref))].sort(naturalOrder);
  // An inspected or attached row drops its single-pin flag, so the two markings do not compete.
  // The keyboard opens a net as a plain click does, without Shift. tabIndex stands after the
  // keyActivate spread so that it wins over one from there.
  return (
    <tr
      className={classes(on && "on", !on && isSinglePinNet(row.net) && "flagged")}
      title="Click to inspect · Shift-click or drag to attach to chat"
      onClick={(event) => onOpen(name, event.shiftKey)}
      {...keyActivate(() => onOpen(name, false))}
      tabIndex={inReach ? 0 : -1}
      onFocus={() => onReach(name)}
      {...dragProps({ net: name }, row.display)}
    >
      <RowControls inReach={inReach}>
        <td>
          <NetChip name={name} />
        </td>
        <td className="num">{nodes.length}</td>
        <td className="refs" title={refs.join(", ")}>
          <RefChips refs={refs} most={10} />
        </td>
        <td className="small muted cut" title={sheets}>
          {sheets}
        </td>
      </RowControls>
    </tr>
  );
});
