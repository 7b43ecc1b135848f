// What the desktop application and the page in its window say to each other. A plain browser has none of it.

/** `gavroveskDesktop` on the page's window. A window onto another computer's hub lacks what is optional here. */
export interface DesktopBridge {
  /** Answers the function that removes the listener. */
  onCommand(listener: (command: DesktopCommand, argument: string | null) => void): () => void;
  desktopSettings(): Promise<DesktopSettings | null>;
  setDesktopSetting(key: "keepRunning" | "openAtLogin", value: boolean): Promise<DesktopSettings | null>;
  appIcons(): Promise<AppIcons | null>;
  setAppIcon(id: string): Promise<boolean>;
  /** Begins where the project `beside` lies. Null when cancelled. */
  pickFolder?(beside?: string | null): Promise<string | null>;
  connectComputer?(link: string): Promise<PairResult>;
  /** The listener gets null where the network cannot be searched. Answers the function that ends the search. */
  findComputers?(listener: (computers: FoundComputer[] | null) => void): () => void;
  peekComputer?(name: string): Promise<PeekResult>;
  connectByCode?(name: string, code: string): Promise<PairResult>;
}

/** `stage` comes with a stage's id, `open-thread` with "p=<project id>&t=<chat id>". */
export type DesktopCommand =
  | "settings"
  | "new-chat"
  | "open-folder"
  | "project-info"
  | "open-in-kicad"
  | "reveal"
  | "connect-computer"
  | "stage"
  | "chats"
  | "stop"
  | "feedback"
  | "licences"
  | "open-thread"
  | "kicad-show";

export type PairResult = { ok: true; hub: string } | { ok: false; error: string; needsCode?: boolean };

export type PeekResult = { ok: true; certificate: string } | { ok: false; error: string };

export interface FoundComputer {
  name: string;
  port: number;
  /** It is this computer. */
  self: boolean;
}

export interface DesktopSettings {
  keepRunning: boolean;
  openAtLogin: boolean;
  /** "menu bar" or "system tray". */
  place: string;
}

export interface AppIcons {
  current: string;
  /** `image` is a data URL. */
  options: { id: string; label: string; image: string }[];
}
