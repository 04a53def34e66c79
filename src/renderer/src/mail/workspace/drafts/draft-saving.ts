// Saves the draft of the open composer. One save runs at a time, and what is asked for meanwhile becomes one more with
// the newest text. Only the last save before the composer goes waits for no other: nobody could repeat it.

import { nextTick, watch } from 'vue'
import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { dismissToast } from '#renderer/core/toasts.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import { copyFromDraft } from '#shared/mail/draft-files.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'
import type { ComposeEmailData, SavedDraft } from '#shared/types/compose.ts'
import { isDeleting, isSavedByCard, startSave } from '../../draft-saves.ts'
import { keepOpenNames } from '../../open-names.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import {
  buildDraftPayload,
  contentEqualsBaseline,
  contentIsUnedited,
  contentOfSnapshot,
  identifyDraft,
} from './draft-content.ts'
import type { DraftContent, DraftSession, OpenDraft } from './draft-session.ts'

type Context = WorkspaceContext<
  | 'discardServerDraft'
  | 'expectLateFiles'
  | 'findPresentIds'
  | 'followSend'
  | 'moveParkedAiWriteToDraft'
  | 'noteOwnText'
  | 'reportUnsentReview'
  | 'saveLateFiles'
  | 'showNewerText'
  | 'triggerSave'
  | 'withdrawDraftFailure'
>

type UnsavedDraft = Readonly<{
  session: DraftSession
  content: DraftContent
  payload: ComposeEmailData
  /** Where it was written. That mailbox is no longer connected. */
  lostAccountId?: string
  lostEmailId?: string | null
}>

/** Without a draft there is nothing that could be saved again. */
type LastSave = Readonly<{ isSaved: boolean; draft?: UnsavedDraft | null }>

/** The main process waits three seconds for all windows. */
const MAX_QUIT_SAVE_MS = 2000

