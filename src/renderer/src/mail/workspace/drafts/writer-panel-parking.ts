// Keeps the state of the writing assistant's panel for a message whose composer was closed, until it is opened again.
// A reply that is no draft yet is identified by the message that it replies to.

import {
  aiWriteParkKeyForDraft,
  aiWriteParkKeyForReply,
  aiWriteParkKeyKind,
  forgetAiWriteOfDraft,
  type ParkedAiWriteState,
  useAiWriteParkStore,
} from '#renderer/compose/ai-write/park-store.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import type { DraftSession } from './draft-session.ts'

export const createWriterPanelParking = ({ state, composerRef, log }: WorkspaceContext) => {
  const { aiWriteParkStore: parked } = useAiWriteParkStore()
  const { track } = useTracking()
  /** The sessions of the kept panels: two replies to one message have the same key until they are drafts. */
  const owners = new WeakMap<ParkedAiWriteState, DraftSession>()
  const findOwner = (key: string): DraftSession | undefined => {
    const entry = parked.peek(key)
    return entry ? owners.get(entry) : undefined
  }
  /** True when the panel under this key belongs to another reply, which is about to become a draft. */
  const isPromised = (key: string, session: DraftSession): boolean => {
    const owner = findOwner(key)
    return owner !== undefined && owner !== session && owner.firstSavePromise !== null
  }

  return {
    /** Keeps the panel's state. Call it before the composer closes. */
    parkAiWrite(): void {
      const { session } = state
      const captured = composerRef.value?.captureAiWriteState()
      if (!session || !captured) return
      const { mode } = session
      const key = keyOf(session)
      if (!key) {
        log.info(`[MailWorkspace] AI Write session not parked reason:no_key mode:${mode}`)
        return
      }
      owners.set(parked.park(key, captured), session)
      const key_kind = aiWriteParkKeyKind(key)
      const { kind: session_kind, preview } = captured.session
      log.info(
        `[MailWorkspace] AI Write session parked key_kind:${key_kind} mode:${mode} session_kind:${session_kind}`,
      )
      track('ai_write_parked', {
        mode: mode === 'replyAll' ? 'reply_all' : mode,
        had_generated: preview !== null || captured.panel.hasGeneratedContent,
        had_prompt: captured.panel.prompt.trim() !== '',
        session_kind,
        key_kind,
      })
    },

    takeParkedAiWrite(session: DraftSession): ParkedAiWriteState | null {
      const key = keyOf(session)
      return key && !isPromised(key, session) ? parked.take(key) : null
    },

    /** Forgets the panel of the open composer, whose message was sent or discarded. */
    forgetParkedAiWrite(): void {
      const { session } = state
      const key = session && keyOf(session)
      if (key && !isPromised(key, session)) parked.invalidate(key)
    },

    forgetAiWriteOfDraft,

    /** Keeps the panel of a reply under its draft's id, once the reply has become a draft. */
    moveParkedAiWriteToDraft(session: DraftSession, emailId: string): void {
      const key = unsavedKeyOf(session)
      if (key && findOwner(key) === session) parked.rekey(key, aiWriteParkKeyForDraft(emailId))
    },

    /** Keeps the panel of a draft that has got a new id. */
    moveAiWriteOfDraft: (oldId: string, emailId: string): void =>
      void parked.rekey(aiWriteParkKeyForDraft(oldId), aiWriteParkKeyForDraft(emailId)),
  }
}

const keyOf = (session: DraftSession): string | null =>
  session.emailId ? aiWriteParkKeyForDraft(session.emailId) : unsavedKeyOf(session)

const unsavedKeyOf = ({ id, mode, originMail, firstSavePromise }: DraftSession): string | null => {
  if (mode !== 'new' && mode !== 'draft' && originMail) return aiWriteParkKeyForReply(mode, originMail.id)
  // A new message has no id until its first save has ended, and may be closed before.
  return firstSavePromise && aiWriteParkKeyForDraft(`unsaved ${id}`)
}
