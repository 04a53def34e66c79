import { i18n } from '#renderer/core/i18n/i18n.ts'
import { showToast } from '#renderer/core/toasts.ts'
import type { WorkspaceContext } from './workspace-context.ts'

export const LOAD_FAILED = 'mail.detail.loadFailed'

export const showLoadFailure = ({ store, state }: WorkspaceContext): void => {
  const text = i18n.global.t(LOAD_FAILED)
  store.detailError = text
  // An open composer covers the reading pane, so a toast is needed.
  if (state.composer) showToast({ tone: 'error', text, logKey: LOAD_FAILED })
}
