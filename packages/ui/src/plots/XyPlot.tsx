// The one line chart. Moving the cursor draws only the cursor again: the axes and the curves are kept.

import type { PlotMarker, PlotSpec } from "@gavrovesk/protocol/plot";
import { memo, type PointerEvent, useId, useMemo, useState } from "react";
import { classes } from "../kit.js";
import type { Span } from "../lib/plot/axes.js";
import {
  type Axes,
  type Curve,
  fits,
  type PlotLayout,
  plotLayout,
  readoutAt,
  sampleCount,
} from "../lib/plot/layout.js";
import { plotSpecProps } from "../lib/plot/specs.js";
import { Key, pointerAt, type SharedCursor, useWidth } from "./shared.js";

export interface XyPlotProps extends Axes, SharedCursor {
  title: string;
  series: readonly Curve[];
  markers: readonly PlotMarker[];
  height: number;
}

/** A narrower drag, in pixels, is a click. */
const LEAST_ZOOM = 4;
/** The values of more curves would cover the plot: they stand in the legend. */
const MOST_IN_READOUT = 6;

/**
 * The props are kept while the spec is the same: the layout is built from them, and new objects at
 * each render would draw the whole picture again with every move of the cursor.
 */
export function PlotOf({ spec, ...rest }: { spec: PlotSpec; height: number } & SharedCursor) {
  return <XyPlot {...useMemo(() => plotSpecProps(spec), [spec])} {...rest} />;
}

/**
 * The cursor props stay together in `shared`, since an absent cursor and a null one mean different
 * things below.
 */
