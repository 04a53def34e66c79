// What every section of the mail screen gets: the page's state and its neighbours.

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

/** `WorkspaceContext<typeof createOpenEmail>` is for a section that builds on that one, and calls its actions. */
export type WorkspaceContext<Files extends ActionFile = never> = BuiltOn<
  ReturnType<typeof createWorkspaceContext>,
  Files
>

export type SwitchOptions = Readonly<{ preserveComposer?: boolean; keepListSearch?: boolean }>

export type SelectOptions = Readonly<{
  source?: 'row_click' | 'deep_link' | 'keyboard' | 'watcher' | 'unknown'
  /** Spares the reading pane its own read. */
  prefetched?: EmailOpenResponse
  /** Of `store.readAhead`: that read is under way, or this is its answer. */
  readAhead?: Promise<EmailOpenResponse> | EmailOpenResponse | undefined
  /** The row's conversation stays closed in the list. */
  keepCollapsed?: boolean
  /** The list does not scroll to the row. */
  skipReveal?: boolean
  keepUnread?: boolean
  /** A draft that opens leaves the focus to whatever else has it. */
  yieldsFocus?: boolean
}>

export type RevealOptions = Readonly<{
  cancelled?: () => boolean
  /** In place of the e-mail's own folder. Null is the inbox. */
  folderId?: string | null
  preserveComposer?: boolean
  /** The view shows that folder already, together with those of other accounts. */
  staysInView?: boolean
}>

export type ReplyRequest = Readonly<{
  emailId: string
  accountId: string
  folderId?: string
  mode: 'reply' | 'replyAll' | 'forward'
}>

/** Down the list, or up. */
export type Direction = 1 | -1

const NO_SELECTION: BulkSelectionSummary = {
  count: 0,
  removableCount: 0,
  anyUnread: false,
  loadedCount: 0,
  allLoadedSelected: false,
  viewLabel: '',
}

/** Each field is a shallow ref. What one section alone needs stays in that section. */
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

/** Lives as long as the page, which ends at sign-out: nothing here has to be emptied. */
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

    /** The page stays mounted while another mode shows. */
    isShown: computed(() => hosts.shell.activeMode.value === 'mail'),
    /** Also from below whatever is open over the window. */
    showMail(): void {
      hosts.shell.closeOverlays()
      hosts.shell.activeMode.value = 'mail'
    },
    /** The columns fill these while they are mounted. */
    list: shallowRef<MailListApi | null>(null),
    readingPane: shallowRef<ReadingPaneApi | null>(null),
    composerRef,
    composeToolbar: shallowRef<Readonly<{ openTemplateMenu(): void }> | null>(null),

    findAccount,
    /** Null until the composer is mounted. */
    findOpenDraft(): OpenDraft | null {
      const { session, composer: slot } = state
      const composer = composerRef.value
      return session && slot && composer && { session, slot, composer }
    },
    /** The main process has taken the text. */
    draftSaved: createEventHook<UnsavedDraft>(),
    /** False, with a line in the log, for an account that the roster lacks. */
    admitAccount(accountId: string | null | undefined): boolean {
      if (!accountId || findAccount(accountId)) return true
      const provider = providerKindFromAccountId(accountId)
      log.warn(`[MailWorkspace] view kept reason:account_not_in_roster provider:${provider}`)
      return false
    },
    /** Returns whether the list still shows the same folder with the same filters. */
    fenceList(): () => boolean {
      const before = store.listKey
      return () => store.listKey === before
    },
  }
}
