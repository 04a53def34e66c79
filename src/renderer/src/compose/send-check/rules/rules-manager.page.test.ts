/*
 * Drives the dialog for the rules by mouse and keyboard against a bridge that takes the server's
 * place. The helper showManager opens it with a chosen number of own rules, waits until it can be
 * used and hands back a list of what was saved. The bridge answers a successful save with the
 * stored rules and not with those it was given, so tests judge a save by that list and by whether
 * the dialog closes.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import { MAX_SEND_CHECK_CUSTOM_RULES } from '#shared/send-check/constants.ts'
import { parseSendCheckRuleCatalog, type SendCheckRuleSettings } from '#shared/send-check/rules.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { catalog, customRule, question } from '#tests/support/send-check/example-records.ts'
import SendCheckRulesManager from './rules-manager.vue'

const manager = page.getByRole('dialog', { name: 'Rules of the check' })
const button = (name: string | RegExp) => manager.getByRole('button', { name, exact: true })
const uses = (title: string) => manager.getByRole('checkbox', { name: `Use the rule “${title}”` })

/** The stored rules, with this number of the user's own. */
const storedRules = (customCount: number) => {
  const customRules = Array.from({ length: customCount }, (_, index) => ({
    ...customRule,
    id: `own-${index}`,
    title: `Own ${index}`,
  }))
  // Custom rules of the example catalogue are left out, so customCount alone decides how many
  // there are.
  const rules = [
    ...catalog.rules.filter(({ builtin }) => builtin),
    ...customRules.map(rule => ({ ...rule, builtin: false })),
  ]
  return parseSendCheckRuleCatalog({ ...catalog, overrides: {}, customRules, rules })
}

const showManager = async (customCount = 1, waitForServer = async () => {}) => {
  const saved: SendCheckRuleSettings[] = []
  const bridge = openPageBridge({
    sendCheck: {
      getRules: () => ({ success: true, data: storedRules(customCount) }),
      async saveRules(settings) {
        // Recorded before the wait, so a save that fails later is in the list too.
        saved.push(settings)
        await waitForServer()
        return { success: true, data: storedRules(customCount) }
      },
    },
    tracking: { event: () => ({ success: true, data: true }) },
  })
  const isShown = ref(true)
  const onClose = () => {
    isShown.value = false
  }
  showComponent({ setup: () => () => isShown.value && h(SendCheckRulesManager, { onClose }) })
  await expect.element(button('Close')).toHaveFocus()
  // Save becomes usable once the rules are there, so no test acts on a dialog that is still
  // loading.
  await expect.element(button('Save')).toBeEnabled()
  return { ...bridge, saved }
}

test('rules that could not be loaded without a network are there once it is back', async () => {
  let isOut = true
  const { push } = openPageBridge({
    sendCheck: {
      getRules: () =>
        isOut
          ? { success: false, error: { message: 'Network offline' } }
          : { success: true, data: storedRules(1) },
    },
  })
  showComponent(SendCheckRulesManager)
  await expect.element(manager.getByRole('alert')).toBeVisible()
  isOut = false
  // Only this message about the network sets off the second load; the test presses nothing.
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.element(button('Save')).toBeEnabled()
})

test('a rule is written and saved by keyboard, and only once nothing is missing', async () => {
  const { saved } = await showManager()
  await button('Add rule').click()
  const name = manager.getByRole('textbox', { name: 'Name' })
  await expect.element(name).toHaveFocus()
  // The name of the new rule is selected.
  await userEvent.keyboard('{Delete}')
  await expect.element(manager.getByText('Something is missing in “New rule”.')).toBeVisible()
  for (const needsRules of ['Save', 'Try on sent mail'])
    await expect.element(button(needsRules)).toBeDisabled()
  // Enter in the name field must not send the rules: the list stays empty until the button itself
  // is used.
  await userEvent.keyboard('Prices{Enter}')
  await expect.element(uses('Prices')).toBeChecked()
  expect(saved).toEqual([])

  button('Save').element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(manager).not.toBeInTheDocument()
  // The rule that was there is sent along with the new one, since a save carries the whole list of
  // own rules.
  expect(saved).toMatchObject([
    { overrides: {}, customRules: [{ id: 'own-0' }, { title: 'Prices', enabled: true }] },
  ])
})

