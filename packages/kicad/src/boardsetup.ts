// What a project file says of its board's setup.

type Group = Readonly<Record<string, unknown>>;

/** Its groups, such as the rules; none where the file does not read, for which KiCad takes its own. */
export function boardSetup(project?: string | null): Readonly<Record<string, Group | null | undefined>> {
  try {
    return JSON.parse(project ?? "")?.board?.design_settings ?? {};
  } catch {
    return {};
  }
}
