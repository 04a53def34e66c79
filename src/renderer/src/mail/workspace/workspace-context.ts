// What every section of the mail screen gets: the page's state, its neighbours, and the operations of the other
// sections. Sections call each other in circles (opening a mail switches the view, a switch reopens a mail), so they go
// through `context.actions` and import no neighbour.

import { type ComputedRef, computed, shallowReactive, shallowRef } from 'vue'
import { getLogger } from '#renderer/core/logger.ts'
import type { AgentDock, AgentEmailRef } from '#renderer/core/ports/agent-dock.ts'
import type { ShellIntentBus } from '#renderer/core/ports/shell-intents.ts'
import type { ShellHost } from '#renderer/core/shell-host.ts'
import type { FolderKey } from '#shared/mail/folders.ts'
import type { Account } from '#shared/types/account.ts'
import type { EmailOpenResponse, EmailRow } from '#shared/types/email.ts'
import type { MailtoFill, OpenEmailRequest } from '#shared/types/window-start.ts'
import type { BulkSelectionSummary, MailListApi, SelectedThreadContext } from '../list/list-types.ts'
import { useMail } from '../mail-facade.ts'
import type { BulkRemovalReceipt } from '../store/email/change-types.ts'
import { useEmailStore } from '../store/email/email-store.ts'
import type { AgentAttach } from '../use-agent-attach.ts'
import type { ActionTarget, PrimaryAction } from './actions/action-target.ts'
import {
  type ComposerApi,
  type ComposerSlotOperations,
  createComposerState,
  type DraftSavingOperations,
  type SendingOperations,
} from './drafts/draft-session.ts'
import { useOfflineStatus } from './queue/queue-events.ts'
import type { RemovalUndo } from './queue/removal-undo.ts'

/** `WorkspaceContext<'selectEmail'>` may call that operation of another section, once the page is set up. */
export type WorkspaceContext<Needed extends keyof SharedOperations = never> = ReturnType<
  typeof createWorkspaceContext
> &
  Readonly<{ actions: Pick<SharedOperations, Needed> }>

/** What one section offers to the others. What only the templates call needs no line here. */
type SharedOperations = PageOperations & ComposerSlotOperations & DraftSavingOperations & SendingOperations

type PageOperations = Readonly<{
  /** Settles when the roster is there and the first list has been asked for. */
  waitForFirstView(): Promise<void>
  /** False, with a line in the log, for an account that the roster lacks. */
  admitAccount(accountId: string | null | undefined): boolean
  navigateToView(accountId: string | null, folderId: string | null, options?: SwitchOptions): void
  openInbox(accountId?: string | null): Promise<void>
  showFolder(folderKey: FolderKey, options?: Pick<SwitchOptions, 'preserveComposer'>): void
  dropListFilters(): void
  /** Answers whether the list still shows the same folder with the same filters. */
  fenceList(): () => boolean

  selectEmail(email: EmailRow, options?: SelectOptions): Promise<void>
  /** For an open message that leaves before anybody has seen it. */
  keepCoveredUnread(): void
  openEmailFromAction(request: OpenEmailRequest): Promise<void>
  /** For a selected e-mail that has no row, because its request has failed. */
  repeatOpenRequest(): void
  revealEmailInList(email: EmailRow, options?: RevealOptions): Promise<void>
  advanceMessage(direction: Direction): void
  leaveOpenEmail(): void
  /** What may open in place of the open message, the nearest first. */
  threadMemberNeighbors(skippedIds: ReadonlySet<string>): readonly EmailRow[]
  listRowNeighbors(skippedIds: ReadonlySet<string>): readonly EmailRow[]

  describeOpenEmail(): AgentEmailRef | null
  onToggleMailAgent(options?: Readonly<{ userInitiated?: boolean }>): void

  /** Null where the mail of several accounts shows together. */
  shownAccountId: ComputedRef<string | null>
  selectedThreadCtx: ComputedRef<SelectedThreadContext | null>
  selectionIsGroupPost: ComputedRef<boolean>
  hideArchiveAction: ComputedRef<boolean>
  hideSpamAction: ComputedRef<boolean>
  spamView: ComputedRef<boolean>
  canPermanentlyDelete: ComputedRef<boolean>
  deleteDisabledInTrash: ComputedRef<boolean>
  moveTargetAccount: ComputedRef<Account | null>
  moveCurrentFolderId: ComputedRef<string | null>

  resolveTarget(action: PrimaryAction): ActionTarget
  /** The given members and the cached ones. */
  threadRemovalIds(threadId: string, memberIds: readonly string[]): readonly string[]
  /** The same for a change that leaves drafts alone: the answer that is being written stays open. */
  threadIdsBesideAnswer(threadId: string, memberIds: readonly string[]): readonly string[]
  /** Call it before a removal. What it answers opens the next message afterwards, if the open one was among these. */
  prepareSuccessor(removedIds: readonly string[]): () => void
  /** For messages that could not be removed, or are taken back: any of them may open next again. */
  noteStaying(ids: Iterable<string>): void
  /** False when it has failed, which the store has reported, or was the second half of a double click. */
  runRemoval(
    removedIds: readonly string[],
    run: () => Promise<BulkRemovalReceipt | boolean>,
    undo?: RemovalUndo,
  ): Promise<boolean>

  /** After a change to mail that the list may not have loaded. */
  refreshSearchHints(): void

  requestComposeTo(address: string, fill?: MailtoFill): void
  composeEventReply(seed: Readonly<Record<string, unknown>>): void
  replyFromDetachedWindow(request: ReplyRequest): Promise<void>
}>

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
  return {
    ...hosts,
    store,
    mail: useMail(),
    queue: useOfflineStatus(),
    log: getLogger('MailWorkspace'),
    state: shallowReactive(createState()),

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
    composerRef: shallowRef<ComposerApi | null>(null),
    composeToolbar: shallowRef<Readonly<{ openTemplateMenu(): void }> | null>(null),

    findAccount: (accountId: string | null | undefined): Account | null =>
      store.accounts.find(({ id }) => id === accountId) ?? null,
  }
}
