// Turns a prompt into the text for the agent, the text of its bubble, and the data that is sent with it.

import type { CalendarAttachPayload } from '#renderer/core/ports/calendar-attachment.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import { askAboutEvent } from '../context/calendar-block.ts'
import { buildEmailContextBlock } from '../context/email-block.ts'
import { toDezarudMentionRef } from '../dezarud/destination.ts'
import { ensureAgentPromptAnchors } from '../prompt-context.ts'
import { toEmailAttachmentSessionState } from '../session/session-state.ts'
import type { EmailAttachmentRef, SendExtras } from '../session/types.ts'
import { buildDezarudHandoff } from './dezarud-handoff.ts'
import type { AgentSubmitPayload } from './prompt/composer-state.ts'
import { foldSkillIntoSeed, toSkillRef } from './prompt/fold-skill.ts'
import { MAXIMUM_TEAM_TEXT_LENGTH } from './prompt/submit.ts'

type Surroundings = Readonly<{
  /** The event that is attached in the composer. */
  event: CalendarAttachPayload | null | undefined
  agentLanguage: string
  /** Whether a team's agent receives the prompt. */
  isForTeam: boolean
  t: (key: string, values?: Readonly<Record<string, string>>) => string
}>

/**
 * The part of the handoff that depends on the kind of context. A calendar event and a prompt
 * without context leave it empty.
 */
type AboutMail = Pick<Parameters<typeof buildDezarudHandoff>[0], 'hasEmailContext' | 'draftContext'>

type Outgoing = Readonly<{ prompt: string; extras: SendExtras }>

/** Leaves space for the note about the draft that the conversation saved last. */
const SPARE_TEAM_TEXT = 500

/**
 * Each kind of context adds its own text to the request and chooses what the bubble shows. All
 * paths end in `send`, so the skill and the destination are treated alike everywhere.
 */
export const composePrompt = (payload: AgentSubmitPayload, surroundings: Surroundings): Outgoing => {
  const { text, images, files, skill, attachContext, dezarudDestination: selection } = payload
  const { event, agentLanguage, isForTeam, t } = surroundings
  // Infinity lets every length comparison succeed, so only prompts for a team's agent are ever
  // shortened.
  const maximumLength = isForTeam ? MAXIMUM_TEAM_TEXT_LENGTH - SPARE_TEAM_TEXT : Number.POSITIVE_INFINITY
  // The agent gets `request`, which includes the skill, while the bubble is built from the
  // unchanged `text`.
  const request = foldSkillIntoSeed(text, skill, agentLanguage)
  const skillLabel = skill && t('agent.home.runSkill', { skill: skill.displayName })

  const hasAttachments = images.length + files.length > 0

  // The skill and the destination come after `...extras`, so they win over fields of the same
  // name.
  const send = (prompt: string, extras: SendExtras, about: AboutMail = {}): Outgoing => ({
    prompt: buildDezarudHandoff({ text: prompt, selection, hasAttachments, ...about }),
    extras: omitUndefined({
      ...extras,
      skill: toSkillRef(skill),
      dezarudMention: toDezarudMentionRef(selection) ?? undefined,
      dezarudDestination: selection ?? undefined,
    }),
  })

  // With a skill, the bubble shows the typed text, or the skill's label if nothing was typed.
  // Without one, `displayText` stays undefined.
  const sendAlone = () => send(request, { displayText: skillLabel ? text || skillLabel : undefined })
  if (!attachContext) return sendAlone()
  switch (attachContext.kind) {
    case 'ai-write':
    case 'send-check': {
      // This value goes to the handoff only. The field of the same name in `extras` is
      // 'current-editor' in both cases.
      const draftContext = attachContext.kind === 'ai-write' ? 'live-snapshot' : 'saved-reference'
      const extras = { draftContext: 'current-editor', displayText: text || attachContext.title } as const
      return send(joinParts(request, attachContext.content), extras, { draftContext })
    }
    case 'email': {
      const { attachment } = attachContext
      // `||` also skips empty strings: without text, skill and subject, `displayText` becomes
      // undefined rather than ''.
      const extras = {
        sessionState: toEmailAttachmentSessionState(attachment),
        emailAttachment: attachment,
        displayText: text || skillLabel || attachment.subject || undefined,
      }
      return send(describeEmail(request, attachment, maximumLength), extras, { hasEmailContext: true })
    }
    case 'calendar':
      // The context holds only the kind and title of the event. Without the event itself there is
      // nothing to describe, so the request goes alone.
      if (!event) return sendAlone()
      return send(askAboutEvent(request, event, maximumLength), {
        displayText: text || skillLabel || event.title || t('agent.chat.calendarEvent'),
      })
  }
}

/**
 * Empty parts are dropped, so an empty request does not leave blank lines at the top: '' and
 * 'Mail' give 'Mail'.
 */
const joinParts = (...parts: readonly string[]): string => parts.filter(Boolean).join('\n\n')

/**
 * Includes the thread completely or not at all; messages are never cut. The limit applies to the
 * request and the thread together.
 */
const describeEmail = (request: string, email: EmailAttachmentRef, maximumLength: number): string => {
  const { threadContext: thread = [] } = email
  // False if the e-mail came without messages, which leads to the same fallback as a thread that
  // is too long.
  const withThread = thread.length > 0 && joinParts(request, buildEmailContextBlock(email, thread))
  // If the messages do not fit, the agent reads them itself.
  return withThread && withThread.length <= maximumLength
    ? withThread
    : ensureAgentPromptAnchors(request, email)
}
