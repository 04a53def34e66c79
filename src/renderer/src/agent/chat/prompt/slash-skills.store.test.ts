import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { useSlashCommands } from './slash-skills.ts'

const LIBRARY = 'GET /api/inbox-brain/email-skill/library'
const OWN = 'GET /api/v1/skills/me/list'
const REFUSED = { answer: json({ detail: 'Later' }, 503) }

const PRESETS = ['meeting-prep', 'find-it-for-me', 'travel-plan']
const OWN_SKILLS = ['client-update', 'weekly-site-report']

test('the skills come with the library first and mail before the rest, and a list that failed is asked for again', async () => {
  const { backend, main } = await openConversations()
  const { commands, loadSlashSkills } = useSlashCommands()
  const names = () => commands.value.map(({ name }) => name)

  for (const [refused, expected] of [
    [[LIBRARY, OWN], []],
    [[OWN], PRESETS],
    [[LIBRARY], OWN_SKILLS],
  ] as const) {
    for (const endpoint of refused) backend.faults.plan(endpoint, REFUSED)
    await loadSlashSkills()
    expect(names()).toEqual([...expected, 'new'])
  }

  await Promise.all([loadSlashSkills(), loadSlashSkills()])
  await loadSlashSkills()
  expect(names()).toEqual([...PRESETS, ...OWN_SKILLS, 'new'])
  expect(main.callsOf('homeSkills')).toHaveLength(4)
  expect(commands.value.map(command => command.action === 'skill' && command.group)).toEqual([
    ...['email', 'email', 'email', 'email', 'other'],
    false,
  ])
})

test('a skill has its name in the language of the UI', async () => {
  await openConversations()
  const { commands, loadSlashSkills } = useSlashCommands()
  await loadSlashSkills()
  const before = i18n.global.locale.value
  i18n.global.locale.value = 'de-DE'
  const shown = commands.value.find(({ name }) => name === 'meeting-prep')
  i18n.global.locale.value = before
  expect(shown).toMatchObject({ label: 'Termin vorbereiten', sub: 'Wer kommt und was noch offen ist' })
})
