// Opens what the agent has delivered or named: in the side pane of its own screen, and over the window when it is docked
// beside mail or calendar.

import { nextTick, shallowReactive } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { getFileExtension } from '#renderer/core/formats/file-types.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { tellBrowserDidNotOpen } from '#renderer/core/open-link.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import { useAgentFileModalStore } from '../agent-file-modal-store.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import type { ProducedFile } from '../cards/delivered-file.ts'
import { deckFile } from '../decks/deck-file.ts'
import { readVedovudTerminalContent } from '../drafts/draft-binding.ts'
import { isOutdatedText } from '../drafts/end-states.ts'
import { draftKindOf, isTextType, previewType } from '../files/file-kind.ts'
import type { OpenOutcome } from '../files/open-delivered-file.ts'
import type { InboxRules } from '../inbox-rules/use-inbox-rules.ts'
import type { AgentPaneFile } from '../session/types.ts'
import { lastPathSegment } from '../steps/tool-call.ts'
import type { ChatContext, FileActions } from './chat-context.ts'

type Failure = 'no_url' | 'unavailable' | 'timeout'

const log = getLogger('AgentChat')

export const createFileActions = (
  { inputs, projectId, agentReceiver }: Pick<ChatContext, 'inputs' | 'projectId' | 'agentReceiver'>,
  inboxRules: Pick<InboxRules, 'draft'>,
): FileActions => {
  const shell = useNativeAgentShellStore()
  const modal = useAgentFileModalStore()
  const openingFiles = shallowReactive(new Set<string>())
  const isSameUser = shell.fence()

  /** The calendar shows a draft itself that belongs to its open event. */
  const isInCalendar = (): boolean => inputs.active !== false && Boolean(inputs.attachCalendar)

  const showFile = (file: AgentPaneFile): void => {
    if (inputs.embedded) modal.open(file, agentReceiver.value, isInCalendar())
    else shell.openFile(file)
  }
  const openInBrowser = async (url: string): Promise<boolean> => {
    const { success } = await callMain(main => main.nativeAgent?.openFile({ url }))
    return success
  }

  /** Of two cards of one e-mail, that on the agent's own screen would keep the older text, and send it. */
  const closeInSidePane = async (name: string): Promise<void> => {
    const { paneFile } = shell
    const isShown =
      paneFile?.projectId === projectId.value && lastPathSegment(paneFile.name) === lastPathSegment(name)
    if (!isShown || draftKindOf(name) !== 'vedovud') return
    shell.closePane()
    // It saves its last words as it goes, and whoever opens the file waits for that.
    await nextTick()
  }

  const openInHost = async ({ name, path }: ProducedFile): Promise<OpenOutcome> => {
    const file = { name, path }
    if (!inputs.embedded) return shell.openProducedFile(file)
    if (!projectId.value) return 'unavailable'
    await closeInSidePane(name)
    return modal.openProducedFile(projectId.value, file, agentReceiver.value, isInCalendar())
  }

  /**
   * Answers why nothing shows, or nothing when the user sees the file, or has asked for another one since. Where the project
   * does not have it, the text of the agent opens as one of `textProjectId`.
   */
  const open = async (file: ProducedFile, textProjectId: string | null): Promise<Failure | undefined> => {
    const { name, path, kind, content, previewable, openUrl } = file
    if (!previewable) {
      if (!openUrl) return 'no_url'
      return (await openInBrowser(openUrl)) ? undefined : 'unavailable'
    }
    const outcome = kind && !projectId.value ? 'unavailable' : await openInHost(file)
    if (outcome === 'opened' || outcome === 'superseded') return undefined
    if (!kind || !content || outcome !== 'unavailable') return outcome
    // Saved or sent from here, it would undo what the user has written since, or leave a second time.
    const isOutdated = (projectPath: string): boolean => {
      const scope = { projectId: projectId.value ?? '', path: projectPath }
      if (isOutdatedText(scope, content)) return true
      // What this device keeps in its place shows only with the project.
      return !textProjectId && readVedovudTerminalContent(scope, content) !== null
    }
    if (possibleProjectPaths(path ?? '').some(isOutdated)) return outcome
    // The text as the agent wrote it.
    showFile(omitUndefined({ name, path, projectId: textProjectId ?? undefined, kind, content }))
    return undefined
  }

  const openProducedFile = async (file: ProducedFile, textProjectId = projectId.value): Promise<void> => {
    openingFiles.add(file.name)
    const tellFailure = shell.prepareFailure()
    const failure = await open(file, textProjectId)
    openingFiles.delete(file.name)
    if (!failure || !isSameUser()) return
    const logKey = 'agent.qev.openFailed'
    tellFailure(logKey, i18n.global.t(logKey, { name: file.name }))
    reportFailure(file, failure)
  }

  return {
    openingFiles,
    openProducedFile,

    openFile(file) {
      const { name: path, kind, content } = file
      if (kind !== 'file' || hasOwnText(file)) return showFile(file)
      const name = lastPathSegment(path)
      const stored = { name, path, kind: draftKindOf(path), content, previewable: true }
      // The project takes no text for the agent's own path, and what cannot be saved holds up all messages to the agent.
      void openProducedFile(omitUndefined(stored), path.startsWith('/') ? null : projectId.value)
    },

    openRuleSample({ id, subject }) {
      if (!inboxRules.draft) return
      showFile({
        name: subject || i18n.global.t('agent.qev.noSubject'),
        kind: 'email',
        _emailEnvelope: {
          platform: inboxRules.draft.provider,
          account_email: inboxRules.draft.account,
          account_id: '',
          message_id: id,
          thread_id: '',
          ...(subject && { subject }),
        },
      })
    },

    previewRenderResult({ kind, ...deck }) {
      if (!deck.projectId || !deck.name) return
      track('ai_agent_render_card_previewed', { kind })
      showFile(deckFile(deck))
    },
    openRenderResult: ({ url }) =>
      void openInBrowser(url).then(isOpened => isOpened || tellBrowserDidNotOpen()),
  }
}

/** A step shows the file as it was then, if it knows the text. What a tool tells of a picture or PDF is none. */
const hasOwnText = ({ name, content }: AgentPaneFile): boolean =>
  content !== undefined && isTextType(previewType(name)) && !draftKindOf(name)

/** The agent's own path begins outside of the project, and where that begins, only its files could tell. */
const possibleProjectPaths = (path: string): readonly string[] =>
  path.startsWith('/') ? path.split('/').map((_, depth, parts) => parts.slice(depth).join('/')) : [path]

/** Its name and path may tell of the user, and the log can leave the machine. */
const reportFailure = (file: ProducedFile, reason: Failure): void => {
  const { name, path } = file
  const kind = file.kind ?? previewType(name)
  const has_snapshot = Boolean(file.content)
  track('agent_file_open_failed', { kind, reason, nested: Boolean(path) && path !== name, has_snapshot })
  log.warn(
    `[AgentChat] produced file open failed reason:${reason} name:*.${getFileExtension(name)} path:${path ? 'yes' : '-'} kind:${kind} has_snapshot:${has_snapshot}`,
  )
}
