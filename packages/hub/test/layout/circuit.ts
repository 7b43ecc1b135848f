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
  const roles = passiveRoles(t, undefined, places);
  const decoupling = assignDecoupling(t, roles, places);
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

/** A charger that boosts a USB port's supply to two cells, with a divider that leads from these to a larger chip. */
export const CHARGER = netlistOf(
  {
    VBUS: "J1.1 U1.3:VBUS:power_in U3.1:VBUS C1.1",
    PMID: "U1.2:PMID:power_out L1.1 C2.1",
    SW: "U1.8:SW:power_in L1.2 C3.2",
    "Net-(U1-BTST)": "U1.7:BTST C3.1",
    SYS: "U1.6:SYS:power_out C4.1",
    PACK: "U1.1:BAT J2.1 C5.1 R1.1",
    LEVEL: "R1.2 R2.1 U2.1:IO",
    "Net-(U1-ILIM)": "U1.4:ILIM R3.1",
    DATA: "J1.2 U3.3 U2.2:IO",
    MORE: "U2.3 U2.4 U2.5 U2.6 U2.7 U2.9 U2.10 J3.1",
    GND: "J1.4 J2.2 U1.5:GND:power_in U2.8:GND:power_in U3.2:GND C1.2 C2.2 C4.2 C5.2 R2.2 R3.2",
  },
  {
    ...{ C1: { value: "1u" }, C2: { value: "10u" }, C3: { value: "47n" }, C4: { value: "22u" }, C5: { value: "1u" } },
    U3: { value: "USBLC6-2" },
  },
);
