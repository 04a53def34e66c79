/*
 * Collects the texts that the persona shows as learned, and expects the mark of a script in each.
 */
import { expect, test } from 'vitest'
import { startBackend } from '#tests/support/local-backend.ts'
import { describePersona } from './persona.ts'

test('all that the assistant shows as learned of the sample user says that no model wrote it', async () => {
  const { store } = await startBackend({ messagesPerMailbox: 0 })
  const { profile, recent_activity: activity } = describePersona(store)
  const texts = [
    ...profile.sections.map(({ rightMeta }) => rightMeta),
    ...activity.entries.flatMap(entry => ('summary_md' in entry && entry.summary_md) || []),
  ]
  // More texts than sections means that at least one activity has a summary, so both sources are
  // checked below.
  expect(texts.length).toBeGreaterThan(profile.sections.length)
  expect(texts.filter(text => !`${text}`.includes('Scripted sample, no model'))).toEqual([])
})
