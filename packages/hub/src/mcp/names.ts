/** The names of the design tools registered so far; it only grows. */
export const TOOL_NAMES = new Set<string>();
