// Who reaches the hub over the network.

import type { DeviceAccess } from "../access.js";
import type { Empty } from "./empty.js";

export interface DeviceMethods {
  "devices.status": { params: Empty; result: DevicesState };
  "devices.enable": { params: { enabled: boolean; port?: number }; result: DevicesState };
  "devices.pair": { params: Empty; result: PairingView };
  "devices.pairCancel": { params: Empty; result: null };
  "devices.revoke": { params: { deviceId: string }; result: DevicesState };
  "devices.browsers": { params: { enabled: boolean }; result: DevicesState };
  "devices.decide": { params: { id: string; allow: boolean }; result: DevicesState };
}

export type DeviceKind = "phone" | "computer" | "browser";

/** Times are in milliseconds since the epoch. */
export interface PairedDevice {
  id: string;
  name: string;
  kind: DeviceKind;
  access: DeviceAccess;
  pairedAt: number;
  lastSeen: number;
  /** Where its last request came from. */
  address: string | null;
}

export type ConnectedDevice = PairedDevice & { connected: boolean };

/** A device that waits for the person's Allow. */
export interface PairingAsk {
  id: string;
  name: string;
  kind: DeviceKind;
  address: string | null;
  at: number;
}

export interface PairingView {
  /** For the QR code; null once used, like the other two. */
  link: string | null;
  computerLink: string | null;
  /** To type: XXXX-XXXX. */
  code: string | null;
  expiresAt: number;
}

export interface DevicesState {
  enabled: boolean;
  browsers: boolean;
  port: number;
  /** The port that the device front listens on. */
  listening: number | null;
  /** Why it doesn't listen although it should. */
  problem: string | null;
  addresses: string[];
  /** The certificate's pin, and its fingerprint as browsers show it; null until the certificate was needed. */
  fingerprint: string | null;
  certificate: string | null;
  devices: ConnectedDevice[];
  pairing: PairingView | null;
  pending: PairingAsk[];
}
