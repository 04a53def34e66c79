// Decides which messages belong to a conversation. A server's header search matches any part of an id, so
// its hits are only candidates: their threading headers link them into trees, and only the trees with the
// wanted id are kept.

import type { SearchObject } from 'imapflow'
import { messageAncestry, threadingMessageId } from '#shared/mail/imap-thread-ids.ts'
import type { EmailRow } from '#shared/types/email.ts'

type Candidate = Pick<EmailRow, 'id' | 'messageId' | 'inReplyTo' | 'references'>

const THREADING_HEADERS = ['Message-ID', 'References', 'In-Reply-To']

/** Finds each message that names the id, and some that name a longer one. */
export const searchThreadHeaders = (messageId: string): SearchObject => ({
  or: THREADING_HEADERS.map(name => ({ header: { [name]: messageId } })),
})

/** Stands for a Message-ID, whether or not its message is known. */
type ThreadNode = { parent?: ThreadNode; hasMessage?: true; hasHadChildren?: true }

/**
 * `target` is a Message-ID without angle brackets. Returns tree by tree, each in the order of the
 * candidates.
 */
export const selectThreadMembers = <Message extends Candidate>(
  candidates: readonly Message[],
  target: string,
): Message[] => {
  const nodes = new Map<string, ThreadNode>()
  const nodeOf = (messageId: string): ThreadNode => nodes.getOrInsert(messageId, {})

  const placed = candidates.map(message => {
    const ownId = threadingMessageId(message.messageId)
    const node: ThreadNode = ownId && !nodeOf(ownId).hasMessage ? nodeOf(ownId) : {}
    node.hasMessage = true
    const ancestors = messageAncestry(message.references, message.inReplyTo)
    let parent: ThreadNode | undefined
    for (const ancestor of ancestors.map(nodeOf)) {
      if (parent && !ancestor.parent) link(ancestor, parent)
      parent = ancestor
    }
    // The message itself names its parent more reliably than the References of others.
    if (parent) link(node, parent)
    return { message, node, namesTarget: ownId === target || ancestors.includes(target) }
  })

  const members = [...Map.groupBy(placed, ({ node }) => rootOf(node)).values()]
    .filter(tree => tree.some(({ namesTarget }) => namesTarget))
    .flat()
  return [...new Map(members.map(({ message }) => [message.id, message])).values()]
}

/**
 * Never closes a cycle. Only a node that has had children can close one, so long chains need no walk at
 * every link.
 */
const link = (child: ThreadNode, parent: ThreadNode): void => {
  if (child === parent || (child.hasHadChildren && descendsFrom(parent, child))) return
  child.parent = parent
  parent.hasHadChildren = true
}

const descendsFrom = (node: ThreadNode, ancestor: ThreadNode): boolean => {
  for (let above = node.parent; above; above = above.parent) if (above === ancestor) return true
  return false
}

const rootOf = (node: ThreadNode): ThreadNode => {
  let root = node
  while (root.parent) root = root.parent
  return root
}
