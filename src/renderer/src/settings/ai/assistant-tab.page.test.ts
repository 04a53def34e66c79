/*
 * Runs the assistant tab against a bridge whose answers the tests control, to check what is shown
 * and stored while a choice of language is pending. Saves are answered by hand, so a second
 * choice, a refusal or a sign-out can be placed exactly between request and answer. The remaining
 * tests cover an outdated load, a changed shortcut and the recovery after a start without network.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { defineComponent, h } from 'vue'
import { useAiShortcuts } from '#renderer/compose/store/ai-shortcuts-store.ts'
import { pressesFor, setUserOverrides } from '#renderer/core/keymap/bindings.ts'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { mapToBindings } from '#renderer/core/keymap/stored-bindings.ts'
import { useAgentLanguage } from '#renderer/core/preferences/agent-language.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { AgentLanguageState } from '#shared/types/session.ts'
import type { KeybindingOverride } from '#shared/types/user-config.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useAgentLanguageChoice } from './agent-language-choice.ts'
import AssistantTab from './assistant-tab.vue'

const choice = page.getByRole('combobox', { name: 'Language of what it writes' })

/** Each `set` waits until the test answers it. */
const showTab = async () => {
  // The languages in the order in which they reach the server, each with the means to answer it
  // later.
  const saves: { language: string; answer: PromiseWithResolvers<AgentLanguageState> }[] = []
  const { push } = openPageBridge({
    agentLanguage: {
      // A language whose source is "default" is not a choice of the user: the tab must show that
      // of the UI, "en-US", and not "fr-FR".
      get: () => ({ agentLanguage: 'fr-FR', source: 'default' }),
      set: language => {
        const answer = Promise.withResolvers<AgentLanguageState>()
        saves.push({ language, answer })
        return answer.promise
      },
    },
    aiShortcuts: { list: () => ({ success: true, data: [] }) },
    tracking: { event: () => ({ success: true, data: true }) },
    log: { forward: () => ({ success: true, data: true }) },
  })
  const stores: ReturnType<typeof useAgentLanguage>[] = []
  showComponent(
    defineComponent(() => {
      // Hands out the store that the tab itself uses, so a test can compare what is stored with
      // what is shown.
      stores.push(useAgentLanguage())
      const language = useAgentLanguageChoice()
      return () => h(AssistantTab, { language })
    }),
  )
  const [store] = stores
  if (!store) throw new Error('No store')
  // The select stays disabled until the language has loaded, and a choice made earlier would find
  // no usable control.
  await expect.element(choice).toBeEnabled()
  return { saves, push, store }
}

test('the assistant writes in the language of the UI until one is chosen, and the last choice wins', async () => {
  const { saves, store } = await showTab()
  await expect.element(choice).toHaveValue('en-US')
  await choice.selectOptions('de-DE')
  await choice.selectOptions('it-IT')
  await expect.element(choice).toHaveValue('it-IT')
  // Only "de-DE" has been sent. "it-IT" waits for that answer but is already shown.
  await expect.poll(() => saves.length).toBe(1)
  saves[0]?.answer.resolve({ agentLanguage: 'de-DE' })
  await expect.poll(() => saves.map(({ language }) => language)).toEqual(['de-DE', 'it-IT'])
  // The answer for "de-DE" is stored, but it must not clear the newer choice from the select.
  await expect.element(choice).toHaveValue('it-IT')
  saves[1]?.answer.reject(new Error('down'))
  // The refused "it-IT" falls back to the last language the server confirmed, not to the "en-US"
  // from the start.
  await expect.element(choice).toHaveValue('de-DE')
  expect(store.contentLanguage('en-US')).toBe('de-DE')
  expect(useAppToast().toasts.value).toMatchObject([
    { text: 'This setting could not be saved. The earlier one stays.' },
  ])
  // The same language can be chosen again, because after the failure it is no longer the one
  // shown.
  await choice.selectOptions('it-IT')
  await expect.poll(() => saves.length).toBe(3)
  saves[2]?.answer.resolve({ agentLanguage: 'it-IT' })
  await expect.poll(() => store.contentLanguage('en-US')).toBe('it-IT')
})

