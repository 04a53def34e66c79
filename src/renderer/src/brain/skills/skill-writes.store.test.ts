/*
 * Tests changing how a skill runs, and adding, importing and removing skills, with the real stores
 * and the local backend. `openManager` loads the skills and the catalogue and returns the writes
 * with helpers that wait for them and list the modes. Many tests compare the modes on the page
 * with those read again from the server. Others plan a failure or hold back an answer, to fix the
 * order in which answers arrive.
 */
import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import { json } from '#local-backend/answers.ts'
import { useVelmoraSkills } from '#renderer/agent/skills-store.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { useEmailBrainStore } from '../brain-store.ts'
import { resolveRunMode } from '../skill-rows.ts'
import { useCatalogue } from './catalogue.ts'
import { createSkillsManager } from './manager-context.ts'
import { useSkillWrites } from './skill-writes.ts'

const MAIL = '/api/inbox-brain/email-skill'
const OWN = '/api/v1/skills/me'
/**
 * Plans a refusal. The code picks the text on the row, and one without a text, such as "x", leads
 * to the general text for that action.
 */
const refused = (code: string, status = 409) => ({ answer: json({ detail: { code } }, status) })
const HEADER = '---\nname: to-do-list\ndescription: Lists what is to do\n---\n'

const openManager = async () => {
  const { backend, window, usageEvents } = await openConversations()
  const [brain, skills] = [useEmailBrainStore(), useVelmoraSkills()]
  const manager = createSkillsManager()
  const { recommended, loadCatalogue } = useCatalogue()
  const writes = useSkillWrites(manager, loadCatalogue)
  const { state, rows } = manager
  await Promise.all([brain.getSkills(), loadCatalogue()])
  await expect.poll(() => skills.loading).toBe(false)

  const find = (rowKey: string) => {
    const row = rows.value.find(other => other.rowKey === rowKey)
    if (!row) throw new Error(`No row ${rowKey}`)
    return row
  }
  /** Lists each row as "email:invoices auto_run", as it shows and as it would after a new start. */
  const listModes = () => rows.value.map(row => `${row.rowKey} ${resolveRunMode(row)}`)
  return {
    backend,
    window,
    brain,
    skills,
    manager,
    writes,
    recommended,
    find,
    listModes,
    // The tests do not await `setMode` but wait here for the write to end. This works only because
    // the write has set `busyKey` by the time `setMode` returns; otherwise the poll would pass at
    // once.
    idle: () => expect.poll(() => state.busyKey).toBeNull(),
    async readModes() {
      await Promise.all([brain.getSkills(), skills.refresh()])
      return listModes()
    },
    // The prefix matches both the event for a change and the one for a failure, so a test that
    // expects failures also shows that no change was reported.
    modeEvents: () =>
      usageEvents().flatMap(([name, properties]) =>
        String(name).startsWith('email_brain_skill_mode') ? [properties] : [],
      ),
  }
}

test('a skill has one way to run at a time, and the server stores the same one', async () => {
  const { writes, find, listModes, readModes, idle, modeEvents } = await openManager()
  expect(listModes()).toEqual([
    'email:invoices auto_run',
    'email:meeting-notes scheduled',
    'sandbox:weekly-site-report scheduled',
    'sandbox:client-update on_demand',
  ])
  const changes = [
    ['email:invoices', 'on_demand'],
    ['email:meeting-notes', 'auto_run'],
    ['sandbox:weekly-site-report', 'on_demand'],
    ['sandbox:client-update', 'auto_run'],
  ] as const
  // The writes go one after the other, because a change that is asked for during another write is
  // ignored.
  for (const [rowKey, mode] of changes) {
    writes.setMode(find(rowKey), mode)
    await idle()
  }
  const wanted = changes.map(change => change.join(' '))
  expect(listModes()).toEqual(wanted)
  expect(await readModes()).toEqual(wanted)
  // The second change took a scheduled skill to automatic runs. `from` and `had_schedule` still
  // describe the row before its schedule was removed.
  expect(modeEvents()[1]).toEqual({
    source: 'email',
    slug: 'meeting-notes',
    from: 'scheduled',
    to: 'auto_run',
    had_schedule: true,
  })
})

