// The drivers of agent programs, by the protocol that the programs speak.

import type { DriverName } from "@gavrovesk/protocol/wire/agents";
import { AcpDriver } from "./drivers/acp.js";
import { StreamJsonDriver } from "./drivers/stream-json.js";
import type { DriverFactory } from "./drivers/types.js";

export const drivers: Readonly<Record<DriverName, DriverFactory>> = {
  "stream-json": (harness, options) => new StreamJsonDriver(harness, options),
  acp: (harness, options) => new AcpDriver(harness, options),
};
