// The pages of the settings dialog in their order. A new one is an entry here; the dialog itself stays as it is.

import { type Component, defineAsyncComponent } from 'vue'
import { useMailTemplatesFeature } from '#renderer/compose/store/mail-templates-store.ts'
import type { IconName } from '#renderer/core/icons.ts'
import { useInternalUser } from '#renderer/core/internal-user.ts'
import type { ImapAwarenessTarget, SettingsTab } from '#renderer/core/shell-requests.ts'
import AccountsTab from './accounts/accounts-tab.vue'
import AddMailbox from './accounts/add-mailbox.vue'
import type { ConnectedAccounts } from './accounts/connected-accounts.ts'
import type { AgentLanguageChoice } from './ai/agent-language-choice.ts'
import type { FocusRequest } from './focus-on-open.ts'
import type { LocalCache } from './general/local-cache.ts'
import type { OwnIdentity } from './own-identity.ts'

/** The state that the dialog keeps for its pages, which are mounted each time they show. */
export type SettingsDialogState = Readonly<{
  mailboxes: ConnectedAccounts
  identity: OwnIdentity
  cache: LocalCache
  language: AgentLanguageChoice
  awarenessTarget: ImapAwarenessTarget | null
  /** The setting that gets the focus. Each request is a new object. */
  focusOnOpen: FocusRequest | null
}>

type Inputs = (dialog: SettingsDialogState) => Readonly<Record<string, unknown>>

type SettingsPage = Readonly<{
  icon: IconName
  titleKey: string
  /** The page's component. Load it with `defineAsyncComponent`, unless everybody needs it at once. */
  pane: Component
  paneInputs?: Inputs
  /** A component beside the title. */
  action?: Component
  actionInputs?: Inputs
  /** Reactive. Without it the page is always offered. */
  isOffered?: () => boolean
}>

export const SETTINGS_PAGES: Readonly<Partial<Record<SettingsTab, SettingsPage>>> = {
  accounts: {
    icon: 'at',
    titleKey: 'settings.tab.accounts',
    pane: AccountsTab,
    paneInputs: ({ mailboxes, identity, awarenessTarget }) => ({ mailboxes, identity, awarenessTarget }),
    action: AddMailbox,
    actionInputs: ({ mailboxes: { signIn, wizard } }) => ({
      onPick: (provider: 'google' | 'outlook' | 'imap') =>
        provider === 'imap' ? wizard.openImapSmtpForm() : signIn.pickProvider(provider),
    }),
  },
  general: {
    icon: 'sliders',
    titleKey: 'settings.tab.general',
    pane: defineAsyncComponent(() => import('./general/general-tab.vue')),
    paneInputs: ({ cache, focusOnOpen }) => ({ cache, focusOnOpen }),
  },
  notifications: {
    icon: 'bell',
    titleKey: 'settings.tab.notifications',
    pane: defineAsyncComponent(() => import('./notifications/notifications-tab.vue')),
    paneInputs: ({ mailboxes }) => ({ disabled: mailboxes.removal.removeBusy.value }),
  },
  signatures: {
    icon: 'signature',
    titleKey: 'settings.tab.signatures',
    pane: defineAsyncComponent(() => import('./signatures/signatures-tab.vue')),
    paneInputs: ({ mailboxes }) => ({ accounts: mailboxes.list.accounts.value }),
  },
  templates: {
    icon: 'template',
    titleKey: 'settings.tab.templates',
    pane: defineAsyncComponent(() => import('./templates/templates-tab.vue')),
    isOffered: () => useMailTemplatesFeature().templatesEnabled.value,
  },
  ai: {
    icon: 'sparkles',
    titleKey: 'settings.tab.ai',
    pane: defineAsyncComponent(() => import('./ai/assistant-tab.vue')),
    paneInputs: ({ language }) => ({ language }),
  },
  calendar: {
    icon: 'calendar',
    titleKey: 'settings.tab.calendar',
    pane: defineAsyncComponent(() => import('./calendar/calendar-tab.vue')),
  },
  shortcuts: {
    icon: 'keyboard',
    titleKey: 'settings.tab.shortcuts',
    pane: defineAsyncComponent(() => import('./shortcuts/shortcuts-tab.vue')),
  },
  internal: {
    icon: 'flask',
    titleKey: 'settings.tab.internal',
    pane: defineAsyncComponent(() => import('./general/internal-tab.vue')),
    isOffered: () => useInternalUser().isDogfood,
  },
}
