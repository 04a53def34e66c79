/*
 * Checks the helpers that pick, find and report IMAP messages of a conversation, using plain
 * literals and no mailbox.
 */
import { expect, test } from 'vitest'
import { IMAP_THREAD_MEMBER_LIMIT } from '#shared/mail/limits.ts'
import { currentImapThreadMember, imapMemberRefs, imapMessageMovesFrom } from './imap-members.ts'

test('a read only names IMAP members, including the anchor of a conversation that is too long', () => {
  expect(imapMemberRefs(['0123456789abcdef'], 'imap:a')).toBeUndefined()
  expect(imapMemberRefs(['imap:a', 'draft', 'imap:b'], 'imap:b')).toEqual(['imap:b', 'imap:a'])
  // The anchor is the last of 300 ids, so the cut to the limit would drop it if it were not put
  // first.
  const many = Array.from({ length: 300 }, (_, index) => `imap:${index}`)
  const refs = imapMemberRefs(many, 'imap:299')
  expect([refs?.length, refs?.[0]]).toEqual([IMAP_THREAD_MEMBER_LIMIT, 'imap:299'])
})

test('a Message-ID finds its member or none; without one the newest member that is no draft is found', () => {
  const member = (messageId: string, date: string, isDraft = false) => ({ messageId, date, isDraft })
  const members = [
    member('<a@x>', '1'),
    member('<b@x>', '2'),
    member('<c@x>', '2'),
    member('<d@x>', '3', true),
  ]
  // Brackets do not matter: `a@x` finds `<a@x>`. An unknown id finds nothing instead of falling
  // back to the newest. Without an id the draft is skipped, and of the two members with date 2 the
  // earlier in the list wins.
  const found = ['a@x', '<z@x>', undefined].map(id => currentImapThreadMember(members, id)?.messageId)
  expect(found).toEqual(['<a@x>', undefined, '<b@x>'])
  expect(currentImapThreadMember(members.slice(3))).toBeNull()
})

test('only a move that gave an IMAP message a new id is reported', () => {
  const to = (id: string | undefined, didMove = true) => ({ id, folderId: 'Archive', didMove })
  const moved = {
    'imap:a': to('imap:new'),
    'imap:b': to('imap:other', false),
    'imap:c': to(undefined),
    'imap:d': to('imap:d'),
    outlook: to('imap:e'),
  }
  // `b` did not move, `c` has no new id, `d` kept its id, and `outlook` is no IMAP id.
  expect(imapMessageMovesFrom(moved)).toEqual([{ oldId: 'imap:a', newId: 'imap:new' }])
})
