import type { DesktopBridge } from "@gavrovesk/protocol/desktop";

/** What the desktop application puts on its window; undefined in a plain browser. */
export const gavroveskDesktop = (globalThis as { gavroveskDesktop?: DesktopBridge }).gavroveskDesktop;
