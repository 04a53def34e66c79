// Saves files that are still uploading when a composer closes. The draft is saved at once, and again with them.

import { until } from '@vueuse/core'
import { onScopeDispose, watch } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { ComposeAttachmentRef, DraftRewire } from '#shared/types/compose.ts'
import { listenToDeletions } from '../../draft-coordination.ts'
import { useAccountsStore } from '../../store/accounts.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import type { createAutosave } from './autosave.ts'
import { applyNewIds, extractLetters } from './draft-content.ts'
import type { DraftSession, OpenDraft } from './draft-session.ts'
import { recordUnfinishedUpload, takeUnfinishedUploads } from './unfinished-uploads.ts'
import { readUnsavedDraft } from './unsaved-draft.ts'

type Context = WorkspaceContext<typeof createAutosave>

type WaitingFiles = {
  readonly composer: OpenDraft['composer']
  readonly uploads: Promise<readonly ComposeAttachmentRef[]>
  readonly forgetNote: () => void
  /** The composer that has shown the draft last, if it was opened again since. */
  latest: OpenDraft
}

export const createLateFiles = (context: Context) => {
  const { state, mail, findOpenDraft, actions } = context
  const user = useUserScope()
  const roster = useAccountsStore()
  const waiting = new Set<WaitingFiles>()

  const reportLostFiles = (userId: string | null): void => {
    const { t } = i18n.global
    for (const subject of userId ? takeUnfinishedUploads(userId) : [])
      user.showToast({
        tone: 'warn',
        duration: 0,
        text: t('mail.toast.unfinishedUpload', { subject: subject || t('mail.detail.noSubject') }),
        logKey: 'mail.toast.unfinishedUpload',
      })
  }
  watch(() => roster.userId, reportLostFiles, { immediate: true })

  // Noted in advance, as nothing can be saved at a crash, and again after each save, which can change the subject.
  watch(
    [() => state.composerUploading, () => state.composerEmailId, () => state.composerDraftSavedAt],
    ([isUploading, emailId], _previous, onCleanup) => {
      if (isUploading && emailId && state.session && roster.userId)
        onCleanup(recordUnfinishedUpload(roster.userId, state.session.baseline.subject))
    },
  )

  /** Forgets the files of a draft that was sent or deleted. */
  const forgetLateFiles = (draft: Pick<DraftSession, 'emailId'>): void => {
    for (const entry of waiting)
      if (isSameDraft(entry.latest.session, draft)) {
        waiting.delete(entry)
        entry.forgetNote()
      }
  }

  mail.onDraftIdRewired(event => {
    for (const entry of waiting)
      if (event.isSavedElsewhere) keepInNewDraft(entry, event)
      else applyNewIds(entry.latest, event)
  })
  onScopeDispose(listenToDeletions(emailId => forgetLateFiles({ emailId })))

  /** Keeps the file in a new draft when another device has changed this one: a save would replace its text. */
  const keepInNewDraft = (entry: WaitingFiles, { oldId, newId }: DraftRewire): void => {
    const { session, composer } = entry.latest
    if (session.emailId !== oldId) return
    const open = findOpenDraft()
    if (open?.session.emailId === oldId) {
      // The open composer has taken the file over, and the text of the earlier one is out of date.
      entry.latest = open
      return
    }
    turnIntoNewDraft({ session, composer }, newId)
  }

  const turnIntoNewDraft = (
    { session, composer }: Pick<OpenDraft, 'session' | 'composer'>,
    emailId: string,
  ): void => {
    composer.copyFilesFromDraft(emailId)
    Object.assign(session, { emailId: null, draftId: null, forceSaveOnce: true })
  }

  /** The id of the draft if another device has changed its text under the same id, as at Outlook. Null otherwise. */
  const findChangedDraft = async ({
    emailId,
    senderAccountId: accountId,
    baseline,
    originMail,
  }: DraftSession): Promise<string | null> => {
    if (!emailId || !accountId || (await mail.getPendingDraft(emailId).catch(() => true))) return null
    const stored = await mail.readEmail({ emailId, accountId, cacheOnly: true }).catch(() => null)
    if (!stored?.htmlBody) return null
    const known = [baseline.body, originMail?.htmlBody ?? ''].map(extractLetters)
    return known.includes(extractLetters(stored.htmlBody)) ? null : emailId
  }

  /** False when another device has sent or deleted the draft. */
  const isStillDraft = async ({ emailId, senderAccountId: accountId }: DraftSession): Promise<boolean> =>
    !emailId || !accountId || mail.isEmailInOwnDrafts({ emailId, accountId }).catch(() => true)

  return {
    /** Passes the uploading files of a draft to the composer in which it is open again. */
    expectLateFiles({ session, composer }: OpenDraft): void {
      for (const { latest, composer: uploader, uploads } of waiting)
        if (isSameDraft(latest.session, session))
          void composer.expectFiles(uploader.listOwnUploads(), uploads)
    },

    forgetLateFiles,

    /** Waits for the files of a closing composer and saves them. Resolves when the last one is saved. */
    async saveLateFiles(left: OpenDraft): Promise<boolean> {
      for (const entry of waiting) if (isSameDraft(entry.latest.session, left.session)) entry.latest = left
      const uploads = left.composer.waitForUploads()
      if (!uploads) return true
      const isSameUser = user.fence()
      const hasDraft = left.session.emailId !== null || left.session.firstSavePromise !== null
      const forgetNote =
        hasDraft && roster.userId
          ? recordUnfinishedUpload(roster.userId, left.composer.snapshot().subject)
          : () => undefined
      // Keep one note for each composer: a quit asks twice, and the next start reports every note.
      for (const earlier of waiting) if (earlier.composer === left.composer) earlier.forgetNote()
      const entry = { composer: left.composer, uploads, latest: left, forgetNote }
      waiting.add(entry)
      const files = await uploads
      await left.session.firstSavePromise?.catch(() => null)
      // The draft may be open again and just being sent.
      await until(() => state.composerSending).toBe(false)
      const isWanted = files.length > 0 && (await isStillDraft(entry.latest.session))
      const changedId = isWanted ? await findChangedDraft(entry.latest.session) : null
      if (!isSameUser()) return true
      if (!waiting.delete(entry) || !isWanted) {
        forgetNote()
        return true
      }
      const shown = findOpenDraft()
      const present = shown && isSameDraft(shown.session, entry.latest.session) ? shown : entry.latest
      if (present.session !== left.session) present.composer.addUploadedFiles(files)
      if (changedId && present !== shown) turnIntoNewDraft(present, changedId)
      const draft = readUnsavedDraft(context, present)
      const isSaved = draft === null || (await actions.saveWithoutWaiting(draft))
      forgetNote()
      return isSaved
    },
  }
}

const isSameDraft = (one: Pick<DraftSession, 'emailId'>, other: Pick<DraftSession, 'emailId'>): boolean =>
  one === other || (one.emailId !== null && one.emailId === other.emailId)
