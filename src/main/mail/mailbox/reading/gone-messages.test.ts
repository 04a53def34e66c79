/*
 * Checks which failed reads delete a cached message, and which error code the reader then gets.
 * Each case gives one server answer to both endpoints, then reads a message without a body and one
 * with cached text. Only the case marked `isDeleted` may lose its rows.
 */
import { expect, test } from 'vitest'
import { type Answer, json } from '#local-backend/answers.ts'
import { messageGone } from '#local-backend/mail/asked-mailbox.ts'
import { OPEN, openReading, READ } from '#tests/support/mailbox/open-reading.ts'

type Case = Readonly<{ answer: Answer; code: string; prefix?: string; folder?: string; isDeleted?: true }>

const EXPIRED = 'message_handle_expired'
/**
 * The status alone would mean a missing message, but the sign-in block must win, or cached mail
 * would be deleted.
 */
const BLOCKED_SIGN_IN = json({ status: 'email_not_found', needs_reauth: true }, 401)

test.each<[string, Case]>([
  ['an IMAP message', { answer: messageGone(), prefix: 'imap:', code: 'email_not_found' }],
  ['a group post', { answer: messageGone(), folder: 'group-team', code: 'group-open-failed' }],
  ['a blocked sign-in', { answer: BLOCKED_SIGN_IN, code: 'needs_reauth' }],
  ['a blocked sign-in with a 404', { answer: json({ status: 'needs_reauth' }, 404), code: 'needs_reauth' }],
  ['an expired name', { answer: json({ status: EXPIRED }, 404), code: EXPIRED }],
  ['a plain 404', { answer: json({}, 404), code: 'http_404' }],
  ['a 500', { answer: json({}, 500), code: '5' }],
  ['an ordinary message', { answer: messageGone(), code: 'email-gone', isDeleted: true }],
])(
  '%s, in the foreground and in the silent refresh',
  async (_, { answer, code, prefix = '', folder, isDeleted }) => {
    const { backend, storage, cache, openEmail, readEmail, refresh, pushed } = await openReading()
    // The fault never runs out, because the foreground reads and the later silent refresh must all
    // meet it.
    for (const endpoint of [OPEN, READ] as const) backend.faults.plan(endpoint, { answer }, Infinity)

    for (const [name, read] of Object.entries({ openEmail, readEmail })) {
      const bare = { id: `${prefix}${name}-bare`, threadId: name }
      await cache(bare, {}, [folder ?? 'INBOX'])
      // Without a cached body the read depends on the server, so its failure reaches the caller.
      await expect(read(bare)).rejects.toMatchObject({ code: expect.stringContaining(code) })

      const whole = { id: `${prefix}${name}-whole`, threadId: name }
      await cache(whole, { textBody: 'Cached' }, [folder ?? 'INBOX'])
      // The cached text lets this read succeed, so the failure shows up only in the refresh.
      await read(whole)
      await refresh()
      expect(await storage.getEmails([bare.id, whole.id])).toHaveLength(isDeleted ? 0 : 2)
    }
    // Two ways of reading times two messages make four removals.
    expect(pushed('onEmailRemoved')).toHaveLength(isDeleted ? 4 : 0)
  },
)
