// What the signed-in window offers to the agent: columns beside mail and calendar, and what the user sees of their
// mail.

import { defineAsyncComponent, h, provide, type Ref } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { AGENT_ATTACH_KEY } from '#renderer/core/ports/agent-attach-port.ts'
import { AGENT_DOCK_KEY } from '#renderer/core/ports/agent-dock.ts'
import type { ShellMode } from '#renderer/core/shell-host.ts'
import { requestWorkspace } from '#renderer/core/shell-requests.ts'
import { createAgentDock } from '../../agent/agent-dock.ts'
import { type ObservedMailView, useAgentClientContext } from '../../agent/context/ui-observations.ts'
import { useSearchStore } from '../../mail/search/search-store.ts'
import type { useEmailStore } from '../../mail/store/email/email-store.ts'

/**
 * With a delay of 0 the empty pane is drawn at once while the panel's code loads. Vue would
 * otherwise show nothing for the first moments.
 */
const AgentDockPanel = defineAsyncComponent({
  loader: () => import('../../agent/agent-dock-panel.vue'),
  loadingComponent: { render: () => h('section', { class: 'pane' }) },
  delay: 0,
})

/**
 * Has to run synchronously in a component's setup, because `provide` works only there.
 */
export const useAgentSurroundings = (
  activeMode: Readonly<Ref<ShellMode>>,
  emailStore: ReturnType<typeof useEmailStore>,
): void => {
  provide(AGENT_DOCK_KEY, createAgentDock(AgentDockPanel))
  // The agent's screen reads it from its store, also when it opens for the first time.
  provide(AGENT_ATTACH_KEY, attachment => {
    // The switch is requested without waiting for the store's code, so a slow load does not hold
    // up the change of screen.
    requestWorkspace('catch')
    void import('../../agent/agent-shell-store.ts').then(({ useNativeAgentShellStore }) =>
      useNativeAgentShellStore().requestAttach(attachment),
    )
  })

  const searchStore = useSearchStore()
  // Reads both stores when it is called, so its result is the state of that moment and not that of
  // the setup.
  const describeMail = (): ObservedMailView => {
    const { accounts, activeAccountId, activeFolderKey, activeFolderId } = emailStore
    const { selectedEmailId, selectedThreadId, detail } = emailStore
    const { overlayOpen, query, filters, accountIds } = searchStore
    // A closed search counts as none: a query that is still in the store is then left out.
    const search = overlayOpen ? { query, filters, accountIds } : null
    const folder = { activeAccountId, activeFolderKey, activeFolderId }
    return { accounts, ...folder, selectedEmailId, selectedThreadId, detail, search }
  }
  useAgentClientContext(() => activeMode.value, describeMail, i18n.global.t)
}
