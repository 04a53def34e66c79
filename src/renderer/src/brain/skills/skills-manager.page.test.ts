/*
 * Mounts the skills manager in a real browser page and drives it by mouse, keyboard and scrolling.
 * The bridge behind it is answered by a small server object, which a test can change while the
 * manager is open to make requests fail or lists grow. Tests look at what the user would notice:
 * row names, focus, alerts and what lies in the viewport. Two promises can hold back the mail
 * skills and the catalogue, so that the order in which lists arrive is under the test's control.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import type { NativeAgentSkill } from '#shared/types/agent-home.ts'
import type { EmailSkill, LibrarySkillCard } from '#shared/types/email-brain.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { exampleSkill } from '#tests/support/page/example-skill.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import BrainSkillsManager from './skills-manager.vue'

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
/**
 * The mode buttons have the same names for each skill, so the search is narrowed to the group that
 * carries the skill's name.
 */
const mode = (skill: string, name: string) =>
  page.getByRole('group', { name: `When “${skill}” runs` }).getByRole('button', { name })

/**
 * The slug also shows up as the visible name: 'Trips' gives the button “Add: Trips”.
 */
const recommended = (slug: string): LibrarySkillCard => ({
  ...exampleSkill(slug),
  publisherDorovId: 'p',
  publisherDisplayName: '',
  icon: '',
  installed: false,
})

const ownSkill = (slug: string, label: string): NativeAgentSkill => ({
  slug,
  label,
  labelI18n: null,
  sub: null,
  subI18n: null,
  prompt: null,
  icon: null,
  order: null,
  enabled: true,
  preset: false,
  ownerDorovId: null,
  autoExecute: false,
  schedule: null,
})

/** Shows the manager. The answers are read again for each call, so a test can change them. */
const showManager = ({
  refuses = false,
  heldUntil,
  catalogue = Promise.resolve([]),
}: Readonly<{
  refuses?: boolean
  /**
   * Holds back the mail skills only. The agent's own skills still arrive at once.
   */
  heldUntil?: Promise<void>
  catalogue?: Promise<readonly LibrarySkillCard[]>
}> = {}) => {
  const server = {
    mail: [
      exampleSkill('invoices', { displayName: 'Invoices', autoExecute: true }),
      exampleSkill('travel', { displayName: 'Travel' }),
    ] as readonly EmailSkill[],
    own: [ownSkill('report', 'Weekly report')] as readonly NativeAgentSkill[],
    refuses,
  }
  // The code is what leads to the “You are offline” text that the schedule test expects.
  const refusal = { success: false, error: { message: 'No', code: 'EOFFLINE' } } as const
  const answer = <Data>(data: Data): IpcResult<Data> => (server.refuses ? refusal : { success: true, data })
  // Collects the requests to change the automatic run, including those that are then refused.
  const heard: unknown[] = []
  openPageBridge({
    emailBrain: {
      async getSkills() {
        // The list and the refusal are read after this wait, so the answer shows the server as it
        // is on release, not as it was when asked.
        await heldUntil
        return answer(server.mail)
      },
      getLibrarySkills: async () => answer(await catalogue),
      installLibrarySkill({ slug }) {
        server.mail = [...server.mail, exampleSkill(slug)]
        return answer(true)
      },
      uninstallSkill: ({ slug }) => {
        // A refused removal must leave the list as it is, or a later read would drop the row that
        // the test expects back.
        if (!server.refuses) server.mail = server.mail.filter(skill => skill.slug !== slug)
        return answer(true)
      },
      setSkillAutoExecute: change => {
        heard.push(change)
        return answer('ready')
      },
      // Refuses even when the rest of the server accepts, so saving a schedule fails in each test
      // that tries it.
      setSkillSchedule: () => refusal,
      deleteSkillSchedule: () => answer(true),
    },
    nativeAgent: { homeSkills: () => answer(server.own), homeLibrarySkills: () => answer([]) },
    mail: { listAccounts: () => answer([]) },
    userCenter: { getInfo: () => ({ isDogfood: true }) as UserCenterInfo },
    config: { getDogfoodPrefs: () => ({}) },
    tracking: { event: recordCalls().answer },
    log: { forward: recordCalls().answer },
  })
  // Gives tests the mounted instance, through which they call revealSkill and read isDirty.
  const manager = ref<InstanceType<typeof BrainSkillsManager>>()
  showComponent({ render: () => h(BrainSkillsManager, { ref: manager }) })
  return { server, heard, manager }
}

/**
 * Reads the names in page order, and only of rows that are drawn at the moment.
 */
const rowNames = () =>
  [...document.querySelectorAll('[data-row-key] b')].map(({ textContent }) => textContent?.trim())

test('a list that cannot be read is never shown as an empty one', async () => {
  const { server } = showManager({ refuses: true })
  const alert = page.getByRole('alert')
  await expect.element(alert).toMatchTextContent(/could not be loaded/)
  // Has to change before the click, because the retry asks this same server.
  server.refuses = false
  await button('Try again').click()
  // Two mail skills and one of the agent's own.
  await expect.poll(rowNames).toHaveLength(3)
  await expect.element(alert).not.toBeInTheDocument()
})

