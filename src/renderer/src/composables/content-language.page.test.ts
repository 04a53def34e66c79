/*
 * Starts a component while the language cannot be loaded, then reports the network as back and
 * expects the language to be loaded again without a new start.
 */
import { expect, test } from 'vitest'
import { useAgentLanguage } from '#renderer/core/preferences/agent-language.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useContentLanguage } from './content-language.ts'

test('the assistant writes in the chosen language also after a start without a network', async () => {
  let isOffline = true
  const { push } = openPageBridge({
    agentLanguage: {
      // Throws until the flag changes, so the first load fails and a later one gets German.
      get() {
        if (isOffline) throw new Error('offline')
        return { agentLanguage: 'de-DE', source: 'agent_i18n_set' }
      },
    },
    mail: { opsGetNetworkState: () => ({ success: true, data: { state: 'offline' } }) },
    log: { forward: () => ({ success: true, data: true }) },
  })
  let readLanguage = (): string => ''
  let firstLoad = Promise.resolve()
  showComponent({
    setup() {
      readLanguage = useContentLanguage()
      firstLoad = useAgentLanguage().ensureLoaded()
      return () => null
    },
  })
  await firstLoad
  // After the failed load the language of the interface stands in.
  expect(readLanguage()).toBe('en-US')
  isOffline = false
  // The test never loads again itself, so German can only come from the reaction to this event.
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(readLanguage).toBe('de-DE')
})
