/*
 * Checks how withNewNames carries renamed parts and nets into a document's items, and how
 * withDeleted adds names for parts whose own name was taken. Two tables give items before and
 * after, first with parts and nets renamed together, then with nets alone. They show that names
 * change in lists, keys and running text, but only where a field means a part or a net. The last
 * test runs four steps in a row, each knowing those before it.
 */
import { withDeleted, withNewNames } from "@gavrovesk/hub/docstore/newnames";
import { expect, it } from "vitest";

/**
 * R9 takes the name that R7 gives up, so all renames must happen at once; one after the other
 * could carry R9 on to R13. The old R13 is not renamed itself, yet loses its name, and becomes
 * R13_deleted.
 */
const parts = [
  ["R7", "R13"],
  ["R9", "R7"],
  ["U3", "U1"],
  ["C1", "C2"],
] as const;
const nets = [
  ["Net-(R7-Pad1)", "Net-(R13-Pad1)"],
  ["Net-(U3-D{slash}C)", "Net-(U1-D{slash}C)"],
] as const;
const names = { parts: withDeleted(parts, []), nets: withDeleted(nets, []) };

// The field decides what "R7" means: a part in `refs`, a net in `nets`, plain text in `value`. In
// sentences U3A and U3.6 follow U3, but /R7 and 10R7 are other words.
it.each<[object, object]>([
  [{ refs: ["R7", "R9", "R13", "R1"] }, { refs: ["R13", "R7", "R13_deleted", "R1"] }],
  [{ reason: "R7, R9/U3.6 and U3A, not /R7 or 10R7" }, { reason: "R13, R7/U1.6 and U1A, not /R7 or 10R7" }],
  [{ nets: ["Net-(R7-Pad1)", "R7"] }, { nets: ["Net-(R13-Pad1)", "R7"] }],
  [{ probes: ["V(Net-(R7-Pad1))", "I(R9)"] }, { probes: ["V(Net-(R13-Pad1))", "I(R7)"] }],
  [{ text: "On Net-(U3-D/C)" }, { text: "On Net-(U1-D/C)" }],
  [
    { passives: [{ ref: "R7", anchor: "U3.6" }, { ref: "R13" }] },
    { passives: [{ ref: "R13", anchor: "U1.6" }, { ref: "R13_deleted" }] },
  ],
  [{ pins: ["U3.C1", "C1.2"] }, { pins: ["U1.C1", "C2.2"] }],
  [{ regions: [{ id: "u3", name: "u3", blocks: ["u3"] }] }, { regions: [{ id: "u1", name: "u1", blocks: ["u1"] }] }],
  [{ edges: [{ id: "U3" }, { id: "mount" }] }, { edges: [{ id: "U1" }, { id: "mount" }] }],
  [{ overrides: [{ ref: "R9", value: "R7" }] }, { overrides: [{ ref: "R7", value: "R7" }] }],
  [{ checks: [{ id: "C1", measure: "R7" }] }, { checks: [{ id: "C1", measure: "R7" }] }],
  [{ rotations: { R7: 90, R9: 180, R13: 45 } }, { rotations: { R13: 90, R7: 180, R13_deleted: 45 } }],
])("gives %j the new names", (was, is) => {
  expect(withNewNames(was, names)).toEqual(is);
});

// Where two nets fall together the list keeps one. A sentence that already has both the old and
// the new name stays as it is, and so does a bare VIN in a sentence.
it.each<[object, object]>([
  [
    { nets: ["/LAMP", "/LAMP_ON", "VIN"], ground: "VIN" },
    { nets: ["/LAMP_OUT", "/LAMP_ON", "/VBAT"], ground: "/VBAT" },
  ],
  [{ nets: ["/LAMP", "/LAMP_OUT"] }, { nets: ["/LAMP_OUT"] }],
  [{ pairs: [["/D+", "/D-"]] }, { pairs: [["/USB_D+", "/USB_D-"]] }],
  [{ target: "/D+//D-" }, { target: "/USB_D+//USB_D-" }],
  [
    { probes: ["V(/LAMP,VIN)", "I(R1)"], of: "V(VIN)" },
    { probes: ["V(/LAMP_OUT,/VBAT)", "I(R1)"], of: "V(/VBAT)" },
  ],
  [
    { reason: "VIN feeds /LAMP, not /LAMP_ON, /LAMP/A or /X/LAMP; /LAMP-side" },
    { reason: "VIN feeds /LAMP_OUT, not /LAMP_ON, /LAMP/A or /X/LAMP; /LAMP_OUT-side" },
  ],
  [{ text: "/LAMP becomes /LAMP_OUT." }, { text: "/LAMP becomes /LAMP_OUT." }],
])("gives %j the new names of nets", (was, is) => {
  const nets = [
    ["/LAMP", "/LAMP_OUT"],
    ["VIN", "/VBAT"],
    ["/D+", "/USB_D+"],
    ["/D-", "/USB_D-"],
  ] as const;
  expect(withNewNames(was, { parts: [], nets })).toEqual(is);
});

it("keeps what is on record of deleted parts apart, until their names are free again", () => {
  const record = (...refs: string[]) => ({ refs, net: `Net-(${refs[0]}-Pad1)`, text: `${refs[0]}A by ${refs[1]}.` });
  // The last two steps undo the first two in reverse order.
  const steps = [[["R2", "R1"]], [["R3", "R1"]], [["R1", "R3"]], [["R1", "R2"]]] as const;
  const given: (typeof names)[] = [];
  const seen = [record("R1", "R2", "R3")];
  for (const step of steps) {
    const onNet = step.map((names) => names.map((name) => `Net-(${name}-Pad1)`) as [string, string]);
    // The lists of earlier steps are read before the push, so a step does not see itself. In step
    // 2 R1_deleted is taken, and the next part to lose R1 becomes R1_deleted2.
    given.push({
      parts: withDeleted(
        step,
        given.map(({ parts }) => parts),
      ),
      nets: withDeleted(
        onNet,
        given.map(({ nets }) => nets),
      ),
    });
    seen.push(withNewNames(seen.at(-1)!, given.at(-1)!));
  }
  expect(seen[1]).toEqual(record("R1_deleted", "R1", "R3"));
  expect(seen[2]).toEqual(record("R1_deleted", "R1_deleted2", "R1"));
  // Giving R1 up again frees the name for the part that lost it last, so the records return in
  // reverse order.
  expect(seen.slice(3)).toEqual([seen[1], seen[0]]);
});
