// The watts of a thermal case's parts. The list is sent whole, so each edit builds on the last one sent, not on the last
// one read: else quick changes of two rows would undo each other.

import { naturalOrder } from "@gavrovesk/protocol/order";
import type { ThermalCase } from "@gavrovesk/protocol/sim/document";
import { useId, useMemo, useRef, useState } from "react";
import { IconButton, NumberField, RefChip, TextField, useDesign } from "../../../kit.js";
import { powerText } from "../../../lib/sim/thermal.js";
import type { PaneProps } from "../pane.js";

type Power = ThermalCase["power"];

interface PowerTableProps extends Pick<PaneProps, "edit" | "report"> {
  shown: ThermalCase;
  /** The revision of the document that `shown` is from. */
  docRev: number;
}

/** Made anew for each case. */
export function PowerTable({ shown, docRev, edit, report }: PowerTableProps) {
  const { index } = useDesign();
  const refs = useMemo(() => [...(index?.parts.keys() ?? [])].sort(naturalOrder), [index]);
  const suggestions = useId();
  const [typed, setTyped] = useState("");
  const pending = useRef<{ power: Power | null; inFlight: number; rev: number }>({
    power: null,
    inFlight: 0,
    rev: 0,
  }).current;

  const change = async (make: (power: Power) => Power) => {
    const ahead = pending.inFlight > 0 || docRev < pending.rev;
    const base = (ahead && pending.power) || shown.power;
    const power = make(base);
    if (power === base) return;
    pending.power = power;
    pending.inFlight++;
    try {
      const { rev } = await edit([{ op: "set", id: shown.id, patch: { power } }]);
      pending.rev = Math.max(pending.rev, rev);
    } catch (error) {
      pending.power = null;
      report(error);
    }
    pending.inFlight--;
  };
  const set = (ref: string, patch: Partial<Power[number]>) =>
    change((power) => power.map((row) => (row.ref === ref ? { ...row, ...patch } : row)));
  const add = () => {
    const ref = typed.trim().toUpperCase();
    setTyped("");
    if (ref)
      void change((power) =>
        power.some((row) => row.ref === ref) ? power : [...power, { ref, watts: 0, thetaJB: null }],
      );
  };

  return (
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
                value={typed}
                onChange={setTyped}
                onKeyDown={({ key }) => key === "Enter" && add()}
              />
              <button type="button" className="button" disabled={typed.trim() === ""} onClick={add}>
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
            <td colSpan={3}>{powerText(shown.power.reduce((sum, { watts }) => sum + watts, 0))}</td>
          </tr>
        </tfoot>
      )}
    </table>
  );
}
