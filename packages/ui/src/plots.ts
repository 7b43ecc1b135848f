// The charts. Each follows the width of what it stands in. The `…Of` views draw one from the hub's description.

export { PolarOf, PolarPlot } from "./plots/PolarPlot.js";
export { SmithChart, SmithOf } from "./plots/SmithChart.js";
export type { SharedCursor } from "./plots/shared.js";
export { PlotOf, XyPlot } from "./plots/XyPlot.js";
