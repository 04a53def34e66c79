/**
 * Compares two cursors. Each event of the sandbox has one, and keeps it when it is repeated. Cursors are increasing numbers
 * in the form of texts.
 */
export const cursorIsNewer = (cursor: string, than: string): boolean =>
  cursor.length === than.length ? cursor > than : cursor.length > than.length
