// Lays the pieces of a page's text out in lines of plain text, so that tables and pin lists keep their columns.

/** In points, y downwards. */
export interface TextRun {
  s: string;
  /** Where its baseline starts. */
  x: number;
  y: number;
  w: number;
  /** The font's size. */
  h: number;
  /** 0, 90, 180 or 270. */
  angle: number;
}

/** A run in the frame of its direction: u along the baseline, v down the lines. */
interface Placed {
  s: string;
  u: number;
  v: number;
  w: number;
  h: number;
}

interface Line {
  v: number;
  h: number;
  runs: Placed[];
}

/** A PDF may put text miles off its page. */
const LAST_COLUMN = 2000;

/** Upright text first; each other direction follows after an empty line. */
export function layout(runs: readonly TextRun[]): string {
  const blocks = [0, 90, 180, 270].flatMap((angle) => {
    const [cos, sin] = [Math.cos, Math.sin].map((of) => Math.round(of((angle * Math.PI) / 180))) as [number, number];
    const placed = runs
      .filter((run) => run.angle === angle && run.s.trim() !== "")
      .map(({ s, x, y, w, h }) => ({ s, u: x * cos + y * sin, v: y * cos - x * sin, w, h }));
    return placed.length > 0 ? `${block(placed).join("\n")}\n` : [];
  });
  return blocks.join("\n");
}

function block(runs: Placed[]): string[] {
  const lines: Line[] = [];
  for (const run of runs.sort((a, b) => a.v - b.v || a.u - b.u)) {
    const line = lines.at(-1);
    if (line && run.v - line.v <= 0.5 * Math.max(run.h, line.h)) {
      line.runs.push(run);
      // Superscripts come first; the line is where its tallest text is.
      if (run.h > line.h) Object.assign(line, { v: run.v, h: run.h });
    } else lines.push({ v: run.v, h: run.h, runs: [run] });
  }
  const characters = runs.reduce((sum, { s }) => sum + s.length, 0);
  const width = Math.max(1, runs.reduce((sum, { w }) => sum + w, 0) / characters);
  const left = runs.reduce((least, { u }) => Math.min(least, u), Infinity);
  return lines.flatMap((line, i) => {
    const before = lines[i - 1];
    const apart = before && line.v - before.v > 2.5 * Math.max(line.h, before.h);
    return [...(apart ? [""] : []), lineText(line, left, width)];
  });
}

function lineText({ runs }: Line, left: number, characterWidth: number): string {
  let text = "";
  let end = -Infinity;
  let last: Placed | undefined;
  for (const run of runs.sort((a, b) => a.u - b.u)) {
    const { s, u, w, h } = run;
    // Bold is sometimes made by drawing a text twice.
    if (last?.s === s && u - last.u < 0.1 * h) continue;
    const gap = u - end;
    const column = Math.min(Math.round((u - left) / characterWidth), LAST_COLUMN);
    if (!last) text = text.padEnd(column);
    else if (gap >= 0.8 * h) text = `${text} `.padEnd(column);
    else if (gap >= 0.1 * h || /\s$/.test(last.s) || /^\s/.test(s)) text += " ";
    text += s.trim();
    end = Math.max(end, u + w);
    last = run;
  }
  return text;
}
