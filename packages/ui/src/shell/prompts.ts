import { FIND_MPNS } from "../lib/bom.js";
import type { StageId } from "../stages/list.js";

/** What the agent pane suggests on each stage while no chat is open. */
export const QUICK_PROMPTS: Record<StageId, readonly { label: string; text: string }[]> = {
  brief: [
    { label: "Requirements", text: "Draft requirements from the existing design" },
    { label: "Block diagram", text: "Draw the block diagram and power tree" },
    { label: "Propose parts", text: "Propose parts for each function" },
    { label: "Open questions", text: "List the open questions" },
  ],
  nets: [
    { label: "Explain net", text: "Explain the selected net" },
    { label: "Single-pin nets", text: "Find single-pin nets that are real errors" },
    { label: "Power nets", text: "List the power nets and what drives each" },
  ],
  parts: [
    FIND_MPNS,
    { label: "Supply risk", text: "Flag obsolete, single-source or hard-to-buy parts" },
    { label: "Common passives", text: "Suggest common parts for the passives" },
  ],
  schematic: [
    { label: "Explain part", text: "Explain the selected part and its circuit" },
    { label: "Decoupling", text: "Check that every IC has decoupling" },
    { label: "Run ERC", text: "Run ERC and summarize" },
  ],
  simulate: [
    { label: "Missing models", text: "Check which parts can be simulated and find missing models" },
    { label: "Simulate selection", text: "Simulate the selected circuit" },
    { label: "Sweep value", text: "Choose a value by sweeping it" },
  ],
  layout: [{ label: "Check layout", text: "Run the layout checks and report what they find" }],
  review: [
    { label: "ERC triage", text: "Separate real ERC errors from intentional ones" },
    { label: "Mismatches", text: "Explain the schematic-to-board mismatches" },
    { label: "Pre-order checks", text: "List checks to run before ordering boards" },
  ],
  fab: [
    { label: "Build panel", text: "Build a panel for this board" },
    { label: "Check panel", text: "Check the panel against the fab’s rules" },
    { label: "Order files", text: "Write the order files for the panel" },
  ],
  enclosure: [{ label: "Enclosure size", text: "Estimate the enclosure size for this board" }],
};
