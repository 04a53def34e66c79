// The pane beside a chat, which shows one delivered file or the list of all files.

import { computed } from 'vue'
import { listenToMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { ProjectFileEntry } from '#shared/types/agent-home.ts'
import { awaitWriteBack } from '../drafts/write-backs.ts'
import { fetchFileText } from '../files/fetch-text.ts'
import { draftKindOf, isTextType, previewType } from '../files/file-kind.ts'
import { type OpenOutcome, openDeliveredFile } from '../files/open-delivered-file.ts'
import { type FileReference, findRosterFile, readRoster } from '../files/roster.ts'
import type { AgentPaneFile } from '../session/types.ts'
import type { chatFiles } from './chat-files.ts'
import type { ShellContext } from './context.ts'

/** Addresses in older lists may have expired. */
const ROSTER_URL_MAX_AGE_MS = 45 * 60 * 1000

/** For drafts, a known address can lead to the text from before the last save. */
const isDraft = ({ name }: FileReference): boolean => draftKindOf(name) !== undefined

type Pane = Readonly<{
  file?: AgentPaneFile
  files?: readonly ProjectFileEntry[]
  selectedName?: string
  isLoading?: boolean
}>

export const sidePane = ({
  user,
  state,
  internal,
  generations,
  log,
  isGenerating,
  actions,
}: ShellContext<typeof chatFiles>) => {
  const fill = ({ file, files = [], selectedName = '', isLoading = false }: Pane): void => {
    state.paneFile = file ?? null
    state.paneFiles = files
    state.paneSelectedName = selectedName
    state.paneLoading = isLoading
  }

  /** Replaces the content of the pane. The returned function tells whether something else has replaced it since. */
  const begin = (pane: Pane): (() => boolean) => {
    const number = ++generations.paneSeq
    fill(pane)
    return () => number !== generations.paneSeq
  }

  const show = (file: AgentPaneFile): void => {
    state.paneFile = file
    state.paneLoading = false
  }

  /** Adds the open conversation, so that changes are written back to it and never to an earlier one. */
  const openProject = (): Pick<AgentPaneFile, 'projectId'> =>
    state.chatProjectId ? { projectId: state.chatProjectId } : {}

  const closePane = (): void => void begin({})

  /** When the list of files on screen was loaded. */
  let listedAtMs = 0

  // A file that the agent delivers again gets a new address. The known one leads to the previous version.
  const isAgentAtWork = (): boolean => state.chatProjectId !== null && isGenerating(state.chatProjectId)
  listenToMain(main =>
    main.nativeAgent?.onConversationEnded(({ projectId }) => {
      if (projectId !== state.chatProjectId) return
      listedAtMs = 0
      internal.chatFilesFetchedAt = 0
    }),
  )

  return {
    paneOpen: computed(() => state.paneFile !== null || state.paneFiles.length > 0 || state.paneLoading),
    closePane,

    /** A text without a project may be only a part of the file, so it is never written back. */
    openFile({ projectId, ...file }: AgentPaneFile): void {
      const isPart = file.content !== undefined && !projectId
      begin({ file: { ...file, ...(!isPart && openProject()) }, selectedName: file.name })
    },

    openProducedFile(reference: FileReference): Promise<OpenOutcome> {
      const projectId = state.chatProjectId
      generations.paneSeq++

      const findRoster = async () => {
        const known = state.chatFiles
        const isListed = findRosterFile(known, reference) !== undefined
        const isFresh =
          !isDraft(reference) &&
          !isAgentAtWork() &&
          Date.now() - internal.chatFilesFetchedAt <= ROSTER_URL_MAX_AGE_MS
        if (!projectId || (isListed && isFresh)) return known
        const files = await actions.refreshChatFiles(projectId)
        return isListed && !isDraft(reference) && !findRosterFile(files, reference) ? known : files
      }

      return openDeliveredFile(reference, {
        warn: line => log.warn(`[NativeAgentShellStore] ${line}`),
        projectId,
        currentNumber: () => generations.paneSeq,
        isLoading: () => state.paneLoading,
        findRoster,
        readFreshRoster: async () => (projectId ? actions.refreshChatFiles(projectId) : []),
        begin: ({ name }, needsText) => fill({ selectedName: name, isLoading: needsText }),
        show,
        close: closePane,
      })
    },

    async openBrowser(projectId: string): Promise<void> {
      if (!projectId) return
      const isOvertaken = begin({ isLoading: true })
      const tellFailure = user.prepareFailure()
      listedAtMs = Date.now()
      const files = await readRoster(projectId)
      if (isOvertaken()) return
      fill({ files: files ?? [] })
      if (!files) tellFailure('agent.header.filesUnavailable')
    },

    /** Keeps the list of files visible. */
    async selectBrowseFile({ name, path, kind, size, downloadUrl }: ProjectFileEntry): Promise<void> {
      const needsText = Boolean(downloadUrl) && isTextType(previewType(name))
      const tellFailure = user.prepareFailure()
      const hasOldAddress = isAgentAtWork() || Date.now() - listedAtMs > ROSTER_URL_MAX_AGE_MS
      const isOvertaken = begin({
        ...(needsText && state.paneFile && { file: state.paneFile }),
        files: state.paneFiles,
        selectedName: name,
        isLoading: needsText || hasOldAddress,
      })
      const file = { name, path, kind, downloadUrl }
      const findFreshUrl = async () => {
        if (!state.chatProjectId) return
        const files = await actions.refreshChatFiles(state.chatProjectId)
        return findRosterFile(files, { name, path })?.downloadUrl
      }
      if (!needsText) {
        // A picture itself requests a new address when this one fails.
        const freshUrl = hasOldAddress ? await findFreshUrl() : undefined
        if (!isOvertaken()) show({ ...file, downloadUrl: freshUrl || downloadUrl, ...openProject() })
        return
      }
      await awaitWriteBack(state.chatProjectId, { name, path })
      const mayBeOutdated = hasOldAddress || isDraft({ name })
      const freshUrl = mayBeOutdated && !isOvertaken() ? await findFreshUrl() : undefined
      const text = await fetchFileText({
        downloadUrl: freshUrl || (isDraft({ name }) ? '' : downloadUrl),
        findFreshUrl,
        isStale: isOvertaken,
      })
      if (!text) return
      show({ ...file, ...text, ...openProject() })
      const logKey = 'agent.qev.openFailed'
      if (!text.content && size !== 0) tellFailure(logKey, i18n.global.t(logKey, { name }))
    },
  }
}
