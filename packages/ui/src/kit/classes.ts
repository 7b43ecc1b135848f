/** A `className` of the names that apply: `classes("button", small && "sm")`. */
export function classes(...names: (string | false | null | undefined)[]): string {
  return names.filter(Boolean).join(" ");
}
