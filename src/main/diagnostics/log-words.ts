/** The end of a log line: each value behind its name. A list without entries reads "-". */
export const toLogWords = (
  words: Readonly<Record<string, string | number | boolean | readonly string[]>>,
): string =>
  Object.entries(words)
    .map(([name, value]) => `${name}:${typeof value === 'object' ? value.join(',') || '-' : value}`)
    .join(' ')
