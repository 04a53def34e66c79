// Draws each type of transcript block.

import { type FunctionalComponent, h, type VNodeChild } from 'vue'
import { EMAIL_RULE_FENCE } from '#shared/agent/rule-formats.ts'
import { hideBlocks } from '../blocks/hidden-blocks.ts'
import DeliveredFiles from '../cards/delivered-files.vue'
import EmailReferences from '../cards/email-references.vue'
import HtmlArtifactCard from '../cards/html-page-card.vue'
import ImapConnectAgain from '../cards/imap-connect-again.vue'
import { imapConnectAgainSetup } from '../cards/imap-setup-question.ts'
import PermissionCard from '../cards/permission-card.vue'
import QuestionCard from '../cards/question-card.vue'
import RenderResultCard from '../cards/render-result-card.vue'
import RenderStatusRow from '../cards/render-status-row.vue'
import TaskCard from '../cards/task/task-card.vue'
import { requestIdOf } from '../cards/tool-request.ts'
import TurnActions from '../cards/turn/turn-actions.vue'
import WidgetCard from '../cards/widget-card.vue'
import InboxRulesCard from '../inbox-rules/inbox-rules-card.vue'
import InboxRulesReceipt from '../inbox-rules/inbox-rules-receipt.vue'
import { hideInboxRulesBlocks } from '../inbox-rules/proposal.ts'
import type { InteractiveBlock, TranscriptBlock } from '../session/types.ts'
import StepGroup from '../steps/step-group.vue'
import AssistantAnswer from '../transcript/assistant-answer.vue'
import BootCard from '../transcript/boot-card.vue'
import PlanPanel from '../transcript/plan-panel.vue'
import UndeliveredNote from '../transcript/undelivered-note.vue'
import UserTurn from '../transcript/user-turn.vue'
import type { CardContext } from './chat-context.ts'

/**
 * The union of the `type` tags of all transcript blocks. It supplies the keys of `BlockViews`, so
 * a new kind of block must get a view before the code type-checks.
 */
type BlockType = TranscriptBlock['type']
type BlockViews = {
  readonly [Type in BlockType]: (
    block: Extract<TranscriptBlock, { type: Type }>,
    chat: CardContext,
  ) => VNodeChild
}

/**
 * Draws the question card in every case and puts the IMAP card below it when `setup` is truthy. A
 * falsy entry in the returned array draws nothing. The `interactive` view calls this for tool
 * calls named `question`.
 */
const drawQuestion = ({ toolCall, resultMessage: message }: InteractiveBlock, chat: CardContext) => {
  const { id } = toolCall
  const { executionBlocked, loadingHistory } = chat.conversation
  const isDocked = chat.question.value?.id === id
  // Covers the gap between the user's answer and its result. Without a message and with
  // `isAnswered(id)` true this is true; once the message arrives it turns false and the card goes
  // by the message.
  const optimisticAnswered = !message && chat.isAnswered(id)
  // While execution is blocked or the history is still loading, `setup` is false without
  // `imapConnectAgainSetup` being called, so no account can be connected from here.
  const canConnect = !executionBlocked.value && !loadingHistory.value
  const setup = canConnect && imapConnectAgainSetup(toolCall, message, isDocked || optimisticAnswered)
  return [
    h(QuestionCard, { toolCall, message, optimisticAnswered, isDocked, readOnly: !chat.isLive(id) }),
    setup &&
      h(ImapConnectAgain, {
        callId: id,
        setup,
        // The card knows only the address. The id of the question is added here, so that the
        // report can name the call that it belongs to.
        onConnected: (address: string) => chat.reportConnected(id, address),
        onHandedBack: chat.reportHandedBack,
      }),
  ]
}

/**
 * Removes what cards show in its place: proposals for inbox rules in every case, drafts of e-mail
 * rules only while `hidesRuleDrafts` is true. Prose and the copied text of a turn both go through
 * here, so they hide the same blocks.
 */
const shownText = (content: string, { hidesRuleDrafts }: CardContext): string => {
  const text = hideInboxRulesBlocks(content)
  return hidesRuleDrafts.value ? hideBlocks(text, EMAIL_RULE_FENCE) : text
}

/**
 * `BlockView` looks up the entry by `block.type` and has to cast, because TypeScript cannot tie
 * the key to the argument. The mapped type on this table is therefore what keeps views and blocks
 * matched.
 */
