// Saves a composer for the last time, before it closes or the application ends. This does not wait for other saves,
// as nobody could repeat it.

import { listenToMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { dismissToast } from '#renderer/core/toasts.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { createAfterSend } from '../sending/after-send.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import type { createAutosave } from './autosave.ts'
import type { OpenDraft, UnsavedDraft } from './draft-session.ts'
import type { createLateFiles } from './late-files.ts'
import { readOrphanedDraft, readUnsavedDraft } from './unsaved-draft.ts'

type Context = WorkspaceContext<typeof createAfterSend | typeof createAutosave | typeof createLateFiles>

/** The outcome of a last save, with the draft that can be saved again if it has failed. */
type LastSave = Readonly<{ isSaved: boolean; draft?: UnsavedDraft | null }>

/** Shorter than the three seconds that the main process waits for all windows. */
const MAX_QUIT_SAVE_MS = 2000

export const createLastSaves = (context: Context) => {
  const { state, draftSaved, findOpenDraft, actions } = context
  const user = useUserScope()

  /** How many composers have closed during a send, which can wait minutes for the upload of the draft. */
  let sendsUnderWay = 0
  const followSend = async (): Promise<boolean> => {
    sendsUnderWay++
    try {
      return await actions.followSend()
    } finally {
      sendsUnderWay--
    }
  }

  /** Saves the text. Reads the composer before the first wait. */
  const saveLastWords = async (open: OpenDraft | null): Promise<LastSave> => {
    open?.composer.flushPendingForClose()
    const draft = readUnsavedDraft(context, open) ?? readOrphanedDraft(context, open)
    const hasLeft = state.composerSending && (await followSend())
    const isSaved = hasLeft || draft === null || (await actions.saveWithoutWaiting(draft))
    return { draft, isSaved }
  }

  const saveLastFiles = async (open: OpenDraft): Promise<LastSave> => ({
    isSaved: await actions.saveLateFiles(open),
  })

  /** The running last saves, also of composers that have closed while files were uploading. */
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

  /** The drafts of closed composers that could not be saved, with the toasts that say so. */
  const unsavedDrafts = new Map<UnsavedDraft, string>()
  user.onSignOut(() => unsavedDrafts.clear())

  const saveLeftDraft = async (draft: UnsavedDraft): Promise<LastSave> => {
    const noticeId = unsavedDrafts.get(draft) ?? ''
    // Removed first: a quit asks twice, and would create two drafts.
    unsavedDrafts.delete(draft)
    const isSameUser = user.fence()
    const isSaved = await actions.saveAsNewDraft(draft)
    if (isSaved) dismissToast(noticeId)
    else if (isSameUser()) unsavedDrafts.set(draft, noticeId)
    return { isSaved, draft }
  }
  const saveLeftDrafts = (): void => {
    for (const draft of [...unsavedDrafts.keys()]) followLastSave(saveLeftDraft(draft))
  }
  draftSaved.on(saveLeftDrafts)

  /** Saves everything before a quit. Returns what would still be lost. */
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

  return {
    /**
     * Call it whenever a composer closes and its draft stays. It reads the composer before it returns, so the
     * composer may be removed right afterwards, and saves also while another save is running.
     */
    saveBeforeLeaving(): void {
      actions.reportUnsentReview()
      const isSameUser = user.fence()
      const { t } = i18n.global
      const report = ({ isSaved, draft }: LastSave): void => {
        if (isSaved || !isSameUser()) return
        const retry = async (left: UnsavedDraft) => {
          if (!unsavedDrafts.has(left)) return
          const save = saveLeftDraft(left)
          followLastSave(save)
          report(await save)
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
  }
}