export const createDraftSaving = (context: Context) => {
  const { store, state, mail, list, composerRef, findAccount, actions, log } = context
  const user = useUserScope()

  const isSaveRunning = ({ firstSavePromise, updateInFlight }: DraftSession): boolean =>
    firstSavePromise !== null || updateInFlight

  const findOpenDraft = (): OpenDraft | null => {
    const { session, composer: slot } = state
    const composer = composerRef.value
    return session && slot && composer && { session, slot, composer }
  }

  /** Null when there is nothing to save. */
  const readUnsavedDraft = (open: OpenDraft | null): UnsavedDraft | null => {
    if (!open || open.session.discarding) return null
    const { session, slot, composer } = open
    if (session.emailId && isDeleting(session.emailId)) return null
    const snapshot = composer.snapshot()
    const account = findAccount(snapshot.accountId)
    const isSaved = session.emailId !== null || session.firstSavePromise !== null
    // A draft never moves to another mailbox: the new account gets a session of its own.
    if (!account || (isSaved && session.senderAccountId && session.senderAccountId !== account.id))
      return null
    session.senderAccountId = account.id
    session.senderAccountEmail = account.email
    session.sharedOwnerEmail = account.isShared ? account.sharedOwnerEmail : undefined

    const content = contentOfSnapshot(snapshot)
    const isForced = session.forceSaveOnce
    session.forceSaveOnce = false
    const isUnchanged = () => {
      if (session.mode === 'draft' && !session.baselineReady) return true
      if (!isSaved) return contentIsUnedited(content, session, slot, snapshot.selfAddrs, account)
      // A running save may carry text that the user has taken back since.
      return !isSaveRunning(session) && contentEqualsBaseline(content, session.baseline)
    }
    if (!isForced && isUnchanged()) return null
    return { session, content, payload: buildDraftPayload(account.id, content, session) }
  }

  /** Another device has removed the mailbox. The words become a draft in one that is still there. */
  const readOrphanedDraft = (open: OpenDraft | null): UnsavedDraft | null => {
    if (!open || open.session.discarding || findAccount(open.session.senderAccountId)) return null
    const { session: lost, slot, composer } = open
    const snapshot = composer.snapshot()
    // Others read along in a shared one.
    const ownAccounts = store.accounts.filter(({ isShared }) => !isShared)
    const heir = findAccount(lost.successor?.senderAccountId)
    const account =
      heir ??
      ownAccounts.find(({ email }) => sameEmail(email, lost.sharedOwnerEmail)) ??
      ownAccounts.find(({ id }) => id === store.activeAccountId) ??
      ownAccounts.find(({ isDefault }) => isDefault) ??
      ownAccounts[0]
    if (!snapshot.accountId || findAccount(snapshot.accountId) || !account) return null
    const written = contentOfSnapshot(snapshot)
    // Files of a message in the lost mailbox can no longer be read.
    const attachments = written.attachments?.filter(({ storageUrl }) => storageUrl)
    const content = { ...written, fromAddress: undefined, attachments }
    const session = (heir && lost.successor) || createOrphanSession(lost, account)
    const isUnchanged = () => {
      if (isSaveRunning(session)) return false
      if (session.emailId) return contentEqualsBaseline(content, session.baseline)
      if (!lost.emailId) return contentIsUnedited(written, lost, slot, snapshot.selfAddrs)
      // The cached draft goes with its mailbox. An IMAP server never had it, and a shared mailbox is closed to the user now.
      const isWithinReach =
        state.composerSaveStatus === 'saved' && !isImapAccountId(snapshot.accountId) && !lost.sharedOwnerEmail
      return isWithinReach && contentEqualsBaseline(written, lost.baseline)
    }
    if (isUnchanged()) return null
    const isNew = !session.emailId && !session.firstSavePromise
    lost.successor = session
    return {
      session,
      content,
      payload: buildDraftPayload(account.id, content, session),
      ...(isNew && { lostAccountId: snapshot.accountId, lostEmailId: lost.emailId }),
    }
  }

  const showNewDraft = async (saved: SavedDraft): Promise<void> => {
    state.composerEmailId = saved.emailId
    state.composerDraftId = saved.draftId
    await selectOpenDraft()
  }

  /** Another message that the user has chosen takes the composer's place once it has been read. */
  const selectOpenDraft = async (): Promise<void> => {
    if (!state.session || store.detailLoading) return
    const { emailId, mode, originMail } = state.session
    if (emailId === store.selectedEmailId) return
    // Nothing is written yet, so it has no line in the list.
    if (!emailId) return store.clearSelection()
    store.markSelectedById(emailId, mode === 'new' ? null : (originMail?.threadId ?? null))
    await nextTick()
    list.value?.scrollSelectedIntoView()
  }
  // It could not be read. The buttons above the composer must not mean it.
  watch(() => store.detailLoading, selectOpenDraft)

  const save = async ({ session, content, payload }: UnsavedDraft): Promise<boolean> => {
    const isCurrent = () => state.session === session
    const { openNames } = content
    const request = mail.upsertDraft(payload)
    if (payload.emailId) {
      // The server can still take an earlier save while the user opens the draft again.
      if (openNames) keepOpenNames(payload.emailId, openNames)
      session.updateInFlight = true
      startSave(payload.emailId, request)
    } else session.firstSavePromise = request
    if (isCurrent()) state.composerSaveStatus = 'saving'
    try {
      const saved = actions.findPresentIds(await request)
      session.baseline = content
      actions.noteOwnText(content)
      if (!payload.emailId) {
        if (openNames) keepOpenNames(saved.emailId, openNames)
        session.emailId = saved.emailId
        session.draftId = saved.draftId
        actions.moveParkedAiWriteToDraft(session, saved.emailId)
        if (isCurrent()) void showNewDraft(saved)
      }
      if (isCurrent()) store.scheduleUnreadCountsRefresh()
      saveLeftDrafts()
      return true
    } catch (error) {
      log.warn(`[MailWorkspace] draft save failed reason:${messageOf(error)}`)
      if (isCurrent()) state.composerSaveStatus = 'failed'
      return false
    } finally {
      if (payload.emailId) session.updateInFlight = false
      else session.firstSavePromise = null
      if (isCurrent()) runFoldedSave()
    }
  }

  const runFoldedSave = (): void => {
    if (!state.session?.pendingDirty || state.composerSending) return
    state.session.pendingDirty = false
    void actions.triggerSave()
  }

  /** The main process keeps the order of a draft's saves. Before the first one has answered, it knows no draft. */
  const saveBesideOthers = async (draft: UnsavedDraft): Promise<boolean> => {
    const { session, payload } = draft
    if (session.firstSavePromise) await session.firstSavePromise.catch(() => null)
    if (session.emailId && isDeleting(session.emailId)) return true
    if (isSavedByCard(session)) return saveAgain(draft)
    return save({ ...draft, payload: { ...payload, ...identifyDraft(session) } })
  }

  /** As a draft of its own: the old one may have been opened and changed again. */
  const saveAgain = ({ content, payload, ...draft }: UnsavedDraft): Promise<boolean> => {
    const { emailId } = draft.session
    const session = { ...draft.session, emailId: null, draftId: null }
    const attachments = content.attachments?.map(file => (emailId ? copyFromDraft(file, emailId) : file))
    const copy = { ...content, attachments }
    return save({ session, content: copy, payload: buildDraftPayload(payload.accountId, copy, session) })
  }

  /** The open composer goes on with a draft of its own. */
  const saveApart = ({ session }: UnsavedDraft): Promise<boolean> => {
    if (session.emailId) composerRef.value?.copyFilesFromDraft(session.emailId)
    Object.assign(session, { emailId: null, draftId: null, forceSaveOnce: true })
    state.composerEmailId = null
    state.composerDraftId = null
    return actions.triggerSave()
  }

  /** A message waits for the upload of its draft, which can take minutes. */
  let sendsUnderWay = 0
  const followSend = async (): Promise<boolean> => {
    sendsUnderWay++
    try {
      return await actions.followSend()
    } finally {
      sendsUnderWay--
    }
  }

  /** Reads the composer before the first wait. */
  const saveLastWords = async (open: OpenDraft | null): Promise<LastSave> => {
    open?.composer.flushPendingForClose()
    const draft = readUnsavedDraft(open) ?? readOrphanedDraft(open)
    const hasLeft = state.composerSending && (await followSend())
    const isSaved = hasLeft || draft === null || (await saveBesideOthers(draft))
    return { draft, isSaved }
  }

  const saveLastFiles = async (open: OpenDraft): Promise<LastSave> => ({
    isSaved: await actions.saveLateFiles(open),
  })

  /** Of composers that leave now, or have left with files on their way. */
  const lastSaves = new Set<Promise<LastSave>>()

  const followLastSave = (save: Promise<LastSave>): void => {
    lastSaves.add(save)
    void save.finally(() => lastSaves.delete(save))
  }

  const startLastSaves = (): readonly Promise<LastSave>[] => {
    const open = findOpenDraft()
    const saves = [saveLastWords(open), ...(open ? [saveLastFiles(open)] : [])]
    for (const save of saves) followLastSave(save)
    return saves
  }

  /** What composers that have left could not save, with the notice that says so. */
  const unsavedDrafts = new Map<UnsavedDraft, string>()
  user.onSignOut(() => unsavedDrafts.clear())

  const saveLeftDraft = async (draft: UnsavedDraft): Promise<LastSave> => {
    const noticeId = unsavedDrafts.get(draft) ?? ''
    // A quit asks twice, and each time would make a draft.
    unsavedDrafts.delete(draft)
    const isSameUser = user.fence()
    const isSaved = await saveAgain(draft)
    if (isSaved) dismissToast(noticeId)
    else if (isSameUser()) unsavedDrafts.set(draft, noticeId)
    return { isSaved, draft }
  }
  const saveLeftDrafts = (): void => {
    for (const draft of [...unsavedDrafts.keys()]) followLastSave(saveLeftDraft(draft))
  }

  /** Names what would be lost. */
  const saveBeforeQuit = async (): Promise<'draft' | 'send' | undefined> => {
    const timeout = Promise.withResolvers<void>()
    const timer = setTimeout(timeout.resolve, MAX_QUIT_SAVE_MS)
    void startLastSaves()
    saveLeftDrafts()
    let hasFailed = false
    const saves = [...lastSaves].map(async save => {
      if (!(await save).isSaved) hasFailed = true
    })
    await Promise.race([Promise.all(saves), timeout.promise])
    clearTimeout(timer)
    if (hasFailed) return 'draft'
    return sendsUnderWay > 0 ? 'send' : undefined
  }
  listenToMain(main => main.app?.registerQuitDraftFlush(saveBeforeQuit))

  const tellOfOtherMailbox = ({ session, lostAccountId, lostEmailId }: UnsavedDraft): void => {
    if (!lostAccountId) return
    actions.withdrawDraftFailure(lostAccountId)
    // Meanwhile its mailbox may be back, or the user has thrown the message away.
    if (!session.discarding) {
      const logKey = 'mail.toast.draftInOtherMailbox'
      const text = i18n.global.t(logKey, { email: session.senderAccountEmail })
      session.noticeId = user.showToast({ tone: 'warn', duration: 0, text, logKey })
    }
    // Or the main process would keep its last save as one more draft.
    if (lostEmailId && !findAccount(lostAccountId))
      void callMain(main => main.mail?.clearPendingDraft(lostEmailId))
  }

  /** The open composer stays as it is: the mailbox may only be missing from one answer of the server. */
  const saveOrphanedDraft = async (draft: UnsavedDraft): Promise<boolean> => {
    const isSameUser = user.fence()
    const isSaved = await saveBesideOthers(draft)
    if (isSaved && isSameUser()) tellOfOtherMailbox(draft)
    return isSaved
  }

  /** Its mailbox was only missing from one answer of the server, or is connected again. */
  const returnToMailbox = async (session: DraftSession): Promise<void> => {
    session.forceSaveOnce = true
    const isSaved = await actions.triggerSave()
    const { successor } = session
    if (!isSaved || !successor) return
    session.successor = undefined
    successor.discarding = true
    await actions.discardServerDraft({ ...successor, isReplaced: true })
  }
  watch(
    () => store.accounts,
    () => {
      const { session } = state
      if (session?.successor && findAccount(session.senderAccountId)) void returnToMailbox(session)
    },
  )

  // A save behind a send would make the draft anew. When the send has failed, the composer is still there.
  watch(() => state.composerSending, runFoldedSave)

  return {
    findOpenDraft,

    async saveUnsavedDraft(open: OpenDraft): Promise<boolean> {
      const draft = readUnsavedDraft(open)
      return draft === null || saveBesideOthers(draft)
    },

    keepAsNewDraft(): boolean {
      const unsaved = state.composerSending ? null : readUnsavedDraft(findOpenDraft())
      if (unsaved) void saveApart(unsaved)
      return unsaved !== null
    },

    async triggerSave(): Promise<boolean> {
      const open = state.composerSending ? null : findOpenDraft()
      const draft = readUnsavedDraft(open)
      const orphan = draft ? null : readOrphanedDraft(open)
      if (orphan) return saveOrphanedDraft(orphan)
      if (state.session && (state.composerSending || (draft && isSaveRunning(state.session)))) {
        state.session.pendingDirty = true
        return false
      }
      // Neither text may replace the other.
      return draft !== null && (isSavedByCard(draft.session) ? saveApart(draft) : save(draft))
    },

    saveBeforeLeaving(): void {
      actions.reportUnsentReview()
      const isSameUser = user.fence()
      const { t } = i18n.global
      const report = ({ isSaved, draft }: LastSave): void => {
        if (!isSameUser()) return
        if (isSaved) {
          if (draft) tellOfOtherMailbox(draft)
          return
        }
        const retry = async (left: UnsavedDraft) => {
          if (unsavedDrafts.has(left)) report(await saveLeftDraft(left))
        }
        const noticeId = user.showToast({
          tone: 'error',
          text: t('mail.toast.draftNotSaved'),
          logKey: 'mail.toast.draftNotSaved',
          ...(draft && { action: { label: t('common.retry'), onClick: () => retry(draft) } }),
        })
        if (draft) unsavedDrafts.set(draft, noticeId)
      }
      for (const save of startLastSaves()) void save.then(report)
    },

    /** The editor rewrites old markup while it is filled, so only what it holds now tells an edit from none. */
    onBaselineReady(): void {
      const open = findOpenDraft()
      if (!open) return
      const { session, composer } = open
      actions.expectLateFiles(open)
      session.baseline = contentOfSnapshot(composer.snapshot())
      session.baselineReady = true
      // A sync can have brought it while the composer opened.
      void actions.showNewerText()
    },
  }
}

/** Nothing of the lost mailbox means anything in another one. */
const createOrphanSession = (session: DraftSession, { id, email }: Account): DraftSession => ({
  ...session,
  mode: 'new',
  originMail: null,
  replyToMessageId: null,
  forwardFromMessageId: null,
  emailId: null,
  draftId: null,
  firstSavePromise: null,
  senderAccountId: id,
  senderAccountEmail: email,
})
