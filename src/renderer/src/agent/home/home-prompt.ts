// The prompt on the home. Besides the user's text it can have a subject: a to-do, an e-mail or an event, which applies to a
// single prompt.

import { defineStore } from 'pinia'
import { nextTick, type Ref } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { AgentAttachment } from '#renderer/core/ports/agent-attach-port.ts'
import type { CalendarAttachPayload } from '#renderer/core/ports/calendar-attachment.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { TODO_CONTEXT_OPENING } from '#shared/agent/prompt-metadata.ts'
import type { AgentTodo, TodoMeta } from '#shared/types/agent-todo.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import type {
  AgentPromptComposer,
  AgentSubmitPayload,
  SkillSelection,
} from '../chat/prompt/composer-state.ts'
import { MAXIMUM_TEAM_TEXT_LENGTH } from '../chat/prompt/submit.ts'
import type { PromptSubject } from '../chat/unsent-prompt.ts'
import { askAboutEvent } from '../context/calendar-block.ts'
import { buildEmailContextBlock } from '../context/email-block.ts'
import { todoBriefForChatSeed } from '../context/todo-seed.ts'
import { buildEmailAttachment, ensureAgentPromptAnchors } from '../prompt-context.ts'
import { toEmailAttachmentSessionState } from '../session/session-state.ts'
import type { EmailAttachmentRef } from '../session/types.ts'

/** The first message of a new conversation. */
export type HomeSubmitPayload = Omit<AgentSubmitPayload, 'attachContext'> &
  Readonly<{
    /** The bubble shows this instead of the text. */
    displayText?: string
    sessionState?: Readonly<Record<string, unknown>>
    emailAttachment?: EmailAttachmentRef
    /** The event that the text describes. */
    event?: CalendarAttachPayload
  }>

export type TodoSeed = Readonly<{
  boxText: string
  skill?: SkillSelection
  /** Sends the prompt at once, without changes by the user. */
  autoSubmit?: boolean
}>

/** The subject of the next prompt. */
type PreparedContext =
  | Readonly<{ kind: 'calendar'; event: CalendarAttachPayload }>
  | Readonly<{
      kind: 'email'
      meta: TodoMeta
      /** The assistant's notes about the to-do. May be empty. */
      brief: string
      attachment: EmailAttachmentRef | null
    }>

const createUnsentContext = () => ({
  text: '',
  proposed: '',
  context: null as PreparedContext | null,
  skill: null as SkillSelection | null,
})

/** Keeps the subject and the skill of an unsent prompt while a conversation is open instead of the home. */
const useUnsentContext = defineStore('agentHomeLeftContext', () => {
  const { state, fence } = useUserScope()
  return { fence, left: state(createUnsentContext) }
})

type HomePrompt = Readonly<{
  composer: Readonly<Ref<AgentPromptComposer | null>>
  submit: (payload: HomeSubmitPayload) => void
  /** Whether a team's agent will receive the prompt. */
  isForTeam: () => boolean
}>

/** Leaves space for the text around the skill's instructions. */
const SPARE_TEAM_TEXT = 500

