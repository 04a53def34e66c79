/** What a rule answered in the process that imported the file, and what it should answer everywhere. */
export type Cases = Readonly<Record<string, readonly [answer: unknown, expected: unknown]>>
