// With which value each part got the numbers that it is bought by. Whoever changes a value in KiCad may leave the
// number as it was, and the fab would place the old part.

import { join } from "node:path";
import { type PartFields, partNumbers } from "@gavrovesk/protocol/fabs";
import type { SymbolPart } from "@gavrovesk/protocol/partvalue";
import { readObject, replacePrivate } from "../files.js";
import { logFailure } from "../hub/core.js";

/** What holds the numbers: those of some parts stand only on the board. */
export type NumberHolder = "schematic" | "board";

const FILE: Readonly<Record<NumberHolder, string>> = { schematic: "numbers.json", board: "board-numbers.json" };

const place = (dataDir: string, projectId: string, holder: NumberHolder) =>
  join(dataDir, "cache", "fab", projectId, FILE[holder]);

export interface NumberedPart {
  ref: string;
  value: string;
  fields: PartFields;
  /** Its library and name. */
  footprint?: string;
  symbol?: SymbolPart;
}

/** By "R1 MPN": the number, and the value that the part had when it got it; empty where that isn't sure. */
export type GivenNumbers = ReadonlyMap<string, readonly [number: string, value: string]>;

export const givenNumbers = (dataDir: string, projectId: string, holder: NumberHolder): GivenNumbers =>
  new Map(Object.entries(readObject(place(dataDir, projectId, holder)) ?? {})) as GivenNumbers;

/** To be called with the parts of each netlist and board of the design that is read. */
export function noteNumbers(
  dataDir: string,
  projectId: string,
  holder: NumberHolder,
  parts: readonly NumberedPart[],
): void {
  try {
    const last = givenNumbers(dataDir, projectId, holder);
    const now = parts.flatMap(({ ref, value, fields }) =>
      partNumbers(fields).map(([name, number]) => {
        const was = last.get(`${ref} ${name}`);
        // Another number for the same value may well be for a value that is yet to come.
        const given = was?.[0] === number ? was : [number, was?.[1] === value ? "" : value];
        return [`${ref} ${name}`, given] as const;
      }),
    );
    const text = JSON.stringify(Object.fromEntries(now));
    if (text !== JSON.stringify(Object.fromEntries(last))) replacePrivate(place(dataDir, projectId, holder), text);
  } catch (error) {
    logFailure("Noting the part numbers")(error);
  }
}

/** For a project that begins as a copy of another: its files don't tell which numbers were outgrown before. */
export function inheritNumbers(dataDir: string, from: string, to: string): void {
  try {
    for (const holder of ["schematic", "board"] as const) {
      const known = givenNumbers(dataDir, from, holder);
      if (known.size > 0) replacePrivate(place(dataDir, to, holder), JSON.stringify(Object.fromEntries(known)));
    }
  } catch (error) {
    logFailure("Taking over the part numbers")(error);
  }
}
