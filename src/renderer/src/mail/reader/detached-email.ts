// Loads the message of a reader window, keeps it current, and detects when it has left its folder.

import { ref, shallowRef } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { isGmailMarkLabel, isGroupEmail, isGroupFolderId } from '#shared/mail/folder-ids.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { EmailOpenResponse, EmailRow } from '#shared/types/email.ts'
import type { EmailDetailInit } from '#shared/types/window-start.ts'
import { findGroupReadParams, type GroupReadParams } from '../group-read.ts'
import { hasLeftImapFolder, isEmailGoneError, MailIpcError } from '../mail-error.ts'
import type { MailFacade } from '../mail-facade.ts'

export type GoneReason = 'left_folder' | 'email_gone' | 'removed'

type Target = Readonly<{ accountId: string | null; emailId: string }>

type Opened = Pick<EmailOpenResponse, 'email' | 'threadMessages'>

type Needs = Pick<MailFacade, 'openEmail' | 'readEmail' | 'listThreadMessages' | 'markRead'> &
  Readonly<{
    /** Lists the messages of the conversation as the folder shows them. Null when that is not known. */
    listOriginFolderMembers: (folderId: string) => Promise<readonly EmailRow[] | null>
  }>

const log = getLogger('DetachedEmail')

/** Whether the message no longer exists, so that neither a retry nor a reply could find it. */
const isGone = (failure: unknown): boolean => isEmailGoneError(failure) || hasLeftImapFolder(failure)

const isCacheMiss = (failure: unknown): boolean =>
  failure instanceof MailIpcError && failure.code === 'cache-miss'

