/*
 * Checks what describePersona returns for the sample user: the scripted mark on its texts, the
 * mailbox section, and the time of the last change. That time comes from the newest sample update
 * until a rebuild finishes and stores its own.
 */
import { expect, test } from 'vitest'
import { startBackend } from '#tests/support/local-backend.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { describePersona, itemsOf } from './persona.ts'
import { personaRebuild } from './rebuild.ts'

test('everything that the assistant shows about the sample user says that no model wrote it', async () => {
  const { store } = await startBackend({ messagesPerMailbox: 0 })
  const { profile, recent_activity: activity } = describePersona(store)
  const texts = [
    ...profile.sections.map(({ rightMeta }) => rightMeta),
    ...activity.entries.flatMap(entry => ('summary_md' in entry && entry.summary_md) || []),
  ]
  // Proves that at least one activity summary was collected besides the sections.
  expect(texts.length).toBeGreaterThan(profile.sections.length)
  expect(texts.filter(text => !`${text}`.includes('Scripted sample, no model'))).toEqual([])
})

test('the persona lists the connected mailboxes and the time of the last change', async () => {
  const { store } = await startBackend({ messagesPerMailbox: 1 })
  const mail = store.of(mailboxes)
  // The stored row for this provider remains; describePersona leaves it out.
  mail.disconnect(mail.of('imap').accountId)
  const { profile, updated_at: updatedAt, recent_activity: activity } = describePersona(store)
  const known = profile.sections.find(({ id }) => id === 'mailboxes')
  expect(known?.rightMeta).toMatch(/^2 connected/)
  expect(itemsOf(known).map(({ id }) => id)).toEqual(['outlook', 'gmail'])
  const [newest] = activity.entries
  expect(newest).toMatchObject({ at: updatedAt })

  const rebuild = store.of(personaRebuild)
  rebuild.start()
  // Four steps finish it: 30, 60, 90, 100. The mailboxes need a message, or the rebuild would
  // never count as running.
  while (rebuild.isRunning()) rebuild.goOn()
  expect(Date.parse(`${describePersona(store).updated_at}`)).toBeGreaterThan(Date.parse(`${updatedAt}`))
})
