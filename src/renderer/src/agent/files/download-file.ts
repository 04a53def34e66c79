// Saves the agent's files in the user's downloads folder. Each file is saved once: a second request shows the saved copy,
// unless the agent has changed the file since.

import { defineStore } from 'pinia'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { ToastSpec } from '#renderer/core/toasts.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { messageOf } from '#shared/outside-values.ts'
import { useOpenDrafts } from '../drafts/open-drafts.ts'
import { awaitWriteBack } from '../drafts/write-backs.ts'
import type { AgentFileRecord } from '../session/types.ts'
import { lastPathSegment } from '../steps/tool-call.ts'
import { fetchFileBytes } from './fetch-file.ts'
import { previewType } from './file-kind.ts'
import { type FileReference, readRosterFile } from './roster.ts'

/** Where the user has requested the file. */
export type DownloadSurface = 'placeholder' | 'modal' | 'pane' | 'card'
/**
 * "reused" means that the earlier copy was shown instead of a new download. "error" is also the
 * result when the user changes during the fetch.
 */
export type DownloadOutcome = 'reused' | 'ok' | 'no_url' | 'error'
export type DownloadedFile = Pick<AgentFileRecord, 'name' | 'path' | 'projectId' | 'downloadUrl'>

/**
 * `mtime` is the one that the project listed when the copy was saved. It is undefined if the file
 * was not listed, and such a copy of a project file is never reused.
 */
type SavedCopy = Readonly<{ path: string; mtime: string | undefined }>
type Request = Readonly<{ file: DownloadedFile; surface: DownloadSurface; forceNew: boolean }>

const TOAST_MS = 6000

const log = getLogger('AgentFiles')

export const downloadAgentFile = (
  file: DownloadedFile,
  surface: DownloadSurface,
  { forceNew = false } = {},
): Promise<DownloadOutcome> => useDownloads().download({ file, surface, forceNew })

/** Reactive. */
export const isAgentFileDownloaded = (file: DownloadedFile): boolean =>
  useDownloads().state.saved.has(agentFileDownloadKey(file))

