// Collects the findings of one stage of a panel's checks, and writes their numbers.

import { listOf } from "@gavrovesk/protocol/json";
import { allOf } from "@gavrovesk/protocol/text";
import type { FabFinding, FabSeverity } from "@gavrovesk/protocol/wire/fab";
import type { Fab } from "../fab/registry.js";
import { finding, firstOf, hasRule, rulesOf, veskFinding } from "../fab/rules.js";

export class Findings {
  readonly all: FabFinding[] = [];

  constructor(
    readonly fab: Fab,
    readonly stage: FabFinding["stage"],
  ) {}

  /** A check of our own ("F-…") is an error unless said otherwise. One under a rule that the fab lacks is not made. */
  add(id: string, short: string, text: string, severity?: FabSeverity): void {
    if (id.startsWith("F-")) this.all.push(veskFinding(id, this.stage, severity ?? "error", text, short));
    else if (hasRule(this.fab, id)) this.all.push(finding(this.fab, id, this.stage, text, severity, short));
  }

  /** A number of a rule. Without the rule it is NaN, which no comparison finds too large or too small. */
  number(id: string, key: string): number {
    return Number(rulesOf(this.fab).get(id)?.[key]);
  }

  numbers(id: string, key: string): number[] {
    return listOf(rulesOf(this.fab).get(id)?.[key]).map(Number);
  }

  range(id: string, key: string): [least: number, most: number] {
    const [least = NaN, most = NaN] = this.numbers(id, key);
    return [least, most];
  }

  words(id: string, key: string): string {
    return String(rulesOf(this.fab).get(id)?.[key] ?? "");
  }
}

/** Without trailing zeros. */
export const figure = (value: number, decimals = 3): string => `${Number(value.toFixed(decimals))}`;

export const mm = (length: number, decimals = 3): string => `${figure(length, decimals)} mm`;

/** "board 1", "boards 1 and 2". */
export const boardNames = (numbers: readonly number[]): string =>
  `${numbers.length === 1 ? "board" : "boards"} ${numbers.length > 8 ? firstOf(numbers.map(String), 8) : allOf(numbers)}`;
