// Finds blocks in the text of a rule that the server carries out itself, without the agent.

import { load } from 'js-yaml'
import { parseRuleStep, type RuleStep } from './rule-steps.ts'

/** Matches what precedes the name of such a block. Without a fence, the name is only a word in a text. */
const BEFORE_NAME = /(?<![`~\t\p{Zs}])[`~\t\p{Zs}]+(?=quick_action)/giu
const FENCE = /[`~]{3}/

/**
 * Disables such blocks by removing their fences. The agent reads strangers' mail, and a text that it copies must not start a
 * block that forwards or deletes mail: the user would see it neither among the actions nor among the risks.
 */
export const disableActionBlocks = (text: string): string =>
  text.replace(BEFORE_NAME, before => (FENCE.test(before) ? before.replace(/[`~]/g, '') : before))

/** Returns the steps that the server would carry out. Null stands for one that cannot be read completely. */
export const readActionBlocks = (text: string): readonly (RuleStep | null)[] => {
  const openings = Array.from(text.matchAll(BEFORE_NAME)).flatMap(({ 0: before, index }) =>
    FENCE.test(before) ? { before, start: index + before.length } : [],
  )
  const blocks = openings.map(({ before, start }, index) =>
    contentOf(before, text.slice(start, openings[index + 1]?.start)),
  )
  return [...new Set(blocks)].flatMap(readSteps)
}

/** Only a fence of the same kind ends a block. After any other, the server might continue to read. */
const contentOf = (before: string, block: string): string => {
  const fence = /(`{3,}|~{3,})[\t\p{Zs}]*$/u.exec(before)?.[1] ?? '```'
  const [, ...lines] = block.split(/\r\n|[\r\n\u2028\u2029]/)
  const end = lines.findIndex(line => /^ {0,3}(`+|~+)[\t ]*$/.exec(line)?.[1]?.startsWith(fence))
  return lines.slice(0, end < 0 ? undefined : end).join('\n')
}

const readSteps = (yaml: string): readonly (RuleStep | null)[] => {
  try {
    return [load(yaml)].flat().map(step => parseRuleStep(step) ?? null)
  } catch {
    return [null]
  }
}