test.for(['onLoggedOut', 'onLoginEndpointChanged'] as const)(
  'a language that is being saved when %s comes does not apply to the next user',
  async event => {
    const { saves, push, store } = await showTab()
    await choice.selectOptions('de-DE')
    // Leaves one save in flight and one in the queue, as the end of the session must stop both.
    await choice.selectOptions('it-IT')
    await expect.poll(() => saves.length).toBe(1)
    if (event === 'onLoggedOut') push('auth', event, { reason: 'user_initiated' })
    else push('auth', event, null as never)
    // Waits for the reset of the store. An answer before it would still count for the old user and
    // be stored.
    await expect.poll(() => store.loaded).toBe(false)
    saves[0]?.answer.resolve({ agentLanguage: 'de-DE' })
    await expect.element(choice).toHaveValue('en-US')
    // The answer for "de-DE" was discarded, and the queued "it-IT" never became a second request.
    expect([store.currentLanguage(), saves.length]).toEqual(['', 1])
  },
)

test('an older answer never replaces a newer choice of language', async () => {
  const { store } = await showTab()
  // Starts a load whose answer would be "fr-FR", and sets "ja-JP" before that answer is awaited.
  const load = store.refresh()
  store.setLanguage('', 'ignored')
  store.setLanguage('ja-JP', 'agent_i18n_set')
  await load
  expect([store.agentLanguage, store.loaded]).toEqual(['ja-JP', true])
})

test('the shortcuts of the assistant can be changed while no message is being written', async () => {
  // The overrides live outside the component, so they would otherwise carry over to later tests.
  onTestFinished(() => setUserOverrides([]))
  const stored: Record<string, KeybindingOverride> = {}
  openPageBridge({
    agentLanguage: { get: () => ({ agentLanguage: 'fr-FR', source: 'default' }) },
    aiShortcuts: { list: () => ({ success: true, data: [] }) },
    keymap: {
      // Plays the part of the main process: it keeps the new keys and applies them as the user's
      // overrides. Without the second step `pressesFor` would still give the old ones.
      setOne(id, combo) {
        stored[id] = combo
        setUserOverrides(mapToBindings(stored))
        return true
      },
    },
  })
  showComponent({
    setup() {
      const language = useAgentLanguageChoice()
      return () => h(AssistantTab, { language })
    },
  })
  await page.getByRole('button', { name: 'Change keys: Write with the assistant' }).click()
  await userEvent.keyboard('j')
  await page.getByRole('button', { name: 'Save' }).click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  // One binding made of one press: the typed "j" is kept as "J".
  expect(pressesFor(CommandId.ComposeAiWrite)).toEqual([['J']])
})

test('language and prompts can be set once the servers answer', async () => {
  // Both handlers read this flag at each call, so a single change brings both back.
  let isOffline = true
  const { push } = openPageBridge({
    agentLanguage: {
      get() {
        if (isOffline) throw new Error('offline')
        return { agentLanguage: 'de-DE', source: 'agent_i18n_set' }
      },
    },
    aiShortcuts: {
      list: () =>
        isOffline ? { success: false, error: { message: 'offline' } } : { success: true, data: [] },
    },
    log: { forward: () => ({ success: true, data: true }) },
  })
  const loads: Promise<void>[] = []
  showComponent({
    setup() {
      const language = useAgentLanguageChoice()
      loads.push(useAgentLanguage().ensureLoaded(), useAiShortcuts().ensureLoaded())
      return () => h(AssistantTab, { language })
    },
  })
  // Neither load may reject, although one handler throws and the other answers with a failure.
  await Promise.all(loads)
  await expect.element(choice).toBeDisabled()
  isOffline = false
  // The news of the network alone must cause both to load again, with no click and no new mount.
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.element(choice).toHaveValue('de-DE')
  await expect.element(page.getByText('No prompts yet')).toBeVisible()
})
