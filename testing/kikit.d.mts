export function kikitPath(): Promise<string>;
