// Runs one deck in a sim worker, with an environment made from nothing and a home of its own, so that no start-up file
// of the person's changes a result. Every way in which the run can end is an answer.

import { type ChildProcess, fork } from "node:child_process";
import { mkdir, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { labelled, messageOf } from "@gavrovesk/protocol/text";
import { type Env, killTree, pathOf, pathWith, withPath } from "../../env.js";
import { newTmpFolder, scratchRm } from "../../files.js";
import { readDoubles } from "../doubles.js";
import { type Done, type FiledVector, failure, type SimJob, type SimReply, VALUES_FILE } from "./job.js";

export interface EngineVector {
  name: string;
  re: Float64Array;
  im: Float64Array | null;
}

export type EngineReply = Done<EngineVector> & { ms: number };

export interface EngineOptions {
  timeoutMs: number;
  signal?: AbortSignal | undefined;
  /** ngspice's status, such as "tran: 42.1%". */
  onProgress?: ((text: string) => void) | undefined;
}

export const CANCELLED = "cancelled";

const WORKER = new URL("./sim-worker.js", import.meta.url);
const PASSED_ON =
  "LANG LC_ALL TMPDIR TEMP TMP SystemRoot windir SystemDrive ComSpec PATHEXT LD_LIBRARY_PATH DYLD_FALLBACK_LIBRARY_PATH";
const STDERR_KEPT = 4000;

export async function runEngine(job: SimJob, options: EngineOptions): Promise<EngineReply> {
  const started = Date.now();
  const folder = await newTmpFolder("gavrovesk-sim-");
  try {
    await Promise.all(["home", "run"].map((name) => mkdir(join(folder, name))));
    // Without one here, the library reads that of the user's home in the system's list of users, whatever HOME says.
    // For a user who isn't in the list, as in a container, it crashes.
    await writeFile(join(folder, "run", ".spiceinit"), "");
    const done = await inWorker(job, folder, options);
    const filed = done.scale || done.vectors.length > 0;
    const values = filed ? await readDoubles(join(folder, VALUES_FILE)) : new Float64Array();
    const read = ({ name, offset, length, complex }: FiledVector): EngineVector => ({
      name,
      re: values.subarray(offset, offset + length),
      im: complex ? values.subarray(offset + length, offset + 2 * length) : null,
    });
    return {
      ...done,
      scale: done.scale && read(done.scale),
      vectors: done.vectors.map(read),
      ms: Date.now() - started,
    };
  } finally {
    await rm(folder, scratchRm()).catch(() => {});
  }
}

/** Finds a reply's vectors by name. ngspice lists the vector "v(out)" as "out". */
export function vectorFinder({ vectors }: Pick<EngineReply, "vectors">): (name: string) => EngineVector | undefined {
  const key = (name: string) => name.toLowerCase().replace(/^v\((.*)\)$/, "$1");
  const byName = new Map(vectors.map((vector) => [key(vector.name), vector]));
  return (name) => byName.get(key(name));
}

/** Answers once the worker is gone. */
function inWorker(job: SimJob, folder: string, options: EngineOptions): Promise<Done<FiledVector>> {
  const { timeoutMs, signal, onProgress } = options;
  return new Promise((resolve) => {
    const unstarted = (error: unknown) => resolve(failure(job, `the simulator could not start: ${messageOf(error)}`));
    let child: ChildProcess;
    try {
      child = fork(WORKER, [folder], {
        cwd: join(folder, "run"),
        env: workerEnv(join(folder, "home"), job.lib),
        execArgv: [],
        stdio: ["ignore", "ignore", "pipe", "ipc"],
        serialization: "advanced",
        detached: process.platform !== "win32",
        ...{ windowsHide: true }, // passed on to `spawn`, though the types of `fork` lack it
      });
    } catch (error) {
      return unstarted(error);
    }
    if (child.pid === undefined) return void child.on("error", unstarted);

    let outcome: Done<FiledVector> | undefined;
    let stderr = "";
    const finish = (done: Done<FiledVector>) => {
      outcome ??= done;
      if (child.exitCode === null && child.signalCode === null) killTree(child, "SIGKILL", true);
    };
    const cancel = () => finish(failure(job, CANCELLED));
    let reached = "";
    const tooLong = () =>
      `stopped after ${Math.round(timeoutMs / 1000)} s (the bench’s time limit)${labelled(", at ", /[\d.]+%/.exec(reached)?.[0])}`;
    const timer = setTimeout(() => finish(failure(job, tooLong())), timeoutMs);
    signal?.addEventListener("abort", cancel);
    child.stderr!.setEncoding("utf8").on("data", (text: string) => (stderr = (stderr + text).slice(-STDERR_KEPT)));
    child.on("message", (reply: SimReply) => {
      if (reply.type === "done") finish(reply);
      else if (!outcome) {
        reached = reply.text;
        onProgress?.(reply.text);
      }
    });
    // A message or a signal that did not reach it; its end tells the rest.
    child.on("error", () => {});
    // Not "exit", which may come before its last message has been read.
    child.on("close", (code, killedBy) => {
      clearTimeout(timer);
      signal?.removeEventListener("abort", cancel);
      const last = stderr.trim().split("\n").at(-1)!.trim().slice(0, 300);
      resolve(outcome ?? failure(job, `the simulator stopped (${killedBy ?? `exit ${code}`})${last && `: ${last}`}`));
    });
    if (signal?.aborted) cancel();
    else child.send(job);
  });
}

function workerEnv(home: string, lib: string): Env {
  // On Windows `process.env` finds a name in any case.
  const passed = PASSED_ON.split(" ").flatMap((name) => (name in process.env ? [[name, process.env[name]]] : []));
  const own: Env = {
    ...Object.fromEntries(passed),
    HOME: home,
    USERPROFILE: home,
    ...(process.versions.electron && { ELECTRON_RUN_AS_NODE: "1" }),
  };
  const env = pathOf() ? withPath(own, pathOf()) : own;
  // There the library's own libraries are looked for on the search path.
  return process.platform === "win32" ? pathWith(env, [dirname(lib)]) : env;
}
