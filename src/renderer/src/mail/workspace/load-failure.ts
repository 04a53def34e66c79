import { i18n } from '#renderer/core/i18n/i18n.ts'
import { showToast, withdrawFailure } from '#renderer/core/toasts.ts'
import type { WorkspaceContext } from './workspace-context.ts'

const LOAD_FAILED = 'mail.detail.loadFailed'

/** Stays until the user opens a message, this one or another. */
export const tellLoadFailure = (): void =>
  void showToast({
    tone: 'error',
    text: i18n.global.t(LOAD_FAILED),
    logKey: LOAD_FAILED,
    attempt: LOAD_FAILED,
  })
export const withdrawLoadFailure = (): void => withdrawFailure(LOAD_FAILED)

export const showLoadFailure = ({ store, state }: WorkspaceContext): void => {
  store.detailError = i18n.global.t(LOAD_FAILED)
  // The composer that is still open covers the reading pane.
  if (state.composer) tellLoadFailure()
}
