// The project on disk, and the chats that are at work in it.

import type { ProjectState } from "@gavrovesk/protocol/state";
import { plural } from "@gavrovesk/protocol/text";
import { useAsk, useCan, useClient } from "../../client.js";
import { ConfirmButton, Dialog, ErrorNotice, Icon, IconButton, Spinner } from "../../kit.js";
import { stagedFiles } from "../../lib/history.js";
import { homeRelative, revealLabel } from "../../lib/os.js";
import { dayTimeText } from "../../lib/time.js";
import { MODE_LABELS } from "../../lib/turns.js";
import type { Shell } from "../state.js";

/**
 * Keyed by the kind of a file in the answer to project.info; a new kind needs an icon here.
 */
const FILE_ICONS = { project: "kicad", schematic: "schematic", board: "layout" } as const;

/**
 * Joins three sources: the hub's answer about the files on disk, the shell's threads for the chats
 * at work, and the shell's design for what is in use. The chats show at once, while the file lists
 * wait for the answer.
 */
export function ProjectInfoDialog({
  shell,
  project,
  onClose,
}: {
  shell: Shell;
  project: ProjectState;
  onClose(): void;
}) {
  const { place, kicad, design, toasts } = shell;
  const client = useClient();
  // Relies on the open design being the first of the list, as the shell's design has it. Before
  // the designs are known the list is empty, and so are both results.
  const { beside, elsewhere } = otherDesigns(design.info?.designs.map(({ pro }) => pro) ?? []);
  const can = useCan();
  // The tree serves as the question's version, so the files are asked for anew when it changes.
  const { answer: info, error } = useAsk("project.info", { projectId: project.id }, { version: project.tree });
  // Bars the removal as long as any chat is running a turn or holds staged changes, not only the
  // one in view.
  const isBusy = place.threads.some((thread) => thread.runningTurn || thread.draft);
  // Files without a release add nothing, and equal ones count once: three files with the releases
  // A, A and none give the one badge A.
  const releases = new Set(info?.files.flatMap((file) => file.kicad ?? []));
  // A chat that is running and also has a draft stands in both lists, once with its mode and once
  // with its number of staged files.
  const running = place.threads.filter((thread) => thread.runningTurn);
  const staged = place.threads.filter((thread) => thread.draft);
  // The dialog goes first, since it shows the very project that is being removed. The request
  // therefore runs through the toasts, not through an error notice in here.
  const remove = () => {
    onClose();
    void toasts.runToasted(() => client.request("project.remove", { projectId: project.id }));
  };
  // Only the thread is passed on; the dialog closes so that the chat isn't left behind it.
  const openThread = (thread: string) => {
    onClose();
    place.navigate({ thread });
  };

  // The spinner stands for an answer that is still to come, so it must stop for an error as well.
  // Here reveal is called without a path, unlike in the rows below, which name their file or
  // folder.
  const head = (
    <>
      {releases.size > 0 && <span className="badge">{[...releases].join(", ")}</span>}
      {!info && !error && <Spinner />}
      <span className="end">
        {can("os.reveal") && <IconButton c="reveal" label={revealLabel} onClick={() => kicad.reveal()} />}
      </span>
    </>
  );
  // Rows whose action this client may not use stay visible but disabled, because the list is also
  // there to be read. The footer is left out altogether where removing isn't allowed.
  return (
    <Dialog title={project.name} label="Project" head={head} width={560} className="project-info" onClose={onClose}>
      <div className="stack">
        <p className="mono cut muted" title={project.root}>
          {homeRelative(project.root)}
        </p>
        <ErrorNotice error={error} />
        {running.length + staged.length > 0 && (
          <div className="list">
            {running.map(({ id, title, mode }) => (
              <button key={id} type="button" className="item" onClick={() => openThread(id)}>
                <Spinner className="accent" />
                <span className="cut">{title}</span>
                <span className="end small faint">{MODE_LABELS[mode]}</span>
              </button>
            ))}
            {staged.map(({ id, title, draft }) => (
              <button key={id} type="button" className="item" onClick={() => openThread(id)}>
                <Icon c="chats" className="accent" />
                <span className="cut">{title}</span>
                <span className="end small faint">{plural(stagedFiles(draft!), "file")} staged</span>
              </button>
            ))}
          </div>
        )}
        {info?.files.length === 0 && <p className="faint">No KiCad project.</p>}
        {info && info.files.length > 0 && (
          <div className="list">
            {info.files.map(({ path, kind, modified }) => (
              <button
                key={path}
                type="button"
                className="item"
                disabled={!can(kind === "project" ? "os.reveal" : "kicad.launch")}
                onClick={() => (kind === "project" ? kicad.reveal(path) : kicad.openFile(path))}
              >
                <Icon c={FILE_ICONS[kind]} className="faint" />
                <span className="mono cut">{path}</span>
                {design.info?.unused.includes(path) && <span className="badge">Not in the design</span>}
                {kicad.live?.board === path ? (
                  <span className="badge ok">In KiCad · linked</span>
                ) : (
                  kicad.openFiles.includes(path) && <span className="badge">In KiCad</span>
                )}
                <span className="end small faint">{modified === null ? "—" : dayTimeText(modified)}</span>
              </button>
            ))}
          </div>
        )}
        {beside.length > 0 && (
          <p className="small muted">
            Also in this folder, not open: {beside.join(", ")}. To work on another one, copy its files to a folder of
            its own, and open that.
          </p>
        )}
        {elsewhere.length > 0 && (
          <p className="small muted">
            Each in a folder of its own, not open: {elsewhere.join(", ")}. To work on one, open its folder.
          </p>
        )}
        {info && info.outputs.length > 0 && (
          <div className="list">
            {info.outputs.map(({ path, files }) => (
              <button
                key={path}
                type="button"
                className="item"
                disabled={!can("os.reveal")}
                onClick={() => kicad.reveal(path)}
              >
                <Icon c="folder" className="faint" />
                <span className="mono cut">{path}/</span>
                <span className="end small faint">{plural(files, "file")}</span>
              </button>
            ))}
          </div>
        )}
      </div>
      {can("project.remove") && (
        <footer>
          <ConfirmButton
            label="Remove from Vesk"
            title={isBusy ? "A chat is at work here, or has staged changes" : "The folder and its files stay"}
            question={removalText(project, place.threads.length)}
            disabled={isBusy}
            onConfirm={remove}
          />
        </footer>
      )}
    </Dialog>
  );
}

