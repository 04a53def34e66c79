/*
 * Runs the settings dialog in a browser against a fake bridge and checks when it asks before
 * unsaved work is lost. Both tests hold back an answer of the bridge with a promise, so that the
 * user can act while a request is still open. The question is recognised by its “Keep editing”
 * button: clicking that button waits until the question appears and also answers it.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { exampleSkill } from '#tests/support/page/example-skill.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import AgentSettingsModal from './agent-settings-modal.vue'

const success = <Data>(data: Data) => ({ success: true, data }) as const
const button = (name: string) => page.getByRole('button', { name, exact: true })

test('opening a rule replaces an unsaved schedule only if the user agrees', async () => {
  const fields = { displayName: 'Travel', triggerSummary: 'bookings', autoExecute: true }
  const travel = exampleSkill('travel', fields)
  // Holds back the text of the skill, so that the schedule can be changed after the click on the
  // edit button but before the conversation could open. A check made only at the time of the click
  // would miss that change.
  const firstRead = Promise.withResolvers<void>()
  openPageBridge({
    emailBrain: { getSkills: () => success([travel]), getLibrarySkills: () => success([]) },
    nativeAgent: {
      homeSkills: () => success([]),
      homeLibrarySkills: () => success([]),
      async homeSkillBody() {
        await firstRead.promise
        return success('Note it in the calendar.')
      },
    },
    mail: { listAccounts: () => success([]) },
    userCenter: { getInfo: () => ({ isDogfood: true }) as UserCenterInfo },
    config: { getDogfoodPrefs: () => ({ 'vedovud-email-automations-enabled': true }) },
    tracking: { event: recordCalls().answer },
    log: { forward: recordCalls().answer },
  })
  showComponent(AgentSettingsModal, { mode: 'skills' })
  const edit = button('Change “Travel” in a conversation')
  const time = page.getByLabelText('Time', { exact: true })
  const shell = useNativeAgentShellStore()

  await edit.click()
  await button('By schedule').click()
  await time.fill('07:05')
  firstRead.resolve()
  await button('Keep editing').click()
  // The time typed as 07:05 is still there, shown in the 12-hour form, and the view has not moved
  // to the chat.
  await expect.element(time).toHaveValue('7:05 AM')
  expect(shell.view).toBe('home')

  // The text is no longer held back, so this second attempt reaches the question by itself. This
  // time the schedule is given up and the chat opens.
  await edit.click()
  await button('Discard').click()
  await expect.poll(() => shell.view).toBe('chat')
})

test('closing the categories during a save asks for confirmation only if the save fails', async () => {
  const category = { id: 'c1', name: 'Bills', description: '', collapseView: false }
  // `saveCategories` reads this variable when it is called, so a new promise has to be in place
  // before each click on Save. A promise that is already resolved would end the save at once.
  let answer = Promise.withResolvers<boolean>()
  openPageBridge({
    emailBrain: {
      getCategories: () => success({ categories: [category], isDefault: false, defaultCategories: [] }),
      getSkills: () => success([]),
      async saveCategories({ categories }) {
        const isStored = await answer.promise
        return isStored ? success(categories) : { success: false, error: { message: 'full' } }
      },
    },
    nativeAgent: {
      homeSkills: () => success([]),
      homeLibrarySkills: () => success([]),
      homeSortSettingsGet: () => success({ autoSortEnabled: true, triageDisabledAccounts: [] }),
    },
    mail: { listAccounts: () => success([]) },
    log: { forward: recordCalls().answer },
  })
  const closed = recordCalls()
  showComponent(AgentSettingsModal, { mode: 'categories', onClose: closed.answer })
  const question = button('Keep editing')
  const name = page.getByRole('textbox', { name: 'Name' }).first()
  const saveAndClose = async (text: string, isStored: boolean) => {
    answer = Promise.withResolvers()
    await name.fill(text)
    await button('Save').click()
    await button('Close').click()
    // While the save is open, it is not yet known whether anything would be lost, so closing must
    // not ask. Only the answer given afterwards decides.
    await expect.element(question).not.toBeInTheDocument()
    answer.resolve(isStored)
  }
  await saveAndClose('Invoices', false)
  await question.click()
  // The failed save leaves “Invoices” unsaved, so the question came up, and “Keep editing” kept
  // the dialog from reporting a close.
  expect(closed.calls).toEqual([])
  await saveAndClose('Receipts', true)
  await expect.poll(() => closed.calls).toHaveLength(1)

  // Changing the name and then restoring the saved one leaves nothing to save, so closing needs no
  // question. The dialog is still there because `onClose` is only recorded here.
  await name.fill('Bill')
  await name.fill('Receipts')
  await button('Close').click()
  await expect.poll(() => closed.calls).toHaveLength(2)

  // A category that is only described so far is not stored by any save.
  await button('Add a category').click()
  await page.getByRole('textbox', { name: 'What belongs in the new category?' }).fill('Bills for the boat')
  await button('Close').click()
  await question.click()
  expect(closed.calls).toHaveLength(2)
})
