/*
 * Drives the brain's skill calls against a local backend and checks each change by reading the
 * skill list again. Two tests take a skill through its changes, with a lost answer, repeated calls
 * and a refused schedule on the way. The third plans raw answers itself and shows what the readers
 * make of damaged records. Every test opens its own brain, so no installed skill or schedule
 * passes from one to the next.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { openBrain } from '#tests/support/open-brain.ts'
import { waitFor } from '#tests/support/wait-for.ts'

/**
 * Prefix of the planned faults: one skill adds its slug to it, the catalogue adds /library.
 */
const SKILLS = '/api/inbox-brain/email-skill'

const openSkills = async () => {
  const { backend, start } = await openBrain()
  const brain = start()
  return {
    backend,
    brain,
    // Requests the list anew on each call, so a test sees what the server has stored. Undefined
    // means that the skill is not in the list.
    async find(slug: string) {
      return (await brain.getSkills()).find(skill => skill.slug === slug)
    },
  }
}

test("a skill of the catalogue is installed once, changed and removed, and so is the user's own rule", async () => {
  const { backend, brain, find } = await openSkills()
  // Takes the first card that is not installed yet, so the test depends on no particular slug of
  // the catalogue.
  const card = (await brain.getLibrarySkills()).find(({ installed }) => !installed)
  if (!card) throw new Error('The catalogue has a skill to install')
  const { slug } = card
  await brain.installLibrarySkill(card)
  // The second call must resolve as well: a refusal with the code already_installed counts as
  // success.
  await brain.installLibrarySkill(card)
  expect(await find(slug)).toMatchObject({ displayName: card.displayName, autoExecute: false })
  expect((await brain.getLibrarySkills()).find(one => one.slug === slug)).toMatchObject({ installed: true })

  expect(await brain.setSkillTrigger({ slug, triggerSummary: 'invoices of the bank' })).toBe('ready')
  expect(await brain.setSkillAutoExecute({ slug, autoExecute: true })).toBe('ready')
  expect(await find(slug)).toMatchObject({
    autoExecute: true,
    triggerSummary: 'invoices of the bank',
    triggerSummarySource: 'user',
  })
  // This hands the summary back to the server. The source returns to 'auto', and the text is again
  // the one on the catalogue's card.
  expect(await brain.setSkillTrigger({ slug, triggerSummary: '' })).toBe('generating')
  // The change is answered before the text is ready, so the list is polled until the status leaves
  // 'generating'.
  await waitFor('the condition', async () => (await find(slug))?.triggerSummaryStatus === 'ready')
  expect(await find(slug)).toMatchObject({
    triggerSummary: card.triggerSummary,
    triggerSummarySource: 'auto',
  })

  // The answer is lost, and the request is sent again.
  backend.faults.plan(`DELETE ${SKILLS}/{slug}`, { drop: 'after-effect' })
  // A catalogue skill and the user's own rule are removed through the same call.
  for (const removed of [slug, 'invoices']) {
    await brain.uninstallSkill({ slug: removed })
    expect(await find(removed)).toBeUndefined()
  }
  // Only the resent request is forgiven. A new call for a skill that is already gone is refused.
  await expect(brain.uninstallSkill({ slug })).rejects.toMatchObject({ code: 'skill_not_found', status: 404 })
})

