/** Cases by name: the answer of a rule in the process that imports the file, and the expected answer. */
export type Cases = Readonly<Record<string, readonly [answer: unknown, expected: unknown]>>
