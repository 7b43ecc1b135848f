// The bill of materials, and what the open chat has changed in it.

import type { BomRow } from "@gavrovesk/protocol/kicad/reports";
import { leaveOffWord } from "@gavrovesk/protocol/orderfiles";
import { plural } from "@gavrovesk/protocol/text";
import type { DesignMethods } from "@gavrovesk/protocol/wire/design";
import { useMemo } from "react";
import { classes, Notice } from "../../kit.js";
import { type BomChange, bomDiff, groupBom, NOT_SOURCED } from "../../lib/bom.js";
import { leftOffByReason } from "../../lib/fab/order.js";
import { libName } from "../../lib/text.js";
import type { WrongNumber } from "./groups.js";

/**
 * Both tables are indexed by the kind of a change, so a new kind in `BomChange` needs an entry in
 * each.
 */
const DIFF_TONES = { added: "ok", changed: "warn", removed: "danger" } as const;
const DIFF_WORDS = { added: "Added · ", changed: "", removed: "Removed · " } as const;

interface BomViewProps {
  rows: DesignMethods["review.bom"]["result"]["rows"];
  wrong: readonly WrongNumber[];
  /**
   * Null while it loads and when there is nothing to compare with; `comparing` tells the two
   * apart.
   */
  base: readonly BomRow[] | null;
  /** `base` is yet to come. */
  comparing: boolean;
}

/**
 * Narrows the rows step by step: `rows` is the whole list, `bought` leaves out what has nothing to
 * buy, `fitted` also leaves out DNP. The counts in the bar are the differences between these. With
 * 40 rows, 3 of them with nothing to buy and 2 of the others DNP, it tells of 35 fitted, 2 DNP and
 * 3 with nothing to buy.
 */
export function BomView({ rows, wrong, base, comparing }: BomViewProps) {
  // DNP parts stay in, as the table below still lists them, with "DNP" for their quantity.
  const bought = useMemo(() => rows.filter(({ sourced }) => sourced !== null), [rows]);
  const lines = useMemo(() => groupBom(bought), [bought]);
  // Compares `rows`, not `bought`, because `base` has not been narrowed either; a part with
  // nothing to buy would otherwise stand on one side alone. Without a base there are no changes to
  // show.
  const changes = useMemo(() => (base ? bomDiff(base, rows) : []), [base, rows]);
  const fitted = bought.filter((row) => !row.dnp);
  // A part that is left off has its own count below, so it is kept out of this one and not told of
  // twice.
  const unsourced = fitted.filter(({ sourced, leftOff }) => sourced === false && !leftOff).length;
  // `leftOff` holds the reason itself, and parts without one drop out here. Each pair that comes
  // back is a reason and its references, drawn as one count with the references in the tooltip.
  const left = leftOffByReason(fitted.flatMap(({ ref, leftOff }) => (leftOff ? { ref, why: leftOff } : [])));
  return (
    <>
      <div className="filter-bar bom-counts small muted">
        <span>{plural(lines.length, "line")}</span>
        <span>{plural(fitted.length, "part")} fitted</span>
        {fitted.length < bought.length && <span>{bought.length - fitted.length} DNP</span>}
        {bought.length < rows.length && <span>{rows.length - bought.length} with nothing to buy</span>}
        {unsourced > 0 && (
          <span className="warn" title={NOT_SOURCED}>
            {plural(unsourced, "part")} not sourced
          </span>
        )}
        {left.map(([why, refs]) => (
          <span key={why} title={`Not in the order files: ${refs.join(", ")} (${why})`}>
            {plural(refs.length, "part")} left off · {leaveOffWord(why)}
          </span>
        ))}
        {comparing && <span title="With the chat’s start">Comparing…</span>}
      </div>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: nothing in it takes the focus, and the keyboard must scroll it */}
      <section className="scroll" aria-label="Bill of materials" tabIndex={0}>
        {wrong.map(({ severity, text }) => (
          <Notice key={text} tone={severity === "error" ? "error" : "warn"} text={text} />
        ))}
        {changes.length > 0 && <Changes changes={changes} />}
        <table className="table bom-lines">
          <thead>
            <tr>
              <th className="num">Qty</th>
              <th>References</th>
              <th>Value</th>
              <th>Footprint</th>
              <th>Part number</th>
            </tr>
          </thead>
          <tbody>
            {lines.map(({ refs, value, footprint, mpn, dnp, suppliers }) => (
              <tr key={[refs[0], value, footprint, mpn, dnp].join()} className={classes(dnp && "dnp")}>
                <td className="num">{dnp ? "DNP" : refs.length}</td>
                <td className="refs mono">{refs.join(", ")}</td>
                <td className="cut" title={value}>
                  {value}
                </td>
                <td className="cut small muted" title={footprint}>
                  {libName(footprint)}
                </td>
                <PartNumber mpn={mpn} suppliers={suppliers} />
              </tr>
            ))}
          </tbody>
        </table>
      </section>
    </>
  );
}

/**
 * Shows the part number if there is one, otherwise the suppliers' numbers. The tooltip has both, a
 * line each, so a supplier number hidden behind the part number can still be read.
 */
function PartNumber({ mpn, suppliers }: Pick<BomRow, "mpn" | "suppliers">) {
  const orders = Object.entries(suppliers).map((supplier) => supplier.join(" "));
  const number = mpn || orders.join(" · ");
  return (
    <td className={number ? "cut mono" : "faint"} title={[mpn, ...orders].filter(Boolean).join("\n") || undefined}>
      {number || "—"}
    </td>
  );
}

/**
 * Keyed by reference, which counts on a part having at most one change in the list.
 */
function Changes({ changes }: { changes: readonly BomChange[] }) {
  return (
    <div className="bom-changes">
      <h2 title="Since chat start">Changes</h2>
      {changes.map(({ kind, ref, detail }) => (
        <div key={ref} className="row">
          <span className={`swatch ${DIFF_TONES[kind]}`} />
          <span className="mono">{ref}</span>
          <span className="muted">{DIFF_WORDS[kind] + detail}</span>
        </div>
      ))}
    </div>
  );
}
