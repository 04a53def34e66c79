import { writeElement } from '#shared/agent/tagged-text.ts'

/** What the agent proposes, as a file of elements whose names begin with the prefix. Empty ones are left out. */
export const taggedFile = (prefix: string, values: Readonly<Record<string, string>>): string =>
  Object.entries(values)
    .flatMap(([name, value]) => (value ? `${writeElement(`${prefix}-${name}`, value)}\n` : []))
    .join('')
