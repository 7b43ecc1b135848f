// The bill of materials, and the parts that are only planned.

import { isPlaceable } from "@gavrovesk/protocol/brief/status";
import {
  AgentButton,
  classes,
  dragProps,
  keyActivate,
  RefChips,
  RowControls,
  useGrowingList,
  useRowStop,
} from "../../kit.js";
import { bomLineLabel } from "../../lib/bom.js";
import { libName, linesOf } from "../../lib/text.js";
import { candidateMarks } from "../../parts/marks.js";
import { HealthCells, HealthHeads } from "../../parts/pieces.js";
import { type BomGroup, HEALTH_COLUMNS, type Health, healthMarks, type Planned } from "./lines.js";

/**
 * Health is null when nothing is known of the line's parts; the row then passes null for its
 * marks.
 */
export type Line = BomGroup & { health: Health | null };

export interface BomTableProps {
  lines: readonly Line[];
  /** The keys of the lines that are attached to the chat. */
  selected: readonly string[];
  /** The part in the inspector. */
  inspected: string | null;
  /**
   * Takes the whole new selection, not the difference from the old one.
   */
  onSelect(keys: readonly string[]): void;
  /** `isAttached`: its line is. */
  onInspect(ref: string, isAttached: boolean): void;
}

/**
 * Holds no selection of its own: it works out the next list of keys from `selected` and hands it
 * to `onSelect`, and the parent passes it back.
 */
export function BomTable({ lines, selected, inspected, onSelect, onInspect }: BomTableProps) {
  const { rows, more } = useGrowingList(lines);
  // Only the row whose key is `stop` can be reached with Tab; focusing or clicking into another
  // row moves the stop there.
  const { stop, setStop } = useRowStop(rows.map(({ key }) => key));
  const attached = new Set(selected);
  // Goes by `lines`, not by the `rows` drawn so far. The length is tested because `every` is true
  // of an empty list, which would tick the box over an empty table.
  const all = lines.length > 0 && lines.every(({ key }) => attached.has(key));
  // What the filter hides stays as it is.
  const toggleAll = () => {
    // With a and x selected and the lines a and b shown, the first click gives x, a, b. Now both
    // shown lines are attached, so the next click gives x alone.
    const shown = new Set(lines.map(({ key }) => key));
    const others = selected.filter((key) => !shown.has(key));
    onSelect(all ? others : [...others, ...shown]);
  };
  // A newly attached line goes to the end, so the selection keeps the order in which lines were
  // picked.
  const toggle = (key: string) =>
    onSelect(attached.has(key) ? selected.filter((other) => other !== key) : [...selected, key]);
  return (
    <div className="scroll">
      <table className="table bom">
        <thead>
          <tr>
            <th>
              <input type="checkbox" aria-label="Select all shown" checked={all} onChange={toggleAll} />
            </th>
            <PartHeads what="References" />
            <HealthHeads titles={HEALTH_COLUMNS} />
          </tr>
        </thead>
        <tbody>
          {rows.map((line) => (
            <BomRow
              key={line.key}
              line={line}
              on={attached.has(line.key)}
              inspected={inspected !== null && line.refs.includes(inspected)}
              inReach={line.key === stop}
              onReach={() => setStop(line.key)}
              onToggle={() => toggle(line.key)}
              onOpen={() => onInspect(line.refs[0]!, attached.has(line.key))}
            />
          ))}
        </tbody>
      </table>
      {more}
    </div>
  );
}

/**
 * Shared by both tables of this file, whose rows must draw their cells in this order. `BomTable`
 * puts the checkbox column before it.
 */
function PartHeads({ what }: { what: string }) {
  return (
    <>
      <th className="num">Qty</th>
      <th>{what}</th>
      <th>Value</th>
      <th className="detail">Footprint</th>
      <th className="detail">Manufacturer part</th>
      <th className="supplier">Supplier</th>
    </>
  );
}

interface BomRowProps {
  line: Line;
  on: boolean;
  inspected: boolean;
  /** Tab comes to this row. */
  inReach: boolean;
  onReach(): void;
  onToggle(): void;
  onOpen(): void;
}

