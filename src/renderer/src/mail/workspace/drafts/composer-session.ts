// Begins and ends the writing of one message: its session and its usage events.

import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import type { ComposerMode } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import { type DraftSession, EMPTY_BASELINE } from './draft-session.ts'
import type { createDraftStatus } from './draft-status.ts'

type NewMode = Exclude<ComposerMode, 'draft'>

type Funnel = Readonly<{
  feature: (typeof FEATURES)[NewMode]
  use: Parameters<typeof featureFunnel.start>[1]
}>

const FEATURES = { new: 'compose', reply: 'reply', replyAll: 'reply_all', forward: 'forward' } as const

export const createComposerSession = (context: WorkspaceContext<typeof createDraftStatus>) => {
  const { store, state, composerRef, actions } = context
  let lastSessionId = 0
  /** The usage events of the message that is being written. */
  let funnel: Funnel | null = null

  return {
    /** Starts a session for a new message, a reply or forward to `originMail`, or the opened draft `originMail`. */
    startSession(mode: ComposerMode, originMail: EmailRow | null): DraftSession {
      const draft = mode === 'draft' ? originMail : null
      const session: DraftSession = {
        id: ++lastSessionId,
        mode,
        originMail,
        emailId: draft?.id ?? null,
        draftId: draft?.draftId ?? null,
        senderAccountId: draft?.accountId ?? null,
        senderAccountEmail: draft?.accountEmail ?? null,
        replyToMessageId:
          mode === 'reply' || mode === 'replyAll'
            ? (originMail?.id ?? null)
            : (draft?.replyToMessageId ?? null),
        forwardFromMessageId: mode === 'forward' ? (originMail?.id ?? null) : null,
        baseline: EMPTY_BASELINE,
        baselineReady: false,
        firstSavePromise: null,
        updateInFlight: false,
        pendingDirty: false,
        forceSaveOnce: false,
        discarding: false,
      }
      state.session = session
      state.composerEmailId = session.emailId
      state.composerDraftId = session.draftId
      state.composerSaveStatus = draft ? 'saved' : 'idle'
      state.composerDraftSavedAt = draft?.date ?? null
      if (draft) void actions.hydrateDraftSyncStatus(session)
      return session
    },

    startComposeFunnel(mode: NewMode, origin: EmailRow | null): void {
      const accountId = origin?.accountId || store.activeAccountId
      const accountProvider = accountId ? providerKindFromAccountId(accountId) : undefined
      funnel = { feature: FEATURES[mode], use: { surface: 'composer', accountProvider } }
      featureFunnel.start(funnel.feature, funnel.use)
    },

    /** Reports that the message was sent or discarded. Without an outcome nothing is reported. */
    endComposeFunnel(outcome?: 'ok' | 'cancelled'): void {
      if (funnel && outcome === 'ok') featureFunnel.ok(funnel.feature, funnel.use)
      if (funnel && outcome === 'cancelled')
        featureFunnel.fail(funnel.feature, { ...funnel.use, reason: 'cancelled' })
      funnel = null
    },

    /** Closes the composer and clears its session, without saving. */
    emptyComposer(): void {
      state.composer = null
      state.session = null
      state.composerEmailId = null
      state.composerDraftId = null
      state.composerSending = false
      state.composerUploading = false
      // The component is unmounted a little later, and must not be taken for the next composer until then.
      composerRef.value = null
    },
  }
}
