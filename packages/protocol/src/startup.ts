// The lines with which a hub's program says how its start went. The desktop application reads them from its output.

export const readyLine = (address: string): string => `Gavro Vesk hub on ${address}`;

/** Another hub has this home; the program leads there and ends. */
export const foundLine = (address: string): string => `Gavro Vesk hub already running on ${address}`;

export const portTakenLine = (port: number): string =>
  `Port ${port} is in use. Start the hub with --port N (or GAVROVESK_PORT) for another.`;

/** The hub's address, once something follows it: the line may arrive in pieces. */
export function readStart(printed: string): { address: string; found: boolean } | null {
  const [, how, address] = /hub (on|already running on) (http:\/\/127\.0\.0\.1:\d+)\D/.exec(printed) ?? [];
  return address ? { address, found: how !== "on" } : null;
}

export const isPortTaken = (output: string): boolean => /\bPort \d+ is in use\./.test(output);
