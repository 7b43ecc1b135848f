import type { DesignTool } from "@gavrovesk/protocol/progress";

/** The names of the design tools registered so far; it only grows. */
export const TOOL_NAMES = new Set<string>();

/** The tools that a chat seldom needs: an agent that loads tools when asked starts with these as names only. */
export const ON_DEMAND: ReadonlySet<string> = new Set<DesignTool>([
  "sim_status",
  "sim_models",
  "sim_model_add",
  "sim_bench_get",
  "sim_bench_edit",
  "sim_setup_edit",
  "sim_run",
  "sim_sweep",
  "sim_vectors",
  "em_plan",
  "em_run",
  "em_result",
  "em_tune",
  "em_match",
  "thermal_run",
  "panel_get",
  "panel_set",
  "panel_build",
  "fab_outputs",
  "fab_profile_set",
  "impedance_calc",
  "impedance_check",
  "connections_get",
  "connections_set",
  "brief_candidates",
  "brief_diagram",
  "part_make",
  "part_save",
  "project_create",
  "draft_note",
]);