export function XyPlot({ title, series, x, y, y2, markers, height, ...shared }: XyPlotProps) {
  // 600 holds only until the element has been measured.
  const [ref, width] = useWidth(600);
  // Ids rather than curves, so that a curve stays hidden when new data comes under the same id.
  const [hidden, setHidden] = useState<readonly string[]>([]);
  // In values of the x axis, not pixels, so it still holds when the width changes. Null is the
  // whole range.
  const [zoom, setZoom] = useState<Span | null>(null);
  // In pixels, from the press to the latest move. While it is set, leaving the plot doesn't clear
  // the cursor.
  const [drag, setDrag] = useState<{ from: number; to: number } | null>(null);
  const [ownCursor, setOwnCursor] = useState<number | null>(null);
  // Neither cursor nor drag may be among the dependencies: `Picture` is drawn again when the
  // layout is a new object. Hidden curves and those without samples are left out beforehand, so
  // the layout is made from the visible ones alone.
  const layout = useMemo(() => {
    const visible = series.filter((curve) => !hidden.includes(curve.id) && sampleCount(curve) > 0);
    return plotLayout(visible, { x, y, y2 }, zoom, width, height);
  }, [series, hidden, x, y, y2, zoom, width, height]);

  const { left, right, top, bottom } = layout.box;
  // Undefined means that no parent owns the cursor. Null from a parent is an answer, no cursor,
  // and must not fall back to the own one, so `??` would be wrong here.
  const cursor = shared.cursor === undefined ? ownCursor : shared.cursor;
  const readout = cursor === null ? null : readoutAt(layout, cursor);
  // The parent is told in either case, so it can listen without owning the cursor.
  const setCursor = (value: number | null) => {
    setOwnCursor(value);
    shared.onCursor?.(value);
  };
  // Held within the frame, because a captured pointer goes on sending moves from outside it. A
  // drag past the edge thus zooms up to the edge.
  const pixelOf = (event: PointerEvent<SVGElement>) => Math.min(right, Math.max(left, pointerAt(event)[0]));
  const press = (event: PointerEvent<SVGElement>) => {
    if (event.button !== 0) return;
    // With the capture, moves and the release still arrive here when the pointer has left the
    // plot; otherwise a drag could stay open.
    event.currentTarget.setPointerCapture(event.pointerId);
    setDrag({ from: pixelOf(event), to: pixelOf(event) });
  };
  const move = (event: PointerEvent<SVGElement>) => {
    // The cursor is kept as a value of the x axis, so that charts of other widths can follow it.
    setCursor(layout.x.scale.invert(pixelOf(event)));
    if (drag) setDrag({ ...drag, to: pixelOf(event) });
  };
  // In ascending order whichever way the drag went: from 300 to 200 gives [200, 300]. Without a
  // drag the width is 0, so neither the rectangle nor a zoom comes of it.
  const dragged: Span = drag ? [Math.min(drag.from, drag.to), Math.max(drag.from, drag.to)] : [0, 0];
  const dragWidth = dragged[1] - dragged[0];
  // The pixels are turned into values with the layout that is on the screen, so a drag in a zoomed
  // plot zooms further. From 200 to 203 is a click and leaves the zoom as it was, which also lets
  // a double-click reset it.
  const release = () => {
    if (dragWidth > LEAST_ZOOM) setZoom([layout.x.scale.invert(dragged[0]), layout.x.scale.invert(dragged[1])]);
    setDrag(null);
  };
  // Counts hidden curves too, so the values don't jump between readout and legend when one is
  // switched off.
  const many = series.length > MOST_IN_READOUT;
  const toggle = (id: string) => setHidden(hidden.includes(id) ? hidden.filter((one) => one !== id) : [...hidden, id]);

  // With all curves hidden, "No data" replaces the picture, but the legend stays, as it is the way
  // to bring them back. The area that takes the pointer comes last in the SVG and so lies above
  // the curves. The readout stands in the half of the plot where the cursor is not.
  return (
    <div className="plot" ref={ref}>
      {layout.curves.length === 0 ? (
        <p className="nothing" style={{ height }}>
          No data
        </p>
      ) : (
        <svg width={width} height={height} role="img" aria-label={title}>
          <Picture layout={layout} markers={markers} />
          {readout && <path className="cursor" d={`M${readout.pixel} ${top}V${bottom}`} />}
          {readout?.rows.map(
            ({ id, dot, color }) => dot && inside(dot, layout) && <circle key={id} {...dot} r={3} style={{ color }} />,
          )}
          {dragWidth > 1 && <rect className="drag" x={dragged[0]} y={top} width={dragWidth} height={bottom - top} />}
          {/* biome-ignore lint/a11y/noStaticElementInteractions: the tables beside a plot hold its figures */}
          <rect
            className="area"
            {...rectOf(layout)}
            onPointerDown={press}
            onPointerMove={move}
            onPointerUp={release}
            onPointerCancel={() => setDrag(null)}
            onPointerLeave={() => drag || setCursor(null)}
            onDoubleClick={() => setZoom(null)}
          >
            <title>{zoom ? "Drag to zoom; double-click for the whole range" : "Drag to zoom"}</title>
          </rect>
        </svg>
      )}
      {readout && (
        <div
          className="readout"
          style={{
            top: top + 6,
            ...(readout.pixel > (left + right) / 2 ? { left: left + 6 } : { right: width - right + 6 }),
          }}
        >
          <strong>{readout.text}</strong>
          {!many && readout.rows.map((row) => <ReadoutRow key={row.id} {...row} />)}
        </div>
      )}
      {series.length > 1 && (
        <Legend series={series} hidden={hidden} values={many ? (readout?.rows ?? []) : null} onToggle={toggle} />
      )}
    </div>
  );
}

/**
 * `hidden` belongs to the plot; the legend only reports which curve was clicked.
 */
interface LegendProps {
  series: readonly Curve[];
  hidden: readonly string[];
  /** At the cursor; null where the readout tells them. */
  values: readonly { id: string; text: string }[] | null;
  onToggle(id: string): void;
}

