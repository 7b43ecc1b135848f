// The root view: the locked screen, or the workspace of rail, stage and agent pane. The shell's state lives here, above
// both, so that signing out and in again comes back to the same place.

import "./shell.css";
import { type CSSProperties, useRef } from "react";
import { DiagramContext } from "../chat/diagram-saver.js";
import { useSnapshot } from "../client.js";
import { Boundary, DesignContext, Spinner, Splitter, Tooltips, useStoredSize } from "../kit.js";
import { AgentColumn } from "./AgentColumn.js";
import { useDiagramSaver } from "./actions.js";
import { useDesktopCommands } from "./commands.js";
import { Dialogs } from "./Dialogs.js";
import { useAgentPointer, useReportedView, useUnfoldForDrafts } from "./following.js";
import { useHubStates } from "./hub-states.js";
import { SidebarRail } from "./SidebarRail.js";
import { StageArea } from "./StageArea.js";
import { LockedScreen } from "./signin/LockedScreen.js";
import { type Shell, useShell } from "./state.js";
import { Toast } from "./toast.js";
import { Welcome } from "./Welcome.js";

export function App() {
  const shell = useShell();
  const locked = useSnapshot((snapshot) => snapshot.locked);
  const saveDiagram = useDiagramSaver(shell);
  useHubStates();
  useDesktopCommands(shell);
  useAgentPointer(shell);
  useUnfoldForDrafts(shell);
  useReportedView(shell);

  if (locked) return <LockedScreen />;
  return (
    <DesignContext value={shell.selection.designContext}>
      <DiagramContext value={saveDiagram}>
        <Workspace shell={shell} />
        <Dialogs shell={shell} />
        {shell.toast && <Toast note={shell.toast} onDismiss={() => shell.toasts.show(null)} />}
        <Tooltips />
      </DiagramContext>
    </DesignContext>
  );
}

const RAIL = { standard: 216, min: 160, max: 360 };
const AGENT = { standard: 520, min: 320, max: 1100 };
/** The most of the window that the agent pane takes; shell.css has the same figure. */
const AGENT_SHARE = 0.42;

function Workspace({ shell }: { shell: Shell }) {
  const { project, stage } = shell.place;
  const connected = useSnapshot((snapshot) => snapshot.connected);
  const [rail, setRail] = useStoredSize("rail", RAIL.standard, RAIL.min, RAIL.max);
  const [agent, setAgent] = useStoredSize("agent", AGENT.standard, AGENT.min, AGENT.max);
  const dragFrom = useRef(0);
  const widths = { "--rail": `${rail}px`, "--agent": `${agent}px` } as CSSProperties;

  return (
    <>
      <div className="workspace" style={widths} aria-busy={!connected}>
        <SidebarRail shell={shell} />
        <Splitter
          label="Resize stage list"
          size={{ ...RAIL, value: rail }}
          onStart={() => (dragFrom.current = rail)}
          onDrag={(distance) => setRail(dragFrom.current + distance)}
          onReset={() => setRail(RAIL.standard)}
        />
        <main className="stage">
          <Boundary key={`${project?.id} ${stage}`}>
            {project ? <StageArea shell={shell} project={project} /> : connected && <Welcome shell={shell} />}
          </Boundary>
        </main>
        {project && !shell.pane.folded && (
          <Splitter
            label="Resize agent panel"
            size={{ ...AGENT, value: agent }}
            onStart={() => (dragFrom.current = Math.min(agent, innerWidth * AGENT_SHARE))}
            onDrag={(distance) => setAgent(dragFrom.current - distance)}
            onReset={() => setAgent(AGENT.standard)}
          />
        )}
        {project && <AgentColumn key={project.id} shell={shell} project={project} />}
      </div>
      {!connected && (
        <div className="toast connecting" role="status">
          <Spinner />
          Connecting…
        </div>
      )}
    </>
  );
}
