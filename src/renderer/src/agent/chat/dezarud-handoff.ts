// A prompt for the user's team goes to their own agent, which posts it. This module adds the instructions that the agent
// needs for that.

import { DEZARUD_REQUEST_TAGS } from '#shared/agent/prompt-metadata.ts'
import { cutText } from '#shared/text/cut.ts'
import type { DezarudSelection } from '#shared/types/dezarud.ts'
import { toPlainDezarudSelection } from '../dezarud/destination.ts'

/**
 * nameOnLine applies this limit to slugs and ids as well as names, so that no single value can
 * swell the prompt.
 */
const MAXIMUM_NAME_LENGTH = 200

type Request = Readonly<{
  /** The prompt, including its context for the agent. */
  text: string
  /** Without a channel, the text is only trimmed. */
  selection: DezarudSelection | null | undefined
  /**
   * Adds the line about forwarding files. Without a channel it has no effect.
   */
  hasAttachments: boolean
  /** Whether the text names the e-mail that it is about. */
  hasEmailContext?: boolean
  /** How the text includes a draft: as a copy of its current state, or as a reference to where it is stored. */
  draftContext?: 'none' | 'live-snapshot' | 'saved-reference'
}>

/**
 * Puts the instructions between the two request tags, then a blank line and the user's text. The
 * sentences it uses are constants declared further down, which works because they are read when
 * the function is called, not while the module loads.
 */
export const buildDezarudHandoff = (request: Request): string => {
  const { selection, hasAttachments, hasEmailContext = false, draftContext = 'none' } = request
  const text = request.text.trim()
  // Covers a missing selection as well as one without a channel id. An agent alone is not enough,
  // because the instructions must name the channel to post to.
  if (!selection?.channelId) return text

  const { workspace, agent, kind, channelId, channelName } = toPlainDezarudSelection(selection)
  // Also stands in for an empty workspace name: with the slug `harbour`, the line becomes
  // `Workspace: harbour (slug: harbour).`
  const slug = nameOnLine(workspace.slug)
  const channel = `#${nameOnLine(channelName)}`
  const agentName = nameOnLine(agent?.displayName)
  const isChannel = kind === 'channel'
  // Either kind of mail context brings in the same two rules about the message. The lines on what
  // to read are chosen separately, so one about an e-mail and one about a draft can appear
  // together.
  const isAboutMail = hasEmailContext || draftContext !== 'none'

  const [opening, closing] = DEZARUD_REQUEST_TAGS
  // An entry whose condition fails is falsy and is filtered out before the join, so it leaves no
  // empty line. For a channel without an agent, mail context or files, eight lines remain, both
  // tags included. The order counts: what to read comes before how to write the message, and the
  // closing tag stays last so that it encloses every instruction.
  const lines = [
    opening,
    agent ? `The user explicitly selected the Dezarud Agent “${agentName}”.` : CHANNEL_SELECTED,
    `Workspace: ${nameOnLine(workspace.name) || slug} (slug: ${slug}).`,
    `Target channel: ${isChannel ? channel : 'Direct message'} (id: ${nameOnLine(channelId)}).`,
    agent && `Target native Agent id: ${nameOnLine(agent.id)}.`,
    hasEmailContext && READ_EMAIL,
    draftContext === 'live-snapshot' && QUOTE_DRAFT,
    draftContext === 'saved-reference' && READ_SAVED_DRAFT,
    isAboutMail && SELF_CONTAINED,
    isAboutMail && LENGTH_LIMIT,
    READ_SKILL,
    agent ? (isChannel ? MENTION_AGENT : WRITE_TO_AGENT) : POST_FOR_USER,
    CONFIRM_WRITE,
    hasAttachments && FORWARD_FILES,
    closing,
  ]
  // A text of only spaces has become empty by now, so ` ` with the agent Scout gives `Send the
  // attached file(s) to Scout.` This sentence stands outside the tags, but its names have been
  // through nameOnLine as well.
  const body = text || `Send the attached file(s) to ${agent ? agentName : channel}.`
  return `${lines.filter(Boolean).join('\n')}\n\n${body}`
}

