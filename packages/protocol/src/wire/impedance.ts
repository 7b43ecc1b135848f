// The impedance calculator, and the check of a board's controlled lines.

export interface ImpedanceMethods {
  "impedance.calc": { params: { projectId?: string; [field: string]: unknown }; result: unknown };
  "impedance.templates": { params: { projectId?: string }; result: unknown };
  "impedance.board": { params: { projectId: string; nets?: readonly string[] }; result: unknown };
}
