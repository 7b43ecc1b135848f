// The card of a panel that an agent built, or of order files that it wrote.

import { readRefusal } from "@gavrovesk/protocol/panel";
import { useWork } from "../../desk.js";
import { CardLine, Spinner } from "../../kit.js";
import { checksLines, outputsLines, outputsTitle } from "../../lib/fab/card.js";
import { linesOf } from "../../lib/text.js";
import type { CardProps } from "../cards.js";
import { CardButton } from "./CardButton.js";

/**
 * An item without a build stands for order files: it gets the Fab button alone, as `next` then has
 * nothing to offer.
 */
export function FabCard({ item, project, actions }: CardProps<"fab">) {
  const { fab } = actions.drafts;
  const { build } = item;
  const { locked: busy, error, run } = useWork(`save panel ${build?.id}`);
  const isProjects = build !== null && project.panel?.saved === build.id;
  // Either record is enough, so a build that was saved once still reads "Saved" after the project
  // has moved on to another panel.
  const saved = item.saved !== null || isProjects;
  // The first try is made without force, as there is no error yet. Only a refusal that says it can
  // be overruled by "force" turns the button into "Save anyway", whose click then passes true.
  const force = error !== null && readRefusal(error).overrule === "force";

  // The order matters: the project's own panel also counts as saved, so the test for a stale one
  // must come first, or Rebuild would never show.
  const next = () => {
    if (!build?.ok) return null;
    if (isProjects && fab.stale) {
      return (
        <CardButton look="primary" title="Build the panel again from the board" onClick={() => fab.rebuild()}>
          Rebuild
        </CardButton>
      );
    }
    if (saved) return <span className="status ok">Saved</span>;
    return (
      <CardButton
        look="primary"
        title={`Save this build into panel/ ${force ? "despite its errors" : "beside the board"}`}
        disabled={busy}
        onClick={() => run("Saving the panel", () => fab.save(build.id, force))}
      >
        {busy && <Spinner />}
        {force ? "Save anyway" : "Save to panel/"}
      </CardButton>
    );
  };
  return (
    <div className="card">
      <CardLine
        tag={build ? "Panel" : "Order files"}
        what={outputsTitle(item)}
        title={linesOf(...checksLines(item), ...outputsLines(item))}
      >
        <CardButton onClick={() => fab.view()}>Fab</CardButton>
        {next()}
      </CardLine>
      {error && !saved && (
        <p className="card-note small error" role="alert">
          {error}
        </p>
      )}
    </div>
  );
}
