// The application's version, and the ways to its licences and to what it reports.

import { bracketed, plural } from "@gavrovesk/protocol/text";
import type { UsageState } from "@gavrovesk/protocol/wire/usage";
import { useState } from "react";
import { useClient, useHubComputer, useSnapshot } from "../../client.js";
import { Chevron, useAppIcon, useOnChange } from "../../kit.js";
import { readNotices } from "../licences/notices.js";
import type { SettingsPaneProps } from "../panes.js";
import { useRequests } from "../requests.js";
import { UsageDialog } from "./UsageDialog.js";

/**
 * Shows the version and leads on to the licences and the usage statistics. Opening it starts
 * separate loads, so a slow answer does not hold back the others. The usage and system answers go
 * into the client's snapshot and are read back from there, while the package count stays in this
 * pane.
 */
export function AboutPane({ onPane }: SettingsPaneProps) {
  const client = useClient();
  const { load } = useRequests();
  const icon = useAppIcon();
  const computer = useHubComputer();
  // UsageDialog writes its answer to the same place, so the words of the row below follow a
  // changed choice at once.
  const usage = useSnapshot((snapshot) => snapshot.usage);
  const system = useSnapshot((snapshot) => snapshot.system);
  const [packages, setPackages] = useState<number | null>(null);
  const [showsUsage, setShowsUsage] = useState(false);
  useOnChange(null, () => {
    void load(async () => client.set({ usage: await client.request("usage.status", {}) }));
    void load(async () => client.set({ system: await client.request("system.status", { refresh: false }) }));
    // The whole file is parsed for this one number. Until it is there, packages stays null and the
    // row has no words, which keeps "not loaded" apart from a count of 0.
    void load(async () => setPackages((await readNotices()).entries.length));
  });
  return (
    <>
      <div className="about-head">
        <img src={icon} width={64} height={64} alt="" />
        <h3 className="heading">Gavro Vesk</h3>
        <p className="small muted">{system && `Version ${system.vesk}${bracketed(system.build)}`}</p>
      </div>
      <div className="card list">
        <Way
          label="Third-party"
          words={packages === null ? "" : plural(packages, "package")}
          onClick={() => onPane("licences")}
        />
        {usage && (
          <Way label="Usage statistics" words={usageWords(usage, computer)} onClick={() => setShowsUsage(true)} />
        )}
      </div>
      {showsUsage && usage && <UsageDialog usage={usage} onClose={() => setShowsUsage(false)} />}
    </>
  );
}

function Way({ label, words, onClick }: { label: string; words: string; onClick(): void }) {
  return (
    <button type="button" className="item" onClick={onClick}>
      {label}
      <span className="end muted">{words}</span>
      <Chevron />
    </button>
  );
}

/**
 * Blocked is tested first: with sharing chosen but blocked, the words are still "Off on" and the
 * computer's name.
 */
const usageWords = ({ blocked, choice }: UsageState, computer: string) =>
  blocked ? `Off on ${computer}` : choice === "none" ? "Not shared" : "Shared";
