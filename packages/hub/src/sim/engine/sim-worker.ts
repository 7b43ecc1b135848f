// The program that runs one deck in ngspice and ends. It is a process of its own because ngspice crashes and hangs on
// bad circuits. Its argument is the run's folder.

import { appendFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { unique } from "@gavrovesk/protocol/lists";
import { messageOf } from "@gavrovesk/protocol/text";
import { type Done, type FiledVector, failure, GAVE_UP, type SimJob, type SimReply, VALUES_FILE } from "./job.js";
import type { Ngspice } from "./ngspice.js";

const PROGRESS_MS = 250;
const MAX_LINES = 600;
const LINES_KEPT = 400;

const UNREAD = /circuit not parsed|cannot recover|Error on line|unknown subckt/i;
/** "singular matrix" is only a warning to ngspice, but what it then "solves" is not the circuit. */
const STOPPED = /^stderr.*(?:simulation\(s\) aborted|Timestep too small|singular matrix|Error:)/i;

const SAYS_NOTHING = /^(?:ngspice\.dll|Note:|from file$|circbyline$)|cannot recover and awaits/i;

const folder = process.argv[2]!;
let answered = false;

process.on("disconnect", () => {
  try {
    if (!answered) rmSync(folder, { recursive: true, force: true });
  } finally {
    // An orderly exit would wait for ngspice's threads.
    process.kill(process.pid, "SIGKILL");
  }
});

process.once("message", async (job: SimJob) => {
  const done = await simulate(job).catch((error) => failure(job, messageOf(error)));
  answered = true;
  tell(done, () => process.exit(0));
});

const tell = (reply: SimReply, then = () => {}) => process.send!(reply, undefined, undefined, then);

async function simulate(job: SimJob): Promise<Done<FiledVector>> {
  const { loadNgspice } = await import("./ngspice.js");
  let output: string[] = [];
  let toldAt = 0;
  let exited: string | null = null;
  let unfound = false as boolean;
  let finish = () => {};
  const finished = new Promise<void>((resolve) => (finish = resolve));
  const ngspice = loadNgspice(job.lib, {
    line(text) {
      unfound ||= GAVE_UP.test(text);
      if (output.push(text) > MAX_LINES) output = trimmed(output);
    },
    status(text) {
      if (!text || text === "--ready--" || Date.now() - toldAt <= PROGRESS_MS) return;
      toldAt = Date.now();
      tell({ type: "progress", text });
    },
    exit(status) {
      exited = `ngspice stopped (status ${status})`;
      finish();
    },
    finished: finish,
  });
  const version = /ngspice-\d+(?:\.\d+)*/.exec(output.join("\n"))?.[0] ?? null;
  const failed = (error: string) => ({ ...failure(job, error), version, output, ...(unfound && { unfound }) });
  const said = (pattern: RegExp) => output.some((line) => pattern.test(line));
  const unread = () => {
    const words = engineWords(output);
    return { ...failed(`ngspice could not read the circuit: ${words}`), unread: words };
  };

  for (const path of job.codemodels) ngspice.command(`codemodel '${path.replaceAll("'", "").replaceAll("\\", "/")}'`);
  if (job.behavior) ngspice.command(`set ngbehavior=${job.behavior}`);
  if (job.settle) ngspice.command(`optran ${job.settle} 0`);
  output = [];
  if ((await ngspice.circuit(job.deck.split("\n"))) !== 0 || exited || said(UNREAD)) return unread();

  // `ngSpice_running` is no guide: it is still false just after this.
  ngspice.command("bg_run");
  await alive(finished);
  if (exited) return failed(exited);
  if (said(UNREAD)) return unread();
  if (said(STOPPED)) {
    const stopped = engineWords(output);
    return { ...failed(`the simulation stopped: ${stopped}`), stopped };
  }

  const plot = (job.noise && noisePlot(ngspice)) || ngspice.currentPlot();
  // "const" holds ngspice's constants, and is there without any run.
  if (!plot || plot === "const") {
    const stopped = "the simulation made no results";
    return { ...failed(stopped), stopped };
  }
  const filed = fileVectors(ngspice, job, plot);
  return { type: "done", ok: true, error: null, version, plot, ...filed, output, ...(unfound && { unfound }) };
}

/** Nothing of Node's waits for ngspice's thread, so without a timer the process might end first. */
async function alive(wait: Promise<void>): Promise<void> {
  const timer = setInterval(() => {}, 1000);
  await wait;
  clearInterval(timer);
}

/** The last lines. The first that tells of a failure stays, however much follows it. */
function trimmed(output: string[]): string[] {
  const fault = output.slice(0, -LINES_KEPT).find((line) => UNREAD.test(line) || STOPPED.test(line));
  return [...(fault ? [fault] : []), ...output.slice(-LINES_KEPT)];
}

const engineWords = (output: readonly string[]): string =>
  unique(output.filter((line) => line.startsWith("stderr")).map((line) => line.slice("stderr".length).trim()))
    .filter((line) => line !== "" && !SAYS_NOTHING.test(line))
    .slice(0, 4)
    .join(" · ") || "no reason given";

/** The spectrum; the current plot holds the integrated noise. */
function noisePlot(ngspice: Ngspice): string | undefined {
  const plot = ngspice
    .plots()
    .find((name) => name.startsWith("noise") && ngspice.vectorNames(name).includes("frequency"));
  if (plot) ngspice.command(`setplot ${plot}`);
  return plot;
}

function fileVectors(ngspice: Ngspice, job: SimJob, plot: string) {
  let offset = 0;
  const file = (name: string, realOnly = false): FiledVector | null => {
    const values = ngspice.vector(name);
    if (!values) return null;
    const parts = values.im && !realOnly ? [values.re, values.im] : [values.re];
    for (const part of parts)
      appendFileSync(join(folder, VALUES_FILE), new Uint8Array(part.buffer, part.byteOffset, part.byteLength));
    const filed = { name, offset, length: values.re.length, complex: parts.length === 2 };
    offset += parts.length * filed.length;
    return filed;
  };
  const listed = ngspice.vectorNames(plot);
  const axis =
    ["time", "frequency"].find((name) => listed.includes(name)) ?? listed.find((name) => name.endsWith("-sweep"));
  const scale = axis === undefined ? null : file(axis, true);
  const names = job.all ? listed.filter((name) => name !== axis) : job.vectors;
  const filed = names.map((name) => file(name));
  return { scale, vectors: filed.filter((vector) => vector !== null), missing: names.filter((_, i) => !filed[i]) };
}
