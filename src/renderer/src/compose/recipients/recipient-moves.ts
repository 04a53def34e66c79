/*
 * Applies a recipient's move to the rows in the composer's state and reports it to tracking. The
 * helpers work out the new lists, which are then assigned whole, to two rows or to one.
 */
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import type { ComposerContext } from '../composer-context.ts'
import { isStaleMove, moveAcrossRows, type RecipientMove, reorderWithinRow } from './chip-moves.ts'

/** Moves a recipient within its row or to another, as the user has done by dragging or by key. */
export const createRecipientMoves = ({ state }: ComposerContext) => {
  const { track } = useTracking()
  return {
    onMoveRecipient(move: RecipientMove): void {
      const { fromField, toField, fromIndex } = move
      // Nothing moves while the message is being sent, or when the move no longer fits the row it
      // started from.
      if (state.isSending || isStaleMove(state[fromField], move)) return
      if (fromField !== toField) {
        const { source, target } = moveAcrossRows(state[fromField], state[toField], move)
        state[fromField] = source
        state[toField] = target
        track('compose_recipient_moved', { from_field: fromField, to_field: toField })
        return
      }
      const { next, finalIndex } = reorderWithinRow(state[fromField], move)
      // Without a final index the row stays as it is, and no event is tracked.
      if (finalIndex === null) return
      state[fromField] = next
      track('compose_recipient_reordered', { field: fromField, from_index: fromIndex, to_index: finalIndex })
    },
  }
}
