import {
  buildAgentAccountResolveAmbiguous,
  buildAgentChatDeleteFailed,
  buildAgentChatDeleteStarted,
  buildAgentChatDeleteSucceeded,
  buildAgentDezarudChatOutcome,
  buildAgentEmailBodyInteraction,
  buildAgentFilePreviewFailed,
  buildAgentFilePreviewStarted,
  buildAgentFilePreviewSucceeded,
  buildAgentFilePreviewUnsupported,
  buildAgentMessageSent,
  buildAgentSlashOtherSkillsExpanded,
  buildAgentSlashSkillSelected,
  buildAgentTodoQuickActionClicked,
  buildAgentTodoQuickActionResult,
  buildAgentTurnCompleted,
} from '#shared/telemetry/agent-events.ts'
import { sending } from './use-tracking.ts'

/** What the screens of the assistant report, an operation an event. */
export const agentTelemetry = {
  messageSent: sending(buildAgentMessageSent),
  emailBodyInteraction: sending(buildAgentEmailBodyInteraction),
  turnCompleted: sending(buildAgentTurnCompleted),
  accountResolveAmbiguous: sending(buildAgentAccountResolveAmbiguous),
  chatDeleteStarted: sending(buildAgentChatDeleteStarted),
  chatDeleteSucceeded: sending(buildAgentChatDeleteSucceeded),
  chatDeleteFailed: sending(buildAgentChatDeleteFailed),
  dezarudChatOutcome: sending(buildAgentDezarudChatOutcome),
  todoQuickActionClicked: sending(buildAgentTodoQuickActionClicked),
  todoQuickActionResult: sending(buildAgentTodoQuickActionResult),
  filePreviewStarted: sending(buildAgentFilePreviewStarted),
  filePreviewSucceeded: sending(buildAgentFilePreviewSucceeded),
  filePreviewFailed: sending(buildAgentFilePreviewFailed),
  filePreviewUnsupported: sending(buildAgentFilePreviewUnsupported),
  slashSkillSelected: sending(buildAgentSlashSkillSelected),
  slashOtherSkillsExpanded: sending(buildAgentSlashOtherSkillsExpanded),
} as const
