/** The engine's own number for what went wrong. Its lowest byte is the kind. */
export const sqliteErrorCode = (error: unknown): number | undefined => {
  const code = (error as Readonly<{ errcode?: unknown }> | null | undefined)?.errcode
  return typeof code === 'number' ? code : undefined
}
