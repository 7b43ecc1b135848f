// The variables that an agent's program gets for one chat. For a program that takes a server's limits only from its own
// configuration, two words in the agent's variables stand for the chat's design tools, each as the inside of a
// JSON text: "{toolsUrl}" for their address and "{toolsHeaders}" for a command that prints the headers to
// send. The token itself is in no variable: the agent's commands would show it, and Codex keeps its variables
// in files that others can read.

import { quoteWords } from "../env.js";
import { geminiTrust } from "./gemini-trust.js";
import { privateFile } from "./private-files.js";
import type { DriverOptions, Harness } from "./types.js";

const TOOLS = /\{tools(Url|Headers)\}/g;

export interface ProgramEnv {
  env: Record<string, string>;
  /** To be removed when the program has ended. */
  headersFile?: string;
  /** For the person: why the program will have no design tools. */
  notice?: string;
}

export function programEnv(harness: Harness, options: DriverOptions): ProgramEnv {
  const { cwd, mcp } = options;
  if (!mcp) return { env: chatlessEnv(harness) };
  const made: ProgramEnv =
    harness.trust === "gemini" ? geminiTrust(harness, cwd, { ...process.env, ...harness.env }) : { env: {} };
  for (const [name, value] of Object.entries(harness.env ?? {}))
    made.env[name] = value.replace(TOOLS, (_, part) => {
      if (part === "Url") return inJson(mcp.url);
      made.headersFile ??= privateFile(options, "agent-mcp", { Authorization: `Bearer ${mcp.token}` });
      return inJson(printing(made.headersFile));
    });
  return made;
}

/** The same for a program that is started apart from any chat. */
export const chatlessEnv = ({ env = {} }: Harness): Record<string, string> =>
  Object.fromEntries(Object.entries(env).filter(([, value]) => !value.match(TOOLS)));

/** Whether the program has the design tools from its environment. */
export const namesTools = ({ env = {} }: Harness): boolean =>
  Object.values(env).some((value) => value.includes("{toolsUrl}"));

const inJson = (text: string): string => JSON.stringify(text).slice(1, -1);

const printing = (file: string): string =>
  process.platform === "win32" ? `type "${file}"` : quoteWords(["cat", file]);
