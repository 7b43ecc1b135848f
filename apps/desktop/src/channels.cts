// The messages between the bridge script and the main process. Types only: the sandboxed script can load no other file.

import type { DesktopBridge } from "@gavrovesk/protocol/desktop" with { "resolution-mode": "import" };

export type Bridge = Required<DesktopBridge>;

/** What is asked, and answered once. */
export type Request = Exclude<keyof Bridge, "onCommand" | "findComputers">;

/** From the page: whether to look for computers. To the page: "computers", and "command". */
export type Notice = "findComputers" | "computers" | "command";

export type Channel = `vesk:${Request | Notice}`;
