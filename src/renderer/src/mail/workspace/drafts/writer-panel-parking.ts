// The writing assistant's panel belongs to its message, not to the composer: it waits while the user reads something
// else. A reply that is no draft yet is known by the message that it answers.

import type { ComposerMode } from '#shared/types/compose.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import type { DraftSession } from './draft-session.ts'

type ParkedMessage = Readonly<{ kind: 'draft' | Exclude<ComposerMode, 'new' | 'draft'>; emailId: string }>

export type AiWriteParking = Readonly<{
  /** Does nothing when the panel is closed. */
  park(message: ParkedMessage): void
  /** A panel comes back once. */
  take(message: ParkedMessage): object | null
  move(from: ParkedMessage, to: ParkedMessage): void
  forget(message: ParkedMessage): void
}>

const NO_PARKING: AiWriteParking = { park: () => {}, take: () => null, move: () => {}, forget: () => {} }

export const createWriterPanelParking = ({ state, log }: WorkspaceContext) => {
  const parking = NO_PARKING

  return {
    parkAiWrite(): void {
      const { session } = state
      const message = session && messageOf(session)
      if (message) parking.park(message)
      else log.debug(`[MailWorkspace] AI Write session not parked reason:no_key mode:${session?.mode}`)
    },

    takeParkedAiWrite(session: DraftSession): object | null {
      const message = messageOf(session)
      return message && parking.take(message)
    },

    forgetParkedAiWrite(): void {
      const message = state.session && messageOf(state.session)
      if (message) parking.forget(message)
    },

    forgetAiWriteOfDraft: (emailId: string): void => parking.forget({ kind: 'draft', emailId }),

    moveParkedAiWriteToDraft(session: DraftSession, emailId: string): void {
      const answer = answerOf(session)
      if (answer) parking.move(answer, { kind: 'draft', emailId })
    },

    moveAiWriteOfDraft: (oldId: string, emailId: string): void =>
      parking.move({ kind: 'draft', emailId: oldId }, { kind: 'draft', emailId }),
  }
}

const messageOf = (session: DraftSession): ParkedMessage | null =>
  session.emailId ? { kind: 'draft', emailId: session.emailId } : answerOf(session)

const answerOf = ({ mode, originMail }: DraftSession): ParkedMessage | null =>
  mode !== 'new' && mode !== 'draft' && originMail ? { kind: mode, emailId: originMail.id } : null
