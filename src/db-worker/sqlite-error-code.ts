/** Returns SQLite's own code for an error. Its lowest byte is the kind. */
export const sqliteErrorCode = (error: unknown): number | undefined => {
  const code = (error as Readonly<{ errcode?: unknown }> | null | undefined)?.errcode
  return typeof code === 'number' ? code : undefined
}
