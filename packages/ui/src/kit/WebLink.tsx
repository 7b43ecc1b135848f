// Links made of outside text (an agent's reply, a part's field) all go through here: such a text may hold any scheme.

import type { ReactNode } from "react";

/** The text as an http or https address, else null. */
export function webAddress(text: string | null | undefined): string | null {
  const address = text?.trim() ?? "";
  if (!/^https?:\/\//i.test(address) || !URL.canParse(address)) return null;
  return new URL(address).href;
}

export interface WebLinkProps {
  href: string | null | undefined;
  className?: string;
  title?: string;
  label?: string;
  children: ReactNode;
}

/** Opens in a new tab. For anything but a web address, the content stands without a link. */
export function WebLink({ href, className, title, label, children }: WebLinkProps) {
  const address = webAddress(href);
  if (!address) return <span title={title}>{children}</span>;
  return (
    <a
      href={address}
      target="_blank"
      rel="noopener noreferrer"
      className={className}
      title={title ?? address}
      aria-label={label}
      onClick={(event) => event.stopPropagation()}
    >
      {children}
    </a>
  );
}
