/*
 * Checks how two versions of a KiCad project file are compared: which settings are told as
 * changed, which differences are merely what KiCad fills in, and which settings two people have
 * changed differently. The projects are built as objects and passed as JSON text. Several tests
 * ask more than one function about the same pair, since their answers must fit together.
 */
import { onlyFilledIn } from "@gavrovesk/kicad/jsontakeback";
import { projectChanges, rulesDiffer, setTwice } from "@gavrovesk/kicad/projectchanges";
import { expect, test } from "vitest";

const usual = { name: "Default", track_width: 0.2, wire_width: 6 };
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
        classes: [{ name: "HV" }, { ...usual, track_width: 0.25, wire_width: 8 }],
        netclass_assignments: { "/VIN": ["HV"], "/D+": "HV" },
        netclass_patterns: ["V*", "/VIN", "/D\\+"].map((pattern) => ({ netclass: "HV", pattern })),
      },
    },
    [
      "Net classes: Default track width 0.2 → 0.25 mm, Default wire width 6 → 8 mils, HV added, V* — → HV, /VIN — → HV, /D+ — → HV",
    ],
  ],
  [
    "severities, lists and texts",
    {
      board: { design_settings: { rule_severities: { clearance: "ignore" }, track_widths: [0.2] } },
      erc: { erc_exclusions: ["pin_not_connected|1|2|a long name of an item|another one"] },
      text_variables: { REV: "B", width: "5" },
    },
    [
      "Text variables: REV — → B, width — → 5",
      "Board setup: rule severities clearance error → ignore, track widths 0.2 0.5 → 0.2 mm",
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
  // The spread is shallow: a section named in `set` replaces the whole section of `start`, so each
  // case repeats what should stay the same.
  const changes = projectChanges(JSON.stringify(start), JSON.stringify({ ...start, ...set }));
  expect(changes.map(({ heading, detail }) => `${heading}: ${detail}`)).toEqual(told);
});

test("takes an assignment that a pattern says again for no setting of its own", () => {
  const project = (netclass_assignments: object | null) => {
    const netclass_patterns = [{ netclass: "HV", pattern: "/D\\+" }];
    return JSON.stringify({ net_settings: { classes: [usual], netclass_assignments, netclass_patterns } });
  };
  // In the file the pattern reads /D\+, which matches the net /D+ alone, so the assignment to HV
  // adds nothing to it. Removing it must count as no change, no new rule and merely filled in.
  const [both, one] = [project({ "/D+": ["HV"] }), project(null)];
  expect([projectChanges(both, one), onlyFilledIn(both, one), rulesDiffer(both, one)]).toEqual([[], true, false]);
  // LV contradicts the pattern's HV, so here the assignment is a setting of its own and its
  // removal is told.
  expect(projectChanges(project({ "/D+": ["LV"] }), one)).toMatchObject([{ detail: "/D+ LV → —" }]);
});

test("takes a net class's first clearance for a new rule, and its color for none", () => {
  const project = (hv: object) => JSON.stringify({ net_settings: { classes: [usual, { name: "HV", ...hv }] } });
  const changes = [{ clearance: 1 }, { priority: 1, pcb_color: "rgba(0, 0, 0, 0.000)" }].map(project);
  // Clearance decides what copper is allowed, while priority and color on a class that had neither
  // are no rule. onlyFilledIn must answer the other way round for both.
  expect(changes.map((set) => rulesDiffer(project({}), set))).toEqual([true, false]);
  expect(changes.map((set) => onlyFilledIn(project({}), set))).toEqual([false, true]);
  // Whoever made the class anew left out what KiCad had filled in.
  expect(rulesDiffer(project({ priority: 0, tuning_profile: "" }), project({}))).toBe(false);
  // JSON.stringify leaves out a key whose value is undefined, so this compares an empty REV with a
  // missing one.
  const texts = ["", undefined].map((REV) => JSON.stringify({ ...start, text_variables: { REV } }));
  expect(projectChanges(texts[0]!, texts[1]!)).toEqual([]);
});

test("tells what two have set otherwise, and not alike", () => {
  const project = (width: number, hv: object[], more: object = {}) =>
    JSON.stringify({ ...start, net_settings: { classes: [{ ...usual, track_width: width }, ...hv], ...more } });
  const hv = (clearance: number, priority: number) => ({ name: "HV", clearance, priority });
  const was = project(0.2, [hv(1, 0)], { netclass_assignments: { "/VIN": "HV" } });
  const mine = project(0.3, [hv(2, 0)], { netclass_assignments: { "/VIN": "Default" } });
  // The track width went from 0.2 to 0.3 in one and 0.4 in the other. The clearance went from 1 to
  // 2 in both, which is alike, and the priority was changed by one alone.
  expect(setTwice(was, mine, project(0.4, [hv(2, 1)]))).toEqual(["Default track width"]);
  // One side changed the clearance of HV while the other removed the class, which is a conflict
  // too. The width isn't, as only one side changed it.
  expect(setTwice(was, mine, project(0.2, []))).toEqual(["HV clearance"]);
  const fresh = project(0.2, []);
  expect(setTwice(fresh, project(0.2, [hv(1, 0)]), project(0.2, [hv(1, 1)]))).toEqual([]);
  // Where both add the class, there is no earlier value to compare with. A different clearance
  // then names the whole class, while a different priority, as above, is let pass.
  expect(setTwice(fresh, project(0.2, [hv(1, 0)]), project(0.2, [hv(2, 0)]))).toEqual(["HV"]);
});
