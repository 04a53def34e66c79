/*
 * Runs the writes for schedules and conditions with the real stores against the local backend.
 * `openManager` starts a session, waits for both lists and adds helpers to the writes: `find`
 * gives a row as it shows now, and `readAgain` gives it as the server has stored it. Comparing the
 * two reveals a change that was made on one side alone. The tests also follow the editors, the
 * error on the row and the usage events.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { useVelmoraSkills } from '#renderer/agent/skills-store.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { useEmailBrainStore } from '../brain-store.ts'
import { createSkillsManager } from './manager-context.ts'
import { useScheduleWrites } from './schedule-writes.ts'

const MAIL = '/api/inbox-brain/email-skill'
const OWN = '/api/v1/skills/me'
/**
 * Minute 5, hour 7, day 3: five past seven on Wednesdays.
 */
const WEDNESDAYS = { scheduleConfig: { type: 'cron', value: '5 7 * * 3' }, timeZoneCity: 'Asia/Kolkata' }

const openManager = async () => {
  const { backend, window, usageEvents } = await openConversations()
  const [brain, skills] = [useEmailBrainStore(), useVelmoraSkills()]
  const manager = createSkillsManager()
  await brain.getSkills()
  // `getSkills` fills one store. The skills of the agent load in the other, and a search for a
  // "sandbox:" row before that would throw.
  await expect.poll(() => skills.loading).toBe(false)
  const find = (rowKey: string) => {
    const row = manager.rows.value.find(other => other.rowKey === rowKey)
    if (!row) throw new Error(`No row ${rowKey}`)
    return row
  }
  return {
    backend,
    window,
    manager,
    ...useScheduleWrites(manager),
    find,
    /** Reads the row as after a new start. */
    async readAgain(rowKey: string) {
      await Promise.all([brain.getSkills(), skills.refresh()])
      return find(rowKey)
    },
    eventsOf: (word: string) => usageEvents().filter(([name]) => String(name).includes(word)),
  }
}

// One skill for mail and one of the agent, because `saveSchedule` sends them to different
// services. The outcome must be the same for both.
test.each(['email:invoices', 'sandbox:client-update'])(
  '%s gets a schedule, and no longer runs automatically',
  async rowKey => {
    const { manager, saveSchedule, find, readAgain, eventsOf } = await openManager()
    // Opened first, so that the check for null below shows that a save closes the editor.
    manager.openScheduleEditor(find(rowKey))
    await saveSchedule(find(rowKey), {
      ...WEDNESDAYS,
      emailDelivery: true,
      emailDeliveryAccounts: ['me@home.example'],
    })
    const saved = {
      autoExecute: false,
      schedule: {
        ...WEDNESDAYS,
        isActive: true,
        emailDelivery: true,
        emailDeliveryAccounts: ['me@home.example'],
      },
    }
    expect(find(rowKey)).toMatchObject(saved)
    expect(manager.state.scheduleEditorRow).toBeNull()
    expect(await readAgain(rowKey)).toMatchObject(saved)
    // `had_schedule` describes the row that was passed in, from before the save, so it is false
    // although the skill now has a schedule.
    expect(eventsOf('skill_mode')).toMatchObject([
      ['email_brain_skill_mode_changed', { to: 'scheduled', had_schedule: false }],
    ])

    const everyDay = { ...WEDNESDAYS, scheduleConfig: { type: 'cron', value: '0 9 * * *' } }
    // This change leaves out the delivery fields, and the stored delivery stays on. It takes an
    // explicit false and null, as in the next save, to end it.
    await saveSchedule(find(rowKey), everyDay)
    expect(await readAgain(rowKey)).toMatchObject({ schedule: { ...everyDay, emailDelivery: true } })
    await saveSchedule(find(rowKey), { ...everyDay, emailDelivery: false, emailDeliveryAccounts: null })
    expect(await readAgain(rowKey)).toMatchObject({
      schedule: { emailDelivery: false, emailDeliveryAccounts: null },
    })
  },
)