/** Identifies a file. The query of an address is ignored, because it contains a signature that changes. */
export const agentFileDownloadKey = ({ name, path, projectId, downloadUrl = '' }: DownloadedFile): string =>
  JSON.stringify(projectId ? [projectId, path || name] : [downloadUrl.replace(/[?#].*/s, '')])

const useDownloads = defineStore('agentFileDownloads', () => {
  const user = useUserScope()
  const state = user.state(() => ({ saved: new Map<string, SavedCopy>() as ReadonlyMap<string, SavedCopy> }))
  // Downloads in progress by key, so that simultaneous requests for one file share one result.
  const running = new Map<string, Promise<DownloadOutcome>>()
  // The next user must not join a download that the previous one began.
  user.onSignOut(() => running.clear())

  // Without `copy`, the entry is forgotten. The map is replaced rather than changed, in line with
  // its read-only type.
  const remember = (key: string, copy?: SavedCopy): void => {
    const others = [...state.saved].filter(([other]) => other !== key)
    state.saved = new Map(copy ? [...others, [key, copy]] : others)
  }

  // A request that joins a running download gets that one's result; its own `surface` and
  // `forceNew` have no effect.
  const download = (request: Request): Promise<DownloadOutcome> => {
    const key = agentFileDownloadKey(request.file)
    const begun = running.get(key)
    if (begun) return begun
    const run = save(request, key).finally(() => {
      // After a sign-out, a new download may run under the same key. The old one must not remove
      // that entry when it ends.
      if (running.get(key) === run) running.delete(key)
    })
    running.set(key, run)
    return run
  }

  const save = async ({ file, surface, forceNew }: Request, key: string): Promise<DownloadOutcome> => {
    const isSameUser = user.fence()
    const report = (step: string, more = {}) =>
      track(`agent_file_download_${step}`, { surface, type: previewType(file.name), ...more })
    const showSaved = (spec: ToastSpec, path: string) => {
      const subtext = i18n.global.t('agent.qev.savedTo', { path: displayPath(path) })
      user.showToast({ ...spec, subtext, duration: TOAST_MS })
    }

    report('started')
    const tellFailure = user.prepareFailure()
    const listed = file.projectId ? await findWrittenFile(file.projectId, file) : undefined
    // The listed address comes first, because the one in the request may have expired or belong to
    // an older version.
    const address = listed?.downloadUrl || file.downloadUrl
    const mtime = listed?.mtime
    const copy = forceNew ? undefined : state.saved.get(key)
    // A copy with mtime "1" is reused while the project lists "1"; with "2", or with no mtime, the
    // file is downloaded again. A file outside a project has nothing to compare, so its copy
    // counts as current.
    if (copy && (!file.projectId || (mtime && mtime === copy.mtime))) {
      if (await showInFolder(copy.path)) {
        report('succeeded', { reused_existing: true })
        // Without `forceNew`, this request would find the same copy again and only show it.
        const again = () => download({ file, surface, forceNew: true })
        const action = { label: i18n.global.t('agent.qev.downloadAgain'), onClick: again }
        showSaved({ ...buildToastMessage('agent.qev.alreadyDownloaded'), tone: 'info', action }, copy.path)
        return 'reused'
      }
      // The copy is gone, so its entry is dropped and the download goes on below as if it were the
      // first.
      remember(key)
    }
    // This ends with an event but no toast, unlike the failures below.
    if (!address) {
      report('failed', { reason: 'no_url' })
      return 'no_url'
    }

    // Tells the shared error handling how far the download came; it becomes the reason in the
    // event.
    let stage = 'fetch_failed'
    try {
      const bytes = await fetchFileBytes(address)
      // The bytes belong to the user who asked. If that user has left, nothing is written to disk
      // and no failure is reported.
      if (!isSameUser()) return 'error'
      stage = 'save_failed'
      // Drops the folders: "out/Plan.zip" is saved as "Plan.zip".
      const filename = lastPathSegment(file.name) || file.name
      const saved = await callMain(main => main.nativeAgent?.saveFile({ filename, bytes }))
      // Turns a failed answer into an exception, so that it gets the same log entry, event and
      // toast as a failed fetch.
      if (!saved.success) throw new Error(saved.error.message)
      const { path } = saved.data
      // The file is on disk, but neither its entry nor its toast may reach the next user.
      if (!isSameUser()) return 'ok'
      remember(key, { path, mtime })
      report('succeeded', { reused_existing: false })
      const action = { label: i18n.global.t('agent.qev.showInFolder'), onClick: () => showInFolder(path) }
      showSaved({ ...buildToastMessage('agent.qev.downloaded'), tone: 'success', action }, path)
      return 'ok'
    } catch (error) {
      log.warn(`download failed stage:${stage} err:${messageOf(error)}`)
      report('failed', { reason: stage })
      tellFailure('agent.qev.downloadFailed')
      return 'error'
    }
  }

  return { state, download }
})

/** First saves open drafts, so that the file includes the user's latest changes. */
const findWrittenFile = async (
  projectId: string,
  file: FileReference,
): Promise<AgentFileRecord | undefined> => {
  // The order matters: saving starts the writes, the wait covers only writes that have already
  // been registered, and the list read after them has the address and mtime of the new version.
  useOpenDrafts().saveAllOf(projectId)
  await awaitWriteBack(projectId, file)
  return readRosterFile(projectId, file)
}

const buildToastMessage = (key: string) => ({ text: i18n.global.t(key), logKey: key })

/** Returns false when the file no longer exists. */
const showInFolder = async (path: string): Promise<boolean> => {
  // A failed call counts as a missing file too, so the caller downloads it again.
  const answer = await callMain(main => main.nativeAgent?.revealSavedFile({ path }))
  return answer.success && answer.data.revealed
}

/** Shortens the path of the home folder to "~". */
const displayPath = (path: string): string =>
  path.replace(/^(?:\/home|\/Users|[A-Z]:\\Users)[/\\][^/\\]+(?=[/\\])/, '~')
