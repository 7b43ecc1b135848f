// What the hub pushes only when it changes is asked for once per connection.

import type { HarnessInfo } from "@gavrovesk/protocol/wire/agents";
import type { SetupState } from "@gavrovesk/protocol/wire/system";
import { useRef } from "react";
import { type ClientSnapshot, useAsk, useCan, useClient, useSnapshot } from "../client.js";
import { useOnChange, useStable } from "../kit.js";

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
  usePrograms();
}

/** Notices what the person installs or upgrades while the page is open, and has everything asked again then. */
function usePrograms(): void {
  const client = useClient();
  const can = useCan();
  const programs = useSnapshot(({ system }) => system && programsIn(system));
  const known = useRef(programs);
  useOnChange(programs, () => {
    if (known.current !== null && programs !== null) client.set({ hellos: client.snapshot.hellos + 1 });
    known.current = programs;
  });
  const backFromInstalling = useStable(() => {
    const lacks = client.snapshot.system?.rows.some(({ group, dot }) => group === "required" && dot === "missing");
    if (!lacks || !can("system.status")) return;
    client.request("system.status", {}).then(
      (system) => client.set({ system }),
      () => {},
    );
  });
  useOnChange(null, () => {
    addEventListener("focus", backFromInstalling);
    return () => removeEventListener("focus", backFromInstalling);
  });
}

/** Those that answers depend on, with their versions. */
const programsIn = ({ rows }: SetupState): string =>
  rows
    .flatMap(({ id, dot, state }) =>
      ["kicad", "git", "spice"].includes(id) && dot === "ready" ? `${id} ${state}` : [],
    )
    .join();

const NONE: readonly HarnessInfo[] = [];

export function useHarnesses(): readonly HarnessInfo[] {
  const agents = useSnapshot((snapshot) => snapshot.agentList);
  // An install makes the program of an agent available that was listed already.
  const installing = useSnapshot((snapshot) => snapshot.system?.busy ?? null);
  return (
    useAsk("harness.list", {}, { version: JSON.stringify([agents?.agents, installing]) }).answer?.harnesses ?? NONE
  );
}