test('a skill can be removed by keyboard after a confirmation, and returns when the server refuses', async () => {
  const { server } = showManager()
  await expect.poll(rowNames).toEqual(['Invoices', 'Travel', 'Weekly report'])
  await button('Remove “Invoices”').click()
  await expect.element(button('Cancel')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(button('Remove “Invoices”')).toHaveFocus()
  // Focus is back on the remove button, so Enter opens the confirmation again, Tab moves from
  // Cancel to the confirming button and the second Enter presses it.
  await userEvent.keyboard('{Enter}{Tab}{Enter}')
  await expect.poll(rowNames).toEqual(['Travel', 'Weekly report'])
  // Focus has moved on to the next row. The key presses below start from there without another
  // click.
  await expect.element(button('Remove “Travel”')).toHaveFocus()

  server.refuses = true
  await userEvent.keyboard('{Enter}{Tab}{Enter}')
  await expect.element(page.getByRole('alert')).toMatchTextContent(/did not work/)
  // Checked without polling: once the alert is visible, the row has to be back already.
  expect(rowNames()).toEqual(['Travel', 'Weekly report'])
})

test('recommended skills can be added one after the other by keyboard', async () => {
  showManager({ catalogue: Promise.resolve(['Digest', 'Trips', 'Questions'].map(recommended)) })
  await expect.element(button('Add: Trips')).toBeVisible()
  // Focuses without clicking, since a click would already add the skill.
  button('Add: Trips').element().focus()
  // Trips is second of three, so focus goes on to Questions and then, with nothing after that,
  // back to Digest.
  for (const next of ['Add: Questions', 'Add: Digest']) {
    await userEvent.keyboard('{Enter}')
    await expect.element(button(next)).toHaveFocus()
  }
  await userEvent.keyboard('{Enter}')
  await expect.element(button('Add: Digest')).not.toBeInTheDocument()
  // With the last card gone, focus must still rest on some element, or a keyboard user would lose
  // their place.
  expect(document.activeElement).not.toBe(document.body)
})

test('an unsaved schedule is only dropped when the user agrees', async () => {
  const { heard, manager } = showManager()
  await mode('Travel', 'By schedule').click()
  await expect.element(page.getByRole('group', { name: 'Schedule' })).toBeVisible()
  await mode('Invoices', 'On request').click()
  await expect.element(button('Keep editing')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  // Opening the editor is enough to count as unsaved. Escape kept it open, and no request was sent
  // for Invoices.
  expect([manager.value?.isDirty, heard]).toEqual([true, []])

  await mode('Invoices', 'On request').click()
  await button('Discard').click()
  await expect.element(mode('Invoices', 'On request')).toHaveAttribute('aria-pressed', 'true')
  // Invoices starts with autoExecute true, so running on request sends exactly one change to
  // false.
  expect(heard).toEqual([{ slug: 'invoices', autoExecute: false }])
  expect(manager.value?.isDirty).toBe(false)
})

test('the reason why a schedule was not saved is visible, even if its editor ends at the edge of the window', async () => {
  showManager()
  // So low a window that the opened editor can reach its lower edge.
  await page.viewport(600, 250)
  await mode('Travel', 'By schedule').click()
  await expect.element(button('Save')).toBeInViewport()
  await button('Save').click()
  // A ratio of 1 asks for the whole alert to be visible, not just a strip of it.
  await expect.element(page.getByRole('alert')).toBeInViewport({ ratio: 1 })
  await expect.element(page.getByRole('alert')).toMatchTextContent(/You are offline/)
})

test('a requested skill is scrolled into view once its list has loaded, and for an unknown one the top of the list', async () => {
  const skills = Promise.withResolvers<void>()
  const catalogue = Promise.withResolvers<readonly LibrarySkillCard[]>()
  const { manager } = showManager({ heldUntil: skills.promise, catalogue: catalogue.promise })
  await page.viewport(600, 200)
  // Not awaited, because the mail skills are still held back and the test itself has to release
  // them.
  void manager.value?.revealSkill('email:travel')
  await expect.poll(rowNames).toEqual(['Weekly report'])
  // More frames than the manager waits for a row of a finished list.
  for (let frame = 0; frame < 30; frame++) await new Promise(requestAnimationFrame)
  skills.resolve()
  await expect.poll(() => document.querySelector('.is-revealed')?.textContent).toMatch('Travel')
  // Rows that load above it now push it away.
  catalogue.resolve(Array.from({ length: 20 }, (_, index) => recommended(`card-${index}`)))
  await expect.element(page.getByRole('heading', { name: 'Recommended' })).toBeInTheDocument()
  // Leaves time for the new cards to push the row away and for the manager to bring it back.
  for (let frame = 0; frame < 60; frame++) await new Promise(requestAnimationFrame)
  await expect.element(page.getByText('Travel', { exact: true })).toBeInViewport()
  // No row has this key, so the call has to settle and show the top of the list instead.
  await manager.value?.revealSkill('email:gone')
  await expect.element(page.getByRole('heading', { name: 'Skills and automations' })).toBeInViewport()
})

test('only skills near the view are drawn, and any other one can still be found', async () => {
  const { server, manager } = showManager()
  const dialog = page
    .getByRole('heading', { name: 'Skills and automations' })
    .element()
    .closest('[data-v-app]')
  dialog?.setAttribute('data-scroller', '')
  // A fixed height makes the list overflow, so most rows lie outside the visible part.
  dialog?.setAttribute('style', 'block-size: 400px; overflow: auto;')
  // Nothing has been awaited since the manager was shown, so even its first answer, which is read
  // after an await, contains these 300 skills.
  server.mail = Array.from({ length: 300 }, (_, index) => exampleSkill(`skill-${index}`))
  await expect.element(page.getByText('skill-19', { exact: true })).toBeInTheDocument()
  // There are 301 skills with the agent's own one, so fewer than 100 names proves that the rest
  // are not drawn.
  expect(rowNames().length).toBeLessThan(100)
  page.getByText('skill-19', { exact: true }).element().scrollIntoView()
  await expect.element(page.getByText('skill-39', { exact: true })).toBeInTheDocument()
  // This row is far below the drawn ones, so it cannot be found by searching the page alone.
  await manager.value?.revealSkill('email:skill-299')
  await expect.element(page.getByText('skill-299', { exact: true })).toBeInViewport()
})
