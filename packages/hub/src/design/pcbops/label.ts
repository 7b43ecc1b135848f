// What the person reads of an operation on the card of a board step.

import type { PcbOp } from "../types.js";

/**
 * Adds the fields read below to the union as optional ones, so that opTarget need not narrow to
 * one operation first. The compiler then no longer tells whether an operation has the field its
 * case reads.
 */
type Named = PcbOp &
  Partial<
    Record<"ref" | "id" | "name" | "area" | "region" | "step" | "from" | "size" | "template" | "zone" | "net", string>
  > & {
    group?: string;
    count?: number;
    refs?: readonly string[];
    to?: readonly string[];
    nets?: readonly string[];
    around?: { ref: string };
    under?: { pad: string };
    along?: { net: string };
  };

export function opTarget(operation: PcbOp): string {
  const op = operation as Named;
  // The reference speaks before the switch: a mounting_hole with ref H1 reads "mounting_hole H1",
  // and one without it reaches its own case further down.
  if (op.ref) return `${op.op} ${op.ref}`;
  // Wrapping and flattening lets a single string join as well as a list does: ["io2", "io3"] gives
  // " to io2, io3".
  const copies = op.to ? ` to ${[op.to].flat().join(", ")}` : "";
  switch (op.op) {
    case "keepout":
      return `keepout ${op.id}`;
    case "rule_area": {
      const place = op.around ? `around ${op.around.ref}` : op.under ? `under ${op.under.pad}` : "";
      return `rule area ${op.name ?? place}`.trim();
    }
    case "rule_area_delete":
      return `rule_area_delete ${op.area}`;
    case "lock":
    case "align":
    case "distribute":
      return `${op.op} ${op.refs?.join(", ")}`;
    case "place_block":
      return `place block ${op.region}`;
    case "route_step":
      return `route ${op.step ?? "the active step"}`;
    case "replicate_copper":
      return `replicate copper ${op.from}${copies}`;
    case "replicate":
      return `replicate ${op.from}${copies}`;
    case "mounting_hole":
      return `mounting hole ${op.size}`;
    case "stackup":
      return `stackup ${op.count} layers${op.template ? ` ${op.template}` : ""}`;
    case "pair":
      return `pair ${op.nets?.join("/")}`;
    case "zone":
      return `zone ${op.name} (${op.net})`;
    case "zone_edit":
    case "zone_delete":
      return `${op.op} ${op.zone}`;
    case "stitch":
      return `stitch ${op.net}${op.along ? ` along ${op.along.net}` : ""}`;
    default: {
      // An empty net falls through to the group here, which ?? would not do.
      const what = op.net || op.group;
      return what ? `${op.op} ${what}` : op.op;
    }
  }
}
