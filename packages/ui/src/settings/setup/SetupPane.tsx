// What this computer has and lacks. The hub decides every row's words and actions; here they are only drawn.

import { setupCount } from "@gavrovesk/protocol/setup";
import { useClient, useSnapshot } from "../../client.js";
import { Loading, useOnChange } from "../../kit.js";
import { CheckAgain, Section } from "../controls.js";
import { useRequests } from "../requests.js";
import { SetupRowView } from "./SetupRowView.js";

/**
 * Reads the system state into the snapshot and draws its rows in sections. The keys here pick the
 * rows by their group and their order is that of the sections, so a row of another group is not
 * drawn. A look and a row's action both store the hub's whole answer, from which the pane is drawn
 * again.
 */
const SETUP_GROUPS = { required: "Required", agents: "Agents", optional: "Optional" };

export function SetupPane() {
  const client = useClient();
  const state = useSnapshot((snapshot) => snapshot.system);
  // Apart from act, so that the check button is busy only while looking. The rows take their busy
  // state from the hub's.
  const looks = useRequests();
  const { act } = useRequests();
  const look = (refresh: boolean) => async () =>
    client.set({ system: await client.request("system.status", { refresh }) });
  useOnChange(null, () => looks.load(look(false)));
  // The first call fixes the row, and the function it gives takes the action and an optional
  // value.
  const onAct = (item: string) => (action: string, value?: string) =>
    act(async () => client.set({ system: await client.request("system.act", { item, action, value }) }));

  return (
    <>
      <div className="row pane-tools">
        <span className="end">
          <CheckAgain busy={looks.busy} onClick={() => looks.act(look(true))} />
        </span>
      </div>
      {!state && <Loading />}
      {Object.entries(SETUP_GROUPS).map(([group, label]) => {
        const rows = state?.rows.filter((row) => row.group === group);
        if (!state || !rows?.length) return null;
        const lacking = setupCount(rows);
        // One agent will do, however many are listed.
        const words = group === "agents" ? "Set up one" : `${lacking} to set up`;
        // For agents the count only decides whether there is a badge: 3 reads "Set up one" there
        // and "3 to set up" elsewhere. At 0 this is false, which React draws as nothing.
        const note = lacking > 0 && <span className="badge warn">{words}</span>;
        return (
          <Section key={group} label={label} note={note}>
            <div className="card">
              {rows.map((row) => (
                <SetupRowView key={row.id} row={row} busy={state.busy} onAct={onAct(row.id)} />
              ))}
            </div>
          </Section>
        );
      })}
      {state && <p className="small faint">Node {state.node.replace(/^v/, "")}</p>}
    </>
  );
}
