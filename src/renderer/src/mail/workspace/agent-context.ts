// Tells the docked assistant which e-mail is open.

import { onScopeDispose } from 'vue'
import type { AgentEmailRef } from '#renderer/core/ports/agent-dock.ts'
import { buildAttachEmailPayload } from '../agent-email-context.ts'
import type { WorkspaceContext } from './workspace-context.ts'

export const createAgentContext = ({ store, dock, findAccount }: WorkspaceContext) => {
  const describeOpenEmail = (): AgentEmailRef | null => {
    const email = store.detail
    if (!email?.id) return null
    // The description may come without an address for the account; then the account list supplies
    // it, or an empty string.
    const described = buildAttachEmailPayload(email)
    return {
      ...described,
      accountEmail: described.accountEmail || findAccount(email.accountId)?.email || '',
    }
  }

  // A function, so that each call describes the message open at that time.
  dock?.bindContext('mail', () => {
    const email = describeOpenEmail()
    return email && { kind: 'email', email }
  })
  // Otherwise the binding would go on reading this store after its scope has ended.
  onScopeDispose(() => dock?.bindContext('mail', () => null))

  return { describeOpenEmail }
}
