/*
 * Checks the order of the commands behind "/", the retry after failed requests and the translation
 * of names, through useSlashCommands on the local backend. Both tests read the computed commands,
 * so a reading reflects the stores and the locale of that moment.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { useVelmoraSkills } from '../../skills-store.ts'
import { useSlashCommands } from './slash-skills.ts'

const LIBRARY = 'GET /api/inbox-brain/email-skill/library'
const OWN = 'GET /api/v1/skills/me/list'
const REFUSED = { answer: json({ detail: 'Later' }, 503) }

const PRESETS = ['meeting-prep', 'find-it-for-me', 'travel-plan']
const OWN_SKILLS = ['client-update', 'weekly-site-report']

test('skills of the library come first, then those for mail, and a list that failed is requested again', async () => {
  const { backend, main } = await openConversations()
  // OWN is planned twice: it fails on opening and again on the first retry, while the library
  // fails once. So the user's own skills appear one step after the presets.
  for (const endpoint of [LIBRARY, OWN, OWN] as const) backend.faults.plan(endpoint, REFUSED)
  const { commands, loadSlashSkills } = useSlashCommands()
  const names = () => commands.value.map(({ name }) => name)
  await expect.poll(() => useVelmoraSkills().loading).toBe(false)
  expect(names()).toEqual(['new'])

  await loadSlashSkills()
  expect(names()).toEqual([...PRESETS, 'new'])

  // Two calls at once share one request, and the call after them finds nothing missing. With the
  // two failures before, that makes three calls of homeSkills.
  await Promise.all([loadSlashSkills(), loadSlashSkills()])
  await loadSlashSkills()
  expect(names()).toEqual([...PRESETS, ...OWN_SKILLS, 'new'])
  expect(main.callsOf('homeSkills')).toHaveLength(3)
  expect(commands.value.map(command => command.action === 'skill' && command.group)).toEqual([
    ...['email', 'email', 'email', 'email', 'other'],
    false,
  ])
})

test('the name of a skill is in the language of the UI', async () => {
  await openConversations()
  const { commands } = useSlashCommands()
  await expect.poll(() => commands.value.length).toBeGreaterThan(1)
  const before = i18n.global.locale.value
  i18n.global.locale.value = 'de-DE'
  const shown = commands.value.find(({ name }) => name === 'meeting-prep')
  // Restored before the assertion, so a failure does not leave the UI in German for later tests.
  i18n.global.locale.value = before
  expect(shown).toMatchObject({ label: 'Termin vorbereiten', sub: 'Wer kommt und was noch offen ist' })
})
