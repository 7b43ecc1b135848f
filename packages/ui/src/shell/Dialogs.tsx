// The shell's dialogs: the one that the person opened, and above it the question whether to let a device in.

import { gavroveskDesktop, useSnapshot } from "../client.js";
import { Boundary } from "../kit.js";
import { AllowDevicePrompt } from "./dialogs/AllowDevicePrompt.js";
import { ConnectComputerDialog } from "./dialogs/ConnectComputerDialog.js";
import { FeedbackDialog } from "./dialogs/FeedbackDialog.js";
import { OpenFolderDialog } from "./dialogs/OpenFolderDialog.js";
import { ProjectInfoDialog } from "./dialogs/ProjectInfoDialog.js";
import { lastRoot } from "./folders.js";
import { PIECES } from "./pieces.js";
import type { Shell } from "./state.js";

/**
 * Draws the dialog that `shell.dialog` names, if what it needs is there, and apart from it the
 * prompt for a waiting device. The Boundary is keyed by the dialog's kind, so an error in one
 * dialog doesn't outlast it, and the prompt stands outside and is untouched by such an error.
 */
export function Dialogs({ shell }: { shell: Shell }) {
  const { dialog, place } = shell;
  // Only the first in line is asked about; when it leaves the list, the next moves up and its id
  // as key gives it a fresh prompt. On a device nothing is asked.
  const waiting = useSnapshot((snapshot) => (snapshot.device ? undefined : snapshot.devices?.pending[0]));
  const close = () => shell.openDialog(null);
  // Closes only once the folder is added. If that fails, the dialog stays open and gets the
  // rejection through the returned promise.
  const openFolder = async (root: string) => {
    await shell.folders.add(root);
    close();
  };
  return (
    <div className="dialogs">
      <Boundary key={dialog?.kind}>
        {dialog?.kind === "folder" && (
          <OpenFolderDialog beside={lastRoot(shell.place)} onOpen={openFolder} onClose={close} />
        )}
        {dialog?.kind === "feedback" && <FeedbackDialog onClose={close} />}
        {dialog?.kind === "connect" && gavroveskDesktop?.connectComputer && (
          <ConnectComputerDialog desktop={gavroveskDesktop} onClose={close} />
        )}
        {dialog?.kind === "project" && place.project && (
          <ProjectInfoDialog shell={shell} project={place.project} onClose={close} />
        )}
        {dialog?.kind === "settings" && (
          <PIECES.SettingsDialog harnesses={shell.harnesses} pane={dialog.pane} onClose={close} />
        )}
      </Boundary>
      {waiting && <AllowDevicePrompt key={waiting.id} request={waiting} />}
    </div>
  );
}
