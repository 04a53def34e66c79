// Handles the requests of the main process and of other screens to the mail screen.

import { onScopeDispose, watch } from 'vue'
import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { isolate } from '#renderer/core/i18n/isolate.ts'
import { hasFieldJustGone } from '#renderer/core/keymap/suspension.ts'
import type { ShellIntent } from '#renderer/core/ports/shell-intents.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { textOf } from '#shared/outside-values.ts'
import type { InboxAction, OpenEmailRequest } from '#shared/types/window-start.ts'
import type { createComposeRequests } from './drafts/compose-requests.ts'
import type { createComposerSlot } from './drafts/composer-slot.ts'
import type { createListFilters } from './list-filters.ts'
import type { createRevealEmail } from './reveal-email.ts'
import type { createViewSwitch } from './view-switch.ts'
import type { WorkspaceContext } from './workspace-context.ts'

type Context = WorkspaceContext<
  | typeof createComposeRequests
  | typeof createListFilters
  | typeof createComposerSlot
  | typeof createRevealEmail
  | typeof createViewSwitch
>

export const createHostEvents = ({ store, state, shell, intents, showMail, actions }: Context) => {
  const user = useUserScope()

  const showEmail = (request: OpenEmailRequest): void => {
    showMail()
    void actions.openEmailFromAction(request)
  }

  /** Handles the actions for mail. All other kinds belong to other screens. */
  const onInboxAction = (action: InboxAction): void => {
    if (action.kind === 'openEmail') showEmail(action)
    else if (action.kind === 'replyToEmail') void actions.replyFromDetachedWindow(action)
    else if (action.kind === 'composeTo') actions.requestComposeTo(action.address, action)
    else if (action.kind === 'openComposer') {
      showMail()
      void actions.openComposer('new', { source: 'ai' })
    } else if (action.kind === 'openInbox') {
      showMail()
      void actions.openInbox(action.accountId)
    }
  }

  const onMailIntent = ({ kind, payload }: ShellIntent): void => {
    if (kind === 'mail.openEmail') showEmail(parseOpenEmailRequest(payload))
    else if (kind === 'mail.composeTo')
      actions.requestComposeTo(textOf(payload.address), { accountId: textOf(payload.accountId) })
    else if (kind === 'mail.composeEventReply') actions.composeEventReply(payload)
  }

  /**
   * Shows Drafts after the mail agent has written a draft. Anything that covers the screen stays: the user may be
   * reading or typing there.
   */
  const openDraftsFolder = (): void => {
    const field = focusedField()
    if (!field || !holdsText(field)) {
      // The next letters were meant for that field, and would run as shortcuts here.
      if (field && shell.activeMode.value !== 'mail') hasFieldJustGone.value = true
      shell.activeMode.value = 'mail'
    }
    actions.dropListFilters()
    actions.showFolder('drafts', { preserveComposer: state.composer !== null })
  }

  // Attached first, so that the store gets each push before the page does.
  onScopeDispose(store.attachEventBus())
  // Not the store's `dockBadgeCount`, which may come from the main process itself.
  watch(
    () => store.newMessageCount,
    count => void callMain(main => main.mail?.reportBadgeCount(count)),
    { immediate: true },
  )
  // Call it before any wait: once the page is mounted, the main process sends the waiting actions.
  listenToMain(main => main.inbox?.onAction(onInboxAction))
  onScopeDispose(intents.register('mail', onMailIntent))
  listenToMain(main => main.ai?.onNavigate(openDraftsFolder))
  listenToMain(main =>
    main.mail?.onLateFailure(({ logKey, subject }) =>
      user.showToast({ tone: 'error', text: i18n.global.t(logKey), subtext: isolate(subject), logKey }),
    ),
  )

  watch(
    () => store.pendingOpenEmail,
    request => {
      if (!request) return
      store.pendingOpenEmail = null
      showEmail(request)
    },
    { immediate: true },
  )

  return {}
}

const parseOpenEmailRequest = (payload: ShellIntent['payload']): OpenEmailRequest => {
  const [accountId, folderId] = [textOf(payload.accountId), textOf(payload.folderId)]
  return {
    emailId: textOf(payload.emailId),
    ...(accountId && { accountId }),
    ...(folderId && { folderId }),
    ...(Array.isArray(payload.folderIds) && { folderIds: payload.folderIds.map(textOf) }),
    keepListSearch: payload.keepListSearch === true,
  }
}

const focusedField = (): Element | null => {
  const focused = globalThis.document?.activeElement
  return focused?.matches('input, textarea, [contenteditable]') ? focused : null
}

/** Whether the user has written something in the field. */
const holdsText = (field: Element): boolean => Boolean('value' in field ? field.value : field.textContent)
