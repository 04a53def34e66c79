/**
 * Marks a name or other people's words within a message of the UI. They read in their own direction, and the message
 * around them keeps its own.
 */
export const isolate = (words: string): string => words && `\u2068${words}\u2069`
