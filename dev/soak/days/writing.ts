// Remembers what the user writes during a random day. Each message must leave once, and each draft must stay
// until it is sent or discarded.

import type { Day } from './open-day.ts'

export type Writing = Readonly<{
  /** The last saved subject of each draft, by the draft's name. */
  drafts: Map<string, string>
  sent: Set<string>
}>

export const createWriting = (): Writing => ({ drafts: new Map(), sent: new Set() })

/** Returns the name of a draft, with which its subject begins. It ends with the number of the version. */
export const nameOf = (subject: string): string => subject.split(' ')[0] ?? ''

export const compareWriting = async (day: Day, { drafts, sent }: Writing): Promise<readonly string[]> => {
  const { server, call, accountId } = day
  const differences: string[] = []
  const report = (what: string, found: readonly unknown[], expected: Iterable<unknown>) => {
    const [one, other] = [found.toSorted(), [...expected].toSorted()]
    if (`${one}` !== `${other}`) differences.push(`${what}: ${one}; expected ${other}`)
  }
  const subjectsOf = (mail: readonly Readonly<{ subject?: string }>[]) => mail.map(({ subject }) => subject)
  // IMAP servers do not have the drafts of this device. On other servers, written mail can be moved together
  // with its conversation.
  const [expectedDrafts, expectedSent] = server.listWritten
    ? [subjectsOf(await server.read('drafts')), subjectsOf(await server.read('sent'))]
    : [[...drafts.values()], [...sent]]
  report('drafts shown', subjectsOf(await day.list('drafts')), expectedDrafts)
  report('sent shown', subjectsOf(await day.list('sent')), expectedSent)
  if (server.listWritten) report('written', server.listWritten(), [...drafts.values(), ...sent])
  else report('sent on the server', subjectsOf(await server.read('sent')), sent)
  if (day.delivered) report('delivered', day.delivered(), sent)
  const count = await call.countDrafts({ accountId })
  report('badge of the drafts', [count.success && count.data.count], [expectedDrafts.length])
  return differences
}
