// Checks the operations of a `pcb_edit` call field by field, before anything looks at the board. The first
// fault refuses the whole call with a sentence that an agent can mend it by; the order of the tests
// decides which sentence that is.

import { EditError } from "@gavrovesk/kicad/errors";
import { isRecord } from "@gavrovesk/protocol/json";
import type { BoardOpName } from "@gavrovesk/protocol/progress";
import { FAB_STACKUPS, type FabStackups, type StackupMaker } from "./stackup.js";
import { isPcbOp, type Makers, rowOf } from "./table.js";
import type { PcbOp } from "./types.js";
import { checkGroup, checkPlacing, type Fields, type Need } from "./values.js";

/** `fab` is the board's maker, whose stackup templates `stackup` may name. Throws `EditError`. */
export function parsePcbOps(
  raw: readonly unknown[],
  fab?: StackupMaker,
  stackups: FabStackups = FAB_STACKUPS,
): PcbOp[] {
  return raw.map((item, i) => {
    const asked: Fields = isRecord(item) ? item : {};
    const { op } = asked;
    const label = `op ${i + 1} (${op})`;
    const need: Need = (ok, what) => {
      if (!ok) throw new EditError(`${label}: ${saidMissing(asked, what)}.`);
    };
    if (!isPcbOp(op)) throw new EditError(`${label}: is not a pcb_edit operation.`);
    const fields: readonly string[] = rowOf(op).fields;
    const unknown = Object.keys(asked).find((name) => name !== "op" && !fields.includes(name));
    need(unknown === undefined, `unknown field ${unknown}. Fields: ${fields.join(", ") || "none"}`);

    const settled = { ...asked, ...checkFields(op, asked, need, { fab, stackups }) };
    const given = Object.entries(settled).filter(([, value]) => value !== undefined);
    // the checks made it one
    return { ...Object.fromEntries(given), op } as PcbOp;
  });
}

/** "name names the zone" alone reads as if the name that was given were a wrong one. */
const saidMissing = (asked: Fields, what: string): string =>
  what.replace(/^(\w+)(?= (?:is|lists|names) )/, (field) => (field in asked ? field : `${field} is missing: it`));

/** Answers the fields that the operation gets instead of those asked. */
export function checkFields(op: BoardOpName, asked: Fields, need: Need, makers: Makers): Fields | undefined {
  const { kind, check } = rowOf(op);
  if (kind === "part") checkPlacing(asked, need);
  if (kind === "copper" || kind === "zone") checkGroup(asked, need);
  return check?.(asked, need, makers);
}
