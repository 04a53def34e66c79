// Simulates a person who writes word by word, and sends, recalls or discards what they have written.

import type { ComposeEmailData } from '#shared/types/compose.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { ask } from './ask.ts'
import { createSubject } from './desks.ts'
import type { Person } from './person.ts'
import type { WrittenMessage } from './promises.ts'
import { readList } from './sort-mail.ts'

/**
 * Only `chooseDraft` keeps to this limit. `sendMail` can start a message beyond it.
 */
const MAX_OPEN_DRAFTS = 3

/**
 * Shared by all messages, so that no word is typed twice and a word found in a draft points to one
 * save or send.
 */
let wordCount = 0

const composeWith = (
  { desk, subject, emailId, draftId }: WrittenMessage,
  words: readonly string[],
): ComposeEmailData => ({
  accountId: desk.accountId,
  to: ['Ada <ada@outside.example>'],
  subject,
  body: `<p>${words.join(' ')}</p>`,
  contentType: 'html',
  ...(emailId && { emailId, originalMessageId: emailId }),
  ...(draftId && { draftId }),
})

/** Types some words and saves. Some saves overlap, like the last ones before a composer closes. */
export const typeMail = async (person: Person): Promise<void> => {
  const message = await chooseDraft(person)
  if (!message) return
  const { world, random } = person
  const save = async (words: readonly string[]): Promise<void> => {
    const saved = await ask(world.callMail('upsertDraft', composeWith(message, words)))
    if (saved.answer === 'cut off') {
      // It is unknown whether the draft exists, and another save would create a second one.
      if (!message.emailId) message.state = 'draft or discarded'
      return
    }
    message.emailId = saved.data.emailId
    // Overlapping saves may be answered in any order. If the save of three words is answered
    // before that of two, the later answer must not shorten the record.
    if (words.length > message.savedWords.length) message.savedWords = words
  }
  let words = message.savedWords
  const type = () => {
    // The list grows before the save starts, so the second of two overlapping saves also contains
    // the word of the first.
    words = [...words, `word${++wordCount}`]
    return save(words)
  }
  // The first save is awaited because it brings the ids. Two overlapping saves without them could
  // create two drafts.
  await type()
  if (message.emailId && random.chance(0.3)) await Promise.all([type(), type()])
}

export const sendMail = async (person: Person): Promise<void> => {
  const { world, random, promises, desk } = person
  const message = random.chance(0.8)
    ? await chooseDraft(person)
    : promises.startWriting(desk, createSubject(`message at ${desk.name}`))
  if (!message) return
  // The last word goes out with the message without having been saved before.
  const words = [...message.savedWords, `word${++wordCount}`]
  const sent = await ask(world.callMail('send', composeWith(message, words)))
  message.state = sent.answer === 'given' ? 'sent' : 'draft or sent'
  if (sent.answer === 'cut off') return
  // Kept for a recall too: the draft that comes back should hold the words that were sent.
  message.savedWords = words
  if (random.chance(0.7)) return

  const undone = await ask(world.callMail('opsDiscardHeldSend', sent.data.opId))
  // An answer without success matches neither branch, and the message stays "sent".
  if (undone.answer === 'cut off') message.state = 'draft or sent'
  else if (undone.data) {
    message.state = 'draft'
    // Forgets the old ids, so that `chooseDraft` looks up the restored draft in the list.
    promises.closeComposers([message])
  }
}

export const discardDraft = async (person: Person): Promise<void> => {
  const message = await chooseDraft(person)
  // A draft that has not been saved has nothing to delete and stays open for later steps.
  if (!message?.emailId) return
  const { desk, emailId, draftId } = message
  const { accountId } = desk
  const { answer } = await ask(person.world.callMail('deleteDraft', { accountId, emailId, draftId }))
  message.state = answer === 'given' ? 'discarded' : 'draft or discarded'
}

/** Continues an open draft or one from the list, or starts a new one. */
const chooseDraft = async ({
  world,
  desk,
  promises,
  random,
}: Person): Promise<WrittenMessage | undefined> => {
  // Messages whose state is uncertain are left out, so nobody continues them.
  const drafts = promises.writtenAt(desk).filter(({ state }) => state === 'draft')
  const isNew = drafts.length === 0 || (drafts.length < MAX_OPEN_DRAFTS && random.chance(0.3))
  const message = isNew
    ? promises.startWriting(desk, createSubject(`message at ${desk.name}`))
    : random.pick(drafts)
  // An open composer already has its ids, and a draft without saved words is not expected in the
  // list.
  if (message.emailId || message.savedWords.length === 0) return message
  const findRow = async () => {
    const list = await readList(world, desk, 'drafts')
    // Returned as a value to end the wait, whereas `undefined` means that the draft is not listed
    // yet.
    if (list.answer === 'cut off') return 'cut off'
    return list.data.emails.find(({ subject }) => subject === message.subject)
  }
  const row = await waitFor(`the draft "${message.subject}" in its list`, findRow)
  // The state stays "draft", so a later step can try this message again.
  if (row === 'cut off') return undefined
  Object.assign(message, { emailId: row.id, draftId: row.draftId ?? undefined })
  return message
}
