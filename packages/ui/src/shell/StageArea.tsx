// The current stage with its inputs, or the notice of what it lacks.

import { looseText } from "@gavrovesk/protocol/kicad/loose";
import type { ProjectState, ThreadMode } from "@gavrovesk/protocol/state";
import { useCan } from "../client.js";
import { EmptyState, Loading, useActions } from "../kit.js";
import { NoBoard, NoSchematic } from "../stages/absent.js";
import type { InspectorProps, StageProps } from "../stages/inputs.js";
import { STAGE_VIEWS as VIEWS } from "../stages/table.js";
import { useHistoryActions } from "./actions.js";
import { useRemoved, useRfApi } from "./analysis.js";
import { Inspector } from "./Inspector.js";
import { PIECES } from "./pieces.js";
import type { Shell } from "./state.js";

/**
 * Chooses the view for the current stage and hands it what it needs from the shell. The order of
 * the checks matters: first the stages that need no design, then an unreadable folder, a missing
 * design, and a missing schematic or board. Parts and nets follow, which are drawn even while the
 * design loads; the others wait for it. Shared props are gathered once in `common` and `inspector`
 * and spread into the views.
 */
const NEED_SCHEMATIC = ["parts", "nets", "schematic", "simulate"];
/**
 * The review is in neither list, so it is drawn with a schematic or a board alone.
 */
const NEED_BOARD = ["layout", "fab"];

