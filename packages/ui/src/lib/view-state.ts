// What the Schematic and the Layout stage each remember while a project is open.

export type DrawerTab = "inspector" | "layers" | "rf" | "impedance" | "stackup" | "plan" | "compare" | "history";

export interface LayerView {
  /** By KiCad's layer names. */
  hidden: ReadonlySet<string>;
  zones: boolean;
  /** The thermal overlay. */
  heat: boolean;
}

export interface DesignViewState {
  /** The schematic file shown; null for the root sheet. */
  sheet: string | null;
  /** Which use of that file, where it has several, by its path "/Power/"; null for the first. */
  page: string | null;
  mode: "2d" | "3d";
  /** Null when the person closed the drawer. One that does not exist now counts as closed, too. */
  tool: DrawerTab | null;
  rfPane: "tune" | "match" | "keepout";
  impPane: "board" | "calc";
  layers: LayerView;
  comparing: boolean;
  /**
   * What to compare with: the chat's first step, the step before, a named version, or what
   * another version started from.
   */
  base: "start" | "previous" | `cp:${string}` | `before:${string}`;
  /** That came with a comparison which something else opened. The person did not choose it. */
  linked: boolean;
  /** The step of the history that is shown; null for the design as it is now. */
  pos: number | null;
  /** The named version that is shown. */
  checkpoint: string | null;
  /** The 3D camera is orthographic. */
  ortho: boolean;
}

export const newViewState = (): DesignViewState => ({
  sheet: null,
  page: null,
  mode: "2d",
  tool: "inspector",
  rfPane: "tune",
  impPane: "board",
  layers: { hidden: new Set(), zones: true, heat: false },
  comparing: false,
  base: "start",
  linked: false,
  pos: null,
  checkpoint: null,
  ortho: false,
});

/** These mark something on the board. */
const MARKING: ReadonlySet<DrawerTab | null | undefined> = new Set(["rf", "impedance", "plan"]);

/** A comparison marks nothing but what changed, so it ends when something else is to be marked. */
export function changedView(view: DesignViewState, change: Partial<DesignViewState>): DesignViewState {
  const marks = MARKING.has(change.tool) || (change.layers?.heat && !view.layers.heat);
  return { ...view, ...(marks && { comparing: false }), ...change };
}

/** These stand in the drawer's row of tabs only once the person has opened them. */
export const DRAWER_TABS_WIDE: ReadonlySet<DrawerTab> = new Set(["stackup", "plan", "history"]);

export const VIEW_DIRECTIONS = [
  { id: "top", label: "Top" },
  { id: "bottom", label: "Bottom" },
  { id: "front", label: "Front" },
  { id: "back", label: "Back" },
  { id: "left", label: "Left" },
  { id: "right", label: "Right" },
  { id: "iso", label: "Iso" },
] as const;

export const LAYER_PRESETS: readonly { label: string; shows: (layer: string) => boolean }[] = [
  { label: "All", shows: () => true },
  { label: "Front", shows: (layer) => layer.startsWith("F.") || layer === "Edge.Cuts" },
  { label: "Back", shows: (layer) => layer.startsWith("B.") || layer === "Edge.Cuts" },
  { label: "Copper", shows: (layer) => layer.endsWith(".Cu") || layer === "Edge.Cuts" },
];

/** A layer as KiCad's own layer list calls it. */
export const layerDisplayName = (layer: string): string =>
  layer
    .replace(/\.SilkS$/, ".Silkscreen")
    .replace(/^Dwgs\.User$/, "User.Drawings")
    .replace(/^Cmts\.User$/, "User.Comments");