export const useHomePrompt = ({ composer, submit, isForTeam }: HomePrompt) => {
  const { t } = i18n.global
  const shell = useNativeAgentShellStore()
  const { left, fence } = useUnsentContext()
  // After a sign-out, the home of the previous user closes late.
  const isSameUser = fence()
  let prepared: PreparedContext | null = null
  /** A suggested text at the end of the prompt, including the gap after the user's own text. */
  let proposedText = ''

  /** Returns the suggested text. Empty after the user has changed it, because then it belongs to the user. */
  const readProposed = (): string =>
    composer.value?.readUnsent().text.endsWith(proposedText) ? proposedText : ''

  /** Replaces an earlier suggestion. The user's own text stays, and now refers to the new subject. */
  const propose = (text: string): void => {
    const written = composer.value?.readUnsent().text ?? ''
    const own = written.slice(0, written.length - readProposed().length)
    proposedText = own && text ? `\n\n${text}` : text
    composer.value?.setText(own + proposedText)
  }

  const clearProposedText = (): void => {
    if (readProposed()) propose('')
  }

  const prepare = (context: PreparedContext | null): void => {
    prepared = context
    const attached = context && toAttachContext(context)
    composer.value?.setAttachContext(attached, { focus: false })
  }

  /** Returns null after the user has removed the chip of the subject. */
  const currentContext = (attached = composer.value?.readAttachContext()): PreparedContext | null =>
    prepared && (attached || !toAttachContext(prepared)) ? prepared : null

  const attachEvent = (event: CalendarAttachPayload): void => {
    clearProposedText()
    prepare({ kind: 'calendar', event })
    composer.value?.focus()
  }

  const attachEmail = (attachment: EmailAttachmentRef): void => {
    clearProposedText()
    prepare(createEmailContext(attachment))
    composer.value?.focus()
  }

  /** Sends a prompt and then restores the text that the user had already written. */
  const sendAtOnce = (fill: () => void): void => {
    const [unsent, proposed, context] = [composer.value?.readUnsent(), readProposed(), currentContext()]
    const skill = composer.value?.readSkill()
    const restoreUploads = composer.value?.setUploadsAside()
    composer.value?.prepareHandoff()
    fill()
    composer.value?.submit()
    if (unsent) composer.value?.takeBack(unsent)
    if (skill) composer.value?.setSkill(skill)
    restoreUploads?.()
    proposedText = proposed
    if (context) prepare(context)
  }

  return {
    /** Called when the user sends the prompt. */
    send({ attachContext, ...payload }: AgentSubmitPayload): void {
      const context = currentContext(attachContext)
      prepared = null
      const { text, skill } = payload
      const label = text || (skill ? t('agent.home.runSkill', { skill: skill.displayName }) : '')
      const maximumLength = isForTeam()
        ? MAXIMUM_TEAM_TEXT_LENGTH - SPARE_TEAM_TEXT - (skill?.bodyMd.length ?? 0)
        : Number.POSITIVE_INFINITY
      if (context?.kind === 'calendar') {
        const { event } = context
        const displayText = label || event.title || t('agent.home.calendarEvent')
        submit({ ...payload, text: askAboutEvent(text, event, maximumLength), displayText, event })
      } else if (context) {
        const displayText = label || context.meta.subject
        submit({
          ...payload,
          text: describeTodo(text, context, maximumLength),
          ...(displayText && { displayText }),
          ...(context.attachment && {
            sessionState: toEmailAttachmentSessionState(context.attachment),
            emailAttachment: context.attachment,
          }),
        })
      } else submit({ ...payload, ...(skill && { displayText: label }) })
    },

    /** Inserts a request about a to-do. */
    async seedFromTodo(todo: AgentTodo, { boxText, skill, autoSubmit }: TodoSeed): Promise<void> {
      const fill = (): void => {
        if (skill) composer.value?.setSkill(skill)
        propose(boxText)
        const { meta } = todo
        const attachment = buildEmailAttachment(meta)
        prepare({ kind: 'email', meta, brief: todoBriefForChatSeed(todo), attachment })
        composer.value?.focus()
      }
      await nextTick()
      if (autoSubmit) sendAtOnce(fill)
      else fill()
    },

    attachEvent,

    /** Runs a skill on an event at once. */
    async runOnEvent(event: CalendarAttachPayload, skill: SkillSelection): Promise<void> {
      await nextTick()
      sendAtOnce(() => {
        composer.value?.setSkill(skill)
        attachEvent(event)
      })
    },

    /** Removes the subject of the next prompt. */
    forgetContext: () => prepare(null),

    /** Restores the subject of a prompt that its conversation has returned, because no one received it. */
    restoreSubject({ skill, attachContext, event }: PromptSubject): void {
      // The user has removed the subject in the conversation.
      if (attachContext === null && left.context && toAttachContext(left.context)) left.context = null
      if (skill) composer.value?.setSkill(skill)
      if (attachContext?.kind === 'calendar' && event) prepare({ kind: 'calendar', event })
      if (attachContext?.kind === 'email') prepare(createEmailContext(attachContext.attachment))
    },

    /** Returns the subject of the unsent prompt, because another view may restore the text first. */
    readSubject(): PromptSubject | null {
      if (!composer.value?.readUnsent().text.trim()) return null
      const [skill, attachContext] = [composer.value.readSkill(), composer.value.readAttachContext()]
      if (!attachContext) return skill && { skill }
      return { skill, attachContext, event: prepared?.kind === 'calendar' ? prepared.event : null }
    },

    /** Called before the home closes. */
    storeContext(): void {
      const [context, skill] = [currentContext(), composer.value?.readSkill()]
      // Keeps an earlier entry: this text field was opened only for a request from another screen.
      if (!isSameUser() || (left.text && !(context ?? skill))) return
      Object.assign(left, {
        context,
        skill,
        proposed: readProposed(),
        text: composer.value?.readUnsent().text,
      })
    },
    /**
     * Restores the subject after the text has been restored, possibly behind older text. Does nothing if a new conversation
     * has taken the text.
     */
    restoreContext(): void {
      const text = composer.value?.readUnsent().text
      if (`\n\n${text}`.endsWith(`\n\n${left.text}`)) {
        if (left.skill) composer.value?.setSkill(left.skill)
        if (left.context) {
          proposedText = left.proposed
          prepare(left.context)
        }
      }
      Object.assign(left, createUnsentContext())
    },

    /** Handles requests from other screens, which wait in the store until the text field exists. */
    handleRequests(): void {
      if (!composer.value) return
      const { pendingAttach, pendingHomeSeed } = shell
      shell.pendingAttach = null
      shell.pendingHomeSeed = null
      if (pendingAttach?.kind === 'calendar') attachEvent(pendingAttach.event)
      if (pendingAttach?.kind === 'email') attachEmail(toReference(pendingAttach))
      if (pendingHomeSeed === null) return
      prepare(null)
      propose(pendingHomeSeed)
      composer.value.focus()
    },
  }
}

