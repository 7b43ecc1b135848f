// What every driver of an agent program needs, whatever its protocol.

import type { Env } from "../env.js";
import type { Harness } from "./types.js";

export type * from "./types.js";

/** This machine's own names. */
export const LOOPBACK = ["127.0.0.1", "localhost", "::1"];

/**
 * The environment with this machine exempt from any proxy. A proxy would carry an agent's hook and design-tool calls
 * away from the hub, and a program whose hook fails refuses every tool call.
 */
export function directToHub<E extends Env>(env: E): E & { NO_PROXY: string; no_proxy: string } {
  const exempt = (value: string) => {
    if (value === "*") return value;
    const names = value.split(/[\s,]+/).filter((name) => name !== "");
    return [...names, ...LOOPBACK.filter((name) => !names.includes(name))].join(",");
  };
  const { NO_PROXY, no_proxy } = env;
  return { ...env, NO_PROXY: exempt(NO_PROXY || no_proxy || ""), no_proxy: exempt(no_proxy || NO_PROXY || "") };
}

/** For the person: why an agent program did not start. */
export function startError(harness: Pick<Harness, "label" | "command">, error: NodeJS.ErrnoException): string {
  if (error.code === "ENOENT")
    return `${harness.label} isn't installed, or Vesk can't find it (${harness.command}). Settings › Setup.`;
  return `Could not start ${harness.label}: ${error.message}`;
}

/** For the person: the program has no account or key, or its provider refused it. */
export const signInError = (label: string, words: string): string =>
  `${label} isn't signed in, or its key was refused (${words.replace(/\.$/, "")}). Settings › Setup.`;
