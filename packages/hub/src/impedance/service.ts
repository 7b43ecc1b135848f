// The impedance calculator, as its callers see it. It is not built yet: the service itself takes this file's place.

export interface ImpedanceService {
  calc(input: unknown, from?: object): Promise<unknown>;
  drop(from: object): void;
  close(): void;
}
