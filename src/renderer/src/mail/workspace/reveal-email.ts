// Opens e-mails from notifications, links and searches, and shows their place in the list.

import { until } from '@vueuse/core'
import { nextTick, ref } from 'vue'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { categoryScopeForAccount, isInCategoryScope } from '#shared/mail/categories.ts'
import { isGroupFolderId } from '#shared/mail/folder-ids.ts'
import { resolveActiveFolderId, resolveFolderId } from '#shared/mail/folder-tree.ts'
import { cursorOf } from '#shared/mail/list-cursor.ts'
import { listOf, messageOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'
import type { EmailOpenResponse, EmailRow } from '#shared/types/email.ts'
import type { OpenEmailRequest } from '#shared/types/window-start.ts'
import { hasFolderOrGroup } from '../folder-view.ts'
import { hasLeftImapFolder, isEmailGoneError } from '../mail-error.ts'
import type { createListFilters } from './list-filters.ts'
import { showLoadFailure } from './load-failure.ts'
import type { createOpenEmail } from './open-email.ts'
import type { createViewSwitch } from './view-switch.ts'
import type { RevealOptions, WorkspaceContext } from './workspace-context.ts'

type Context = WorkspaceContext<typeof createListFilters | typeof createViewSwitch | typeof createOpenEmail>

type Target = Readonly<{
  emailId: string
  accountId: string
  folderId: string | null
  staysInView: boolean
}>

/**
 * How many older pages may be loaded to reach the row: more do not fit into the list's window. A message further down
 * opens without its row.
 */
const MAX_PAGES_BELOW_CACHE = 8

export const createRevealEmail = (context: Context) => {
  const { store, actions, log, findAccount, admitAccount } = context
  let latestRequest: OpenEmailRequest | null = null
  let hasScrolledSinceRequest = (): boolean => false
  const userScrolls = ref(0)

  /** Call it before a wait. The returned function tells whether the user has scrolled since. */
  const watchScrolling = (): (() => boolean) => {
    const before = userScrolls.value
    return () => userScrolls.value !== before
  }

  const openEmailFromAction = async (
    request: OpenEmailRequest,
    hasUserScrolled?: () => boolean,
  ): Promise<void> => {
    const { emailId, accountId = null, keepListSearch = false } = request
    if (!emailId) return log.warn('[MailWorkspace] openEmailFromAction ignored reason:missing_email_id')
    const ownRequest = { ...request }
    latestRequest = ownRequest
    const isLatest = () => latestRequest === ownRequest
    const findRow = () => store.emails.find(({ id }) => id === emailId)

    await actions.waitForFirstView()
    if (!isLatest() || !admitAccount(accountId)) return
    const row = findRow()
    if (row) return actions.selectEmail(row, { source: 'deep_link' })

    const account = accountId ? findAccount(accountId) : store.activeAccount
    const folderId =
      request.folderId || (account && pickHomeFolderId(context, account, listOf(request.folderIds)))
    // The filters could hide the message, also when the view stays.
    if (!keepListSearch) actions.dropListFilters()
    // A user who has searched in the list of all accounts stays there.
    const staysInView = keepListSearch && isInJointView(context, account, folderId)
    if (!staysInView) actions.navigateToView(accountId, folderId, { keepListSearch })
    // Without an account the message can only be found in the list, so no tab may hide it.
    if (!accountId) store.activeCategory = 'all'
    // The change of the view starts a load, which clears the selection.
    await nextTick()
    if (!isLatest()) return
    store.clearSelection()
    store.pendingRestoreEmailId = emailId
    store.markSelectedById(emailId, null)
    if (!accountId) return

    await nextTick()
    if (!isLatest() || findRow()) return
    hasScrolledSinceRequest = hasUserScrolled ?? watchScrolling()
    const target = { emailId, accountId, folderId, staysInView }
    await openUnlistedEmail(context, target, hasScrolledSinceRequest)
  }

  return {
    openEmailFromAction,

    onDetailRetry(): void {
      if (!store.selectedEmailId) return
      store.detailError = null
      // A retry can be automatic, so it must not move the list or the focus. The message was marked as read before.
      const options = {
        source: 'row_click',
        keepCollapsed: true,
        skipReveal: true,
        keepUnread: true,
        yieldsFocus: true,
      } as const
      if (store.selection) void actions.selectEmail(store.selection, options)
      // The message has no row, because reading it has failed.
      else if (latestRequest?.emailId === store.selectedEmailId)
        void openEmailFromAction(latestRequest, hasScrolledSinceRequest)
    },

    /** Call it when the user scrolls. The requested message still opens, but the list stays where it is. */
    stopReveal(): void {
      userScrolls.value++
    },
    revealEmailInList: (email: EmailRow, options?: RevealOptions) =>
      revealEmailInList(context, email, options),
  }
}

/** The folder in which to show an e-mail: the viewed one, else the inbox, else the first known one. */
const pickHomeFolderId = (
  { store }: Context,
  account: Account,
  folderIds: readonly string[],
): string | null => {
  const viewed = resolveActiveFolderId(account, store.activeFolderKey, store.activeFolderId)
  const known = folderIds.filter(id => hasFolderOrGroup(account, id))
  return [viewed, resolveFolderId(account, 'inbox'), ...known].find(id => id && known.includes(id)) ?? null
}

const isInJointView = ({ store }: Context, account: Account | null, folderId: string | null): boolean =>
  store.activeAccountId === null &&
  folderId !== null &&
  resolveActiveFolderId(account, store.activeFolderKey, store.activeFolderId) === folderId

/**
 * Reads a message that is not listed. A post of a group comes only from the cache: `selectEmail` then reads it from
 * the group, as after a click on its row.
 */
const readUnlistedEmail = async (
  { mail }: Context,
  { emailId, accountId, folderId }: Target,
): Promise<Readonly<{ email: EmailRow; prefetched?: EmailOpenResponse }>> => {
  if (folderId && isGroupFolderId(folderId, accountId)) {
    const post = await mail.readEmail({ emailId, accountId, cacheOnly: true })
    return { email: { ...post, folderId } }
  }
  const prefetched = await mail.openEmail({
    emailId,
    accountId,
    conversationView: appPreferences.conversationViewEnabled,
    folderId: folderId ?? undefined,
  })
  return { email: prefetched.email, prefetched }
}

const isInShownTab = ({ activeCategory }: Context['store'], email: EmailRow): boolean =>
  isInCategoryScope(
    email,
    categoryScopeForAccount(email.accountId, activeCategory, appPreferences.unifiedCategoriesEnabled),
  )

const openUnlistedEmail = async (
  context: Context,
  target: Target,
  hasUserScrolled: () => boolean,
): Promise<void> => {
  const { store, actions, log } = context
  const { emailId, folderId, staysInView } = target
  const isDeselected = () => store.selectedEmailId !== emailId
  const cancelled = () => isDeselected() || hasUserScrolled()
  store.detailLoading = true
  store.detailError = null
  try {
    const { email, ...answer } = await readUnlistedEmail(context, target)
    if (isDeselected()) return
    if (!isInShownTab(store, email)) {
      store.activeCategory = 'all'
      // The change of the view starts a load, which clears the selection.
      await nextTick()
    }
    void actions.selectEmail(email, { source: 'deep_link', ...answer, skipReveal: cancelled() })
    void revealEmailInList(context, email, { cancelled, folderId, staysInView })
  } catch (error) {
    log.error(
      `[MailWorkspace] openEmailFromAction fallback openEmail failed email_id:${emailId} reason:${messageOf(error)}`,
    )
    if (isDeselected()) return
    // The message is gone, so a retry is not offered.
    if (isEmailGoneError(error) || hasLeftImapFolder(error)) return store.handleEmailGone(emailId, 'removed')
    store.detailLoading = false
    showLoadFailure(context)
  }
}

const revealEmailInList = async (
  context: Context,
  email: EmailRow,
  options: RevealOptions = {},
): Promise<void> => {
  const { store, list, actions } = context
  const { cancelled = () => false, folderId = email.folderId } = options
  const { preserveComposer = false, staysInView = false } = options
  const { id, threadId } = email
  const isListed = () => store.emails.some(row => row.id === id || (threadId && row.threadId === threadId))
  // A folder that is opened for the first time has no rows until its first sync.
  const isLoading = () => store.listLoading || store.listAwaitingFirstSync || store.listFillPending

  if (!staysInView) actions.navigateToView(email.accountId, folderId, { preserveComposer })
  await nextTick()
  await until(() => cancelled() || !isLoading()).toBe(true)
  if (cancelled()) return

  if (!isListed()) {
    const ts = email.listSortTs ?? Date.parse(email.date)
    if (!Number.isFinite(ts)) return
    await store.jumpToWindowCursor({ ts, id })
    await loadDownTo(context, ts, () => cancelled() || isListed())
  }
  await nextTick()
  if (cancelled() || !isListed()) return
  if (threadId) list.value?.openThread(threadId)
  list.value?.scrollEmailIntoView(id, threadId)
}

/** Loads older pages from the server until the message is listed: a jump reaches only cached mail. */
const loadDownTo = async ({ store }: Context, sortTs: number, isDone: () => boolean): Promise<void> => {
  for (let page = 0; page < MAX_PAGES_BELOW_CACHE; page++) {
    await until(() => isDone() || !store.listLoadingMore).toBe(true)
    const endsAbove = (cursorOf(store.emails.at(-1))?.ts ?? 0) >= sortTs
    if (isDone() || !endsAbove || !store.listHasMore || store.loadMoreFailed) return
    await store.loadMoreEmails('scroll')
  }
}
