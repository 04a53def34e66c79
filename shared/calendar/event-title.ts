/** Title in the record of an event that has none, whatever the user's language. */
export const UNTITLED = '(no title)'

/** Returns the title that somebody has written, or an empty text. */
export const writtenTitle = (title: string): string => (title === UNTITLED ? '' : title)
