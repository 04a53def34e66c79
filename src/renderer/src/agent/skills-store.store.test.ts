/*
 * Tests the shared store of skills against a local backend whose answers can be refused or held
 * back. The tests cover one load for all screens, lists that survive a failure, local changes that
 * win over older answers, and the change of user. Each waits for the first load to settle, because
 * the lists are empty until then.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { bumpSkillsWriteEpoch, localizedSkillNameBySlug, useVelmoraSkills } from './skills-store.ts'

const OWN = 'GET /api/v1/skills/me/list'
const LIBRARY = 'GET /api/inbox-brain/email-skill/library'
const REFUSED = { answer: json({ detail: 'Later' }, 503) }

/**
 * Using the store starts the first load at once, and `settled` waits until its loading flag is
 * false. `ids` is a function because every load replaces the list, so a stored array would be
 * outdated.
 */
const openSkills = async () => {
  const world = await openConversations()
  const skills = useVelmoraSkills()
  const ids = () => skills.customSkills.map(({ id }) => id)
  return { ...world, skills, ids, settled: () => expect.poll(() => skills.loading).toBe(false) }
}

test('all screens share the same lists, and a list that failed keeps its content until it is requested again', async () => {
  const { main, backend, skills, ids, settled } = await openSkills()
  // A second screen must not start a second load, which the single recorded call below proves.
  useVelmoraSkills()
  await settled()
  expect(main.callsOf('homeSkills')).toHaveLength(1)
  expect(ids()).toEqual(['weekly-site-report', 'client-update'])
  expect(localizedSkillNameBySlug('meeting-prep', 'Prepare', 'de-DE')).toBe('Termin vorbereiten')
  expect(localizedSkillNameBySlug('unknown', 'Prepare', 'de-DE')).toBe('Prepare')

  const presets = skills.presets.length
  for (const list of [OWN, LIBRARY] as const) backend.faults.plan(list, REFUSED)
  await skills.refresh()
  // A failure only sets its flag. The loaded flag and both lists keep the values of the last
  // success.
  expect(skills).toMatchObject({ customSkillsLoadFailed: true, customSkillsLoaded: true })
  expect([ids().length, skills.presets.length]).toEqual([2, presets])
  await skills.refresh()
  expect(skills.customSkillsLoadFailed).toBe(false)
})

test('a removed skill does not return with an older answer', async () => {
  const { backend, skills, ids, settled } = await openSkills()
  await settled()
  const held = Promise.withResolvers<void>()
  backend.faults.plan(OWN, { heldUntil: held.promise })
  const refreshed = skills.refresh()
  // The backend still lists both skills, so only the raised epoch keeps the held answer from
  // restoring the first one.
  skills.customSkills = skills.customSkills.slice(1)
  bumpSkillsWriteEpoch()
  held.resolve()
  await refreshed
  expect(ids()).toEqual(['client-update'])
})

test('the instructions of a skill are loaded from its owner', async () => {
  const { main, skills, settled } = await openSkills()
  await settled()
  expect(await skills.getSkillPrompt('client-update')).toMatch(/at most five sentences/)
  const [preset] = skills.presets
  const [own] = skills.customSkills
  if (!preset || !own) throw new Error('The sample has no skills')
  // The preset and the user's own skill now share an id. The rail hides the own one, and since the
  // preset has no owner, the owner comes from the custom skill.
  skills.presets = [{ ...preset, ownerDorovId: null }]
  skills.customSkills = [{ ...own, id: preset.id, ownerDorovId: 'ada' }]
  expect(skills.railCustomSkills).toEqual([])
  await skills.getSkillPrompt(preset.id)
  expect(main.callsOf('homeSkillBody').at(-1)).toEqual({ slug: preset.id, ownerDorovId: 'ada' })
})

test('the next user sees no skills of the previous one, whenever an answer arrives', async () => {
  const { window, backend, skills, settled } = await openSkills()
  await settled()
  const held = Promise.withResolvers<void>()
  backend.faults.plan(OWN, { heldUntil: held.promise })
  const late = skills.refresh()
  window.signOut()
  const gone = { presets: [], customSkills: [], loading: false, customSkillsLoaded: false }
  // Signing out resets the state although a request is still held, and the late answer must change
  // nothing.
  expect(skills).toMatchObject(gone)
  held.resolve()
  await late
  expect(skills).toMatchObject(gone)

  // Signing out also forgets that a load took place, so this use starts a new one.
  useVelmoraSkills()
  await expect.poll(() => skills.customSkills).not.toEqual([])
})
