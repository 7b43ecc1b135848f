import { onlyFilledIn, withoutJsonChange } from "@gavrovesk/kicad/jsontakeback";
import { expect, test } from "vitest";

const text = (value: unknown) => `${JSON.stringify(value, null, 2)}\n`;
const usual = { name: "Default", width: 0.2 };
const start = {
  net: { classes: [usual], of: null, patterns: [] },
  rules: { gap: 0.1, hole: 0.3 },
  texts: { REV: "A" },
};
const made = {
  ...start,
  net: {
    classes: [
      { ...usual, width: 0.25 },
      { name: "HV", width: 1 },
    ],
    of: { VIN: "HV" },
    patterns: [{ netclass: "HV", pattern: "V*" }],
  },
  rules: { gap: 0.2, hole: 0.3 },
  severities: { overlap: "warning" },
};
const [wider, high] = made.net.classes;
const color = "rgba(0, 0, 0, 0.000)";

test.each([
  ["nothing", made, start],
  [
    "defaults that KiCad adds, also to each class, and texts of the person's",
    {
      ...made,
      net: { ...made.net, classes: made.net.classes.map((each) => ({ ...each, priority: 1 })), meta: 5 },
      texts: { REV: "B", BY: "me" },
    },
    {
      ...start,
      net: { ...start.net, classes: [{ ...usual, priority: 1 }], meta: 5 },
      texts: { REV: "B", BY: "me" },
    },
  ],
  [
    "settings beside the one that it made",
    { ...made, severities: { ...made.severities, silk: "ignore" } },
    { ...start, severities: { silk: "ignore" } },
  ],
  [
    "the order of the classes, and the way in which KiCad writes them",
    {
      ...made,
      net: { ...made.net, classes: [{ ...high, priority: -1, pcb_color: color }, wider], of: { VIN: ["HV"] } },
      texts: 5,
    },
    { ...start, texts: 5 },
  ],
  [
    "what KiCad put back as it was",
    { ...made, net: { ...made.net, of: null }, rules: start.rules, texts: 5 },
    { ...start, texts: 5 },
  ],
  ["a value that it changed", { ...made, rules: { gap: 0.3, hole: 0.3 } }, null],
  [
    "a class that it made",
    { ...made, net: { ...made.net, classes: [made.net.classes[0], { name: "HV", width: 2 }] } },
    null,
  ],
  [
    "another setting of a class that it changed",
    { ...made, net: { ...made.net, classes: [{ ...wider, via: 1 }, high] } },
    null,
  ],
  ["a setting of a class that it made", { ...made, net: { ...made.net, classes: [wider, { ...high, gap: 2 }] } }, null],
  [
    "one more class",
    { ...made, net: { ...made.net, classes: [...made.net.classes, { name: "RF" }] } },
    { ...start, net: { ...start.net, classes: [usual, { name: "RF" }] } },
  ],
  [
    "one more pattern",
    { ...made, net: { ...made.net, patterns: [{ netclass: "Default", pattern: "A" }, ...made.net.patterns] } },
    { ...start, net: { ...start.net, patterns: [{ netclass: "Default", pattern: "A" }] } },
  ],
  [
    "a pattern for its class",
    { ...made, net: { ...made.net, patterns: [...made.net.patterns, { netclass: "HV", pattern: "A" }] } },
    null,
  ],
  ["a net in its class", { ...made, net: { ...made.net, of: { VIN: "HV", GND: "HV" } } }, null],
])("takes a change out of a project file in which since then changed: %s", (_, now, left) => {
  expect(withoutJsonChange(text(now), text(start), text(made))).toBe(left && text(left));
});

test("gives nothing back to a net class that somebody has deleted since", () => {
  const net = (netclass: string, ...names: string[]) =>
    text({ classes: names.map((name) => ({ name })), patterns: [{ netclass, pattern: "V*" }] });
  const [before, after] = [net("HV", "Default", "HV"), net("Default", "Default", "HV")];
  expect(withoutJsonChange(net("Default", "Default", "HV", "RF"), before, after)).toBe(
    net("HV", "Default", "HV", "RF"),
  );
  expect(withoutJsonChange(net("Default", "Default"), before, after)).toBeNull();
});

const drawn = { top_level_sheets: [{ filename: "amp.kicad_sch", uuid: "468c1611" }], variants: [] };

test.each([
  ["KiCad's defaults, also in a class", { classes: [{ ...usual, priority: 1 }], rules: { gap: 0.1, hole: 0.3 } }, true],
  ["a newer KiCad's format", { classes: [usual], rules: { gap: 0.1 }, meta: { version: 5 } }, true],
  [
    "what KiCad's board editor writes of the sheets",
    {
      schematic: { top_level_sheets: [{ filename: "amp.kicad_sch", uuid: "00000000" }] },
      classes: [usual],
      rules: { gap: 0.1 },
    },
    true,
  ],
  ["another sheet", { schematic: { top_level_sheets: [] }, classes: [usual], rules: { gap: 0.1 } }, false],
  ["another value", { classes: [usual], rules: { gap: 0.2 } }, false],
  ["another class", { classes: [usual, high], rules: { gap: 0.1 } }, false],
  ["a text of the person's", { classes: [usual], rules: { gap: 0.1 }, text_variables: { REV: "A" } }, false],
])("tells whether a project file was only filled in: %s", (_, after, isSo) => {
  const same = { schematic: drawn, text_variables: {} };
  const before = { ...same, classes: [usual], meta: { version: 4 }, rules: { gap: 0.1 } };
  expect(onlyFilledIn(text(before), text({ ...same, ...after }))).toBe(isSo);
});
