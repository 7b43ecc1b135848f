// Which net each pin is on, as the call has left them so far. KiCad's netlist tells how they were before the call; pins
// (REF.PIN) and nets are named as there.

/**
 * Stands for the net of a pin that was placed, moved or cut off: it is on whatever it lies on, which the sheet tells.
 */
export const WHERE_IT_LIES = Symbol("where it lies");

/** What KiCad calls the net of a pin that is joined with nothing. */
export const isUnconnected = (net: string): boolean => net.startsWith("unconnected-");

/** What KiCad calls joined pins to which neither a label nor a supply gives a name. */
export const isUnnamed = (net: string): boolean => net.startsWith("Net-(");

export const hasName = (net: string): boolean => !isUnnamed(net) && !isUnconnected(net);

/**
 * The name by which `Link` knows a pin that the call brought or freed: as KiCad's for pins
 * without a net, it is its alone.
 */
export const ownNet = (pin: string): string => `unconnected-(${pin})`;

export class NetsNow {
  readonly #now: Map<string, string | undefined | typeof WHERE_IT_LIES>;
  /** Unnamed nets that the call gave a name to, or joined to another net, by that one's name. */
  readonly #became = new Map<string, string>();
  readonly #cut = new Set<string>();

  constructor(readonly before: ReadonlyMap<string, string>) {
    this.#now = new Map(before);
  }

  netOf(pin: string): string | undefined | typeof WHERE_IT_LIES {
    if (this.isMoved(pin)) return WHERE_IT_LIES;
    const net = this.#now.get(pin) as string | undefined;
    return net !== undefined && this.#cut.has(net) ? WHERE_IT_LIES : net && this.nameOf(net);
  }

  /** What a net is called now. */
  nameOf(net: string): string {
    let name = net;
    for (const seen = new Set<string>(); this.#became.has(name) && !seen.has(name); ) {
      seen.add(name);
      name = this.#became.get(name)!;
    }
    return name;
  }

  /** Whether a pin's part was placed or moved, and the pin not connected since. */
  isMoved(pin: string): boolean {
    return !this.#now.has(pin) || this.#now.get(pin) === WHERE_IT_LIES;
  }

  /** Whether a pin was on a net before the call, and no operation on it or its part has taken it off. */
  stays(pin: string): boolean {
    return this.before.has(pin) && this.#now.get(pin) === this.before.get(pin);
  }

  /** Whether a pin is left on a net that was on it before the call. */
  hasPins(net: string): boolean {
    return [...this.before].some(([pin, its]) => its === net && this.stays(pin));
  }

  /** Connects one pin, or frees it. */
  put(pin: string, net: string | undefined): void {
    this.#now.set(pin, net);
  }

  /** Connects an unnamed net with all its pins. */
  join(unnamed: string, net: string): void {
    if (this.nameOf(net) !== unnamed) this.#became.set(unnamed, net);
  }

  hasJoined(unnamed: string): boolean {
    return this.#became.has(unnamed);
  }

  /** Notes that something which held a net together was removed. */
  cut(net: string): void {
    this.#cut.add(net);
  }

  isCut(net: string): boolean {
    return this.#cut.has(net);
  }

  /** Notes that a part was moved, deleted or taken off the board. */
  move(ref: string): void {
    for (const pin of this.#now.keys())
      if (pin.startsWith(`${ref}.`) && pin.lastIndexOf(".") === ref.length) this.#now.set(pin, WHERE_IT_LIES);
  }
}
