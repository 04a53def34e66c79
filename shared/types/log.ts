/** Where a module writes its lines: "[Topic] event words key:value", ids shortened, no secrets. */
export type Log = Readonly<{
  debug(line: string, error?: unknown): void
  info(line: string, error?: unknown): void
  warn(line: string, error?: unknown): void
  error(line: string, error?: unknown): void
}>
