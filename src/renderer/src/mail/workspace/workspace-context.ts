// The context that every part of the mail screen gets: the page's state and the services around it.

import { createEventHook } from '@vueuse/core'
import { computed, shallowReactive, shallowRef } from 'vue'
import type { ActionFile, BuiltOn } from '#renderer/core/join-actions.ts'
import { getLogger } from '#renderer/core/logger.ts'
import type { AgentDock } from '#renderer/core/ports/agent-dock.ts'
import type { ShellIntentBus } from '#renderer/core/ports/shell-intents.ts'
import type { ShellHost } from '#renderer/core/shell-host.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import type { Account } from '#shared/types/account.ts'
import type { EmailOpenResponse } from '#shared/types/email.ts'
import type { BulkSelectionSummary, MailListApi } from '../list/list-types.ts'
import { useMail } from '../mail-facade.ts'
import { useEmailStore } from '../store/email/email-store.ts'
import type { AgentAttach } from '../use-agent-attach.ts'
import {
  type ComposerApi,
  createComposerState,
  type OpenDraft,
  type UnsavedDraft,
} from './drafts/draft-session.ts'
import { useOfflineStatus } from './queue/queue-events.ts'

/** Use `WorkspaceContext<typeof createOpenEmail>` in a file that calls the actions of `createOpenEmail`. */
export type WorkspaceContext<Files extends ActionFile = never> = BuiltOn<
  ReturnType<typeof createWorkspaceContext>,
  Files
>

export type SwitchOptions = Readonly<{ preserveComposer?: boolean; keepListSearch?: boolean }>

export type SelectOptions = Readonly<{
  source?: 'row_click' | 'deep_link' | 'keyboard' | 'watcher' | 'unknown'
  /** The message, if it was read already. */
  prefetched?: EmailOpenResponse
  /** The running read of `store.readAhead`, or its answer. */
  readAhead?: Promise<EmailOpenResponse> | EmailOpenResponse | undefined
  /** True to leave the row's conversation closed in the list. */
  keepCollapsed?: boolean
  /** True to leave the list's scroll position. */
  skipReveal?: boolean
  keepUnread?: boolean
  /** True to leave the focus where it is when a draft opens. */
  yieldsFocus?: boolean
}>

export type RevealOptions = Readonly<{
  cancelled?: () => boolean
  /** The folder to show in place of the e-mail's own. Null means the inbox. */
  folderId?: string | null
  preserveComposer?: boolean
  /** True when the view shows that folder already, together with those of other accounts. */
  staysInView?: boolean
}>

export type ReplyRequest = Readonly<{
  emailId: string
  accountId: string
  folderId?: string
  mode: 'reply' | 'replyAll' | 'forward'
}>

/** 1 is down the list, -1 is up. */
export type Direction = 1 | -1

const NO_SELECTION: BulkSelectionSummary = {
  count: 0,
  removableCount: 0,
  anyUnread: false,
  loadedCount: 0,
  allLoadedSelected: false,
  viewLabel: '',
}

/** The shared state. Each field is a shallow ref. State that only one file needs stays in that file. */
const createState = () => ({ ...createComposerState(), bulkSelection: NO_SELECTION })

type ReadingPaneApi = Readonly<{
  isShowingTranslation(): boolean
  openPrintPreview(): void
  findBodyFrame(): HTMLIFrameElement | null
}>

export type WorkspaceHosts = Readonly<{
  shell: ShellHost
  intents: ShellIntentBus
  dock: AgentDock | null
  agentAttach: AgentAttach | null
}>

/** Creates the context. It lives as long as the page, which ends at sign-out, so nothing here has to be cleared. */
export const createWorkspaceContext = (hosts: WorkspaceHosts) => {
  const store = useEmailStore()
  const state = shallowReactive(createState())
  const composerRef = shallowRef<ComposerApi | null>(null)
  const log = getLogger('MailWorkspace')
  const findAccount = (accountId: string | null | undefined): Account | null =>
    store.accounts.find(({ id }) => id === accountId) ?? null
  return {
    ...hosts,
    store,
    mail: useMail(),
    queue: useOfflineStatus(),
    log,
    state,

    /** False while another mode is shown. The page stays mounted then. */
    isShown: computed(() => hosts.shell.activeMode.value === 'mail'),
    /** Shows the mail screen, and closes whatever covers the window. */
    showMail(): void {
      hosts.shell.closeOverlays()
      hosts.shell.activeMode.value = 'mail'
    },
    /** The next four are set while their components are mounted. */
    list: shallowRef<MailListApi | null>(null),
    readingPane: shallowRef<ReadingPaneApi | null>(null),
    composerRef,
    composeToolbar: shallowRef<Readonly<{ openTemplateMenu(): void }> | null>(null),

    findAccount,
    /** The open composer with its session. Null until the composer is mounted. */
    findOpenDraft(): OpenDraft | null {
      const { session, composer: slot } = state
      const composer = composerRef.value
      return session && slot && composer && { session, slot, composer }
    },
    /** Fires when the main process has stored a draft. */
    draftSaved: createEventHook<UnsavedDraft>(),
    /** Whether a view of this account can be shown. False, with a line in the log, for an unknown account. */
    admitAccount(accountId: string | null | undefined): boolean {
      if (!accountId || findAccount(accountId)) return true
      const provider = providerKindFromAccountId(accountId)
      log.warn(`[MailWorkspace] view kept reason:account_not_in_roster provider:${provider}`)
      return false
    },
    /** Returns a function that tells whether the list still shows the same folder with the same filters. */
    fenceList(): () => boolean {
      const before = store.listKey
      return () => store.listKey === before
    },
  }
}
