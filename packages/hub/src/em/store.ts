// The latest result of each net and antenna of each project, in the hub's home:
//
//   results/<project>/<net>.json                        a feed check
//   results/<project>/{antenna,tune,match}/<name>.json  an antenna's
//   … <net or name> for RF-n.json                       a check that ran for a setup
//   results/<project>/setup/RF-n.{tune,match}.json      a setup's, with the request that it answered
//
// A file that is damaged counts as none, so that it can't take the others with it.

import { createHash } from "node:crypto";
import { mkdir, rm, writeFile } from "node:fs/promises";
import { dirname, isAbsolute, join, relative, sep } from "node:path";
import { isText, type Json, recordOf } from "@gavrovesk/protocol/json";
import type { AntennaResult, FeedResult, MatchResult, SetupResults, TuneResult } from "@gavrovesk/protocol/wire/em";
import { namesIn, readJsonOrNull, replaceWith } from "../files.js";
import { isJobKey } from "./job.js";
import { fileSafe } from "./numbers.js";
import { EM_RUNNER_VERSION } from "./scripts.js";

interface Results {
  feed: FeedResult;
  antenna: AntennaResult;
  tune: TuneResult;
  match: MatchResult;
}

/**
 * What results are made by: the scripts that solve, and by its number all that models, reads and judges. Raise
 * that with a change of these that moves a figure. A result of another making is shown, but is of no present
 * board: it asks to be run again.
 */
const MAKING = `4 ${EM_RUNNER_VERSION}`;

function asRead<Result extends { boardSha: string }>(kept: Result): Result {
  const { making, ...result } = kept as Result & { making?: unknown; solved?: object };
  if (making === MAKING) return result as Result;
  // What was asked still holds, but no copper has these hashes.
  const solved = result.solved && { ...result.solved, copper: "", cut: "" };
  return { ...result, boardSha: "", drawnSha: undefined, solved } as Result;
}

const FOLDERS = { feed: "", antenna: "antenna", tune: "tune", match: "match", setup: "setup" } as const;
const ANALYSES = ["tune", "match"] as const;

export class EmStore {
  readonly runsDir: string;
  readonly #results: string;

  constructor(home: string) {
    this.runsDir = join(home, "runs");
    this.#results = join(home, "results");
  }

  keep<Kind extends keyof Results>(projectId: string, kind: Kind, name: string, result: Results[Kind]): Promise<void> {
    return write(join(this.#folder(projectId, kind), fileOf(name)), { ...result, making: MAKING });
  }

  /** The newest first. */
  async all<Kind extends keyof Results>(projectId: string, kind: Kind): Promise<Results[Kind][]> {
    const records = (await recordsIn(this.#folder(projectId, kind))) as unknown as Results[Kind][];
    return records.map((kept) => asRead(kept)).sort((a, b) => b.at - a.at);
  }

  keepForSetup<Kind extends keyof SetupResults>(
    projectId: string,
    setupId: string,
    kind: Kind,
    record: NonNullable<SetupResults[Kind]>,
  ): Promise<void> {
    const result = { ...record.result, making: MAKING };
    return write(this.#setupFile(projectId, setupId, kind), { ...record, result });
  }

  async setupResults(projectId: string, setupId: string): Promise<SetupResults> {
    const kept = await Promise.all(ANALYSES.map((kind) => readJsonOrNull(this.#setupFile(projectId, setupId, kind))));
    const [tune, match] = kept.map((one) => one && { ...one, result: asRead(one.result as { boardSha: string }) });
    return { tune, match } as SetupResults;
  }

  async forgetSetup(projectId: string, setupId: string): Promise<void> {
    for (const kind of ANALYSES) await rm(this.#setupFile(projectId, setupId, kind), { force: true });
  }

  /** The job folders that any project's kept results point to. */
  async referenced(): Promise<Set<string>> {
    const names: unknown[] = [];
    for (const project of await namesIn(this.#results)) {
      for (const folder of Object.values(FOLDERS)) {
        for (const record of await recordsIn(join(this.#results, project, folder))) {
          const { id, solve, touchstone, field } = folder === "setup" ? recordOf(record.result) : record;
          const files = [touchstone, recordOf(field).file].filter(isText);
          names.push(id, solve, ...files.map((file) => relative(this.runsDir, file).split(sep)[0]));
        }
      }
    }
    return new Set(names.filter(isJobKey));
  }

  inRuns(file: string): boolean {
    const way = relative(this.runsDir, file);
    return !way.startsWith("..") && !isAbsolute(way);
  }

  #folder(projectId: string, kind: keyof typeof FOLDERS): string {
    if (!/^[\w-]+$/.test(projectId)) throw new Error("Invalid project.");
    return join(this.#results, projectId, FOLDERS[kind]);
  }

  #setupFile(projectId: string, setupId: string, kind: keyof SetupResults): string {
    if (!/^RF-\d{1,9}$/.test(setupId)) throw new Error("Invalid setup.");
    return join(this.#folder(projectId, "setup"), `${setupId}.${kind}.json`);
  }
}

/** The hash tells apart names that differ only in what a file's name can't hold. */
export function fileOf(name: string): string {
  const hash = createHash("sha1").update(name).digest("hex").slice(0, 6);
  return `${fileSafe(name).replace(/_+$/, "") || "net"}-${hash}.json`;
}

async function write(file: string, record: unknown): Promise<void> {
  await mkdir(dirname(file), { recursive: true });
  await replaceWith(file, (temporary) => writeFile(temporary, JSON.stringify(record)));
}

async function recordsIn(dir: string): Promise<Json[]> {
  const files = (await namesIn(dir)).filter((name) => name.endsWith(".json"));
  return (await Promise.all(files.map((name) => readJsonOrNull(join(dir, name))))).filter((record) => record !== null);
}
