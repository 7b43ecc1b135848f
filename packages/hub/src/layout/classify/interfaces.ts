// The impedance that common interfaces ask for, from data/interfaces.json.

import type { NetlistNet } from "@gavrovesk/protocol/kicad/reports";
import { readFileSync } from "../../files.js";
import { dataPath } from "../../shipped/data.js";
import { ownName, pinFn } from "./names.js";

export interface InterfaceRow {
  id: string;
  name: string;
  /** A regular expression, searched for in any case. */
  match: string;
  mode: "single" | "diff";
  ohms: number;
  /** 0.1 for ±10 %. */
  tolerance: number;
  /** Whether the board must hold the target; else it is only reported. */
  controlled: boolean;
  rate: string | null;
  sources: string[];
}

export const INTERFACES: readonly InterfaceRow[] = JSON.parse(
  readFileSync(dataPath("interfaces.json"), "utf8"),
).interfaces;

/** A hub's are called by what lies there: UP_D+, UD-, DMU, DM2. A DP2 alone may be a camera's. */
const USB_PIN = /^(?:(?:USB|UP|US|DN|DS|U)\d*_?)?D(?:[-+PM]|M[U\d])(?:\/|$)/i;

/** The interface that nets' names and their pins' functions point to. */
export function interfaceOf(
  nets: readonly string[],
  functions: readonly string[],
  mode: InterfaceRow["mode"],
): InterfaceRow | undefined {
  if (mode === "diff" && functions.some((fn) => USB_PIN.test(fn))) return INTERFACES.find(({ id }) => id === "usb2");
  const text = [...nets.map(ownName), ...functions].join(" ");
  return INTERFACES.find((row) => row.mode === mode && new RegExp(row.match, "i").test(text));
}

/** Whether a line works whatever the board's tracks measure, as CAN does on its short way to the cable. */
export const isOnlyReported = (nets: readonly string[]): boolean =>
  nets.length > 0 && interfaceOf(nets, [], "diff")?.controlled === false;

/** Whether a class has only such pairs. */
export const isFree = ({ pairs }: { pairs: readonly (readonly string[])[] }): boolean =>
  pairs.length > 0 && pairs.every(isOnlyReported);

export function interfaceOfNets(nets: readonly NetlistNet[], mode: InterfaceRow["mode"]): InterfaceRow | undefined {
  const functions = nets.flatMap(({ nodes }) => nodes.map(pinFn)).filter((fn) => fn !== "");
  return interfaceOf(
    nets.map(({ name }) => name),
    functions,
    mode,
  );
}
