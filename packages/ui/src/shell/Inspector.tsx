// The inspector of a part or a net, with the side chat about it, as a stage's drawer shows it.

import { entryOf, type ProjectState } from "@gavrovesk/protocol/state";
import { SideChat } from "../chat/SideChat.js";
import { useCan } from "../client.js";
import { anchorKey, anchorMatches } from "../lib/anchors.js";
import { useChatActions, useGetAgent } from "./actions.js";
import { useProbe } from "./analysis.js";
import { PIECES } from "./pieces.js";
import { type InspectTarget, selectionAnchor } from "./selection.js";
import type { Shell } from "./state.js";

/**
 * Shows the inspected part or net, and beside it the side chat if that chat is about the same
 * thing. The target becomes an anchor, and the anchor's key serves as the name by which the views,
 * KiCad and the chat know it. Both views share `common`; the part's view also gets a version and
 * the way to undo a replacement.
 */
export function Inspector({ shell, project, target }: { shell: Shell; project: ProjectState; target: InspectTarget }) {
  const { place, pane, sideChat, kicad, restores, toasts } = shell;
  const { threads } = place.state;
  const can = useCan();
  const anchor = selectionAnchor(target);
  const name = anchorKey(anchor);
  // A side chat about something else stays the current one but isn't drawn here.
  const side = anchorMatches(sideChat.current?.anchor, anchor) ? sideChat.current : null;
  // Null when no thread is found for the side chat, such as before it has one. The chat then gets
  // no onOpen, as there is nothing to open in the pane.
  const thread = entryOf(threads, side?.threadId ?? "") ?? null;
  const actions = useChatActions(shell, thread?.id ?? null);
  const onGetAgent = useGetAgent(shell);

  // Closes the side chat first, so the same thread doesn't show twice, and unfolds the pane, or
  // the chat would open out of sight.
  const openInPane = (threadId: string) => {
    sideChat.close();
    pane.fold(false);
    place.navigate({ thread: threadId });
  };
  const showInKicad = () => kicad.show(target.kind === "part" ? { refs: [name] } : { net: name });
  const common = {
    project,
    chat: side && (
      <SideChat
        project={project}
        thread={thread}
        harnesses={shell.harnesses}
        actions={actions}
        startMode={pane.startMode}
        picked={pane.picked}
        anchor={anchor}
        onGetAgent={onGetAgent}
        onSend={sideChat.send}
        onOpen={thread ? () => openInPane(thread.id) : undefined}
        onClose={sideChat.close}
      />
    ),
    // Needs just the anchor, so a question can be asked while no side chat is open.
    onAskAbout: (label: string, text: string) => sideChat.askAbout(anchor, label, text),
    onPlot: useProbe(shell, project.id),
    onShowInKicad: kicad.live?.board && can("kicad.show") ? showInKicad : undefined,
  };

  // Keyed by name, so another net or part mounts a fresh view and nothing typed or loaded for the
  // last one carries over.
  if (target.kind === "net") return <PIECES.NetInspectorView key={name} {...common} name={name} />;
  return (
    <PIECES.PartInspectorView
      key={name}
      {...common}
      partRef={name}
      version={shell.design.versions.part}
      onReplaced={(text, before) => toasts.show({ text, ...restores.undoable(project.id, { before }) })}
    />
  );
}
