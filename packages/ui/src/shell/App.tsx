// The root view: the locked screen, or the workspace of rail, stage and agent pane. The shell's state lives here, above
// both, so that signing out and in again comes back to the same place.

import "./shell.css";
import { entryOf } from "@gavrovesk/protocol/state";
import { type CSSProperties, useMemo, useRef } from "react";
import { DiagramContext } from "../chat/diagram-saver.js";
import { useSnapshot } from "../client.js";
import { DeskContext, StageContext, watchPresses } from "../desk.js";
import {
  Boundary,
  DesignContext,
  DrawerOfferContext,
  ErrorNotice,
  KeptFocus,
  Splitter,
  Tooltips,
  UnsentContext,
  useLeaveQuestion,
  useOnChange,
  useStable,
} from "../kit.js";
import { type StageId, stageLabel } from "../stages/list.js";
import { AgentColumn } from "./AgentColumn.js";
import { useDiagramSaver } from "./actions.js";
import { AGENT, AGENT_SHARE, RAIL, useColumnWidths } from "./columns.js";
import { useDesktopCommands } from "./commands.js";
import { Dialogs } from "./Dialogs.js";
import { useAgentPointer, useReportedView, useUnfoldForDrafts } from "./following.js";
import { useHubStates } from "./hub-states.js";
import { KeptScrolls } from "./KeptScrolls.js";
import { MissingNotice } from "./MissingNotice.js";
import { useAddress } from "./route.js";
import { SidebarRail } from "./SidebarRail.js";
import { StageArea } from "./StageArea.js";
import { Connecting } from "./signin/Connecting.js";
import { LockedScreen } from "./signin/LockedScreen.js";
import { type Shell, useShell } from "./state.js";
import { useStrays } from "./strays.js";
import { Toast } from "./toast.js";
import { UpdatedNotice } from "./UpdatedNotice.js";
import { Welcome } from "./Welcome.js";

/**
 * Holds the shell, runs the hooks that tie it to the address, the desktop and the hub, and then
 * draws either the locked screen or the workspace with its dialogs. The hooks stand before that
 * choice, so they run on both screens and in the same order. Contexts hand the design, the diagram
 * saver, the desk and the question of unsent text to views deep below without passing them through
 * each level. Workspace lays out the columns from two widths, which its splitters change.
 */
export function App() {
  const shell = useShell();
  const locked = useSnapshot((snapshot) => snapshot.locked);
  const saveDiagram = useDiagramSaver(shell);
  useHubStates();
  useAddress(shell);
  useDesktopCommands(shell);
  useAgentPointer(shell);
  useUnfoldForDrafts(shell);
  useReportedView(shell);
  useStrays(shell);
  useOnChange("", watchPresses);
  useLeaveQuestion(shell.hasUnsent);
  // Built above the locked check like the other hooks, though only the workspace and the dialogs
  // read it.
  const desk = useDeskContext(shell);

  if (locked) return <LockedScreen />;
  return (
    <DesignContext value={shell.selection.designContext}>
      <DiagramContext value={saveDiagram}>
        <DeskContext value={desk}>
          <UnsentContext value={shell.hasUnsent}>
            <Workspace shell={shell} />
            <Dialogs shell={shell} />
          </UnsentContext>
        </DeskContext>
        {shell.toast && <Toast note={shell.toast} onDismiss={() => shell.toasts.show(null)} />}
        <Tooltips />
        <KeptFocus />
      </DiagramContext>
    </DesignContext>
  );
}

/** A failure that no view shows is told, with the way to the stage where it stands. */
function useDeskContext({ place: { state, projectId, stage, navigate }, toasts, desk }: Shell) {
  // The project is handed in, since a failure may belong to another one than is open by now. The
  // toast's action then goes to both that project and the stage.
  const tell = useStable((project: string | null, stage: StageId, error: string) => {
    const action = { label: `Open ${stageLabel(stage)}`, run: () => navigate({ project, stage }) };
    // Found only for another project, whose name then leads the text: "Amp: no netlist" rather
    // than just "no netlist".
    const other = project !== projectId && entryOf(state.projects, project ?? "");
    // False for another project: its stage bears the same id as one of the open project, so the id
    // alone would point to the wrong place.
    const leadsTo = project === projectId && stage;
    toasts.show({ text: other ? `${other.name}: ${error}` : error, error: true, action, leadsTo });
  });
  // Kept between renders, because a new object would make every reader of the context render
  // again. The projectId is bound here and handed to `tell`, which compares it with the open
  // project.
  return useMemo(
    () => ({ desk, stage, onUnseen: (stage: StageId, error: string) => tell(projectId, stage, error) }),
    [desk, stage, projectId, tell],
  );
}

function Workspace({ shell }: { shell: Shell }) {
  // Both are part of the Boundary's key, so a change of either mounts the stage anew and drops an
  // error caught in the old one. AgentColumn is keyed by the project alone, and so outlives a
  // change of stage.
  const { project, stage } = shell.place;
  // Without a connection the workspace stays mounted, marked as busy, with Connecting drawn beside
  // it, so what the views hold isn't lost. Welcome waits for the connection, since before it a
  // missing project proves nothing.
  const connected = useSnapshot((snapshot) => snapshot.connected);
  const { rail, setRail, agent, setAgent } = useColumnWidths();
  // The width when a drag began, shared by both splitters as one is dragged at a time. Distances
  // count from there: a rail of 240 dragged by 30 becomes 270, while an agent pane of 400 becomes
  // 370, as it lies on the other side of its splitter. The pane starts from its share of the
  // window if its kept width is larger, or the first part of the drag would move nothing.
  const dragFrom = useRef(0);
  // The cast is needed because React's CSSProperties knows no custom properties.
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
          onReset={() => setRail(null)}
        />
        <main className="stage">
          <UpdatedNotice />
          {project && <MissingNotice shell={shell} />}
          <ErrorNotice error={shell.design.folderError}>
            <button type="button" className="button sm" onClick={shell.design.readFolder}>
              Check again
            </button>
          </ErrorNotice>
          <Boundary key={`${project?.id} ${stage} ${shell.design.kicadMissing}`}>
            <KeptScrolls desk={shell.desk} stage={stage} />
            <StageContext value={true}>
              <DrawerOfferContext value={shell.following.offer}>
                {project ? <StageArea shell={shell} project={project} /> : connected && <Welcome shell={shell} />}
              </DrawerOfferContext>
            </StageContext>
          </Boundary>
        </main>
        {project && !shell.pane.folded && (
          <Splitter
            label="Resize agent panel"
            size={{ ...AGENT, value: agent }}
            onStart={() => (dragFrom.current = Math.min(agent, innerWidth * AGENT_SHARE))}
            onDrag={(distance) => setAgent(dragFrom.current - distance)}
            onReset={() => setAgent(null)}
          />
        )}
        {project && <AgentColumn key={project.id} shell={shell} project={project} />}
      </div>
      {!connected && <Connecting />}
    </>
  );
}
