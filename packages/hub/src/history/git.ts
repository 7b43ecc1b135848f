// Runs git for the design history. Two failures are told apart: git is missing, and git ran and refused.

import { fileURLToPath } from "node:url";
import type { Env } from "../env.js";
import { run } from "../run.js";
import { startGit } from "./git/starter.js";

/** git was run and failed. `code` is null when it ended without an exit code. */
export class GitError extends Error {
  override name = "GitError";
  readonly args: readonly string[];
  readonly code: number | null;
  readonly stderr: string;

  constructor(args: readonly string[], code: number | null, stderr: string) {
    super(`git ${args.join(" ")} failed (${code}): ${stderr.trim()}`);
    this.args = args;
    this.code = code;
    this.stderr = stderr;
  }
}

export class GitMissingError extends Error {
  override name = "GitMissingError";

  constructor() {
    super(gitMissingMessage());
  }
}

export function gitMissingMessage(platform: NodeJS.Platform = process.platform): string {
  if (platform === "win32") return "History needs git: install Git for Windows from git-scm.com";
  if (platform === "darwin")
    return "History needs git: install the Xcode Command Line Tools (run xcode-select --install in Terminal) or git from git-scm.com";
  return "History needs git: install it from Settings › Setup, or with your package manager";
}

let probe: Promise<"yes" | "try" | "no"> | null = null;

/** Whether git can be run. Only a git that answered is remembered, so one installed later is found. */
export async function gitAvailable(): Promise<boolean> {
  probe ??= ask().then((answer) => {
    if (answer !== "yes") probe = null;
    return answer;
  });
  return (await probe) !== "no";
}

async function ask(): Promise<"yes" | "try" | "no"> {
  const { error, stdout } = await run("git", ["--version"], { timeoutMs: 15_000 });
  if (error) return (error as NodeJS.ErrnoException).code === "ENOENT" ? "no" : "try";
  return stdout.startsWith("git version") ? "yes" : "no";
}

// A project's repository may come from anywhere, and these two settings of it name commands that git runs by itself.
// No folder can ever be made below this file, so there are no hooks in it. The others: a project folder that is laid
// out like a git folder, as a clone can be, is no repository (git 2.38 and later); an object that a version needs must
// be on the disk before the version is; and a file is recorded also when it has mixed line ends, lies outside the
// person's sparse checkout, or their git takes files for unchanged without looking.
const SETTINGS = [
  "core.fsmonitor=false",
  `core.hooksPath=${fileURLToPath(import.meta.url)}/none`,
  "safe.bareRepository=explicit",
  "core.fsync=loose-object,reference",
  // where git knows how to flush many objects at once as safely as one by one
  ...(process.platform === "linux" ? [] : ["core.fsyncMethod=batch"]),
  "core.safecrlf=false",
  "core.sparseCheckout=false",
  "core.ignoreStat=false",
].flatMap((setting) => ["-c", setting]);

// Set when the hub was started from a git hook or alias; they would name another repository.
const FOREIGN = [
  "GIT_DIR",
  "GIT_WORK_TREE",
  "GIT_COMMON_DIR",
  "GIT_INDEX_FILE",
  "GIT_OBJECT_DIRECTORY",
  "GIT_ALTERNATE_OBJECT_DIRECTORIES",
  "GIT_NAMESPACE",
  "GIT_PREFIX",
];

const TEXT_LIMIT = 64 * 1024 * 1024;
const BYTES_LIMIT = 1024 * 1024 * 1024;

/** Runs git and answers its output as text. `env` is added to the hub's environment. There is no time limit. */
export async function git(
  cwd: string,
  args: readonly string[],
  env: Env = {},
  input?: string | Uint8Array,
): Promise<string> {
  return (await collect(cwd, args, env, input, TEXT_LIMIT)).toString("utf8");
}

/** The same for output that may be binary. */
export function gitBytes(
  cwd: string,
  args: readonly string[],
  env: Env = {},
  input?: string | Uint8Array,
): Promise<Buffer> {
  return collect(cwd, args, env, input, BYTES_LIMIT);
}

/** Like `git`, but null where git refuses. One that did not run, or was killed, has refused nothing. */
export async function gitMaybe(cwd: string, args: readonly string[], env?: Env): Promise<string | null> {
  try {
    return await git(cwd, args, env);
  } catch (error) {
    if (error instanceof GitError && error.code !== null) return null;
    throw error;
  }
}

async function collect(
  cwd: string,
  args: readonly string[],
  env: Env,
  input: string | Uint8Array | undefined,
  limit: number,
): Promise<Buffer> {
  if (!(await gitAvailable())) throw new GitMissingError();
  const base: Env = { ...process.env };
  for (const name of FOREIGN) delete base[name];
  const all = { ...base, ...env, GIT_TERMINAL_PROMPT: "0" };
  const output: Buffer[] = [];
  const failure = await startGit(
    { cwd, args: [...SETTINGS, ...args], env: all, input, limit },
    { printed: (chunk) => output.push(chunk) },
  );
  if (failure) throw new GitError(args, failure.code, failure.reason);
  return Buffer.concat(output);
}
