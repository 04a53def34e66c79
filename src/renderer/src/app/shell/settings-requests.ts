// Holds the settings dialog for the signed-in window. Everybody else opens it with `requestSettings`.

import {
  type Component,
  computed,
  defineAsyncComponent,
  nextTick,
  onScopeDispose,
  ref,
  shallowRef,
  watch,
} from 'vue'
import { registerDismiss } from '#renderer/core/dismiss-command.ts'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { useCommands } from '#renderer/core/keymap/commands.ts'
import { useKeymapContext } from '#renderer/core/keymap/contexts.ts'
import {
  requestSettings,
  requestWorkspace,
  type SettingsRequest,
  type SettingsTab,
  useSettingsNavigation,
} from '#renderer/core/shell-requests.ts'
import { mailProviderForAccount } from '#renderer/mail/account-rules.ts'
import { useImapAgentCardStore } from '../../agent/imap-agent-card.ts'
import { loadScreen } from './screens.ts'

/** What the open dialog exposes. */
type OpenDialog = Readonly<{ isRemovingAccount: boolean; hasBusyDialog: boolean }>

export const useSettingsDialog = (load: () => Promise<Readonly<{ default: Component }>>) => {
  const dialog = defineAsyncComponent(() => loadScreen(load))
  const isOpen = ref(false)
  const activeTab = ref<SettingsTab>('accounts')
  const onOpen = shallowRef(toOpeningInputs())
  let openDialog: OpenDialog | null = null

  const { request } = useSettingsNavigation()
  watch(request, async asked => {
    if (!asked) return
    // The open dialog reacts only to changes, and the same thing can be requested twice.
    onOpen.value = toOpeningInputs()
    await nextTick()
    if (request.value !== asked) return
    activeTab.value = asked.tab
    onOpen.value = toOpeningInputs(asked)
    isOpen.value = true
  })

  const cards = useImapAgentCardStore()
  watch(
    () => cards.openNonce,
    () => cards.openTarget && requestSettings('accounts', { imapAgentCard: cards.openTarget }),
  )

  /** Closes the dialog, unless an account is just being removed or a form is being saved. */
  const close = (): void => {
    if (openDialog?.isRemovingAccount || openDialog?.hasBusyDialog) return
    isOpen.value = false
    onOpen.value = toOpeningInputs()
  }

  /** Opens the conversation in which the agent helps with an account that could not be connected. */
  const openAgentChat = async (projectId: string): Promise<void> => {
    close()
    const { useNativeAgentShellStore } = await import('../../agent/agent-shell-store.ts')
    useNativeAgentShellStore().openProject(projectId)
    requestWorkspace('catch')
  }

  /** Opens the dialog on the page where the user last was. */
  const open = (): void => requestSettings(activeTab.value)

  useKeymapContext('settings.open', isOpen)
  // Once it is loaded, the dialog registers its own step for Escape.
  onScopeDispose(registerDismiss('settings', close))
  useCommands(() => [
    { id: CommandId.AppOpenSettings, category: 'global', titleKey: 'nav.settings', run: open },
  ])

  const inputs = computed(() => ({
    open: isOpen.value,
    activeTab: activeTab.value,
    'onUpdate:activeTab': (tab: SettingsTab) => {
      activeTab.value = tab
    },
    ...onOpen.value,
    onClose: close,
    onImapAgentChat: openAgentChat,
  }))

  return {
    dialog,
    inputs,
    isOpen,
    activeTab,
    open,
    close,
    setOpenDialog(shown: unknown): void {
      openDialog = shown as OpenDialog | null
    },
  }
}

/** Returns the props of the dialog for a request. All are set each time, so that none is left of the request before. */
const toOpeningInputs = (asked?: SettingsRequest) => {
  const { addMailbox } = asked ?? {}
  const addProvider = addMailbox ? mailProviderForAccount({ platform: addMailbox.mailProvider ?? '' }) : null
  return {
    reconnectAccount: asked?.reconnectAccount ?? null,
    addProviderOnOpen: addProvider,
    // A provider without a sign-in in the browser is reached over IMAP.
    openImapSmtpOnOpen: addMailbox !== undefined && addProvider === null,
    focusOnOpen: asked?.focus ? { target: asked.focus } : null,
    openImapSmtpProfileOnOpen: asked?.imapTarget ?? null,
    imapAgentCardOnOpen: asked?.imapAgentCard ?? null,
  }
}