export const useDetachedEmailDetail = (init: EmailDetailInit, mail: Needs) => {
  const { accountId, emailId } = init
  const detail = shallowRef<EmailRow | null>(null)
  const loading = ref(false)
  const error = ref<string | null>(null)
  const gone = ref<GoneReason | null>(null)
  /** The folders of the message. Only reads of its conversation contain them. */
  const ownFolderIds = shallowRef<readonly string[]>([])

  let latestLoad = 0
  /** The folder that the window was opened from. When it is not known, leaving any folder counts. */
  let originFolderId = init.folderId
  let threadId = init.threadId
  /** Set after the first load of a message of a group mailbox. */
  let group: GroupReadParams | null = null
  /** Pushes that wait until the origin folder is known. Null after that. */
  let heldPushes: Set<() => void> | null = new Set()

  const startLoad = (): (() => boolean) => {
    const own = ++latestLoad
    return () => own === latestLoad
  }
  const followLoad = (): (() => boolean) => {
    const own = latestLoad
    return () => own === latestLoad && !gone.value
  }
  /** Whether an event is about this message. The account is unknown for a message that was no longer cached. */
  const isOwn = (target: Target): boolean =>
    (target.accountId ?? accountId) === accountId && target.emailId === emailId
  const findOwn = (members: readonly EmailRow[]): EmailRow | undefined => {
    const own = members.find(({ id }) => id === emailId)
    if (own?.folders) ownFolderIds.value = own.folders
    return own
  }

  /** Whether the message lies in the folder. Gmail's labels for marks, such as the star, do not count as folders. */
  const isInFolder = (folderId: string): boolean =>
    ownFolderIds.value.includes(folderId) && !isGmailMarkLabel(folderId)

  const runWhenOriginIsKnown = (react: () => void): void => {
    if (heldPushes) heldPushes.add(react)
    else react()
  }
  const settlePushes = (): void => {
    const waiting = heldPushes ?? []
    heldPushes = null
    for (const react of waiting) react()
  }

  const leave = (reason: GoneReason): void => {
    gone.value ??= reason
  }

  const show = (email: EmailRow): void => {
    detail.value = group ? { ...email, groupId: group.groupId } : email
    threadId ??= email.threadId || null
  }

  /** Reads a message of a group mailbox from the group. */
  const readFromGroup = async (folderId: string): Promise<Opened> => {
    group = await findGroupReadParams(mail, { emailId, accountId, folderId })
    return { email: await mail.readEmail({ emailId, accountId, folderId, ...group }), threadMessages: null }
  }

  const openWhole = () =>
    init.folderId && isGroupFolderId(init.folderId, accountId)
      ? readFromGroup(init.folderId)
      : mail.openEmail({
          emailId,
          accountId,
          folderId: originFolderId ?? undefined,
          conversationView: appPreferences.conversationViewEnabled,
        })

  const load = async (): Promise<void> => {
    const isLatest = startLoad()
    loading.value = true
    error.value = null
    heldPushes ??= new Set()
    try {
      const opened = await openWhole()
      if (!isLatest()) return
      show(opened.email)
      await settleOrigin(opened, isLatest)
      if (!isLatest()) return
      settlePushes()
      markOpenedRead(opened.email)
    } catch (failure) {
      if (isLatest()) reportFailure(failure)
    } finally {
      if (isLatest()) {
        loading.value = false
        settlePushes()
      }
    }
  }

  const settleOrigin = async (opened: Opened, isLatest: () => boolean): Promise<void> => {
    if (originFolderId) {
      const members = await mail.listOriginFolderMembers(originFolderId)
      if (!isLatest()) return
      if (members && !findOwn(members)) originFolderId = null
    }
    if (originFolderId) return
    const members = opened.threadMessages?.length ? opened.threadMessages : await listThread()
    if (!isLatest()) return
    const folderIds = findOwn(members)?.folders ?? []
    const [folderId, another] = folderIds.filter(id => !isGmailMarkLabel(id))
    if (folderId && !another) originFolderId = folderId
  }

  const listThread = async (): Promise<readonly EmailRow[]> =>
    threadId ? mail.listThreadMessages({ accountId, threadId }).catch(() => []) : []

  const markOpenedRead = (email: EmailRow): void => {
    // A group mailbox has no read state.
    if (!email.unread || isGroupEmail(email)) return
    mail
      .markRead({ emailId, accountId, isRead: true, source: 'auto_read' })
      .catch(failure => log.warn(`[DetachedEmail] automatic read failed reason:${messageOf(failure)}`))
  }

  const reportFailure = (failure: unknown): void => {
    if (isGone(failure)) {
      leave('email_gone')
      return
    }
    log.warn(`[DetachedEmail] detail load failed email_id:${emailId}`, failure)
    error.value = i18n.global.t('mail.detail.loadFailed')
  }

  /** Reads the message again. One without a text from the cache, as its server would be asked each time. */
  const readAgain = (): Promise<EmailRow> => {
    const query = { emailId, accountId, ...group, skipSilentRefresh: true }
    if (!detail.value || detail.value.htmlBody || detail.value.textBody) return mail.readEmail(query)
    return mail.readEmail({ ...query, cacheOnly: true }).catch(failure => {
      if (isCacheMiss(failure)) return mail.readEmail(query)
      throw failure
    })
  }

  const refreshFromCache = async (target: Target): Promise<void> => {
    if (!isOwn(target) || gone.value) return
    const isCurrent = followLoad()
    try {
      const email = await readAgain()
      if (!isCurrent()) return
      show(email)
      error.value = null
      if (heldPushes || !originFolderId) return
      const members = await mail.listOriginFolderMembers(originFolderId)
      if (!members) return
      const wasThere = isInFolder(originFolderId)
      const isShown = findOwn(members) !== undefined
      // A folder shows whole conversations, including messages that were archived or moved elsewhere.
      if (isShown && (!wasThere || isInFolder(originFolderId))) return
      if ((await isStored()) && isCurrent()) leave('left_folder')
    } catch (failure) {
      // After any other failure the shown message stays: the next change causes another refresh.
      if (isGone(failure)) leave('email_gone')
    }
  }

  /** Whether the message is cached. If not, no folder contains it, as after the user has cleared the local mail. */
  const isStored = (): Promise<boolean> =>
    mail.readEmail({ emailId, accountId, cacheOnly: true }).then(
      () => true,
      () => false,
    )

  /** Reads an invitation again, which may have been answered in the calendar meanwhile. */
  const refreshInvitation = async (): Promise<void> => {
    if (!detail.value?.calendarInvitation || gone.value) return
    const isCurrent = followLoad()
    // An answer with a text comes from the cache, and a push with the fresh message follows.
    const opened = await openWhole().catch(() => null)
    if (opened && isCurrent()) show(opened.email)
  }

  const refreshOwn = (): void => void refreshFromCache(init)
  /** Call it for any change in an account: the event does not always name the messages. */
  const onEmailsUpdated = (update: Readonly<{ accountId: string }>): void => {
    if (update.accountId === accountId && detail.value && !gone.value) runWhenOriginIsKnown(refreshOwn)
  }

  const onEmailRemoved = (target: Target): void => {
    if (isOwn(target)) leave('removed')
  }

  const onEmailUnmappedFromFolder = (target: Target & Readonly<{ folderId: string }>): void => {
    const { folderId } = target
    if (!isOwn(target)) return
    runWhenOriginIsKnown(() => {
      // A message that loses its star or becomes read stays where it is.
      if (originFolderId ? folderId === originFolderId : !isGmailMarkLabel(folderId)) leave('left_folder')
    })
  }

  return {
    detail,
    ownFolderIds,
    loading,
    error,
    gone,
    load,
    refreshFromCache,
    refreshInvitation,
    onEmailRemoved,
    onEmailUnmappedFromFolder,
    onEmailsUpdated,
  }
}
