// With which value each part got the numbers that it is bought by. Whoever changes a value in KiCad may leave the number as
// it was, and the fab would place the old part.

import { join } from "node:path";
import { partNumbers } from "@gavrovesk/protocol/fabs";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { readObject, replacePrivate } from "../files.js";

const place = (dataDir: string, projectId: string) => join(dataDir, "cache", "fab", projectId, "numbers.json");

/** By "R1 MPN": the number, and the value that the part had when it got it; empty where that isn't sure. */
export type GivenNumbers = ReadonlyMap<string, readonly [number: string, value: string]>;

export const givenNumbers = (dataDir: string, projectId: string): GivenNumbers =>
  new Map(Object.entries(readObject(place(dataDir, projectId)) ?? {})) as GivenNumbers;

/** To be called with every netlist of the design that is read. */
export function noteNumbers(dataDir: string, projectId: string, { parts }: Netlist): void {
  const last = givenNumbers(dataDir, projectId);
  const now = parts.flatMap(({ ref, value, fields }) =>
    partNumbers(fields).map(([name, number]) => {
      const was = last.get(`${ref} ${name}`);
      // Another number for the same value may well be for a value that is yet to come.
      const given = was?.[0] === number ? was : [number, was?.[1] === value ? "" : value];
      return [`${ref} ${name}`, given] as const;
    }),
  );
  const text = JSON.stringify(Object.fromEntries(now));
  if (text !== JSON.stringify(Object.fromEntries(last))) replacePrivate(place(dataDir, projectId), text);
}