/** A folder that is opened again is a new project, which chats and records of the old one don't belong to. */
function removalText({ comments, checkpoints, restores }: ProjectState, chats: number): string {
  // One record of any sort is enough for the warning. With no chats and a single checkpoint the
  // sum is 1 and the warning shows; at 0 there is nothing to lose, and only the first sentence is
  // left.
  const hasRecords = chats + comments.length + checkpoints.length + restores.length > 0;
  const loses = " Its chats, comments and History are gone from Vesk, also when it is opened again.";
  return `The folder and its files stay.${hasRecords ? loses : ""}`;
}

/** The designs that aren't open: those that share a folder, and those that have one to themselves. */
function otherDesigns([open, ...others]: readonly string[]) {
  // The folder with its slash: "psu/psu.kicad_pro" gives "psu/". Without a slash lastIndexOf gives
  // -1, the slice ends at 0 and the result is empty, which stands for the project's own folder.
  // The default covers a list without an open design.
  const folderOf = (pro = "") => pro.slice(0, pro.lastIndexOf("/") + 1);
  // The count includes the design itself, so 1 means that no other shares its folder. The open
  // design is counted too, and one that lies directly in the project's folder never passes as
  // alone.
  const isAlone = (pro: string) =>
    folderOf(pro) !== "" && [open, ...others].filter((other) => folderOf(other) === folderOf(pro)).length === 1;
  // With "amp.kicad_pro" open, "old.kicad_pro" goes to beside and "psu/psu.kicad_pro" to
  // elsewhere. The open design is in neither, and each of the others is in exactly one.
  return { beside: others.filter((pro) => !isAlone(pro)), elsewhere: others.filter(isAlone) };
}
