// What the application is made of, and what it installed on this computer.

import { joined } from "@gavrovesk/protocol/text";
import type { InstallEntry } from "@gavrovesk/protocol/wire/system";
import { Fragment, useState } from "react";
import { useClient } from "../../client.js";
import { Chevron, Loading, useOnChange } from "../../kit.js";
import { None, Section } from "../controls.js";
import { useRequests } from "../requests.js";
import { type Notices, readNotices } from "./notices.js";

/**
 * Shows the packages that come with the application, with their licence texts, and what was
 * installed besides. The first list comes from the notices file and the second from the hub; they
 * load apart, so one can be read while the other is awaited. In both, null means still loading and
 * an empty list means "None".
 */
export function LicencesPane() {
  const client = useClient();
  const { load } = useRequests();
  const [notices, setNotices] = useState<Notices | null>(null);
  const [installs, setInstalls] = useState<InstallEntry[] | null>(null);
  useOnChange(null, async () => {
    // A failed load leaves notices at null, which would show Loading for good, so an empty value
    // takes its place. The installs below follow the same rule.
    if (!(await load(async () => setNotices(await readNotices())))) setNotices({ entries: [], texts: new Map() });
  });
  useOnChange(null, async () => {
    if (!(await load(async () => setInstalls((await client.request("system.installs", {})).installs)))) setInstalls([]);
  });
  return (
    <>
      <Section label="Bundled">{notices ? <Bundled {...notices} /> : <Loading />}</Section>
      <Section label="Installed">{installs ? <Installed installs={installs} /> : <Loading />}</Section>
    </>
  );
}

function Bundled({ entries, texts }: Notices) {
  // Holds the key of the open entry, so opening another closes the one before.
  const [open, setOpen] = useState<string | null>(null);
  if (entries.length === 0) return <None />;
  return (
    <div className="card list scroll bundled">
      {entries.map(({ name, version, licence, text: number }) => {
        // The name alone would not do: two versions of a package are two rows, each with its own
        // key. A pair of name and version must therefore occur once.
        const key = `${name}@${version}`;
        // Entries may share a text by its number. Without a number, or with one that has no text,
        // the result is undefined and the button is disabled, so no empty block can be opened.
        const text = number === null ? undefined : texts.get(number);
        return (
          <Fragment key={key}>
            <button
              type="button"
              className="item"
              aria-expanded={open === key}
              disabled={text === undefined}
              onClick={() => setOpen(open === key ? null : key)}
            >
              <Chevron />
              <span className="cut">{name}</span>
              {version !== "-" && <span className="small faint">{version}</span>}
              <span className="end small muted">{licence}</span>
            </button>
            {open === key && <pre className="text-block">{text}</pre>}
          </Fragment>
        );
      })}
    </div>
  );
}

function Installed({ installs }: { installs: InstallEntry[] }) {
  if (installs.length === 0) return <None />;
  return (
    <div className="card">
      {installs.map(({ id, name, version, licence, host, date, source }) => (
        <div key={id} className="setup-row" title={source}>
          <strong>{name}</strong>
          <span className="cut">{joined([version, licence, host, installDate(date)], " · ")}</span>
        </div>
      ))}
    </div>
  );
}

/**
 * A date that cannot be parsed gives null and is left out of the row, instead of showing as
 * "Invalid Date". The undefined locale means the reader's own.
 */
function installDate(iso: string): string | null {
  const at = Date.parse(iso);
  if (Number.isNaN(at)) return null;
  return new Date(at).toLocaleDateString(undefined, { year: "numeric", month: "short", day: "numeric" });
}
