// The nets that the sheets call by a name which KiCad's netlist doesn't have: where the supplies
// VCC and +5V meet, it says +5V.

import { netsCalled } from "@gavrovesk/kicad/ops";
import type { Design, NetlistNet } from "@gavrovesk/protocol/kicad/reports";
import { pinNets } from "../design/schedit/changes.js";
import { designSheets, readSheets } from "../design/sheets.js";
import { offThread } from "../threads.js";

export async function netsOnSheets(
  root: string,
  design: Design,
  nets: readonly NetlistNet[],
  name: string,
): Promise<NetlistNet[]> {
  const pins = pinNets({ parts: [], nets: [...nets] });
  const called = await offThread(import.meta.url, calledOnSheets, [root, design, pins, name]);
  return nets.filter((net) => called.includes(net.name));
}

/** Threads call it. */
export async function calledOnSheets(
  folder: string,
  design: Design,
  pins: ReadonlyMap<string, string>,
  name: string,
): Promise<string[]> {
  const sheets = await designSheets(folder, design, design.sch!);
  if (!Array.isArray(sheets)) return [];
  const { project } = await readSheets({ folder, design, sheets });
  return netsCalled(project, pins, name);
}
