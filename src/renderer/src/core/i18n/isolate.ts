/**
 * For names and other people's words that stand in a text of the UI: they read in their own direction, and the text around
 * them keeps its own.
 */
export const isolate = (words: string): string => words && `\u2068${words}\u2069`
