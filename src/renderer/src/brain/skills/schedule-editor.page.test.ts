/*
 * Mounts the skills manager with a single skill on a fake page bridge, and operates its schedule
 * and condition editors by mouse and keyboard. `showTravel` sets up the page and returns a list in
 * which the bridge records the schedule and condition changes it receives, in order. The tests
 * compare that list with what the page shows and with where the focus is, since the editors must
 * be usable without a mouse.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { Account } from '#shared/types/account.ts'
import type { SkillSchedule, SkillScheduleChange } from '#shared/types/agent-home.ts'
import type { EmailSkill } from '#shared/types/email-brain.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { exampleSkill } from '#tests/support/page/example-skill.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import BrainSkillsManager from './skills-manager.vue'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = (name: string) => page.getByRole('combobox', { name, exact: true })
const editor = page.getByRole('group', { name: 'Schedule' })
const zone = page.getByRole('button', { name: /^Change the time zone/ })
const time = page.getByLabelText('Time', { exact: true })

/**
 * Answers a change as a stored schedule. The change is spread last, so its fields win over the
 * defaults here. `nextRunAt` stays the same whatever the rule says.
 */
const scheduleOf = ({ slug, ...change }: SkillScheduleChange): SkillSchedule => ({
  actionId: slug,
  isActive: true,
  pausedReason: null,
  nextRunAt: '2026-03-04T01:35:00Z',
  timeZone: '',
  emailDelivery: false,
  emailDeliveryAccounts: null,
  ...change,
})

/**
 * `changes` alters the skill at the start, and `untilSaved` lets a test hold back the answer to a
 * schedule write.
 */
const showTravel = (changes: Partial<EmailSkill> = {}, untilSaved: () => Promise<void> = async () => {}) => {
  const travel = exampleSkill('travel', { displayName: 'Travel', triggerSummary: 'bookings', ...changes })
  const heard: unknown[] = []
  const data = { success: true } as const
  openPageBridge({
    emailBrain: {
      getSkills: () => ({ ...data, data: [travel] }),
      getLibrarySkills: () => ({ ...data, data: [] }),
      async setSkillSchedule(change) {
        heard.push(change)
        // The change is recorded before this wait, so a test can see that a save has begun while
        // its answer is still due.
        await untilSaved()
        return { ...data, data: scheduleOf(change) }
      },
      setSkillTrigger(change) {
        heard.push(change)
        return { ...data, data: 'ready' }
      },
    },
    nativeAgent: {
      homeSkills: () => ({ ...data, data: [] }),
      homeLibrarySkills: () => ({ ...data, data: [] }),
      skillResumeSchedule: () => ({
        ...data,
        data: travel.schedule ? { ...travel.schedule, isActive: true } : null,
      }),
    },
    mail: {
      listAccounts: () => ({
        ...data,
        data: [{ id: 'google:me@home.example', email: 'me@home.example' } as Account],
      }),
    },
    userCenter: { getInfo: () => ({ isDogfood: true }) as UserCenterInfo },
    config: { getDogfoodPrefs: () => ({}) },
    tracking: { event: recordCalls().answer },
    log: { forward: recordCalls().answer },
  })
  showComponent(BrainSkillsManager)
  return heard
}

test('a weekly run in another time zone can be set by keyboard', async () => {
  const heard = showTravel()
  await button('By schedule').click()
  await expect.element(field('Runs')).toHaveFocus()
  await userEvent.selectOptions(field('Runs'), 'Every week')
  await userEvent.selectOptions(field('Day of the week'), 'Wednesday')
  await time.fill('07:05')
  await zone.click()
  await userEvent.keyboard('kolkata{Enter}')
  await expect.element(zone).toMatchTextContent(/Kolkata.*\+05:30/)
  ;(time.element() as HTMLElement).focus()
  // The first Enter closes the list of times.
  await userEvent.keyboard('{Enter}{Enter}')
  // The text comes from the fixed `nextRunAt` of `scheduleOf`: 01:35 UTC is 7:05 AM at +5:30. The
  // rule that was chosen is checked in the list below.
  await expect.element(page.getByText('Next run: Wed, Mar 4, 7:05 AM GMT+5:30')).toBeVisible()
  // 07:05 on Wednesday becomes minute 5, hour 7, day 3. The mailbox was not touched, so the change
  // has no delivery fields.
  expect(heard).toEqual([
    { slug: 'travel', scheduleConfig: { type: 'cron', value: '5 7 * * 3' }, timeZoneCity: 'Asia/Kolkata' },
  ])
  await expect.element(button('By schedule')).toHaveFocus()
})