/** These names are chosen by other people, so none may end its line or the block of instructions. */
const nameOnLine = (name = ''): string =>
  cutText(
    name
      .replace(/[<>]/g, '')
      .replace(/[\s\p{Cc}]+/gu, ' ')
      .trim(),
    MAXIMUM_NAME_LENGTH,
  )

/**
 * Takes the place of the line that names the agent. POST_FOR_USER goes with it, on the same
 * condition.
 */
const CHANNEL_SELECTED = 'The user explicitly selected a Dezarud Channel to post in.'

const READ_EMAIL =
  'This request refers to the email thread identified by the `[anchors: …]` footer below (message_id / thread_id). Read that thread FIRST and use its contents to compose the message you post — the user is asking about that email, not sending this text verbatim.'
const QUOTE_DRAFT =
  'This request is about the email draft the user is writing right now. Its full snapshot — sender, recipients, subject, body — is in the `AI Write context` block below, and that draft is the subject of the request. It is a local snapshot with no message id: there is nothing to export and nothing the recipient can look up, so quote the draft itself in the message you post. Do not substitute another message from the mailbox, and do not pull in a different thread because the draft looks unfinished.'
const READ_SAVED_DRAFT =
  'This request is about a draft the user has already saved. Its body is NOT in this prompt: the `Pre-send check context` block below points at the draft instead — a `draft_reference` with a provider message id and account, or a mounted local JSON file when the draft lives only on this device. Read that draft FIRST, exactly as that block instructs, and compose the message you post out of what you read. The id, the account and the file are yours, not the recipient’s: it has neither this mailbox nor this device, so passing one along is the same dead pointer as "the attached draft".'

/** The recipient knows nothing of this conversation. */
const SELF_CONTAINED =
  'The message you post must be SELF-CONTAINED. The recipient is a different agent in a different conversation: it cannot see this chat, the mailbox, the thread or the draft. State the subject and who the mail is from / to, and include the actual text being asked about. Never post a pointer the recipient cannot resolve — "the email in context", "the attached draft", "this thread", "the message below".'
/**
 * Follows SELF_CONTAINED, since including the actual text is what can make a message too long.
 */
const LENGTH_LIMIT =
  'One `zub dezarud send` body is capped at 8,000 characters and a longer one is rejected, not shortened for you. If the text does not fit, quote the passages the question is actually about and say in the message what you left out and roughly how much — never cut silently. Do NOT split it over several sends: the recipient wakes on the first one and answers from a fragment. Attach the remainder to that same single send instead — run `zub upload` on the file and pass the returned file-wrapper URL as `file_path` (a local path is rejected) — and keep the body to the question plus the excerpt.'

const READ_SKILL = 'Read ~/.zub/skills/zub-dezarud/SKILL.md and use `zub dezarud send`.'
/**
 * Used whenever no agent is selected, in a channel as well as in a direct message with a person.
 */
const POST_FOR_USER =
  'Post the message to that channel id on the user’s behalf. Do NOT pass `mentions`, and do NOT add any @mention text: this is the user posting to the channel, not a message addressed to an agent.'
/**
 * Only for an agent in a channel. The id it refers to is in the `Target native Agent id` line of
 * the same block.
 */
const MENTION_AGENT =
  'Pass the exact native Agent id in `mentions`; plain @name text is not a native mention.'
/**
 * Used instead of MENTION_AGENT when the selected agent has a direct channel, so no mention is
 * requested there.
 */
const WRITE_TO_AGENT = 'This is the Agent direct-message channel; send directly to this channel.'
const CONFIRM_WRITE =
  'Honor write confirmation: `pending_confirmation` is not success. Repeat the identical `zub dezarud send` command once, and only report success after the repeated call returns `ok`.'
const FORWARD_FILES =
  'Forward the attached files using the shared ZUB upload/file_path flow described by the skill.'
