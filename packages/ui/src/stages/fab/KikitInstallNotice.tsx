/*
 * Draws one notice with two faces: an offer to install, and the progress of a running install. The
 * install itself belongs to the parent, which starts it on onInstall and passes installing back.
 * Meanwhile the text follows the matching setup row in the client's snapshot. Cancel changes its
 * meaning with the face: it closes the offer, or asks the system to cancel that item.
 */
import { KIKIT_ORIGIN, UV_SOURCE } from "@gavrovesk/protocol/setup";
import type { KikitStatus } from "@gavrovesk/protocol/wire/panel";
import { useClient, useSnapshot } from "../../client.js";
import { Notice, Spinner } from "../../kit.js";
import { kikitInstallLabel, kikitSetupRow } from "../../lib/fab/panel.js";
import { homeRelative } from "../../lib/os.js";

interface KikitInstallNoticeProps {
  kikit: KikitStatus;
  installing: boolean;
  canInstall: boolean;
  busy: boolean;
  onInstall(): void;
  onClose(): void;
}

/** Asks whether to install KiKit, and follows the install by its row in the setup. */
export function KikitInstallNotice({
  kikit,
  installing,
  canInstall,
  busy,
  onInstall,
  onClose,
}: KikitInstallNoticeProps) {
  const client = useClient();
  const item = kikitSetupRow(kikit);
  // Undefined while the snapshot has no system or no such row; the progress then falls back to a
  // fixed word and has no title.
  const row = useSnapshot((snapshot) => snapshot.system?.rows.find(({ id }) => id === item));
  const label = kikitInstallLabel(kikit);
  // An install that has ended meanwhile can't be canceled, and tells its own outcome.
  const stop = () => item && client.request("system.act", { item, action: "cancel" }).catch(() => {});
  const cancel = (
    <button type="button" className="button ghost sm" onClick={installing ? stop : onClose}>
      Cancel
    </button>
  );

  // The row's state is used only while its dot says running, so a state from before the start is
  // not shown as progress.
  if (installing) {
    const text = (
      <span className="row">
        <Spinner />
        {(row?.dot === "running" && row.state) || "Installing"}
      </span>
    );
    return (
      <Notice text={text} title={row?.title}>
        {cancel}
      </Notice>
    );
  }
  const { version, target } = kikit.install;
  return (
    <Notice c="install" text={label} title={`KiKit ${version}\n${homeRelative(target)}`}>
      <button
        type="button"
        className="button primary sm"
        title={canInstall ? `${KIKIT_ORIGIN.licence} · ${KIKIT_ORIGIN.host}\n${UV_SOURCE}` : "Computer only"}
        disabled={busy || !canInstall}
        onClick={onInstall}
      >
        Install
      </button>
      {cancel}
    </Notice>
  );
}
