// The frame of the settings: the list of panes, the one error line, and the writing of the agents' settings.

import { type AgentSettings, emptySettings } from "@gavrovesk/protocol/agents";
import { useState } from "react";
import { useClient, useSnapshot } from "../client.js";
import { Boundary, Dialog, ErrorNotice, Notice, useFailure, useOnChange } from "../kit.js";
import { readStored, writeStored } from "../lib/storage.js";
import { useConnections } from "./connections.js";
import { type PaneEntry, SETTINGS_PANES, type SettingsDialogProps, type SettingsPaneProps } from "./panes.js";
import { ErrorLine, useRequests } from "./requests.js";
import "./settings.css";

/**
 * Shows one pane at a time beside the list of those that this device may see. The chosen pane's id
 * is kept in the browser, so the next opening starts there unless the caller asks for another. The
 * agents' settings go from the snapshot through useAgentSettings into the pane, and come back
 * through onSave, whose answer replaces them in the snapshot.
 */
const PANE_KEY = "gavrovesk.settingsPane";
/** Other names of panes that a browser may have kept. */
const RENAMED = new Map([
  ["system", "setup"],
  ["devices", "remote"],
]);

export function SettingsDialog({ harnesses, pane: asked, onClose }: SettingsDialogProps) {
  const device = useSnapshot((snapshot) => snapshot.device);
  const problem = useSnapshot((snapshot) => snapshot.agents?.problem);
  const [error, setFailure] = useFailure();

  const panes = SETTINGS_PANES.filter(({ when }) => when?.(device) ?? true);
  // An id is renamed before it is looked up, so a kept "devices" finds "remote". Null, or a pane
  // that is filtered out here, gives undefined, and each caller then has its own fallback.
  const find = (id: string | null) => panes.find((pane) => pane.id === (RENAMED.get(id ?? "") ?? id));
  // The last fallback must exist: a "setup" pane hidden by its own condition would leave pane
  // undefined, and pane.id would throw.
  const [pane, setPane] = useState(() => find(asked) ?? find(readStored(PANE_KEY)) ?? find("setup")!);
  useOnChange(asked, () => setPane(find(asked) ?? pane));
  const choose = (id: string) => {
    setPane(find(id) ?? pane);
    // The panes share one error line, so a failure from the pane that is left must not stand above
    // the next.
    setFailure(null);
    writeStored(PANE_KEY, id);
  };

  return (
    <Dialog title="Settings" className="settings" onClose={onClose}>
      <div>
        <nav className="list" aria-label="Settings sections">
          {panes.map(({ id, label }) => (
            <button
              key={id}
              type="button"
              className="item"
              aria-current={id === pane.id ? "page" : undefined}
              onClick={() => choose(id)}
            >
              {label}
            </button>
          ))}
        </nav>
        <div className="sheet">
          <ErrorNotice error={error} />
          {problem && <Notice tone="warn" text="settings.json ignored" title={problem} />}
          <ErrorLine value={setFailure}>
            <Pane pane={pane} harnesses={harnesses} onPane={choose} />
          </ErrorLine>
        </div>
      </div>
    </Dialog>
  );
}

/**
 * The connections are held outside the keyed element and outlive a switch of panes, while the view
 * below the key starts afresh.
 */
function Pane({ pane: { id, View }, ...props }: { pane: PaneEntry } & Pick<SettingsPaneProps, "harnesses" | "onPane">) {
  const settings = useAgentSettings();
  const connections = useConnections();
  return (
    <div key={id} className="pane scroll stack">
      <Boundary>
        <View {...props} {...settings} connections={connections} />
      </Boundary>
    </div>
  );
}

/** A change shows at once, and until its write has ended. */
function useAgentSettings(): Pick<SettingsPaneProps, "settings" | "onSave"> {
  const client = useClient();
  const { act } = useRequests();
  const saved = useSnapshot((snapshot) => snapshot.agents?.settings);
  const [writing, setWriting] = useState<AgentSettings | null>(null);
  const onSave = async (settings: AgentSettings) => {
    setWriting(settings);
    await act(async () => client.set({ agents: await client.request("settings.write", { settings }) }));
    // Only the latest write clears the value. If B is saved while A is being written, the end of A
    // finds B here and leaves it showing.
    setWriting((latest) => (latest === settings ? null : latest));
  };
  return { settings: writing ?? saved ?? emptySettings(), onSave };
}
