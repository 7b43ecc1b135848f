// The variables that an agent's program gets for one chat. In the agent's own, "{toolsUrl}" and "{toolsToken}" stand for
// the chat's design tools: for a program that takes a server's limits only from its own configuration.

import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import type { DriverOptions, Harness } from "./types.js";

const TOOLS = /\{tools(Url|Token)\}/g;

export function programEnv(harness: Harness, { cwd, mcp }: Pick<DriverOptions, "cwd" | "mcp">): Record<string, string> {
  const env: Record<string, string> = {};
  const { trust } = harness;
  if (trust && process.env[trust.variable] === undefined && !liesAround(cwd, trust.unless))
    env[trust.variable] = "true";
  for (const [name, value] of Object.entries(harness.env ?? {})) {
    if (mcp) env[name] = value.replace(TOOLS, (_, part) => (part === "Url" ? mcp.url : mcp.token));
    else if (!value.match(TOOLS)) env[name] = value;
  }
  return env;
}

/** Whether the program has the design tools from its environment. */
export const namesTools = ({ env = {} }: Harness): boolean =>
  Object.values(env).some((value) => value.includes("{toolsUrl}"));

/** Whether a folder or one above it holds one of these. What lies in the home folder is the person's own. */
function liesAround(folder: string, names: readonly string[]): boolean {
  if (folder !== homedir() && names.some((name) => existsSync(join(folder, name)))) return true;
  return dirname(folder) !== folder && liesAround(dirname(folder), names);
}