export function StageArea({ shell, project }: { shell: Shell; project: ProjectState }) {
  const { place, pane, selection, views, kicad } = shell;
  const { info, design, board, versions } = shell.design;
  const { stage, state } = place;
  const can = useCan();
  const history = useHistoryActions(shell);
  const rf = useRfApi(shell, project.id);
  const onRemoved = useRemoved(shell, project.id);
  const { onInspect } = useActions({
    // Toggles whether the part is attached, but inspects it either way: a second click detaches it
    // and leaves its inspector open.
    onInspect(ref: string, isAttached: boolean) {
      selection.pickPart(isAttached ? null : ref);
      selection.inspectHere({ kind: "part", ref });
    },
  });

  const common: StageProps = {
    project,
    onAsk: pane.onAsk,
    // A function, so the view decides where and whether the panel is drawn. What the view gives in
    // `extra` comes last and wins.
    historyPanel: (extra) => (
      <PIECES.HistoryPanel project={project} threads={state.threads} actions={history} {...extra} />
    ),
  };
  const { inspected } = selection;
  const inspector: InspectorProps = {
    aside: inspected && <Inspector shell={shell} project={project} target={inspected} />,
    onCloseAside: selection.closeInspector,
  };
  // Undefined where KiCad may not be launched. The handlers made from it below are then undefined
  // too, so one check of the right serves them all.
  const onOpenInKicad = can("kicad.launch") ? kicad.openFile : undefined;
  // Meant for a design with a board: the layout and simulation get it only if there is one, and
  // the fab stage is reached only with one.
  const stackup = () => (
    <PIECES.StackupPanel
      projectId={project.id}
      version={versions.board}
      onOpenKicad={onOpenInKicad && (() => onOpenInKicad(board))}
    />
  );
  // Looks through the project's chats, not just the open one, as a turn in any of them may be
  // changing what the view shows.
  const running = (mode: ThreadMode) => place.threads.some((thread) => thread.mode === mode && thread.runningTurn);

  if (stage === "enclosure")
    return <EmptyState c="enclosure" text="Planned" hint="Cases and front panels can’t be designed here yet." />;
  // Stands before the checks of the folder, so a brief can be written where there is no design yet
  // or the folder can't be read.
  if (stage === "brief") {
    return (
      <VIEWS.brief
        {...common}
        {...inspector}
        threads={state.threads}
        version={versions.brief}
        marked={selection.briefMarks}
        planRunning={running("plan")}
        canReveal={can("os.reveal")}
        onNewPlanChat={pane.newPlanChat}
        onRestore={history.restoreBrief}
        onItem={selection.setBriefItem}
      />
    );
  }
  // Says little, because the notice above the stage already tells the error and offers to check
  // again.
  if (shell.design.folderError) return <EmptyState c={stage} text="No design" />;
  // Needs `info`: without it the design is merely not loaded, and "No design" would be claimed too
  // early. Loose KiCad files are named first, and only without them does the hint say that the
  // folder is empty.
  if (info && !design) {
    const action = { label: "Open Brief", run: () => place.navigate({ stage: "brief" }) };
    const hint = "This folder holds no KiCad project yet. Say in the Brief what to build, and an agent draws it.";
    return <EmptyState c={stage} text="No design" hint={looseText(info.loose) || hint} action={action} />;
  }
  // Skipped while the design loads, so that a schematic or board isn't called missing before it is
  // known.
  if (design) {
    // Opens the project if there is one, then the schematic, then the board.
    const onOpen = onOpenInKicad && (() => onOpenInKicad(design.pro ?? design.sch ?? board));
    if (!design.sch && NEED_SCHEMATIC.includes(stage)) return <NoSchematic c={stage} onOpen={onOpen} />;
    if (!board && NEED_BOARD.includes(stage)) return <NoBoard c={stage} onOpen={onOpen} />;
  }
  // Comes before the wait for the design, as this view and the nets take versions rather than the
  // design itself.
  if (stage === "parts") {
    return (
      <VIEWS.parts
        {...common}
        {...inspector}
        version={versions.parts}
        briefVersion={versions.briefData}
        selected={selection.lines}
        inspected={inspected?.kind === "part" ? inspected.ref : null}
        onSelect={selection.selectLines}
        onInspect={onInspect}
        onGaps={shell.setGaps}
      />
    );
  }
  if (stage === "nets") {
    return (
      <VIEWS.nets
        {...common}
        {...inspector}
        version={versions.nets}
        selected={selection.inspectedNet}
        attached={selection.nets}
        netlist={shell.design.netlist}
        onOpen={selection.openNet}
      />
    );
  }
  // The views below can count on both being there, and TypeScript knows it from here on too.
  if (!info || !design) return <Loading />;

  switch (stage) {
    case "schematic":
    case "layout": {
      // Both stages use one view, and `kind` tells it which. Only the layout has a stackup, and
      // only with a board.
      const own =
        stage === "layout"
          ? {
              kind: "pcb" as const,
              view: views.pcb,
              setView: views.setPcb,
              stackup: board ? stackup : undefined,
            }
          : { kind: "sch" as const, view: views.sch, setView: views.setSch };
      return (
        <VIEWS.design
          {...common}
          {...inspector}
          rf={rf}
          isWaived={shell.review.isWaived}
          layoutVersion={versions.layout}
          simVersion={versions.sim}
          {...own}
          info={info}
          thread={views.thread}
          threads={place.threads}
          picked={selection.picked}
          nets={selection.nets}
          onPick={selection.pick}
          openInKicad={kicad.openFiles}
          onOpenInKicad={onOpenInKicad}
          kicadLive={kicad.live}
          followKicad={kicad.follow}
          onFollowKicad={kicad.setFollow}
        />
      );
    }
    case "simulate":
      return (
        <VIEWS.simulate
          {...common}
          {...inspector}
          version={versions.sim}
          onPick={selection.setPickedBench}
          onRemoved={onRemoved}
          rf={rf}
          pcb={board}
          pcbVersion={versions.board}
          stackup={board ? stackup : undefined}
        />
      );
    // Gets no inspector, unlike the design's stages, and is told whether a chat in mode "direct"
    // is running.
    case "fab":
      return (
        <VIEWS.fab
          {...common}
          version={versions.fab}
          pcbVersion={versions.board}
          sheetsVersion={versions.sheets}
          findingsVersion={shell.review.version}
          chatRunning={running("direct")}
          canInstall={can("kikit.install")}
          stackup={stackup}
        />
      );
    // The base is the commit of the open chat's first step, or null without a chat or a step.
    case "review":
      return (
        <VIEWS.review
          {...common}
          baseCommit={place.thread?.steps[0]?.commit ?? null}
          {...shell.review}
          designVersion={versions.design}
          onOpen={views.openTarget}
        />
      );
  }
}
