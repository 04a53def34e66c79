import { expect, test } from 'vitest'
import { joinOperations } from './join-operations.ts'

const greetings = ({ name }: { name: string }) => ({ greet: () => `Hello, ${name}` })
const counters = ({ unread }: { unread: readonly string[] }) => ({ countUnread: () => unread.length })
const constants = () => ({ version: () => 1 })

test('the context must have what each of the files needs', () => {
  const createOperations = joinOperations({ greetings, counters, constants })
  const { greet, countUnread, version } = createOperations({ name: 'Ada', unread: ['a', 'b'] })
  expect([greet(), countUnread(), version()]).toEqual(['Hello, Ada', 2, 1])

  // @ts-expect-error Enough for `greetings`, but `counters` needs `unread`.
  expect(createOperations({ name: 'Ada' }).countUnread).toThrow(TypeError)
})
