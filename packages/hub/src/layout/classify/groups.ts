// Which signal nets belong together: buses, what reaches a connector, and what stays on a sheet. A net may stand in
// several groups, and the same bus on two sheets gives two groups of one id.

import { isConnectorRef } from "@gavrovesk/protocol/kicad/refs";
import type { NetlistNet, NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { groupBy, sortedNames } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { ownName, sheetOf, slug } from "./names.js";

/**
 * Sorts the signal nets in natural order and runs three independent passes over that one list: by
 * bus words in a net's own name, by connector and by sheet. Their candidates still hold whole
 * nets, since the last step needs the nodes to collect part references. That step drops candidates
 * of fewer than two nets and cuts up long ones. Buses come first in the result, then interfaces,
 * then functions.
 */
export interface ProposedGroup {
  id: string;
  name: string;
  kind: "bus" | "interface" | "function";
  nets: string[];
  refs: string[];
  evidence: string;
}

type Candidate = Omit<ProposedGroup, "nets" | "refs"> & { nets: NetlistNet[] };

/**
 * Without a g flag, since `test` would then remember its position from one net to the next.
 */
const BUSES = [
  { id: "i2c", name: "I2C", word: /(?:^|_)(?:SDA|SCL)\d*(?:_|$)/i },
  { id: "spi", name: "SPI", word: /(?:^|_)(?:MOSI|MISO|SCK|SCLK|CS|NSS|SDI|SDO)\d*(?:_|$)/i },
  { id: "txrx", name: "TX/RX", word: /(?:^|_)[TR]XD?\d*(?:_|$)/i },
  { id: "swd", name: "SWD", word: /(?:^|_)(?:SWDIO|SWCLK|SWCKL|NRST|SWO)(?:_|$)/i },
];

const MOST_NETS = 16;

export function proposeGroups(
  nets: readonly NetlistNet[],
  parts: ReadonlyMap<string, NetlistPart>,
  signals: ReadonlySet<string>,
): ProposedGroup[] {
  // `filter` makes a new array, so sorting leaves the caller's alone.
  const own = nets.filter(({ name }) => signals.has(name)).sort((a, b) => naturalOrder(a.name, b.name));
  return [...buses(own), ...connectors(own, parts), ...sheets(own)].flatMap(groupsOf);
}

function groupsOf({ id, name, kind, nets, evidence }: Candidate): ProposedGroup[] {
  if (nets.length < 2) return [];
  // 35 nets give chunks of 16, 16 and 3, with ids ending in _1, _2 and _3 but one shared name. A
  // last chunk may hold a single net.
  const count = Math.ceil(nets.length / MOST_NETS);
  return Array.from({ length: count }, (_, i) => {
    const chunk = nets.slice(i * MOST_NETS, (i + 1) * MOST_NETS);
    const names = chunk.map((net) => net.name);
    return { id: count > 1 ? `${id}_${i + 1}` : id, name, kind, nets: names, refs: refsOn(chunk), evidence };
  });
}

const refsOn = (nets: readonly NetlistNet[]) => sortedNames(nets.flatMap(({ nodes }) => nodes.map(({ ref }) => ref)));

const inOrder = <T>(groups: Map<string, T>) => [...groups].sort(([a], [b]) => naturalOrder(a, b));

function buses(signals: readonly NetlistNet[]): Candidate[] {
  return BUSES.flatMap(({ id, name, word }) => {
    // /SENSORS/IMU_SDA and /SENSORS/IMU_SCL both give /SENSORS/IMU. The sheet stays in the key to
    // keep equal names on two sheets apart.
    const stemOf = (net: NetlistNet) =>
      sheetOf(net.name) +
      ownName(net.name)
        .replace(word, "_")
        .replace(/^_+|_+$/g, "");
    const named = signals.filter((net) => word.test(ownName(net.name)));
    return inOrder(groupBy(named, stemOf)).map(([stem, nets]): Candidate => {
      const tail = stem.slice(stem.lastIndexOf("/") + 1);
      // SDA leaves an empty tail and I2C_SDA leaves I2C, so both get the bare id; IMU_SDA gives
      // i2c_imu.
      const isPlain = tail === "" || slug(tail) === id || word.test(tail);
      return {
        id: isPlain ? id : slug(`${id}_${tail}`),
        name: isPlain ? name : `${name} ${tail}`,
        kind: "bus",
        nets,
        evidence: `${name} names: ${nets.map((net) => ownName(net.name)).join(", ")}`,
      };
    });
  });
}

function connectors(signals: readonly NetlistNet[], parts: ReadonlyMap<string, NetlistPart>): Candidate[] {
  return refsOn(signals)
    .filter(isConnectorRef)
    .map((ref) => ({
      id: slug(`if_${ref}`),
      name: `${ref} ${parts.get(ref)?.value ?? ""}`.trim(),
      kind: "interface",
      nets: signals.filter(({ nodes }) => nodes.some((node) => node.ref === ref)),
      evidence: `signal nets reaching ${ref}`,
    }));
}

function sheets(signals: readonly NetlistNet[]): Candidate[] {
  // Nets without a sheet in their name fall under "/", too, which is no group.
  return inOrder(groupBy(signals, ({ name }) => sheetOf(name)))
    .filter(([sheet]) => sheet !== "/")
    .map(([sheet, nets]) => ({
      id: slug(`fn_${sheet}`),
      name: sheet.slice(1, -1),
      kind: "function",
      nets,
      evidence: `nets local to sheet ${sheet}`,
    }));
}
