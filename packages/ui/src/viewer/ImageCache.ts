/** The decoded pictures of image marks: each is fetched once, and closed as soon as no mark shows it. */
export class ImageCache<Picture extends { close(): void } = ImageBitmap> {
  private readonly entries = new Map<string, { picture: Picture | null }>();

  constructor(
    private readonly load: (url: string) => Promise<Picture>,
    private readonly arrived: () => void,
  ) {}

  keep(urls: readonly string[]): void {
    for (const [url, { picture }] of this.entries) {
      if (urls.includes(url)) continue;
      picture?.close();
      this.entries.delete(url);
    }
    for (const url of urls) if (!this.entries.has(url)) void this.fetch(url);
  }

  get(url: string): Picture | null {
    return this.entries.get(url)?.picture ?? null;
  }

  dispose(): void {
    this.keep([]);
  }

  private async fetch(url: string): Promise<void> {
    const entry: { picture: Picture | null } = { picture: null };
    this.entries.set(url, entry);
    // A picture that cannot be had is not drawn, and the next `keep` tries again.
    entry.picture = await this.load(url).catch(() => null);
    if (this.entries.get(url) !== entry) entry.picture?.close();
    else if (entry.picture) this.arrived();
    else this.entries.delete(url);
  }
}
