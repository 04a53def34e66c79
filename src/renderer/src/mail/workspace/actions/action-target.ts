// Finds the mail that an action of the toolbar, a key or the palette applies to.

import type { EmailRow } from '#shared/types/email.ts'
import type { SelectedThreadContext } from '../../list/list-types.ts'

/** "bulk" and "one-checked" mean the list's selection: the list itself runs the action on it. */
export type ActionTarget =
  | Readonly<{ kind: 'bulk' | 'one-checked' | 'none' }>
  | Readonly<{ kind: 'thread'; thread: SelectedThreadContext; memberIds: readonly string[] }>
  | Readonly<{ kind: 'message'; email: EmailRow }>

export type PrimaryAction = 'archive' | 'delete' | 'spam' | 'permanent-delete' | 'move' | 'flag' | 'read'

export type Selected = Readonly<{
  checkedCount: number
  /** The open message's conversation, if the list shows it closed. */
  thread: SelectedThreadContext | null
  email: EmailRow | null
}>

/** Actions that apply to an open draft alone and not to the conversation that it replies to. */
const SPARE_THREAD_OF_DRAFT: readonly PrimaryAction[] = ['archive', 'delete', 'spam']

export const resolveActionTarget = (
  action: PrimaryAction,
  { checkedCount, thread, email }: Selected,
): ActionTarget => {
  if (checkedCount >= 2) return { kind: 'bulk' }
  if (thread && !(email?.isDraft && SPARE_THREAD_OF_DRAFT.includes(action)))
    return { kind: 'thread', thread, memberIds: thread.members.map(({ id }) => id) }
  if (checkedCount === 1 && (!email || action === 'permanent-delete')) return { kind: 'one-checked' }
  return email ? { kind: 'message', email } : { kind: 'none' }
}
