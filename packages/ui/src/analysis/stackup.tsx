// A board's layer build: drawn beside its table, as a drawer's tab, and as the one line that opens that tab.

import { layerLabel, shownName } from "@gavrovesk/protocol/kicad/layers";
import type { BoardStackup } from "@gavrovesk/protocol/stackup";
import { plural } from "@gavrovesk/protocol/text";
import type { DesignStackup } from "@gavrovesk/protocol/wire/fab";
import { useState } from "react";
import { useAsk } from "../client.js";
import { classes, Icon, Loading } from "../kit.js";
import { hasPlies, isDielectric, maskColour, stackupRowHeights, thicknessText } from "../lib/stackup.js";
import type { StackupPanelProps } from "../shell/pieces.js";
import "./analysis.css";

/**
 * Average height of a ply in the drawing, in pixels. Eight plies make a drawing of 8 × 21 = 168
 * pixels, which stackupRowHeights divides among them.
 */
const ROW_PIXELS = 21;

/**
 * An error ends the wait as an answer does. The card then gets null and shows its text for a board
 * without a stackup.
 */
export function StackupPanel({ projectId, version, onOpenKicad }: StackupPanelProps) {
  const { answer, error } = useAsk("design.stackup", { projectId }, { version });
  if (!answer && !error) return <Loading />;
  return (
    <div className="scroll analysis">
      <StackupCard stackup={error ? null : answer?.stackup} preset={answer?.preset} onOpenKicad={onOpenKicad} />
    </div>
  );
}

export interface StackupCardProps {
  /**
   * Null, undefined and a stackup without plies all lead to the same hint about KiCad's settings.
   */
  stackup: BoardStackup | null | undefined;
  preset: string | null | undefined;
  /** Without the loss tangents. */
  compact?: boolean;
  /**
   * Without it the hint stands alone, with no button to open KiCad.
   */
  onOpenKicad?: (() => void) | undefined;
}

/**
 * Used by the drawer and by the calculator. hasPlies also narrows the type, which is what lets
 * Plies demand a stackup that is present.
 */
export function StackupCard({ stackup, preset, compact, onOpenKicad }: StackupCardProps) {
  return (
    <section className="stack">
      <header className="row">
        <h3 className="label">Stackup</h3>
        {preset && <span className="badge">{preset}</span>}
      </header>
      {hasPlies(stackup) ? (
        <Plies stackup={stackup} compact={compact} />
      ) : (
        <>
          <p className="faint">No stackup. KiCad keeps it under Board Setup › Physical Stackup.</p>
          <div className="row">
            <OpenInKicad onClick={onOpenKicad} />
          </div>
        </>
      )}
    </section>
  );
}

/**
 * Draws nothing when there is no handler, so callers can pass an optional one straight through.
 * The click event is not handed on to it.
 */
export function OpenInKicad({ onClick }: { onClick: (() => void) | undefined }) {
  return (
    onClick && (
      <button type="button" className="button sm" onClick={() => onClick()}>
        <Icon c="kicad" />
        Open in KiCad
      </button>
    )
  );
}

/**
 * Draws the same rows twice, as coloured bars and as a table. Both are made from one list, so
 * their order and their marks cannot drift apart.
 */
function Plies({
  stackup: { plies, missing, names },
  compact,
}: {
  stackup: BoardStackup;
  compact: boolean | undefined;
}) {
  // Index of the ply under the pointer, or null. Bars and table rows set and read this one value,
  // so pointing at either lights up its partner.
  const [hovered, setHovered] = useState<number | null>(null);
  // Heights are matched to plies by position, so the result has to keep the order of plies.
  const heights = stackupRowHeights(plies, ROW_PIXELS * plies.length);
  // The index in the key keeps it unique even if two plies have the same name. Missing plies are
  // looked up by name, so plies that share a missing name are all marked.
  const rows = plies.map((ply, at) => ({
    ...ply,
    key: `${at} ${ply.name}`,
    label: layerLabel(ply.name, names),
    shown: shownName(ply.name, names),
    height: heights[at],
    on: hovered === at && "on",
    lacking: missing.includes(ply.name),
    hover: { onPointerEnter: () => setHovered(at), onPointerLeave: () => setHovered(null) },
  }));
  return (
    <div className="stackup">
      <div className="plies">
        {rows.map(({ key, kind, height, colour, on, lacking, hover }) => (
          <div
            key={key}
            className={classes("ply", kind, on, lacking && "missing")}
            style={{ height, backgroundColor: maskColour(colour) }}
            {...hover}
          />
        ))}
      </div>
      <table className="table dense">
        <tbody>
          {rows.map((ply) => (
            <tr key={ply.key} className={classes(ply.on, ply.lacking && "warn")} {...ply.hover}>
              <td className="cut" title={ply.label}>
                {ply.shown}
              </td>
              <td className="num">{thicknessText(ply.thickness)}</td>
              <td>{isDielectric(ply) && `εr ${ply.er ?? "—"}`}</td>
              {!compact && <td>{isDielectric(ply) && `tanδ ${ply.tand ?? "—"}`}</td>}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

/**
 * The prop is the whole answer, which has a stackup and a preset of its own, hence the new name
 * inside. A board without a preset shows just its layer count, because the filter drops the empty
 * part along with its separator. Before the answer arrives the line reads "None".
 */
export function StackupLine({ stackup: answer, onOpen }: { stackup: DesignStackup | null; onOpen(): void }) {
  return (
    <button type="button" className="item stackup-line" onClick={() => onOpen()}>
      <span className="label">Board stackup</span>
      {answer && hasPlies(answer.stackup) ? (
        <span className="cut small">
          {[plural(answer.stackup.copper, "layer"), answer.preset].filter(Boolean).join(" · ")}
        </span>
      ) : (
        <span className="small warn">None</span>
      )}
      <Icon c="chevron" size={12} className="faint" />
    </button>
  );
}
