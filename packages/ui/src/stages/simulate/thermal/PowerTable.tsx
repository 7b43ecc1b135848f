// The watts of a thermal case's parts.

import { naturalOrder } from "@gavrovesk/protocol/order";
import type { ThermalCase } from "@gavrovesk/protocol/sim/document";
import { joined } from "@gavrovesk/protocol/text";
import type { SimSetupRow } from "@gavrovesk/protocol/wire/sim";
import { useId, useMemo } from "react";
import { NumberField, useAddition } from "../../../desk.js";
import { IconButton, RefChip, TextField, useDesign } from "../../../kit.js";
import { powerText } from "../../../lib/sim/thermal.js";
import { OutlivedNotices, type PaneProps } from "../pane.js";

type Power = ThermalCase["power"];

interface PowerTableProps extends Pick<PaneProps, "edit"> {
  shown: ThermalCase;
  row: SimSetupRow | undefined;
}

/**
 * A row is known by its part's ref: edits, removal and React's keys all go by it, so a ref may
 * stand in the list only once. The footer adds up the watts when there are at least two rows, so
 * 1.5 and 0.25 are totalled as 1.75, with the case's bench named beside the sum.
 */
export function PowerTable({ shown, row, edit }: PowerTableProps) {
  const { index } = useDesign();
  // These only feed the suggestions. A ref that is not among them can still be typed and added.
  const refs = useMemo(() => [...(index?.parts.keys() ?? [])].sort(naturalOrder), [index]);
  // Ties the text field to its datalist by an id that no other table on the page shares.
  const suggestions = useId();

  // The list is sent whole.
  const change = (make: (power: Power) => Power) =>
    edit(({ thermal }) => {
      // Starts from the list in the document that the edit is given, so rows that others changed
      // since this render are not overwritten. The drawn case serves only when the document no
      // longer holds it.
      const { power } = thermal.find(({ id }) => id === shown.id) ?? shown;
      const next = make(power);
      // The very same array back means there is nothing to do, and no operation is sent. Only
      // adding makes use of this, since map and filter return a new array even when the rows are
      // equal.
      return next === power ? [] : [{ op: "set", id: shown.id, patch: { power: next } }];
    });
  // Fields that the patch doesn't name keep their values. A ref that has left the list meanwhile
  // matches no row, so a late edit does not bring the part back.
  const set = (ref: string, patch: Partial<Power[number]>) =>
    change((power) => power.map((row) => (row.ref === ref ? { ...row, ...patch } : row)));
  const part = useAddition("Part", (text) => {
    // Upper case before the comparison, so u3 finds an existing U3 instead of making a second row.
    const ref = text.toUpperCase();
    // A part already listed keeps its watts and θJB. A new one starts at 0 W, which the pane does
    // not count as heat, and without a θJB, which shows as a dash.
    return change((power) =>
      power.some((row) => row.ref === ref) ? power : [...power, { ref, watts: 0, thetaJB: null }],
    );
  });

  return (
    <>
      <OutlivedNotices of={row} keep={(ref) => set(ref, { part: "" })} />
      <table className="table dense power">
        <thead>
          <tr>
            <th>Part</th>
            <th>Power</th>
            <th colSpan={2}>θJB</th>
          </tr>
        </thead>
        <tbody>
          {shown.power.map(({ ref, watts, thetaJB }) => (
            <tr key={ref}>
              <td>
                <RefChip part={ref} />
              </td>
              <td>
                <NumberField
                  bare
                  label={`${ref} power`}
                  unit="W"
                  min={0}
                  max={1000}
                  value={watts}
                  onChange={(watts: number) => set(ref, { watts })}
                />
              </td>
              <td>
                <NumberField
                  bare
                  optional
                  label={`${ref} θJB`}
                  unit="K/W"
                  placeholder="—"
                  min={0}
                  max={1000}
                  value={thetaJB}
                  onChange={(thetaJB) => set(ref, { thetaJB })}
                />
              </td>
              <td>
                <IconButton
                  sm
                  c="remove"
                  label={`Remove ${ref}`}
                  title="Remove"
                  onClick={() => change((power) => power.filter((row) => row.ref !== ref))}
                />
              </td>
            </tr>
          ))}
          <tr>
            <td colSpan={4}>
              <div className="row">
                <TextField
                  bare
                  mono
                  label="Part"
                  placeholder="Part"
                  list={suggestions}
                  value={part.value}
                  onChange={part.set}
                  onKeyDown={({ key }) => key === "Enter" && part.add()}
                />
                <button type="button" className="button" disabled={part.value.trim() === ""} onClick={part.add}>
                  Add
                </button>
              </div>
              <datalist id={suggestions}>
                {refs.map((ref) => (
                  <option key={ref} value={ref} />
                ))}
              </datalist>
            </td>
          </tr>
        </tbody>
        {shown.power.length > 1 && (
          <tfoot>
            <tr>
              <td />
              <td colSpan={3}>
                {joined([powerText(shown.power.reduce((sum, { watts }) => sum + watts, 0)), shown.bench], " + ")}
              </td>
            </tr>
          </tfoot>
        )}
      </table>
    </>
  );
}
