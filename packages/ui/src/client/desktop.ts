// What the desktop application puts on its window. A plain browser has none of it, and a window that is attached to
// another computer's hub lacks what is optional here.

export interface DesktopBridge {
  /** Answers the function that removes the listener. */
  onCommand(listener: (command: string, argument: string | null) => void): () => void;
  /** Null when cancelled. */
  pickFolder?(): Promise<string | null>;
  connectComputer?(link: string): Promise<Pairing>;
  /** The listener gets null where the network cannot be searched. Answers the function that ends the search. */
  findComputers?(listener: (computers: FoundComputer[] | null) => void): () => void;
  peekComputer?(name: string): Promise<{ ok: true; certificate: string } | { ok: false; error: string }>;
  connectByCode?(name: string, code: string): Promise<Pairing>;
  desktopSettings?(): Promise<DesktopSettings | null>;
  setDesktopSetting?(key: "keepRunning" | "openAtLogin", value: boolean): Promise<DesktopSettings | null>;
  appIcons?(): Promise<AppIcons | null>;
  setAppIcon?(id: string): Promise<boolean>;
}

export type Pairing = { ok: true; hub: string } | { ok: false; error: string; needsCode?: boolean };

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

export const gavroveskDesktop = (globalThis as { gavroveskDesktop?: DesktopBridge }).gavroveskDesktop;
