// The definition of a rule: Markdown, which may begin with fields between two rows of hyphens.

import type { EmailRuleTarget } from './seed-lines.ts'

const FRONT_MATTER = /^\uFEFF?---[^\S\n]*\n(?:.*?\n)?---[^\S\n]*(?:\n|$)/s

/** What the rule does, without the space around it. */
export const stripSkillFrontmatter = (definition: string): string =>
  definition.replace(FRONT_MATTER, '').trim()

/** A rule for mail is stored without its fields, and the server writes them anew. */
export const sameRuleBody = ({ source }: EmailRuleTarget, one: string, other: string): boolean => {
  const plainForm = (definition: string) => {
    const text = definition.replaceAll('\r\n', '\n')
    return source === 'email' ? stripSkillFrontmatter(text) : text.trim()
  }
  return one === other || plainForm(one) === plainForm(other)
}
