// What the user writes on a day. Each message must leave once, and each draft stay until it is sent or thrown away.

import type { Day } from './open-day.ts'

export type Writing = Readonly<{
  /** The subject of each draft as it was saved last, by the draft's name. */
  drafts: Map<string, string>
  sent: Set<string>
}>

export const createWriting = (): Writing => ({ drafts: new Map(), sent: new Set() })

/** A subject begins with the draft's name and ends with the number of its version. */
export const nameOf = (subject: string): string => subject.split(' ')[0] ?? ''

export const compareWriting = async (day: Day, { drafts, sent }: Writing): Promise<readonly string[]> => {
  const { server, call, accountId } = day
  const differences: string[] = []
  const report = (what: string, found: readonly unknown[], expected: Iterable<unknown>) => {
    const [one, other] = [found.toSorted(), [...expected].toSorted()]
    if (`${one}` !== `${other}`) differences.push(`${what}: ${one}; expected ${other}`)
  }
  const listSubjects = async (box: 'drafts' | 'sent') => (await day.list(box)).map(({ subject }) => subject)
  report('drafts shown', await listSubjects('drafts'), drafts.values())
  report('sent shown', await listSubjects('sent'), sent)
  report(
    'sent on the server',
    (await server.read('sent')).map(({ subject }) => subject),
    sent,
  )
  if (day.delivered) report('delivered', day.delivered(), sent)
  // No IMAP server has the drafts of this device.
  if (day.provider !== 'imap')
    report(
      'drafts on the server',
      (await server.read('drafts')).map(({ subject }) => subject),
      drafts.values(),
    )
  const count = await call.countDrafts({ accountId })
  report('badge of the drafts', [count.success && count.data.count], [drafts.size])
  return differences
}