test('a schedule replaces the unattended runs, and keeps its mail delivery unless that is changed', async () => {
  const { brain, find } = await openSkills()
  const slug = 'invoices'
  const daily = { type: 'cron', value: '0 9 * * *' }
  const schedule = await brain.setSkillSchedule({
    slug,
    scheduleConfig: daily,
    timeZoneCity: 'Asia/Tokyo',
    emailDelivery: true,
    emailDeliveryAccounts: ['ada@example.org'],
  })
  // Tokyo is nine hours ahead of UTC all year, so 9:00 there is 00:00 UTC, whatever the date of
  // the next run.
  expect(schedule).toMatchObject({
    isActive: true,
    scheduleConfig: daily,
    timeZoneCity: 'Asia/Tokyo',
    emailDeliveryAccounts: ['ada@example.org'],
    nextRunAt: expect.stringMatching(/T00:00:00Z$/),
  })
  expect(await find(slug)).toMatchObject({ autoExecute: false, schedule })
  const weekly = { type: 'cron', value: '5 9 * * 1' }
  // Both delivery fields are left out here, and the values of the daily schedule must survive the
  // change.
  expect(
    await brain.setSkillSchedule({ slug, scheduleConfig: weekly, timeZoneCity: 'Asia/Tokyo' }),
  ).toMatchObject({ emailDelivery: true, emailDeliveryAccounts: ['ada@example.org'] })
  // Minute 99 lies outside the cron range of 0 to 59.
  await expect(
    brain.setSkillSchedule({ slug, scheduleConfig: { type: 'cron', value: '99 9 * * *' }, timeZoneCity: '' }),
  ).rejects.toMatchObject({ code: 'invalid_schedule_config' })

  await brain.deleteSkillSchedule({ slug })
  // Unlike removing a skill, removing a schedule may be repeated without an error.
  await brain.deleteSkillSchedule({ slug })
  expect((await find(slug))?.schedule).toBeUndefined()
})

test('values of the wrong type become their defaults, and records without an id are left out', async () => {
  const { backend, brain } = await openSkills()
  // Plans one answer for the next list request and reads it at once, so each call sees just its
  // own records.
  const read = async (...skills: readonly unknown[]) => {
    backend.faults.plan(`GET ${SKILLS}`, { answer: json({ skills }) })
    return brain.getSkills()
  }
  // Gives each name the value ['x'], which is neither a text, a boolean nor a record.
  const wrong = (names: readonly string[]) => Object.fromEntries(names.map(name => [name, ['x']]))
  const texts = ['display_name', 'display_name_i18n', 'description', 'description_i18n', 'trigger_summary']
  const plain = { slug: 'a', displayName: 'a', description: '', triggerSummary: '' }
  const bare = {
    ...plain,
    triggerSummaryStatus: 'ready',
    triggerSummarySource: 'auto',
    enabled: true,
    autoExecute: false,
    triggerKind: 'auto',
  }
  const fields = [
    'trigger_summary_status',
    'trigger_summary_source',
    'enabled',
    'auto_execute',
    'trigger_kind',
  ]
  // The first four entries have no usable slug and vanish. The last keeps only its slug, and
  // toEqual ignores the keys that are undefined, such as schedule and revision.
  expect(
    await read(
      null,
      ['a'],
      {},
      { slug: '' },
      { slug: 'a', ...wrong([...texts, ...fields, 'schedule', 'revision']) },
    ),
  ).toEqual([bare])

  // A schedule counts as active unless the server says false, while mail delivery needs an
  // explicit true.
  const noSchedule = {
    actionId: '',
    isActive: true,
    pausedReason: null,
    nextRunAt: null,
    scheduleConfig: {},
    timeZone: '',
    timeZoneCity: '',
    emailDelivery: false,
    emailDeliveryAccounts: null,
  }
  const times = ['action_id', 'is_active', 'paused_reason', 'next_run_at', 'schedule_config', 'time_zone']
  const deliveries = ['time_zone_city', 'email_delivery', 'email_delivery_target']
  // Only the German text survives, with its outer spaces: the French one is blank and the Italian
  // one is a number.
  const display_name_i18n = { 'de-DE': ' Rechnung ', 'fr-FR': ' ', 'it-IT': 3 }
  expect(
    await read(
      { slug: 'a', display_name_i18n, schedule: wrong([...times, ...deliveries]) },
      { slug: 'a', schedule: {} },
    ),
  ).toEqual([
    { ...bare, displayNameI18n: { 'de-DE': ' Rechnung ' }, schedule: noSchedule },
    { ...bare, schedule: noSchedule },
  ])

  const card = { slug: 'a', owner_dorov_id: 'p' }
  // A card needs both a slug and an owner, so the first two are dropped.
  const skills = [
    { slug: 'a' },
    { owner_dorov_id: 'p' },
    { ...card, ...wrong([...texts, 'icon', 'installed']) },
  ]
  backend.faults.plan(`GET ${SKILLS}/library`, { answer: json({ skills }) })
  expect(await brain.getLibrarySkills()).toEqual([
    { ...plain, publisherDorovId: 'p', publisherDisplayName: '', icon: '', installed: false },
  ])
})