test('a saved schedule opens with its values, and Escape asks before it discards a change', async () => {
  const saved = {
    slug: 'travel',
    scheduleConfig: { type: 'cron', value: '30 14 * * 0' },
    timeZoneCity: '+08:00',
    emailDelivery: true,
    emailDeliveryAccounts: ['Me@Home.example'],
  }
  const heard = showTravel({ schedule: scheduleOf(saved) })
  await expect.element(page.getByText('Results go to me@home.example')).toBeVisible()
  await button('Change the schedule').click()
  await expect.element(field('Day of the week')).toHaveValue('0')
  // The rule "30 14 * * 0" is read as 14:30 on day 0, a Sunday.
  await expect.element(time).toHaveValue('2:30 PM')
  await expect.element(field('E-mail the results to')).toHaveValue('google:me@home.example')
  // Nothing has been changed yet, so Escape closes the editor without a question.
  await userEvent.keyboard('{Escape}')
  await expect.element(editor).not.toBeInTheDocument()
  await expect.element(button('Change the schedule')).toHaveFocus()

  // The focus is back on the button, so Enter opens the editor again.
  await userEvent.keyboard('{Enter}')
  await userEvent.selectOptions(field('E-mail the results to'), 'Nobody')
  await userEvent.keyboard('{Escape}')
  await expect.element(button('Keep editing')).toHaveFocus()
  // This second Escape closes the question and leaves the editor open with its change, which is
  // why Save can still be clicked.
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  await button('Save').click()
  await expect.element(editor).not.toBeInTheDocument()
  // The rule and the bare offset go back as they came. Choosing "Nobody" sends both false and
  // null, because a field that is left out would not clear the mailbox.
  expect(heard).toEqual([
    {
      slug: 'travel',
      scheduleConfig: saved.scheduleConfig,
      timeZoneCity: saved.timeZoneCity,
      emailDelivery: false,
      emailDeliveryAccounts: null,
    },
  ])
})

/**
 * The range 1-5 is neither a single day nor a star, so `parseScheduleConfig` returns null for this
 * rule.
 */
const workdays = { scheduleConfig: { type: 'cron', value: '0 8 * * 1-5' }, timeZoneCity: '+08:00' }

test('a schedule that the form cannot show is replaced by the form’s values once that is saved', async () => {
  const heard = showTravel({ schedule: scheduleOf({ slug: 'travel', ...workdays }) })
  await button('Change the schedule').click()
  // The form falls back to its first time, nine o'clock, and not to the eight o'clock of the
  // stored rule.
  await expect.element(time).toHaveValue('9:00 AM')
  await button('Save').click()
  await expect.element(editor).not.toBeInTheDocument()
  expect(heard).toMatchObject([{ scheduleConfig: { value: '0 9 * * *' } }])
})

test('a schedule that the form cannot show keeps its time when only the mailbox is changed', async () => {
  const heard = showTravel({ schedule: scheduleOf({ slug: 'travel', ...workdays }) })
  await button('Change the schedule').click()
  await userEvent.selectOptions(field('E-mail the results to'), 'me@home.example')
  await button('Save').click()
  await expect.element(editor).not.toBeInTheDocument()
  // Neither time nor zone was touched, so the stored rule and offset are sent again instead of the
  // form's values.
  expect(heard.at(-1)).toMatchObject(workdays)

  await button('Change the schedule').click()
  await time.fill('soon')
  await userEvent.keyboard('{Enter}{Enter}')
  // A text that is no time marks the field as invalid, and the editor stays open for the
  // correction below.
  await expect.element(time).toHaveAttribute('aria-invalid', 'true')
  await time.fill('07:00')
  await userEvent.keyboard('{Enter}')
  await button('Save').click()
  await expect.element(editor).not.toBeInTheDocument()
  // Once the time is edited, the form's values replace the whole rule. The stored offset then
  // gives way to the named zone of this computer.
  const timeZoneCity = Intl.DateTimeFormat().resolvedOptions().timeZone
  expect(heard.at(-1)).toMatchObject({ scheduleConfig: { value: '0 7 * * *' }, timeZoneCity })
})

test('the button to change a schedule has the focus after the schedule was resumed', async () => {
  const daily = { scheduleConfig: { type: 'cron', value: '30 14 * * *' }, timeZoneCity: 'UTC' }
  showTravel({ schedule: { ...scheduleOf({ slug: 'travel', ...daily }), isActive: false } })
  await button('Resume').click()
  await expect.element(button('Change the schedule')).toHaveFocus()
})

test('a change that is made during a save is kept for the next one', async () => {
  const saved = Promise.withResolvers<void>()
  const heard = showTravel({}, () => saved.promise)
  await button('By schedule').click()
  await time.fill('07:05')
  await userEvent.keyboard('{Enter}')
  await button('Save').click()
  // Waits until the bridge has the first change, so that the next edit falls between the request
  // and its answer.
  await expect.poll(() => heard).toHaveLength(1)
  await time.fill('08:30')
  await userEvent.keyboard('{Enter}')
  saved.resolve()
  // The first save has been applied, yet the editor is still there with 8:30, because
  // `isChangedAgain` keeps it from closing.
  await expect.element(page.getByText(/^Next run/)).toBeVisible()
  await expect.element(time).toHaveValue('8:30 AM')
  await button('Save').click()
  await expect.element(editor).not.toBeInTheDocument()
  expect(heard.at(-1)).toMatchObject({ scheduleConfig: { value: '30 8 * * *' } })
})

test('the user can write the condition, and return to that of the skill', async () => {
  const heard = showTravel({ autoExecute: true })
  await button('Change the condition').click()
  const condition = page.getByRole('textbox', { name: 'For which mail should it run?' })
  await expect.element(condition).toHaveFocus()
  expect(button('Use its own condition').elements()).toEqual([])
  await condition.fill(' my flights ')
  await button('Save').click()
  await expect.element(page.getByText('Condition: my flights')).toBeVisible()
  await expect.element(page.getByText('Edited')).toBeVisible()

  await button('Change the condition').click()
  await button('Use its own condition').click()
  // After a reset the manager reads the list again, and the fake `getSkills` still answers with
  // "bookings".
  await expect.element(page.getByText('Condition: bookings')).toBeVisible()
  // The spaces around the typed text are gone, and the empty text stands for the skill's own
  // condition.
  expect(heard).toEqual([
    { slug: 'travel', triggerSummary: 'my flights' },
    { slug: 'travel', triggerSummary: '' },
  ])
})