test('a refused change has no effect, and the row shows the reason', async () => {
  const { backend, writes, manager, find, listModes, idle, modeEvents } = await openManager()
  const before = listModes()
  const cases = [
    [`POST ${MAIL}/invoices/auto-execute`, 'email:invoices', 'on_demand', 'enable_limit', /^As many skills/],
    [
      `POST ${OWN}/client-update/auto-execute`,
      'sandbox:client-update',
      'auto_run',
      'x',
      /^When the skill runs/,
    ],
    [
      `DELETE ${MAIL}/meeting-notes/schedule`,
      'email:meeting-notes',
      'on_demand',
      'skill_not_found',
      /no longer/,
    ],
  ] as const
  for (const [endpoint, rowKey, mode, code, reason] of cases) {
    backend.faults.plan(endpoint, refused(code))
    writes.setMode(find(rowKey), mode)
    await idle()
    // The whole error is compared, so the key shows that it has moved on from the row of the
    // previous case.
    expect(manager.state.rowError).toEqual({ rowKey, msg: expect.stringMatching(reason) })
  }
  expect(listModes()).toEqual(before)
  // `step` tells which request failed. Leaving a schedule starts with its deletion, so the last
  // case fails there.
  expect(modeEvents()).toMatchObject([
    { step: 'auto_execute', from: 'auto_run', to: 'on_demand' },
    { step: 'auto_execute' },
    { step: 'schedule_delete' },
  ])

  // The server has made the change, and only its answer was lost.
  backend.faults.plan(`POST ${OWN}/client-update/auto-execute`, { drop: 'after-effect' })
  writes.setMode(find('sandbox:client-update'), 'auto_run')
  await idle()
  expect(manager.state.rowError?.msg).toBe('The server did not answer. Try again.')
  // The row may learn of the change later than the error appears, so this polls instead of looking
  // once.
  await expect.poll(listModes).toContain('sandbox:client-update auto_run')
})

test('a published skill can be added and removed, and only one write runs at a time', async () => {
  const { backend, manager, writes, recommended, find, listModes, idle, readModes } = await openManager()
  const offered = () => recommended.value.map(({ slug }) => slug)
  const [card] = recommended.value
  if (!card) throw new Error('The sample has no catalogue')
  const install = `POST ${MAIL}/library/${card.publisherDorovId}/${card.slug}/install` as const
  backend.faults.plan(install, refused('x'))
  await writes.installRecommended(card)
  // The card has no row among the user's skills yet, so its error is filed under the slug.
  expect(manager.state.rowError?.rowKey).toBe(card.slug)

  // Keeps the installation unfinished while the next three calls are made.
  const held = Promise.withResolvers<void>()
  backend.faults.plan(install, { heldUntil: held.promise })
  const installed = writes.installRecommended(card)
  writes.setMode(find('email:invoices'), 'on_demand')
  writes.setMode(find('email:invoices'), 'scheduled')
  await writes.removeSkill(find('email:invoices'))
  // The change of mode, the opening of the schedule editor and the removal were all ignored,
  // without an error. The refusal from the first installation has been cleared too.
  expect(manager.state).toMatchObject({ busyKey: card.slug, scheduleEditorRow: null, rowError: null })
  held.resolve()
  await installed
  expect(offered()).not.toContain(card.slug)
  expect(listModes()).toContain('email:invoices auto_run')

  const rowKey = `email:${card.slug}`
  manager.openScheduleEditor(find(rowKey))
  backend.faults.plan(`POST ${OWN}/${card.slug}/uninstall`, refused('x', 500))
  const refusal = writes.removeSkill(find(rowKey))
  // The row disappears before the server has answered, so this check has to come before the await.
  expect(listModes().join()).not.toContain(rowKey)
  await refusal
  expect(manager.state.rowError?.rowKey).toBe(rowKey)
  // `find` throws for a missing row, so this line also shows that the refused removal has put the
  // row back.
  await writes.removeSkill(find(rowKey))
  expect(manager.state.scheduleEditorRow).toBeNull()
  await writes.removeSkill(find('sandbox:client-update'))
  await idle()
  // With the skill removed, the catalogue offers the card again. That happens some time after the
  // removal, hence the poll.
  await expect.poll(offered).toContain(card.slug)
  expect((await readModes()).map(row => row.split(' ')[0])).toEqual([
    'email:invoices',
    'email:meeting-notes',
    'sandbox:weekly-site-report',
  ])
})