function Legend({ series, hidden, values, onToggle }: LegendProps) {
  // The curves of a sweep all begin with their probe, which is then said once.
  const first = /^\S+ /.exec(series[0]!.label)?.[0] ?? "";
  // Taken off only where values are shown and every label begins with it. For "P1 S11" and "P1
  // S21" it is "P1 " with its space: each button then shows the rest, and a column is 6 - 3 + 13 =
  // 16 characters wide.
  const shared = values && series.every(({ label }) => label.startsWith(first)) ? first : "";
  // Room for a key, the longest label and a value, so that nothing moves with the cursor.
  const column = Math.max(...series.map(({ label }) => label.length)) - shared.length + 13;
  return (
    <div
      className={classes("legend", values && "with-values")}
      style={values ? { gridTemplateColumns: `repeat(auto-fill, minmax(min(${column}ch, 100%), 1fr))` } : undefined}
    >
      {shared && <span>{shared}</span>}
      {series.map(({ id, label, color, dashed }) => (
        <button
          key={id}
          type="button"
          aria-pressed={!hidden.includes(id)}
          title={`${hidden.includes(id) ? "Show" : "Hide"} ${label}`}
          onClick={() => onToggle(id)}
        >
          <Key color={color} dashed={dashed} />
          <span className="cut">{label.slice(shared.length)}</span>
          {values && <data>{values.find((value) => value.id === id)?.text}</data>}
        </button>
      ))}
    </div>
  );
}

/**
 * A fragment, so the three parts are direct children of the readout, level with those of the other
 * rows.
 */
function ReadoutRow({ color, dashed, label, text }: Pick<Curve, "color" | "dashed" | "label"> & { text: string }) {
  return (
    <>
      <Key color={color} dashed={dashed} />
      <span className="muted">{label}</span>
      <data>{text}</data>
    </>
  );
}

/**
 * The layout's box has edges, an SVG rectangle a corner and a size. The frame, the pointer's area
 * and the clip all come from here, so they agree.
 */
const rectOf = ({ box }: PlotLayout) => ({
  x: box.left,
  y: box.top,
  width: box.right - box.left,
  height: box.bottom - box.top,
});

/** A curve along the frame shows with its whole width. */
const withEdge = ({ x, y, width, height }: ReturnType<typeof rectOf>) => ({
  x: x - 1,
  y: y - 1,
  width: width + 2,
  height: height + 2,
});

/**
 * The same pixel of tolerance as in `withEdge`, as the cursor's dots are drawn outside the clipped
 * groups: with the left edge at 50, a dot at 49 shows and one at 48 does not.
 */
const inside = ({ cx, cy }: { cx: number; cy: number }, { box }: PlotLayout) =>
  cx >= box.left - 1 && cx <= box.right + 1 && cy >= box.top - 1 && cy <= box.bottom + 1;

/**
 * `memo` compares the props by identity, so `layout` and `markers` must stay the same objects for
 * the picture to be kept while the cursor moves.
 */
const Picture = memo(({ layout, markers }: { layout: PlotLayout; markers: readonly PlotMarker[] }) => {
  // `url(#…)` looks in the whole page, so two plots with the same id would share one clip.
  const clip = useId();
  // Called once for the bands and once for the other markers, which lie at different depths. A
  // marker has no id, so its whole content is the key.
  const drawn = (band: boolean) =>
    markers
      .filter(({ kind }) => (kind === "band") === band)
      .map((marker) => <Marker key={JSON.stringify(marker)} marker={marker} layout={layout} />);
  // Of curves that lie on each other all are seen, in turn.
  const dashes = (over: number, dashed = false) => (over > 0 ? `6 ${6 * over}` : dashed ? "5 3" : undefined);
  // SVG paints in this order: bands at the bottom, the grid over them, then marker lines and
  // curves. The frame is outside the clip because its labels stand beside the box.
  return (
    <>
      <clipPath id={clip}>
        <rect {...withEdge(rectOf(layout))} />
      </clipPath>
      <g clipPath={`url(#${clip})`}>{drawn(true)}</g>
      <Frame layout={layout} />
      <g clipPath={`url(#${clip})`}>
        {drawn(false)}
        {layout.drawn.map(({ id, color, dashed, over, path, dots }) => (
          <g key={id} style={{ color }}>
            <path className="curve" d={path} strokeDasharray={dashes(over, dashed)} />
            {dots.map(([cx, cy]) => (
              <circle key={`${cx} ${cy}`} cx={cx} cy={cy} r={2} />
            ))}
          </g>
        ))}
      </g>
    </>
  );
});

