// Reads the definition of a rule: Markdown, optionally with fields between two lines of hyphens at the beginning.

import type { EmailRuleTarget } from './seed-lines.ts'

const FRONT_MATTER = /^\uFEFF?---[^\S\n]*\n(?:.*?\n)?---[^\S\n]*(?:\n|$)/s

/** Returns the text without these fields. */
export const stripSkillFrontmatter = (definition: string): string =>
  definition.replace(FRONT_MATTER, '').trim()

/** Compares two definitions. For mail rules, the fields do not count, because the server writes them itself. */
export const sameRuleBody = ({ source }: EmailRuleTarget, one: string, other: string): boolean => {
  const plainForm = (definition: string) => {
    const text = definition.replaceAll('\r\n', '\n')
    return source === 'email' ? stripSkillFrontmatter(text) : text.trim()
  }
  return one === other || plainForm(one) === plainForm(other)
}
