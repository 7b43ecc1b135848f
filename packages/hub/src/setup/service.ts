// The machine's setup, as its callers see it. It is not built yet: the service itself takes this file's place.

import type { SystemState } from "@gavrovesk/protocol/wire/system";

export interface SystemService {
  status(refresh?: boolean): Promise<SystemState>;
  act(item: string, action: string, value?: string): Promise<SystemState>;
  installs(): Promise<unknown>;
  /** A row's last failure in full. */
  failure(id: string): string | null;
  close(): void;
}