test('a paused schedule continues when the user resumes it', async () => {
  const { backend, manager, resumeSchedule, find, readAgain, eventsOf } = await openManager()
  const rowKey = 'email:meeting-notes'
  const paused = find(rowKey)
  expect(paused.schedule).toMatchObject({ isActive: false, pausedReason: 'credits_exhausted' })
  // The server reports a success.
  backend.faults.plan(`POST ${OWN}/meeting-notes/schedule/resume`, {
    answer: json({ schedule: { is_active: false } }),
  })
  // The answer arrives without an error but says that the schedule is inactive. `resumeSchedule`
  // checks that field and treats it as a failure, so the row keeps its paused schedule.
  await resumeSchedule(paused)
  expect(manager.state.rowError).toEqual({ rowKey, msg: 'The schedule could not be resumed. Try again.' })
  expect(find(rowKey).schedule).toEqual(paused.schedule)

  // The planned answer served one request, so this attempt gets the backend's own answer.
  await resumeSchedule(paused)
  expect(manager.state.rowError).toBeNull()
  expect(find(rowKey).schedule).toMatchObject({ isActive: true, nextRunAt: expect.any(String) })
  expect(await readAgain(rowKey)).toMatchObject({ schedule: { isActive: true } })
  // The reason is taken from the row that was passed in, because the resumed schedule no longer
  // tells why it had stopped.
  expect(eventsOf('resumed')).toEqual([
    ['agent_skill_schedule_resumed', { surface: 'email', paused_reason: 'credits_exhausted' }],
  ])
})

test('the user can write for which mail a skill runs, and leave that to the assistant again', async () => {
  const { manager, writeTrigger, find, readAgain, eventsOf } = await openManager()
  const rowKey = 'email:invoices'
  const { triggerSummary } = find(rowKey)
  manager.openTriggerEditor(find(rowKey))
  await writeTrigger(find(rowKey), 'bills of my landlord')
  const own = {
    triggerSummary: 'bills of my landlord',
    triggerSummarySource: 'user',
    triggerSummaryStatus: 'ready',
  }
  expect(find(rowKey)).toMatchObject(own)
  expect(manager.state.triggerEditorRow).toBeNull()
  expect(await readAgain(rowKey)).toMatchObject(own)

  await writeTrigger(find(rowKey), '')
  // The row first takes over the status from the server. The text follows with a later list from
  // the background refresh, which is why the next line polls.
  expect(find(rowKey)).toMatchObject({ triggerSummarySource: 'auto', triggerSummaryStatus: 'generating' })
  await expect.poll(() => find(rowKey).triggerSummary).toBe(triggerSummary)
  expect(eventsOf('trigger_summary')).toMatchObject([
    ['email_brain_skill_trigger_summary_edit', { cleared: false }],
    ['email_brain_skill_trigger_summary_reset', { cleared: true }],
  ])
})

test('a refused change has no effect, and the editor stays open', async () => {
  const { backend, manager, saveSchedule, writeTrigger, find, eventsOf } = await openManager()
  const refuse = (endpoint: `POST /${string}`, code: string) =>
    backend.faults.plan(endpoint, { answer: json({ detail: { code } }, 422) })
  // Kept until the end, where the rows must still equal these.
  const [invoices, update] = [find('email:invoices'), find('sandbox:client-update')]

  refuse(`POST ${MAIL}/invoices/schedule`, 'invalid_schedule_config')
  manager.openScheduleEditor(invoices)
  await saveSchedule(invoices, WEDNESDAYS)
  expect(manager.state.rowError?.msg).toMatch(/cannot run at this time/)
  expect(manager.state.scheduleEditorRow).toBe(invoices.rowKey)

  refuse(`POST ${OWN}/client-update/schedule`, 'too_many_scheduled_skills')
  // This code has a text of its own, as has the one above. The empty answer below has no code and
  // gets the general text for schedules.
  await saveSchedule(update, WEDNESDAYS)
  expect(manager.state.rowError?.msg).toMatch(/^As many skills/)
  backend.faults.plan(`POST ${OWN}/client-update/schedule`, { answer: json({}) })
  await saveSchedule(update, WEDNESDAYS)
  expect(manager.state.rowError?.msg).toBe('The schedule could not be changed. Try again.')
  // Three failed saves make three events: the two refusals, and the answer that held no schedule.
  expect(eventsOf('skill_mode')).toHaveLength(3)

  refuse(`POST ${MAIL}/invoices/trigger`, 'x')
  manager.openTriggerEditor(invoices)
  await writeTrigger(invoices, 'bills')
  expect(manager.state).toMatchObject({
    triggerEditorRow: invoices.rowKey,
    rowError: { msg: 'The condition could not be changed. Try again.' },
  })
  // `write.apply` comes after the server's answer has been checked, so no failure has left a trace
  // in either row.
  expect([find(invoices.rowKey), find(update.rowKey)]).toEqual([invoices, update])
})
