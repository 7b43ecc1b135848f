// What the person chose for this machine, kept in `system.json` of the hub's home. Whoever changes a choice reads all
// of them, changes one and writes them back without waiting in between.

import { existsSync } from "node:fs";
import { join } from "node:path";
import { filled, recordOf } from "@gavrovesk/protocol/json";
import { readObject, replacePrivate } from "../files.js";

/** The answer to the question whether usage statistics may be sent. */
export interface UsageConsent {
  share: boolean;
  /** ISO 8601 */
  at: string;
  /** Which notice the person answered; 0 for none. */
  notice: number;
}

const NO_NOTICE = 0;

export interface SystemChoices {
  /** The path of a kicad-cli, or "flatpak:user" or "flatpak:system". */
  kicadCli?: string;
  ngspice?: string;
  /** When the person agreed that the RF solver is installed, in ISO 8601. */
  emConsent?: string;
  usage?: UsageConsent;
}

/** The choices; none when the file can't be used. */
export function readChoices(home: string): SystemChoices {
  const saved = readObject(fileOf(home)) ?? {};
  const choices: SystemChoices = {};
  for (const name of ["kicadCli", "ngspice", "emConsent"] as const) {
    const value = filled(saved[name]);
    if (value !== undefined) choices[name] = value;
  }
  const { share, at, notice } = recordOf(saved.usage);
  if (typeof share === "boolean" && typeof at === "string" && typeof notice === "number")
    choices.usage = { share, at, notice };
  return choices;
}

/** Whether the person may have answered about usage statistics although the answer can't be read: it may be a no. */
export function consentLost(home: string): boolean {
  const saved = readObject(fileOf(home));
  return saved === null ? existsSync(fileOf(home)) : saved.usage !== undefined && readChoices(home).usage === undefined;
}

export function writeChoices(home: string, choices: SystemChoices): void {
  // A lost answer stays a no when the file that held it is replaced, until the person answers anew.
  const usage = choices.usage ?? (consentLost(home) ? consent(false, NO_NOTICE) : undefined);
  replacePrivate(fileOf(home), `${JSON.stringify({ ...choices, usage }, null, 2)}\n`);
}

/** Whether the person has agreed that the RF solver is installed. An agent may install it only then. */
export const emConsented = (home: string): boolean => readChoices(home).emConsent !== undefined;

/** A consent that stands keeps its first time. */
export function setEmConsent(home: string, given: boolean): void {
  const { emConsent, ...others } = readChoices(home);
  if (given === (emConsent !== undefined)) return;
  writeChoices(home, given ? { ...others, emConsent: new Date().toISOString() } : others);
}

export function setUsageConsent(home: string, share: boolean, notice: number): UsageConsent {
  const usage = consent(share, notice);
  writeChoices(home, { ...readChoices(home), usage });
  return usage;
}

const consent = (share: boolean, notice: number): UsageConsent => ({ share, at: new Date().toISOString(), notice });

const fileOf = (home: string) => join(home, "system.json");
