/*
 * Draws the value range of an overlay in the canvas corner, as its minimum, a colour ramp and its
 * maximum, with the layer and a stale badge where given.
 */
import type { BoardOverlay } from "@gavrovesk/protocol/overlay";
import { celsius } from "@gavrovesk/protocol/thermal";
import { CanvasCorner, useLayerLabel } from "../kit.js";
import { pictureRange } from "../lib/marks.js";
import { MINUS } from "../lib/numbers.js";
import { heatGradient } from "../lib/sim/thermal.js";
import "./analysis.css";

/** What the colours of a heat map or a field picture mean; nothing for an overlay without one. */
export function RangeLegend({
  overlay,
  layer,
  stale = false,
}: {
  overlay: BoardOverlay | null;
  layer?: string | undefined;
  stale?: boolean | undefined;
}) {
  const range = pictureRange(overlay);
  if (!range) return null;
  // A hyphen is swapped for MINUS at the start of the text, so one inside a unit stays.
  const text = (value: number) =>
    range.unit === "°C" ? celsius(value) : `${value} ${range.unit}`.replace(/^-/, MINUS);
  return (
    <CanvasCorner at="bl" className="small">
      <span>{text(range.min)}</span>
      <i className="heat-ramp" style={{ background: heatGradient() }} />
      {layer && <LayerName layer={layer} />}
      <span>{text(range.max)}</span>
      {stale && (
        <span className="badge warn" title="What it was solved from has changed since">
          Out of date
        </span>
      )}
    </CanvasCorner>
  );
}

/**
 * A component of its own, so that its hook can run for a given layer without being called
 * conditionally in RangeLegend.
 */
const LayerName = ({ layer }: { layer: string }) => <span className="faint">{useLayerLabel()(layer)}</span>;
