// Opens files that the agent has delivered or named: in the side pane on the agent's own screen, or over the window when the
// agent is in a column beside mail or calendar.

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

  /** The calendar itself shows a draft that belongs to its open event. */
  const isInCalendar = (): boolean => inputs.active !== false && Boolean(inputs.attachCalendar)

  const showFile = (file: AgentPaneFile): void => {
    if (inputs.embedded) modal.open(file, agentReceiver.value, isInCalendar())
    else shell.openFile(file)
  }
  const openInBrowser = async (url: string): Promise<boolean> => {
    const { success } = await callMain(main => main.nativeAgent?.openFile({ url }))
    return success
  }

  /**
   * Closes the card of the same e-mail on the agent's own screen, which would otherwise keep the older text and could send
   * it.
   */
  const closeInSidePane = async (name: string): Promise<void> => {
    const { paneFile } = shell
    const isShown =
      paneFile?.projectId === projectId.value && lastPathSegment(paneFile.name) === lastPathSegment(name)
    if (!isShown || draftKindOf(name) !== 'vedovud') return
    shell.closePane()
    // The closing card saves the last changes, and opening the file waits for that.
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
   * Returns why nothing opens, or undefined when the file is open or the user has requested another one. If the project does
   * not have the file, the agent's text opens instead, as a file of `textProjectId`.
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
    // An outdated text must not open: saving it would undo later changes, and sending it would send the e-mail twice.
    const isOutdated = (projectPath: string): boolean => {
      const scope = { projectId: projectId.value ?? '', path: projectPath }
      if (isOutdatedText(scope, content)) return true
      // The text that this device has stored instead only shows together with the project.
      return !textProjectId && readVedovudTerminalContent(scope, content) !== null
    }
    if (possibleProjectPaths(path ?? '').some(isOutdated)) return outcome
    // Opens the original text of the agent.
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
      // The project cannot store a file under the agent's absolute path, and a text that cannot be saved would hold up all
      // messages to the agent.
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

/**
 * Whether to show the text of the step itself, which is the file as it was then. For pictures and PDFs, the tool's output is
 * only a description.
 */
const hasOwnText = ({ name, content }: AgentPaneFile): boolean =>
  content !== undefined && isTextType(previewType(name)) && !draftKindOf(name)

/**
 * An absolute path of the agent begins outside the project. Where the project begins in it is unknown, so every ending of the
 * path is possible.
 */
const possibleProjectPaths = (path: string): readonly string[] =>
  path.startsWith('/') ? path.split('/').map((_, depth, parts) => parts.slice(depth).join('/')) : [path]

/** Leaves out the name and the path: they can contain personal information, and logs may be sent to support. */
const reportFailure = (file: ProducedFile, reason: Failure): void => {
  const { name, path } = file
  const kind = file.kind ?? previewType(name)
  const has_snapshot = Boolean(file.content)
  track('agent_file_open_failed', { kind, reason, nested: Boolean(path) && path !== name, has_snapshot })
  log.warn(
    `[AgentChat] produced file open failed reason:${reason} name:*.${getFileExtension(name)} path:${path ? 'yes' : '-'} kind:${kind} has_snapshot:${has_snapshot}`,
  )
}
