// The machine's setup, as its callers see it. It is not built yet: the service itself takes this file's place.

export interface SystemService {
  status(refresh?: boolean): Promise<unknown>;
  act(item: string, action: string, value?: string): Promise<unknown>;
  installs(): Promise<unknown>;
  /** A row's last failure in full. */
  failure(id: string): string | null;
  close(): void;
}
