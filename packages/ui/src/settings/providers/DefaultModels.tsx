// The model and effort with which new chats of each mode start. Without a default they start in the program chosen
// last.

import { type ChatStart, defaultStart, type Mode, startKey } from "@gavrovesk/protocol/agents";
import { useSnapshot } from "../../client.js";
import { Select } from "../../kit.js";
import { effortOptions, modeModelChoice, setModeModel, startOptions, withDefaultOption } from "../../lib/models.js";
import { MODE_LABELS } from "../../lib/turns.js";
import { Section } from "../controls.js";
import type { SettingsPaneProps } from "../panes.js";

/**
 * Draws a table with a row for each of these modes, where the person picks the default model and
 * its effort. A row works out its current start from the settings and the ready starts, and the
 * agent of that start decides which efforts are offered. It keeps no state of its own: each choice
 * builds a whole new settings record and hands it to onSave.
 */
const DEFAULT_MODEL_MODES: readonly Mode[] = ["plan", "direct"];

type Props = Pick<SettingsPaneProps, "harnesses" | "settings" | "onSave"> & { starts: readonly ChatStart[] };

export function DefaultModels(props: Props) {
  return (
    <Section label="Default models">
      <table className="table default-models">
        <thead>
          <tr>
            <td />
            <th>Model</th>
            <th>Effort</th>
          </tr>
        </thead>
        <tbody>
          {DEFAULT_MODEL_MODES.map((mode) => (
            <DefaultModelRow key={mode} mode={mode} {...props} />
          ))}
        </tbody>
      </table>
    </Section>
  );
}

function DefaultModelRow({ mode, starts, harnesses, settings, onSave }: Props & { mode: Mode }) {
  const agents = useSnapshot((snapshot) => snapshot.agents);
  const name = MODE_LABELS[mode];
  // Starts marked unready are neither offered nor considered as the current default.
  const ready = starts.filter(({ unready }) => !unready);
  const current = defaultStart(ready, { mode, settings, agents: harnesses });
  const options = [{ value: "", label: "None" }, ...startOptions(ready)];
  const choose = (key: string) => {
    const start = ready.find((start) => startKey(start) === key);
    // The mode's own entry is taken out first, so that a key without a start, as "None" gives,
    // saves the defaults without it. With defaults for plan and direct, "None" for plan leaves
    // direct's alone. The spread also allows for settings without defaults.
    const { [mode]: _was, ...others } = { ...settings.defaults };
    // A start that names no model is saved as its agent alone.
    onSave({ ...settings, defaults: start ? { ...others, [mode]: start.model ?? { agent: start.agent } } : others });
  };

  // Without a current start, or with an agent that is not among the harnesses, there is no harness
  // and the effort cell stays empty.
  const harness = harnesses.find(({ id }) => id === current?.agent);
  const efforts = harness ? effortOptions(harness, agents) : [];
  const effort = harness ? modeModelChoice(settings, harness, mode).effort : "";
  return (
    <tr>
      <td>{name}</td>
      <td>
        <Select label={`${name} model`} value={current ? startKey(current) : ""} options={options} onChange={choose} />
      </td>
      <td>
        {harness && efforts.length > 0 && (
          <Select
            label={`${name} effort`}
            value={effort}
            options={withDefaultOption(efforts, effort)}
            onChange={(effort) => onSave(setModeModel(settings, harness, mode, { effort }))}
          />
        )}
      </td>
    </tr>
  );
}
