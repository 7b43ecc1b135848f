// Chooses a folder on the hub's computer, where no folder dialog of the system can.

import type { FolderListing } from "@gavrovesk/protocol/wire/projects";
import { useRef, useState } from "react";
import { useAsk, useClient } from "../../client.js";
import { Dialog, ErrorNotice, Icon, TextField, useAttempt, useOnChange } from "../../kit.js";
import { RecentProjects } from "../Welcome.js";

interface OpenFolderDialogProps {
  /** The folder of a project: it begins where that lies. */
  beside: string | null;
  /** Fails with the reason, which shows beside the path that was typed. */
  onOpen(path: string): Promise<void>;
  onClose(): void;
}

/**
 * Has two views, told apart by listing: null shows the recent projects, anything else the folders
 * at one path. Listing and opening share one useAttempt, so one runs at a time and the error of
 * either shows in the same place.
 */
export function OpenFolderDialog({ beside, onOpen, onClose }: OpenFolderDialogProps) {
  const client = useClient();
  const asked = useAsk("project.recent", {});
  // Empty also while the question is open, so an empty list alone doesn't mean that there are no
  // recent projects.
  const recent = asked.answer?.kicad ?? [];
  const [listing, setListing] = useState<FolderListing | null>(null);
  const { busy, error, run } = useAttempt();
  // Null means that the field shows the path of the listing. An empty string is different: the
  // person has cleared the field, and it must stay cleared.
  const [typed, setTyped] = useState<string | null>(null);
  // Without a path the hub picks the folder to begin with, for which it is given beside. The
  // listing is replaced only when the answer is there, so a folder that can't be read leaves the
  // old view with the error above it. Typed text is dropped, or it would hide the new path.
  const list = (path?: string) => {
    setTyped(null);
    return busy || run(async () => setListing(await client.request("fs.folders", { path, beside })));
  };
  // The first view would hold nothing but the way to the second.
  const onlyBrowse = !asked.loading && recent.length === 0;
  // Runs when it becomes known that there are no recent projects. Folders that the person is
  // already browsing are not replaced.
  useOnChange(onlyBrowse, () => onlyBrowse && !listing && void list());

  // Clicks during a request are ignored. A rejection of onOpen ends up in error, and the dialog
  // stays.
  const open = (path: string) => busy || run(() => onOpen(path));
  // What was typed goes before the folder shown, so a path can be opened without being listed.
  // Blanks alone count as nothing typed: with "  " in the field, the listing's path is opened.
  const openShown = () => listing && open(typed?.trim() || listing.path);
  // The button that was pressed is gone with the old view.
  const rows = useRef<HTMLDivElement>(null);
  // Each new path starts at the top, with the focus on the list so that the keyboard goes on from
  // there. In the view of recent projects the ref is null and nothing happens.
  useOnChange(listing?.path, () => {
    rows.current?.scrollTo(0, 0);
    rows.current?.focus();
  });

  return (
    <Dialog title="Open folder" width={520} className="open-folder" onClose={onClose}>
      <div className="stack">
        <ErrorNotice error={error} />
        {listing ? (
          <>
            <TextField
              mono
              label="Folder"
              title="One outside the home folder is opened by its path"
              value={typed ?? listing.path}
              onChange={setTyped}
              onKeyDown={({ key, nativeEvent }) => key === "Enter" && !nativeEvent.isComposing && openShown()}
            />
            <div ref={rows} className="list scroll folders" tabIndex={-1}>
              {listing.parent !== null && (
                <button type="button" className="item" data-repeats onClick={() => list(listing.parent!)}>
                  <Icon c="up" className="faint" />
                  Up
                </button>
              )}
              {listing.folders.map(({ name, path, project }) => (
                <button key={path} type="button" className="item" title={path} onClick={() => list(path)}>
                  <Icon c="folder" className="faint" />
                  <span className="cut">{name}</span>
                  {project && <span className="badge end">KiCad</span>}
                </button>
              ))}
              {listing.folders.length === 0 && <p className="item faint">No folders</p>}
            </div>
          </>
        ) : (
          <RecentProjects recent={recent} onOpen={open} />
        )}
      </div>
      <footer>
        {!(listing && onlyBrowse) && (
          <button type="button" className="button" data-autofocus onClick={() => (listing ? setListing(null) : list())}>
            {listing ? "Back" : "Browse…"}
          </button>
        )}
        {listing && (
          <button type="button" className="button primary end" onClick={openShown}>
            Open
          </button>
        )}
      </footer>
    </Dialog>
  );
}
