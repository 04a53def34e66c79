// The data that accompanies a message to the server and back: the e-mail, event, skill or agent that it is about.

import { CALENDAR_CONTEXT_OPENING } from '#shared/agent/prompt-metadata.ts'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import { recordOf, textOf } from '#shared/outside-values.ts'
import { filledText, stringsIn, type WireRecord } from '#shared/read-fields.ts'
import { referencePlatform } from '../prompt-context.ts'
import type {
  CalendarAttachmentRef,
  DezarudMentionRef,
  EmailAttachmentRef,
  SendExtras,
  SkillRef,
} from './types.ts'

/**
 * Compared with the UTF-8 length of the whole state as indented JSON, not of the context alone.
 * Exactly 16,384 bytes still fit.
 */
const MAXIMUM_STATE_BYTES = 16 * 1024

/** If the context does not fit, all of it is left out, because the agent could misunderstand a part. */
export const wireSessionState = (extras: SendExtras): WireRecord => {
  const { displayText, skill, dezarudMention, clientContext } = extras
  // Later entries win, so the time zone and the attachments replace equal keys of `sessionState`.
  // An empty or missing value spreads nothing and leaves such a key as it was.
  const state: WireRecord = {
    ...plainCopy(extras.sessionState ?? {}),
    user_timezone: systemTimeZone(),
    ...(displayText && { commandName: displayText }),
    ...(skill && { skill_attachment: { slug: skill.slug, display_name: skill.displayName } }),
    ...(dezarudMention && { dezarud_mention: describeMention(dezarudMention) }),
  }
  if (!clientContext) return state
  // An `extension_prompt` that the session state already holds comes first, and the context
  // follows after a blank line.
  const prompts = [state.extension_prompt, clientContext].filter(filledText)
  const withContext = { ...state, extension_prompt: prompts.join('\n\n'), hidden_extension_prompt: true }
  const bytes = new TextEncoder().encode(JSON.stringify(withContext, null, 1))
  // Without the context, the state still carries its own `extension_prompt`, if it had one.
  return bytes.length <= MAXIMUM_STATE_BYTES ? withContext : state
}

/**
 * The keys must match those that `parseDezarudMentionRef` reads. An empty channel name is left out
 * instead of being sent as empty text.
 */
const describeMention = ({ agentId, displayName, pixel, channelName }: DezarudMentionRef): WireRecord => ({
  agent_id: agentId,
  display_name: displayName,
  pixel: [...pixel],
  ...(channelName && { channel_name: channelName }),
})

/** Copies the data for another attempt, because the composer may change or reuse its objects. */
export const plainExtras = ({ clientMessageId: _, ...extras }: SendExtras): SendExtras => plainCopy(extras)

/**
 * Reads back the `displayText` that `wireSessionState` has stored under `commandName`.
 */
export const commandNameOf = (state: unknown): string | undefined => filledText(recordOf(state).commandName)

/** The message was added to a turn that was already running. */
export const isInjected = (state: unknown): boolean => recordOf(state).injected === true

/**
 * `parseEmailAttachment` is the counterpart, so a key renamed here must be renamed there too.
 */
export const toEmailAttachmentSessionState = (
  email: EmailAttachmentRef,
): Readonly<{ email_attachment: WireRecord }> => ({
  email_attachment: {
    subject: email.subject,
    from: email.from,
    message_id: email.messageId,
    thread_id: email.threadId,
    platform: referencePlatform(email.platform, email.messageId) || 'gmail',
    account_email: email.accountEmail,
  },
})

export const parseEmailAttachment = (state: unknown): EmailAttachmentRef | null => {
  const email = recordOf(recordOf(state).email_attachment)
  // `toEmailAttachmentSessionState` writes `message_id`. The other key is a fallback for states
  // that lack it.
  const messageId = textOf(email.message_id) || textOf(email.email_id)
  const subject = textOf(email.subject)
  // One of the two is enough: a state with just a subject still gives an attachment, but without a
  // usable id.
  if (!messageId && !subject) return null
  return {
    subject,
    from: textOf(email.from),
    messageId,
    threadId: textOf(email.thread_id),
    platform: referencePlatform(textOf(email.platform), messageId) || 'gmail',
    accountEmail: textOf(email.account_email),
  }
}

export const parseSkillRef = (state: unknown): SkillRef | null => {
  const skill = recordOf(recordOf(state).skill_attachment)
  const slug = textOf(skill.slug).trim()
  // The slug identifies the skill, so a blank one means no skill. A blank display name is replaced
  // by the slug.
  return slug ? { slug, displayName: textOf(skill.display_name).trim() || slug } : null
}

export const parseDezarudMentionRef = (state: unknown): DezarudMentionRef | null => {
  const mention = recordOf(recordOf(state).dezarud_mention)
  const agentId = textOf(mention.agent_id).trim()
  const displayName = textOf(mention.display_name).trim()
  const channelName = textOf(mention.channel_name).trim()
  // Any one of the three texts is enough for a mention, so the other two can be empty in the
  // result.
  if (!agentId && !displayName && !channelName) return null
  const pixel = stringsIn(mention.pixel)
    .map(row => row.trim())
    .filter(Boolean)
  return { agentId, displayName, pixel, ...(channelName && { channelName }) }
}

/**
 * Matches a day alone, or a day with a time and an optional zone such as Z, +02:00 or +0200. The
 * `g` flag makes `match` return all whole matches, which the start and end times need.
 */
const DATE_OR_TIME = /\d{4}-\d{2}-\d{2}(?:T[\d:.]+(?:Z|[+-]\d{2}:?\d{2})?)?/g

/** Reads the event from the prompt's own text, which `buildCalendarContextBlock` has written. */
export const parseCalendarAttachment = (prompt: unknown): CalendarAttachmentRef | null => {
  const text = textOf(prompt)
  const start = text.indexOf(CALENDAR_CONTEXT_OPENING)
  if (start < 0) return null
  // Text before the opening is dropped, so a similar line there cannot be taken for a field.
  const lines = text.slice(start).split('\n')
  const fieldOf = (label: string): string => {
    // The lookahead demands a value on the same line. "- Title: Lunch" gives "Lunch", while "-
    // Title:" alone does not match and gives empty text.
    const opening = new RegExp(`^- *${label} *(?=\\S)`)
    return (
      lines
        .find(line => opening.test(line))
        ?.replace(opening, '')
        .trim() ?? ''
    )
  }
  const title = fieldOf('Title:')
  if (!title) return null
  const when = fieldOf('When:')
  // The first match is the start and the second the end. With a single match the end stays empty,
  // and with none both do.
  const [startTime = '', endTime = ''] = when.match(DATE_OR_TIME) ?? []
  const allDay = /\(all day\)/i.test(when)
  return { title, startTime, endTime, allDay, location: fieldOf('Location:'), source: '' }
}

/** Removes reactivity. The data is sent as JSON anyway. */
const plainCopy = <Fields extends object>(fields: Fields): Fields =>
  JSON.parse(JSON.stringify(fields)) as Fields
