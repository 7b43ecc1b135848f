// Small netlists, written as text, and all that the layout's models read from one.

import { boardModel } from "@gavrovesk/hub/layout/blocks";
import { proposeClasses } from "@gavrovesk/hub/layout/classify";
import { assignDecoupling, passiveRoles, schematicPlaces, topology } from "@gavrovesk/hub/layout/roles";
import type { SchematicProject } from "@gavrovesk/kicad/schematic";
import type { Netlist, NetlistPart } from "@gavrovesk/protocol/kicad/reports";

/** Each net lists its pins as REF.PIN:FUNCTION:TYPE, the last two being optional. */
export function netlistOf(nets: Record<string, string>, parts: Record<string, Partial<NetlistPart>> = {}): Netlist {
  const read = Object.entries(nets).map(([name, pins]) => ({
    name,
    netClass: null,
    nodes: pins.split(" ").map((word) => {
      const [ref, pin, fn, type] = word.split(/[.:]/);
      return { ref: ref!, pin: pin!, fn: fn || null, type: type ?? "passive" };
    }),
  }));
  const refs = new Set([...read.flatMap(({ nodes }) => nodes.map(({ ref }) => ref)), ...Object.keys(parts)]);
  return {
    nets: read,
    parts: [...refs].map((ref) => ({ ref, value: "", footprint: "", sheet: null, fields: {}, ...parts[ref] })),
  };
}

export function modelsOf(netlist: Netlist, schematic: SchematicProject | null = null) {
  const { classes: rows, nets } = proposeClasses({ netlist });
  const netsOf = (...kinds: string[]) => new Set(rows.flatMap((row) => (kinds.includes(row.kind) ? row.nets : [])));
  const t = topology(netlist, netsOf("ground"), netsOf("power", "switching"));
  const places = schematicPlaces(schematic);
  const roles = passiveRoles(t, () => null, places);
  const decoupling = assignDecoupling(t, roles, places, () => null);
  return { rows, nets, t, roles, decoupling, model: boardModel({ netlist, t, roles, rows, decoupling }) };
}

/** A jack, a fuse and a buck converter that feed a microcontroller with a crystal, a USB port and a radio. */
export const GADGET = netlistOf(
  {
    "+12V": "J1.1 F1.1",
    VIN: "F1.2 U2.1:VIN:power_in C1.1",
    SW: "U2.2:SW_2:power_out L1.1 C2.1 D1.1",
    "Net-(U2-BST)": "U2.3:BST C2.2",
    "Net-(U2-FB)": "U2.4:FB R1.2 R2.1",
    "+3V3": "L1.2 R1.1 U1.1:VDD:power_in U1.2:VDDA:power_in U3.1:VCC:power_in C3.1 C4.1 C5.1 R3.1",
    GND: "J1.2 J2.4 U1.3:VSS:power_in U2.5:GND:power_in C1.2 C3.2 C4.2 C5.2 C6.2 C7.2 R2.2 D1.2 D2.2 D3.2",
    "Net-(U1-XIN)": "U1.4:XIN Y1.1 C6.1",
    "/USB_D+": "J2.3:D+ U1.5 D2.1",
    "/USB_D-": "J2.2:D- U1.6",
    "/SDA": "U1.7:SDA U3.2:SDA:input R3.2 C7.1",
    "/SCL": "U1.8:SCL:output R4.1",
    "Net-(U3-SCL)": "R4.2 U3.3:SCL:input",
    "Net-(U1-PA0)": "U1.9:PA0 R5.1",
    "Net-(D3-A)": "R5.2 D3.1:A",
    FEED: "U3.4:ANT AE1.1",
    SPARE: "U1.10 R9.1",
  },
  {
    C3: { value: "10 µF" },
    C4: { value: "1u" },
    D2: { value: "PESD5V0" },
    D3: { lib: "Device:LED" },
    R9: { dnp: true },
    H1: {},
  },
);
