// What the hub pushes only when it changes is asked for once per connection.

import type { HarnessInfo } from "@gavrovesk/protocol/wire/agents";
import { type ClientSnapshot, useAsk, useCan, useClient, useSnapshot } from "../client.js";
import { useOnChange } from "../kit.js";

const FIELDS = {
  providers: "providers.list",
  system: "system.status",
  usage: "usage.status",
  devices: "devices.status",
} as const satisfies Partial<Record<keyof ClientSnapshot, string>>;

export function useHubStates(): void {
  const client = useClient();
  const can = useCan();
  const hellos = useSnapshot((snapshot) => snapshot.hellos);
  useOnChange(hellos, () => {
    if (hellos === 0) return;
    for (const [field, method] of Object.entries(FIELDS)) {
      if (!can(method)) continue;
      // After a failure the field stays as it was, and the next push or connection fills it.
      client.request(method, {}).then(
        (state) => client.set({ [field]: state }),
        () => {},
      );
    }
  });
}

const NONE: readonly HarnessInfo[] = [];

export function useHarnesses(): readonly HarnessInfo[] {
  const agents = useSnapshot((snapshot) => snapshot.agentList);
  // An install makes the program of an agent available that was listed already.
  const installing = useSnapshot((snapshot) => snapshot.system?.busy ?? null);
  return (
    useAsk("harness.list", {}, { version: JSON.stringify([agents?.agents, installing]) }).answer?.harnesses ?? NONE
  );
}
