// How the Brief tools write texts and links.

export { clipLine as clip } from "@gavrovesk/protocol/text";

/** The site of a web address; any other text as it is. */
export function host(address: string): string {
  return (URL.canParse(address) && new URL(address).host.replace(/^www\./, "")) || address;
}