const createEmailContext = (attachment: EmailAttachmentRef): PreparedContext => ({
  kind: 'email',
  meta: attachment,
  brief: '',
  attachment,
})

const toAttachContext = (context: PreparedContext) => {
  const { t } = i18n.global
  if (context.kind === 'calendar')
    return { kind: 'calendar', title: context.event.title || t('agent.home.calendarEvent') } as const
  const { attachment } = context
  return attachment && ({ kind: 'email', title: emailTitle(attachment), attachment } as const)
}

const emailTitle = ({ subject, from }: EmailAttachmentRef): string => {
  const { t } = i18n.global
  return subject || (from ? t('agent.home.fromSender', { sender: from }) : t('agent.home.email'))
}

const toReference = ({ email, thread }: Extract<AgentAttachment, { kind: 'email' }>): EmailAttachmentRef => ({
  ...email,
  ...(thread.length > 0 && { threadContext: thread }),
})

const describeTodo = (
  text: string,
  { meta, brief, attachment }: Extract<PreparedContext, { kind: 'email' }>,
  maximumLength: number,
): string => {
  const withThread =
    attachment?.threadContext && joinParts(text, buildEmailContextBlock(attachment, attachment.threadContext))
  // If the messages do not fit, the agent reads them itself.
  const anchored =
    withThread && withThread.length <= maximumLength ? withThread : ensureAgentPromptAnchors(text, meta)
  return brief && !anchored.includes(brief)
    ? joinParts(anchored, `${TODO_CONTEXT_OPENING}\n${brief}`)
    : anchored
}

const joinParts = (...parts: readonly string[]): string => parts.filter(Boolean).join('\n\n')
