// A conversation over the running application's window, on its real bridge, drawn with the cards that ask the user for
// something. `agent-cards-window.ts` puts this into the page and drives it.

import { until } from '@vueuse/core'
import { createPinia, type Pinia, type Store, setActivePinia } from 'pinia'
import { type App, createApp, h, shallowReactive, type VNode, watch } from 'vue'
import { aggregateBlocks } from '#renderer/agent/blocks/aggregate.ts'
import { liveInteractiveCallIds } from '#renderer/agent/blocks/live-state.ts'
import { attachVedovudSourcesToTurns } from '#renderer/agent/blocks/turn-sources.ts'
import { loadQuestionAnswered, persistConnectAgainTold } from '#renderer/agent/cards/card-records.ts'
import type { ProducedFile } from '#renderer/agent/cards/delivered-file.ts'
import DeliveredFiles from '#renderer/agent/cards/delivered-files.vue'
import EmailReferences from '#renderer/agent/cards/email-references.vue'
import HtmlArtifactCard from '#renderer/agent/cards/html-page-card.vue'
import ImapConnectAgain from '#renderer/agent/cards/imap-connect-again.vue'
import ImapConnectorCard from '#renderer/agent/cards/imap-connector-card.vue'
import { imapConnectAgainSetup, parseImapConnectorSetup } from '#renderer/agent/cards/imap-setup-question.ts'
import PermissionCard from '#renderer/agent/cards/permission-card.vue'
import QuestionCard from '#renderer/agent/cards/question-card.vue'
import QuestionPanel from '#renderer/agent/cards/question-panel.vue'
import RenderResultCard from '#renderer/agent/cards/render-result-card.vue'
import RenderStatusRow from '#renderer/agent/cards/render-status-row.vue'
import TaskCard from '#renderer/agent/cards/task/task-card.vue'
import TurnActions from '#renderer/agent/cards/turn/turn-actions.vue'
import WidgetCard from '#renderer/agent/cards/widget-card.vue'
import { type ImapCardResult, useImapAgentCardStore } from '#renderer/agent/imap-agent-card.ts'
import type { InteractiveBlock, RenderResultBlock } from '#renderer/agent/session/types.ts'
import { useConversation } from '#renderer/agent/session/use-conversation.ts'
import AssistantAnswer from '#renderer/agent/transcript/assistant-answer.vue'
import UserTurn from '#renderer/agent/transcript/user-turn.vue'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n, initI18n } from '#renderer/core/i18n/i18n.ts'

type Conversation = ReturnType<typeof useConversation>

const place = document.body.appendChild(document.createElement('main'))
place.className = 'pane'
place.style.cssText =
  'position: fixed; inset: 0 0 0 auto; inline-size: 420px; z-index: 9; overflow: auto; padding: 16px; display: block'

let app: App | undefined
/**
 * Set by the setup of Transcript while it mounts, which is how `open` gets hold of the
 * conversation.
 */
let shown: Conversation | undefined

/** The window's own frame opens the settings. This script has stores of its own, so requests and results are passed on. */
const joinSettings = (): void => {
  // Vue keeps the mounted application on its root element, and Pinia keeps its stores by id in
  // `_s`. This reaches the window's store without importing it, since an import here would give
  // this script's own.
  const root = document.querySelector('#app') as unknown as { __vue_app__: App }
  const { _s: stores } = root.__vue_app__.config.globalProperties.$pinia as Pinia & {
    _s: ReadonlyMap<string, Store & ReturnType<typeof useImapAgentCardStore>>
  }
  const theirs = stores.get('imapAgentCard')
  const own = useImapAgentCardStore()
  if (!theirs) throw new Error('The window has no settings')
  watch(
    () => own.openNonce,
    () => own.openTarget && theirs.requestOpen(own.openTarget),
    { flush: 'sync' },
  )
  // Pinia calls this before the body of the action runs, so the conversation's store is given the
  // result first.
  theirs.$onAction(({ name, args }) => {
    if (name === 'resolve') own.resolve(args[0] as ImapCardResult)
  })
}

/**
 * A result with data gets a card. Without data, a success or a repeated failure draws nothing, and
 * any other state gets a status row.
 */
const drawResult = (block: RenderResultBlock, projectId: string | null): VNode | null => {
  const { key, data, state, kind, quietFailure: quiet } = block
  if (data) return h(RenderResultCard, { key, data, projectId })
  return state === 'success' || block.repeatFailure ? null : h(RenderStatusRow, { key, state, kind, quiet })
}

