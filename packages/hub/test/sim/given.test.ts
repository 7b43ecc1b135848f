// Limits and watts keep what they were given for, through edits that send their lists anew.

import { noteGiven, outlivedIn } from "@gavrovesk/hub/sim/given";
import { applySimOps, emptySim, parseSim, serializeSim } from "@gavrovesk/hub/sim/model";
import { setupSha } from "@gavrovesk/hub/sim/sources";
import type { SimDocument } from "@gavrovesk/protocol/sim/document";
import { expect, it } from "vitest";

/**
 * The tests share this table and change it as they go, so their order counts: the first leaves
 * REQ-1 null and U3 as TPS54331, the second renames U4, and the third sets both parts again before
 * it starts.
 */
const said = { "REQ-1": "Ripple under 50 mV", U3: "LM7805", U4: "LM317" } as Record<string, string | null>;
const footprints = new Map<string, string>();
/**
 * Both functions look the tables up at each call, so a change to them shows without a new object.
 * An empty or null value makes a part undefined, and a part without a footprint has "" for it.
 */
const now = {
  need: (id: string) => said[id] ?? null,
  part: (ref: string) => (said[ref] ? { value: said[ref], footprint: footprints.get(ref) ?? "" } : undefined),
};

/**
 * What noteGiven writes into the setups has to be there before the document is serialized: the
 * result is read back from text, so a note that the format drops would be missing in the tests
 * too.
 */
function edited(from: SimDocument, ...ops: unknown[]): SimDocument {
  const applied = applySimOps(from, ops, { rev: from.rev + 1, at: 5, by: { kind: "person" } });
  if (!applied.ok) return expect.fail(applied.error.text);
  const setups = [...applied.doc.benches, ...applied.doc.thermal];
  for (const setup of setups) noteGiven(setup, now);
  const read = parseSim(serializeSim(applied.doc));
  return read.ok ? read.doc : expect.fail(read.error);
}

const outlived = ({ benches, thermal }: SimDocument) =>
  [...benches, ...thermal].flatMap((setup) => outlivedIn(setup, now).map(({ text }) => text));

it("tells what was given for something else than there is now, until it is given anew", () => {
  const check = { id: "quiet", measure: "ripple", max: "50m", requirement: "REQ-1" };
  const power = [
    { ref: "U3", watts: 2 },
    { ref: "U4", watts: 1 },
  ];
  const first = edited(
    emptySim(),
    { op: "add", bench: { name: "Load", analysis: { kind: "op" }, checks: [check] } },
    { op: "add", thermal: { name: "Hot", power } },
  );
  expect(outlived(first)).toEqual([]);

  // Only what the notes are compared with changes here. The document stays as it was, so both rows
  // now hold for something that is gone.
  Object.assign(said, { "REQ-1": "Ripple under 20 mV", U3: "TPS54331" });
  const was = [
    "Check quiet was set when REQ-1 said “Ripple under 50 mV”. It says “Ripple under 20 mV” now.",
    "U3 was LM7805 when its power was typed, and is TPS54331 now.",
  ];
  expect(outlived(first)).toEqual(was);
  // An agent's lists come whole, and without what each row is for.
  const resent = edited(
    first,
    { op: "set", id: "SB-1", patch: { checks: [check, { ...check, id: "calm" }] } },
    { op: "set", id: "TH-1", patch: { power: [power[0], { ref: "U4", watts: 3 }] } },
  );
  expect(outlived(resent)).toEqual(was);

  // An empty need asks for a new note, and so does a change of watts from 2 to 0.5, even though
  // the row brings its old part along.
  const anew = edited(
    resent,
    { op: "set", id: "SB-1", patch: { checks: [{ ...resent.benches[0]!.checks[0]!, need: "" }] } },
    { op: "set", id: "TH-1", patch: { power: [{ ...resent.thermal[0]!.power[0]!, watts: 0.5 }] } },
  );
  expect(outlived(anew)).toEqual([]);
  expect(anew.benches[0]!.checks[0]!.need).toBe("Ripple under 20 mV");
  // No result changes by it.
  expect(setupSha(anew.benches[0]!)).toBe(setupSha(first.benches[0]!));
  const renamed = edited(anew, { op: "set", id: "SB-1", patch: { name: "Supply", notes: "At full load" } });
  expect(setupSha(renamed.benches[0]!)).toBe(setupSha(anew.benches[0]!));

  said["REQ-1"] = null;
  expect(outlived(anew)).toEqual([
    "Check quiet was set for REQ-1, “Ripple under 20 mV”, which the Brief no longer asks for.",
  ]);
});

it("lets what an older file gives hold for whatever is there", () => {
  const older = edited(emptySim(), { op: "add", thermal: { name: "Hot", power: [{ ref: "U4", watts: 1 }] } });
  delete older.thermal[0]!.power[0]!.part;
  // A thetaJB of null has to count as no change. If this row were noted anew, it would be noted
  // for LM317, and the next change of U4 would be told.
  const resent = edited(older, { op: "set", id: "TH-1", patch: { power: [{ ref: "U4", watts: 1, thetaJB: null }] } });
  said.U4 = "another";
  expect(outlived(resent)).toEqual([]);
});

it("tells that a part whose θJB was typed has another package", () => {
  footprints.set("U3", "Package_TO_SOT_SMD:SOT-223");
  Object.assign(said, { U3: "LM317", U4: "LM317" });
  // Both parts change package alike, but only the row with a typed thetaJB depends on it, so only
  // U3 is told.
  const power = [
    { ref: "U3", watts: 1, thetaJB: 20 },
    { ref: "U4", watts: 1 },
  ];
  const typed = edited(emptySim(), { op: "add", thermal: { name: "Hot", power } });
  const older = structuredClone(typed);
  // This note has the value without a package, so there is no package to compare, and the move to
  // TO-252 goes untold.
  older.thermal[0]!.power[0]!.part = "LM317";
  for (const ref of ["U3", "U4"]) footprints.set(ref, "Package_TO_SOT_SMD:TO-252");
  expect(outlived(typed)).toEqual(["U3 was LM317 in SOT-223 when its power was typed, and is LM317 in TO-252 now."]);
  expect(outlived(older)).toEqual([]);
});
