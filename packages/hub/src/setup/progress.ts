// What an installer's output says: how far it is, and its last words.

import { stripAnsi } from "../run.js";

export interface InstallProgress {
  phase: "downloading" | "installing";
  /** 0 to 100; null when nothing tells. */
  percent: number | null;
}

export const INSTALLING: InstallProgress = { phase: "installing", percent: null };

const UNITS: Record<string, number> = { B: 1, KB: 1e3, KIB: 2 ** 10, MB: 1e6, MIB: 2 ** 20, GB: 1e9, GIB: 2 ** 30 };
const SIZE = String.raw`(?<!\d)(\d+(?:\.\d+)?) *((?:[KMG]i?)?B)`;
/** winget's "500 MB / 969 MB" */
const SIZES = new RegExp(`${SIZE} */ *${SIZE}`, "gi");
/** "45.2 %", or PackageKit's "Percentage: 45" */
const PERCENTAGE = /(\d{1,3}(?:\.\d+)?) ?%|Percentage:\s+(\d{1,3})/gi;

/** Null when the output says nothing of progress. */
export function progressIn(output: string): InstallProgress | null {
  const tail = linesOf(output).slice(-6);
  const percent = percentIn(tail.join("\n"));
  const lately = tail.slice(-3).join("\n");
  if (percent === null && !/download|install|fetch|unpack|extract|moving/i.test(lately)) return null;
  const downloading =
    /download|fetch|receiving|retriev/i.test(lately) && !/install|moving|link|extract|unpack|verif/i.test(tail.at(-1)!);
  return { phase: downloading ? "downloading" : "installing", percent };
}

function percentIn(text: string): number | null {
  const sizes = [...text.matchAll(SIZES)].at(-1);
  if (sizes) {
    const bytes = (at: number) => Number(sizes[at]) * UNITS[sizes[at + 1]!.toUpperCase()]!;
    return percentOf(bytes(1), bytes(3));
  }
  const percentage = [...text.matchAll(PERCENTAGE)].at(-1);
  return percentage ? percentOf(Number(percentage[1] ?? percentage[2]), 100) : null;
}

export const percentOf = (done: number, total: number | null): number | null =>
  total ? Math.min(100, Math.floor((done * 100) / total)) : null;

/** The progress that news in words gives. */
export const phaseOf = (words: string): InstallProgress =>
  /^download/i.test(words.trim()) ? { phase: "downloading", percent: null } : INSTALLING;

export const lastLines = (output: string, count = 4): string => linesOf(output).slice(-count).join("\n").slice(-600);

/** Each redraw of a progress bar is a line of its own. */
const linesOf = (output: string): string[] =>
  stripAnsi(output)
    .split(/[\r\n]+/)
    .map((line) => line.trim())
    .filter((line) => line !== "");
