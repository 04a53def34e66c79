import { i18n } from '#renderer/core/i18n/i18n.ts'
import { showToast } from '#renderer/core/toasts.ts'
import type { WorkspaceContext } from './workspace-context.ts'

export const LOAD_FAILED = 'mail.detail.loadFailed'

export const showLoadFailure = ({ store, state }: WorkspaceContext): void => {
  const text = i18n.global.t(LOAD_FAILED)
  store.detailError = text
  // The composer that is still open covers the reading pane.
  if (state.composer) showToast({ tone: 'error', text, logKey: LOAD_FAILED })
}
