// The texts that a part shows: KiCad fills in its own fields where they are named, as in "${VALUE}".

/** How deep KiCad follows fields that name others. */
const DEEPEST = 3;

/** Without regard to case, as KiCad does. What is none of the fields stays as written. */
export function withFields(text: string, fields: ReadonlyMap<string, string>, depth = DEEPEST): string {
  if (depth === 0 || !text.includes("${")) return text;
  return text.replace(/\$\{([^}]*)\}/g, (whole, name: string) => {
    const named = [...fields].find(([its]) => its.toUpperCase() === name.toUpperCase());
    return named ? withFields(named[1], fields, depth - 1) : whole;
  });
}
