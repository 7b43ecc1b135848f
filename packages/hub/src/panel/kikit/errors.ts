// Reads what a KiKit that failed wrote to its error output.

import type { FabFinding } from "@gavrovesk/protocol/wire/fab";
import { veskFinding } from "../../fab/rules.js";

const MOST_MARKERS = 12;
const LOCATION = /Location\D*?\[\s*(-?[\d.]+(?:e[-+]?\d+)?)\s*,\s*(-?[\d.]+(?:e[-+]?\d+)?)\s*\]/;

/** What begins a list of advice, such as " You should:". */
const LEAD = / [^.]+:$/;

export const kikitFinding = (text: string): FabFinding => veskFinding("F-kikit", "built", "error", text);

export const linesOf = (output: string): string[] => output.trimEnd().split(/\r?\n/);

/** It is not fatal when KiKit saved the panel with markers at what it could not do. */
export function kikitErrors(stderr: string): { fatal: boolean; findings: FabFinding[] } {
  const lines = linesOf(stderr).map((line) => line.trim());
  if (stderr.includes("No output files produced") || !/error markers? was saved/.test(stderr))
    return { fatal: true, findings: [kikitFinding(`KiKit: ${reasonIn(lines)}`)] };
  const markers = lines.flatMap((line, i) => {
    const [, ...place] = LOCATION.exec(line) ?? [];
    const at = place.map((mm) => Number(mm).toFixed(2)).join(", ");
    return at ? [`KiKit at (${at}) mm: ${lines[i + 1]?.replace(LEAD, "") || "an error marker"}`] : [];
  });
  const texts = markers.length > 0 ? markers.slice(0, MOST_MARKERS) : ["KiKit saved the panel with error markers."];
  return { fatal: false, findings: texts.map(kikitFinding) };
}

function reasonIn(lines: readonly string[]): string {
  const lead = "An error occurred:";
  const stated = lines
    .find((line) => line.startsWith(lead))
    ?.slice(lead.length)
    .trim();
  const said = lines.filter((line) => line !== "" && !/^\d\d:\d\d:\d\d/.test(line) && !line.includes("Debug:"));
  return stated || said.slice(-3).join(" ") || "it stopped without a message";
}
