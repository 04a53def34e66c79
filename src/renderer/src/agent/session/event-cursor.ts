/** Each event of the sandbox has one, also when it is told again. They are numbers that grow, written as text. */
export const cursorIsNewer = (cursor: string, than: string): boolean =>
  cursor.length === than.length ? cursor > than : cursor.length > than.length