const VIEWS: BlockViews = {
  // The undelivered note is matched by `msgId`, the boot card by the block's `key`. The boot card
  // therefore appears only below the message that began the last turn, and only while `boot` has a
  // value.
  user({ key, msgId, content: text, images, files, skill, ...attached }, chat) {
    const { emailAttachment, calendarAttachment, dezarudMention } = attached
    const { boot, busy, executionBlocked, undeliveredMessageId } = chat.conversation
    return [
      h(UserTurn, { text, images, files, emailAttachment, calendarAttachment, skill, dezarudMention }),
      undeliveredMessageId.value === msgId &&
        h(UndeliveredNote, {
          isBlocked: busy.value || executionBlocked.value,
          onSendAgain: chat.sendUndelivered,
        }),
      chat.turnKey.value === key && boot.value && h(BootCard, { boot: boot.value }),
    ]
  },

  // Receipts are looked up with the raw `content`, not with the shortened text, so blocks hidden
  // from the reader still count there. Each receipt is keyed by `batch.at`, which must differ
  // between the batches of one block.
  prose: ({ key, msgId, content }, chat) => [
    h(AssistantAnswer, {
      content: shownText(content, chat),
      streaming: chat.growingMessageId.value === msgId,
    }),
    chat.inboxRulesKey.value === key &&
      h(InboxRulesCard, {
        inline: true,
        rules: chat.inboxRules,
        updating: chat.conversation.busy.value,
        onExample: chat.fillComposer,
        onOpenEmail: chat.openRuleSample,
      }),
    chat.inboxRules.receiptsFor(msgId, content).map(batch => h(InboxRulesReceipt, { key: batch.at, batch })),
  ],

  'turn-email-sources': (block, chat) =>
    h(EmailReferences, {
      references: block.references,
      scanTotal: block.scanTotal,
      unavailableReason: block.unavailableReason,
      isBlocked: chat.conversation.busy.value || chat.conversation.executionBlocked.value,
      onOpenFile: chat.openFile,
      // Wrapped so that the handler passes this block's sources, whatever arguments the card
      // emits.
      onFilterRelevant: () => chat.filterRelevant(block),
    }),

  'step-group': ({ key, items }, chat) =>
    h(StepGroup, {
      items,
      isAsking: chat.isAwaited(key),
      onOpenFile: chat.openFile,
    }),

  // Any tool call not named `question` is drawn as a request for permission. Refusals are looked
  // up by `requestIdOf`, while `isLive` takes the id of the tool call, so the two ids must not be
  // swapped.
  interactive(block, chat) {
    const { toolCall, resultMessage: message } = block
    if (toolCall.function.name === 'question') return drawQuestion(block, chat)
    return h(PermissionCard, {
      toolCall,
      message,
      readOnly: !chat.isLive(toolCall.id),
      isRefused: chat.conversation.refusedRequests.value.includes(requestIdOf(toolCall)),
      onReply: chat.conversation.answerPermission,
    })
  },

  task: ({ key, toolCall, resultMessage: message }, chat) =>
    h(TaskCard, {
      toolCall,
      message,
      isAsking: chat.isAwaited(key),
      projectId: chat.projectId.value,
      onWatchLive: chat.watchLive,
      onOpenFile: chat.openFile,
    }),

  todo: ({ key, toolCall }, chat) => h(PlanPanel, { toolCall, isAsking: chat.isAwaited(key) }),
  'html-artifact': ({ artifact }) => h(HtmlArtifactCard, { artifact }),
  widget: ({ widgetCode, title }) => h(WidgetCard, { widgetCode, title }),

  'render-result'({ key, data, state, kind, quietFailure: quiet, repeatFailure }, chat) {
    // Data takes precedence over `state`: a result that has data gets its full card even if its
    // state is `error`.
    if (data)
      return h(RenderResultCard, {
        data,
        projectId: chat.projectId.value,
        onPreview: chat.previewRenderResult,
        onOpen: chat.openRenderResult,
      })
    // A success without data has nothing to show, and a repeated failure gets no row of its own.
    if (state === 'success' || repeatFailure) return null
    // An error keeps its row after the turn. Another state, such as one still pending, has a row
    // only while the turn works on this block, so stopping the turn removes it.
    return state === 'error' || chat.isAwaited(key) ? h(RenderStatusRow, { state, kind, quiet }) : null
  },

  // The card of the turn's sources lists these e-mails.
  'email-reference-result': () => null,

  'turn-files': ({ files }, chat) =>
    h(DeliveredFiles, {
      files,
      projectId: chat.projectId.value,
      openingFiles: chat.openingFiles,
      skillInstallStates: chat.skillInstallStates,
      allowSkillInstall: chat.canInstallSkills.value,
      isDownloaded: chat.isSkillDownloaded,
      onOpenFile: chat.openProducedFile,
      onInstallSkill: chat.installSkill,
      onDownloadSkill: chat.downloadSkill,
    }),

  // Left out while the turn is running: an answer can only be rated once it is complete.
  'turn-actions': ({ key, text, msgId }, chat) =>
    chat.runningEndKey.value === key
      ? null
      : h(TurnActions, {
          // The line break completes the last line. Otherwise the end of a code block could be taken for the beginning of a
          // hidden block.
          text: shownText(`${text}\n`, chat).trim(),
          msgId,
          projectId: chat.conversation.projectId.value,
        }),
}

/** Redrawn only when the block changes, or something that its view reads from `chat`. */
export const BlockView: FunctionalComponent<Readonly<{ block: TranscriptBlock; chat: CardContext }>> = ({
  block,
  chat,
}) => (VIEWS[block.type] as BlockViews[BlockType])(block as never, chat)

// A functional component has to declare its props at run time. Both names are listed here so that
// Vue treats anything else passed to it as an attribute.
BlockView.props = ['block', 'chat']
