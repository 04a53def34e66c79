// What becomes of a prompt that the user sends: the text for the agent, what stands in its bubble, and what goes along.

import type { CalendarAttachPayload } from '#renderer/core/ports/calendar-attachment.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import { buildCalendarContextBlock } from '../context/calendar-block.ts'
import { buildEmailContextBlock } from '../context/email-block.ts'
import { toDezarudMentionRef } from '../dezarud/destination.ts'
import { ensureAgentPromptAnchors } from '../prompt-context.ts'
import { toEmailAttachmentSessionState } from '../session/session-state.ts'
import type { EmailAttachmentRef, SendExtras } from '../session/types.ts'
import type { AgentSubmitPayload } from './prompt/composer-state.ts'
import { foldSkillIntoSeed, toSkillRef } from './prompt/fold-skill.ts'

type Surroundings = Readonly<{
  /** The event that the composer has attached. */
  event: CalendarAttachPayload | null | undefined
  agentLanguage: string
  t: (key: string, values?: Readonly<Record<string, string>>) => string
}>

type Outgoing = Readonly<{ prompt: string; extras: SendExtras }>

export const composePrompt = (payload: AgentSubmitPayload, surroundings: Surroundings): Outgoing => {
  const { text, skill, attachContext, dezarudDestination } = payload
  const { event, agentLanguage, t } = surroundings
  const request = foldSkillIntoSeed(text, skill, agentLanguage)
  const skillLabel = skill && t('agent.home.runSkill', { skill: skill.displayName })

  const send = (prompt: string, extras: SendExtras): Outgoing => ({
    prompt: prompt.trim(),
    extras: omitUndefined({
      ...extras,
      skill: toSkillRef(skill),
      dezarudMention: toDezarudMentionRef(dezarudDestination) ?? undefined,
    }),
  })

  switch (attachContext?.kind) {
    case 'ai-write':
    case 'send-check':
      return send(joinParts(request, attachContext.content), {
        draftContext: 'current-editor',
        displayText: text || attachContext.title,
      })
    case 'email': {
      const { attachment } = attachContext
      return send(aboutEmail(request, attachment), {
        sessionState: toEmailAttachmentSessionState(attachment),
        emailAttachment: attachment,
        displayText: text || skillLabel || attachment.subject || undefined,
      })
    }
    case 'calendar':
      if (event)
        return send(joinParts(request, buildCalendarContextBlock(event)), {
          displayText: text || skillLabel || event.title || t('agent.chat.calendarEvent'),
        })
  }
  return send(request, { displayText: skillLabel ? text || skillLabel : undefined })
}

const joinParts = (...parts: readonly string[]): string => parts.filter(Boolean).join('\n\n')

const aboutEmail = (request: string, email: EmailAttachmentRef): string =>
  email.threadContext?.length
    ? joinParts(request, buildEmailContextBlock(email, email.threadContext))
    : ensureAgentPromptAnchors(request, email)
