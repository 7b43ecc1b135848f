// Lets KiCad's DRC look for some types of findings only: it loads a board of 80 MB in ten seconds, fills its zones in
// forty, and needs up to two minutes more for all of its tests.

import { rm, writeFile } from "node:fs/promises";
import { recordOf } from "@gavrovesk/protocol/json";
import { readJsonOrNull } from "../files.js";

/** As KiCad 10.0.6 names them in the `ignored_checks` of a report; KiCad 9 has most of them. */
const TYPES = `annular_width clearance connection_width copper_edge_clearance copper_sliver courtyards_overlap
  creepage diff_pair_gap_out_of_range diff_pair_uncoupled_length_too_long drill_out_of_range duplicate_footprints
  extra_footprint footprint footprint_filters_mismatch footprint_symbol_field_mismatch footprint_symbol_mismatch
  footprint_type_mismatch hole_clearance hole_to_hole holes_co_located invalid_outline isolated_copper
  item_on_disabled_layer items_not_allowed length_out_of_range lib_footprint_issues lib_footprint_mismatch
  malformed_courtyard microvia_drill_out_of_range mirrored_text_on_front_layer missing_courtyard missing_footprint
  missing_tuning_profile net_conflict nonmirrored_text_on_back_layer npth_inside_courtyard padstack padstack_invalid
  pth_inside_courtyard shorting_items silk_edge_clearance silk_over_copper silk_overlap skew_out_of_range
  solder_mask_bridge starved_thermal text_height text_on_edge_cuts text_thickness through_hole_pad_without_hole
  too_many_vias track_angle track_dangling track_not_centered_on_via track_on_post_machined_layer track_segment_length
  track_width tracks_crossing tuning_profile_track_geometries unconnected_items unresolved_variable via_dangling
  zones_intersect`.split(/\s+/);

/**
 * Has the project file beside a scratch copy of a board ignore all types but these, which stay as the project has them.
 * One that is missing or can't be read stays so: KiCad then runs every test.
 */
export async function narrowDrc(board: string, types: readonly string[]): Promise<void> {
  const file = board.replace(/\.kicad_pcb$/, ".kicad_pro");
  const project = await readJsonOrNull(file);
  if (!project) return;
  const settings = recordOf(recordOf(project.board).design_settings);
  const ignored = TYPES.filter((type) => !types.includes(type)).map((type) => [type, "ignore"]);
  const rule_severities = { ...recordOf(settings.rule_severities), ...Object.fromEntries(ignored) };
  const design_settings = { ...settings, rule_severities };
  // The person's may be write-protected, and so its copy.
  await rm(file);
  await writeFile(file, JSON.stringify({ ...project, board: { ...recordOf(project.board), design_settings } }));
}
