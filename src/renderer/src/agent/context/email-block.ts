/*
 * Turns an e-mail and its conversation into the text that the agent reads. Facts about the e-mail
 * come first, then the numbered messages, and the line of ids closes the block. Subject and sender
 * are kept on one line, so they cannot pass for lines of the block.
 */
import { EMAIL_CONTEXT_OPENING } from '#shared/agent/prompt-metadata.ts'
import { cutText } from '#shared/text/cut.ts'
import type { EmailAttachmentRef, ThreadContextMessage } from '../session/types.ts'
import { anchorsLine, onOneLine } from './anchors.ts'

const MAXIMUM_BODY_LENGTH = 8000
const CUT_NOTE = '[... truncated — fetch the full body by message_id if you need it]'

/** Describes an e-mail and the messages of its conversation for the agent. */
export const buildEmailContextBlock = (
  reference: EmailAttachmentRef,
  thread: readonly ThreadContextMessage[] = [],
): string => {
  const { subject, from, accountEmail, messageId, threadId, platform } = reference
  // Messages without text are removed before counting, so the total and the numbers in the
  // headings agree.
  const messages = thread.filter(({ body }) => body.trim())
  return [
    EMAIL_CONTEXT_OPENING,
    ...(subject ? [`- Subject: ${onOneLine(subject)}`] : []),
    ...(from ? [`- From: ${onOneLine(from)}`] : []),
    ...(accountEmail ? [`- Account: ${accountEmail}`] : []),
    ...(messages.length > 0 ? [`- Messages: ${messages.length}`] : []),
    ...messages.flatMap(describeMessage),
    anchorsLine([
      ['platform', platform || 'gmail'],
      ['message_id', messageId],
      ...(threadId ? [['thread_id', threadId] as const] : []),
      ...(accountEmail ? [['account_email', accountEmail] as const] : []),
    ]),
  ].join('\n')
}

const describeMessage = ({ from, to, date, body }: ThreadContextMessage, index: number): string[] => {
  const facts = [from && `from ${from}`, to?.length && `to ${to.join(', ')}`, date].filter(Boolean)
  const heading = facts.length > 0 ? ` (${onOneLine(facts.join(' · '))})` : ''
  const text = body.trim()
  const shown = cutText(text, MAXIMUM_BODY_LENGTH)
  // The note appears only if something was cut: 8000 characters stay as they are, while 8001
  // become 8000 and the note.
  return ['', `--- Message ${index + 1}${heading} ---`, shown, ...(shown === text ? [] : [CUT_NOTE])]
}
