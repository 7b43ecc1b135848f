// An antenna's radiation pattern, with its gains at the pointer's angle.

import type { PolarSpec } from "@gavrovesk/protocol/plot";
import type { Point } from "@gavrovesk/protocol/point";
import { joined } from "@gavrovesk/protocol/text";
import { useState } from "react";
import { formatNumber } from "../lib/numbers.js";
import {
  dbiText,
  degreesText,
  nearestAngle,
  POLAR_SPOKES,
  polarAngle,
  polarPath,
  polarPoint,
  polarRadius,
  polarScale,
} from "../lib/plot/polar.js";
import { polarProps } from "../lib/plot/specs.js";
import { anchorAt, Disc, useDisc } from "./shared.js";

interface PolarCurve {
  id: string;
  label: string;
  /**
   * Joined to the label in the legend only; the readout names a curve by its label alone.
   */
  toward?: string;
  color: string;
  /**
   * Runs parallel to `gain`: the same index in both is one sample.
   */
  angle: readonly number[];
  gain: readonly number[];
}

export interface PolarPlotProps {
  title: string;
  series: readonly PolarCurve[];
  floor: number;
  /**
   * Null leaves the readout empty while there is no cursor.
   */
  peak: number | null;
  size: number;
}

/** The cursor follows the pointer this far beyond the rim, in its radii. */
const REACH = 1.08;

/**
 * What the caller gives is spread last, so its title and size win over whatever the spec brings.
 */
export function PolarOf({ spec, ...rest }: { spec: PolarSpec; title: string; size: number }) {
  return <PolarPlot {...polarProps(spec)} {...rest} />;
}

export function PolarPlot({ title, series, floor, peak, size }: PolarPlotProps) {
  const disc = useDisc(size);
  const { centre, rim } = disc;
  const scale = polarScale(floor);
  const [cursor, setCursor] = useState<number | null>(null);
  // The point comes in radii of the rim, so with a rim of 100 pixels the cursor holds up to 108
  // pixels from the centre. Farther out, or when the pointer leaves, it is cleared.
  const point = (at: Point | null) => setCursor(at && Math.hypot(...at) <= REACH ? polarAngle(at) : null);
  // `polarPoint` gives an offset from the centre; the SVG needs it from the corner.
  const place = (angle: number, pixels: number) => {
    const [x, y] = polarPoint(angle, pixels);
    return { x: centre + x, y: centre + y };
  };
  const spoke = (angle: number) => `M${centre} ${centre}l${polarPoint(angle, rim).join(" ")}`;

  // One sample for each curve, the nearest to the cursor and not interpolated. The angles are cut
  // to the length of the gains, so that an index found always has a gain. A negative index, as
  // without a cursor, drops the curve from both the dots and the readout.
  const samples = series.flatMap(({ id, label, color, angle, gain }) => {
    const index = cursor === null ? -1 : nearestAngle(angle.slice(0, gain.length), cursor);
    if (index < 0) return [];
    const text = series.length > 1 ? `${label} ${dbiText(gain[index]!)}` : dbiText(gain[index]!);
    return { id, color, text, ...place(angle[index]!, rim * polarRadius(gain[index]!, scale)) };
  });
  const atRest = peak === null ? "" : `Peak ${dbiText(peak)}`;
  const readout = cursor === null ? atRest : [degreesText(cursor), ...samples.map(({ text }) => text)].join(" · ");
  const legend = series.map(({ label, toward, ...curve }) => ({ ...curve, label: joined([label, toward], ": ") }));
  const grid = (
    <>
      {scale.rings.map((gain) => (
        <circle key={gain} cx={centre} cy={centre} r={rim * polarRadius(gain, scale)} />
      ))}
      <path d={POLAR_SPOKES.map(spoke).join("")} />
    </>
  );

  return (
    <Disc disc={disc} title={title} grid={grid} readout={readout} curves={legend} onPointer={point}>
      {scale.rings.map((gain) => (
        <text key={gain} {...place(0, rim * polarRadius(gain, scale))} dx={3} dy={11}>
          {formatNumber(gain, 3)}
        </text>
      ))}
      {POLAR_SPOKES.map((angle) => {
        // With a length of 1 this is only a direction. It moves the label away from the rim: y is
        // -1 at the top, which gives a `dy` of 0, and 1 at the bottom, which gives 8. Angles above
        // 180 are written as negative ones, 270 as -90.
        const [x, y] = polarPoint(angle, 1);
        return (
          <text key={`${angle}°`} {...place(angle, rim + 6)} dy={4 + 4 * y} textAnchor={anchorAt(x)}>
            {degreesText(angle > 180 ? angle - 360 : angle)}
          </text>
        );
      })}
      {series.map((cut) => (
        <path key={cut.id} className="curve" d={polarPath(cut, scale, centre, rim)} style={{ color: cut.color }} />
      ))}
      {cursor !== null && <path className="cursor" d={spoke(cursor)} />}
      {samples.map(({ id, x, y, color }) => (
        <circle key={id} cx={x} cy={y} r={4} style={{ color }} />
      ))}
    </Disc>
  );
}