const Transcript = {
  setup() {
    const conversation = useConversation()
    conversation.subscribe()
    shown = conversation
    // Holds the answers given since this conversation was mounted. The saved records cover those
    // from before, for example after a reopen.
    const answered = shallowReactive(new Set<string>())
    const isAnswered = (callId: string) => answered.has(callId) || loadQuestionAnswered(callId)
    const answering = {
      onSubmit: conversation.answerQuestion,
      onOptimistic: (callId: string) => void answered.add(callId),
    }

    // Keyed by the skill's name. A failed install removes its entry, which returns the skill to
    // the state before the first try.
    const skillInstallStates = shallowReactive(new Map<string, 'installing' | 'installed'>())
    const install = async (name: string, path: string, projectId: string): Promise<void> => {
      skillInstallStates.set(name, 'installing')
      const answer = await callMain(main => main.nativeAgent?.skillInstallFromProject({ projectId, path }))
      if (answer.success) skillInstallStates.set(name, 'installed')
      else skillInstallStates.delete(name)
    }

    const drawRequest = (
      { key, toolCall, resultMessage: message }: InteractiveBlock,
      live: ReadonlySet<string>,
      dockedId: string | undefined,
    ): VNode => {
      // A request outside the live set can still be seen but no longer answered.
      const readOnly = !live.has(toolCall.id)
      if (toolCall.function.name !== 'question')
        return h(PermissionCard, { key, toolCall, message, readOnly, onReply: conversation.answerPermission })
      const isDocked = toolCall.id === dockedId
      // The mark of a local answer counts only until the result message arrives. From then on the
      // message decides what the card shows.
      const optimisticAnswered = !message && isAnswered(toolCall.id)
      const setup = imapConnectAgainSetup(toolCall, message, isDocked || optimisticAnswered)
      // The outcome of the connection goes to the agent as an ordinary message of the user in this
      // conversation.
      const tell = (text: string) => void conversation.send(text)
      return h('div', { key }, [
        h(QuestionCard, { toolCall, message, readOnly, isDocked, optimisticAnswered }),
        setup &&
          h(ImapConnectAgain, {
            callId: toolCall.id,
            setup,
            onConnected(address: string) {
              persistConnectAgainTold(toolCall.id)
              tell(`hello, ${address} is connected`)
            },
            onHandedBack: (_: string, facts: string) => tell(`hello, I need help:\n${facts}`),
          }),
      ])
    }

    // Runs again whenever the messages, the busy state or another reactive value read here
    // changes. The blocks are built anew each time, and their keys let Vue keep the components
    // that are already there.
    return () => {
      const blocks = attachVedovudSourcesToTurns(
        aggregateBlocks(conversation.messages.value),
        conversation.busy.value,
      )
      const live = liveInteractiveCallIds(blocks, conversation.canInteract.value)
      // Only the last live question is docked below the transcript. If the second and the fifth
      // block are both live questions, the fifth is docked and the second is drawn in its place
      // with isDocked false.
      const docked = blocks.findLast(
        block =>
          block.type === 'interactive' &&
          block.toolCall.function.name === 'question' &&
          live.has(block.toolCall.id),
      ) as InteractiveBlock | undefined
      const toolCall = docked?.toolCall
      // Decides the form of the docked question: the connector card if the call parses as a
      // connector setup, otherwise the question panel, never both.
      const setup = toolCall && parseImapConnectorSetup(toolCall)
      const drawn = blocks.map(block => {
        const { key } = block
        if (block.type === 'user') return h(UserTurn, { key, text: block.content })
        if (block.type === 'prose') return h(AssistantAnswer, { key, content: block.content })
        const projectId = conversation.projectId.value
        if (block.type === 'turn-actions')
          return h(TurnActions, { key, text: block.text, msgId: block.msgId, projectId })
        if (block.type === 'turn-email-sources') return h(EmailReferences, { ...block, key })
        if (block.type === 'turn-files')
          return h(DeliveredFiles, {
            key,
            files: block.files,
            projectId,
            allowSkillInstall: true,
            skillInstallStates,
            onInstallSkill: ({ name, path }: ProducedFile) => install(name, path, projectId ?? ''),
          })
        if (block.type === 'html-artifact') return h(HtmlArtifactCard, { key, artifact: block.artifact })
        if (block.type === 'widget') return h(WidgetCard, { ...block, key })
        if (block.type === 'render-result') return drawResult(block, projectId)
        if (block.type === 'task') {
          // This toolCall belongs to the task and hides the outer one, which is the docked
          // question.
          const { toolCall, resultMessage: message } = block
          return h(TaskCard, { key, toolCall, message, projectId, isAsking: conversation.busy.value })
        }
        // All other drawn types have returned by now, so a block of an unknown type draws nothing.
        return block.type === 'interactive' ? drawRequest(block, live, toolCall?.id) : null
      })
      return h('div', { style: 'display: grid; grid-template-columns: minmax(0, 1fr); gap: 12px' }, [
        ...drawn,
        setup && h(ImapConnectorCard, { key: toolCall.id, toolCall, setup, ...answering }),
        toolCall && !setup && h(QuestionPanel, { key: toolCall.id, toolCall, ...answering }),
      ])
    }
  },
}

/** In the place of the conversation before. */
const open = (): Conversation => {
  // The old application must leave `place` before the next one mounts there, and its conversation
  // is disposed of separately.
  app?.unmount()
  shown?.dispose()
  const pinia = createPinia()
  // joinSettings uses a store outside any component, where Pinia can find it only through the
  // active instance. It runs before the mount, so that requests from the first drawing are passed
  // on too.
  setActivePinia(pinia)
  joinSettings()
  app = createApp(Transcript).use(pinia).use(i18n)
  app.mount(place)
  if (!shown) throw new Error('The conversation did not open')
  return shown
}

const host = {
  /** Settles as soon as the conversation has its project. */
  async start(prompt: string): Promise<string | null> {
    const conversation = open()
    conversation.startNew(prompt)
    // Waits without a time limit, and returns while the agent may still be answering.
    await until(conversation.projectId).not.toBeNull()
    return conversation.projectId.value
  },
  async reopen(projectId: string): Promise<void> {
    const conversation = open()
    await conversation.resumeProject(projectId)
    // The resumed conversation can be driven only once its status is ready, so the caller is held
    // until then.
    await until(conversation.status).toBe('ready')
  },
}

void initI18n()
Object.assign(window, { agentCardsHost: host })
