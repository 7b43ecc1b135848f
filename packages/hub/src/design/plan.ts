// A project's planned connections: which pins belong on which net, and which parts are still to be placed. The plan
// lives only in its file, and is held against KiCad's netlist.

import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { isRecord, isText, listOf, recordOf } from "@gavrovesk/protocol/json";
import { lastSegment, unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { pinNumbers, refAndPin } from "@gavrovesk/protocol/kicad/pins";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import type {
  ConnectionPlan,
  PlannedNetStatus,
  PlannedPart,
  PlannedPinStatus,
  PlanStatus,
} from "@gavrovesk/protocol/wire/library";
import { readFile, readOrNull, sha256 } from "../files.js";
import { Trash, trashOf } from "./write/trash.js";
import { writeFiles } from "./write.js";

export const PLAN_PATH = ".gavrovesk/plan.json";

/** What can't be read is the empty plan. */
export async function readPlan(root: string): Promise<ConnectionPlan> {
  const text = await readFile(join(root, PLAN_PATH), "utf8").catch(() => "");
  return parsePlan(text) ?? { nets: [], parts: [] };
}

/**
 * Replaces the whole plan, and answers it as it was written. `check` gets the old plan and the new, and throws to
 * refuse; what it saw is then what is replaced.
 */
export async function writePlan(
  root: string,
  given: unknown,
  check?: (old: ConnectionPlan, plan: ConnectionPlan) => void,
): Promise<ConnectionPlan> {
  const read = planOf(given);
  if (!read) throw new Error("That is no plan of connections: it has a list of nets, each with a list of pins.");
  const plan = tidied(read);

  const old = await readOrNull(join(root, PLAN_PATH));
  const last = parsePlan(old?.toString() ?? "");
  check?.(last ?? { nets: [], parts: [] }, plan);
  // A file with a slip of the hand in it was shown as the empty plan, and is in no history.
  if (old?.toString().trim() && !last)
    await writeFile(await new Trash(trashOf(root)).place(PLAN_PATH), old, { flag: "wx" });
  const expect = check && { expect: old && sha256(old) };
  await writeFiles(root, [{ path: PLAN_PATH, data: planText(plan), ...expect }]);
  return plan;
}

/** What the file of a plan holds. */
export const planText = (plan: ConnectionPlan): string => `${JSON.stringify(tidied(plan), null, 2)}\n`;

function tidied({ nets, parts }: ConnectionPlan): ConnectionPlan {
  return {
    nets: nets.flatMap(({ name, pins, note }) => {
      const unique = [...new Set(pins.map((pin) => pin.trim()))].filter(Boolean);
      return name.trim() ? { name: name.trim(), pins: unique, ...(note?.trim() && { note: note.trim() }) } : [];
    }),
    parts: parts.filter(({ ref }) => ref.trim() !== ""),
  };
}

function parsePlan(text: string): ConnectionPlan | null {
  try {
    return planOf(JSON.parse(text));
  } catch {
    // no JSON
    return null;
  }
}

/** Entries without a name are dropped. Null when what should be a list is something else. */
function planOf(value: unknown): ConnectionPlan | null {
  if (!isRecord(value)) return null;
  const nets = listOf(value.nets)
    .map(recordOf)
    .filter(({ name }) => isText(name));
  if (![value.nets, ...nets.map(({ pins }) => pins)].every((list) => Array.isArray(list ?? []))) return null;
  return {
    nets: nets.map(({ name, pins, note }) => ({
      name: String(name),
      pins: listOf(pins).filter(isText),
      ...(note ? { note: String(note) } : {}),
    })),
    parts: listOf(value.parts).filter((part): part is PlannedPart => isText(recordOf(part).ref)),
  };
}

export function planStatus(plan: ConnectionPlan, netlist: Netlist): PlanStatus {
  const refs = new Set(netlist.parts.map(({ ref }) => ref));
  const find = pinFinder(netlist);
  const nets = plan.nets.map(({ name, note = null, pins: specs }) => {
    const wanted = specs.map((spec) => {
      const [ref, pin] = refAndPin(spec, (ref) => refs.has(ref));
      return { spec, ref: ref || spec, nodes: find(ref, pin) };
    });
    const meant = netMeant(
      name,
      wanted.flatMap(({ nodes }) => nodes),
    );
    const pins = wanted.map(({ spec, ref, nodes }): PlannedPinStatus => {
      // A name such as VDD stands for all pins that have it.
      const node = nodes.find(({ net }) => net !== meant) ?? nodes.at(-1);
      if (!refs.has(ref) || !node)
        return { spec, ref, pin: null, state: refs.has(ref) ? "unknown-pin" : "missing-part", net: null };
      const { pin, net } = node;
      if (net.startsWith("unconnected-")) return { spec, ref, pin, state: "unconnected", net: null };
      return { spec, ref, pin, state: net === meant ? "ok" : "elsewhere", net };
    });
    return { name, note, state: netState(pins), pins };
  });
  return {
    nets,
    done: nets.filter(({ state }) => state === "done").length,
    total: nets.length,
    parts: plan.parts.map(({ ref }) => ({ ref, placed: refs.has(ref) })),
  };
}

interface PinOnNet {
  pin: string;
  net: string;
}

/** The first of the pins' nets that has the planned name. Only one counts: SDA on two sheets is two nets. */
function netMeant(name: string, nodes: readonly PinOnNet[]): string | undefined {
  const plain = (net: string) => unescapeNet(net).toLowerCase();
  return nodes.find(({ net }) => [lastSegment(net), net].map(plain).includes(plain(name)))?.net;
}

function netState(pins: readonly PlannedPinStatus[]): PlannedNetStatus["state"] {
  const ok = pins.filter(({ state }) => state === "ok").length;
  if (ok > 0 && ok === pins.length) return "done";
  if (pins.length > 1 && pins.every(({ net }) => net !== null && net === pins[0]!.net)) return "joined";
  return ok > 0 ? "partial" : "todo";
}

/** Finds a part's pin by its number, else its pins of that name, KiCad's overbar markup aside. */
export function pinFinder({ nets }: Netlist): (ref: string, wanted: string) => PinOnNet[] {
  // KiCad reads a blank in a pin's name as an underscore.
  const plain = (name: string) => unescapeNet(name).replace(/[~{}]/g, "").replaceAll(" ", "_").toLowerCase();
  const byNumber = new Map<string, PinOnNet>();
  const byName = new Map<string, PinOnNet[]>();
  for (const { name: net, nodes } of nets)
    for (const { ref, pin, fn } of nodes) {
      byNumber.set(`${ref}.${pin}`, { pin, net });
      const key = `${ref}.${plain(fn ?? "")}`;
      if (fn && plain(fn)) byName.set(key, [...(byName.get(key) ?? []), { pin, net }]);
    }
  return (ref, wanted) => {
    // KiCad 10's netlist has the pin "[2,13]" as 2 and 13.
    const numbers = byNumber.has(`${ref}.${wanted}`) ? [wanted] : pinNumbers(wanted);
    const numbered = numbers.flatMap((number) => byNumber.get(`${ref}.${number}`) ?? []);
    return numbered.length === numbers.length ? numbered : (byName.get(`${ref}.${plain(wanted)}`) ?? []);
  };
}
