// The model and effort with which new chats of each mode start.

import type { Mode } from "@gavrovesk/protocol/agents";
import type { ProviderEntry } from "@gavrovesk/protocol/wire/agents";
import { useSnapshot } from "../../client.js";
import { Select, type SelectOption } from "../../kit.js";
import {
  defaultProviderModel,
  effortOptions,
  modeModelChoice,
  parseProviderModelRef,
  providerModelOptions,
  providerModelRef,
  setModeModel,
  withDefaultOption,
} from "../../lib/models.js";
import { MODE_LABELS } from "../../lib/turns.js";
import { Section } from "../controls.js";
import type { SettingsPaneProps } from "../panes.js";

const DEFAULT_MODEL_MODES: readonly Mode[] = ["plan", "direct"];

type Props = Pick<SettingsPaneProps, "harnesses" | "settings" | "onSave"> & { providers: readonly ProviderEntry[] };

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

function DefaultModelRow({ mode, providers, harnesses, settings, onSave }: Props & { mode: Mode }) {
  const agents = useSnapshot((snapshot) => snapshot.agents);
  const name = MODE_LABELS[mode];
  const current = defaultProviderModel(settings, mode, providers);
  const value = current ? providerModelRef(current) : "";
  const options: SelectOption[] = providerModelOptions(providers);
  if (!options.some((option) => option.value === value))
    options.unshift({ value, label: current?.model ?? "None", group: current?.provider });
  const choose = (value: string) => {
    const chosen = parseProviderModelRef(value);
    if (chosen) onSave({ ...settings, defaults: { ...settings.defaults, [mode]: chosen } });
  };

  const harness = harnesses.find(({ id }) => id === current?.agent);
  const efforts = harness ? effortOptions(harness, agents) : [];
  const effort = harness ? modeModelChoice(settings, harness, mode).effort : "";
  return (
    <tr>
      <td>{name}</td>
      <td>
        <Select label={`${name} model`} value={value} options={options} onChange={choose} />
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
