import { quitDraftFlush } from '#main/foundation/quit-draft-flush.ts'
import { notePageVisibility } from '../windows/page-visibility.ts'
import type { MessageReceivers } from './registrar.ts'

export const pageReceivers: MessageReceivers = {
  appQuitDraftFlushDone: (window, requestId, loss) =>
    quitDraftFlush.ack(window.id, requestId, loss === 'draft' || loss === 'changes' ? loss : null),
  perfPageVisibility: (window, isVisible) => notePageVisibility(window, isVisible === true),
}
