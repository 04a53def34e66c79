// Imitates the output of the command-line program with which the agent reads mail. Each command prints JSON.

import { judgeRelevance } from '../ai/search-judge.ts'
import { handleOf } from '../mail/handles.ts'
import type { Mailbox } from '../mail/mailbox.ts'
import { bodyOf } from '../sample/message-body.ts'
import type { SampleMessage } from '../sample/records.ts'

const VERDICTS = { exact: 'matched', related: 'uncertain' } as const

/**
 * The limit applies after the filter, so it counts messages of the inbox and not of the whole
 * mailbox.
 */
export const inboxOf = (mailbox: Mailbox, limit: number): readonly SampleMessage[] => {
  const inbox = mailbox.folderId('inbox')
  return mailbox.messages.filter(({ folderIds }) => folderIds.includes(inbox)).slice(0, limit)
}

/**
 * message_id is a handle made from the position in this list, so the same message can get another
 * one in another list. provider_id carries its own id.
 */
export const printList = (mailbox: Mailbox, messages: readonly SampleMessage[]): string =>
  print(mailbox, {
    status: 'ok',
    emails: messages.map((message, index) => ({
      message_id: handleOf(index),
      provider_id: message.id,
      ...rowOf(message, mailbox),
    })),
  })

/** Prints the messages that are relevant to a question. */
export const printRelevant = (
  mailbox: Mailbox,
  messages: readonly SampleMessage[],
  question: string,
): string => {
  // Unrelated messages yield an empty array and so vanish from the output. The remaining choices
  // are the keys of VERDICTS.
  const emails = messages.flatMap(message => {
    const { subject, from, snippet } = message
    const { choice, confidence, probabilities } = judgeRelevance(question, {
      subject,
      from: from.name,
      preview: snippet,
    })
    if (choice === 'unrelated') return []
    const relevance = {
      verdict: VERDICTS[choice],
      probability: probabilities[choice],
      confidence,
      reason: choice === 'exact' ? `Speaks of ${question}` : 'Speaks of something near it',
    }
    return [{ message_id: message.id, ...rowOf(message, mailbox), relevance }]
  })
  // Of ten messages with three exact and two related ones, the summary says 10 scanned, 3 matched
  // and 2 uncertain. The other five show up only in "scanned".
  const count = (verdict: string) => emails.filter(({ relevance }) => relevance.verdict === verdict).length
  const summary = { scanned: messages.length, matched: count('matched'), uncertain: count('uncertain') }
  return print(mailbox, { status: 'ok', relevance_summary: summary, emails })
}

export const printEmail = (mailbox: Mailbox, message: SampleMessage, handle: string): string =>
  print(mailbox, {
    status: 'ok',
    email: { message_id: handle, ...rowOf(message, mailbox), body: bodyOf(message).text },
  })

export const printRefusal = (mailbox: Mailbox, message: string): string =>
  print(mailbox, { status: 'error', code: 'account_closed', message })

/**
 * The fields that lists, searches and single emails share. The ids differ between them, so each
 * caller adds its own. A date that cannot be parsed throws here.
 */
const rowOf = ({ threadId, subject, from, date, snippet, unread }: SampleMessage, mailbox: Mailbox) => ({
  thread_id: threadId,
  account_id: mailbox.accountId,
  account_email: mailbox.owner.address,
  platform: mailbox.provider,
  subject,
  from,
  date: new Date(date).toISOString(),
  snippet,
  unread,
})

/**
 * The line before the JSON means that the output as a whole does not parse: a reader has to skip
 * the first line.
 */
const print = ({ provider }: Mailbox, answer: object): string =>
  `[zub] ${provider} answered\n${JSON.stringify(answer, null, 2)}`
