/** Stands in the record of an event that has no title, whatever the user's language. */
export const UNTITLED = '(no title)'

/** As somebody has written it; empty where nobody has. */
export const writtenTitle = (title: string): string => (title === UNTITLED ? '' : title)
