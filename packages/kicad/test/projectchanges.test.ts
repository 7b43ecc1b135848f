import { projectChanges } from "@gavrovesk/kicad/projectchanges";
import { expect, test } from "vitest";

const usual = { name: "Default", track_width: 0.2 };
const start = {
  board: { design_settings: { rule_severities: { clearance: "error" }, track_widths: [0.2, 0.5] } },
  erc: { erc_exclusions: [] },
  net_settings: { classes: [usual], netclass_assignments: null, netclass_patterns: [] },
  pcbnew: { last_paths: { plot: "" } },
};

test.each<[string, object, string[]]>([
  [
    "net classes, by their names",
    {
      net_settings: {
        classes: [{ name: "HV" }, { ...usual, track_width: 0.25 }],
        netclass_assignments: { "/VIN": ["HV"] },
        netclass_patterns: [{ netclass: "HV", pattern: "V*" }],
      },
    },
    ["Net classes: Default track width 0.2 → 0.25, HV added, /VIN — → HV, V* — → HV"],
  ],
  [
    "severities, lists and texts",
    {
      board: { design_settings: { rule_severities: { clearance: "ignore" }, track_widths: [0.2] } },
      erc: { erc_exclusions: ["pin_not_connected|1|2|a long name of an item|another one"] },
      text_variables: { REV: "B" },
    },
    [
      "Text variables: REV — → B",
      "Board setup: rule severities clearance error → ignore, track widths 0.2 0.5 → 0.2",
      "ERC: erc exclusions edited",
    ],
  ],
  [
    "not what KiCad adds and notes",
    {
      net_settings: { ...start.net_settings, classes: [{ ...usual, priority: 1 }], meta: { version: 5 } },
      pcbnew: { last_paths: { plot: "out" } },
      schematic: { variants: [] },
    },
    [],
  ],
])("tells what was set in a project file: %s", (_, set, told) => {
  const changes = projectChanges(JSON.stringify(start), JSON.stringify({ ...start, ...set }));
  expect(changes.map(({ heading, detail }) => `${heading}: ${detail}`)).toEqual(told);
});
