// The lines above every stage while a program that the work needs is missing, or a part of the schematic.

import { looseText, oldFilesText } from "@gavrovesk/protocol/kicad/loose";
import { unreadText } from "@gavrovesk/protocol/kicad/sheets";
import { NOT_WORKING, TOO_OLD } from "@gavrovesk/protocol/setup";
import type { SetupRow } from "@gavrovesk/protocol/wire/system";
import { useSnapshot } from "../client.js";
import { Notice } from "../kit.js";
import type { Shell } from "./state.js";

/**
 * Tells in lines of warning what is missing or unread, from two sources: the setup's rows and what
 * was read of the project's folder. This map does two jobs: its keys pick the rows worth a warning
 * on every stage, and its values say what is lost without the program.
 */
const WITHOUT = new Map([
  ["kicad", "Without it there are no parts, nets, checks, 3D or order files, and agents can’t change the design."],
  ["git", "Without it no version is kept, and nothing can be undone."],
]);

export function MissingNotice({ shell }: { shell: Shell }) {
  const rows = useSnapshot((snapshot) => snapshot.system?.rows);
  // Every dot but "ready" counts, so the line stays while an install runs. Until the rows are
  // known, nothing is claimed to be missing.
  const missing = rows?.filter(({ id, dot }) => WITHOUT.has(id) && dot !== "ready") ?? [];
  // The defaults stand in until the folder has been read, so that no line shows too early.
  const { unread = [], loose = [], oldBoard = null, oldSheets = [] } = shell.design.info ?? {};
  const old = oldFilesText(oldBoard, oldSheets);
  return (
    <>
      {missing.map((row) => (
        <Notice key={row.id} tone="warn" text={row.state === TOO_OLD ? tooOld(row) : without(row)}>
          <button
            type="button"
            className="button sm"
            onClick={() => shell.openDialog({ kind: "settings", pane: "setup" })}
          >
            Open Setup
          </button>
        </Notice>
      ))}
      {unread.length > 0 && <Notice tone="warn" text={unreadText(unread)} />}
      {old !== "" && <Notice tone="warn" text={old} />}
      {/* The other stages say it in place of the design. */}
      {loose.length > 0 && shell.place.stage === "brief" && <Notice tone="warn" text={looseText(loose)} />}
    </>
  );
}

/**
 * With name "KiCad" and detail "8.0" it begins "KiCad 8.0 is too old."
 */
const tooOld = ({ name, detail }: SetupRow) =>
  `${name} ${detail} is too old. Checks and agents’ changes of the design need KiCad 9 or later.`;

/**
 * A running install is told before the state, which may still be the one from before it. The
 * lookup at the end finds a text because the rows were filtered by the same map.
 */
function without({ id, name, dot, state }: SetupRow): string {
  const trouble = dot === "running" ? "being installed" : state === NOT_WORKING ? "not working" : "missing";
  return `${name} is ${trouble}. ${WITHOUT.get(id)}`;
}
