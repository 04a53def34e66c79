/*
 * Forwards an email to a Dezarud channel and afterwards opens that channel in the shell. A forward
 * is checked field by field, completed with the account's address and platform, and sent through
 * the mail API. The channel id in the result is remembered, and the second call opens only
 * channels remembered in this way, so a forward has to succeed first.
 */
import { dezarudChannelPath } from '#main/agent/workspace/channel-path.ts'
import type { EnvProvider } from '#main/foundation/env-provider.ts'
import { _requireOps } from '#main/mail/mailbox/require-ops.ts'
import type { Shell } from '#platform/system/shell.ts'
import { isRecord } from '#shared/outside-values.ts'
import { wordOf } from '#shared/read-fields.ts'
import type { DezarudForward } from '#shared/types/dezarud-forward.ts'
import { isStrictText } from '../../checked-texts.ts'
import { answerMailCalls, type MailServices, requireText } from '../mail-calls.ts'

export type DezarudForwardServices = MailServices &
  Readonly<{ environment: Pick<EnvProvider, 'getURL'>; shell: Pick<Shell, 'openAddress'> }>

/**
 * These four texts are required in every forward, each up to the given length.
 */
const MAXIMUM_LENGTHS = {
  accountId: 512,
  messageId: 2048,
  channelId: 128,
  idempotencyKey: 200,
} as const
const GROUP_MAXIMUM_LENGTHS = { groupId: 512, conversationId: 2048 } as const
const MAXIMUM_CAPTION_LENGTH = 4000
/**
 * The complete set of accepted keys, built from the length tables so that a field added there is
 * accepted here too.
 */
const KEYS: ReadonlySet<string> = new Set([
  ...Object.keys(MAXIMUM_LENGTHS),
  ...Object.keys(GROUP_MAXIMUM_LENGTHS),
  'caption',
])

export const dezarudForwardHandlers = ({
  emailApi,
  mailService,
  environment,
  shell,
}: DezarudForwardServices) => {
  // Shared by the two handlers and kept only in memory: it starts empty whenever the handlers are
  // created.
  const channelIds = new Set<string>()
  return answerMailCalls(mailService, {
    async forwardToDezarud(_window, given) {
      const forward = readForward(given)
      const { accountId } = forward
      const accountEmail = mailService.getAccountEmail(accountId)
      const platform = wordOf(['gmail', 'outlook', 'imap'], mailService.getAccountPlatform(accountId))
      // Both lookups must succeed before anything is sent: the account needs an address and one of
      // the three platforms.
      if (accountEmail === null || !platform) throw new Error('account_not_registered')
      // An IMAP message may have moved while the user was writing the note for it.
      const messageId = _requireOps(mailService.context).movedIds.resolve(forward.messageId)
      // messageId stands after the spread so that the resolved id replaces the one the page sent.
      const result = await emailApi.forwardToDezarud({ ...forward, messageId, accountEmail, platform })
      channelIds.add(result.channelId)
      return result
    },

    async openDezarudChannel(_window, channel) {
      const slug = requireText(channel?.workspaceSlug)
      // The slug comes from the page, but the channel id must be one that an earlier forward
      // returned.
      if (!channelIds.has(channel.channelId)) throw new Error('invalid_args')
      await shell.openAddress(environment.getURL(dezarudChannelPath(slug, channel.channelId)))
    },
  })
}

const readForward = (given: unknown): DezarudForward => {
  // Anything that is not a record is replaced by an object with an unaccepted key, so it fails the
  // same check as any other bad input.
  const forward = isRecord(given) ? given : { isForward: false }
  const hasTexts = (lengths: Readonly<Record<string, number>>) =>
    Object.entries(lengths).every(([key, length]) => isStrictText(forward[key], length))
  const { caption = '', groupId, conversationId } = forward
  // Either group field makes both required: a groupId without a conversationId is refused.
  const isOfGroup = groupId !== undefined || conversationId !== undefined
  const isValid =
    Object.keys(forward).every(key => KEYS.has(key)) &&
    hasTexts(MAXIMUM_LENGTHS) &&
    typeof caption === 'string' &&
    caption.length <= MAXIMUM_CAPTION_LENGTH &&
    (!isOfGroup || hasTexts(GROUP_MAXIMUM_LENGTHS))
  if (!isValid) throw new Error('invalid_args')
  return forward as DezarudForward
}
