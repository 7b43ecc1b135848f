// The panel that is proposed while nobody has set one up. Its own plan judges it, so that what is proposed can be
// built.

import { PANEL_BOUNDS } from "@gavrovesk/protocol/panel";
import type { AssemblyType, FabFinding } from "@gavrovesk/protocol/wire/fab";
import type { PanelSettings } from "@gavrovesk/protocol/wire/panel";
import type { Fab } from "../fab/registry.js";
import type { PanelFacts } from "./facts.js";
import { neededSpacing, planPanel } from "./plan.js";
import { defaultSettings } from "./settings.js";

/**
 * Rails above and below, or else a frame, which holds boards at all their edges; apart enough for parts that hang over.
 */
export function proposeSettings(facts: PanelFacts | null, fab: Fab, assembly: AssemblyType): PanelSettings {
  const usual = { ...defaultSettings(facts, fab), assembly };
  if (!facts) return usual;
  const railed = (type: PanelSettings["rails"]["type"]) =>
    withRoom(facts, { ...usual, rails: { ...usual.rails, type } });
  const faults = (settings: PanelSettings) => Math.max(0, ...planPanel(facts, settings, fab).findings.map(weight));
  const plain = railed("top-bottom");
  const known = faults(plain);
  if (known === 0) return plain;
  const framed = railed("frame");
  return faults(framed) < known ? framed : plain;
}

function withRoom(facts: PanelFacts, settings: PanelSettings): PanelSettings {
  const { layout } = settings;
  const spacing = Math.min(PANEL_BOUNDS.layout.spacing.max, Math.max(layout.spacing, neededSpacing(facts, settings)));
  return { ...settings, layout: { ...layout, spacing } };
}

/** Boards that hang on one side are held, but badly. */
const weight = ({ severity, rule }: FabFinding): number =>
  severity === "error" ? 2 : severity === "warning" && rule === "F-tabs" ? 1 : 0;
