// What the daily usage report holds, and whether it is shared.

import type { UsageState } from "@gavrovesk/protocol/wire/usage";
import { useClient, useHubComputer } from "../../client.js";
import { Dialog } from "../../kit.js";
import { Check, Section } from "../controls.js";
import { useRequests } from "../requests.js";

/**
 * Shows the usage report and lets the person choose whether it is shared. It keeps no copy of the
 * choice: set sends it, the answer goes into the snapshot, and AboutPane hands the new usage down
 * again. The box therefore follows the hub's answer and not the click.
 */
export function UsageDialog({ usage: { choice, blocked, today }, onClose }: { usage: UsageState; onClose(): void }) {
  const client = useClient();
  const computer = useHubComputer();
  const { act, busy } = useRequests();
  // The answer replaces the whole usage state, so blocked and today change together with choice.
  // While blocked, the box is unticked whatever the choice is.
  const set = (share: boolean) => act(async () => client.set({ usage: await client.request("usage.set", { share }) }));
  return (
    <Dialog title="Usage statistics" className="usage-dialog" onClose={onClose}>
      <div className="stack">
        <p>
          Each day you use Gavro Vesk, at most one report: Gavro Vesk’s version, the operating system and its version,
          the processor type, the language, the KiCad version, and how many times each feature was used.
        </p>
        <p className="muted">
          Never: files, designs, chats, names, paths, addresses, or anything that identifies you or {computer}.
        </p>
        <Check label="Share" checked={choice !== "none" && !blocked} disabled={busy || blocked} onChange={set} />
        {blocked && <p className="faint">Off on {computer}</p>}
        {today && (
          <Section label="Today’s report">
            <pre className="text-block">{JSON.stringify(today, null, 2)}</pre>
          </Section>
        )}
      </div>
    </Dialog>
  );
}
