/*
 * Checks the order of the listed e-mails and the three counts. Each subject and id is also a
 * label: a number is the score that should decide the place.
 */
import { expect, test } from 'vitest'
import type { AgentEmailReference, RelevanceVerdict } from '../session/types.ts'
import { arrangeReferences } from './reference-rows.ts'

const referenceOf = (id: string, relevance?: RelevanceVerdict): AgentEmailReference => ({
  message_id: id,
  thread_id: '',
  conversation_id: '',
  group_id: '',
  account_id: '',
  account_email: '',
  platform: 'gmail',
  subject: id,
  from: '',
  date: '',
  snippet: '',
  ...(relevance && { relevance }),
})

/**
 * Reduces a result to the listed ids and the counts in the order matched, uncertain, scanned.
 */
const arrange = (references: readonly AgentEmailReference[], scanTotal?: number) => {
  const { listed, counts } = arrangeReferences(references, scanTotal)
  return [listed.map(({ message_id: id }) => id).join(' '), counts && Object.values(counts)]
}

test('the best matches come first, and uncertain ones are only counted', () => {
  const plain = [referenceOf('a'), referenceOf('b')]
  const uncertain = [referenceOf('u1', { verdict: 'uncertain' }), referenceOf('u2', { verdict: 'uncertain' })]
  // The probability wins over the confidence, so the first e-mail scores 0.4 and not 1. One
  // without a score comes last among the matches, but before `new`, which has no verdict.
  const mixed = [
    referenceOf('0.4', { verdict: 'matched', probability: 0.4, confidence: 1 }),
    ...uncertain,
    referenceOf('new'),
    referenceOf('none', { verdict: 'matched' }),
    referenceOf('0.9', { verdict: 'matched', confidence: 0.9 }),
  ]
  expect(arrange(plain, 40)).toEqual(['a b', null])
  expect(arrange(mixed, 40)).toEqual(['0.9 0.4 none new', [3, 2, 40]])
  expect(arrange(mixed)).toEqual(['0.9 0.4 none new', [3, 2, 6]])
  // The agent's total of 3 is less than the 6 references at hand, so 6 counts.
  expect(arrange(mixed, 3)).toEqual(['0.9 0.4 none new', [3, 2, 6]])
  expect(arrange(uncertain)).toEqual(['', [0, 2, 2]])
})
