/*
 * Gives TypeScript callers the launcher's type: each string is one more switch.
 */
import type { Browser } from "playwright-core";

export function launchChromium(...args: string[]): Promise<Browser>;
