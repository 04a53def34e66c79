import { toRef } from 'vue'
import type { ComposerContext } from '../composer-context.ts'
import { lookupRecipientDisplayName, useRecipientDisplayNames } from '../recipient-names.ts'
import { RECIPIENT_FIELDS } from './chip-moves.ts'

/** Gives people who were entered by their address alone the name under which the user's contacts know them. */
export const createRecipientNaming = ({ state, inputs }: ComposerContext) => {
  const { settle } = useRecipientDisplayNames({
    lists: RECIPIENT_FIELDS.map(field => toRef(state, field)),
    lookup: address =>
      lookupRecipientDisplayName(
        address,
        inputs.accounts.map(({ id }) => id),
      ),
    write(list, entries) {
      list.value = entries
    },
    paused: () => state.isSending || state.holdRecipientNames,
  })
  return {
    /** Waits for the names of recipients that are still being looked up, at most this long. */
    settleRecipientNames: settle,
  }
}