test('the original of a built-in rule comes back with its switch, and all rules can be off', async () => {
  const { saved } = await showManager(0)
  const title = 'Is a file missing?'
  await button(`Edit: ${title}`).click()
  const words = manager.getByRole('textbox', { name: 'Question about the message' })
  await words.fill('Other words')
  // The switch is turned off as well, so that the restore has two changes to undo.
  await uses(title).click()
  await button('Restore the original').click()
  await expect.element(words).toHaveValue(question.instructions)
  await expect.element(uses(title)).toBeChecked()

  for (const box of manager.getByRole('checkbox').elements()) (box as HTMLElement).click()
  await expect.element(manager.getByText('All rules are off. Nothing will be found.')).toBeVisible()
  await button('Save').click()
  await expect.element(manager).not.toBeInTheDocument()
  const overrides = Object.values(saved[0]?.overrides ?? {})
  // Each built-in rule has one override. The example catalogue also holds one custom rule, which
  // storedRules(0) leaves out, hence one less.
  expect(overrides).toHaveLength(catalog.rules.length - 1)
  // The set folds equal texts into one, so all overrides must be the same. The null question shows
  // that the restored rule no longer carries the words typed above.
  expect(new Set(overrides.map(override => JSON.stringify(override)))).toEqual(
    new Set(['{"enabled":false,"question":null}']),
  )
})

test('no more rules can be added than the server takes, until one is removed', async () => {
  await showManager(MAX_SEND_CHECK_CUSTOM_RULES)
  await expect.element(button('Add rule')).toBeDisabled()
  // The texts of the last rule would open below the end of the list.
  button('Add rule').element().scrollIntoView({ block: 'end' })
  // Own rules are numbered from 0, so the last one has the maximum less one.
  await button(`Edit: Own ${MAX_SEND_CHECK_CUSTOM_RULES - 1}`).click()
  const words = manager.getByRole('textbox', { name: 'Question about the message' })
  await expect.element(words).toBeInViewport({ ratio: 1 })
  await button('Remove rule').click()
  await expect.element(uses(`Own ${MAX_SEND_CHECK_CUSTOM_RULES - 1}`)).not.toBeInTheDocument()
  // The removed rule takes its own buttons with it, so the focus needs a new place. Add rule can
  // take it because the list is below the limit again.
  await expect.element(button('Add rule')).toHaveFocus()
})

test('Escape drops what has not been saved', async () => {
  const { saved } = await showManager()
  await button('Add rule').click()
  await userEvent.keyboard('{Escape}')
  await expect.element(manager).not.toBeInTheDocument()
  expect(saved).toEqual([])
})

test('changed rules stay until they are saved, also when Escape comes before the answer', async () => {
  // Stays pending until the test rejects it, so Escape surely comes while the save is under way.
  const answer = Promise.withResolvers<never>()
  await showManager(1, () => answer.promise)
  await button('Add rule').click()
  await button('Save').click()
  await userEvent.keyboard('{Escape}')
  answer.reject(new Error('offline'))
  await expect.element(manager.getByRole('alert')).toBeVisible()
  await expect.element(uses('New rule')).toBeVisible()
})

test('one Escape closes one layer, and a sign-out all of them', async () => {
  const { push } = await showManager()
  const simulation = page.getByRole('dialog', { name: 'Try on sent mail' })
  await button('Try on sent mail').click()
  await expect.element(simulation).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(simulation).not.toBeInTheDocument()
  await expect.element(button('Try on sent mail')).toHaveFocus()
  await button('Try on sent mail').click()
  // Both dialogs are open at this point. The locator below searches the whole page, so neither of
  // them may be left.
  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
})
