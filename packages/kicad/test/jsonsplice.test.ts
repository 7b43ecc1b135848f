/*
 * Checks that one value in a JSON text with comments can be replaced or added while the rest stays
 * untouched. spliceJson follows a path of keys and list indexes to the value and writes the new
 * one in the style of formatJson; jsonSpan and members expose the lookups.
 */
import { formatJson, jsonSpan, members, spliceJson } from "@gavrovesk/kicad/jsonsplice";
import { expect, test } from "vitest";

const PROJECT = `{
  "board": {}, // kept
  "net_settings": {
    "classes": [
      { "name": "Default", "track_width": 0.2 },
      1, /* a comment, "with" quotes */ [2, 3]
    ],
    "netclass_assignments": {
      "a\\"b": "Default"
    }
  }
}
`;

/**
 * Has to repeat the part of PROJECT exactly, because the test searches for it.
 */
const CLASSES = `"classes": [
      { "name": "Default", "track_width": 0.2 },
      1, /* a comment, "with" quotes */ [2, 3]
    ]`;

test.each<[string, (string | number)[], unknown, string, string]>([
  ["replaces a value", ["net_settings", "netclass_assignments"], null, '{\n      "a\\"b": "Default"\n    }', "null"],
  [
    "replaces a list",
    ["net_settings", "classes"],
    [{ a: 1 }],
    CLASSES,
    '"classes": [\n      {\n        "a": 1\n      }\n    ]',
  ],
  ["replaces an entry of a list", ["net_settings", "classes", 2], "x", "[2, 3]", '"x"'],
  ["finds a key by its decoded text", ["net_settings", "netclass_assignments", 'a"b'], "B", ': "Default"\n', ': "B"\n'],
  [
    "adds a member after the last one",
    ["net_settings", "netclass_assignments", 'c"\\'],
    [],
    '"Default"\n    }',
    '"Default",\n      "c\\"\\\\": []\n    }',
  ],
  ["fills an empty object", ["board", "x"], 1, "{}, // kept", '{\n    "x": 1\n  }, // kept'],
])("%s and keeps every other character", (_, path, value, old, replacement) => {
  // The old text must occur exactly once, or the replacement below could hit another place.
  expect(PROJECT.split(old)).toHaveLength(2);
  // Passing a function keeps replace from reading $ in the replacement as a pattern.
  expect(spliceJson(PROJECT, path, value)).toBe(PROJECT.replace(old, () => replacement));
});

test("a comment may touch a number, and a list end in a comma", () => {
  // The comma inside the line comment at 12 separates nothing, so entry 2 is the 3 at offset 16.
  expect(jsonSpan("[1/*x*/, 2//,\n, 3,]", [2])).toEqual({ start: 16, end: 17 });
  expect(members("{}", 0)).toEqual([]);
  expect(members(" 1", 0)).toBeUndefined();
  // The second argument indents the lines after the first, ahead of two spaces per level.
  expect(formatJson({ a: [1], b: "é\n" }, "\t")).toBe('{\n\t  "a": [\n\t    1\n\t  ],\n\t  "b": "é\\n"\n\t}');
});

// Only the last step of a path may be new, and only as a key of an object: b.c has to exist before
// d can be added, and index 3 does not extend a list. Objects, unlike lists, may not end in a
// comma.
test.each<[string, (string | number)[], string]>([
  ['{"a": [1]}', ["a", "b"], "no object at a to add b to"],
  ['{"a": [1]}', ["a", 3], "no object at a to add 3 to"],
  ['{"a": [1]}', ["b", "c", "d"], "no object at b.c to add d to"],
  ['{"a": 1,}', ["a"], "expected a string at 8"],
  ['{"a" 1}', ["a"], "expected : at 5"],
  ['{"a": 1 2}', ["a"], "expected , or } at 8"],
  ["[1", [0], "expected , or ] at 2"],
])("refuses %s at %j", (text, path, message) => {
  expect(() => spliceJson(text, path, 0)).toThrow(message);
});