function BomRow({ line, on, inspected, inReach, onReach, onToggle, onOpen }: BomRowProps) {
  const { key, refs, value, footprint, mpn, dnp, sourced, health } = line;
  // Gives one text for each supplier, its name and number with a space between.
  const suppliers = Object.entries(line.suppliers).map((supplier) => supplier.join(" "));
  // Null means there is nothing to buy, so it must not warn; hence the comparison with false. A
  // part that is not fitted isn't missed either.
  const missing = !dnp && sourced === false;
  // The checkbox stops its click from bubbling, or the row's own `onClick` would also open the
  // part in the inspector. Focus is left to bubble, so that focusing the checkbox makes this row
  // the tab stop too.
  return (
    <tr
      className={classes(dnp && "dnp", (on || inspected) && "on")}
      aria-current={inspected || undefined}
      title="Click to inspect · Shift-click or drag to attach to chat"
      onClick={(event) => (event.shiftKey ? onToggle() : onOpen())}
      {...keyActivate(onOpen)}
      tabIndex={inReach ? 0 : -1}
      onFocus={onReach}
      {...dragProps({ line: { key, label: bomLineLabel(line), refs } }, refs.join(", "))}
    >
      <RowControls inReach={inReach}>
        <td>
          <input
            type="checkbox"
            aria-label={`Select ${refs.join(", ")}`}
            tabIndex={inReach ? 0 : -1}
            checked={on}
            onChange={onToggle}
            onClick={(event) => event.stopPropagation()}
          />
        </td>
        <td className="num">{dnp ? "DNP" : refs.length}</td>
        <td className="refs" title={refs.join(", ")}>
          <RefChips refs={refs} most={12} />
        </td>
        <Cut text={value} />
        <Cut text={libName(footprint)} column="detail" look="small muted" />
        <Cut text={mpn} column="detail" look="mono" />
        {missing ? (
          <Cut
            text={["not sourced", ...suppliers].join(" · ")}
            column="supplier"
            look="small warn"
            title={mpn || suppliers.length > 0 ? OTHER_NUMBER : undefined}
          />
        ) : (
          <Cut text={suppliers.join(" · ")} column="supplier" look="small muted" />
        )}
        <HealthCells marks={health && healthMarks(health)} count={4} />
      </RowControls>
    </tr>
  );
}

/**
 * Tooltip of an unsourced line that does have some number, where "not sourced" alone would puzzle.
 * A line with neither a part number nor a supplier goes without it.
 */
const OTHER_NUMBER = "The profile’s fab buys by another number, which the part lacks";

/** Shorter texts are never cut, and leave the row its tooltip. */
const UNCUT = 8;

/**
 * Null and empty text both draw a dash. A text of 8 characters gets no tooltip of its own, one of
 * 9 does, and `title` is added either way. An empty result becomes undefined, because an empty
 * title attribute would hide the tooltip of the row.
 */
function Cut({ text, column, look, title }: { text: string | null; column?: string; look?: string; title?: string }) {
  if (!text) return <td className={classes(column, "faint")}>—</td>;
  return (
    <td className={classes(column, look)} title={linesOf(text.length > UNCUT && text, title) || undefined}>
      <span className="yields">
        <span className="cut">{text}</span>
      </span>
    </td>
  );
}

export function PlannedPartsTable({ planned, onAsk }: { planned: readonly Planned[]; onAsk(text: string): void }) {
  return (
    <div className="scroll">
      <table className="table bom">
        <thead>
          <tr>
            <PartHeads what="Candidate" />
            <HealthHeads />
          </tr>
        </thead>
        <tbody>
          {planned.map((part) => (
            <PlannedRow key={part.candidate.id} {...part} onAsk={onAsk} />
          ))}
        </tbody>
      </table>
    </div>
  );
}

function PlannedRow({ candidate, check, instead, onAsk }: Planned & { onAsk(text: string): void }) {
  const { id, mpn, value, footprint, lcsc } = candidate;
  // The symbol may also be "past-board", the footprint may not. Without a check nothing is known
  // to be placeable, and the row offers to make the part.
  const placeable =
    check &&
    (isPlaceable(check.symbol.state) || check.symbol.state === "past-board") &&
    isPlaceable(check.footprint.state);
  // This text goes to the agent through `onAsk`, so the tool names in it must be ones the agent
  // knows.
  const place = placeable
    ? `Place ${id} (${mpn}, ${candidate.function}) per the Brief: brief_get {id: "${id}"} gives the place operation.`
    : `Make the ${mpn} symbol and footprint from its datasheet with part_make, then part_save.`;
  // A differing part comes before the question of placing: the schematic already holds something
  // for that function, so the agent is to settle the choice rather than add a second part.
  const [label, prompt] = instead
    ? [
        "Ask agent",
        `The schematic differs from the Brief in ${candidate.function}: ${instead} (${id}). Find out which fits the requirements, then replace the part, or change the choice in the Brief.`,
      ]
    : [placeable ? "Place" : "Make part", place];
  // The value falls back to the part number when it is null or undefined; an empty one draws a
  // dash.
  return (
    <tr>
      <td className="num faint">—</td>
      <td>
        <span className="row">
          <span className="mono">{id}</span>
          <span className="mono faint">{candidate.function}</span>
          {instead && (
            <span className="badge warn" title={instead}>
              Differs
            </span>
          )}
          <AgentButton sm label={label} onClick={() => onAsk(prompt)} />
        </span>
      </td>
      <Cut text={value ?? mpn} />
      <Cut text={libName(footprint)} column="detail" look="small muted" />
      <Cut text={mpn} column="detail" look="mono" />
      <Cut text={lcsc && `LCSC ${lcsc} (reported)`} column="supplier" look="small muted" />
      <HealthCells marks={candidateMarks(check)} count={3} />
    </tr>
  );
}
