// How providers and models read.

import { capitalize } from "@gavrovesk/protocol/text";
import type { CatalogEntry } from "@gavrovesk/protocol/wire/agents";
import { loadDefaults } from "../templates.js";

/** The providers that can be connected. */
export const providerCatalog = (): readonly CatalogEntry[] => loadDefaults().defaults.providers;

export const isKnownProvider = (id: string): boolean => loadDefaults().defaults.providerLabels.has(id);

/**
 * An id without a label reads as itself.
 */
export const providerLabel = (id: string): string => loadDefaults().defaults.providerLabels.get(id) ?? id;

/** "vendor/some-model-3-5-20250101" reads "Vendor: Some Model 3.5" where another provider serves it. */
export function modelLabel(id: string): string {
  const parts = id.split("/").filter((part) => part !== "");
  if (parts.length === 0) return id;
  const slug = readable(parts.at(-1)!);
  // Only three or more parts name a vendor: "router/acme/some-model" does, "acme/some-model" reads
  // "Some Model".
  return parts.length >= 3 ? `${providerLabel(parts.at(-2)!.replace(/^~/, ""))}: ${slug}` : slug;
}

function readable(slug: string): string {
  // Capitals or spaces mean that the name is already worded, so it stays as it is.
  if (/[A-Z\s]/.test(slug)) return slug;
  const tokens: string[] = [];
  for (const token of slug.split(/[-_:]+/)) {
    // Eight digits are taken for a date and left out.
    if (token === "" || /^\d{8}$/.test(token)) continue;
    // the two numbers of a version
    if (/^\d{1,2}$/.test(token) && /^\d{1,2}$/.test(tokens.at(-1) ?? "")) tokens.push(`${tokens.pop()}.${token}`);
    else tokens.push(token);
  }
  // A slug of nothing but a date leaves no tokens and is shown whole.
  return tokens.map(word).join(" ") || slug;
}

function word(token: string): string {
  const known = loadDefaults().defaults.modelWords.get(token);
  if (known !== undefined) return known;
  if (/^\d/.test(token)) return token.replace(/(?<=\d)b$/, "B");
  // Must come before the next rule, which would turn "o3" into "O3"; "k2" does become "K2" there.
  if (/^o\d/.test(token)) return token;
  if (/^[a-z]\d[\d.]*[a-z]?$/.test(token)) return token.toUpperCase();
  return capitalize(token);
}
