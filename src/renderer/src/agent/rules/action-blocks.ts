// Blocks in the text of a rule that the server carries out by itself, without the agent.

import { load } from 'js-yaml'
import { parseRuleStep, type RuleStep } from './rule-steps.ts'

/** What stands before the name of such a block. Without a fence it is only a word of a text. */
const BEFORE_NAME = /(?<![`~\t\p{Zs}])[`~\t\p{Zs}]+(?=quick_action)/giu
const FENCE = /[`~]{3}/

/**
 * The agent has read strangers' mail. Words that it passes on must not open a block that forwards or deletes mail, since the
 * user would see it neither among the actions nor among the risks. Such a block loses its fence.
 */
export const withoutActionBlocks = (text: string): string =>
  text.replace(BEFORE_NAME, before => (FENCE.test(before) ? before.replace(/[`~]/g, '') : before))

/** What a text has the server do. Null stands for what cannot be read in full. */
export const readActionBlocks = (text: string): readonly (RuleStep | null)[] => {
  const starts = Array.from(text.matchAll(BEFORE_NAME)).flatMap(({ 0: before, index }) =>
    FENCE.test(before) ? index + before.length : [],
  )
  const blocks = starts.map((start, index) => contentOf(text.slice(start, starts[index + 1])))
  return [...new Set(blocks)].flatMap(readSteps)
}

const contentOf = (block: string): string => {
  const [, ...lines] = block.split(/\r\n|[\r\n\u2028\u2029]/)
  const end = lines.findIndex(line => /^\s*(```|~~~)/.test(line))
  return lines.slice(0, end < 0 ? undefined : end).join('\n')
}

const readSteps = (yaml: string): readonly (RuleStep | null)[] => {
  try {
    return [load(yaml)].flat().map(step => parseRuleStep(step) ?? null)
  } catch {
    return [null]
  }
}
