// The stage while no project is open: what this computer still lacks, and the ways to a project.

import { agentReady } from "@gavrovesk/protocol/setup";
import type { RecentProject } from "@gavrovesk/protocol/wire/projects";
import type { SetupRow } from "@gavrovesk/protocol/wire/system";
import { useAsk, useCan, useClient, useSnapshot } from "../client.js";
import { Icon, Loading } from "../kit.js";
import { baseName, homeRelative } from "../lib/os.js";
import { PIECES } from "./pieces.js";
import type { Shell } from "./state.js";

/**
 * Waits on the loading view only while the system state is absent, this person may ask for it, and
 * the asking hasn't failed. After that the page always draws, with or without the setup card.
 */
export function Welcome({ shell }: { shell: Shell }) {
  const { folders } = shell;
  const can = useCan();
  const system = useSnapshot((snapshot) => snapshot.system);
  const toldOfSetup = can("system.status");
  // Null for three reasons: the state isn't there, the person may not see it, or `welcomeRows`
  // finds everything ready. Each drops the card and changes the heading to "No project open".
  const rows = system && toldOfSetup ? welcomeRows(system.rows) : null;
  const recent = useAsk("project.recent", can("project.add") && {}).answer?.kicad ?? [];
  // Its rows would push the button from under the pointer. A hub that can't tell them still opens projects.
  const unread = useAsk("system.status", !system && toldOfSetup && {}).error;
  // Stays below the hook calls, since React needs the same hooks in the same order on every
  // render.
  if (!system && toldOfSetup && !unread) return <Loading />;
  return (
    <div className="welcome">
      <h1>{rows ? "Welcome to Gavro Vesk" : "No project open"}</h1>
      {rows && <WelcomeSetup shell={shell} rows={rows} busy={system?.busy ?? null} />}
      {folders.offered && (
        <button type="button" className="button primary lg" disabled={folders.picking} onClick={folders.openFolder}>
          <Icon c="openFolder" />
          Open folder…
        </button>
      )}
      <RecentProjects recent={recent} onOpen={folders.openPath} />
    </div>
  );
}

function WelcomeSetup({ shell, rows, busy }: { shell: Shell; rows: SetupRow[]; busy: string | null }) {
  const client = useClient();
  const { SetupRowView } = PIECES;
  // The answer is the new system state and goes straight into the client's snapshot, from which
  // `Welcome` works out the rows and `busy` again.
  const act = (item: string, action: string, value?: string) =>
    shell.toasts.runToasted(async () =>
      client.set({ system: await client.request("system.act", { item, action, value }) }),
    );
  const choose = () => shell.openDialog({ kind: "settings", pane: "setup" });
  return (
    <div className="card">
      {rows.map((row) => (
        <SetupRowView key={row.id} row={row} busy={busy} onAct={(action, value) => act(row.id, action, value)}>
          {row.group === "agents" && row.dot === "missing" && !row.button && (
            <button type="button" className="button" onClick={choose}>
              Choose…
            </button>
          )}
        </SetupRowView>
      ))}
    </div>
  );
}

/**
 * With twelve recent projects, the first eight show in the order the hub gave them; nothing is
 * sorted here.
 */
const MOST_RECENT = 8;

/**
 * A project goes by its folder. The file name is added only where it differs: `main` in folder
 * `amp` shows "amp" and "main.kicad_pro", while `amp` in `amp` shows "amp" once.
 */
export function RecentProjects({ recent, onOpen }: { recent: readonly RecentProject[]; onOpen(pro: string): void }) {
  if (recent.length === 0) return null;
  return (
    <section className="recent-projects">
      <h2 className="label">Recent KiCad projects</h2>
      <div className="list">
        {recent.slice(0, MOST_RECENT).map(({ name, pro, root }) => (
          <button key={pro} type="button" className="item recent" title={root} onClick={() => onOpen(pro)}>
            <strong>{baseName(root)}</strong>
            {name !== baseName(root) && <span className="small muted">{name}.kicad_pro</span>}
            <span className="cut small faint">{homeRelative(root)}</span>
          </button>
        ))}
      </div>
    </section>
  );
}

/** KiCad, git and one row for all agents, without their finer controls; null once all three are ready. */
export function welcomeRows(all: readonly SetupRow[]): SetupRow[] | null {
  // Copies the row, because the one passed in belongs to the snapshot.
  const plain = (row: SetupRow): SetupRow => ({ ...row, choose: undefined, menu: [] });
  // KiCad comes before git whatever the order of `all`. An id without a row adds nothing, and so
  // doesn't count as unready below.
  const required = ["kicad", "git"].flatMap((id) => all.filter((row) => row.id === id)).map(plain);
  const ready = all.find(agentReady);
  if (ready && required.every((row) => row.dot === "ready")) return null;

  const agentThat = (dot: string) => all.find((row) => row.group === "agents" && row.dot === dot);
  // A running agent wins over a missing one, wherever the two stand in the list.
  const pending = agentThat("running") ?? agentThat("missing");
  const none: SetupRow = {
    id: "welcome:agent",
    group: "agents",
    name: "Agent",
    dot: "missing",
    state: "None",
    menu: [],
  };
  if (pending) {
    // The row's name becomes "Agent", so the agent's own name moves into the state, unless a run
    // or a sign-in has progress to tell there.
    const state = pending.dot === "running" || pending.signingIn ? pending.state : pending.name;
    return [...required, { ...plain(pending), name: "Agent", detail: undefined, state }];
  }
  // A ready agent gets this far only while KiCad or git is not ready.
  return [...required, ready ? { ...none, id: ready.id, dot: "ready", state: ready.name } : none];
}
