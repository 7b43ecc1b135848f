// What a board's project file says that bears on its making. KiCad adds what a file lacks as soon as it looks at the
// board, and that must not read as a change.

import { withoutEchoes } from "@gavrovesk/kicad/jsontakeback";
import { type Json, listOf, recordOf } from "@gavrovesk/protocol/json";
import { plainOrder } from "@gavrovesk/protocol/order";
import { round6 } from "@gavrovesk/protocol/rounding";
import type { DrcRules } from "@gavrovesk/protocol/wire/panel";

/** Those that a fill keeps to, in mm, and KiCad's own values of them. */
const FILL_RULES = {
  max_error: 0.005,
  min_clearance: 0,
  min_copper_edge_clearance: 0.5,
  min_hole_clearance: 0.25,
  solder_mask_to_copper_clearance: 0,
};

/** KiCad's priority of the default class. */
const LAST = 2 ** 31 - 1;

/**
 * What plots and fills take from a project file, with the values that KiCad adds where it has none. Saved panels and
 * order files keep its hash: `asFormerly` is how versions of Vesk made it that told what KiCad only writes in another
 * way.
 */
export function plotSettings(project: string | null, asFormerly = false): string {
  const json = jsonOf(project);
  if (!json) return project!;
  const design = recordOf(recordOf(json.board).design_settings);
  const rules = recordOf(design.rules);
  const nets = recordOf((asFormerly ? json : withoutEchoes(json)).net_settings);
  const classes = listOf(nets.classes).map((one, i) => {
    const { name, clearance, priority = name === "Default" ? LAST : i - 1 } = recordOf(one);
    return [name, clearance, priority];
  });
  if (!classes.some(([name]) => name === "Default")) classes.push(["Default", 0.2, LAST]);
  return JSON.stringify([
    Object.entries(FILL_RULES).map(([rule, usual]) => rules[rule] ?? usual),
    design.zones_allow_external_fillets ?? false,
    classes.sort(([a], [b]) => plainOrder(String(a), String(b))),
    listOf(nets.netclass_patterns).map((one) => [recordOf(one).netclass, recordOf(one).pattern]),
    // KiCad turns the one class of a net into a list of one.
    byName(nets.netclass_assignments).map(([net, classes]) => [net, asFormerly ? classes : [classes].flat()]),
    byName(json.text_variables),
    listOf(recordOf(json.component_class_settings).assignments),
  ]);
}

const byName = (names: unknown) => Object.entries(recordOf(names)).sort(([a], [b]) => plainOrder(a, b));

/** A class's sizes that bound those of its tracks and vias. */
const CLASS_SIZE = /^(?:clearance|track_|via_|microvia_|diff_pair_)/;

/** What DRC goes by. */
export function drcRules(project: string | null): DrcRules {
  const json = jsonOf(project) ?? {};
  const { rules, rule_severities } = recordOf(recordOf(json.board).design_settings);
  const sizes = listOf(recordOf(json.net_settings).classes).flatMap((one) => {
    const { name, ...values } = recordOf(one);
    const sized = Object.entries(values).filter(([key]) => CLASS_SIZE.test(key));
    return sized.map(([key, value]) => [`${name} ${key}`, value] as const);
  });
  const all = [...Object.entries(recordOf(rules)), ...Object.entries(recordOf(rule_severities)), ...sizes];
  return Object.fromEntries(
    all.map(([name, value]) => [name, String(typeof value === "number" ? round6(value) : value)]),
  );
}

/** Whether DRC would find the same by both. What one of them lacks says nothing. */
export const sameRules = (one: DrcRules | undefined, other: DrcRules | undefined): boolean =>
  !one || !other || Object.entries(one).every(([name, value]) => !Object.hasOwn(other, name) || other[name] === value);

/** Null for a text that is no JSON; a missing project says nothing. */
function jsonOf(project: string | null): Json | null {
  try {
    return recordOf(JSON.parse(project ?? "{}"));
  } catch {
    return null;
  }
}
