// From the hub's descriptions of charts to what the charts take: colours in place of their indexes.

import type { PlotSpec, PolarSpec, SmithSpec } from "@gavrovesk/protocol/plot";
import { seriesColor, shadeColor } from "./series.js";

const inColor = <Item extends { color: number }>(item: Item) => ({ ...item, color: seriesColor(item.color) });

export const plotSpecProps = ({ title, x, y, y2, xs, series, markers }: PlotSpec) => ({
  title,
  x,
  y,
  y2,
  markers,
  series: series.map((one) => ({
    ...one,
    x: xs[one.x]!,
    color: shadeColor(seriesColor(one.color), one.shade, one.shade > 0 ? 2 : 1),
  })),
});

export const smithProps = ({ z0, traces, markers }: SmithSpec) => ({ z0, markers, traces: traces.map(inColor) });

export const polarProps = ({ floor, peak, cuts }: PolarSpec) => ({
  floor,
  peak: peak?.gain ?? null,
  series: cuts.map(inColor),
});
