/*
 * Feeds `selectThreadMembers` with candidates written as short lines and `root` as the target,
 * then compares the ids it returns, including their order. Each row holds a title, the candidates
 * and the expected members.
 */
import { expect, test } from 'vitest'
import { selectThreadMembers } from './thread-members.ts'

/** The message's own Message-ID ("-" for none), then the References. */
const message = (line: string) => {
  const [messageId, ...references] = line.split(' ').map(id => `<${id}>`)
  // The whole line serves as the id, so two equal lines are one message listed twice, while 'a
  // root' and 'a root x' are two messages that share a Message-ID.
  return { id: line, messageId: line.startsWith('-') ? null : messageId, references }
}

// In the fourth row c names only a, but the References of b put a below root, so c belongs too.
test.each<[string, string[], string[]]>([
  ['not an id that only contains the root', ['root', 'root2', 'x root2'], ['root']],
  ['replies without their root', ['a root', '- root a'], ['a root', '- root a']],
  ['a reply that only knows its parent', ['b a', 'a root', 'x y'], ['b a', 'a root']],
  ['a reply linked by the References of another', ['c a', 'b root a'], ['c a', 'b root a']],
  ['two messages with one Message-ID', ['a root', 'a root x'], ['a root', 'a root x']],
  ['no stranger that borrows the Message-ID of a member', ['a root', 'a other'], ['a root']],
  ['a message once', ['root', 'root'], ['root']],
  ['messages that name each other', ['root a', 'a root', 'b b root'], ['root a', 'a root', 'b b root']],
  [
    'the own word on the parent before that of others',
    ['x root a', 'a other', 'other'],
    ['x root a', 'a other', 'other'],
  ],
  ['the first word of others on a parent', ['x other a', 'y root a', 'root2'], ['x other a', 'y root a']],
  ['nothing that a placeholder would join', ['a null root', 'b null'], ['a null root']],
])('a conversation contains %s', (_, candidates, members) => {
  expect(selectThreadMembers(candidates.map(message), 'root').map(({ id }) => id)).toEqual(members)
})
