// The behaviour of the mail screen. To add a part, create a file with one `createX(context)` and add a line below.

import { type InjectionKey, inject, provide, proxyRefs } from 'vue'
import { joinActions } from '#renderer/core/join-actions.ts'
import { createMarkActions } from './actions/mark-actions.ts'
import { createMoveActions } from './actions/move-actions.ts'
import { createPrintAction } from './actions/print-action.ts'
import { createRemovalActions } from './actions/removal-actions.ts'
import { createRemovalRunner } from './actions/removal-runner.ts'
import { createSnoozeActions } from './actions/snooze-actions.ts'
import { createSpamActions } from './actions/spam-actions.ts'
import { createUnsubscribeAction } from './actions/unsubscribe-action.ts'
import { createAgentContext } from './agent-context.ts'
import { createAgentHandoffs } from './agent-handoffs.ts'
import { createBodyPaging } from './body-paging.ts'
import { createBulkSelection } from './bulk-selection.ts'
import { createColumnLayout } from './column-layout.ts'
import { createAutosave } from './drafts/autosave.ts'
import { createComposeRequests } from './drafts/compose-requests.ts'
import { createComposerSession } from './drafts/composer-session.ts'
import { createComposerSlot } from './drafts/composer-slot.ts'
import { createDiscardDraft } from './drafts/discard-draft.ts'
import { createDraftPushes } from './drafts/draft-pushes.ts'
import { createDraftStatus } from './drafts/draft-status.ts'
import { createLastSaves } from './drafts/last-saves.ts'
import { createLateFiles } from './drafts/late-files.ts'
import { createLostMailbox } from './drafts/lost-mailbox.ts'
import { createReopenDraft } from './drafts/reopen-draft.ts'
import { createTemplateActions } from './drafts/template-actions.ts'
import { createWriterPanelParking } from './drafts/writer-panel-parking.ts'
import { createFolderChips } from './folder-chips.ts'
import { createSearchHints } from './hints/search-hints.ts'
import { createHostEvents } from './host-events.ts'
import { createInboxTidy } from './inbox-tidy.ts'
import { createListFilters } from './list-filters.ts'
import { createListPosition } from './list-position.ts'
import { createMessageNavigation } from './message-navigation.ts'
import { createOpenEmail } from './open-email.ts'
import { createDrainToasts } from './queue/drain-toasts.ts'
import { createRevealEmail } from './reveal-email.ts'
import { createSenderSearch } from './sender-search.ts'
import { createAfterSend } from './sending/after-send.ts'
import { createArchiveAnswered } from './sending/archive-answered.ts'
import { createScheduledCancel } from './sending/scheduled-cancel.ts'
import { createSendCheckDraft } from './sending/send-check-draft.ts'
import { createUndoSend } from './sending/undo-send.ts'
import { createViewFlags } from './view-flags.ts'
import { createViewSwitch } from './view-switch.ts'
import { createWorkspaceContext, type WorkspaceHosts } from './workspace-context.ts'

/** Watchers and listeners end with the calling scope. Refs are unwrapped, as on a store: do not destructure them. */
export const createWorkspace = (hosts: WorkspaceHosts) => {
  // The parts below all receive this one context, so it has to exist before the first of them is
  // created. It is also how they reach the store and the shared state without importing each
  // other.
  const context = createWorkspaceContext(hosts)
  // The order of this list is part of the behaviour, as the notes inside it show: a part that acts
  // while it is being created belongs after those it relies on. What the parts return ends up as
  // top-level properties of the workspace, so their names share one namespace.
  const actions = joinActions(context, [
    createListFilters,
    createListPosition,
    createViewFlags,
    createColumnLayout,
    createAgentContext,
    createAgentHandoffs,
    createPrintAction,
    createSenderSearch,
    createDrainToasts,

    createDraftStatus,
    createWriterPanelParking,
    createComposerSession,
    createAutosave,
    createLostMailbox,
    createSendCheckDraft,
    createLateFiles,
    createArchiveAnswered,
    createUndoSend,
    createAfterSend,
    createScheduledCancel,
    createLastSaves,
    createComposerSlot,
    createReopenDraft,
    createTemplateActions,

    createViewSwitch,
    createFolderChips,
    createInboxTidy,
    createDiscardDraft,
    createOpenEmail,
    createRevealEmail,
    createMessageNavigation,
    createBodyPaging,
    createBulkSelection,
    createSearchHints,

    createRemovalRunner,
    createRemovalActions,
    createSpamActions,
    createMoveActions,
    createMarkActions,
    createSnoozeActions,

    // These come late, because requests that have waited for the page are handled while they are created.
    createComposeRequests,
    createUnsubscribeAction,
    createHostEvents,
    // Last, so that the store gets each push first: it tells the user that the open draft is gone.
    createDraftPushes,
  ])
  // A value of the context reaches the components only when it is named both here and in the
  // object below. One that only other parts need can stay out of both.
  const { store, state, dock, isShown, list, readingPane, composerRef, composeToolbar } = context
  // proxyRefs unwraps the first level only: a ref inside a nested plain object still needs its
  // `.value`. Assigning a plain value to a property that holds a ref writes into that ref. The
  // actions are spread last, so an action named like one of the context values above, such as
  // `list`, would replace it.
  return proxyRefs({
    store,
    state,
    dock,
    isShown,
    list,
    readingPane,
    composerRef,
    composeToolbar,
    ...actions,
  })
}

/**
 * Taken from the factory, so the type follows what is returned there and needs no second
 * declaration.
 */
export type Workspace = ReturnType<typeof createWorkspace>

/**
 * The symbol is not exported, so other modules can provide or inject the workspace only through
 * the two functions below. InjectionKey ties the type to it, which spares both of them a cast.
 */
const WORKSPACE: InjectionKey<Workspace> = Symbol('mailWorkspace')

/**
 * Has to run during the setup of a component. Vue hands the value to descendants only, so the
 * component that provides the workspace keeps using its own reference and cannot get it back
 * through useWorkspace.
 */
export const provideWorkspace = (workspace: Workspace): void => provide(WORKSPACE, workspace)

/** The workspace, for components that are only used in the mail screen. All others take properties instead. */
export const useWorkspace = (): Workspace => {
  // inject needs the current component, so call this during setup and before any `await` there. It
  // gives undefined when no ancestor has provided a workspace.
  const workspace = inject(WORKSPACE)
  // Stops a misplaced component during setup with the cause in the message, instead of at some
  // later read from undefined. It also narrows the type to Workspace for the return.
  if (!workspace) throw new Error('This component only works inside the mail screen')
  return workspace
}
