/*
 * Drives the screen that shows what the assistant has learned, against a local backend whose
 * answers the test can plan. The first test forgets a learned item and adds a rule, then starts
 * the app again with the backend closed, so that what shows afterwards comes from the device
 * alone. The second plans a refusal and held answers for the persona and the rebuild, and releases
 * them at moments it chooses. Both reach the screen through the locators of brainPage.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { createMailScreen, startMailScreen } from './support/app/mail-screen.ts'

const PERSONA = 'GET /api/inbox-brain/persona'
const REBUILD = 'POST /api/inbox-brain/cold-start/rebuild'

type Screen = Awaited<ReturnType<typeof startMailScreen>>

const brainPage = ({ app }: Pick<Screen, 'app'>) => {
  // The page is asked for on each use, because the first test starts the app again and a page kept
  // from before would belong to the process that has quit.
  const page = () => app.page()
  const switchTo = (mode: string) =>
    page().getByRole('navigation', { name: 'Workspaces' }).getByRole('button', { name: mode }).click()
  return {
    page,
    open: () => switchTo('Doduz Adevu'),
    leave: () => switchTo('Mail'),
    text: (words: string) => page().getByText(words),
    learnAnew: () => page().getByRole('button', { name: 'Learn anew' }),
    /** Finds one row, card or rule. */
    item: (words: string) => page().getByRole('listitem').filter({ hasText: words }),
  }
}

test('what the assistant has learned is corrected, and stays so without a network', async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 5 })
  const { page, open, text, item } = brainPage(screen)
  await open()
  await text('What the assistant has learned about Mara Ellison').waitFor()
  expect(await findAccessibilityFaults(page())).toEqual([])

  await item('Meetings').getByRole('button', { name: 'Forget' }).click()
  // The row is expected to go only after a second press on a button of the same name.
  await item('Meetings').getByRole('button', { name: 'Forget' }).click()
  await item('Meetings').waitFor({ state: 'detached' })

  await page().getByRole('button', { name: 'Add a rule' }).click()
  // Typed without choosing a field, so it relies on the button having moved the focus into the new
  // rule.
  await page().keyboard.type('Never begin with “Dear”')
  await page().keyboard.press('Enter')
  await item('Never begin with “Dear”').waitFor()

  await screen.app.process().quit()
  // Closed before the new start, so that the app finds no server from its first request on.
  await screen.app.backend.close()
  await screen.app.startAgain()
  await open()
  await item('Never begin with “Dear”').waitFor()
  await text('Could not be updated just now.').waitFor()
  // A count does not wait, so it comes after the rule has shown that the lists are on screen.
  expect(await item('Meetings').count()).toBe(0)
})

test('an error shows until the next good answer, and a rebuild until it has ended', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 5 })
  const { open, leave, text, learnAnew, page } = brainPage(screen)
  const seen = Promise.withResolvers<void>()
  screen.app.backend.faults.plan(PERSONA, { answer: json({}, 403) })
  // Holds the request after the refused one until the error has been seen. Without this, a quick
  // good answer could remove the error before the test looks for it.
  screen.app.backend.faults.plan(PERSONA, { heldUntil: seen.promise })
  await screen.signIn()
  await open()
  await text('Your account has no access to this.').waitFor()
  seen.resolve()
  // Each visit asks the server, unless it is being asked already.
  await leave()
  await open()
  await text('What you work on').waitFor()

  const held = Promise.withResolvers<void>()
  const answer = json({ persona: { state: 'insufficient_mail' } })
  screen.app.backend.faults.plan(REBUILD, { heldUntil: held.promise, answer })
  const start = async () => {
    await learnAnew().click()
    await page().getByRole('dialog').getByRole('button', { name: 'Learn anew' }).click()
  }
  await start()
  await text('The assistant is reading your mail…').waitFor()
  await leave()
  // The rebuild ends while its screen is not open, so the return has to show the result and not
  // the progress it showed when left.
  held.resolve()
  await open()
  await text('There is not enough mail to learn from yet.').waitFor()
  expect(await text('The assistant is reading your mail…').count()).toBe(0)
})
