/*
 * Drives the assistant's home through the real page: one test follows what a button or a typed
 * text sends to the agent, the other walks through the to-dos with the keyboard. Both start from
 * openHome, which signs in to a lifelike sample with one meeting added. The first test repeats a
 * cycle: choose a subject, send, then call takeArrived, which reads the message from the scripted
 * agent's store and goes back to the home. The next step presses something on the home again, so
 * that return is needed. The set of known conversations links the cycles and grows by one with
 * each.
 */
import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

const MEETING = 'Partners’ dinner'

const openHome = async () => {
  const screen = await createMailScreen({ isLifelike: true })
  const { app } = screen
  // The home lists the next few meetings, which in the sample depend on the time of day.
  const [start_time, end_time] = [10, 70].map(minutes =>
    Temporal.Now.plainDateTimeISO('UTC').add({ minutes }).toString({ smallestUnit: 'second' }),
  )
  const calendar = await openCalendar(app.backend.store)
  const attendees = ['priya@example.com']
  // The times carry no zone, so they are computed in UTC and the event names UTC too. At 09:00:00
  // the meeting runs from 09:10:00 to 10:10:00.
  calendar.createEvent({
    platform: 'google',
    title: MEETING,
    timezone: 'UTC',
    start_time,
    end_time,
    attendees,
  })
  // Signing in comes after the event is stored, so that the home finds the meeting when it first
  // loads.
  await screen.signIn()
  const { projects } = app.backend.store.of(scriptedAgent)
  const agent = agentScreen(screen)
  const press = (name: string) => app.page().getByRole('button', { name, exact: true }).click()
  // Conversations that exist before the test count as known, or takeArrived could take one of them
  // for the new one.
  const known = new Set(projects.list().map(({ id }) => id))
  return {
    screen,
    agent,
    press,
    openTodo: (text: string) => app.page().getByRole('article').getByText(text).click(),
    /** Resolves when the next prompt is about the named subject. */
    isInPrompt: (name: string) =>
      app
        .page()
        .getByRole('button', { name: `Remove ${name}` })
        .waitFor(),
    // Filling replaces whatever the box holds, so the text given here becomes the whole written
    // part of the prompt.
    async write(text: string): Promise<void> {
      await agent.box().fill(text)
      await agent.box().press('Enter')
    },
    /** Returns the first message of the new conversation, and opens the home again. */
    async takeArrived(): Promise<string> {
      // A conversation without a message yet gives undefined, so the wait ends only when both
      // exist.
      const [project, message] = await waitFor('the message', () => {
        const begun = projects.list().find(({ id }) => !known.has(id))
        const [first] = begun ? projects.messagesOf(begun.id) : []
        return begun && first && ([begun, first] as const)
      })
      // Without this, the next call could find the same conversation and return its old message.
      known.add(project.id)
      await press('Back to home')
      const parts = message.content as readonly Readonly<{ text?: string }>[]
      return parts.map(({ text }) => text ?? '').join('')
    },
  }
}

test('the agent gets the subject of a request, but not again with the next one', async () => {
  const { screen, agent, press, openTodo, isInPrompt, write, takeArrived } = await openHome()
  await screen.line('Lunch next week').first().click()
  await screen.readingPane().getByRole('button', { name: 'More', exact: true }).click()
  await screen.app.page().getByRole('menuitem', { name: 'Ask the assistant about it' }).click()
  await isInPrompt('Lunch next week')
  await agent.box().press('Enter')
  // Nothing was typed, so the message starts with the subject. The s flag lets the dots cross line
  // breaks, while the end of the pattern demands that the anchors come last.
  expect(await takeArrived()).toMatch(
    /^About this email thread:\n- Subject: Lunch next week\?\n.*\[anchors: .*\]$/s,
  )

  // This button sends by itself: no key is pressed before the message is taken.
  await openTodo('Tell Priya')
  await press('Collect the papers')
  expect(await takeArrived()).toMatch(
    /^Files: collect what Priya needs for the review\.\n\n\[anchors: message_id=.*\]\n\nAbout this to-do:\nThe panel/,
  )
  await openTodo('Check the first draft')
  await press('Ask the assistant about this')
  await agent.openPast('Slides for the design review')
  await press('Back to home')
  // The prompt has to outlast the visit to a past conversation. Nobody has typed into the box, yet
  // it must hold a text again before write replaces it; otherwise a text that comes back late
  // could overwrite the question.
  await expect.poll(() => agent.box().inputValue()).not.toBe('')
  await write('Is it too much?')
  expect(await takeArrived()).toMatch(/^Is it too much\?\n\n\[anchors: .*\]\n\nAbout this to-do:\nDaniel/)

  await openTodo(MEETING)
  await press('Ask the assistant about this event')
  await isInPrompt(MEETING)
  await write('Who pays?')
  expect(await takeArrived()).toMatch(
    /^Who pays\?\n\nAbout this calendar event:\n- Title: Partners’ dinner\n/,
  )

  // Pressing the first skill sends it at once, with the order to run it now. The second only
  // becomes the subject of the next prompt, and the typed words take the place of that order.
  await press('Use the skill “Travel plan”')
  expect(await takeArrived()).toMatch(/^<skill name="travel-plan">\n.*\n<\/skill>\n\nRun this skill now/s)
  await press('Use the skill “Weekly site report”')
  await isInPrompt('Weekly site report')
  await write('Only the boathouse')
  expect(await takeArrived()).toMatch(
    /^<skill name="weekly-site-report">\n.*<\/skill>\n\nOnly the boathouse$/s,
  )

  // An exact comparison: anything left over from an earlier subject would make the message longer
  // than the typed word.
  await write('Hello')
  expect(await takeArrived()).toBe('Hello')
})

test('the arrows lead from one to-do to the next, but not while the user writes', async () => {
  const { screen, agent, openTodo } = await openHome()
  const page = screen.app.page()
  await agent.open()
  const preview = page.getByRole('region', { name: 'Details', exact: true })
  const headline = () => preview.getByRole('heading', { level: 3 }).first().innerText()
  await openTodo('Tell Priya')
  await expect.poll(headline).toMatch(/^Tell Priya/)
  await page.keyboard.press('ArrowDown')
  await expect.poll(headline).toMatch(/^Answer the invitation/)

  await agent.box().fill('Two\nlines')
  // Filling leaves the caret at the end of "lines". One line up it stops at the end of the shorter
  // "Two", so the j makes "Twoj". Both keys must edit the text and leave the chosen to-do alone.
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('j')
  expect(await agent.box().inputValue()).toBe('Twoj\nlines')
  expect(await headline()).toMatch(/^Answer the invitation/)

  // The focus is nowhere.
  await agent.box().blur()
  await page.keyboard.press('ArrowDown')
  await expect.poll(headline).toMatch(/^Check the first draft/)
  await openTodo('Answer the invitation')
  await page.keyboard.press('Tab')
  expect(await page.locator(':focus').getAttribute('aria-label')).toBe('Answer invitation')

  // Two steps back from the answer button lead to the control that marks the to-do as done, and
  // Space presses it.
  await page.keyboard.press('Shift+Tab')
  await page.keyboard.press('Shift+Tab')
  await page.keyboard.press('Space')
  // When this to-do is done, the next one gets the focus.
  await page.locator('article:has(:focus)').getByText('Check the first draft').waitFor()
})