test('a list from before a write never reverts that write', async () => {
  const { backend, window, manager, writes, recommended, find, listModes } = await openManager()
  const [card] = recommended.value
  if (!card) throw new Error('The sample has no catalogue')
  // `answered` resolves once the server's answer is there, and `release` passes it on to the
  // store. Between the two, a list can grow old.
  const holdList = () => window.brain.holdNext('getSkills')
  const beforeInstalling = holdList()
  void manager.refreshInBackground()
  await beforeInstalling.answered
  // The installation reads the list itself, and this holds that second reading.
  const afterInstalling = holdList()
  const installed = writes.installRecommended(card)
  await afterInstalling.answered
  // The older list, without the new skill, goes first while the installation still waits for its
  // own.
  beforeInstalling.release()
  await expect.poll(() => manager.state.isRefreshing).toBe(false)
  afterInstalling.release()
  await installed
  expect(listModes()).toContain(`email:${card.slug} on_demand`)

  const beforeChange = holdList()
  void manager.refreshInBackground()
  await beforeChange.answered
  // The server makes the change, and its answer is lost.
  backend.faults.plan(`POST ${MAIL}/invoices/auto-execute`, { drop: 'after-effect' })
  const afterChange = holdList()
  writes.setMode(find('email:invoices'), 'on_demand')
  // A write whose answer was lost reads the list again to learn what the server did. This wait
  // would not end without that reading.
  await afterChange.answered
  beforeChange.release()
  await expect.poll(() => manager.state.isRefreshing).toBe(false)
  // The row can now show the change, although the list from before it was passed on in between.
  afterChange.release()
  await expect.poll(listModes).toContain('email:invoices on_demand')
})

test('a file is added as a skill once, and an invalid file shows what is wrong with it', async () => {
  const { window, writes, listModes } = await openManager()
  const importText = async (text: string) => {
    await writes.importMarkdown(new File([text], 'list.md'))
    return window.toastTexts()[0]
  }
  expect(await importText('')).toMatch(/^The file does not begin/)
  expect(await importText(`${HEADER}One\n`)).toBe('“to-do-list” is now one of your skills')
  expect(listModes()).toContain('sandbox:to-do-list on_demand')
  expect(await importText(`${HEADER}One\n`)).toMatch(/^You have a skill of this name/)
  // The four skills of the sample and the imported one. The second import has added nothing.
  expect(listModes()).toHaveLength(5)

  // An upload that reports success but brings no skill counts as failed, and its event has the
  // reason "unknown".
  window.agent.intercept('skillUpload', () => ({ success: true, data: null }))
  expect(await importText(HEADER)).toMatch(/^The file could not be imported/)
  expect(window.usageEvents().at(-1)).toEqual(['agent_skill_import_failed', { reason: 'unknown' }])
})

test('an answer that arrives after the sign-out changes nothing for the next user', async () => {
  const { window, brain, skills, writes, find, listModes, idle } = await openManager()
  const held = window.brain.holdNext('setSkillAutoExecute')
  writes.setMode(find('email:invoices'), 'on_demand')
  await held.answered
  window.signOut()
  await Promise.all([brain.getSkills(), skills.refresh()])
  // The server has already stored the change, so the new list may show it. Setting the value back
  // by hand makes a late write visible: it would turn this to false.
  brain.updateCachedSkill('invoices', { autoExecute: true })
  held.release()
  await idle()
  expect(listModes()).toContain('email:invoices auto_run')
  // The late answer also ends the old write, so no request to delete a schedule follows under the
  // next user.
  expect(window.brain.callsOf('deleteSkillSchedule')).toEqual([])
})

test('the user is told of a failed change even if the list has been closed', async () => {
  const { backend } = await openManager()
  const scope = effectScope()
  // The manager gets a scope of its own, so that stopping the scope stands for closing the list.
  const manager = scope.run(createSkillsManager) ?? expect.fail()
  const { setMode } = useSkillWrites(manager, async () => {})
  const row = manager.rows.value.find(({ rowKey }) => rowKey === 'email:invoices') ?? expect.fail()
  backend.faults.plan(`POST ${MAIL}/{slug}/auto-execute`, refused('nothing known'))
  setMode(row, 'on_demand')
  // Stopped while the request is still under way. No row is left to show the error, so the text
  // has to arrive as a toast.
  scope.stop()
  await expect.poll(() => useAppToast().toasts.value.at(-1)?.text).toMatch('When the skill runs')
})