/** The grid, and the axes' labels and titles. */
function Frame({ layout }: { layout: PlotLayout }) {
  const { x, y, y2 } = layout;
  const { left, right, top, bottom } = layout.box;
  // All lines of one kind go into a single path. The minor ones are drawn first, so the major ones
  // lie over them. The right axis adds no lines, only labels.
  const lines = (major: boolean) =>
    [
      ...x.ticks.filter((tick) => tick.major === major).map(({ value }) => `M${x.scale.map(value)} ${top}V${bottom}`),
      ...y.ticks.filter((tick) => tick.major === major).map(({ value }) => `M${left} ${y.scale.map(value)}H${right}`),
    ].join("");
  // `place` gets the pixel along the axis and adds the other coordinate, so one function serves
  // horizontal and vertical axes. A tick with an empty label keeps its grid line.
  const labels = ({ ticks, scale }: PlotLayout["x"], place: (pixel: number) => { x: number; y: number }) =>
    ticks.map(
      ({ value, label }) =>
        label && (
          <text key={value} {...place(scale.map(value))}>
            {label}
          </text>
        ),
    );
  return (
    <>
      {[false, true].map((major) => (
        <path key={String(major)} className={classes("grid", !major && "minor")} d={lines(major)} />
      ))}
      <rect className="frame" {...rectOf(layout)} />
      <g textAnchor="middle">
        {labels(x, (pixel) => ({ x: pixel, y: bottom + 14 }))}
        <text className="title" x={(left + right) / 2} y={bottom + 28}>
          {x.title}
        </text>
      </g>
      <g textAnchor="end">{labels(y, (pixel) => ({ x: left - 6, y: pixel + 4 }))}</g>
      <text className="title" x={left} y={top - 8}>
        {y.title}
      </text>
      {y2 && (
        <>
          {labels(y2, (pixel) => ({ x: right + 6, y: pixel + 4 }))}
          <text className="title" x={right} y={top - 8} textAnchor="end">
            {y2.title}
          </text>
        </>
      )}
    </>
  );
}

function Marker({ marker, layout: { box, x, y, y2 } }: { marker: PlotMarker; layout: PlotLayout }) {
  const { left, right, top, bottom } = box;
  if (marker.kind === "y") {
    // A marker for the right axis falls back to the left one if the plot has no right axis.
    const { scale, ticks, unit } = (marker.axis === "right" && y2) || y;
    if (!fits(marker.at, scale)) return null;
    const at = scale.map(marker.at);
    // Of a line just outside, half the label would show.
    if (at < top - 0.5 || at > bottom + 0.5) return null;
    // The label may lie on the curves, so it is left out where the axis says the same.
    const isOnAxis = ticks.some(
      ({ value, label }) => `${label} ${unit}` === marker.label && Math.abs(scale.map(value) - at) < 1,
    );
    // The label stands 4 pixels above its line, but within 14 pixels of the top it goes below,
    // where the clip would otherwise cut it. With the top at 20, a line at 30 has its label at 42,
    // and one at 40 at 36.
    return (
      <>
        <path className="marker" d={`M${left} ${at}H${right}`} />
        {!isOnAxis && (
          <text x={right - 4} y={at < top + 14 ? at + 12 : at - 4} textAnchor="end">
            {marker.label}
          </text>
        )}
      </>
    );
  }
  // Bands and vertical lines share the rest: a band is placed and labelled by its start.
  const start = marker.kind === "band" ? marker.from : marker.at;
  if (!fits(start, x.scale)) return null;
  const at = x.scale.map(start);
  // The width is held at 0 or more, since SVG takes no negative one. What lies outside a zoomed
  // range isn't tested for here: the clip around the markers cuts it off.
  return (
    <>
      {marker.kind === "band" ? (
        <rect className="band" x={at} y={top} width={Math.max(0, x.scale.map(marker.to) - at)} height={bottom - top} />
      ) : (
        <path className="marker" d={`M${at} ${top}V${bottom}`} />
      )}
      <text x={at + 4} y={bottom - 5}>
        {marker.label}
      </text>
    </>
  );
}
