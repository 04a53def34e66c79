// Describes a mailbox rule in a sentence.

import type { Translate } from '#renderer/core/i18n/translate.ts'
import { destinationOf, type InboxRule, type Mailbox } from './rule-key.ts'

export type SentencePart = Readonly<{ text: string; strong: boolean }>

export type RuleSentence = Readonly<{
  parts: readonly SentencePart[]
  /** All senders, if the sentence has no space for them. */
  sources: readonly string[]
}>

const KEYS = 'emailbrain.inboxRules'

/** With this many senders, the sentence names only one of them. */
const NAMED_FROM = 4

/** Marks the beginning and end of an emphasised part. */
const EMPHASIS = '**'
/**
 * A placeholder for a value. Values are inserted after the sentence was split, so that text from strangers cannot emphasise
 * anything.
 */
const VALUE_MARK = /\uE000(\d+)\uE000/g

export const describeInboxRule = (
  t: Translate,
  provider: Mailbox['provider'],
  { conditions, actions, name }: InboxRule & Readonly<{ name?: string }>,
): RuleSentence => {
  const values: string[] = []
  const mark = (value: string): string => `\uE000${values.push(value) - 1}\uE000`
  const text = (key: string, shown: Record<string, unknown> = {}, plural?: number): string =>
    t(`${KEYS}.${key}`, shown, plural)
  const list = (texts: readonly string[]): string => texts.map(mark).join(text('listOr'))

  const { from: senders = [], subject_contains_any: words = [] } = conditions
  const hasManySenders = senders.length >= NAMED_FROM
  const subject = list(words.map(word => text('quoted', { word })))

  const describeCondition = (): string => {
    const [firstSender] = senders
    if (firstSender === undefined) return text('whenSubject', { subject })
    const manyForm = name ? 'Named' : 'FromMany'
    const form = hasManySenders ? manyForm : 'From'
    const count = senders.length - 1
    const from = hasManySenders ? mark(firstSender) : list(senders)
    const shown = { name: mark(name ?? ''), from, count, subject }
    return text(`when${form}${subject && 'Subject'}`, shown, count)
  }

  const describeActions = (): readonly string[] => {
    const destination = destinationOf(provider, actions)
    const { add_label: label, archive, mark_read: isMarkedRead } = actions
    return [
      ...(destination ? [text('thenMove', { name: mark(destination) })] : []),
      ...(!destination && label ? [text('thenLabel', { name: mark(label) })] : []),
      ...(!destination && archive ? [text('thenArchive')] : []),
      ...(isMarkedRead ? [text('thenMarkRead')] : []),
    ]
  }

  const sentence = `${describeCondition()}${text('sentenceJoin')}${describeActions().join(text('thenJoin'))}`
  return { parts: splitParts(sentence, values), sources: hasManySenders ? senders : [] }
}

const splitParts = (sentence: string, values: readonly string[]): readonly SentencePart[] =>
  sentence
    .split(EMPHASIS)
    .map((part, index) => ({
      text: part.replace(VALUE_MARK, (_, position) => values[Number(position)] ?? ''),
      strong: index % 2 === 1,
    }))
    .filter(({ text }) => text)
