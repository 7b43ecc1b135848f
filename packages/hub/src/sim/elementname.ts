// What a bench's own element may be called: SPICE tells its kind by the first letter.

/** What is wrong with an element's name; null if nothing is. */
export function nameFault(id: string, kind: string): string | null {
  if (!/^[A-Za-z]\w{0,31}$/.test(id)) return "a name of letters, digits and _, starting with its kind letter";
  return id.charAt(0).toUpperCase() === kind ? null : `must start with ${kind} (a ${kind} element)`;
}
