import { writeElement } from '#shared/agent/tagged-text.ts'

/**
 * Writes values as elements whose names begin with the prefix, the format of the agent's proposals. Empty
 * values are left out.
 */
export const taggedFile = (prefix: string, values: Readonly<Record<string, string>>): string =>
  Object.entries(values)
    .flatMap(([name, value]) => (value ? `${writeElement(`${prefix}-${name}`, value)}\n` : []))
    .join('')
