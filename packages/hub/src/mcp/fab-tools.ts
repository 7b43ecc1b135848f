// The tools for the fab profile and the order files. An agent sees the first before those for panels and the others after them.

import type { Registration } from "./registry.js";

export const profileTools: readonly Registration[] = [];

export const orderTools: readonly Registration[] = [];
