// The impedance calculator, as its callers see it. It is not built yet: the service itself takes this file's place.

import type { ImpedanceResult } from "@gavrovesk/protocol/impedance";

export interface ImpedanceService {
  calc(input: unknown, from?: object): Promise<ImpedanceResult>;
  drop(from: object): void;
  close(): void;
}
