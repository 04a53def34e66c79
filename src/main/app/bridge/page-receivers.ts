/*
 * Takes two messages from pages that get no answer: that the drafts are flushed before quitting,
 * and whether the page is visible.
 */
import { quitDraftFlush } from '#main/foundation/quit-draft-flush.ts'
import { QUIT_LOSSES } from '#shared/bridge/page-messages.ts'
import { wordOf } from '#shared/read-fields.ts'
import { notePageVisibility } from '../windows/page-visibility.ts'
import type { MessageReceivers } from './registrar.ts'

export const pageReceivers: MessageReceivers = {
  appQuitDraftFlushDone: (window, requestId, loss) =>
    quitDraftFlush.ack(window.id, requestId, wordOf(QUIT_LOSSES, loss)),
  // Anything but a literal true counts as not visible.
  perfPageVisibility: (window, isVisible) => notePageVisibility(window, isVisible === true),
}
